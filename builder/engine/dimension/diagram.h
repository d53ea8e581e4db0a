// Diagrams of a dimension's tree: the window's record, and its nodes for categories and levels.
#pragma once

#include "builder/engine/dimension/level.h"
#include "builder/engine/model/visual.h"

namespace engine {

struct View;

enum class NodeKind : std::uint8_t {
    None,
    Plain,
    WithLevel,
    Collapsed,
    Summarized,
    Suppressed,
    Filtered,
    Hidden,
    Cloaked,
    SuppressedCollapsed
};

struct Diagram : Visual {
    std::int32_t xOrigin = 0, yOrigin = 0, xScale = 0, yScale = 0;
    Ref<View> view;
    Ref<CategoryNode> base;
    Ref<LevelNode> levelNodes;
    std::uint32_t owner = 0;  // the host's window
    bool visible = false;
    RECORD(Diagram, Visual, xOrigin, yOrigin, xScale, yScale, view, base, levelNodes, owner, visible)
};

struct CategoryNode {
    Ref<Category> category;
    Ref<Diagram> diagram;
    Ref<CategoryNode> parent;
    Ref<Category> drillPath;
    std::uint32_t breadth = 0;  // columns that its children take
    Ref<LevelNode> levelNodes;
    std::uint16_t hideChildren = 0;  // bit 0 by the user, bit 1 by a depth rule
    NodeKind kind = NodeKind::Hidden;
    bool childrenMade = false;
    bool primary = true;
    Ref<CategoryNode> children;
    Links<CategoryNode> siblings;
    ROOT_RECORD(CategoryNode, category, diagram, parent, drillPath, breadth, levelNodes, hideChildren, kind,
                childrenMade, primary, children, siblings)
};
inline constexpr List childNodes{&CategoryNode::children, &CategoryNode::siblings};

struct LevelNode {
    Ref<Level> level;
    Ref<Diagram> diagram;
    Ref<CategoryNode> category;
    Links<LevelNode> inDiagram;
    Links<LevelNode> inLevel;
    Links<LevelNode> inCategory;
    ROOT_RECORD(LevelNode, level, diagram, category, inDiagram, inLevel, inCategory)
};
inline constexpr List levelNodesOfDiagram{&Diagram::levelNodes, &LevelNode::inDiagram};
inline constexpr List levelNodesOfLevel{&Level::nodes, &LevelNode::inLevel};
inline constexpr List levelNodesOfCategory{&CategoryNode::levelNodes, &LevelNode::inCategory};

// Drops all diagrams with their nodes.
void deleteDiagrams();

}  // namespace engine
