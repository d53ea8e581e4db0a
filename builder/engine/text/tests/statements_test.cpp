// Statements that change the open model.
#include "builder/engine/text/tests/textmodelfixture.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/relativetime.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/association.h"
#include "builder/engine/testhost/modelcheck.h"
#include "builder/engine/text/synchronisation.h"
#include "builder/engine/text/typed.h"

namespace engine {
namespace {

using testing::HasSubstr;

// Runs statements as text against the open model and then looks at the model through the engine's
// own functions. Many tests go once round: they make a model with good(), export it, open the
// exported file and check that the same things are there. Opening replaces the model, so objects
// have to be looked up again afterwards. Other tests cover refused scripts and the lines they
// report, typed expressions that are compiled without a script, and the build server, whose part
// is played by a list of lines. Statements in one test build on each other, because run() goes on
// with the model as it stands.
class StatementTest : public TextModelTest {
  protected:
    Outcome run(std::string_view statements) { return ApplicationImportModelBuffer(statements); }
    // The assertion leaves this function only. A test goes on after a failure here, so what
    // follows it may fail as well.
    void good(std::string_view statements) {
        const Outcome result = run(statements);
        ASSERT_EQ(result, MessageId::None) << error(result) << "\n" << statements;
    }
    // An empty reference starts the walk, and an empty one ends it. A space follows each name,
    // also the last, hence the one at the end of the expected texts.
    std::string measures() {
        std::string names;
        for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) names += MeasureGetName(measure) + " ";
        return names;
    }
};

TEST_F(StatementTest, ChangeAnOpenModel) {
    // The list update sets the order C, A before B is deleted. No object has the id 99999, and
    // deleting it is still no error.
    good(R"(MeasureAdd "A" Label "first" Decimals 2 MeasureAdd "B" MeasureAdd "C"
            MeasureUpdate "A" Decimals 3 MeasureListUpdate "C" "A" EndList MeasureDelete "B" MeasureDelete 99999)");
    EXPECT_EQ(measures(), "C A ");
    const Ref<Measure> a = ApplicationFindMeasureByName("A");
    EXPECT_EQ(MeasureGetLabel(a), "first");
    EXPECT_EQ(MeasureDecimals(a), 3);
    // New settings for an old object.
    good("MeasureMake " + std::to_string(a->id) + " \"Z\"");
    // MeasureMake with the id of an existing measure changes that measure, which keeps its place
    // in the list and the reference to it.
    EXPECT_EQ(MeasureGetName(a), "Z");
    // Make starts from fresh settings, so the label "first" is gone, whereas MeasureUpdate above
    // left it alone.
    EXPECT_EQ(MeasureGetLabel(a), "");
    EXPECT_EQ(measures(), "C Z ");
}

TEST_F(StatementTest, MoveCategoriesAndLevels) {
    // Categories that name no dimension go to the one used before, so "FR" lands in "Places".
    good(R"(DimMake "Places" LevelMake "Country" Dimension "Places" Association "Country"
            LevelMake "City" Dimension "Places" Parent "Country" Association "City"
            CatMake "DE" Dimension "Places" Levels "Country" CatMake "FR" Levels "Country"
            CatMake "Bonn" Parent "DE" Levels "City" CatMake "Ulm" Parent "DE" Levels "City")");
    const Ref<Dimension> places = DimensionFindByName("Places");
    const Ref<Category> path = RootPrimaryDrill(places->root);
    good(R"(CatMoveVertical "Bonn" Parent "FR" CatMoveLevel "FR" Sibling "DE" CatUpdate "Ulm" Label "City of Ulm")");
    // "FR" now stands before its sibling "DE", and "Bonn" has gone over to it. The tree shows the
    // label of "Ulm" instead of its name.
    EXPECT_EQ(treeOf(path), "FR(Bonn) DE(City of Ulm)");
    // With two parents on one way down its values would count twice.
    good(R"(CatJoin "Bonn" Parent "DE")");
    // Joining would add a parent, but "FR" and "DE" lie on the same way down. "Bonn" therefore
    // leaves "FR" and comes last below "DE".
    EXPECT_EQ(treeOf(path), "FR DE(City of Ulm Bonn)");
    good(R"(CatJoin "Bonn" Parent "FR")");
    good(R"(ViewMake "Mine" Dimension "Places" Type Custom FilterCat "Mine" Dimension "Places" Category "FR")");
    EXPECT_EQ(ViewCategoryStatus(DimensionFindViewByIndex(places, 2), category(places, "FR")), ViewStatus::Filtered);
    // The new column gets the role of the label beside the source column "City", which the level
    // must keep.
    good(R"(AssociationAdd "Town" AssociationDimension "Places" AssociationLevel "City" AssociationRole Role_Label)");
    EXPECT_TRUE(LevelNextAssociation(level(places, "City"), {}, AssociationType::Column, AssociationRole::Label));
    EXPECT_TRUE(LevelNextAssociation(level(places, "City"), {}, AssociationType::Column, AssociationRole::Source));
    // Child names the level that "City" is put above, so it becomes the first of the path.
    good(R"(CatDelete "DE" LevelMoveBefore "City" Dimension "Places" Child "Country")");
    EXPECT_EQ(DrillFirstLevel(path), level(places, "City"));
    // Parent 0 puts the new level at the top, above those that are there.
    good(R"(LevelMake "Continent" Dimension "Places" Parent 0 Association "Continent")");
    EXPECT_EQ(DrillFirstLevel(path), level(places, "Continent"));
}

TEST_F(StatementTest, UpdateKeepsWhatItLeavesOut) {
    // ShortName and Label each stand for a column with a role of its own. The update gives one,
    // empties the other, and says nothing of the source column or of uniqueness.
    good(R"(DimMake "Places" LevelMake "City" Dimension "Places" Association "City" Label "Name" UniqueCategories True
            LevelUpdate "City" Dimension "Places" ShortName "Code" Label "")");
    const Ref<Level> city = level(DimensionFindByName("Places"), "City");
    // Gives an empty text if the level has no column in that role, so "" below means that the
    // association is gone.
    const auto columnOf = [city](AssociationRole role) {
        const Ref<Association> column = LevelNextAssociation(city, {}, AssociationType::Column, role);
        return column ? AssociationGetEffectiveLabel(column) : "";
    };
    EXPECT_EQ(columnOf(AssociationRole::Source), "City");
    EXPECT_EQ(columnOf(AssociationRole::Tag), "Code");
    EXPECT_EQ(columnOf(AssociationRole::Label), "");
    EXPECT_TRUE(LevelUnique(city));
}

// Dates can be made again for a later end.
TEST_F(StatementTest, DatesAreMadeAgainAndAgain) {
    good(R"(DimMake "Dates" DimType Date EarliestDate 20240101 LatestDate 20240430 Association "Day"
            GenerateDateDimension "Dates" LevelYear All LevelMonth All)");
    const Ref<Level> months = level(DimensionFindByName("Dates"), "Month");
    // January to April.
    EXPECT_EQ(months->categoryCount, 4u);
    good(R"(DimUpdate "Dates" LatestDate 20240630 GenerateDateDimension "Dates" LevelYear All LevelMonth All)");
    // January to June. The four months of the first run are found again; made a second time, they
    // would bring the count to ten.
    EXPECT_EQ(months->categoryCount, 6u);
}

// The rate of a date that has gone must not become the currency's general one.
TEST_F(StatementTest, RatesOfDatesThatHaveGoneAreLeftOut) {
    good(R"(DimMake "Dates" DimType Date EarliestDate 20240101 LatestDate 20240430 Association "Day"
            GenerateDateDimension "Dates" LevelYear All LevelMonth All)");
    const Ref<Level> months = level(DimensionFindByName("Dates"), "Month");
    // EffectiveDate 0 makes the rate 2 the general one, which holds without a date.
    good(R"(LevelUpdate "Month" Dimension "Dates" UniqueCategories True CurrencyTableMake "Rates"
            CurrencyMake "Franken" Dimension "Dates" Levels "Month" CountryCode "CHE"
            CurrencyRateList EffectiveDate 0 ConversionRate 2 EndList)");
    const Ref<Currency> franken = CurrencyFindCurrencyByLabel("Franken");
    const Ref<Category> january = *categoriesOf.of(months).begin();
    // A second rate, 5, that hangs on January alone. With the month deleted next, it has no date
    // left that could be written.
    ASSERT_EQ(CurrencyAddConvRate(franken, {.date = january, .rate = 5}), MessageId::None);
    ASSERT_EQ(CategoryDelete(january), MessageId::None);
    exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None);
    // An empty date asks for the general rate. Had the rate of January been written without its
    // date, 5 could come back here instead of 2.
    const Ref<ConversionRate> general = CurrencyGetConversionRatebyDate(CurrencyFindCurrencyByLabel("Franken"), {});
    ASSERT_TRUE(general);
    EXPECT_EQ(general->rate, 2);
}

TEST_F(StatementTest, ClassesSeeNothingThatThoseAboveDoNot) {
    // The last statement puts "Some" below "All". The class "Some" itself only summarizes "DE" and
    // says nothing of "Ulm".
    good(
        R"(DimMake "Places" LevelMake "Country" Association "Country" LevelMake "City" Parent "Country" Association "City"
            CatMake "DE" Levels "Country" CatMake "Bonn" Parent "DE" CatMake "Ulm" Parent "DE"
            ViewMake "Above" Type Custom Filter "Ulm" ViewMake "Below" Type Custom Summary "DE"
            UserClassMake "All" DimensionView "Places" "Above" UserClassMake "Some" DimensionView "Places" "Below"
            UserClassListUpdate "All" StartList "Some" EndList)");
    const Ref<Dimension> places = DimensionFindByName("Places");
    const Ref<View> view = SubsetView(UserScope(UserFindByUserName("Some")), places);
    // The filter comes from the view of the class above, the summary on the next line from the
    // class's own view. Both must be in the one view that results.
    EXPECT_EQ(ViewCategoryStatus(view, category(places, "Ulm")), ViewStatus::Filtered);
    EXPECT_EQ(ViewCategoryStatus(view, category(places, "DE")), ViewStatus::Summarized);
}

// Objects without an id never get one that the file tells later, also in a file that it uses.
TEST_F(StatementTest, IdsThatComeLaterAreKeptFree) {
    write(model.file("more.mdl"), "MeasureMake 1000000001 \"C\"\nMeasureMake 1000000003 \"D\"");
    // "A" and the two measures with ids come before the file that tells two more. The keyword in
    // small letters and the line end before the path must be understood as well.
    good("MeasureMake \"A\" MeasureMake 101 \"B\" MeasureMake 103 \"E\" use\n \"" + model.file("more.mdl") + "\"");
    // A measure made with an id already in use would change the object that has it, as MeasureMake
    // does above. A name would then be missing from this list.
    EXPECT_EQ(measures(), "A B E C D ");
}

// Models that became through changes what no single statement would make must come back, too.
TEST_F(StatementTest, DimensionsComeBackWithTheirOrdersLinksAndViews) {
    // "City" is unique and joins two ways down, one by country and one by zone. The association
    // has the id 901 so that one of the changes below can delete it.
    const std::string places = R"(DimMake "Places" LevelMake "Country" Association "Country"
        LevelMake "City" Parent "Country" UniqueCategories True Associations 901 "City"
        CatMake "DE" Levels "Country" CatMake "FR" Levels "Country" CatMake "Bonn" Parent "DE" CatMake "Ulm" Parent "DE"
        DrillCatMake "By zone" JoiningLevel "City" LevelMake "Zone" Drill "By zone" Association "Zone"
        CatMake "North" Levels "Zone" CatMake "South" Levels "Zone"
        CatUpdate "Bonn" ParentList "North" EndList CatUpdate "Ulm" ParentList "North" EndList
        )";
    // Levels are listed in the order in which they were made.
    const auto described = [] {
        // Compares the lines of the description without their order, but with their number: a line
        // that comes twice must come back twice.
        std::istringstream text(describeModel());
        std::multiset<std::string> lines;
        for (std::string line; std::getline(text, line);) lines.insert(line);
        return lines;
    };
    // Each text is run on a new model after the statements above: a change of the primary path, an
    // order of siblings on the second path, a special category with two parents, a view with
    // several kinds of marks, and a level without its column.
    for (const char* change : {
             R"(DrillCatMake "By zone" PrimaryDrill True)",
             R"(CatMoveLevel "Bonn" Drill "By zone")",
             R"(SpecialCatMake "A" SpecialCatMake "B" SpecialCatMake "C" Parent "A" Primary "DE" CatJoin "C" Parent "B"
                CatMoveLevel "A")",
             R"(ViewMake "Mine" Type Custom Cloak "DE" Filter "Ulm" CatUpdate "Ulm" Filtered True)",
             R"(AssociationDelete 901)",
         }) {
        // Starts over, so that no change meets what the one before it left behind.
        ASSERT_EQ(CreateWorkRP(), MessageId::None);
        good(places + change);
        // Must be taken before the exported file is opened, which replaces the model.
        const auto before = described();
        exported();
        ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << change << error(session().error);
        EXPECT_EQ(described(), before) << change;
    }
}

// Source values must go on to match the data, whatever quotes they hold.
TEST_F(StatementTest, ValuesKeepBothKindsOfQuotes) {
    // Neither kind of quotes can hold itself, so a value with both is written in pieces that are
    // joined: "Size 5' 3" and '"' give one heading that ends in a double quote.
    good(R"(DataSourceMake "Sales" OrgName "Size 5' 3" '"' Origin Source Offset 0 Class Description
            DimMake "Products" LevelMake "Product" Association "Size 5' 3" '"'
            CatMake "Cards" Levels "Product" SourceValue "Men's 5" '"' Label 'the "' "best'")");
    exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None);
    const Ref<Category> cards = category(DimensionFindByName("Products"), "Cards");
    EXPECT_EQ(CategoryGetKeyName(cards), "Men's 5\"");
    EXPECT_EQ(CategoryGetLabel(cards), "the \"best'");
    // The level must still find its column, which works only if heading and association come back
    // with the same characters.
    EXPECT_FALSE(model.host.saw(MessageId::LevelColumnNotFound));
    EXPECT_TRUE(QueryFindColumnByOrgName(QueryGetQueryId("Sales"), "Size 5' 3\""));
}

// A source can have two columns with one heading. Scripts read names from files, with the ends of their lines.
TEST_F(StatementTest, NamesComeBack) {
    // Both columns have the heading "Value"; the second gets the name "Value~1", by which the two
    // are told apart.
    good(R"(DataSourceMake "Sales" OrgName "Value" Origin Source Offset 0
              OrgName "Value" Origin Source Offset 1 Column "Value~1"
            DimMake "Places" LevelMake "Region" Association "Region"
            LevelMake "Centre" Parent "Region" Association "Centre" UniqueCategories True
            DrillCatMake "By function" Dimension "Places" JoiningLevel "Centre"
            LevelMake "Function" Drill "By function" Association "Function")");
    const Ref<Measure> measure = MeasureCreate();
    MeasureSettings settings;
    // A text between quotes may not hold a line end, so this name couldn't be read back as it is.
    // It returns as "Pieces".
    settings.name = "Pieces\r\n";
    ASSERT_EQ(MeasureOk(measure, settings), MessageId::None);
    MeasureListLink(measure);
    // Both kinds of file are tried. The second is saved from the model that was read from the
    // first, so a loss in the first round shows in the second, too.
    for (const char* file : {"names.mdl", "names.lmi"}) {
        ASSERT_EQ(PromptForSavedQMDIL(model.file(file)), MessageId::None);
        ASSERT_EQ(ModelFileOpenIL(model.file(file)), MessageId::None) << session().error.text();
        const Ref<Query> sales = QueryGetQueryId("Sales");
        // The offsets show that each name still belongs to its own column, and not just that both
        // names exist.
        EXPECT_EQ(ColumnOffset(QueryFindColumnByName(sales, "Value")), 0u);
        ASSERT_TRUE(QueryFindColumnByName(sales, "Value~1"));
        EXPECT_EQ(ColumnOffset(QueryFindColumnByName(sales, "Value~1")), 1u);
        EXPECT_TRUE(ApplicationFindMeasureByName("Pieces"));
        std::string paths;
        for (Ref<Category> path; (path = RootNextMapDrill(DimensionFindByName("Places")->root, path));)
            paths += CategoryGetLabelOrCode(path) + "; ";
        // The primary path was given no name above, but shows one made from its dimension.
        EXPECT_EQ(paths, "By Places; By function; ");
    }
}

// A text between quotes has 256 bytes, a path may have more.
TEST_F(StatementTest, LongPathsComeBack) {
    // The path has 1 + 200 + 8 + 200 + 5 = 414 bytes and both kinds of quotes, so no single quoted
    // text could hold it.
    const std::string path = "/" + std::string(200, 'a') + "/Men's \"" + std::string(200, 'b') + "\".csv";
    good("DataSourceMake \"Sales\"");
    // Set directly in the model, so that the test is about writing and reading the path and not
    // about a statement typed here.
    QuerySetClientPath(QueryGetQueryId("Sales"), path);
    exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << session().error.text();
    EXPECT_EQ(QueryGetPath(QueryGetQueryId("Sales")), path);
}

// Words and properties that models no longer have.
TEST_F(StatementTest, TakeWhatFilesOfOldSay) {
    good(R"(DataSourceMake "Sales" SourceType FlatFile AppInfo "all" Version 5 Generate T684 UserClasses True
              Speed True
              OrgName "Price" Origin Source Offset 0 Class Quantity Storage Int_8 DateLevel None
            MeasureMake "Price" Storage Character Rollup None Allocation Allocate AllocationMeasure "Pieces"
            MeasureMake "Pieces"
            CubeMake "All" Output Oracle Status Inactive CubeCreation Implicit MaxTransactions 5
              DrillThrough "Detail" "rows" EndExclude EndList
            DimMake "Dates" DimType Date Association "Day" LevelMake "Year" DateFunction Year Association "Day"
            SpecialCatMake "Last year" TimeAggregate ToDate ToDateLevel "Year" PriorLevel "Year")");
    // The statement gives a PriorLevel but no offset, and that is read as one period back.
    EXPECT_EQ(SpecialContextOffset(category(DimensionFindByName("Dates"), "Last year")), -1);
    // Int_8 is taken as the next larger storage.
    EXPECT_EQ(ColumnStoreType(QueryFindColumnByName(QueryGetQueryId("Sales"), "Price")), ColumnStorage::Int16);
    // Set by the word "Speed".
    EXPECT_TRUE(QueryGetQueryId("Sales")->deepDrillDown);
    const Ref<Measure> price = ApplicationFindMeasureByName("Price");
    // What comes of Rollup None together with Storage Character.
    EXPECT_EQ(MeasureRollup(price), Rollup::Minimum);
    // "Pieces" is made after the statement that names it, so the name has to be kept until the
    // measure is there.
    EXPECT_EQ(price->allocateBy, ApplicationFindMeasureByName("Pieces"));
}

// A level given for a path that has the level below it already comes between.
TEST_F(StatementTest, LevelsJoinDrillPathsWhereTheyMeet) {
    // DrillList gives "Zone" to the path by country, too. That path already has "City", which lies
    // below "Zone" on the other one, so "Zone" must go between "Country" and "City" and not to the
    // end.
    good(R"(DimMake "Places" LevelMake "Country" Dimension "Places" Association "Country"
            LevelMake "City" Parent "Country" Association "City" UniqueCategories True
            DrillCatMake "By zone" Dimension "Places" JoiningLevel "City"
            LevelMake "Zone" Drill "By zone" Association "Zone" DrillList "By zone" "By Places" EndList)");
    std::string levels;
    const Ref<Dimension> places = DimensionFindByName("Places");
    for (Ref<Level> level; (level = DrillNextLevel(RootPrimaryDrill(places->root), level));)
        levels += LevelGetEffectiveName(level) + " ";
    EXPECT_EQ(levels, "Country Zone City ");
    // The level may come later.
    good(R"(DrillCatMake "By sea" Dimension "Places" JoiningLevel 991
            LevelMake 991 "Port" Drill "By Places" Parent "City" UniqueCategories True Association "Port")");
    // "Port" lies below "City", which the first two paths share, and the third joins at "Port"
    // itself.
    EXPECT_EQ(LevelDrillCount(level(places, "Port")), 3u);
}

// Names in definitions: sets behind "catset", categories that come later, and what is missing and may come yet.
TEST_F(StatementTest, DefinitionsKeepWhatTheyName) {
    // "North" is both a category and a set, and only "catset" tells which is meant. "South" is
    // used before it is made, and "Nowhere" is never made.
    good(R"(DimMake "Places" LevelMake "City" Association "City" CatMake "North" Levels "City"
            DimCalcDefMake "Mean" Set "North" StartList "North" EndList Calc average ( catset ( "North" ) )
            DimCalcDefMake "Twice" Calc "South" * 2
            DimCalcDefMake "Lost" Calc "Nowhere" / 2
            CatMake "South" Levels "City")");
    exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None);
    const Ref<Dimension> places = DimensionFindByName("Places");
    const auto textOf = [places](const char* name) {
        Ref<CalculationDefinition> definition;
        // The loop has no body: it stops at the definition with this name or, with an empty
        // reference, behind the last.
        while ((definition = DimensionNextCalcDef(places, definition)) && CalcDefGetName(definition) != name) {
        }
        // With ids, a name that was found is printed with its kind and id behind an @, so the text
        // shows what the name was bound to.
        return CalculationGetExpressionText(CalcDefExpVal(definition), ObjectType::Dimension,
                                            {.mode = PrintMode::WithIds});
    };
    EXPECT_THAT(textOf("Mean"), HasSubstr("\"North@Set@"));
    EXPECT_THAT(textOf("Twice"), HasSubstr("\"South@Category@"));
    // The quote closes right behind the name: there is no id, and the name is kept as it was
    // typed.
    EXPECT_THAT(textOf("Lost"), HasSubstr("\"Nowhere\" /"));
}

// The program around the engine may know sets that are being edited.
TEST_F(StatementTest, ExpressionsFindCategorySetsThroughTheHost) {
    // The ids are given because the typed expression and the host's answer below refer to the
    // objects by number.
    good(R"(DimMake 301 "Places" LevelMake "City" Dimension "Places" Association "City"
            CatMake 303 "Bonn" Levels "City" DimCalcDefMake 305 "All" Dimension "Places" Set 307 "Old" StartList 303 EndList)");
    const Ref<Calculation> calculation = CalcCreate();
    bool understood = false;
    const TypedExpression typed{ObjectType::Dimension, 305, 301, "average ( catset ( \"New\" ) )"};
    // The model has no set "New", and the host hasn't been told how to answer yet.
    EXPECT_EQ(ProcessExpressionBuf(calculation, typed, understood), MessageId::ImportModelError);
    std::string asked;
    // Answers "New" with the id of the set that the model still calls "Old", as if it were being
    // renamed, and other names with 0.
    const Switched<decltype(host().categorySet)> sets(host().categorySet,
                                                      [&](ObjectId definition, std::string_view name) {
                                                          asked = std::to_string(definition) + " " + std::string(name);
                                                          return name == "New" ? ObjectId{307} : ObjectId{0};
                                                      });
    EXPECT_EQ(ProcessExpressionBuf(calculation, typed, understood), MessageId::None);
    EXPECT_TRUE(understood);
    // The host gets the id of the definition being edited along with the name, so it can tell
    // which definition's sets are asked for.
    EXPECT_EQ(asked, "305 New");
}

TEST_F(StatementTest, WhatStoodBeforeAnErrorStays) {
    // "A" names its parent before that is made, and the error comes only in the third line, where
    // a label must be a text and not a number.
    EXPECT_EQ(run("MeasureAdd \"A\" Parent \"F\"\nMeasureAdd \"F\" IsFolder True\nMeasureAdd \"B\" Label 5"),
              MessageId::ImportSyntaxError);
    EXPECT_EQ(measures(), "A F ");
    // The parent is bound although the script ended with an error; names that wait for later
    // objects are not dropped with it.
    EXPECT_EQ(MeasureGetParentId(ApplicationFindMeasureByName("A")), ApplicationFindMeasureByName("F"));
    good("MeasureAdd \"C\"");
}

// A script, the outcome it must have, and a piece that must occur in the text of the error.
struct Refusal {
    const char* text;
    Outcome error;
    const char* message;  // its end
};

TEST_F(StatementTest, EveryErrorTellsItsLine) {
    // The file uses itself in its second line, so reading it would never end without a limit on
    // the depth.
    write(model.file("again.mdl"), "\nUse \"" + model.file("again.mdl") + "\"");
    const std::string itself = "\nUse \"" + model.file("again.mdl") + "\"";
    // One byte more than the 256 that a quoted text may have.
    const std::string tooLong = "\nMeasureAdd \"" + std::string(257, 'x') + "\"";
    // These objects are for the refusals below: 901 is a measure where a dimension is wanted, and
    // view 903 is made after "Others" and so belongs to that dimension, not to "Places".
    good("MeasureAdd 901 \"Known\" DimMake \"Places\" DimMake \"Others\" ViewMake 903 \"Mine\"");
    // All rows run in one model, and what stood before an error stays, so a new row must not reuse
    // a name by accident. A statement over several lines is reported at the line where it begins,
    // as the one with "none" shows. Two rows hold pointers into the strings above, which must live
    // as long as this array.
    const Refusal refusals[] = {
        {"CatMakex", MessageId::ImportTypeOrSyntaxError, "line 1"},
        {"\xEF\xBB\xBF\nCatMakex", MessageId::ImportKeywordInvalid, "line 2: 'CatMakex'"},
        {"/* a\n*/ MeasureAdd \"open", MessageId::ImportOpenQuote, "line 2 whose closing quote is missing: open"},
        {"\n\nMeasureAdd \"A\" Label 7", MessageId::ImportSyntaxError, "line 3 in file (memory): '7' isn't"},
        {"\nMeasure \"A\"", MessageId::ImportSyntaxError, "'Measure' isn't expected"},
        {"DataSourceMake \"T\"\nColumnMake \"A\"\nColumnMake \"B\" Origin Source", MessageId::ImportSyntaxError,
         "line 2 in file (memory): statement 'ColumnMake' isn't complete"},
        {"\nMeasureAdd \"Z\" Calc \"Known\" + *", MessageId::ImportModelError, "calculation of 'Z' is wrong at '*'"},
        {"\nMeasureAdd \"A\nB\"", MessageId::ImportStringHasLineEnd, "line 2"},
        {tooLong.c_str(), MessageId::ImportStringTooLong, "line 2"},
        {itself.c_str(), MessageId::ImportNestedTooDeep, "line 2"},
        {"Use \"missing.mdl\"", MessageId::ImportCannotOpen, "missing.mdl"},
        {"\nMeasureUpdate \"none\" Label\n \"x\"", MessageId::ImportModelError, "line 2"},
        {"\nDimUpdate 901 NewCatsLock True", MessageId::ImportWrongObjectType, "line 2"},
        {"\nMeasureAdd \"Known\"", MessageId::ImportModelError, "different name"},
        {"MeasureMake \"M\" \n MeasureMake \"M\"", MessageId::ImportModelError,
         "measure in a model must have a different name"},
        {"DimMake \"D\" DimMake \"D\"", MessageId::ImportModelError, "different name"},
        {"DataSourceMake \"R\" OrgName \"A\" Origin Source Offset 0 OrgName \"A\" Origin Source Offset 1",
         MessageId::ImportModelError, "column in a data source must have a different name"},
        {"DataSourceMake \"S\" DataSourceMake \"S\"", MessageId::ImportModelError, "different name"},
        {"CubeMake \"C\" CubeMake \"C\"", MessageId::ImportModelError, "different name"},
        {"// use \"/dev/zero\"\nUse \"/dev/zero\"", MessageId::ImportTypeOrSyntaxError, "/dev/zero"},
        {"\nPopulateModel onserver", MessageId::ImportModelError, "build server failed"},
        {"\nUserClassMake \"U\" DimensionView \"Places\" 903", MessageId::ImportModelError, "line 2"},
        {"\nMeasureAdd \"A\" Parent \"nowhere\"", MessageId::ImportModelError, "'nowhere' isn't in the model"},
    };
    for (const Refusal& refusal : refusals) {
        const Outcome result = run(refusal.text);
        EXPECT_EQ(result, refusal.error) << refusal.text;
        EXPECT_THAT(error(result), HasSubstr(refusal.message)) << refusal.text;
    }
    // The line of the last refusal in the list. A row added at the end with its error in another
    // line changes this number.
    EXPECT_EQ(session().lineNumber, 2u);
}

// A typed expression compiles, prints, and compiles again to the same tokens.
TEST_F(StatementTest, ExpressionsCompileAndPrint) {
    good(R"(MeasureAdd "Net revenue" MeasureAdd "Tax" MeasureAdd "Total" Calc "Tax")");
    const Ref<Measure> total = ApplicationFindMeasureByName("Total");
    const Ref<Calculation> first = CalcCreate(), second = CalcCreate();
    bool understood = false;
    const std::string typed = R"(if ( "Tax" > 1.5 ) then ( "Net revenue" / 2 ) else ( null ))";
    ASSERT_EQ(ProcessExpressionBuf(first, {ObjectType::Measure, total->id, 0, typed}, understood), MessageId::None);
    EXPECT_TRUE(understood);
    // The second token is the bracket behind "if ", at offset 3 counted from 0.
    EXPECT_EQ(CalculationNextToken(first, CalculationNextToken(first, {}))->begin, 3);
    // Printed with ids, the names can be bound again to the same measures when the text is
    // compiled a second time.
    const std::string printed = CalculationGetExpressionText(first, ObjectType::Measure, {.mode = PrintMode::WithIds});
    ASSERT_EQ(ProcessExpressionBuf(second, {ObjectType::Measure, total->id, 0, printed}, understood), MessageId::None);
    EXPECT_TRUE(sameCalculation(first, second)) << printed;

    EXPECT_EQ(ProcessExpressionBuf(second, {ObjectType::Measure, total->id, 0, "\"Nothing\" + 1"}, understood),
              MessageId::ImportModelError);
    EXPECT_FALSE(understood);
    // The failed text must leave the calculation as it was, with the tokens of the expression
    // compiled before.
    EXPECT_TRUE(sameCalculation(first, second));
    // An ordinary script must still run after a typed expression has failed.
    good("MeasureAdd \"Afterwards\"");
}

// Nothing that stands behind an expression is done.
TEST_F(StatementTest, TypedExpressionsAreNothingElse) {
    good(R"(MeasureAdd "Qty" MeasureAdd "Total" Calc "Qty")");
    // Read in place of the Use statement, this would turn the text into "1 + 1", a correct
    // expression, and the refusal would not come.
    write(model.file("more.mdl"), "+ 1");
    const Ref<Measure> total = ApplicationFindMeasureByName("Total");
    for (const std::string behind : {"MeasureDelete \"Qty\"", "SaveMDL \"stolen.mdl\"", "Token Measure 1 Calc 2",
                                     "Use \"more.mdl\"", "OpenMDL \"more.mdl\""}) {
        // Starts as true, so the check below shows that the call itself sets it to false.
        bool understood = true;
        const std::string text = "1 " + behind;
        const TypedExpression typed{ObjectType::Measure, total->id, 0, text};
        EXPECT_NE(ProcessExpressionBuf(CalcCreate(), typed, understood), MessageId::None) << behind;
        EXPECT_FALSE(understood);
        // Neither measure may be deleted, nor may another model be opened in place of this one.
        EXPECT_EQ(measures(), "Qty Total ");
    }
    EXPECT_FALSE(std::filesystem::exists(model.file("stolen.mdl")));
}

TEST_F(StatementTest, WordsWithNumbersArentDifferences) {
    good(
        R"(DataSourceMake "Q" SourceType FlatFile OrgName "Day" Origin Source Offset 0 OrgName "Age" Origin Source Offset 1)");
    const Ref<Query> query = QueryGetQueryId("Q");
    const Ref<Column> age = QueryFindColumnByName(query, "Age");
    // The hyphens in the function names belong to the names, but those in "today-30" and "12-1"
    // are minus signs, although no spaces stand around them.
    for (const char* text : {"date-to-days-from-1900 ( today-30 )", "days-from-1900-to-datetime ( 12-1 )"}) {
        const Ref<Calculation> calculation = CalcCreate();
        bool understood = false;
        EXPECT_EQ(ProcessExpressionBuf(calculation, {ObjectType::Column, age->id, query->id, text}, understood),
                  MessageId::None)
            << text;
        std::size_t tokens = 0;
        for (Ref<ExpressionToken> token; (token = CalculationNextToken(calculation, token));) ++tokens;
        // Names split at their hyphens would give more tokens, and a difference taken as one word
        // would give fewer.
        EXPECT_EQ(tokens, 7u) << text;
    }
}

// ---- The build server

struct SentLines : LineSink {
    // Copies of the lines, in the order in which they were sent.
    std::vector<std::string> lines;
    Outcome line(std::string_view line) override {
        lines.emplace_back(line);
        return MessageId::None;
    }
    Outcome flush() override { return MessageId::None; }
};

TEST_F(StatementTest, TheBuildServerGetsEachChangeOnce) {
    // Without a build server both calls fail, and nothing is lost by it: the test goes on with the
    // same model.
    EXPECT_EQ(SyncUpdateList(), MessageId::ServerConnectionFailed);
    EXPECT_EQ(RemoteNewModel(), MessageId::ServerConnectionFailed);
    SentLines server;
    setBuildServer(&server);
    edit(session().application).serverStamp = 5;
    // The text of MeasureInfo goes over two lines, which a measure's name may not do.
    good(R"(MeasureAdd "A" MeasureAdd "B" MeasureInfo "two
lines" MeasureListUpdate "B" "A" EndList)");
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    EXPECT_THAT(server.lines, testing::IsEmpty());  // the cycle isn't over
    // Closes the cycle in which the measures were made; from now on their changes can be sent.
    MdlAdvanceCycle();
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    const std::string sent = testing::PrintToString(server.lines);
    EXPECT_THAT(sent, HasSubstr("MeasureListUpdate"));
    server.lines.clear();
    // Nothing has changed since the last call, so nothing may be sent twice.
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    EXPECT_THAT(server.lines, testing::IsEmpty());
    // The server is a local object and the engine keeps a pointer to it, so this must be taken
    // back before the test ends.
    setBuildServer(nullptr);
}

// A change is forgotten when the server and every cube have it.
TEST_F(StatementTest, SentChangesStayUntilEveryCubeHasThem) {
    SentLines server;
    setBuildServer(&server);
    edit(session().application).serverStamp = 5;
    // The two cubes stand at different cycles. "Early" with its 1 is the one that holds back the
    // changes made below.
    good("CubeAdd \"Early\" CubeCycle 1 CubeAdd \"Late\" CubeCycle 9");
    // Tells whether the model's list of updates has one for this measure. The measure must exist,
    // because its id is read from it.
    const auto logged = [](std::string_view name) {
        const ObjectId id = ApplicationFindMeasureByName(name)->id;
        return std::ranges::any_of(modelUpdates.of(session().application),
                                   [id](Ref<Update> update) { return update->object == id; });
    };
    MdlAdvanceCycle();
    // Made between two advances, so the change has a cycle of its own that is over when it is
    // sent.
    good("MeasureAdd \"A\"");
    MdlAdvanceCycle();
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    // The change is still in the list now, but the server has it and must not get it again.
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    // The measure was added with MeasureAdd, but the server is sent a MeasureMake.
    EXPECT_EQ(
        std::ranges::count_if(server.lines, [](const std::string& line) { return line.starts_with("MeasureMake"); }),
        1);
    EXPECT_TRUE(logged("A"));
    // Now both cubes are at 9, past the change, and the next call may drop it from the list.
    good("CubeUpdate \"Early\" CubeCycle 9");
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    EXPECT_FALSE(logged("A"));
    setBuildServer(nullptr);
}

}  // namespace
}  // namespace engine
