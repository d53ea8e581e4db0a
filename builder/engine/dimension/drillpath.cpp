/*
 * Walks, makes and deletes the drill paths of a dimension and moves the primary mark between them.
 * A path holds only its first level; the rest follow through `next`, so converging paths share the
 * chain from their joining level down. That is why many loops stop at the first level that lies on
 * another path. DrillLabels is filled before a path is made or deleted, and its follow()
 * afterwards renames the package references to labels that changed. Making, deleting and changing
 * the primary path each run as one block that succeeds or fails as a whole.
 */
#include "builder/engine/dimension/drillpath.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "platform/result.h"

namespace engine {
namespace {

// The root of a sub-dimension lies on a level; the main root has none. Only the main root passes.
bool isTrueRoot(Ref<Category> root) {
    return root && root->kind == CategoryKind::Root && !root->level;
}

// "By Region"
std::string nameBy(std::string_view what) {
    return Message(MessageId::ByName, what).text;
}

// Looks in three places: the partition kept under the object's id, the one in the level itself and
// the allocations. DrillSetPrimary clears the same three, so a new place must be added in both.
bool hasPartitionOrAllocations(Ref<Object> object) {
    return UniquePartition(object->id) != 0 || LevelPartition(as<Level>(object)) != 0 ||
           sideRecordOf<AllocationBlock>(object->id);
}

// Calls visit(category) for what lies on a path and not on another one.
template <class Visit>
void forEachOnlyOn(Ref<Category> path, Ref<Category> other, Visit visit) {
    // The path's own category is visited first, then those of its levels down to the first shared
    // one. With levels A, B, D on this path and C, D on the other, only A and B are visited.
    visit(path);
    for (Ref<Level> level = DrillFirstLevel(path); level && !LevelOnDrill(level, other); level = level->next)
        for (Ref<Category> category : categoriesOf.of(level)) visit(category);
}

}  // namespace

// ---- Levels of a path

Ref<Level> DrillFirstLevel(Ref<Category> drillPath) {
    // A category that is no drill path gives null, so loops over its levels simply don't run.
    const Ref<DrillPart> part = drillPart(drillPath);
    return part ? part->firstLevel : Ref<Level>();
}
Ref<Level> DrillNextLevel(Ref<Category> drillPath, Ref<Level> previous) {
    if (!drillPart(drillPath)) return {};
    return previous ? previous->next : DrillFirstLevel(drillPath);
}
// Converging paths share their lower levels, so they have the same last level.
Ref<Level> DrillLastLevel(Ref<Category> drillPath) {
    Ref<Level> level = DrillFirstLevel(drillPath);
    while (level && level->next) level = level->next;
    return level;
}
Ref<Level> DrillFirstDateLevel(Ref<Category> drillPath) {
    Ref<Level> level = DrillFirstLevel(drillPath);
    while (level && level->dateFunction == DateFunction::None) level = level->next;
    return level;
}
// The first level that lies on two or more paths, or null when the path shares none.
Ref<Level> DrillJoiningLevel(Ref<Category> drillPath) {
    Ref<Level> level = DrillFirstLevel(drillPath);
    while (level && LevelDrillCount(level) < 2) level = level->next;
    return level;
}

// A path of the main root has its own mark. Below a sub-dimension's root that mark is ignored: the
// path counts as primary when at least one parent of the root lies in a primary path, since a root
// can have several parents.
bool DrillPrimary(Ref<Category> drillPath) {
    const Ref<DrillPart> part = drillPart(drillPath);
    if (!part) return false;
    const Ref<Category> root = CategoryParent(drillPath);
    if (!root || !root->level) return part->primary;
    for (Ref<CategoryLink> link : parentsOf.of(root))
        if (CategoryInPrimaryDrill(link->parent)) return true;
    return false;
}

// With a single path the dimension's name is enough. From the second on the path is added, as in
// "Products (By Region)".
std::string drillLabel(Ref<Category> drillPath) {
    const std::string dimension = DimensionGetName(drillPath->dimension);
    if (RootDrillCount(drillPath->dimension->root) < 2) return dimension;
    return dimension + " (" + CategoryGetLabelOrCode(drillPath) + ")";
}

// Must be made before the change, as it keeps the labels as they are now. Without a root, or when
// ApplicationUsesFlarel is false, the list stays empty and follow() does nothing.
DrillLabels::DrillLabels(Ref<Dimension> dimension) : dimension_(dimension) {
    if (!dimension->root || !ApplicationUsesFlarel()) return;
    for (Ref<Category> path; (path = RootNextMapDrill(dimension->root, path));)
        labels_.emplace_back(path, drillLabel(path));
}

// Compares each label with the one kept before. Paths that weren't edited can change too: when a
// second path is added, "Products" becomes "Products (By Region)".
void DrillLabels::follow() {
    for (const auto& [path, before] : labels_) {
        // The path may have been deleted since its label was kept.
        if (!isA<Category>(path.number)) continue;
        const std::string now = drillLabel(path);
        if (now == before) continue;
        for (Ref<Association> association; (association = DimensionNextAssociation(dimension_, association));)
            if (association->kind == AssociationType::PackageItem && association->reference.view() == before)
                AssociationSetObjectReferenceName(association, now);
    }
}

// ---- Making and deleting

Outcome DrillCanCreate(Ref<Category> parent, Ref<Level> level) {
    // A path can't converge on a level when another level on one of that level's paths has a
    // sub-dimension. Without a level only the check of the parent applies.
    if (level)
        for (Ref<DrillMembership> place : membershipsOf.of(level))
            for (Ref<Level> other; (other = DrillNextLevel(place->drillPath, other));)
                if (other != level && LevelHasSubdimension(other)) return MessageId::SubdimensionAboveNewConvergence;
    // For the root of a sub-dimension: once the root above has several paths, it can't get a
    // second path of its own. The main root has no parent and passes.
    const Ref<Category> above = CategoryPrimaryParent(parent);
    if (above && RootDrillCount(CategoryRoot(above)) > 1 && RootDrillCount(parent) > 0)
        return MessageId::SubdimensionHasAlternatePath;
    return MessageId::None;
}

namespace {

// Paths may meet only at a source level whose values are unique. A level marked unique passes
// without a question. Otherwise No is the answer that goes on, as the question is whether values
// may repeat, and the level is then marked unique for good.
Outcome checkConvergence(Ref<Level> level) {
    if (!level->fromSource) return MessageId::ConvergenceNeedsSourceLevel;
    if (level->unique) return MessageId::None;
    // "Can there be two categories with the same source value?"
    if (Message_PutMessage({MessageId::SourceValuesMayRepeat, LevelGetEffectiveName(level)}, level, Answer::No) !=
        Answer::No)
        return MessageId::SilentCancel;
    return LevelSetUnique(level, true);
}

Outcome createDrill(ObjectId id, Ref<Category> parent, Ref<Level> level, Ref<Category> before, bool keepNames,
                    Ref<Category>& made) {
    if (!parent || parent->kind != CategoryKind::Root) return MessageId::DimensionExpected;
    const Ref<Dimension> dimension = parent->dimension;
    // The joining level must lie on a path of the same root.
    if (level && CategoryParent(LevelDrill(level)) != parent) return MessageId::OnlyWithinDimension;
    // A model that is read may have got its other paths later.
    if (!session().batchSpecifications) TRY(DrillCanCreate(parent, level));
    if (level) TRY(checkConvergence(level));

    // Taken before the new path exists, as linking it can change the labels of the others.
    DrillLabels labels(dimension);
    // Only a path made without a joining level, under a root without a primary path, becomes
    // primary.
    const bool first = !level && !RootPrimaryDrill(parent);
    made = newCategory(CategoryKind::Drill, dimension, {}, {}, id);
    if (!made) return session().error;
    inheritStatuses(made, parent);
    // The label names the joining level, or the root when there is none, such as "By Region".
    setTag(edit(made).label,
           NormalizeName(nameBy(level ? LevelGetEffectiveName(level) : CategoryGetLabelOrCode(parent))));
    DrillPart& part = edit(drillPart(made));
    part.primary = first;
    part.yearStart = thisYearsFirstDay();
    // The path must be linked before it is joined: DrillSetJoiningLevel does nothing while the
    // root has fewer than two paths.
    TRY(RootLinkDrill(parent, made, before, level));
    DrillSetJoiningLevel(made, level);
    DrillUpdateDateRange(made);
    if (!keepNames) labels.follow();
    levelsChanged(dimension);
    noteChanged(made);
    ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
    ChangeScope::repaint(VisualKind::LevelSheet, Paint::StructureChanged);
    return MessageId::None;
}

// What is hidden below the primary path hides the root's value, too: it could be worked out from it.
void makePrimary(Ref<Category> drillPath) {
    // Doesn't take the mark from another path; callers clear the old one first, so that the root
    // keeps a single primary path.
    edit(drillPart(drillPath)).primary = true;
    for (Ref<CategoryLink> link : childrenOf.of(drillPath->part)) hideParent(link);
    if (drillPath->flags.hideValue) CategorySetHideValue(CategoryParent(drillPath), true);
    noteChanged(drillPath);
}

}  // namespace

Ref<Category> DrillCreate(ObjectId id, Ref<Category> parent, Ref<Level> level, Ref<Category> position, bool keepNames) {
    return madeOrNothing<Category>(
        [=](Ref<Category>& made) { return createDrill(id, parent, level, position, keepNames, made); });
}

// The level must lie on `other` above the point where that path joins another. If `other` has
// levels A, B, D and joins at D, then A and B are accepted and D fails. `other` also serves as the
// position for the new path.
Ref<Category> DrillMapCreate(ObjectId id, Ref<Category> parent, Ref<Level> level, Ref<Category> other) {
    const Ref<Level> joining = DrillJoiningLevel(other);
    for (Ref<Level> above; (above = DrillNextLevel(other, above)) && above != joining;)
        if (above == level) return DrillCreate(id, parent, level, other);
    fail(MessageId::ConvergenceNeedsSourceLevel);
    return {};
}

// Returns without an error when there is nothing to join: no level, a level of another dimension,
// a path that already shares a level, a root with fewer than two paths, or a level that is already
// the path's last.
void DrillSetJoiningLevel(Ref<Category> drillPath, Ref<Level> level) {
    if (!drillPath) return;
    if (!level || level->dimension != drillPath->dimension || DrillJoiningLevel(drillPath) ||
        RootDrillCount(CategoryParent(drillPath)) < 2 || DrillLastLevel(drillPath) == level)
        return;
    attachLevels(drillPath, level);
    levelsChanged(drillPath->dimension);
    ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
    ChangeScope::repaint(VisualKind::DimensionMap, Paint::StructureChanged);
}

// Moves the mark to this path. What lies only on the old one leaves the primary path: a counting
// measure on such a level stops the change, and partitions and allocations there are removed once
// the user agrees. For a path that is primary already, or one below a sub-dimension's root,
// nothing happens.
Outcome DrillSetPrimary(Ref<Category> drillPath) {
    return allOrNothing([drillPath]() -> Outcome {
        const Ref<Category> root = CategoryParent(drillPath);
        if (!isTrueRoot(root) || drillPart(drillPath)->primary) return MessageId::None;
        for (Ref<DrillPart> other : drillPathsOf.of(rootPart(root))) {
            if (!other->primary) continue;
            const Ref<Category> old = other->category;
            for (Ref<Level> level = DrillFirstLevel(old); level && !LevelOnDrill(level, drillPath); level = level->next)
                if (countingMeasure(level)) return MessageId::CountLevelNotInPrimaryPath;
            TRY(ApplicationCheckIncremental(MessageId::MayInvalidateAddLevel));
            // The user is asked once, at the first object that would lose something. A refusal
            // comes before anything is removed and turns the remaining calls of `release` into
            // no-ops.
            bool asked = false, refused = false;
            const auto release = [&](Ref<Object> object) {
                if (refused || !hasPartitionOrAllocations(object)) return;
                if (!std::exchange(asked, true)) {
                    refused =
                        Message_PutMessage({MessageId::PrimaryPathChangeRemovesPartitions, CategoryGetLabelOrCode(old)},
                                           old, Answer::Yes) != Answer::Yes;
                    if (refused) return;
                }
                removeAllocations(object->id);
                UniqueSetPartition(object->id, 0);
                if (const Ref<Level> level = as<Level>(object)) change(level, &Level::partition, 0);
            };
            // Only categories flagged as having side data are looked at.
            forEachOnlyOn(old, drillPath, [&release](Ref<Category> category) {
                if (category->flags.hasSideData) release(category);
            });
            for (Ref<Level> level = DrillFirstLevel(old); level && !LevelOnDrill(level, drillPath); level = level->next)
                release(level);
            if (refused) return MessageId::Cancelled;
            edit(other).primary = false;
            noteChanged(old);
        }
        makePrimary(drillPath);
        for (const VisualKind kind : {VisualKind::CategorySheet, VisualKind::Diagram, VisualKind::DimensionMap})
            ChangeScope::repaint(kind, Paint::StructureChanged);
        return MessageId::None;
    });
}

// Levels that lie on this path alone go with it, so they are checked for counting measures and
// groups first; those from the joining level down stay with the other paths. The root's only path
// can't be deleted.
Outcome DrillDelete(Ref<Category> drillPath) {
    if (!drillPath) return MessageId::None;
    return allOrNothing([drillPath]() -> Outcome {
        const Ref<Category> root = CategoryParent(drillPath);
        const Ref<Dimension> dimension = drillPath->dimension;
        if (RootDrillCount(root) < 2) return MessageId::CannotDeleteOnlyDrillPath;
        // The levels that go with it.
        for (Ref<Level> level = DrillFirstLevel(drillPath); level && LevelDrillCount(level) < 2; level = level->next) {
            if (countingMeasure(level)) return MessageId::LevelUsedByCountMeasures;
            TRY(checkLevelOfGroups(level));
        }
        DrillLabels labels(dimension);
        // The mark goes to the path after this one, or to the first when this was the last: of P1,
        // P2, P3, deleting P3 makes P1 primary.
        if (drillPart(drillPath)->primary) {
            Ref<Category> next = RootNextMapDrill(root, drillPath);
            if (!next) next = RootNextMapDrill(root, {});
            edit(drillPart(drillPath)).primary = false;
            if (next != drillPath) makePrimary(next);
        }
        // Collected first because erasing them changes the list of relative times being walked.
        // Each is checked again before its turn, in case it went along with an earlier one.
        std::vector<Ref<Category>> specials;
        for (Ref<RelativeTime> time : relativeTimesOf.of(dimension))
            if (time->drillPath == drillPath) specials.push_back(TimeCategory(time));
        for (Ref<Category> special : specials)
            if (special && isA<Category>(special.number)) TRY(erase(special));
        packageQueriesChanged(dimension);
        TRY(erase(drillPath));
        // Runs after the path is gone, so that a single remaining path gets the plain dimension
        // name as its label.
        labels.follow();
        levelsChanged(dimension);
        repaintCategories();
        ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
        return MessageId::None;
    });
}

// Copies the calendar settings and the date range, but not the levels or the primary mark. `to`
// must be a drill path, as only `from` is checked. Nothing is noted as changed or repainted here;
// that is up to the caller.
void copyCalendar(Ref<Category> from, Ref<Category> to) {
    const Ref<DrillPart> source = drillPart(from);
    if (!source) return;
    DrillPart& part = edit(drillPart(to));
    part.calendar = source->calendar;
    part.partialWeek = source->partialWeek;
    part.extraWeek = source->extraWeek;
    part.weekStart = source->weekStart;
    part.yearStart = source->yearStart;
    part.earliestDate = source->earliestDate;
    part.latestDate = source->latestDate;
}

}  // namespace engine
