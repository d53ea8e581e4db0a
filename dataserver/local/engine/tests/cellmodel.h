// A plain model of what cells mean: rows in a list, categories in a map, and every way of computing a cell written down
// in a few lines.
//
//   Products 100 > 110, 120, 130 > 111 ... ; 180 is 110 - 120; the special category 190 holds 110 and 131, 170 only 111
//   Places   200 > 210, 220 > 211 ... ;      280 is 210 - 220; the special category 290 holds 211 and 221
//   Time     300 > 310, 320 > 311 ... ;      380 is 310 - 320; the special category 390 holds 312 and 320
//
// Rows may be filed at any period.
#pragma once

#include <cmath>
#include <map>
#include <numeric>
#include <optional>
#include <random>
#include <set>
#include <vector>

#include "dataserver/util/value.h"

namespace local::testing::cellmodel {

using qmds::RollupKind;
using qmds::State;

// The numbers carry meaning: the hundreds digit of a category is its dimension, so a row's place
// in `at` is id / 100 - 1, and an id ending in 0 is not a leaf. The order of the measures counts
// too, since `shown` converts only those before Budget.
enum Id : QmdsId {
    Products = 1,
    Places,
    Time,
    Less = 80,  // in each hundred: one group less the other
    Special = 90,
    Amount = 1101,  // may be missing; so the others but for Pieces
    Pieces,         // no money, never missing
    Price,          // Amount / Pieces, from totals
    Turnover,       // Amount x Pieces of each row, added up
    Stock,          // Amount; along time the average
    Mean,           // the average of the rows' amounts
    Mixed,          // Price + Stock, from totals
    Last,           // Amount; the last period
    Lowest,         // Amount; along time the smallest
    Rest,           // Amount - Pieces, from totals; along time the average
    Budget,         // Amount; below 210 known only as `below` says
    Odd,            // Amount, rolled up and folded along time in a random way
    Filed,          // Amount, not rolled up
    LastMeasure = Filed,
};
// A category whose single member is 111. `ofFiledRows` reads it as 111 itself, while elsewhere it
// is reached through `parents`.
constexpr QmdsId OnlyMember = 170;
// A class that may not see some.
constexpr QmdsId Class = 61, HiddenProduct = 112, HiddenMonth = 312;
constexpr std::uint16_t Decimals = 4;
// Crown, Euro and Mark must stay consecutive, because the constructor picks one as Crown + 0, 1 or
// 2.
constexpr QmdsId Dollar = 1, Crown = 2, Euro = 3, Mark = 4;
constexpr double MarksPerEuro = 1.95583;

// The number stays 0 unless the state is Number, so a sum can start from a default Value and
// remain Missing until something is added.
struct Value {
    State state = State::Missing;
    double number = 0;

    static Value of(double number) { return {State::Number, number}; }
    bool present() const { return state == State::Number; }
};
// Without two numbers the greater state wins. This, like `fold`, relies on State being ordered
// with Number below Missing and Missing below the failures.
template <class Compute>
Value combine(const Value& a, const Value& b, Compute compute) {
    if (!a.present() || !b.present()) return {std::max(a.state, b.state)};
    return compute(a.number, b.number);
}
inline Value subtract(const Value& a, const Value& b) {
    return combine(a, b, [](double x, double y) { return Value::of(x - y); });
}
// A missing or denied operand goes before the test for zero, so Missing / 0 is Missing and not
// DivisionByZero.
inline Value divide(const Value& a, const Value& b) {
    return combine(a, b, [](double x, double y) { return y == 0 ? Value{State::DivisionByZero} : Value::of(x / y); });
}

struct Cell {
    QmdsId measure, product, place, time;
    // A second category of the same dimension that narrows the first: with time 310 and otherTime
    // 390, only rows at 312 remain.
    QmdsId otherProduct = 0, otherTime = 0;  // 0: none; rows must belong to both
    bool atPeriod = false;                   // only rows filed at the period itself
    bool converted = false;
};

class Model {
  public:
    // Everything is drawn from one generator, so the seed fixes the whole model. Adding, removing
    // or moving a draw changes all that is drawn after it for the same seed.
    explicit Model(unsigned seed) : random_(seed) {
        hasPartitions = draw(2);
        below = draw(4);
        rollup = std::vector{RollupKind::Sum,
                             RollupKind::Count,
                             RollupKind::CountNonZero,
                             RollupKind::Minimum,
                             RollupKind::Maximum,
                             RollupKind::Average,
                             RollupKind::SampleVariance,
                             RollupKind::PopulationDeviation}[draw(8)];
        time = std::vector{RollupKind::Sum, RollupKind::Minimum, RollupKind::Maximum, RollupKind::Average}[draw(4)];
        for (const QmdsId dimension : {Products, Places, Time})
            for (QmdsId group = 1; group <= (dimension == Products ? 3u : 2u); ++group) {
                const QmdsId id = dimension * 100 + group * 10;
                parents[id] = {dimension * 100};
                // The limit is drawn again at each test. It is at least 2 and at most 4, so leaves
                // 1 and 2 always exist, which 111, 131, 211, 221 and 312 need below; leaf 3
                // appears two times in three, leaf 4 less often.
                for (QmdsId leaf = 1; leaf <= 2 + draw(3); ++leaf) parents[id + leaf] = {id};
            }
        // The special categories become further parents of their members but get no entry of their
        // own, so `any` never files a row at them.
        for (const auto& [special, member] :
             {std::pair{170u, 111u}, {190, 110}, {190, 131}, {290, 211}, {290, 221}, {390, 312}, {390, 320}})
            parents[member].insert(special);
        currency = Crown + draw(3);
        const double same = 0.5 + draw(8) / 4.0;
        // About half of the months of 310 share one rate, which makes equal rates among neighbours
        // common. Rates run from 0.5 to 2.25 in quarters and are never zero, so `perDollar` can
        // divide by them.
        for (const auto& [id, above] : parents)
            if (isMonth(id)) rates[id] = id < 320 && draw(2) ? same : 0.5 + draw(8) / 4.0;
        for (unsigned i = 0, count = draw(300); i < count; ++i) {
            // Braces evaluate from left to right, which keeps the three draws in a fixed order;
            // arguments in parentheses would not promise that.
            Row row{{any(Products), any(Places), any(Time)}, {}, {}};
            // One row in six has no amount. The subtraction is unsigned and wraps, and storing it
            // as an int brings the negative back: a draw of 100 becomes -400.
            if (draw(6)) row.amount = draw(2000) - 500;
            if (draw(6)) row.pieces = draw(20);
            rows.push_back(row);
        }
    }

    struct Row {
        // Product, place and time, in this order.
        std::vector<QmdsId> at;
        std::optional<int> amount, pieces;
        bool hidden = false;
    };
    std::vector<Row> rows;
    std::map<QmdsId, std::set<QmdsId>> parents;
    std::map<QmdsId, double> rates;  // of months: crowns per dollar, dollars per euro
    QmdsId currency;                 // in which money is shown when it is converted
    // Sets of categories made up for a query, by id. A group must not be empty and must stay
    // within one dimension, as `ofFiledRows` takes the dimension from its first member.
    std::map<QmdsId, std::vector<QmdsId>> groups;
    bool hasPartitions;
    bool hidesRows = false;
    bool denies = false;      // cells that have hidden rows
    unsigned below;           // 0: nothing special; 1 missing, 2 the value of 210, 3 shared by Amount
    RollupKind rollup, time;  // of the odd measure

    // Call it once the rows are complete and `denies` is set. Either the hidden rows are erased
    // and totals leave them out, or they stay marked and any cell that reaches one is Denied.
    void hideRows() {
        hidesRows = !denies;
        for (Row& row : rows) row.hidden = row.at[0] == HiddenProduct || row.at[2] == HiddenMonth;
        if (hidesRows) std::erase_if(rows, [](const Row& row) { return row.hidden; });
    }

    // Climbs from the lower category through all its parents; a group is entered by its members.
    // For 390 and 321 the way is 321, 320, 390. A category is in itself.
    bool isIn(QmdsId upper, QmdsId lower) const {
        if (upper == lower) return true;
        if (const auto group = groups.find(upper); group != groups.end())
            return std::ranges::any_of(group->second, [&](QmdsId member) { return isIn(member, lower); });
        const auto found = parents.find(lower);
        return found != parents.end() &&
               std::ranges::any_of(found->second, [&](QmdsId parent) { return isIn(upper, parent); });
    }

    // As it is shown.
    Value shown(Cell cell) const {
        // Pieces is no money, and Budget, Odd and Filed are shown as they are, so the wish to
        // convert is dropped for them.
        cell.converted &= cell.measure < Budget && cell.measure != Pieces;
        return operand(cell);
    }

    unsigned draw(unsigned choices) { return static_cast<unsigned>(random_() % choices); }

  private:
    static bool isMonth(QmdsId id) { return id / 100 == Time && id % 10 != 0; }

    // A category at which rows may be filed.
    QmdsId any(QmdsId dimension) {
        for (;;) {
            auto at = parents.begin();
            std::advance(at, draw(static_cast<unsigned>(parents.size())));
            const QmdsId id = draw(60) == 0 && dimension == Time ? 300 : at->first;
            if (id / 100 == dimension && (id % 10 != 0 || draw(8) == 0)) return id;
        }
    }

    // The map is sorted, so the months come in ascending order; Last depends on this when it takes
    // the final one.
    std::vector<QmdsId> monthsIn(QmdsId period, QmdsId other = 0) const {
        std::vector<QmdsId> months;
        for (const auto& [id, above] : parents)
            if (isMonth(id) && isIn(period, id) && (other == 0 || isIn(other, id))) months.push_back(id);
        return months;
    }
    // The periods above the months at which `any` may file rows.
    static std::vector<QmdsId> summaries() { return {300, 310, 320}; }

    // Formulas must read their operands here and not from `compute`: without pieces, Price divides
    // by 0 and Rest subtracts 0, where a missing operand would make both Missing.
    Value operand(const Cell& cell) const {
        const Value value = compute(cell);
        return value.state == State::Missing && cell.measure == Pieces ? Value::of(0) : value;
    }

    Value compute(Cell cell) const {
        // Differences are split before any measure is worked out, so Price at 180 is the price of
        // 110 less the price of 120. Only one dimension is split at a time; the recursion takes
        // care of the others.
        for (QmdsId Cell::*const at : {&Cell::product, &Cell::place, &Cell::time}) {
            if (cell.*at % 100 != Less) continue;
            Cell one = cell, other = cell;
            one.*at = cell.*at - Less + 10;
            other.*at = cell.*at - Less + 20;
            return subtract(operand(one), operand(other));
        }
        const bool several = !cell.atPeriod && !isMonth(cell.time);
        // The last month counts even when it has no rows; there is no falling back to an earlier
        // one. Rows filed at 310 itself are not looked at. If 312 is hidden and ends the period,
        // 311 takes its place.
        if (several && cell.measure == Last) {
            auto months = monthsIn(cell.time, cell.otherTime);
            if (hidesRows) std::erase(months, HiddenMonth);
            if (months.empty()) return {};
            cell.time = months.back();
        }
        const RollupKind along = timeOf(cell.measure);
        // Folding is needed only where time behaves differently from the rollup; otherwise all
        // rows are taken in one go. `fold` asks again for single months or with atPeriod set, so
        // this cannot recurse endlessly.
        if (several && along != RollupKind::LikeMeasure && along != rollupOf(cell.measure)) return fold(cell, along);
        const auto of = [cell](QmdsId measure) {
            Cell other = cell;
            other.measure = measure;
            return other;
        };
        // Operands keep the whole cell, including its conversion, and follow their own rule for
        // time: in Mixed, Price comes from the totals of the period while Stock is averaged over
        // its months.
        switch (cell.measure) {
            case Price:
                return divide(operand(of(Amount)), operand(of(Pieces)));
            case Rest:
                return subtract(operand(of(Amount)), operand(of(Pieces)));
            case Mixed:
                return combine(operand(of(Price)), operand(of(Stock)),
                               [](double a, double b) { return Value::of(a + b); });
            case Budget:
                return allocated(cell);
            case Odd:
                return ofOddRows(cell);
            case Filed:
                return ofFiledRows(cell);
            default:
                return cell.converted && cell.measure != Pieces ? converted(cell) : ofRows(cell);
        }
    }

    RollupKind rollupOf(QmdsId measure) const { return measure == Odd ? rollup : RollupKind::Sum; }
    RollupKind timeOf(QmdsId measure) const {
        if (measure == Odd) return time;
        if (measure == Lowest) return RollupKind::Minimum;
        return measure == Stock || measure == Rest ? RollupKind::Average : RollupKind::LikeMeasure;
    }

    Value fold(const Cell& cell, RollupKind along) const {
        std::vector<double> values;
        std::size_t periods = 0;
        State worst = State::Missing;
        Cell one = cell;
        const auto add = [&](QmdsId period, bool counts) {
            one.time = period;
            const Value value = compute(one);
            // A month counts even when it is empty, a summary period only when it holds something.
            periods += counts || value.state != State::Missing;
            if (value.present()) values.push_back(value.number);
            worst = std::max(worst, value.state);
        };
        for (const QmdsId month : monthsIn(cell.time, cell.otherTime))
            if (!hidesRows || month != HiddenMonth) add(month, true);
        // The rows that belong to no single month are a part of what adds up, and one more value of anything else.
        const bool addsUp = rollupOf(cell.measure) <= RollupKind::CountNonZero && cell.measure != Rest;
        const bool extreme = along == RollupKind::Minimum || along == RollupKind::Maximum;
        const std::size_t months = periods;
        one.atPeriod = true;
        // The smallest or largest of something that adds up is sought among the months alone; rows
        // filed at summary periods are asked only if no month had anything.
        if (!addsUp || !extreme || (values.empty() && worst == State::Missing))
            for (const QmdsId period : summaries())
                if (isIn(cell.time, period) && (cell.otherTime == 0 || isIn(cell.otherTime, period)))
                    add(period, false);
        // One failing or denied period spoils the whole result, however many others have numbers.
        if (worst != State::Missing) return {worst};
        if (values.empty()) return {};
        if (extreme)
            return Value::of(along == RollupKind::Minimum ? std::ranges::min(values) : std::ranges::max(values));
        const double sum = std::accumulate(values.begin(), values.end(), 0.0);
        // Say 311 has 10, 312 is empty and 310 itself holds 20. Stock is 30 / 2 months = 15,
        // whereas Rest with the same values divides by 3 and gives 10. The 1 guards against a
        // period without months.
        const std::size_t counted = std::max<std::size_t>(addsUp ? months : periods, 1);
        return Value::of(along == RollupKind::Sum ? sum : sum / static_cast<double>(counted));
    }

    Value ofOddRows(const Cell& cell) const {
        std::vector<double> values;
        for (const Row& row : rows) {
            if (!isAt(row, cell)) continue;
            // Checked before the amount, so a hidden row denies the cell even if it has none.
            if (row.hidden) return {State::Denied};
            if (row.amount) values.push_back(*row.amount);
        }
        // Even Count is Missing, not 0, when no row has an amount.
        if (values.empty()) return {};
        const auto count = static_cast<double>(values.size());
        const double mean = std::accumulate(values.begin(), values.end(), 0.0) / count;
        double squares = 0;
        // For 2, 4 and 9 the mean is 5 and the squares add up to 9 + 1 + 16 = 26: the sample
        // variance is 13, the population deviation the root of 26 / 3.
        for (const double value : values) squares += (value - mean) * (value - mean);
        switch (rollup) {
            case RollupKind::Count:
                return Value::of(count);
            case RollupKind::CountNonZero:
                return Value::of(count - static_cast<double>(std::ranges::count(values, 0.0)));
            case RollupKind::Minimum:
                return Value::of(std::ranges::min(values));
            case RollupKind::Maximum:
                return Value::of(std::ranges::max(values));
            case RollupKind::Average:
                return Value::of(mean);
            case RollupKind::SampleVariance:
                return count < 2 ? Value{State::DivisionByZero} : Value::of(squares / (count - 1));
            case RollupKind::PopulationDeviation:
                return Value::of(std::sqrt(squares / count));
            default:
                return Value::of(mean * count);
        }
    }

    Value ofFiledRows(const Cell& cell) const {
        // Compares the category a row is filed at, without climbing. A member listed twice in a
        // group still matches a row once.
        const auto isFiledAt = [this](QmdsId category, const Row& row) {
            if (const auto group = groups.find(category); group != groups.end())
                return std::ranges::count(group->second, row.at[group->second[0] / 100 - 1]) != 0;
            return row.at[category / 100 - 1] == (category == OnlyMember ? 111 : category);
        };
        Value sum;
        for (const Row& row : rows) {
            if (!isFiledAt(cell.product, row) || !isFiledAt(cell.place, row) || !isFiledAt(cell.time, row)) continue;
            if (row.hidden) return {State::Denied};
            if (row.amount) sum = Value::of(sum.number + *row.amount);
        }
        return sum;
    }

    bool isAt(const Row& row, const Cell& cell) const {
        return isIn(cell.product, row.at[0]) && isIn(cell.place, row.at[1]) && isIn(cell.time, row.at[2]) &&
               (!cell.atPeriod || row.at[2] == cell.time) &&
               (cell.otherProduct == 0 || isIn(cell.otherProduct, row.at[0])) &&
               (cell.otherTime == 0 || isIn(cell.otherTime, row.at[2]));
    }

    // The drawn rate is read as crowns per dollar, or else as dollars per euro. A rate of 1.25
    // gives 1.25 crowns, 0.8 euros or 1.95583 / 1.25 = 1.564664 marks.
    double perDollar(QmdsId month) const {
        const double rate = rates.at(month);
        return currency == Crown ? rate : currency == Euro ? 1 / rate : MarksPerEuro / rate;
    }

    // Each period at its rate; rows of no single month at the mean of the rates below.
    Value converted(const Cell& cell) const {
        double sum = 0, count = 0;
        bool any = false, denied = false;
        const auto add = [&](QmdsId period, bool atPeriod) {
            Cell one = cell;
            one.time = period;
            one.atPeriod = atPeriod;
            const auto months = monthsIn(period);
            double rate = 0;
            // The mean is taken of the finished rates: euro rates of 0.5 and 1 give (2 + 1) / 2 =
            // 1.5, not 1 / 0.75. A single month yields just its own rate.
            for (const QmdsId month : months) rate += perDollar(month) / static_cast<double>(months.size());
            double rows = 0;
            const Value value = total(one, rows);
            any |= value.present();
            denied |= value.state == State::Denied;
            sum += value.number * rate;
            count += rows;
        };
        if (cell.atPeriod) {
            add(cell.time, true);
        } else {
            for (const QmdsId month : monthsIn(cell.time, cell.otherTime)) add(month, false);
            // No test of otherTime is needed here, because `isAt` drops the rows outside it.
            for (const QmdsId period : summaries())
                if (isIn(cell.time, period)) add(period, true);
        }
        if (denied) return {State::Denied};
        if (!any) return {};
        // Mean is divided only at the end, so each amount weighs the same whatever its month. Some
        // value was present, hence `count` is not 0.
        return Value::of(cell.measure == Mean ? sum / count : sum);
    }

    Value ofRows(const Cell& cell) const {
        double rows = 0;
        const Value value = total(cell, rows);
        return value.present() && cell.measure == Mean ? Value::of(value.number / rows) : value;
    }

    // Adds to `count` the rows that have a value, without resetting it, so callers start from 0.
    // In Turnover a row without pieces adds 0 but still makes the sum present.
    Value total(const Cell& cell, double& count) const {
        Value sum;
        for (const Row& row : rows) {
            const std::optional<int>& mine = cell.measure == Pieces ? row.pieces : row.amount;
            if (!isAt(row, cell)) continue;
            if (row.hidden) return {State::Denied};
            if (!mine) continue;
            sum = Value::of(sum.number + *mine * (cell.measure == Turnover ? row.pieces.value_or(0) : 1));
            ++count;
        }
        return sum;
    }

    Value allocated(const Cell& cell) const {
        if (below == 0) return ofRows(cell);
        // Each member is allocated by its own rule: of 290, 211 lies below 210 and 221 does not.
        // Missing members are passed over, any other failure is returned at once.
        if (cell.place % 100 == Special || groups.contains(cell.place)) {
            const std::vector<QmdsId> members =
                groups.contains(cell.place) ? groups.at(cell.place) : std::vector<QmdsId>{211, 221};
            Value sum;
            for (const QmdsId member : members) {
                Cell one = cell;
                one.place = member;
                const Value value = allocated(one);
                if (value.state == State::Missing) continue;
                if (!value.present()) return value;
                sum = Value::of(sum.number + value.number);
            }
            return sum;
        }
        if (cell.place == 210 || !isIn(210, cell.place)) return ofRows(cell);
        Cell source = cell;
        source.place = 210;
        const Value whole = ofRows(source);
        if (below == 1) return {};
        if (below == 2 || !whole.present()) return whole;
        // The value of 210 is split in proportion to Amount: with 600 at 210 and 150 at 211, 211
        // gets 600 x 150 / 600 = 150. A denied share comes before a missing one, and a total of 0
        // leaves nothing to split by, so the cell is Missing.
        Cell all = source, part = cell;
        all.measure = part.measure = Amount;
        const Value divisor = compute(all), share = compute(part);
        if (divisor.state == State::Denied || share.state == State::Denied) return {State::Denied};
        if (!divisor.present() || divisor.number == 0 || !share.present()) return {};
        return Value::of(whole.number * share.number / divisor.number);
    }

    // `draw` is public, so outside callers continue the sequence that built the model.
    std::mt19937 random_;
};

}  // namespace local::testing::cellmodel
