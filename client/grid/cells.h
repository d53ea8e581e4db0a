// The values of a report, cell by cell or in blocks. Painting, export, sorting, ranking, conditions and forecasts all
// ask here.
//
//     cells.fetch({firstRow, lastRow}, {firstColumn, lastColumn});   // one request for what is about to be drawn
//     const QmdsValue value = cells.value(row, column);              // Unset when it wasn't fetched
//
// What a cell is and where its value comes from, cellreader.h tells.
#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "client/grid/cellcache.h"
#include "client/grid/terms.h"

namespace grid {

struct GridState;

class Cells {
  public:
    static constexpr Position CurrentLayer = -2;

    explicit Cells(GridState& state);

    // From the cache only. Positions of the current lists.
    QmdsValue value(Position row, Position column, Position layer = CurrentLayer) const;
    // Fills the cache for what a view is about to draw, and for neighbours that fit. Asks nothing for cells that are
    // there, and nothing at all while data isn't fetched automatically and Grid::fetchNow() wasn't called.
    void fetch(Span rows, Span columns);
    // A block of any size, row by row, past the cache. out: rows.count() x columns.count() values.
    void read(Span rows, Span columns, std::span<QmdsValue> out, List list = List::Current,
              Position layer = CurrentLayer) const;

    // The same with another place for measures active on the dimension line: charts of two measures read both.
    void read(Span rows, Span columns, std::size_t measurePlace, std::span<QmdsValue> out) const;

    // What a cell of the cube is made of, for drill-through and the cube's formats; nothing for calculated cells.
    struct Coordinates {
        std::vector<QmdsId> categories;
        QmdsId measure = 0;
    };
    std::optional<Coordinates> coordinates(Position row, Position column, Position layer = CurrentLayer) const;
    // How it came to its value, as people read it.
    std::string explain(Position row, Position column, Position layer = CurrentLayer) const;

    void forget() { layers_.clear(); }

  private:
    struct Layer {
        std::uint32_t key = 0;
        CellCache cells;
    };
    Position currentLayer() const;
    CellCache* layer(Position layer) const;
    CellCache& makeLayer(Position layer);
    CellCache::Cell* cell(Position row, Position column, Position layer) const;
    bool isMissing(Position row, Position column) const;
    void fetchArea(Span rows, Span columns);

    GridState& state_;
    std::int64_t size_;
    mutable std::list<Layer> layers_;  // the one used last in front
};

}  // namespace grid
