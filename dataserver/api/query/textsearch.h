// A pattern over chosen texts of categories.
#pragma once

#include <string>

#include "dataserver/api/process.h"
#include "dataserver/api/query/result.h"
#include "platform/pattern/pattern.h"

namespace qmds::api {

// The text of an object, empty when it has none: `known` is then false. One call to the driver for all but long texts.
struct ObjectText {
    bool known = false;
    std::string text;
};
Result<ObjectText> readText(Connection& connection, QmdsId object, std::uint16_t kind);

// The root category of each dimension.
Result<> readRoots(Connection& connection, std::vector<QmdsId>& roots);

class TextSearch {
  public:
    // kinds: bit n for the texts of kind n.
    static Result<TextSearch> compile(Connection& connection, const std::string& pattern, std::uint32_t options,
                                      std::uint32_t kinds);

    // Whether one of the category's texts matches.
    Result<bool> matches(QmdsId category) const;

  private:
    TextSearch(Connection& connection, platform::Pattern pattern, std::uint32_t kinds)
        : connection_(&connection), pattern_(std::move(pattern)), kinds_(kinds) {}

    Connection* connection_;
    platform::Pattern pattern_;
    std::uint32_t kinds_;
};

}  // namespace qmds::api
