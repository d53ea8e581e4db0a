// Roots: of a dimension, and of the sub-dimensions that hang below a category of it.
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "platform/result.h"

namespace engine {
namespace {

Ref<Category> drillOf(Ref<DrillPart> part) {
    return part ? part->category : Ref<Category>();
}

// Looks one way only: a source column of a that b lacks gives false, but extra columns of b go
// unseen. With X on a and X and Y on b the answer is true, so levelsMatch asks in both directions.
// Columns are matched by what they refer to, not by their order.
bool sameColumns(Ref<Level> a, Ref<Level> b) {
    for (Ref<Association> column;
         (column = LevelNextAssociation(a, column, AssociationType::None, AssociationRole::Source));) {
        bool found = false;
        for (Ref<Association> other;
             !found && (other = LevelNextAssociation(b, other, AssociationType::None, AssociationRole::Source));)
            found = other->reference == column->reference;
        if (!found) return false;
    }
    return true;
}

// Whether the levels of a sub-dimension are those below its root once more.
bool levelsMatch(Ref<Category> root) {
    // One walk starts at the level just below the root's own in the main dimension, the other at
    // the top of the root's first drill path. They go down in step, and a differing date function
    // or set of columns ends the comparison.
    Ref<Level> main = root->level->next, own = DrillFirstLevel(RootNextMapDrill(root, {}));
    for (; main && own; main = main->next, own = own->next)
        if (main->dateFunction != own->dateFunction || !sameColumns(main, own) || !sameColumns(own, main)) return false;
    // Both walks must run out together. With two main levels and three of its own, the loop stops
    // after two rounds with a level left over, and the answer is false.
    return !main && !own;
}

}  // namespace

// ---- Drill paths of a root

Ref<CategoryLink> RootNextDrillRef(Ref<Category> root, Ref<CategoryLink> previous) {
    // Steps at least once, so the link passed in is not returned again, then skips children that
    // are no drill paths, since specials also hang below roots.
    do previous = ParentNextKidRef(root, previous);
    while (previous && previous->child->kind != CategoryKind::Drill);
    return previous;
}
Ref<Category> RootFirstDrill(Ref<Category> root) {
    return KidRefCategory(RootNextDrillRef(root, {}));
}
std::uint32_t RootDrillCount(Ref<Category> root) {
    std::uint32_t count = 0;
    for (Ref<CategoryLink> link; (link = RootNextDrillRef(root, link));) ++count;
    return count;
}
// Follows the order of the paths on the map, a list of its own beside the child links that
// RootNextDrillRef walks. RootLinkDrill can change the one without the other, so don't take a
// position in one for a position in the other. A category without a root part has no paths.
Ref<Category> RootNextMapDrill(Ref<Category> root, Ref<Category> previous) {
    const Ref<RootPart> part = rootPart(root);
    return part ? drillOf(drillPathsOf.next(part, drillPart(previous))) : Ref<Category>();
}
Ref<Category> RootPrimaryDrill(Ref<Category> root) {
    for (Ref<Category> path; (path = RootNextMapDrill(root, path));)
        if (DrillPrimary(path)) return path;
    return {};
}
Ref<Level> RootLeafLevel(Ref<Category> root) {
    return DrillLastLevel(RootNextMapDrill(root, {}));
}

// The greatest depth at which the leaf level lies on a path. Paths it is not on are passed over:
// depths of 3 and 4 give 4, and a root without leaf level gives 0.
std::uint32_t RootDepth(Ref<Category> root) {
    const Ref<Level> leaves = RootLeafLevel(root);
    std::uint32_t depth = 0;
    for (Ref<CategoryLink> link; leaves && (link = RootNextDrillRef(root, link));)
        if (LevelOnDrill(leaves, link->child)) depth = std::max(depth, LevelDepth(leaves, link->child));
    return depth;
}

// The first level, going down from the top of the first path, that lies on as many drill paths as
// the root has. With three paths and levels on 1, 1 and 3 of them, the third is the answer. One
// path alone has nothing to share, so the result is empty.
Ref<Level> RootCommonLevel(Ref<Category> root) {
    const std::uint32_t paths = RootDrillCount(root);
    if (paths < 2) return {};
    Ref<Level> level = DrillFirstLevel(RootFirstDrill(root));
    while (level && LevelDrillCount(level) != paths) level = level->next;
    return level;
}

// Puts the given level on the first drill path, or makes a new one there when none is given. A
// root without a path gets one first.
Ref<Level> RootCreateLeafLevel(Ref<Category> root, Ref<Level> level) {
    return madeOrNothing<Level>([=](Ref<Level>& made) {
        Ref<Category> path = RootNextMapDrill(root, {});
        if (!path && !(path = DrillCreate(0, root))) return session().error;
        // A path without levels may still have children. They are deleted before its first level
        // comes in.
        if (!DrillFirstLevel(path) && path->part->children) {
            const DeletionProgress progress(path->part->childCount);
            TRY(eraseChildren(path));
        }
        if (!level) {
            made = LevelCreateAfterInDrill(0, path);
            return made ? MessageId::None : session().error;
        }
        made = level;
        return LevelInsert(level, path);
    });
}

// Changes the order on the map only. The path must hang below its root already, because the root
// is found through the path's parent.
void placeDrillPath(Ref<Category> drillPath, Ref<Category> before) {
    const Ref<RootPart> root = rootPart(CategoryParent(drillPath));
    const Ref<DrillPart> part = drillPart(drillPath);
    // Taken out first, so that the neighbour looked up next can't be the path itself. Moving C
    // before B in A, B, C leaves A, B; the one before B is A, and C goes after it: A, C, B.
    // Without a neighbour the path becomes the first.
    drillPathsOf.remove(root, part);
    const Ref<DrillPart> place = drillPart(before);
    const Ref<DrillPart> previous = place ? drillPathsOf.previous(root, place) : drillPathsOf.last(root);
    if (previous)
        drillPathsOf.addAfter(root, previous, part);
    else
        drillPathsOf.addFirst(root, part);
}

// Links the path as a child and gives it the same place on the map. A level then says where it
// meets other paths, and may move it on the map once more; the child links stay as they are.
Outcome RootLinkDrill(Ref<Category> root, Ref<Category> drillPath, Ref<Category> before, Ref<Level> level) {
    if (!root || !drillPath) return MessageId::None;
    TRY(ParentLinkCategory(root, drillPath, before));
    placeDrillPath(drillPath, before);
    // Paths that meet stand side by side, or their lines would cross on the map.
    const Ref<DrillPart> previous = drillPathsOf.previous(rootPart(root), drillPart(drillPath));
    // Nothing to move when a neighbour on either side already holds the level.
    if (!level || (previous && LevelOnDrill(level, previous->category)) || LevelOnDrill(level, before))
        return MessageId::None;
    // Otherwise the path goes right after one that holds the level. If only A of A, B, C does, a
    // new D placed before C ends up as A, D, B, C.
    const Ref<DrillPart> first = drillPart(LevelDrill(level));
    if (!first) return MessageId::None;
    drillPathsOf.remove(rootPart(root), drillPart(drillPath));
    drillPathsOf.addAfter(rootPart(root), first, drillPart(drillPath));
    return MessageId::None;
}

// Enters the path in the map's order without linking it as a child. One that joins at the same
// level as an earlier path goes right after the first such path; with A joining at M and B at W, a
// new one joining at M gives A, new, B.
void RootLinkMapDrill(Ref<Category> root, Ref<Category> drillPath) {
    if (!root || !drillPath) return;
    const Ref<Level> joining = DrillJoiningLevel(drillPath);
    const Ref<Category> last = drillOf(drillPathsOf.last(rootPart(root)));
    // The end of the list will do when the last path joins at this level too, or when it is the
    // level common to the whole root.
    if (joining && joining != DrillJoiningLevel(last) && joining != RootCommonLevel(root))
        for (Ref<DrillPart> other : drillPathsOf.of(rootPart(root)))
            if (DrillJoiningLevel(other->category) == joining)
                return drillPathsOf.addAfter(rootPart(root), other, drillPart(drillPath));
    drillPathsOf.addLast(rootPart(root), drillPart(drillPath));
}

void RootUnlinkMapDrill(Ref<Category> root, Ref<Category> drillPath) {
    if (!root || !drillPath) return;
    drillPathsOf.remove(rootPart(root), drillPart(drillPath));
}
void RootClearMapDrills(Ref<Category> root) {
    if (!root) return;
    while (const Ref<DrillPart> first = drillPathsOf.first(rootPart(root))) drillPathsOf.remove(rootPart(root), first);
}

// Returns the kind of the category passed in. For anything but a special nothing is done and error
// stays None, so the caller has to look at the kind as well. A special that already has a parent
// is moved by its first link instead of getting a second one.
CategoryKind RootLinkSpecial(Ref<Category> root, Ref<Category> special, Ref<Category> before, Outcome& error) {
    error = MessageId::None;
    if (CategoryType(special) != CategoryKind::Special) return CategoryType(special);
    const Ref<CategoryLink> old = parentsOf.first(special);
    error = old ? moveLink(old, root, before) : ParentLinkCategory(root, special, before);
    return CategoryKind::Special;
}

void RootNameMapDrills(Ref<Category> root) {
    if (session().batchSpecifications) return;
    for (Ref<Category> path; (path = RootNextMapDrill(root, path));) {
        const Ref<Level> first = DrillFirstLevel(path);
        // Where the dimension has calculation definitions, a path that joins no other keeps its
        // label.
        if (path->dimension->calculationDefinitions && !DrillJoiningLevel(path)) continue;
        std::string name = LevelGetEffectiveName(first);
        if (name.empty()) name = CategoryGetLabelOrCode(root);
        if (name.empty()) continue;
        CategorySetLabel(path, Message(MessageId::ByName, name).text);
    }
}

// ---- Life cycle

Ref<Category> RootCreate(Ref<Category> parent, Ref<Dimension> dimension, std::string_view name) {
    return madeOrNothing<Category>([&](Ref<Category>& root) {
        // The name is kept as code unless the main root of another dimension has it already in its
        // normalized form; then a unique one is made from it.
        std::string code(name);
        for (Ref<Dimension> other : modelDimensions.of(session().application))
            if (other != dimension && other->root && other->root->name.view() == NormalizeName(name))
                code = TagMakeUniqueName(name);
        root = newCategory(CategoryKind::Root, dimension, {}, code);
        if (!root) return session().error;
        edit(root).flags.generation = 1;
        rootsOf.addLast(dimension, rootPart(root));
        return parent ? ParentLinkCategory(parent, root) : MessageId::None;
    });
}

Outcome RootDelete(Ref<Category> root) {
    if (!root) return MessageId::None;
    const DeletionProgress progress(DimensionCategoryFullCount(root->dimension));
    return allOrNothing([root]() -> Outcome {
        // Fetched before the erase, since the root can't be asked for it afterwards.
        const Ref<Dimension> dimension = root->dimension;
        TRY(erase(root));
        if (dimension->root == root) edit(dimension).root = {};
        return MessageId::None;
    });
}

namespace {

// Turns the root of a sub-dimension into an ordinary category of the main levels. Its children
// survive only if it has a single drill path whose levels match the main ones; otherwise they go
// with the paths.
Outcome changeToCategory(Ref<Category> root) {
    const Ref<Dimension> dimension = root->dimension;
    if (root->kind != CategoryKind::Root || !root->level) return MessageId::NotSubdimensionRoot;
    const Ref<Category> path = RootNextMapDrill(root, {});
    std::vector<Ref<CategoryLink>> children;
    KeysAside keys;
    if (path && RootDrillCount(root) < 2 && levelsMatch(root)) {
        keys.takeChildren(path);
        // The links are copied first, because relink takes them out of the list being walked.
        for (Ref<CategoryLink> link : childrenOf.of(path->part)) children.push_back(link);
        for (Ref<CategoryLink> link : children) {
            TRY(ParentChangeToMainLevels(path, link->child));
            DiagramObserver::categoryRemoved(link);
            relink(link, root);
        }
    }
    while (const Ref<CategoryLink> other = RootNextDrillRef(root, {})) TRY(erase(other->child));
    // Specials hang below roots only.
    const Ref<Category> above = CategoryRoot(CategoryParent(root));
    for (Ref<CategoryLink> link : childrenOf.of(root->part))
        if (link->child->kind == CategoryKind::Special) TRY(moveLink(link, above, {}));
    // Must come before changeKind, while the category still has its root part.
    rootsOf.remove(dimension, rootPart(root));
    TRY(changeKind(root, CategoryKind::Parent));
    TRY(keys.restore());
    // The diagram hears of the children again only now, when their parent has its new kind and the
    // keys are back.
    for (Ref<CategoryLink> link : children) DiagramObserver::categoryAdded(link);
    levelsChanged(dimension);
    return periodsChanged(dimension);
}

}  // namespace

Ref<Category> RootChangeToCategory(Ref<Category> root) {
    return allOrNothing([root] { return changeToCategory(root); }) == MessageId::None ? root : Ref<Category>();
}

}  // namespace engine
