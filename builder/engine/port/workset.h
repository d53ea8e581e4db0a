// The records of one cube on their way from source rows to cells.
//
// A record says where a value lies, in words of 32 bits, and what it is:
//
//     cell: one category for each dimension | time: the row's own period | own: its other categories | values: doubles
//
// Time and own words are there only for dimensions that the cube shows through a view of its own: there several
// categories of the source may lie in one cell. A missing value is no number.
#pragma once

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "builder/engine/port/categorynumbers.h"
#include "builder/engine/port/recordsort.h"

namespace engine {

inline constexpr double NoValue = std::numeric_limits<double>::quiet_NaN();

struct RecordLayout {
    std::size_t cell = 0, time = 0, own = 0;  // words
    std::size_t values = 0;

    std::size_t words() const { return cell + time + own; }
    std::size_t valuesAt() const { return (words() + 1) / 2 * sizeof(double); }
    std::size_t size() const { return valuesAt() + values * sizeof(double); }
};

class RecordView {
  public:
    RecordView(std::byte* record, const RecordLayout& layout)
        : words_(reinterpret_cast<std::uint32_t*>(record)),
          values_(reinterpret_cast<double*>(record + layout.valuesAt())) {}
    std::uint32_t& word(std::size_t number) const { return words_[number]; }
    double& value(std::size_t number) const { return values_[number]; }

  private:
    std::uint32_t* words_;
    double* values_;
};

class WorkSet {
  public:
    explicit WorkSet(RecordLayout layout) : layout_(layout) {}

    const RecordLayout& layout() const { return layout_; }
    std::size_t size() const { return count_; }

    // Room for more records behind the last one, to be filled by the caller; good until the next call.
    std::byte* add(std::size_t count);
    // Gives the last records back.
    void drop(std::size_t count) { count_ -= count; }

    // Puts the records in the order of their words, behind `leading` if there is one; equal ones stay in the order in
    // which they came.
    void sort(const LeadingKey& leading = {});
    // The records one after the other, in their order; null behind the last. Good until the next call.
    std::byte* next();
    void rewind() { at_ = 0, ready_ = readyEnd_ = 0; }
    void clear();
    // Calls visit(record) for the records as they came, or for one of so many equal pieces of them.
    template <class Visit>
    void forEach(Visit&& visit, std::size_t piece = 0, std::size_t pieces = 1) const {
        for (std::size_t i = count_ * piece / pieces, end = count_ * (piece + 1) / pieces; i < end; ++i)
            visit(RecordView(records_.get() + i * layout_.size(), layout_));
    }

  private:
    struct Free {
        void operator()(std::byte* memory) const { std::free(memory); }
    };
    void gather();

    RecordLayout layout_;
    std::unique_ptr<std::byte, Free> records_;
    std::size_t count_ = 0, capacity_ = 0;
    std::vector<std::uint32_t> order_;  // empty: as they came
    std::size_t at_ = 0;
    std::vector<std::byte> block_;  // the next records in their order
    std::size_t ready_ = 0, readyEnd_ = 0;
};

}  // namespace engine
