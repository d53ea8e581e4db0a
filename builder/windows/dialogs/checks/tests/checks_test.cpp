// Builds, trials and checks with their windows.
#include "builder/windows/tests/builderfixture.h"

#include <fstream>

#include <QDate>
#include <QLabel>
#include <QPlainTextEdit>

#include "builder/windows/dialogs/checks/checks.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// Looks the field up afresh at each call, so it is called from inside the handlers below, while
// the window with the messages is open.
std::string messages() {
    return utf8(test::find<QPlainTextEdit>("messages").toPlainText());
}

TEST(Checks, TellWhatIsWrong) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    // The handler has to be in place before the command is chosen, because the window then runs
    // until something closes it.
    test::onDialog([](QWidget& window) {
        test::checkWindow(window);
        EXPECT_EQ(messages().find("Error"), std::string::npos) << messages();
        test::press("OK");
    });
    test::choose(CheckModel);
    // The stream is a temporary: the file is written and closed at the end of this statement,
    // before the check reads it.
    std::ofstream(builder.file("sales.csv")) << "Other,Columns\n1,2\n";
    test::onDialog([](QWidget& window) {
        test::checkWindow(window);
        EXPECT_NE(messages().find("Error"), std::string::npos) << messages();
        test::press("OK");
    });
    test::choose(CheckModel);
    test::onDialog([](QWidget&) {
        // Equal positions from both ends mean that the word comes up no more than once. The next
        // line makes sure that it is there at all, since two failed searches would be equal too.
        EXPECT_EQ(messages().find("Error"), messages().rfind("Error")) << messages();  // told once
        EXPECT_TRUE(messages().starts_with("Error")) << messages();
        test::press("OK");
    });
    test::choose(CreateCubes);
    std::filesystem::remove(builder.file("sales.csv"));
    test::answer("Abort");  // asked once, too
    test::onDialog([](QWidget&) {
        EXPECT_EQ(messages().find("sales.csv"), messages().rfind("sales.csv")) << messages();
        test::press("OK");
    });
    test::choose(CreateCubes);
}

TEST(Checks, OfferADimvaultWhereThereIsNone) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    for (const LwCube& cube : builder.model().cubes()) cube.remove();
    const LwDimension products = builder.model().dimensions().find("Products");
    const std::size_t before = products.categoryCount();
    // Turning the offer down must not start a build, which the unchanged number of categories
    // shows.
    test::answer("Cancel");
    test::choose(CreateCubes);
    EXPECT_EQ(products.categoryCount(), before);
    // This answer leads on to the window for a new Dimvault. The name entered there becomes the
    // file name, and the build then goes on without a second command.
    test::answer("Insert Dimvault...");
    test::onDialog([](QWidget&) {
        test::enter("Dimvault name", "Made");
        test::press("OK");
    });
    test::choose(CreateCubes);
    EXPECT_TRUE(std::filesystem::exists(builder.file("Made.mdc")));
}

TEST(Checks, RunATrialOnTheFirstRowsOnly) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    test::onDialog([](QWidget& trial) {
        test::checkWindow(trial);
        // 0 is refused. The answer OK is for the message about it, and the window stays open for
        // the second try with 10.
        test::enter("Number of records to process", "0");
        test::answer("OK");
        test::press("OK");
        test::enter("Number of records to process", "10");
        test::press("OK");
    });
    test::choose(TestBuild);
    const LwDimension products = builder.model().dimensions().find("Products");
    // Counted between the two runs. The comparison below needs shop data that brings further
    // products after the first ten records.
    const std::size_t some = products.categoryCount();
    EXPECT_GT(some, 0u);
    test::choose(CreateCubes);  // reads all rows again
    EXPECT_GT(products.categoryCount(), some);
    // Both sides are plain numbers made of the digits of the date: 5 January 2023 would be
    // 20230105.
    EXPECT_EQ(lastBuild(builder.model()),
              static_cast<std::uint32_t>(QDate::currentDate().toString("yyyyMMdd").toUInt()));

    // Enter alone deletes nothing that is in the data.
    const std::size_t all = products.categoryCount();
    test::onDialog([](QWidget& clean) {
        test::checkWindow(clean);
        test::press("OK");
    });
    test::choose(CleanHouse);
    EXPECT_EQ(products.categoryCount(), all);
    // With a dimension selected, the command asks about that one alone, and its label names it.
    builder.select(DimensionMapView, products);
    test::onDialog([](QWidget& clean) {
        EXPECT_TRUE(std::ranges::any_of(clean.findChildren<QLabel*>(),
                                        [](const QLabel* label) { return label->text() == "In dimension Products:"; }));
        test::press("Cancel");
    });
    test::choose(CleanHouse);
    test::onDialog([](QWidget& about) {
        test::checkWindow(about);
        test::press("OK");
    });
    test::choose(AboutModel);
}

}  // namespace
}  // namespace windows
