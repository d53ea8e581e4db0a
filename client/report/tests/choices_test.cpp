// What a report remembers beside its categories: currencies, the shared dimension line, paper; and its other mode.
#include "client/grid/gridstate.h"
#include "client/report/currencychoices.h"
#include "client/report/explanations.h"
#include "client/report/tests/reportfixture.h"
#include "dataserver/api/tests/salescube.h"

namespace report {
namespace {

using grid::AxisId;
using grid::Mode;
using testing::HasSubstr;
using Way = UndoHistory::Way;

// Both helpers work through a named grid change, which the tests then take back with undo.
class ChoicesTest : public ReportTest {
  protected:
    static bool filter(Report& report, const char* dimension, const char* code) {
        const QmdsId category = report.cube().find(report.cube().dimension(dimension), code).id();
        return change(report, grid::UndoText::Filter, [&](grid::Editor& edit) { return edit.choose(category); });
    }
    static void setCurrency(Report& report, const char* name) {
        grid::Change change(report.grid(), grid::UndoText::ShowValuesAs);
        // A failure here returns from this helper only, before done(), and the calling test goes
        // on.
        ASSERT_TRUE(report.currencies().choose(report.cube().measures()[0].id(), name));
        report.grid().touch(grid::Grid::Touched::Values);
        change.done();
    }
};

// The whole text of the report is compared at each step. In crowns each figure is twice that in
// dollars, so 1 2 4 7 turns into 2 4 8 14.
TEST_F(ChoicesTest, CurrenciesStayThroughUndoSaveAndRebuild) {
    build();
    addCrowns();
    auto report = open(file("shop.mdc"));
    place(*report, AxisId::Rows, "Years");
    const std::string dollars = text(*report);
    EXPECT_THAT(dollars, HasSubstr("Y1 1 2 4 7"));
    setCurrency(*report, "nor");
    const std::string crowns = text(*report);
    EXPECT_THAT(crowns, HasSubstr("Y1 2 4 8 14"));
    // A currency that can't be chosen is refused with false, and undo and redo below still step
    // over the choice of crowns alone.
    EXPECT_FALSE(report->currencies().choose(report->cube().measures()[0].id(), "none"));
    report->go(Way::Undo);
    EXPECT_EQ(text(*report), dollars);
    report->go(Way::Redo);
    EXPECT_EQ(text(*report), crowns);
    report->save(file("crowns.qmx"));
    report.reset();

    build();
    addCrowns();
    EXPECT_EQ(text(*open(file("crowns.qmx"))), crowns);
    build();  // without any currency
    // The saved choice has nothing to refer to now: the report still opens, shows the plain
    // figures, and the last message names the currency on a line of its own.
    EXPECT_EQ(text(*open(file("crowns.qmx"))), dollars);
    EXPECT_THAT(user.messages().back(), HasSubstr("\nNOR\n"));
}

// `first` and `second` share the line of one cube, `third` has the same cube without sharing, and
// `other` shares but has another cube. So only `second` may follow the filter.
TEST_F(ChoicesTest, ReportsFollowTheLineOfOthersThatShareIt) {
    const std::string otherCube = build({"Ale"}, "other.mdc"), cube = build();
    const auto first = open(cube, {.sharesDimensionLine = true}), second = open(cube, {.sharesDimensionLine = true}),
               third = open(cube), other = open(otherCube, {.sharesDimensionLine = true});
    const std::string before = text(*third), beforeOther = text(*other);
    filter(*first, "Years", "Y1");
    EXPECT_EQ(text(*second), text(*first));
    EXPECT_NE(text(*first), before);
    EXPECT_EQ(text(*third), before);
    EXPECT_EQ(text(*other), beforeOther);
    // Undo in one report has to reach the other that shares its line.
    first->go(Way::Undo);
    EXPECT_EQ(text(*first), before);
    EXPECT_EQ(text(*second), before);
}

// The copy is a report of its own: its change of mode can be undone, and the original stays in
// Explorer.
TEST_F(ChoicesTest, TheOtherModeShowsTheSameFigures) {
    const auto report = open(build());
    place(*report, AxisId::Rows, "Products");
    const std::string before = text(*report);
    const auto copy = report->duplicate(Mode::Reporter);
    ASSERT_TRUE(copy);
    EXPECT_EQ(text(*copy), before);
    EXPECT_THAT(copy->title(), HasSubstr("(Reporter)"));
    EXPECT_TRUE(copy->isModified());
    EXPECT_TRUE(copy->setMode(Mode::Explorer));
    EXPECT_EQ(text(*copy), before);
    copy->go(Way::Undo);
    EXPECT_EQ(copy->grid().mode(), Mode::Reporter);
    EXPECT_EQ(report->grid().mode(), Mode::Explorer);
}

TEST_F(ChoicesTest, PaperIsMeasuredAndKept) {
    PageLayout letter;
    EXPECT_EQ(letter.printable(), (PageSize{750, 900}));
    PageLayout layout;
    layout.paper = {9, 2100, 2970, Paper::Landscape, 0};
    layout.margins.left = 127.9F;
    // Sizes come in hundredths of an inch, cut and not rounded: 2970 tenths of a millimetre are
    // 1169.29, and 2100 are 826.77, which gives 826. Landscape puts the long side first.
    EXPECT_EQ(layout.sheet(), (PageSize{1169, 826}));
    layout.printing.style.withLegends = layout.printing.style.substitutesFonts = false;
    layout.printing.range = {.type = PrintRange::Chosen, .allLayers = true, .layers = {0}, .rows = {3, 5}};
    pugi::xml_document document;
    // A layout with nothing but defaults writes no element at all.
    letter.write(document);
    EXPECT_FALSE(document.first_child());
    layout.write(document);
    PageLayout read;
    read.read(document);
    layout.margins.left = 127;  // whole tenths of a millimetre
    EXPECT_EQ(read, layout);

    // Both go into one archive and are read in the order in which they were written. That nothing
    // is left at the end shows that the readers took as much as the writers put there.
    support::ArchiveWriter archive;
    layout.write(archive);
    PdfChoice().write(archive);
    support::ArchiveReader reader(archive.bytes());
    read.read(reader);
    read.printing.style.substitutesFonts = false;  // which archives don't hold
    EXPECT_EQ(read, layout);
    PdfChoice pdf;
    pdf.read(reader);
    EXPECT_EQ(pdf, PdfChoice());
    EXPECT_EQ(reader.left(), 0u);
}

TEST_F(ChoicesTest, ExplainsWhatIsCurrent) {
    const auto report = open(build());
    place(*report, AxisId::Rows, "Products");
    // The label has to come out unchanged in texts that are put together from arguments; taken for
    // a placeholder, its "%2" would be replaced by something else.
    rename(*report, {AxisId::Rows, 0, 0}, "Tea for %2");
    grid::Grid& grid = report->grid();
    grid.setCurrent({AxisId::Rows, 0, 0});
    grid.setCurrent({AxisId::Columns, 1, 0});
    EXPECT_EQ(currentPlaceText(*report), "10  (Tea for %2.Y2)");
    EXPECT_EQ(explainCurrent(*report)->title, "Cell:\tTea for %2 , Y2");
    EXPECT_THAT(explainCurrent(*report)->text, HasSubstr("Value:\t10"));
    // With no current column, the row's category is explained instead of a cell, including the
    // name it had before it was renamed.
    grid.setCurrent({AxisId::Columns, grid::NoPosition, 0});
    EXPECT_EQ(currentPlaceText(*report), "Tea for %2");
    EXPECT_EQ(explainCurrent(*report)->title, "Category name:\tTea for %2");
    EXPECT_EQ(explainCurrent(*report)->text, "Original Name:\tTea\n\nDrill-down path:\t/All/Tea\n\n");
    EXPECT_FALSE(explainCell(*report, 0, 99));
}

TEST_F(ChoicesTest, ExplainsRunningTotalsOfEachMeasure) {
    salescube::build(server.client(), file("sales.mdc"));
    const auto report = open(file("sales.mdc"));
    grid::Grid& grid = report->grid();
    ASSERT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
        return edit.addCalculated({AxisId::Rows, 0, 0},
                                  {.operation = grid::CalculationRequest::Operation::Accumulate,
                                   .members = {{AxisId::Rows, grid.axis(AxisId::Rows).at(0, 0)}}});
    }));
    // With two measure places, one text explains the cell for both measures, and each needs a
    // total of its own: 66 and 33.
    report->cube().line().setMeasurePlaces(2);
    const std::string told = explainCell(*report, 1, 1)->text;
    EXPECT_THAT(told, HasSubstr("Value:\t66"));
    EXPECT_THAT(told, HasSubstr("Value:\t33"));
}

TEST_F(ChoicesTest, ExplainsRanksByTheFiguresOfEachMeasure) {
    using namespace salescube;
    const std::string path = file("sales.mdc");
    salescube::build(server.client(), path);
    const auto cube = qmdsAlter(server.client(), path.c_str(), nullptr, qmds::CreateSubcube, nullptr, nullptr, nullptr,
                                nullptr, nullptr, nullptr);
    // The entry has 0 for one measure and -100 for the other, so that the two rank Bread
    // differently: first with 6, second with -97. A ranking shared by both would give the same
    // place twice.
    const QmdsId dearBread[] = {Bread, Year2024, 0};
    const QmdsValue values[] = {QmdsValue::int32(0), QmdsValue::int32(-100)};
    ASSERT_EQ(qmdsInsertData(cube, dearBread, values), qmds::StatusOk);
    ASSERT_EQ(qmdsCommit(cube), qmds::StatusOk);
    ASSERT_EQ(qmdsClose(cube), qmds::StatusOk);

    const auto report = open(path);
    ASSERT_TRUE(change(*report, grid::UndoText::CalculatedCategories, [](grid::Editor& edit) {
        return edit.rank({AxisId::Columns, 0, 0}, {});
    }));
    report->cube().line().setMeasurePlaces(2);
    // Taken before the explanation and compared after it: explaining the ranks of both measures
    // mustn't change those that the grid holds.
    const auto ranks = report->grid().state().ranking.results();
    const std::string told = explainCell(*report, 1, 1)->text;
    EXPECT_THAT(told, HasSubstr("Value:\t1\n\nCalculation:\tRank([Bread, 2024] = 6)"));
    EXPECT_THAT(told, HasSubstr("Value:\t2\n\nCalculation:\tRank([Bread, 2024] = -97)"));
    EXPECT_EQ(report->grid().state().ranking.results(), ranks);
}

}  // namespace
}  // namespace report
