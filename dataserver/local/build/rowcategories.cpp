/*
 * Numbers the categories of a dimension in the order in which they come, and answers by number
 * what the tree says above them. A hash table leads from id to number, and the number is the index
 * into vectors that grow together. Answers from the tree carry the version they were found in, so
 * a changed tree makes them stale while the numbers that waiting rows hold stay good.
 */
#include "dataserver/local/build/rowcategories.h"

#include <unordered_set>

#include "dataserver/local/context.h"

namespace local {

// The id must not be in the table yet, as this isn't checked. The ninth id finds 9 * 2 > 16 and
// doubles the slots to 32; shifting by one bit less lets places reach all of them. used_ restarts
// at 1 for the new id, and the refill counts it up to 9.
void IdNumbers::insert(std::uint32_t id, std::uint32_t number) {
    if (++used_ * 2 > slots_.size()) {
        std::vector<Slot> before(slots_.size() * 2);
        before.swap(slots_);
        --shift_;
        used_ = 1;
        for (const Slot& slot : before)
            if (slot.number != None) insert(slot.id, slot.number);
    }
    std::size_t at = placeOf(id);
    while (slots_[at].number != None) at = (at + 1) & (slots_.size() - 1);
    slots_[at] = {id, number};
}

Result<std::uint32_t> RowCategories::add(std::uint32_t id) {
    const auto category = TRY(cube_->categories.get(id));
    if (category.dimension != dimension_) return fail(Error::InvalidArgument, Location::Object, id);
    if (category.flags & qmds::FlagCalculated) return fail(Error::CategoryNotForData, Location::InsertData, id);
    last_ = static_cast<std::uint32_t>(ids_.size());
    lastId_ = id;
    numbers_.insert(id, last_);
    ids_.push_back(id);
    special_.push_back(local::isSpecial(category));
    hasSpecials_ |= special_.back();
    heads_.emplace_back();
    return last_;
}

void RowCategories::find(const std::uint32_t* ids, std::size_t distance, std::span<std::uint32_t> numbers,
                         std::vector<std::uint32_t>& unknown) const {
    for (std::uint32_t& number : numbers) {
        number = numbers_.find(*ids);
        // Only the last entry is compared, so 5, 5, 8, 5 leaves 5, 8, 5, and the caller has to
        // cope with repeats.
        if (number == IdNumbers::None && (unknown.empty() || unknown.back() != *ids)) unknown.push_back(*ids);
        ids += distance;
    }
}

// Climbs layer by layer, so the first hit is the fewest links away. A category that can be reached
// in several ways is visited once.
template <class Wanted>
Result<CategoryRecord> RowCategories::nearest(std::uint32_t id, bool itself, Wanted wanted) {
    std::vector<std::uint32_t> layer{id};
    std::unordered_set<std::uint32_t> seen{id};
    while (!layer.empty()) {
        std::vector<std::uint32_t> above;
        for (const std::uint32_t one : layer) {
            auto category = cube_->categories.get(one);
            if (!category || ((itself || one != id) && wanted(*category))) return category;
            auto parents = TRY(cube_->links.parents(*category, Link::Main));
            for (const std::uint32_t parent : parents)
                if (seen.insert(parent).second) above.push_back(parent);
        }
        layer = std::move(above);
    }
    return CategoryRecord{};
}

Result<PartitionHead> RowCategories::head(std::uint32_t number, bool itself) {
    Heads& known = heads_[number];
    if (known.version != version_) {
        Heads now{{}, {}, version_};
        // Most cubes have no heads, and then none is searched for.
        if ((cube_->options & Option::PartitionHeads) != 0 || cube_->partitions.size() > 1) {
            const std::uint32_t id = ids_[number];
            const auto category = TRY(cube_->categories.get(id));
            auto above = TRY(nearest(id, false, partitionLevel));
            now.above = {above.id, partitionLevel(above)};
            const std::uint16_t level = partitionLevel(category);
            now.nearest = level > 0 ? PartitionHead{id, level} : now.above;
        }
        // Compared before known is replaced, so the call keeps failing until the tree gives the
        // old heads again.
        if (known.version != 0 && !(known.above == now.above && known.nearest == now.nearest))
            return fail(Error::PartitionsOverlap, Location::InsertData, ids_[number]);
        known = now;
    }
    return itself ? known.nearest : known.above;
}

Result<std::uint32_t> RowCategories::onLevel(std::uint32_t number, std::uint32_t level) {
    auto& [version, category] = onLevel_[std::uint64_t{level} << 32 | number];
    if (version == version_) return category;
    std::uint32_t found = 0;
    // Accepts nothing before a second category of the level turns up, so one hit doesn't end the
    // climb. found ends as 0, a single id or Several.
    TRY(nearest(ids_[number], true, [&](const CategoryRecord& one) {
        if (one.level == level) found = found == 0 ? one.id : Several;
        return found == Several;
    }));
    version = version_;
    return category = found;
}

}  // namespace local
