#include "client/formats/tests/looksfixture.h"

namespace formats {
namespace {

using Operation = grid::CalculationRequest::Operation;

TEST_F(LooksTest, WritesMeasuresAsTheCubeTells) {
    EXPECT_EQ(text(report()),
              " 2024 2025 All years|Drinks 6.00 60.00 66.00|Bread 6.00 60.00 66.00|"
              "All products 12.00 120.00 132.00|");
    change([](grid::Editor& editor) { return editor.choose(salescube::Costs); });
    EXPECT_EQ(cellText(0, 0), "300%");
}

// Measures on the columns keep their own formats beside each other, also where calculations cross them.
TEST_F(LooksTest, WritesEachMeasureInItsOwnWay) {
    change([](grid::Editor& editor) {
        return editor.insert({AxisId::Columns, 0, 0}, std::vector<QmdsId>{salescube::AllMeasures},
                             grid::Insert::Replace);
    });
    EXPECT_EQ(cellText(0, 0) + " " + cellText(0, 1), "66.00 3,300%");
    calculate(AxisId::Rows, Operation::Divide);
    EXPECT_EQ(cellText(2, 0) + " " + cellText(2, 1), "1.00 100%");
    calculate(AxisId::Columns, Operation::Subtract);
    EXPECT_EQ(cellText(0, 2), "33.00");
}

TEST_F(LooksTest, GivesNewCalculationsTheirNumbers) {
    calculate(AxisId::Rows, Operation::Growth);
    EXPECT_EQ(cellText(2, 0), "0.00%");
    EXPECT_TRUE(look(2, 0).font.italic);
    EXPECT_TRUE(looks->heading({AxisId::Rows, 2, 0}).font.italic);
    EXPECT_FALSE(look(0, 0).font.italic);
    // What the user sets for the column goes before that of a quotient, but leaves percentages as they are.
    Format money;
    money.numbers = {{0, formats->add(NumberFormat{NumberMask::GroupedMoney, 1})}};
    setFormat(AxisId::Columns, 0, money);
    calculate(AxisId::Rows, Operation::Divide);
    EXPECT_EQ(cellText(0, 0) + " " + cellText(2, 0) + " " + cellText(3, 0), "$6.0 $1.0 0.00%");
}

TEST_F(LooksTest, ShowsSharesAsPercentages) {
    change([this](grid::Editor&) {
        grid::Settings settings = report().settings();
        settings.valueMode = grid::ValueMode::RowTotal;
        report().set(settings);
        return grid::Outcome::Done;
    });
    EXPECT_EQ(cellText(0, 0), "9.09%");
}

// What only one side sets is kept; where both do, the later format wins.
TEST_F(LooksTest, MergesRowsWithColumns) {
    Format early, late;
    early.parts[Format::ValueFont] = formats->add(Font{.weight = Font::Bold});
    early.parts[Format::ValuePattern] = formats->add(Pattern{.style = 3});
    early.numbers = {{0, formats->add(NumberFormat{NumberMask::Plain, 2})}};
    late.parts[Format::ValueFont] = formats->add(Font{.italic = true});
    late.numbers = {{0, formats->add(NumberFormat{NumberMask::Plain, 0})}};
    setFormat(AxisId::Columns, 0, early);
    setFormat(AxisId::Rows, 1, late);
    const CellLook& both = look(1, 0);
    EXPECT_TRUE(both.font.italic && !both.font.isBold());
    EXPECT_EQ(both.pattern.style, 3);
    EXPECT_EQ(cellText(1, 0), "6.00");  // more decimals go before fewer
    EXPECT_TRUE(look(0, 0).font.isBold());
    EXPECT_EQ(cellText(1, 1), "60");
}

}  // namespace
}  // namespace formats
