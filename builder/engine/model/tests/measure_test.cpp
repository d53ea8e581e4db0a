/*
 * Checks the rules for measures: which settings are accepted, how calculations, weights, folders
 * and allocations tie measures together, and what happens to those ties when a measure is changed
 * or deleted. Tests make measures in a fresh model and send changes through MeasureOk, which
 * returns a message when a rule is broken. Later tests add queries and dimensions to find the
 * level at which values arrive, and subsets to see which measures are drawn in by others. Many
 * steps build on the state that the step before has left, so their order matters.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/tests/testsource.h"

namespace engine {
namespace {

// A calculation that names these measures, as the expression reader makes it.
Ref<Calculation> calculationOf(std::initializer_list<Ref<Measure>> operands) {
    // The items follow each other without operators. That is enough here, because the tests depend
    // on which measures are named and not on a result.
    const Ref<Calculation> calculation = CalcCreate("...");
    for (Ref<Measure> operand : operands)
        CalculationAppend(calculation, ExpTokCreate(TokenCode::Item, ValueKind::Number, itemOf(operand)));
    return calculation;
}

class MeasureTest : public testing::Test {
  protected:
    static Ref<Measure> calculated(std::string_view name, std::initializer_list<Ref<Measure>> operands,
                                   Timing timing = Timing::AfterRollup) {
        // The measure gets no column, since a column together with a calculation is refused with
        // MeasureColumnAndCalculation.
        MeasureSettings settings;
        settings.calculation = calculationOf(operands);
        settings.timing = timing;
        return makeMeasure(name, {}, settings);
    }
    static Outcome changed(Ref<Measure> measure, const std::function<void(MeasureSettings&)>& change) {
        // Starting from the present settings means that a change touches only what the caller
        // names. It also makes an empty change useful: it sends the measure through the checks
        // again as it stands.
        MeasureSettings settings = measureSettings(measure);
        change(settings);
        return MeasureOk(measure, settings);
    }
    TestModel model;
};

TEST_F(MeasureTest, EachRuleHasItsMessageAndChangesNothing) {
    // The cases below refer to these measures by name: Price is the one under test, Amount is a
    // plain measure that may serve as a weight, and Mean is an average that may not.
    const Ref<Measure> price = makeMeasure("Price"), amount = makeMeasure("Amount");
    MeasureSettings average;
    average.rollup = Rollup::Average;
    makeMeasure("Mean", {}, average);
    using Settings = MeasureSettings&;
    const struct {
        const char* what;
        void (*change)(Settings);
        Outcome error;
        const char* text;  // in the message
    } Cases[] = {
        {"no name", [](Settings m) { m.name = " "; }, MessageId::MeasureNameNeeded, ""},
        {"at sign", [](Settings m) { m.name = "a@b"; }, MessageId::MeasureNameHasCharacter, "'a@b'"},
        {"taken", [](Settings m) { m.name = "Amount"; }, MessageId::MeasureNameTaken, ""},
        {"external average",
         [](Settings m) {
             m.rollup = Rollup::External;
             m.timeRollup = TimeRollup::Average;
         },
         MessageId::ExternalTimeRollupInvalid, ""},
        {"external first",
         [](Settings m) {
             // The counterpart of the case before: an external rollup refuses Average over time
             // but accepts First, so the rule isn't simply that the time rollup must be left
             // alone.
             m.rollup = Rollup::External;
             m.timeRollup = TimeRollup::First;
         },
         MessageId::None, ""},
        {"two weights",
         [](Settings m) {
             // Each average could have a weight by itself. It is the two weights together that are
             // refused.
             m.rollup = Rollup::Average;
             m.weight = m.timeWeight = "Amount";
         },
         MessageId::TwoWeightedAverages, ""},
        {"other average's weight",
         [](Settings m) {
             // The average is over time, but the weight is given for the ordinary rollup, which is
             // not an average here.
             m.timeRollup = TimeRollup::Average;
             m.weight = "Amount";
         },
         MessageId::TwoAveragesWithWeight, ""},
        {"ignored missing values", [](Settings m) { m.ignoreMissing = true; }, MessageId::IgnoreMissingNeedsRollup,
         "'Price'"},
        {"decimals", [](Settings m) { m.decimals = 10; }, MessageId::DecimalsOutOfRange, ""},
        {"scale", [](Settings m) { m.scale = 17; }, MessageId::ScaleOutOfRange, "0 to 16"},
        {"unknown weight",
         [](Settings m) {
             m.rollup = Rollup::Average;
             m.weight = "Nothing";
         },
         MessageId::MeasureWeightNotFound, ""},
        {"itself as weight",
         [](Settings m) {
             m.rollup = Rollup::Average;
             m.weight = "Price";
         },
         MessageId::MeasureWeighsItself, ""},
        {"average as weight",
         [](Settings m) {
             // Mean exists, unlike Nothing above, but its own rollup is Average, and the message
             // names it as the reason.
             m.rollup = Rollup::Average;
             m.weight = "Mean";
         },
         MessageId::WeightRollupInvalid, "'Mean'"},
        {"weight of a sum", [](Settings m) { m.weight = "Amount"; }, MessageId::WeightNotAllowed, ""},
        {"count without a level", [](Settings m) { m.rollup = Rollup::CategoryCount; }, MessageId::CountLevelNeeded,
         ""},
    };
    for (const auto& c : Cases) {
        // Settings are read anew for each case, so that a bad value from one case can't cause the
        // message of the next.
        MeasureSettings settings = measureSettings(price);
        c.change(settings);
        // MeasureVerify only judges the settings. Price must keep its name even after the case
        // that is accepted.
        const Outcome error = MeasureVerify(price, settings);
        EXPECT_EQ(error, c.error) << c.what;
        const std::string text = error.text();
        // An empty text is found at position 0 in any message, so cases with "" test the message
        // id alone.
        EXPECT_NE(text.find(c.text), std::string::npos) << c.what << ": " << text;
        EXPECT_EQ(MeasureGetName(price), "Price");
    }
    EXPECT_EQ(MeasureRollup(amount), Rollup::Default);
}

TEST_F(MeasureTest, SettingsReadBack) {
    MeasureSettings settings;
    settings.decimals = 2;
    // This number doesn't survive: MeasureStoreType gives Default for it below.
    settings.storage = static_cast<MeasureStorage>(5);
    settings.shortName = "rev";
    const Ref<Measure> measure = makeMeasure("Revenue", {}, settings);
    EXPECT_EQ(MeasureGetFormat(measure), "11110~2");
    EXPECT_EQ(MeasureStoreType(measure), MeasureStorage::Default);
    EXPECT_EQ(MeasureTiming(measure), Timing::Default);
    EXPECT_EQ(MeasureGetTag(measure), "rev");
    EXPECT_EQ(changed(measure, [](MeasureSettings& m) { m.decimals = 0; }), MessageId::None);
    // Going back to no decimals clears the format altogether instead of leaving one with a zero in
    // it.
    EXPECT_EQ(MeasureGetFormat(measure), "");
    EXPECT_EQ(changed(measure, [](MeasureSettings& m) { m.name = "Turnover"; }), MessageId::None);
    // Renaming must move the entry in the lookup by name: the new name finds the measure and the
    // old one finds nothing.
    EXPECT_EQ(MeasureFindByRpName("Turnover"), measure);
    EXPECT_FALSE(MeasureFindByRpName("Revenue"));
}

TEST_F(MeasureTest, CalculationsDontRunInCirclesOrAgainstTheirTiming) {
    const Ref<Measure> base = makeMeasure("Base");
    // The declarations run from left to right, so first exists when second is made from it. The
    // chain is Second, First, Base.
    const Ref<Measure> first = calculated("First", {base}), second = calculated("Second", {first});
    ASSERT_TRUE(second);
    const auto set = [](std::initializer_list<Ref<Measure>> operands, Timing timing = Timing::AfterRollup) {
        // The list is copied into a vector because an initializer_list doesn't own its elements,
        // and the returned function has to carry them itself. Only the first operand is used, so
        // the list must not be empty.
        return [operands = std::vector(operands), timing](MeasureSettings& m) {
            m.calculation = calculationOf({operands.front()});
            m.timing = timing;
        };
    };
    // First would use Second, which already uses First: the circle is found through another
    // measure and not just in a direct reference to itself.
    EXPECT_EQ(changed(first, set({second})), MessageId::MeasureRefersToItself);
    // First still runs after the rollup, so its values would not be there yet for a calculation
    // that runs before it.
    EXPECT_EQ(changed(second, set({first}, Timing::BeforeRollup)), MessageId::BeforeRollupUsesAfterRollup);
    // From here the order counts. First has to move before the rollup, and only then can Second
    // follow. On the way back First is refused, because Second now runs before the rollup and
    // needs it there.
    EXPECT_EQ(changed(first, set({base}, Timing::BeforeRollup)), MessageId::None);
    EXPECT_EQ(changed(second, set({first}, Timing::BeforeRollup)), MessageId::None);
    EXPECT_EQ(changed(first, set({base})), MessageId::AfterRollupUsesBeforeRollup);
    // A plain measure that a calculation uses can still be changed.
    EXPECT_EQ(changed(base, [](MeasureSettings& m) { m.decimals = 3; }), MessageId::None);

    // A measure can go only when no calculation uses it, so the two are deleted from the user
    // down: Second, then First. The message names the measure that stands in the way.
    EXPECT_EQ(MeasureDelete(first), MessageId::MeasureUsedInCalculation);
    EXPECT_NE(session().error.text().find("'Second'"), std::string::npos);
    EXPECT_EQ(MeasureDelete(second), MessageId::None);
    EXPECT_EQ(MeasureDelete(first), MessageId::None);
}

TEST_F(MeasureTest, AWeightStaysWhileItWeighs) {
    const Ref<Measure> units = makeMeasure("Units");
    MeasureSettings settings;
    settings.rollup = Rollup::Average;
    settings.weight = "Units";
    // With a chosen id the twin can be looked up later, to show that it has really gone.
    settings.twinId = 5000;
    const Ref<Measure> price = makeMeasure("Price", {}, settings);
    // Units is bound in two ways while it weighs: it can't be deleted, and it can't take a rollup
    // that a weight may not have.
    EXPECT_EQ(MeasureDelete(units), MessageId::MeasureUsedAsWeight);
    EXPECT_EQ(changed(units, [](MeasureSettings& m) { m.rollup = Rollup::Maximum; }), MessageId::WeightRollupInvalid);
    EXPECT_EQ(price->twin->id, 5000u);
    EXPECT_FALSE(price->averageCompanion);
    // The weighted average has a twin but no averageCompanion. Taking the weight away brings the
    // companion in.
    EXPECT_EQ(changed(price, [](MeasureSettings& m) { m.weight.clear(); }), MessageId::None);
    EXPECT_TRUE(price->averageCompanion);
    // Only Units and Price are counted. The hidden measures exist as objects but are in neither
    // the count nor the list.
    EXPECT_EQ(ApplicationMeasureCount(), 2u);
    EXPECT_EQ(MeasureNextMeasure(price), Ref<Measure>());  // the hidden ones stand in no list
    EXPECT_EQ(changed(price, [](MeasureSettings& m) { m.rollup = Rollup::Sum; }), MessageId::None);
    // As a sum, Price needs neither hidden measure: both references are empty and id 5000 finds
    // nothing.
    EXPECT_FALSE(price->twin || price->averageCompanion || UniqueObject(5000));
    EXPECT_EQ(MeasureDelete(units), MessageId::None);
}

TEST_F(MeasureTest, AFolderThatGoesLiftsWhatItHolds) {
    MeasureSettings folder;
    folder.folder = true;
    const Ref<Measure> outer = makeMeasure("Outer", {}, folder);
    folder.parent = outer;
    const Ref<Measure> inner = makeMeasure("Inner", {}, folder);
    // Fresh settings are needed, as those in folder would make Revenue a folder too.
    MeasureSettings settings;
    settings.parent = inner;
    const Ref<Measure> measure = makeMeasure("Revenue", {}, settings);
    EXPECT_TRUE(MeasureGetFolderHasChildren(outer));
    // Revenue moves up one step, from Inner to Outer, and is not deleted along with its folder.
    EXPECT_EQ(MeasureDelete(inner), MessageId::None);
    EXPECT_EQ(MeasureGetParentId(measure), outer);
    // A folder can't be its own parent. The call leaves Outer at the top, where a loop would
    // otherwise have no end.
    MeasureSetParentId(outer, outer);
    EXPECT_FALSE(MeasureGetParentId(outer));

    // The same when a folder becomes a plain measure.
    EXPECT_EQ(changed(outer, [](MeasureSettings& m) { m.folder = false; }), MessageId::None);
    // Outer had no parent, so what it held ends up at the top as well.
    EXPECT_FALSE(MeasureGetParentId(measure));
}

TEST_F(MeasureTest, ValuesArriveAtTheLowestLevelThatTheirSourcesTell) {
    // Sales tells both Region and City, while Plan stops at Region. The columns of these two
    // queries decide the levels below.
    makeQuery("Sales", {"Region", "City", "Revenue"});
    makeQuery("Plan", {"Region", "Goal"});
    const Ref<Dimension> places = makeDimension("Places", {"Region", "City"});
    const Ref<Measure> revenue = makeMeasure("Revenue", "Revenue"), goal = makeMeasure("Goal", "Goal");
    EXPECT_EQ(MeasureLeafLevel(revenue, places), level(places, "City"));
    EXPECT_EQ(MeasureLeafLevel(goal, places), level(places, "Region"));
    EXPECT_EQ(QueryGetName(MeasureNextQuery(goal, {})), "Plan");

    // Both sources must tell the same levels.
    const Ref<Association> second = addColumn(goal, "Revenue");
    // Goal now has a source in Plan, which reaches Region, and one in Sales, which reaches City.
    // The change itself is empty and only runs the checks.
    EXPECT_EQ(changed(goal, [](MeasureSettings&) {}), MessageId::MeasureSourcesDifferInLevels);
    AssociationDelete(second, false);
    EXPECT_EQ(changed(goal, [](MeasureSettings&) {}), MessageId::None);

    // No query has a column of this name. The association is taken away again so that the next
    // check meets only its own error.
    const Ref<Association> lost = addColumn(goal, "Gone");
    EXPECT_EQ(changed(goal, [](MeasureSettings&) {}), MessageId::MeasureColumnNotFound);
    AssociationDelete(lost, false);
    EXPECT_EQ(changed(goal, [](MeasureSettings& m) { m.calculation = CalcCreate("1"); }),
              MessageId::MeasureColumnAndCalculation);

    ASSERT_EQ(LevelDelete(level(places, "City")), MessageId::None);
    // With City gone, the lowest level that Sales still tells is Region, so the answer must follow
    // the dimension as it is now.
    EXPECT_EQ(MeasureLeafLevel(revenue, places), level(places, "Region"));
}

TEST_F(MeasureTest, SubsetsIncludeWhatIncludedMeasuresNeed) {
    const Ref<Measure> units = makeMeasure("Units"), cost = makeMeasure("Cost"), other = makeMeasure("Other");
    const Ref<Measure> sum = calculated("Sum", {units, cost}), total = calculated("Total", {sum});
    const Ref<Subset> subset = makeSubset(units);
    // Cost and Total are left included. Total needs Sum, and Sum needs Units, so both excluded
    // ones are drawn back in over two steps. Nothing needs Other, and it stays out.
    for (Ref<Measure> measure : {other, sum, units}) SubsetSetMeasureInclude(subset, measure, MeasureInclusion::No);
    SubsetSetReferencedMeasures(subset);
    EXPECT_EQ(SubsetMeasureInclude(subset, sum), MeasureInclusion::Indirect);
    EXPECT_EQ(SubsetMeasureInclude(subset, units), MeasureInclusion::Indirect);
    EXPECT_EQ(SubsetMeasureInclude(subset, other), MeasureInclusion::No);
    EXPECT_EQ(SubsetMeasureInclude(subset, total), MeasureInclusion::Yes);
    EXPECT_EQ(SubsetGetMeasure(SubsetNextMeasure(subset, {})), units);  // in the model's order
    // When nothing included needs it any more, it is out again.
    ASSERT_EQ(MeasureDelete(total), MessageId::None);
    // Sum was in only because of Total. Once Total has gone, Sum no longer counts as a reason for
    // Units either.
    EXPECT_EQ(SubsetMeasureInclude(subset, units), MeasureInclusion::No);
    ASSERT_EQ(MeasureDelete(sum), MessageId::None);
    // No entry may be left for a deleted measure. Cost, which was never excluded, has none.
    for (Ref<SubsetMeasure> entry : subsetMeasures.of(subset))
        EXPECT_TRUE(entry->measure == units || entry->measure == other);
}

TEST_F(MeasureTest, AnAllocationNeedsItsMeasureAndGoesWithIt) {
    const Ref<Measure> units = makeMeasure("Units"), cost = makeMeasure("Cost");
    // The field is set directly, without a pass through MeasureOk.
    edit(cost).allocateBy = units;
    const Ref<Subset> subset = makeSubset(cost);
    SubsetSetMeasureInclude(subset, units, MeasureInclusion::No);
    SubsetSetReferencedMeasures(subset);
    // An allocation draws its measure into the subset just as a calculation does.
    EXPECT_EQ(SubsetMeasureInclude(subset, units), MeasureInclusion::Indirect);
    // Unlike a weight, a measure used for allocation can be deleted. The host is told, and the
    // reference in Cost is cleared so that it doesn't point at a deleted object.
    EXPECT_EQ(MeasureDelete(units), MessageId::None);
    EXPECT_TRUE(model.host.saw(MessageId::RemoveInvalidAllocations));
    EXPECT_FALSE(cost->allocateBy);
}

}  // namespace
}  // namespace engine
