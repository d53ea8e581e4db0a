/*
 * Keeps the records behind diagram windows and the level nodes that head either a whole diagram or
 * one of its category nodes. DiagramCreate puts the window into the model, then makes the level
 * nodes, then the category tree down to the drill paths; DiagramDelete takes them away again.
 * Making or deleting a level node drops the cached rows of diagramRows() and asks for a redraw,
 * because both rest on these records. DiagramObserver carries changes of levels and views in the
 * dimension over to the diagrams that show them.
 */
#include "builder/engine/dimension/diagram.h"

#include <algorithm>

#include "builder/engine/dimension/diagramrows.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {
namespace {

// Null reads as the zero value of the field's type, so the scale of no diagram is 0 and its
// visibility is false.
template <class Value>
Value get(Ref<Diagram> diagram, Value Diagram::*field) {
    return diagram ? (*diagram).*field : Value{};
}
// The field alone decides Value, since type_identity_t takes the argument out of the deduction;
// that is why a plain {} can be passed for a reference. An equal value never reaches edit().
template <class Value>
void set(Ref<Diagram> diagram, Value Diagram::*field, std::type_identity_t<Value> value) {
    if (diagram && (*diagram).*field != value) edit(diagram).*field = value;
}

template <class Visit>
void forEachDiagram(Visit&& visit) {
    for (Ref<Visual> visual : modelVisuals.of(session().application))
        if (const Ref<Diagram> diagram = as<Diagram>(visual)) visit(diagram);
}

// Down to the drill paths and the specials; what lies below gets its records when it is shown.
void makeTree(Ref<Category> category, Ref<CategoryNode> parent, Ref<Diagram> diagram) {
    const Ref<CategoryNode> node = CategoryNodeCreate(parent, category, diagram);
    // The node exists before this test, so a drill path gets its record while its children don't,
    // and its childrenMade stays false.
    if (category->kind != CategoryKind::Special && category->kind != CategoryKind::Root) return;
    edit(node).childrenMade = true;
    for (Ref<CategoryLink> link : childrenOf.of(category->part))
        if (const CategoryKind kind = link->child->kind; kind == CategoryKind::Special || kind == CategoryKind::Drill)
            makeTree(link->child, node, diagram);
}

// Makes the level nodes of a category node, or of the diagram itself when `node` is null, match
// `levels` in content and order. If they already agree nothing is touched. Otherwise a full new
// set is appended and the old one deleted, with the hide status carried over by level: from A, B
// (hidden) to C, B, the new B is hidden again.
void arrangeLevels(Ref<Diagram> diagram, Ref<CategoryNode> node, const std::vector<Ref<Level>>& levels) {
    // A copy, because the new nodes are appended to the very list that is read here, and later the
    // old ones must still be told apart from them.
    std::vector<Ref<LevelNode>> old;
    const auto collect = [&old](auto range) {
        for (Ref<LevelNode> one : range) old.push_back(one);
    };
    node ? collect(levelNodesOfCategory.of(node)) : collect(levelNodesOfDiagram.of(diagram));
    if (std::ranges::equal(old, levels, {}, [](Ref<LevelNode> one) { return one->level; })) return;
    for (const Ref<Level> level : levels) {
        const auto known = std::ranges::find(old, level, [](Ref<LevelNode> one) { return one->level; });
        // A level that wasn't there before starts hidden in the diagram's own list and shown under
        // a category node. A known one keeps its status, reduced to 0 or 1.
        LevelNodeCreate(level, diagram, node, known == old.end() ? !node : (*known)->hideLevel != 0);
    }
    // Only now, since the loop above still reads hideLevel from the old nodes.
    for (const Ref<LevelNode> one : old) LevelNodeDelete(one);
}

}  // namespace

// ---- Diagrams

Ref<Diagram> DiagramCreate(Ref<Category> category, Ref<View> view) {
    return madeOrNothing<Diagram>([=](Ref<Diagram>& diagram) {
        // Has to come first: levelsFrom() and makeTree() both read the category without a check.
        if (!category) return MessageId::CannotCreateObject;
        diagram = make<Diagram>();
        edit(diagram).kind = VisualKind::Diagram;
        edit(diagram).view = view;
        modelVisuals.addLast(session().application, diagram);
        arrangeLevels(diagram, {}, levelsFrom(category));
        makeTree(category, {}, diagram);
        return MessageId::None;
    });
}

void DiagramDelete(Ref<Diagram> diagram) {
    if (!diagram) return forEachDiagram([](Ref<Diagram> one) { DiagramDelete(one); });
    while (const Ref<LevelNode> node = levelNodesOfDiagram.first(diagram)) LevelNodeDelete(node);
    // The diagram's own level nodes are already gone here; the category nodes go as one tree from
    // the base down.
    if (diagram->base) CategoryNodeDeleteTree(diagram->base);
    // Cached rows are keyed by the numbers of parent nodes, so they must not outlast the nodes.
    diagramRows().forget();
    removeWindow(diagram);
}

void deleteDiagrams() {
    DiagramDelete({});
}

void redraw(Ref<Diagram> diagram, Paint paint) {
    VisualSetPaint(diagram, paint);
}

Ref<View> DiagramView(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::view);
}
std::int32_t DiagramXOrigin(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::xOrigin);
}
std::int32_t DiagramYOrigin(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::yOrigin);
}
std::int32_t DiagramXScale(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::xScale);
}
std::int32_t DiagramYScale(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::yScale);
}
void DiagramSetXOrigin(Ref<Diagram> diagram, std::int32_t value) {
    set(diagram, &Diagram::xOrigin, value);
}
void DiagramSetYOrigin(Ref<Diagram> diagram, std::int32_t value) {
    set(diagram, &Diagram::yOrigin, value);
}
void DiagramSetXScale(Ref<Diagram> diagram, std::int32_t value) {
    set(diagram, &Diagram::xScale, value);
}
void DiagramSetYScale(Ref<Diagram> diagram, std::int32_t value) {
    set(diagram, &Diagram::yScale, value);
}
Ref<CategoryNode> DiagramBaseCategoryNode(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::base);
}
// Only the reference is cleared; the node itself isn't deleted here.
void DiagramClearBaseCategoryNode(Ref<Diagram> diagram) {
    set(diagram, &Diagram::base, {});
}
Ref<LevelNode> DiagramNextLevelNode(Ref<Diagram> diagram, Ref<LevelNode> previous) {
    return diagram ? levelNodesOfDiagram.next(diagram, previous) : Ref<LevelNode>();
}
std::uint32_t DiagramOwner(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::owner);
}
void DiagramSetOwner(Ref<Diagram> diagram, std::uint32_t owner) {
    set(diagram, &Diagram::owner, owner);
}
bool DiagramVisable(Ref<Diagram> diagram) {
    return get(diagram, &Diagram::visible);
}
void DiagramSetVisable(Ref<Diagram> diagram, bool visible) {
    set(diagram, &Diagram::visible, visible);
}

// False in just one case: the diagram has a base that isn't primary and no level nodes of its own.
// Without a diagram or a base the answer is true.
bool DiagramShowsLevelNodes(Ref<Diagram> diagram) {
    return !diagram || diagram->levelNodes || !diagram->base || diagram->base->primary;
}

Ref<Visual> DiagLWCreate() {
    return addWindow(VisualKind::DiagramList);
}
void DiagLWDelete(Ref<Visual> list) {
    if (list && session().application) removeWindow(list);
}

// ---- Nodes of levels

std::vector<Ref<Level>> levelsFrom(Ref<Category> category) {
    std::vector<Ref<Level>> levels;
    // A drill path lists its levels through DrillNextLevel, which starts from null and ends the
    // loop with null.
    if (category->kind == CategoryKind::Drill) {
        for (Ref<Level> level; (level = DrillNextLevel(category, level));) levels.push_back(level);
        return levels;
    }
    if (category->level) levels.push_back(category->level);
    // For other categories the chain starts at the level with index 0 and follows `next`; if there
    // is no such level, at most the category's own one is returned.
    for (Ref<Level> level = CategoryFindLevelByIndex(category, 0); level; level = level->next) levels.push_back(level);
    return levels;
}

// A node stands in its level's list and in exactly one other: that of the category node if there
// is one, else that of the diagram. Its `diagram` field is set either way. LevelNodeDelete picks
// the list by the same test, so `category` must not change while the node is linked.
Ref<LevelNode> LevelNodeCreate(Ref<Level> level, Ref<Diagram> diagram, Ref<CategoryNode> category, bool hide) {
    const Ref<LevelNode> node = make<LevelNode>();
    LevelNode& fields = edit(node);
    fields.level = level;
    fields.diagram = diagram;
    fields.category = category;
    fields.hideLevel = hide;
    levelNodesOfLevel.addLast(level, node);
    category ? levelNodesOfCategory.addLast(category, node) : levelNodesOfDiagram.addLast(diagram, node);
    // The names of levels can take a row above the children of a node, so known rows may no longer
    // hold.
    diagramRows().forget();
    redraw(diagram);
    return node;
}

void LevelNodeDelete(Ref<LevelNode> node) {
    if (!node) return;
    // The diagram, level and category are all read from the node, so redrawing and unlinking have
    // to precede drop().
    redraw(node->diagram);
    levelNodesOfLevel.remove(node->level, node);
    node->category ? levelNodesOfCategory.remove(node->category, node)
                   : levelNodesOfDiagram.remove(node->diagram, node);
    drop(node);
    diagramRows().forget();
}

Ref<Level> LevelNodeLevel(Ref<LevelNode> node) {
    return node ? node->level : Ref<Level>();
}
Ref<Category> LevelNodeDrill(Ref<LevelNode> node) {
    if (!node) return {};
    // Under a category node the path follows from the place in the diagram; in the diagram's own
    // list only the level can tell it.
    return node->category ? drillPathOf(placeOf(node->category)) : LevelDrill(node->level);
}
// No node counts as hidden.
std::uint8_t LevelNodeHideStatus(Ref<LevelNode> node) {
    return node ? node->hideLevel : std::uint8_t{1};
}

// Stores the status and then folds or unfolds the category nodes that it concerns, starting from
// the node's own category or, for a level of the whole diagram, from the base. Without such a top
// only the status changes.
void LevelNodeSetHideLevel(Ref<LevelNode> node, std::uint8_t status) {
    if (!node || node->hideLevel == status) return;
    edit(node).hideLevel = status;
    const Ref<CategoryNode> top = node->category ? node->category : node->diagram->base;
    if (top) {
        const Ref<Category> drillPath = LevelNodeDrill(node);
        // Depth counts from the top node, not from the root of the path: a level at depth 3 below
        // a category at depth 1 gives 2. Both are cast before subtracting, so a level above the
        // top gives a negative number instead of wrapping.
        const int depth = static_cast<int>(LevelDepth(node->level, drillPath)) -
                          static_cast<int>(CategoryDepth(top->category, drillPath));
        // Hiding works on the one depth, unhiding on the way down to it.
        status != 0 ? CategoryNodeHideKidsAtDepth(top, depth) : CategoryNodeUnhideKidsToDepth(top, depth);
    }
    redraw(node->diagram);
}

// ---- What the tree tells

void DiagramObserver::levelsChanged(Ref<Dimension> dimension) {
    forEachDiagram([dimension](Ref<Diagram> diagram) {
        if (!diagram->base || diagram->base->category->dimension != dimension) return;
        // First the diagram's own list, then those of the drill paths in every root, as far as
        // they stand in this diagram below a primary parent.
        arrangeLevels(diagram, {}, levelsFrom(diagram->base->category));
        for (Ref<RootPart> root : rootsOf.of(dimension))
            for (Ref<DrillPart> path : drillPathsOf.of(root))
                for (Ref<CategoryNode> node; (node = CategoryNextCategoryNode(path->category, node));)
                    if (node->diagram == diagram && node->parent && node->parent->primary)
                        arrangeLevels(diagram, node, levelsFrom(path->category));
    });
}

// Takes the first node each time, as LevelNodeDelete unlinks it from this list; this reaches the
// nodes in all diagrams.
void DiagramObserver::levelDeleted(Ref<Level> level) {
    while (const Ref<LevelNode> node = levelNodesOfLevel.first(level)) LevelNodeDelete(node);
}

// Needs the view still linked to its dimension. Its diagrams move to the dimension's first view;
// if that is the one being deleted, they are left with none.
void DiagramObserver::viewDeleted(Ref<View> view) {
    const Ref<View> all = viewsOf.first(view->dimension);
    recordstore::forEach<Diagram>([=](Ref<Diagram> diagram) {
        if (diagram->view != view) return;
        edit(diagram).view = all == view ? Ref<View>() : all;
        diagramRows().forget();
        redraw(diagram);
    });
}

}  // namespace engine
