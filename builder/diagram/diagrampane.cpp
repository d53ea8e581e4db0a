/*
 * Shows one diagram at a time and keeps its place, folding and selection in step with the model.
 * open() puts the present diagram by, then takes a kept one, a saved one or a new one, in that
 * order. layOut() follows a change of the tree: it reads heads, branches and extents anew, holds
 * the anchor box still and ends in placeChanged(), which sets the scroll bars, stores the place
 * and repaints. Without layout_ there is just failure_ to show. Coordinates of the diagram are
 * divided by the scale to give pixels, and y counts from below the strip of heads.
 */
#include "builder/diagram/diagrampane.h"

#include <algorithm>
#include <set>

#include <QApplication>
#include <QPainter>
#include <QScrollBar>

#include "builder/modelaccess/error.h"
#include "builder/modelaccess/model.h"
#include "desktop/commands/commands.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace diagram {

using desktop::qt;
using desktop::Tone;
using desktop::tone;

DiagramPane::DiagramPane(QWidget* parent) : QAbstractScrollArea(parent) {
    setFocusPolicy(Qt::StrongFocus);
    // Moves are needed without a button down, too, for tellPointer().
    viewport()->setMouseTracking(true);
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    painting_.setLook(Look::of(*this));
    // A click beside the handle goes on by three columns.
    QScrollBar* across = horizontalScrollBar();
    // The signal comes after the slider position has moved and before the value follows, so a
    // position set here replaces the page step. A single step is one column wide.
    connect(across, &QScrollBar::actionTriggered, this, [across](int action) {
        const int columns = action == QAbstractSlider::SliderPageStepAdd   ? 3
                            : action == QAbstractSlider::SliderPageStepSub ? -3
                                                                           : 0;
        if (columns != 0) across->setSliderPosition(across->value() + columns * across->singleStep());
    });
}

DiagramPane::~DiagramPane() {
    // Puts the present diagram among the kept ones, so that the loop closes it as well. One may be
    // gone from the model already, and each has its own guard.
    keep();
    for (const Kept& one : kept_)
        if (one.diagram.exists()) desktop::guarded([&] { one.diagram.close(); });
}

// ---- The diagram

void DiagramPane::open(const LwCategory& base, const LwView& view) {
    // Must come before base_ and view_ change, as it stores the diagram under them.
    keep();
    base_ = base;
    view_ = view;
    diagram_ = {};
    // Empty, or openDiagram() would unfold the new diagram like the last one.
    branches_ = {};
    anchor_ = {};
    setSelection({});
    // A kept or saved diagram brings its own place, so just a new one gets the first place.
    if (!showKept() && !showSaved()) {
        openDiagram();
        if (layout_) firstPlace();
    }
    layOut();
}

void DiagramPane::keep() {
    if (diagram_) kept_.push_back({base_, view_, diagram_, branches_, place_});
}

bool DiagramPane::showKept() {
    const auto same = [this](const Kept& one) { return one.base == base_ && one.view == view_; };
    const auto known = std::ranges::find_if(kept_, same);
    if (!base_ || known == kept_.end()) return false;
    diagram_ = known->diagram;
    branches_ = known->branches;
    place_ = known->place;
    // Taken out, or the next keep() would hold the diagram twice. known is invalid from here on.
    kept_.erase(known);
    if (diagram_.exists())
        layout_ = std::make_unique<DiagramLayout>(diagram_);
    else
        openDiagram();  // the model went back to before it was made
    return true;
}

// One that came with the model's file, which no other pane has taken.
bool DiagramPane::showSaved() {
    if (!base_ || !base_.exists()) return false;
    // All panes of the program are searched, with their shown and kept diagrams, since two panes
    // on one diagram would overwrite each other's place.
    std::vector<LwDiagram> taken;
    for (const QWidget* widget : QApplication::allWidgets())
        if (const auto* pane = dynamic_cast<const DiagramPane*>(widget)) {
            taken.push_back(pane->diagram_);
            for (const Kept& one : pane->kept_) taken.push_back(one.diagram);
        }
    for (const LwDiagram& saved : LwDiagram::all(LwModel(base_.dimension().parent()))) {
        const LwDiagram::Place place = saved.place();
        if (place.xScale <= 0 || place.yScale <= 0 || std::ranges::find(taken, saved) != taken.end()) continue;
        if (saved.baseCategory() != base_ || saved.view() != view_) continue;
        diagram_ = saved;
        layout_ = std::make_unique<DiagramLayout>(diagram_);
        place_.origin = {place.x, place.y};
        place_.scale = {place.xScale, place.yScale};
        return true;
    }
    return false;
}

void DiagramPane::storePlace() {
    if (!layout_ || !diagram_.exists()) return;
    const auto number = [](std::int64_t value) { return static_cast<std::int32_t>(value); };
    diagram_.setPlace(
        {number(place_.origin.x), number(place_.origin.y), number(place_.scale.x), number(place_.scale.y)});
}

void DiagramPane::openDiagram() {
    // Reset first, so that a failure leaves no old layout and paintEvent() shows failure_ instead.
    layout_.reset();
    failure_.clear();
    if (!base_ || !base_.exists()) return;
    try {
        diagram_ = LwDiagram::open(base_, view_ && view_.exists() ? view_ : LwView());
        // branches_ holds the folding last laid out, so a diagram made anew in place of a lost one
        // unfolds as that did.
        diagram_.unfold(branches_);
        layout_ = std::make_unique<DiagramLayout>(diagram_);
    } catch (const std::exception& error) {
        failure_ = error.what();
    }
}

// The first levels, when these aren't too many to be seen, in boxes that a line of text fits into.
void DiagramPane::firstPlace() {
    constexpr std::uint32_t Few = 50;
    bool more = false;
    const DiagramNode top = diagram_.base();
    const std::uint32_t count = diagram_.countAt(top, 1, more);
    // Two levels are unfolded when countAt() gives at most 50 and sets more: 50 give two, 51 give
    // one.
    diagram_.unfoldTo(top, count <= Few && more ? 2 : 1);
    const std::int64_t scale = std::max<std::int64_t>(2 * HalfHeight / painting_.lineHeight(), 1);
    const auto rows =
        std::max<std::int64_t>(diagram_.base().breadth, static_cast<std::int64_t>(base_.parents().count()));
    place_.scale = {scale, scale};
    // Starts at the left edge. Eight rows put the origin's y at three row heights, two rows at 0.
    place_.origin = {layout_->extents().left, (rows - 2) * RowHeight / 2};
    anchor_ = {};
}

void DiagramPane::refresh() {
    if (layout_ && !diagram_.exists()) openDiagram();
    if (!base_.exists()) layout_.reset();
    layout_ ? keepSelection() : select({});
    layOut();
}

// What was moved is selected at its new place, what was deleted leaves the selection to its parent.
void DiagramPane::keepSelection() {
    std::vector<BoxName> kept;
    for (const BoxName& old : selection_) {
        BoxName name = old;
        // A category that still exists is looked up at its new path. Otherwise ids are cut from
        // the end until a box is found: with 9 deleted, {1, 5, 9} becomes {1, 5}, and {1} if 5 is
        // gone too.
        if (!layout_->find(name)) {
            const auto category = find(name.id()).as<LwCategory>();
            if (category && name.kind == BoxKind::Category) name = layout_->pathTo(category);
            while (name && !layout_->find(name)) name = {BoxKind::Category, {name.path.begin(), name.path.end() - 1}};
        }
        // Two deleted children of one parent lead to the same name, which is kept once.
        if (name && std::ranges::find(kept, name) == kept.end()) kept.push_back(std::move(name));
    }
    if (kept != selection_) setSelection(std::move(kept));
}

void DiagramPane::preferencesChanged() {
    painting_.setLook(Look::of(*this));
    layOut();
}

void DiagramPane::layOut() {
    heads_.clear();
    if (layout_) {
        heads_ = layout_->heads();
        branches_ = diagram_.branches();
        place_.extents = layout_->extents();
        if (const std::optional<Box> anchor = anchor_ ? layout_->find(anchor_) : std::nullopt) {
            // The origin moves as far as the anchor did, so the box stays at its pixel: from 1000
            // to 1600 adds 600. The new centre is noted, so that another layOut() doesn't add it
            // again.
            place_.origin.y += anchor->centre.y - anchorAt_.y;
            anchorAt_ = anchor->centre;
        }
    }
    place_.size = {viewport()->width(), viewport()->height() - headHeight()};
    place_.clamp();
    placeChanged();
}

// ---- The place

int DiagramPane::headHeight() const {
    // Zero without heads, so that the shifts by this height elsewhere do nothing.
    return heads_.empty() ? 0 : painting_.lineHeight() + 2 * desktop::space::Tight;
}

// The strip scrolls with the columns, and never up or down.
Viewport DiagramPane::headPlace(const Box& head) const {
    Viewport place = place_;
    // Chosen so that a head fits into the strip whatever the zoom; at least 1, as it is divided
    // by.
    place.scale.y = std::max<std::int64_t>(2 * HalfHeight / (headHeight() - desktop::space::Tight), 1);
    place.origin.y = head.centre.y - headHeight() / 2 * place.scale.y;
    return place;
}

void DiagramPane::placeChanged() {
    const auto set = [](QScrollBar& bar, std::int64_t from, std::int64_t to, std::int64_t origin, std::int64_t scale,
                        std::int64_t size, std::int64_t step) {
        // A step of the bar is one pixel. From 0 to 1005 at scale 10 with 80 pixels shown, the
        // length rounds up to 101 and the range is 0 to 21.
        bar.setRange(0, static_cast<int>(std::max<std::int64_t>((to - from + scale - 1) / scale - size, 0)));
        bar.setPageStep(static_cast<int>(size));
        bar.setSingleStep(static_cast<int>(std::max<std::int64_t>(step / scale, 1)));
        bar.setValue(static_cast<int>((origin - from + scale - 1) / scale));
    };
    const Area& all = place_.extents;
    // Setting a bar can call scrollContentsBy(), which would replace the exact origin by one
    // rounded to whole pixels.
    placing_ = true;
    set(*horizontalScrollBar(), all.left, all.right, place_.origin.x, place_.scale.x, place_.size.x, ColumnWidth);
    set(*verticalScrollBar(), all.top, all.bottom, place_.origin.y, place_.scale.y, place_.size.y, RowHeight);
    placing_ = false;
    storePlace();
    viewport()->update();
}

void DiagramPane::scrollContentsBy(int, int) {
    if (placing_) return;
    place_.origin = {place_.extents.left + horizontalScrollBar()->value() * place_.scale.x,
                     place_.extents.top + verticalScrollBar()->value() * place_.scale.y};
    place_.clamp();
    storePlace();
    viewport()->update();
}

void DiagramPane::fit() {
    place_.fit();
    placeChanged();
}
void DiagramPane::zoomIn() {
    const QPoint at = zoomPoint();
    place_.zoomIn({at.x(), at.y()});
    placeChanged();
}
void DiagramPane::zoomOut() {
    const QPoint at = zoomPoint();
    place_.zoomOut({at.x(), at.y()});
    placeChanged();
}

QPoint DiagramPane::zoomPoint() const {
    const QPoint at = viewport()->mapFromGlobal(QCursor::pos());
    // Zooms at the pointer when it is over the viewport, else at the middle.
    const QPoint point = viewport()->underMouse() ? at : viewport()->rect().center();
    return point - QPoint(0, headHeight());
}

void DiagramPane::bringIntoSight(const Box& box) {
    const Area area = box.area(), shown = place_.shown();
    // The shortest way into sight. With 0 to 100 shown, a box from 90 to 130 needs 30; one from 90
    // to 250 is too long and gets 90, so that its start is seen. One that begins before 0 gets a
    // negative distance.
    const auto missing = [](std::int64_t from, std::int64_t to, std::int64_t shownFrom, std::int64_t shownTo) {
        return from < shownFrom ? from - shownFrom
                                : std::min(std::max<std::int64_t>(to - shownTo, 0), from - shownFrom);
    };
    const std::int64_t margin = RowHeight / 4;
    place_.moveBy({missing(area.left - margin, area.right + margin, shown.left, shown.right),
                   box.kind == BoxKind::Level && !heads_.empty()
                       ? 0
                       : missing(area.top - margin, area.bottom + margin, shown.top, shown.bottom)});
    placeChanged();
}

QRect DiagramPane::rectOf(const BoxName& name) const {
    const std::optional<Box> box = layout_ ? layout_->find(name) : std::nullopt;
    if (!box) return {};
    // headPlace() already counts from the top of the strip, so the height of the heads isn't added
    // here.
    if (box->kind == BoxKind::Level && !heads_.empty()) return Painting::rectOf(box->area(), headPlace(*box));
    const QRect rect = Painting::rectOf(box->area(), place_);
    return rect.translated(0, headHeight());
}

void DiagramPane::fold(const BoxName& name, const std::function<void(const DiagramNode&)>& change) {
    const std::optional<Box> box = layout_ ? layout_->find(name) : std::nullopt;
    if (!box || box->kind != BoxKind::Category) return;
    change(box->node);
    // The centre from before the change is remembered, and layOut() then moves the view so that
    // the box stays where it was on the screen.
    anchor_ = name;
    anchorAt_ = box->centre;
    layOut();
}

void DiagramPane::setFolded(const BoxName& name, bool folded) {
    fold(name, [&](const DiagramNode& node) { diagram_.setFolded(node, folded); });
}
void DiagramPane::unfoldTo(const BoxName& name, int depth) {
    fold(name, [&](const DiagramNode& node) { diagram_.unfoldTo(node, depth); });
}

void DiagramPane::showPages(const std::vector<Area>& pages) {
    pages_ = pages;
    viewport()->update();
}

// ---- The selection

void DiagramPane::setSelection(std::vector<BoxName> boxes) {
    selection_ = std::move(boxes);
    selected_.clear();
    // One object can stand in several boxes, so an id leads to several indices. They point into
    // selection_, so both must change together.
    for (std::size_t i = 0; i < selection_.size(); ++i) selected_.emplace(selection_[i].id(), i);
    viewport()->update();
    if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->changed();
    emit selectionChanged();
}

LwObject DiagramPane::find(std::uint32_t id) const {
    return LwModel(base_.dimension().parent()).find(id);
}

void DiagramPane::select(std::vector<BoxName> boxes) {
    if (boxes != selection_) setSelection(std::move(boxes));
}

bool DiagramPane::isSelected(const Picture& picture, const Box& box) const {
    const auto [begin, end] = selected_.equal_range(box.object().id());
    if (begin == end) return false;
    // The path is built just for boxes whose object is selected, since painting asks this box by
    // box.
    const BoxName name = picture.nameOf(box);
    return std::any_of(begin, end, [&](const auto& one) { return selection_[one.second] == name; });
}

std::vector<LwObject> DiagramPane::selectedObjects() const {
    std::vector<LwObject> objects;
    std::set<std::uint32_t> known;
    for (const BoxName& name : selection_)
        if (known.insert(name.id()).second)
            if (const LwObject object = find(name.id())) objects.push_back(object);
    return objects;
}

LwObject DiagramPane::selectedObject() const {
    // True when all selected boxes show the same object: one category selected at two places
    // counts 2 of 2.
    const bool one = !selection_.empty() && selected_.count(selection_.front().id()) == selection_.size();
    return one ? find(selection_.front().id()) : LwObject();
}

BoxName DiagramPane::nameOf(const LwObject& object) const {
    const auto level = object.as<LwLevel>();
    if (!level) return layout_->pathTo(object.as<LwCategory>());
    // With a strip a level has one head. Without it the box hangs at the path of one of the
    // level's drill-downs, and the first with a path in this diagram is taken.
    if (!heads_.empty()) return {BoxKind::Level, {base_.id(), level.id()}};
    for (const LwDrillDown& path : level.drillDowns())
        if (BoxName name = layout_->pathTo(LwCategory(path))) {
            name.kind = BoxKind::Level;
            name.path.push_back(level.id());
            return name;
        }
    return {};
}

bool DiagramPane::reveal(const LwObject& object) {
    if (!layout_ || !object.exists()) return false;
    const BoxName name = nameOf(object);
    if (!name) return false;
    // Goes from the base down to the parent, so that each box is looked for after those above it
    // are unfolded: for {1, 5, 9} it opens {1}, then {1, 5}.
    for (auto end = name.path.begin() + 1; end != name.path.end(); ++end) {
        const std::optional<Box> above = layout_->find({BoxKind::Category, {name.path.begin(), end}});
        if (!above) return false;
        const bool folded =
            above->node.kind == NodeKind::Collapsed || above->node.kind == NodeKind::SuppressedCollapsed;
        if (folded) diagram_.setFolded(above->node, false);
    }
    // The place is chosen below, so no box is to be held still.
    anchor_ = {};
    layOut();
    const std::optional<Box> box = layout_->find(name);
    if (!box) return false;  // the view hides it
    // Columns stay where they are, when they can.
    if (!box->area().meets(place_.shown()))
        place_.centre({place_.origin.x + place_.size.x / 2 * place_.scale.x, box->centre.y});
    bringIntoSight(*box);
    select({name});
    return true;
}

// ---- Painting

void DiagramPane::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    painter.fillRect(viewport()->rect(), painting_.look().ground);
    if (!layout_ || !diagram_.exists()) return paintFailure(painter);
    desktop::guarded([&] {
        const Picture picture = layout_->picture(place_.shown(), place_.scale.y);
        painter.save();
        painter.setClipRect(0, headHeight(), viewport()->width(), viewport()->height());
        painter.translate(0, headHeight());
        for (const Area& page : pages_)
            desktop::drawFrame(painter, Painting::rectOf(page, place_), tone(palette(), Tone::StrongLine));
        painting_.paint(painter, picture, place_, [&](const Box& box) { return isSelected(picture, box); });
        if (doing_ == Doing::Banding) {
            const QRect band = QRect(press_.at, band_).normalized().translated(0, -headHeight());
            desktop::drawFrame(painter, band, palette().color(QPalette::Highlight));
        }
        painter.restore();
        if (!heads_.empty()) paintHeads(painter);
        paintOver(painter);

        // The selected box, else the first one that is seen, keeps its place when the tree changes.
        anchor_ = {};
        const Area shown = place_.shown();
        for (const Box& box : picture.boxes) {
            // A later box replaces the anchor just when it is selected, and then the search ends.
            const bool better = !anchor_ || isSelected(picture, box);
            if (box.kind != BoxKind::Category || !better || !box.area().meets(shown)) continue;
            anchor_ = picture.nameOf(box);
            anchorAt_ = box.centre;
            if (isSelected(picture, box)) break;
        }
    });
}

void DiagramPane::paintHeads(QPainter& painter) {
    const QRect strip(0, 0, viewport()->width(), headHeight());
    painter.fillRect(strip, painting_.look().ground);
    painter.fillRect(0, strip.bottom(), strip.width(), 1, tone(palette(), Tone::ThinLine));
    for (const Box& head : heads_) {
        // The name has the same form as in pressAt(), or a selected head would not be recognised.
        const BoxName name{BoxKind::Level, {base_.id(), head.object().id()}};
        painting_.paintBox(painter, head, headPlace(head), std::ranges::find(selection_, name) != selection_.end());
    }
}

void DiagramPane::paintFailure(QPainter& painter) {
    painter.setPen(tone(palette(), Tone::Quiet));
    painter.drawText(viewport()->rect().adjusted(16, 16, -16, -16), Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap,
                     qt(failure_));
}

}  // namespace diagram
