// The nodes of a diagram's tree, and how they follow the categories.
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {
namespace {

enum HideChildren : std::uint16_t { HiddenByUser = 1, HiddenByDepth = 2 };

Ref<CategoryNodes> nodesOf(Ref<Category> category) {
    return category && category->flags.hasSideData ? sideRecordOf<CategoryNodes>(category->id) : Ref<CategoryNodes>();
}

bool hasChildren(Ref<CategoryNode> node) {
    return node->childrenMade ? bool(node->children) : CategoryKidCount(node->category) != 0;
}

Ref<CategoryNode> nodeUnder(Ref<CategoryNode> parent, Ref<Category> category) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(category, node));)
        if (node->parent == parent) return node;
    return {};
}

// Tells the nodes above that one takes more or fewer columns.
void widen(Ref<CategoryNode> parent, int columns) {
    for (; parent && columns != 0; parent = parent->parent) {
        const std::uint32_t before = CategoryNodeBreadth(parent);
        edit(parent).breadth = static_cast<std::uint32_t>(static_cast<int>(parent->breadth) + columns);
        columns = static_cast<int>(CategoryNodeBreadth(parent) - before);
    }
}

NodeKind kindOf(Ref<CategoryNode> node) {
    const Ref<Category> category = node->category;
    const Ref<View> view = node->diagram->view;
    const ViewStatus status = view ? ViewCategoryStatus(view, category) : ViewStatus::Shown;
    if (CategoryClipped(category)) {
        bool below = status == ViewStatus::Excluded;
        for (Ref<CategoryLink> link : parentsOf.of(category))
            below = below || (CategoryPrimary(link->parent) && CategoryClipped(link->parent));
        return below ? NodeKind::Hidden : NodeKind::Filtered;
    }
    const bool collapsed = node->hideChildren != 0;
    switch (status) {
        case ViewStatus::Shown:
            if (CategorySuppressed(category)) break;
            if (collapsed) return NodeKind::Collapsed;
            return node->parent && node->levelNodes && DiagramShowsLevelNodes(node->diagram) ? NodeKind::WithLevel
                                                                                             : NodeKind::Plain;
        case ViewStatus::Suppressed:
            break;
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
    return collapsed ? NodeKind::SuppressedCollapsed : NodeKind::Suppressed;
}

void makeChildren(Ref<CategoryNode> node) {
    if (node->childrenMade) return;
    edit(node).childrenMade = true;
    if (node->category->part)
        for (Ref<CategoryLink> link : childrenOf.of(node->category->part))
            CategoryNodeCreate(node, link->child, childNodes.last(node), node->diagram,
                               CategoryKidCount(link->child) != 0);
}

int depthBetween(Ref<CategoryNode> node, Ref<CategoryNode> child) {
    return static_cast<int>(CategoryDepth(child->category, child->drillPath)) -
           static_cast<int>(CategoryDepth(node->category, child->drillPath));
}

}  // namespace

// ---- Life cycle

Ref<CategoryNode> CategoryNodeCreate(Ref<CategoryNode> parent, Ref<Category> category, Ref<CategoryNode> sibling,
                                     Ref<Diagram> diagram, bool hideChildren) {
    const Ref<CategoryNode> node = make<CategoryNode>();
    CategoryNode& fields = edit(node);
    fields.category = category;
    fields.diagram = diagram;
    fields.parent = parent;
    fields.hideChildren = hideChildren ? HiddenByUser : 0;
    fields.primary = CategoryPrimary(category);
    if (category->kind == CategoryKind::Drill)
        fields.drillPath = category;
    else if (parent && parent->drillPath)
        fields.drillPath = parent->drillPath;
    else if (category->level)
        fields.drillPath = LevelDrill(category->level);
    nodesOfCategory.addLast(makeSideRecord<CategoryNodes>(category->id), node);
    if (!parent)
        edit(diagram).base = node;
    else if (sibling)
        childNodes.addAfter(parent, sibling, node);
    else
        childNodes.addFirst(parent, node);
    if (category->kind == CategoryKind::Drill && parent && parent->primary)
        for (Ref<Level> level; (level = DrillNextLevel(category, level));) LevelNodeCreate(level, diagram, node, false);
    CategoryNodeSetType(node);
    return node;
}

void CategoryNodeDeleteTree(Ref<CategoryNode> node) {
    while (const Ref<CategoryNode> child = childNodes.last(node)) CategoryNodeDeleteTree(child);
    while (const Ref<LevelNode> level = levelNodesOfCategory.last(node)) LevelNodeDelete(level);
    const Ref<Diagram> diagram = node->diagram;
    redraw(diagram);
    if (node->parent) {
        widen(node->parent, -static_cast<int>(CategoryNodeBreadth(node)));
        childNodes.remove(node->parent, node);
    }
    if (diagram->base == node) DiagramClearBaseCategoryNode(diagram);
    const Ref<CategoryNodes> nodes = nodesOf(node->category);
    nodesOfCategory.remove(nodes, node);
    if (!nodes->nodes) dropSideRecord<CategoryNodes>(node->category->id);
    drop(node);
}

// ---- What a node is

Ref<CategoryNode> CategoryNextCategoryNode(Ref<Category> category, Ref<CategoryNode> previous) {
    const Ref<CategoryNodes> nodes = nodesOf(category);
    return nodes ? nodesOfCategory.next(nodes, previous) : Ref<CategoryNode>();
}
Ref<Category> CategoryNodeCategory(Ref<CategoryNode> node) {
    return node ? node->category : Ref<Category>();
}
Ref<Diagram> CategoryNodeDiagram(Ref<CategoryNode> node) {
    return node ? node->diagram : Ref<Diagram>();
}
Ref<Category> CategoryNodeDrill(Ref<CategoryNode> node) {
    return node ? node->drillPath : Ref<Category>();
}
NodeKind CategoryNodeType(Ref<CategoryNode> node) {
    return node ? node->kind : NodeKind::Hidden;
}
Ref<CategoryNode> CategoryNodeNextKid(Ref<CategoryNode> node, Ref<CategoryNode> previous) {
    return node ? childNodes.next(node, previous) : Ref<CategoryNode>();
}
Ref<LevelNode> CategoryNodeNextLevelNode(Ref<CategoryNode> node, Ref<LevelNode> previous) {
    return node ? levelNodesOfCategory.next(node, previous) : Ref<LevelNode>();
}
std::uint16_t CategoryNodeHideKids(Ref<CategoryNode> node) {
    return node ? node->hideChildren : std::uint16_t{0};
}
bool CategoryNodeKidsSet(Ref<CategoryNode> node) {
    return !node || node->childrenMade;
}

std::uint32_t CategoryNodeBreadth(Ref<CategoryNode> node) {
    if (!node || node->kind == NodeKind::Hidden || node->kind == NodeKind::None) return 0;
    const std::uint32_t children = std::max(node->breadth, 1u);
    switch (node->kind) {
        case NodeKind::Plain:
            return children;
        case NodeKind::WithLevel:
            return children + 1;
        case NodeKind::Suppressed: {
            const bool headed = node->category->kind == CategoryKind::Drill &&
                                (!node->parent || node->parent->primary) && DiagramShowsLevelNodes(node->diagram);
            return children + headed;
        }
        default:
            return 1;
    }
}

void CategoryNodeSetType(Ref<CategoryNode> node) {
    const NodeKind kind = kindOf(node);
    if (kind == node->kind) return;
    const std::uint32_t before = CategoryNodeBreadth(node);
    edit(node).kind = kind;
    widen(node->parent, static_cast<int>(CategoryNodeBreadth(node) - before));
    redraw(node->diagram);
}

std::uint32_t CategoryNodeCountKidsAtDepth(Ref<CategoryNode> node, int depth, bool& more) {
    if (depth < 0) {
        more = true;
        return 1;
    }
    if (depth == 0) {
        const bool shown = node->childrenMade && node->hideChildren == 0;
        if (!shown && hasChildren(node)) more = true;
        return 1;
    }
    std::uint32_t count = 0;
    for (Ref<CategoryNode> child : childNodes.of(node)) {
        const int step =
            static_cast<int>(CategoryDistance(child->category)) - static_cast<int>(CategoryDistance(node->category));
        count += CategoryNodeCountKidsAtDepth(child, depth - step, more);
    }
    return std::max(count, 1u);
}

// ---- Showing and hiding children

void CategoryNodeSetHideKids(Ref<CategoryNode> node, int value) {
    constexpr int ShowButForUser = 3, Show = 0;
    if (!node) return;
    if (value == Show || value == ShowButForUser) makeChildren(node);
    if ((value == HiddenByUser || value == HiddenByDepth) && !hasChildren(node))
        value = value == HiddenByUser ? Show : ShowButForUser;
    std::uint16_t hidden = node->hideChildren;
    if (value == Show)
        hidden = 0;
    else if (value == ShowButForUser)
        hidden &= HiddenByUser;
    else if (value == HiddenByUser || value == HiddenByDepth)
        hidden |= static_cast<std::uint16_t>(value);
    if (hidden == node->hideChildren && value <= ShowButForUser) return;
    if (hidden != node->hideChildren) edit(node).hideChildren = hidden;
    CategoryNodeSetType(node);
    redraw(node->diagram);
}

void CategoryNodeHideKidsAtDepth(Ref<CategoryNode> node, int depth) {
    if (depth > 0) {
        for (Ref<CategoryNode> child : childNodes.of(node))
            CategoryNodeHideKidsAtDepth(child, depth - depthBetween(node, child));
    } else if (depth == 0) {
        CategoryNodeSetHideKids(node, HiddenByDepth);
        CategoryNodeSetHideKids(node, HiddenByUser);
    }
}

void CategoryNodeUnhideKidsToDepth(Ref<CategoryNode> node, int depth) {
    if (depth < 0) return;
    CategoryNodeSetHideKids(node, 3);
    CategoryNodeSetHideKids(node, 0);
    for (Ref<CategoryNode> child : childNodes.of(node))
        CategoryNodeUnhideKidsToDepth(child, depth - depthBetween(node, child));
}

// ---- What the tree tells

void DiagramObserver::categoryAdded(Ref<CategoryLink> link) {
    const Ref<Category> parent = link->parent, child = link->child;
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(parent, node));) {
        redraw(node->diagram);
        if (!node->childrenMade || nodeUnder(node, child)) continue;
        Ref<CategoryNode> sibling;
        for (Ref<CategoryLink> before = link; !sibling && (before = childrenOf.previous(parent->part, before));)
            sibling = nodeUnder(node, before->child);
        const Ref<CategoryNode> made =
            CategoryNodeCreate(node, child, sibling, node->diagram, CategoryKidCount(child) != 0);
        if (child->kind == CategoryKind::Special) CategoryNodeSetHideKids(made, 0);
    }
}

void DiagramObserver::categoryRemoved(Ref<CategoryLink> link) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(link->parent, node));) {
        redraw(node->diagram);
        if (const Ref<CategoryNode> child = nodeUnder(node, link->child)) CategoryNodeDeleteTree(child);
    }
}

void DiagramObserver::categoryDeleted(Ref<Category> category) {
    while (const Ref<CategoryNode> node = CategoryNextCategoryNode(category, {})) CategoryNodeDeleteTree(node);
}

void DiagramObserver::categoryChanged(Ref<Category> category) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(category, node));) CategoryNodeSetType(node);
}

void DiagramObserver::childrenSorted(Ref<Category> parent) {
    for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(parent, node));) {
        if (!node->childrenMade) continue;
        std::vector<Ref<CategoryNode>> order;
        for (Ref<CategoryLink> link : childrenOf.of(parent->part))
            if (const Ref<CategoryNode> child = nodeUnder(node, link->child)) order.push_back(child);
        childNodes.arrange(node, order);
        redraw(node->diagram);
    }
}

}  // namespace engine
