/*
 * Turns the report and the choices for one chart into a picture, and the picture into a drawing
 * for a window or a sheet. layOut gets its tiles from picture(), which first brings data_ up to
 * date and then either leaves the work to nest() or describes one range and lays it out as a
 * single tile. The drawing shares the finished picture, and window_ keeps the one of the window
 * for pointer, keys and drops. hear() marks the data as old, so the next layout or count of sheets
 * reads it again. Files go through read and write, with kept_ holding what neither understands.
 */
#include "client/charts/chartframe.h"

#include <algorithm>

#include "client/grid/grid.h"
#include "client/page/page.h"

namespace charts {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;
using page::Rect;

namespace {

constexpr int CaptionInset = 4;

// It shares the picture, so it can still draw after the frame has dropped or replaced window_. The
// frame is held by reference and must outlive it.
class ChartDrawing final : public page::Drawing {
  public:
    ChartDrawing(ChartFrame& frame, std::shared_ptr<const ChartPicture> picture, bool isWindow)
        : frame_(frame), picture_(std::move(picture)), isWindow_(isWindow) {}

    void draw(page::Surface& surface) const override {
        const auto saved = surface.within(picture_->room);
        drawCaptions(surface);
        // Marks are asked for at each drawing rather than stored in the picture, so they follow
        // the selection without a new layout. Paper gets none.
        for (const Tile& tile : picture_->tiles) tile.scene.draw(surface, isWindow_ ? frame_.marks(tile) : Marks());
        for (const Rect& rule : picture_->rules) surface.fill(rule, page::Tone::ThinLine);
        if (picture_->warning.empty()) return;
        surface.setFont({});
        surface.setTextColor(page::Tone::Quiet);
        const Rect& room = picture_->room;
        // One line at the bottom of the room, the height that picture() took away from the chart
        // when it set the warning.
        const int line = surface.lineHeight({}), inset = surface.scale()(CaptionInset);
        surface.text({room.left + inset, room.bottom - line, room.right - inset, room.bottom}, picture_->warning,
                     {.across = formats::Align::Center});
    }

    page::Hit hit(page::Point point) const override {
        if (!picture_->room.has(point)) return {};
        // Captions come before tiles. A point in neither still gives a hit with this frame, as
        // content of the whole room.
        for (const Caption& caption : picture_->captions)
            if (caption.place.has(point)) return hitOf(caption);
        for (const Tile& tile : picture_->tiles)
            if (tile.place.has(point)) return frame_.hitOf(tile, tile.scene.at(point));
        return {.what = page::Hit::What::Content, .frame = &frame_, .area = picture_->room};
    }

  private:
    page::Hit hitOf(const Caption& caption) const {
        // A caption without a member names the measure. It answers as the title of the first
        // scale, so a double-click on it opens the same dimension as in a plain chart.
        if (caption.member.position == NoPosition)
            return frame_.hitOf(picture_->tiles.front(), {Element::ScaleTitle, 0});
        return {.what = page::Hit::What::Heading,
                .frame = &frame_,
                .area = caption.place,
                .column = caption.member.position,
                .place = caption.member};
    }

    void drawCaptions(page::Surface& surface) const {
        if (picture_->captions.empty()) return;
        const Rect& room = picture_->room;
        // Height and top come from the first caption, the width from the room, so the captions
        // have to lie in one row.
        Rect strip = picture_->captions.front().place;
        strip.left = room.left;
        strip.right = room.right;
        surface.fill(strip, page::Tone::Heading);
        // At least one dot, or the line would vanish at a small scale.
        const int line = std::max(1, surface.scale()(1)), inset = surface.scale()(CaptionInset);
        for (const Caption& caption : picture_->captions) {
            const bool isMeasure = caption.member.position == NoPosition;
            surface.setFont({});
            surface.setTextColor(isMeasure ? page::Tone::Quiet : page::Tone::Text);
            surface.text(caption.place.inset(isMeasure ? 0 : inset, 0), caption.text,
                         {.across = isMeasure ? formats::Align::Left : formats::Align::Center});
        }
        surface.fill({strip.left, strip.bottom - line, strip.right, strip.bottom}, page::Tone::StrongLine);
    }

    ChartFrame& frame_;
    std::shared_ptr<const ChartPicture> picture_;
    bool isWindow_;
};

}  // namespace

// The kind is kept by reference, here and in data_, so it must outlive the frame, as the entries
// of the static table do.
ChartFrame::ChartFrame(page::Page& page, const ChartKind& kind)
    : Frame(page), kind_(kind), settings_(newSettings(kind.kind)), data_(page, kind), handling_(page) {}

void ChartFrame::set(const ChartSettings& settings) {
    settings_ = settings;
    page().layOutAgain();
}

// isNested_ is only the wish. It is kept, and written to files, while the kind or the mode of the
// report rules it out, and takes effect again once the report is back in Explorer mode.
bool ChartFrame::isNested() const {
    return isNested_ && kind_.canBeNested && page().report().mode() == grid::Mode::Explorer;
}
void ChartFrame::setNested(bool isNested) {
    isNested_ = isNested;
    page().layOutAgain();
}

grid::AxisVocabulary ChartFrame::vocabulary() const {
    if (isNested()) return grid::AxisVocabulary::Crosstab;
    return grid::vocabularyOf(static_cast<int>(kind_.kind));
}

// Those of the row that a chart shows are the row itself.
std::optional<bool> ChartFrame::showsTotals(AxisId axis) const {
    if (isNested() || axis == AxisId::Layers || (axis == AxisId::Rows && kind_.isSingle)) return std::nullopt;
    return axis == AxisId::Rows ? settings_.showsRowSummary : settings_.showsColumnSummary;
}
void ChartFrame::showTotals(AxisId axis, bool on) {
    (axis == AxisId::Rows ? settings_.showsRowSummary : settings_.showsColumnSummary) = on;
    page().layOutAgain();
}

void ChartFrame::fade(Fading which) {
    const auto isChosen = [&](const grid::MemberRef& each) { return page().selection().has(each); };
    // Selected members are taken out even when they are about to be added, so none is listed
    // twice. NotSelected ends with this step, and None empties the list.
    std::erase_if(faint_, [&](const grid::MemberRef& each) { return which == Fading::None || isChosen(each); });
    if (which == Fading::Selected)
        for (const grid::MemberRef& each : page().selection().members()) faint_.push_back(each);
    page().layOutAgain();
}

// ---- Layout

// The largest part beside each legend that stands at an edge; one in the middle lies over its chart.
Rect ChartFrame::besideLegends(Rect room, bool isPaper) const {
    for (const auto& frame : page().frames()) {
        if (frame->role() != page::Role::Floating || !frame->properties().isVisible) continue;
        // Cut to the room as it is by now, so a legend that lies wholly in a part already given up
        // no longer counts.
        const Rect legend = frame->properties().in(isPaper ? page::View::Page : page::View::Normal) & room;
        if (legend.isEmpty()) continue;
        const Rect sides[] = {{room.left, room.top, legend.left, room.bottom},
                              {legend.right, room.top, room.right, room.bottom},
                              {room.left, room.top, room.right, legend.top},
                              {room.left, legend.bottom, room.right, room.bottom}};
        const auto size = [](const Rect& place) {
            return place.isEmpty() ? 0 : std::int64_t{place.width()} * place.height();
        };
        const Rect& largest = *std::ranges::max_element(sides, {}, size);
        // The room shrinks only if at least half of it remains. In a room of 1000 by 600, a legend
        // over the rightmost 200 leaves 800 by 600, which is taken; one from 400 to 600 across and
        // 200 to 400 down leaves at best 400 by 600, so the chart keeps the whole room.
        if (2 * size(largest) >= size(room)) room = largest;
    }
    return room;
}

ChartPicture ChartFrame::picture(const page::Surface& surface, Rect room, const page::PagePart& part) {
    // Comes first, as all below reads the cells, views and isCut() that this brings up to date.
    data_.update(settings_, isNested());
    ChartPicture picture{.room = room};
    if (isNested()) {
        NestedPicture nested = nest(data_, surface, room, part, nestedScroll_);
        picture.tiles = std::move(nested.tiles);
        picture.captions = std::move(nested.captions);
        picture.rules = std::move(nested.rules);
        return picture;
    }
    Rect place = besideLegends(room, !part.isWindow);
    if (data_.isCut()) {
        picture.warning = support::text(support::TextId::ChartIsCut);
        place.bottom -= surface.lineHeight({});
    }
    ChartRange range = data_.inSight(!part.isWindow);
    // A sheet made by pages() brings its own columns; without them the range stays as inSight()
    // gave it.
    if (!part.isWindow && part.columns.count() > 0) range.columns = part.columns;
    ChartPart shown = data_.describe(range, part);
    if (kind_.shape == Shape::Field) {
        const auto isFaint = [&](AxisId axis, Position position) {
            // Fading is remembered by member, not by position, so it stays with its row or column
            // when these move.
            const grid::MemberRef member{axis, page().report().axis(axis).at(position, 0)};
            return std::ranges::find(faint_, member) != faint_.end();
        };
        for (const Position row : shown.rows) shown.chart.faintSeries.push_back(isFaint(AxisId::Rows, row));
        for (const Position column : shown.columns) shown.chart.faintGroups.push_back(isFaint(AxisId::Columns, column));
    }
    // Rows and columns go along with the scene, as its nodes know only indexes; hitOf and marks
    // turn these into positions and back.
    picture.tiles.push_back(
        {charts::layOut(shown.chart, surface, place), std::move(shown.rows), std::move(shown.columns), place});
    return picture;
}

std::unique_ptr<page::Drawing> ChartFrame::layOut(const page::Surface& surface, Rect room, const page::PagePart& part) {
    // The flag is cleared by the one layout that serves it, so later scrolling isn't undone. A
    // sheet is ruled out first and leaves the flag for the window.
    if (part.isWindow && std::exchange(mustShow_, false)) bringIntoSight();
    auto picture = std::make_shared<const ChartPicture>(this->picture(surface, room, part));
    if (part.isWindow) {
        // Only the window's picture is kept, so printing doesn't change what the pointer meets.
        window_ = picture;
        scale_ = surface.scale();
    }
    return std::make_unique<ChartDrawing>(*this, std::move(picture), part.isWindow);
}

// So many groups on each sheet as the user wants.
std::vector<page::PagePart> ChartFrame::pages(const page::Surface&, Rect) {
    data_.update(settings_, isNested());
    const Position count = data_.columns().count();
    // At least 1, or the loop below would not advance.
    const int most = std::max(settings_.scrolling.mostPrinted, 1);
    if (!data_.scrolls() || count <= most) return {{.isWindow = false}};
    std::vector<page::PagePart> parts;
    // Ends are inclusive: 20 columns at 8 a sheet give 0 to 7, 8 to 15 and 16 to 19.
    for (Position first = 0; first < count; first += most)
        parts.push_back({.isWindow = false, .columns = {first, std::min(first + most, count) - 1}});
    return parts;
}

// ---- Changes

void ChartFrame::hear(grid::Hint hint, const grid::HintInfo&) {
    using grid::Hint;
    if (hint == Hint::Anything || hint == Hint::Drilled) {
        data_.forget();
        handling_.giveUp();  // what the pointer holds may be gone
        // Its positions may no longer fit the report. Until the next layout, whatever needs
        // window_ finds nothing and gives up.
        window_ = nullptr;
    }
    const bool isMoved = hint == Hint::PlaceMoved || hint == Hint::FollowColumn || hint == Hint::FollowRow;
    if (isMoved || hint == Hint::Drilled) {
        mustShow_ = true;
        page().layOutAgain();
    }
}

// ---- Files

namespace {

struct Flag {
    const char* name;
    bool ChartSettings::*member;
};
// What tells the displays of one kind apart, and which totals it shows. All are on where they are missing.
constexpr Flag flags[] = {{"ShowDepth", &ChartSettings::hasDepth},
                          {"Vertical", &ChartSettings::isUpright},
                          {"ShowSummaryRow", &ChartSettings::showsRowSummary},
                          {"ShowSummaryCol", &ChartSettings::showsColumnSummary}};
constexpr char NestedName[] = "FrameCompoundChart";

// Takes away what every frame has, and what this one writes itself.
void removeOwn(pugi::xml_node element) {
    // The names to remove come from a sample that FrameProperties itself writes, so they need no
    // second list here.
    pugi::xml_document other;
    pugi::xml_node sample = other.append_child("Frame");
    page::FrameProperties properties;
    properties.isVisible = properties.drawsBorder = properties.drawsGround = false;
    properties.hasOwnPattern = true;
    properties.pattern.style = 1;
    properties.write(sample);
    for (const pugi::xml_attribute& attribute : sample.attributes()) element.remove_attribute(attribute.name());
    // remove_child takes away only the first child of that name, hence the loop.
    for (const pugi::xml_node& child : sample.children())
        while (element.remove_child(child.name())) continue;
    for (const Flag& flag : flags) element.remove_attribute(flag.name);
    element.remove_attribute(NestedName);
}

}  // namespace

void ChartFrame::write(pugi::xml_node element) const {
    Frame::write(element);
    for (const Flag& flag : flags)
        if (!(settings_.*flag.member)) element.append_attribute(flag.name) = "false";
    if (isNested_) element.append_attribute(NestedName) = "true";
    const pugi::xml_node kept = kept_.first_child();
    // removeOwn has cleared these of all that is written above, so no attribute appears twice.
    // Before any read, kept is a null node and both loops do nothing.
    for (const pugi::xml_attribute& attribute : kept.attributes()) element.append_copy(attribute);
    for (const pugi::xml_node& child : kept.children()) element.append_copy(child);
}

void ChartFrame::read(pugi::xml_node element) {
    Frame::read(element);
    // A missing flag means true, the counterpart of write, which stores only false. This also
    // switches on totals that newSettings had left off.
    for (const Flag& flag : flags) settings_.*flag.member = element.attribute(flag.name).as_bool(true);
    isNested_ = element.attribute(NestedName).as_bool();
    kept_.reset();
    // Works on the copy, so the caller's element stays as it was.
    removeOwn(kept_.append_copy(element));
    data_.forget();
}

}  // namespace charts
