// Figures that stand out by themselves, in reports on cubes of the test's own.
#include "client/formats/formateditor.h"
#include "client/formats/tests/looksfixture.h"
#include "client/queries/tests/treecube.h"

namespace formats {
namespace {

using grid::AxisId;
using queries::TreeCube;

class AutomaticTest : public testing::Test {
  protected:
    // Four products by five columns, each product ten times its number in each, but for the fourth in the third.
    std::string marks(std::uint32_t columnFlags, double outlier) {
        TreeCube shop{{{"Products", {}, {{.code = "All"}}}, {"Columns", {}, {{.code = "Ever"}}, columnFlags}}};
        for (const char* code : {"A", "B", "C", "D"})
            shop.trees[0].members.push_back({.code = code, .parents = {"All"}});
        for (const char* code : {"1", "2", "3", "4", "5"})
            shop.trees[1].members.push_back({.code = code, .parents = {"Ever"}});
        for (int row = 0; row < 4; ++row)
            for (int column = 0; column < 5; ++column)
                shop.rows.push_back({{shop.trees[0].members[row + 1].code, shop.trees[1].members[column + 1].code},
                                     {row == 3 && column == 2 ? outlier : 10.0 * (row + 1)}});
        const std::string path = settings_.file(("shop" + std::to_string(++cubes_) + ".mdc").c_str());
        shop.build(server_.client(), path);

        cube::Cube cube(server_, {.source = path});
        grid::Host host;
        grid::Grid report(cube, host);
        Calculator calculator(report);
        FormatList formats(cube);
        CellLooks looks(report, formats, support::Region::none());
        report.use(calculator);
        report.use(looks);
        report.fillByDefault();
        grid::Change change(report);
        grid::Settings settings = report.settings();
        settings.automaticExceptions = true;
        settings.sensitivity = columnFlags == 0 ? 3 : 5;
        report.set(settings);
        change.done();
        std::string marks;
        for (grid::Position row = 0; row < report.axis(AxisId::Rows).count(); ++row)
            for (grid::Position column = 0; column < report.axis(AxisId::Columns).count(); ++column) {
                QmdsValue value;
                report.cells().read({row, row}, {column, column}, {&value, 1});
                const Font& font = looks.cell(row, column, value).font;
                marks += !font.isBold() ? '.' : redOf(font.color) > 0 ? 'L' : 'H';
            }
        return marks;
    }

  private:
    platform::SettingsFolder settings_;
    cube::DataServer server_;
    int cubes_ = 0;
};

// Totals, in the last row and column, stand out by nature and are never marked.
TEST_F(AutomaticTest, MarksWhatDoesntFitItsBlock) {
    EXPECT_EQ(marks(0, 40), "..............................");
    EXPECT_EQ(marks(0, 90), "....................H.........");
    EXPECT_EQ(marks(0, 5), "....................L.........");
}

// Along time only the product itself counts; a figure that follows an outlier is one, too.
TEST_F(AutomaticTest, ComparesWithOtherPeriods) {
    EXPECT_EQ(marks(qmds::FlagTimeDimension, 40), "..............................");
    EXPECT_EQ(marks(qmds::FlagTimeDimension, 90), "..................L.H.L.......");
}

}  // namespace
}  // namespace formats
