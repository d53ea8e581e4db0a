/*
 * Merges sorted records into cells through up to three nested groups, each with its own buffer. A
 * record is compared with the first group's record; where they part decides how far finished
 * groups are passed on, each into the next and the last into the output. Averages are kept as sums
 * of value times weight while a group is open and divided when it closes. The input must be sorted
 * by its words, since only neighbours are compared, and finish has to follow the last record to
 * bring out the last cell.
 */
#include "builder/engine/build/cellmerger.h"

#include <algorithm>

namespace engine {
namespace {

// After the last step this gives NewCell, which ends the loop in passOn.
MergeStep after(MergeStep step) {
    return static_cast<MergeStep>(static_cast<int>(step) + 1);
}

// A weight without a value weighs nothing.
double weightOf(const RecordView& record, int weight) {
    if (weight < 0) return 1;
    const double value = record.value(static_cast<std::size_t>(weight));
    return std::isnan(value) ? 0 : value;
}

// The sum as a whole number of this size keeps it.
double wrapped(double sum, double limit) {
    // With a limit of 32768 the range is 65536: a sum of 40000 becomes -25536, and 32768 becomes
    // -32768.
    const double range = 2 * limit;
    return sum - range * std::floor((sum + limit) / range);
}

// Takes another value of a group in, but for averages. True when a whole number became too large.
bool fold(double& value, double other, const MeasureRule& rule, MergeStep step) {
    const MergeWay way = rule.ways[static_cast<std::size_t>(step)];
    // Only between periods can a missing value stand: unless the rule ignores it, First keeps a
    // missing first period and Last takes a missing last one.
    const bool passesMissing = step != MergeStep::Periods || rule.ignoreMissing;
    switch (way) {
        case MergeWay::Average:
            return false;
        case MergeWay::First:
            if (std::isnan(value) && passesMissing) value = other;
            return false;
        case MergeWay::Last:
            if (!std::isnan(other) || !passesMissing) value = other;
            return false;
        default:
            break;
    }
    if (std::isnan(other)) return false;
    if (std::isnan(value)) {
        value = other;
    } else if (way == MergeWay::Minimum) {
        value = std::min(value, other);
    } else if (way == MergeWay::Maximum) {
        value = std::max(value, other);
    } else {
        value += other;
        // The range is half open: the limit itself is too large, its negative still fits.
        const bool isTooLarge = rule.limit != 0 && (value >= rule.limit || value < -rule.limit);
        if (isTooLarge) value = wrapped(value, rule.limit);
        return isTooLarge;
    }
    return false;
}

}  // namespace

CellMerger::CellMerger(const RecordLayout& layout, const MergeRules& rules)
    : layout_(layout), rules_(rules), overflows_(rules.measures.size()) {
    constexpr auto Duplicates = static_cast<std::size_t>(MergeStep::Duplicates);
    constexpr auto Rows = static_cast<std::size_t>(MergeStep::Rows);
    for (std::size_t i = 0; i < rules.measures.size(); ++i) {
        const MeasureRule& rule = rules.measures[i];
        // Duplicates need a group of their own only if some measure treats them differently from
        // other rows. Otherwise they join as rows, and the first step is Rows.
        if (rule.ways[Duplicates] != rule.ways[Rows] || rule.weights[Duplicates] != rule.weights[Rows])
            needed_[Duplicates] = true;
    }
    needed_[static_cast<std::size_t>(MergeStep::Periods)] = layout.time > 0;
    first_ = needed_[Duplicates] ? MergeStep::Duplicates : MergeStep::Rows;
    for (Group& group : groups_) {
        group.record.resize(layout.size());
        group.weights.resize(rules.measures.size());
    }
}

MergeStep CellMerger::stepOf(const std::byte* next) const {
    // The first group still has the words of its first record, as join changes only values after
    // the copy.
    const std::byte* const last = groups_[static_cast<std::size_t>(first_)].record.data();
    const auto same = [&](std::size_t from, std::size_t words) {
        constexpr std::size_t Word = sizeof(std::uint32_t);
        return words == 0 || std::memcmp(last + from * Word, next + from * Word, words * Word) == 0;
    };
    // The words are compared in the order cell, time, own, so the first difference names the
    // outermost group that goes on.
    if (!rules_.merges || !same(0, layout_.cell)) return NewCell;
    if (!same(layout_.cell, layout_.time)) return MergeStep::Periods;
    return same(layout_.cell + layout_.time, layout_.own) ? first_ : MergeStep::Rows;
}

void CellMerger::join(Group& group, MergeStep step, const std::byte* next) {
    // The first record is only copied. A group that gets no second one stays closed, and its
    // averages pass through without being multiplied or divided.
    if (!group.used) {
        std::memcpy(group.record.data(), next, layout_.size());
        group.used = true;
        group.open = false;
        return;
    }
    const RecordView into(group.record.data(), layout_);
    const RecordView from(const_cast<std::byte*>(next), layout_);
    const auto way = static_cast<std::size_t>(step);
    if (!group.open) {
        group.open = true;
        // All weights are read before any average is multiplied, because a weight may itself be
        // such a value of this record.
        for (std::size_t i = 0; i < rules_.measures.size(); ++i)
            group.weights[i] = std::isnan(into.value(i)) ? 0 : weightOf(into, rules_.measures[i].weights[way]);
        for (std::size_t i = 0; i < rules_.measures.size(); ++i)
            if (rules_.measures[i].ways[way] == MergeWay::Average) into.value(i) *= group.weights[i];
    }
    // Weights are other values of the record, so averages come first.
    for (std::size_t i = 0; i < rules_.measures.size(); ++i) {
        const MeasureRule& rule = rules_.measures[i];
        if (rule.ways[way] != MergeWay::Average || std::isnan(from.value(i))) continue;
        const double weight = weightOf(from, rule.weights[way]);
        // Value 10 with weight 2 and value 20 with weight 3 make 20 + 60 = 80 and weights of 5,
        // from which close gets 16. Records without the value add no weight.
        into.value(i) = (std::isnan(into.value(i)) ? 0 : into.value(i)) + from.value(i) * weight;
        group.weights[i] += weight;
    }
    for (std::size_t i = 0; i < rules_.measures.size(); ++i)
        if (fold(into.value(i), from.value(i), rules_.measures[i], step)) ++overflows_[i];
}

// Divides the averages of a group.
void CellMerger::close(Group& group, MergeStep step) {
    if (!group.open) return;
    group.open = false;
    const RecordView record(group.record.data(), layout_);
    for (std::size_t i = 0; i < rules_.measures.size(); ++i) {
        if (rules_.measures[i].ways[static_cast<std::size_t>(step)] != MergeWay::Average) continue;
        double& value = record.value(i);
        if (std::isnan(value)) continue;
        if (group.weights[i] != 0) {
            value /= group.weights[i];
        } else if (!rules_.ofCells) {
            // Without weights there is no average, so the value goes missing and is counted. For
            // records that are cells already the undivided sum stays.
            ++overflows_[i];
            value = NoValue;
        }
    }
}

// Closes the groups below `upTo` and puts each into the next one; above the last one, into the cube.
void CellMerger::passOn(MergeStep upTo, Records& cells) {
    std::byte* last = nullptr;
    for (MergeStep step = first_; static_cast<std::size_t>(step) < MergeSteps; step = after(step)) {
        if (!needed_[static_cast<std::size_t>(step)]) continue;
        Group& group = groups_[static_cast<std::size_t>(step)];
        // `last` points into the buffer of the group before. It is marked unused but not
        // overwritten until the next record joins, so it can be copied from here.
        if (last) join(group, step, last);
        // Stops with the group that the next record still belongs to. For Rows after Duplicates,
        // the duplicates are closed and joined into the rows, which stay open. If `upTo` is the
        // first step, nothing is closed.
        if (step == upTo || !group.used) return;
        close(group, step);
        group.used = false;
        last = group.record.data();
    }
    cells.insert(cells.end(), last, last + layout_.size());
}

void CellMerger::add(const std::byte* record, Records& cells) {
    Group& first = groups_[static_cast<std::size_t>(first_)];
    // Passing on has to come before join, which would otherwise mix the new record into a group
    // that is already complete.
    if (first.used) passOn(stepOf(record), cells);
    join(first, first_, record);
}

void CellMerger::finish(Records& cells) {
    // Leaves all groups unused, so a second call adds nothing and another cell may follow.
    if (groups_[static_cast<std::size_t>(first_)].used) passOn(NewCell, cells);
}

}  // namespace engine
