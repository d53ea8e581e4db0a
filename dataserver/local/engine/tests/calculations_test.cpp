// Cells that are more than added-up rows, against values worked out by hand.
//
//   Products 100 > 110 Tea, 120 Ale, 130 Bread; 150 is calculated   Months 200 > 210 > 211, 212, 213
//
//            January 211       February 212      March 213
//   Tea      sales 10, 2 pcs   sales 30, 3 pcs   -
//   Ale      sales 20, 5 pcs   -                 sales 60, 6 pcs
//   Bread    sales 0,  1 pc    sales -9, 1 pc    -
#include <cstring>

#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/util/opcodes.h"

using namespace local;
using namespace local::testing;
using qmds::Opcode;
using qmds::RollupKind;
using qmds::State;

namespace {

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
    Budget,     // sales; below Drinks ...
};
constexpr QmdsId Products = 1, Time = 2;

class Code {
  public:
    Code& operator()(Opcode opcode) {
        bytes_.push_back(static_cast<std::uint8_t>(opcode));
        return *this;
    }
    Code& operator()(Opcode opcode, std::uint32_t id) { return (*this)(opcode).add(&id, sizeof id); }
    Code& number(std::int32_t number) {
        const QmdsValue value = QmdsValue::int32(number);
        return (*this)(Opcode::PushNumber).add(&value, sizeof value);
    }
    const std::vector<std::uint8_t>& bytes() const { return bytes_; }
    std::string hex() const {
        std::string text;
        for (const std::uint8_t byte : bytes_)
            for (const int digit : {byte >> 4, byte & 15}) text += "0123456789ABCDEF"[digit];
        return text;
    }

  private:
    Code& add(const void* operand, std::size_t size) {
        const auto* first = static_cast<const std::uint8_t*>(operand);
        bytes_.insert(bytes_.end(), first, first + size);
        return *this;
    }
    std::vector<std::uint8_t> bytes_;
};

// Builds the cube, with whatever `more` adds, and reads it.
class SalesCube {
  public:
    explicit SalesCube(const std::function<void(CubeConnection&)>& more = {}) {
        CubeBuild build(*path_);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, AllProducts);
        build.dimension(Time, Months, qmds::FlagTimeDimension);
        for (const QmdsId product : {Tea, Ale, Bread}) build.category(product, Products, AllProducts);
        build.category(Drinks, Products, 0);
        build.done(qmdsmvInsertDrill(build.driver(), build.connection(), AllProducts, Drinks, 1));
        for (const QmdsId drink : {Tea, Ale})
            build.done(qmdsmvInsertDrill(build.driver(), build.connection(), Drinks, drink, 0));
        build.category(Quarter, Time, Months);
        for (const QmdsId month : {January, February, March}) build.category(month, Time, Quarter);

        const auto measure = [&](QmdsId id, RollupKind time, QmdsId weight = 0,
                                 std::uint32_t flags = qmds::FlagMissing) {
            const QmdsMeasure record{id, flags, 0, 0, 1, static_cast<std::uint16_t>(time), weight};
            build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
        };
        measure(Sales, RollupKind::LikeMeasure);
        measure(Pieces, RollupKind::LikeMeasure, 0, 0);
        for (const QmdsId id : {Price, Doubled, Endless}) measure(id, RollupKind::LikeMeasure);
        measure(Stock, RollupKind::Average);
        measure(LastStock, RollupKind::LastPeriod);
        measure(PaidPrice, RollupKind::WeightedAverage, Pieces);
        measure(Budget, RollupKind::LikeMeasure);

        CubeConnection& cube = build.cube();
        const auto calculated = [&](QmdsId id, const Code& code) {
            EXPECT_TRUE(cube.texts.set(id, qmds::TextKind::ByteCode, code.hex()));
            if (MeasureEntry* entry = cube.measures.find(id)) {
                entry->flags |= qmds::FlagCalculated;
                entry->state.changed = true;
                cube.pending |= Pending::Measures;
            } else {
                build.category(id, Products, AllProducts);
                auto category = cube.categories.get(id);
                category->flags |= qmds::FlagCalculated;
                EXPECT_TRUE(cube.categories.update(*category));
            }
        };
        using enum Opcode;
        calculated(Price, Code()(PushMeasureId, Sales)(PushMeasureId, Pieces)(Divide)(End));
        calculated(Doubled, Code()(PushMeasureId, Price).number(2)(Multiply)(End));
        calculated(Endless, Code()(PushMeasureId, Endless).number(1)(Add)(End));
        calculated(TeaShare, Code()(PushCategoryId, Tea)(PushCategoryId, AllProducts)(Divide)(End));
        calculated(Loop, Code()(PushCategoryId, Loop)(End));
        if (more) more(cube);

        row(build, Tea, January, 10, 2);
        row(build, Tea, February, 30, 3);
        row(build, Ale, January, 20, 5);
        row(build, Ale, March, 60, 6);
        row(build, Bread, January, 0, 1);
        row(build, Bread, February, -9, 1);
        build.commit();
        build.close();
        connection_ =
            qmdsmvOpen(driver_, nullptr, 1, ("Local;" + *path_).c_str(), "", "", "", "", "", nullptr, nullptr, 0);
        EXPECT_NE(connection_, 0) << driver_.error();
    }

    QmdsValue at(std::vector<QmdsId> ids) {
        ids.push_back(0);
        QmdsValue value;
        EXPECT_EQ(qmdsmvQuery(driver_, connection_, ids.data(), &value), 0) << driver_.error();
        return value;
    }
    Driver& driver() { return driver_; }
    QmdsConnection connection() const { return connection_; }

  private:
    static void row(CubeBuild& build, QmdsId product, QmdsId month, int sales, int pieces) {
        const QmdsValue none = QmdsValue::absent(State::Missing), amount = QmdsValue::int32(sales);
        build.row({product, month},
                  {amount, QmdsValue::int32(pieces), none, none, none, amount, amount, amount, amount});
    }

    NewPath path_;
    Driver driver_;
    QmdsConnection connection_ = 0;
};

struct Case {
    const char* what;
    std::vector<QmdsId> cell;
    double value;
    State state = State::Number;
};

void check(SalesCube& cube, const std::vector<Case>& cases) {
    for (const Case& one : cases) {
        const QmdsValue value = cube.at(one.cell);
        EXPECT_EQ(value.state, one.state) << one.what;
        if (value.state != State::Number) continue;
        EXPECT_DOUBLE_EQ(qmds::unpack(value).toDouble(), one.value) << one.what;
    }
}

}  // namespace

TEST(Calculations, ComputeWithTheTotalsOfTheirCell) {
    SalesCube cube;
    check(cube, {
                    {"a ratio of totals", {Price}, 111.0 / 18},
                    {"at one product", {Price, Tea}, 8},
                    {"of another calculation", {Doubled, Tea}, 16},
                    {"at a special category", {Price, Drinks, January}, 30.0 / 7},
                    {"missing sales stay missing", {Price, Ale, February}, 0, State::Missing},
                    {"a calculated category", {Sales, TeaShare}, 40.0 / 111},
                    {"the category comes before the measure", {Price, TeaShare}, 8 / (111.0 / 18)},
                    {"one of the category's operands is missing", {Sales, TeaShare, March}, 0, State::Missing},
                    {"a measure that needs itself", {Endless, Tea}, 0, State::Error},
                    {"a category that needs itself", {Sales, Loop}, 0, State::Error},
                });
    // Pieces are never missing: where there are none they count as 0, and the value tells.
    const QmdsValue none = cube.at({Pieces, Ale, February});
    EXPECT_EQ(none.asInt32(), 0);
    EXPECT_EQ(none.flags & 0x84, 0x84);
    const QmdsValue share = cube.at({Pieces, TeaShare, March});
    EXPECT_EQ(share.flags & 0x84, 0x84);
}

TEST(TimeStates, AreFoldedAsTheMeasureSays) {
    SalesCube cube;
    check(cube, {
                    {"average of three months, one without value", {Stock, Tea}, 40.0 / 3},
                    {"of all products", {Stock, Quarter}, 111.0 / 3},
                    {"one month is its own average", {Stock, Tea, February}, 30},
                    {"the last month", {LastStock, Quarter}, 60},
                    {"which has no tea", {LastStock, Tea}, 0, State::Missing},
                    {"weighted by pieces", {PaidPrice, Tea}, (10 * 2 + 30 * 3) / 5.0},
                    {"of a calculated category", {Stock, TeaShare}, (40.0 / 3) / (111.0 / 3)},
                });
}

TEST(Allocations, TakeTheValueFromWhereItIs) {
    SalesCube cube([](CubeConnection& open) {
        // The budget is known for the quarter; months have all of it, products share it by their sales.
        const std::vector<AllocationRecord> allocations = {
            {Budget, Quarter, 0, 0, 2}, {Budget, January, Quarter, 0, 2},     {Budget, February, Quarter, 0, 2},
            {Budget, March, 0, 0, 1},   {Budget, Tea, AllProducts, Sales, 3}, {Budget, Ale, AllProducts, Sales, 3},
        };
        for (const AllocationRecord& one : allocations) EXPECT_TRUE(open.rights.setAllocation(one));
    });
    check(cube, {
                    {"its own", {Budget, Quarter}, 111},
                    {"the quarter's", {Budget, January}, 111},
                    {"none below", {Budget, March}, 0, State::Missing},
                    {"a share", {Budget, Tea}, 111 * (40.0 / 111)},
                    {"a share of the quarter's", {Budget, Ale, January}, 111 * (80.0 / 111)},
                    {"members of a special category one by one", {Budget, Drinks}, 120},
                    {"a product with values of its own", {Budget, Bread}, -9},
                    {"other measures don't care", {Sales, January}, 30},
                });
}

TEST(DisplayCurrency, ConvertsEachPeriodAtItsRate) {
    enum : QmdsId { Dollar = 1, Crown = 2 };
    SalesCube cube([](CubeConnection& open) {
        for (const auto& [code, number] : {std::pair<const char*, QmdsId>{"USD", Dollar}, {"NOK", Crown}}) {
            CurrencyRecord currency;
            currency.code = Currencies::codeOf(code);
            currency.number = number;
            EXPECT_TRUE(open.currencies.insert(currency));
        }
        open.main.defaultCurrency = Dollar;
        for (const auto& [month, rate] : {std::pair<QmdsId, double>{January, 2.0}, {February, 3.0}, {March, 0.5}})
            EXPECT_TRUE(open.exchangeRates.insert({month, Crown, rate}));
    });
    ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Sales, Crown), 0) << cube.driver().error();
    ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Price, Crown), 0) << cube.driver().error();
    check(cube, {
                    {"one month", {Sales, Tea, February}, 90},
                    {"all months", {Sales}, 30 * 2 + 21 * 3 + 60 * 0.5},
                    {"another measure stays", {Stock, Tea, February}, 30},
                    {"a calculation works on converted amounts", {Price, Tea, January}, 10},
                });
    ASSERT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Sales, 0), 0);
    check(cube, {{"as stored again", {Sales}, 111}});
    EXPECT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), Sales, 77), 3);
    EXPECT_EQ(qmdsmvSetDisplayCurrency(cube.driver(), cube.connection(), 77, Crown), 3);
}

TEST(RollupGroups, CountEachRowOnce) {
    SalesCube cube;
    const auto groupOf = [&](std::vector<QmdsId> members) {
        std::uint8_t state = 0;
        QmdsId *ids, *dimensions, *hierarchies;
        EXPECT_EQ(qmdsmvConvertRollupGroupIntoDynCategory(cube.driver(), cube.connection(), members.data(),
                                                          static_cast<std::uint16_t>(members.size()), &state, &ids,
                                                          &dimensions, &hierarchies),
                  0);
        EXPECT_EQ(state, 1);
        const QmdsId id = ids[0];
        EXPECT_EQ(dimensions[0], Products);
        EXPECT_EQ(hierarchies[0], members[0] == Drinks ? Drinks : AllProducts);
        for (QmdsId* list : {ids, dimensions, hierarchies}) {
            EXPECT_EQ(list[1], 0u);
            std::free(list);
        }
        return id;
    };
    const QmdsId group = groupOf({Tea, Bread});
    EXPECT_GE(group, 0xE0000000);
    EXPECT_EQ(group, groupOf({Bread, Tea, Tea}));
    check(cube, {
                    {"two products", {Sales, group}, 31},
                    {"their price", {Price, group}, 31.0 / 7},
                    {"with one that another holds already", {Sales, groupOf({Drinks, Tea})}, 120},
                    {"average of the months", {Stock, group}, 31.0 / 3},
                });
    const QmdsId context[] = {group, Sales, 0};
    ASSERT_EQ(qmdsmvSetQueryContext(cube.driver(), cube.connection(), context), 0);
    check(cube, {{"in the context", {January}, 10},
                 {"and one of its members", {Tea}, 40},
                 {"or another", {Ale}, 0, State::Missing}});
}

TEST(Query, TellsWhatIsWrongWithIt) {
    SalesCube cube;
    const struct {
        std::vector<QmdsId> ids;
        Error error;
    } cases[] = {
        {{Tea, 0}, Error::NoMeasure}, {{Sales, 77, 0}, Error::NotFound}, {{Sales, Pieces, 0}, Error::SecondMeasure}};
    for (const auto& [ids, error] : cases) {
        QmdsValue value;
        EXPECT_EQ(qmdsmvQuery(cube.driver(), cube.connection(), ids.data(), &value), 3);
        EXPECT_EQ(cube.driver().errorNumber(), error);
    }
    EXPECT_EQ(cube.at({Sales, Tea, Ale}).state, State::Missing);
}
