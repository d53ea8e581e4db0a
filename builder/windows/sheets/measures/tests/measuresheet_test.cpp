// The sheet of a measure, used as a person would use it, and the rules behind it.
#include "builder/windows/tests/builderfixture.h"

#include <random>

#include <QComboBox>
#include <QLineEdit>

#include "builder/windows/sheets/measures/measuresheet.h"

namespace windows {
namespace {

using namespace desktop;

// The handler is set before the sheet opens, since it works the sheet while showProperties is
// still running. The result is true after OK and false after Cancel.
struct Measures : Builder {
    Measures() { openShop(); }
    LwMeasure measure(const char* name) { return model().measures().find(name); }
    bool show(const LwObject& object, std::function<void()> use) {
        test::onDialog([use](QWidget&) { use(); });
        return window.showProperties(object);
    }
};

// Visits every page in three ways: unchanged with OK, changed with Cancel, changed with OK. The
// first two must leave the text of the model identical, and after the third a single Undo must
// restore it, so a whole visit is one step.
TEST(MeasureSheet, LeavesNoTraceOfACancelledOrUnchangedVisit) {
    Measures builder;
    const std::string before = builder.text();
    // The inner function runs later, inside the dialog, so it keeps its own copies of the two
    // arguments.
    const auto visit = [](bool changes, const char* end) {
        return [=] {
            for (const char* page : {"General", "Type", "Rollup", "Format", "Drill Through", "Description"}) {
                test::checkWindow(*test::find("pages").window());
                if (changes && page == std::string("General")) {
                    test::enter("Measure label", "Turnover");
                    test::press("Reverse the sign");
                }
                if (changes && page == std::string("Rollup")) test::pick("Regular rollup", "Average");
                // Moves on to the next page, so the names above must stand in the order of the
                // pages.
                test::key("Ctrl+PgDown");
            }
            test::press(end);
        };
    };
    for (const char* name : {"Revenue", "Quantity"}) {
        EXPECT_TRUE(builder.show(builder.measure(name), visit(false, "OK")));
        EXPECT_EQ(builder.text(), before);
    }
    EXPECT_FALSE(builder.show(builder.measure("Revenue"), visit(true, "Cancel")));
    EXPECT_EQ(builder.text(), before);
    EXPECT_TRUE(builder.show(builder.measure("Revenue"), visit(true, "OK")));
    // Proves that the visit changed something; without this the comparison after Undo could hold
    // for no reason.
    EXPECT_EQ(Edit<LwMeasure>(builder.measure("Revenue"))->rollup, Rollup::Average);
    test::choose(Undo);
    EXPECT_EQ(builder.text(), before);
}

// Another measure has the name. Cancelled, the sheet is no step: Undo takes back what was done before it.
TEST(MeasureSheet, LeadsToARefusedNameAndCanBeCancelledThen) {
    Measures builder;
    const std::string before = builder.text();
    // Makes a real step first. If the cancelled sheet below left a step of its own, Undo would
    // take back that one and the reversed sign would remain.
    EXPECT_TRUE(builder.show(builder.measure("Revenue"), [] {
        test::press("Reverse the sign");
        test::press("OK");
    }));
    EXPECT_FALSE(builder.show(builder.measure("Revenue"), [] {
        test::enter("Measure name", "Quantity");
        // The answer is prepared before OK is pressed, because the message appears during the
        // press.
        test::answer("OK");
        test::press("OK");
        // Typed without going to a field first. The check that follows shows that the refused name
        // had the focus and was selected, as the new text replaces it.
        test::type("Turnover");
        EXPECT_EQ(test::find<QLineEdit>("Measure name").text(), "Turnover");
        test::press("Cancel");
    }));
    test::choose(Undo);
    EXPECT_EQ(builder.text(), before);
}

// Takes Revenue from Column through Calculated and Category Count back to Column. Its column must
// survive the trip, while the expression and the level entered on the way must not be stored.
TEST(MeasureSheet, StoresOnlyWhatGoesWithTheLastType) {
    Measures builder;
    const LwMeasure revenue = builder.measure("Revenue");
    EXPECT_TRUE(builder.show(revenue, [] {
        test::key("Ctrl+PgDown");
        test::press("Calculated");
        test::answer("OK");  // an expression is missing
        test::press("OK");
        test::enter("Calculation", "\"Quantity\" * 2");
        test::checkWindow(*test::find("pages").window());
        test::press("Category Count");
        test::pick("Dimension", "Products");
        test::checkWindow(*test::find("pages").window());
        test::press("Column");
        test::press("OK");
    }));
    const Edit<LwMeasure> kept(revenue);
    EXPECT_EQ(kept->associations.size(), 1u);
    EXPECT_TRUE(kept->expression.empty());
    EXPECT_FALSE(kept->countedLevel);
    // Trying out the types must not leave a changed rollup behind either.
    EXPECT_EQ(kept->rollup, Rollup::Default);
}

TEST(MeasureSheet, HasItsCalculationWrittenInTheExpressionEditor) {
    Measures builder;
    const LwMeasure revenue = builder.measure("Revenue");
    EXPECT_TRUE(builder.show(revenue, [] {
        test::key("Ctrl+PgDown");
        test::press("Calculated");
        // The editor opens while its button is pressed, so what to do in it has to be set up
        // before.
        test::onDialog([](QWidget&) {
            test::type("\"Quantity\" * 3");
            test::press("OK");
        });
        test::press("Expression editor");
        test::press("OK");
    }));
    EXPECT_EQ(Edit<LwMeasure>(revenue)->expression, "\"Quantity\" * 3");
}

// Whatever is chosen of what is offered, in any order, the model takes it.
TEST(MeasureChoices, NeverEndInWhatTheModelRefuses) {
    // A random walk in two rounds of 2000 steps. Each step changes a setting as the pages would
    // allow, settles the rest and has the model verify it. The settings carry over from step to
    // step, so combinations that take several choices to reach are tried too.
    Measures builder;
    const LwModel model = builder.model();
    const LwLevel counted = countableLevels(model.dimensions().find("Products"))[0];
    // The fixed seed makes a failure come back at the same step.
    std::mt19937 random(1);
    // Gives 0 to count - 1, so any(8) reaches each case of the switch. The count must not be 0,
    // which is why pick returns early when there are no values.
    const auto any = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    for (const bool isWeight : {false, true}) {
        // In the second round Quantity is averaged with Revenue as its weight, so Revenue is held
        // to the stricter rule that it must add up.
        if (isWeight) {
            Edit<LwMeasure> user(builder.measure("Quantity"));
            user->rollup = Rollup::Average;
            user->weight = "Revenue";
            user.update();
        }
        const LwMeasure revenue = builder.measure("Revenue");
        const MeasureFacts facts = factsOf(model, revenue);
        EXPECT_EQ(facts.isWeight, isWeight);
        Edit<LwMeasure> edit(revenue);
        MeasureType type = MeasureType::Column;
        for (int step = 0; step < 2000; ++step) {
            const MeasureChoices can = choicesFor(*edit, type, facts);
            const auto pick = [&](const Choice& choice, auto& value) {
                // Only what a user could reach is picked: shown, enabled and among the offered
                // values.
                if (!choice.shown || !choice.enabled || choice.values.empty()) return;
                value = static_cast<std::remove_reference_t<decltype(value)>>(
                    choice.values[static_cast<std::size_t>(any(static_cast<int>(choice.values.size())))]);
            };
            switch (any(8)) {
                case 0:
                    pick(can.type, type);
                    break;
                case 1:
                    pick(can.timing, edit->timing);
                    break;
                case 2:
                    pick(can.rollup, edit->rollup);
                    break;
                case 3:
                    pick(can.timeRollup, edit->timeRollup);
                    break;
                case 4:
                    pick(can.duplicatesRollup, edit->duplicatesRollup);
                    break;
                case 5:
                    edit->missingValue = any(2) ? MissingValue::NotAvailable : MissingValue::Zero;
                    break;
                case 6:
                    // In the second round Quantity is already weighted by Revenue, and a weight
                    // pointing back would close a circle.
                    if (can.weight.enabled && !isWeight) edit->weight = "Quantity";
                    if (can.timeWeight.enabled) edit->timeWeight = "Quantity";
                    break;
                case 7:
                    if (can.ignoreMissing.enabled) edit->ignoreMissing = !edit->ignoreMissing;
                    break;
            }
            // Gives each type the level or expression it needs and empties those of the others,
            // much as the sheet does on storing. Otherwise verify could refuse a missing entry
            // rather than a bad combination.
            edit->countedLevel = type == MeasureType::CategoryCount ? counted : LwLevel();
            edit->expression = type == MeasureType::Calculated ? "\"Quantity\" * 2" : "";
            settle(*edit, type, facts);
            // The message names the step and the settings, and the assertion stops at the first
            // refusal, before later steps build on it.
            ASSERT_NO_THROW(edit.verify()) << "step " << step << ", rollup " << int(edit->rollup) << ", time "
                                           << int(edit->timeRollup) << ", type " << int(type);
        }
    }
}

}  // namespace
}  // namespace windows
