// The records of one cube on their way from source rows to cells.
//
// A record says where a value lies, in words of 32 bits, and what it is:
//
//     cell: one category for each dimension | time: the row's own period | own: its other categories | values: doubles
//
// Own words are there only for dimensions that the cube shows through a view of its own: there several categories of
// the source may lie in one cell. So are time words, and where measures are rolled up along time in a way of their own.
// A missing value is no number.
#pragma once

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "builder/engine/build/categorynumbers.h"
#include "builder/engine/build/recordsort.h"
#include "builder/engine/build/workfiles.h"

namespace engine {

inline constexpr double NoValue = std::numeric_limits<double>::quiet_NaN();

struct RecordLayout {
    std::size_t cell = 0, time = 0, own = 0;  // words
    std::size_t values = 0;

    std::size_t words() const { return cell + time + own; }
    std::size_t valuesAt() const { return (words() + 1) / 2 * sizeof(double); }
    std::size_t size() const { return valuesAt() + values * sizeof(double); }
};

// Records one behind the other.
using Records = std::vector<std::byte>;

class RecordView {
  public:
    RecordView(std::byte* record, const RecordLayout& layout)
        : words_(reinterpret_cast<std::uint32_t*>(record)),
          values_(reinterpret_cast<double*>(record + layout.valuesAt())) {}
    std::uint32_t& word(std::size_t number) const { return words_[number]; }
    template <class Number>
    double& value(Number number) const {
        return values_[static_cast<std::size_t>(number)];
    }

  private:
    std::uint32_t* words_;
    double* values_;
};

// What a build uses for its records before it writes them to files; tests make it small.
std::size_t& recordMemory();

// Where a set's parts go, and how much memory it may use.
struct WorkRoom {
    WorkDirectories* directories = nullptr;  // none: all stays in memory
    std::string name{};
    std::size_t memory = recordMemory();
};

// Records are kept in memory. What exceeds the set's share goes to files, sorted part by part.
//
// A failure of the files stays with the set: it then takes and gives no more records.
class WorkSet {
  public:
    explicit WorkSet(RecordLayout layout, WorkRoom room = {}) : layout_(layout), room_(std::move(room)) {}
    ~WorkSet() { clear(); }
    WorkSet(const WorkSet&) = delete;
    WorkSet& operator=(const WorkSet&) = delete;

    const RecordLayout& layout() const { return layout_; }
    const WorkRoom& room() const { return room_; }
    std::size_t size() const { return inParts_ + count_; }
    Outcome error() const { return error_; }

    // Room for more records behind the last one, to be filled by the caller; good until the next call.
    std::byte* add(std::size_t count);
    // Gives the last records back.
    void drop(std::size_t count) { count_ -= count; }

    // Puts the records in the order of their words, behind `leading` if there is one; equal ones stay in the order in
    // which they came.
    void sort(const LeadingKey& leading = {});
    // The records one after the other, in their order; null behind the last. Good until the next call.
    std::byte* next();
    // Many at once, one behind the other; none behind the last.
    std::span<const std::byte> nextBlock();
    // Where reading stands, to go on from there later; {} is before the first record.
    using Bookmark = std::vector<std::size_t>;  // records read of each part, or of those in memory
    Bookmark tell() const;
    void seek(const Bookmark& place = {});
    void clear();
    // Leaves all records in files. A set of the same name and layout can take them up again, and more can be added.
    Outcome close();
    Outcome reopen();
    // Calls change(record) for each record, to write into it.
    using Change = std::function<void(const RecordView& record)>;
    void change(const Change& change);
    // Takes over what another set of the same layout holds.
    void swap(WorkSet& other);

    // Calls visit(record) for the records in any order, or for one of so many pieces of them.
    template <class Visit>
    void forEach(Visit&& visit, std::size_t piece = 0, std::size_t pieces = 1) const {
        for (std::size_t i = count_ * piece / pieces, end = count_ * (piece + 1) / pieces; i < end; ++i)
            visit(RecordView(records_.get() + i * layout_.size(), layout_));
        std::vector<std::byte> block;
        for (std::size_t part = piece; part < parts_.size(); part += pieces) {
            WorkPartReader reader;
            std::size_t got = 0;
            block.resize(BlockRecords * layout_.size());
            if (reader.open(parts_[part], format_) != MessageId::None) return;
            while (reader.read(block.data(), block.size(), got) == MessageId::None && got > 0)
                for (std::size_t at = 0; at < got; at += layout_.size()) visit(RecordView(&block[at], layout_));
        }
    }

  private:
    static constexpr std::size_t BlockRecords = 1 << 16;
    struct Free {
        void operator()(std::byte* memory) const { std::free(memory); }
    };
    struct Source {  // of a merge: a part, or the records in memory as the last one
        std::unique_ptr<WorkPartReader> part;
        std::vector<std::byte> block;
        std::size_t at = 0, end = 0;
        std::size_t given = 0;  // records
    };

    void changeInMemory(const Change& change);
    void openParts();
    void flush();
    void sortPart(const std::string& path, const Change& change = {});
    void writePart(const std::string& path);
    void gather();
    std::byte* nextInMemory();
    std::byte* current(Source& source);
    bool comesBefore(const std::byte* a, const std::byte* b) const;
    std::byte* nextOfParts();

    RecordLayout layout_;
    WorkRoom room_;
    Outcome error_ = MessageId::None;
    std::unique_ptr<std::byte, Free> records_;
    std::size_t count_ = 0, capacity_ = 0;
    std::vector<std::uint32_t> order_;  // empty: as they came
    std::size_t at_ = 0;
    std::vector<std::byte> block_;  // the next records in their order
    std::size_t ready_ = 0, readyEnd_ = 0;

    std::vector<std::string> parts_;
    WorkFormat format_;
    std::size_t inParts_ = 0;
    LeadingKey leading_;
    std::vector<Source> sources_;
    std::size_t last_ = 0;  // the source that gave the last record
};

}  // namespace engine
