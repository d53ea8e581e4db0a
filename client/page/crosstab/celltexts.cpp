/*
 * Builds the texts and looks of one layout in a single pass, in the constructor. The values in
 * sight are fetched first, then headings and cells are added in the order of the layout, so that
 * its indexes also find the texts. Texts refer to their looks by number in one shared list. Looks
 * owned by the formats are recognized by address, changed copies by what they contain. The
 * addresses serve during construction alone.
 */
#include "client/page/crosstab/celltexts.h"

#include <algorithm>

#include "client/grid/grid.h"
#include "client/grid/valuetext.h"
#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"

namespace page {

using formats::Look;
using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

constexpr Position NearEnough = 64;  // labels of positions so close to each other are asked for together

// Where they lie on the axis.
grid::Span positionsOf(const grid::AxisView& view, const Side& side, Part part) {
    // An empty span stands for nothing found yet, and fetch() skips it. Lines hold indexes of the
    // view, which leaves out hidden members, while the cube is asked by position.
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

CellTexts::CellTexts(Crosstab& crosstab, const Layout& layout)
    : crosstab_(&crosstab), columns_(layout.columns.lines.size()) {
    fetch(layout);
    addHeadings(layout.rows);
    addHeadings(layout.columns);
    addCells(layout);
    known_.clear();  // these looks are gone with the next change
}

void CellTexts::fetch(const Layout& layout) const {
    // Each pair of parts gets a rectangle of its own. One span over scrolled members and a total
    // kept in sight would also fetch everything that lies between them.
    for (const Part down : cellParts)
        for (const Part across : cellParts) {
            const grid::Span rows = positionsOf(crosstab_->view(AxisId::Rows), layout.rows, down);
            const grid::Span columns = positionsOf(crosstab_->view(AxisId::Columns), layout.columns, across);
            if (rows.count() > 0 && columns.count() > 0) crosstab_->report().cells().fetch(rows, columns);
        }
}

// ---- Looks

int CellTexts::number(const Look& look) {
    // The number is the size of the list before the look is added, so it is the index that the
    // look gets. Equal looks at different addresses get different numbers, which costs a little
    // room but saves comparing them for each cell.
    const auto [known, isNew] = known_.try_emplace(&look, static_cast<int>(looks_.size()));
    if (isNew) looks_.push_back(look);
    return known->second;
}

// For looks that were changed in a local variable: its address says nothing and is soon used
// again, so it must not get into known_. The search is linear but the list stays short, as equal
// copies share one entry.
int CellTexts::numberOfCopy(const Look& look) {
    const auto same = std::ranges::find_if(looks_, [&](const Look& each) {
        return each.font == look.font && each.pattern == look.pattern && each.align == look.align;
    });
    if (same != looks_.end()) return static_cast<int>(same - looks_.begin());
    looks_.push_back(look);
    return static_cast<int>(looks_.size()) - 1;
}

// Totals of Explorer reports stand out: in the font that the user chose for them, else in bold.
int CellTexts::summaryLook(const Look& look, AxisId axis) {
    const CrosstabSettings& settings = crosstab_->settings();
    Look summary = look;
    const bool isIndented = axis == AxisId::Rows && settings.layout == CrosstabLayout::Indented;
    // Cells of total rows come here with AxisId::Rows as well, so they are aligned like their
    // headings.
    if (isIndented && settings.indent == 2) summary.align = formats::Align::Right;
    // Bold is for totals that still have the default font. One whose format names another font
    // keeps it unchanged.
    if (axis == AxisId::Rows ? settings.ownRowSummary : settings.ownColumnSummary)
        summary.font = axis == AxisId::Rows ? settings.rowSummaryFont : settings.columnSummaryFont;
    else if (look.font == crosstab_->defaultFont())
        summary.font.weight = formats::Font::Bold;
    return numberOfCopy(summary);
}

// ---- Headings

std::vector<std::string> CellTexts::labelsOf(const Side& side) const {
    // Labels are asked for level by level in batches, each with one call for the span from its
    // first to its last heading. This needs the headings of one level in ascending order. Headings
    // of blanks keep an empty label.
    const grid::AxisView& view = crosstab_->view(side.axis);
    std::vector<std::string> labels(side.headings.size());
    for (int level = 0; level < side.depth; ++level) {
        std::vector<std::size_t> wanted;
        const auto ask = [&] {
            if (wanted.empty()) return;
            // The answer has one label for each position of the span, also for those that have no
            // heading here, so each is picked by its distance from the first.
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
            // The distance counts from the heading before, not from the start of the batch.
            // Indexes 10, 70 and 200 give one call for 10 to 70 and another for 200.
            if (!wanted.empty() && heading.index - side.headings[wanted.back()].index > NearEnough) ask();
            wanted.push_back(i);
        }
        ask();
    }
    return labels;
}

void CellTexts::addHeadings(const Side& side) {
    const CrosstabSettings& settings = crosstab_->settings();
    const bool isRows = side.axis == AxisId::Rows;
    const bool hasOwnText = isRows ? settings.ownRowSummary : settings.ownColumnSummary;
    const std::string& ownText = isRows ? settings.rowSummaryText : settings.columnSummaryText;
    const grid::AxisView& view = crosstab_->view(side.axis);
    std::vector<std::string> labels = labelsOf(side);
    std::vector<Text>& texts = headings_[static_cast<std::size_t>(side.axis)];
    // Each heading adds exactly one text, since heading() looks texts up by the index of the
    // heading in the side.
    for (std::size_t i = 0; i < side.headings.size(); ++i) {
        const Heading& heading = side.headings[i];
        const Look& look = crosstab_->headingLook({side.axis, view.position(heading.index), heading.level});
        Text& text = texts.emplace_back(std::move(labels[i]), 0);
        if (heading.blank == 0 && crosstab_->isTotal(view, heading.index, heading.level)) {
            text.look = summaryLook(look, side.axis);
            // An own text that was left empty does not wipe out the label of the member.
            if (hasOwnText && !ownText.empty()) text.text = ownText;
        } else if (const grid::Place place{side.axis, view.position(heading.index), heading.level};
                   settings.showSets && crosstab_->report().sets().at(place) != nullptr) {
            Look ofSet = look;
            // The pattern is set in a copy, as the look itself belongs to the formats and other
            // headings may use it. Totals do not get here, so they are not marked as parts of
            // sets.
            ofSet.pattern.style = settings.setsPattern;
            text.look = numberOfCopy(ofSet);
        } else {
            text.look = number(look);
        }
    }
}

// ---- Cells

void CellTexts::addCells(const Layout& layout) {
    const grid::AxisView &rows = crosstab_->view(AxisId::Rows), &columns = crosstab_->view(AxisId::Columns);
    const CrosstabSettings& settings = crosstab_->settings();
    // Cells count as those of a total when their innermost member, level 0, is one. Without an own
    // font for that axis they keep the look from the formats.
    const auto isOwn = [&](const grid::AxisView& view, const Line& line, bool hasOwnFont) {
        return hasOwnFont && line.cells != NoPosition && crosstab_->isTotal(view, line.cells, 0);
    };
    const grid::Cells& cells = crosstab_->report().cells();
    formats::CellLooks* looks = crosstab_->looks();
    cells_.reserve(layout.rows.lines.size() * columns_);
    for (const Line& row : layout.rows.lines) {
        const bool ownRow = isOwn(rows, row, settings.ownRowSummary);
        for (const Line& column : layout.columns.lines) {
            // Added before anything is skipped: cell() computes row * columns_ + column, so lines
            // without cells need their empty texts too.
            Text& text = cells_.emplace_back();
            if (row.cells == NoPosition || column.cells == NoPosition) continue;
            const Position down = rows.position(row.cells), across = columns.position(column.cells);
            const QmdsValue value = cells.value(down, across);
            if (looks == nullptr) {
                text = {grid::valueText(value), number(crosstab_->plainCell())};
                continue;
            }
            const formats::CellLook& look = looks->cell(down, across, value);
            text = {look.text(value), number(look)};
            // Where a total row crosses a total column, the row decides.
            if (ownRow)
                text.look = summaryLook(look, AxisId::Rows);
            else if (isOwn(columns, column, settings.ownColumnSummary))
                text.look = summaryLook(look, AxisId::Columns);
        }
    }
}

}  // namespace page
