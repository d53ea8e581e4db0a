// For each row of a piece the category of one dimension at which it is filed, as a small number. With it a pass over
// the rows knows where each one belongs, however many cells there are.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "dataserver/local/engine/columnreader.h"
#include "dataserver/local/errors.h"
#include "platform/largearray.h"

namespace local {

class CubeConnection;

// One number for each row, as small as may be.
using RowNumbers = std::variant<platform::LargeArray<std::uint16_t>, platform::LargeArray<std::uint32_t>>;

class RowOwners {
  public:
    // Some blocks of a piece.
    struct Blocks {
        std::uint32_t first, last;  // the last one isn't among them
    };
    // Of rows of other blocks nothing is known.
    static Result<RowOwners> make(CubeConnection& cube, std::uint32_t dimension, const Piece& piece, Blocks wanted);
    // Only these categories are owners. Nothing: they share some rows.
    static Result<std::optional<RowOwners>> of(CubeConnection& cube, const Piece& piece,
                                               std::span<const std::uint32_t> categories);
    // Of things that aren't rows: for each owner, from 0 on, the categories that have all of its things, and for each
    // thing its owner.
    static RowOwners of(std::span<const std::vector<std::uint32_t>> above, RowNumbers numbers);

    // Owner 0 is none: the row is filed outside of the dimension's tree.
    std::size_t owners() const { return categories_.size(); }
    bool leavesRows() const { return leavesRows_; }  // with owner 0
    std::uint32_t category(std::size_t owner) const { return categories_[owner]; }
    bool are(std::span<const std::uint32_t> categories) const {
        return std::ranges::equal(std::span(categories_).subspan(1), categories);
    }
    // All categories that have the owner's rows: itself and those above it by main links.
    std::span<const std::uint32_t> above(std::size_t owner) const {
        return {above_.data() + aboveFrom_[owner], above_.data() + aboveFrom_[owner + 1]};
    }
    // The owners of all rows that a category has, in ascending order.
    struct Below {
        std::uint32_t category, owner;
        auto operator<=>(const Below&) const = default;
    };
    std::span<const Below> below(std::uint32_t category) const {
        const auto found = std::ranges::equal_range(below_, category, {}, &Below::category);
        return {found.begin(), found.end()};
    }

    // The same for somebody who goes through many categories in ascending order: `rest` begins with below() of all, and
    // loses what isn't needed any more.
    static std::span<const Below> belowIn(std::span<const Below>& rest, std::uint32_t category) {
        const auto isBefore = [&](std::size_t place) { return place < rest.size() && rest[place].category < category; };
        std::size_t step = 1;
        while (isBefore(step)) step *= 2;
        const auto near = rest.first(std::min(step + 1, rest.size()));
        rest = rest.subspan(std::ranges::lower_bound(near, category, {}, &Below::category) - near.begin());
        std::size_t count = 0;
        while (count < rest.size() && rest[count].category == category) ++count;
        return rest.first(count);
    }
    std::span<const Below> below() const { return below_; }

    // Calls use(numbers) with an array of 16- or 32-bit numbers, one for each row of the wanted blocks; the last word
    // is filled up.
    template <class Use>
    decltype(auto) visit(Use&& use) const {
        return std::visit(std::forward<Use>(use), numbers_);
    }
    std::size_t owner(std::size_t row) const {
        return visit([at = row - firstRow_](const auto& numbers) { return std::size_t{numbers[at]}; });
    }
    // Those of the rows from `row` on.
    void read(std::size_t row, std::span<std::uint32_t> owners) const {
        visit([&](const auto& numbers) { std::copy_n(&numbers[row - firstRow_], owners.size(), owners.begin()); });
    }
    std::size_t bytes() const;

  private:
    void renumber(std::span<const std::uint32_t> kept);
    Result<> findAbove(CubeConnection& cube);
    void findBelow();

    std::vector<std::uint32_t> categories_{0};
    std::vector<std::uint32_t> above_, aboveFrom_{0, 0};
    std::vector<Below> below_;  // the same the other way round
    RowNumbers numbers_;
    std::size_t firstRow_ = 0;  // of the wanted blocks
    bool leavesRows_ = false;
};

// Some categories whose rows are told apart: children come before their parents, and the first ones, the lowest, have
// none of the others below them.
struct OwnerCategories {
    std::vector<std::uint32_t> ids;
    std::size_t lowest = 0;
    bool findsOverlaps = false;  // else who has no rows left to take may not be looked at
};
struct NumberedRows {
    RowNumbers numbers;          // of the first category that has the row, from 1 on; 0: none
    std::vector<char> owns;      // by number, whether any row has it
    std::vector<char> overlaps;  // by number, for the lowest: an earlier one has some of its rows, too
    bool leavesRows = false;     // some have number 0
};
// The rows of the wanted blocks; the last word is filled up.
Result<NumberedRows> numberRows(CubeConnection& cube, const Piece& piece, RowOwners::Blocks wanted,
                                const OwnerCategories& categories);

}  // namespace local
