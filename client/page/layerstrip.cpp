/*
 * Shows the report's current layer in a strip and changes it by arrows, slider or wheel. The layer
 * is read from the report each time and not kept here. Laying out makes a StripDrawing, which
 * fixes the places and texts and later names the part under a point; pointer() chooses its action
 * by that part. Between press and release, slide_ or mayDrag_ tells what a move means.
 */
#include "client/page/layerstrip.h"

#include <algorithm>
#include <utility>

#include <QPainterPath>

#include "client/page/page.h"
#include "client/page/surface.h"

namespace page {

using grid::AxisId;
using grid::Position;

namespace {

// As stored: at 96 dots an inch.
constexpr int Padding = 8, ArrowWidth = 24, ArrowSize = 4;
constexpr int TrackWidth = 120, TrackHeight = 2, ThumbWidth = 8, ThumbHeight = 14;
constexpr Position ManyLayers = 10;  // too many to step through: a slider leads to them
constexpr grid::UndoText ChangeLayer{support::TextId::UndoChangeLayer, support::TextId::RedoChangeLayer};
constexpr int WheelForLayer = 40;  // less than a notch of a wheel
constexpr int HelpOfLayers = 1199;

// Travels as Hit::part from StripDrawing::hit to LayerStrip::pointer and tip.
enum StripPart : int { Elsewhere, Label, Back, Forth, Track };

formats::Look lookOf(const Page& page, Position layer) {
    if (page.looks() == nullptr) return {};
    return page.looks()->heading({AxisId::Layers, layer, 0});
}

// Works out places and texts once, in the constructor, so another layer shows only after a new
// layout. It refers to the strip and page and must not outlive them.
class StripDrawing final : public Drawing {
  public:
    StripDrawing(LayerStrip& strip, const Page& page, const Surface& surface, Rect room)
        : strip_(strip), page_(page), room_(room), look_(lookOf(page, strip.layer())) {
        const Scale scale = surface.scale();
        label_ = page.report().axis(AxisId::Layers).fullLabel(strip.layer());
        count_ = support::text(support::TextId::LayerOfLayers,
                               {std::to_string(strip.layer() + 1), std::to_string(strip.count())});
        // On paper, or with a single layer, arrows and track get no width. Empty rectangles are
        // then neither drawn nor hit, so no further flag is needed.
        const bool hasOthers = strip.count() > 1 && !surface.isPaper();
        // Places are dealt out from the right: forth, back, track, count. At scale 1 in a room
        // from 0 to 600 with ten layers, forth is 576 to 600, back 552 to 576 and the track 432 to
        // 552.
        forth_ = {room.right - (hasOthers ? scale(ArrowWidth) : 0), room.top, room.right, room.bottom};
        back_ = forth_.moved(-forth_.width(), 0);
        const bool hasTrack = hasOthers && strip.count() >= ManyLayers && room.width() > 4 * scale(TrackWidth);
        track_ = {back_.left - (hasTrack ? scale(TrackWidth) : 0), room.top, back_.left, room.bottom};
        const std::int64_t way = track_.width() - scale(ThumbWidth);
        // A track implies at least ManyLayers layers, so the divisor is not zero. For position 3
        // of ten, a way of 112 gives 112 * 3 / 9 = 37, so a track from 432 has its thumb at 469.
        if (hasTrack) thumb_ = track_.left + static_cast<int>(way * strip.layer() / (strip.count() - 1));
        const int countWidth = surface.extent(count_, look_.font).width + 2 * scale(Padding);
        countPlace_ = {track_.left - countWidth, room.top, track_.left, room.bottom};
        const int width = surface.extent(label_, look_.font).width + 2 * scale(Padding);
        // The label gives way to the count when the room is narrow.
        labelPlace_ = {room.left, room.top, std::min(room.left + width, countPlace_.left), room.bottom};
    }

    void draw(Surface& surface) const override {
        const auto saved = surface.within(room_);
        const Scale scale = surface.scale();
        surface.fill(room_, Tone::Heading);
        surface.fill(room_, look_.pattern);
        // The selection is a matter of the screen and is left out on paper.
        if (!surface.isPaper() && page_.selection().has(grid::Place{AxisId::Layers, strip_.layer(), 0}))
            surface.fill(room_, Tone::Selection);
        formats::applyLook(look_, surface);
        surface.text(labelPlace_.inset(scale(Padding), 0), label_);
        surface.text(countPlace_.inset(scale(Padding), 0), count_, {.across = formats::Align::Right});
        drawTrack(surface);
        drawArrow(surface, back_, -1);
        drawArrow(surface, forth_, 1);
        const int line = std::max(1, scale(1));
        surface.line({room_.left, room_.bottom - line}, {room_.right, room_.bottom - line},
                     {.ink = Tone::StrongLine, .width = line});
    }

    Hit hit(Point point) const override {
        if (!room_.has(point)) return {};
        Hit hit{.what = Hit::What::Content, .frame = &strip_, .area = room_, .help = HelpOfLayers};
        hit.place = {AxisId::Layers, strip_.layer(), 0};
        const std::pair<Rect, StripPart> parts[] = {
            {labelPlace_, Label}, {back_, Back}, {forth_, Forth}, {track_, Track}};
        // The area shrinks from the whole strip to the part; for the track, pointer() takes it as
        // the slider's extent.
        for (const auto& [place, part] : parts)
            if (place.has(point)) hit.part = part, hit.area = place;
        if (hit.part != Label) return hit;
        const grid::Editor& edit = page_.report().edit();
        hit.cursor = edit.canDrillDown(hit.place) ? Cursor::DrillDown
                     : edit.canDrillUp(hit.place) ? Cursor::DrillUp
                                                  : Cursor::Arrow;
        return hit;
    }

  private:
    void drawTrack(Surface& surface) const {
        if (track_.isEmpty()) return;
        const Scale scale = surface.scale();
        const auto centred = [&](int left, int right, int height) {
            const int top = (track_.top + track_.bottom - scale(height)) / 2;
            return Rect{left, top, right, top + scale(height)};
        };
        surface.fill(centred(track_.left, track_.right, TrackHeight), Tone::StrongLine);
        surface.fill(centred(thumb_, thumb_ + scale(ThumbWidth), ThumbHeight), Tone::Text);
    }

    void drawArrow(Surface& surface, const Rect& place, int direction) const {
        if (place.isEmpty()) return;
        // The direction mirrors the arrow about its centre: with size 4 and x = 564, the back
        // arrow starts at 566, has its tip at 562 and returns to 566.
        const double size = surface.scale()(ArrowSize), x = (place.left + place.right) / 2.0,
                     y = (place.top + place.bottom) / 2.0;
        QPainterPath arrow({x - direction * size / 2, y - size});
        arrow.lineTo(x + direction * size / 2, y);
        arrow.lineTo(x - direction * size / 2, y + size);
        surface.shape(arrow, {}, {.ink = Tone::Text, .width = surface.scale()(1)});
    }

    LayerStrip& strip_;
    const Page& page_;
    Rect room_, labelPlace_, countPlace_, track_, back_, forth_;
    int thumb_ = 0;
    formats::Look look_;
    std::string label_, count_;
};

}  // namespace

Position LayerStrip::layer() const {
    return page().report().current(AxisId::Layers).position;
}
Position LayerStrip::count() const {
    return page().report().axis(AxisId::Layers).count();
}

int LayerStrip::height(const Surface& surface, int) const {
    // Leaves two fifths of a line as spare height: a line of 20 gives 28.
    return surface.lineHeight(lookOf(page(), layer()).font) * 7 / 5;
}

std::unique_ptr<Drawing> LayerStrip::layOut(const Surface& surface, Rect room, const PagePart&) {
    return std::make_unique<StripDrawing>(*this, page(), surface, room);
}

// Wraps around at both ends: with five layers, -1 becomes 4 and 5 becomes 0. An empty axis has to
// return first, as the remainder would divide by zero.
void LayerStrip::show(Position layer) {
    if (count() == 0) return;
    grid::Change change(page().report(), ChangeLayer);
    page().report().setCurrent({AxisId::Layers, (layer + count()) % count(), 0});
    change.done();
}

void LayerStrip::scrollBy(Direction direction, int distance) {
    if (direction != Direction::Down) return;
    // Small turns add up: 25 and 25 give no step, then one, with 10 left over. Division truncates
    // towards zero, so turning back works alike.
    turned_ += distance;
    const int layers = turned_ / WheelForLayer;
    turned_ %= WheelForLayer;
    // Unlike the arrows, the wheel stops at the first and last layer. The inner max keeps the
    // clamp's bounds in order when there are no layers.
    const Position wanted = std::clamp(layer() + layers, 0, std::max(count() - 1, 0));
    if (wanted != layer()) show(wanted);
}

// ---- Pointer

bool LayerStrip::pointer(const Pointer& pointer) {
    const int part = pointer.hit.part;
    switch (pointer.act) {
        case Pointer::Act::Press:
            if (part == Track) {
                // Must be set before slideTo, which reads the track from it. The starting layer is
                // compared at release.
                slide_ = {pointer.hit.area, layer()};
                slideTo(pointer.at.x);
            } else if (part == Back || part == Forth) {
                show(layer() + (part == Back ? -1 : 1));
            } else {
                press(pointer);
            }
            return true;
        case Pointer::Act::Move:
            if (slide_) return slideTo(pointer.at.x), true;
            // Taking the flag back lets one press start at most one drag.
            if (!std::exchange(mayDrag_, false)) return false;
            page().host().startDrag(page().report().pack(page().selection().members(AxisId::Layers)),
                                    page().report().axis(AxisId::Layers).fullLabel(layer()));
            return true;
        case Pointer::Act::Release:
            mayDrag_ = false;
            // A slide that returns to the layer it began on opens no Change.
            if (const auto slide = std::exchange(slide_, {}); slide && slide->from != layer()) {
                grid::Change change(page().report(), ChangeLayer);
                change.done();
            }
            return true;
        case Pointer::Act::DoubleClick:
            if (part == Label) return drill();
            if (part == Elsewhere) page().host().goToLayer();
            return true;
        case Pointer::Act::Menu:
            page().host().openMenu(pointer.hit, pointer.at);
            return true;
    }
    return false;
}

// The report follows the slider; all of its way is one step.
void LayerStrip::slideTo(int x) {
    if (count() == 0) return;
    const std::int64_t last = count() - 1, width = std::max(1, slide_->track.width() - 1);
    // A pointer beyond the track's ends counts as the end itself, so the slider can be pulled past
    // them.
    const std::int64_t at = std::clamp<std::int64_t>(x - slide_->track.left, 0, width);
    // Rounds to the nearest layer. With ten layers and a track of 120, last is 9 and width 119; at
    // = 60 gives (540 + 59) / 119 = 5, and at = 119 gives 9.
    const auto wanted = static_cast<Position>((last * at + width / 2) / width);
    if (wanted == layer()) return;
    page().report().setCurrent({AxisId::Layers, wanted, 0});
    // No Change is opened while sliding, so the new layer has to be laid out explicitly.
    page().layOutAgain();
}

void LayerStrip::press(const Pointer& pointer) {
    grid::Selection& selection = page().selection();
    const grid::Place here{AxisId::Layers, layer(), 0};
    const grid::MemberRef member{AxisId::Layers, page().report().axis(AxisId::Layers).at(here.position, 0)};
    if (pointer.keys & Qt::ShiftModifier) {
        // Only the layers are rebuilt from the anchor; what is selected on other axes stays.
        selection.clear(AxisId::Layers);
        selection.range({AxisId::Layers, anchor_, 0}, here);
        return;
    }
    anchor_ = here.position;
    if (pointer.keys & Qt::ControlModifier) return selection.toggle(member);
    // A plain press on a selected layer keeps the selection, since a following move drags all
    // selected layers. On an unselected one it clears every axis and selects that layer alone,
    // without readying a drag.
    mayDrag_ = selection.has(member);
    if (mayDrag_) return;
    selection.clear();
    selection.select(member);
}

bool LayerStrip::drill() {
    grid::Grid& report = page().report();
    const grid::Place here{AxisId::Layers, layer(), 0};
    const bool isDown = report.edit().canDrillDown(here);
    grid::Change change(report, isDown ? grid::UndoText::DrillDown : grid::UndoText::DrillUp);
    // Returns before done() when the layer could be drilled neither way.
    if ((isDown ? report.edit().drillDown(here) : report.edit().drillUp(here)) != grid::Outcome::Done) return false;
    change.done();
    return true;
}

// ---- Drops and tips

DropOffer LayerStrip::drop(Point, const Dragged& dragged) {
    const bool isExplorer = page().report().mode() == grid::Mode::Explorer;
    const auto* bundle = std::get_if<grid::Bundle>(&dragged.what);
    // Without a current layer the drop aims at position 0, so that an empty axis can take one too.
    const grid::Place place{AxisId::Layers, std::max(layer(), 0), 0};
    // Explorer mode replaces what is there and takes only a bundle with categories. Otherwise a
    // move goes before the current layer, while a copy, or a drop on an empty axis, goes after.
    const grid::Insert how = isExplorer                       ? grid::Insert::Replace
                             : count() > 0 && !dragged.copies ? grid::Insert::Before
                                                              : grid::Insert::After;
    if (isExplorer && (bundle == nullptr || bundle->categories.empty())) return {};
    // The action runs after this call has returned, so it holds its own copies of the place and of
    // what is dragged.
    return {place, how, {}, [&page = page(), place, how, dragged] { return page.insert(place, how, dragged); }};
}

std::string LayerStrip::tip(const Hit& hit) const {
    // The strip may have too little room for the whole label, so the tip gives it in full.
    return hit.part == Label ? page().report().axis(AxisId::Layers).fullLabel(layer()) : std::string();
}

}  // namespace page
