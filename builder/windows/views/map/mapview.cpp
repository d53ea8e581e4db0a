/*
 * Ties the dimension map and its scope panel to the open document and to the window's commands.
 * Changes of the model arrive in refresh, which builds the contents, has markScope colour them and
 * hands them to the map. The other way round, the methods for tips, names and drags get items made
 * of ids, which objectOf turns into objects of the model. Drags take two steps: dragged tells what
 * is being dragged, and drop then carries it out, or calls what dragged has stored in offered_.
 */
#include "builder/windows/views/map/mapview.h"

#include <algorithm>

#include <QVBoxLayout>

#include "builder/diagram/objectdrag.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/offereddrag.h"
#include "builder/windows/views/map/levelcommands.h"
#include "builder/windows/views/map/mapmodel.h"
#include "builder/windows/views/map/mapprint.h"

namespace windows {

using desktop::CommandState;

namespace {

enum : int { ShowCounts = 7216, ExcludeFromReport = 7586 };
constexpr desktop::Command table[] = {
    {ExcludeFromReport, "E&xclude DrillThrough", "Leaves the selected dimension or level out of the report."},
    {ShowCounts, "Sh&ow Counts", "Shows how many categories each dimension and level has."},
};

}  // namespace

MapView::MapView(Document& document)
    : ModelView(document),
      map_(*this, &content_),
      scope_(
          document, [this] { refresh({}); }, &content_) {
    auto* layout = new QVBoxLayout(&content_);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(&scope_);
    layout->addWidget(&map_, 1);
    scope_.hide();
    fill(content_);
    setFocusProxy(&map_);
    const auto insertBehind = [this] {
        const MapSpot at = spotOf(map_.contents(), map_.layout(), map_.selected());
        // Without a selection the new dimension goes behind the last column.
        insertDimension(at ? at.column + 1 : static_cast<int>(map_.contents().columns.size()));
    };
    const auto insertCaption = [] {
        CommandState state;
        state.caption = "&Insert Dimension...", state.tip = "Insert Dimension";
        return state;
    };
    handlers_ = {
        {InsertItem, insertBehind, insertCaption},
        {ShowCounts,
         [this] {
             counts_ = !counts_;
             // The counts are part of each column's text, so no column can be taken over.
             refresh({.everything = true});
         },
         [this] { return CommandState::ticked(counts_); }},
        {ShowScope, [this] { setScopeShown(scope_.isHidden()); },
         [this] { return CommandState::ticked(!scope_.isHidden()); }},
        {ExcludeFromReport, [this] { toggleExcluded(); }, [this] { return excludeState(); }},
    };
    preferencesChanged();
    refresh({.everything = true});
}

void MapView::refresh(const Changes& changes) {
    if (!document().isOpen()) return map_.setContents({});
    MapContents contents = mapOf(document().model(), counts_, map_.contents(), changes);
    // Empty changes come from the panel's own callback or from setScopeShown, which has refreshed
    // it already. Otherwise the panel goes first, since markScope reads its state.
    if (!changes.empty() && !scope_.isHidden()) scope_.refresh();
    markScope(contents);
    map_.setContents(std::move(contents));
}

void MapView::preferencesChanged() {
    map_.setRenameByClick(language::GetMainPreferences()[MessageId::KeyAutoEdit].number() != 0);
}

LwObject MapView::objectOf(const MapItem& item) const {
    if (!item || !document().isOpen()) return {};
    // Takes the most exact id that is set, as an item for a level or path can name its dimension
    // too; 0 means not set.
    return document().model().find(item.level ? item.level : item.path ? item.path : item.dimension);
}

LwObject MapView::selectedObject() const {
    return objectOf(map_.selected());
}

bool MapView::reveal(const LwObject& object) {
    if (const auto level = object.as<LwLevel>())
        return map_.select({.dimension = level.dimension().id(), .level = level.id()});
    if (const auto path = object.as<LwDrillDown>())
        return map_.select({.dimension = path.dimension().id(), .path = path.id()});
    // Objects of other kinds aren't selected and give false; an empty object is let through with
    // its own id.
    return (!object || object.as<LwDimension>()) && map_.select({.dimension = object.id()});
}

void MapView::activated(const MapItem& item) {
    if (!item.path) builder().showProperties(objectOf(item));
}

void MapView::menuWanted(const QPoint& where, const MapPlace&) {
    constexpr int own[] = {InsertItem, desktop::Separator, ShowCounts, ShowScope, ExcludeFromReport};
    showMenu(where, own);
}

std::string MapView::tip(const MapItem& item, bool cut) {
    if (item.path) return language::LoadStringT(MessageId::BlankSubstituteShown);
    const LwObject object = objectOf(item);
    constexpr int WithIds = 4;
    // Tests a single bit of the preference: 4, 5 or 12 turn the ids on, 3 or 8 don't. Being asked
    // first, it wins over the tip about the scope.
    if (language::GetMainPreferences()[MessageId::KeyDlgTitle].number() & WithIds)
        return object.name() + "[" + std::to_string(object.id()) + "]";
    const auto level = object.as<LwLevel>();
    if (level && !scope_.isHidden() && scope_.isComplete() && scope_.mode() != ScopePanel::Reports)
        return scopeTip(level);
    // A name that is shown in full needs no tip.
    return cut ? object.name() : std::string();
}

// ---- Names and new objects

bool MapView::canRename(const MapItem& item) {
    const LwObject object = objectOf(item);
    return !item.path && builder().kind(object).canRename(object);
}

void MapView::rename(const MapItem& item, const std::string& name) {
    changeInOneStep(document().model(), [&] { objectOf(item).rename(name); });
}

void MapView::insertDimension(int place) {
    const LwDimension made = insertObject(builder(), document().model().newDimension(), ObjectType::Dimension);
    // Compared after the insertion: with 4 dimensions in all, place 3 is the last and needs no
    // move, while place 1 does. Nothing is moved when insertObject gives back no dimension.
    if (made && static_cast<std::size_t>(place) + 1 < document().model().dimensions().count()) made.moveTo(place);
}

void MapView::insertLevel(const MapItem& item) {
    insertObject(builder(), newLevelAt(objectOf(item)), ObjectType::Level);
}

void MapView::addDrillDown(const MapItem& item) {
    const LwLevel level = objectOf(item).as<LwLevel>();
    if (level) changeInOneStep(document().model(), [&] { level.addDrillDown(); });
}

// ---- Drags

std::unique_ptr<QMimeData> MapView::drag(const MapItem& item) {
    return item.path ? nullptr : std::make_unique<ObjectDrag>(objectOf(item));
}

std::optional<Dragged> MapView::dragged(const QMimeData& data) {
    if (const OfferedDrag* offered = OfferedDrag::of(data)) {
        if (offered->kind != ObjectType::Dimension) return {};
        // Kept for drop, which calls it instead of looking up an object, as the result here
        // carries no id.
        offered_ = offered->take;
        return Dragged{.kind = Dragged::Offered};
    }
    const std::vector<LwObject> objects = ObjectDrag::of(data);
    // Just one object can be dropped, and it has to exist still.
    if (objects.size() != 1 || !objects[0].exists()) return {};
    const LwObject& object = objects[0];
    // Column is the first assumption; dimensions and levels replace it below, and what isn't a
    // column either is refused.
    Dragged dragged{.kind = Dragged::Column, .id = object.id(), .name = object.name()};
    if (object.as<LwDimension>())
        dragged.kind = Dragged::Dimension;
    else if (object.as<LwLevel>())
        dragged.kind = Dragged::Level;
    else if (!object.as<LwColumn>())
        return {};
    return dragged;
}

void MapView::drop(const MapDrop& drop, const Dragged& dragged) {
    if (dragged.kind == Dragged::Offered) return offered_();
    const LwModel model = document().model();
    // The object is looked up anew by its id, and what carryOut made or moved is selected.
    reveal(carryOut(model, map_.contents(), drop, model.find(dragged.id)));
}

void addDimensionMap(Registry& registry) {
    registry.add(table);
    // DimensionMapView has to be registered before, because its kind is copied from there, given
    // its `make` and added again.
    ViewKind map = *registry.view(DimensionMapView);
    map.make = [](Document& document) -> ModelView* { return new MapView(document); };
    registry.add(map);
}

}  // namespace windows
