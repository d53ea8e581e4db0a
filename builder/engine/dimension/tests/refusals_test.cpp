// Questions before a change: who says no finds the model as it was.
#include <gtest/gtest.h>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/testhost/modelcheck.h"

namespace engine {
namespace {

// Places with two drill paths that meet at the cities, a time dimension, and a cube that is updated incrementally.
struct Model {
    // The members below are already initialized when this body runs, so both dimensions, their
    // levels and the view exist. Categories go in from the top down, since each one names its
    // parent: France needs the primary path, Nice needs France.
    Model() {
        model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
        france = makeCategory({path, country}, "France");
        nice = makeCategory({france, city}, "Nice");
        // This path goes from the root straight to the cities and leaves out the countries, so the
        // country level lies on the first path alone.
        second = DrillCreate(0, places->root, city);
        // Written straight into the record, not through LevelOk, so no settings check runs during
        // setup. The case that changes the primary path reads this 3 back.
        edit(country).partition = 3;
        DimensionSettings settings = dimensionSettings(time);
        settings.time = true;
        EXPECT_EQ(DimensionOk(time, settings), MessageId::None);
        LevelSettings ofYears = levelSettings(year);
        ofYears.dateFunction = DateFunction::Year;
        EXPECT_EQ(LevelOk(year, ofYears), MessageId::None);
        makeCategory({RootPrimaryDrill(time->root), year}, "2024");
        ViewListLink(view);

        // The scope of the cube has one entry, which joins the places to the custom view. This
        // ties the view to a cube, as the DeleteUsedView case has it. The cube is completed field
        // by field before it joins the application's list.
        const Ref<Cube> cube = createObject<Cube>(ObjectType::CubeDefinition, 0, "Sales");
        edit(cube).kind = CubeKind::Cube;
        edit(cube).incrementalUpdate = true;
        edit(cube).status = CubeStatus::Ok;
        edit(cube).scope = make<Subset>();
        const Ref<SubsetDimension> entry = make<SubsetDimension>();
        edit(entry).dimension = places;
        edit(entry).view = view;
        subsetDimensions.addLast(cube->scope, entry);
        modelSubsets.addLast(session().application, cube->scope);
        modelCubes.addLast(session().application, Ref<CubeDefinition>(cube));
    }

    // Members are initialized in the order they are declared, so the test model must stay first:
    // the records below are made in it. Dimensions must likewise come before the levels and the
    // path taken from them.
    TestModel model;
    Ref<Dimension> places = makeDimension("Places", {"Country", "City"}), time = makeDimension("Time", {"Year"});
    Ref<Level> country = level(places, "Country"), city = level(places, "City"), year = level(time, "Year");
    Ref<Category> path = RootPrimaryDrill(places->root), second, france, nice;
    Ref<View> view = ViewCreate(0, places, ViewKind::Custom);
};

// Takes the settings by value and returns the altered copy, so a case can change one field within
// a single expression. Value is a type of its own, which lets a literal convert on assignment:
// "Orte" goes into a name, 2 into a partition.
template <class Settings, class Field, class Value>
Settings with(Settings settings, Field Settings::*field, Value value) {
    settings.*field = value;
    return settings;
}

// Each case makes one change that has to raise its question, gets No for an answer, and must leave
// the description of the model as it was.
TEST(Refusals, LeaveTheModelAsItWas) {
    using Id = MessageId;
    // A change returns an Outcome. Functions that create something return a reference instead, so
    // their lambdas turn an empty result into the session's error. With incremental false the
    // incremental state is not updated first, and another question is expected: deleting the
    // places then raises RemoveDimensionWithCategories, not MayInvalidateDeleteDimension.
    struct Case {
        Id question;
        std::function<Outcome(Model&)> change;
        bool incremental = true;
    } const cases[] = {
        {Id::MayInvalidateAddDimension, [](Model&) { return DimensionCreate() ? Outcome() : session().error; }},
        {Id::MayInvalidateRenameDimension,
         [](Model& m) {
             return DimensionOk(m.places, with(dimensionSettings(m.places), &DimensionSettings::name, "Orte"));
         }},
        {Id::MayInvalidateDeleteDimension, [](Model& m) { return DimensionDelete(m.places); }},
        {Id::MayInvalidateAddLevel, [](Model& m) { return LevelCreateAfter(0, m.city) ? Outcome() : session().error; }},
        {Id::MayInvalidateDeleteLevel, [](Model& m) { return LevelDelete(m.country); }},
        {Id::MayInvalidateMoveLevel, [](Model& m) { return LevelMoveAfter(m.country, m.city); }},
        {Id::MayInvalidateRenameLevel,
         [](Model& m) { return LevelOk(m.city, with(levelSettings(m.city), &LevelSettings::name, "Town")); }},
        {Id::MayInvalidatePartitionLevel,
         [](Model& m) { return LevelOk(m.city, with(levelSettings(m.city), &LevelSettings::partition, 2)); }},
        {Id::MayInvalidateFilterLevel, [](Model& m) { return LevelSetCategoryStatus(m.city, LevelStatus::Clipped); }},
        {Id::MayInvalidateSuppressLevel,
         [](Model& m) { return LevelSetCategoryStatus(m.city, LevelStatus::Suppressed); }},
        {Id::MayInvalidateDeleteCategory, [](Model& m) { return CategoryDelete(m.france); }},
        {Id::MayInvalidatePartitionCategory,
         [](Model& m) {
             return CategoryOk(m.france, with(categorySettings(m.france), &CategorySettings::partition, 4));
         }},
        {Id::MayInvalidateFilterCategory, [](Model& m) { return ViewClipCategory(m.view, m.nice); }},
        {Id::MayInvalidateCloakCategory, [](Model& m) { return ViewCloakCategory(m.view, m.nice); }},
        {Id::MayInvalidateSummarizeCategory, [](Model& m) { return ViewSummarizeCategory(m.view, m.france); }},
        {Id::MayInvalidateUpdateView, [](Model& m) { return ViewSuppressCategory(m.view, m.nice); }},
        {Id::MayInvalidateUpdateView, [](Model& m) { return ViewSetApex(m.view, m.france); }},

        {Id::RemoveDimensionWithCategories, [](Model& m) { return DimensionDelete(m.places); }, false},
        {Id::MakeTimeDimensionRegular,
         [](Model& m) { return DimensionOk(m.time, with(dimensionSettings(m.time), &DimensionSettings::time, false)); },
         false},
        {Id::DateRangeRemovesCategories,
         [](Model& m) {
             return DimensionOk(m.time, with(dimensionSettings(m.time), &DimensionSettings::earliestDate, 20200101u));
         },
         false},
        {Id::DeleteCurrencyWithTimeDimension,
         [](Model& m) {
             // The table is added by the case itself, so the other cases run without one. This
             // happens after the loop has taken its description.
             modelCurrencyTables.addLast(session().application,
                                         createObject<CurrencyTable>(ObjectType::CurrencyTable, 0));
             return DimensionDelete(m.time);
         },
         false},
        // The partition of the countries would be lost.
        {Id::PrimaryPathChangeRemovesPartitions,
         [](Model& m) {
             // The partition is read back while the refusal is fresh, so a loss shows up as a
             // wrong number and not only as a difference in the long description.
             const Outcome error = DrillSetPrimary(m.second);
             EXPECT_EQ(LevelPartition(m.country), 3);
             return error;
         },
         false},
        {Id::MoveRemovesCalculations,
         [](Model& m) {
             EXPECT_TRUE(DimensionAddCalcDef(0, m.places));
             return LevelMoveAfter(m.country, m.city);
         },
         false},
        {Id::LevelNextToConvergence,
         [](Model& m) { return LevelCreateBefore(0, m.city) ? Outcome() : session().error; }, false},
        {Id::SortDatesDescending,
         [](Model& m) { return LevelSetSortFlag(m.year, LevelDrill(m.year), SortDirection::Descending); }, false},
        {Id::DeleteApexOfView,
         [](Model& m) {
             // This case does its own comparison, because the apex must be set first and that
             // alters the model. The refused deletion gives UpdateCancelled, which the loop does
             // not accept. So the case checks it here, takes the apex away again to get back to
             // the loop's description, and returns Cancelled in its place.
             EXPECT_EQ(ViewSetApex(m.view, m.nice), Id::None);
             const std::string before = describeModel();
             EXPECT_EQ(CategoryDelete(m.nice), Id::UpdateCancelled);
             EXPECT_EQ(describeModel(), before);
             EXPECT_EQ(ViewSetApex(m.view, {}), Id::None);
             return Id::Cancelled;
         },
         false},
        {Id::DeleteUsedView, [](Model& m) { return ViewDelete(m.view); }, false},
    };
    for (const Case& c : cases) {
        // A new model for each case keeps the records and answers of one case out of the next.
        Model m;
        // The lambdas have no names, so the number of the question tells which case failed.
        // MayInvalidateUpdateView stands for two cases, which share a number.
        SCOPED_TRACE(static_cast<int>(c.question));
        m.model.host.answer(c.question, {Answer::No});
        // Must come before the description is taken, so that whatever the update itself changes is
        // not blamed on the refused change.
        if (c.incremental) ApplicationUpdateIncrementalState();
        const std::string before = describeModel();
        const Outcome error = c.change(m);
        // Either kind of cancelling will do. The check that the host saw the question is needed
        // too, since a change could be cancelled for some other reason.
        EXPECT_TRUE(error == Id::Cancelled || error == Id::SilentCancel) << error.text();
        EXPECT_TRUE(m.model.host.saw(c.question));
        EXPECT_EQ(describeModel(), before);
    }
}

// Hosts pass on what they found, which may be nothing.
TEST(Refusals, NothingIsDoneToNothing) {
    const TestModel model;
    const Ref<Dimension> places = makeDimension("Places", {"City"});
    const Ref<Category> city = makeCategory({RootPrimaryDrill(places->root), level(places, "City")}, "Nice");
    const std::string before = describeModel();
    // A braced list of functions needs them all to have one type, so the loops are grouped by
    // signature. The empty braces become an empty reference, and None is expected, not an error.
    for (const auto change : {DimensionDelete, DimensionRemoveCalcDefAll}) EXPECT_EQ(change({}), MessageId::None);
    for (const auto change : {LevelDelete, LevelDeleteDates}) EXPECT_EQ(change({}), MessageId::None);
    // Here only the view is empty. The category is a real one, so a call that went ahead
    // regardless could show up in the final description.
    for (const auto change : {ViewClipCategory, ViewCloakCategory, ViewSetApex, ViewInheritCategoryStatus})
        EXPECT_EQ(change({}, city), MessageId::None);
    for (const auto change : {DrillDelete, DrillSetPrimary, RootDelete}) EXPECT_EQ(change({}), MessageId::None);
    EXPECT_EQ(DimensionOk({}, {}), MessageId::None);
    EXPECT_EQ(LevelOk({}, {}), MessageId::None);
    EXPECT_EQ(LevelMoveBefore({}, level(places, "City")), MessageId::None);
    EXPECT_EQ(LevelMoveBefore(level(places, "City"), {}), MessageId::None);
    // No result is checked for the two renames; the comparison below covers them.
    LevelSetName({}, "none");
    DimensionSetName({}, "none");
    EXPECT_EQ(describeModel(), before);
}

}  // namespace
}  // namespace engine
