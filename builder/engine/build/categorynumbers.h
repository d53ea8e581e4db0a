// The categories of a dimension by numbers without gaps, so that what a build keeps beside them lies in plain arrays.
// Numbers are given on first use and stay for the whole build.
#pragma once

#include <unordered_map>
#include <vector>

#include "builder/engine/dimension/dimension.h"

namespace engine {

using CategoryNumber = std::uint32_t;
inline constexpr CategoryNumber NoCategory = 0;

class CategoryNumbers {
  public:
    explicit CategoryNumbers(Ref<Dimension> dimension) : dimension_(dimension) {}

    Ref<Dimension> dimension() const { return dimension_; }
    CategoryNumber numberOf(Ref<Category> category) {
        if (!category) return NoCategory;
        const auto [entry, added] = numbers_.try_emplace(category.number, size());
        if (added) categories_.push_back(category);
        return entry->second;
    }
    Ref<Category> operator[](CategoryNumber number) const { return categories_[number]; }
    CategoryNumber size() const { return static_cast<CategoryNumber>(categories_.size()); }

    // The latest date for which a row has come that sets the current period, and its category.
    std::uint32_t latestDate = 0;
    Ref<Category> latestPeriod;

  private:
    Ref<Dimension> dimension_;
    std::vector<Ref<Category>> categories_ = {{}};
    std::unordered_map<Number, CategoryNumber> numbers_;
};

}  // namespace engine
