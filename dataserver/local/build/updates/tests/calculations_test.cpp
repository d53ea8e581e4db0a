// Calculations, from their text to the value of a cell.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>

#include "dataserver/local/build/compiler.h"
#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/util/program.h"

namespace local::testing {
namespace {

constexpr QmdsId Scenarios = 10, AllScenarios = 100, Plan = 101, Actual = 102, Derived = 103;
constexpr QmdsId Sales = 1100, Costs = 1101, Nothing = 1102, Result = 1103, Average = 1104;

// Two rows: sales 10 and 30 with costs 4 and 8 in the plan, and 50 with 20 as they were. One measure has no values.
class CalculatedCube {
  public:
    CalculatedCube() : build_(*path_) {
        build_.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build_.dimension(Scenarios, AllScenarios);
        build_.category(Plan, Scenarios, AllScenarios);
        build_.category(Actual, Scenarios, AllScenarios);
        // Parent 0 leaves this category without a link; a test that needs one makes it with
        // qmdsmvInsertDrill.
        build_.category(Derived, Scenarios, 0);
        for (const QmdsId measure : {Sales, Costs, Nothing, Result, Average})
            build_.measure(measure, qmds::RollupKind::Sum, 0, 0, qmds::FlagMissing);
        text(qmds::ObjectKind::Measure, Sales, "Sales");
        // The name contains quotes, which a calculation has to write doubled within its own
        // quotes.
        text(qmds::ObjectKind::Measure, Costs, "The \"costs\"");
        text(qmds::ObjectKind::Measure, Nothing, "Nothing");
        text(qmds::ObjectKind::Category, Plan, "Plan");
        text(qmds::ObjectKind::Category, Actual, "Actual");
    }

    void fill() {
        const auto row = [&](QmdsId scenario, int sales, int costs) {
            const QmdsValue none = QmdsValue::absent(qmds::State::Missing), sold = QmdsValue::int32(sales);
            // The values stand in the order in which the measures were added. The last one repeats
            // the sales, so averages of that measure can be worked out from 10, 30 and 50.
            build_.row({scenario}, {sold, QmdsValue::int32(costs), none, none, sold});
        };
        row(Plan, 10, 4);
        row(Plan, 30, 8);
        row(Actual, 50, 20);
    }

    QmdsStatus calculateMeasure(const std::string& text, QmdsId measure = Result) {
        return qmdsmvSetMeasureCalculation(build_.driver(), build_.connection(), measure, text.c_str());
    }
    QmdsStatus calculateCategory(const std::string& text, QmdsId category = Derived) {
        return qmdsmvSetCategoryCalculation(build_.driver(), build_.connection(), category, text.c_str());
    }
    QmdsStatus commit() { return qmdsmvCommit(build_.driver(), build_.connection()); }
    Error error() { return build_.driver().errorNumber(); }

    // Not a number: the cell is missing.
    double cell(QmdsId scenario, QmdsId measure) {
        const QmdsId ids[] = {scenario, measure, 0};
        QmdsValue value;
        build_.done(qmdsmvQuery(build_.driver(), build_.connection(), ids, &value));
        if (value.state == qmds::State::Missing) return NAN;
        // Any state other than present or missing fails the test, but the function still goes on
        // to unpack the value.
        EXPECT_TRUE(qmds::isPresent(value.state)) << static_cast<int>(value.state);
        return qmds::unpack(value).toDouble();
    }

    CubeBuild& build() { return build_; }

  private:
    void text(qmds::ObjectKind kind, QmdsId id, const char* code) {
        build_.done(
            qmdsmvUpdateText(build_.driver(), build_.connection(), static_cast<std::uint16_t>(kind), id, 0, code));
    }

    // This has to stand before build_, whose constructor takes the path: members are made in the
    // order of their declaration and destroyed in reverse, so the path outlives the cube.
    NewPath path_;
    CubeBuild build_;
};

TEST(Calculations, OfMeasuresGiveTheArithmeticOfTheirText) {
    // Some cases fix the grouping: 10 - 4 - 3 is 3, from the left, while 2 ^ 3 ^ 2 is 2 ^ 9 = 512,
    // from the right. Others fix how missing values count: davg leaves them out and gives 40,
    // while a sum with one is missing as a whole. Measures can be named by their text or by their
    // id, as 1100 and 1101 are.
    const struct {
        std::string text;
        double plan;  // sales 40, costs 12
    } cases[] = {
        {"1 + 2 * 3", 7},
        {"(1 + 2) * 3", 9},
        {"10 - 4 - 3", 3},
        {"2 ^ 3 ^ 2", 512},
        {"--2 - -1", 3},
        {"12.50 * .4", 5},
        {"3000000000.5 - 1", 2999999999.5},
        {"\"Sales\"-\"The \"\"costs\"\"\"", 28},
        {"\"1100\" / \"1101\"", 40 / 12.0},
        {"max(\"Sales\", 100, 5)", 100},
        {"DMIN( \"Sales\" , 100 , 5 )", 5},
        {"average(\"Sales\", 20)", 30},
        {"davg(\"Sales\", \"Nothing\")", 40},
        {"percent(\"Sales\", 100)", 0.4},
        {"absolute(\"The \"\"costs\"\"\" - \"Sales\")", 28},
        {"iff( ( \"Sales\" > 5 ) , ( \"Sales\" ) , ( NULL ) )", 40},
        {"iff(\"Sales\" < 5, \"Sales\", Null)", NAN},
        {"iff(\"Sales\" <= 40 and (1 = 2 or 2 <> 3), 1, 2)", 1},
        {"iff((\"Sales\" + 1) >= 42 or isnull(\"Sales\"), 1, 2)", 2},
        {"iff(isnull(\"Nothing\"), 1, 2)", 1},
        {"\"Sales\" + \"Nothing\"", NAN},
    };
    CalculatedCube cube;
    cube.fill();
    // All cases share one filled cube; each calculation replaces the one before it and takes
    // effect with the commit.
    for (const auto& [text, plan] : cases) {
        cube.build().done(cube.calculateMeasure(text));
        cube.build().done(cube.commit());
        // NaN equals nothing, itself included, so an ordinary comparison would fail for the cases
        // that expect a missing cell.
        EXPECT_THAT(cube.cell(Plan, Result), ::testing::NanSensitiveDoubleNear(plan, 1e-12)) << text;
    }
}

TEST(Calculations, OfCategoriesStandInAllMeasures) {
    CalculatedCube cube;
    cube.build().done(cube.calculateCategory("\"Actual\" / \"Plan\""));
    // The calculated category is linked below the total to show further down that its value isn't
    // added there.
    cube.build().done(qmdsmvInsertDrill(cube.build().driver(), cube.build().connection(), AllScenarios, Derived, 0));
    cube.fill();
    cube.build().done(cube.commit());
    // The same calculation works with the values of each measure: sales give 50 / 40, costs 20 /
    // 12.
    EXPECT_EQ(cube.cell(Derived, Sales), 50 / 40.0);
    EXPECT_EQ(cube.cell(Derived, Costs), 20 / 12.0);
    // This is 10 + 30 + 50, without the 1.25 of the calculated category below it.
    EXPECT_EQ(cube.cell(AllScenarios, Sales), 90);
    // It can get another one, though it is linked now, and lose it.
    cube.build().done(cube.calculateCategory("\"102\" - \"101\""));
    cube.build().done(cube.commit());
    EXPECT_EQ(cube.cell(Derived, Sales), 10);
    // A null text takes the calculation away. The category has no rows of its own, so its cells
    // are missing afterwards.
    cube.build().done(qmdsmvSetCategoryCalculation(cube.build().driver(), cube.build().connection(), Derived, nullptr));
    cube.build().done(cube.commit());
    EXPECT_TRUE(std::isnan(cube.cell(Derived, Sales)));
}

TEST(Calculations, MakeAveragesOfMeasuresThatKeepTheirRows) {
    CalculatedCube cube;
    // The measure names itself by its id, as the average is made from its own rows.
    cube.build().done(cube.calculateMeasure("avg_rollup(\"1104\")", Average));
    cube.fill();
    cube.build().done(cube.commit());
    EXPECT_EQ(cube.cell(Plan, Average), 20);
    // The average is taken over the rows, (10 + 30 + 50) / 3 = 30. An average of the two
    // scenarios' averages, 20 and 50, would give 35.
    EXPECT_EQ(cube.cell(AllScenarios, Average), 30);
    EXPECT_EQ(cube.calculateMeasure("wt_avg_rollup(\"1104\", \"Sales\")", Average), qmds::StatusFailed);
    // A second cube gets its weighted average before it has any rows.
    CalculatedCube weighted;
    weighted.build().done(weighted.calculateMeasure("wt_avg_rollup(\"1104\", \"The \"\"costs\"\"\")", Average));
    weighted.fill();
    weighted.build().done(weighted.commit());
    // Each value is weighted with the costs of its row: 280 / 12, about 23.33, where the plain
    // average is 20.
    EXPECT_EQ(weighted.cell(Plan, Average), (10 * 4 + 30 * 8) / 12.0);
}

TEST(Calculations, RefuseWhatTheyCantUnderstand) {
    // Puts a 1 into as many pairs of parentheses as asked for. 200 are accepted and 201 refused,
    // so these cases fix the limit exactly.
    const auto nested = [](int depth) { return std::string(depth, '(') + "1" + std::string(depth, ')'); };
    std::string powers = "1";
    // Powers group from the right, so a long chain nests deeply without a single parenthesis. It
    // has to end in a SyntaxError as well, not in an exhausted stack.
    for (int i = 0; i < 100000; ++i) powers += "^1";
    const std::pair<std::string, Error> cases[] = {
        {"", Error::OutOfMemory},
        {"1 +", Error::SyntaxError},
        {"1 2", Error::SyntaxError},
        {"(1", Error::SyntaxError},
        {"\"Sales", Error::SyntaxError},
        {".", Error::SyntaxError},
        {"1 > 2", Error::SyntaxError},
        {"(1 > 2) + 1", Error::SyntaxError},
        {"iff(1, 2, 3)", Error::SyntaxError},
        {"iff(1 > 2, 2)", Error::SyntaxError},
        {"share(1)", Error::SyntaxError},
        {"avg_rollup(\"Sales\")", Error::SyntaxError},
        {"1 + avg_rollup(\"1103\")", Error::SyntaxError},
        {"\"Profit\" + 1", Error::NameNotFound},
        {"\"Plan\"", Error::NameNotFound},
        {nested(200), Error::None},
        {nested(201), Error::SyntaxError},
        {nested(60000), Error::SyntaxError},
        {powers, Error::SyntaxError},
    };
    CalculatedCube cube;
    for (const auto& [text, error] : cases) {
        // Without this, the error of an earlier case would still be there when a case expects
        // none.
        cube.build().driver().context().clearError();
        EXPECT_EQ(cube.calculateMeasure(text), error == Error::None ? qmds::StatusOk : qmds::StatusFailed);
        EXPECT_EQ(cube.error(), error) << text.substr(0, 50);
    }
    EXPECT_EQ(cube.calculateMeasure("1 + \"Profit\""), qmds::StatusFailed);
    EXPECT_THAT(cube.build().driver().error(), ::testing::HasSubstr("not found in the cube. (Profit)"));
    // What was refused last has left the calculation before it.
    cube.fill();
    cube.build().done(cube.commit());
    // The 1 comes from the 200 nested parentheses, the only case in the list that was accepted.
    EXPECT_EQ(cube.cell(Plan, Result), 1);
}

// Whatever the compiler accepts, the evaluator can run.
TEST(Calculations, OfRandomWordsFailOrRun) {
    // The pieces are joined without spaces and include an unknown name, unfinished calls and a
    // lone dot, so most texts are nonsense on purpose.
    const char* words[] = {"\"Sales\"", "\"1101\"", "\"?\"", "1",    "2.5", "(",     "(",      ")",    ")",    ",",
                           "+",         "-",        "*",     "/",    "^",   "<",     "and",    "or",   "null", "iff(",
                           "isnull(",   "max(",     "avg",   "\"\"", ".",   "dmin(", "share(", "1 > 2"};
    // The fixed seed gives the same texts on every run, so a failure can be repeated.
    std::mt19937 random(1);
    CalculatedCube cube;
    int compiled = 0;
    for (int i = 0; i < 20000; ++i) {
        std::string text;
        for (auto count = 1 + random() % 8; count > 0; --count) text += words[random() % std::size(words)];
        const auto calculation = compileMeasure(cube.build().cube(), Result, text);
        if (!calculation) continue;
        const auto program = qmds::Program::decode(calculation->code, qmds::Kind::MeasureCalculation);
        ASSERT_TRUE(program) << text;
        const std::vector<QmdsValue> operands(program->operands().size(), QmdsValue::int32(3));
        // The operands are all 3, and their number is the one the program itself asks for. Other
        // errors from running are allowed; only a program that needs more operands than it
        // declares fails the test.
        EXPECT_NE(qmds::Evaluator().run(*program, {{}, operands, nullptr, {}}).status, Error::TooFewOperands) << text;
        ++compiled;
    }
    // Texts that don't compile are skipped, so without this the test would pass even if the
    // compiler refused everything.
    EXPECT_GT(compiled, 100);
}

TEST(Calculations, NeverNeedThemselves) {
    CalculatedCube cube;
    // The two measures need each other. Each calculation is accepted when it is set, and the ring
    // shows only at the commit.
    cube.build().done(cube.calculateMeasure("\"Nothing\" + 1"));
    cube.build().done(cube.calculateMeasure("\"1103\" + 1", Nothing));
    EXPECT_EQ(cube.commit(), qmds::StatusFailed);
    EXPECT_EQ(cube.error(), Error::Cycle);
    // A constant breaks the ring of the measures, so the next failure can come only from the
    // category, which names itself by its id.
    cube.build().done(cube.calculateMeasure("2", Nothing));
    cube.build().done(cube.calculateCategory("\"103\" + 1"));
    EXPECT_EQ(cube.commit(), qmds::StatusFailed);
    EXPECT_EQ(cube.error(), Error::Cycle);
    // In a category's calculation an unknown name is found at the commit, whereas a measure's
    // calculation is refused as soon as it is set.
    cube.build().done(cube.calculateCategory("\"Plan\" + \"Unknown\""));
    EXPECT_EQ(cube.commit(), qmds::StatusFailed);
    EXPECT_EQ(cube.error(), Error::NameNotFound);
    cube.build().done(cube.calculateCategory("\"Plan\" * 2"));
    // Rows can still be added after the failed commits, and the corrected calculation then gives
    // 40 * 2 = 80.
    cube.fill();
    cube.build().done(cube.commit());
    EXPECT_EQ(cube.cell(Derived, Sales), 80);
    EXPECT_EQ(cube.calculateCategory("1", Plan), qmds::StatusFailed);  // it has rows
    EXPECT_EQ(cube.error(), Error::CategoryNotCalculable);
}

}  // namespace
}  // namespace local::testing
