// The expression window, used as a person would use it.
#include "builder/expression/window/expressionwindow.h"

#include <gmock/gmock.h>

#include <QTextEdit>

#include "builder/modelaccess/testhost/testmodel.h"
#include "desktop/lists/tree.h"
#include "desktop/testing/testing.h"

namespace expressions {
namespace {

using namespace modelaccess;
namespace test = desktop::test;

struct Window : testing::Test {
    // What the user does in the window, and what comes of it.
    std::optional<std::string> write(const LwExpression& expression, std::function<void()> use) {
        test::onDialog([use](QWidget& window) {
            test::checkWindow(window);
            use();
        });
        return editExpression(nullptr, expression, "Measure Calculation");
    }
    LwMeasure measure(const char* name) { return model.model.measures().find(name); }

    TestModel model;
};

ExpressionEdit& edit() {
    return test::find<ExpressionEdit>("Expression definition");
}

TEST_F(Window, TakesACalculationThatWasTyped) {
    const auto text = write(LwExpression(measure("Margin")), [] {
        test::key("Ctrl+A");
        test::type("\"Revenue\" / 2");
        test::picture(*edit().window(), "expression");
        test::press("OK");
    });
    EXPECT_EQ(text, "\"Revenue\" / 2");
}

TEST_F(Window, MarksAFaultAndSaysWhy) {
    const auto text = write(LwExpression(measure("Margin")), [] {
        test::key("Ctrl+A");
        test::type("\"Revenue\" - avg ( \"Cost\" ) * \"Cost");
        EXPECT_EQ(edit().extraSelections().size(), 1);
        test::key("Ctrl+Home");
        for (int i = 0; i < 3; ++i) test::key("Ctrl+Right");
        EXPECT_EQ(edit().extraSelections().size(), 2);
        test::picture(*edit().window(), "fault");
        test::answer("Yes");
        test::press("OK");
        test::answer("No");
        test::press("OK");
    });
    EXPECT_EQ(text, std::nullopt);
}

// From the tree with keys alone, each insertion one step for Ctrl+Z.
TEST_F(Window, IsUsedWithoutAMouse) {
    Edit<LwMeasure> fresh = model.model.newMeasure();
    const auto text = write(LwExpression(fresh), [] {
        auto& tree = test::find<desktop::Tree>("Available Components");
        tree.setFocus();
        test::key("Home");
        test::key("Right");
        test::key("Down");
        test::key("Return");
        EXPECT_EQ(edit().text(), "absolute ( ");
        test::key("Ctrl+Z");
        EXPECT_EQ(edit().text(), "");
        test::type("\"Revenue\" ");
        test::press("OK");
    });
    EXPECT_EQ(text, "\"Revenue\"");
}

}  // namespace
}  // namespace expressions
