/*
 * Paints a crosstab whose Layout is already settled, for the window or for paper. The constructor
 * keeps the layout and derives from it the texts with their looks and the lines that are totals;
 * draw then goes through the sections that the parts of both axes form, cells first, headings
 * next, borders after them. Later strokes cover earlier ones, so the order of the calls decides
 * what stays visible. Layout lines and headings hold indexes into the crosstab's views, which are
 * asked again while painting, so the views must still be those that the layout was made from.
 * Selection and the mark of the current cell belong to the window alone.
 */
#include "client/page/crosstab/drawing.h"

#include <algorithm>

#include "client/formats/fittext.h"
#include "client/grid/grid.h"
#include "client/page/crosstab/crosstab.h"

namespace page {

using formats::Align;
using formats::Look;
using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

// As stored: at 96 dots an inch.
constexpr int Padding = 8;    // before and behind a text
constexpr int MarkWidth = 2;  // of the frame round the current cell

// At least one dot, as a small scale could round the width to zero. Callers subtract it from the
// end of a band, so that a line lies inside the row or column it closes.
int lineWidth(const Surface& surface) {
    return std::max(1, surface.scale()(1));
}

// The lines of which the outermost heading is a total.
std::vector<bool> totalsOf(const Crosstab& crosstab, const Side& side) {
    const grid::AxisView& view = crosstab.view(side.axis);
    std::vector<bool> totals;
    // One entry for each line in the same order, as drawCellGrounds looks both up by one index.
    // Level 0 is the innermost, so the outermost is the number of levels less one. A blank is no
    // total, even if its index belongs to one.
    for (const Line& line : side.lines)
        totals.push_back(line.blank == 0 && crosstab.isTotal(view, line.index, view.levels(line.index) - 1));
    return totals;
}

}  // namespace

// The texts and totals are made from the member layout_, since the parameter has been moved from
// by then. Members are initialized in the order of their declaration, so layout_ must stay
// declared before them.
CrosstabDrawing::CrosstabDrawing(Crosstab& crosstab, Layout layout, Scale scale, bool isWindow)
    : crosstab_(crosstab),
      layout_(std::move(layout)),
      scale_(scale),
      isWindow_(isWindow),
      texts_(crosstab, layout_),
      rowTotals_(totalsOf(crosstab, layout_.rows)),
      columnTotals_(totalsOf(crosstab, layout_.columns)) {}

void CrosstabDrawing::draw(Surface& surface) const {
    const auto saved = surface.within(layout_.room);
    for (const Part down : cellParts)
        for (const Part across : cellParts) drawCells(surface, across, down);
    for (const Part part : cellParts) {
        drawHeadings(surface, layout_.rows, part);
        drawHeadings(surface, layout_.columns, part);
    }
    // The headings fill their whole sections, so the borders must follow them or be painted over.
    drawBorders(surface);
    if (isWindow_) drawMark(surface);
}

// The line behind a row or column: strong where an outer group ends, thin between its members.
std::optional<Stroke> CrosstabDrawing::behind(const Surface& surface, const Side& side, const Line& line) const {
    const CrosstabSettings& settings = crosstab_.settings();
    const bool showsDetail = side.axis == AxisId::Rows ? settings.rowDetailLines : settings.columnDetailLines;
    // The last line is recognized by its address: callers must pass an element of side.lines, not
    // a copy. It counts as an end only when the side is scrolled as far as it goes; before that,
    // more members follow.
    const bool isEnd = line.ends > 0 || (&line == &side.lines.back() && side.scrolled == side.most);
    // Without detail lines only ends are drawn, but an axis of one level has no groups to tell
    // apart and keeps its thin lines. With ends at 0 and detail off, a depth of 2 gives no line
    // and a depth of 1 a thin one.
    if (!isEnd && !showsDetail && side.depth > 1) return std::nullopt;
    return Stroke{.ink = isEnd ? Tone::StrongLine : Tone::ThinLine, .width = lineWidth(surface)};
}

// ---- Cells

void CrosstabDrawing::drawCells(Surface& surface, Part across, Part down) const {
    const Rect section = layout_.section(across, down);
    if (section.isEmpty()) return;
    const auto saved = surface.within(section);
    // The selection covers the grounds but must come before lines and texts, which stay readable
    // on it.
    drawCellGrounds(surface, across, down);
    if (isWindow_) drawSelection(surface, across, down);
    if (crosstab_.settings().cellLines) drawCellLines(surface, across, down);
    drawCellTexts(surface, across, down);
}

void CrosstabDrawing::drawCellGrounds(Surface& surface, Part across, Part down) const {
    const Rect section = layout_.section(across, down);
    const auto &rows = layout_.rows.lines, &columns = layout_.columns.lines;
    // Totals are tinted across the whole section first; the patterns of single cells come later
    // and so prevail over the tint.
    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].part == down && rowTotals_[i])
            surface.fill({section.left, rows[i].along.begin, section.right, rows[i].along.end}, Tone::Heading);
    for (std::size_t i = 0; i < columns.size(); ++i)
        if (columns[i].part == across && columnTotals_[i])
            surface.fill({columns[i].along.begin, section.top, columns[i].along.end, section.bottom}, Tone::Heading);
    // Spares the walk over all cells when no look has a pattern to show.
    if (std::ranges::none_of(texts_.looks(), [](const Look& look) { return look.pattern.isVisible(); })) return;
    for (std::size_t row = 0; row < rows.size(); ++row)
        for (std::size_t column = 0; column < columns.size(); ++column)
            if (rows[row].part == down && columns[column].part == across)
                surface.fill(layout_.area(rows[row], columns[column]),
                             texts_.looks()[static_cast<std::size_t>(texts_.cell(row, column).look)].pattern);
}

void CrosstabDrawing::drawCellLines(Surface& surface, Part across, Part down) const {
    const Rect section = layout_.section(across, down);
    const int width = lineWidth(surface);
    // The loop must hand over references, as behind compares addresses. With a width of 1, a
    // column from 100 to 140 gets its line at 139.
    for (const Line& line : layout_.columns.lines)
        if (const auto stroke = behind(surface, layout_.columns, line); stroke && line.part == across)
            surface.line({line.along.end - width, section.top}, {line.along.end - width, section.bottom}, *stroke);
    for (const Line& line : layout_.rows.lines)
        if (const auto stroke = behind(surface, layout_.rows, line); stroke && line.part == down)
            surface.line({section.left, line.along.end - width}, {section.right, line.along.end - width}, *stroke);
}

namespace {

// Works out where the text will stand and whether the section shows all of it. In a place from 100
// to 180, a text 30 wide aligned right runs from 150 to 180 and fails if the section ends at 170;
// centred, it runs from 125 to 155 and passes. The caller has already ruled out texts wider than
// their place, so free isn't negative here.
bool isSeenWhole(const Rect& section, const Rect& place, int width, Align align) {
    const int free = place.width() - width;
    const int begin = place.left + (align == Align::Right ? free : align == Align::Center ? free / 2 : 0);
    return begin >= section.left && begin + width <= section.right;
}

}  // namespace

// Half a number would be a wrong one: signs stand for what is wider than its column, an ellipsis for what has scrolled
// out of sight in part.
void CrosstabDrawing::drawCellTexts(Surface& surface, Part across, Part down) const {
    const Rect section = layout_.section(across, down);
    const auto &rows = layout_.rows.lines, &columns = layout_.columns.lines;
    const int padding = surface.scale()(Padding);
    for (std::size_t look = 0; look < texts_.looks().size(); ++look) {  // texts of one look go out together
        const Look& shown = texts_.looks()[look];
        // Must come before anything is measured, as textWidth is given no font and depends on what
        // is set on the surface.
        applyLook(shown, surface);
        // At least 1, because it is a divisor below.
        const int sign = std::max(1, surface.textWidth("#"));
        for (std::size_t row = 0; row < rows.size(); ++row) {
            if (rows[row].part != down) continue;
            for (std::size_t column = 0; column < columns.size(); ++column) {
                const CellTexts::Text& cell = texts_.cell(row, column);
                if (cell.look != static_cast<int>(look) || columns[column].part != across || cell.text.empty())
                    continue;
                const Rect place = layout_.area(rows[row], columns[column]).inset(padding, 0);
                const int width = surface.textWidth(cell.text);
                // As many whole signs as fit: 50 dots with signs of 8 give 6. The padding can
                // leave a narrow column less than nothing, which counts as 0 and gives an empty
                // text.
                const auto signs = static_cast<std::size_t>(std::max(0, place.width()) / sign);
                if (width > place.width())
                    surface.text(place, std::string(signs, '#'), {.across = shown.align});
                else if (isSeenWhole(section, place, width, shown.align))
                    surface.text(place, cell.text, {.across = shown.align});
                else
                    surface.text(place & section, "…", {.across = shown.align});
            }
        }
    }
    // The pattern of the last look must not linger for what is drawn next.
    surface.setPattern({});
}

// Where rows and columns are selected, the cells that they have in common.
void CrosstabDrawing::drawSelection(Surface& surface, Part across, Part down) const {
    const auto selected = [&](const Side& side, const Line& line) { return crosstab_.isSelected(side.axis, line); };
    const auto isAny = [&](AxisId axis) {
        return crosstab_.selection().count(axis) > 0 || crosstab_.selection().blanks(axis) > 0;
    };
    // An axis without any selection doesn't restrict the other: two selected rows alone tint all
    // their cells, while a selected column besides leaves only the two cells where it meets them.
    // Selected blanks count as well.
    const bool anyRows = isAny(AxisId::Rows), anyColumns = isAny(AxisId::Columns);
    if (!anyRows && !anyColumns) return;
    // Asked once for each column rather than again in every row; the entries match the order of
    // the layout's column lines.
    std::vector<bool> columns;
    for (const Line& line : layout_.columns.lines)
        columns.push_back(line.part == across && (!anyColumns || selected(layout_.columns, line)));
    for (const Line& row : layout_.rows.lines) {
        if (row.part != down || (anyRows && !selected(layout_.rows, row))) continue;
        for (std::size_t i = 0; i < columns.size(); ++i)
            if (columns[i]) surface.fill(layout_.area(row, layout_.columns.lines[i]), Tone::Selection);
    }
}

// ---- Headings

void CrosstabDrawing::drawHeadings(Surface& surface, const Side& side, Part part) const {
    const bool isRows = side.axis == AxisId::Rows;
    // A section is named by its part across, then its part down, so the two sides need opposite
    // orders.
    const Rect section = isRows ? layout_.section(Part::Headings, part) : layout_.section(part, Part::Headings);
    if (section.isEmpty()) return;
    const auto saved = surface.within(section);
    surface.fill(section, Tone::Heading);

    const grid::AxisView& view = crosstab_.view(side.axis);
    // Once members of the crossing axis are selected, headings are no longer tinted and only the
    // common cells show the selection.
    const bool showsSelected = isWindow_ && crosstab_.selection().count(grid::crossing(side.axis)) == 0;
    for (std::size_t i = 0; i < side.headings.size(); ++i) {
        const Heading& heading = side.headings[i];
        if (heading.part != part) continue;
        const Rect area = layout_.area(side, heading.along, heading.across);
        surface.fill(area, texts_.looks()[static_cast<std::size_t>(texts_.heading(side, i).look)].pattern);
        // The selection knows places by their position on the axis, while the layout counts the
        // indexes in sight, so the index is translated first.
        const grid::Place place{side.axis, view.position(heading.index), heading.level};
        if (showsSelected && heading.blank == 0 && crosstab_.selection().has(place))
            surface.fill(area, Tone::Selection);
    }
    if (crosstab_.settings().headingLines) drawHeadingLines(surface, side, part);
    drawHeadingTexts(surface, side, part);
}

void CrosstabDrawing::drawHeadingLines(Surface& surface, const Side& side, Part part) const {
    const int width = lineWidth(surface);
    // Serves both axes: area turns the bands into a thin rectangle, and the stroke follows its
    // longer side. A band 40 along and 1 across becomes an upright line beside a row heading, but
    // a level one under a column heading.
    const auto draw = [&](Band along, Band across, const Stroke& stroke) {  // the thin side of what is given
        const Rect line = layout_.area(side, along, across);
        const bool isAcross = line.width() > line.height();
        surface.line({line.left, line.top}, isAcross ? Point{line.right, line.top} : Point{line.left, line.bottom},
                     stroke);
    };
    for (const Heading& heading : side.headings)
        if (heading.part == part)
            draw(heading.along, {heading.across.end - width, heading.across.end},
                 {.ink = Tone::ThinLine, .width = width});
    for (const Line& line : side.lines) {
        const std::optional<Stroke> stroke = behind(surface, side, line);
        if (line.part != part || !stroke) continue;
        // Only headings that end here have their end here.
        const std::size_t outermost = side.levels.size() - 1;
        // Members may have fewer levels than the side has. Where the outermost heading of this one
        // ends, the line crosses all levels; otherwise it reaches out only to the level in ends.
        // Of three levels, ends 0 covers just the innermost.
        const bool isWhole = line.ends >= crosstab_.view(side.axis).levels(line.index) - 1;
        // Indented layouts share one level among all row headings, so ends may exceed what the
        // side has and is capped.
        const std::size_t outer = isWhole ? outermost : std::min(static_cast<std::size_t>(line.ends), outermost);
        const Band end{line.along.end - width, line.along.end};
        draw(end, {side.levels[outer].begin, side.levels.front().end}, *stroke);
    }
}

void CrosstabDrawing::drawHeadingTexts(Surface& surface, const Side& side, Part part) const {
    const bool isRows = side.axis == AxisId::Rows;
    for (std::size_t i = 0; i < side.headings.size(); ++i) {
        const Heading& heading = side.headings[i];
        const CellTexts::Text& label = texts_.heading(side, i);
        if (heading.part != part || heading.blank != 0) continue;
        const Look& look = texts_.looks()[static_cast<std::size_t>(label.look)];
        // Set before the label is shortened below, since elided measures on the surface without
        // being told a font.
        applyLook(look, surface);
        const Rect place = labelPlace(surface, side, heading, look.font);
        // Labels of columns may always wrap, those of rows only on levels that the crosstab
        // allows. With lines of 15, a place 27 high still gets a single shortened line, and one of
        // 28 gets wrapped text.
        const bool wraps = !isRows || crosstab_.wraps(heading.level);
        // One line and a half has no room for two.
        const bool isOneLine = !wraps || place.height() + 2 < 2 * surface.lineHeight(look.font);
        surface.text(place, isOneLine ? formats::elided(surface, label.text, place.width()) : label.text,
                     {.across = look.align, .down = isRows ? Down::Top : Down::Middle, .wraps = wraps});
    }
    surface.setPattern({});
}

// The text of an outer heading stays in sight as long as its group does: that of rows stands on their first line, that
// of columns in the middle.
Rect CrosstabDrawing::labelPlace(const Surface& surface, const Side& side, const Heading& heading,
                                 const formats::Font& font) const {
    const int padding = surface.scale()(Padding);
    // A heading of one line keeps its full extent and scrolls away with it; a longer one uses just
    // the stretch in sight.
    const Band seen = side.isOneLine(heading) ? heading.along : heading.seen;
    Rect place = layout_.area(side, seen, heading.across).inset(padding, 0);
    if (side.axis == AxisId::Columns) return place;
    place.left += crosstab_.indentOf(heading, surface.scale());
    const int line = surface.lineHeight(font);
    const Line* first = side.lineAt(seen.begin);
    // Half of what the first line in sight leaves free, which centres the label there: a row of 25
    // and a text line of 15 give 5.
    const int above = std::max(0, ((first != nullptr ? first->along.size() : place.height()) - line) / 2);
    // Near its end the group pushes the label out instead of letting it run into the next one.
    // With 5 above, a line of 15 and an end at 110, the label stands no lower than 90, even if the
    // place begins at 88 and would ask for 93.
    const int top = std::min(place.top + above, heading.along.end - above - line);
    // The place is never lower than one text line, even when less of the group is in sight.
    return {place.left, top, place.right, std::max(place.bottom, top + line)};
}

// ---- What separates them, and the current cell

void CrosstabDrawing::drawBorders(Surface& surface) const {
    const Rect corner = layout_.section(Part::Headings, Part::Headings);
    const int right = layout_.columns.band(Part::Total).end, bottom = layout_.rows.band(Part::Total).end;
    const int width = lineWidth(surface);
    const Stroke strong{.ink = Tone::StrongLine, .width = width};
    surface.fill(corner, Tone::Heading);
    // Headings of rows can stand behind some columns. The line then has to begin at those columns,
    // not at the corner.
    const int left = std::min(corner.left, layout_.columns.band(Part::Members).begin);
    // An axis without members shows where the first ones go.
    for (const Side* side : {&layout_.rows, &layout_.columns}) {
        // Paper gets no such strip; it only shows where to drop something.
        if (crosstab_.view(side->axis).count() > 0 || !isWindow_) continue;
        const Rect strip = layout_.behind(*side);
        surface.fill(strip, Tone::Heading);
        surface.line({strip.left, strip.bottom - width}, {strip.right, strip.bottom - width}, strong);
        surface.line({strip.right - width, strip.top}, {strip.right - width, strip.bottom}, strong);
    }
    const auto across = [&](int y) { surface.line({left, y - width}, {right, y - width}, strong); };
    const auto down = [&](int x) { surface.line({x - width, corner.top}, {x - width, bottom}, strong); };
    across(corner.bottom);
    if (corner.width() > 0) down(corner.right);
    // What is scrolled goes below a total that stays.
    if (layout_.rows.band(Part::Total).size() > 0) across(layout_.rows.band(Part::Total).begin);
    // The line lies just before the total, on the last dots of the scrolled columns.
    if (layout_.columns.band(Part::Total).size() > 0) down(layout_.columns.band(Part::Total).begin);
}

void CrosstabDrawing::drawMark(Surface& surface) const {
    const Stroke mark{.ink = Tone::Mark, .width = surface.scale()(MarkWidth)};
    const auto indexOn = [&](AxisId axis) {
        return crosstab_.view(axis).index(crosstab_.report().current(axis).position);
    };
    const Position row = indexOn(AxisId::Rows), column = indexOn(AxisId::Columns);
    // With a current member on both axes, the mark goes round their cell; with one only, the loop
    // below frames its heading instead.
    if (row != NoPosition && column != NoPosition) {
        const Line *down = layout_.rows.find(row), *across = layout_.columns.find(column);
        // The current cell may be scrolled out of sight, and then nothing is marked.
        if (down == nullptr || across == nullptr) return;
        // Keeps the frame of a cell that is partly scrolled away from running over headings or
        // totals.
        const auto saved = surface.within(layout_.section(across->part, down->part));
        surface.frame(layout_.area(*down, *across), mark);
        return;
    }
    for (const Side* side : {&layout_.rows, &layout_.columns}) {
        const Position index = side->axis == AxisId::Rows ? row : column;
        const int level = crosstab_.report().current(side->axis).level;
        // A heading can span several positions, so it is asked whether it covers the current one
        // on that level. The frame goes round its visible stretch.
        for (const Heading& heading : side->headings)
            if (index != NoPosition && heading.blank == 0 && heading.has(crosstab_.view(side->axis), index, level))
                surface.frame(layout_.area(*side, heading.seen, heading.across), mark);
    }
}

}  // namespace page
