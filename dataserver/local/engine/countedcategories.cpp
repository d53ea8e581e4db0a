/*
 * Files the categories of one level under each owner once, by looking up what above() names for
 * it, so that a row only needs its owner's list.
 */
#include "dataserver/local/engine/countedcategories.h"

#include "dataserver/local/context.h"

namespace local {

Result<CountedCategories> CountedCategories::make(CubeConnection& cube, std::shared_ptr<const RowOwners> owners,
                                                  std::uint32_t level) {
    CountedCategories counted(std::move(owners));
    // Owner 0 is skipped and keeps an empty list.
    for (std::size_t owner = 1; owner < counted.ofOwner_.size(); ++owner)
        for (const std::uint32_t id : counted.owners_->above(owner)) {
            const auto category = TRY(cube.categories.get(id));
            if (category.level == level) counted.ofOwner_[owner].push_back(id);
        }
    return counted;
}

}  // namespace local
