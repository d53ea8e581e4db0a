// A cube with rows of many kinds, and what its cells must be: worked out by a plain loop over the rows that were sent.
//
//   Products  100 > 110, 120 > 111 ... ; 111 and 121 lie below the special category 190, too; the special category 192
//             holds two others, 191 with 110, and 190; some rows are filed at 110
//   Places    200 > 201 ... 206        Time  300 > 310, 320 > 311, 312 ... ; some rows are filed at 310
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <set>
#include <vector>

#include "dataserver/local/build/tests/buildcube.h"

namespace local::testing {

using qmds::RollupKind;
using qmds::State;

// Position in the list of measures matters as much as the id: the values of a row lie in the same
// order.
struct MeasureUnderTest {
    QmdsId id;
    RollupKind rollup;
    std::uint16_t decimals = 0;
    // For a weighted average the id of the measure that weighs it; for a category count the level
    // whose categories are counted. ofRows handles the count before it looks for a weight, so the
    // level is never sought among the measures.
    QmdsId weight = 0;
    // LikeMeasure makes expected() fold all rows of the cell at once; any other kind makes it fold
    // month by month.
    RollupKind time = RollupKind::LikeMeasure;
    // Where false, valueFor gives no Error or DivisionByZero, so a total over time is tested with
    // numbers, zeros and missing values alone.
    bool fails = true;  // some values are errors
};

// The constructor draws rows from a fixed seed, sends them to a cube on disk and keeps them here
// with the links between categories. expected() then answers for a cell from these two lists
// alone, with no help from the cube, so a test can hold the cube's answer against it.
class RowsCube {
  public:
    static constexpr QmdsId Products = 1, Places = 2, Time = 3, Special = 190, SpecialOfGroup = 191,
                            SpecialOfSpecials = 192, Level = 50;

    struct Row {
        std::vector<QmdsId> categories;  // products, places, time
        std::vector<QmdsValue> values;   // one for each measure
    };

    // Tests pass elements of this very list to expected(), which takes the position from the
    // address. A copy of an element would point outside the list.
    std::vector<MeasureUnderTest> measures = {
        {1101, RollupKind::Sum, 2},
        {1102, RollupKind::None},
        {1103, RollupKind::Count},
        {1104, RollupKind::CountNonZero},
        {1105, RollupKind::Minimum, 1},
        {1106, RollupKind::Maximum},
        {1107, RollupKind::Any},
        {1108, RollupKind::Average, 2},
        {1109, RollupKind::WeightedAverage, 1, 1115},
        {1110, RollupKind::SampleVariance, 1},
        {1111, RollupKind::SampleDeviation},
        {1112, RollupKind::PopulationVariance},
        {1113, RollupKind::PopulationDeviation, 1},
        {1114, RollupKind::CategoryCount, 0, Level},
        {1115, RollupKind::Sum, 2},
        {1116, RollupKind::Sum, 0, 0, RollupKind::Average},
        {1117, RollupKind::Sum, 1, 0, RollupKind::Average, false},
        {1118, RollupKind::Maximum, 0, 0, RollupKind::Sum, false},
        {1119, RollupKind::Sum, 0, 0, RollupKind::Minimum, false},
        {1120, RollupKind::Average, 1, 0, RollupKind::Maximum, false},
        {1121, RollupKind::Maximum, 0, 0, RollupKind::Average, false},
    };
    // Every row drawn, also those that the share kept out of the cube.
    std::vector<Row> rows;
    // The roots have no entry, nor has 192. The links from 100 to 190 and 192 are left out as
    // well: 111 is below 100 through 110 already.
    std::map<QmdsId, std::set<QmdsId>> parents;  // by main links
    // 111 to 117 and 121 to 127. A row filed at 110 is not on the level and adds nothing to a
    // category count.
    std::set<QmdsId> onLevel;

    // The part of the cube that goes into this file. `rows` and `parents` are always those of the whole.
    struct Share {
        std::function<bool(QmdsId)> categories;  // none: all; so with rows
        std::function<bool(const Row&)> rows;
        // A share made by Share() has 0 here, since the empty parentheses clear the field; a plain
        // local variable would leave it unset.
        std::uint32_t flags;  // of the cube

        bool has(QmdsId category) const { return !categories || categories(category); }
        bool has(const Row& row) const { return !rows || rows(row); }
    };

    // `partitioned`: the rows below 110 and 120 lie in partitions of their own.
    // `more` adds what a test needs beside it.
    RowsCube(std::string path, bool partitioned, std::size_t count = 40000, const std::vector<QmdsId>& only = {},
             const std::function<void(CubeBuild&)>& more = nullptr, const Share& share = Share())
        : path_(std::move(path)), share_(share) {
        // The random numbers are drawn for each measure of each row, so a shorter list gives other
        // rows, not the same ones with fewer columns. 1109 needs 1115 beside it: without it ofRows
        // finds no weight and counts each row as 1.
        if (!only.empty())
            std::erase_if(measures, [&](const auto& measure) { return std::ranges::count(only, measure.id) == 0; });
        // The fixed seed and plain remainders, instead of library distributions, give the same
        // rows on every platform.
        std::mt19937 random(1);
        CubeBuild build(path_, {}, share.flags);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, 100);
        build.dimension(Places, 200);
        build.dimension(Time, 300, qmds::FlagTimeDimension);
        const QmdsLevel level{Level, Products, 0};
        build.done(qmdsmvInsertLevel(build.driver(), build.connection(), &level));
        for (const QmdsId group : {110, 120}) {
            add(build, group, Products, 100, partitioned ? 1 << 2 : 0);
            for (QmdsId product = group + 1; product < group + 8; ++product) {
                add(build, product, Products, group, 0, Level);
                onLevel.insert(product);
            }
        }
        // The order counts: 192 comes last because its members 191 and 190 must exist before they
        // are linked.
        const std::pair<QmdsId, std::vector<QmdsId>> specials[] = {
            {Special, {111, 121}}, {SpecialOfGroup, {110}}, {SpecialOfSpecials, {SpecialOfGroup, Special}}};
        for (const auto& [special, members] : specials) {
            // Asked of 190 alone, so a share has all three special categories or none.
            const bool has = share.has(Special);
            if (has) build.category(special, Products, 0);
            for (const QmdsId member : members) {
                if (has) build.done(qmdsmvInsertDrill(build.driver(), build.connection(), special, member, 0));
                // Entered even if the share lacks the category, since expected values are those of
                // the whole cube.
                parents[member].insert(special);
            }
        }
        // These links carry a last argument of 1, those to the members 0. Only the latter are
        // entered in `parents`. 191 gets no link from 100 and is reached through 192.
        if (share.has(Special))
            for (const QmdsId special : {Special, SpecialOfSpecials})
                build.done(qmdsmvInsertDrill(build.driver(), build.connection(), 100, special, 1));
        for (QmdsId place = 201; place <= 206; ++place) add(build, place, Places, 200);
        for (const QmdsId year : {310, 320}) {
            add(build, year, Time, 300);
            for (QmdsId month = year + 1; month < year + 5; ++month) add(build, month, Time, year);
        }
        for (const MeasureUnderTest& measure : measures) {
            // The weight goes in as it is, whether it names a measure or, for the category count,
            // a level.
            const QmdsMeasure record{measure.id,
                                     qmds::FlagMissing,
                                     measure.decimals,
                                     0,
                                     static_cast<std::uint16_t>(measure.rollup),
                                     static_cast<std::uint16_t>(measure.time),
                                     measure.weight};
            build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
        }

        for (std::size_t i = 0; i < count; ++i) {
            Row row;
            const auto draw = [&](QmdsId first, unsigned many) { return first + static_cast<QmdsId>(random() % many); };
            // In partitions rows filed at a head can't be told from those that sum up others.
            const bool atGroup = !partitioned && random() % 50 == 0;
            const bool atYear = random() % 50 == 0;
            // Products come from 111 to 117 or 121 to 127, months from 311 to 314 or 321 to 324.
            // Of the heads only 110 and 310 get rows, which is why ofMonths looks at 310 and not
            // at 320.
            row.categories = {atGroup ? QmdsId{110} : draw(random() % 2 ? 111 : 121, 7), draw(201, 6),
                              atYear ? QmdsId{310} : draw(random() % 2 ? 311 : 321, 4)};
            // Values are drawn before the share is asked. Every share thus runs through the same
            // random numbers, and cubes built from different shares hold parts of one and the same
            // set of rows.
            for (const MeasureUnderTest& measure : measures) row.values.push_back(valueFor(measure, random));
            if (share.has(row)) build.row(row.categories, row.values);
            rows.push_back(std::move(row));
        }
        // Runs when all rows are in but nothing is committed, so what it adds goes into the same
        // commit.
        if (more) more(build);
        build.commit();
        build.close();
    }

    const std::string& path() const { return path_; }

    // Climbs from the lower category through all its parents. A category is below itself. 111 is
    // below 192 by way of 190, and also by way of 110 and 191; 122 is not, as 120 leads only to
    // 100. The links must not form a ring, or this would not end.
    bool isBelow(QmdsId upper, QmdsId lower) const {
        if (upper == lower) return true;
        const auto found = parents.find(lower);
        return found != parents.end() &&
               std::ranges::any_of(found->second, [&](QmdsId parent) { return isBelow(upper, parent); });
    }

    // What the cell of a measure must be; the other ids are one category for each dimension that is named.
    QmdsValue expected(const MeasureUnderTest& measure, const std::vector<QmdsId>& cell) const {
        return measure.time == RollupKind::LikeMeasure ? ofRows(measure, cell) : ofMonths(measure, cell);
    }

  private:
    // What the months have, each for itself, folded. Rows filed at a year count into sums and averages of what can be
    // added up; of anything else they make one more value.
    QmdsValue ofMonths(const MeasureUnderTest& measure, const std::vector<QmdsId>& cell) const {
        // A cell that names no time means all of it.
        QmdsId time = 300;
        std::vector<QmdsId> others;
        // The conditional picks where the id goes: into `time`, or into a new last element of
        // `others`.
        for (const QmdsId id : cell) (id / 100 == 3 ? time : others.emplace_back()) = id;
        std::vector<qmds::Number> values;
        std::size_t periods = 0;
        const auto add = [&](QmdsId period, bool itself) {
            if (!isBelow(time, period)) return;
            // The period must be last, because ofRows compares a row's time with cell.back() when
            // only rows of the period itself are wanted.
            others.push_back(period);
            const qmds::Number value = qmds::unpack(ofRows(measure, others, itself));
            others.pop_back();
            // A month counts even without a value: at 310 an average of sums is divided by 4, at
            // 300 by 8. Rows filed at the year add to a sum without adding a period; for other
            // rollups they count as one period if they have a value.
            periods += !itself || (measure.rollup != RollupKind::Sum && value.state != State::Missing);
            if (value.state != State::Missing) values.push_back(value);
        };
        for (const QmdsId year : {310, 320})
            for (QmdsId month = year + 1; month < year + 5; ++month) add(month, false);
        const bool extreme = measure.time == RollupKind::Minimum || measure.time == RollupKind::Maximum;
        // For the smallest or largest of monthly sums, what is filed at the year is no month's sum
        // and would distort the result. It is used only if no month has a value.
        if (!extreme || measure.rollup != RollupKind::Sum || values.empty()) add(310, true);

        if (values.empty()) return QmdsValue::absent(State::Missing);
        // One period in error is enough to make the cell an error, and the highest state wins.
        const auto worst = std::ranges::max(values, {}, &qmds::Number::state).state;
        if (worst != State::Number) return QmdsValue::absent(worst);
        // Compared as doubles, since the monthly averages of 1120 are Float64 while sums and
        // maxima are integers with decimals.
        const auto less = [](const qmds::Number& a, const qmds::Number& b) { return a.toDouble() < b.toDouble(); };
        if (extreme)
            return qmds::pack(measure.time == RollupKind::Minimum ? std::ranges::min(values, less)
                                                                  : std::ranges::max(values, less));
        std::int64_t sum = 0;
        // The integers all have the measure's decimals, so they are added unscaled and scaled once
        // at the end. With one decimal, months that add up to 105 over 4 periods give 105 / 10 / 4
        // = 2.625.
        for (const qmds::Number& value : values) sum += value.integer;
        if (measure.time == RollupKind::Sum) return Totals::integer(sum, measure.decimals);
        return QmdsValue::float64(static_cast<double>(sum) / std::pow(10.0, measure.decimals) /
                                  static_cast<double>(std::max<std::size_t>(periods, 1)));
    }

    // `atPeriod`: only rows filed at the cell's period itself.
    QmdsValue ofRows(const MeasureUnderTest& measure, const std::vector<QmdsId>& cell, bool atPeriod = false) const {
        const auto place = static_cast<std::size_t>(&measure - measures.data());
        // A measure without rollup shows only rows filed at exactly the categories of the cell.
        const std::vector<bool> belongs = categoriesIn(cell, measure.rollup == RollupKind::None);
        const auto isIn = [&](const Row& row) {
            return std::ranges::all_of(row.categories, [&](QmdsId id) { return belongs[id]; });
        };
        std::vector<const Row*> selected;
        // Place 2 is the time category, in the order in which the constructor fills a row.
        for (const Row& row : rows)
            if (isIn(row) && (!atPeriod || row.categories[2] == cell.back())) selected.push_back(&row);

        Totals totals;
        for (const Row* row : selected) {
            const QmdsValue& value = row->values[place];
            if (measure.rollup == RollupKind::CategoryCount) {
                // A product counts once, and only if some row gives it a number other than 0. A
                // missing value, an error and 0 all leave it out.
                if (value.state != State::Number || value.bits == 0) continue;
                if (onLevel.contains(row->categories[0])) totals.categories.insert(row->categories[0]);
                continue;
            }
            // Weight 1 leaves the sum as it is, so weighted and plain measures share one path.
            QmdsValue weight = QmdsValue::int32(1);
            if (measure.weight)
                for (std::size_t i = 0; i < measures.size(); ++i)
                    if (measures[i].id == measure.weight) weight = row->values[i];
            totals.add(value, weight, measure.rollup);
        }
        // 2 is the number of decimals of 1115, the one measure used as a weight. A change there
        // must be made here too.
        return totals.result(measure, measure.weight ? 2 : 0);
    }

    void add(CubeBuild& build, QmdsId id, QmdsId dimension, QmdsId parent, std::uint32_t flags = 0, QmdsId level = 0) {
        if (share_.has(id)) build.category(id, dimension, parent, flags, level);
        parents[id].insert(parent);
    }

    // Of 40 draws two give a missing value, two a zero, one a huge number for 1101 and one an
    // error where the measure may fail. The rest, and cases that do not apply, end in the ordinary
    // number at the bottom.
    static QmdsValue valueFor(const MeasureUnderTest& measure, std::mt19937& random) {
        // Relies on the order of RollupKind: the kinds up to Maximum can get errors.
        const bool plain = measure.rollup <= RollupKind::Maximum && measure.fails;
        switch (random() % 40) {
            case 0:
            case 1:
                return QmdsValue::absent(State::Missing);
            case 2:
            case 3:
                return QmdsValue::int32(0, measure.decimals);
            case 4:
                if (measure.id != 1101) break;
                // Up to nearly 2^60 in 64 bits. About 1000 of 40000 rows get one, so a total can
                // pass 2^63; this is why Totals adds in 128 bits.
                return {State::Number, 0, qmds::ValueType::Sint64, measure.decimals,
                        QmeI64::of(static_cast<std::int64_t>(random()) << 28).bits};
            case 5:
                // Few, or all totals were errors.
                if (plain && random() % 400 == 0) return QmdsValue::absent(State::Error);
                if (plain) return QmdsValue::absent(State::DivisionByZero);
        }
        return QmdsValue::int32(static_cast<std::int32_t>(random() % 20001) - 10000, measure.decimals);
    }

    // By id, whether rows filed at a category belong to the cell. `itself`: not those below the cell's own categories.
    std::vector<bool> categoriesIn(const std::vector<QmdsId>& cell, bool itself) const {
        std::vector<bool> belongs(400);
        for (const auto& [category, above] : parents) {
            bool named = false, inAll = true;
            for (const QmdsId id : cell) {
                if (id / 100 != category / 100) continue;
                named = true;
                // Two categories of one dimension must both hold the row: with 190 and 110 in the
                // cell, 111 belongs and 121 does not. A dimension that the cell doesn't name lets
                // all its categories in.
                inAll = inAll && (itself ? category == id : isBelow(id, category));
            }
            belongs[category] = inAll && (named || !itself);  // the root has no rows of its own
        }
        return belongs;
    }

    // Adds unscaled integers and leaves decimals to result(), so nothing is rounded before the
    // last step.
    struct Totals {
        __int128 sum = 0, weights = 0, squares = 0;
        // The limits are replaced by the first number; result() returns before it reads them if
        // there was none. `rows` counts rows without a number too, which only the kind Any asks
        // for.
        std::int64_t smallest = INT64_MAX, largest = INT64_MIN, count = 0, nonZero = 0, rows = 0;
        // Zero stands for no failure so far.
        State worst = State::Zero;
        std::set<QmdsId> categories;

        void add(const QmdsValue& value, const QmdsValue& weight, RollupKind rollup) {
            ++rows;
            // The higher state of value and weight decides, so a number whose weight is missing or
            // in error is not simply added.
            const State state = std::max(value.state, weight.state);
            if (state == State::Missing) return;
            if (state != State::Number) {
                worst = std::max(worst, state);
                return;
            }
            const std::int64_t number = qmds::unpack(value).integer, its = qmds::unpack(weight).integer;
            // The product has the decimals of both factors together; the weighted average takes
            // both away again.
            sum += static_cast<__int128>(number) * its;
            weights += its;
            // Relies on the variance and deviation kinds coming last among those that need
            // squares.
            if (rollup >= RollupKind::SampleVariance) squares += static_cast<__int128>(number) * number;
            smallest = std::min(smallest, number);
            largest = std::max(largest, number);
            ++count;
            nonZero += number != 0;
        }

        // A number that changes when cut to 32 bits doesn't fit and becomes a double: 2147483648
        // with two decimals gives 21474836.48, while 2147483647 stays an integer with its
        // decimals.
        static QmdsValue integer(__int128 number, std::uint16_t decimals) {
            if (number == static_cast<std::int32_t>(number))
                return QmdsValue::int32(static_cast<std::int32_t>(number), decimals);
            return QmdsValue::float64(static_cast<double>(number) / std::pow(10.0, decimals));
        }

        QmdsValue result(const MeasureUnderTest& measure, unsigned weightDecimals) const {
            // Category counts and Any come before the tests for errors, as they have an answer
            // without any number: a count of no categories is 0, not missing.
            if (measure.rollup == RollupKind::CategoryCount)
                return QmdsValue::int32(static_cast<std::int32_t>(categories.size()));
            if (measure.rollup == RollupKind::Any)  // 0 stands for a row without a value
                return rows == 0 ? QmdsValue::absent(State::Missing) : QmdsValue::int32(count > 0);
            // Errors above DivisionByZero win over numbers. DivisionByZero itself shows only if no
            // number was found.
            if (worst > State::DivisionByZero) return QmdsValue::absent(worst);
            if (count == 0) return QmdsValue::absent(worst == State::Zero ? State::Missing : worst);
            const double unit = std::pow(10.0, measure.decimals), n = static_cast<double>(count);
            // The sum of squared distances from the mean. For 1, 2, 3 the squares add up to 14 and
            // the sum is 6: (14 x 3 - 36) / 3 = 2, so the sample variance is 2 / 2 = 1 and the
            // population variance 2 / 3.
            const auto spread = [&] {  // exact up to the division
                return static_cast<double>(squares * count - sum * sum) / (unit * unit) / n;
            };
            switch (measure.rollup) {
                case RollupKind::Count:
                    return integer(count, 0);
                case RollupKind::CountNonZero:
                    return integer(nonZero, 0);
                case RollupKind::Minimum:
                    return integer(smallest, measure.decimals);
                case RollupKind::Maximum:
                    return integer(largest, measure.decimals);
                case RollupKind::Average:
                    return QmdsValue::float64(static_cast<double>(sum) / unit / n);
                case RollupKind::WeightedAverage: {
                    // Weights may be negative, so they can cancel out to 0 although there are
                    // rows.
                    if (weights == 0) return QmdsValue::absent(State::DivisionByZero);
                    const double weight = std::pow(10.0, weightDecimals);
                    // With one decimal in the values and two in the weights, 2.0 by 3.00 and 5.0
                    // by 1.00 give 20 x 300 + 50 x 100 = 11000; 11000 / 1000 = 11, divided by 400
                    // / 100 = 4, is 2.75.
                    return QmdsValue::float64(static_cast<double>(sum) / (unit * weight) /
                                              (static_cast<double>(weights) / weight));
                }
                case RollupKind::SampleVariance:
                case RollupKind::SampleDeviation:
                    // One number has no spread within a sample; n - 1 would be 0.
                    if (count < 2) return QmdsValue::absent(State::DivisionByZero);
                    return QmdsValue::float64(measure.rollup == RollupKind::SampleVariance
                                                  ? spread() / (n - 1)
                                                  : std::sqrt(spread() / (n - 1)));
                case RollupKind::PopulationVariance:
                    return QmdsValue::float64(spread() / n);
                case RollupKind::PopulationDeviation:
                    return QmdsValue::float64(std::sqrt(spread() / n));
                // Sums, and measures without rollup: several rows filed at the same cell are
                // added.
                default:
                    return integer(sum, measure.decimals);
            }
        }
    };

    std::string path_;
    Share share_;
};

// Doubles may differ in their last digits, since an average can be worked out in more than one way.
inline void expectSame(const QmdsValue& value, const QmdsValue& expected, const std::string& what) {
    EXPECT_EQ(value.state, expected.state) << what;
    EXPECT_EQ(value.type, expected.type) << what;
    // After a wrong state or type, or without a number, there is nothing that could be read as the
    // expected type.
    if (value.state != expected.state || value.type != expected.type || value.state != State::Number) return;
    // The tolerance is relative, so an expected 0 must be met exactly.
    if (value.type == qmds::ValueType::Float64)
        EXPECT_NEAR(value.asFloat64(), expected.asFloat64(), std::fabs(expected.asFloat64()) * 1e-12) << what;
    else
        EXPECT_EQ(value.asInt32(), expected.asInt32()) << what << ", decimals " << value.decimals;
    EXPECT_EQ(value.decimals, expected.decimals) << what;
}

}  // namespace local::testing
