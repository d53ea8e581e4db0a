// The builder's window, used as a person would use it.
#include <filesystem>

#include <gtest/gtest.h>

#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/lists/tree.h"
#include "desktop/testing/testing.h"
#include "platform/tests/settingsfolder.h"

namespace windows {
namespace {

using namespace desktop;

struct Builder {
    Builder() {
        std::filesystem::copy(MIRVANE_SOURCE_DIR "/examples/shop", folder.file("shop"));
        test::open(window, 1200, 800);
    }
    bool openShop() { return window.open(folder.file("shop/shop.mdl")); }

    platform::SettingsFolder folder;
    WindowHost host;
    Document document{host};
    Registry registry = allKinds();
    BuilderWindow window{document, host, registry};
};

TEST(Builder, OpensAModelAndChangesAName) {
    Builder builder;
    test::checkWindow(builder.window);
    ASSERT_TRUE(builder.openShop());
    test::settle();
    EXPECT_EQ(builder.window.views().size(), 4u);
    ModelView* measures = builder.window.showView(MeasuresView);
    ASSERT_TRUE(measures->reveal(builder.document.model().measures().find("Revenue")));
    test::checkWindow(builder.window);
    test::onDialog([](QWidget& sheet) {
        test::checkWindow(sheet);
        test::enter("Measure name", "Turnover");
        test::press("OK");
    });
    test::choose(Properties);
    EXPECT_TRUE(builder.document.model().measures().find("Turnover"));
    EXPECT_TRUE(builder.document.isChanged());
    test::choose(Undo);
    EXPECT_TRUE(builder.document.model().measures().find("Revenue"));
}

}  // namespace
}  // namespace windows
