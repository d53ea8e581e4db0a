/*
 * Merges the records of a work set into cells and hands each finished cell to a callback. merge()
 * compares a record with the one before it to find the step at which they meet; passOn() then
 * closes the groups below that step and puts each into the next, and join() adds the record to the
 * first group. Only neighbours are compared, so records of one cell have to arrive together.
 * Weighted averages whose weights can't be shared go through a group of their own, aside_, which
 * is written ahead of the rest of its cell. A false result of the callback ends the merging.
 */
#include "builder/engine/port/cellmerger.h"

#include <algorithm>

namespace engine {
namespace {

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
    // With a limit of 32768 the range is 65536: a sum of 40000 gives floor(72768 / 65536) = 1 and
    // becomes 40000 - 65536 = -25536.
    const double range = 2 * limit;
    return sum - range * std::floor((sum + limit) / range);
}

}  // namespace

CellMerger::CellMerger(const RecordLayout& layout, const MergeRules& rules)
    : layout_(layout), rules_(rules), overflows_(rules.measures.size()) {
    constexpr auto Duplicates = static_cast<std::size_t>(MergeStep::Duplicates);
    constexpr auto Rows = static_cast<std::size_t>(MergeStep::Rows);
    for (std::size_t i = 0; i < rules.measures.size(); ++i) {
        const MeasureRule& rule = rules.measures[i];
        if (rule.ways[Duplicates] != rule.ways[Rows] || rule.weights[Duplicates] != rule.weights[Rows])
            needed_[Duplicates] = true;
        if (rule.keepsApart) apart_.push_back(i);
    }
    weighing_.resize(rules.measures.size());
    for (const std::size_t i : apart_) {
        weighing_[i] = true;
        // A measure that keeps apart must have a weight for Rows, as a negative slot would index
        // outside weighing_.
        weighing_[static_cast<std::size_t>(rules.measures[i].weights[Rows])] = true;
    }
    for (std::size_t i = 0; i < rules.measures.size(); ++i)
        for (std::size_t step = 0; step < MergeSteps; ++step) {
            const int weight = rules.measures[i].weights[step];
            // An average outside the split that takes its weight from inside it would lose that
            // weight when part() blanks it, so such records can't be split.
            if (!weighing_[i] && rules.measures[i].ways[step] == MergeWay::Average && weight >= 0 &&
                weighing_[static_cast<std::size_t>(weight)])
                weighsOthers_ = true;
        }
    needed_[static_cast<std::size_t>(MergeStep::Periods)] = layout.time > 0;
    first_ = needed_[Duplicates] ? MergeStep::Duplicates : MergeStep::Rows;
    for (Group& group : groups_) {
        group.record.resize(layout.size());
        group.weights.resize(rules.measures.size());
    }
    aside_ = groups_.front();
    split_.resize(layout.size());
}

// The key words lie in three stretches, and the first that differs decides: in cell a new cell, in
// time Periods, in own Rows, in none the first step. Joins change values but not words, so the
// group's record still shows the key of the previous record. Without merging, each record is a
// cell.
std::optional<MergeStep> CellMerger::stepOf(const std::byte* next) const {
    const std::byte* const last = groups_[static_cast<std::size_t>(first_)].record.data();
    const auto same = [&](std::size_t from, std::size_t words) {
        constexpr std::size_t Word = sizeof(std::uint32_t);
        return words == 0 || std::memcmp(last + from * Word, next + from * Word, words * Word) == 0;
    };
    if (!rules_.merges || !same(0, layout_.cell)) return {};
    if (!same(layout_.cell, layout_.time)) return MergeStep::Periods;
    return same(layout_.cell + layout_.time, layout_.own) ? first_ : MergeStep::Rows;
}

// Where one record has a value and the other only its weight, their weights can't become one.
bool CellMerger::fits(const Group& group, const std::byte* next) const {
    if (!group.used) return true;
    const RecordView last(const_cast<std::byte*>(group.record.data()), layout_);
    const RecordView other(const_cast<std::byte*>(next), layout_);
    return std::ranges::none_of(apart_, [&](std::size_t i) {
        // With a value of 10 of weight 2 here and a missing value of weight 3 there, adding the
        // weights would give the 10 a weight of 5, and a total over cells would count 50 instead
        // of 20.
        const bool here = !std::isnan(last.value(i)), there = !std::isnan(other.value(i));
        const int weight = rules_.measures[i].weights[static_cast<std::size_t>(MergeStep::Rows)];
        return here != there && weightOf(here ? other : last, weight) != 0;
    });
}

// A copy of the record with nothing but its weighted averages and their weights, or with all but them.
const std::byte* CellMerger::part(const std::byte* record, bool weighing) {
    // The next call overwrites split_, so a part must be joined before another is made.
    std::memcpy(split_.data(), record, layout_.size());
    const RecordView copy(split_.data(), layout_);
    for (std::size_t i = 0; i < weighing_.size(); ++i)
        if (weighing_[i] != weighing) copy.value(i) = NoValue;
    return split_.data();
}

bool CellMerger::writeAside(const Cell& cell) {
    if (!aside_.used) return true;
    close(aside_, MergeStep::Rows);
    aside_.used = false;
    return cell(aside_.record.data());
}

void CellMerger::join(Group& group, MergeStep step, const std::byte* next) {
    // The first record is copied as it is and the group stays unopened, so close() leaves a lone
    // average untouched by multiplying and dividing.
    if (!group.used) {
        std::memcpy(group.record.data(), next, layout_.size());
        group.used = true;
        group.open = false;
        return;
    }
    const RecordView into(group.record.data(), layout_);
    const RecordView from(const_cast<std::byte*>(next), layout_);
    const auto way = static_cast<std::size_t>(step);
    // The second record opens the group: averages so far become sums of value times weight. 10 of
    // weight 2, then 20 of weight 3, make 20 + 60 = 80 over 5, which close() turns into 16. The
    // weights of `into` must be read here, before the last loop adds to them.
    if (!group.open) {
        group.open = true;
        for (std::size_t i = 0; i < rules_.measures.size(); ++i) {
            const MeasureRule& rule = rules_.measures[i];
            if (rule.ways[way] != MergeWay::Average) continue;
            group.weights[i] = std::isnan(into.value(i)) ? 0 : weightOf(into, rule.weights[way]);
            into.value(i) *= group.weights[i];
        }
    }
    const std::uint32_t period = layout_.time ? from.word(layout_.cell) : 0;
    // Weights are other values of the record, so averages come first.
    for (std::size_t i = 0; i < rules_.measures.size(); ++i) {
        const MeasureRule& rule = rules_.measures[i];
        if (rule.ways[way] != MergeWay::Average || std::isnan(from.value(i))) continue;
        const double weight = weightOf(from, rule.weights[way]);
        into.value(i) = (std::isnan(into.value(i)) ? 0 : into.value(i)) + from.value(i) * weight;
        group.weights[i] += weight;
    }
    for (std::size_t i = 0; i < rules_.measures.size(); ++i) {
        const MeasureRule& rule = rules_.measures[i];
        double& value = into.value(i);
        const double other = from.value(i);
        // Between periods a missing value counts like any other unless the measure ignores it:
        // First then keeps a missing first period, and Last takes over a missing last one. In the
        // other steps missing values are passed over.
        const bool passesMissing = step != MergeStep::Periods || rule.ignoreMissing;
        switch (rule.ways[way]) {
            case MergeWay::Average:
                break;
            case MergeWay::First:
                if (std::isnan(value) && passesMissing) value = other;
                break;
            case MergeWay::Current:
                if (period > rules_.currentPeriod) break;
                [[fallthrough]];
            case MergeWay::Last:
                if (!std::isnan(other) || !passesMissing) value = other;
                break;
            default:
                if (std::isnan(other)) break;
                if (std::isnan(value)) {
                    value = other;
                } else if (rule.ways[way] == MergeWay::Minimum) {
                    value = std::min(value, other);
                } else if (rule.ways[way] == MergeWay::Maximum) {
                    value = std::max(value, other);
                } else {
                    value += other;
                    if (rule.limit != 0 && (value >= rule.limit || value < -rule.limit)) {
                        value = wrapped(value, rule.limit);
                        ++overflows_[i];
                    }
                }
        }
    }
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
        // Weights that add up to 0 give no average: the value becomes missing and is counted with
        // the overflows.
        if (group.weights[i] != 0) {
            value /= group.weights[i];
        } else {
            ++overflows_[i];
            value = NoValue;
        }
    }
}

// Closes the groups below `upTo` and puts each into the next one; above the last one, into the cube.
bool CellMerger::passOn(MergeStep upTo, const Cell& cell) {
    std::byte* last = nullptr;
    // With every step needed, a record of another period closes Duplicates into Rows and Rows into
    // Periods, and stops there with Periods still collecting. For a new cell `upTo` matches no
    // step, so the loop runs to its end and the last record goes to the cube.
    for (MergeStep step = first_; static_cast<std::size_t>(step) < MergeSteps; step = after(step)) {
        if (!needed_[static_cast<std::size_t>(step)]) continue;
        Group& group = groups_[static_cast<std::size_t>(step)];
        if (last) join(group, step, last);
        if (step == upTo) return true;
        if (!group.used) return true;
        close(group, step);
        group.used = false;
        last = group.record.data();
    }
    return cell(last);
}

bool CellMerger::merge(WorkSet& records, const Cell& cell) {
    constexpr auto NewCell = static_cast<MergeStep>(MergeSteps);
    Group& first = groups_[static_cast<std::size_t>(first_)];
    while (const std::byte* next = records.next()) {
        if (first.used) {
            std::optional<MergeStep> step = stepOf(next);
            if (step && !std::ranges::all_of(groups_, [&](const Group& group) { return fits(group, next); })) {
                if (weighsOthers_) {
                    step.reset();
                } else {
                    // Only the weights need a cell of their own: all other values are merged as if there were none.
                    const std::byte* const weighing = part(next, true);
                    if (!fits(aside_, weighing) && !writeAside(cell)) return false;
                    join(aside_, MergeStep::Rows, weighing);
                    next = part(next, false);
                }
            }
            if (!step && !writeAside(cell)) return false;
            if (!passOn(step.value_or(NewCell), cell)) return false;
        }
        join(first, first_, next);
    }
    // Without records nothing is written. Otherwise what the groups still hold is passed on as if
    // a new cell followed.
    return !first.used || (writeAside(cell) && passOn(NewCell, cell));
}

}  // namespace engine
