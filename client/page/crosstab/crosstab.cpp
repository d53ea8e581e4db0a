/*
 * A crosstab frame: it keeps the settings, the filtered views of both axes, their sizes and how
 * far each is scrolled, and makes drawings from these. layOut() brings views, measures and sizes
 * up to date in this order, because each depends on the one before. Scrolling and hints mostly
 * just change state or set flags, which the next layOut() uses up. Around a change of the report,
 * hear() first notes where the current members stand and afterwards looks for them again. For
 * paper, pages() prepares measures and sizes of their own, apart from those of the window.
 */
#include "client/page/crosstab/crosstab.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "client/grid/grid.h"
#include "client/page/page.h"

namespace page {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

// As stored: at 96 dots an inch.
constexpr int Indent = 16;         // of a level below the one round it
constexpr int SummaryIndent = 15;  // so much further left totals stand when the user wants that

// Arrays for both axes have the rows at 0 and the columns at 1, and loops here cast such indexes
// back to AxisId.
constexpr std::size_t indexOf(AxisId axis) {
    return static_cast<std::size_t>(axis);
}
// Keeps a place within int: negative ones become 0, and 3000000000 becomes 2147483647.
int near(std::int64_t place) {
    return static_cast<int>(std::clamp<std::int64_t>(place, 0, std::numeric_limits<int>::max()));
}
constexpr AxisId along(Direction direction) {
    return direction == Direction::Across ? AxisId::Columns : AxisId::Rows;
}

// What fits into one length after the other; at least one position each.
std::vector<grid::Span> cut(const AxisSizes& sizes, int length) {
    // Each span ends before the position that would be cut. With sizes of 20 and a length of 50,
    // at(50) is position 2, which ends at 60, so the span is 0 to 1.
    std::vector<grid::Span> spans;
    for (Position first = 0; first < sizes.count();) {
        const std::int64_t end = sizes.begin(first) + length;
        Position behind = sizes.at(end);
        // at() does not go beyond the last position, so without this the last one would get a span
        // of its own even where it fits.
        if (sizes.begin(behind + 1) <= end) ++behind;  // the last one
        // A position longer than the whole length still gets a span; otherwise first would stand
        // still and the loop would not end.
        behind = std::max(behind, first + 1);
        spans.push_back({first, behind - 1});
        first = behind;
    }
    // An empty axis gives one empty span, so that pages() still makes a page, for instance with
    // the headings of the other axis.
    if (spans.empty()) spans.emplace_back();
    return spans;
}

}  // namespace

std::unique_ptr<Frame> makeCrosstab(Page& page) {
    return std::make_unique<Crosstab>(page);
}

Crosstab::Crosstab(Page& page)
    : Frame(page),
      settings_(page.newCrosstabs()),
      views_{grid::AxisView(page.report().axis(AxisId::Rows)), grid::AxisView(page.report().axis(AxisId::Columns))},
      handling_(page) {}

grid::Grid& Crosstab::report() const {
    return page().report();
}
const grid::Selection& Crosstab::selection() const {
    return page().selection();
}

// Level 0 is the innermost, so the loop goes outwards from the level of the line: whoever selects
// an outer member selects the lines inside it. A line that stands for an outer heading is not
// selected through a member within it. Blanks are selected on their own, by their number.
bool Crosstab::isSelected(AxisId id, const Line& line) const {
    const grid::AxisView& view = this->view(id);
    const Position position = view.position(line.index);
    if (line.blank != 0) return selection().has(grid::MemberRef{id, view.at(line.index, line.level), line.blank});
    for (int level = line.level; level < view.levels(line.index); ++level)
        if (selection().has(grid::Place{id, position, level})) return true;
    return false;
}

bool Crosstab::isTotal(const grid::AxisView& view, Position index, int level) const {
    if (report().mode() != grid::Mode::Explorer || level < 0) return false;
    const grid::Axis::Home home = view.axis().home(view.position(index), level);
    return home && view.axis().isSummary(home);
}

// In the standard layout the setting concerns the innermost level alone and outer ones always
// wrap. In the other layouts one setting holds for all levels.
bool Crosstab::wraps(int level) const {
    if (settings_.layout != CrosstabLayout::Standard) return settings_.wrapsIndentedRows;
    return level > 0 || settings_.wrapsRows;
}

// Grows from the outermost level inwards, before scaling. With three levels, level 0 is indented
// by 2 * 16 = 32, and a total there by 32 - 15 = 17 if totals stand further left. An outermost
// total would get -15 and stays at 0.
int Crosstab::indentOf(const Heading& heading, Scale scale) const {
    const grid::AxisView& rows = view(AxisId::Rows);
    if (settings_.layout == CrosstabLayout::Standard || !settings_.indentsLabels || heading.blank != 0) return 0;
    const int depth = rows.levels(heading.index) - 1 - heading.level;
    const bool isBack = settings_.indent == 1 && isTotal(rows, heading.index, heading.level);
    return scale(std::max(0, depth * Indent - (isBack ? SummaryIndent : 0)));
}

formats::CellLooks* Crosstab::looks() const {
    return page().looks();
}
const formats::Font& Crosstab::defaultFont() const {
    return page().formats() != nullptr ? page().formats()->defaults().font : plainCell_.font;
}
const formats::Look& Crosstab::headingLook(grid::Place place) const {
    return looks() != nullptr ? looks()->heading(place) : plainHeadings_[indexOf(place.axis)];
}

// Nothing is measured yet. Both flags are needed: the measures may come out as before although the
// new settings change which lines there are.
void Crosstab::set(const CrosstabSettings& settings) {
    settings_ = settings;
    mustFit_ = areSizesOld_ = true;
}

// Outside Explorer reports both filters are off, whatever the settings say. Indexes of the views
// depend on the filters, so this must run before anything is measured or arranged.
void Crosstab::updateViews() {
    const bool isExplorer = report().mode() == grid::Mode::Explorer;
    const bool shown[] = {settings_.showRowSummary, settings_.showColumnSummary};
    for (std::size_t side = 0; side < views_.size(); ++side)
        views_[side].setFilter({.withoutSummaries = isExplorer && !shown[side],
                                .withoutNestedSummaries = isExplorer && !settings_.showNestedSummaries});
}

// ---- Layout

Layout Crosstab::arranged(const Measures& measures, const std::array<AxisSizes, 2>& sizes, Rect room,
                          const PagePart& part) const {
    std::array<SideWish, 2> wishes;
    for (std::size_t side = 0; side < wishes.size(); ++side) {
        SideWish& wish = wishes[side];
        wish.view = &views_[side];
        wish.sizes = &sizes[side];
        wish.levels = measures.levels[side];
        wish.depth = std::max(1, views_[side].axis().mostLevels());
        wish.isIndented = side == 0 && settings_.layout != CrosstabLayout::Standard;
        wish.hasGap = side == 1 && floatingColumn() != NoPosition;
        wish.keepsTotal = part.isWindow && keepsTotal(static_cast<AxisId>(side));
        // The first position is capped because it may come from a file or from before the axis
        // became shorter. begin() of count() is the end of the last position.
        wish.scrolled =
            sizes[side].begin(std::min(scrolled_[side].first, views_[side].count())) + scrolled_[side].offset;
    }
    if (!part.isWindow) {
        wishes[0].only = part.rows;
        wishes[1].only = part.columns;
    }
    // Qualified, since the member of the same name would hide the function that is meant.
    return page::layOut(room, wishes[0], wishes[1]);
}

// Of the window.
void Crosstab::arrange(const Measures& measures, const Surface& surface, Rect room) {
    // Sizes cost a walk over the special positions of the axes, so they are kept until the
    // measures or the content change. Mere scrolling uses them again.
    if (areSizesOld_ || measures != sizedWith_) sizes_ = sizesOf(sizedWith_ = measures, surface);
    areSizesOld_ = false;
    // Where the bands lie and how much room they have is known only after arranging. Hence a first
    // layout, from which the scrolling is corrected, and another after each correction.
    layout_ = arranged(measures, sizes_, room, {});
    for (std::size_t side = 0; side < 2; ++side)
        if (std::optional<int>& place = remembered_[side].place) {  // the current member goes where it was
            const Position index = views_[side].index(report().current(static_cast<AxisId>(side)).position);
            const Band& members = layout_.side(static_cast<AxisId>(side)).band(Part::Members);
            // Scrolls so that the member gets back its old distance from the beginning of the
            // band. If it begins at 500, stood at 120 and the band begins at 40, the place is 500
            // - 80 = 420. It is given as an offset from position 0 and split properly below.
            if (index != NoPosition)
                scrolled_[side] = {0, near(sizes_[side].begin(index) - std::max(*place - members.begin, 0))};
            place.reset();
            layout_ = arranged(measures, sizes_, room, {});
        }
    if (mustShow_) {
        bringIntoSight();
        layout_ = arranged(measures, sizes_, room, {});
    }
    // Takes over the place that the layout settled on, as a position and the rest within it. With
    // sizes of 20, place 55 becomes position 2 and offset 15.
    for (std::size_t side = 0; side < 2; ++side) {
        const std::int64_t scrolled = layout_.side(static_cast<AxisId>(side)).scrolled;
        const Position first = sizes_[side].at(scrolled);
        scrolled_[side] = {first, static_cast<int>(scrolled - sizes_[side].begin(first))};
    }
}

std::unique_ptr<Drawing> Crosstab::layOut(const Surface& surface, Rect room, const PagePart& part) {
    updateViews();
    const Scale scale = surface.scale();
    if (!part.isWindow) {
        // Measures and sizes for paper are those that pages() left behind, so it must have run
        // before a page is laid out.
        return std::make_unique<CrosstabDrawing>(*this, arranged(onPaper_, paperSizes_, room, part), scale, false);
    }
    const auto show = [&] {
        arrange(withDraggedLevel(limited(measures_, room)), surface, room);
        return std::make_unique<CrosstabDrawing>(*this, layout_, scale, true);
    };
    const bool fits = mustFit_ || scale_ != scale;
    // New content can lead to the same measures, which arrange() would not notice, so fitting also
    // makes the sizes old.
    areSizesOld_ = areSizesOld_ || fits;
    if (fits) measures_ = usualMeasures(surface);
    scale_ = scale;
    std::unique_ptr<CrosstabDrawing> drawing = show();
    if (fits) {
        // What the texts need is known only from a drawing. So the first one is made with the
        // usual measures, and a second one if anything has to be wider. That one is not measured
        // again.
        Measures needed = widened(measures_, surface, *drawing);
        if (needed != measures_) {
            measures_ = std::move(needed);
            drawing = show();
        }
    }
    // Reset only now, because wider measures in the second drawing can push the current member out
    // of sight again.
    mustFit_ = mustShow_ = false;
    return drawing;
}

// Down through the rows first, then to the right. All pages are measured: the largest figures, as totals are, often
// stand on the last one.
std::vector<PagePart> Crosstab::pages(const Surface& surface, Rect paper) {
    updateViews();
    std::vector<PagePart> pages;
    std::array<std::vector<grid::Span>, 2> spans;
    onPaper_ = usualMeasures(surface);
    // The first round cuts with the usual measures and measures each page; the second cuts again
    // with the widened ones, since fewer columns may then fit on a page, and stops there.
    for (const bool isMeasured : {false, true}) {
        paperSizes_ = sizesOf(onPaper_, surface);
        const auto depth = [&](std::size_t side) {
            return std::accumulate(onPaper_.levels[side].begin(), onPaper_.levels[side].end(), 0);
        };
        // The sides cross over: headings of the columns take from the height that is left for
        // rows, and headings of the rows from the width. With a height of 1000 and two column
        // levels of 20 each, 960 remain for rows.
        spans = {cut(paperSizes_[0], paper.height() - depth(1)), cut(paperSizes_[1], paper.width() - depth(0))};
        pages.clear();
        for (const grid::Span& columns : spans[1])
            for (const grid::Span& rows : spans[0])
                pages.push_back({.isWindow = false, .rows = rows, .columns = columns});
        if (isMeasured) break;
        // Collected apart from onPaper_, which layOut() reads for each page; changing it on the
        // way would no longer match paperSizes_ and the cuts.
        Measures needed = onPaper_;
        for (const PagePart& part : pages) {
            const auto drawing = layOut(surface, paper, part);
            needed = widened(std::move(needed), surface, static_cast<const CrosstabDrawing&>(*drawing));
        }
        onPaper_ = limited(std::move(needed), paper);
    }
    return pages;
}

// ---- Scrolling

Scrolling Crosstab::scrolling(Direction direction) const {
    const AxisId axis = along(direction);
    const Side& side = layout_.side(axis);
    return {side.scrolled, side.most, side.band(Part::Members).size(), measures_.usual[indexOf(axis)]};
}

void Crosstab::scrollTo(Direction direction, std::int64_t place) {
    const std::size_t side = indexOf(along(direction));
    const AxisSizes& sizes = sizes_[side];
    const std::int64_t most = layout_.side(along(direction)).most;
    // Goes to the beginning of a whole position, the nearer one. With sizes of 20, place 55 lies
    // 15 into position 2 and so leads to position 3, while place 50 stays with 2. The result may
    // be one behind the last, which arranged() allows for.
    const Position first = sizes.at(std::clamp<std::int64_t>(place, 0, most));
    const std::int64_t cut = place - sizes.begin(first);
    // At the end all of the last one comes into sight.
    const bool isNext = place >= most ? cut > 0 : cut > sizes.size(first) / 2;
    scrolled_[side] = {first + (isNext ? 1 : 0), 0};
}

void Crosstab::scrollBy(Direction direction, int distance) {
    const AxisId axis = along(direction);
    // Unlike scrollTo() this keeps the offset within a position, so that many small distances add
    // up instead of being rounded away one by one.
    const std::int64_t wanted =
        sizes_[indexOf(axis)].begin(scrolled_[indexOf(axis)].first) + scrolled_[indexOf(axis)].offset + distance;
    const std::int64_t place = std::clamp<std::int64_t>(wanted, 0, layout_.side(axis).most);
    const Position first = sizes_[indexOf(axis)].at(place);
    scrolled_[indexOf(axis)] = {first, static_cast<int>(place - sizes_[indexOf(axis)].begin(first))};
}

// Whole rows and columns are shown.
void Crosstab::bringIntoSight() {
    for (std::size_t i = 0; i < 2; ++i) {
        const auto id = static_cast<AxisId>(i);
        const Side& side = layout_.side(id);
        const Position index = views_[i].index(report().current(id).position);
        // The current member may be hidden by the filter. A total with a band of its own is in
        // sight however far the members are scrolled.
        if (index == NoPosition || (side.band(Part::Total).size() > 0 && index == views_[i].count() - 1)) continue;
        const std::int64_t begin = sizes_[i].begin(index), end = begin + sizes_[i].size(index);
        // The least scrolling that shows the end of the member. It is rounded up to a whole
        // position, but not past the member itself, whose beginning matters more when it is larger
        // than the room. With sizes of 20, a room of 50 and index 4, beyond is 100 - 50 = 50,
        // within position 2, so position 3 comes first.
        const std::int64_t beyond = end - side.band(Part::Members).size();
        if (begin < side.scrolled)
            scrolled_[i] = {index, 0};
        else if (beyond > side.scrolled) {
            const Position first = sizes_[i].at(beyond);
            scrolled_[i] = {std::min(index, first + (sizes_[i].begin(first) < beyond ? 1 : 0)), 0};
        }
    }
}

// ---- Files

void Crosstab::write(pugi::xml_node element) const {
    // The scrolled positions go into a copy, as settings_ does not follow them while scrolling.
    // Offsets within a position are not stored.
    CrosstabSettings settings = settings_;
    settings.firstRow = scrolled_[0].first;
    settings.firstColumn = scrolled_[1].first;
    settings.write(element);
    // The other name of "FrameDrawborder".
    if (!properties().drawsBorder) element.append_attribute("DrawBorder") = "false";
    Frame::write(element);
}

void Crosstab::read(pugi::xml_node element) {
    Frame::read(element);
    settings_.read(element);
    // Can only turn the border off: if the attribute is missing or true, what was read before
    // stands.
    if (!element.attribute("DrawBorder").as_bool(true)) properties().drawsBorder = false;
    // The report may have fewer positions than the file says; arranged() caps them.
    scrolled_ = {Scrolled{settings_.firstRow, 0}, Scrolled{settings_.firstColumn, 0}};
    mustFit_ = true;
}

// ---- Changes

void Crosstab::hear(grid::Hint hint, const grid::HintInfo&) {
    using grid::Hint;
    // Must happen while the old axes and the last layout still agree, because it reads positions
    // from both.
    if (hint == Hint::PlaceMoves) keepInMind();
    // Only Explorer reports have totals that could stand on lines of their own.
    if (hint == Hint::ModeChanged && report().mode() == grid::Mode::Reporter &&
        settings_.layout == CrosstabLayout::Indented)
        settings_.layout = CrosstabLayout::Outline;
    if (hint == Hint::FollowColumn || hint == Hint::FollowRow) {
        mustShow_ = true;
        page().layOutAgain();
    }
    if (hint == Hint::PlaceMoved) {
        const auto isSame = [&](std::size_t side) {
            return remembered_[side].version == views_[side].axis().version();
        };
        // If both versions are the same, just the current member has moved and is brought into
        // sight. Otherwise what was remembered must stay for follow().
        if (!isSame(0) || !isSame(1)) return;  // a change, of which more will be heard
        remembered_ = {};
        mustShow_ = true;
        page().layOutAgain();
    }
    if (hint == Hint::Anything || hint == Hint::Drilled) {
        giveUp();  // what the pointer holds may be gone
        mustFit_ = true;
        followBoundary();
        follow(hint == Hint::Drilled);
    }
}

void Crosstab::keepInMind() {
    // Remembers the outermost group at the boundary by its expression, since positions and the
    // number of groups before it may be others after the change. Zero means that there is no
    // boundary to follow.
    behindBoundary_ = 0;
    if (settings_.floatingRowBoundary > 0 || floatsNext_) {
        const grid::AxisView& columns = view(AxisId::Columns);
        const Position first = std::max(floatingColumn(), 0);
        if (const grid::MemberId group = columns.at(first, columns.levels(first) - 1))
            behindBoundary_ = columns.axis().expression(group);
    }
    for (std::size_t i = 0; i < 2; ++i) {
        const grid::Axis& axis = views_[i].axis();
        const grid::Place place = report().current(axis.id());
        const Side& side = layout_.side(axis.id());
        // Replaces all that was remembered before, including its place. The version tells later
        // whether this axis has changed at all.
        Remembered& kept = remembered_[i] = {.position = place.position, .version = axis.version()};
        if (const grid::MemberId member = axis.at(place.position, place.level))
            kept.expression = axis.expression(member);
        // The place is kept only for a member in sight among the scrolled ones. A total in its own
        // band does not move with them, so scrolling could not put it back there.
        if (const Line* line = side.find(views_[i].index(place.position)); line != nullptr && line->part != Part::Total)
            kept.place = line->along.begin;
    }
}

void Crosstab::followBoundary() {
    const grid::AxisView& columns = view(AxisId::Columns);
    // Taken out and cleared at once, so that a later hint does not move the boundary by an old
    // group.
    const Position found = columns.index(columns.axis().find(std::exchange(behindBoundary_, 0)));
    if (found == NoPosition) return;
    int groups = 0;
    // Counts the outermost groups in front of the found one. With groups of 3, 4 and 2 columns and
    // the third one found at index 7, index goes 0, 3, 7 and the boundary becomes 2. If the found
    // group is now the first, nothing is in front of it and the boundary becomes -1.
    for (Position index = 0; index < found; ++groups) index = columns.span(index, columns.levels(index) - 1).last + 1;
    settings_.floatingRowBoundary = groups > 0 ? groups : -1;
}

// After drilling others stand there, of which the first are looked at first.
void Crosstab::follow(bool isDrilled) {
    // Works on a copy, and the places go back only after both current members are set: a hint that
    // hear() gets in between would overwrite or clear remembered_.
    const std::array<Remembered, 2> before = std::exchange(remembered_, {});
    std::array<std::optional<int>, 2> places;
    for (std::size_t i = 0; i < 2 && !isDrilled; ++i) {
        const grid::Axis& axis = views_[i].axis();
        // Skips an axis where no member was kept or which has not changed since.
        if (before[i].expression == 0 || before[i].version == axis.version()) continue;
        grid::Place place = report().current(axis.id());
        const Position found = axis.find(before[i].expression, before[i].position);
        if (found == NoPosition) continue;
        // Also noted when the member kept its position, since sizes or members before it may have
        // changed. The next arrange() uses it up.
        places[i] = before[i].place;
        if (found == place.position) continue;
        place.position = found;
        report().setCurrent(place);
    }
    for (std::size_t i = 0; i < 2; ++i) remembered_[i].place = places[i];
    if (isDrilled) mustShow_ = true;
}

}  // namespace page
