/*
 * Answers for the cells of a report from a cache per layer, and reads them through CellReader when
 * they are not there. fetch() is what fills the cache: it clips the area asked for, stops if all
 * of it is known, and otherwise lets a FetchWindow choose a larger area that is read and stored in
 * one go. value() only looks into the cache and never starts a read. The read() methods go the
 * other way, past the cache straight into the caller's block.
 */
#include "client/grid/cells.h"

#include <algorithm>
#include <numeric>

#include "client/cube/fetchwindow.h"
#include "client/grid/cellreader.h"
#include "client/grid/gridstate.h"
#include "client/grid/totals.h"
#include "platform/settings/settings.h"

namespace grid {

namespace {

// Each layer has a cache of the full size, so with the default up to 8 * 10000 cells are held.
constexpr std::size_t MostLayers = 8;
constexpr std::int64_t DefaultSize = 10000;

std::int64_t configuredSize() {
    return std::max<std::int64_t>(
        2, platform::IniFile("quellmark.ini").number("Quellmark Cache", "Cache Size", DefaultSize));
}

}  // namespace

Cells::Cells(GridState& state) : state_(state), size_(configuredSize()) {}

Position Cells::currentLayer() const {
    return state_.current[static_cast<std::size_t>(AxisId::Layers)].position;
}

// ---- One cell

std::optional<Cells::Coordinates> Cells::coordinates(Position row, Position column, Position layer) const {
    Coordinates cell;
    for (const auto& [axis, position] :
         {std::pair{AxisId::Rows, row}, {AxisId::Columns, column}, {AxisId::Layers, layer}}) {
        const auto there = coordinatesAt(state_, axis, position == CurrentLayer ? currentLayer() : position);
        // One axis without coordinates leaves the whole cell without any.
        if (!there) return {};
        cell.categories.insert(cell.categories.end(), there->begin(), there->end());
    }
    const QmdsId measures = state_.cube.measureDimension().id();
    for (const QmdsId category : cell.categories)
        if (state_.cube.category(category).dimension().id() == measures) cell.measure = category;
    // If no axis names a measure, the one set on the dimension line holds.
    if (cell.measure == 0) cell.measure = state_.cube.line().measure().id();
    return cell;
}

std::string Cells::explain(Position row, Position column, Position layer) const {
    const auto actual = [&](AxisId id, Position position) {
        const Axis& axis = state_.axis(id);
        return axis.isOther(position) ? OtherPosition : axis.toActual(position);
    };
    return state_.calculations->explain(actual(AxisId::Rows, row), actual(AxisId::Columns, column),
                                        actual(AxisId::Layers, layer == CurrentLayer ? currentLayer() : layer));
}

// ---- The cache

CellCache* Cells::layer(Position layer) const {
    // The marker must become a real position before its key is asked for. Layers are found by key,
    // not by position.
    if (layer == CurrentLayer) layer = currentLayer();
    const std::uint32_t key = state_.axis(AxisId::Layers).key(layer);
    const auto found = std::ranges::find(layers_, key, &Layer::key);
    if (found == layers_.end()) return nullptr;
    // Moving the layer to the front marks it as used last, which makeLayer() relies on when it
    // drops the one at the back. The iterator stays valid.
    layers_.splice(layers_.begin(), layers_, found);
    return &found->cells;
}

CellCache& Cells::makeLayer(Position layer) {
    if (CellCache* known = this->layer(layer)) return *known;
    // The layer dropped here takes all its cells with it, so pointers into it end as well.
    if (layers_.size() == MostLayers) layers_.pop_back();
    if (layer == CurrentLayer) layer = currentLayer();
    layers_.push_front({state_.axis(AxisId::Layers).key(layer), CellCache(static_cast<std::size_t>(size_))});
    return layers_.front().cells;
}

CellCache::Cell* Cells::cell(Position row, Position column, Position layer) const {
    CellCache* cells = this->layer(layer);
    const std::uint32_t rowKey = state_.axis(AxisId::Rows).key(row),
                        columnKey = state_.axis(AxisId::Columns).key(column);
    // A key of 0 is never looked up. A hit also counts as a use and moves the cell to the front of
    // its cache.
    return cells == nullptr || rowKey == 0 || columnKey == 0 ? nullptr : cells->find(rowKey, columnKey);
}

QmdsValue Cells::value(Position row, Position column, Position layer) const {
    const CellCache::Cell* found = cell(row, column, layer);
    // Unset means that the cell was not fetched, as opposed to Missing, which a read gives to a
    // cell without a value.
    return found == nullptr ? QmdsValue::absent(qmds::State::Unset) : found->value;
}

// ---- Fetching

bool Cells::isMissing(Position row, Position column) const {
    // A cell that was fetched and found empty is in the cache and so isn't missing; otherwise
    // empty areas would be read again and again.
    return cell(row, column, CurrentLayer) == nullptr;
}

void Cells::fetchArea(Span rows, Span columns) {
    std::vector<QmdsValue> values(static_cast<std::size_t>(rows.count()) * columns.count());
    read(rows, columns, values);
    CellCache& cells = makeLayer(CurrentLayer);
    std::vector<std::uint32_t> columnKeys;
    for (Position column = columns.first; column <= columns.last; ++column)
        columnKeys.push_back(state_.axis(AxisId::Columns).key(column));
    // The values lie row by row, so one running index fits as long as the columns are the inner
    // loop.
    std::size_t next = 0;
    for (Position row = rows.first; row <= rows.last; ++row) {
        const std::uint32_t rowKey = state_.axis(AxisId::Rows).key(row);
        for (const std::uint32_t columnKey : columnKeys) cells.put(rowKey, columnKey, values[next++]);
    }
}

void Cells::fetch(Span rows, Span columns) {
    if (!state_.settings.automaticData && !state_.isDataAsked) return;
    const Position rowCount = state_.axis(AxisId::Rows).count(), columnCount = state_.axis(AxisId::Columns).count();
    // On an axis without positions the last becomes -1, the loops below don't run, and nothing is
    // fetched.
    rows = {std::max(rows.first, 0), std::min(rows.last, rowCount - 1)};
    columns = {std::max(columns.first, 0), std::min(columns.last, columnCount - 1)};
    const auto anyMissing = [&] {
        for (Position row = rows.first; row <= rows.last; ++row)
            for (Position column = columns.first; column <= columns.last; ++column)
                if (isMissing(row, column)) return true;
        return false;
    };
    if (!anyMissing()) return;
    // The window's budget is a third of a layer's cache, 3333 cells by default, so that one fetch
    // doesn't push out everything read before.
    cube::FetchWindow window({rows.first, rows.last}, {columns.first, columns.last}, rowCount, columnCount, size_ / 3);
    window.fitBudget();
    // Half of the area's size, rounded up, is given as the measure for growing: 13 for 25 rows.
    window.grow((rows.count() + 1) / 2, (columns.count() + 1) / 2, [this](std::int64_t row, std::int64_t column) {
        return isMissing(static_cast<Position>(row), static_cast<Position>(column));
    });
    const cube::CellArea area = window.area();
    const auto span = [](std::int64_t first, std::int64_t end) {
        // The window's end lies one past its last cell, while a Span includes its last: 0 to 10
        // becomes 0 to 9.
        return Span{static_cast<Position>(first), static_cast<Position>(end - 1)};
    };
    fetchArea(span(area.top, area.bottom), span(area.left, area.right));
}

// ---- Reading blocks

void Cells::read(Span rows, Span columns, std::span<QmdsValue> out, List list, Position layer) const {
    if (layer == CurrentLayer) layer = currentLayer();
    const auto positions = [](Span span) {
        CellReader::Positions all(static_cast<std::size_t>(span.count()));
        std::iota(all.begin(), all.end(), span.first);
        return all;
    };
    CellReader(state_, list, layer).read(positions(rows), positions(columns), out);
}

void Cells::read(Span rows, Span columns, std::size_t measurePlace, std::span<QmdsValue> out) const {
    // The line is copied before the measure is changed, and the destructor puts the copy back even
    // if the read throws.
    class OtherMeasure {
      public:
        OtherMeasure(cube::DimensionLine& line, std::size_t place) : line_(line), before_(line) {
            line.activateMeasure(place);
        }
        ~OtherMeasure() { line_ = before_; }

      private:
        cube::DimensionLine& line_;
        const cube::DimensionLine before_;
    };
    // This changes the shared cube's line in place, so it has to live until the read is done.
    const OtherMeasure other(state_.cube.line(), measurePlace);
    // The values go only to the caller. Cache keys name no measure, so stored there they would
    // pass for values of the current one.
    read(rows, columns, out);
}

}  // namespace grid
