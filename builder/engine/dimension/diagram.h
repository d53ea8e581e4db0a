// Diagrams of a dimension's tree: the window's record, and its nodes for categories and levels.
#pragma once

#include <functional>

#include "builder/engine/dimension/level.h"
#include "builder/engine/model/visual.h"

namespace engine {

struct CategoryNode;
struct View;

struct Diagram : Visual {
    std::int32_t xOrigin = 0, yOrigin = 0, xScale = 0, yScale = 0;
    Ref<View> view;
    Ref<CategoryNode> base;
    Ref<LevelNode> levelNodes;
    std::uint32_t owner = 0;  // the host's window
    bool visible = false;
    RECORD(Diagram, Visual, xOrigin, yOrigin, xScale, yScale, view, base, levelNodes, owner, visible)
};

// A category whose children were shown at this place. All others are just rows of their parents and have no record.
struct CategoryNode {
    static constexpr std::string_view FormerFields[] = {"breadth", "drillPath", "kind"};
    Ref<Category> category;
    Ref<Diagram> diagram;
    Ref<CategoryNode> parent;
    Ref<LevelNode> levelNodes;
    std::uint16_t hideChildren = 0;  // bit 0 by the user, bit 1 by a depth rule
    bool childrenMade = false;       // they were shown
    bool primary = true;
    Ref<CategoryNode> children;  // those with a record, in no order
    Links<CategoryNode> siblings;
    Links<CategoryNode> inCategory;
    ROOT_RECORD(CategoryNode, category, diagram, parent, levelNodes, hideChildren, childrenMade, primary, children,
                siblings, inCategory)
};
inline constexpr List childNodes{&CategoryNode::children, &CategoryNode::siblings};

// A category has one node for each place in each diagram. Most have none.
struct CategoryNodes : SideRecord {
    Ref<CategoryNode> nodes;
    RECORD(CategoryNodes, SideRecord, nodes)
};
inline constexpr List nodesOfCategory{&CategoryNodes::nodes, &CategoryNode::inCategory};

struct LevelNode {
    Ref<Level> level;
    Ref<Diagram> diagram;
    Ref<CategoryNode> category;
    Links<LevelNode> inDiagram;
    Links<LevelNode> inLevel;
    std::uint8_t hideLevel = 0;
    Links<LevelNode> inCategory;
    ROOT_RECORD(LevelNode, level, diagram, category, inDiagram, inLevel, hideLevel, inCategory)
};
inline constexpr List levelNodesOfDiagram{&Diagram::levelNodes, &LevelNode::inDiagram};
inline constexpr List levelNodesOfLevel{&Level::nodes, &LevelNode::inLevel};
inline constexpr List levelNodesOfCategory{&CategoryNode::levelNodes, &LevelNode::inCategory};

// ---- Diagrams

Ref<Diagram> DiagramCreate(Ref<Category> category, Ref<View> view);
void DiagramDelete(Ref<Diagram> diagram);  // null: all
Ref<View> DiagramView(Ref<Diagram> diagram);
std::int32_t DiagramXOrigin(Ref<Diagram> diagram);
std::int32_t DiagramYOrigin(Ref<Diagram> diagram);
std::int32_t DiagramXScale(Ref<Diagram> diagram);
std::int32_t DiagramYScale(Ref<Diagram> diagram);
void DiagramSetXOrigin(Ref<Diagram> diagram, std::int32_t value);
void DiagramSetYOrigin(Ref<Diagram> diagram, std::int32_t value);
void DiagramSetXScale(Ref<Diagram> diagram, std::int32_t value);
void DiagramSetYScale(Ref<Diagram> diagram, std::int32_t value);
Ref<CategoryNode> DiagramBaseCategoryNode(Ref<Diagram> diagram);
void DiagramClearBaseCategoryNode(Ref<Diagram> diagram);
Ref<LevelNode> DiagramNextLevelNode(Ref<Diagram> diagram, Ref<LevelNode> previous);
std::uint32_t DiagramOwner(Ref<Diagram> diagram);
void DiagramSetOwner(Ref<Diagram> diagram, std::uint32_t owner);
bool DiagramVisable(Ref<Diagram> diagram);
void DiagramSetVisable(Ref<Diagram> diagram, bool visible);
bool DiagramShowsLevelNodes(Ref<Diagram> diagram);
Ref<Visual> DiagLWCreate();
void DiagLWDelete(Ref<Visual> list);

// ---- Categories at their places in a diagram

struct ShownCategory {
    Ref<Category> category;
    Ref<CategoryNode> parent;    // none: it is the base
    Ref<CategoryNode> node;      // none: its children were never shown
    std::uint32_t firstRow = 0;  // of those that its parent's children take

    explicit operator bool() const { return bool(category); }
};
ShownCategory placeOf(Ref<CategoryNode> node);
// A child that is shown below an unfolded node; none when the diagram's view hides it.
ShownCategory findShown(Ref<CategoryNode> parent, Ref<Category> category);
// From one row up to another one. With a step only as many as can be told apart: one on each multiple of it.
void visitShown(Ref<CategoryNode> parent, std::uint32_t firstRow, std::uint32_t endRow, std::uint32_t step,
                const std::function<void(const ShownCategory&)>& visit);

NodeKind kindOf(const ShownCategory& place);            // by the category's status in the diagram's view
Ref<Category> drillPathOf(const ShownCategory& place);  // on which it stands here
std::uint32_t breadthOf(const ShownCategory& place);    // rows that it takes with all that is unfolded below it
bool hasLevelRow(Ref<CategoryNode> node);               // the names of its levels stand above its children
// Steps below the root of the drill path, also where that lies in a subdimension.
std::uint32_t depthOn(Ref<Category> category, Ref<Category> drillPath);
std::uint32_t columnsBetween(Ref<Category> parent, Ref<Category> child, Ref<Category> drillPath);
std::uint32_t columnsBelow(Ref<CategoryNode> node);  // that are needed for all that is unfolded

// ---- Nodes of categories

Ref<CategoryNode> CategoryNodeCreate(Ref<CategoryNode> parent, Ref<Category> category, Ref<Diagram> diagram);
Ref<CategoryNode> nodeFor(const ShownCategory& place);  // made when it is missing
void CategoryNodeDeleteTree(Ref<CategoryNode> node);
Ref<CategoryNode> CategoryNextCategoryNode(Ref<Category> category, Ref<CategoryNode> previous);
Ref<CategoryNode> nodeUnder(Ref<CategoryNode> parent, Ref<Category> category);  // none: it has no record there
Ref<LevelNode> CategoryNodeNextLevelNode(Ref<CategoryNode> node, Ref<LevelNode> previous);
std::uint32_t CategoryNodeCountKidsAtDepth(Ref<CategoryNode> node, int depth, bool& more);
std::uint16_t CategoryNodeHideKids(Ref<CategoryNode> node);
void CategoryNodeSetHideKids(Ref<CategoryNode> node, int value);
void CategoryNodeHideKidsAtDepth(Ref<CategoryNode> node, int depth);
void CategoryNodeUnhideKidsToDepth(Ref<CategoryNode> node, int depth);

// ---- Nodes of levels

// Those that head what is shown below a category, its own before them.
std::vector<Ref<Level>> levelsFrom(Ref<Category> category);
Ref<LevelNode> LevelNodeCreate(Ref<Level> level, Ref<Diagram> diagram, Ref<CategoryNode> category, bool hide);
void LevelNodeDelete(Ref<LevelNode> node);
Ref<Level> LevelNodeLevel(Ref<LevelNode> node);
Ref<Category> LevelNodeDrill(Ref<LevelNode> node);
std::uint8_t LevelNodeHideStatus(Ref<LevelNode> node);
void LevelNodeSetHideLevel(Ref<LevelNode> node, std::uint8_t status);

// ---- What the tree tells its diagrams, and all that it knows of them. Without a diagram each is one look.

struct DiagramObserver {
    static void categoryAdded(Ref<CategoryLink> link);
    static void categoryRemoved(Ref<CategoryLink> link);  // before it goes
    static void categoryDeleted(Ref<Category> category);  // before it goes
    static void categoryChanged(Ref<Category> category);  // kind, inclusion or status
    static void childrenSorted(Ref<Category> parent);
    static void levelsChanged(Ref<Dimension> dimension);
    static void levelDeleted(Ref<Level> level);  // before it goes
    static void viewDeleted(Ref<View> view);     // before it goes: its diagrams show all categories
};

// Drops all diagrams with their nodes.
void deleteDiagrams();
// The diagram has to be drawn anew.
void redraw(Ref<Diagram> diagram, Paint paint = Paint::StructureChanged);

}  // namespace engine
