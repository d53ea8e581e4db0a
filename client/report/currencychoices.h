// In which currency a report shows each measure that can be converted. The cube's own currency is the usual one.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/currency.h"
#include "client/cube/entities.h"
#include "client/grid/namepool.h"

namespace report {

class CurrencyChoices {
  public:
    struct Choice {
        cube::Measure measure;
        cube::Currency currency;
    };

    // All measures in the cube's own currency, in its order. One that the server refuses has no choice.
    explicit CurrencyChoices(cube::Cube& cube) : cube_(cube) { refresh(); }
    void refresh();

    auto begin() const { return choices_.begin(); }
    auto end() const { return choices_.end(); }
    bool empty() const { return choices_.empty(); }
    const Choice* find(QmdsId measure) const;
    // Of the cube, by its name in any case; empty when there is none.
    cube::Currency currency(std::string_view name) const;
    const cube::Currency& usual() const { return usual_; }

    // Inside a change, which must be told that values are others (Grid::touch). False: it stays as it was.
    bool choose(QmdsId measure, std::string_view currency);

    // The element "Currency" of the report's settings, where a measure isn't shown as usual:
    //     <Currency> <CurrencyInfo Currency="NOR" RefId="7"/> </Currency>
    // Reading gives the names of currencies that the cube lacks.
    void write(pugi::xml_node settings, grid::NamePool& pool) const;
    std::vector<std::string> read(pugi::xml_node settings, const grid::NamePool& pool);

  private:
    void show(Choice& choice, const cube::Currency& currency);

    cube::Cube& cube_;
    cube::Currency usual_;
    std::vector<Choice> choices_;
};

}  // namespace report
