// The categories of a diagram, and the records of those whose children were shown.
#include "builder/engine/dimension/diagramrows.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {
namespace {

// These are bits that can stand together: a node shows its children only when both are clear, so
// opening by depth can leave a node closed that the user closed.
enum HideChildren : std::uint16_t { HiddenByUser = 1, HiddenByDepth = 2 };

// The flag spares the lookup for a category with nothing beside it. A set flag doesn't promise
// nodes, since other kinds of side data may have set it, so callers still test the result.
Ref<CategoryNodes> nodesOf(Ref<Category> category) {
    return category && category->flags.hasSideData ? sideRecordOf<CategoryNodes>(category->id) : Ref<CategoryNodes>();
}

// A place without a node counts as folded, because nodes below the drill paths are made only when
// something needs them. A category without children is not folded, whatever its node says.
bool isFolded(const ShownCategory& place) {
    return CategoryKidCount(place.category) != 0 && (!place.node || place.node->hideChildren != 0);
}

// The base of a diagram has a node but no parent, and a child that was not opened yet has a parent
// but no node. One of the two must be set.
Ref<Diagram> diagramOf(const ShownCategory& place) {
    return (place.node ? place.node : place.parent)->diagram;
}

// Drill paths hold the names of their levels, so they have records from the beginning.
void makeChildren(Ref<CategoryNode> node) {
    // The mark is set even where no nodes are made here. Ordinary children get theirs later
    // through nodeFor, while counting and categoryAdded go by the mark to tell whether this node
    // was ever opened.
    if (node->childrenMade) return;
    edit(node).childrenMade = true;
    if (node->category->kind == CategoryKind::Root)
        for (Ref<CategoryLink> link : childrenOf.of(node->category->part))
            if (link->child->kind == CategoryKind::Drill && !nodeUnder(node, link->child))
                CategoryNodeCreate(node, link->child, node->diagram);
}

// Both depths are made signed before the subtraction, since callers take the result from a
// remaining depth that may fall below zero. The child's drill path serves for both, so that the
// two depths are comparable.
int depthBetween(Ref<CategoryNode> node, const ShownCategory& child) {
    const Ref<Category> path = drillPathOf(child);
    return static_cast<int>(depthOn(child.category, path)) - static_cast<int>(depthOn(node->category, path));
}

// What a diagram's rows rest on has changed.
void treeChanged(Ref<CategoryNode> node) {
    // The rows are forgotten for good measure in one go, not for this node alone, while only the
    // diagram of this node is redrawn.
    diagramRows().forget();
    redraw(node->diagram);
}

}  // namespace

// ---- Places

ShownCategory placeOf(Ref<CategoryNode> node) {
    return node ? ShownCategory{node->category, node->parent, node} : ShownCategory{};
}

// Gives an empty place when the category is not a child of the parent or takes up no rows there.
// The row is looked up last, so hidden children don't cost that search. The parent must not be
// null.
ShownCategory findShown(Ref<CategoryNode> parent, Ref<Category> category) {
    const Ref<CategoryLink> link = findLink(parent->category, category);
    ShownCategory place{category, parent, nodeUnder(parent, category)};
    if (!link || breadthOf(place) == 0) return {};
    place.firstRow = diagramRows().firstRow(parent, link);
    return place;
}

// Visits the children that cover at least one row divisible by step, from firstRow rounded down up
// to but not including endRow. With step 1 that is each child with rows; a larger step thins them
// out. Step must not be 0, as it divides.
void visitShown(Ref<CategoryNode> parent, std::uint32_t firstRow, std::uint32_t endRow, std::uint32_t step,
                const std::function<void(const ShownCategory&)>& visit) {
    constexpr std::uint32_t Far = 32;  // from here on looking a row up is quicker than passing over those before it
    // With firstRow 10 and step 4 this starts at row 8. A child on rows 5 to 9 ends at 10 and is
    // visited, and the next wanted row is 12. Children at rows 10 and 11 with one row each are
    // passed over, and the one at row 12 is visited.
    std::uint32_t wanted = firstRow - firstRow % step;
    auto [link, row] = diagramRows().before(parent, wanted);
    while (link && row < endRow) {
        ShownCategory place{link->child, parent, nodeUnder(parent, link->child), row};
        const std::uint32_t end = row + breadthOf(place);
        // The second comparison keeps out children of breadth 0, which cover no row at all.
        if (end > wanted && end > row) {
            // The visitor must leave the links and breadths of the children alone: the end of this
            // child was computed before the call, and its link is used afterwards to find the next
            // one.
            visit(place);
            wanted = (end + step - 1) / step * step;
        }
        row = end;
        link = childrenOf.next(parent->category->part, link);
        if (wanted > row + Far)
            if (const auto next = diagramRows().before(parent, wanted); !next.link || next.row > row) {
                link = next.link;
                row = next.row;
            }
    }
}

// Clipping is decided first and outweighs the status in the view. After that, the cases that leave
// the switch by break are the suppressed ones, which differ only by whether they are folded.
NodeKind kindOf(const ShownCategory& place) {
    const Ref<Category> category = place.category;
    const Ref<Diagram> diagram = diagramOf(place);
    const ViewStatus status = diagram->view ? ViewCategoryStatus(diagram->view, category) : ViewStatus::Shown;
    if (CategoryClipped(category)) {
        // Only the top of a clipped branch is drawn, as Filtered; what lies below a clipped parent
        // is hidden. Special parents don't count here, so membership in a special category doesn't
        // hide a clipped category.
        bool below = status == ViewStatus::Excluded;
        for (Ref<CategoryLink> link : parentsOf.of(category))
            below = below || (CategoryPrimary(link->parent) && CategoryClipped(link->parent));
        return below ? NodeKind::Hidden : NodeKind::Filtered;
    }
    switch (status) {
        case ViewStatus::Shown:
            if (CategorySuppressed(category)) break;
            if (isFolded(place)) return NodeKind::Collapsed;
            return hasLevelRow(place.node) ? NodeKind::WithLevel : NodeKind::Plain;
        case ViewStatus::Suppressed:
            break;
        // The apex is reported as Suppressed without asking whether it is folded, so code that
        // handles Suppressed has to test for folding itself.
        case ViewStatus::Apex:
            return NodeKind::Suppressed;
        case ViewStatus::Summarized:
            return NodeKind::Summarized;
        case ViewStatus::Filtered:
            return NodeKind::Filtered;
        case ViewStatus::Cloaked:
            return NodeKind::Cloaked;
        default:
            return NodeKind::Hidden;
    }
    return isFolded(place) ? NodeKind::SuppressedCollapsed : NodeKind::Suppressed;
}

// The base node never has a level row, because it has no parent.
bool hasLevelRow(Ref<CategoryNode> node) {
    return node && node->parent && node->levelNodes && DiagramShowsLevelNodes(node->diagram);
}

// An open place is as high as its children together, but at least one row, plus one for the row of
// levels. Three child rows with a level row give 4, no child rows without one give 1. Hidden
// places take no rows, and other closed kinds take one.
std::uint32_t breadthOf(const ShownCategory& place) {
    switch (kindOf(place)) {
        case NodeKind::None:
        case NodeKind::Hidden:
            return 0;
        case NodeKind::Plain:
        case NodeKind::WithLevel:
        case NodeKind::Suppressed: {
            // Folding is tested again although Collapsed is a kind of its own, since an apex comes
            // here as Suppressed even when folded.
            const std::uint32_t children = place.node && !isFolded(place) ? diagramRows().count(place.node) : 0;
            return std::max(children, 1u) + hasLevelRow(place.node);
        }
        default:
            return 1;
    }
}

// The nearest drill path above wins. Without one, the level of the uppermost category that has a
// level decides, starting from the category's own; null if none has a level.
Ref<Category> drillPathOf(const ShownCategory& place) {
    if (place.category->kind == CategoryKind::Drill) return place.category;
    // A member of a special category isn't below a drill path here, but belongs to one by its level.
    Ref<Level> highest = place.category->level;
    for (Ref<CategoryNode> above = place.parent; above; above = above->parent) {
        if (above->category->kind == CategoryKind::Drill) return above->category;
        if (above->category->level) highest = above->category->level;
    }
    return highest ? LevelDrill(highest) : Ref<Category>();
}

std::uint32_t depthOn(Ref<Category> category, Ref<Category> drillPath) {
    return category->kind == CategoryKind::Drill ? 1 : CategoryDepth(category, drillPath);
}

// A child may lie several levels below its parent, so depths 2 and 4 take 2 columns. The smaller
// depth is taken from the larger because the numbers are unsigned. Below roots and specials the
// depths are not used, and a child is one column away.
std::uint32_t columnsBetween(Ref<Category> parent, Ref<Category> child, Ref<Category> drillPath) {
    if (parent->kind == CategoryKind::Root || parent->kind == CategoryKind::Special) return 1;
    const std::uint32_t above = depthOn(parent, drillPath), below = depthOn(child, drillPath);
    return above < below ? below - above : above - below;
}

// The width is the widest of the level row and the branches below. Only children with nodes are
// followed; those without are folded and covered by the minimum of one column.
std::uint32_t columnsBelow(Ref<CategoryNode> node) {
    const ShownCategory place = placeOf(node);
    const NodeKind kind = kindOf(place);
    const bool open = kind == NodeKind::Plain || kind == NodeKind::WithLevel || kind == NodeKind::Suppressed;
    std::uint32_t columns = 0;
    if (hasLevelRow(node))
        for (Ref<LevelNode> level : levelNodesOfCategory.of(node))
            columns = std::max(columns, LevelDepth(level->level, drillPathOf(place)) - 1);
    if (!open || isFolded(place) || diagramRows().count(node) == 0) return columns;
    // Zero stands for a width that is not known yet. That works because a width stored below is at
    // least 1; the closed and empty cases return before this and store nothing.
    if (const std::uint32_t known = diagramRows().columns(node)) return known;
    columns = std::max(columns, 1u);
    for (Ref<CategoryNode> child : childNodes.of(node))
        columns = std::max(columns, columnsBetween(node->category, child->category, drillPathOf(placeOf(child))) +
                                        columnsBelow(child));
    return diagramRows().columns(node) = columns;
}

// ---- Life cycle

Ref<CategoryNode> CategoryNodeCreate(Ref<CategoryNode> parent, Ref<Category> category, Ref<Diagram> diagram) {
    const Ref<CategoryNode> node = make<CategoryNode>();
    CategoryNode& fields = edit(node);
    fields.category = category;
    fields.diagram = diagram;
    fields.parent = parent;
    fields.hideChildren = CategoryKidCount(category) != 0 ? HiddenByUser : 0;
    fields.primary = CategoryPrimary(category);
    nodesOfCategory.addLast(makeSideRecord<CategoryNodes>(category->id), node);
    parent ? childNodes.addLast(parent, node) : void(edit(diagram).base = node);
    // Only drill paths below a primary parent get level nodes, one for each of their levels.
    if (category->kind == CategoryKind::Drill && parent && parent->primary)
        for (const Ref<Level> level : levelsFrom(category)) LevelNodeCreate(level, diagram, node, false);
    return node;
}

// A place without a node must have a parent, as the new node takes its diagram from it.
Ref<CategoryNode> nodeFor(const ShownCategory& place) {
    return place.node ? place.node : CategoryNodeCreate(place.parent, place.category, place.parent->diagram);
}

// Works from the leaves up. The loops fetch the last entry anew each time, because every deletion
// takes its entry out of the list.
void CategoryNodeDeleteTree(Ref<CategoryNode> node) {
    while (const Ref<CategoryNode> child = childNodes.last(node)) CategoryNodeDeleteTree(child);
    while (const Ref<LevelNode> level = levelNodesOfCategory.last(node)) LevelNodeDelete(level);
    const Ref<Diagram> diagram = node->diagram;
    // This has to come before the node is unlinked and dropped, since it reads the node's diagram.
    treeChanged(node);
    if (node->parent) childNodes.remove(node->parent, node);
    if (diagram->base == node) DiagramClearBaseCategoryNode(diagram);
    const Ref<CategoryNodes> nodes = nodesOf(node->category);
    nodesOfCategory.remove(nodes, node);
    // The record beside the category lives as long as it has nodes; the last one to go takes it
    // along.
    if (!nodes->nodes) dropSideRecord<CategoryNodes>(node->category->id);
    drop(node);
}

// A null previous gives the first node. The nodes of all diagrams are in one list, so callers that
// mean one diagram must compare.
Ref<CategoryNode> CategoryNextCategoryNode(Ref<Category> category, Ref<CategoryNode> previous) {
    const Ref<CategoryNodes> nodes = nodesOf(category);
    return nodes ? nodesOfCategory.next(nodes, previous) : Ref<CategoryNode>();
}
// Searches the nodes of the category and not the children of the parent, so the cost depends on
// how often the category has a node, not on its number of siblings.
Ref<CategoryNode> nodeUnder(Ref<CategoryNode> parent, Ref<Category> category) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(category, node));)
        if (node->parent == parent) return node;
    return {};
}
Ref<LevelNode> CategoryNodeNextLevelNode(Ref<CategoryNode> node, Ref<LevelNode> previous) {
    return node ? levelNodesOfCategory.next(node, previous) : Ref<LevelNode>();
}

// Counts the rows the branch would need down to a depth, at least 1. It only ever sets more, so
// the caller must clear it first. Above the limit it goes by childrenMade and not by hideChildren,
// so a branch that was opened once and closed again still counts in full.
std::uint32_t CategoryNodeCountKidsAtDepth(Ref<CategoryNode> node, int depth, bool& more) {
    if (depth < 0) {
        more = true;
        return 1;
    }
    if (depth == 0) {
        if (isFolded(placeOf(node))) more = true;
        return 1;
    }
    if (!node->childrenMade || !node->category->part) return 1;
    std::uint32_t count = 0;
    for (Ref<CategoryLink> link : childrenOf.of(node->category->part)) {
        // Skipped levels use up depth too. With depth 2 below a node at distance 1, a child at
        // distance 2 leaves 1, and a child at distance 4 leaves -1, which counts as one row and
        // sets more.
        const int below = depth - static_cast<int>(CategoryDistance(link->child)) +
                          static_cast<int>(CategoryDistance(node->category));
        if (const Ref<CategoryNode> child = nodeUnder(node, link->child)) {
            count += CategoryNodeCountKidsAtDepth(child, below, more);
        } else {
            ++count;
            if (below < 0 || (below == 0 && CategoryKidCount(link->child) != 0)) more = true;
        }
    }
    return std::max(count, 1u);
}

// ---- Showing and hiding children

std::uint16_t CategoryNodeHideKids(Ref<CategoryNode> node) {
    return node ? node->hideChildren : std::uint16_t{0};
}

// The values 1 and 2 add a reason to hide, 0 clears both, and 3 clears the depth but keeps the
// user's choice. From both bits set, 3 leaves 1 and the node stays folded; from 2 alone it leaves
// 0 and the node opens.
void CategoryNodeSetHideKids(Ref<CategoryNode> node, int value) {
    constexpr int ShowButForUser = 3, Show = 0;
    if (!node) return;
    // A category without children has nothing to hide, so the request is turned into clearing that
    // same reason. Otherwise children added later would start out hidden.
    if ((value == HiddenByUser || value == HiddenByDepth) && CategoryKidCount(node->category) == 0)
        value = value == HiddenByUser ? Show : ShowButForUser;
    std::uint16_t hidden = node->hideChildren;
    if (value == Show)
        hidden = 0;
    else if (value == ShowButForUser)
        hidden &= HiddenByUser;
    else if (value == HiddenByUser || value == HiddenByDepth)
        hidden |= static_cast<std::uint16_t>(value);
    // A node can have no reason to hide and still never have been opened; then it must go on, so
    // that makeChildren runs.
    if (hidden == node->hideChildren && (hidden != 0 || node->childrenMade)) return;
    const std::uint32_t before = breadthOf(placeOf(node));
    if (hidden == 0) makeChildren(node);
    edit(node).hideChildren = hidden;
    // The breadth before must be taken before the change. The difference is unsigned and wraps
    // when the node shrinks, and the cast brings back the negative number: 1 after 4 becomes -3.
    diagramRows().widen(node, static_cast<int>(breadthOf(placeOf(node)) - before));
    redraw(node->diagram);
}

// Children without nodes are folded already and are left out. A child whose level lies past the
// depth arrives with a negative depth and is left as it is.
void CategoryNodeHideKidsAtDepth(Ref<CategoryNode> node, int depth) {
    if (depth > 0) {
        for (Ref<CategoryNode> child : childNodes.of(node))
            CategoryNodeHideKidsAtDepth(child, depth - depthBetween(node, placeOf(child)));
    } else if (depth == 0) {
        // Both reasons are set, so a later opening that spares the user's choice leaves these
        // nodes folded.
        CategoryNodeSetHideKids(node, HiddenByDepth);
        CategoryNodeSetHideKids(node, HiddenByUser);
    }
}

// Nodes at the depth itself are opened too. With depth 1, a child one step below is opened with 0
// left, and a child two steps below stays as it was.
void CategoryNodeUnhideKidsToDepth(Ref<CategoryNode> node, int depth) {
    if (depth < 0) return;
    CategoryNodeSetHideKids(node, 0);
    if (depth == 0 || !node->category->part) return;
    for (Ref<CategoryLink> link : childrenOf.of(node->category->part)) {
        // Leaves have nothing to open, and skipping them avoids making nodes for them.
        if (CategoryKidCount(link->child) == 0) continue;
        const ShownCategory child{link->child, node, nodeUnder(node, link->child)};
        if (const int below = depth - depthBetween(node, child); below >= 0)
            CategoryNodeUnhideKidsToDepth(nodeFor(child), below);
    }
}

// ---- What the tree tells

void DiagramObserver::categoryAdded(Ref<CategoryLink> link) {
    const Ref<Category> child = link->child;
    const bool special = child->kind == CategoryKind::Special;
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(link->parent, node));) {
        treeChanged(node);
        // Only specials and drill paths get a node at once, and only where the parent's children
        // were made. Other children show up through the forgotten rows and get a node when opened.
        if (!node->childrenMade || (!special && child->kind != CategoryKind::Drill) || nodeUnder(node, child)) continue;
        const Ref<CategoryNode> made = CategoryNodeCreate(node, child, node->diagram);
        if (special) CategoryNodeSetHideKids(made, 0);
    }
}

void DiagramObserver::categoryRemoved(Ref<CategoryLink> link) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(link->parent, node));) {
        treeChanged(node);
        if (const Ref<CategoryNode> child = nodeUnder(node, link->child)) CategoryNodeDeleteTree(child);
    }
}

void DiagramObserver::categoryDeleted(Ref<Category> category) {
    while (const Ref<CategoryNode> node = CategoryNextCategoryNode(category, {})) CategoryNodeDeleteTree(node);
}

void DiagramObserver::categoryChanged(Ref<Category> category) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(category, node));) treeChanged(node);
    // A category without a node of its own is still drawn as a row of its parents, so their
    // diagrams must be told as well.
    for (Ref<CategoryLink> link : parentsOf.of(category))
        for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(link->parent, node));) treeChanged(node);
}

void DiagramObserver::childrenSorted(Ref<Category> parent) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(parent, node));) treeChanged(node);
}

}  // namespace engine
