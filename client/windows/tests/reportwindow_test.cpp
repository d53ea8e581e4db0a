#include "client/page/actions/reportactions.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/tests/windowfixture.h"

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

}  // namespace
}  // namespace windows
