// A hash table for millions of small entries, where finding one costs a single wait for memory.
//
// The entries lie in one array, each at the place that its hash names or at the next free one behind it. An entry is a
// small struct with a `number`, 0 for a free place, and a function `hash`.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <new>
#include <vector>

namespace recordstore {

// Gives large tables large pages: a look-up in a table of millions goes to a random place, and would else wait for the
// processor to find the page first.
template <class T>
struct HugeAllocator {
    using value_type = T;
    HugeAllocator() = default;
    template <class U>
    HugeAllocator(const HugeAllocator<U>&) {}

    T* allocate(std::size_t count) {
        const std::size_t bytes = count * sizeof(T);
        if (bytes < HugePage) return static_cast<T*>(::operator new(bytes, std::align_val_t(Line)));
        const std::size_t whole = (bytes + HugePage - 1) / HugePage * HugePage;
        void* memory = ::operator new(whole, std::align_val_t(HugePage));
        ::madvise(memory, whole, MADV_HUGEPAGE);
        return static_cast<T*>(memory);
    }
    void deallocate(T* memory, std::size_t count) {
        if (count * sizeof(T) < HugePage)
            ::operator delete(memory, std::align_val_t(Line));
        else
            ::operator delete(memory, std::align_val_t(HugePage));
    }
    template <class U>
    bool operator==(const HugeAllocator<U>&) const {
        return true;
    }

  private:
    static constexpr std::size_t HugePage = 2 << 20, Line = 64;  // of the processor's cache
};

template <class Entry>
class HashTable {
  public:
    // The entry with this hash for which matches(entry); null when there is none. Good until the table changes.
    template <class Matches>
    Entry* find(std::size_t hash, Matches&& matches) {
        for (std::size_t at = hash & last(); places_[at].number != 0; at = (at + 1) & last())
            if (matches(places_[at])) return &places_[at];
        return nullptr;
    }

    // For an entry that isn't there yet.
    void insert(const Entry& entry) {
        if (++size_ > places_.size() / 4 * 3) {
            std::vector<Entry, HugeAllocator<Entry>> before(places_.size() * 2);
            before.swap(places_);
            for (const Entry& old : before)
                if (old.number != 0) place(old);
        }
        place(entry);
    }

    void erase(Entry* entry) {
        // What was pushed behind a place that becomes free moves up, so that a search never ends too early.
        std::size_t free = static_cast<std::size_t>(entry - places_.data());
        for (std::size_t at = (free + 1) & last(); places_[at].number != 0; at = (at + 1) & last()) {
            if (((at - places_[at].hash()) & last()) < ((at - free) & last())) continue;
            places_[free] = places_[at];
            free = at;
        }
        places_[free] = {};
        --size_;
    }

  private:
    static constexpr std::size_t FewPlaces = 16;

    std::size_t last() const { return places_.size() - 1; }
    void place(const Entry& entry) {
        std::size_t at = entry.hash() & last();
        while (places_[at].number != 0) at = (at + 1) & last();
        places_[at] = entry;
    }

    std::vector<Entry, HugeAllocator<Entry>> places_{FewPlaces};  // always a power of two, a quarter of them free
    std::size_t size_ = 0;
};

}  // namespace recordstore
