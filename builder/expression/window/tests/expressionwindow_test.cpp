// The expression window, used as a person would use it.
#include "builder/expression/window/expressionwindow.h"

#include <gmock/gmock.h>

#include <QTextEdit>

#include "builder/diagram/diagrampane.h"
#include "builder/modelaccess/dimension.h"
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

struct Definitions : Window {
    LwDimension products = model.model.dimensions().find("Products");
    LwCalcDef growth = products.calculations().find("Growth");
    LwCategory dome = products.findCategory("Dome"), tunnel = products.findCategory("Tunnel");

    static desktop::Tree& tree() { return test::find<desktop::Tree>("Available Components"); }
};

// Sets are made by choosing or naming them, and go with their last name; a step back brings them with their members.
TEST_F(Definitions, MakeSetsWhereTheyAreNamed) {
    const auto text = write(LwExpression(growth), [this] {
        test::key("Ctrl+A");
        test::type("average ( catset ( \"Mine\" ) )");
        EXPECT_EQ(growth.sets().count(), 2u);
        for (int i = 0; i < 6; ++i) test::key("Left");
        edit().insertObjects({dome, tunnel});
        test::settle();
        test::picture(*edit().window(), "sets");
        test::key("Ctrl+A");
        test::key("Delete");
        test::key("Ctrl+Z");
        EXPECT_EQ(growth.sets().find("Mine").categories().count(), 2u);
        EXPECT_EQ(edit().extraSelections().size(), 0);
        test::press("OK");
    });
    EXPECT_EQ(text, "average ( catset ( \"Mine\" ) )");
    EXPECT_EQ(growth.sets().all().size(), 1u);  // only the one that is named
}

diagram::DiagramPane& pane() {
    return test::find<diagram::DiagramPane>("Categories Diagrammer");
}

// Where a category or level of the diagram is, with all above it unfolded.
QPoint inDiagram(const LwObject& object) {
    EXPECT_TRUE(pane().reveal(object)) << object.name();
    test::settle();
    return pane().rectOf(pane().selection().front()).center();
}

TEST_F(Definitions, TakeCategoriesFromTheDiagram) {
    const LwCategory share = products.findCategory("Share of tents");
    const LwLevel line = products.levels().find("Line");
    const auto text = write(LwExpression(share), [&] {
        const auto drop = [&](const LwObject& object, std::size_t byte) {
            QTextCursor at(edit().document());
            at.setPosition(static_cast<int>(byte));
            return test::drag(*pane().viewport(), inDiagram(object), *edit().viewport(),
                              edit().cursorRect(at).center());
        };
        test::picture(*edit().window(), "diagram");
        EXPECT_EQ(edit().text(), "\"Dome\" / \"Tunnel\"");
        EXPECT_EQ(drop(line, 2), Qt::IgnoreAction);   // a category can't be calculated from a level
        EXPECT_EQ(drop(share, 2), Qt::IgnoreAction);  // nor from itself
        EXPECT_NE(drop(products.findCategory("Summer"), 2), Qt::IgnoreAction);
        EXPECT_EQ(edit().text(), "\"Summer\" / \"Tunnel\"");
        test::key("Ctrl+A");
        test::type("average ( ");
        inDiagram(dome);
        pane().setFocus();
        test::key("Return");
        EXPECT_EQ(edit().text(), "average ( \"Dome\" ");
        test::type(", \"Tunnel\" )");
        test::press("OK");
    });
    EXPECT_EQ(text, "average ( \"Dome\" , \"Tunnel\" )");
}

// Sets are made, filled, sorted and deleted in the tree; then nothing of it was.
TEST_F(Definitions, LeaveTheModelAsItWasWithCancel) {
    const std::string before = model.text();
    const auto members = [this] {
        std::string names;
        for (const LwCategory& category : growth.sets().find("Set 1").categories()) names += category.name() + " ";
        return names;
    };
    const auto text = write(LwExpression(growth), [&] {
        test::key("Ctrl+A");
        test::type("max ( ");
        const auto row = [](int place) { return tree().visualRect(tree().model()->index(place, 0)).center(); };
        constexpr int NewSet = 1, Set = 0;  // "Levels" stands before the one, all else behind the other
        test::doubleClick(*tree().viewport(), row(NewSet));
        EXPECT_EQ(edit().text(), "max ( Catset ( \"Set 1\" ) ) ");
        for (const LwCategory& each : {dome, products.findCategory("Summer")})
            EXPECT_NE(test::drag(*pane().viewport(), inDiagram(each), *tree().viewport(), row(Set)), Qt::IgnoreAction);
        EXPECT_EQ(members(), "Dome Summer ");
        test::picture(*edit().window(), "members");

        tree().setFocus();
        test::click(*tree().viewport(), row(Set));
        for (const char* key : {"Down", "Alt+Down"}) test::key(key);
        EXPECT_EQ(members(), "Summer Dome ");
        test::key("Delete");
        EXPECT_EQ(members(), "Summer ");
        test::click(*tree().viewport(), row(Set));
        test::key("Delete");
        EXPECT_EQ(edit().text(), "max (  ) ");
        test::answer("Yes");
        test::press("Cancel");
    });
    EXPECT_EQ(text, std::nullopt);
    EXPECT_TRUE(model.text() == before);
}

}  // namespace
}  // namespace expressions
