/*
 * Keeps the frames of a report's page, gives each its rectangle, draws them, and leads pointer,
 * keys and drags to the right one. Changes mostly just mark the layout as stale and ask the host
 * to repaint; layOut then has arrange hand out the places and keeps the resulting drawings in
 * standing_, which draw, hit and the drag code read. Frames live in frames_, while standing_,
 * active_, pressed_ and moving_ only point to them, so a frame has to pass through forget before
 * it goes. Printing uses arrange as well, but lays out each sheet afresh and leaves standing_
 * alone.
 */
#include "client/page/page.h"

#include <algorithm>
#include <array>
#include <utility>

#include "client/page/layerstrip.h"

namespace page {

using grid::AxisId;

namespace {

// As stored: at 96 dots an inch.
constexpr int DropWidth = 3;     // of the frame round what a drop would replace
constexpr int FocusWidth = 2;    // round the active one of several displays
constexpr int CloseToEdge = 20;  // so close to an edge a drag scrolls
constexpr int HandleWidth = 6;   // of the page view's handles, in hundredths of an inch

// Keeps these frames out of moveFrame: arrange works out their places anew each time, so a dragged
// place would have no effect.
bool isStrip(const Frame& frame) {
    return frame.role() == Role::Strip || frame.role() == Role::Footer;
}

}  // namespace

Page::Page(grid::Grid& report, PageHost& host) : report_(report), host_(host), selection_(report) {}
Page::~Page() = default;

void Page::use(formats::CellLooks& looks, const formats::FormatList& formats) {
    looks_ = &looks;
    formats_ = &formats;
    layOutAgain();
}

// ---- Frames

Frame& Page::adopt(std::unique_ptr<Frame> frame, const std::string& kind, Role role) {
    // Kind and role are set only now, so a frame's constructor can't rely on them.
    frame->kind_ = kind;
    frame->role_ = role;
    frames_.push_back(std::move(frame));
    // The reference outlasts growth of frames_, since the vector moves the pointers and not the
    // frames.
    return *frames_.back();
}

Frame* Page::add(std::string_view name) {
    const Kind* kind = kinds().find(name);
    if (kind == nullptr) return nullptr;
    Frame& frame = adopt(kind->make(*this), kind->name, kind->role);
    // Without a tiling the others keep their places, and arrange gives a tile only to a display
    // whose place is still empty.
    mustTile_ = mustTile_ || tiling_.has_value();
    // Comes after adopt, because setActive marks the selected frame by going through frames_.
    if (kind->role == Role::Display) setActive(frame);
    updateLayerStrip();
    updateMeasurePlaces();
    layOutAgain();
    return &frame;
}

void Page::addStrip(Frame& strip, Role role) {
    strip.role_ = role;
    strips_.push_back(&strip);
    layOutAgain();
}

void Page::removeStrip(Frame& strip) {
    forget(strip);
    std::erase(strips_, &strip);
    layOutAgain();
}

// Nothing leads to it any more.
void Page::forget(Frame& frame) {
    // The offers and lastMove_ may lead back to this frame, so they go first.
    dragLeave();
    std::erase_if(standing_, [&](const Standing& each) { return each.frame == &frame; });
    if (pressed_ == &frame) pressed_ = nullptr;
    moving_.reset();
}

// The frame must be one of frames_, as the result of the search is used unchecked. It moves to
// gone_ instead of being destroyed, so a caller's reference holds until the next layOut.
void Page::remove(Frame& frame) {
    forget(frame);
    if (layerStrip_ == &frame) layerStrip_ = nullptr;
    const bool wasActive = active_ == &frame;
    const auto place = std::ranges::find(frames_, &frame, [](const auto& each) { return each.get(); });
    gone_.push_back(std::move(*place));
    frames_.erase(place);
    // Asked after the erase, so the frame that left can't be chosen. The first visible display
    // takes over, or none.
    if (wasActive) active_ = displays().empty() ? nullptr : displays().front();
    updateMeasurePlaces();
    mustTile_ = mustTile_ || tiling_.has_value();
    layOutAgain();
}

// Removes the old frame and adopts the new one at the end, then rotates it back into the old
// position. With A, B, C and B replaced by D: A, C after remove, A, C, D after adopt, A, D, C
// after the rotation.
Frame* Page::replace(Frame& frame, std::string_view name) {
    const Kind* kind = kinds().find(name);
    if (kind == nullptr) return nullptr;
    const auto indexOf = [this](const Frame& each) {
        return std::ranges::find(frames_, &each, [](const auto& own) { return own.get(); }) - frames_.begin();
    };
    const std::ptrdiff_t place = indexOf(frame);
    // Both are read before remove, which picks another active display and may ask for new tiles.
    const bool wasActive = active_ == &frame, mustTile = mustTile_;
    const FrameProperties properties = frame.properties();
    remove(frame);
    Frame& other = adopt(kind->make(*this), kind->name, kind->role);
    other.properties() = properties;
    std::rotate(frames_.begin() + place, frames_.end() - 1, frames_.end());
    // Set directly: isSelected has already come over with the copied properties.
    if (wasActive) active_ = &other;
    mustTile_ = mustTile;  // it fits where the other one stood
    updateMeasurePlaces();
    return &other;
}

void Page::setActive(Frame& frame) {
    if (active_ == &frame) return;
    // The flags in the properties and active_ have to agree, so both change here together.
    for (const auto& each : frames_) each->properties().isSelected = each.get() == &frame;
    active_ = &frame;
    drawAgain();
}

// The order of frames_ is the order of drawing, the last on top. From A, B, C, moving B to the
// front gives A, C, B, and moving it behind gives B, A, C. On the screen the tiles are handed out
// in this order too, so there the displays change places.
void Page::restack(Frame& frame, bool inFront) {
    const auto place = std::ranges::find(frames_, &frame, [](const auto& each) { return each.get(); });
    if (inFront)
        std::rotate(place, place + 1, frames_.end());
    else
        std::rotate(frames_.begin(), place, place + 1);
    layOutAgain();
}

// Visible ones only, in the order of frames_. arrange makes as many tiles as this returns and must
// count displays by the same rule.
std::vector<Frame*> Page::displays() const {
    std::vector<Frame*> displays;
    for (const auto& frame : frames_)
        if (frame->role() == Role::Display && frame->properties().isVisible) displays.push_back(frame.get());
    return displays;
}

// It is there as long as the report has layers.
void Page::updateLayerStrip() {
    const bool isNeeded = report_.axis(AxisId::Layers).count() > 0;
    // Goes on only when need and presence differ, so it can be called after any change.
    if (isNeeded == (layerStrip_ != nullptr)) return;
    if (isNeeded)
        layerStrip_ = &adopt(std::make_unique<LayerStrip>(*this), "LayerFrame", Role::Strip);
    else
        remove(*layerStrip_);
    layOutAgain();
}

// While a display shows two measures, the dimension line has a folder for each.
void Page::updateMeasurePlaces() {
    // Starts at one, so a page without displays still leaves one place for measures.
    std::size_t measures = 1;
    for (const Frame* display : displays()) measures = std::max(measures, display->measures());
    cube::DimensionLine& line = report_.cube().line();
    if (line.measurePlaces() != measures) line.setMeasurePlaces(measures);
}

// ---- How they stand

void Page::tile(std::optional<Tiling> tiling) {
    tiling_ = tiling;
    // With no tiling, displays keep the places they have in the page view; the screen falls back
    // to square tiles in arrange.
    mustTile_ = tiling.has_value();
    layOutAgain();
}
void Page::setPaper(const Paper& paper) {
    paper_ = paper;
    layOutAgain();
}
void Page::setPalette(const ChartPalette& palette) {
    palette_ = palette;
    layOutAgain();
}
void Page::setGround(const formats::Pattern& pattern) {
    ground_ = pattern;
    // The ground is filled in draw, so no new layout is needed.
    drawAgain();
}

// Strips lie from the top down, a footer at the bottom. What is left belongs to the displays.
std::vector<std::pair<Frame*, Rect>> Page::arrange(const Surface& surface, Rect area) {
    // Works in three passes: strips and footers eat into area, displays and objects share what is
    // left, and floating frames come last and so lie on top. With a height of 600, a strip of 30
    // and a footer of 20 take 0 to 30 and 580 to 600, and the displays get 30 to 580.
    std::vector<std::pair<Frame*, Rect>> places;
    // The whole area, kept for floating frames, which may cover strips.
    const Rect bound = area;
    const auto addStrip = [&](Frame& frame) {
        const bool isFooter = frame.role() == Role::Footer;
        if (!frame.properties().isVisible || (frame.role() != Role::Strip && !isFooter)) return;
        // The share is a percentage of the height still left, not of the whole: with 400 left and
        // a share of 25, a strip gets 100 at most.
        const int height = std::min(frame.height(surface, area.width()), area.height() * frame.share() / 100);
        if (height <= 0) return;
        const int top = isFooter ? area.bottom - height : area.top;
        places.push_back({&frame, {area.left, top, area.right, top + height}});
        (isFooter ? area.bottom : area.top) += isFooter ? -height : height;
    };
    for (Frame* strip : strips_) addStrip(*strip);
    for (const auto& frame : frames_) addStrip(*frame);
    const std::vector<Frame*> displays = this->displays();
    const int gap = std::max(1, surface.scale()(1));
    const std::vector<Rect> tiles =
        page::tile(area, static_cast<int>(displays.size()), tiling_.value_or(Tiling::Square), gap);
    const bool isPage = surface.isPaper(), hasObjects = isPage && surface.target() != Target::Pdf;
    std::size_t next = 0;  // of the tiles
    for (const auto& frame : frames_) {
        const bool isDisplay = frame->role() == Role::Display;
        if (!frame->properties().isVisible || !(isDisplay || (hasObjects && frame->role() == Role::Object))) continue;
        // A reference, so on paper and in the page view the place given and bounded below is
        // stored in the frame's properties.
        Rect& place = frame->properties().in(View::Page);
        // Objects never take a tile; they stand where their properties say.
        if (isPage && isDisplay && (mustTile_ || place.isEmpty())) place = tiles[next];
        if (isPage) BoundRectToRect(place, area), BoundRectSizeToRect(place, area);
        places.push_back({frame.get(), isPage ? place : tiles[next]});
        if (isDisplay) ++next;
    }
    // Only a page layout uses the wish for tiles up. Layouts for the screen leave it for the next
    // page view.
    if (isPage) mustTile_ = false;
    for (const auto& frame : frames_) {
        if (frame->role() != Role::Floating || !frame->properties().isVisible) continue;
        // A copy this time: bounding a floating frame doesn't change its stored place.
        Rect place = frame->properties().in(isPage ? View::Page : View::Normal);
        BoundRectToRect(place, bound);
        places.push_back({frame.get(), place});
    }
    return places;
}

// Builds the new drawings aside. If a frame throws on the way, standing_ and the flags are
// untouched, and the page is still drawn as before and still asks for a layout.
void Page::layOut(const Surface& surface, Rect window) {
    std::vector<Standing> standing;
    for (const auto& [frame, place] : arrange(surface, window))
        standing.push_back({frame, place, frame->layOut(surface, place, {})});
    standing_ = std::move(standing);
    // Frames that were removed are destroyed here, when the old drawings are gone as well.
    gone_.clear();
    isPageView_ = surface.isPaper();
    // What can't be seen can't be meant.
    if (!isPageView_ && active_ != nullptr && active_->role() == Role::Object) setActive(*displays().front());
    needsLayout_ = isOutdated_ = false;
}

// Only sets the flag; several changes in a row cost one layout.
void Page::layOutAgain() {
    needsLayout_ = true;
    host_.repaint();
}

// Goes from the bottom frame up and paints the drop mark last, over everything. The active frame
// shows handles in the page view, and on the screen a coloured frame, but only when there are
// several displays.
void Page::draw(Surface& surface) const {
    const bool isShared = displays().size() > 1;
    for (const Standing& each : standing_) {
        const FrameProperties& properties = each.frame->properties();
        if (properties.drawsGround) surface.fill(each.place, properties.hasOwnPattern ? properties.pattern : ground_);
        each.drawing->draw(surface);
        if (each.frame == active_ && isPageView_) drawHandles(surface, each.place);
        if (!isShared || each.frame->role() != Role::Display) continue;
        const int line = std::max(1, surface.scale()(1));
        // The negative inset puts the border outside the display; its width equals the gap that
        // arrange leaves between tiles.
        if (properties.drawsBorder) surface.frame(each.place.inset(-line), {.ink = Tone::StrongLine, .width = line});
        if (each.frame == active_ && !isPageView_)
            surface.frame(each.place, {.ink = Tone::Mark, .width = surface.scale()(FocusWidth)});
    }
    if (!offer_) return;
    if (offer_.how == grid::Insert::Replace)
        surface.frame(offer_.mark, {.ink = Tone::Mark, .width = surface.scale()(DropWidth)});
    else
        surface.fill(offer_.mark, Tone::Mark);
}

Hit Page::hit(Point point) const {
    if (isOutdated_) return {};
    // A drawing that answers without a frame lets the ones beneath it be asked.
    for (auto each = standing_.rbegin(); each != standing_.rend(); ++each)  // the last one lies on top
        if (const Hit hit = each->drawing->hit(point); hit.frame != nullptr) return hit;
    return {};
}

std::string Page::tip(Point point) const {
    const Hit hit = this->hit(point);
    return hit.frame == nullptr ? std::string() : hit.frame->tip(hit);
}

// ---- Pointer and keys

bool Page::pointer(Pointer::Act act, Point at, Qt::KeyboardModifiers keys) {
    // Kept for moveAgain, before anything below can return.
    if (act == Pointer::Act::Move) lastMove_ = [this, at, keys] { pointer(Pointer::Act::Move, at, keys); };
    if (isPageView_ && moveFrame(act, at)) return true;
    const Pointer pointer{act, at, keys, hit(at)};
    // A frame that got the press gets moves and the release too, even when the hit lies in another
    // frame or in none.
    Frame* const frame = pressed_ != nullptr ? pressed_ : pointer.hit.frame;
    if (act == Pointer::Act::Press) {
        pressed_ = frame;
        if (frame != nullptr && frame->role() == Role::Display) setActive(*frame);
    }
    // Cleared before the frame is called, so it doesn't stay captured if its handler throws.
    if (act == Pointer::Act::Release) pressed_ = nullptr;
    return frame != nullptr && frame->pointer(pointer);
}

void Page::moveAgain() {
    // Calls a copy: the move stores a new lastMove_, which would otherwise destroy the function
    // while it runs.
    if (const auto move = lastMove_) move();
}

// In the page view. One drag is one step.
bool Page::moveFrame(Pointer::Act act, Point at) {
    // A press off every handle returns false, and the pointer then goes to the frames as usual.
    if (act == Pointer::Act::Press) {
        moving_.reset();
        // Runs to the end on purpose: the last match is the topmost frame.
        for (const Standing& each : standing_)
            if (const auto handle = handleAt(each.place, at, HandleWidth); handle && !isStrip(*each.frame))
                moving_ = {each.frame, *handle, at, each.place};
        if (moving_) setActive(*moving_->frame);
        return moving_.has_value();
    }
    if (!moving_) return false;
    Rect& place = moving_->frame->properties().in(View::Page);
    if (act == Pointer::Act::Move) {
        // Measured from the press and applied to the place at that time, so steps don't add up.
        // Pressed at x 100 and moved to 130, then 150, the frame is shifted by 30, then 50, from
        // where it began.
        const Point by{at.x - moving_->from.x, at.y - moving_->from.y};
        place = dragged(moving_->place, moving_->handle, by, paper_.printable);
        layOutAgain();
    } else if (act == Pointer::Act::Release) {
        const bool isMoved = place != moving_->place;
        moving_.reset();
        // A mere click on a handle makes no step to undo, but is still used up here.
        if (!isMoved) return true;
        grid::Change change(report_, grid::UndoText::DragSize);
        change.done();
    }
    return true;
}

void Page::drawHandles(Surface& surface, const Rect& place) const {
    for (const Point& each : handlesOf(place)) {
        // Three to each side of the point, which makes a square of HandleWidth.
        const Rect handle = Rect{each.x, each.y, each.x, each.y}.inset(-HandleWidth / 2);
        surface.fill(handle, Tone::Ground);
        surface.frame(handle, {.ink = Tone::Mark});
    }
}

// Carrying takes every key first, then the shortcut, then the active frame; only what that frame
// refuses can open the label field.
bool Page::key(const Key& key) {
    if (!carried_.empty()) return carryOn(key);
    if (key.key == Qt::Key_M && key.keys == Qt::ControlModifier) return carrySelection();
    if (active_ == nullptr) return false;
    if (active_->key(key)) return true;
    // Who types on a heading writes its label.
    const bool isCommand = key.keys & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    // Compared as unsigned, since bytes above 127 would be negative where char is signed: a UTF-8
    // é starts with 195, not -61. Control characters, the space and Delete don't count as text.
    const bool isText = !key.text.empty() && static_cast<unsigned char>(key.text.front()) > ' ' && key.text != "\x7F";
    return isText && !isCommand && editLabel(key.text);
}

bool Page::editLabel(const std::string& typed) {
    return active_ != nullptr && !isOutdated_ && active_->editLabel(typed);
}

std::optional<Rect> Page::currentPlace() const {
    return active_ != nullptr && !isOutdated_ ? active_->currentPlace() : std::nullopt;
}

Scrolling Page::scrolling(Direction direction) const {
    return active_ == nullptr ? Scrolling() : active_->scrolling(direction);
}
void Page::scrollTo(Direction direction, std::int64_t place) {
    if (active_ != nullptr) active_->scrollTo(direction, place);
    layOutAgain();
}
void Page::scrollBy(Direction direction, int distance) {
    if (active_ != nullptr) active_->scrollBy(direction, distance);
    layOutAgain();
}
void Page::scrollBy(Point at, Direction direction, int distance) {
    const auto below = std::ranges::find_if(standing_, [&](const Standing& each) { return each.place.has(at); });
    // Beside all frames the active one scrolls.
    if (below == standing_.end()) return scrollBy(direction, distance);
    below->frame->scrollBy(direction, distance);
    layOutAgain();
}

// ---- Drags

bool Page::dragOver(Point at, const Dragged& dragged) {
    // Holds its own copy of what is dragged, because it may run after this call has returned.
    lastMove_ = [this, at, dragged] { dragOver(at, dragged); };
    // A drag by pointer ends one by keys; both share offer_.
    carried_.clear();
    const Rect before = offer_.mark;
    Frame* const frame = hit(at).frame;
    offer_ = frame == nullptr ? DropOffer() : frame->drop(at, dragged);
    // As long as the frame scrolls, the host is asked to repeat the move, so scrolling goes on
    // under a resting pointer.
    if (frame != nullptr && frame->scrollNear(at, CloseToEdge)) host_.pointAgain();
    if (offer_.mark != before) drawAgain();
    return static_cast<bool>(offer_);
}

// Ends either sort of drag. Repaints only if a mark was showing, so it is cheap to call when
// nothing is dragged.
void Page::dragLeave() {
    lastMove_ = nullptr;
    carried_.clear();
    if (std::exchange(offer_, {})) drawAgain();
}

grid::Outcome Page::drop() {
    // Copied, since dragLeave empties offer_. The drag is over before the report changes, and
    // stays over if the drop throws.
    const DropOffer offer = offer_;
    dragLeave();
    return offer ? offer.drop() : grid::Outcome::NoTarget;
}

grid::Inserts Page::allowed(grid::Place place, const Dragged& dragged) const {
    const grid::Bundle* bundle = std::get_if<grid::Bundle>(&dragged.what);
    // In Explorer mode only a bundle of categories can land; a query gets no places at all.
    if (report_.mode() == grid::Mode::Explorer)
        return bundle == nullptr ? grid::Inserts() : report_.edit().allowed(place, bundle->categories);
    // Reporter reports take anything; the place alone decides.
    return report_.edit().allowed(place, std::array<QmdsId, 1>{});
}

// What is dragged holds either a query's number or a bundle; copying or moving matters only for
// the bundle.
grid::Outcome Page::insert(grid::Place place, grid::Insert how, const Dragged& dragged) {
    const int* query = std::get_if<int>(&dragged.what);
    grid::Change change(report_, query != nullptr ? grid::UndoText::AddSubset : grid::UndoText::DragCategories);
    const auto take = dragged.copies ? grid::Editor::Take::Copy : grid::Editor::Take::Move;
    const grid::Outcome outcome = query != nullptr
                                      ? report_.sets().insert(place, *query, how)
                                      : report_.edit().insert(place, std::get<grid::Bundle>(dragged.what), how, take);
    // Leaves without done(), and with the selection as it was.
    if (outcome != grid::Outcome::Done) return outcome;
    if (report_.mode() == grid::Mode::Explorer) selection_.clear();
    change.done();
    return outcome;
}

grid::Outcome Page::dropOnLayers(const Dragged& dragged) {
    // Uses a strip of its own, so it works when the report has no layers and no strip stands on
    // the page. Keep it one expression: the temporary strip lives until the drop has ended.
    return LayerStrip(*this).drop({}, dragged).drop();
}

bool Page::carrySelection() {
    const std::vector<grid::MemberRef> members = selection_.members();
    // Packing and unpacking gives the same kind of bundle that a drag delivers.
    return !members.empty() && carry({report_.unpack(report_.pack(members)), false});
}

bool Page::carry(const Dragged& dragged) {
    dragLeave();
    if (active_ == nullptr || isOutdated_) return false;
    // From here on a list that isn't empty makes key() send all keys to carryOn.
    carried_ = active_->offers(dragged);
    if (carried_.empty()) return false;
    offer_ = carried_[at_ = 0];
    drawAgain();
    return true;
}

// Called only while carried_ has entries, so count is never zero. Keys without a meaning here are
// swallowed and the mark stays where it is.
bool Page::carryOn(const Key& key) {
    const std::size_t count = carried_.size();
    if (key.key == Qt::Key_Escape) return dragLeave(), true;
    if (key.key == Qt::Key_Return || key.key == Qt::Key_Enter) return drop(), true;
    if (key.key == Qt::Key_Right || key.key == Qt::Key_Down) at_ = (at_ + 1) % count;
    // Adds count before subtracting, because at_ is unsigned: of three places, going back from 0
    // gives (0 + 3 - 1) % 3 = 2.
    if (key.key == Qt::Key_Left || key.key == Qt::Key_Up) at_ = (at_ + count - 1) % count;
    offer_ = carried_[at_];
    drawAgain();
    return true;
}

// ---- What the grid tells

void Page::hear(grid::Hint hint, const grid::HintInfo& info) {
    using grid::Hint;
    const bool isChange = hint == Hint::Anything || hint == Hint::Drilled;
    if (isChange) {
        isOutdated_ = true;
        dragLeave();
    }
    // Before the frames are told, so that a strip made just now hears the hint too.
    if (isChange || hint == Hint::LayersChanged) updateLayerStrip();
    for (Frame* strip : strips_) strip->hear(hint, info);
    // By index, since a frame may add or remove others while it hears, which would invalidate
    // iterators.
    for (std::size_t i = 0; i < frames_.size(); ++i) frames_[i]->hear(hint, info);
    if (hint == Hint::SelectionChanged || hint == Hint::PlaceMoved) drawAgain();
    if (isChange) layOutAgain();
}

// ---- On paper

std::vector<Page::Sheet> Page::sheets(const Surface& surface) {
    // Part i of each frame goes on sheet i, so the frame with the most parts sets the number: a
    // crosstab of three parts beside a chart of one gives three sheets, with the chart on the
    // first only.
    std::vector<Sheet> sheets;
    for (const auto& [frame, place] :
         arrange(surface, Rect{0, 0, paper_.size.width, paper_.size.height} & paper_.printable)) {
        std::vector<PagePart> parts = frame->pages(surface, place);
        if (sheets.size() < parts.size()) sheets.resize(parts.size());
        for (std::size_t i = 0; i < parts.size(); ++i) sheets[i].push_back({frame, place, parts[i]});
    }
    // What has but one part stands on each sheet, as strips do.
    for (std::size_t i = 1; i < sheets.size(); ++i)
        for (const Shown& shown : sheets.front())
            if (shown.frame->role() != Role::Display) sheets[i].push_back(shown);
    // A pass of its own, because the total is known only when all frames have been asked. Pages
    // count from 1.
    for (std::size_t i = 0; i < sheets.size(); ++i)
        for (Shown& shown : sheets[i]) {
            shown.part.sheet.page = static_cast<int>(i) + 1;
            shown.part.sheet.pages = static_cast<int>(sheets.size());
        }
    return sheets;
}

// Lays out each frame for its part and drops the drawing at once, so the window's standing_ is not
// disturbed.
void Page::draw(Surface& surface, const Sheet& sheet) {
    for (const Shown& shown : sheet) shown.frame->layOut(surface, shown.place, shown.part)->draw(surface);
}

void Page::print(Surface& surface) {
    for (const Sheet& sheet : sheets(surface)) {
        surface.page(paper_);
        draw(surface, sheet);
    }
}

}  // namespace page
