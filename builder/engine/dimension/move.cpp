// Categories that change their kind, their parent or their level.
#include <algorithm>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "platform/result.h"

namespace engine {
namespace {

// The level's order decides the place, not the user.
bool placedByOrder(Ref<Category> category, Ref<Category> drillPath) {
    // Without a drill path there is no membership and the answer is false. The comparison relies
    // on the order in which OrderFrom lists its values: SourceValue and whatever follows it count
    // as an order that fixes the place.
    const Ref<DrillMembership> place = drillPath ? membershipOf(category->level, drillPath) : Ref<DrillMembership>();
    return place && place->orderFrom >= OrderFrom::SourceValue;
}

// The common end of the successful moves. It is called after the last step that can refuse a move,
// so a refused one leaves no note and asks for no repaint.
void noteMove(Ref<Category> category, UpdateAction action) {
    ObjectNoteUpdate(category, action);
    repaintCategories();
    ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
}

// What a category gives up when it comes below `parent`: its places on all paths where the parent lies.
std::vector<Ref<CategoryLink>> placesFor(Ref<Category> parent, Ref<Category> category) {
    // Each link may stand here once only. takePlace moves the first and unlinks the rest, so a
    // link listed twice would be moved and then unlinked again.
    std::vector<Ref<CategoryLink>> places;
    const auto add = [&](Ref<CategoryLink> link) {
        if (link && std::ranges::find(places, link) == places.end()) places.push_back(link);
    };
    // A link that already joins the two goes first, because the first place is the one that is
    // moved and survives.
    add(findLink(parent, category));
    if (parent->kind == CategoryKind::Drill) add(linkOn(category, parent));
    if (!parent->level) return places;
    // The parent's level can lie on a path where this parent has no link of its own. The category
    // keeps its place on such a path.
    for (Ref<DrillMembership> place : membershipsOf.of(parent->level))
        if (linkOn(parent, place->drillPath)) add(linkOn(category, place->drillPath));
    return places;
}

// Whether a category or one below it has two parents on a drill path, where its values would count twice.
bool countsTwice(Ref<Category> category) {
    // The walk yields only what lies below its start, so the loop begins with the category itself
    // and then asks the walk for the next one.
    TreeWalk walk(category);
    for (Ref<Category> below = category; below; below = walk.next()) {
        if (!CategoryPrimary(below) || !below->level || LevelDrillCount(below->level) < 2) continue;
        for (Ref<DrillMembership> place : membershipsOf.of(below->level)) {
            int parents = 0;
            // Each link that lies on the path adds one. Two parents on the same path give 2 and
            // the answer true; one parent on each of two paths gives 1 for either path, which is
            // allowed.
            for (Ref<CategoryLink> link : parentsOf.of(below)) parents += liesOn(link, place->drillPath);
            if (parents > 1) return true;
        }
    }
    return false;
}

// `places` must not be empty, which both callers test first. With three places the first link goes
// to the new parent and the other two are unlinked. If the move fails, the loop does not start and
// the others stay.
Outcome takePlace(const std::vector<Ref<CategoryLink>>& places, Ref<Category> parent, Ref<Category> before) {
    const Outcome error = moveLink(places.front(), parent, before);
    for (std::size_t i = 1; i < places.size() && error == MessageId::None; ++i) unlinkNoted(places[i]);
    return error;
}

}  // namespace

// Only custom views of the category's own dimension are brought up to date; views of other kinds
// are passed over.
void inheritViews(Ref<Category> category) {
    for (Ref<View> view : viewsOf.of(category->dimension))
        if (view->kind == ViewKind::Custom) ViewInheritCategoryStatus(view, category);
}

// The keys towards parents and children are set aside while part and kind change, then put back
// under the new kind. An error from restore comes when the kind has already changed, so the
// callers here run inside allOrNothing.
Outcome changeKind(Ref<Category> category, CategoryKind kind) {
    if (category->kind == kind) return MessageId::None;
    KeysAside keys;
    keys.takeParents(category);
    keys.takeChildren(category);
    // setPart is given the new kind while the category still carries the old one, so these two
    // lines must keep their order.
    setPart(category, kind);
    edit(category).kind = kind;
    // This comes before the diagram, the sheets and the update list hear of the change, so a
    // failure announces nothing.
    if (const Outcome error = keys.restore(); error != MessageId::None) return fail(error);
    DiagramObserver::categoryChanged(category);
    ChangeScope::repaint(VisualKind::CategorySheet, Paint::StructureChanged);
    ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
    ObjectNoteUpdate(category, UpdateAction::CategoryKind);
    return MessageId::None;
}

// Refuses only a move between categories of equal depth whose level is ordered by values. Unequal
// depths mean a new parent rather than a new position, and special categories have no such order;
// both pass.
Outcome CategoryCanMove(Ref<Category> category, Ref<Category> target, Ref<Category> drillPath) {
    if (!CategoryPrimary(category) || !CategoryPrimary(target)) return MessageId::None;
    Ref<Category> upper = category, lower = target;
    // After this `upper` is the shallower one. With depths 4 and 2 the two are swapped, sameDepth
    // is false and the move is allowed.
    if (CategoryDepth(lower, drillPath) < CategoryDepth(upper, drillPath)) std::swap(upper, lower);
    const bool sameDepth = CategoryDepth(upper, drillPath) == CategoryDepth(lower, drillPath);
    const Ref<Category> path = drillPath ? drillPath : LevelDrill(upper->level);
    return sameDepth && placedByOrder(upper, path) ? fail(MessageId::PositionSetByOrderValue) : MessageId::None;
}

// There are two cases. A category that already lies below `parent` only changes its position among
// the siblings; any other gives up its places on the parent's paths and takes a new one there.
Outcome CategoryMoveWithinLevel(Ref<Category> category, Ref<Category> parent, Ref<Category> sibling) {
    return allOrNothing([=]() -> Outcome {
        if (!category || !parent || category->dimension != parent->dimension) return MessageId::OnlyWithinDimension;
        if (const Ref<CategoryLink> own = findLink(parent, category)) {
            if (sibling == category) return MessageId::None;
            // A special parent yields no drill path, so placedByOrder answers false and its
            // children can be arranged freely.
            if (placedByOrder(category, CategoryPrimary(parent) ? drillPathBelow(parent) : Ref<Category>()))
                return MessageId::PositionSetByOrderValue;
            relink(own, parent, sibling);
            if (category->kind == CategoryKind::Drill) placeDrillPath(category, sibling);
            DiagramObserver::childrenSorted(parent);
            noteMove(category, UpdateAction::CategoryMoveVertical);
            return MessageId::None;
        }
        if (category->kind == CategoryKind::Root && !category->parents) return MessageId::CannotDeleteRootCategory;
        if (category->flags.keyOrphanage) return MessageId::CannotMoveKeyOrphanage;
        const std::vector<Ref<CategoryLink>> places = placesFor(parent, category);
        // No place means that the category has no link on a path where the parent lies, so there
        // is nothing to exchange. Coming from another path is the work of ParentMoveKid.
        if (!category->level || places.empty()) return MessageId::CannotMoveOutsideDrillPath;
        // The parent must lie strictly higher: distances 2 and 3 pass, 3 and 3 do not. The second
        // test prevents a circle in which a category would lie below itself.
        if (CategoryDistance(parent) >= CategoryDistance(category) || CategoryIsDescendentOf(parent, category))
            return MessageId::CannotConnectWithinLevel;
        if (!isFrom(levelBelow(parent), category->level)) return MessageId::MoveOnlyWithinLevel;
        {
            // The braces end the life of `quiet` before noteMove, so the steps in here are covered
            // by it and the one note for the whole move is not.
            SuppressUpdates quiet;
            // A leaf has to become a parent before it can take a child.
            if (parent->kind == CategoryKind::Leaf) TRY(changeKind(parent, CategoryKind::Parent));
            TRY(takePlace(places, parent, sibling));
            // The number of parents is known only when the new link is in place, so this test
            // follows the move and leaves it to allOrNothing to take the move back.
            if (countsTwice(category)) return MessageId::CategoryTwiceBelowPath;
            if (CategoryClipped(parent)) TRY(CategorySetClipped(category, true));
        }
        noteMove(category, UpdateAction::CategoryMoveVertical);
        return periodsChanged(category->dimension);
    });
}

Outcome CategoryConnectCategory(Ref<Category> a, Ref<Category> b, Ref<Category> drillPath) {
    if (!a || !b) return MessageId::None;
    if (a->dimension != b->dimension) return fail(MessageId::OnlyWithinDimension);
    // If both are special, `special` is a and `other` is b, so the call below links the two in the
    // order in which they were given.
    const Ref<Category> special = !CategoryPrimary(a) ? a : !CategoryPrimary(b) ? b : Ref<Category>();
    if (special) {
        const Ref<Category> other = special == a ? b : a;
        return CategoryPrimary(other) ? SpecialLinkPrimary(special, other) : SpecialLinkSpecial(a, b);
    }
    // The deeper one becomes the child. With a at depth 3 and b at depth 5, b goes below a. Equal
    // depths also make b the child, and the move then decides by its own rules.
    const bool below = CategoryDepth(a, drillPath) > CategoryDepth(b, drillPath);
    return CategoryMoveWithinLevel(below ? a : b, below ? b : a);
}

namespace {

// Moves a category up or down its own drill path while its parents stay the same. All rules are
// tested before the first change; what fails later relies on the allOrNothing in
// CategoryChangeLevel.
Outcome changeLevel(Ref<Category> category, Ref<Level> level) {
    const Ref<Level> old = category->level;
    if (old == level) return MessageId::None;
    if (category->flags.keyOrphanage) return MessageId::CannotMoveKeyOrphanage;
    if (!old || LevelJoiningLevel(old) || LevelJoiningLevel(level)) return MessageId::CannotMoveAcrossConvergence;
    const Ref<Category> drillPath = LevelDrill(old);
    if (!LevelOnDrill(level, drillPath)) return MessageId::CannotMoveOutsideDrillPath;
    // Both levels must lie on equally many paths; otherwise the category would gain or lose a path
    // without the links that belong to it.
    if (LevelDrillCount(old) != LevelDrillCount(level)) return MessageId::CannotMoveAcrossConvergence;
    // Neither a source level on the way nor the parent or a child may lie there already.
    const bool down = isFrom(old, level);
    // The walk runs downwards in both directions, starting below the upper level and stopping at
    // the lower one. Between the first and the fourth level it tests the second and third, never
    // the two ends.
    for (Ref<Level> between = (down ? old : level)->next; between != (down ? level : old); between = between->next)
        if (between->fromSource) return MessageId::CannotMoveAcrossSourceLevel;
    const Ref<Category> parent = CategoryMom(category, drillPath);
    // The new level must lie strictly between parent and children. With the parent at distance 1
    // and the nearest child at 4, only 2 and 3 are free. Children without a level do not count.
    if (parent && CategoryDistance(parent) >= level->distance) return MessageId::DestinationOccupied;
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (link->child->level && link->child->level->distance <= level->distance)
                return MessageId::DestinationOccupied;
    if (level->fromSource) TRY(ParentCheckKeyValue(keyMomOf(parent), category, {}));
    // The category still lies in its old level here, so whatever is found must be another one with
    // the same source value.
    if (const Ref<Category> holder = findInUniqueLevel(level, category->sourceValue.view()))
        return sourceValueTaken(holder);

    KeysAside keys;
    keys.takeParents(category);
    keys.takeChildren(category);
    leaveLevel(category);
    TRY(enterLevel(category, level));
    // A category is a leaf only if no level follows and it has no children. Roots and other kinds
    // keep their kind.
    const bool lowest = !level->next && !(category->part && category->part->children);
    if (category->kind == CategoryKind::Leaf || category->kind == CategoryKind::Parent)
        TRY(changeKind(category, lowest ? CategoryKind::Leaf : CategoryKind::Parent));
    TRY(keys.restore());
    parentsChanged(category);
    // The new level may take its order from elsewhere. The order value is renewed first because
    // keepSorted compares that value with the neighbours.
    for (Ref<CategoryLink> link : parentsOf.of(category)) {
        refreshOrder(link);
        keepSorted(link);
    }
    if (category->kind == CategoryKind::Root) levelsChanged(category->dimension);
    noteMove(category, UpdateAction::CategoryMoveLevel);
    return periodsChanged(category->dimension);
}

}  // namespace

// Moving to the level where the category already lies is a success and returns the category. On
// failure the result is null and the reason is in `error`.
Ref<Category> CategoryChangeLevel(Ref<Category> category, Ref<Level> level, Outcome& error) {
    error = allOrNothing([=] { return changeLevel(category, level); });
    return error == MessageId::None ? category : Ref<Category>();
}

// ---- Between the levels of two drill paths

namespace {

// Moves a category to the level that `find` gives for its own, and all below it.
template <class Find>
Outcome moveLevels(Ref<Category> category, const Find& find) {
    if (!category->level) return MessageId::None;
    const Ref<Level> level = find(category->level);
    // Categories higher up have already changed their levels when a deeper one finds no
    // counterpart, so the caller must be able to take all of it back.
    if (!level) return MessageId::SubdimensionLevelsDiffer;
    // `find` may return the category's own level. The category then stays, but its children are
    // still visited.
    if (level != category->level) {
        leaveLevel(category);
        TRY(enterLevel(category, level));
        noteChanged(category);
    }
    // Special children and drill paths are not followed. Only the regular hierarchy below the
    // category changes its levels.
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (CategoryPrimary(link->child) && link->child->kind != CategoryKind::Drill)
                TRY(moveLevels(link->child, find));
    return MessageId::None;
}

// The first level of a path that has a counterpart on the other one. A sub-dimension's levels lie beside those below
// its root.
Ref<Level> firstBeside(Ref<Category> path, Ref<Category> other) {
    // Take a path with Region, Store and Item and a sub-dimension whose root is at Region. On the
    // main path the levels beside it start at Store; on the sub-dimension's path they start at its
    // own first level.
    const Ref<Level> root = CategoryLevel(CategoryParent(other));
    return root && LevelOnDrill(root, path) ? root->next : DrillFirstLevel(path);
}

// Both paths are followed in step. With Store and Item beside two copied levels, Item is reached
// after one step and gives the second copy. If either path ends too early the result is null.
Ref<Level> counterpart(Ref<Level> level, Ref<Category> path, Ref<Category> other) {
    if (LevelOnDrill(level, other)) return level;
    Ref<Level> from = firstBeside(path, other), to = firstBeside(other, path);
    for (; from && to && from != level; from = from->next) to = to->next;
    return from ? to : Ref<Level>();
}

// Takes a category to the level beside its own on another drill path, with all below it.
Outcome moveToLevelsOf(Ref<Category> category, Ref<Category> drillPath) {
    // The old path is read before anything moves and captured by value. Asked for later, the
    // category's level would already give the new path.
    const Ref<Category> path = LevelDrill(category->level);
    return moveLevels(category, [=](Ref<Level> level) { return counterpart(level, path, drillPath); });
}

// What lies on several paths has its place on the other one already.
bool meetsOtherPaths(Ref<Category> category) {
    if (LevelDrillCount(category->level) > 1) return true;
    TreeWalk walk(category);
    while (const Ref<Category> below = walk.next())
        if (CategoryPrimary(below) && LevelDrillCount(below->level) > 1) return true;
    return false;
}

Outcome moveToPath(Ref<Category> parent, Ref<Category> category, Ref<Category> before) {
    if (category->flags.keyOrphanage) return MessageId::CannotMoveKeyOrphanage;
    if (meetsOtherPaths(category)) return MessageId::CannotMoveAcrossConvergence;
    // Every category below changes its level too, so the parent keys of the whole subtree are set
    // aside, and they come back only when the top link has its new parent.
    KeysAside keys;
    keys.takeParents(category);
    TreeWalk walk(category);
    while (const Ref<Category> below = walk.next()) keys.takeParents(below);
    if (const Outcome error = moveToLevelsOf(category, drillPathBelow(parent)); error != MessageId::None) {
        session().backOut = true;
        return error == MessageId::SubdimensionLevelsDiffer ? ProgramError(306) : error;
    }
    // The category now has a level of the parent's path. Before moveToLevelsOf this would have
    // compared levels of two different paths.
    if (!isFrom(levelBelow(parent), category->level)) return MessageId::MoveOnlyWithinLevel;
    TRY(moveLink(parentsOf.first(category), parent, before));
    return keys.restore();
}

Outcome moveSpecial(Ref<Category> parent, Ref<Category> special, Ref<Category> before) {
    if (parent->kind != CategoryKind::Special && parent->kind != CategoryKind::Root)
        return MessageId::RegularParentOfSpecial;
    // The new parent may not lie below the category that is moved, or the links would form a
    // circle.
    if (CategoryIsDescendentOf(parent, special)) return MessageId::ConnectOnlyToAncestor;
    // An existing link to this parent is moved, which only changes the position. Otherwise the
    // first parent's link moves over and links to further parents stay.
    const Ref<CategoryLink> there = findLink(parent, special);
    return moveLink(there ? there : parentsOf.first(special), parent, before);
}

}  // namespace

// Sorts out special categories and special parents first, so the rest deals only with regular
// ones. `forced` lifts just the rule that order values decide the position.
Outcome ParentMoveKid(Ref<Category> parent, Ref<Category> category, Ref<Category> before, bool forced) {
    return allOrNothing([=]() -> Outcome {
        if (parent->dimension != category->dimension) return MessageId::OnlyWithinDimension;
        if (!CategoryPrimary(category)) return moveSpecial(parent, category, before);
        // A regular category stays in its hierarchy.
        if (!CategoryPrimary(parent)) return SpecialLinkPrimary(parent, category, before);
        const Ref<Category> drillPath = drillPathBelow(parent);
        if (!category->level || !drillPath) return CategoryMoveWithinLevel(category, parent, before);
        if (!forced && placedByOrder(category, drillPath)) return MessageId::PositionSetByOrderValue;
        const bool comesFromOther = !LevelOnDrill(category->level, drillPath);
        // Four cases follow: a category from another path changes its levels too; a level that
        // cannot be reached from below the parent is refused; without a place to give up a new
        // link is made; otherwise the old places are exchanged.
        Outcome error = MessageId::None;
        if (comesFromOther)
            error = moveToPath(parent, category, before);
        else if (!isFrom(levelBelow(parent), category->level))
            error = MessageId::MoveOnlyWithinLevel;
        else if (const std::vector<Ref<CategoryLink>> places = placesFor(parent, category); places.empty())
            error = ParentLinkCategory(parent, category, before);
        else
            error = takePlace(places, parent, before);
        if (error == MessageId::None && countsTwice(category)) return MessageId::CategoryTwiceBelowPath;
        return error == MessageId::None ? periodsChanged(category->dimension) : error;
    });
}

// Changes only levels and leaves the links alone. There is nothing to do unless the path's root
// lies on a level, which marks a sub-dimension, or if the category is on the main path already.
Outcome ParentChangeToMainLevels(Ref<Category> drillPath, Ref<Category> category) {
    if (!drillPath || !category || !category->level) return MessageId::None;
    const Ref<Level> rootLevel = CategoryLevel(CategoryParent(drillPath));
    if (!rootLevel || LevelOnDrill(category->level, LevelDrill(rootLevel))) return MessageId::None;
    const Outcome error = moveToLevelsOf(category, LevelDrill(rootLevel));
    return error == MessageId::None ? error : fail(error);
}

// ---- Sub-dimensions

namespace {

Outcome checkSubdimension(Ref<Category> category) {
    const Ref<Level> level = category->level;
    if (!level || !level->fromSource) return MessageId::SubdimensionNeedsSourceLevel;
    if (category->flags.keyOrphanage) return MessageId::KeyOrphanageAsSubdimension;
    // The levels below the root get copies for the new path, so none of them may be one where
    // paths join.
    for (Ref<Level> below = level->next; below; below = below->next)
        if (LevelJoiningLevel(below)) return MessageId::SubdimensionAboveConvergence;
    // A cube group split along this dimension bars the change if it has a summary level or a
    // detail level or is partitioned by time. The message names the first such group.
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application)) {
        const Ref<CubeGroup> group = as<CubeGroup>(cube);
        if (!group || group->mainDimension != category->dimension) continue;
        if (!group->summaryLevel && !group->detailLevel && !group->timePartitioned) continue;
        return Outcome(MessageId::NoSubdimensionWithDetailLevel, group->name.str());
    }
    return MessageId::None;
}

Outcome changeToRoot(Ref<Category> category) {
    TRY(checkSubdimension(category));
    const Ref<Level> rootLevel = category->level;
    const Ref<Category> mainPath = LevelDrill(rootLevel);
    KeysAside keys;
    keys.takeChildren(category);
    // The links are collected beforehand because the change of kind replaces the part and relink
    // takes them away from the category.
    std::vector<Ref<CategoryLink>> children;
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part)) children.push_back(link);
    TRY(changeKind(category, CategoryKind::Root));
    rootsOf.addLast(category->dimension, rootPart(category));

    const Ref<Category> drillPath = DrillCreate(0, category);
    if (!drillPath) return session().error;
    copyCalendar(mainPath, drillPath);
    std::vector<std::pair<Ref<Level>, Ref<Level>>> copies;
    for (Ref<Level> level = rootLevel->next; level; level = level->next)
        if (const Ref<Level> copy = copyLevel(level, drillPath))
            copies.emplace_back(level, copy);
        else
            return session().error;
    // A level without a copy stands for itself, so moveLevels leaves its categories there. With
    // Store and Item copied, a child at Store goes to the copy of Store and its children to the
    // copy of Item.
    const auto copyOf = [&copies](Ref<Level> level) {
        const auto found = std::ranges::find(copies, level, &decltype(copies)::value_type::first);
        return found == copies.end() ? level : found->second;
    };
    for (Ref<CategoryLink> link : children) {
        relink(link, drillPath);
        TRY(moveLevels(link->child, copyOf));
        DiagramObserver::categoryAdded(link);
    }
    // The keys fit again only when all children hang below the new path and have their new levels.
    TRY(keys.restore());
    levelsChanged(category->dimension);
    noteChanged(category);
    return MessageId::None;
}

}  // namespace

Ref<Category> CategoryChangeToRoot(Ref<Category> category) {
    return allOrNothing([category] { return changeToRoot(category); }) == MessageId::None ? category : Ref<Category>();
}

// ---- The latest date

Ref<Category> latestDescendant(Ref<Category> category, bool currentOnly, std::uint16_t boundedBy) {
    constexpr unsigned LastUsedState = 2;
    // A root hands over to its primary drill path, so only that hierarchy is searched.
    if (CategoryType(category) == CategoryKind::Root) category = RootPrimaryDrill(category);
    while (category && category->part) {
        // Zero means no bound. With a bound of 3 the descent ends at the first category whose
        // level has time rank 3 or more, and that one is the result.
        if (boundedBy != 0 && LevelTimeRank(category->level) >= boundedBy) break;
        Ref<Category> latest;
        // Read from the end, so the latest is the last in the order of the siblings; the dates
        // themselves are not compared.
        for (Ref<CategoryLink> link = childrenOf.last(category->part); link;
             link = childrenOf.previous(category->part, link)) {
            const Ref<Category> child = link->child;
            if (!CategoryPrimary(child) || child->flags.calculated) continue;
            if (currentOnly && child->flags.generation > LastUsedState) continue;
            const std::string_view value = child->sourceValue.view();
            if (value == "99991232" || value == "99999999") continue;
            // Unlike the values above, which only pass the search to an earlier sibling, this one
            // ends it with no result at all.
            if (value == "0") return {};
            latest = child;
            break;
        }
        // If no child qualifies, the category reached so far is the answer, which can be the one
        // passed in.
        if (!latest) break;
        category = latest;
    }
    return category;
}

}  // namespace engine
