// What the rows of each place add up to, while many threads add rows to many places: one object for each thread.
//
// PlaceSums has all places side by side; ScatteredPlaces only those that were touched, of any number.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

#include "dataserver/local/engine/rowpass.h"
#include "dataserver/local/engine/total.h"
#include "platform/threads/workpool.h"

namespace local {

template <class Number, class Sum>
struct SumOfRows {
    using Value = Number;
    Sum sum = 0;
    std::uint64_t rows = 0;

    void add(std::int64_t value) {
        sum += value;
        ++rows;
    }
    void merge(const SumOfRows& other) {
        sum += other.sum;
        rows += other.rows;
    }
    void addTo(Total& total) const {
        total.sum += sum;
        total.rows += rows;
    }
};
// Enough for nearly all, and quick: a piece has fewer than 2^23 rows, their values fit in 32 bits.
using NarrowSum = SumOfRows<std::int32_t, std::int64_t>;
using WideSum = SumOfRows<std::int64_t, __int128>;

template <bool Largest, class Number>
struct Extreme {
    using Value = Number;
    std::int64_t value = Largest ? std::numeric_limits<std::int64_t>::min() : std::numeric_limits<std::int64_t>::max();
    std::uint64_t rows = 0;

    void add(std::int64_t other) {
        value = Largest ? std::max(value, other) : std::min(value, other);
        ++rows;
    }
    void merge(const Extreme& other) {
        value = Largest ? std::max(value, other.value) : std::min(value, other.value);
        rows += other.rows;
    }
    void addTo(Total& total) const {
        if constexpr (Largest)
            total.largest = std::max(total.largest, value);
        else
            total.smallest = std::min(total.smallest, value);
        total.rows += rows;
    }
};

// Calls use.operator()<Sums>() with the one of these that the values need.
template <class Use>
void withSums(Fold fold, bool narrow, Use use) {
    const auto choose = [&]<class Narrow, class Wide>() {
        if (narrow)
            use.template operator()<Narrow>();
        else
            use.template operator()<Wide>();
    };
    switch (fold) {
        case Fold::Sum:
            return choose.template operator()<NarrowSum, WideSum>();
        case Fold::Smallest:
            return choose.template operator()<Extreme<false, std::int32_t>, Extreme<false, std::int64_t>>();
        case Fold::Largest:
            return choose.template operator()<Extreme<true, std::int32_t>, Extreme<true, std::int64_t>>();
    }
}

template <class Sums>
class PlaceSums {
  public:
    void begin(std::size_t places) {
        if (sums_.empty()) sums_.resize(places);
    }

    // placeOf(row) tells where a row of the block belongs.
    template <class PlaceOf>
    void add(const MeasureColumns::Block& stored, const RowSet& rows, PlaceOf placeOf) {
        if (stored.states && failed_.empty()) failed_.resize(sums_.size());
        visitValues<typename Sums::Value>(
            stored, rows,
            [sums = sums_.data(), placeOf](unsigned row, std::int64_t value) { sums[placeOf(row)].add(value); },
            [&](unsigned row, std::uint8_t state) {
                std::uint8_t& worst = failed_[placeOf(row)];
                worst = std::max(worst, state);
            });
    }

    void addTo(Total& total, std::size_t place) const {
        if (place < sums_.size()) sums_[place].addTo(total);
        if (place < failed_.size()) total.failed = std::max(total.failed, failed_[place]);
    }

  private:
    std::vector<Sums> sums_;
    std::vector<std::uint8_t> failed_;  // highest state of each place; empty: none
};

// Has merge().
template <class Sums>
struct FailingSums {
    Sums sums;
    std::uint8_t failed = 0;

    void merge(const FailingSums& other) {
        sums.merge(other.sums);
        failed = std::max(failed, other.failed);
    }
};

// Well-mixed bits of the number of a place or cell.
inline std::uint64_t placeHash(std::uint64_t place) {
    const std::uint64_t mixed = (place ^ place >> 32) * 0x9e3779b97f4a7c15;
    return mixed ^ mixed >> 29;
}

// Hash tables from place to sums, one for each worker and portion: so that in the end, when those of all workers are
// brought together, each portion is one thread's.
template <class Sums>
class ScatteredPlaces {
  public:
    static constexpr unsigned Portions = 64;

    explicit ScatteredPlaces(unsigned workers) : tables_(std::size_t{workers} * Portions) {}

    Sums& at(unsigned worker, std::uint64_t place) {
        const std::uint64_t hash = placeHash(place);
        return tables_[worker * std::size_t{Portions} + (hash >> PortionShift)].at(place, hash);
    }

    // Calls use(place, sums, portion, worker) for each place that was touched, on all cores. A place always lies in the
    // same portion. The tables are empty afterwards.
    template <class Use>
    void take(Use use) {
        platform::WorkPool::shared().run(Portions, [&](std::size_t portion, unsigned worker) {
            Table whole;
            for (std::size_t i = portion; i < tables_.size(); i += Portions) {
                if (tables_[i].size > whole.size) std::swap(tables_[i], whole);
                for (const Entry& entry : tables_[i].entries)
                    if (entry.place != Nowhere) whole.at(entry.place, placeHash(entry.place)).merge(entry.sums);
                tables_[i] = {};
            }
            for (const Entry& entry : whole.entries)
                if (entry.place != Nowhere) use(entry.place, entry.sums, portion, worker);
        });
    }

  private:
    static constexpr unsigned PortionShift = 58;
    static constexpr std::uint64_t Nowhere = ~std::uint64_t{0};

    struct Entry {
        std::uint64_t place = Nowhere;
        Sums sums;
    };
    struct Table {
        std::vector<Entry> entries;  // a power of 2, at most half of them used
        std::size_t size = 0;

        Sums& at(std::uint64_t place, std::uint64_t hash) {
            if (2 * size >= entries.size()) grow();
            Entry& entry = find(place, hash);
            if (entry.place == Nowhere) {
                entry.place = place;
                ++size;
            }
            return entry.sums;
        }
        Entry& find(std::uint64_t place, std::uint64_t hash) {
            const std::size_t mask = entries.size() - 1;
            std::size_t at = hash & mask;
            while (entries[at].place != place && entries[at].place != Nowhere) at = (at + 1) & mask;
            return entries[at];
        }
        void grow() {
            std::vector<Entry> before(std::max<std::size_t>(entries.size() * 2, 16));
            before.swap(entries);
            for (const Entry& entry : before)
                if (entry.place != Nowhere) find(entry.place, placeHash(entry.place)) = entry;
        }
    };
    std::vector<Table> tables_;
};

}  // namespace local
