// Deleting categories with all that hangs on them.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/session/progress.h"
#include "platform/result.h"

namespace engine {
namespace {

// The parent that knows it for its key orphanage makes another one when it needs one.
void leaveParentsAsOrphanage(Ref<Category> category) {
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (ParentGetKeyOrphanage(link->parent) == category) ParentRemoveKeyOrphanage(link->parent);
}

// One action of the user, which may delete many categories.
struct Action {
    // How many CategoryDeletions are open. erase opens one at each step of its recursion, and the
    // record is reset when the outermost closes.
    int depth = 0;
    bool apexesMayMove = false;  // the user was asked and agreed
    std::uint32_t deleted = 0;
    std::uint32_t expected = 0;  // while a progress box counts them
};
// Shared by the whole recursion, so that count and consent outlast a single category. Code that
// erases several categories as one action holds a CategoryDeletions around them; otherwise each
// top-level erase starts afresh.
Action action;

// The user can stop it.
Outcome countDeletion() {
    constexpr std::uint32_t BetweenPolls = 64;
    // Progress and the check for a stop come with the 64th deletion, the 128th and so on.
    if (++action.deleted % BetweenPolls != 0) return MessageId::None;
    if (action.expected != 0) {
        AnimateSetCounter(1, action.deleted, action.expected);
        TRY(PGrssCategorySet(action.deleted));
    }
    return CheckAbortRequest() ? MessageId::Cancelled : MessageId::None;
}

// No class gives 0, a topmost class 1, a class below that 2.
int depthOf(Ref<UserClass> user) {
    int depth = 0;
    for (; user; user = user->parent) ++depth;
    return depth;
}

Outcome moveApexes(Ref<Category> category) {
    // Gathered first, because the loop below changes the apexes that this search goes by.
    std::vector<Ref<View>> views;
    for (Ref<View> view : viewsOf.of(category->dimension))
        if (view->apex == category) views.push_back(view);
    // A class takes the apex of the one above it.
    std::ranges::stable_sort(views, {}, [](Ref<View> view) { return depthOf(view->user); });
    // Views go from the top class downwards, so that those above have settled before the ones that
    // follow them.
    for (const Ref<View> view : views) {
        // Setting the apex of a class above may already have moved this one.
        if (view->apex != category) continue;
        const Ref<Category> parent = CategoryPrimaryParent(category);
        // One yes holds for the other views and for all categories deleted in the same action. A
        // no ends the deletion with an error.
        if (!action.apexesMayMove) {
            if (Message_PutMessage({MessageId::DeleteApexOfView, CategoryGetLabelOrCode(category),
                                    DimensionGetName(category->dimension), view->name.str()},
                                   category, Answer::Yes) != Answer::Yes)
                return MessageId::UpdateCancelled;
            action.apexesMayMove = true;
        }
        TRY(ViewSetApex(view, {}));
        // If the view has no apex of its own afterwards, the message names the primary parent of
        // the category instead.
        Message_PutMessage({MessageId::ApexMoved, view->name.str(), DimensionGetName(category->dimension),
                            CategoryGetLabelOrCode(view->apex ? view->apex : parent)},
                           view);
    }
    return MessageId::None;
}

Outcome deleteCubesOn(Ref<Category> category) {
    for (Ref<CubeDefinition> definition : modelCubes.of(session().application)) {
        const Ref<CubeGroup> group = as<CubeGroup>(definition);
        const Ref<Cube> cube = group ? cubesByCategory.find({group, category.number}) : Ref<Cube>();
        if (!cube) continue;
        // For a key orphanage the user is only told, and the cube goes in any case. Otherwise a no
        // cancels the deletion, unless the question was already put for the enclosing change.
        if (category->flags.keyOrphanage) {
            Message_PutMessage({MessageId::GroupHasKeyOrphanageCubes, group->name.view()}, group);
        } else if (!ChangeScope::asked(MessageId::DeleteCubesOfGroup) &&
                   Message_PutMessage({MessageId::DeleteCubesOfGroup, group->name.view()}, group, Answer::Yes) !=
                       Answer::Yes) {
            return MessageId::Cancelled;
        }
        eraseCube(cube);
    }
    return MessageId::None;
}

void endShares(Ref<Category> category) {
    // Shares are looked up by their target here, which means walking through all of them. The
    // caller checks the shareTarget flag first to spare other categories that.
    recordstore::forEach<Share>([category](Ref<Share> share) {
        if (share->with == category->id) dropSideRecord<Share>(share->object);
    });
}

// What lies beside a category, or names it.
Outcome releaseOthers(Ref<Category> category) {
    const Ref<Dimension> dimension = category->dimension;
    if (dimension->currentPeriod == category) edit(dimension).currentPeriod = {};
    if (dimension->defaultCategory == category->id) edit(dimension).defaultCategory = 0;
    if (category->flags.orphanage || category->flags.keyOrphanage)
        for (Ref<CategoryLink> link : parentsOf.of(category)) ParentMarkOrphanage(link->parent, category, false);
    if (category->flags.keyOrphanage) leaveParentsAsOrphanage(category);
    if (category->flags.shareTarget) endShares(category);
    if (category->flags.apex) TRY(moveApexes(category));
    if (category->level && !modelCubes.empty(session().application)) TRY(deleteCubesOn(category));
    if (category->flags.hasSideData) {
        removeAllocations(category->id);
        releaseCalculations(category);
    }
    if (category->kind == CategoryKind::Special)
        if (const Ref<RelativeTime> time = relativeTimes.find({0, category->id})) TimeDelete(time);
    DiagramObserver::categoryDeleted(category);
    return MessageId::None;
}

// Whether a child stays when this parent goes.
bool staysBelowOthers(Ref<CategoryLink> link) {
    const Ref<Category> orphanage = link->parent->part->keyOrphanage;
    // The key orphanage belongs to this parent and goes with it, whatever other parents it has.
    if (link->child == orphanage) return false;
    // A primary child needs another parent that is primary too; a child that is not primary stays
    // below any other parent.
    for (Ref<CategoryLink> other : parentsOf.of(link->child))
        if (other != link && (CategoryPrimary(other->parent) || !CategoryPrimary(link->child))) return true;
    return false;
}

}  // namespace

// Dissolves a group by handing its children to its parents. The group itself remains, and the
// caller erases it afterwards.
Outcome ungroup(Ref<Category> group) {
    // Listed before the move, since the children no longer hang on the group after it.
    std::vector<Ref<Category>> members;
    for (Ref<CategoryLink> link : childrenOf.of(group->part))
        if (CategoryPrimary(link->child)) members.push_back(link->child);
    const Ref<Category> parent = CategoryPrimaryParent(group);
    TRY(ParentMoveKids(group, parent));
    // The group may lie on further drill paths. There its members take its place one by one,
    // except those that the path already reaches.
    for (Ref<CategoryLink> other : parentsOf.of(group)) {
        if (other->parent == parent || !CategoryPrimary(other->parent)) continue;
        for (const Ref<Category> member : members)
            if (!linkOn(member, drillPathBelow(other->parent))) TRY(ParentLinkCategory(other->parent, member));
    }
    if (!group->statuses) return MessageId::None;
    for (Ref<View> view : viewsOf.of(group->dimension)) {
        const ViewStatus status = statusIn(group->statuses, view->index);
        if (status != ViewStatus::Summarized && status != ViewStatus::Cloaked && status != ViewStatus::Filtered)
            continue;
        // A summarized or cloaked group leaves its members cloaked, a filtered one leaves them
        // filtered. Other statuses are not passed on.
        const ViewStatus own = status == ViewStatus::Filtered ? status : ViewStatus::Cloaked;
        for (const Ref<Category> member : members) {
            CategoryViewSetStatus(member, view->index, own);
            TRY(ViewInheritCategoryStatus(view, member));
        }
    }
    return MessageId::None;
}

DeletionProgress::DeletionProgress(std::uint32_t count) {
    constexpr std::uint32_t Many = 500;
    // 500 deletions get no box, 501 do. If a box is already open or none can be opened, this
    // object does nothing, now or at its end.
    if (count <= Many || ProgressBoxIsOpen() || !ProgressBoxOpen()) return;
    open_ = true;
    // A number other than 0 makes countDeletion report progress.
    action.expected = count;
    PGrssStepName(MessageId::DeletingCategories);
    PGrssCategoryStart(count);
    AnimateSetCounter1Label(language::LoadStringT(MessageId::CategoriesToDelete));
    AnimateSetCounter(1, 0, count);
}
DeletionProgress::~DeletionProgress() {
    // Only the one that opened the box closes it, so a nested one leaves the outer box alone.
    if (!open_) return;
    AnimateClearCounter1();
    ProgressBoxClose();
    action.expected = 0;
}

void noteDeleted(Ref<Object> object) {
    ObjectNoteUpdate(object, UpdateAction::Delete);
}

CategoryDeletions::CategoryDeletions() {
    ++action.depth;
}
CategoryDeletions::~CategoryDeletions() {
    if (--action.depth == 0) action = {};
}

Outcome eraseChildren(Ref<Category> category) {
    if (!category->part) return MessageId::None;
    // The last link is fetched anew each time, because erasing a child can take other links of
    // this list with it.
    while (const Ref<CategoryLink> link = childrenOf.last(category->part)) {
        // A regular member of a special only leaves it.
        const bool member = category->kind == CategoryKind::Special && CategoryPrimary(link->child);
        if (member || staysBelowOthers(link))
            unlinkNoted(link);
        else
            TRY(erase(link->child));
    }
    return MessageId::None;
}

Outcome erase(Ref<Category> category) {
    const CategoryDeletions deletions;
    // The dimension and isPeriod are read now, because the category is gone by the time they are
    // needed at the end.
    const Ref<Dimension> dimension = category->dimension;
    const bool isPeriod = bool(category->level);
    // Counted before this category is touched, so a stop leaves its own links and dependants in
    // place.
    TRY(countDeletion());
    // While it still has its place: what rests on it looks around there.
    TRY(releaseOthers(category));
    // Children go before their parent, while it still has the part that lists them.
    TRY(eraseChildren(category));
    if (category->kind == CategoryKind::Drill) TRY(releaseDrillPath(category));
    if (category->kind == CategoryKind::Root) {
        const Ref<RootPart> root = rootPart(category);
        rootsOf.remove(dimension, root);
    }
    // The note needs the record, so it comes before forget.
    noteDeleted(category);
    forget(category);
    return isPeriod ? periodsChanged(dimension) : MessageId::None;
}

Outcome CategoryDelete(Ref<Category> category) {
    return allOrNothing([=]() -> Outcome {
        if (category->kind == CategoryKind::Root && !category->parents) return MessageId::CannotDeleteRootCategory;
        // Drill categories take their own way through DrillDelete; the steps below are for the
        // rest.
        if (category->kind == CategoryKind::Drill) return DrillDelete(category);
        if (!isBelowRelativeTime(category))
            TRY(ApplicationCheckIncrementalEx(MessageId::MayInvalidateDeleteCategory, true, true));
        // A parent at a level without key is a mere grouping: its children move up and survive.
        // With groups A and B below a year, deleting A leaves A's children directly below the
        // year.
        if (category->kind == CategoryKind::Parent && !LevelKeyLevel(category->level) && category->part->children)
            TRY(ungroup(category));
        TRY(erase(category));
        repaintCategories();
        return MessageId::None;
    });
}

}  // namespace engine
