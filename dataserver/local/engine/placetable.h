// Leads from the places that some cells need, few among very many possible ones, to numbers without gaps.
#pragma once

#include <bit>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace local {

class PlaceTable {
  public:
    // Room for so many places.
    explicit PlaceTable(std::size_t most = 0) : entries_(std::bit_ceil(2 * most + 1)) {}

    void add(std::uint32_t place) {
        Entry& entry = entries_[find(entries_, place)];
        if (entry.number != 0) return;
        assert(2 * size_ < entries_.size());  // else a search would never end
        entry = {place, ++size_};
    }
    std::uint32_t size() const { return size_; }

    // From 1 on, in the order in which the places came; 0: nobody needs it.
    std::uint32_t operator[](std::uint32_t place) const { return entries_[find(entries_, place)].number; }

  private:
    struct Entry {
        std::uint32_t place = 0, number = 0;
    };
    static std::size_t find(const std::vector<Entry>& entries, std::uint32_t place) {
        constexpr std::uint64_t Mix = 0x9e3779b97f4a7c15;
        const std::size_t mask = entries.size() - 1;
        std::size_t at = place * Mix >> 32 & mask;
        while (entries[at].number != 0 && entries[at].place != place) at = (at + 1) & mask;
        return at;
    }

    std::vector<Entry> entries_;
    std::uint32_t size_ = 0;
};

}  // namespace local
