/*
 * Turns the values that a caller sends for a row into the scaled integers that the cube's columns
 * store. A plan is made once: hidden columns are laid out first, then each measure yields its
 * columns with their sources, and programs are put in an order in which operands come first. For
 * each row, shape() reads the values into numbers_, runs the programs over them if it is a detail
 * row, and derives each column's value from there. A simple plan skips most of this and converts
 * values in place, which take() does without touching the plan's state. Numbers that don't fit
 * into 63 bits and a sign are refused, not cut off; merge() keeps to the same limit when rows
 * become one.
 */
#include "dataserver/local/build/measureplan.h"

#include <algorithm>
#include <cmath>

#include "dataserver/local/context.h"
#include "dataserver/util/arithmetic.h"
#include "dataserver/util/summary.h"

namespace local {
namespace {

using qmds::Number;
using qmds::RollupKind;
using qmds::State;
using qmds::TextKind;

constexpr std::uint32_t HiddenColumnBit = 0x80000000;
constexpr std::int64_t NoMagnitude = INT64_MIN;  // a number that sign and magnitude don't have
constexpr unsigned LargestPower = 18;            // of ten, in 63 bits

// The number x 10^decimals, rounded half away from zero; false when it doesn't fit.
bool toInteger(double number, unsigned decimals, std::int64_t& result) {
    const double magnitude = qmds::roundedMagnitude(number, decimals);
    // Written as a negation so that NaN is refused too. The bound itself is excluded, as 2^63 is
    // one more than the largest int64; the cast below would be undefined for it.
    if (!(magnitude < 0x1p63)) return false;
    result = static_cast<std::int64_t>(std::copysign(magnitude, number));
    return true;
}
bool toInteger(const Number& number, unsigned decimals, std::int64_t& result) {
    if (number.kind == Number::Kind::Real) return toInteger(number.real, decimals, result);
    // More decimals are wanted, or as many: the integer grows by a power of ten, as when 12.5
    // becomes 12500 for 3 decimals. No power beyond 10^18 fits, so with more decimals than that
    // just zero is accepted.
    if (number.decimals <= decimals) {
        std::int64_t power;
        std::uint16_t common;
        const Number zero = Number::ofInteger(0, static_cast<std::uint16_t>(decimals));
        if (decimals > LargestPower) {
            result = 0;
            return number.integer == 0;
        }
        return qmds::align(number, zero, result, power, common) && result != NoMagnitude;
    }
    // Fewer decimals are wanted, so digits are dropped and the last one is rounded half away from
    // zero. 1.250 for 1 decimal: power is 100, 1250 / 100 gives 12 with rest 50, and the result is
    // 13; -1.250 gives -13. The rest is compared with power - rest because doubling it could
    // overflow.
    const auto power = static_cast<std::int64_t>(qmds::powerOfTen(number.decimals - decimals));
    const std::int64_t rest = std::abs(number.integer % power);
    result = number.integer / power;
    if (rest >= power - rest) result += number.integer < 0 ? -1 : 1;
    return true;
}

// Zero has a state of its own, so a result that comes to 0 must not be stored as State::Number. It
// also stays distinct from a missing value.
StoredValue stored(std::int64_t number) {
    return {number, number == 0 ? State::Zero : State::Number};
}

// Most values need no more than their column's decimals.
bool isStoredAsIs(const QmdsValue& value, unsigned decimals, StoredValue& result) {
    // The default StoredValue stands for a missing one.
    if (value.state == State::Missing) {
        result = {};
        return true;
    }
    if (value.state != State::Number) return false;
    std::int64_t number;
    // An int32 is below 2.2 x 10^9, so times 10^9 it stays below 2.2 x 10^18 and can't overflow an
    // int64; with one digit more it could. For example, 1234 with 2 decimals becomes 123400 in a
    // column with 4. Other types, and numbers that don't fit, are left to the slower way, which
    // also reports the errors.
    constexpr unsigned Fitting = 9;  // digits more than 32 bits have
    if (value.type == qmds::ValueType::Int32 && value.decimals <= decimals && decimals - value.decimals <= Fitting)
        number = value.asInt32() * static_cast<std::int64_t>(qmds::powerOfTen(decimals - value.decimals));
    else if (value.type != qmds::ValueType::Float64 || !toInteger(value.asFloat64(), decimals, number))
        return false;
    result = stored(number);
    return true;
}

}  // namespace

// Scaling an integer moves its decimal point where possible, so that no digit is lost: 123.4, kept
// as 1234 with 1 decimal, has 3 decimals after scale 2 and is 1.234.
void applyScale(Number& number, int scale) {
    if (scale == 0 || !number.present()) return;
    const int decimals = number.decimals + scale;
    if (number.kind == Number::Kind::Integer && decimals >= 0 && decimals <= static_cast<int>(LargestPower)) {
        number.decimals = static_cast<std::uint16_t>(decimals);
        return;
    }
    const std::uint16_t before = number.decimals;
    std::int64_t whole;
    number.decimals = 0;
    if (number.kind == Number::Kind::Integer && decimals < 0 &&
        toInteger(number, static_cast<unsigned>(-decimals), whole)) {
        number.integer = whole;
        return;
    }
    number.decimals = before;
    const double power = qmds::powerOfTen(static_cast<unsigned>(std::abs(scale)));
    number = qmds::realResult(scale > 0 ? number.toDouble() / power : number.toDouble() * power);
}

// Masking both flags accepts a calculated measure only when it isn't calculated before the rollup.
// The comparison relies on RollupKind listing the averages, variances and deviations in one run;
// layOutColumns() uses the same bounds.
bool isCalculatedFromTotals(const MeasureRecord& measure) {
    const auto rollup = static_cast<RollupKind>(measure.rollup);
    return (measure.flags & (qmds::FlagCalculated | qmds::FlagRollupBefore)) == qmds::FlagCalculated &&
           (rollup < RollupKind::Average || rollup > RollupKind::PopulationDeviation);
}

// Relies on the order of RollupKind, in which FirstPeriod and what follows it are excluded. If no
// time rollup can be told, the answer is false.
bool isAlikeInTime(const MeasureRecord& measure) {
    const auto time = qmds::timeRollup(measure.timeRollup, measure.rollup);
    return time && time->same && time->kind < RollupKind::FirstPeriod;
}

// Hidden place 0 holds the sum or the product, 1 the number of values, 2 the squares or the
// weight. The ids must have been given by layOutColumns() before. A product has the decimals of
// both factors, so 2.5 x 1.20 is kept as 25 x 120 = 3000 with 3 decimals, and a square has twice
// its measure's.
std::vector<ValueColumn> columnsOf(const MeasureRecord& measure, const MeasureRecord* weight) {
    if (isCalculatedFromTotals(measure)) return {};
    const auto rollup = static_cast<RollupKind>(measure.rollup);
    const std::uint16_t decimals = measure.decimals;
    const bool before = measure.flags & qmds::FlagRollupBefore;
    const std::uint16_t ofWeight = weight ? weight->decimals : 0;
    const auto hidden = [&](int place, Stored what, unsigned digits, bool detailOnly) {
        return ValueColumn{measure.hidden[place], static_cast<std::uint16_t>(digits), what, detailOnly,
                           RollupKind::Sum};
    };
    const ValueColumn sum = hidden(0, Stored::Value, decimals, true);
    const ValueColumn number = hidden(1, Stored::Presence, 0, true);
    switch (rollup) {
        case RollupKind::None:
            // In a row that sums up others it would seem to be filed at the partition's head.
            return {{measure.id, decimals, Stored::Value, true, RollupKind::Sum}};
        case RollupKind::Count:
            return {{measure.id, 0, Stored::Presence, before, RollupKind::Sum}};
        case RollupKind::CountNonZero:
            return {{measure.id, 0, Stored::NonZero, before, RollupKind::Sum}};
        // With 1 for a value and 0 for none, the maximum tells whether any row had one, and the
        // minimum whether all had.
        case RollupKind::Any:
            return {{measure.id, 0, Stored::HasValue, before, RollupKind::Maximum}};
        case RollupKind::All:
            return {{measure.id, 0, Stored::HasValue, before, RollupKind::Minimum}};
        case RollupKind::Average:
            return {sum, number};
        case RollupKind::WeightedAverage:
            return {hidden(0, Stored::Product, decimals + ofWeight, false), hidden(2, Stored::Weight, ofWeight, false)};
        case RollupKind::SampleVariance:
        case RollupKind::SampleDeviation:
        case RollupKind::PopulationVariance:
        case RollupKind::PopulationDeviation:
            return {sum, number, hidden(2, Stored::Square, 2u * decimals, true)};
        case RollupKind::CategoryCount:
            return {{measure.id, 0, Stored::CountedCategory, true, rollup}};
        case RollupKind::Minimum:
        case RollupKind::Maximum:
            return {{measure.id, decimals, Stored::Value, before, rollup}};
        default:
            return {{measure.id, decimals, Stored::Value, before, RollupKind::Sum}};
    }
}

Result<> layOutColumns(CubeConnection& cube) {
    for (MeasureEntry& measure : cube.measures) {
        const auto rollup = static_cast<RollupKind>(measure.rollup);
        if (rollup < RollupKind::Average || rollup > RollupKind::PopulationDeviation) continue;
        // The weight is checked even if the columns exist already, since make() relies on finding
        // it. A weight that is calculated from totals has no value in a row, so nothing could be
        // multiplied.
        if (rollup == RollupKind::WeightedAverage) {
            const MeasureEntry* weight = cube.measures.find(measure.weight());
            if (!weight) return fail(Error::MeasureColumnsWrong, Location::Object, measure.id);
            if (isCalculatedFromTotals(*weight)) return fail(Error::MeasureColumnMissing, Location::Object, measure.id);
        }
        // Place 0 is used by all these rollups, so an id there means that the columns were given
        // earlier. They keep their ids, by which stored data is found.
        if (measure.hidden[0] != 0) continue;
        for (const int place : {0, 1, 2}) {
            const bool unused =
                (rollup == RollupKind::Average && place == 2) || (rollup == RollupKind::WeightedAverage && place == 1);
            // The counter is raised first, then the top bit is set: after 4 comes 0x80000005.
            // Unused places stay as they are.
            if (!unused) measure.hidden[place] = ++cube.main.lastHiddenColumn | HiddenColumnBit;
        }
        measure.state.changed = true;
        cube.pending |= Pending::Measures;
    }
    return {};
}

// Measures keep the places they have in the cube, so one index serves cube.measures, measures_,
// numbers_ and the caller's values. The columns have to be laid out first, because columnsOf()
// copies the hidden ids.
Result<MeasurePlan> MeasurePlan::make(CubeConnection& cube) {
    TRY(layOutColumns(cube));
    MeasurePlan plan;
    plan.measures_.resize(cube.measures.size());
    plan.numbers_.resize(cube.measures.size());
    for (std::size_t i = 0; i < cube.measures.size(); ++i) {
        const MeasureEntry& measure = cube.measures[i];
        const bool weighted = measure.rollup == static_cast<std::uint16_t>(RollupKind::WeightedAverage);
        const MeasureEntry* weight = weighted ? cube.measures.find(measure.weight()) : nullptr;
        plan.measures_[i].scale = measure.scale;
        plan.measures_[i].calculated = measure.flags & qmds::FlagCalculated;
        plan.measures_[i].missing = measure.flags & qmds::FlagMissing;
        for (const ValueColumn& column : columnsOf(measure, weight)) {
            plan.columns_.push_back(column);
            // The factor is the weight for both columns of a weighted average, and the measure
            // itself for all others, which makes a square a product like any other.
            plan.sources_.push_back(
                {i, weight ? cube.measures.indexOf(weight->id) : i, weight ? weight->decimals : measure.decimals});
        }
        std::vector<std::size_t> path;
        if (plan.measures_[i].calculated && (measure.flags & qmds::FlagRollupBefore))
            TRY(plan.addProgram(cube, i, path));
    }
    const auto isValue = [](const ValueColumn& column) { return column.stored == Stored::Value; };
    const auto isAsItComes = [](const Measure& measure) { return measure.scale == 0 && !measure.calculated; };
    plan.isSimple_ = plan.columns_.size() == plan.measures_.size() && std::ranges::all_of(plan.columns_, isValue) &&
                     std::ranges::all_of(plan.measures_, isAsItComes);
    // shape() and take() pair values with columns by place alone, so column i must belong to
    // measure i.
    for (std::size_t i = 0; i < plan.sources_.size(); ++i) plan.isSimple_ &= plan.sources_[i].measure == i;
    return plan;
}

// Reads the program of a calculated measure, those of its operands first.
Result<> MeasurePlan::addProgram(CubeConnection& cube, std::size_t index, std::vector<std::size_t>& path) {
    Measure& measure = measures_[index];
    const std::uint32_t id = cube.measures[index].id;
    // The path holds the measures whose operands are being read; meeting one again means that it
    // depends on itself. This is tested before the return below, which ends the descent at plain
    // measures and at programs that were read already.
    if (std::ranges::find(path, index) != path.end()) return fail(Error::Cycle, Location::Object, id);
    if (!measure.calculated || measure.program) return {};
    auto bytes = cube.texts.byteCode(id);
    if (!bytes)
        return bytes.error().notFound() ? fail(Error::MeasureWithoutProgram, Location::Object, id) : failed(bytes);
    auto program = qmds::Program::decode(*bytes, qmds::Kind::MeasureCalculation);
    if (!program) return fail(program.error(), Location::Object, id);
    path.push_back(index);
    std::vector<std::size_t> operands;
    for (const qmds::Operand& operand : program->operands()) {
        const std::size_t other = cube.measures.indexOf(operand.id);
        if (other == measures_.size()) return fail(Error::NotFound, Location::Object, operand.id);
        TRY(addProgram(cube, other, path));
        operands.push_back(other);
    }
    path.pop_back();
    // The program is set and the measure queued only after all its operands. If A needs B and B
    // needs C, all calculated, order_ becomes C, B, A, and calculate() finds each operand ready.
    measure.operands = std::move(operands);
    measure.program = std::move(*program);
    order_.push_back(index);
    return {};
}

// Expects read() to have filled numbers_ for the whole row. A calculated measure's number is
// replaced by its program's result, whatever the caller sent for it.
Result<> MeasurePlan::calculate() {
    for (const std::size_t index : order_) {
        const Measure& measure = measures_[index];
        operands_.clear();
        for (const std::size_t operand : measure.operands) {
            Number number = numbers_[operand];
            if (number.state == State::Missing && !measures_[operand].missing) number = Number::ofInteger(0);
            operands_.push_back(qmds::pack(number));
        }
        const qmds::Outcome outcome = evaluator_.run(*measure.program, {{}, operands_, nullptr, {}});
        // ResultStands comes with a value that can be used; any other status ends the row.
        if (outcome.status != Error::None && outcome.status != Error::ResultStands)
            return fail(outcome.status, Location::InsertData);
        numbers_[index] = qmds::unpack(outcome.value);
        applyScale(numbers_[index], measure.scale);
    }
    return {};
}

namespace {

// Whether a number lost digits when it was rounded to these decimals. The average of several rows has such. It must be
// weighed as it is: else it doesn't give their sum.
bool hasMoreDigits(const Number& number, std::int64_t rounded, unsigned decimals) {
    if (number.kind != Number::Kind::Real) return false;
    const double size = number.real * qmds::powerOfTen(decimals);
    constexpr double Noise = 1e-15;  // of a double, in relation to its size
    return std::fabs(size - static_cast<double>(rounded)) > std::max(1e-6, std::fabs(size) * Noise);
}

}  // namespace

Result<StoredValue> MeasurePlan::value(const ValueColumn& column, const Source& source, bool detail) const {
    const Number& number = numbers_[source.measure];
    if (!detail && column.detailOnly && column.stored != Stored::Value) return StoredValue{};
    // Must come before the checks of the state: here a missing value is no gap but a 0, without
    // which the minimum over the rows would miss it.
    if (column.stored == Stored::HasValue && detail) return stored(number.present() ? 1 : 0);
    if (number.state == State::Overflow) return fail(Error::ValueOverflow, Location::InsertData);
    // A weight column has the weighted measure as its source, so a row without a value leaves here
    // and its weight isn't stored either. Otherwise the sum of weights would include rows that add
    // nothing to the products.
    if (!number.present()) return StoredValue{0, number.state};

    const auto integer = [](const Number& from, unsigned decimals) -> Result<std::int64_t> {
        std::int64_t result;
        if (!toInteger(from, decimals, result)) return fail(Error::ValueOverflow, Location::InsertData);
        return result;
    };
    const Number& factor = numbers_[source.factor];
    const auto product = [&]() -> Result<StoredValue> {
        // What remains of the column's decimals after those of the factor belongs to the value.
        const unsigned decimals = column.decimals - source.factorDecimals;
        auto one = integer(number, decimals);
        auto other = integer(factor, source.factorDecimals);
        if (!one) return failed(one);
        if (!other) return failed(other);
        std::int64_t result;
        // An average of 10 / 3 with 2 decimals rounds to 333; times a weight of 3 that gives 999,
        // or 9.99. Multiplied unrounded it gives 1000, the true sum of 10.00.
        if (hasMoreDigits(number, *one, decimals)) {
            const long double exact =
                static_cast<long double>(number.real) * qmds::powerOfTen(decimals) * static_cast<long double>(*other);
            constexpr long double Limit = 0x1p63L;
            if (std::fabs(exact) >= Limit) return fail(Error::ValueOverflow, Location::InsertData);
            result = std::llround(exact);
        } else if (__builtin_mul_overflow(*one, *other, &result)) {
            return fail(Error::ValueOverflow, Location::InsertData);
        }
        if (result == NoMagnitude) return fail(Error::ValueOverflow, Location::InsertData);
        return stored(result);
    };
    switch (column.stored) {
        // For the counts, a row that sums up others brings the total itself: it leaves the switch
        // and is stored as a number.
        case Stored::Presence:
            if (detail) return stored(1);
            break;
        case Stored::NonZero:
            if (detail) return stored(qmds::isZero(number) ? 0 : 1);
            break;
        case Stored::CountedCategory:
            // A zero leaves the row uncounted. The 1 is a mark to be replaced by a category's id.
            return qmds::isZero(number) ? StoredValue{} : stored(1);
        case Stored::Square:
        case Stored::Product:
            return factor.present() ? product() : StoredValue{0, factor.state};
        case Stored::Weight:
            if (!factor.present()) return StoredValue{0, factor.state};
            return integer(factor, column.decimals).map(stored);
        default:
            break;
    }
    return integer(number, column.decimals).map(stored);
}

// Scales the value at once, so that programs and columns see the measure's own units.
Result<> MeasurePlan::read(std::size_t measure, const QmdsValue& value) {
    numbers_[measure] = qmds::unpack(value);
    // A number that is none, such as one of an unknown type, would spoil every total above it.
    if (numbers_[measure].state == State::Error && value.state == State::Number)
        return fail(Error::InvalidArgument, Location::InsertData);
    applyScale(numbers_[measure], measures_[measure].scale);
    return {};
}

// Needs a simple plan, with `values` pointing at the values of row `first`, not of row 0. After
// false, rows before the refused value are already filled in, and the refused row may be in part.
bool MeasurePlan::take(const QmdsValue* values, std::size_t first, std::size_t end, RowBuffer& rows) const {
    StoredValue value;
    for (std::size_t row = first; row < end; ++row)
        for (std::size_t column = 0; column < columns_.size(); ++column) {
            if (!isStoredAsIs(*values++, columns_[column].decimals, value)) return false;
            rows.setValue(column, row, value);
        }
    return true;
}

Result<> MeasurePlan::shape(std::span<const QmdsValue> values, bool detail, std::span<StoredValue> row) {
    if (isSimple_) {
        // Each measure has the column of its place, and nobody else needs its value.
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            if (isStoredAsIs(values[i], columns_[i].decimals, row[i])) continue;
            TRY(read(i, values[i]));
            row[i] = TRY(value(columns_[i], sources_[i], detail));
        }
        return {};
    }
    // All values are read before any column is derived, since programs and weights may refer to
    // measures further on. Programs run for detail rows alone; other rows bring the results as
    // totals.
    for (std::size_t i = 0; i < measures_.size(); ++i) TRY(read(i, values[i]));
    if (detail) TRY(calculate());
    for (std::size_t i = 0; i < columns_.size(); ++i) {
        auto one = TRY(value(columns_[i], sources_[i], detail));
        row[i] = one;
    }
    return {};
}

// After false, `into` is unchanged, but columns of the same two rows that were merged earlier are
// not: a caller that tries column by column has to be able to undo them.
bool MeasurePlan::merge(std::size_t column, StoredValue& into, StoredValue other) const {
    if (other.state == State::Missing) return true;
    if (into.state == State::Missing) {
        into = other;
        return true;
    }
    // Two values of which one is, say, an error can't be combined without losing that state.
    if (!into.present() || !other.present()) return false;
    std::int64_t number;
    switch (columns_[column].rollup) {
        case RollupKind::Minimum:
            number = std::min(into.number, other.number);
            break;
        case RollupKind::Maximum:
            number = std::max(into.number, other.number);
            break;
        case RollupKind::CategoryCount:
            // These numbers are ids, not amounts: rows that count the same category may become
            // one, others stay apart.
            return into == other;
        default:
            if (__builtin_add_overflow(into.number, other.number, &number) || number == NoMagnitude) return false;
    }
    // stored() sets the state anew, so 5 and -5 become a zero, not a number that is 0.
    into = stored(number);
    return true;
}

}  // namespace local
