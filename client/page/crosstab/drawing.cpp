#include "client/page/crosstab/drawing.h"

#include <algorithm>

#include "client/grid/grid.h"
#include "client/grid/gridstate.h"
#include "client/grid/valuetext.h"
#include "client/page/crosstab/crosstab.h"
#include "client/page/surface.h"

namespace page {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

// As stored: at 96 dots an inch.
constexpr int Padding = 8;           // before and behind a text
constexpr int MarkWidth = 2;         // of the frame round the current cell
constexpr Position NearEnough = 64;  // labels of positions so close to each other are asked for together

int lineWidth(const Surface& surface) {
    return std::max(1, surface.scale()(1));
}

// Where they lie on the axis.
grid::Span positionsOf(const grid::AxisView& view, const Side& side, Part part) {
    grid::Span span;
    for (const Line& line : side.lines) {
        if (line.part != part || line.cells == NoPosition) continue;
        const Position position = view.position(line.cells);
        if (span.count() == 0) span = {position, position};
        span = {std::min(span.first, position), std::max(span.last, position)};
    }
    return span;
}

}  // namespace

// ---- What it shows

CrosstabDrawing::CrosstabDrawing(Crosstab& crosstab, Layout layout, Scale scale, bool isWindow)
    : crosstab_(crosstab), layout_(std::move(layout)), scale_(scale), isWindow_(isWindow) {
    fetch();
    rowLabels_ = labelsOf(layout_.rows);
    columnLabels_ = labelsOf(layout_.columns);
    for (const Line& line : layout_.rows.lines) rowTotals_.push_back(isTotal(layout_.rows, line));
    for (const Line& line : layout_.columns.lines) columnTotals_.push_back(isTotal(layout_.columns, line));
}

void CrosstabDrawing::fetch() {
    grid::Grid& grid = crosstab_.report();
    const grid::AxisView& rows = crosstab_.view(AxisId::Rows);
    const grid::AxisView& columns = crosstab_.view(AxisId::Columns);
    for (const Part down : cellParts)
        for (const Part across : cellParts) {
            const grid::Span inRows = positionsOf(rows, layout_.rows, down);
            const grid::Span inColumns = positionsOf(columns, layout_.columns, across);
            if (inRows.count() > 0 && inColumns.count() > 0) grid.cells().fetch(inRows, inColumns);
        }
    grid::CellFormats* formats = grid.state().formats;
    cells_.reserve(layout_.rows.lines.size() * layout_.columns.lines.size());
    for (const Line& row : layout_.rows.lines)
        for (const Line& column : layout_.columns.lines) {
            std::string& text = cells_.emplace_back();
            if (row.cells == NoPosition || column.cells == NoPosition) continue;
            const Position down = rows.position(row.cells), across = columns.position(column.cells);
            const QmdsValue value = grid.cells().value(down, across);
            text = formats != nullptr ? formats->text(down, across, value) : grid::valueText(value);
        }
}

std::vector<std::string> CrosstabDrawing::labelsOf(const Side& side) const {
    const grid::AxisView& view = crosstab_.view(side.axis);
    std::vector<std::string> labels(side.headings.size());
    for (int level = 0; level < static_cast<int>(side.levels.size()); ++level) {
        std::vector<std::size_t> wanted;
        const auto ask = [&] {
            if (wanted.empty()) return;
            const grid::Span span{view.position(side.headings[wanted.front()].index),
                                  view.position(side.headings[wanted.back()].index)};
            const std::vector<std::string> found = view.axis().labels(span, level);
            for (const std::size_t i : wanted)
                labels[i] = found[static_cast<std::size_t>(view.position(side.headings[i].index) - span.first)];
            wanted.clear();
        };
        for (std::size_t i = 0; i < side.headings.size(); ++i) {
            const Heading& heading = side.headings[i];
            if (heading.level != level || heading.blank != 0) continue;
            if (!wanted.empty() && heading.index - side.headings[wanted.back()].index > NearEnough) ask();
            wanted.push_back(i);
        }
        ask();
    }
    return labels;
}

// Its outermost heading is a summary.
bool CrosstabDrawing::isTotal(const Side& side, const Line& line) const {
    const grid::AxisView& view = crosstab_.view(side.axis);
    if (line.index == NoPosition || line.blank != 0) return false;
    const grid::Axis::Home home = view.axis().home(view.position(line.index), view.levels(line.index) - 1);
    return home && view.axis().isSummary(home);
}

// ---- Painting

void CrosstabDrawing::draw(Surface& surface) const {
    const auto saved = surface.within(layout_.room);
    surface.setFont({});
    for (const Part down : cellParts)
        for (const Part across : cellParts) drawCells(surface, across, down);
    for (const Part part : cellParts) {
        drawHeadings(surface, layout_.rows, part);
        drawHeadings(surface, layout_.columns, part);
    }
    drawBorders(surface);
    if (isWindow_) drawMark(surface);
}

// The line behind a row or column: strong where an outer group ends.
Stroke CrosstabDrawing::behind(const Surface& surface, const Side& side, const Line& line) const {
    const bool isLast = &line == &side.lines.back() && side.scrolled == side.most;
    return {.ink = line.ends > 0 || isLast ? Tone::StrongLine : Tone::ThinLine, .width = lineWidth(surface)};
}

void CrosstabDrawing::drawCells(Surface& surface, Part across, Part down) const {
    const Rect section = layout_.section(across, down);
    if (section.isEmpty()) return;
    const auto saved = surface.within(section);
    const auto& rows = layout_.rows.lines;
    const auto& columns = layout_.columns.lines;

    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].part == down && rowTotals_[i])
            surface.fill({section.left, rows[i].along.begin, section.right, rows[i].along.end}, Tone::Heading);
    for (std::size_t i = 0; i < columns.size(); ++i)
        if (columns[i].part == across && columnTotals_[i])
            surface.fill({columns[i].along.begin, section.top, columns[i].along.end, section.bottom}, Tone::Heading);
    if (isWindow_) drawSelection(surface, across, down);

    if (crosstab_.settings().cellLines) {
        const int width = lineWidth(surface);
        for (const Line& line : columns)
            if (line.part == across)
                surface.line({line.along.end - width, section.top}, {line.along.end - width, section.bottom},
                             behind(surface, layout_.columns, line));
        for (const Line& line : rows)
            if (line.part == down)
                surface.line({section.left, line.along.end - width}, {section.right, line.along.end - width},
                             behind(surface, layout_.rows, line));
    }

    const int padding = surface.scale()(Padding);
    const int sign = surface.textWidth("#");
    for (std::size_t row = 0; row < rows.size(); ++row)
        for (std::size_t column = 0; column < columns.size(); ++column) {
            if (rows[row].part != down || columns[column].part != across) continue;
            const std::string& text = cell(row, column);
            if (text.empty()) continue;
            const Rect place = layout_.area(rows[row], columns[column]).inset(padding, 0);
            // Half a number would be a wrong one.
            if (surface.textWidth(text) > place.width())
                surface.text(place, std::string(static_cast<std::size_t>(std::max(place.width(), 0) / sign), '#'),
                             {.across = formats::Align::Right});
            else
                surface.text(place, text, {.across = formats::Align::Right});
        }
}

// Where rows and columns are selected, the cells that they have in common.
void CrosstabDrawing::drawSelection(Surface& surface, Part across, Part down) const {
    const auto selected = [&](const Side& side, const Line& line) { return crosstab_.isSelected(side.axis, line); };
    const bool anyRows = crosstab_.selection().count(AxisId::Rows) > 0;
    const bool anyColumns = crosstab_.selection().count(AxisId::Columns) > 0;
    if (!anyRows && !anyColumns) return;
    std::vector<bool> columns;
    for (const Line& line : layout_.columns.lines)
        columns.push_back(line.part == across && (!anyColumns || selected(layout_.columns, line)));
    for (const Line& row : layout_.rows.lines) {
        if (row.part != down || (anyRows && !selected(layout_.rows, row))) continue;
        for (std::size_t i = 0; i < columns.size(); ++i)
            if (columns[i]) surface.fill(layout_.area(row, layout_.columns.lines[i]), Tone::Selection);
    }
}

void CrosstabDrawing::drawHeadings(Surface& surface, const Side& side, Part part) const {
    const bool isRows = side.axis == AxisId::Rows;
    const Rect section = isRows ? layout_.section(Part::Headings, part) : layout_.section(part, Part::Headings);
    if (section.isEmpty()) return;
    const auto saved = surface.within(section);
    surface.fill(section, Tone::Heading);

    const grid::AxisView& view = crosstab_.view(side.axis);
    const AxisId other = grid::crossing(side.axis);
    const bool showsSelected = isWindow_ && crosstab_.selection().count(other) == 0;
    const int width = lineWidth(surface);
    const Stroke thin{.ink = Tone::ThinLine, .width = width};
    for (const Heading& heading : side.headings) {
        if (heading.part != part) continue;
        const grid::Place place{side.axis, view.position(heading.index), heading.level};
        if (showsSelected && heading.blank == 0 && crosstab_.selection().has(place))
            surface.fill(layout_.area(side, heading.along, heading.across), Tone::Selection);
        if (!crosstab_.settings().headingLines) continue;
        const Rect edge = layout_.area(side, heading.along, {heading.across.end - width, heading.across.end});
        surface.line({edge.left, edge.top}, isRows ? Point{edge.left, edge.bottom} : Point{edge.right, edge.top}, thin);
    }
    if (crosstab_.settings().headingLines)
        for (const Line& line : side.lines) {
            if (line.part != part) continue;
            // Only headings that end here have their end here.
            const bool isOutermost = line.ends >= view.levels(line.index) - 1;
            const std::size_t outer = isOutermost ? side.levels.size() - 1 : static_cast<std::size_t>(line.ends);
            const Rect end = layout_.area(side, {line.along.end - width, line.along.end},
                                          {side.levels[outer].begin, side.levels.front().end});
            surface.line({end.left, end.top}, isRows ? Point{end.right, end.top} : Point{end.left, end.bottom},
                         behind(surface, side, line));
        }

    for (std::size_t i = 0; i < side.headings.size(); ++i) {
        const Heading& heading = side.headings[i];
        if (heading.part != part || heading.blank != 0) continue;
        const grid::Axis::Home home = view.axis().home(view.position(heading.index), heading.level);
        const bool isSummary = home && view.axis().isSummary(home);
        surface.setFont({.weight = isSummary ? formats::Font::Bold : formats::Font::Normal});
        surface.text(labelPlace(surface, side, heading), label(side, i),
                     {.across = isRows ? formats::Align::Left : formats::Align::Center,
                      .down = isRows ? Down::Top : Down::Middle,
                      .wraps = true});
    }
}

// The text of an outer heading stays in sight as long as its group does: that of rows stands on their first line, that
// of columns in the middle.
Rect CrosstabDrawing::labelPlace(const Surface& surface, const Side& side, const Heading& heading) const {
    const int padding = surface.scale()(Padding);
    const bool isOneLine = std::ranges::any_of(
        side.lines, [&](const Line& line) { return line.index == heading.index && line.along == heading.along; });
    const Band seen = isOneLine ? heading.along : heading.seen;
    const Rect place = layout_.area(side, seen, heading.across).inset(padding, 0);
    if (side.axis == AxisId::Columns) return place;
    const int line = surface.lineHeight({});
    const Line* first = side.lineAt(seen.begin);
    const int above = std::max(0, ((first != nullptr ? first->along.size() : place.height()) - line) / 2);
    const int top = std::min(place.top + above, heading.along.end - above - line);
    return {place.left, top, place.right, std::max(place.bottom, top + line)};
}

void CrosstabDrawing::drawBorders(Surface& surface) const {
    const Rect corner = layout_.section(Part::Headings, Part::Headings);
    const int right = layout_.columns.band(Part::Total).end, bottom = layout_.rows.band(Part::Total).end;
    const int width = lineWidth(surface);
    const Stroke strong{.ink = Tone::StrongLine, .width = width};
    surface.fill(corner, Tone::Heading);
    surface.line({corner.left, corner.bottom - width}, {right, corner.bottom - width}, strong);
    surface.line({corner.right - width, corner.top}, {corner.right - width, bottom}, strong);
    // What is scrolled goes below a total that stays.
    const Band &rowTotal = layout_.rows.band(Part::Total), &columnTotal = layout_.columns.band(Part::Total);
    if (rowTotal.size() > 0)
        surface.line({corner.left, rowTotal.begin - width}, {right, rowTotal.begin - width}, strong);
    if (columnTotal.size() > 0)
        surface.line({columnTotal.begin - width, corner.top}, {columnTotal.begin - width, bottom}, strong);
}

void CrosstabDrawing::drawMark(Surface& surface) const {
    const Stroke mark{.ink = Tone::Mark, .width = surface.scale()(MarkWidth)};
    const auto indexOn = [&](AxisId axis) {
        return crosstab_.view(axis).index(crosstab_.report().current(axis).position);
    };
    const Position row = indexOn(AxisId::Rows), column = indexOn(AxisId::Columns);
    if (row != NoPosition && column != NoPosition) {
        const Line *down = layout_.rows.find(row), *across = layout_.columns.find(column);
        if (down == nullptr || across == nullptr) return;
        const auto saved = surface.within(layout_.section(across->part, down->part));
        surface.frame(layout_.area(*down, *across), mark);
        return;
    }
    for (const Side* side : {&layout_.rows, &layout_.columns}) {
        const Position index = side->axis == AxisId::Rows ? row : column;
        const int level = crosstab_.report().current(side->axis).level;
        for (const Heading& heading : side->headings)
            if (index != NoPosition && heading.blank == 0 && heading.has(crosstab_.view(side->axis), index, level))
                surface.frame(layout_.area(*side, heading.seen, heading.across), mark);
    }
}

}  // namespace page
