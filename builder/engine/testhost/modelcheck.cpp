/*
 * Recomputes from the records of the current model what the engine keeps ready, such as counts,
 * lists, lookups, distances and view statuses, and writes a line for each difference. ModelCheck
 * visits one kind of record after another and collects the faults in one stream. Categories have
 * to come before dimensions, because their check counts what the dimensions and the final total
 * are compared with. For custom views, ExpectedStatuses derives each status from the parents and
 * from the view of the class above. Separately, describeModel prints the dimensions as text, so
 * that two states can be compared.
 */
#include "builder/engine/testhost/modelcheck.h"

#include <algorithm>
#include <map>
#include <set>
#include <sstream>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/application.h"
#include "builder/engine/session/session.h"

namespace engine {
namespace {

// The id tells categories with the same label apart. Null is allowed, because a lookup that found
// nothing is reported through this as well.
std::string nameOf(Ref<Category> category) {
    return category ? CategoryGetLabelOrCode(category) + " (" + std::to_string(category->id) + ')' : "none";
}

// How much a status hides: nothing, the category, all below it, both, or both with their values.
int hides(ViewStatus status) {
    // The numbers 1 and 2 can be added: the category and all below it make 3, which
    // ExpectedStatuses::of relies on. Statuses that aren't listed, Excluded and Filtered among
    // them, count as 4.
    switch (status) {
        case ViewStatus::Shown:
        case ViewStatus::Apex:
            return 0;
        case ViewStatus::Suppressed:
            return 1;
        case ViewStatus::Summarized:
            return 2;
        case ViewStatus::Hidden:
        case ViewStatus::Cloaked:
            return 3;
        default:
            return 4;
    }
}

// The view of the class above the one that a view belongs to; null when there is none or it shows everything.
Ref<View> viewAbove(Ref<View> view) {
    // A view without a class, or of a class at the top, has nothing above it.
    if (!view->user || !view->user->parent) return {};
    const Ref<View> above = SubsetView(UserScope(view->user->parent), view->dimension);
    return ViewType(above) == ViewKind::Custom ? above : Ref<View>();
}

// The status that each category must have in one view: its own, or what follows from the apex, its parents and the
// class above.
class ExpectedStatuses {
  public:
    explicit ExpectedStatuses(Ref<View> view) : view_(view), above_(viewAbove(view)) {}

    // Joins three sources in turn: what the tree implies, the category's own status, and what the
    // class above hides. Calls itself for the parents through implied() and keeps each result, so
    // a category reached by several ways is worked out once.
    ViewStatus of(Ref<Category> category) {
        if (const auto known = known_.find(category.number); known != known_.end()) return known->second;
        const ViewStatus own = statusIn(category->statuses, view_->index);
        ViewStatus status = implied(category);
        // A stored status is taken as the category's own only where the tree leaves it Shown, and
        // only if it is Summarized or one from Filtered on. Any other stored value has to follow
        // from the tree, or it is reported.
        if (status == ViewStatus::Shown && (own == ViewStatus::Summarized || own >= ViewStatus::Filtered)) status = own;
        if (above_) {
            const ViewStatus above = statusIn(category->statuses, above_->index);
            // Suppressed on one side and Summarized on the other hide 1 + 2 = 3, which makes
            // Cloaked. The tests for 0 keep 3 + 0 out of this, so that Hidden stays Hidden.
            // Otherwise the class above wins only if it hides more: Summarized over Shown gives
            // Summarized, while equal ones leave the status as it is.
            if (hides(above) + hides(status) == 3 && hides(above) != 0 && hides(status) != 0)
                status = ViewStatus::Cloaked;
            else if (hides(above) > hides(status))
                status = above;
        }
        return known_[category.number] = status;
    }

  private:
    // One way up to the apex is enough. The climb ends at categories without parents, so the links
    // must not form a circle.
    bool isInside(Ref<Category> category) const {
        if (category == view_->apex) return true;
        for (Ref<CategoryLink> link : parentsOf.of(category))
            if (isInside(link->parent)) return true;
        return false;
    }
    // Asks for the expected status of the path, not the stored one, so that a wrong stored status
    // doesn't spread to other categories.
    bool isCloaked(Ref<Category> path) { return of(path) == ViewStatus::Cloaked; }
    // Whether a category also lies on a path that is open, though all paths of this parent are cloaked.
    bool isOpenElsewhere(Ref<Category> parent, Ref<Category> category) {
        // Paths are found through the level, so a category without one has no other path to be
        // open on.
        if (!category->level) return false;
        // A drill category is itself the only path. Any other parent lies on the paths of its
        // level, or on none if it has no level.
        std::vector<Ref<Category>> paths{parent};
        if (parent->kind != CategoryKind::Drill) {
            paths.clear();
            if (parent->level)
                for (Ref<DrillMembership> place : membershipsOf.of(parent->level)) paths.push_back(place->drillPath);
        }
        // Without this, the loop below would pass with nothing to test and the paths would count
        // as all cloaked.
        if (paths.empty()) return false;
        for (const Ref<Category> path : paths)
            if (!isCloaked(path)) return false;
        // If the level lies on paths A and B, and the parent only on A, a cloaked A doesn't hide
        // the category as long as B isn't cloaked.
        for (Ref<DrillMembership> place : membershipsOf.of(category->level))
            if (!isCloaked(place->drillPath)) return true;
        return false;
    }
    // An excluded or filtered parent settles the result at once. A hiding parent only sets it and
    // the loop goes on, since a later parent may still exclude the category.
    ViewStatus implied(Ref<Category> category) {
        // The root as apex is simply Shown; only an apex further down has the status Apex.
        if (category == view_->apex) return category == view_->dimension->root ? ViewStatus::Shown : ViewStatus::Apex;
        if (!isInside(category)) return ViewStatus::Excluded;
        ViewStatus result = ViewStatus::Shown;
        for (Ref<CategoryLink> link : parentsOf.of(category)) {
            const Ref<Category> parent = link->parent;
            // Parents outside the apex have no say, nor do parents that aren't primary over a
            // category that is.
            if (!isInside(parent) || (CategoryPrimary(category) && !CategoryPrimary(parent))) continue;
            switch (of(parent)) {
                // Filtered isn't handed down as such: what lies below a filtered category is
                // Excluded.
                case ViewStatus::Excluded:
                case ViewStatus::Filtered:
                    return ViewStatus::Excluded;
                case ViewStatus::Summarized:
                case ViewStatus::Hidden:
                case ViewStatus::Cloaked:
                    // Summarized isn't handed down either. Its children are Hidden, and so are
                    // theirs, unless another path is open.
                    if (!isOpenElsewhere(parent, category)) result = ViewStatus::Hidden;
                    break;
                default:
                    break;
            }
        }
        return result;
    }

    Ref<View> view_, above_;
    // By the record number of the category. The results hold for one view and only while the model
    // stays unchanged.
    std::map<recordstore::Number, ViewStatus> known_;
};

// Serves for one run: faults and counts add up in the object and are not reset.
class ModelCheck {
  public:
    std::string run() {
        recordstore::forEach<Category>([this](Ref<Category> category) { check(category); });
        recordstore::forEach<CategoryLink>([this](Ref<CategoryLink> link) { check(link); });
        recordstore::forEach<Level>([this](Ref<Level> level) { check(level); });
        recordstore::forEach<ParentPart>([this](Ref<ParentPart> part) {
            // Here and below, isA tests the number before the reference is followed, since the
            // record it names may have been deleted.
            expect(isA<Category>(part->category.number) && part->category->part == part, "a part without category");
        });
        recordstore::forEach<Diagram>([this](Ref<Diagram> diagram) {
            expect(!diagram->view || isA<View>(diagram->view.number), "a diagram of a lost view");
        });
        for (Ref<Dimension> dimension : modelDimensions.of(session().application)) check(dimension);
        recordstore::forEach<SideRecord>([this](Ref<SideRecord> record) {
            expect(bool(UniqueObject(record->object)), "a side record of no object");
        });
        recordstore::forEach<SubsetDimension>([this](Ref<SubsetDimension> entry) {
            expect(isA<Dimension>(entry->dimension.number), "a subset of a lost dimension");
            // A subset names its dimension and a view, and the view must belong to that same
            // dimension.
            expect(isA<View>(entry->view.number) && entry->view->dimension == entry->dimension, "a subset's lost view");
        });
        recordstore::forEach<CategoryNode>([this](Ref<CategoryNode> node) {
            expect(isA<Category>(node->category.number) && isA<Diagram>(node->diagram.number), "a lost node");
        });
        expect(session().application->categoryCount == categories_, "the model's count of categories");
        return faults_.str();
    }

  private:
    // Only notes the fault and lets the check go on. Where later steps need the condition to hold,
    // the caller has to test it again and return.
    void expect(bool right, std::string_view fault, Ref<Category> category = {}) {
        if (!right) faults_ << (category ? nameOf(category) + ": " : std::string()) << fault << '\n';
    }

    void check(Ref<Category> category) {
        ++categories_;
        const Ref<Dimension> dimension = category->dimension;
        const CategoryKind kind = category->kind;
        // Both lookups must lead back to this very record. If two categories of a dimension had
        // the same code, at least one of them would be reported.
        expect(UniqueObject(category->id) == Ref<Object>(category), "isn't found by id", category);
        expect(DimensionFindCategoryByCatCode(dimension, category->name.view()) == category, "isn't found by code",
               category);
        // Only a leaf does without a part, and only a drill category has a DrillPart.
        expect(bool(category->part) == (kind != CategoryKind::Leaf), "has the wrong part", category);
        expect(as<DrillPart>(category->part) ? kind == CategoryKind::Drill : kind != CategoryKind::Drill,
               "has the part of another kind", category);
        if (category != dimension->root) expect(bool(category->parents), "has no parent", category);
        if (category->level) {
            expect(categoriesOf.contains(category), "is in no level's list", category);
            expect(category->level->dimension == dimension, "is in another dimension's level", category);
            // In a unique level the source value alone must lead to the category. Those without a
            // value, or with a date still open, can't be looked up this way.
            if (category->level->unique && category->sourceValue && !category->sourceValue.view().starts_with("YYYY"))
                expect(findInUniqueLevel(category->level, category->sourceValue.view()) == category,
                       "isn't found in its unique level", category);
        } else {
            // Despite its name, specialCount is compared with all categories outside levels, so
            // the root and the drill categories count too.
            ++outsideLevels_[dimension.number];
            expect(kind == CategoryKind::Special || kind == CategoryKind::Drill || kind == CategoryKind::Root,
                   "has no level", category);
        }
        if (category->part) {
            // Counts the list itself, because childCount is kept apart from it and could drift.
            std::uint32_t count = 0;
            for (Ref<CategoryLink> link : childrenOf.of(category->part)) {
                ++count;
                expect(link->parent == category, "has a child of another parent", category);
            }
            expect(count == category->part->childCount, "counts its children wrongly", category);
        }
        std::set<recordstore::Number> parents;
        for (Ref<CategoryLink> link : parentsOf.of(category)) {
            expect(link->child == category, "has a parent of another child", category);
            expect(parents.insert(link->parent.number).second, "has a parent twice", category);
        }
        // One parent on each drill path.
        if (category->level)
            for (Ref<DrillMembership> place : membershipsOf.of(category->level)) {
                // A parent lies on the path if it is the drill category itself or if its level is
                // on that path. Parents that aren't primary don't count.
                int count = 0;
                for (Ref<CategoryLink> link : parentsOf.of(category)) {
                    const Ref<Category> parent = link->parent;
                    if (!CategoryPrimary(parent)) continue;
                    const bool onPath =
                        parent == place->drillPath || (parent->level && LevelOnDrill(parent->level, place->drillPath));
                    count += onPath;
                }
                // Having no parent on a path is accepted here; only a second one is a fault.
                expect(count < 2, "has two parents on a drill path", category);
            }
    }

    void check(Ref<CategoryLink> link) {
        const bool live = isA<Category>(link->parent.number) && isA<Category>(link->child.number);
        expect(live, "a link of deleted categories");
        // All that follows reads both ends of the link.
        if (!live) return;
        const Ref<Category> parent = link->parent, child = link->child;
        // A link stands in two lists, the parent's children and the child's parents, and has to be
        // in both.
        expect(childrenOf.contains(link) && parentsOf.contains(link), "a link in no list", child);
        expect(parent->dimension == child->dimension, "has a parent in another dimension", child);
        // The rules about levels and source values hold only between primary categories.
        if (!CategoryPrimary(parent) || !CategoryPrimary(child)) return;
        const Ref<Level> above = parent->level;
        if (child->level && parent->kind == CategoryKind::Drill)
            expect(LevelOnDrill(child->level, parent), "isn't on its parent's path", child);
        else if (child->level) {
            // Levels may be skipped: with Year, Month and Day in a row, a day directly below a
            // year passes. The walk starts at the parent's own level, so that one is ruled out
            // separately. A parent that has no level and is no drill category fails at once.
            Ref<Level> level = above;
            while (level && level != child->level) level = level->next;
            expect(level && child->level != above, "isn't in a level below its parent", child);
        }
        const bool untyped = child->sourceValue.view().starts_with("YYYY");  // a date that the user has yet to give
        if (!child->sourceValue || untyped || !CategoryIsKeyKid(child)) return;
        // The value is looked up below keyMom, which need not be the parent itself. If two
        // categories there share a value, the one that isn't found is reported together with the
        // one that is.
        if (const Ref<Category> keyMom = keyMomOf(parent))
            expect(ParentFindKeyKid(keyMom, child->sourceValue.view()) == child,
                   "isn't found by source value " + child->sourceValue.str() + " below " + nameOf(keyMom) + ", but " +
                       nameOf(ParentFindKeyKid(keyMom, child->sourceValue.view())),
                   child);
    }

    void check(Ref<Level> level) {
        // Faults of a level have no category to name, so the level's name goes into the text.
        const std::string name = LevelGetQualifiedName(level);
        std::uint32_t count = 0;
        for (Ref<Category> category : categoriesOf.of(level)) {
            ++count;
            expect(category->level == level, "lists a category of another level " + name);
        }
        expect(count == level->categoryCount, "counts its categories wrongly: level " + name);
        expect(modelLevels.contains(level), "isn't the model's: level " + name);
        expect(bool(level->drillPaths), "lies on no drill path: level " + name);
        // Of several paths the longest counts. Depths of 2 and 3 below paths whose parents are at
        // distance 0 give 3.
        std::uint32_t distance = 0;
        for (Ref<DrillMembership> place : membershipsOf.of(level)) {
            const bool live = isA<Category>(place->drillPath.number);
            expect(live, "lies on a deleted path: level " + name);
            // The steps below need a live path, and without it the distance can't be compared
            // either.
            if (!live) return;
            Ref<Level> on = DrillFirstLevel(place->drillPath);
            while (on && on != level) on = on->next;
            expect(on == level, "isn't below its path: level " + name);
            distance = std::max(
                distance, LevelDepth(level, place->drillPath) + CategoryDistance(CategoryParent(place->drillPath)));
        }
        expect(level->distance == distance, "has a wrong distance: level " + name);
        expect(level->unique || !LevelJoiningLevel(level), "joins paths without being unique: level " + name);
    }

    void check(Ref<Dimension> dimension) {
        // The roots are found twice, by their kind among all categories and in the dimension's own
        // list. A root that only one of them has is a fault.
        std::set<recordstore::Number> roots, listed;
        recordstore::forEach<Category>([&](Ref<Category> category) {
            if (category->kind == CategoryKind::Root && category->dimension == dimension) roots.insert(category.number);
        });
        for (Ref<RootPart> root : rootsOf.of(dimension)) {
            listed.insert(root->category.number);
            // The same double check for drill paths: the root's children of that kind against its
            // list of paths.
            std::set<recordstore::Number> paths, mapped;
            for (Ref<CategoryLink> link : childrenOf.of(root))
                if (link->child->kind == CategoryKind::Drill) paths.insert(link->child.number);
            for (Ref<DrillPart> path : drillPathsOf.of(root)) mapped.insert(path->category.number);
            expect(paths == mapped, "maps other drill paths than it has", root->category);
            // Goes from the path to its levels; the check of a level goes the other way, so a
            // membership kept on one side only is noticed.
            for (Ref<DrillPart> path : drillPathsOf.of(root))
                for (Ref<Level> level = path->firstLevel; level; level = level->next)
                    expect(LevelOnDrill(level, path->category), "has a level that doesn't know it", path->category);
            // A root with paths needs exactly one primary path, while a root without any passes.
            int primary = 0;
            for (Ref<DrillPart> path : drillPathsOf.of(root)) primary += path->primary;
            expect(primary == 1 || paths.empty(), "has not one primary path", root->category);
        }
        expect(roots == listed, "lists other roots than it has: " + DimensionGetName(dimension));
        // A dimension that has no such category gets 0 from the map.
        expect(dimension->specialCount == outsideLevels_[dimension.number], "counts the specials wrongly");
        if (dimension->currentPeriod) expect(isA<Category>(dimension->currentPeriod.number), "a lost current period");
        for (Ref<RelativeTime> time : relativeTimesOf.of(dimension))
            expect(CategoryType(TimeCategory(time)) == CategoryKind::Special, "a relative time without special");
        for (Ref<View> view : viewsOf.of(dimension)) check(view);
    }

    void check(Ref<View> view) {
        const bool live = isA<Category>(view->apex.number) && view->apex->dimension == view->dimension;
        expect(live, "has a lost apex: view " + view->name.str());
        // Only custom views have statuses to derive, and deriving them needs the apex.
        if (!live || view->kind != ViewKind::Custom) return;
        const Ref<View> above = viewAbove(view);
        // One object for all categories of the view, so that they share the results already worked
        // out.
        ExpectedStatuses expected(view);
        recordstore::forEach<Category>([&](Ref<Category> category) {
            if (category->dimension != view->dimension) return;
            const ViewStatus status = statusIn(category->statuses, view->index), wanted = expected.of(category);
            if (status != wanted)
                faults_ << nameOf(category) << ": " << int(status) << " in view " << view->name.str() << " instead of "
                        << int(wanted) << '\n';
            // Compares the stored statuses of both views, whatever was expected: a class must not
            // see more than the one above it. Shown (0) below Summarized (2) is a fault.
            if (above && hides(status) < hides(statusIn(category->statuses, above->index)))
                faults_ << nameOf(category) << ": " << int(status) << " in view " << view->name.str()
                        << " of the class below " << above->name.str() << ", where it is "
                        << int(statusIn(category->statuses, above->index)) << '\n';
        });
    }

    std::ostringstream faults_;
    std::uint32_t categories_ = 0;
    // By the record number of the dimension; filled while the categories are checked.
    std::map<recordstore::Number, std::int32_t> outsideLevels_;
};

}  // namespace

std::string faultsOfModel() {
    return ModelCheck().run();
}

// Prints ids, codes and names but no record numbers, so texts can be equal even if the records are
// stored elsewhere.
std::string describeModel() {
    std::ostringstream text;
    for (Ref<Dimension> dimension : modelDimensions.of(session().application)) {
        text << DimensionGetName(dimension) << ' ' << dimension->time << ' '
             << CategoryGetCode(dimension->currentPeriod) << '\n';
        for (Ref<View> view : viewsOf.of(dimension))
            text << "view " << view->name.str() << ' ' << CategoryGetCode(view->apex) << '\n';
        for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
            text << "level " << level->id << ' ' << LevelGetQualifiedName(level) << ' ' << level->distance << ' '
                 << level->timeRank << level->unique << ' ';
            for (Ref<DrillMembership> place : membershipsOf.of(level)) text << CategoryGetCode(place->drillPath) << ' ';
            // One status after the other without gaps, in the order of the dimension's views.
            for (Ref<View> view : viewsOf.of(dimension)) text << static_cast<int>(LevelViewStatus(level, view->index));
            for (Ref<Category> category : categoriesOf.of(level)) text << ' ' << category->id;
            text << '\n';
        }
        // The root is written first by the loop itself; the walk gives what comes after it.
        TreeWalk walk(dimension->root);
        for (Ref<Category> category = dimension->root; category; category = walk.next()) {
            text << category->id << ' ' << CategoryGetCode(category) << ' ' << CategoryGetKeyName(category) << ' '
                 << CategoryGetLabel(category) << ' ' << static_cast<int>(category->kind) << ' '
                 << static_cast<int>(CategoryRetention(category)) << " below";
            // Parents come with the order value of their link and children in the order of their
            // list, so a mere change of order shows in the text.
            for (Ref<CategoryLink> link : parentsOf.of(category))
                text << ' ' << link->parent->id << ':' << link->order.view();
            text << " above";
            if (category->part)
                for (Ref<CategoryLink> link : childrenOf.of(category->part)) text << ' ' << link->child->id;
            text << ' ';
            for (Ref<View> view : viewsOf.of(dimension))
                text << static_cast<int>(CategoryViewStatus(category, view->index));
            text << '\n';
        }
    }
    return text.str();
}

}  // namespace engine
