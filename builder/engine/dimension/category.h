// Categories, the nodes of a dimension's trees. One small record serves all kinds; what only parents, drill paths and
// roots have lies in a part of its own, so that a category keeps its record and its id when its kind changes.
//
// The tree hangs on links: one CategoryLink for each parent and child, in the parent's ordered list of children and in
// the child's list of parents.
#pragma once

#include "builder/engine/dimension/dimension.h"

namespace engine {

struct CategoryNode;
struct Level;
struct ViewStatusSet;

enum class CategoryKind : std::uint8_t { None, Leaf, Special, Parent, Drill, Root };
enum class Inclusion : std::uint8_t { None, Default, Generate, Suppress, Retain, Filtered };

struct CategoryFlags {
    std::uint32_t inclusion : 3 = 1;      // Inclusion
    std::uint32_t generation : 3 = 4;     // 1 used by the current build, 2 made by it, 3 and 4 not confirmed
    std::uint32_t cubeInclusion : 3 = 0;  // Inclusion in the cube that is being built
    std::uint32_t calculated : 1 = 0;
    std::uint32_t rollup : 1 = 0;  // a special: its members add up
    std::uint32_t keptByUse : 1 = 0;
    std::uint32_t shareTarget : 1 = 0;  // another category shares this one
    std::uint32_t orphanage : 1 = 0;
    std::uint32_t keyOrphanage : 1 = 0;
    std::uint32_t belowKeyOrphanage : 1 = 0;
    std::uint32_t splitWeek : 1 = 0;
    std::uint32_t reverseSign : 1 = 0;
    std::uint32_t blanks : 1 = 0;
    std::uint32_t truncated : 1 = 0;
    std::uint32_t hideValue : 1 = 0;
    std::uint32_t childrenSorted : 1 = 0;
    std::uint32_t marked : 1 = 0;       // a passing mark of one operation
    std::uint32_t hasSideData : 1 = 0;  // something lies beside it by its id: deletion must look
    std::uint32_t spare : 8 = 0;
};

struct CategoryLink;
struct ParentPart;

// `name` is the category's code, unique within the dimension.
struct Category : Object {
    CategoryKind kind = CategoryKind::None;
    std::uint16_t lastUse = 0;  // day number of the last build that used it
    CategoryFlags flags;
    Tag label;
    Tag sourceValue;  // the value in the source that makes this category
    std::uint32_t date = 0;
    Ref<Dimension> dimension;
    Ref<Level> level;  // none for roots, drill paths and specials
    Ref<CategoryLink> parents;
    Ref<ParentPart> part;  // none for leaves
    Ref<ViewStatusSet> statuses;
    Links<Category> inLevel;
    RECORD(Category, Object, kind, lastUse, flags, label, sourceValue, date, dimension, level, parents, part, statuses,
           inLevel)
};
inline const Index<Category> categoriesByCode([](Ref<Category> category) {
    return Key(category->dimension, category->name);
});

struct CategoryLink {
    Ref<Category> parent;
    Ref<Category> child;
    Tag order;                 // the value that sorts the child below this parent
    std::uint8_t storage = 5;  // how order values compare on this drill path
    Links<CategoryLink> inParent;
    Links<CategoryLink> inChild;
    ROOT_RECORD(CategoryLink, parent, child, order, storage, inParent, inChild)
};
inline constexpr List parentsOf{&Category::parents, &CategoryLink::inChild};

// What every category with children has.
struct ParentPart {
    Ref<Category> category;
    Ref<CategoryLink> children;
    std::uint32_t childCount = 0;
    Ref<Category> keyOrphanage;  // collects the orphans below this parent
    ROOT_RECORD(ParentPart, category, children, childCount, keyOrphanage)
};
inline constexpr List childrenOf{&ParentPart::children, &CategoryLink::inParent};

}  // namespace engine
