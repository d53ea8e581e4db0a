#include <sstream>

#include "client/formats/formateditor.h"
#include "client/formats/tests/looksfixture.h"

namespace formats {
namespace {

using Operation = grid::CalculationRequest::Operation;

// The cube's values are pounds; a euro is a quarter of one.
class MoneyTest : public LooksTest {
  protected:
    void SetUp() override {
        salescube::build(server.client(), path);
        alter([](QmdsConnection cube) {
            const QmdsCurrency currencies[] = {{"GBR", pound, 0, 0, 2, "Pound"}, {"DEU", euro, 0, 0, 2, "Euro"}};
            for (const QmdsCurrency& each : currencies) EXPECT_EQ(qmdsInsertCurrency(cube, &each), qmds::StatusOk);
            EXPECT_EQ(qmdsSetDefaultCurrency(cube, pound), qmds::StatusOk);
            for (const QmdsId year : {salescube::Year2024, salescube::Year2025}) {
                const QmdsExchangeRate rate{year, euro, 4};
                EXPECT_EQ(qmdsInsertExchangeRate(cube, &rate), qmds::StatusOk);
            }
        });
        dress();
    }
    static constexpr QmdsId pound = 500, euro = 501;
};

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
    std::ostringstream file;
    report().writeText(file, {.column = ",", .line = "\n", .quote = "\""});
    EXPECT_NE(file.str().find(",66.00,\"3,300%\""), std::string::npos) << file.str();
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

// Money is written as the country does whose money it is, whatever the user's own region has.
TEST_F(MoneyTest, ShowsTheCurrencyOfItsValues) {
    FormatEditor(report(), *formats).showAsMoney({member(AxisId::Rows, 0)});
    EXPECT_EQ(cellText(0, 0), "£6.00");
    change([this](grid::Editor&) {
        sales().setDisplayCurrency(salescube::Sales, {euro, 2});
        report().touch(grid::Grid::Touched::Values);
        return grid::Outcome::Done;
    });
    EXPECT_NE(cellText(0, 0).find("€"), std::string::npos) << cellText(0, 0);
    EXPECT_EQ(cellText(1, 0), "24.00");
    EXPECT_NE(looks->explain(0, 0, value(0, 0)).find("Currency:\t\tGermany"), std::string::npos)
        << looks->explain(0, 0, value(0, 0));
}

// A layer of percentages makes percentages of all its cells, and leaves other layers alone.
TEST_F(LooksTest, FollowsItsLayer) {
    change([](grid::Editor& editor) {
        return editor.insert({AxisId::Layers, -1, 0}, std::vector<QmdsId>{salescube::AllMeasures},
                             grid::Insert::Replace);
    });
    Format percent, bold;
    percent.numbers = {{0, formats->add(NumberFormat{NumberMask::Percent, 1})}};
    bold.parts[Format::ValueFont] = formats->add(Font{.weight = Font::Bold});
    setFormat(AxisId::Layers, 0, percent);
    setFormat(AxisId::Rows, 0, bold);
    EXPECT_EQ(cellText(0, 0) + " " + cellText(1, 0), "600.0% 600.0%");
    report().setCurrent({AxisId::Layers, 1, 0});
    EXPECT_EQ(cellText(0, 0), "300%");  // costs are percentages of their own
    EXPECT_TRUE(look(0, 0).font.isBold());
}

// The profit on the layers, the sum of two rows, the quotient of two columns.
TEST_F(LooksTest, ShowCalculationsOfAllAxesTogether) {
    change([](grid::Editor& editor) {
        return editor.insert({AxisId::Layers, -1, 0}, std::vector<QmdsId>{salescube::AllMeasures},
                             grid::Insert::Replace);
    });
    calculate(AxisId::Layers, Operation::Subtract);
    calculate(AxisId::Rows, Operation::Add);
    report().setCurrent({AxisId::Layers, 2, 0});
    EXPECT_EQ(cellText(0, 0) + " " + cellText(2, 0) + " " + cellText(2, 1), "3.00 6.00 60.00");
    calculate(AxisId::Columns, Operation::Divide);
    EXPECT_EQ(cellText(2, 2), "0.10");
    report().setCurrent({AxisId::Layers, 1, 0});
    EXPECT_EQ(cellText(2, 0) + " " + cellText(2, 2), "600% 0.10");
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
    setFormat(AxisId::Columns, 0, early);  // chosen again, and so the later one
    EXPECT_TRUE(look(1, 0).font.isBold());
}

}  // namespace
}  // namespace formats
