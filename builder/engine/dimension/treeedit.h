// The steps from which all changes of the tree are made. They keep links, counts and keys right; they ask, note and
// repaint nothing.
#pragma once

#include <array>

#include "builder/engine/dimension/tree.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/session/message.h"

namespace engine {

// ---- Categories

// A record with its part and code, in its level's list, below no parent yet. Null with the session's error.
Ref<Category> newCategory(CategoryKind kind, Ref<Dimension> dimension, Ref<Level> level, std::string_view code = {},
                          ObjectId id = 0);
void setCode(Ref<Category> category, std::string_view code);
Outcome setSourceValue(Ref<Category> category, std::string_view sourceValue);
// Source values of date levels are dates of their level's length.
std::uint32_t dateOfSourceValue(std::string_view value);
// Refused when the level is unique and another category has the source value.
Outcome enterLevel(Ref<Category> category, Ref<Level> level);
void leaveLevel(Ref<Category> category);
void setPart(Ref<Category> category, CategoryKind kind);  // keeps the children
// Deletes it with all that hangs only below it. Asks when views or cubes rest on it; stops when the user wants to.
Outcome erase(Ref<Category> category);
// Without a source, a level only groups what lies below it. Before the group goes, that moves up on each of its drill
// paths, and stays hidden where the group hid it.
Outcome ungroup(Ref<Category> group);
Outcome eraseChildren(Ref<Category> category);
void forget(Ref<Category> category);  // one without children: its links, keys, list place and record

// ---- Links

Ref<CategoryLink> link(Ref<Category> parent, Ref<Category> child, Ref<Category> before = {});
void addParent(Ref<CategoryLink> link, Ref<Category> parent);  // to those of its child; the link lies in no list yet
void unlink(Ref<CategoryLink> link);                           // leaves its keys first
// What a new child hides could be worked out from its parent's value, too. relink() does this.
void hideParent(Ref<CategoryLink> link);
// Puts a child below another parent with the same record.
void relink(Ref<CategoryLink> link, Ref<Category> parent, Ref<Category> before = {});
Outcome moveLink(Ref<CategoryLink> link, Ref<Category> parent, Ref<Category> before);  // with its keys, noted
void unlinkNoted(Ref<CategoryLink> link);
Ref<CategoryLink> findLink(Ref<Category> parent, Ref<Category> child);
bool liesOn(Ref<CategoryLink> link, Ref<Category> drillPath);
Ref<CategoryLink> linkOn(Ref<Category> category, Ref<Category> drillPath);  // to its parent on this drill path
std::uint64_t childOrderChanges();  // grows whenever a child's place in its parent's list changes
void repaintCategories();
// The drill path on which a parent has its children: itself, or the first of its level.
Ref<Category> drillPathBelow(Ref<Category> parent);
// Takes over the order value that follows from the child's texts, where its level's order says so.
void refreshOrder(Ref<CategoryLink> link);

// What its parents imply in the views, after it came below one.
void inheritViews(Ref<Category> category);
// Where a category of this level hangs on a drill path on which its parent is missing.
Ref<Category> orphanageFor(Ref<Level> level, Ref<Category> drillPath);

// ---- Keys: what is registered under the key moms above a link

Outcome enterKeys(Ref<CategoryLink> link);
void leaveKeys(Ref<CategoryLink> link);
Outcome sourceValueTaken(Ref<Category> category);  // with its parameters set

// Switches the level's own look-up by source value on or off. Refused when two categories have the same one.
Outcome makeUnique(Ref<Level> level, bool unique);

// Takes the keys of categories away while what they hang on changes, and enters them again.
class KeysAside {
  public:
    void take(Ref<CategoryLink> link);
    void takeParents(Ref<Category> category);   // those that it has in its place
    void takeChildren(Ref<Category> category);  // those that hang on it
    void takeLevels(Ref<Dimension> dimension);  // all of a dimension, for changes of its levels
    Outcome restore();

  private:
    std::vector<Ref<CategoryLink>> links_;
};

// ---- Levels

// What stands in a new date category until its date is typed.
inline constexpr std::array<std::string_view, 3> DateTemplates{"YYYY", "YYYYMM", "YYYYMMDD"};

Ref<Level> levelBelow(Ref<Category> parent);        // the highest that its children can have
bool isFrom(Ref<Level> highest, Ref<Level> level);  // the level itself or one that follows it
Ref<DrillMembership> membershipOf(Ref<Level> level, Ref<Category> drillPath);
// Puts a level at the end of a drill path, with the levels that follow it there already.
void attachLevels(Ref<Category> drillPath, Ref<Level> level);
// Ends a drill path: levels that lie on no other one are deleted.
Outcome releaseDrillPath(Ref<Category> drillPath);
Outcome eraseLevel(Ref<Level> level);  // with its categories
// A level like another one, with its associations, at the end of a drill path.
Ref<Level> copyLevel(Ref<Level> level, Ref<Category> drillPath);
std::uint32_t thisYearsFirstDay();  // YYYYMMDD
void copyCalendar(Ref<Category> from, Ref<Category> to);
// Once at the end of the operation: depths, item names, orders, and the families that look at levels.
void levelsChanged(Ref<Dimension> dimension);
void refreshOrdering(Ref<Level> level);
Ref<Measure> countingMeasure(Ref<Level> level);  // one that counts the level's categories
// Queries that were made from a package for this dimension are made anew.
void packageQueriesChanged(Ref<Dimension> dimension, Ref<Association> column = {});  // also those with this column
bool columnExists(Ref<Association> column);                                          // in a source of the model
void levelAssociationChanged(Ref<Level> level, Ref<Association> association);        // came, went or changed

// A drill path's place in the order of its root's paths: before another one, or last.
void placeDrillPath(Ref<Category> drillPath, Ref<Category> before);

// Package sources name drill paths by their labels: their associations follow when these change.
class DrillLabels {
  public:
    explicit DrillLabels(Ref<Dimension> dimension);
    void follow();

  private:
    Ref<Dimension> dimension_;
    std::vector<std::pair<Ref<Category>, std::string>> labels_;
};

// Before a category is suppressed that a calculated one refers to.
void warnOfCalculations(Ref<Category> category);
void suppressCategory(Ref<Category> category);  // unchecked

// ---- Deletions

// A progress box while many categories are deleted.
class DeletionProgress {
  public:
    explicit DeletionProgress(std::uint32_t count);
    ~DeletionProgress();
    DeletionProgress(const DeletionProgress&) = delete;
    DeletionProgress& operator=(const DeletionProgress&) = delete;

  private:
    CategoryDeletions deletions_;  // which it counts
    bool open_ = false;
};

void noteDeleted(Ref<Object> object);
bool isBelowRelativeTime(Ref<Category> category);
void releaseCalculations(Ref<Category> category);  // it leaves its definition, and those that name it

}  // namespace engine
