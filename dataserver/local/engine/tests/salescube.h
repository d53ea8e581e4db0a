// A cube whose cells are more than added-up rows.
//
//   Products 100 > 110 Tea, 120 Ale, 130 Bread; 150 is calculated   Months 200 > 210 > 211, 212, 213
//
//            January 211       February 212      March 213
//   Tea      sales 10, 2 pcs   sales 30, 3 pcs   -
//   Ale      sales 20, 5 pcs   -                 sales 60, 6 pcs
//   Bread    sales 0,  1 pc    sales -9, 1 pc    -
#pragma once

#include <cstdio>
#include <functional>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/util/opcodes.h"

namespace local::testing::sales {

using qmds::Opcode;
using qmds::RollupKind;
using qmds::State;

// The calculations below name these ids as text, such as "1101" / "1102", so a new entry must not
// shift the ones after it. January is 211 and Pieces 1102, each one more than the entry before.
enum Id : QmdsId {
    AllProducts = 100,
    Tea = 110,
    Ale = 120,
    Bread = 130,
    Drinks = 140,  // special: Tea and Ale
    TeaShare = 150,
    Loop = 160,
    Months = 200,
    Quarter = 210,
    January,
    February,
    March,
    Sales = 1101,
    Pieces,
    Price,      // sales by pieces, calculated from totals
    Doubled,    // price x 2
    Endless,    // itself + 1
    Stock,      // sales; along time the average of the periods
    LastStock,  // sales; along time the last period
    PaidPrice,  // sales; along time weighted by the pieces
    Budget,     // sales; known for the quarter, and for all products, who share it by their sales
    Plan,       // sales; known for the quarter only
};
constexpr QmdsId Products = 1, Time = 2;

// Builds the cube, with whatever `more` adds, and reads it.
class SalesCube {
  public:
    // Structure and calculations come first, then `more`, then the rows. After a commit two
    // programs are replaced, the build is closed, and the finished cube is opened again through a
    // driver of its own.
    explicit SalesCube(const std::function<void(CubeBuild&)>& more = {}) {
        CubeBuild build(*path_);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, AllProducts);
        build.dimension(Time, Months, qmds::FlagTimeDimension);
        for (const QmdsId product : {Tea, Ale, Bread}) build.category(product, Products, AllProducts);
        // Made without a parent and then linked below all products with a last argument of 1,
        // unlike its own links to Tea and Ale, which carry 0.
        build.category(Drinks, Products, 0);
        build.done(qmdsmvInsertDrill(build.driver(), build.connection(), AllProducts, Drinks, 1));
        for (const QmdsId drink : {Tea, Ale})
            build.done(qmdsmvInsertDrill(build.driver(), build.connection(), Drinks, drink, 0));
        build.category(Quarter, Time, Months);
        for (const QmdsId month : {January, February, March}) build.category(month, Time, Quarter);

        // The measures must be inserted in the order in which row() lists its values.
        const auto measure = [&](QmdsId id, RollupKind time, QmdsId weight = 0,
                                 std::uint32_t flags = qmds::FlagMissing) {
            const QmdsMeasure record{id, flags, 0, 0, 1, static_cast<std::uint16_t>(time), weight};
            build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
        };
        measure(Sales, RollupKind::LikeMeasure);
        measure(Pieces, RollupKind::LikeMeasure, 0, NotMoney);
        for (const QmdsId id : {Price, Doubled, Endless}) measure(id, RollupKind::LikeMeasure);
        measure(Stock, RollupKind::Average);
        measure(LastStock, RollupKind::LastPeriod);
        // The weight is used along time only: Pieces weigh the periods.
        measure(PaidPrice, RollupKind::WeightedAverage, Pieces);
        measure(Budget, RollupKind::LikeMeasure);
        measure(Plan, RollupKind::LikeMeasure);

        void* const driver = build.driver();
        const QmdsConnection cube = build.connection();
        build.done(qmdsmvSetMeasureCalculation(driver, cube, Price, R"("1101" / "1102")"));
        build.done(qmdsmvSetMeasureCalculation(driver, cube, Doubled, R"("1103" * 2)"));
        // A harmless formula for now, so that there is a program to replace after the commit. The
        // same goes for Loop.
        build.done(qmdsmvSetMeasureCalculation(driver, cube, Endless, R"("1101" + 1)"));
        for (const QmdsId calculated : {TeaShare, Loop}) build.category(calculated, Products, 0);
        // For sales in January this is 10 / (10 + 20 + 0), a third.
        build.done(qmdsmvSetCategoryCalculation(driver, cube, TeaShare, R"("110" / "100")"));
        build.done(qmdsmvSetCategoryCalculation(driver, cube, Loop, R"("110" + 1)"));
        // Before the rows, since row() fills each row up to the number of measures the cube has by
        // then.
        if (more) more(build);

        row(build, Tea, January, 10, 2);
        row(build, Tea, February, 30, 3);
        row(build, Ale, January, 20, 5);
        row(build, Ale, March, 60, 6);
        row(build, Bread, January, 0, 1);
        row(build, Bread, February, -9, 1);
        build.commit();
        // No program may need itself, but a damaged one might.
        build.done(replaceProgram(build.cube(), Endless, Opcode::PushMeasureId, Endless));
        build.done(replaceProgram(build.cube(), Loop, Opcode::PushCategoryId, Loop));
        // The replaced programs need a commit of their own, as the first one is done.
        build.commit();
        build.close();
        connection_ =
            qmdsmvOpen(driver_, nullptr, 1, ("Local;" + *path_).c_str(), "", "", "", "", "", nullptr, nullptr, 0);
        EXPECT_NE(connection_, 0) << driver_.error();
    }

    // Takes a copy of the ids because the query wants a 0 behind the last one. A query that fails
    // is reported as a test failure and gives an untouched value.
    QmdsValue at(std::vector<QmdsId> ids) {
        ids.push_back(0);
        QmdsValue value;
        EXPECT_EQ(qmdsmvQuery(driver_, connection_, ids.data(), &value), 0) << driver_.error();
        return value;
    }
    Driver& driver() { return driver_; }
    QmdsConnection connection() const { return connection_; }

    static void row(CubeBuild& build, QmdsId product, QmdsId month, int sales, int pieces) {
        const QmdsValue none = QmdsValue::absent(State::Missing), amount = QmdsValue::int32(sales);
        // In the order of the measures: sales, pieces, nothing for the three calculated ones, then
        // the sales again for Stock to Plan.
        row(build, product, month,
            {amount, QmdsValue::int32(pieces), none, none, none, amount, amount, amount, amount, amount});
    }
    // Further measures have no value.
    static void row(CubeBuild& build, QmdsId product, QmdsId month, std::vector<QmdsValue> values) {
        // Measures added by `more` are missing in these rows; a list longer than the number of
        // measures would be cut.
        values.resize(build.cube().measures.size(), QmdsValue::absent(State::Missing));
        build.row({product, month}, values);
    }

    // By one that gives the value of another object.
    static QmdsStatus replaceProgram(CubeConnection& cube, QmdsId id, Opcode push, QmdsId other) {
        char program[16];
        std::snprintf(program, sizeof program, "%02X%02X%02X000001", static_cast<unsigned>(push), other & 255,
                      other >> 8);
        return cube.texts.update(id, qmds::TextKind::ByteCode, program) ? qmds::StatusOk : qmds::StatusFailed;
    }

  private:
    NewPath path_;
    Driver driver_;
    QmdsConnection connection_ = 0;
};

enum Currency : QmdsId { Dollar = 1, Crown = 2 };

// Can be passed to SalesCube as `more`. The rate of the crown differs from month to month, so no
// single rate converts the quarter.
inline void addCurrencies(CubeBuild& build) {
    const QmdsCurrency currencies[] = {{"USD", Dollar, 0, 0, 2, "Dollar"}, {"NOK", Crown, 0, 0, 2, "Crown"}};
    for (const QmdsCurrency& currency : currencies)
        build.done(qmdsmvInsertCurrency(build.driver(), build.connection(), &currency));
    build.done(qmdsmvSetDefaultCurrency(build.driver(), build.connection(), Dollar));
    const QmdsExchangeRate rates[] = {{January, Crown, 2}, {February, Crown, 3}, {March, Crown, 0.5}};
    for (const QmdsExchangeRate& rate : rates)
        build.done(qmdsmvInsertExchangeRate(build.driver(), build.connection(), &rate));
}

// `value` counts only while `state` is Number; a case that expects an error may put anything
// there.
struct Case {
    const char* what;
    std::vector<QmdsId> cell;
    double value;
    State state = State::Number;
};

inline void check(SalesCube& cube, const std::vector<Case>& cases) {
    for (const Case& one : cases) {
        const QmdsValue value = cube.at(one.cell);
        EXPECT_EQ(value.state, one.state) << one.what;
        // A wrong state has been reported by now, and without a number there is no value to
        // compare.
        if (value.state != State::Number) continue;
        EXPECT_DOUBLE_EQ(qmds::unpack(value).toDouble(), one.value) << one.what;
    }
}

}  // namespace local::testing::sales
