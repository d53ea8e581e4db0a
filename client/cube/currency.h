// A currency of an open cube: in which measures can be shown.
#pragma once

#include <string>

#include "client/cube/entities.h"
#include "client/support/region.h"

namespace cube {

class Currency : public Object {
  public:
    Currency() = default;
    Currency(const Cube& cube, QmdsId id) : Object(cube, id) {}

    // As the user's region names them; as the cube does where it says so, or names a country that nobody knows.
    std::string country() const;
    std::string symbol() const;
    std::string name() const;       // how reports and files call it: its country's three letters
    std::string shownText() const;  // for lists: the cube's name of it or the country, a tab, the symbol
    // How amounts are written: the user's language in that country, where there is one; else his own region.
    support::Region region() const;
    // -1 where the cube leaves them to the region.
    int decimals() const;
    bool isDefault() const;  // the one in which the cube holds its values

  private:
    const QmdsCurrency& record() const;
    bool usesOwnTexts() const;
};

}  // namespace cube
