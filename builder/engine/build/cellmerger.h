// Makes one record of those that lie in the same cell. Many records are merged on all cores: cellblocks.h.
//
// Sorted records come in groups within groups: equal in all words (duplicates), of one period, of one cell. Each group
// is merged by the rollup that its measures have for it, and its averages are divided, before it goes into the next.
#pragma once

#include <array>
#include <vector>

#include "builder/engine/build/workset.h"

namespace engine {

enum class MergeWay : std::uint8_t { Add, Minimum, Maximum, Average, First, Last };
enum class MergeStep { Duplicates, Rows, Periods };
inline constexpr std::size_t MergeSteps = 3;

struct MeasureRule {
    std::array<MergeWay, MergeSteps> ways{MergeWay::Add, MergeWay::Add, MergeWay::Add};
    std::array<int, MergeSteps> weights{-1, -1, -1};  // values that weight its averages; none: each record counts once
    double limit = 0;                                 // of whole numbers: a sum beyond it wraps and is counted; 0: none
    bool ignoreMissing = false;                       // of a period: the one before counts
};
struct MergeRules {
    std::vector<MeasureRule> measures;  // by value
    bool merges = true;                 // else each record is a cell of its own
    bool ofCells = false;               // the records are cells already: weights of zero stay for the cube to tell
};

class CellMerger {
  public:
    CellMerger(const RecordLayout& layout, const MergeRules& rules);

    // Takes the next of sorted records. Adds each cell that is whole by then to others, one behind the other.
    void add(const std::byte* record, Records& cells);
    // After the last record, or before one of another cell that somebody else takes.
    void finish(Records& cells);

    // How often a measure's sum wrapped or its weights were zero, by value.
    const std::vector<std::uint32_t>& overflows() const { return overflows_; }

  private:
    struct Group {
        std::vector<std::byte> record;
        std::vector<double> weights;  // of averages that are open: sums of weights
        bool used = false, open = false;
    };

    // The step at which the next record joins the last one; NewCell when it doesn't. (An optional, which is written in
    // pieces and read as a whole, cost more than all the rest of a row.)
    static constexpr auto NewCell = static_cast<MergeStep>(MergeSteps);
    MergeStep stepOf(const std::byte* next) const;
    void join(Group& group, MergeStep step, const std::byte* next);
    void close(Group& group, MergeStep step);
    void passOn(MergeStep upTo, Records& cells);

    RecordLayout layout_;
    const MergeRules& rules_;
    std::array<bool, MergeSteps> needed_{false, true, false};
    MergeStep first_;
    std::array<Group, MergeSteps> groups_;
    std::vector<std::uint32_t> overflows_;
};

}  // namespace engine
