// Cells that a program computes from other cells.
#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/dispatcher.h"
#include "dataserver/util/arithmetic.h"

namespace local {
namespace {

using qmds::Number;
using qmds::RollupKind;
using qmds::State;

// As far as calculations may need one another in one go; see Dispatcher::compute().
constexpr std::size_t DeepestCalculation = 200;

// Names a calculated cell: what it is calculated by, its measure and its coordinates.
std::vector<std::uint32_t> keyOf(std::uint32_t object, const CellRequest& request) {
    // The first three places are fixed and tell object, measure and currency; the coordinates
    // follow.
    std::vector<std::uint32_t> key{object, static_cast<std::uint32_t>(request.measure), request.currency};
    for (const Coordinate& one : request.coordinates) {
        key.push_back(one.id());
        if (one.ownRows) key.push_back(0);
    }
    // Sorted, so that the order of the coordinates doesn't matter: 30, 20 and 20, 30 name the same
    // cell. The three in front must stay where they are.
    std::sort(key.begin() + 3, key.end());
    return key;
}

}  // namespace

// Calculations may need one another without limit, such as running totals over years of days, but the stack has one.
// So a calculation that lies too deep is computed for itself first. Then the cell is begun anew and finds its value.
Result<Number> Dispatcher::compute(const CellRequest& request, RowSource& rows) {
    // The known values hold for one call only, but through all rounds of the loop below: they are
    // how a round gets further than the one before.
    rows_ = &rows;
    calculated_.clear();
    for (std::vector<Postponed> first;;) {
        postponed_.reset();
        // A postponed cell goes on with the path that led to it, so that a circle through it is
        // still noticed, while its depth counts from 0 again. In a chain of 450 calculations the
        // 201st is postponed, then the 401st; this one is computed, then the 201st, then the
        // request.
        path_ = first.empty() ? std::vector<std::uint32_t>() : first.back().path;
        pathBefore_ = path_.size();
        auto value = first.empty() ? compute(request, true) : calculated(first.back().request);
        // Looked at before the value, which is a failure here merely to get out of the nested
        // calls.
        if (postponed_) {
            first.push_back(std::move(*postponed_));
            continue;
        }
        if (!value || first.empty()) return value;
        // The value itself can go: the calculation has stored it under its key, where the next
        // round finds it.
        first.pop_back();
    }
}

// A calculated category goes before a calculated measure.
Result<Number> Dispatcher::calculated(const CellRequest& request) {
    if (const Coordinate* category = governing(request)) return calculatedCategory(request, *category);
    return calculatedMeasure(request);
}

bool Dispatcher::isTooDeep() const {
    return path_.size() - pathBefore_ >= DeepestCalculation;
}

tl::unexpected<DriverFailure> Dispatcher::postpone(const CellRequest& request) {
    // The path is copied as it stands, without the object of this request, which is added when it
    // is begun anew.
    postponed_ = {request, path_};
    return fail(Error::Interrupted, Location::Query);
}

// Callers go through the operands of a program while nested cells add further ones, so an entry
// must keep its place in programs_ when that grows.
Result<const qmds::Program*> Dispatcher::programOf(std::uint32_t object, qmds::Kind kind) {
    if (const auto known = programs_.find(object); known != programs_.end()) return &known->second;
    auto bytes = TRY(ifPresent(cube_.texts.byteCode(object)));
    if (!bytes) return fail(Error::MeasureWithoutProgram, Location::Object, object);
    auto program = qmds::Program::decode(*bytes, kind);
    if (!program) return fail(program.error(), Location::Measure, object);
    return &programs_.emplace(object, std::move(*program)).first->second;
}

Result<Number> Dispatcher::operand(const CellRequest& request, bool& zeroed) {
    auto value = compute(request, true);
    if (!value) return value;
    // Missing counts as 0 in a calculation, unless the measure is flagged to tell missing values.
    // The flag marks such a 0, and zeroed carries it on to the result; it is only ever set here,
    // never cleared.
    if (value->state == State::Missing && !(measureOf(request).flags & qmds::FlagMissing)) {
        *value = Number::ofInteger(0);
        value->flags = qmds::ValueFromMissing;
    }
    zeroed |= (value->flags & qmds::ValueFromMissing) != 0;
    return value;
}

Result<bool> Dispatcher::hasStoredValues(CellRequest cell) {
    std::vector<std::size_t> measures{cell.measure};
    // The list grows while it is gone through, hence the index. A measure calculated from totals
    // is replaced by its operands; as none is listed twice, measures that need one another come to
    // an end as well.
    for (std::size_t i = 0; i < measures.size(); ++i) {
        cell.measure = measures[i];
        const MeasureEntry& measure = measureOf(cell);
        if (!isCalculatedFromTotals(measure)) {
            auto value = TRY(compute(cell, false));
            // A count of 0 is present though nothing is there, so it doesn't tell of stored
            // values. Any state but Missing does.
            const bool countsNothing = measure.rollup == static_cast<std::uint16_t>(RollupKind::CategoryCount) &&
                                       value.present() && qmds::isZero(value);
            if (value.state != State::Missing && !countsNothing) return true;
            continue;
        }
        auto program = TRY(programOf(measure.id, qmds::Kind::MeasureCalculation));
        for (const qmds::Operand& one : program->operands()) {
            const std::size_t next = cube_.measures.indexOf(one.id);
            if (std::ranges::find(measures, next) == measures.end()) measures.push_back(next);
        }
    }
    return false;
}

Result<Number> Dispatcher::evaluate(std::uint32_t object, qmds::Kind kind, const std::vector<QmdsValue>& operands,
                                    bool zeroed) {
    // One unread operand leaves the whole result unread; the program isn't run on half of its
    // values.
    const auto isUnread = [](const QmdsValue& operand) { return operand.state == NotRead; };
    if (std::ranges::any_of(operands, isUnread)) return Number::absent(NotRead);
    auto program = TRY(programOf(object, kind));
    const qmds::Outcome outcome = evaluator_.run(*program, {{}, operands, nullptr, {}});
    // Other than a cell's own error state, this ends the whole computation.
    if (outcome.status != Error::None && outcome.status != Error::ResultStands)
        return fail(outcome.status, Location::Measure, object);
    Number value = qmds::unpack(outcome.value);
    value.flags = zeroed ? qmds::ValueFromMissing : 0;
    return value;
}

// The category must be an element of the request's own coordinates: it is told from the others by
// its address, and its place is worked out from that.
Result<Number> Dispatcher::calculatedCategory(const CellRequest& request, const Coordinate& calculated) {
    // The category stands beside a single period or the like, which it can't be calculated for.
    for (const Coordinate& other : request.coordinates)
        if (&other != &calculated && other.dimension == calculated.dimension && !other.isCalculated() && other.isLeaf())
            return Number::absent(State::Missing);

    const std::uint32_t id = calculated.id();
    const auto key = keyOf(id, request);
    // The order counts. A known value ends the descent at any depth, which a postponed cell relies
    // on; an object that is already on the path needs itself and gives Error; only then is the
    // depth checked.
    if (const auto known = calculated_.find(key); known != calculated_.end()) return known->second;
    if (std::ranges::find(path_, id) != path_.end()) return Number::absent(State::Error);
    if (isTooDeep()) return postpone(request);
    auto program = TRY(programOf(id, qmds::Kind::CategoryCalculation));
    const auto& wanted = program->operands();
    const auto place = static_cast<std::size_t>(&calculated - request.coordinates.data());

    path_.push_back(id);
    std::vector<QmdsValue> operands;
    bool zeroed = false;
    for (const qmds::Operand& one : wanted) {
        CellRequest cell = request;
        auto other = TRY(ifPresent(coordinateOf(cube_, one.id)));
        if (!other) {
            // Keeps the place of an operand whose category isn't there, since the program takes
            // its operands by position.
            operands.push_back(QmdsValue::absent(State::Missing));
            continue;
        }
        cell.coordinates[place] = *other;
        auto value = TRY(operand(cell, zeroed));
        operands.push_back(qmds::pack(value));
    }
    // Not reached if an operand fails or is postponed; compute() sets the path anew for each
    // round.
    path_.pop_back();
    auto value = TRY(evaluate(id, qmds::Kind::CategoryCalculation, operands, zeroed));
    // Added last, because evaluate() sets the flags afresh.
    value.flags |= qmds::ValueHasFormat;
    return calculated_[key] = value;
}

Result<Number> Dispatcher::calculatedMeasure(const CellRequest& request) {
    const MeasureEntry& measure = measureOf(request);
    const auto key = keyOf(measure.id, request);
    if (const auto known = calculated_.find(key); known != calculated_.end()) return known->second;
    if (std::ranges::find(path_, measure.id) != path_.end()) return Number::absent(State::Error);
    if (isTooDeep()) return postpone(request);
    auto program = TRY(programOf(measure.id, qmds::Kind::MeasureCalculation));
    const auto& wanted = program->operands();

    path_.push_back(measure.id);
    std::vector<QmdsValue> operands;
    bool zeroed = false;
    for (const qmds::Operand& one : wanted) {
        CellRequest cell = request;
        cell.measure = cube_.measures.indexOf(one.id);
        // The number of measures stands for one that isn't found.
        if (cell.measure == cube_.measures.size()) return fail(Error::NotFound, Location::Measure, one.id);
        // What another calculation leaves missing stays so.
        auto value = TRY(isCalculatedFromTotals(measureOf(cell)) ? compute(cell, true) : operand(cell, zeroed));
        // Needed for operands that come straight from compute(), which knows nothing of zeroed.
        zeroed |= (value.flags & qmds::ValueFromMissing) != 0;
        operands.push_back(qmds::pack(value));
    }
    path_.pop_back();
    auto value = TRY(evaluate(measure.id, qmds::Kind::MeasureCalculation, operands, zeroed));
    // Scaled before it is stored, so a known value must not be scaled again.
    applyScale(value, measure.scale);
    return calculated_[key] = value;
}

}  // namespace local
