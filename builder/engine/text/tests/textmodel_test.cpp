#include "builder/engine/text/textmodel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "builder/engine/da/packages.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/association.h"
#include "builder/engine/text/synchronisation.h"
#include "builder/engine/text/writer.h"

namespace engine {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string read(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}
void write(const std::string& path, std::string_view text) {
    std::ofstream(path, std::ios::binary) << text;
}

class TextModelTest : public testing::Test {
  protected:
    // The open model as text.
    std::string exported(const char* name = "exported.mdl") {
        const std::string path = model.file(name);
        EXPECT_EQ(PromptForSavedQMDIL(path), MessageId::None);
        return read(path);
    }
    // The statements that make the open model.
    std::string statements(bool ids) {
        char* text = nullptr;
        std::size_t size = 0;
        std::FILE* file = open_memstream(&text, &size);
        Writer writer(file);
        writer.withIds = ids;
        MdlWriteVerbModel(writer);
        writer.finish();
        std::fclose(file);
        const std::string result(text, size);
        std::free(text);
        return result;
    }
    std::string error(MessageId error) { return language::Message_SubstituteParameters(error).text; }

    TestModel model;
};

constexpr std::string_view Shop = R"(
nAME "Shop" /* a small one */
DataSource "Sales" SourceType FlatFile_ColNames Source "sales.csv" Separator ";"
  OrgName "Product" Origin Source Offset 0
  OrgName "Revenue" Origin Source Offset 1 Storage Float64 InputScale -2 // cents
Dimension "Products" DimInfo "All that " 'the "shop" sells'
Categories Root "Products"
  Levels "Line" Association "Line"
  Levels "Product" UniqueCategories True Association "Product" Label "Product"
  Category "Tents" Levels "Line" Label "All Tents"
  Category "Dome" Parent "Tents" Levels "Product" SourceValue "Dome tent"
  Category "Tunnel" Parent "Tents" Levels "Product"
  Category "Bags" Levels "Line"
  Level 3 Code "Summer bag"
Measure "Revenue" Rollup Sum Decimals 2 Association "Revenue"
Measure "Margin" Parent "Figures"
Measure "Figures" IsFolder True
Cube "Shop" MdcFile "shop.mdc" DrillThrough True "Detail" "Each sale" EndList
  DimensionView "Products" "All Categories" MeasureInclude "Margin" No
CubeGroup "By line" SegmenterDimension "Products" SegmenterLevel "Line"
CubeGroupCube "Only tents" Code "Tents" Information "One line
and another"
)";

TEST_F(TextModelTest, AFileWrittenByHandGivesItsModel) {
    write(model.file("shop.mdl"), Shop);
    ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None) << error(session().error);
    EXPECT_EQ(ApplicationGetName(), "Shop");

    const Ref<Query> sales = QueryGetQueryId("Sales");
    EXPECT_EQ(QuerySourceType(sales), SourceType::DelimitedWithNames);
    EXPECT_EQ(QueryFieldSeparator(sales), ';');
    EXPECT_EQ(QueryColumnCount(sales), 2u);
    EXPECT_EQ(ColumnInputScale(QueryFindColumnByName(sales, "Revenue")), -2);

    const Ref<Dimension> products = DimensionFindByName("Products");
    EXPECT_EQ(UniqueDescription(products->id), "All that the \"shop\" sells");
    EXPECT_EQ(treeOf(RootPrimaryDrill(products->root)), "All Tents(Dome tent Tunnel) Bags(Summer bag)");
    EXPECT_EQ(findInUniqueLevel(level(products, "Product"), "Dome tent"), category(products, "Dome"));
    EXPECT_EQ(ViewGetName(DimensionFindViewByIndex(products, 1)), "Omit Dimension");

    const Ref<Measure> revenue = ApplicationFindMeasureByName("Revenue");
    EXPECT_EQ(MeasureDecimals(revenue), 2);
    EXPECT_TRUE(MeasureIsRegular(revenue));
    EXPECT_EQ(MeasureGetParentId(ApplicationFindMeasureByName("Margin")), ApplicationFindMeasureByName("Figures"));

    const Ref<Cube> cube = as<Cube>(CubyNextCuby({}));
    EXPECT_EQ(CubyGetSpecifiedFileName(cube), "shop.mdc");
    EXPECT_TRUE(CubeFindReportByName(cube, "Detail"));
    EXPECT_EQ(SubsetMeasureInclude(cube->scope, ApplicationFindMeasureByName("Margin")), MeasureInclusion::No);
    const Ref<CubeGroup> group = BorgNextBorg({});
    EXPECT_EQ(BorgGroupLevel(group), level(products, "Line"));
    EXPECT_EQ(CubeCategory(BorgNextCube(group, {})), category(products, "Tents"));
    EXPECT_EQ(UniqueDescription(BorgNextCube(group, {})->id), "One line\r\nand another");
}

TEST_F(TextModelTest, FilesOfOtherSystemsAndWithPartsAreRead) {
    write(model.file("measures.mdl"),
          "Measure \"Gr\xF6\xDF"
          "e\" Label 'say \"yes\"'\r\n");
    write(model.file("old.mdl"), "Name \"Old\" CharacterSet \"nlsCS8859_1\"\r\nUse \"" + model.file("measures.mdl") +
                                     "\"\r\nMeasure \"Last\" Format \"0E+00~2\" MeasureInfo \"a\r\nb\"\r\n\x1A");
    ASSERT_EQ(ModelFileOpenIL(model.file("old.mdl")), MessageId::None) << error(session().error);
    EXPECT_EQ(MeasureGetLabel(ApplicationFindMeasureByName("Größe")), "say \"yes\"");
    const Ref<Measure> last = ApplicationFindMeasureByName("Last");
    EXPECT_EQ(MeasureGetFormat(last), "0.0E+00~2");
    EXPECT_EQ(UniqueDescription(last->id), "a\r\nb");
}

TEST_F(TextModelTest, WhatIsExportedReadsBackToTheSame) {
    write(model.file("shop.mdl"), Shop);
    ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None) << error(session().error);
    const std::string first = exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(exported("again.mdl"), first);
}

TEST_F(TextModelTest, TheShopOfTheExamplesOpens) {
    ASSERT_EQ(ModelFileOpenIL(MIRVANE_SOURCE_DIR "/examples/shop/shop.mdl"), MessageId::None) << error(session().error);
    EXPECT_TRUE(DimensionTime(DimensionFindByName("Dates")));
    const std::string first = exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(exported("again.mdl"), first);
}

// Only plain statements tell the order of drill paths.
std::string withoutMap(std::string text) {
    for (std::size_t at; (at = text.find("MapDrills")) != std::string::npos;) text.erase(at, text.find('\n', at) - at);
    return text;
}

// Something of everything, with its places in disorder where the format allows it.
constexpr std::string_view Everything = R"(Name "Everything" CharacterSet "nlsCSUnicode" AppInfo "Größe: 5"
FramewellDataSource 181 "Warehouse package" FramewellModelName "repository" Package "sales" FramewellSpeed True FramewellInfo "sales of
all shops"
DataSource 183 "From package" SourceType Framewell KelvaneParent 181
  OrgName 185 "[Item]" Origin Source Offset 0 Column "Item" FramewellAttribute "Ref" ExpMark upper([Item]) ExpMarkEnd
FilterName 187 "Only new" FramewellDataSource 183 ExpMark [Year] > 2000
 and "x" = 'y' ExpMarkEnd FilterDescription "new"
DataSource 201 "Sales" SourceType FlatFile Source "sales.csv" SourceInfo "a 'b'" ' and "c"'
  OrgName 203 "Day" Origin Source Offset 0 Class Date Format DMY
  OrgName 205 "Product" Origin Source Offset 1 Class Description
  OrgName 207 "Price" Origin Source Offset 2 Class Quantity
  OrgName 209 "Double" Origin Calculated Offset 3 Class Quantity Calc "Half" * 4
  OrgName 211 "Half" Origin Calculated Offset 4 Class Quantity Calc "Price@207" / 2 + 1.5
  OrgName 213 "Both" Origin Calculated Offset 5 Class Description Calc "Product" + 'it''s'
Dimension 301 "Dates" DimType Date EarliestDate 20240101 LatestDate 20241231 Association "Day"
Categories Root 303 "All dates"
Drill 305 "By date" PrimaryDrill True WeekBegins Monday YearBegins 20240101
Levels 307 "Year" DateFunction Year Generate Need Association "Day"
Levels 309 "Month" UniqueCategories True DateFunction Month Generate Need Association "Day"
Category 311 "Y2024" Levels 307 SourceValue "2024"
Category 313 "Jan" Parent 311 Levels 309 SourceValue "202401" Label "January"
Category 315 "Feb" Parent 311 Levels 309 SourceValue "202402" Current
SpecialCategory 317 "Last month" Parent 303 Levels 0 TimeAggregate Single TargetOffset -1 TargetLevel "Month"
Dimension 351 "Staff"
Categories Root 353 "Staff"
Drill 355 "By team" PrimaryDrill True
Levels 357 "Team" Association "Product"
Levels 359 "Person" Association "Product" Share 357
Category 361 "Sales" Levels 357
Category 363 "Ann" Parent 361 Levels 359
Category 365 "Works" Levels 357
SubDimCat 365
Drill 367 "By shift" Root 365
Levels 369 "Shift" Association "Day"
Category 371 "Night" Parent 367 Levels 369
Dimension 401 "Products" DimDefaultCategory "Tents"
Categories Root 403 "All products"
Drill 405 "By line" PrimaryDrill True
Levels 407 "Line" Associations 451 "Line" AssociationRole Role_Source AssociationReferenced "Product"
Levels 409 "Product" UniqueCategories True Association "Product" OrderBy Drill 405 Column "Price" SortOrder Float64 SortAs Descending
Category 411 "Tents" Levels 407 ShortName "T" CatInfo "Two
lines"
Category 413 "Dome" Parent 411 Levels 409 HideValue True ParentList 431 EndList
Category 415 "Tunnel" Parent 411 Levels 409 ParentList 431 EndList
Category 417 "Bags" Levels 407 Inclusion Generate
Category 419 "Summer" Parent 417 Levels 409 ParentList 433 EndList
Category 421 "Share of tents" Parent 411 Levels 409 Calc "Dome" / "Tunnel" Format "0%" ParentList 431 EndList
SpecialCategory 423 "Favourites" Levels 0 Primary "Dome" Primary 419
Drill 425 "By colour" JoiningLevel 409
Levels 427 "Colour" Association "Product"
Category 431 "Red" Levels 427
Category 433 "Blue" Levels 427
MapDrills MapDrill 425 MapDrill 405
ViewName 441 "All Categories" Type All
ViewName 443 "Omit Dimension" Type Omit
ViewName 445 "Only tents" Type Custom LevelSummary Dimension 401 Drill 405 Levels 407 NotSummary 411 Cloak 417
ViewName 446 "Tents" Type Custom Apex 411 ViewUserClass 701
DimCalcDef 447 "Growth" Set 449 "Some" StartList 413 415 EndList Calc average ( catset ( "Some@Set@449" ) )
Measure 501 "Margin" Calc "Revenue" - "Cost@505" * 0.5 Timing After_Rollup Format "0.0"
Measure 503 "Revenue" Association "Price" Rollup Average Weight "Cost" Storage Float64 Decimals 2 DrillThrough True "All" "rows" Exclude Dimension 401 EndExclude EndList
Measure 505 "Cost" Label "What's it" Parent 507 ReverseSign True
Measure 507 "Figures" IsFolder True MeasureInfo "folder"
Measure 509 "Lines" Rollup CategoryCount ActivityMeasure "Cost" Dimension 401 Levels "Product"
CurrencyTable 521 "Rates" CurrencyTableType BaseTable CurrencyRateColumn "Price"
Currency 523 "Dollar" Dimension 301 Levels 309 CountryCode "USA" BaseCurrency CurrencyRateList EffectiveDate 0 ConversionRate 1 EndList
Currency 525 "Franken" Dimension 301 Levels 309 CountryCode "CHE" CurrencySymbol "Fr." CurrencyDecimals 1 CurrencyRateList EffectiveDate 0 ConversionRate 1.23456789 EffectiveDate "Jan" ConversionRate 1.5 EndList
UserClass 701 "Sellers" Id 17 DimensionView 401 446 MeasureInclude 505 No
UserClass 703 "New sellers" UserClassDescription "they learn"
UserClassList 701 StartList 703 EndList
Signon 801 "Warehouse" UserId "me" DbType "OR" DatabaseSubType Oracle PromptForPassword False Password "tiger" Database "host=db"
Signon 803 "Alias" Alias 801 Manual True
Cube 601 "All" Database 801 Password "open" MdcFile "all.mdc" Status OK CubeStamp 77 DataSource "Sales" AlternateSource "other.csv"
  DimensionView 401 445 DimensionView 301 "Omit" MeasureInclude 505 No DimvaultUserList 703 EndList
CubeGroup 603 "By line" SegmenterDimension "Products" SegmenterLevel "Line" Compress True
CubeGroupCube 605 "Tents only" Code 411
AllocationAdd Dimension 401 Levels 409 Measure 505 Type Constant
AllocationAdd Dimension 401 Category 411 Measure 505 Type Allocate AllocationMeasure 503
)";

TEST_F(TextModelTest, EveryPropertyComesBack) {
    write(model.file("all.mdl"), Everything);
    ASSERT_EQ(ModelFileOpenIL(model.file("all.mdl")), MessageId::None) << error(session().error);
    EXPECT_EQ(DatabaseGetPassword(FindDBByName("Warehouse")), ClearText("tiger"));
    EXPECT_EQ(packageSettings(as<PackageSource>(UniqueObject(181))).description, "sales of\nall shops");
    EXPECT_EQ(QueryGetQueryId("From package"), as<Query>(UniqueObject(183)));
    const std::string first = exported();
    EXPECT_THAT(first, HasSubstr("AllocationAdd Dimension 401 Category 411 Measure 505 Type Allocate"));
    EXPECT_THAT(first, HasSubstr("ConversionRate 1.23456789"));
    EXPECT_THAT(first, HasSubstr("ExpMark [Year] > 2000\n and \"x\" = 'y' ExpMarkEnd"));
    for (const char* secret : {"tiger", "open", "host=db"}) EXPECT_THAT(first, Not(HasSubstr(secret)));
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(exported("again.mdl"), first);
    EXPECT_EQ(DatabaseGetPassword(FindDBByName("Warehouse")), ClearText("tiger"));

    for (const bool ids : {true, false}) {
        const std::string made = statements(ids);
        ASSERT_EQ(ApplicationImportModelBuffer(made), MessageId::None) << error(session().error);
        EXPECT_EQ(statements(ids), made);
        if (ids) {
            EXPECT_EQ(withoutMap(exported("remade.mdl")), withoutMap(first));
        }
    }
}

// The other process runs this test too. Nothing is left there of the model but its files.
TEST_F(TextModelTest, AnotherProcessExportsTheSame) {
    constexpr const char* Folder = "TEXTMODEL_TEST_FOLDER";
    if (const char* given = std::getenv(Folder)) {
        const std::string folder(given);
        ASSERT_EQ(ModelFileOpenIL(folder + "plain.mdl"), MessageId::None) << error(session().error);
        ASSERT_EQ(PromptForSavedQMDIL(folder + "plain.mdl.again.mdl"), MessageId::None);
        for (const bool ids : {true, false}) {
            const std::string file = folder + (ids ? "ids.mdl" : "names.mdl");
            ASSERT_EQ(ApplicationImportModelBuffer(read(file)), MessageId::None) << error(session().error);
            write(file + ".again.mdl", statements(ids));
        }
        return;
    }
    write(model.file("all.mdl"), Everything);
    ASSERT_EQ(ModelFileOpenIL(model.file("all.mdl")), MessageId::None) << error(session().error);
    exported("plain.mdl");
    write(model.file("ids.mdl"), statements(true));
    write(model.file("names.mdl"), statements(false));
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").string();
    const std::string command = std::string(Folder) + "='" + model.file("") + "' '" + program +
                                "' --gtest_filter=TextModelTest.AnotherProcessExportsTheSame";
    ASSERT_EQ(std::system(command.c_str()), 0);
    for (const char* name : {"plain.mdl", "ids.mdl", "names.mdl"})
        EXPECT_EQ(read(model.file(name) + ".again.mdl"), read(model.file(name))) << name;
}

// Damaged files end with a message or give a model that can be written, whatever they hold.
TEST_F(TextModelTest, DamagedFilesDoNoHarm) {
    std::minstd_rand random(7);
    const auto below = [&random](std::size_t limit) { return random() % limit; };
    const std::string sound(Everything);
    ASSERT_EQ(ApplicationImportModelBuffer(sound), MessageId::None);
    const std::string made = statements(true);
    constexpr int Rounds = 250;
    int refused = 0;
    for (int round = 0; round < Rounds; ++round) {
        ASSERT_EQ(CreateWorkRP(), MessageId::None);
        std::string text = round % 2 == 0 ? sound : made;
        if (round % 5 == 0) text.resize(below(text.size()));
        for (std::size_t changes = below(6); changes > 0 && !text.empty(); --changes) {
            const std::size_t at = below(text.size()), size = std::min(below(40), text.size() - at);
            switch (below(4)) {
                case 0:
                    text[at] = static_cast<char>(random());
                    break;
                case 1:
                    text.erase(at, size);
                    break;
                case 2:
                    text.insert(below(text.size()), text.substr(at, size));
                    break;
                default:
                    // Another id or number in its place.
                    if (const std::size_t digit = text.find_first_of("123456789", at); digit != std::string::npos)
                        text[digit] = static_cast<char>('0' + below(10));
            }
        }
        refused += ApplicationImportModelBuffer(text) != MessageId::None;
        ASSERT_EQ(PromptForSavedQMDIL(model.file("damaged.mdl")), MessageId::None) << text;
    }
    EXPECT_GT(refused, Rounds / 2);
}

TEST_F(TextModelTest, AFullDiskIsReportedAndLeavesTheOldFile) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> full(std::fopen("/dev/full", "w"), std::fclose);
    EXPECT_EQ(ApplicationExportModel(full.get()), MessageId::CannotWriteFile);
    write(model.file("old.def"), "anything");
    EXPECT_EQ(ModelFileOpenIL(model.file("old.def")), MessageId::ImportTypeOrSyntaxError);
    EXPECT_THAT(error(session().error), HasSubstr("line 1 in file " + model.file("old.def")));
}

// ---- Statements

class StatementTest : public TextModelTest {
  protected:
    MessageId run(std::string_view statements) { return ApplicationImportModelBuffer(statements); }
    void good(std::string_view statements) {
        const MessageId result = run(statements);
        ASSERT_EQ(result, MessageId::None) << error(result) << "\n" << statements;
    }
    std::string measures() {
        std::string names;
        for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) names += MeasureGetName(measure) + " ";
        return names;
    }
};

TEST_F(StatementTest, ChangeAnOpenModel) {
    good(R"(MeasureAdd "A" Label "first" Decimals 2 MeasureAdd "B" MeasureAdd "C"
            MeasureUpdate "A" Decimals 3 MeasureListUpdate "C" "A" EndList MeasureDelete "B" MeasureDelete 99999)");
    EXPECT_EQ(measures(), "C A ");
    const Ref<Measure> a = ApplicationFindMeasureByName("A");
    EXPECT_EQ(MeasureGetLabel(a), "first");
    EXPECT_EQ(MeasureDecimals(a), 3);
    // New settings for an old object.
    good("MeasureMake " + std::to_string(a->id) + " \"Z\"");
    EXPECT_EQ(MeasureGetName(a), "Z");
    EXPECT_EQ(MeasureGetLabel(a), "");
    EXPECT_EQ(measures(), "C Z ");
}

TEST_F(StatementTest, MoveCategoriesAndLevels) {
    good(R"(DimMake "Places" LevelMake "Country" Dimension "Places" Association "Country"
            LevelMake "City" Dimension "Places" Parent "Country" Association "City"
            CatMake "DE" Dimension "Places" Levels "Country" CatMake "FR" Levels "Country"
            CatMake "Bonn" Parent "DE" Levels "City" CatMake "Ulm" Parent "DE" Levels "City")");
    const Ref<Dimension> places = DimensionFindByName("Places");
    const Ref<Category> path = RootPrimaryDrill(places->root);
    good(R"(CatMoveVertical "Bonn" Parent "FR" CatMoveLevel "FR" Sibling "DE" CatUpdate "Ulm" Label "City of Ulm")");
    EXPECT_EQ(treeOf(path), "FR(Bonn) DE(City of Ulm)");
    good(R"(ViewMake "Mine" Dimension "Places" Type Custom FilterCat "Mine" Dimension "Places" Category "FR")");
    EXPECT_EQ(ViewCategoryStatus(DimensionFindViewByIndex(places, 2), category(places, "FR")), ViewStatus::Filtered);
    good(R"(AssociationAdd "Town" AssociationDimension "Places" AssociationLevel "City" AssociationRole Role_Label)");
    EXPECT_TRUE(LevelNextAssociation(level(places, "City"), {}, AssociationType::Column, AssociationRole::Label));
    EXPECT_TRUE(LevelNextAssociation(level(places, "City"), {}, AssociationType::Column, AssociationRole::Source));
    good(R"(CatDelete "DE" LevelMoveBefore "City" Dimension "Places" Child "Country")");
    EXPECT_EQ(DrillFirstLevel(path), level(places, "City"));
}

TEST_F(StatementTest, WhatStoodBeforeAnErrorStays) {
    EXPECT_EQ(run("MeasureAdd \"A\" Parent \"F\"\nMeasureAdd \"F\" IsFolder True\nMeasureAdd \"B\" Label 5"),
              MessageId::ImportSyntaxError);
    EXPECT_EQ(measures(), "A F ");
    EXPECT_EQ(MeasureGetParentId(ApplicationFindMeasureByName("A")), ApplicationFindMeasureByName("F"));
    good("MeasureAdd \"C\"");
}

struct Refusal {
    const char* text;
    MessageId error;
    const char* message;  // its end
};

TEST_F(StatementTest, EveryErrorTellsItsLine) {
    write(model.file("again.mdl"), "\nUse \"" + model.file("again.mdl") + "\"");
    const std::string itself = "\nUse \"" + model.file("again.mdl") + "\"";
    const std::string tooLong = "\nMeasureAdd \"" + std::string(257, 'x') + "\"";
    good("MeasureAdd 901 \"Known\"");
    const Refusal refusals[] = {
        {"CatMakex", MessageId::ImportTypeOrSyntaxError, "line 1"},
        {"\nCatMakex", MessageId::ImportKeywordInvalid, "line 2"},
        {"/* a\n*/ MeasureAdd \"open", MessageId::ImportKeywordInvalid, "line 2"},
        {"\n\nMeasureAdd \"A\" Label 7", MessageId::ImportSyntaxError, "line 3"},
        {"\nMeasure \"A\"", MessageId::ImportSyntaxError, "line 2"},
        {"\nMeasureAdd \"A\nB\"", MessageId::ImportStringHasLineEnd, "line 2"},
        {tooLong.c_str(), MessageId::ImportStringTooLong, "line 2"},
        {itself.c_str(), MessageId::ImportNestedTooDeep, "line 2"},
        {"Use \"missing.mdl\"", MessageId::ImportCannotOpen, "missing.mdl"},
        {"\nMeasureUpdate \"none\" Label\n \"x\"", MessageId::ImportModelError, "line 2"},
        {"\nDimUpdate 901 NewCatsLock True", MessageId::ImportWrongObjectType, "line 2"},
        {"\nMeasureAdd \"Known\"", MessageId::ImportModelError, "different name"},
        {"\nPopulateModel onserver", MessageId::ImportModelError, "build server failed"},
        {"\nMeasureAdd \"A\" Parent \"nowhere\"", MessageId::ImportModelError, "line 2"},
    };
    for (const Refusal& refusal : refusals) {
        const MessageId result = run(refusal.text);
        EXPECT_EQ(result, refusal.error) << refusal.text;
        EXPECT_THAT(error(result), HasSubstr(refusal.message)) << refusal.text;
    }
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
    EXPECT_EQ(CalculationNextToken(first, CalculationNextToken(first, {}))->begin, 3);
    const std::string printed = CalculationGetExpressionText(first, ObjectType::Measure, {.mode = PrintMode::WithIds});
    ASSERT_EQ(ProcessExpressionBuf(second, {ObjectType::Measure, total->id, 0, printed}, understood), MessageId::None);
    EXPECT_TRUE(sameCalculation(first, second)) << printed;

    EXPECT_EQ(ProcessExpressionBuf(second, {ObjectType::Measure, total->id, 0, "\"Nothing\" + 1"}, understood),
              MessageId::ImportModelError);
    EXPECT_FALSE(understood);
    EXPECT_TRUE(sameCalculation(first, second));
    good("MeasureAdd \"Afterwards\"");
}

// ---- The build server

struct SentLines : LineSink {
    std::vector<std::string> lines;
    MessageId line(std::string_view line) override {
        lines.emplace_back(line);
        return MessageId::None;
    }
    MessageId flush() override { return MessageId::None; }
};

TEST_F(StatementTest, TheBuildServerGetsEachChangeOnce) {
    EXPECT_EQ(SyncUpdateList(), MessageId::ServerConnectionFailed);
    EXPECT_EQ(RemoteNewModel(), MessageId::ServerConnectionFailed);
    SentLines server;
    setBuildServer(&server);
    edit(session().application).serverStamp = 5;
    good(R"(MeasureAdd "A" MeasureAdd "B" MeasureInfo "two
lines" MeasureListUpdate "B" "A" EndList)");
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    EXPECT_THAT(server.lines, testing::IsEmpty());  // the cycle isn't over
    MdlAdvanceCycle();
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    const std::string sent = testing::PrintToString(server.lines);
    EXPECT_THAT(sent, HasSubstr("MeasureListUpdate"));
    server.lines.clear();
    EXPECT_EQ(SyncUpdateList(), MessageId::None);
    EXPECT_THAT(server.lines, testing::IsEmpty());
    for (Ref<Update> update : modelUpdates.of(session().application)) EXPECT_EQ(update->object, 0u);
    setBuildServer(nullptr);
}

}  // namespace
}  // namespace engine
