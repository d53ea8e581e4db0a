// The sheet of the model itself.
#include "builder/windows/tests/builderfixture.h"


namespace windows {
namespace {

using namespace desktop;

// Each visit must leave the builder's text as it was unless the sheet is both changed and
// accepted, which the three calls check in turn.
TEST(ModelSheet, LeavesNoTraceOfACancelledOrUnchangedVisit) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const std::string before = builder.text();
    // The handler is set before the command is chosen, because choosing it is what opens the
    // sheet.
    const auto visit = [&](bool changes, const char* end) {
        test::onDialog([=](QWidget& sheet) {
            // Ctrl+PgDown does the moving, so the names must follow the order of the tabs.
            for (const char* page : {"General", "Server", "Authentication", "Description"}) {
                test::checkWindow(sheet);
                if (changes && page == std::string("General")) test::press("No");
                if (changes && page == std::string("Server")) test::enter("Model path", "/srv/models");
                test::key("Ctrl+PgDown");
            }
            test::press(end);
        });
        test::choose(ModelProperties);
    };
    visit(false, "OK");
    EXPECT_EQ(builder.text(), before);
    // Cancel gets the same input as the OK that follows, so equal text means undone changes.
    visit(true, "Cancel");
    EXPECT_EQ(builder.text(), before);
    visit(true, "OK");
    const Edit<LwModel> changed(builder.model());
    EXPECT_EQ(changed->orderDefault, OrderDefault::No);
    EXPECT_EQ(changed->serverPath, "/srv/models");
}

}  // namespace
}  // namespace windows
