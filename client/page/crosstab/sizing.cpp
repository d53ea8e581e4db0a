// Rows, columns and levels of headings that the user sizes: by an edge that he drags, with all that is selected, or by
// a double-click to what they hold. The report changes once, when the edge is released.
#include <algorithm>

#include <QImage>
#include <QPalette>

#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"

namespace page {

using grid::AxisId;
using grid::MemberRef;
using grid::NoExtent;
using grid::NoPosition;
using grid::Position;

namespace {

constexpr int Padding = 8, RoundLabel = 10;  // as stored: at 96 dots an inch

}  // namespace

// Keeps the size and the point at which the drag began; size() measures each move from these. The
// edge of a level has no members, and that is how draggedExtent() passes it by.
void Crosstab::beginSizing(const Pointer& pointer) {
    const Hit& edge = pointer.hit;
    sizing_ = std::make_unique<Sizing>(Sizing{.from = edge, .at = pointer.at});
    sizing_->size = edge.cursor == Cursor::RowHeight ? edge.area.height() : edge.area.width();
    if (!edge.isLevelEdge) sizing_->members = sizedWith(edge);
}

// A selected row or column is sized with all others that are selected.
std::vector<MemberRef> Crosstab::sizedWith(const Hit& edge) const {
    const grid::Axis& axis = report().axis(edge.place.axis);
    // With the blank included, as the blank behind a member is sized apart from the member itself.
    const MemberRef own{axis.id(), axis.at(edge.place.position, edge.place.level), edge.blank};
    if (!selection().has(own)) return {own};
    std::vector<MemberRef> members = selection().members(axis.id());
    for (MemberRef& each : members) {  // an outer heading stands for the last row or column below it
        // Blanks get an empty home and stay as they are, as does a member for which the axis has
        // no position.
        const grid::Axis::Home home = each.blank == 0 ? axis.home(each.member) : grid::Axis::Home();
        const Position first = home ? axis.next(each.member) : NoPosition;
        if (first == NoPosition) continue;
        // Turns the depth in the tree, which grows inwards, into a level, which grows outwards.
        // With three levels from 0 on, a depth of 1 gives level 2 and a depth of 3 gives level 0.
        const int level = axis.innermostLevel(home.block, home.group) + axis.group(home).levelCount() -
                          axis.group(home).tree->depthOf(home.node);
        each.member = axis.at(axis.span(first, level).last, 0);
    }
    return members;
}

// Nothing is written to the report yet. The extent stays in sizing_, and draggedExtent() and
// withDraggedLevel() give it out until the edge is released.
void Crosstab::size(Point to) {
    Sizing& sizing = *sizing_;
    const int moved = sizing.from.cursor == Cursor::RowHeight ? to.y - sizing.at.y : to.x - sizing.at.x;
    // Counted from the start of the drag, so that rounding doesn't add up: an edge of 100 pulled
    // from 300 to 340 gives 140, however many moves that took. Below 1 it can't go, even if it is
    // pulled past its beginning.
    sizing.extent = std::max(1, scale_.stored(sizing.size + moved));
    areSizesOld_ = true;
    page().layOutAgain();
}

void Crosstab::endSizing(const Sizing& sizing) {
    areSizesOld_ = true;
    page().layOutAgain();
    // An edge that wasn't moved, or was brought back to where it began, makes no change and so
    // nothing to undo. Both are compared as stored, where a small move may round to the same
    // number.
    if (sizing.extent == NoExtent || sizing.extent == scale_.stored(sizing.size)) return;
    grid::Change change(report(), grid::UndoText::DragSize);
    setExtent(sizing.from, sizing.members, sizing.extent);
    change.done();
}

// Serves both the drag and the double-click. The extent is as stored, not in pixels, and the
// members don't matter for the edge of a level.
void Crosstab::setExtent(const Hit& edge, const std::vector<MemberRef>& members, int extent) {
    const AxisId id = edge.place.axis;
    if (!edge.isLevelEdge) {
        report().edit().setExtent(members, extent);
        return;
    }
    // In these layouts all levels of the rows share one band, so there is one extent for them all.
    if (id == AxisId::Rows && settings_.layout != CrosstabLayout::Standard) {
        report().edit().setHeadingExtent(id, extent);
        return;
    }
    // Each block keeps extents for its own levels and is addressed by its first position that is
    // shown; a block with none is passed over.
    const grid::Axis& axis = report().axis(id);
    for (int block = 0; block < static_cast<int>(axis.content().blocks.size()); ++block)
        if (const Position first = axis.toShown(axis.firstOf(block)); first != NoPosition)
            report().edit().setLevelExtent({id, first, edge.place.level}, extent);
}

// ---- What is seen meanwhile

std::optional<int> Crosstab::draggedExtent(const MemberRef& member) const {
    if (sizing_ == nullptr || sizing_->extent == NoExtent) return std::nullopt;
    // For the edge of a level the list is empty, so no member is found and each keeps its own
    // extent.
    return std::ranges::find(sizing_->members, member) == sizing_->members.end() ? std::nullopt
                                                                                 : std::optional(sizing_->extent);
}

grid::Span Crosstab::draggedIn(AxisId axis) const {
    const bool isDragged = sizing_ != nullptr && sizing_->extent != NoExtent && !sizing_->from.isLevelEdge;
    const std::vector<Line>& lines = layout_.side(axis).lines;
    if (!isDragged || sizing_->from.place.axis != axis || lines.empty()) return {};
    // The total's lines come last, but its index may lie far behind the others. With members 12 to
    // 30 in sight and a total at 99, the span is 12 to 30; the total's index counts only if
    // nothing else is in sight.
    const auto total = std::ranges::find(lines, Part::Total, &Line::part);
    return {lines.front().index, total == lines.begin() ? total->index : std::prev(total)->index};
}

// Works on a copy, so the measures of the caller stay as they were. The extent is scaled back from
// its stored form, as the levels are measured in pixels.
Crosstab::Measures Crosstab::withDraggedLevel(Measures measures) const {
    if (sizing_ == nullptr || sizing_->extent == NoExtent || !sizing_->from.isLevelEdge) return measures;
    const grid::Place& place = sizing_->from.place;
    measures.levels[static_cast<std::size_t>(place.axis)][static_cast<std::size_t>(place.level)] =
        scale_(sizing_->extent);
    return measures;
}

// ---- What their texts need

namespace {

// What "Other" gathers, and what a calculation was called at first.
std::string originOf(const grid::Grid& report, const grid::Axis& axis, grid::MemberId member) {
    using support::TextId;
    constexpr std::size_t most = 20;
    const grid::MemberKind kind = axis.kind(member);
    if (kind == grid::MemberKind::Other) {
        const std::vector<QmdsId> gathered = axis.gatheredCategories();
        std::string all = "\n" + std::string(support::text(TextId::RolledUpCategories));
        // Of 25 gathered categories the first 20 are named and dots stand for the rest, so that
        // the tip can't grow without end.
        for (std::size_t i = 0; i < std::min(most, gathered.size()); ++i)
            all += "\n" + report.cube().category(gathered[i]).label();
        return gathered.size() > most ? all + "\n..." : all;
    }
    const std::string first = axis.label(member, grid::LabelKind::Cube);
    // Plain members tell nothing more, and neither does a calculation that still has its first
    // label.
    const bool tellsMore = kind != grid::MemberKind::Plain && first != axis.label(member);
    return tellsMore ? "\n" + std::string(support::text(TextId::ExplainedCalculation)) + first : std::string();
}

}  // namespace

// Labels, which may be cut; a figure only where signs stand in its place.
std::string Crosstab::tip(const Hit& hit) const {
    if (hit.what == Hit::What::Heading && hit.blank == 0) {
        const grid::Axis& axis = report().axis(hit.place.axis);
        const grid::MemberId member = axis.at(hit.place.position, hit.place.level);
        return axis.label(member) + originOf(report(), axis, member);
    }
    if (hit.what != Hit::What::Cell || looks() == nullptr) return {};
    const QmdsValue value = report().cells().value(hit.row, hit.column);
    const formats::CellLook& look = looks()->cell(hit.row, hit.column, value);
    // Texts are measured on a surface, and a surface needs an image; nothing is painted on this
    // one.
    QImage nothing(1, 1, QImage::Format_RGB32);
    const Surface surface(nothing, Target::Screen, Theme(QPalette()), scale_);
    const std::string text = look.text(value);
    // The padding counts on both sides. Unscaled, a cell of 60 has 44 for its text, so a figure of
    // 45 is cut and gets a tip.
    const bool isCut = surface.extent(text, look.font).width > hit.area.width() - 2 * scale_(Padding);
    return isCut ? text : std::string();
}

// Measures the headings and cells of the present layout, so what is scrolled away has no say in
// the result.
void Crosstab::fit(const Hit& edge) {
    QImage nothing(1, 1, QImage::Format_RGB32);
    const Surface surface(nothing, Target::Screen, Theme(QPalette()), scale_);
    const CrosstabDrawing drawing(*this, layout_, scale_, true);
    const CellTexts& texts = drawing.texts();
    const Side& side = layout_.side(edge.place.axis);
    // One band for several levels; the widest label of them all then decides, not just those on
    // the level of the edge.
    const bool isRow = side.axis == AxisId::Rows, isIndented = side.levels.size() == 1 && side.depth > 1;
    const auto extent = [&](const CellTexts::Text& text) {
        return surface.extent(text.text, texts.looks()[static_cast<std::size_t>(text.look)].font);
    };
    // Used for the edge of a level. Headings of rows need their width here, with the indent; those
    // of columns need their height.
    const auto across = [&](std::size_t heading) {  // what a label needs across its axis
        const Size size = extent(texts.heading(side, heading));
        return isRow ? size.width + 2 * scale_(Padding) + indentOf(side.headings[heading], scale_)
                     : size.height + scale_(RoundLabel);
    };
    // Used for the edge of a row or column, where width and height change places.
    const auto along = [&](std::size_t heading) {
        const Size size = extent(texts.heading(side, heading));
        return isRow ? size.height + scale_(RoundLabel) : size.width + 2 * scale_(Padding);
    };

    // Spans all calls of set() below, so that several fitted rows or columns make one change;
    // without any, done() isn't called.
    grid::Change change(report(), {support::TextId::UndoAutoResize, support::TextId::RedoAutoResize});
    bool isChanged = false;
    const auto set = [&](const std::vector<MemberRef>& members, int needed) {
        if (needed == 0) return;  // out of sight
        setExtent(edge, members, scale_.stored(needed));
        isChanged = true;
    };
    if (edge.isLevelEdge) {
        int needed = 0;
        for (std::size_t i = 0; i < side.headings.size(); ++i)
            if (isIndented || side.headings[i].level == edge.place.level) needed = std::max(needed, across(i));
        set({}, needed);
    } else {
        // Unlike a drag, which gives all members one extent, this fits each of the selected ones
        // to its own texts.
        for (const MemberRef& member : sizedWith(edge)) {
            const auto isOfMember = [&](Position index) {
                return report().axis(side.axis).at(view(side.axis).position(index), 0) == member.member;
            };
            int needed = 0;
            // A heading over several lines is left out, or its long label would widen a single one
            // of them. Blanks have texts of their own and don't count either.
            for (std::size_t i = 0; i < side.headings.size(); ++i)
                if (side.headings[i].blank == 0 && isOfMember(side.headings[i].index) &&
                    side.isOneLine(side.headings[i]))
                    needed = std::max(needed, along(i));
            // Columns also have to hold their figures, while rows go by the height of their labels
            // alone. The test for the member stands in the inner condition, so the cells of other
            // columns aren't measured.
            for (std::size_t i = 0; i < side.lines.size() && !isRow; ++i)
                for (std::size_t row = 0; row < layout_.rows.lines.size() && isOfMember(side.lines[i].index); ++row)
                    needed = std::max(needed, extent(texts.cell(row, i)).width + 2 * scale_(Padding));
            set({member}, needed);
        }
    }
    if (isChanged) change.done();
}

}  // namespace page
