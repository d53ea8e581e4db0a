/*
 * Reads model text into the open model, looks at the objects it gives, writes the model out and
 * reads that back to see that a second export equals the first. Two equal exports only show that
 * nothing changes from one to the next, so single values and phrases are checked as well. Other
 * tests bring in a second process, a stored model, damaged text, failing writes and a question to
 * the user. They share one session with one open model, so opening a file replaces what was there.
 */
#include "builder/engine/text/tests/modeltext.h"
#include "builder/engine/text/tests/textmodelfixture.h"

#include <gmock/gmock.h>

#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <random>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/model/association.h"
#include "builder/engine/sources/packages.h"
#include "builder/engine/testhost/modelcheck.h"
#include "testfiles/sourcefolder.h"

namespace engine {
namespace {

using testing::HasSubstr;
using testing::Not;

// Written as a person might write it, with odd case, comments and no ids for its objects. Some
// names are used before they are defined, as "Figures" is by "Margin". The first test checks many
// of these values, so a change here may need one there.
constexpr std::string_view Shop = R"(
nAME "Shop" /* a small one */
DataSource "Sales" SourceType FlatFile_ColNames Source "sales.csv" Separator ";"
  OrgName "Product" Origin Source Offset 0
  OrgName "Revenue" Origin Source Offset 1 Storage Float64 InputScale -2 // cents
Dimension "Products" DimInfo "All that " 'the "shop" sells'
Categories Root "Products"
  Levels "Line" Association "Line"
  Levels "Product" UniqueCategories True Association "Product" Label "Product"
  Category "Notebooks" Levels "Line" Label "All Notebooks"
  Category "Lined" Parent "Notebooks" Levels "Product" SourceValue "Lined notebook"
  Category "Sketchbook" Parent "Notebooks" Levels "Product"
  Category "Pens" Levels "Line"
  Level 3 Code "Fountain pen"
Measure "Revenue" Rollup Sum Decimals 2 Association "Revenue"
Measure "Margin" Parent "Figures"
Measure "Figures" IsFolder True
Cube "Shop" MdcFile "shop.mdc" DrillThrough True "Detail" "Each sale" EndList
  DimensionView "Products" "All Categories" MeasureInclude "Margin" No
CubeGroup "By line" SegmenterDimension "Products" SegmenterLevel "Line"
CubeGroupCube "Only notebooks" Code "Notebooks" Information "One line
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
    // Two strings side by side are joined, and the single quotes of the second let double quotes
    // stand inside it.
    EXPECT_EQ(UniqueDescription(products->id), "All that the \"shop\" sells");
    // A label or source value is shown in place of the code: "Notebooks" appears as "All
    // Notebooks" and "Lined" as "Lined notebook". "Fountain pen" names no parent and goes under
    // Pens, the category before it.
    EXPECT_EQ(treeOf(RootPrimaryDrill(products->root)), "All Notebooks(Lined notebook Sketchbook) Pens(Fountain pen)");
    EXPECT_EQ(findInUniqueLevel(level(products, "Product"), "Lined notebook"), category(products, "Lined"));
    EXPECT_EQ(ViewGetName(DimensionFindViewByIndex(products, 1)), "Omit Dimension");

    const Ref<Measure> revenue = ApplicationFindMeasureByName("Revenue");
    EXPECT_EQ(MeasureDecimals(revenue), 2);
    EXPECT_TRUE(MeasureIsRegular(revenue));
    // The parent stands after its child in the text, so the two can be tied together only once
    // both have been read.
    EXPECT_EQ(MeasureGetParentId(ApplicationFindMeasureByName("Margin")), ApplicationFindMeasureByName("Figures"));

    const Ref<Cube> cube = as<Cube>(CubyNextCuby({}));
    EXPECT_EQ(CubyGetSpecifiedFileName(cube), "shop.mdc");
    EXPECT_TRUE(CubeFindReportByName(cube, "Detail"));
    EXPECT_EQ(SubsetMeasureInclude(cube->scope, ApplicationFindMeasureByName("Margin")), MeasureInclusion::No);
    const Ref<CubeGroup> group = BorgNextBorg({});
    EXPECT_EQ(BorgGroupLevel(group), level(products, "Line"));
    EXPECT_EQ(CubeCategory(BorgNextCube(group, {})), category(products, "Notebooks"));
    // The line break inside the string is a single \n in the text and becomes \r\n in the model.
    EXPECT_EQ(UniqueDescription(BorgNextCube(group, {})->id), "One line\r\nand another");
}

TEST_F(TextModelTest, FilesOfOtherSystemsAndWithPartsAreRead) {
    // These bytes are ö and ß in ISO 8859-1. The string is split before the e because the
    // hexadecimal escape would take it in as another digit.
    write(model.file("measures.mdl"),
          "Measure \"Gr\xF6\xDF"
          "e\" Label 'say \"yes\"'\r\n");
    // The character set named here must also hold for the file brought in by Use, which names
    // none. The text has to stay shorter than 8192 bytes, since the padding is 8192 minus its
    // size, an unsigned number.
    std::string old = "Name \"Old\" Version \"5.1\" CharacterSet \"nlsCS8859_1\"\r\nUse \"" +
                      model.file("measures.mdl") +
                      "\"\r\nMeasure \"Last\" Format \"0E+00~2\" MeasureInfo \"a\r\nb\"\r\n" +
                      "Measure \"Precise\" Storage Float_64\r\n\x1A";
    // The mark of the end is the last byte of a whole block.
    old.insert(old.find("\r\n"), 8192 - old.size(), ' ');
    write(model.file("old.mdl"), old);
    ASSERT_EQ(ModelFileOpenIL(model.file("old.mdl")), MessageId::None) << error(session().error);
    EXPECT_EQ(MeasureGetLabel(ApplicationFindMeasureByName("Größe")), "say \"yes\"");
    const Ref<Measure> last = ApplicationFindMeasureByName("Last");
    EXPECT_EQ(MeasureGetFormat(last), "0.0E+00~2");
    EXPECT_EQ(UniqueDescription(last->id), "a\r\nb");
    // The text gives neither decimals nor a format for this measure, so both values are filled in
    // by the engine.
    EXPECT_EQ(MeasureDecimals(ApplicationFindMeasureByName("Precise")), 3);
    EXPECT_EQ(MeasureGetFormat(ApplicationFindMeasureByName("Precise")), "11110~0");
}

TEST_F(TextModelTest, WhatIsExportedReadsBackToTheSame) {
    write(model.file("shop.mdl"), Shop);
    ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None) << error(session().error);
    // Goes to exported.mdl, which is opened next. Shop itself can't be compared with, since an
    // export lays the text out differently.
    const std::string first = exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(difference(exported("again.mdl"), first), "");
}

// Only cubes of groups that are parted by time can be locked against updates.
TEST_F(TextModelTest, LocksOfPartsOfTimeComeBack) {
    write(model.file("parts.mdl"), R"(Name "Parts"
DataSource "Sales" SourceType FlatFile Source "sales.csv" OrgName "Day" Origin Source Offset 0 Class Date Format YMD
Dimension "Dates" DimType Date EarliestDate 20240101 LatestDate 20251231 Association "Day"
Categories Root "Dates"
Levels "Year" DateFunction Year Generate Need Association "Day"
Category 11 "Y2024" Levels "Year" SourceValue "2024"
Category 13 "Y2025" Levels "Year" SourceValue "2025"
CubeGroup "By year" TimeBasedPartitionedCube True SegmenterDimension "Dates" SegmenterLevel "Year"
CubeGroupCube "2024" Code 11 CubeUpdateLock All
CubeGroupCube "2025" Code 13)");
    ASSERT_EQ(ModelFileOpenIL(model.file("parts.mdl")), MessageId::None) << error(session().error);
    const std::string first = exported();
    // A lock lost in the first reading would be missing from both exports, and the comparison
    // below would still pass.
    EXPECT_THAT(first, HasSubstr("CubeUpdateLock All"));
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(difference(exported("again.mdl"), first), "");
}

// Objects without an id get one that no other object of the file has.
TEST_F(TextModelTest, ObjectsCanBeAddedByHandAgainAndAgain) {
    write(model.file("shop.mdl"), Shop);
    ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None) << error(session().error);
    // Each round edits the export of the round before, so the source added last time has already
    // been through an export when the next one comes without an id.
    for (const char* name : {"First", "Second", "Third"}) {
        std::string text = exported();
        text.insert(text.find("\nDimension"), std::string("\nDataSource \"") + name + "\" SourceType FlatFile\n");
        write(model.file("shop.mdl"), text);
        ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None) << error(session().error) << text;
        EXPECT_TRUE(QueryGetQueryId(name));
    }
}

TEST_F(TextModelTest, TheShopOfTheExamplesOpens) {
    ASSERT_EQ(ModelFileOpenIL(MIRVANE_SOURCE_DIR "/examples/shop/shop.mdl"), MessageId::None) << error(session().error);
    EXPECT_TRUE(DimensionTime(DimensionFindByName("Dates")));
    const std::string first = exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(difference(exported("again.mdl"), first), "");
}

// The numbers given to UniqueObject in the next test, such as 181 and 601, are ids of objects in
// this file, so the two must be kept in step.
constexpr const char* Everything = MIRVANE_SOURCE_DIR "/builder/engine/text/tests/everything.mdl";

TEST_F(TextModelTest, EveryPropertyComesBack) {
    ASSERT_EQ(import(Everything), MessageId::None) << error(session().error);
    EXPECT_EQ(DatabaseGetPassword(FindDBByName("Warehouse")), ClearText("tiger"));
    EXPECT_EQ(packageSettings(as<PackageSource>(UniqueObject(181))).description, "sales of\nall shops");
    EXPECT_EQ(QueryGetQueryId("From package"), as<Query>(UniqueObject(183)));
    const std::string first = exported();
    EXPECT_THAT(first, HasSubstr("AllocationAdd Dimension 401 Category 411 Measure 505 Type Allocate"));
    EXPECT_THAT(first, HasSubstr("ConversionRate 1.23456789"));
    EXPECT_THAT(first, HasSubstr("ExpMark [Year] > 2000\n and \"x\" = 'y' ExpMarkEnd"));
    for (const char* kept : {"how it grows", "of them", "since May"}) EXPECT_THAT(first, HasSubstr(kept));
    EXPECT_TRUE(CubyUseAuthenticator(as<CubeDefinition>(UniqueObject(601))));
    // No secret may be readable in the file, yet the password is the same after the file is read
    // back, so the file has to carry it in another form.
    for (const char* secret : {"tiger", "open", "host=db"}) EXPECT_THAT(first, Not(HasSubstr(secret)));
    ASSERT_EQ(import(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(difference(exported("again.mdl"), first), "");
    EXPECT_EQ(DatabaseGetPassword(FindDBByName("Warehouse")), ClearText("tiger"));
    EXPECT_TRUE(CategorySign(as<Category>(UniqueObject(403))));

    // The text with ids comes first: once the model has been read without them, its ids need no
    // longer be those of the first export, which is why only the first pass compares with it.
    for (const bool ids : {true, false}) {
        const std::string made = modelText(ids);
        ASSERT_EQ(ApplicationImportModelBuffer(made), MessageId::None) << error(session().error);
        EXPECT_EQ(difference(modelText(ids), made), "");
        if (ids) {
            EXPECT_EQ(difference(exported("remade.mdl"), first), "");
        }
    }
}

// A model of before, with every word of calculations and all kinds of objects: its codes mean what they meant.
TEST_F(TextModelTest, StoredModelsSayWhatTheySaid) {
    const std::string stored = MIRVANE_SOURCE_DIR "/builder/engine/text/tests/stored/shop";
    write(model.file("stored.lmi"), read(stored + ".lmi"));
    ASSERT_EQ(ModelFileOpenIL(model.file("stored.lmi")), MessageId::None) << error(session().error);
    // If the export format changes, the expected text must follow. The .lmi file must stay as it
    // is, since it stands for models already saved.
    EXPECT_EQ(difference(exported(), read(stored + ".mdl")), "");
}

// The other process runs this test too. Nothing is left there of the model but its files.
TEST_F(TextModelTest, AnotherProcessExportsTheSame) {
    constexpr const char* Folder = "TEXTMODEL_TEST_FOLDER";
    // The variable tells the roles apart: it is set for the process started below, which reads the
    // three files, writes each one again and stops.
    if (const char* given = std::getenv(Folder)) {
        const std::string folder(given);
        ASSERT_EQ(import(folder + "plain.mdl"), MessageId::None) << error(session().error);
        ASSERT_EQ(PromptForSavedQMDIL(folder + "plain.mdl.again.mdl"), MessageId::None);
        for (const bool ids : {true, false}) {
            const std::string file = folder + (ids ? "ids.mdl" : "names.mdl");
            ASSERT_EQ(ApplicationImportModelBuffer(read(file)), MessageId::None) << error(session().error);
            write(file + ".again.mdl", modelText(ids));
        }
        // Without this the second process would start a third, and so on.
        return;
    }
    ASSERT_EQ(import(Everything), MessageId::None) << error(session().error);
    exported("plain.mdl");
    write(model.file("ids.mdl"), modelText(true));
    write(model.file("names.mdl"), modelText(false));
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").string();
    // The variable is put before the command, so the shell sets it for the second process only.
    // The filter repeats this test's name and must change with it.
    const std::string command = std::string(Folder) + "='" + model.file("") + "' '" + program +
                                "' --gtest_filter=TextModelTest.AnotherProcessExportsTheSame";
    // A failed check makes the test program exit with a value other than 0, so failures over there
    // show up here.
    ASSERT_EQ(std::system(command.c_str()), 0);
    for (const char* name : {"plain.mdl", "ids.mdl", "names.mdl"})
        EXPECT_EQ(difference(read(model.file(name) + ".again.mdl"), read(model.file(name))), "") << name;
}

// Damaged files end with a message or give a model that can be written, whatever they hold.
TEST_F(TextModelTest, DamagedFilesDoNoHarm) {
    // The standard fixes this generator's numbers, so the seed 7 gives the same row of numbers in
    // each run.
    std::minstd_rand random(7);
    // The limit must not be 0, which is why the loop below stops once the text is empty.
    const auto below = [&random](std::size_t limit) { return random() % limit; };
    const std::string sound = read(Everything);
    ASSERT_EQ(ApplicationImportModelBuffer(sound), MessageId::None);
    const std::string made = modelText(true);
    constexpr int Rounds = 250;
    int refused = 0;
    for (int round = 0; round < Rounds; ++round) {
        ASSERT_EQ(CreateWorkRP(), MessageId::None);
        std::string text = round % 2 == 0 ? sound : made;
        // Rounds 0, 5, 10 and so on are cut off at a random place, which can be the very start.
        if (round % 5 == 0) text.resize(below(text.size()));
        for (std::size_t changes = below(6); changes > 0 && !text.empty(); --changes) {
            // At most 39 bytes, and not past the end: with 10 bytes left the size is at most 10.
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
        // A refusal isn't a failure. What counts is that the model open afterwards can be written
        // and that the written file reads without an error.
        refused += ApplicationImportModelBuffer(text) != MessageId::None;
        ASSERT_EQ(PromptForSavedQMDIL(model.file("damaged.mdl")), MessageId::None) << text;
        ASSERT_EQ(import(model.file("damaged.mdl")), MessageId::None) << error(session().importError) << text;
    }
    // More than 125 of the 250 texts have to be refused; otherwise the damage would be too slight
    // to test much.
    EXPECT_GT(refused, Rounds / 2);
}

TEST_F(TextModelTest, AFullDiskIsReportedAndLeavesTheOldFile) {
    write(model.file("shop.mdl"), Shop);
    ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None);
    // Writing to this device fails as on a full disk. Text may first gather in the stream's
    // buffer, so the error can come as late as the flush.
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> full(std::fopen("/dev/full", "w"), std::fclose);
    EXPECT_EQ(ApplicationExportModel(full.get()), MessageId::CannotWriteFile);
    {
        // Files can't grow any more.
        rlimit before{};
        ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
        // By default this signal ends the process when a file would pass the limit; ignored, the
        // write fails with an error instead.
        const auto handler = std::signal(SIGXFSZ, SIG_IGN);
        // Only the soft limit drops, to 1000 bytes. The hard one is kept, since an ordinary
        // process could not raise it again.
        const rlimit small{1000, before.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
        // Kept for later: the limit has to be lifted before the result is checked, so that no
        // check can leave the test with it still in force.
        const Outcome result = PromptForSavedQMDIL(model.file("shop.mdl"));
        setrlimit(RLIMIT_FSIZE, &before);
        std::signal(SIGXFSZ, handler);
        EXPECT_EQ(result, MessageId::CannotWriteFile);
    }
    EXPECT_EQ(read(model.file("shop.mdl")), Shop);
    EXPECT_EQ(PromptForSavedQMDIL(model.file("shop.mdl")), MessageId::None);
    // The export differs from the handwritten text, which shows that this time the file was
    // replaced.
    EXPECT_NE(read(model.file("shop.mdl")), Shop);
}

TEST_F(TextModelTest, OlderFormatsAreRefused) {
    write(model.file("old.def"), "anything");
    EXPECT_EQ(ModelFileOpenIL(model.file("old.def")), MessageId::ImportTypeOrSyntaxError);
    EXPECT_THAT(error(session().error), HasSubstr("line 1 in file " + model.file("old.def")));
}

// A share that can't be: the user decides whether the model does without it.
TEST_F(TextModelTest, AShareWithoutItsCategoryIsAskedAbout) {
    constexpr std::string_view Text = R"(Name "Shares"
Dimension "Products" Categories Root "Products"
Levels "Product" Association "Product"
Category "Notebooks" Share "Nothing"
Category "Pens")";
    write(model.file("shares.mdl"), Text);
    // No answer is prepared for the question yet, so opening fails with the message.
    EXPECT_EQ(ModelFileOpenIL(model.file("shares.mdl")), MessageId::ImportModelError);
    const std::string message = error(session().error);
    EXPECT_THAT(message, HasSubstr("line 4"));
    EXPECT_THAT(message, HasSubstr("Nothing isn't a category in the same dimension"));
    // Now Yes is prepared, and the same file opens with the category but without its share.
    model.host.answer(MessageId::ShareNotInDimension, {Answer::Yes});
    ASSERT_EQ(ModelFileOpenIL(model.file("shares.mdl")), MessageId::None);
    EXPECT_FALSE(CategoryShare(category(DimensionFindByName("Products"), "Notebooks")));
}

}  // namespace
}  // namespace engine
