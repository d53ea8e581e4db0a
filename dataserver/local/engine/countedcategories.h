// The categories of a level that rows belong to, for measures that count them. A row belongs to several when its
// category hangs below several.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "dataserver/local/engine/rowowners.h"

namespace local {

class CountedCategories {
  public:
    static Result<CountedCategories> make(CubeConnection& cube, std::shared_ptr<const RowOwners> owners,
                                          std::uint32_t level);

    const RowOwners& owners() const { return *owners_; }
    const std::vector<std::uint32_t>& ofOwner(std::size_t owner) const { return ofOwner_[owner]; }
    const std::vector<std::uint32_t>& ofRow(std::size_t row) const { return ofOwner_[owners_->owner(row)]; }

  private:
    explicit CountedCategories(std::shared_ptr<const RowOwners> owners)
        : owners_(std::move(owners)), ofOwner_(owners_->owners()) {}

    std::shared_ptr<const RowOwners> owners_;
    std::vector<std::vector<std::uint32_t>> ofOwner_;
};

}  // namespace local
