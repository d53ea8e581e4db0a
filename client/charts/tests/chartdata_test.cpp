// What of a report a chart shows, and how.
#include <gmock/gmock.h>

#include <QPdfWriter>
#include <QProcess>

#include "client/charts/chartframe.h"
#include "client/formats/formateditor.h"
#include "client/page/tests/pagefixture.h"

namespace charts {
namespace {

using grid::AxisId;
using testing::ElementsAre;

// Describes charts straight from ChartData, mostly without a frame on the page. The two members
// are optional because they need the report, which is used only after the base class has been set
// up.
class ChartDataTest : public page::PageTest {
  protected:
    // looks_ is made from *formats_, so formats_ must be there first; report and page are given
    // both at the end.
    void SetUp() override {
        registerKinds();
        PageTest::SetUp();
        formats_.emplace(sales(), formats::Defaults());
        looks_.emplace(report(), *formats_, support::Region::user());
        report().use(*looks_);
        page().use(*looks_, *formats_);
    }
    // A test may leave a chart as the active frame. It gives way to a crosstab before the base
    // class clears up.
    void TearDown() override {
        page().replace(*page().active(), "Crosstab");
        PageTest::TearDown();
    }
    ChartPart part(Kind kind, const ChartSettings& settings) {
        ChartData data(page(), kindOf(kind));
        data.update(settings, false);
        return data.describe(data.inSight(false), {});
    }
    ChartPart part(Kind kind) { return part(kind, newSettings(kind)); }
    // Edits a copy and gives it to the report between the start of a Change and its done().
    void set(const std::function<void(grid::Settings&)>& edit) {
        grid::Settings settings = report().settings();
        edit(settings);
        grid::Change change(report(), grid::UndoText::Shares);
        report().set(settings);
        change.done();
    }

    std::optional<formats::FormatList> formats_;
    std::optional<formats::CellLooks> looks_;
};

// Both rows hold 6 and 60, and their total is 66. Figures come row by row, so the summary column
// adds a third figure to each row.
TEST_F(ChartDataTest, TotalsAreLeftOutUntilTheyAreWanted) {
    const ChartPart plain = part(Kind::Clustered);
    EXPECT_THAT(plain.chart.figures, ElementsAre(6, 60, 6, 60));
    ChartSettings settings = newSettings(Kind::Clustered);
    settings.showsColumnSummary = true;
    settings.statistics[static_cast<std::size_t>(Statistic::Mean)].isShown = true;
    settings.statistics[static_cast<std::size_t>(Statistic::Linear)].isShown = true;
    const ChartPart whole = part(Kind::Clustered, settings);
    EXPECT_THAT(whole.chart.figures, ElementsAre(6, 60, 66, 6, 60, 66));
    ASSERT_EQ(whole.chart.statistics.size(), 2u);
    // (6 + 60) / 2; with the total it would be 44.
    EXPECT_THAT(whole.chart.statistics[0].heights, ElementsAre(33));  // not that of the total, too
    // A line through two points meets both: -48 + 54 * 2 is 60. The tolerance is for rounding.
    EXPECT_NEAR(whole.chart.statistics[1].heights[1], 60, 1e-9);
    EXPECT_TRUE(std::isnan(whole.chart.statistics[1].heights[2]));
}

TEST_F(ChartDataTest, ExceptionsShowInEachKind) {
    formats::FormatEditor edit(report(), *formats_);
    // The limit of 50 lies between the two values, so 60 is marked and 6 is not.
    edit.setException({.name = "Large", .ranges = {{.style = "High Automatic Exceptions", .low = 50}}});
    edit.applyException("Large");
    for (const ChartKind& kind : allKinds()) {
        if (kind.hasTwoMeasures()) continue;
        const ChartPart shown = part(kind.kind);
        // Without a point the loop below would check nothing.
        ASSERT_FALSE(shown.chart.points.empty()) << kind.name;
        for (const PointLook& point : shown.chart.points) EXPECT_GT(shown.chart.at(point.series, point.group), 50);
    }
}

TEST_F(ChartDataTest, WhatWasGatheredLooksLikeTheGround) {
    set([](grid::Settings& settings) { settings.shares = grid::Directions::Rows; });
    const ChartPart shown = part(Kind::Stacked);
    const grid::Axis& rows = report().axis(AxisId::Rows);
    // Series i shows row i. The comparison works both ways: gathered rows have a tone as their
    // fill, and the others don't.
    for (std::size_t i = 0; i < shown.rows.size(); ++i)
        EXPECT_EQ(std::holds_alternative<page::Tone>(shown.chart.series[i].fill), rows.isOther(shown.rows[i]));
}

TEST_F(ChartDataTest, GoesOnOverSheetsWhereOthersReadIt) {
    page().replace(*page().active(), "Clustered");
    auto& chart = static_cast<ChartFrame&>(*page().active());
    ChartSettings settings = chart.settings();
    // One column to a sheet, so the two years need two sheets.
    settings.scrolling.mostVisible = settings.scrolling.mostPrinted = 1;
    chart.set(settings);
    const std::string file = this->settings.file("chart.pdf");
    {
        // The block ends the surface and then the writer, so that the file is complete before
        // pdftotext opens it.
        QPdfWriter writer(QString::fromStdString(file));
        page::Surface surface(writer, page::Target::Pdf, page::Theme::paper(), page::Scale::paper());
        page().print(surface);
    }
    QProcess reader;
    reader.start("pdftotext", {"-layout", QString::fromStdString(file), "-"});
    // Also false when pdftotext can't be started, so the test needs that program.
    ASSERT_TRUE(reader.waitForFinished());
    // pdftotext puts a form feed after each page; the empty piece behind the last one is skipped.
    const QStringList sheets = QString::fromUtf8(reader.readAllStandardOutput()).split('\f', Qt::SkipEmptyParts);
    ASSERT_EQ(sheets.size(), 2);
    EXPECT_TRUE(sheets[0].contains("2024") && !sheets[0].contains("2025"));
    EXPECT_TRUE(sheets[1].contains("2025") && !sheets[1].contains("2024"));
}

}  // namespace
}  // namespace charts
