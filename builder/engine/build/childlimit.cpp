/*
 * Finds out whether some category has more written children than the cube can keep. A full count
 * is costly, so check does it only when the largest dimension has grown enough since the last
 * look. It reports an error only if every cube has such a parent.
 */
#include "builder/engine/build/childlimit.h"

#include <algorithm>
#include <unordered_map>

#include "builder/engine/build/sourcepass.h"
#include "builder/engine/dimension/category.h"
#include "builder/engine/dimension/dimension.h"
#include "builder/engine/session/message.h"

namespace engine {
namespace {

Ref<Category> overfullParent(const CubePlan::DimensionPlan& dimension) {
    std::unordered_map<Number, std::size_t> children;
    for (CategoryNumber number = 1; number < dimension.categories->size(); ++number) {
        const Ref<Category> category = (*dimension.categories)[number];
        // A category counts for each of its parents. The cheap count of all kids comes first, so
        // that places are worked out and children tallied only below parents that could exceed the
        // limit.
        for (Ref<CategoryLink> link : parentsOf.of(category))
            if (CategoryKidCount(link->parent) > MostChildren && dimension.placeOf(category) == CubePlace::Written &&
                ++children[link->parent.number] > MostChildren)
                return link->parent;
    }
    return {};
}

}  // namespace

Outcome tooManyChildren(Ref<Category> parent) {
    return fail(MessageId::TooManyChildren, CategoryGetLabelOrCode(parent), CategoryGetDimension(parent));
}

Outcome ChildLimit::check(std::deque<CubeWork>& cubes) {
    std::size_t largest = 0;
    for (const CubeWork& cube : cubes)
        for (const CubePlan::DimensionPlan& dimension : cube.plan.dimensions())
            largest = std::max<std::size_t>(largest, dimension.categories->size());
    if (largest < next_) return MessageId::None;
    // The next look waits for a quarter more: after 65536 categories it comes at 81920.
    next_ = largest + largest / 4;
    Ref<Category> parent;
    for (const CubeWork& cube : cubes) {
        const auto& dimensions = cube.plan.dimensions();
        parent = {};
        // The members of a group divide its categories.
        for (std::size_t i = 0; !cube.plan.isGroup() && !parent && i < dimensions.size(); ++i)
            parent = overfullParent(dimensions[i]);
        // One cube without such a parent is enough to go on. Groups never get one here, so a group
        // among the cubes also ends the check.
        if (!parent) return MessageId::None;
    }
    return parent ? tooManyChildren(parent) : MessageId::None;
}

}  // namespace engine
