// Categories, the nodes of a dimension's trees. One small record serves all kinds; what only parents, drill paths and
// roots have lies in a part of its own, so that a category keeps its record and its id when its kind changes.
//
// The tree hangs on links: one CategoryLink for each parent and child, in the parent's ordered list of children and in
// the child's list of parents.
#pragma once

#include "builder/engine/dimension/dimension.h"

namespace engine {

struct ItemObject;
struct Level;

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
    std::uint32_t marked : 1 = 0;       // a passing mark of one operation
    std::uint32_t hasSideData : 1 = 0;  // something lies beside it by its id: deletion must look
    std::uint32_t apex : 1 = 0;         // it was made the apex of a view: deletion must look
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
    Tag statuses;          // in the custom views, see view.h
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
    Tag order;  // the value that sorts the child below this parent
    Links<CategoryLink> inParent;
    Links<CategoryLink> inChild;
    ROOT_RECORD(CategoryLink, parent, child, order, inParent, inChild)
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

// ---- What a category is. All take null, which has nothing.

CategoryKind CategoryType(Ref<Category> category);
bool CategoryPrimary(Ref<Category> category);  // it belongs to a hierarchy: any kind but Special
std::string CategoryGetCode(Ref<Category> category);
std::string CategoryGetLabel(Ref<Category> category);
std::string CategoryGetKeyName(Ref<Category> category);  // source value
std::string CategoryGetLabelOrCode(Ref<Category> category);
std::string CategoryGetDimension(Ref<Category> category);
Ref<Dimension> CategoryDimension(Ref<Category> category);
Ref<Level> CategoryLevel(Ref<Category> category);
Ref<Category> CategoryRoot(Ref<Category> category);           // of the dimension or sub-dimension that it lies in
Ref<Category> CategoryParent(Ref<Category> category);         // the first
Ref<Category> CategoryPrimaryParent(Ref<Category> category);  // on the primary drill path
Ref<Category> CategoryMom(Ref<Category> category, Ref<Category> drillPath = {});
std::uint32_t CategoryKidCount(Ref<Category> category);
std::uint32_t CategoryDistance(Ref<Category> category);  // steps below the root
std::uint32_t CategoryDepth(Ref<Category> category, Ref<Category> drillPath = {});
Inclusion CategoryRetention(Ref<Category> category);
// With the level's retention in place of Default.
Inclusion effectiveInclusion(Ref<Category> category);
bool CategorySuppressed(Ref<Category> category);
bool CategoryClipped(Ref<Category> category);
bool CategorySign(Ref<Category> category);
bool CategoryHideValue(Ref<Category> category);
bool CategoryOrphanageFlag(Ref<Category> category);
bool CategoryIsKeyOrphanage(Ref<Category> category);
bool CategoryIsCalculated(Ref<Category> category);
std::uint32_t CategoryLastUsedDate(Ref<Category> category);  // YYYYMMDD
std::uint16_t CategoryPartition(Ref<Category> category);     // its own, else its level's
bool CategoryInPrimaryDrill(Ref<Category> category);
Ref<Level> CategoryFindLevelByIndex(Ref<Category> category, int index);  // -1: its own, else below it
Ref<ItemObject> CategoryGetItmObj(Ref<Category> category);
std::string CategoryGetOrderValue(Ref<Category> category, Ref<Category> drillPath = {});
std::string CategoryGetTag(Ref<Category> category);                           // short name
bool CategoryIsDescendentOf(Ref<Category> category, Ref<Category> ancestor);  // or the same

// ---- Setting one thing

Outcome CategorySetCode(Ref<Category> category, std::string_view code);  // made unique with "~" and a number
void CategorySetLabel(Ref<Category> category, std::string_view label);
Outcome CategorySetKeyName(Ref<Category> category, std::string_view sourceValue);
void CategorySetTag(Ref<Category> category, std::string_view shortName);
void CategorySetSign(Ref<Category> category, bool reverse);
void CategorySetHideValue(Ref<Category> category, bool hide);
Outcome CategorySetSuppressed(Ref<Category> category, bool on);
Outcome CategorySetClipped(Ref<Category> category, bool on);
// On one drill path, or on all. A changed value moves the category among its siblings.
void CategorySetOrderValue(Ref<Category> category, Ref<Category> drillPath, std::string_view value);

// ---- Life cycle

struct NewCategory {
    ObjectId id = 0;  // 0 draws one
    std::string code{};
    Ref<Category> parent{};
    Ref<Level> level{};  // none: the lowest of the parent's root
    Ref<Category> drillPath{};
    Ref<Category> sibling{};  // placed before it; none: last
};
// Below a root this makes a drill path. Null with the session's error.
Ref<Category> CategoryCreate(const NewCategory& settings);

struct CategorySettings {
    std::string code, sourceValue, label, shortName;
    ObjectId share = 0;
    Inclusion inclusion = Inclusion::Default;
    std::uint16_t partition = 0;
    bool orphanage = false;  // collects the children whose parents are missing
    bool reverseSign = false;
    bool hideValue = false;
};
CategorySettings categorySettings(Ref<Category> category);
Outcome CategoryVerify(Ref<Category> category, const CategorySettings& settings);
Outcome CategoryUpdate(Ref<Category> category, const CategorySettings& settings);
Outcome CategoryOk(Ref<Category> category, const CategorySettings& settings);

Outcome CategoryDelete(Ref<Category> category);
// While it lives, deletions belong to one action of the user: its questions are asked once.
class CategoryDeletions {
  public:
    CategoryDeletions();
    ~CategoryDeletions();
    CategoryDeletions(const CategoryDeletions&) = delete;
    CategoryDeletions& operator=(const CategoryDeletions&) = delete;
};

// ---- Moving

Outcome CategoryCanMove(Ref<Category> category, Ref<Category> target, Ref<Category> drillPath = {});
// Under a new parent, or among its siblings, or a drill path below its root. Placed before `sibling`; none: last.
Outcome CategoryMoveWithinLevel(Ref<Category> category, Ref<Category> parent, Ref<Category> sibling = {});
Outcome CategoryConnectCategory(Ref<Category> a, Ref<Category> b, Ref<Category> drillPath = {});
Ref<Category> CategoryChangeLevel(Ref<Category> category, Ref<Level> level, Outcome& error);
Ref<Category> CategoryChangeToRoot(Ref<Category> category);  // the root of a sub-dimension; null with the error

Ref<Visual> CategoryPSCreate();

}  // namespace engine
