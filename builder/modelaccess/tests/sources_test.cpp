/*
 * Checks what data sources do from reading to editing: previewed rows, failures for missing files,
 * columns matched to a changed file, the number forms proposed for measures, and settings set by
 * name. Each test has a Shop of its own and writes its files there, so some of them change or
 * remove a file behind the back of a source that is already stored. Rows are compared as lines
 * joined by texts(), and expected errors are caught by failureOf().
 */
#include "builder/modelaccess/sourcekinds.h"
#include "builder/modelaccess/sourcerows.h"
#include "builder/modelaccess/tests/shop.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Joins the fields of each row with "|". Fewer rows than asked for are no error: the loop goes by
// rows.count(). A read that gives nothing returns an empty list, and an empty last field still
// shows its sign, as in "Miami|".
std::vector<std::string> texts(SourceRows& rows, std::size_t count) {
    std::vector<std::string> found;
    if (!rows.read(count)) return found;
    for (std::size_t row = 0; row < rows.count(); ++row) {
        std::string line;
        for (std::size_t column = 0; column < rows.columns().size(); ++column)
            line += (column ? "|" : "") + std::string(rows.text(row, column));
        found.push_back(line);
    }
    return found;
}

TEST(SourceRows, ShowWhatPeopleRead) {
    const Shop shop;
    const LwDataSource source = shop.source("Sales", "Store,Revenue\nBoston,1.50\nDallas,2.000\nMiami,\n");
    Edit<LwColumn> revenue(source.columns().find("Revenue"));
    revenue->storage = ColumnStorage::Float64;
    // Three decimals are stored, yet 1.50 is expected as "1.5" and 2.000 as "2": the preview shows
    // no trailing zeros.
    revenue->decimals = 3;
    revenue.update();
    SourceRows rows(source);
    // Only two of the three rows are read, so that the run below comes in the middle of the
    // preview.
    EXPECT_THAT(texts(rows, 2), ElementsAre("Boston|1.5", "Dallas|2"));
    // A run takes the engine's one source; the preview goes on at its place.
    shop.dimension("Stores", {"Store"});
    generateCategories(shop.model);
    EXPECT_THAT(texts(rows, 5), ElementsAre("Miami|"));
    // Rows count from zero, so the third one, Miami, is row 2. Behind it nothing is left to read,
    // but seek() can still go back.
    EXPECT_EQ(rows.first(), 2u);
    EXPECT_FALSE(rows.read(1));
    rows.seek(1);
    EXPECT_THAT(texts(rows, 1), ElementsAre("Dallas|2"));
    EXPECT_EQ(rows.indexOf(source.columns().find("Revenue")), 1u);
}

TEST(Sources, SayWhatKeepsThemFromBeingRead) {
    Shop shop;
    const LwDataSource source = shop.source("Sales", "Store,Revenue\nBoston,1\n");
    // The source is stored already; only its file goes. Opening it for rows then fails and names
    // the file. With a new file in its place the same source reads 2 rather than 1, so no old rows
    // may be kept.
    std::filesystem::remove(shop.file("Sales.csv"));
    EXPECT_THAT(failureOf([&] { SourceRows rows(source); }).text, HasSubstr("Sales.csv"));
    shop.write("Sales.csv", "Store,Revenue\nBoston,2\n");
    SourceRows rows(source);
    EXPECT_THAT(texts(rows, 1), ElementsAre("Boston|2"));

    // A source that can't be read is none.
    shop.host.answer(MessageId::DataSourceNotFoundContinue, {Answer::Yes});
    Edit<LwDataSource> missing = shop.model.newSource();
    missing->name = "Missing";
    missing->path = shop.file("missing.csv");
    EXPECT_THAT(failureOf([&] { missing.update(); }).text, HasSubstr("missing.csv"));
    EXPECT_EQ(shop.model.sources().count(), 1u);
    EXPECT_EQ(failureOf([&] { shop.model.newSource(SourceType::KelvaneQuery).update(); }).number,
              MessageId::OperationNotAllowed);
    // The name is taken, so it gets "~1" behind it, as a second column of the same name does in
    // the next test.
    EXPECT_EQ(shop.model.freeSourceName("Sales"), "Sales~1");
}

// Columns follow their fields, whatever became of the file.
TEST(Sources, MatchTheirColumns) {
    const Shop shop;
    const LwDataSource source = shop.source("Sales", "Store,Gone,Price,Price\nBoston,1,2,3\n");
    const LwColumn store = source.columns().find("Store");
    const LwDimension stores = shop.dimension("Stores", {"Store"});
    // Store moves from the first place to the last, New stands where Gone was, and the price from
    // the fourth place is now in the first. The third column is a Price before and after, which
    // leaves three mismatches of four.
    shop.write("Sales.csv", "Price,New,Price,Store\n3,4,2,Boston\n");
    const std::vector<SourceField> fields = source.fields();
    EXPECT_TRUE(source.isMismatched());
    EXPECT_EQ(source.mismatched(fields).size(), 3u);  // one price still lies where it did
    source.matchColumns();
    EXPECT_FALSE(source.isMismatched());
    // This handle was taken before the match, and the level made above depends on the same column.
    // It has to be moved, not deleted and made anew.
    EXPECT_TRUE(store.exists());
    SourceRows rows(source);
    ASSERT_TRUE(rows.read(1));
    std::map<std::string, std::string> values;
    for (std::size_t i = 0; i < rows.columns().size(); ++i)
        values[rows.columns()[i].name()] = std::string(rows.text(0, i));
    // Which of the two prices becomes "Price~1" is left open; the check below only wants them to
    // hold different fields.
    EXPECT_THAT(values, testing::UnorderedElementsAre(testing::Pair("Store", "Boston"), testing::Pair("New", "4"),
                                                      testing::Pair("Price", testing::AnyOf("2", "3")),
                                                      testing::Pair("Price~1", testing::AnyOf("2", "3"))));
    EXPECT_NE(values["Price"], values["Price~1"]);

    ASSERT_EQ(store.users().size(), 1u);
    EXPECT_EQ(store.users()[0].use, ColumnUse::Level);
    EXPECT_EQ(store.users()[0].object, stores.levels()[0]);
}

TEST(Sources, TellHowMeasuresKeepTheirNumbers) {
    const Shop shop;
    // Pieces are small whole numbers and keep the default. For Price the longest fraction counts:
    // 1.255 asks for 3 decimals though 47.90 has fewer. 3000000000 is beyond 2147483647, the most
    // a signed 32-bit integer holds, so Seconds becomes Float64 without decimals.
    const LwDataSource source =
        shop.source("Sales", "Store,Pieces,Price,Seconds\nBoston,3,47.90,9\nDallas,4,1.255,3000000000\n");
    Edit<LwColumn> sum = source.newColumn();
    sum->name = "Half";
    sum->dataClass = DataClass::Quantity;
    // A calculated column has no texts in the file to look at. Its values are 3 / 4 = 0.75 and 4 /
    // 4 = 1, which the two decimals expected below can hold.
    sum->expression = "\"Pieces\" / 4";
    const LwColumn half = sum.update();
    const auto form = [&](const char* column) {
        const NumberForm form = source.columns().find(column).measureStorage();
        return std::pair(form.storage, form.decimals);
    };
    EXPECT_EQ(form("Pieces"), std::pair(MeasureStorage::Default, 0u));
    EXPECT_EQ(form("Price"), std::pair(MeasureStorage::Float64, 3u));
    EXPECT_EQ(form("Seconds"), std::pair(MeasureStorage::Float64, 0u));
    EXPECT_EQ(half.kind(), ObjectType::CalculatedColumn);
    EXPECT_EQ(form("Half"), std::pair(MeasureStorage::Float64, 2u));

    // 1500 whole numbers hide the only fraction in the last row. Float64 is expected all the same,
    // so the first rows alone must not settle the form.
    std::string rows = "Pieces\n";
    for (int row = 0; row < 1500; ++row) rows += "3\n";
    const LwDataSource longer = shop.source("Longer", rows + "2.5\n");  // behind the rows that are looked at
    EXPECT_EQ(longer.columns().find("Pieces").measureStorage().storage, MeasureStorage::Float64);
}

TEST(Sources, CanBeSetByTheNamesOfScripts) {
    const Shop shop;
    Edit<LwDataSource> edit(shop.source("Sales", "Store\nBoston\n"));
    edit->status = SourceStatus::CreateDefault;
    // Both names write to the one status: true turns CreateDefault into PopulateCreateDefault, and
    // the 4 below then replaces that with PopulateOnly.
    edit.set("GenerateCategories", true);
    EXPECT_EQ(edit->status, SourceStatus::PopulateCreateDefault);
    edit.set("GenerateDimvault", std::int64_t{4});
    EXPECT_EQ(edit->status, SourceStatus::PopulateOnly);
    EXPECT_EQ(std::get<std::int64_t>(edit.get("GenerateDimvault")), 4);
    // A refused number must leave the status as it was; the fresh Edit below reads the stored one
    // and still finds PopulateOnly.
    EXPECT_EQ(failureOf([&] { edit.set("GenerateDimvault", std::int64_t{5}); }).number, MessageId::OperationNotAllowed);
    edit.update();
    EXPECT_EQ(Edit<LwDataSource>(edit.object())->status, SourceStatus::PopulateOnly);

    // Whoever adds or removes a kind, or offers another one, has to change these counts.
    EXPECT_EQ(sourceKinds().size(), 18u);
    EXPECT_EQ(offeredKinds().size(), 16u);
    EXPECT_EQ(sourceKind(SourceType::ExcelDatabase)->option, SourceOption::DataRange);
}

}  // namespace
}  // namespace modelaccess
