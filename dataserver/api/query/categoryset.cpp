/*
 * Selects, joins and edits ordered category sets while keeping their parallel lists in step. The
 * selecting operations work out a list of places and let pick() build the result, so values, rank
 * positions and parents follow their members. An empty optional list means that no member has such
 * a thing, and it stays empty when members are picked, inserted or deleted. Places count members,
 * whereas `members` and `parents` hold `arity` ids for each.
 */
#include "dataserver/api/query/categoryset.h"

#include <algorithm>
#include <numeric>
#include <string_view>
#include <unordered_set>

#include "dataserver/util/idset.h"

namespace qmds::api {

namespace {

constexpr QmdsValue NoValue = QmdsValue::absent(State::Unset);

// Members that are looked up again: single categories as ids, tuples by all their bytes.
class MemberIndex {
  public:
    // True when the member is new, which removeRepeated() builds on. Tuples are kept as views of
    // the set's own bytes, so its members must neither move nor change while the index is in use.
    bool insert(std::span<const QmdsId> member) {
        return member.size() == 1 ? ids_.insert(member[0]) : tuples_.insert(bytesOf(member)).second;
    }
    bool contains(std::span<const QmdsId> member) const {
        return member.size() == 1 ? ids_.contains(member[0]) : tuples_.contains(bytesOf(member));
    }

  private:
    static std::string_view bytesOf(std::span<const QmdsId> member) {
        return {reinterpret_cast<const char*>(member.data()), member.size_bytes()};
    }

    IdSet ids_;
    std::unordered_set<std::string_view> tuples_;
};

// An absent list stays absent. Otherwise place 3 with a width of 2 copies items 6 and 7. Places
// may repeat or go backwards, but must exist.
template <class T>
std::vector<T> pickFrom(const std::vector<T>& items, std::size_t width, std::span<const std::uint32_t> places) {
    std::vector<T> picked;
    if (items.empty()) return picked;
    picked.reserve(places.size() * width);
    for (const std::uint32_t place : places) {
        const auto begin = items.begin() + static_cast<std::ptrdiff_t>(place * width);
        picked.insert(picked.end(), begin, begin + static_cast<std::ptrdiff_t>(width));
    }
    return picked;
}

// Members without such a thing get `none`, when others have it.
template <class T>
void appendTo(std::vector<T>& items, std::size_t count, const std::vector<T>& more, std::size_t moreCount, T none) {
    if (items.empty() && more.empty()) return;
    // This fills in for a first set without such a list, and the second resize for an appended
    // one. 3 members without values and 2 with them give 3 fillers and then the 2 values.
    items.resize(count, none);
    items.insert(items.end(), more.begin(), more.end());
    items.resize(count + moreCount, none);
}

// Asks `keeps` once for each member from front to back, so the test may depend on what came
// before, as in removeRepeated().
template <class Keeps>
CategorySet pickWhere(const CategorySet& set, Keeps&& keeps) {
    std::vector<std::uint32_t> places;
    for (std::uint32_t i = 0; i < set.size(); ++i)
        if (keeps(set.member(i))) places.push_back(i);
    return pick(set, places);
}

MemberIndex indexOf(const CategorySet& set) {
    MemberIndex index;
    for (std::size_t i = 0; i < set.size(); ++i) index.insert(set.member(i));
    return index;
}

}  // namespace

CategorySet pick(const CategorySet& set, std::span<const std::uint32_t> places) {
    return {set.arity, pickFrom(set.members, set.arity, places), pickFrom(set.values, 1, places),
            pickFrom(set.rankPositions, 1, places), pickFrom(set.parents, set.arity, places)};
}

void removeRepeated(CategorySet& set) {
    MemberIndex seen;
    auto distinct = pickWhere(set, [&](auto member) { return seen.insert(member); });
    // After this `seen` holds views of the old members, so it must not be asked again.
    if (distinct.size() < set.size()) set = std::move(distinct);
}

CategorySet intersection(const CategorySet& set, const CategorySet& other) {
    const auto index = indexOf(other);
    return pickWhere(set, [&](auto member) { return index.contains(member); });
}

CategorySet difference(const CategorySet& set, const CategorySet& other) {
    const auto index = indexOf(other);
    return pickWhere(set, [&](auto member) { return !index.contains(member); });
}

// Two sets with members must have the same arity; an empty `set` takes over that of `more`. When
// the limit is exceeded, `set` is left as it was.
Result<> append(CategorySet& set, CategorySet&& more) {
    if (set.empty()) {
        set = std::move(more);
        return {};
    }
    if (more.empty()) return {};
    if (set.members.size() + more.members.size() > MostIds) return fail(Error::OutOfMemory);
    const std::size_t count = set.size(), moreCount = more.size();
    appendTo(set.values, count, more.values, moreCount, NoValue);
    appendTo(set.rankPositions, count, more.rankPositions, moreCount, 0u);
    appendTo(set.parents, count * set.arity, more.parents, moreCount * set.arity, QmdsId{0});
    set.members.insert(set.members.end(), more.members.begin(), more.members.end());
    return {};
}

Result<CategorySet> crossProduct(const CategorySet& set, const CategorySet& other) {
    CategorySet product;
    const std::uint64_t arity = std::uint64_t{set.arity} + other.arity;
    // Dividing the limit avoids a further multiplication that could overflow. Two sets of single
    // categories may give 2^28 / 2 = 134,217,728 pairs, so 20,000 by 10,000 is refused.
    if (set.size() * std::uint64_t{other.size()} > MostIds / arity) return fail(Error::OutOfMemory);
    product.arity = static_cast<std::uint32_t>(arity);
    // The second set runs fastest: {a, b} with {x, y} gives ax, ay, bx, by. Parents go through the
    // same loops and stay aligned with the members; values and rank positions aren't carried over.
    const auto combine = [&](const std::vector<QmdsId>& first, const std::vector<QmdsId>& second) {
        std::vector<QmdsId> ids;
        ids.reserve(set.size() * other.size() * arity);
        const auto add = [&](const std::vector<QmdsId>& from, std::size_t place, std::uint32_t width) {
            // When just one side has parents, the other side's become 0.
            if (from.empty())
                ids.insert(ids.end(), width, 0);
            else
                ids.insert(ids.end(), from.data() + place * width, from.data() + (place + 1) * width);
        };
        for (std::size_t i = 0; i < set.size(); ++i)
            for (std::size_t j = 0; j < other.size(); ++j) {
                add(first, i, set.arity);
                add(second, j, other.arity);
            }
        return ids;
    };
    product.members = combine(set.members, other.members);
    if (!set.parents.empty() || !other.parents.empty()) product.parents = combine(set.parents, other.parents);
    return product;
}

void keepRange(CategorySet& set, std::size_t first, std::size_t last) {
    last = std::min(last, set.size() - 1);  // of an empty set: any
    std::vector<std::uint32_t> places;
    // Of 5 members, 3 to 9 is cut to 3 to 4 and gives 2 places. A `first` behind the end gives
    // none, which empties the set.
    if (!set.empty() && first <= last) places.resize(last - first + 1);
    std::iota(places.begin(), places.end(), static_cast<std::uint32_t>(first));
    set = pick(set, places);
}

void insertMember(CategorySet& set, std::size_t place, QmdsId member) {
    // A place behind the end appends. One entry goes into each list, which fits an arity of 1.
    place = std::min(place, set.size());
    const auto insert = [place](auto& items, auto item) {
        if (!items.empty()) items.insert(items.begin() + static_cast<std::ptrdiff_t>(place), item);
    };
    insert(set.values, NoValue);
    insert(set.rankPositions, 0u);
    insert(set.parents, QmdsId{0});
    set.members.insert(set.members.begin() + static_cast<std::ptrdiff_t>(place), member);
}

// `place` must be that of an existing member; unlike in insertMember(), it isn't clamped.
void deleteMember(CategorySet& set, std::size_t place) {
    const auto erase = [place](auto& items) {
        if (!items.empty()) items.erase(items.begin() + static_cast<std::ptrdiff_t>(place));
    };
    erase(set.values);
    erase(set.rankPositions);
    erase(set.parents);
    erase(set.members);
}

}  // namespace qmds::api
