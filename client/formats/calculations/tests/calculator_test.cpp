/*
 * Checks calculations from the request to the shown figure. The fixture connects a calculator to a
 * small sales report; the tests add calculated rows and columns through the editor, read cells
 * back by position and compare them with figures worked out by hand. Others compare labels,
 * explanations, whole tables or saved files. Positions count what stands on an axis at that
 * moment, so an added, hidden or sorted member changes what a later position means. Edits run
 * inside a `grid::Change` that is done before the cells are read.
 */
#include "client/formats/calculations/calculator.h"

#include "client/formats/calculations/expressionxml.h"
#include "client/grid/tests/gridfixture.h"
#include "client/grid/valuetext.h"
#include "client/support/xml.h"

namespace formats {
namespace {

using grid::AxisId;
using grid::CalculationRequest;
using grid::MemberRef;
using testing::ElementsAre;
using Operation = CalculationRequest::Operation;

// Rows Drinks, Bread and All products, columns 2024, 2025 and All years. Sales of 6 and 6 in 2024, ten times that in
// 2025.
class CalculatorTest : public grid::GridTest {
  protected:
    // The base class goes first, since the calculator is built on its report. Until `use` is
    // called, the report doesn't know the calculator.
    void SetUp() override {
        GridTest::SetUp();
        calculator.emplace(report());
        report().use(*calculator);
    }

    // Turns a position into a member of level 0. The result names the member itself, so unlike the
    // position it can be kept while others are added.
    MemberRef member(AxisId axis, int position) { return {axis, report().axis(axis).at(position, 0)}; }

    // Puts a calculation behind all others of its axis and gives its position.
    grid::Position add(AxisId axis, Operation operation, std::vector<int> members, CalculationRequest request = {}) {
        // The request is a copy, so a caller can use one prepared request, with a base for
        // instance, for several calls.
        request.operation = operation;
        for (const int position : members) request.members.push_back(member(axis, position));
        grid::Change change(report(), grid::UndoText::DrillDown);
        std::vector<grid::MemberId> added;
        // The last of `members` is also the place where the calculation is put: it comes directly
        // behind that member. With {1, 0} it stands behind position 0 and pushes position 1 along.
        EXPECT_EQ(report().edit().addCalculated({axis, members.back(), 0}, request, &added), grid::Outcome::Done);
        change.done();
        return added.empty() ? grid::NoPosition : report().axis(axis).next(added.front());
    }
    // Reads a range of one row and one column, straight into a single value.
    QmdsValue cell(grid::Position row, grid::Position column) {
        QmdsValue value;
        report().cells().read({row, row}, {column, column}, {&value, 1});
        return value;
    }
    // Checks the state first, so that a missing value is reported as missing and not just as a
    // wrong figure.
    double number(grid::Position row, grid::Position column) {
        const QmdsValue value = cell(row, column);
        EXPECT_TRUE(qmds::isPresent(value.state)) << "state " << static_cast<int>(value.state);
        return qmds::unpack(value).toDouble();
    }

    // Optional because the report it needs is there only from `SetUp` on.
    std::optional<Calculator> calculator;
};

// All values are of column 0, the year 2024, where both operands are 6: the power is 6 ^ 6 =
// 46656, and growth from 6 to 6 is 0. The labels show which operations put a sign between the
// operands and which put a name round them.
TEST_F(CalculatorTest, CalculatesRowsWithTheirLabels) {
    const struct {
        Operation operation;
        double value;
        const char* label;
    } cases[] = {
        {Operation::Add, 12, "Drinks + Bread"},
        {Operation::Subtract, 0, "Drinks - Bread"},
        {Operation::Multiply, 36, "Drinks * Bread"},
        {Operation::Divide, 1, "Drinks / Bread"},
        {Operation::Power, 46656, "Drinks ^ Bread"},
        {Operation::Percent, 1, "Percent(Drinks, Bread)"},
        {Operation::Minimum, 6, "Minimum(Drinks, Bread)"},
        {Operation::Maximum, 6, "Maximum(Drinks, Bread)"},
        {Operation::Average, 6, "Average(Drinks, Bread)"},
        {Operation::Rollup, 12, "Rollup(Drinks, Bread)"},
        {Operation::Growth, 0, "Percent Growth(Drinks, Bread)"},
    };
    for (const auto& [operation, value, label] : cases) {
        const grid::Position row = add(AxisId::Rows, operation, {0, 1});
        EXPECT_EQ(number(row, 0), value) << label;
        EXPECT_EQ(report().axis(AxisId::Rows).label(member(AxisId::Rows, row).member), label);
        grid::Change change(report(), grid::UndoText::DrillDown);
        // Takes the row away again, so that each case starts with the same rows and positions.
        report().edit().remove(std::vector{member(AxisId::Rows, row)});
        change.done();
    }
}

// The quotient is worked out last, unless the row's precedence is raised.
TEST_F(CalculatorTest, LetsCalculationsMeet) {
    // The members are given as 2025, then 2024, so the column is 2025 / 2024.
    const grid::Position ratio = add(AxisId::Columns, Operation::Divide, {1, 0});
    const grid::Position sum = add(AxisId::Rows, Operation::Add, {0, 1});
    // The sums come first: (60 + 60) / (6 + 6) = 10. The explanation below must show the same
    // order.
    EXPECT_EQ(number(sum, ratio), 10);
    EXPECT_EQ(calculator->explain(sum, ratio, -1),
              "Filter:\tSales\n\nValue:\t10\n\nCalculation:\t([2025, Drinks] = 60 + [2025, Bread] = 60) / "
              "([2024, Drinks] = 6 + [2024, Bread] = 6)");
    // A cell without calculations gets no part that explains one.
    EXPECT_EQ(calculator->explain(0, 0, -1), "Filter:\tSales\n\nValue:\t6\n\n");
    {
        grid::Change change(report(), grid::UndoText::DrillDown);
        report().edit().setPrecedence(member(AxisId::Rows, sum), true);
        change.done();
    }
    // Now the row's sum is worked out last, over the quotients: 60 / 6 + 60 / 6 = 20.
    EXPECT_EQ(number(sum, ratio), 20);
}

// Each operation on the rows with each one on the columns, both orders of precedence: what arithmetic on the cells
// says.
TEST_F(CalculatorTest, AgreesWithArithmeticWhereverTwoMeet) {
    // An operation together with plain arithmetic for it. The type is needed because it decides
    // which of two calculations is worked out last.
    struct Case {
        Operation operation;
        Type type;
        double (*apply)(double, double);
    };
    constexpr Case cases[] = {
        {Operation::Add, Type::Sum, [](double a, double b) { return a + b; }},
        {Operation::Subtract, Type::Sum, [](double a, double b) { return a - b; }},
        {Operation::Multiply, Type::Product, [](double a, double b) { return a * b; }},
        {Operation::Divide, Type::Product, [](double a, double b) { return a / b; }},
        {Operation::Average, Type::Product, [](double a, double b) { return (a + b) / 2; }},
        {Operation::Maximum, Type::Function, [](double a, double b) { return std::max(a, b); }},
        {Operation::Minimum, Type::Function, [](double a, double b) { return std::min(a, b); }},
    };
    const auto edit = [this](auto&& change) {
        grid::Change guard(report(), grid::UndoText::DrillDown);
        EXPECT_EQ(change(report().edit()), grid::Outcome::Done);
        guard.done();
    };
    // Drinks and Bread have equal figures, which would hide a wrong order of operands. Tea has 2
    // and 20, Ale 4 and 40.
    edit([](grid::Editor& editor) { return editor.drillDown({AxisId::Rows, 0, 0}); });
    // Read before anything is calculated, so the expected values rest on plain cells only.
    const double cells[2][2] = {{number(0, 0), number(0, 1)}, {number(1, 0), number(1, 1)}};  // Tea and Ale
    for (const Case& row : cases)
        for (const Case& column : cases) {
            const MemberRef ofRow = member(AxisId::Rows, add(AxisId::Rows, row.operation, {0, 1}));
            const MemberRef ofColumn = member(AxisId::Columns, add(AxisId::Columns, column.operation, {0, 1}));
            // Works out the crossing both ways. With a sum on the rows and a quotient on the
            // columns, the row last gives 2 / 20 + 4 / 40 = 0.2, the column last gives (2 + 4) /
            // (20 + 40) = 0.1.
            const auto value = [&](bool rowLast) {
                const auto inner = [&](int i) {
                    return rowLast ? column.apply(cells[i][0], cells[i][1]) : row.apply(cells[0][i], cells[1][i]);
                };
                return rowLast ? row.apply(inner(0), inner(1)) : column.apply(inner(0), inner(1));
            };
            // Without raised precedence the greater type comes last, and the row where both are
            // equal. Both calculations stand at position 2, directly behind their operands.
            EXPECT_DOUBLE_EQ(number(2, 2), value(row.type >= column.type)) << calculator->explain(2, 2, -1);
            edit([&](grid::Editor& editor) { return editor.setPrecedence(ofRow, true); });
            EXPECT_DOUBLE_EQ(number(2, 2), value(true)) << calculator->explain(2, 2, -1);
            // The row has to be lowered before the column is raised, or both would claim to be
            // last.
            edit([&](grid::Editor& editor) { return editor.setPrecedence(ofRow, false); });
            edit([&](grid::Editor& editor) { return editor.setPrecedence(ofColumn, true); });
            EXPECT_DOUBLE_EQ(number(2, 2), value(false)) << calculator->explain(2, 2, -1);
            // Without this the next pair wouldn't stand at position 2, where the checks look.
            edit([&](grid::Editor& editor) { return editor.remove(std::vector{ofRow, ofColumn}); });
        }
}

// Along the years, totals left out.
TEST_F(CalculatorTest, SumsUpAndCompares) {
    // The pool's number of the year 2024, which serves as the base of the percentages below.
    const grid::PoolNumber first = report().axis(AxisId::Columns).expression(member(AxisId::Columns, 0).member);
    CalculationRequest ofFirst;
    ofFirst.second = first;
    CalculationRequest withoutBase = ofFirst;
    withoutBase.withoutBase = true;
    // Drinks have 6 and 60, so the running total is 6, then 6 + 60 = 66.
    const grid::Position total = add(AxisId::Rows, Operation::Accumulate, {0});
    EXPECT_EQ(number(total, 0), 6);
    EXPECT_EQ(number(total, 1), 66);
    // Running totals of running totals: the second has 6 and 6 + 66 = 72, the third 6 and 6 + 72 =
    // 78. Each stands behind the one it sums up, so the earlier positions still hold.
    const grid::Position again = add(AxisId::Rows, Operation::Accumulate, {total}),
                         third = add(AxisId::Rows, Operation::Accumulate, {again});
    EXPECT_EQ(number(again, 1), 6 + 66);
    EXPECT_EQ(number(third, 1), 6 + 72);
    // Read once more, to show that the totals built on this one left it as it was.
    EXPECT_EQ(number(total, 1), 66);
    const auto choose = [this](QmdsId measure) {
        grid::Change change(report(), grid::UndoText::DrillDown);
        EXPECT_EQ(report().edit().choose(measure), grid::Outcome::Done);
        change.done();
    };
    // Costs are half of sales, so the total is 3 + 30 = 33. The calculation has to follow the
    // chosen measure.
    choose(salescube::Costs);
    EXPECT_EQ(number(total, 1), 33) << "of the measure that is shown";
    choose(salescube::Sales);
    // The base is number 0, which names nothing, so no calculation may come of it.
    const CalculationRequest ofNothing{
        .operation = Operation::PercentOfBase, .members = {member(AxisId::Rows, 0)}, .second = grid::PoolNumber{0}};
    EXPECT_NE(report().edit().addCalculated({AxisId::Rows, 0, 0}, ofNothing), grid::Outcome::Done);
    // Against the base of 6 the years are 6 / 6 = 1 and 60 / 6 = 10. This row goes in behind row 0
    // and moves the running totals down, so their positions aren't used from here on.
    const grid::Position ofBase = add(AxisId::Rows, Operation::PercentOfBase, {0}, ofFirst);
    EXPECT_EQ(number(ofBase, 0), 1);
    EXPECT_EQ(number(ofBase, 1), 10);
    const grid::Position summed = add(AxisId::Rows, Operation::CumulativePercent, {0}, ofFirst);
    // The sum up to 2025 against the base: (6 + 60) / 6 = 11.
    EXPECT_EQ(number(summed, 1), 11);
    // With the base left out, its own column has no value and 2025 starts the sum: 60 / 6 = 10.
    const grid::Position others = add(AxisId::Rows, Operation::CumulativePercent, {0}, withoutBase);
    EXPECT_EQ(cell(others, 0).state, qmds::State::Missing);
    EXPECT_EQ(number(others, 1), 10);
    const grid::Position growth = add(AxisId::Columns, Operation::Growth, {0, 1});
    // Growth from 6 to 60 is 60 / 6 - 1 = 9.
    EXPECT_EQ(number(0, growth), 9);
}

// A column that sums up others, standing between them, is added to nothing. Nor are figures of several measures.
TEST_F(CalculatorTest, RunningTotalsHoldEachValueOnce) {
    const grid::Position total = add(AxisId::Rows, Operation::Accumulate, {0});
    const grid::Axis& columns = report().axis(AxisId::Columns);
    // Giving 2024 last puts the sum directly behind it, and so before 2025.
    add(AxisId::Columns, Operation::Add, {1, 0});
    EXPECT_LT(columns.find("2025 + 2024"), columns.find("2025"));
    // 6 + 60. Had the column between them been added too, it would be 132.
    EXPECT_EQ(number(total, columns.find("2025")), 66);
}

TEST_F(CalculatorTest, RunningTotalsKeepCalculatedMeasuresApart) {
    const grid::Position total = add(AxisId::Rows, Operation::Accumulate, {0});
    const grid::Axis& columns = report().axis(AxisId::Columns);
    grid::Change change(report(), grid::UndoText::DrillDown);
    EXPECT_EQ(report().edit().insert({AxisId::Columns, 0, 0}, std::vector<QmdsId>{salescube::AllMeasures},
                                     grid::Insert::OutsideAll),
              grid::Outcome::Done);
    // With the measures outside the years, each measure takes three columns, so Costs begin at
    // position 3. Level 1 is the outer one.
    const MemberRef sales{AxisId::Columns, columns.at(0, 1)}, costs{AxisId::Columns, columns.at(3, 1)};
    EXPECT_EQ(
        report().edit().addCalculated({AxisId::Columns, 3, 1},
                                      CalculationRequest{.operation = Operation::Subtract, .members = {sales, costs}}),
        grid::Outcome::Done);
    // Brings the years outside, so that Sales, Costs and their difference stand side by side
    // within each year. A running total must then skip over the neighbours that belong to other
    // measures.
    EXPECT_EQ(report().edit().moveGroup({AxisId::Columns, 0, 0}, {AxisId::Columns, 0, 1}), grid::Outcome::Done);
    change.done();
    std::string shown;
    for (grid::Position column = 0; column < columns.count(); ++column)
        shown += grid::valueText(cell(total, column)) + " ";
    // Three columns for each year. The difference runs as 3, then 3 + 30 = 33, just as a measure
    // of the cube would, and the total over the years has no running total.
    EXPECT_EQ(shown, "6 3 3 66 33 33 na na na ");
}

// Years on the layers narrow what stands on the columns, and so the base.
TEST_F(CalculatorTest, BasesLieInTheLayerThatIsShown) {
    // A report of its own, in another mode than the fixture's, and therefore with a calculator of
    // its own.
    grid::Grid reporter(sales(), host, grid::Mode::Reporter);
    Calculator calculations(reporter);
    reporter.use(calculations);
    const std::pair<AxisId, std::vector<QmdsId>> axes[] = {
        {AxisId::Rows, {salescube::Drinks}},
        {AxisId::Columns, {salescube::AllYears, salescube::Year2025}},
        {AxisId::Layers, {salescube::Year2025}}};
    grid::Change change(reporter);
    for (const auto& [axis, members] : axes)
        EXPECT_EQ(reporter.edit().insert({axis, -1, 0}, members, grid::Insert::After), grid::Outcome::Done);
    const grid::Axis& columns = reporter.axis(AxisId::Columns);
    CalculationRequest ofAll{.operation = Operation::PercentOfBase,
                             .members = {{AxisId::Rows, reporter.axis(AxisId::Rows).at(0, 0)}}};
    // The base is the column for all years, not the year on the layers.
    ofAll.second = columns.expression(columns.at(0, 0));
    EXPECT_EQ(reporter.edit().addCalculated({AxisId::Rows, 0, 0}, ofAll), grid::Outcome::Done);
    change.done();
    // The layer narrows all years to 2025, so that column shows 60 and not 66. The base is
    // narrowed in the same way, and both shares are 60 / 60 = 1.
    EXPECT_EQ(text(reporter), " All years 2025|Drinks 60 60|Percent of Base(Drinks, All years) 1 1|");
}

// Running totals along both axes, each inside another calculation, don't wait for each other.
TEST_F(CalculatorTest, RunningTotalsThatMeetHaveNoValue) {
    // The order matters: each sum takes the position of a running total that was added before it.
    const grid::Position row = add(AxisId::Rows, Operation::Accumulate, {0}),
                         column = add(AxisId::Columns, Operation::Accumulate, {0}),
                         rowSum = add(AxisId::Rows, Operation::Add, {0, row}),
                         columnSum = add(AxisId::Columns, Operation::Add, {0, column});
    // Drinks in 2025 and their running total up to then. The column is found by its label, since
    // the calculated ones have moved it.
    EXPECT_EQ(number(rowSum, report().axis(AxisId::Columns).find("2025")), 60 + 66);
    // Here each sum needs a running total along the other axis. The cell must come back without a
    // value rather than wait endlessly.
    EXPECT_EQ(grid::valueText(cell(rowSum, columnSum)), "na");
}

// Each line's share of what stands over it.
TEST_F(CalculatorTest, ComparesWithSubtotals) {
    // Runs one edit in a change of its own and expects it to succeed.
    const auto edit = [this](auto&& change) {
        grid::Change guard(report(), grid::UndoText::DrillDown);
        EXPECT_EQ(change(report().edit()), grid::Outcome::Done);
        guard.done();
    };
    // Tea and Ale below Drinks, then Bread, and their total.
    edit([](grid::Editor& editor) {
        return editor.insert({AxisId::Rows, 0, 0}, std::vector<QmdsId>{salescube::AllProducts},
                             grid::Insert::InsideHere);
    });
    const grid::Axis& rows = report().axis(AxisId::Rows);
    CalculationRequest ofSubtotals;
    // No base is given: the mark alone makes each line's total the base.
    ofSubtotals.ofSubtotals = true;
    const grid::Position share = add(AxisId::Columns, Operation::PercentOfBase, {0}, ofSubtotals);
    std::string shares;
    for (grid::Position row = 0; row < rows.count(); ++row)
        shares += rows.label(rows.at(row, 0)) + " " + grid::valueText(cell(row, share)) + "|";
    // Tea is 2 / 6 and Ale 4 / 6 of Drinks, Bread is 6 / 12 of all products. Drinks and all
    // products, which are totals themselves, give 1.
    EXPECT_EQ(shares, "Tea 0.3333333333333333|Ale 0.6666666666666666|Drinks 1|Bread 0.5|All products 1|");
}

// A hidden year still counts, and each measure is summed up for itself.
TEST_F(CalculatorTest, StaysRightWhenYearsAreHiddenAndNested) {
    const grid::Position total = add(AxisId::Rows, Operation::Accumulate, {0});
    const auto edit = [this](auto&& change) {
        grid::Change guard(report(), grid::UndoText::DrillDown);
        EXPECT_EQ(change(report().edit()), grid::Outcome::Done);
        guard.done();
    };
    edit([&](grid::Editor& editor) { return editor.hide(std::vector{member(AxisId::Columns, 0)}); });
    // Column 0 is 2025 now, and the hidden 6 of 2024 is still in its total.
    EXPECT_EQ(number(total, 0), 66);
    edit([&](grid::Editor& editor) { return editor.unhide(AxisId::Columns); });
    // Also where they were fetched already.
    const auto shown = [&](const char* year) {
        // Fetches the range first and then takes the stored value, unlike `cell`, which reads.
        // Values stored before an edit would show up here if they were kept by mistake.
        report().cells().fetch({0, total}, {0, 2});
        return grid::valueText(report().cells().value(total, report().axis(AxisId::Columns).find(year)));
    };
    EXPECT_EQ(shown("2024") + " " + shown("2025"), "6 66");
    const auto sort = [](grid::SortOrder order) {
        // The inner function is called after the outer one has returned, so it holds the order by
        // value.
        return [order](grid::Editor& editor) {
            return editor.sort(AxisId::Columns, {.by = grid::SortBy::Label, .order = order});
        };
    };
    edit(sort(grid::SortOrder::Descending));
    // The total follows the order on the axis: 2025 starts with 60, and 2024 adds its 6.
    EXPECT_EQ(shown("2024") + " " + shown("2025"), "66 60");
    edit(sort(grid::SortOrder::Ascending));
    edit([&](grid::Editor& editor) { return editor.hide(std::vector{member(AxisId::Columns, 0)}); });

    edit([](grid::Editor& editor) {
        return editor.insert({AxisId::Columns, 0, 0}, std::vector<QmdsId>{salescube::AllMeasures},
                             grid::Insert::OutsideAll);
    });
    // Sales 2025, Ever; Costs 2025, Ever
    EXPECT_EQ(number(total, 0), 66);
    EXPECT_EQ(number(total, 2), 33);

    // Sales and Costs in 2025, the same for ever
    edit([](grid::Editor& editor) { return editor.moveGroup({AxisId::Columns, 0, 0}, {AxisId::Columns, 0, 1}); });
    EXPECT_EQ(number(total, 0), 66);
    EXPECT_EQ(number(total, 1), 33);
}

// A file read by another report shows the same figures and is written again as it was.
TEST_F(CalculatorTest, StandsInReportFiles) {
    CalculationRequest ofFirst;
    ofFirst.second = report().axis(AxisId::Columns).expression(member(AxisId::Columns, 0).member);
    add(AxisId::Rows, Operation::Add, {0, 1});
    add(AxisId::Rows, Operation::Accumulate, {1});
    add(AxisId::Rows, Operation::CumulativePercent, {0}, ofFirst);
    // The request still has its base of 2024, but the mark for subtotals takes its place. `add`
    // copied the request, so the row before isn't affected.
    ofFirst.ofSubtotals = true;
    add(AxisId::Rows, Operation::PercentOfBase, {0}, ofFirst);
    add(AxisId::Columns, Operation::Growth, {0, 1});
    // Writes the report and the names it uses below two separate elements of one document, and
    // gives the text of both.
    const auto save = [](grid::Grid& grid) {
        pugi::xml_document document;
        grid.write(document.append_child("ReportSpecification"));
        grid.writeNames(document.append_child("QMDSConnection"));
        std::ostringstream text;
        document.print(text);
        return text.str();
    };
    const std::string file = save(report());
    pugi::xml_document document;
    // The text has two outermost elements, so it is parsed as a fragment.
    ASSERT_TRUE(document.load_string(file.c_str(), pugi::parse_default | pugi::parse_fragment));
    grid::Grid other(sales(), host);
    Calculator calculations(other);
    other.use(calculations);
    // The names are read first, although they are written last, because the report's calculations
    // refer to them.
    other.readNames(document.child("QMDSConnection"));
    other.read(document.child("ReportSpecification"));
    EXPECT_EQ(text(other), text(report()));
    // Compares the whole text, so that a lost mark or a changed order is noticed even where the
    // figures agree.
    EXPECT_EQ(save(other), file);
}

// The grid's own values are operands like others, and a rank is explained by what it ranks.
TEST_F(CalculatorTest, TakesRanksFromTheGrid) {
    const auto edit = [this](auto&& change) {
        grid::Change guard(report(), grid::UndoText::DrillDown);
        EXPECT_EQ(change(report().edit()), grid::Outcome::Done);
        guard.done();
    };
    edit([](grid::Editor& editor) { return editor.drillDown({AxisId::Rows, 0, 0}); });  // Tea 2, 20; Ale 4, 40
    grid::MemberId rank = 0;
    edit([&](grid::Editor& editor) { return editor.rank({AxisId::Columns, 0, 0}, {}, &rank); });
    // The editor hands out the new member, and the axis tells where it stands.
    const grid::Position ranks = report().axis(AxisId::Columns).next(rank);
    // The rank is read rather than written down as a number. By now row 0 is Ale, as the
    // explanation below says.
    const double first = number(0, ranks);
    CalculationRequest ten;
    // Has to be a double: a whole number could be taken for a number of the pool.
    ten.second = 10.0;
    const grid::Position tenfold = add(AxisId::Columns, Operation::Multiply, {static_cast<int>(ranks)}, ten);
    EXPECT_EQ(number(0, tenfold), 10 * first);
    EXPECT_EQ(calculator->explain(0, tenfold, -1), "Filter:\tSales\n\nValue:\t" +
                                                       std::to_string(static_cast<int>(10 * first)) +
                                                       "\n\nCalculation:\tRank([Ale, 2024] = 4) * 10");

    // Ranks have no values as layers, so neither has what is made of them there.
    const QmdsId measures = salescube::AllMeasures;
    // The measures have to be on the layers before the swap, which then brings them to the columns
    // and the ranks to the layers.
    edit([&](grid::Editor& editor) {
        return editor.insert({AxisId::Layers, -1, 0}, {&measures, 1}, grid::Insert::Replace);
    });
    edit([](grid::Editor& editor) { return editor.swapAxes(AxisId::Columns, AxisId::Layers); });
    // Makes the calculation with the rank the layer that is shown.
    report().setCurrent({AxisId::Layers, tenfold, 0});
    EXPECT_FALSE(qmds::isPresent(cell(0, 0).state));
}

TEST_F(CalculatorTest, GathersByTheFiguresOfACalculatedLayer) {
    const auto edit = [this](auto&& change) {
        grid::Change guard(report(), grid::UndoText::DrillDown);
        EXPECT_EQ(change(report().edit()), grid::Outcome::Done);
        guard.done();
    };
    constexpr QmdsId measures = salescube::AllMeasures;
    // Puts the years on the rows, as these are what is gathered below.
    edit([](grid::Editor& editor) { return editor.swapAxes(AxisId::Rows, AxisId::Columns); });
    edit([&](grid::Editor& editor) {
        return editor.insert({AxisId::Layers, -1, 0}, {&measures, 1}, grid::Insert::Replace);
    });
    // The layer shown is Sales - Costs, which is 6 - 3 = 3 in 2024 and 60 - 30 = 30 in 2025 for
    // each product.
    report().setCurrent({AxisId::Layers, add(AxisId::Layers, Operation::Subtract, {0, 1}), 0});
    edit([this](grid::Editor&) {
        grid::Settings settings = report().settings();
        settings.shares = grid::Directions::Rows;
        report().set(settings);
        return grid::Outcome::Done;
    });
    // 2024 has only 6 of 66 and is gathered as "Other"; 2025 stays a row of its own. The total is
    // unchanged.
    EXPECT_EQ(text(report()), " Drinks Bread All products|Other 3 3 6|2025 30 30 60|All years 33 33 66|");
}

TEST_F(CalculatorTest, ExplainsForecasts) {
    grid::Change change(report(), grid::UndoText::DrillDown);
    EXPECT_EQ(report().edit().forecast(grid::ForecastMethod::Trend, 2), grid::Outcome::Done);
    change.done();
    // Bread goes from 6 to 60, so the trend rises by 54 a year: 114 in the first period, 168 in
    // the second, which is column 3.
    EXPECT_EQ(calculator->explain(1, 3, -1),
              "Filter:\tAll products , All years , Sales\n\nValue:\t168\n\n"
              "Calculation:\t[Forecast (Trend) Horizon 2 (2024, 2025), Bread] = 168");

    // The latest year first: time goes on as before, and products inside the years are no periods.
    grid::Change more(report(), grid::UndoText::Sort);
    EXPECT_EQ(report().edit().sort(AxisId::Columns, {grid::SortBy::Label, grid::SortOrder::Descending}),
              grid::Outcome::Done);
    more.done();
    grid::Position forecast = 0;
    // Sorting has moved the forecasts, so the first one is looked up by its kind. The loop counts
    // on there being one.
    while (report().axis(AxisId::Columns).kind(report().axis(AxisId::Columns).at(forecast, 0)) !=
           grid::MemberKind::Forecast)
        ++forecast;
    // The periods are still named in the order of time, not in that of the columns.
    EXPECT_THAT(calculator->explain(1, forecast, -1), testing::HasSubstr("(2024, 2025), Bread]"));
}

TEST_F(CalculatorTest, RefusesFilesWhereCalculationsAreMadeOfThemselves) {
    add(AxisId::Rows, Operation::Add, {0, 1});
    pugi::xml_document document;
    const pugi::xml_node pool = document.append_child("Connection").append_child("DataPool");
    ASSERT_TRUE(pool);
    const auto refer = [&](const char* id, const char* to) {
        // `pool` is const and `append_child` isn't. The copy is only another handle to the same
        // node, so the element lands in the document.
        pugi::xml_node expression = pugi::xml_node(pool).append_child("CatExp");
        expression.append_attribute("ExpId") = id;
        pugi::xml_node operation = expression.append_child("Op");
        operation.append_attribute("Code") = "+";
        // The same reference twice, because a sum of a single operand would be refused for that
        // reason instead.
        for (const char* each : {to, to}) operation.append_child("Ref").append_attribute("RefId") = each;
    };
    // A ring: T1 needs T2, T2 needs T3, and T3 needs T1 again.
    refer("T1", "T2");
    refer("T2", "T3");
    refer("T3", "T1");
    grid::Grid other(sales(), host);
    Calculator calculations(other);
    other.use(calculations);
    EXPECT_THROW(other.readNames(document.first_child()), support::ReadError);

    // Nor may they be made of endlessly many others.
    pugi::xml_node(pool).remove_children();
    // No ring this time, but a chain through tens of thousands of references. Each calculation
    // holds just one operation, so the limit on nested operations, which counts within one
    // calculation, doesn't stop it.
    for (int i = 1; i < 50000; ++i) refer(("T" + std::to_string(i)).c_str(), ("T" + std::to_string(i + 1)).c_str());
    grid::Grid third(sales(), host);
    Calculator more(third);
    third.use(more);
    EXPECT_THROW(third.readNames(document.first_child()), support::ReadError);
}

// Shares of the row: a calculated cell is divided by its own total; a percentage isn't.
TEST_F(CalculatorTest, ShowsSharesOfTotals) {
    add(AxisId::Rows, Operation::Percent, {0, 1});
    // Both are put behind Bread, so the sum, added later, pushes the percentage one row down.
    const grid::Position sum = add(AxisId::Rows, Operation::Add, {0, 1}), percent = sum + 1;
    grid::Settings settings = report().settings();
    settings.valueMode = grid::ValueMode::RowTotal;
    grid::Change change(report(), grid::UndoText::DrillDown);
    report().set(settings);
    change.done();
    // The row's own total is 12 + 120 = 132, and each year is divided by it.
    EXPECT_DOUBLE_EQ(number(sum, 0), 12 / 132.0);
    EXPECT_DOUBLE_EQ(number(sum, 1), 120 / 132.0);
    // 6 / 6 = 1 is a share already and stays as it is.
    EXPECT_EQ(number(percent, 0), 1);
}

// The years inside a sum are shares of what they have together.
TEST_F(CalculatorTest, ShowsSharesOfSubtotals) {
    const grid::Position sum = add(AxisId::Rows, Operation::Add, {0, 1});
    // Kept because the edits below change the positions, while the label still leads to the sum.
    const std::string label = report().axis(AxisId::Rows).fullLabel(sum);
    {
        grid::Change change(report(), grid::UndoText::DrillDown);
        const auto put = [&](AxisId axis, QmdsId category, grid::Insert how) {
            EXPECT_EQ(report().edit().insert({axis, 0, 0}, std::vector{category}, how), grid::Outcome::Done);
        };
        // With the measures on the columns, column 0 is Sales. The years move inside each product,
        // which gives the sum three rows.
        put(AxisId::Columns, salescube::AllMeasures, grid::Insert::Replace);
        put(AxisId::Rows, salescube::AllYears, grid::Insert::InsideAll);
        grid::Settings settings = report().settings();
        settings.valueMode = grid::ValueMode::ColumnSubtotal;
        report().set(settings);
        change.done();
    }
    const grid::Axis& rows = report().axis(AxisId::Rows);
    // 2024 and 2025 as shares of 12 + 120 = 132, then that total itself.
    const double shares[] = {12 / 132.0, 120 / 132.0, 1};
    grid::Position row = 0;
    while (row < rows.count() && !rows.fullLabel(row).starts_with(label)) ++row;
    // The message takes `row - 1` because the check has already moved on to the next row.
    for (const double share : shares) EXPECT_DOUBLE_EQ(number(row++, 0), share) << rows.fullLabel(row - 1);
}

}  // namespace
}  // namespace formats
