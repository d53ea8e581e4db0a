#include "client/page/crosstab/crosstab.h"

#include <algorithm>

#include "client/grid/grid.h"
#include "client/page/page.h"

namespace page {

using grid::AxisId;
using grid::NoExtent;
using grid::Position;

namespace {

// As stored: at 96 dots an inch.
constexpr int ColumnWidth = 103, RowLevelWidth = 103;
constexpr int RoundRow = 10;         // more than its font needs
constexpr int RoundColumnLabel = 8;  // above and below two lines of it
constexpr int Padding = 8;           // before and behind a text

constexpr std::size_t indexOf(AxisId axis) {
    return static_cast<std::size_t>(axis);
}
constexpr AxisId along(Direction direction) {
    return direction == Direction::Across ? AxisId::Columns : AxisId::Rows;
}

int levelsOf(const grid::Axis& axis) {
    int most = 1;
    for (const grid::Block& block : axis.content().blocks) {
        int levels = 0;
        for (const grid::Group& group : block) levels += group.levelCount();
        most = std::max(most, levels);
    }
    return most;
}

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

// What the innermost member has of its own. Asking so gives it no number, which others than "Other" need for nothing.
const grid::Member& ownOf(const grid::AxisView& view, Position index) {
    const grid::Axis& axis = view.axis();
    const grid::Axis::Home home = axis.home(view.position(index), 0);
    return home ? axis.own(home) : axis.own(view.at(index, 0));
}

}  // namespace

std::unique_ptr<Frame> makeCrosstab(Page& page) {
    return std::make_unique<Crosstab>(page);
}

Crosstab::Crosstab(Page& page)
    : Frame(page),
      views_{grid::AxisView(page.report().axis(AxisId::Rows)), grid::AxisView(page.report().axis(AxisId::Columns))} {}

grid::Grid& Crosstab::report() const {
    return page().report();
}
const grid::Selection& Crosstab::selection() const {
    return page().selection();
}

bool Crosstab::isSelected(AxisId id, const Line& line) const {
    const grid::AxisView& view = this->view(id);
    const Position position = view.position(line.index);
    if (line.blank != 0) return selection().has(grid::MemberRef{id, view.at(line.index, line.level), line.blank});
    for (int level = 0; level < view.levels(line.index); ++level)
        if (selection().has(grid::Place{id, position, level})) return true;
    return false;
}

void Crosstab::set(const CrosstabSettings& settings) {
    settings_ = settings;
    mustFit_ = true;
}

// ---- Sizes

void Crosstab::updateViews() {
    const bool isExplorer = report().mode() == grid::Mode::Explorer;
    const bool shown[] = {settings_.showRowSummary, settings_.showColumnSummary};
    for (std::size_t side = 0; side < views_.size(); ++side)
        views_[side].setFilter({.withoutSummaries = isExplorer && !shown[side],
                                .withoutNestedSummaries = isExplorer && !settings_.showNestedSummaries});
}

// The total of an axis with one level stays in sight while the others are scrolled.
bool Crosstab::keepsTotal(AxisId id) const {
    const grid::AxisView& view = this->view(id);
    const bool isShown = id == AxisId::Rows ? settings_.showRowSummary : settings_.showColumnSummary;
    return report().mode() == grid::Mode::Explorer && isShown && view.axis().endsInSummary() && view.count() > 1 &&
           view.levels(0) == 1;
}

Crosstab::Measures Crosstab::usualMeasures(const Surface& surface) const {
    const Scale scale = surface.scale();
    const formats::Font font;
    const int line = surface.lineHeight(font);
    Measures measures;
    measures.usual = {line + scale(RoundRow), scale(ColumnWidth)};
    const int levels[] = {scale(RowLevelWidth), 2 * (scale(-font.height) + scale(RoundColumnLabel))};
    for (std::size_t side = 0; side < 2; ++side) {
        const grid::Axis& axis = views_[side].axis();
        for (int level = 0; level < levelsOf(axis); ++level) {
            const int told = toldExtent(axis, level);
            measures.levels[side].push_back(told > 0 ? scale(told) : levels[side]);
        }
    }
    return measures;
}

// Nothing is cut at first sight: what nobody sized grows to what its texts need.
Crosstab::Measures Crosstab::widened(Measures measures, const Surface& surface, const CrosstabDrawing& drawing) const {
    const Layout& layout = drawing.layout();
    const int padding = 2 * surface.scale()(Padding);
    const formats::Font plain, bold{.weight = formats::Font::Bold};
    int& column = measures.usual[1];
    for (std::size_t row = 0; row < layout.rows.lines.size(); ++row)
        for (std::size_t i = 0; i < layout.columns.lines.size(); ++i)
            column = std::max(column, surface.extent(drawing.cell(row, i), plain).width + padding);

    for (std::size_t i = 0; i < layout.columns.headings.size(); ++i) {
        const Heading& heading = layout.columns.headings[i];
        if (heading.level != 0) continue;  // outer ones have the room of their group
        const std::string& label = drawing.label(layout.columns, i);
        const int room = heading.across.size();
        while (column < layout.room.width() / 3 && surface.extent(label, bold, column - padding).height > room)
            column += surface.scale()(Padding);
    }
    for (std::size_t i = 0; i < layout.rows.headings.size(); ++i) {
        const Heading& heading = layout.rows.headings[i];
        int& level = measures.levels[0][static_cast<std::size_t>(heading.level)];
        if (toldExtent(views_[0].axis(), heading.level) > 0) continue;
        const int missing = surface.extent(drawing.label(layout.rows, i), bold).width + padding - heading.across.size();
        if (missing > 0)
            level =
                std::max(level, std::min(layout.rows.levels[static_cast<std::size_t>(heading.level)].size() + missing,
                                         layout.room.width() / 2));
    }
    return measures;
}

AxisSizes Crosstab::sizesOf(AxisId id, const Measures& measures, Scale scale) const {
    const grid::AxisView& view = this->view(id);
    const int usual = measures.usual[indexOf(id)];
    AxisSizes::Rule rule;
    rule.usual = usual;
    rule.special = [&view](grid::Span indexes) {
        std::vector<Position> special;
        for (const grid::SpecialPosition& each :
             view.axis().special({view.position(indexes.first), view.position(indexes.last)}))
            if (const Position index = view.index(each.position); index != grid::NoPosition) special.push_back(index);
        return special;
    };
    rule.pieces = [&view, usual, scale](Position index, std::vector<Piece>& pieces) {
        const auto size = [&](int told) { return told >= 0 ? scale(told) : usual; };
        const grid::Member& own = ownOf(view, index);
        const bool isRow = view.axis().id() == AxisId::Rows;
        pieces.assign(1, {.size = size(isRow ? own.rowExtent : own.columnExtent), .cells = index});
        int blank = 0;
        for (const grid::Blank& each : own.blanks) pieces.push_back({.size = size(each.extent), .blank = ++blank});
    };
    return {view.count(), std::move(rule)};
}

// ---- Layout

std::unique_ptr<CrosstabDrawing> Crosstab::draw(const Measures& measures, Scale scale, Rect room,
                                                const PagePart& part) {
    std::array<AxisSizes, 2> sizes{sizesOf(AxisId::Rows, measures, scale), sizesOf(AxisId::Columns, measures, scale)};
    std::array<SideWish, 2> wishes;
    for (std::size_t side = 0; side < 2; ++side) {
        SideWish& wish = wishes[side];
        wish.view = &views_[side];
        wish.sizes = &sizes[side];
        wish.levels = measures.levels[side];
        wish.keepsTotal = keepsTotal(static_cast<AxisId>(side));
        const Scrolled& scrolled = scrolled_[side];
        wish.scrolled = sizes[side].begin(std::min(scrolled.first, views_[side].count())) + scrolled.offset;
    }
    if (!part.isWindow) {
        wishes[0].only = part.rows;
        wishes[1].only = part.columns;
    }
    Layout layout = page::layOut(room, wishes[0], wishes[1]);
    if (part.isWindow) sizes_ = std::move(sizes);
    return std::make_unique<CrosstabDrawing>(*this, std::move(layout), part.isWindow);
}

std::unique_ptr<Drawing> Crosstab::layOut(const Surface& surface, Rect room, const PagePart& part) {
    updateViews();
    const bool fits = mustFit_ || !part.isWindow || scale_ != surface.scale();
    Measures measures = fits ? usualMeasures(surface) : measures_;
    std::unique_ptr<CrosstabDrawing> drawing = draw(measures, surface.scale(), room, part);
    if (fits) {
        const Measures needed = widened(measures, surface, *drawing);
        if (needed != measures) drawing = draw(needed, surface.scale(), room, part);
        measures = needed;
    }
    if (!part.isWindow) return drawing;

    measures_ = measures;
    scale_ = surface.scale();
    mustFit_ = false;
    for (const Side* side : {&drawing->layout().rows, &drawing->layout().columns}) {
        const std::size_t i = indexOf(side->axis);
        const Position first = sizes_[i].at(side->scrolled);
        scrolled_[i] = {first, static_cast<int>(side->scrolled - sizes_[i].begin(first))};
        scrolling_[i] = {side->scrolled, side->most, side->band(Part::Members).size(), measures.usual[i]};
    }
    return drawing;
}

// ---- Scrolling

Scrolling Crosstab::scrolling(Direction direction) const {
    return scrolling_[indexOf(along(direction))];
}

void Crosstab::scrollTo(Direction direction, std::int64_t place) {
    const std::size_t side = indexOf(along(direction));
    const AxisSizes& sizes = sizes_[side];
    const std::int64_t wanted = std::clamp<std::int64_t>(place, 0, scrolling_[side].most);
    Position first = sizes.at(wanted);
    // To the end all of the last one must come into sight.
    if (wanted - sizes.begin(first) > sizes.size(first) / 2 || wanted == scrolling_[side].most)
        first += wanted > sizes.begin(first) ? 1 : 0;
    scrolled_[side] = {first, 0};
}

void Crosstab::scrollBy(Direction direction, int distance) {
    const std::size_t side = indexOf(along(direction));
    const std::int64_t wanted = std::clamp<std::int64_t>(scrolling_[side].place + distance, 0, scrolling_[side].most);
    const Position first = sizes_[side].at(wanted);
    scrolled_[side] = {first, static_cast<int>(wanted - sizes_[side].begin(first))};
    scrolling_[side].place = wanted;
}

void Crosstab::hear(grid::Hint hint, const grid::HintInfo&) {
    using grid::Hint;
    if (hint == Hint::Anything || hint == Hint::Drilled || hint == Hint::Filtered) mustFit_ = true;
}

}  // namespace page
