#include <QApplication>
#include <QClipboard>

#include "client/page/actions/reportactions.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

TEST_F(WindowTest, DrillsUndoesAndSaves) {
    const std::string first = text();
    test::picture(window, "first");
    test::doubleClick(paper(), heading("Drinks"));
    const std::string drilled = text();
    EXPECT_NE(drilled.find("Tea"), std::string::npos) << drilled;
    test::picture(window, "drilled");

    test::key("Ctrl+Z");
    EXPECT_EQ(text(), first);
    test::key("Ctrl+Y");
    EXPECT_EQ(text(), drilled);

    const std::string saved = settings.file("drinks.qmx");
    report().report().save(saved);
    test::key("Ctrl+W");
    EXPECT_FALSE(window.active());
    ASSERT_TRUE(window.open(saved));
    test::settle();
    EXPECT_EQ(text(), drilled);
}

// From a cube to a nested, sorted, hidden and renamed report, by keys and menus, and the whole way back.
TEST_F(WindowTest, ReachesEachStationAgainByUndoAndRedo) {
    std::vector<std::string> stations{text()};
    const auto step = [&] {
        stations.push_back(text());
        EXPECT_NE(stations.back(), stations[stations.size() - 2]);
    };
    test::key("Ctrl+Home");
    test::key("Alt+Down");  // into drinks, and into 2024, which has nothing below it
    step();
    test::choose(actions::SwapRowsAndColumns);
    step();
    test::click(paper(), heading("Ale"));
    test::onDialog([](QWidget&) {
        test::pick("Sorting", "By value");
        test::pick("Row sort order", "Descending");
        test::press("OK");
    });
    test::choose(SortReport);
    step();
    test::click(paper(), heading("2024"));
    test::choose(actions::HideSelected);
    step();
    test::choose(actions::ShowRowTotals);
    step();
    test::click(paper(), heading("Tea"));
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::enter("New category label", "Green tea");
        test::press("OK");
    });
    test::key("F2");
    step();
    EXPECT_NE(text().find("Green tea"), std::string::npos);

    for (std::size_t i = stations.size() - 1; i-- > 0;) {
        test::key("Ctrl+Z");
        EXPECT_EQ(text(), stations[i]) << i;
    }
    for (std::size_t i = 1; i < stations.size(); ++i) {
        test::key("Ctrl+Y");
        EXPECT_EQ(text(), stations[i]) << i;
    }
}

TEST_F(WindowTest, CopiesFiguresForSpreadsheets) {
    test::click(paper(), heading("Drinks"));
    test::key("Ctrl+C");
    EXPECT_EQ(desktop::utf8(QApplication::clipboard()->text()), "\t2024\t2025\tAll years\nDrinks\t6\t60\t66\n");
}

TEST_F(WindowTest, LooksRight) {
    test::onDialog([](QWidget& dialog) {
        test::checkWindow(dialog);
        test::press("Cancel");
    });
    test::choose(SortReport);
    test::key("Ctrl+Home");
    test::choose(FindInReport);
    test::checkWindow(*test::find("Text").window());
    test::key("Escape");
    test::checkWindow(window);
    test::choose(ViewPageWidth);
    test::doubleClick(paper(), heading("Drinks"));  // what is under the pointer is the same on the page
    EXPECT_NE(text().find("Tea"), std::string::npos);
    test::picture(window, "page");
}

}  // namespace
}  // namespace windows
