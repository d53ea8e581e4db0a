// How large the rows, columns and headings of a crosstab are.
#include <algorithm>
#include <map>
#include <numeric>

#include "client/page/crosstab/crosstab.h"

namespace page {

using grid::AxisId;
using grid::NoExtent;
using grid::NoPosition;
using grid::Position;

namespace {

// As stored: at 96 dots an inch.
constexpr int ColumnWidth = 103, RowLevelWidth = 103;
constexpr int RoundRow = 10;         // more than its font needs
constexpr int RoundColumnLabel = 8;  // above and below two lines of it
constexpr int Padding = 8;           // before and behind a text

// What somebody set for a level, in whichever block.
int toldExtent(const grid::Axis& axis, int level) {
    int told = NoExtent;
    for (const grid::Block& block : axis.content().blocks) {
        int first = 0;
        for (const grid::Group& group : block) {
            if (level >= first && level < first + group.levelCount())
                told = std::max(told, group.levels[static_cast<std::size_t>(level - first)].extent);
            first += group.levelCount();
        }
    }
    return told;
}

// What each position of an axis takes.
class PieceRule {
  public:
    PieceRule(const Crosstab& crosstab, const grid::AxisView& view, int usual, const Surface& surface)
        : crosstab_(crosstab),
          view_(view),
          usual_(usual),
          scale_(surface.scale()),
          surface_(&surface),
          dragged_(crosstab.draggedIn(view.axis().id())) {}

    // All formats that rows have are met while the sizes are made. Later there is nothing to measure with.
    void forgetSurface() { surface_ = nullptr; }
    void setGap(Position before, int size) { gapBefore_ = before, gap_ = size; }

    std::vector<Position> special(grid::Span indexes) const {
        std::vector<Position> special;
        if (isIndented()) {
            special.resize(static_cast<std::size_t>(indexes.count()));
            std::iota(special.begin(), special.end(), indexes.first);
            return special;
        }
        for (const grid::SpecialPosition& each :
             view_.axis().special({view_.position(indexes.first), view_.position(indexes.last)}))
            if (const Position index = view_.index(each.position); index != NoPosition) special.push_back(index);
        const std::size_t own = special.size();
        if (indexes.has(gapBefore_)) special.push_back(gapBefore_);
        for (Position index = std::max(dragged_.first, indexes.first); index <= std::min(dragged_.last, indexes.last);
             ++index)
            special.push_back(index);
        if (special.size() == own) return special;
        std::ranges::sort(special);
        const auto [behind, end] = std::ranges::unique(special);
        special.erase(behind, end);
        return special;
    }

    void pieces(Position index, std::vector<Piece>& pieces) {
        pieces.clear();
        if (index == gapBefore_) pieces.push_back({.size = gap_, .isGap = true});
        if (isIndented())
            addLines(index, pieces);
        else
            pieces.push_back({.size = sizeOf(index, 0), .cells = index});
        addBlanks(index, pieces);
    }

  private:
    bool isRow() const { return view_.axis().id() == AxisId::Rows; }
    bool isIndented() const { return isRow() && crosstab_.settings().layout != CrosstabLayout::Standard; }

    // One for each heading that begins there, the outermost first. In an outline the total of a group stands on the
    // group's own line and has none further down.
    void addLines(Position index, std::vector<Piece>& pieces) {
        const bool isOutline = crosstab_.settings().layout == CrosstabLayout::Outline;
        const int outermost = view_.levels(index) - 1;
        for (int level = std::min(view_.starts(index), outermost); level >= 0; --level) {
            if (view_.joined(index, level)) continue;
            int innermost = level;
            while (innermost > 0 && view_.joined(index, innermost - 1)) --innermost;
            if (innermost == 0) {
                if (isOutline && level < outermost && crosstab_.isTotal(view_, index, level)) continue;
                pieces.push_back({.size = sizeOf(index, level), .level = level, .cells = index});
                continue;
            }
            const Position last = view_.span(index, level).last;
            const bool hasTotal = isOutline && crosstab_.isTotal(view_, last, 0);
            pieces.push_back({.size = sizeOf(index, level), .level = level, .cells = hasTotal ? last : NoPosition});
        }
    }

    // Behind a position stand the blanks of all headings that end there, from the innermost one outwards.
    void addBlanks(Position index, std::vector<Piece>& pieces) const {
        if (crosstab_.report().mode() != grid::Mode::Reporter) return;
        const int ends = std::min(view_.ends(index), view_.levels(index) - 1);
        for (int level = 0; level <= ends; ++level) {
            const grid::Axis::Home home = view_.axis().home(view_.position(index), level);
            if (!home || view_.joined(index, level)) continue;
            int blank = 0;
            for (const grid::Blank& each : view_.axis().own(home).blanks) {
                const int told = draggedExtent(index, level, ++blank).value_or(each.extent);
                pieces.push_back({.size = told >= 0 ? scale_(told) : usual_, .level = level, .blank = blank});
            }
        }
    }

    // Members get numbers by this, so it is asked only for what an edge is dragged of.
    std::optional<int> draggedExtent(Position index, int level, int blank) const {
        if (!dragged_.has(index)) return std::nullopt;
        return crosstab_.draggedExtent({view_.axis().id(), view_.at(index, level), blank});
    }

    // As somebody set it; else rows are as high as the font of their own heading needs.
    int sizeOf(Position index, int level) {
        if (const std::optional<int> extent = draggedExtent(index, level, 0)) return scale_(*extent);
        const grid::Axis& axis = view_.axis();
        const grid::Axis::Home home = axis.home(view_.position(index), level);
        // Only "Other" has no home. Asking others by their homes gives them no numbers, which they need for nothing.
        const grid::Member& own = home ? axis.own(home) : axis.own(view_.at(index, level));
        const int told = isRow() ? own.rowExtent : own.columnExtent;
        if (told >= 0) return scale_(told);
        if (!isRow() || own.format == grid::NoFormat || crosstab_.looks() == nullptr) return usual_;
        const auto [known, isNew] = heights_.try_emplace(own.format, usual_);
        if (isNew && surface_ != nullptr) {
            const formats::Look& look = crosstab_.headingLook({axis.id(), view_.position(index), level});
            known->second = surface_->lineHeight(look.font) + scale_(RoundRow);
        }
        return known->second;
    }

    const Crosstab& crosstab_;
    const grid::AxisView& view_;
    int usual_;
    Scale scale_;
    const Surface* surface_;
    grid::Span dragged_;  // positions in sight, while an edge of theirs is dragged
    std::map<grid::FormatId, int> heights_;
    Position gapBefore_ = NoPosition;
    int gap_ = 0;
};

}  // namespace

// The stored boundary counts groups, as none is ever parted.
Position Crosstab::floatingColumn() const {
    int groups = settings_.floatingRowBoundary;
    const grid::AxisView& columns = view(AxisId::Columns);
    if (groups <= 0 || columns.count() == 0) return NoPosition;
    Position index = 0;
    for (; groups > 0; --groups) {
        const Position next = columns.span(index, columns.levels(index) - 1).last + 1;
        if (next >= columns.count()) break;  // one group stays behind them
        index = next;
    }
    return index > 0 ? index : NoPosition;
}

// The total of an axis with one level stays in sight while the others are scrolled.
bool Crosstab::keepsTotal(AxisId id) const {
    const grid::AxisView& view = this->view(id);
    const bool isShown = id == AxisId::Rows ? settings_.showRowSummary : settings_.showColumnSummary;
    if (id == AxisId::Rows && settings_.layout != CrosstabLayout::Standard) return false;
    return report().mode() == grid::Mode::Explorer && isShown && view.axis().endsInSummary() && view.count() > 1 &&
           view.levels(0) == 1;
}

Crosstab::Measures Crosstab::usualMeasures(const Surface& surface) const {
    const Scale scale = surface.scale();
    const formats::Font& font = defaultFont();
    const int line = surface.lineHeight(font);
    Measures measures;
    measures.usual = {line + scale(RoundRow), scale(ColumnWidth)};
    const int levels[] = {scale(RowLevelWidth), 2 * (scale(-font.height) + scale(RoundColumnLabel))};
    for (std::size_t side = 0; side < 2; ++side) {
        const grid::Axis& axis = views_[side].axis();
        const bool isShared = side == 0 && settings_.layout != CrosstabLayout::Standard;
        for (int level = 0; level < (isShared ? 1 : std::max(1, axis.mostLevels())); ++level) {
            const int told = isShared ? axis.headingExtent() : toldExtent(axis, level);
            measures.levels[side].push_back(told > 0 ? scale(told) : levels[side]);
        }
    }
    return measures;
}

// Nothing is cut at first sight: what nobody sized grows to what its texts need.
Crosstab::Measures Crosstab::widened(Measures measures, const Surface& surface, const CrosstabDrawing& drawing) const {
    const Layout& layout = drawing.layout();
    const int padding = 2 * surface.scale()(Padding);
    const CellTexts& texts = drawing.texts();
    const auto extent = [&](const CellTexts::Text& text, int width = 0) {
        return surface.extent(text.text, texts.looks()[static_cast<std::size_t>(text.look)].font, width);
    };
    int& column = measures.usual[1];
    for (std::size_t row = 0; row < layout.rows.lines.size(); ++row)
        for (std::size_t i = 0; i < layout.columns.lines.size(); ++i)
            column = std::max(column, extent(texts.cell(row, i)).width + padding);

    for (std::size_t i = 0; i < layout.columns.headings.size(); ++i) {
        const Heading& heading = layout.columns.headings[i];
        if (heading.level != 0) continue;  // outer ones have the room of their group
        const CellTexts::Text& label = texts.heading(layout.columns, i);
        const int room = heading.across.size();
        while (column < layout.room.width() / 3 && extent(label, column - padding).height > room)
            column += surface.scale()(Padding);
    }
    for (std::size_t i = 0; i < layout.rows.headings.size(); ++i) {
        const Heading& heading = layout.rows.headings[i];
        const bool isShared = measures.levels[0].size() == 1;
        const std::size_t place = isShared ? 0 : static_cast<std::size_t>(heading.level);
        const int told = isShared ? views_[0].axis().headingExtent() : toldExtent(views_[0].axis(), heading.level);
        if (told > 0) continue;
        const int needed = extent(texts.heading(layout.rows, i)).width + padding + indentOf(heading, surface.scale());
        const int missing = std::min(needed, layout.room.width() / 2) - heading.across.size();
        measures.levels[0][place] = std::max(measures.levels[0][place], layout.rows.levels[place].size() + missing);
    }
    return measures;
}

Crosstab::Measures Crosstab::limited(Measures measures, Rect room) {
    std::vector<int>& levels = measures.levels[0];
    const int all = std::accumulate(levels.begin(), levels.end(), 0), most = room.width() / 3 * 2;
    if (all > most && most > 0)
        for (int& level : levels) level = static_cast<int>(std::int64_t{level} * most / all);
    return measures;
}

std::array<AxisSizes, 2> Crosstab::sizesOf(const Measures& measures, const Surface& surface) const {
    std::array<AxisSizes, 2> sizes;
    for (std::size_t side = 0; side < sizes.size(); ++side) {
        const auto rule = std::make_shared<PieceRule>(*this, views_[side], measures.usual[side], surface);
        if (side == 1)
            rule->setGap(floatingColumn(), std::accumulate(measures.levels[0].begin(), measures.levels[0].end(), 0));
        sizes[side] = {views_[side].count(),
                       {.usual = measures.usual[side],
                        .pieces = [rule](Position index, std::vector<Piece>& pieces) { rule->pieces(index, pieces); },
                        .special = [rule](grid::Span indexes) { return rule->special(indexes); }}};
        rule->forgetSurface();
    }
    return sizes;
}

}  // namespace page
