/*
 * Settles, after the rows of a build, which categories of a dimension are in use. forgetUse() sets
 * generations to Unused before the first row; markUse() then carries use from the categories that
 * rows touched up to their ancestors and brings time and special categories up to date, and
 * isInUse() reads the result. The other two functions look after the tree: they erase empty key
 * orphanages and warn of too many children.
 */
#include "builder/engine/build/categorymarking.h"

#include <utility>
#include <vector>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/message.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

// The order counts: mark() takes anything up to Made as used, and with it a generation of 0.
enum Generation : unsigned { Used = 1, Made, Wanted, Unused };  // of a category, by the build

void setGeneration(Ref<Category> category, Generation state) {
    if (category->flags.generation != state) edit(category).flags.generation = state;
}

bool isWantedAlways(Ref<Category> category) {
    return effectiveInclusion(category) == Inclusion::Generate;
}

bool mark(Ref<Category> category) {
    if (category->kind == CategoryKind::Special) return false;
    bool used = category->flags.generation <= Made || category->flags.calculated;
    // The |= asks every child even when use is already proven, as each needs its own generation. A
    // category below two parents is visited twice with the same result, since Wanted and Unused
    // both lie above Made.
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part)) used |= mark(link->child);
    // A Wanted child does not make its parent used: mark() returns used, not what was set here.
    setGeneration(category, used ? Used : isWantedAlways(category) ? Wanted : Unused);
    if (used && category->lastUse != session().today) edit(category).lastUse = session().today;
    return used;
}

// A user class sees the orphanage, or a view begins with it, so it stays.
bool isSeen(Ref<Category> orphanage) {
    if (orphanage->flags.apex) return true;
    for (Ref<View> view; (view = DimensionNextView(orphanage->dimension, view));)
        if (ViewUser(view) && ViewCategoryStatus(view, orphanage) != ViewStatus::Suppressed) return true;
    return false;
}

}  // namespace

// Made counts only once markUse() has turned it into Used.
bool isInUse(Ref<Category> category) {
    return category->flags.generation == Used || category->flags.generation == Wanted;
}

void forgetUse(Ref<Dimension> dimension) {
    TreeWalk walk(DimensionRoot(dimension));
    while (const Ref<Category> category = walk.next()) setGeneration(category, Unused);
}

Outcome markUse(CategoryNumbers& categories) {
    const Ref<Dimension> dimension = categories.dimension();
    const Ref<Category> root = DimensionRoot(dimension);
    setGeneration(root, Used);
    mark(root);
    if (DimensionTime(dimension)) {
        // When no row brought a date, the current period that is there stays.
        if (categories.latestPeriod || !DimensionCurrentPeriod(dimension))
            TRY(followCurrentPeriod(dimension, categories.latestPeriod));
        // Also when the current period stays: late rows bring periods before it. And at once, as the specials are next.
        TRY(DimensionSetRelativeTimes(dimension));
    }
    for (Ref<CategoryLink> link : childrenOf.of(root->part))
        if (link->child->kind == CategoryKind::Special && SpecialMarkUsed(link->child) < 0) return session().error;
    return MessageId::None;
}

namespace {

bool isCategoryOfMember(Ref<Category> category, Ref<CubeGroup> group) {
    for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));)
        if (CubeCategory(cube) == category) return true;
    return false;
}

}  // namespace

Outcome removeEmptyOrphanages(Ref<Dimension> dimension) {
    Outcome result = MessageId::None;
    std::vector<Ref<Category>> orphanages;
    TreeWalk walk(DimensionRoot(dimension));
    while (const Ref<Category> category = walk.next())
        if (category->flags.keyOrphanage) orphanages.push_back(category);
    // One can lie below several others, which are empty when it is gone.
    for (bool isAnyGone = true; std::exchange(isAnyGone, false);)
        for (Ref<Category>& category : orphanages) {
            // With A listed before B, which lies below it, the first round leaves A and erases B,
            // the second erases A and the third finds nothing. Erased entries are null and passed
            // over.
            if (!category || CategoryKidCount(category) != 0 || isSeen(category)) continue;
            // Only noted: the orphanage goes all the same, and result keeps the last group found.
            for (Ref<CubeGroup> group; (group = BorgNextBorg(group));)
                if (isCategoryOfMember(category, group))
                    result = {MessageId::GroupHasKeyOrphanageCubes, CubyGetName(group)};
            // Nobody is asked: the build made it, and no row lies there.
            TRY(erase(std::exchange(category, {})));
            isAnyGone = true;
        }
    return result;
}

void reportManyChildren() {
    Ref<Category> largest;
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        TreeWalk walk(DimensionRoot(dimension));
        while (const Ref<Category> category = walk.next())
            if (category->part && CategoryKidCount(category) > CategoryKidCount(largest)) largest = category;
    }
    const std::uint32_t count = CategoryKidCount(largest);
    // At the threshold itself there is no warning; with 35 allowed, the 36th child brings it.
    if (count <= static_cast<std::uint32_t>(language::GetPrefStructPtr()->childRatioThreshold)) return;
    Message_PutMessage(
        {MessageId::ManyChildren, CategoryGetLabelOrCode(largest), CategoryGetDimension(largest), std::int64_t{count}});
}

}  // namespace engine
