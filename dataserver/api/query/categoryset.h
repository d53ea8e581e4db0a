// An ordered list of categories, or of tuples of them, with what belongs to each member; and the algebra of such sets.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/api/query/result.h"
#include "dataserver/api/records.h"
#include "dataserver/util/value.h"

namespace qmds::api {

// The most ids that a set may have: more than that is no question but a mistake.
inline constexpr std::uint64_t MostIds = std::uint64_t{1} << 28;

struct CategorySet {
    std::uint32_t arity = 1;
    std::vector<QmdsId> members;  // `arity` ids for each

    // Each of these is empty, or has something for every member.
    std::vector<QmdsValue> values;
    std::vector<std::uint32_t> rankPositions;
    std::vector<QmdsId> parents;  // like the members: through which category each was reached; 0 for none

    std::size_t size() const { return members.size() / arity; }
    bool empty() const { return members.empty(); }
    std::span<const QmdsId> member(std::size_t index) const { return {members.data() + index * arity, arity}; }
};

// The members at these places, in this order, with all that belongs to them.
CategorySet pick(const CategorySet& set, std::span<const std::uint32_t> places);

// Tuples are compared whole. All keep the first set's order.
void removeRepeated(CategorySet& set);
CategorySet intersection(const CategorySet& set, const CategorySet& other);
CategorySet difference(const CategorySet& set, const CategorySet& other);
// OutOfMemory when the set gets too large.
Result<> append(CategorySet& set, CategorySet&& more);
// Each member of the first set with each of the second; likewise.
Result<CategorySet> crossProduct(const CategorySet& set, const CategorySet& other);

// Of single categories. Members `first` to `last`, as far as there are any.
void keepRange(CategorySet& set, std::size_t first, std::size_t last);
void insertMember(CategorySet& set, std::size_t place, QmdsId member);
void deleteMember(CategorySet& set, std::size_t place);

}  // namespace qmds::api
