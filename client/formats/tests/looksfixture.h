// A report on the sales cube with all that formats it. Sales have two decimals, costs are percentages.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/formats/calculations/calculator.h"
#include "client/formats/celllooks.h"
#include "client/grid/tests/gridfixture.h"

namespace formats {

// Gives the tests a sales report that a calculator, a format list and the looks already serve. A
// test changes the report through change() or its wrappers setFormat() and calculate(), then asks
// look() or cellText() what a cell shows.
class LooksTest : public grid::GridTest {
  protected:
    using AxisId = grid::AxisId;

    void SetUp() override {
        // The base goes first, since dress() alters the cube and needs report().
        GridTest::SetUp();
        dress();
    }

    // The format texts go into the cube before the FormatList is made from it. Both texts end in
    // "~" and the number of decimals: 2 for sales, 0 for costs.
    void dress() {
        alter([](QmdsConnection cube) {
            const auto put = [cube](QmdsId measure, const char* text) {
                EXPECT_EQ(qmdsInsertText(cube, static_cast<std::uint16_t>(qmds::ObjectKind::Measure), measure,
                                         static_cast<std::uint16_t>(qmds::TextKind::Format), text),
                          qmds::StatusOk);
            };
            put(salescube::Sales, "#,##0~2");
            put(salescube::Costs, "11110%~0");
        });
        calculator.emplace(report());
        formats.emplace(sales());
        looks.emplace(report(), *formats, *support::Region::find("en-US"));
        report().use(*calculator);
        report().use(*looks);
        looks->prepare();
    }

    template <class Edit>
    void change(Edit&& edit) {
        grid::Change change(report(), grid::UndoText::DrillDown);
        // EXPECT and not ASSERT, so done() is called even after an outcome other than Done.
        EXPECT_EQ(edit(report().edit()), grid::Outcome::Done);
        change.done();
    }
    grid::MemberRef member(AxisId axis, grid::Position position) { return {axis, report().axis(axis).at(position, 0)}; }
    void setFormat(AxisId axis, grid::Position position, const Format& format) {
        change([&](grid::Editor& editor) {
            return editor.setFormat(std::vector{member(axis, position)}, formats->add(format));
        });
    }
    // Puts a calculation of two members behind them.
    void calculate(AxisId axis, grid::CalculationRequest::Operation operation) {
        grid::CalculationRequest request;
        request.operation = operation;
        request.members = {member(axis, 0), member(axis, 1)};
        change([&](grid::Editor& editor) { return editor.addCalculated({axis, 1, 0}, request); });
    }
    QmdsValue value(grid::Position row, grid::Position column) {
        QmdsValue value;
        // Both ranges name their first and last place, so {row, row} by {column, column} is the
        // one value there is room for.
        report().cells().read({row, row}, {column, column}, {&value, 1});
        return value;
    }
    const CellLook& look(grid::Position row, grid::Position column) {
        return looks->cell(row, column, value(row, column));
    }
    std::string cellText(grid::Position row, grid::Position column) {
        return looks->text(row, column, value(row, column));
    }

    // Optional, because they can be made only once SetUp has a report. They go in reverse order,
    // so the looks end before the formats they were given.
    std::optional<Calculator> calculator;
    std::optional<FormatList> formats;
    std::optional<CellLooks> looks;
};

}  // namespace formats
