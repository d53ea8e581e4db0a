// A dimension in which the cells of one pass over the rows differ. It leads from the category at which a row is filed
// to a place on the axis.
//
// Categories that overlap, such as a year and its months, are first split into places that don't; a category is then
// the sum of some places.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "dataserver/local/engine/rowowners.h"

namespace local {

class RollupGroups;

// Many short lists side by side.
template <class T>
class Lists {
  public:
    Lists() = default;
    // Each entry is the number of a list and what it gets; the order within a list stays.
    Lists(std::size_t lists, std::span<const std::pair<std::uint32_t, T>> entries)
        : from_(lists + 1), values_(entries.size()) {
        for (const auto& [list, _] : entries) ++from_[list + 1];
        for (std::size_t list = 0; list < lists; ++list) from_[list + 1] += from_[list];
        std::vector<std::size_t> next(from_.begin(), from_.end() - 1);
        for (const auto& [list, value] : entries) values_[next[list]++] = value;
    }
    std::span<const T> operator[](std::size_t list) const {
        return {values_.data() + from_[list], values_.data() + from_[list + 1]};
    }

  private:
    std::vector<std::size_t> from_;
    std::vector<T> values_;
};

struct CellAxis {
    std::size_t dimension = 0;
    std::vector<std::uint32_t> categories;  // different ones, ascending; 0: all rows

    // Of the piece at hand. Place 0 is for rows of no category.
    std::shared_ptr<const RowOwners> owners;
    std::vector<std::uint32_t> placeOf;  // for each owner
    Lists<std::uint32_t> placesOf;       // for each category, the places that make it up
    std::uint64_t places = 0;
    std::uint64_t stride = 1;  // for who numbers the places of several axes through

    // `ownRows`: only rows filed at the categories themselves count.
    void findPlaces(const RollupGroups& groups, bool ownRows);
};

// Calls use(placeOf), where placeOf(row) joins what the axes say of a row: join(place so far, axis, its place). One or
// two axes, which nearly all crosstabs have, are looked up without a loop over them.
template <class Place, class Join, class Use>
void withPlaces(std::span<const CellAxis> axes, Join join, Use use) {
    if (axes.empty()) return use([](std::size_t) { return Place{0}; });
    axes[0].owners->visit([&](const auto& first) {
        const auto one = [numbers = first.data(), places = axes[0].placeOf.data()](std::size_t row) {
            return Place{places[numbers[row]]};
        };
        if (axes.size() == 1) return use(one);
        axes[1].owners->visit([&](const auto& second) {
            const auto two = [one, join, numbers = second.data(), places = axes[1].placeOf.data()](std::size_t row) {
                return join(one(row), 1, places[numbers[row]]);
            };
            if (axes.size() == 2) return use(two);
            use([&](std::size_t row) {
                Place place = two(row);
                for (std::size_t i = 2; i < axes.size(); ++i)
                    place = join(place, i, axes[i].placeOf[axes[i].owners->owner(row)]);
                return place;
            });
        });
    });
}

}  // namespace local
