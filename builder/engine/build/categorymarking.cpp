#include "builder/engine/build/categorymarking.h"

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/message.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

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
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part)) used |= mark(link->child);
    setGeneration(category, used ? Used : isWantedAlways(category) ? Wanted : Unused);
    if (used && category->lastUse != session().today) edit(category).lastUse = session().today;
    return used;
}

// A user class sees the orphanage, so it stays.
bool isSeen(Ref<Category> orphanage) {
    for (Ref<View> view; (view = DimensionNextView(orphanage->dimension, view));)
        if (ViewUser(view) && ViewCategoryStatus(view, orphanage) != ViewStatus::Suppressed) return true;
    return false;
}

}  // namespace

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
        if (categories.latestPeriod || !DimensionCurrentPeriod(dimension))
            TRY(followCurrentPeriod(dimension, categories.latestPeriod));
        // Also when the current period stays: late rows bring periods before it. And at once, as the specials are next.
        TRY(DimensionSetRelativeTimes(dimension));
    }
    for (Ref<CategoryLink> link : childrenOf.of(root->part))
        if (link->child->kind == CategoryKind::Special && SpecialMarkUsed(link->child) < 0) return session().error;
    return MessageId::None;
}

Outcome removeEmptyOrphanages(Ref<Dimension> dimension) {
    Outcome result = MessageId::None;
    std::vector<Ref<Category>> empty;
    TreeWalk walk(DimensionRoot(dimension));
    while (const Ref<Category> category = walk.next())
        if (category->flags.keyOrphanage && CategoryKidCount(category) == 0 && !isSeen(category))
            empty.push_back(category);
    const CategoryDeletions together;
    // Those at the end hang below the ones before them.
    for (auto category = empty.rbegin(); category != empty.rend(); ++category) {
        for (Ref<CubeGroup> group; (group = BorgNextBorg(group));)
            for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));)
                if (CubeCategory(cube) == *category)
                    result = {MessageId::GroupHasKeyOrphanageCubes, CubyGetName(group)};
        TRY(CategoryDelete(*category));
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
    if (count <= static_cast<std::uint32_t>(language::GetPrefStructPtr()->childRatioThreshold)) return;
    Message_PutMessage(
        {MessageId::ManyChildren, CategoryGetLabelOrCode(largest), CategoryGetDimension(largest), std::int64_t{count}});
}

}  // namespace engine
