// The categories of one dimension at which rows are filed. Each gets a number when it first comes; rows that wait for
// their places name it by that. What the tree says of a category is looked up once.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

// A category whose rows, and those below it, have a partition of their own.
struct PartitionHead {
    std::uint32_t category = 0;  // 0: none
    std::uint16_t level = 0;     // 1 and more: the finer the partition, the higher

    bool operator==(const PartitionHead&) const = default;
};

inline std::uint16_t partitionLevel(const CategoryRecord& category) {
    return static_cast<std::uint16_t>((category.flags & qmds::FlagPartitionMask) >> 2);
}
inline void setPartitionLevel(CategoryRecord& category, std::uint16_t level) {
    category.flags = (category.flags & ~std::uint32_t{qmds::FlagPartitionMask}) | level << 2;
}

// Finds the number of an id. Ids are looked up for each row, in any order, so the table is one piece of memory.
class IdNumbers {
  public:
    static constexpr std::uint32_t None = UINT32_MAX;

    std::uint32_t find(std::uint32_t id) const {
        for (std::size_t at = placeOf(id);; at = (at + 1) & (slots_.size() - 1))
            if (slots_[at].id == id || slots_[at].number == None) return slots_[at].number;
    }
    void insert(std::uint32_t id, std::uint32_t number);

  private:
    struct Slot {
        std::uint32_t id = 0, number = None;
    };
    std::size_t placeOf(std::uint32_t id) const { return (id * 0x9E3779B97F4A7C15u) >> shift_; }

    std::vector<Slot> slots_{16};  // a power of 2, at most half of it used
    unsigned shift_ = 60;
    std::size_t used_ = 0;
};

class RowCategories {
  public:
    RowCategories(CubeConnection& cube, std::uint32_t dimension) : cube_(&cube), dimension_(dimension) {}

    // Fails for what is no category of the dimension or can't have rows.
    Result<std::uint32_t> number(std::uint32_t id) {
        if (id == lastId_ && last_ != IdNumbers::None) return last_;
        const std::uint32_t known = numbers_.find(id);
        if (known == IdNumbers::None) return add(id);
        lastId_ = id;
        return last_ = known;
    }
    // Those of many rows, whose ids lie so many places apart. Ids that have no number yet are added to `unknown`.
    // Threads may do it at once.
    void find(const std::uint32_t* ids, std::size_t distance, std::span<std::uint32_t> numbers,
              std::vector<std::uint32_t>& unknown) const;
    std::span<const std::uint32_t> ids() const { return ids_; }
    std::uint32_t dimension() const { return dimension_; }
    bool isSpecial(std::uint32_t number) const { return special_[number]; }
    bool hasSpecials() const { return hasSpecials_; }

    // The nearest head above the category, or, with `itself`, at or above it. Rows that were filed there before the
    // tree changed need the same heads as later ones: else PartitionsOverlap.
    Result<PartitionHead> head(std::uint32_t number, bool itself = false);
    static constexpr std::uint32_t Several = UINT32_MAX;
    // The category of the level at or above this one; 0: none.
    Result<std::uint32_t> onLevel(std::uint32_t number, std::uint32_t level);

    // Levels and heads are asked anew; numbers stay.
    void treeChanged() { ++version_; }

  private:
    Result<std::uint32_t> add(std::uint32_t id);
    // The nearest category at or above `id` (or above it) that `wanted` accepts; without one, id 0.
    template <class Wanted>
    Result<CategoryRecord> nearest(std::uint32_t id, bool itself, Wanted wanted);

    CubeConnection* cube_;
    std::uint32_t dimension_;
    IdNumbers numbers_;
    std::vector<std::uint32_t> ids_;
    std::vector<bool> special_;
    bool hasSpecials_ = false;
    struct Heads {
        PartitionHead above, nearest;  // nearest: the category itself if it is a head
        std::uint32_t version = 0;     // of the tree in which they were looked up; 0: not yet
    };
    std::uint32_t version_ = 1;
    std::vector<Heads> heads_;
    std::unordered_map<std::uint64_t, std::pair<std::uint32_t, std::uint32_t>> onLevel_;  // version, category
    std::uint32_t lastId_ = 0, last_ = IdNumbers::None;
};

}  // namespace local
