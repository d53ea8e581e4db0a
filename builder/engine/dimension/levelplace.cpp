// Where levels lie: making, moving and deleting them on the drill paths of a dimension.
//
// A level points to the one below, so that paths which meet share all that follows. A path points to its first level,
// and each level lists the paths that lead through it.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/relativetime.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/session/family.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr int LevelsRank = 5;  // among the work at the end of an operation: before children are sorted

// Gives a copy of the list, so that callers can add or remove memberships while they walk through
// it, as takeOut does.
std::vector<Ref<Category>> pathsOf(Ref<Level> level) {
    std::vector<Ref<Category>> paths;
    for (Ref<DrillMembership> place : membershipsOf.of(level)) paths.push_back(place->drillPath);
    return paths;
}

// The paths of a level are in the order in which their root has them.
void addMembership(Ref<Level> level, Ref<Category> drillPath) {
    // A path is listed once per level, so callers may name paths on which the level lies already.
    if (membershipOf(level, drillPath)) return;
    const Ref<DrillMembership> place = make<DrillMembership>();
    edit(place).drillPath = drillPath;
    // Ends as the last membership whose path comes before this one under the root. With paths A, B
    // and C and a level on A and C, adding B stops at B with A remembered, so B goes between them.
    // Adding A to a level on B and C remembers nothing, and A goes first.
    Ref<DrillMembership> before;
    for (Ref<Category> path; (path = RootNextMapDrill(CategoryParent(drillPath), path)) && path != drillPath;)
        if (const Ref<DrillMembership> other = membershipOf(level, path)) before = other;
    if (before)
        membershipsOf.addAfter(level, before, place);
    else
        membershipsOf.addFirst(level, place);
}

// Touches the list of paths alone. The pointers from level to level stay as they are, so the
// caller has to relink them, as takeOut does, or clear the start of the path, as releaseDrillPath
// does.
void removeMembership(Ref<Level> level, Ref<Category> drillPath) {
    const Ref<DrillMembership> place = membershipOf(level, drillPath);
    if (!place) return;
    membershipsOf.remove(level, place);
    drop(place);
}

// Sets what follows a level on a path, or what the path starts with when there is nothing above.
// As the pointer belongs to the level above, the change holds for all paths through it. An empty
// level ends the path there.
void setBelow(Ref<Level> above, Ref<Category> drillPath, Ref<Level> level) {
    if (above)
        edit(above).next = level;
    else
        edit(drillPart(drillPath)).firstLevel = level;
}

// Puts a level above another one, or lowest, on these paths and on those that share the level above.
void place(Ref<Level> level, std::vector<Ref<Category>> paths, Ref<Level> below) {
    // All levels above are looked up before the first pointer changes, since relinking one path
    // can alter what another finds above.
    std::vector<Ref<Level>> above;  // on each path, as it is before the level comes in between
    // The list grows while it is walked, hence the index. If paths X and Y both pass through Q and
    // a level is to go below Q on X alone, Y is added here too: Q has one pointer down, so Y would
    // otherwise run through the new level without being listed by it.
    for (std::size_t i = 0; i < paths.size(); ++i) {
        above.push_back(below ? LevelPreviousLevel(below, paths[i]) : DrillLastLevel(paths[i]));
        if (!above[i]) continue;
        for (const Ref<Category> other : pathsOf(above[i]))
            if (std::ranges::find(paths, other) == paths.end()) paths.push_back(other);
    }
    for (std::size_t i = 0; i < paths.size(); ++i) {
        setBelow(above[i], paths[i], level);
        addMembership(level, paths[i]);
    }
    // Where no level is given below, this makes the level the last one on its paths.
    if (level->next != below) edit(level).next = below;
}

// Closes the gap on each path and leaves the level on none, ready to be placed again or deleted.
void takeOut(Ref<Level> level) {
    // Paths that share the level above are all relinked by the first of them. The test keeps the
    // others from being changed where the level is neither below something nor the first any more.
    for (const Ref<Category> path : pathsOf(level)) {
        if (const Ref<Level> above = LevelPreviousLevel(level, path); above || DrillFirstLevel(path) == level)
            setBelow(above, path, level->next);
        removeMembership(level, path);
    }
    // Cleared last, because each path above needed it to know what moves up.
    edit(level).next = {};
}

// The level is registered in the model but lies on no path yet, so the caller has to place it. It
// starts with the lock for new categories that its dimension has, and is empty if the object can't
// be made.
Ref<Level> newLevel(ObjectId id, Ref<Dimension> dimension) {
    const Ref<Level> level = createObject<Level>(ObjectType::Level, id);
    if (!level) return {};
    edit(level).dimension = dimension;
    edit(level).newCategoriesLocked = dimension->newCategoriesLocked;
    setTag(edit(level).blankSubstitute, language::LoadStringT(MessageId::BlankSubstitute));
    modelLevels.addLast(session().application, level);
    return level;
}

// A level belongs to one root: the paths of a sub-dimension have levels of their own.
bool mayLieOn(Ref<Level> level, Ref<Category> drillPath) {
    // A level that lies on no path yet may go under any root of its dimension. For the others one
    // path is enough to compare, as all their paths have the same root.
    return level->dimension == drillPath->dimension &&
           (!level->drillPaths || CategoryParent(LevelDrill(level)) == CategoryParent(drillPath));
}

// Undoes nothing itself when a step fails after the level was made, so it has to run inside
// madeOrNothing, as its callers do.
Outcome create(ObjectId id, const std::vector<Ref<Category>>& paths, Ref<Level> below, bool unique, Ref<Level>& made) {
    TRY(ApplicationCheckIncremental(MessageId::MayInvalidateAddLevel));
    if (paths.empty()) return MessageId::DimensionExpected;
    // Looking at one path is enough: where several are given they are those of an existing level,
    // and so none of them is without levels.
    const Ref<Category> first = paths.front();
    // Without levels, what hangs below a path has none either.
    if (!DrillFirstLevel(first) && first->part->children) {
        // This has to happen before the new level is placed, since from then on the path has a
        // first level and the old children would stay below it.
        const DeletionProgress progress(first->part->childCount);
        TRY(eraseChildren(first));
    }
    made = newLevel(id, first->dimension);
    if (!made) return session().error;
    place(made, paths, below);
    // Asked for when the new level takes over from its target as the place where paths meet.
    if (unique) TRY(makeUnique(made, true));
    levelsChanged(first->dimension);
    noteChanged(made);
    for (const VisualKind kind : {VisualKind::Diagram, VisualKind::DimensionMap})
        ChangeScope::repaint(kind, Paint::StructureChanged);
    return MessageId::None;
}

// False when all levels have theirs already.
bool updateDistances(Ref<Dimension> dimension) {
    // The distance of a level is its greatest depth on any of its paths, each counted from the
    // distance of the root. Under a root at distance 0, a level at depth 2 on one path and 3 on
    // another gets 3. A level on no path gets 0.
    bool changed = false;
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
        std::uint32_t distance = 0;
        for (const Ref<Category> path : pathsOf(level))
            distance = std::max(distance, LevelDepth(level, path) + CategoryDistance(CategoryParent(path)));
        if (level->distance == distance) continue;
        edit(level).distance = static_cast<std::uint16_t>(distance);
        changed = true;
    }
    return changed;
}

// The date functions must rise strictly from top to bottom, so two levels with the same one fail
// as well. Levels without dates are passed over: quarter, no date, month is in order, while month,
// no date, quarter is not.
bool isOrdered(Ref<Category> drillPath) {
    DateFunction last = DateFunction::None;
    for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));) {
        if (level->dateFunction == DateFunction::None) continue;
        if (level->dateFunction <= last) return false;
        last = level->dateFunction;
    }
    return true;
}

}  // namespace

void levelsChanged(Ref<Dimension> dimension) {
    // The work waits for the end of the operation, when all levels have found their place.
    ChangeScope::later(LevelsRank, "levels changed", dimension->id, [dimension]() -> Outcome {
        // The dimension may have been deleted by the time this runs.
        if (!isA<Dimension>(dimension.number)) return MessageId::None;
        // One pass may not be enough. When the level on which the root of a sub-dimension lies
        // goes from 2 to 3, levels below that root that were already visited in this pass still
        // have the old distance, and the next pass corrects them.
        while (updateDistances(dimension)) {
        }  // those of a sub-dimension follow from its root's level
        for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) refreshOrdering(level);
        DimensionMakeLevelItmObjNames(dimension);
        pathsChanged(dimension);
        DiagramObserver::levelsChanged(dimension);
        return tellLevelsChanged(dimension);
    });
}

void attachLevels(Ref<Category> drillPath, Ref<Level> level) {
    // Where the path already has what lies below the level, the level comes in between.
    Ref<Level> met = level;
    while (met && !LevelOnDrill(met, drillPath)) met = met->next;
    // Nothing to do when the path already leads through the level, or when there is no level at
    // all.
    if (met == level) return;
    // If nothing below the level is on the path yet, the whole chain is added at its end. Suppose
    // the path has A and then C, and B points to C: the two meet at C, A is the level above, and A
    // now points to B.
    const Ref<Level> above = met ? LevelPreviousLevel(met, drillPath) : DrillLastLevel(drillPath);
    // The level above has one pointer for all its paths, so each of them gets the new levels and
    // must be listed by them.
    const std::vector<Ref<Category>> paths = above ? pathsOf(above) : std::vector{drillPath};
    setBelow(above, drillPath, level);
    // Stops where the chains meet, since the levels from there on list these paths already.
    for (; level != met; level = level->next)
        for (const Ref<Category> path : paths) addMembership(level, path);
}

// ---- Making

Ref<Level> LevelCreateBefore(ObjectId id, Ref<Level> target) {
    return madeOrNothing<Level>([=](Ref<Level>& made) -> Outcome {
        // The new level goes in on all paths of the target. If they meet at the target, they will
        // meet at the new level instead, which then has to be unique, so the user is asked first.
        const bool meets = LevelJoiningLevel(target);
        if (meets && Message_PutMessage(MessageId::LevelNextToConvergence, target, Answer::Yes) != Answer::Yes)
            return MessageId::Cancelled;
        return create(id, pathsOf(target), target, meets, made);
    });
}
Ref<Level> LevelCreateAfter(ObjectId id, Ref<Level> target) {
    // With nothing below the target the new level becomes the lowest. It needn't be unique, since
    // its paths have already come together at the target or above it.
    return madeOrNothing<Level>(
        [=](Ref<Level>& made) { return create(id, pathsOf(target), target->next, false, made); });
}
Ref<Level> LevelCreateBeforeInDrill(ObjectId id, Ref<Category> drillPath, Ref<Level> target) {
    // Without a target the level goes to the top of the path. Although one path is named, place
    // extends this to the paths that share the level above.
    return madeOrNothing<Level>([=](Ref<Level>& made) {
        return create(id, {drillPath}, target ? target : DrillFirstLevel(drillPath), false, made);
    });
}
Ref<Level> LevelCreateAfterInDrill(ObjectId id, Ref<Category> drillPath, Ref<Level> target) {
    // Without a target the level goes to the bottom of the path.
    return madeOrNothing<Level>(
        [=](Ref<Level>& made) { return create(id, {drillPath}, target ? target->next : Ref<Level>(), false, made); });
}

Outcome LevelInsert(Ref<Level> level, Ref<Category> drillPath, unsigned position) {
    if (!level || !drillPath) return MessageId::None;
    return allOrNothing([=] {
        if (!mayLieOn(level, drillPath)) return MessageId::OnlyWithinDimension;
        if (LevelOnDrill(level, drillPath)) return MessageId::None;
        // The position is the number of levels that stay above. On a path with A, B and C,
        // position 1 puts the level between A and B, and 5 runs past the end and puts it lowest.
        // From 31001 on it goes lowest without counting.
        Ref<Level> below = position < 31001 ? DrillFirstLevel(drillPath) : Ref<Level>();
        for (unsigned above = position; below && above > 0; --above) below = below->next;
        place(level, {drillPath}, below);
        levelsChanged(drillPath->dimension);
        noteChanged(level);
        return MessageId::None;
    });
}

// Brings the level together with all that follows it, down to where the path already has the same
// levels. What the level points to stays as it is, in contrast to LevelInsert, which gives it a
// new level below.
Outcome LevelAddToDrill(Ref<Level> level, Ref<Category> drillPath) {
    if (!level || !drillPath) return MessageId::None;
    return allOrNothing([=] {
        if (!mayLieOn(level, drillPath)) return MessageId::OnlyWithinDimension;
        attachLevels(drillPath, level);
        levelsChanged(drillPath->dimension);
        noteChanged(level);
        return MessageId::None;
    });
}

Ref<Category> LevelMovetoNewDrill(Ref<Level> level, Ref<Level> below) {
    return madeOrNothing<Category>([=](Ref<Category>& made) -> Outcome {
        // The new path starts under the same root as the level's present one, since a level can't
        // change its root. The level must exist, as its path is read without a check.
        made = DrillCreate(0, CategoryParent(LevelDrill(level)), below);
        if (!made) return session().error;
        {
            // Covers the inner move or insertion; the action as a whole is noted once, after this
            // scope has ended.
            SuppressUpdates quiet;
            TRY(below ? LevelMoveBeforeInDrill(level, below, made) : LevelInsert(level, made));
        }
        ObjectNoteUpdate(level, UpdateAction::LevelNewDrill);
        return MessageId::None;
    });
}

// The copy goes to the bottom of the path, so a series of levels keeps its order when copied from
// the top down. Categories and the partition are not copied.
Ref<Level> copyLevel(Ref<Level> level, Ref<Category> drillPath) {
    const Ref<Level> copy = newLevel(0, level->dimension);
    if (!copy) return {};
    place(copy, {drillPath}, {});
    Level& fields = edit(copy);
    fields.retention = level->retention;
    fields.dateFunction = level->dateFunction;
    fields.dateGeneration = level->dateGeneration;
    fields.refreshLabels = level->refreshLabels;
    fields.refreshShortNames = level->refreshShortNames;
    fields.refreshDescriptions = level->refreshDescriptions;
    fields.unique = level->unique;
    fields.uniqueMove = level->uniqueMove;
    fields.newCategoriesLocked = level->newCategoriesLocked;
    fields.timeRank = level->timeRank;
    setTag(fields.name, level->name);
    setTag(fields.dateFormat, level->dateFormat);
    setTag(fields.blankSubstitute, level->blankSubstitute);
    setTag(fields.text, level->text);
    // Given None for kind and role, the search goes through the columns of all roles.
    for (Ref<Association> column;
         (column = LevelNextAssociation(level, column, AssociationType::None, AssociationRole::None));) {
        const Ref<Association> own = AssociationCreate(0, copy, column->kind, column->role);
        if (!own) return {};
        AssociationCopy(own, column, true);
        // An order column applies to one drill path, so the copied one is bound to the path of the
        // copy.
        if (column->role == AssociationRole::OrderBy) AssociationSetContext(own, drillPath);
    }
    noteChanged(copy);
    return copy;
}

// ---- Moving

namespace {

// Whether drill paths may meet at this level from now on. Then the caller makes it unique, after the categories that go
// are gone.
Outcome askForUnique(Ref<Level> level) {
    if (!level->fromSource) return MessageId::ConvergenceNeedsSourceLevel;
    // The question is whether source values may repeat, so No is the answer that lets the work go
    // on. Any other answer ends it.
    const bool mayRepeat = Message_PutMessage({MessageId::SourceValuesMayRepeat, LevelGetEffectiveName(level)}, level,
                                              Answer::No) != Answer::No;
    return mayRepeat ? MessageId::SilentCancel : MessageId::None;
}

// A level that shows the values of another one lies below it.
bool shareTheirAncestors(Ref<Dimension> dimension) {
    // The search starts one below the shared level, so a level can't count as its own ancestor.
    // Levels that share a category, or nothing, pass.
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        if (const auto shared = as<Level>(UniqueObject(LevelShareUniqueId(level))); shared)
            if (!isFrom(shared->next, level)) return false;
    return true;
}

// Changes the model before its last checks are made, so it must run inside allOrNothing. Without a
// drill path the level goes onto all paths of the target.
Outcome move(Ref<Level> level, Ref<Level> target, Ref<Category> drillPath, bool after) {
    if (!level || !target || level == target) return MessageId::None;
    if (!mayLieOn(level, LevelDrill(target))) return MessageId::OnlyWithinDimension;
    const Ref<Dimension> dimension = level->dimension;
    TRY(ApplicationCheckIncremental(MessageId::MayInvalidateMoveLevel));
    // Asked before anything changes, since the definitions are removed at the end of the move.
    if (dimension->calculationDefinitions &&
        Message_PutMessage(MessageId::MoveRemovesCalculations, level, Answer::Yes) != Answer::Yes)
        return MessageId::SilentCancel;
    // Paths that meet must do so at a unique level, and a move can shift that place twice. A level
    // put above a meeting target on all its paths becomes the meeting place there, and one that
    // leaves such a place hands it to the level below.
    const bool meets = LevelJoiningLevel(level);
    if (meets && !LevelPreviousLevel(level)) return MessageId::ConvergenceLevelNeeded;
    std::vector<Ref<Level>> meeting;
    if (!after && !drillPath && LevelJoiningLevel(target)) meeting.push_back(level);
    if (meets && level->next) meeting.push_back(level->next);
    // Levels that are unique already need neither a question nor a change.
    std::erase_if(meeting, LevelUnique);
    for (const Ref<Level> each : meeting) TRY(askForUnique(each));
    {
        SuppressUpdates quiet;
        // Its categories belong to the old place.
        TRY(LevelPurge(level, true));
        // Taken from the target, not from the level, whose own paths are about to be given up.
        const std::vector<Ref<Category>> paths = drillPath ? std::vector<Ref<Category>>{drillPath} : pathsOf(target);
        takeOut(level);
        // What follows the target has to be read after takeOut. If the target A is followed by
        // this level and then B, A points to B by now and the level goes back between them. Read
        // earlier, it would be the level itself, which would then point to itself.
        place(level, paths, after ? target->next : target);
        // Checked on the finished result, as place may have brought in more paths than were asked
        // for.
        if (dimension->time)
            for (const Ref<Category> path : pathsOf(level))
                if (!isOrdered(path)) return MessageId::DateLevelsOutOfOrder;
        if (!shareTheirAncestors(dimension)) return MessageId::ShareLevelNotAncestor;
        if (countingMeasure(level) && !LevelInPrimaryDrill(level)) return MessageId::CountLevelNotInPrimaryPath;
        TRY(DimensionRemoveCalcDefAll(dimension));
    }
    // The old categories are gone by now, so uniqueness is worked out without them.
    for (const Ref<Level> each : meeting) TRY(LevelSetUnique(each, true));
    levelsChanged(dimension);
    ObjectNoteUpdate(level, after ? UpdateAction::LevelMoveAfter : UpdateAction::LevelMoveBefore);
    noteChanged(dimension);
    for (const VisualKind kind : {VisualKind::Diagram, VisualKind::DimensionMap})
        ChangeScope::repaint(kind, Paint::StructureChanged);
    return MessageId::None;
}

}  // namespace

Outcome LevelMoveBefore(Ref<Level> level, Ref<Level> target) {
    return allOrNothing([=] { return move(level, target, {}, false); });
}
Outcome LevelMoveAfter(Ref<Level> level, Ref<Level> target) {
    return allOrNothing([=] { return move(level, target, {}, true); });
}
Outcome LevelMoveBeforeInDrill(Ref<Level> level, Ref<Level> target, Ref<Category> drillPath) {
    return allOrNothing([=] { return move(level, target, drillPath, false); });
}
Outcome LevelMoveAfterInDrill(Ref<Level> level, Ref<Level> target, Ref<Category> drillPath) {
    return allOrNothing([=] { return move(level, target, drillPath, true); });
}

// ---- Deleting

Outcome LevelPurge(Ref<Level> level, bool keepKeyKids) {
    if (!level) return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        // The last category is fetched anew each time, because erasing or ungrouping one can
        // change the list.
        const DeletionProgress progress(level->categoryCount);
        while (const Ref<Category> category = categoriesOf.last(level)) {
            const Ref<Category> parent = CategoryPrimaryParent(category);
            // A sub-dimension goes with its root: its drill paths can't lie anywhere else.
            const bool keep = keepKeyKids && !LevelKeyLevel(level) && parent && category->kind != CategoryKind::Root;
            // Ungrouping comes first so that the children are not attached to the category when it
            // is erased. Without a parent, or in a key level, they get no such treatment.
            if (keep && category->part && category->part->children) TRY(ungroup(category));
            TRY(erase(category));
        }
        repaintCategories();
        return MessageId::None;
    });
}

Outcome LevelDeleteDates(Ref<Level> level) {
    if (!level) return MessageId::None;
    // The children of dates are not kept.
    return level->dateFunction == DateFunction::None ? MessageId::None : LevelPurge(level, false);
}

// The order matters: the level is emptied and observers are told while it still has its place on
// the paths, then it is taken out, and it is deleted after everything that refers to it has been
// dealt with.
Outcome eraseLevel(Ref<Level> level) {
    TRY(LevelPurge(level, true));
    tellLeaves(level);
    DiagramObserver::levelDeleted(level);
    TRY(endRelativeTimes(level));
    takeOut(level);
    removeAllocations(level->id);
    // Starts from the first column each time, since the one just handled no longer exists.
    while (const Ref<Association> column =
               LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::None)) {
        UniqueRemoveAssociation(level->id, column);
        deleteObject(column);
    }
    modelLevels.remove(session().application, level);
    noteDeleted(level);
    deleteObject(level);
    return MessageId::None;
}

// Levels that lie on this path alone are deleted, and those shared with other paths merely stop
// listing it.
Outcome releaseDrillPath(Ref<Category> drillPath) {
    const Ref<Category> root = CategoryParent(drillPath);
    for (Ref<Level> level = DrillFirstLevel(drillPath); level;) {
        // Read now, because eraseLevel clears the pointer and deletes the level.
        const Ref<Level> next = level->next;
        if (LevelDrillCount(level) < 2) {
            TRY(eraseLevel(level));
        } else {
            removeMembership(level, drillPath);
        }
        level = next;
    }
    // Needed for shared levels. If the path has A and then C, and C lies on another path too,
    // erasing A makes the path start at C, and C then drops the path without changing that
    // pointer.
    edit(drillPart(drillPath)).firstLevel = {};
    if (root && root->kind == CategoryKind::Root) RootUnlinkMapDrill(root, drillPath);
    return MessageId::None;
}

Outcome LevelDelete(Ref<Level> level) {
    if (!level) return MessageId::None;
    return allOrNothing([level]() -> Outcome {
        TRY(checkLevelOfGroups(level));
        TRY(ApplicationCheckIncremental(MessageId::MayInvalidateDeleteLevel));
        // Kept for the end, when the level can't be asked any more.
        const Ref<Dimension> dimension = level->dimension;
        const bool datesRates =
            level->dateFunction != DateFunction::None && !modelCurrencyTables.empty(session().application);
        if (datesRates && Message_PutMessage(MessageId::DeleteRatesWithLevel, level, Answer::Yes) != Answer::Yes)
            return MessageId::Cancelled;
        const Ref<Level> meeting = LevelJoiningLevel(level) ? level->next : Ref<Level>();  // from now on
        // Where paths meet at this level, one below must be there to take over, and a level
        // directly above must be unique.
        if (LevelJoiningLevel(level)) {
            const Ref<Level> above = LevelPreviousLevel(level);
            if (!meeting || (above && !above->unique)) return MessageId::ConvergenceLevelNeeded;
        }
        if (countingMeasure(level)) return MessageId::LevelUsedByCountMeasures;
        // The question comes before the deletion, and the change after it, so that a refusal costs
        // nothing.
        if (meeting && !meeting->unique) TRY(askForUnique(meeting));
        TRY(eraseLevel(level));
        if (meeting) TRY(LevelSetUnique(meeting, true));
        levelsChanged(dimension);
        for (const VisualKind kind : {VisualKind::Diagram, VisualKind::DimensionMap})
            ChangeScope::repaint(kind, Paint::StructureChanged);
        return MessageId::None;
    });
}

}  // namespace engine
