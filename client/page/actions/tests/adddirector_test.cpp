// What the director adds, held against a plain walk over the cube, in both kinds of reports.
#include <memory>
#include <numeric>
#include <random>
#include <sstream>

#include <gtest/gtest.h>

#include "client/grid/grid.h"
#include "client/page/actions/adddirector.h"
#include "client/report/report.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/tests/settingsfolder.h"

namespace actions {
namespace {

using grid::AxisId;
using Ids = std::vector<QmdsId>;
using Way = report::UndoHistory::Way;

// Each test gets a cube file of its own, and each call of open a separate report on it. The fixed
// seed makes a failing round repeatable.
class AddDirectorTest : public testing::Test {
  protected:
    void SetUp() override { salescube::build(server.client(), path); }

    std::unique_ptr<report::Report> open(grid::Mode mode) {
        report::ReportOptions options;
        options.mode = mode;
        return std::make_unique<report::Report>(report::Program{server, user, reports, options}, path);
    }
    static Ids shown(const report::Report& report, AxisId id) {
        const grid::Axis& axis = report.grid().axis(id);
        Ids ids;
        // Reads the outermost level only, which is enough as each test here adds once to an axis.
        for (grid::Position position = 0; position < axis.count(); ++position)
            ids.push_back(axis.category(axis.at(position, 0)));
        return ids;
    }
    // What lies below takes the place of each category that has children.
    static void walk(const cube::Category& category, std::optional<AddOption> option, Ids& ids) {
        if (!option || category.children().empty()) return ids.push_back(category.id());
        for (const cube::Category child : category.children())
            if (option == AddOption::LowestLevel)
                walk(child, option, ids);
            else
                ids.push_back(child.id());
    }
    // One run is a list of categories from one dimension. Explorer gets a single run with a single
    // category. Reporter gets up to three runs in any order, and perhaps none.
    std::vector<AddDirector::Run> chooseAnything(grid::Mode mode) {
        const std::vector<Ids> dimensions = {
            {salescube::Drinks, salescube::Tea, salescube::Bread, salescube::AllProducts},
            {salescube::AllYears, salescube::Year2024, salescube::Year2025},
            {salescube::Sales, salescube::Costs}};
        std::vector<AddDirector::Run> runs;
        for (Ids ids : dimensions) {
            std::ranges::shuffle(ids, random);
            // The remainder is at most one less than the size: of the four products 0 to 3 are
            // chosen, of the two measures 0 or 1. A run left empty is dropped below.
            ids.resize(mode == grid::Mode::Explorer ? 1 : random() % ids.size());
            if (!ids.empty()) runs.push_back(ids);
        }
        std::ranges::shuffle(runs, random);
        if (mode == grid::Mode::Explorer) runs.resize(1);
        return runs;
    }

    platform::SettingsFolder settings;
    // Needs the folder above it to be made first.
    const std::string path = settings.file("sales.mdc");
    cube::DataServer server;
    report::ReportUser user;
    report::OpenReports reports;
    std::mt19937 random{11};
};

TEST_F(AddDirectorTest, AddsWhatAPlainWalkGives) {
    int added = 0;
    for (int round = 0; round < 200; ++round) {
        const grid::Mode mode = round % 2 ? grid::Mode::Reporter : grid::Mode::Explorer;
        const auto report = open(mode);
        AddDirector director(*report);
        const std::vector<AddDirector::Run> runs = chooseAnything(mode);
        director.choose(runs);
        const auto option = static_cast<AddOption>(random() % 8);
        if (director.canPress(option)) director.press(option);
        const AxisId axis = grid::allAxes[random() % 3];
        // Serves twice: a refused add has to leave the history at this step, and an undo after a
        // successful one has to lead back to it.
        const std::string before = report->history().present();
        const bool can = director.canAdd(axis);
        // Whatever the axis and the option, anything chosen is enough to offer the add. Whether it
        // succeeds shows only in the outcome of add.
        EXPECT_EQ(can, !runs.empty());
        if (director.add(axis) != grid::Outcome::Done) {
            EXPECT_EQ(report->history().present(), before);
            continue;
        }
        ++added;
        // The option holds for one add and is released by it.
        EXPECT_FALSE(director.isPressed(option));
        Ids expected;
        // Only these two replace a category by what lies below it; in Reporter mode the walk for
        // any other option takes the chosen categories as they are.
        const bool isBelow = option == AddOption::NextLevel || option == AddOption::LowestLevel;
        if (mode == grid::Mode::Explorer) {
            const cube::Category owner = report->cube().category(runs[0][0]);
            walk(owner, AddOption::NextLevel, expected);
            // In Explorer mode the category follows its children as their total. Measures get no
            // such total, and a category without children was already added by the walk itself.
            if (!owner.children().empty() && !owner.dimension().isMeasures()) expected.push_back(owner.id());
        } else {
            // Runs and the categories in them are expected in the order in which they were chosen.
            for (const Ids& run : runs)
                for (const QmdsId id : run)
                    walk(report->cube().category(id), isBelow ? std::optional(option) : std::nullopt, expected);
        }
        // For the other options in Reporter mode the walk can't tell which members to expect, so
        // such a round checks the history alone.
        if (mode == grid::Mode::Explorer || isBelow || option == AddOption::Each) {
            EXPECT_EQ(shown(*report, axis), expected) << "round " << round;
        }
        report->go(Way::Undo);
        EXPECT_EQ(report->history().present(), before);
    }
    // Guards against a test that passes because nearly all adds were refused: more than half of
    // the 200 rounds have to get this far.
    EXPECT_GT(added, 100);
}

// Sums, averages, shares and intersections, worked out from the plain figures.
TEST_F(AddDirectorTest, GivesTheFiguresOfWhatIsChosen) {
    // Each call builds a new report with all years as the only column and the chosen categories as
    // rows, then reads the report's text back. The result holds one figure for each row, in the
    // order of the rows.
    const auto figures = [this](std::vector<AddDirector::Run> chosen, std::optional<AddOption> option = {}) {
        const auto report = open(grid::Mode::Reporter);
        AddDirector director(*report);
        director.choose({{salescube::AllYears}});
        EXPECT_EQ(director.add(AxisId::Columns), grid::Outcome::Done);
        director.choose(std::move(chosen));
        if (option) director.press(*option);
        EXPECT_EQ(director.add(AxisId::Rows), grid::Outcome::Done);
        std::stringstream text;
        report->grid().writeText(text, {.column = "\t", .line = "\n", .quote = ""});
        std::vector<double> values;
        std::string line;
        std::getline(text, line);  // the heading
        while (std::getline(text, line))
            values.push_back(std::stod(line.substr(line.rfind('\t') + 1)) / (line.back() == '%' ? 100 : 1));
        return values;
    };
    for (int round = 0; round < 5; ++round) {
        Ids chosen = {salescube::Drinks, salescube::Tea, salescube::Ale, salescube::Bread};
        std::ranges::shuffle(chosen, random);
        // Between two and four of the four categories, in random order.
        chosen.resize(2 + random() % 3);
        const std::vector<double> plain = figures({chosen});
        const double sum = std::accumulate(plain.begin(), plain.end(), 0.0);
        // Comparing whole vectors also proves that the sum is a single row.
        EXPECT_EQ(figures({chosen}, AddOption::Sum), std::vector{sum});
        EXPECT_NEAR(figures({chosen}, AddOption::Average).at(0), sum / static_cast<double>(plain.size()), 1e-6);
        const std::vector<double> shares = figures({chosen}, AddOption::Share);
        ASSERT_EQ(shares.size(), plain.size());
        for (std::size_t i = 0; i < plain.size(); ++i) {
            // A share is measured against the category one level up: Drinks for Tea and Ale, all
            // products for Drinks and Bread. The plain figures stand in the order of chosen, so i
            // fits both.
            const bool isDrink = chosen[i] == salescube::Tea || chosen[i] == salescube::Ale;
            const double above = figures({{isDrink ? salescube::Drinks : salescube::AllProducts}}).at(0);
            // The tolerance is a hundredth of a percentage point.
            EXPECT_NEAR(shares[i], plain[i] / above, 1e-4);
        }
    }
    // Two runs of different dimensions meet in one row, with the figure of Tea in 2024.
    EXPECT_EQ(figures({{salescube::Tea}, {salescube::Year2024}}, AddOption::Intersect), std::vector{2.0});
}

TEST_F(AddDirectorTest, FiltersByOneCategoryOfEachDimension) {
    const auto report = open(grid::Mode::Reporter);
    AddDirector director(*report);
    director.choose({{salescube::Tea, salescube::Ale}});
    // Two categories of the same dimension can't both be the filter, so the offer is refused.
    EXPECT_FALSE(director.canFilter());
    director.choose({{salescube::Tea}, {salescube::Year2024}});
    EXPECT_EQ(director.filter(), grid::Outcome::Done);
    // The context has one category for each dimension. No measure was chosen, so Sales stays as it
    // was, and one undo puts both other dimensions back to their tops.
    EXPECT_EQ(report->cube().line().context(), (Ids{salescube::Tea, salescube::Year2024, salescube::Sales}));
    report->go(Way::Undo);
    EXPECT_EQ(report->cube().line().context(), (Ids{salescube::AllProducts, salescube::AllYears, salescube::Sales}));
}

}  // namespace
}  // namespace actions
