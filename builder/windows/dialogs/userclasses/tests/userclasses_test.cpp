// User classes are chosen from a directory, as a person would do it.
#include "builder/windows/tests/builderfixture.h"

#include "builder/modelaccess/directoryclasses.h"
#include "builder/modelaccess/tests/directory.h"
#include "builder/windows/dialogs/userclasses/classchoice.h"
#include "desktop/lists/tree.h"

namespace windows {
namespace {

using namespace desktop;

TEST(UserClassBrowser, TakesClassesFromTheDirectory) {
    Builder builder;
    modelaccess::makeDirectory();
    ASSERT_TRUE(builder.openShop());
    logOn(builder.model(), {.login = "ann", .userClass = "", .password = modelaccess::UserPassword});
    // One round through the model's sheet and the browser, used twice; `end` names the button that
    // closes the sheet.
    const auto sheet = [&](const char* end) {
        test::onDialog([=](QWidget& window) {
            test::key("Ctrl+PgDown");
            test::key("Ctrl+PgDown");
            test::checkWindow(window);
            test::press("Include Wardhold user classes in the model");
            test::press("Use user class browser");
            // This handler has to be in place before the sheet's last button is pressed.
            test::onDialog([](QWidget& browser) {
                auto &all = test::find<Tree>("all classes"), &chosen = test::find<Tree>("chosen classes");
                // The selection has to come before the drag, since the drop takes the selected
                // rows and the dragged data names none.
                all.select(2);  // Managers
                const QPoint begin = all.visualRect(all.currentIndex()).center();
                test::drag(*all.viewport(), begin, *chosen.viewport(), chosen.viewport()->rect().center());
                test::checkWindow(browser);
                test::press("OK");
            });
            test::press(end);
        });
        return builder.window.showProperties(builder.model());
    };
    EXPECT_TRUE(sheet("OK"));
    EXPECT_TRUE(builder.model().rootUserClass());
    // Takes back the first round, so that the second starts without user classes again.
    test::choose(Undo);
    EXPECT_FALSE(builder.model().rootUserClass());
    EXPECT_TRUE(sheet("OK"));
    const LwUserClass top = builder.model().rootUserClass();
    ASSERT_TRUE(top);
    EXPECT_EQ(top.name(), "Everybody");
    // Managers alone was dragged; Everybody came along as the class above it.
    ASSERT_EQ(top.userClasses().count(), 1u);
    EXPECT_EQ(top.userClasses()[0].name(), "Managers");
    test::onDialog([](QWidget& window) {
        test::checkWindow(window);
        test::find<Tree>("measures").select(1);
        test::press("Exclude");
        test::press("OK");
    });
    EXPECT_TRUE(builder.window.showProperties(top.userClasses()[0]));
    EXPECT_EQ(Edit<LwUserClass>(top.userClasses()[0])->subset.excludedMeasures.size(), 1u);
}

// Ten thousand classes, read only as far as somebody looks.
TEST(ClassChoice, BringsAncestorsAndAllBelow) {
    std::size_t reads = 0;
    bool fails = false;
    const auto read = [&](ClassChoice::Id id) {
        std::vector<DirectoryClass> below;
        // Counts first and tests then: with `fails` set and the count at 0, five reads succeed and
        // the sixth throws.
        if (++reads > 5 && fails) throw std::runtime_error("gone");
        // Class 12 has 120 to 129 below it. From 1000 on a class has nothing below, though its
        // count still says 10.
        if (id < 1000)
            for (ClassChoice::Id i = 0; i < 10; ++i) below.push_back({id * 10 + i, std::to_string(id * 10 + i), 10});
        return below;
    };
    ClassChoice choice({1, "All", 10}, read);
    // These two reads make 12 and then 123 known, which add(123) needs to find its way up.
    choice.children(1);
    choice.children(12);
    EXPECT_EQ(reads, 2u);
    choice.add(123);
    // 1, 12 and 123, then 1230 to 1239. Class 123 is read here; its ten children are read too and
    // have nothing below.
    EXPECT_EQ(choice.count(), 1u + 1 + 1 + 10);
    const UserClassChoice difference = choice.difference();
    ASSERT_EQ(difference.added.size(), 13u);
    EXPECT_EQ(difference.added[0].id, 1u);
    // Parents come first: 1, 12, 123. So place 2 is 123, whose parent is 12.
    EXPECT_EQ(difference.added[2].parent, 12u);
    choice.remove(123);
    // 1 and 12 stay, though they came only with 123: remove() goes downward and leaves those
    // above.
    EXPECT_EQ(choice.count(), 2u);
    fails = true;
    reads = 0;
    // The last class waiting is read first: 13, 139, 1399, 1398 and 1397 succeed, and 1396 is the
    // sixth read. By then several classes were gathered, and none of them may show in the count.
    EXPECT_THROW(choice.add(13), std::runtime_error);
    EXPECT_EQ(choice.count(), 2u);
}

}  // namespace
}  // namespace windows
