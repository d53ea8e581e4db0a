// The expression window, used as a person would use it.
#include "builder/expression/window/expressionwindow.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QTextEdit>

#include "builder/diagram/diagrampane.h"
#include "builder/expression/modellanguage.h"
#include "builder/expression/packagelanguage.h"
#include "builder/language/installation.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/testhost/scriptedpackages.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "desktop/lists/tree.h"
#include "desktop/testing/testing.h"
#include "desktop/text.h"

namespace expressions {
namespace {

using namespace modelaccess;
namespace test = desktop::test;

// The base of the tests with a model. Each test gets a fixture of its own, and so a model that no
// other test has changed.
struct Window : testing::Test {
    // What the user does in the window, and what comes of it.
    std::optional<std::string> write(const LwExpression& expression, std::function<void()> use) {
        // Has to be registered first: editExpression() returns when the window has been closed, so
        // all that is done in the window happens in this callback.
        test::onDialog([use](QWidget& window) {
            test::checkWindow(window);
            use();
        });
        return editExpression(nullptr, expression, "Measure Calculation");
    }
    LwMeasure measure(const char* name) { return model.model.measures().find(name); }

    TestModel model;
};

// Found by the object name that the window makes from the label "Expression &definition:".
ExpressionEdit& edit() {
    return test::find<ExpressionEdit>("Expression definition");
}

// The field has the focus from the start, so the keys reach it without a click. Ctrl+A lets the
// typed text replace the old one.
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
        // With the caret at the end one mark is shown, though the last name still lacks its
        // closing quote. After the caret has left the end there are two.
        EXPECT_EQ(edit().extraSelections().size(), 1);
        test::key("Ctrl+Home");
        for (int i = 0; i < 3; ++i) test::key("Ctrl+Right");
        EXPECT_EQ(edit().extraSelections().size(), 2);
        test::picture(*edit().window(), "fault");
        // An answer is given before the key or button that brings up the question. "Yes" means to
        // correct, and the window stays open; "No" leaves it at the second OK, so there is no
        // text.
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
        // Home goes to the first row, Right unfolds it, and Down reaches its first member, which
        // Return inserts together with the parenthesis that follows it.
        test::key("Home");
        test::key("Right");
        test::key("Down");
        test::key("Return");
        EXPECT_EQ(edit().text(), "absolute ( ");
        // No click is needed to get back: inserting from the tree has moved the focus to the text.
        test::key("Ctrl+Z");
        EXPECT_EQ(edit().text(), "");
        test::type("\"Revenue\" ");
        // The blank behind the name is gone in the result, because OK trims the text.
        test::press("OK");
    });
    EXPECT_EQ(text, "\"Revenue\"");
}

TEST_F(Window, OpensAsItWasLeftUnderTheSameName) {
    const ExpressionOptions kept{.layout = "Software/Mirvane/Expression test"};
    const LwExpression margin(measure("Margin"));
    const auto visit = [&](const ExpressionOptions& options, std::function<void(QWidget&)> use) {
        test::onDialog([use](QWidget& window) {
            use(window);
            test::press("OK");
        });
        editExpression(nullptr, margin, "Measure Calculation", options);
    };
    visit(kept, [](QWidget& window) {
        test::press("Show Tips");
        // Smaller than the window can become, so the picture shows it at its least size. The size
        // that counts for the next visit is the one set after it.
        window.resize(1, 1);
        test::picture(window, "smallest");
        window.resize(800, 600);
    });
    visit(kept, [](QWidget& window) {
        EXPECT_EQ(window.size(), QSize(800, 600));
        EXPECT_FALSE(window.findChild<QTextEdit*>("Tips")->isVisible());
    });
    // Without a name for the layout nothing of the former visits is found: the usual size is back
    // and the tips are open. The sizes are compared unscaled, which fits a font no higher than 18.
    visit({}, [](QWidget& window) {
        EXPECT_EQ(window.size(), QSize(700, 500));
        EXPECT_TRUE(window.findChild<QTextEdit*>("Tips")->isVisible());
    });
}

// From the empty window to OK with keys alone, over names that need quotes and other scripts.
TEST_F(Window, WritesAnyNameWithTheKeyboardAlone) {
    // A blank, a quote within the name, letters outside ASCII, other scripts and a blank that
    // doesn't break.
    const std::vector<std::string> names{"Net revenue", "12\" pipes", "Größe 5", "売上", "Прибыль", "Prix\u00a0net"};
    std::string wanted;
    for (const std::string& name : names) {
        Edit<LwMeasure> fresh = model.model.newMeasure();
        fresh->name = name;
        fresh.update();
        // Builds "Net revenue" + "12..." and so on, each name quoted by inQuotes(). Below just "+
        // " is typed, so the blank in front of each plus has to come from the insertion.
        wanted += (wanted.empty() ? "" : " + ") + inQuotes(name);
    }
    Edit<LwMeasure> sum = model.model.newMeasure();
    sum->name = "Sum";
    const auto text = write(LwExpression(sum), [&] {
        auto& tree = test::find<desktop::Tree>("Available Components");
        for (const std::string& name : names) {
            if (!edit().text().empty()) test::type("+ ");
            // The mnemonic of the label "A&vailable Components:", whose buddy is the tree. After
            // each insertion the focus is back in the text, so this is needed for every name.
            test::key("Alt+V");
            test::key("Home");
            while (tree.currentIndex().data().toString() != "Measures") test::key("Down");
            // Unfolds the measures, or goes on to the first of them if they are open already.
            test::key("Right");
            while (desktop::utf8(tree.currentIndex().data().toString()) != name) test::key("Down");
            test::key("Return");
        }
        test::picture(*edit().window(), "names");
        test::key("Tab");  // leaves the text
        EXPECT_FALSE(edit().hasFocus());
        test::press("OK");
    });
    EXPECT_EQ(text, wanted);
    // The text is also stored in the model and read back, which shows that the quoting survives
    // there too.
    sum->expression = text.value_or("");
    EXPECT_EQ(LwExpression(sum.update()).text(), wanted);
}

// Whatever is pasted is marked or refused, and nothing else happens.
TEST_F(Window, StandsWhateverIsPasted) {
    const std::string before = model.text();
    // Unclosed parentheses and quotes, control characters, words that read like commands, and
    // bytes that aren't UTF-8. The text with a zero byte needs its length given, as a string made
    // from the bare literal would end at that byte.
    const std::string texts[] = {std::string(10'000, '('),         std::string("\"Revenue\0\" \x01\x02 + \x1b", 18),
                                 "1 MeasureDelete \"Cost\"",       "Use \"/etc/passwd\"",
                                 "'never closed \"Cost\" ",        std::string(20'000, '"'),
                                 "\xff\xfe ~ § \xf0\x9f\x92\xa5 1"};
    for (const std::string& pasted : texts) {
        const auto text = write(LwExpression(measure("Margin")), [&] {
            QApplication::clipboard()->setText(desktop::qt(pasted));
            test::key("Ctrl+A");
            test::key("Ctrl+V");
            // Takes the caret away from the end, where an unfinished word could still pass as
            // being typed.
            test::key("Ctrl+Home");
            EXPECT_GT(edit().extraSelections().size(), 0) << pasted.substr(0, 30);
            test::type("1 + ");
            // Refuses to correct, so that OK closes the window without a result instead of keeping
            // it open.
            test::answer("No");
            test::press("OK");
        });
        EXPECT_EQ(text, std::nullopt);
    }
    write(LwExpression(measure("Margin")), [] {
        const std::string shown = edit().text();
        // 1 << 20 characters are far above LongestPaste, 1 << 16. The message is answered with OK,
        // and the text stays as it was; Cancel then closes without a question, since nothing has
        // changed.
        QApplication::clipboard()->setText(QString(1 << 20, u'1'));
        test::answer("OK");
        test::key("Ctrl+V");
        EXPECT_EQ(edit().text(), shown);
        test::press("Cancel");
    });
    // Compared outside of EXPECT_EQ, which would print both models in full if they differed.
    EXPECT_TRUE(model.text() == before);
}

// A column that can't be calculated with gets a class, once, and only when the text is taken.
TEST_F(Window, AsksForMissingDataClasses) {
    const LwDataSource sales = model.model.sources().find("Sales");
    Edit<LwColumn> fresh = sales.newColumn();
    fresh->name = "Weight";
    const LwColumn weight = fresh.update();
    const auto dataClass = [&] { return Edit<LwColumn>(weight)->dataClass; };
    int asked = 0;
    // Counts the questions and answers each with the same class; the comma makes the last value
    // the result.
    const ExpressionOptions options{.askDataClass = [&](QWidget&) { return ++asked, DataClass::Quantity; }};
    // Cancel comes first: its class must be taken back, or the second round would find the column
    // with one and never ask.
    for (const char* end : {"Cancel", "OK"}) {
        asked = 0;
        test::onDialog([&](QWidget&) {
            test::key("Ctrl+A");
            // The name isn't closed yet, so nothing is asked. The next quote completes it, and the
            // question comes once, though the name is then written a second time.
            test::type("2 * \"Weight");
            EXPECT_EQ(asked, 0);
            test::type("\" + \"Weight\"");
            EXPECT_EQ(asked, 1);
            // The class is in the model while the window is still open. That it is gone after
            // Cancel is the work of the savepoint.
            EXPECT_EQ(dataClass(), DataClass::Quantity);
            if (end == std::string("Cancel")) test::answer("Yes");
            test::press(end);
        });
        editExpression(nullptr, LwExpression(sales.columns().find("Double")), "Column Calculation", options);
        EXPECT_EQ(dataClass(), end == std::string("OK") ? DataClass::Quantity : DataClass::Default);
    }
}

// Components are dragged to their place. The user can do without what is added by itself.
TEST_F(Window, InsertsJustWhatIsDraggedWhenItIsToldTo) {
    // The setting is changed before the second window opens, because the field holds it as a
    // constant from its construction on.
    for (const bool completes : {true, false}) {
        if (!completes) {
            EXPECT_TRUE(platform::IniFile(language::GetLoomwrightIniFileName())
                            .set("Quellmark Loomwright", "AutoComplete", "0"));
        }
        write(LwExpression(measure("Margin")), [completes] {
            test::key("Ctrl+A");
            test::type("1 + 2");
            QTextCursor behindPlus(edit().document());
            // Place 4 in "1 + 2" is just before the 2, behind the plus and its blank.
            behindPlus.setPosition(4);
            edit().setTextCursor(behindPlus);
            auto& tree = test::find<desktop::Tree>("Available Components");
            const QModelIndex word = tree.model()->index(tree.model()->rowCount() - 2, 0);
            EXPECT_EQ(word.data().toString(), "if");
            test::drag(*tree.viewport(), tree.visualRect(word).center(), *edit().viewport(),
                       edit().cursorRect(behindPlus).center());
            // The parenthesis is what completion adds to the dragged word; without it the word and
            // its blank come alone.
            EXPECT_EQ(edit().text(), completes ? "1 + if ( 2" : "1 + if 2");
            test::answer("Yes");
            test::press("Cancel");
        });
    }
}

struct Definitions : Window {
    LwDimension products = model.model.dimensions().find("Products");
    // The model belongs to the base, which is constructed before these members, so they can be
    // looked up right here.
    LwCalcDef growth = products.calculations().find("Growth");
    LwCategory lined = products.findCategory("Lined"), sketchbook = products.findCategory("Sketchbook");

    static desktop::Tree& tree() { return test::find<desktop::Tree>("Available Components"); }
};

// Sets are made by choosing or naming them, and go with their last name; a step back brings them with their members.
TEST_F(Definitions, MakeSetsWhereTheyAreNamed) {
    const auto text = write(LwExpression(growth), [this] {
        test::key("Ctrl+A");
        test::type("average ( catset ( \"Mine\" ) )");
        // Naming "Mine" has made it, beside the set that the definition already had. That one is
        // no longer named, and after OK it is gone.
        EXPECT_EQ(growth.sets().count(), 2u);
        // Six steps back from the end pass the two parentheses, two blanks, the closing quote and
        // the "e". The caret then stands within "Mine", so the categories go into that set and not
        // into the text.
        for (int i = 0; i < 6; ++i) test::key("Left");
        edit().insertObjects({lined, sketchbook});
        test::settle();
        test::picture(*edit().window(), "sets");
        test::key("Ctrl+A");
        // Removes the last name of the set. The step back has to restore the set as well as the
        // text, with both its members and without a mark.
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
    // Unfolding moves what the diagram shows, so the place is asked for after the events have been
    // handled.
    test::settle();
    return pane().rectOf(pane().selection().front()).center();
}

TEST_F(Definitions, TakeCategoriesFromTheDiagram) {
    const LwCategory share = products.findCategory("Share of notebooks");
    const LwLevel line = products.levels().find("Line");
    const auto text = write(LwExpression(share), [&] {
        const auto drop = [&](const LwObject& object, std::size_t byte) {
            QTextCursor at(edit().document());
            // A byte can serve as a place in the document because the text here is plain ASCII.
            at.setPosition(static_cast<int>(byte));
            return test::drag(*pane().viewport(), inDiagram(object), *edit().viewport(),
                              edit().cursorRect(at).center());
        };
        test::picture(*edit().window(), "diagram");
        EXPECT_EQ(edit().text(), "\"Lined\" / \"Sketchbook\"");
        EXPECT_EQ(drop(line, 2), Qt::IgnoreAction);   // a category can't be calculated from a level
        EXPECT_EQ(drop(share, 2), Qt::IgnoreAction);  // nor from itself
        // Place 2 lies within "Lined", so the dropped category replaces that name and leaves the
        // rest alone.
        EXPECT_NE(drop(products.findCategory("Fountain"), 2), Qt::IgnoreAction);
        EXPECT_EQ(edit().text(), "\"Fountain\" / \"Sketchbook\"");
        test::key("Ctrl+A");
        test::type("average ( ");
        // Called for its effect: revealing the category also selects it, and Return in the diagram
        // then inserts what is selected. The focus goes back to the text, where typing continues.
        inDiagram(lined);
        pane().setFocus();
        test::key("Return");
        EXPECT_EQ(edit().text(), "average ( \"Lined\" ");
        test::type(", \"Sketchbook\" )");
        test::press("OK");
    });
    EXPECT_EQ(text, "average ( \"Lined\" , \"Sketchbook\" )");
}

// Sets are made, filled, sorted and deleted in the tree; then nothing of it was.
TEST_F(Definitions, LeaveTheModelAsItWasWithCancel) {
    const std::string before = model.text();
    // Read from the model each time, in the order of the set, with a blank behind each name:
    // "Lined Fountain ".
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
        // Runs the offer, which makes "Set 1" and writes its name with all parentheses that can
        // follow.
        test::doubleClick(*tree().viewport(), row(NewSet));
        EXPECT_EQ(edit().text(), "max ( Catset ( \"Set 1\" ) ) ");
        for (const LwCategory& each : {lined, products.findCategory("Fountain")})
            EXPECT_NE(test::drag(*pane().viewport(), inDiagram(each), *tree().viewport(), row(Set)), Qt::IgnoreAction);
        EXPECT_EQ(members(), "Lined Fountain ");
        test::picture(*edit().window(), "members");

        tree().setFocus();
        test::click(*tree().viewport(), row(Set));
        // Down goes from the set to its first member, "Lined", and Alt+Down moves that behind
        // "Fountain". It stays the current row, so Delete takes out "Lined".
        for (const char* key : {"Down", "Alt+Down"}) test::key(key);
        EXPECT_EQ(members(), "Fountain Lined ");
        test::key("Delete");
        EXPECT_EQ(members(), "Fountain ");
        test::click(*tree().viewport(), row(Set));
        // On the set itself Delete removes its name from the text, with the word and the
        // parentheses around it. The blanks to both sides stay, hence the two in "max (  ) ".
        test::key("Delete");
        EXPECT_EQ(edit().text(), "max (  ) ");
        test::answer("Yes");
        test::press("Cancel");
    });
    EXPECT_EQ(text, std::nullopt);
    EXPECT_TRUE(model.text() == before);
}

// With the list of completions, the function's form, and the components that filters can use.
TEST(Conditions, AreWrittenInThePackagesLanguage) {
    ScriptedPackages service;
    PackageLanguage language(&service, PackageText::Filter);
    // The subject is empty: no model, so no savepoint, and no dimension, so no diagram.
    ExpressionWindow window(language, {}, "Filter Definition");
    std::string labels;
    const std::vector<Offer> offers = language.offers(language.read(""), 0);
    for (const Offer& offer : offers) labels += offer.label + " ";
    EXPECT_EQ(labels, "Functions Package = ");
    EXPECT_EQ(offers[0].members().size(), 1u);  // no running totals, nothing of a database
    EXPECT_EQ(offers[1].members()[0].members()[0].text, "line");

    test::onDialog([&](QWidget&) {
        // "le" brings up the completions, and Return takes the one for "left". Tab does the same
        // for "line" further down.
        test::type("le");
        test::picture(window, "completions");
        test::key("Return");
        EXPECT_EQ(edit().text(), "left ");
        test::type("( l");
        test::key("Tab");
        EXPECT_EQ(edit().text(), "left ( line ");
        test::type(", ");
        const QString form = test::find<QLabel>("signature").text();
        // The argument at the caret is bold: behind the comma that is the second. Once the
        // parenthesis is closed, the form is gone.
        EXPECT_EQ(form, "left ( text, <b>count</b> )");
        test::picture(window, "signature");
        test::type("3 ) = 'Ten' and ");
        EXPECT_FALSE(window.findChild<QLabel*>("signature"));
        // OK finds the fault, "Yes" keeps the window open. Four times Backspace removes "and" with
        // its blank, and the second OK succeeds; the blank left behind 'Ten' is trimmed.
        test::answer("Yes");
        test::press("OK");  // "and" is nothing in this package
        for (int i = 0; i < 4; ++i) test::key("Backspace");
        test::press("OK");
    });
    EXPECT_TRUE(window.run());
    EXPECT_EQ(window.result(), "left ( line , 3 ) = 'Ten'");
}

}  // namespace
}  // namespace expressions
