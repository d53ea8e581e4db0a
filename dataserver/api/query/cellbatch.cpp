/*
 * Collects cells, asks the driver for them in the largest portions it can take, and gives back one
 * value for each add(). Adding resolves dynamic categories and rollup groups, so a value becomes
 * one cell, several cells to be folded, or just a state. The cells lie end to end in ids_, with
 * ends_ marking where each stops, and valueOf_, folds_ and states_ lead back to the values.
 * compute() tries blocks by VQuery, then a program by XQuery, then single queries.
 */
#include "dataserver/api/query/cellbatch.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <numeric>

#include "dataserver/api/qmds.h"
#include "dataserver/api/query/dynamiccategories.h"
#include "dataserver/api/query/rollupgroups.h"

namespace qmds::api {

namespace {

constexpr std::uint32_t NoValue = 0xFFFFFFFF;  // of cells that only make a part of one
constexpr std::size_t MostAlternatives = 1'000'000;

bool isPlain(const DomainPart& part) {
    return part.opcode == Opcode::Domain && part.id != 0 && !DynamicCategories::isDynamic(part.id);
}

// Kinds whose totals can be added up again.
std::optional<RollupKind> combinable(std::uint16_t kind) {
    // Relies on the order of the enum. Kinds outside this range give nothing, and a fold of theirs
    // ends as Error.
    const auto rollup = static_cast<RollupKind>(kind);
    return rollup >= RollupKind::Sum && rollup <= RollupKind::All ? std::optional(rollup) : std::nullopt;
}

}  // namespace

// ---- Taking cells

void CellBatch::add(std::span<const DomainPart> domain, std::span<const QmdsId> member) {
    if (std::all_of(domain.begin(), domain.end(), isPlain) &&
        std::none_of(member.begin(), member.end(), DynamicCategories::isDynamic)) {
        for (const DomainPart& part : domain) ids_.push_back(part.id);
        ids_.insert(ids_.end(), member.begin(), member.end());
        ends_.push_back(static_cast<std::uint32_t>(ids_.size()));
        valueOf_.push_back(values_);
    } else if (const auto added = addResolved(domain, member); !added) {
        // add() returns nothing, so the failure waits here until compute(). The value is counted
        // all the same, which keeps the numbers of later ones right.
        taken_ = added;
    }
    ++values_;
}

// Turns one value into cells. Ids that hold for the whole value gather in `fixed`; groups give
// lists of alternatives, and each cell takes one id from each list. Lists of 2 and 3 ids make 6
// cells, to be folded into one value.
Result<> CellBatch::addResolved(std::span<const DomainPart> domain, std::span<const QmdsId> member) {
    std::vector<QmdsId> fixed;
    Lists alternatives;
    State state = State::Number;
    for (std::size_t i = 0; i < domain.size(); ++i) {
        if (domain[i].opcode == Opcode::Domain) {
            TRY(resolveDynamic(domain[i].id, fixed, state));
            continue;
        }
        const std::size_t begin = i;
        while (i < domain.size() && domain[i].opcode == Opcode::RollupGroup) ++i;
        TRY(resolveGroup(domain.subspan(begin, i - begin), alternatives, state));
        // An EndRollupGroup is passed over by the loop's own step. Without one, the part that
        // ended the group is still to be handled, so the step is taken back.
        if (i < domain.size() && domain[i].opcode != Opcode::EndRollupGroup) --i;
    }
    for (const QmdsId id : member) TRY(resolveDynamic(id, fixed, state));
    if (state != State::Number) {
        states_.emplace_back(values_, state);
        return {};
    }

    std::size_t cells = 1;
    for (const auto& list : alternatives) {
        cells *= list.size();
        // Checked after each factor, so the product is refused long before it could overflow.
        if (cells > MostAlternatives) return fail(Error::OutOfMemory);
    }
    const auto first = static_cast<std::uint32_t>(ends_.size());
    for (std::size_t i = 0; i < cells; ++i) {
        ids_.insert(ids_.end(), fixed.begin(), fixed.end());
        // The first list varies fastest. With lists of 2 and 3 ids, i = 3 takes place 3 % 2 = 1
        // from the first and 3 / 2 = 1 from the second.
        std::size_t rest = i;
        for (const auto& list : alternatives) {
            ids_.push_back(list[rest % list.size()]);
            rest /= list.size();
        }
        ends_.push_back(static_cast<std::uint32_t>(ids_.size()));
        valueOf_.push_back(cells == 1 ? values_ : NoValue);
    }
    if (cells != 1) folds_.push_back({values_, first, static_cast<std::uint32_t>(cells), rollupOf(fixed)});
    return {};
}

// Id 0 is dropped, an ordinary id stays, and a dynamic one gives way to the ids of its coordinate.
// The state can only rise here.
Result<> CellBatch::resolveDynamic(QmdsId id, std::vector<QmdsId>& ids, State& state) const {
    if (id == 0) return {};
    const auto* dynamic = DynamicCategories::of(run_.connection);
    if (dynamic == nullptr || !DynamicCategories::isDynamic(id)) {
        ids.push_back(id);
        return {};
    }
    const auto found = TRY(dynamic->coordinate(id));
    state = std::max(state, found.state);
    ids.insert(ids.end(), found.ids.begin(), found.ids.end());
    return {};
}

Result<> CellBatch::resolveGroup(std::span<const DomainPart> group, Lists& alternatives, State& state) {
    std::vector<QmdsId> members;
    const auto* dynamic = DynamicCategories::of(run_.connection);
    for (const DomainPart& part : group) {
        if (dynamic != nullptr && DynamicCategories::isDynamic(part.id)) {
            const auto inner = dynamic->members(part.id);
            members.insert(members.end(), inner.begin(), inner.end());
        } else if (part.id != 0) {
            members.push_back(part.id);
        }
    }
    if (members.empty()) {
        // A group that names something but comes to no members makes the value Missing; one
        // without parts has no effect.
        if (!group.empty()) state = std::max(state, State::Missing);
        return {};
    }
    const auto converted = TRY(run_.connection.state<RollupGroups>().convert(members));
    switch (converted->form) {
        case RollupGroups::Form::Category:
            // Lists of one id: they narrow the cells without multiplying them.
            for (const QmdsId id : converted->ids) alternatives.push_back({id});
            break;
        case RollupGroups::Form::Members: {
            // One list for each dimension.
            std::vector<std::pair<QmdsId, std::size_t>> lists;
            // Ids of one dimension are alternatives, and dimensions are combined. `lists` keeps
            // indices into `alternatives`, because references would break when it grows.
            for (const QmdsId id : converted->ids) {
                const auto record = TRY(run_.tree.record(id));
                const QmdsId dimension = record->dimension;
                auto list =
                    std::find_if(lists.begin(), lists.end(), [&](const auto& each) { return each.first == dimension; });
                if (list == lists.end()) {
                    list = lists.insert(list, {dimension, alternatives.size()});
                    alternatives.emplace_back();
                }
                alternatives[list->second].push_back(id);
            }
            break;
        }
        case RollupGroups::Form::Refused:
            state = State::Error;
    }
    return {};
}

// The rollup of the measure among these ids, else of the query context's.
std::optional<RollupKind> CellBatch::rollupOf(std::span<const QmdsId> ids) const {
    // The value's own ids go before the context. The first measure found decides, even if its kind
    // can't be combined.
    for (const auto list : {ids, std::span<const QmdsId>(run_.connection.queryContext)})
        for (const QmdsId id : list) {
            QmdsMeasure measure;
            if (qmdsGetMeasure(run_.connection.number, id, &measure) == StatusOk) return combinable(measure.rollup);
        }
    return std::nullopt;
}

// ---- Asking for them

Result<> CellBatch::compute(std::span<QmdsValue> values) {
    assert(values.size() == size());
    TRY(taken_);
    if (const auto* dynamic = DynamicCategories::of(run_.connection))
        if (dynamic->contextState() != State::Number) {
            std::fill(values.begin(), values.end(), QmdsValue::absent(dynamic->contextState()));
            return {};
        }
    // Here cells and values agree in number and order, so the answers can go straight into
    // `values`.
    if (folds_.empty() && states_.empty()) return computeCells(values);

    std::vector<QmdsValue> cells(ends_.size());
    TRY(computeCells(cells));
    // For a plain value, a group of 3 alternatives and a plain value, valueOf_ holds 0, three
    // times NoValue, and 2; the fold for value 1 covers cells 1 to 3.
    for (std::size_t i = 0; i < cells.size(); ++i)
        if (valueOf_[i] != NoValue) values[valueOf_[i]] = cells[i];
    for (const auto& [value, state] : states_) values[value] = QmdsValue::absent(state);
    for (const Fold& fold : folds_) {
        Summary summary(fold.kind.value_or(RollupKind::Sum));
        for (std::uint32_t i = 0; i < fold.count; ++i) summary.add(cells[fold.first + i]);
        values[fold.value] = fold.kind ? summary.value() : QmdsValue::absent(State::Error);
    }
    return {};
}

Result<> CellBatch::computeCells(std::span<QmdsValue> values) {
    if (values.empty()) return {};
    // Starts as the order of adding. askInBlocks() may sort it before giving up, which does no
    // harm: askAsProgram() doesn't use it, and askSingly() writes by cell number. An empty answer
    // means that the next way is tried.
    order_.resize(ends_.size());
    std::iota(order_.begin(), order_.end(), 0u);
    TRY(run_.goOn());
    if (const auto answer = askInBlocks(values)) return *answer;
    if (const auto answer = askAsProgram(values)) return *answer;
    return askSingly(order_, values);
}

// Writes one program for each cell: Domain and the id's bytes for each coordinate, then Query and
// End. They follow the order of adding, so the answers land in their places directly.
std::optional<Result<>> CellBatch::askAsProgram(std::span<QmdsValue> values) {
    if (run_.connection.driver->query.XQuery == nullptr) return std::nullopt;
    std::vector<std::uint8_t> program;
    for (std::size_t i = 0; i < ends_.size(); ++i) {
        for (const QmdsId id : cell(i)) {
            program.push_back(static_cast<std::uint8_t>(Opcode::Domain));
            program.resize(program.size() + sizeof id);
            std::memcpy(&program[program.size() - sizeof id], &id, sizeof id);
        }
        program.push_back(static_cast<std::uint8_t>(Opcode::Query));
        program.push_back(static_cast<std::uint8_t>(Opcode::End));
    }
    constexpr std::uint16_t unordered = 0;
    const auto answer =
        run_.connection.offer(&QmdsDriverOps::XQuery, nullptr, program.data(), static_cast<std::uint32_t>(ends_.size()),
                              unordered, values.data(), nullptr, nullptr, run_.cancel);
    if (!answer) return std::nullopt;
    if (*answer != StatusOk) return fail(run_.driverFailure());
    return Result<>();
}

Result<> CellBatch::askSingly(std::span<const std::uint32_t> cells, std::span<QmdsValue> values) {
    std::vector<std::uint32_t> failed;
    std::vector<QmdsId> ids;
    Result<> result;
    for (const std::uint32_t index : cells) {
        result = run_.goOn();
        if (!result) break;
        const auto coordinates = cell(index);
        ids.assign(coordinates.begin(), coordinates.end());
        ids.push_back(0);
        if (run_.connection.ask(&QmdsDriverOps::Query, ids.data(), &values[index]) != StatusOk) failed.push_back(index);
    }
    // Also after an interruption: the driver may still hold the addresses.
    if (run_.connection.ask(&QmdsDriverOps::FlushQueries) != StatusOk && result) result = fail(run_.driverFailure());
    // Marked after the flush, so that a late write by the driver can't cover the Error.
    for (const std::uint32_t index : failed) values[index] = QmdsValue::absent(State::Error);
    return result;
}

std::optional<Result<>> CellBatch::askInBlocks(std::span<QmdsValue> values) {
    if (run_.connection.driver->query.VQuery == nullptr) return std::nullopt;
    constexpr std::size_t few = 8;
    auto blocks = findBlocks();
    // A few blocks are taken as they are. With more than 8, the cells are sorted, longer ones
    // first and then by ids, and the blocks are searched anew.
    const bool reordered = blocks.size() > few;
    if (reordered) {
        // Cells of one kind may stand apart.
        std::sort(order_.begin(), order_.end(), [&](std::uint32_t a, std::uint32_t b) {
            const auto left = cell(a), right = cell(b);
            if (left.size() != right.size()) return left.size() > right.size();
            return std::lexicographical_compare(left.begin(), left.end(), right.begin(), right.end());
        });
        blocks = findBlocks();
    }
    std::vector<QmdsValue> answers;
    for (const Block& block : blocks) {
        TRY(run_.goOn());
        const auto cells = std::span(order_).subspan(block.first, block.count);
        Lists lists = listsOf(block);
        // Such a block is asked cell by cell, and the others still go to VQuery. The lists may
        // have been shortened by then, so `cells` is used instead.
        if (lists.empty() || !leaveOutUpper(lists)) {
            TRY(askSingly(cells, values));
            continue;
        }
        std::vector<const QmdsId*> pointers;
        for (auto& list : lists) {
            // The closing 0 goes in before data() is taken, since push_back may move the list.
            list.push_back(0);
            pointers.push_back(list.data());
        }
        pointers.push_back(nullptr);
        // Unsorted, a block's cells are neighbours in `values`, and the driver can write there.
        // After sorting they are scattered, so the answers go through a buffer and are spread by
        // cell number.
        QmdsValue* target = values.data() + block.first;
        if (reordered) {
            answers.resize(block.count);
            target = answers.data();
        }
        const auto answer = run_.connection.offer(&QmdsDriverOps::VQuery, pointers.data(), target);
        if (!answer) return std::nullopt;
        if (*answer != StatusOk) return fail(run_.driverFailure());
        for (std::size_t i = 0; reordered && i < cells.size(); ++i) values[cells[i]] = answers[i];
    }
    return Result<>();
}

// ---- Finding the blocks

// Begins with single cells. Neighbours that differ in one coordinate only become one block, and so do then the blocks,
// until nothing fits together any more.
std::vector<CellBatch::Block> CellBatch::findBlocks() const {
    // Cells (1,5), (1,6), (2,5), (2,6): the first pass joins pairs along coordinate 1, the second
    // joins the pairs along coordinate 0, and the third finds nothing and ends the loop.
    std::vector<Block> blocks(order_.size());
    for (std::uint32_t i = 0; i < blocks.size(); ++i) blocks[i] = {i, 1, {}};
    while (joinNeighbours(blocks)) continue;
    return blocks;
}

// Joins each run of blocks that differ from the run's first one in the same coordinate. The vector
// is packed in place, which works because `kept` never passes `i`.
bool CellBatch::joinNeighbours(std::vector<Block>& blocks) const {
    std::size_t kept = 0;
    for (std::size_t i = 0; i < blocks.size();) {
        std::optional<std::uint32_t> position;
        std::uint32_t count = 1;
        for (; i + count < blocks.size(); ++count) {
            const auto difference = onlyDifference(blocks[i], blocks[i + count]);
            if (!difference || (position && difference != position)) break;
            position = difference;
        }
        Block joined = std::move(blocks[i]);
        if (position) {
            // The new axis goes in front, so the axes stand from slowest to fastest. listsOf() and
            // the order of the driver's answers depend on it.
            joined.axes.insert(joined.axes.begin(), {*position, count});
            joined.count *= count;
        }
        blocks[kept++] = std::move(joined);
        i += count;
    }
    const bool joinedAny = kept < blocks.size();
    blocks.resize(kept);
    return joinedAny;
}

// The coordinate in which all cells of one block differ from those of the next in the same way.
std::optional<std::uint32_t> CellBatch::onlyDifference(const Block& block, const Block& next) const {
    if (block.count != next.count || block.axes != next.axes) return std::nullopt;
    const auto varies = [&](std::uint32_t position) {
        return std::any_of(block.axes.begin(), block.axes.end(),
                           [&](const Axis& axis) { return axis.position == position; });
    };
    const auto first = ordered(block.first), nextFirst = ordered(next.first);
    if (first.size() != nextFirst.size()) return std::nullopt;
    std::uint32_t position = 0;
    while (position < first.size() && (first[position] == nextFirst[position] || varies(position))) ++position;
    if (position == first.size()) {  // the same cells again, or lists that differ
        // For (1,5) twice this settles on coordinate 0, whose list then names 1 twice. If every
        // coordinate varies already, there is none left to join along.
        position = 0;
        while (position < first.size() && varies(position)) ++position;
        if (position == first.size()) return std::nullopt;
    }
    // The first cells only suggested the position. Unless all pairs agree elsewhere, the block
    // would stand for combinations that weren't added.
    for (std::uint32_t i = 0; i < block.count; ++i) {
        const auto one = ordered(block.first + i), other = ordered(next.first + i);
        for (std::uint32_t at = 0; at < one.size(); ++at)
            if (at != position && one[at] != other[at]) return std::nullopt;
    }
    return position;
}

// Reads each axis's ids from the cells. In a block of 6 with axes of 2 and 3 the steps are 3 and
// 1: the first list comes from cells 0 and 3, the second from 0, 1 and 2. Coordinates that don't
// vary follow as lists of one, which doesn't change the order of combinations.
CellBatch::Lists CellBatch::listsOf(const Block& block) const {
    Lists lists;
    const auto first = ordered(block.first);
    std::vector<bool> varies(first.size());
    std::uint32_t step = block.count;
    for (const Axis& axis : block.axes) {
        step /= axis.count;
        auto& list = lists.emplace_back();
        for (std::uint32_t i = 0; i < axis.count; ++i) list.push_back(ordered(block.first + i * step)[axis.position]);
        varies[axis.position] = true;
    }
    for (std::size_t i = 0; i < first.size(); ++i)
        if (!varies[i]) lists.push_back({first[i]});
    return lists;
}

// Of two categories of one dimension the lower one is meant, and a block may name only that. False when the lists can't
// be told apart so simply.
bool CellBatch::leaveOutUpper(Lists& lists) {
    std::vector<std::vector<QmdsId>> dimensions(lists.size());
    for (std::size_t i = 0; i < lists.size(); ++i)
        for (const QmdsId id : lists[i]) {
            const auto record = run_.tree.record(id);
            if (!record) return false;  // the single query tells what is wrong
            auto& known = dimensions[i];
            const QmdsId dimension = (*record)->dimension;
            if (std::find(known.begin(), known.end(), dimension) == known.end()) known.push_back(dimension);
        }
    // Only a list of one id may go, because dropping it leaves the number of combinations as it
    // is. An id counts as above itself, and a failed lookup as not above.
    const auto liesAbove = [&](const std::vector<QmdsId>& upper, const std::vector<QmdsId>& lower) {
        return upper.size() == 1 && std::all_of(lower.begin(), lower.end(), [&](QmdsId id) {
                   return run_.tree.isAbove(upper[0], id).value_or(false);
               });
    };
    for (std::size_t i = 0; i < lists.size(); ++i)
        for (std::size_t j = i + 1; j < lists.size(); ++j) {
            if (std::find_first_of(dimensions[i].begin(), dimensions[i].end(), dimensions[j].begin(),
                                   dimensions[j].end()) == dimensions[i].end())
                continue;
            if (dimensions[i].size() > 1 || dimensions[j].size() > 1) return false;
            const bool firstGoes = liesAbove(lists[i], lists[j]);
            if (!firstGoes && !liesAbove(lists[j], lists[i])) return false;
            const auto gone = static_cast<std::ptrdiff_t>(firstGoes ? i : j);
            lists.erase(lists.begin() + gone);
            dimensions.erase(dimensions.begin() + gone);
            // The indices have shifted and other lists may still share a dimension, so the search
            // starts over with one list less.
            return leaveOutUpper(lists);
        }
    return true;
}

}  // namespace qmds::api
