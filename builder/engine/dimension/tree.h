// The links between parents and children, the walks over them, and the look-up of children by source value.
//
// A key mom is a drill path, or a parent whose level is fed by a source. Each category of a source level is registered
// under its nearest key mom above, so that a row of a source finds it with one look-up. In a unique level it is also
// registered in the level.
#pragma once

#include <vector>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"

namespace engine {

// ---- Walking

Ref<CategoryLink> ParentNextKidRef(Ref<Category> parent, Ref<CategoryLink> previous);
Ref<CategoryLink> ParentPrevKidRef(Ref<Category> parent, Ref<CategoryLink> next);
Ref<CategoryLink> ParentNextNonCalculatedKidRef(Ref<Category> parent, Ref<CategoryLink> previous);
Ref<CategoryLink> ParentFindKidRef(Ref<Category> parent, Ref<Category> child);
Ref<Category> ParentGetKidByIndex(Ref<Category> parent, int index);
Ref<CategoryLink> CategoryNextMomRef(Ref<Category> category, Ref<CategoryLink> previous);
Ref<CategoryLink> CategoryFindMomRef(Ref<Category> category, Ref<Category> parent);
Ref<Category> KidRefCategory(Ref<CategoryLink> link);
Ref<Category> MomRefCategory(Ref<CategoryLink> link);

// All categories below one, parents first. It can be left and taken up again: what was deleted meanwhile is passed
// over. From a root, each category comes once, below its first parent.
class TreeWalk {
  public:
    explicit TreeWalk(Ref<Category> top) : top_(top) {}
    Ref<Category> next();
    void skipChildren() { skip_ = true; }               // of the category that came last
    std::size_t depth() const { return path_.size(); }  // of that category below the top

  private:
    struct Step {
        Ref<Category> parent;
        Ref<CategoryLink> link, following;
    };
    Ref<CategoryLink> following(const Step& step) const;
    Ref<Category> go(Ref<Category> parent, Ref<CategoryLink> link);

    Ref<Category> top_;
    std::vector<Step> path_;  // to the category that came last
    bool begun_ = false, skip_ = false;
};

// The categories of one dimension or of all, on one drill path or all, of one level or all.
class CategoryWalk {
  public:
    explicit CategoryWalk(Ref<Dimension> dimension = {}, Ref<Category> drillPath = {}, Ref<Level> level = {});
    Ref<Category> next();

  private:
    Ref<Dimension> dimension_;
    Ref<Level> level_;
    bool allDimensions_;
    TreeWalk walk_;
};

// ---- Finding by source value

bool CategoryIsKeyMom(Ref<Category> category);
bool CategoryIsKeyKid(Ref<Category> category);
Ref<Category> keyMomOf(Ref<Category> category);  // the category itself or the nearest one above
Ref<Category> ParentFindKeyKid(Ref<Category> keyMom, std::string_view sourceValue);
Ref<Category> findInUniqueLevel(Ref<Level> level, std::string_view sourceValue);
// Whether a category may have this source value below a key mom.
Outcome ParentCheckKeyValue(Ref<Category> keyMom, Ref<Category> category, std::string_view sourceValue);
Outcome ParentAddKeyKid(Ref<Category> keyMom, Ref<Category> category);
void ParentRemoveKeyKid(Ref<Category> category, Ref<Category> keyKid);
Outcome ParentRebuildKeyIndex(Ref<Category> keyMom, Ref<Category> category);
void ParentDestroyKeyIndex(Ref<Category> keyMom);  // until it is rebuilt, nothing is found below

// ---- The place of a link in the list of a parent's children

Outcome ParentLinkKidRefLast(Ref<Category> parent, Ref<CategoryLink> link);
Outcome ParentLinkKidRefFirst(Ref<Category> parent, Ref<CategoryLink> link);
Outcome ParentLinkKidRefAfter(Ref<Category> parent, Ref<CategoryLink> after, Ref<CategoryLink> link);
// The link lies in no list until it is linked again.
void ParentUnlinkKidRef(Ref<Category> parent, Ref<CategoryLink> link);

// ---- Changing the tree. These are what a build calls for each new category: they ask, note and repaint nothing.

struct CategoryPlace {
    Ref<Category> parent;
    Ref<Level> level;
    Ref<Category> before{};  // none: last
};
// A leaf or parent, as its level has levels below. An empty code gives the id. Null with the session's error when the
// source value is taken.
Ref<Category> makeCategory(const CategoryPlace& place, std::string_view sourceValue, std::string_view code = {},
                           ObjectId id = 0);
void markUsed(Ref<Category> category);

// ---- The same as single operations of the model

Ref<CategoryLink> ParentAddKid(Ref<Category> parent, Ref<Category> category, Ref<Category> before = {});
Outcome ParentLinkCategory(Ref<Category> parent, Ref<Category> category, Ref<Category> before = {});
Outcome ParentAddCategory(Ref<Category> parent, Ref<Category> category);  // for the text model
// With all below it, also between a dimension and its sub-dimensions. `forced`: even where the level's order decides.
Outcome ParentMoveKid(Ref<Category> parent, Ref<Category> category, Ref<Category> before, bool forced);
Outcome ParentMoveKids(Ref<Category> from, Ref<Category> to);
// Puts `other` in the place of a child, which then has lost this parent.
Outcome ParentReplaceKid(Ref<Category> parent, Ref<Category> child, Ref<Category> other);
Outcome ParentRemoveKid(Ref<Category> parent, Ref<CategoryLink> link);
Outcome ParentDeleteParent(Ref<Category> parent);
Outcome ParentDeleteKids(Ref<Category> category);
Outcome ParentDeleteKidsAtDepth(Ref<Category> category, std::uint32_t depth, std::uint32_t childDepth);
void CategoryUnlinkParent(Ref<Category> category, Ref<Category> parent);
void ParentSortKids(Ref<Category> parent);
// Sorts the children of a parent once, when the operation ends, if this one isn't in its place.
void keepSorted(Ref<CategoryLink> link);
Outcome ParentChangeToMainLevels(Ref<Category> subDimensionDrill, Ref<Category> category);
Ref<Category> ParentNextSpecial(Ref<Category> category, Ref<Category> after, bool& found);

// Makes it another kind: record, id, parents and places stay.
Outcome changeKind(Ref<Category> category, CategoryKind kind);

// ---- Key orphanages collect the children whose parents are missing in the data

Ref<Category> ParentOrphanage(Ref<Category> parent);
Ref<Category> ParentGetKeyOrphanage(Ref<Category> category);
void ParentSetKeyOrphanage(Ref<Category> category, Ref<Category> orphanage);
void ParentRemoveKeyOrphanage(Ref<Category> category);
void ParentMarkOrphanage(Ref<Category> category, Ref<Category> orphanage, bool set);
void ParentForgetOrphanage(Ref<Category> parent, Ref<Category> orphanage, bool keep);

// ---- Dates

// The latest regular date category below one. With `boundedBy`, on the way down only to that time rank.
Ref<Category> latestDescendant(Ref<Category> category, bool currentOnly, std::uint16_t boundedBy = 0);

}  // namespace engine
