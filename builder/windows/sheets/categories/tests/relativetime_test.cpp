// Relative times: the usual ones, and others by their parts.
#include "builder/windows/tests/builderfixture.h"

#include <QComboBox>

namespace windows {
namespace {

using namespace desktop;

// Takes one special category through its sheet three times: from no relative time to a usual one,
// from there to custom parts, and once more to see that the custom time is recognized. Each round
// starts from what the one before stored with OK.
TEST(RelativeTimes, AreChosenOrMadeOfParts) {
    Builder builder;
    builder.openShop();
    const LwDimension dates = builder.model().dimensions().find("Dates");
    builder.document.generateCategories();  // the last date is the current period
    Edit<LwCategory> made = dates.newSpecial();
    made->code = "Special";
    const LwCategory special = made.update();
    // The steps are handed over before showProperties() opens the sheet. Ctrl+PgDown leads from
    // General to Relative Time, the second page of a special category, and a new Edit afterwards
    // reads what was stored.
    const auto show = [&](std::function<void()> use) {
        test::onDialog([use](QWidget& sheet) {
            test::key("Ctrl+PgDown");
            use();
            test::checkWindow(sheet);
            test::press("OK");
        });
        EXPECT_TRUE(builder.window.showProperties(special));
        return Edit<LwCategory>(special)->relativeTime;
    };
    RelativeTime time = show([] {
        EXPECT_EQ(test::find<QComboBox>("Relative time").currentText(), "None");
        EXPECT_FALSE(test::find("Basic approach").isEnabled());
        test::pick("Relative time", "Year To-Date");
        EXPECT_EQ(test::find<QComboBox>("To-date period").currentText(), "Year");
    });
    EXPECT_EQ(time.aggregate, TimeAggregate::ToDate);
    // Year is the first level of the dimension, and the usual time must have set it without its
    // list being touched.
    EXPECT_EQ(time.toDateLevel, dates.levels()[0]);
    time = show([] {
        EXPECT_EQ(test::find<QComboBox>("Relative time").currentText(), "Year To-Date");
        test::pick("Relative time", "Custom");
        test::pick("Basic approach", "N-Period Running Total");
        // A running total has no to-date level, so that list is locked even though the time is
        // custom.
        EXPECT_FALSE(test::find("To-date period").isEnabled());
        test::enter("Number of periods", "3");
    });
    EXPECT_EQ(time.aggregate, TimeAggregate::Running);
    EXPECT_EQ(time.runningPeriods, 3u);
    // No usual time has these parts, so the page must find its way to "Custom" from the stored
    // settings alone.
    show([] { EXPECT_EQ(test::find<QComboBox>("Relative time").currentText(), "Custom"); });
}

}  // namespace
}  // namespace windows
