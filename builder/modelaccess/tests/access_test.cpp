// The model as programs see it: lists, edit copies, steps back, notices, and what becomes of handles.
#include <fstream>
#include <random>

#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/tests/checks.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// ElementsAre compares the order too, so a list that gives the right objects in another order
// fails.
TEST(Access, ListsGiveTheModelInItsOrder) {
    const TestModel test;
    const LwModel& model = test.model;
    EXPECT_EQ(model.name(), "Everything");
    EXPECT_THAT(names(model.dimensions()), ElementsAre("Dates", "Staff", "Products"));
    EXPECT_THAT(names(model.measures()), ElementsAre("Margin", "Revenue", "Cost", "Figures", "Lines", "Stock", "Mean"));
    // Cost lies in this folder and still stands in the model's list above, which goes through
    // folders as well.
    EXPECT_THAT(names(model.measures().find("Figures").measures()), ElementsAre("Cost"));
    EXPECT_THAT(names(model.sources().find("Orders").columns()), ElementsAre("Quantity"));
    EXPECT_THAT(names(model.cubes().find("By line").cubes()), ElementsAre("Notebooks only"));
    EXPECT_THAT(names(model.currencies()), ElementsAre("Dollar", "Franken", "Mark"));

    const LwDimension products = model.dimensions().find("Products");
    EXPECT_THAT(names(products.drillDowns()), ElementsAre("By colour", "By line"));
    EXPECT_THAT(names(products.levels()), ElementsAre("Line", "Product", "Colour"));
    EXPECT_THAT(names(products.views()), ElementsAre("All Categories", "Omit Dimension", "Only notebooks"));
    EXPECT_THAT(names(products.calculations().find("Growth").sets().find("Some").categories()),
                ElementsAre("Lined", "Sketchbook"));
    const LwCategory notebooks = products.levels().find("Line").categories().find("Notebooks");
    EXPECT_THAT(names(notebooks.children()), ElementsAre("Lined", "Sketchbook", "Share of notebooks"));
    // A category can have several parents at once. Favourites is a special category, and it counts
    // as a parent like the others.
    EXPECT_THAT(names(notebooks.children().find("Lined").parents()), ElementsAre("Notebooks", "Red", "Favourites"));
    EXPECT_EQ(notebooks.children()[1].name(), "Sketchbook");
    // There are three children, so 3 is one past the end: that gives an empty handle and doesn't
    // throw.
    EXPECT_FALSE(notebooks.children()[3]);
    EXPECT_EQ(notebooks.children().position(notebooks.children().find("Sketchbook")), 1u);
}

TEST(Access, AnObjectsKindIsWhatItIsNow) {
    const TestModel test;
    const auto kind = [&](std::uint32_t id) { return test.model.find(id).kind(); };
    // The numbers are the ids that the objects have in everything.mdl. Whoever changes that file
    // has to keep them or change them here.
    const std::pair<std::uint32_t, ObjectType> kinds[] = {
        {1, ObjectType::Model},
        {181, ObjectType::PackageSource},
        {183, ObjectType::PackageQuery},
        {185, ObjectType::Attribute},
        {187, ObjectType::Filter},
        {201, ObjectType::FileQuery},
        {207, ObjectType::Column},
        {209, ObjectType::CalculatedColumn},
        {221, ObjectType::DefinitionQuery},
        {231, ObjectType::DatabaseQuery},
        {301, ObjectType::DateDimension},
        {305, ObjectType::DateDrillDown},
        {307, ObjectType::DateLevel},
        {317, ObjectType::SpecialCategory},
        {401, ObjectType::Dimension},
        {405, ObjectType::DrillDown},
        {407, ObjectType::Level},
        {411, ObjectType::Category},
        {445, ObjectType::View},
        {447, ObjectType::CalculationDefinition},
        {449, ObjectType::CategorySet},
        {451, ObjectType::Association},
        {501, ObjectType::CalculatedMeasure},
        {503, ObjectType::Measure},
        {521, ObjectType::CurrencyTable},
        {523, ObjectType::Currency},
        {603, ObjectType::Cube},
        {701, ObjectType::UserClass},
        {801, ObjectType::SignOn},
    };
    for (const auto& [id, expected] : kinds) EXPECT_EQ(kind(id), expected) << id;

    Edit<LwDimension> dates(test.model.dimensions().find("Products"));
    // The kind is worked out from the settings of the moment. Once Products is a time dimension,
    // its drill-down 405 changes its kind with it, though only the dimension was edited.
    dates->time = true;
    dates.update();
    EXPECT_EQ(kind(401), ObjectType::DateDimension);
    EXPECT_EQ(kind(405), ObjectType::DateDrillDown);
}

TEST(Access, TwoOpenCopiesDontUndoEachOther) {
    const TestModel test;
    const LwMeasure revenue = test.model.measures().find("Revenue");
    // Both copies are taken before either is stored. If an update wrote all the fields of its
    // copy, the second one would put the old label back over "Net revenue"; it may write just
    // those that were changed in it.
    Edit<LwMeasure> first(revenue), second(revenue);
    first->label = "Net revenue";
    second->decimals = 1;
    second->description = "All that we sold";
    first.update();
    second.update();
    // A new copy is taken, as the two above hold what they were read with or given.
    const Edit<LwMeasure> now(revenue);
    EXPECT_EQ(now->label, "Net revenue");
    EXPECT_EQ(now->decimals, 1u);
    EXPECT_EQ(revenue.description(), "All that we sold");
}

TEST(Access, RefusalsArriveAsTextsAndChangeNothing) {
    TestModel test;
    const std::string before = test.text();
    const LwModel& model = test.model;
    Edit<LwMeasure> measure(model.measures().find("Stock"));
    measure->name = "Price@2";
    // This description would be fine by itself. It goes with the refused name in one update, so it
    // mustn't be stored either.
    measure->description = "never stored";
    const LwError refused = failureOf([&] { measure.update(); });
    EXPECT_EQ(refused.number, MessageId::MeasureNameHasCharacter);
    EXPECT_THAT(refused.text, HasSubstr("Price@2"));
    EXPECT_EQ(refused.buttons, Buttons::Ok);

    // A new object is only a copy at first. Until an update succeeds there is nothing in the
    // model, and object() stays empty.
    Edit<LwDimension> fresh = model.newDimension();
    fresh->name = "Staff";
    EXPECT_EQ(failureOf([&] { fresh.update(); }).number, MessageId::DimensionNameTaken);
    EXPECT_FALSE(fresh.object());
    EXPECT_EQ(test.text(), before);
    // A refused update sends no notice, not even an empty one.
    EXPECT_THAT(test.host.changes, IsEmpty());

    // A refusal doesn't use up the copy: with another name the same one can be stored.
    fresh->name = "Channels";
    fresh.update();
    EXPECT_EQ(model.dimensions().find("Channels"), fresh.object());
}

TEST(Access, AnswersToATrialHoldForTheUpdate) {
    TestModel test;
    Edit<LwDimension> dates(test.model.dimensions().find("Dates"));
    // An earlier last date takes away the categories after it, so the engine asks first. No answer
    // is scripted here, and the host gives the message's standard one.
    dates->calendar.latestDate = 20251231;
    const std::string before = test.text();
    // Does the whole update as a trial, with its questions, and takes it back; the text is the
    // same as before.
    dates.verify();
    EXPECT_EQ(test.text(), before);
    EXPECT_TRUE(test.host.find(MessageId::DateRangeRemovesCategories));
    test.host.shown.clear();
    // The answer given to the trial is used again. Were the question asked once more, the host
    // would have recorded it.
    dates.update();
    EXPECT_THAT(test.host.shown, IsEmpty());
    EXPECT_EQ(Edit<LwDimension>(dates.object())->calendar.latestDate, 20251231u);
}

TEST(Access, NothingIsLeftOfASavepointThatIsntKept) {
    TestModel test;
    const std::string before = test.text();
    // With a fixed seed mt19937 gives the same numbers on each platform, so a failure can be
    // repeated.
    std::mt19937 random(7);
    {
        const Savepoint savepoint(test.model);
        std::vector<LwMeasure> measures = test.model.measures().all();
        for (int i = 0; i < 300; ++i) {
            // About one edit in five makes a new measure; the others change one that is there,
            // which may be one made by this loop.
            Edit<LwMeasure> edit =
                random() % 5 == 0 ? test.model.newMeasure() : Edit<LwMeasure>(measures[random() % measures.size()]);
            // There are only 50 names for 300 edits, so many clash with a name that is taken.
            // Refused updates are thus mixed with successful ones, and both must leave nothing
            // behind.
            edit->name = "Measure " + std::to_string(random() % 50);
            edit->decimals = random() % 12;
            edit->description = std::string(random() % 20, 'x');
            edit->rollup = static_cast<Rollup>(1 + random() % 9);
            // When update throws, push_back isn't reached, so the list holds only measures that
            // were stored.
            failureOf([&] { measures.push_back(edit.update()); });
        }
        EXPECT_TRUE(test.model.isChanged());
        EXPECT_NE(test.text(), before);
        // Cleared before the savepoint ends, so what is counted below comes from going back alone.
        test.host.changes.clear();
    }
    EXPECT_EQ(test.text(), before);
    // Going back also takes back the mark that the model was changed, and tells of all the undone
    // steps in one notice.
    EXPECT_FALSE(test.model.isChanged());
    EXPECT_EQ(test.host.changes.size(), 1u);
}

TEST(Access, HandlesKnowWhenTheirObjectIsGone) {
    TestModel test;
    LwMeasure undone;
    {
        const Savepoint savepoint(test.model);
        Edit<LwMeasure> edit = test.model.newMeasure();
        edit->name = "For a moment";
        // Kept beyond the savepoint, to see what a handle says when the making of its object is
        // undone.
        undone = edit.update();
        EXPECT_TRUE(undone.exists());
    }
    EXPECT_FALSE(undone.exists());
    Edit<LwMeasure> edit = test.model.newMeasure();
    edit->name = "Another one";
    // An id isn't given out again after an undo. If it were, the old handle would suddenly stand
    // for the new measure.
    EXPECT_NE(edit.update().id(), undone.id());

    const LwMeasure revenue = test.model.measures().find("Revenue");
    // Opens the same file again, so the same ids come back in another model. Handles have to tell
    // the models apart and not go by the id alone.
    test.application.openModel(test.file("model.mdl"));
    EXPECT_FALSE(revenue.exists());  // though the new model has one with this id
    EXPECT_EQ(failureOf([&] { revenue.name(); }).number, MessageId::ObjectNotFound);
}

TEST(Access, ACheckpointCanBeGoneBackToEvenWithASavepointOpen) {
    TestModel test;
    const LwMeasure revenue = test.model.measures().find("Revenue");
    revenue.describe("first");
    // The first description is part of the checkpoint, so going back leads to "first" and not to
    // the text of the file.
    test.model.checkpoint();
    const std::string before = test.text();
    {
        const Savepoint savepoint(test.model);
        revenue.describe("second");
        test.model.measures().find("Mean").remove();
        // Goes back past the beginning of the open savepoint, to the checkpoint: both the second
        // description and the removal of Mean are undone.
        test.model.backOut();
        // Compared with == so that a failure doesn't print two whole models.
        EXPECT_TRUE(test.text() == before);
        // Made after going back but before the savepoint ends. Its end must not undo this change,
        // as its own steps are already gone; the next lines check that "third" stays.
        revenue.describe("third");
    }
    EXPECT_EQ(revenue.description(), "third");
    EXPECT_TRUE(test.model.isChanged());
    EXPECT_TRUE(test.model.measures().find("Mean"));
    // Saving clears the mark of a changed model.
    test.model.save(test.file("saved.lmi"));
    EXPECT_FALSE(test.model.isChanged());
}

TEST(Access, TheHostMayLookButNotTouch) {
    struct Meddling : ScriptedHost {
        void changed(const Changes& change) override {
            ScriptedHost::changed(change);
            // While newModel runs, model isn't assigned yet, so a notice that comes then is passed
            // over.
            if (!model) return;
            // Reading is allowed during a notice and shows the model with the change already in
            // it, hence the 1 expected below.
            names = model.measures().count();
            Edit<LwMeasure> edit(model.measures()[0]);
            edit->label = "mine";
            // An update from within a notice is refused. If it went through, it would call changed
            // again from inside itself.
            refused = failureOf([&] { edit.update(); }).number;
        }
        LwModel model;
        std::size_t names = 0;
        Outcome refused{};
    };
    // The order of these three matters: they go away in reverse, so the application ends while its
    // host and its settings folder are still there.
    const platform::SettingsFolder folder;
    Meddling host;
    LwApplication application(host);
    host.model = application.newModel();
    Edit<LwMeasure> edit = host.model.newMeasure();
    edit->name = "Revenue";
    edit.update();
    EXPECT_EQ(host.names, 1u);
    EXPECT_EQ(host.refused, MessageId::OperationNotAllowed);
}

TEST(Access, NoticesOfSeveralOperationsCanComeAtOnce) {
    TestModel test;
    {
        // Holds the notices back as long as it lives; the inner scope is there to end it at a
        // certain place.
        const ChangeGuard guard;
        for (const char* name : {"One", "Two", "Three"}) {
            Edit<LwMeasure> edit = test.model.newMeasure();
            edit->name = name;
            edit.update();
        }
        EXPECT_THAT(test.host.changes, IsEmpty());
    }
    // Three updates were made, and one notice tells of them all when the guard ends.
    EXPECT_EQ(test.host.changes.size(), 1u);
}

TEST(Access, NoticesNameJustWhatChanged) {
    TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    const LwMeasure revenue = test.model.measures().find("Revenue");
    const LwCategory lined = products.findCategory("Lined"), fountain = products.findCategory("Fountain");
    // Runs the work and writes down its notices as one text, so that kinds, objects and their
    // order can be compared at once. Nothing told gives an empty text.
    const auto told = [&](auto work) {
        test.host.changes.clear();
        work();
        std::string text;
        for (const Changes& changes : test.host.changes) {
            text += changes.everything ? "everything" : "";
            const std::pair<const char*, std::vector<LwObject> Changes::*> lists[] = {{"made", &Changes::made},
                                                                                      {"changed", &Changes::changed},
                                                                                      {"moved", &Changes::moved},
                                                                                      {"deleted", &Changes::deleted}};
            // The names are read after the work is done. An object that no longer exists can't
            // give its name and is written as "it".
            for (const auto& [word, list] : lists)
                for (const LwObject& object : changes.*list)
                    text += std::string(word) + " " + (object.exists() ? object.name() : "it") + ", ";
        }
        return text;
    };
    EXPECT_EQ(told([&] { revenue.describe("sold"); }), "changed Revenue, ");
    // The same description a second time changes nothing, so nothing is told.
    EXPECT_EQ(told([&] { revenue.describe("sold"); }), "");
    // A move tells of three objects: the old and the new parent as changed, and the category
    // itself as moved.
    EXPECT_EQ(told([&] { lined.moveBelow(products.findCategory("Pens")); }),
              "changed Notebooks, changed Pens, moved Lined, ");
    // Fountain is gone for good, so it has no name, and its parent isn't told of.
    EXPECT_EQ(told([&] { fountain.remove(); }), "deleted it, ");
    EXPECT_EQ(told([&] { products.moveTo(0); }), "moved Products, ");
    // Two notices: one for the removal, one for the savepoint's end that brings the object back.
    // When the text is made Alias exists again, so even "deleted" can give its name.
    EXPECT_EQ(told([&] {
                  const Savepoint savepoint(test.model);
                  test.model.signOns().find("Alias").remove();
              }),
              "deleted Alias, made Alias, ");
    // The name Cost is taken. A refusal is silent.
    EXPECT_EQ(told([&] { failureOf([&] { revenue.rename("Cost"); }); }), "");
    // For another model the lists stay empty and the flag everything stands in for them.
    EXPECT_EQ(told([&] { test.application.openModel(test.file("model.mdl")); }), "everything");
}

TEST(Access, SettingsAreKnownByName) {
    const TestModel test;
    Edit<LwMeasure> edit(test.model.measures().find("Cost"));
    EXPECT_EQ(edit.get("Label"), Value("What's it"));
    // A setting that was left to its default gives the text that the engine shows for it.
    EXPECT_EQ(edit.get("ShortName"), Value("<<From Measure Name>>"));
    edit.set("ShortName", "C");
    edit.set("Precision", std::int64_t{3});
    // Choosing a level to count also switches the rollup to the category count, with no second
    // setting needed.
    edit.set("CategoryCountLevel", LwObject(test.model.dimensions().find("Products").levels().find("Product")));
    EXPECT_EQ(edit->rollup, Rollup::CategoryCount);
    // An empty value takes the level away again, and the rollup goes back to regular number 1.
    edit.set("CategoryCountLevel", {});
    EXPECT_EQ(edit.get("RegularRollup"), Value(std::int64_t{1}));
    edit.update();
    // Read through a new copy, which shows that the value was stored and not just kept in the old
    // one.
    EXPECT_EQ(Edit<LwMeasure>(edit.object()).get("ShortName"), Value("C"));
    // An unknown name, a value of the wrong type, a number above the choices and one below zero.
    // All four are refused by set itself, before an update.
    for (const auto& attempt : {std::pair<const char*, Value>("NoSuchThing", 1.0),
                                {"ShortName", true},
                                {"RegularRollup", std::int64_t{11}},
                                {"Precision", std::int64_t{-1}}})
        EXPECT_EQ(failureOf([&] { edit.set(attempt.first, attempt.second); }).number, MessageId::OperationNotAllowed);
}

TEST(Access, MeasuresLieInFoldersOrGetTheirNameFromAColumn) {
    const TestModel test;
    // Looks the measure up by name each time.
    const auto measure = [&](const char* name) { return test.model.measures().find(name); };
    Edit<LwMeasure> folder(measure("Figures"));
    // Figures holds Cost, and a folder that isn't empty can't become an ordinary measure.
    folder->folder = false;
    EXPECT_EQ(failureOf([&] { folder.update(); }).number, MessageId::ChildrenNotEmpty);
    Edit<LwMeasure> stock(measure("Stock"));
    // Only a folder can be a parent, and Revenue isn't one. The same copy then gets a parent that
    // is allowed.
    stock->parent = measure("Revenue");
    EXPECT_EQ(failureOf([&] { stock.update(); }).number, MessageId::OperationNotAllowed);
    stock->parent = measure("Figures");
    stock.update();
    EXPECT_THAT(names(measure("Figures").measures()), ElementsAre("Cost", "Stock"));
    // Stock stood after Lines at first. Going into the folder also moves it in the model's list,
    // to the place behind Figures.
    EXPECT_THAT(names(test.model.measures()),
                ElementsAre("Margin", "Revenue", "Cost", "Figures", "Stock", "Lines", "Mean"));

    Edit<LwMeasure> unnamed = test.model.newMeasure();
    // The measure has no name of its own, so it takes that of its first column, "Half".
    unnamed->associations = {{.label = "Half"}};
    EXPECT_EQ(unnamed.update().name(), "Half");
    // An expression makes the measure a calculated one, which has no columns: its associations are
    // dropped, and the copy shows this after the update.
    unnamed->expression = "\"Revenue\" * 2";
    unnamed.update();
    EXPECT_THAT(unnamed->associations, IsEmpty());
    EXPECT_EQ(unnamed.object().kind(), ObjectType::CalculatedMeasure);
    // The minus has nothing behind it, so the expression isn't complete.
    unnamed->expression = "\"Revenue\" -";
    EXPECT_EQ(failureOf([&] { unnamed.update(); }).number, MessageId::MeasureExpressionNeeded);

    const LwDimension products = test.model.dimensions().find("Products");
    const LwLevel line = products.levels().find("Line");
    measure("Revenue").chooseLevel(products, line);
    EXPECT_EQ(measure("Revenue").chosenLevel(products), line);
    // An empty level takes the choice back.
    measure("Revenue").chooseLevel(products, {});
    EXPECT_FALSE(measure("Revenue").chosenLevel(products));
}

TEST(Access, NamesInAnyScriptComeBackAndLongOnesAreCutBetweenCharacters) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    // One object of each kind that can be renamed here. The view is the third one, since the first
    // two are All Categories and Omit Dimension.
    const LwObject objects[] = {products,
                                products.levels()[0],
                                products.drillDowns()[0],
                                products.views()[2],
                                products.findCategory("Notebooks"),
                                products.specials()[0],
                                products.calculations()[0],
                                products.calculations()[0].sets()[0],
                                test.model.measures()[0],
                                test.model.cubes()[0],
                                test.model.sources()[1],
                                test.model.userClasses()[0]};
    for (const LwObject& object : objects) {
        // Several scripts, one written from right to left, then an e with a separate accent and a
        // character of four bytes. The names must come back byte for byte, so the accent may not
        // be merged into its letter.
        for (const char* name : {"Größe 製品 Ελλάδα", "عربى", "e\u0301 🏕"}) {
            object.rename(name);
            EXPECT_EQ(object.name(), name);
        }
        // One byte and then characters of three bytes each, until there are 301 bytes. The x
        // shifts the characters so that a cut at 255 bytes falls inside one of them.
        std::string name = "x", cut;
        while (name.size() < 300) name += "製";
        object.rename(name);
        cut = object.name();
        EXPECT_TRUE(name.starts_with(cut)) << static_cast<int>(object.kind());
        // A whole number of characters after the x leaves a remainder of 1; a split character
        // would leave 0 or 2.
        EXPECT_EQ(cut.size() % 3, 1u) << static_cast<int>(object.kind());
        // 253 is 1 + 84 * 3. One more character would make 256 bytes.
        EXPECT_EQ(cut.size(), 253u) << static_cast<int>(object.kind());
    }
}

TEST(Access, HandlesFollowTheirObjects) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    const LwCategory lined = products.findCategory("Lined");
    {
        const Savepoint savepoint(test.model);
        // The handle is dead only while its object is away. The undo brings back the same object,
        // so the handle taken at the start works again.
        lined.remove();
        EXPECT_FALSE(lined.exists());
    }
    EXPECT_EQ(lined.name(), "Lined");  // undone, it is back
    lined.moveBelow(products.findCategory("Pens"));
    // A move keeps the object: the one found by name afterwards equals the old handle.
    EXPECT_EQ(products.findCategory("Lined"), lined);
    for (int place = 0; place < 3; ++place) {
        products.moveTo(place);
        EXPECT_EQ(test.model.dimensions()[place], products);
        EXPECT_EQ(test.model.dimensions().position(products), place);
    }
    // A copy of the list, so the indexes below stay the same while the dimensions move. From 0 1 2
    // the first move makes 2 0 1, the second 0 2 1.
    const std::vector<LwDimension> all = test.model.dimensions().all();
    all[2].moveBefore(all[0]);
    all[2].moveAfter(all[0]);
    EXPECT_EQ(test.model.dimensions().all(), (std::vector{all[0], all[2], all[1]}));
    // A category has no place among dimensions, so it isn't found there.
    EXPECT_EQ(failureOf([&] { all[0].moveAfter(lined); }).number, MessageId::ObjectNotFound);
    // A handle can be made for the wrong kind of object; the error comes when it is used.
    EXPECT_EQ(failureOf([&] { Edit<LwMeasure>{LwMeasure(products)}; }).number, MessageId::ObjectNotFound);
    // An unknown id gives an empty handle, not an error.
    EXPECT_FALSE(test.model.find(999'999));
    // Removing measures while going through their list must end in an error with a text that can
    // be shown.
    const LwError gone = failureOf([&] {
        for (const LwMeasure& measure : test.model.measures()) measure.remove();
    });
    EXPECT_FALSE(gone.text.empty());
}

// Nothing of one dimension gets into another one, and no number is cut to one that fits.
TEST(Access, WhatFitsNowhereIsRefused) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products"),
                      staff = test.model.dimensions().find("Staff"), dates = test.model.dimensions().find("Dates");
    // Works belongs to Staff; the cases below try to bring it into Products by different ways.
    const LwCategory works = staff.findCategory("Works");
    const LwCategorySet set = products.calculations().find("Growth").sets()[0];
    // Each case has a change and the message that it must be refused with. The whole change runs
    // inside failureOf, so it may fail at any of its steps.
    const std::pair<std::function<void()>, MessageId> refusals[] = {
        {[&] { products.specials().find("Favourites").moveBelow(staff.root()); }, MessageId::OnlyWithinDimension},
        {[&] { set.addCategory(works); }, MessageId::OnlyWithinDimension},
        {[&] {
             Edit<LwCategorySet> edit(set);
             edit->categories.push_back(works);
             edit.update();
         },
         MessageId::OnlyWithinDimension},
        {[&] {
             Edit<LwView> edit(products.views().find("Only notebooks"));
             edit->apex = works;
             edit.update();
         },
         MessageId::OnlyWithinDimension},
        {[&] { products.levels()[0].moveAfter(products.levels()[1], staff.primaryDrillDown()); },
         MessageId::OnlyWithinDimension},
        {[&] { createRelativeTimes(dates, staff.primaryDrillDown()); }, MessageId::OnlyWithinDimension},
        {[&] {
             Edit<LwCategory> edit = products.newSpecial(dates.specials()[0]);
             edit->code = "Lost";
             edit.update();
         },
         MessageId::OnlyWithinDimension},
        {[&] { createRelativeTimes(staff); }, MessageId::OperationNotAllowed},
        {[&] {
             Edit<LwCategory> edit(dates.specials().find("Last month"));
             // More than the 32767 that a signed 16-bit number holds; cut to 16 bits it would
             // become -25536.
             edit->relativeTime.targetOffset = 40'000;
             edit.update();
         },
         MessageId::OperationNotAllowed},
    };
    const std::string before = test.text();
    for (const auto& [change, message] : refusals) {
        EXPECT_EQ(failureOf(change).number, message);
        // Compared after each case, so the one that leaves something behind is known, and the next
        // case starts from the same model.
        EXPECT_EQ(test.text(), before);
    }
}

TEST(Access, LongOperationsCanBeStopped) {
    TestModel test;
    // Both questions about a great number of dates are answered with Yes, so they don't end the
    // work before the host stops it.
    test.host.answer(MessageId::ManyDateCategories, {Answer::Yes});
    test.host.answer(MessageId::ManyDateCategoriesPossible, {Answer::Yes});
    const LwDimension century = createDateDimension(test.model, {.name = "Century", .column = "Day", .days = true});
    // Taken after the dimension was made: stopping undoes the generating of dates, not the
    // dimension.
    const std::string before = test.text();
    // Goes by the categories that are there, not by a count of reports. Past 100 the work is well
    // under way and there is something to undo.
    test.host.stopWhen([&](const Progress&) { return century.categoryCount() > 100; }, Proceed::StopAndUndo);
    // A hundred years of single days, about 36,500, far more than the 100 at which it is stopped.
    const LwError stopped = failureOf([&] { generateDates(century, 19500101, 20491231); });
    EXPECT_TRUE(stopped.isCancelled()) << stopped.text;
    EXPECT_TRUE(test.text() == before);
}

TEST(Access, TheModelHasSettingsOfItsOwn) {
    const TestModel test;
    // The model is edited through a copy like its objects; nothing is stored before the update.
    Edit<LwModel> edit(test.model);
    EXPECT_EQ(edit->directoryNamespace, "Staff");
    edit->name = "Shop";
    edit->orderDefault = OrderDefault::Yes;
    edit.set("UseAutoAccess", false);
    edit.update();
    EXPECT_EQ(test.model.name(), "Shop");
    EXPECT_EQ(Edit<LwModel>(test.model)->orderDefault, OrderDefault::Yes);
    EXPECT_EQ(test.model.rootUserClass().name(), "Sellers");
}

TEST(Access, FilesThatCantBeOpenedLeaveTheModelThatIs) {
    TestModel test;
    // A file that isn't there is refused before the open model is given up, so model and handle
    // stay good.
    EXPECT_EQ(failureOf([&] { test.application.openModel("no such model.mdl"); }).number, MessageId::ModelNotOpened);
    EXPECT_EQ(test.application.model(), test.model);
    EXPECT_TRUE(test.model.exists());
    // This file exists, so opening gets further and fails on what is in it. By then the former
    // model is closed, and the application has none.
    std::ofstream(test.file("damaged.lmi")) << "no model";
    EXPECT_THAT(failureOf([&] { test.application.openModel(test.file("damaged.lmi")); }).text,
                HasSubstr("damaged.lmi"));
    EXPECT_FALSE(test.application.model());
}

}  // namespace
}  // namespace modelaccess
