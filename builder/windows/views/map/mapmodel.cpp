/*
 * Builds the columns of the dimension map from the model and turns a drop on the map into a change
 * of the model. The first mapOf reads each dimension through columnOf, which gathers its levels
 * and drill paths; the second, where the changes allow it, moves untouched columns over from the
 * earlier contents. carryOut either gives a dimension its place or goes to putLevel, which picks
 * the spot among levels and paths. A drop holds indices into the contents that were shown, so it
 * has to be carried out with those same contents.
 */
#include "builder/windows/views/map/mapmodel.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/savepoint.h"

namespace windows {
namespace {

std::string inBrackets(std::size_t count) {
    return " (" + std::to_string(count) + ")";
}

// Each level starts in italics; columnOf takes that back for those on the primary drill path.
MapLevel levelOf(const LwLevel& level, bool counts) {
    MapLevel shown{.id = level.id(),
                   .name = level.name(),
                   .locked = Edit<LwLevel>(level)->newCategoriesLocked,
                   .manual = level.isManual(),
                   .italic = true};
    if (shown.name.empty()) shown.name = language::LoadStringT(MessageId::BlankSubstituteShown);
    if (level.hasSubdimension()) shown.suffix = "...";
    if (counts) shown.suffix += inBrackets(level.categories().count());
    return shown;
}

MapColumn columnOf(const LwDimension& dimension, bool counts) {
    MapColumn column{.id = dimension.id(),
                     .name = dimension.name(),
                     .time = dimension.kind() == ObjectType::DateDimension,
                     .locked = Edit<LwDimension>(dimension)->newCategoriesLocked};
    if (counts) {
        const std::size_t specials = dimension.specialCount();
        // Specials come twice: in the sum and alone on a second line. 2 specials and 10 categories
        // give "(12)" and below it "(2)".
        column.suffix = inBrackets(specials + dimension.categoryCount()) + "\n(" + std::to_string(specials) + ")";
    }
    const LwDrillDown primary = dimension.primaryDrillDown();
    // Leads from a level's id to its index in column.levels, so that a level on several drill
    // paths is listed once and the paths share its index. Paths A-B-D and C-D give the levels A,
    // B, D, C and the index lists 0, 1, 2 and 3, 2.
    std::unordered_map<std::uint32_t, int> places;
    for (const LwDrillDown& drillDown : dimension.drillDowns()) {
        MapPath path{.id = drillDown.id()};
        for (const LwLevel& level : drillDown.levels()) {
            const auto [known, added] = places.try_emplace(level.id(), static_cast<int>(column.levels.size()));
            if (added) column.levels.push_back(levelOf(level, counts));
            path.levels.push_back(known->second);
            if (drillDown == primary) column.levels[known->second].italic = false;
        }
        column.paths.push_back(std::move(path));
    }
    return column;
}

// The dimension that shows an object on the map, if one does.
LwObject dimensionOf(const LwObject& object, bool counts) {
    if (!object.exists()) return {};
    if (object.as<LwDimension>()) return object;
    if (const auto level = object.as<LwLevel>()) return level.dimension();
    if (const auto path = object.as<LwDrillDown>()) return path.dimension();
    if (object.as<LwAssociation>()) return dimensionOf(object.parent(), counts);
    // Categories show only in the counts; without counts a changed category makes no column stale.
    const auto category = counts ? object.as<LwCategory>() : LwCategory();
    return category ? category.dimension() : LwObject();
}

// A deleted object is looked up by its id in the column as last shown, instead of being asked for
// its dimension.
bool shows(const MapColumn& column, const LwObject& gone) {
    return std::ranges::count(column.levels, gone.id(), &MapLevel::id) > 0 ||
           std::ranges::count(column.paths, gone.id(), &MapPath::id) > 0;
}

}  // namespace

MapContents mapOf(const LwModel& model, bool counts) {
    MapContents contents;
    for (const LwDimension& dimension : model.dimensions()) contents.columns.push_back(columnOf(dimension, counts));
    return contents;
}

// `before` comes by value because its columns are moved out of it. A new dimension has no column
// there and is read; one that is gone leaves its old column unused, as the result follows the
// model's dimensions and their order.
MapContents mapOf(const LwModel& model, bool counts, MapContents before, const Changes& changes) {
    // Which dimension lost a category can't be told any more, and only counts show it.
    if (changes.everything || (counts && !changes.deleted.empty())) return mapOf(model, counts);
    std::unordered_set<std::uint32_t> stale;
    for (const auto* objects : {&changes.made, &changes.changed, &changes.moved})
        for (const LwObject& object : *objects) stale.insert(dimensionOf(object, counts).id());
    // Points into before.columns, which must not grow or shrink while this is in use.
    std::unordered_map<std::uint32_t, MapColumn*> known;
    for (MapColumn& column : before.columns) {
        const bool lost =
            std::ranges::any_of(changes.deleted, [&](const LwObject& gone) { return shows(column, gone); });
        if (!lost && !stale.contains(column.id)) known[column.id] = &column;
    }
    MapContents contents;
    for (const LwDimension& dimension : model.dimensions()) {
        const auto found = known.find(dimension.id());
        contents.columns.push_back(found == known.end() ? columnOf(dimension, counts) : std::move(*found->second));
    }
    return contents;
}

// ---- Drops

namespace {

// Fed by this column of a source.
Association fedBy(const LwColumn& column) {
    const Edit<LwColumn> settings(column);
    if (column.kind() != ObjectType::Attribute) return {.label = column.name()};
    return {.type = AssociationType::PackageItem, .label = column.name(), .reference = settings->referenceName};
}

LwLevel madeOf(Edit<LwLevel> level, const LwColumn& column) {
    level->name = column.name();
    level->associations = {fedBy(column)};
    return level.update();
}

// From the year down to what the dates tell.
LwDimension timeDimensionOf(const LwModel& model, const LwColumn& column) {
    DateDetail detail = Edit<LwColumn>(column)->dateDetail;
    // A detail that ranks below Year counts as Month: the dimension gets months, but neither weeks
    // nor days.
    if (detail < DateDetail::Year) detail = DateDetail::Month;
    return createDateDimension(model, {.name = column.name(),
                                       .column = column.name(),
                                       .quarters = detail >= DateDetail::Quarter,
                                       .months = detail >= DateDetail::Month,
                                       .weeks = detail == DateDetail::Week,
                                       .days = detail == DateDetail::Day});
}

LwDimension dimensionOf(const LwModel& model, const LwColumn& column) {
    if (Edit<LwColumn>(column)->dataClass == DataClass::Date) return timeDimensionOf(model, column);
    Edit<LwDimension> edit = model.newDimension();
    edit->name = column.name();
    const LwDimension dimension = edit.update();
    madeOf(dimension.drillDowns()[0].newLevel(), column);
    return dimension;
}

// Right above `next`, on this drill path alone.
LwObject putOnPath(const LwLevel& next, const LwDrillDown& path, const LwObject& dragged) {
    if (const auto column = dragged.as<LwColumn>()) return madeOf(next.newLevelBefore(path), column);
    dragged.as<LwLevel>().moveBefore(next, path);
    return dragged;
}

// The cases are tried in order: drop.path counts only with a level given, drop.own only without a
// path, and drop.behind only when neither of them applies.
LwObject putLevel(const LwModel& model, const MapColumn& column, const MapDrop& drop, const LwObject& dragged) {
    const LwDimension dimension(model.find(column.id));
    const auto source = dragged.as<LwColumn>();
    if (drop.level < 0) {
        LwDrillDown first = dimension.drillDowns()[0];
        // A dimension without drill paths gets one first, so that the level has a path to stand
        // on.
        if (!first) first = dimension.newDrillDown().update();
        if (source) return madeOf(first.newLevel(), source);
        const std::vector<LwLevel> levels = first.levels().all();
        dragged.as<LwLevel>().moveAfter(levels.back());
        return dragged;
    }
    const LwLevel level(model.find(column.levels[drop.level].id));
    if (drop.path >= 0) return putOnPath(level, LwDrillDown(model.find(column.paths[drop.path].id)), dragged);
    if (drop.own != MapDrop::Path::Given) {
        const bool first = drop.own == MapDrop::Path::First;
        Edit<LwDrillDown> path = dimension.newDrillDown(first ? dimension.drillDowns()[0] : LwDrillDown());
        // The new path joins at the level that was dropped on. update() has to come before
        // putOnPath, which needs the finished path.
        path->joinLevel = level;
        return putOnPath(level, path.update(), dragged);
    }
    if (source) return madeOf(drop.behind ? level.newLevelAfter() : level.newLevelBefore(), source);
    if (drop.behind)
        dragged.moveAfter(level);
    else
        dragged.moveBefore(level);
    return dragged;
}

}  // namespace

LwObject carryOut(const LwModel& model, const MapContents& contents, const MapDrop& drop, const LwObject& dragged) {
    LwObject done = dragged;
    changeInOneStep(model, [&] {
        if (!drop.dimension) {
            done = putLevel(model, contents.columns[drop.column], drop, dragged);
            return;
        }
        // A column has to become a dimension before it can be moved; `done` then names the new
        // object instead of the column.
        if (const auto column = dragged.as<LwColumn>()) done = dimensionOf(model, column);
        done.moveTo(static_cast<std::size_t>(drop.column));
    });
    return done;
}

}  // namespace windows
