/*
 * Tests how the columns of a query are loaded from its source and compared with it later. Each
 * test gets a file and a query from Sales, may rewrite the file or change the source type, and
 * then looks at the message returned and the columns the query has. Two kinds of source give names
 * here: the first row of a text file, and a dictionary beside the data of a portable file. The
 * last test takes the names to a list of the host instead of the query.
 */
#include "builder/engine/sources/sourcecolumns.h"

#include <gmock/gmock.h>

#include "builder/engine/sources/tests/sales.h"

namespace engine {
namespace {

// A null column asks for the first one, and a null result ends the walk.
std::vector<std::string> namesOf(Ref<Query> query) {
    std::vector<std::string> names;
    for (Ref<Column> column; (column = QueryNextColumn(query, column));) names.push_back(ColumnGetName(column));
    return names;
}

// Replaces the whole content. The stream is closed at the end of the statement, so the engine
// reads the complete text afterwards.
void write(const std::string& path, std::string_view text) {
    std::ofstream(path) << text;
}

TEST(SourceColumns, AreLoadedFromTheFirstRow) {
    const Sales sales("Date,,Revenue,Revenue\n1,2,3,4\n", {});
    ASSERT_EQ(DoLoadColumns(sales.query), MessageId::None);
    // An empty heading becomes "N/A", and the second "Revenue" gets a suffix that keeps the names
    // apart.
    EXPECT_EQ(namesOf(sales.query), (std::vector<std::string>{"Date", "N/A", "Revenue", "Revenue~1"}));
    EXPECT_TRUE(QueryColumnsLoaded(sales.query));
    // For this file the offset is the position of the field counted from 0, so the fourth one has
    // 3.
    EXPECT_EQ(ColumnOffset(sales.column("Revenue~1")), 3u);
    EXPECT_FALSE(IsAnySourceColumnMismatched(sales.query));
}

TEST(SourceColumns, LoadOneOrNone) {
    const Sales sales("Date,Bad@Name\n", {});
    ObjectId id = 0;
    // Only position 0 is asked for, so the bad second name does no harm, but the columns don't
    // count as loaded either.
    ASSERT_EQ(DoLoadColumns(sales.query, 0, &id), MessageId::None);
    EXPECT_EQ(UniqueObject(id), Ref<Object>(sales.column("Date")));
    EXPECT_FALSE(QueryColumnsLoaded(sales.query));
    EXPECT_EQ(DoLoadColumns(sales.query), MessageId::ColumnNameHasCharacter);
    EXPECT_EQ(namesOf(sales.query).size(), 1u);

    write(sales.path, "");
    EXPECT_EQ(DoLoadColumns(sales.query), MessageId::DataSourceEmpty);
    QuerySetSourceType(sales.query, SourceType::FixedText);
    EXPECT_EQ(DoLoadColumns(sales.query), MessageId::InternalError);
}

TEST(SourceColumns, AreComparedWithTheFile) {
    // More fields than columns are no mismatch, and "(2) Revenue" accepts "Revenues" in the second
    // place. A first name that differs or a missing second field is one.
    const Sales sales("", {"Date", "(2) Revenue"});
    const struct {
        const char* names;
        bool mismatched;
    } cases[] = {
        {"Date,Revenue,More", false}, {"Date,Revenues", false}, {"Day,Revenue", true}, {"Date", true}, {"", true},
    };
    for (const auto& with : cases) {
        write(sales.path, with.names);
        EXPECT_EQ(IsAnySourceColumnMismatched(sales.query), with.mismatched) << with.names;
    }
    // The last case was the empty file, and its error number stays after the comparison.
    EXPECT_EQ(GetErrorNumberVar(), MessageId::DataSourceEmpty);
    // The file is still empty, yet for this source type no mismatch is reported.
    QuerySetSourceType(sales.query, SourceType::Delimited);
    EXPECT_FALSE(IsAnySourceColumnMismatched(sales.query));
}

TEST(SourceColumns, OfPortableFilesComeFromTheirDictionary) {
    const Sales sales("", {});
    QuerySetSourceType(sales.query, SourceType::PortableFile);
    // The query knows only sales.csv; the dictionary is found by the same name with another
    // extension.
    const std::string dictionary = sales.model.file("sales.psd");
    // Keywords come in mixed case, and a caret stands for a space in a heading. Without a heading
    // the element's name serves, cut to 16 characters.
    constexpr const char* Elements =
        "ELEMENT \"DAY\" heading First^day & Input Scale 0\n"
        "  element NAME-OF-THE-PRODUCT\n"
        "Element REVENUE Heading \"Net revenue\" & Input Scale -2 Decimal 2\n";
    // Datatypes belong to elements by their order. The fourth has no element and gives no column.
    write(dictionary, std::string(Elements) +
                          "Record\n Datatype Portable Date Size 6\n Datatype Character Size 8\n"
                          " Datatype Portable Zoned Size 4\n Datatype Portable Float Size 9\n");
    ASSERT_EQ(DoLoadColumns(sales.query), MessageId::None);
    EXPECT_EQ(namesOf(sales.query), (std::vector<std::string>{"First day", "NAME-OF-THE-PROD", "Net revenue"}));
    const Ref<Column> day = sales.column("First day"), revenue = sales.column("Net revenue");
    EXPECT_EQ(ColumnDataClass(day), DataClass::Date);
    EXPECT_EQ(ColumnStoreType(revenue), ColumnStorage::Int32);
    // The date takes 6 bytes and the text 8, so the third field starts at 14.
    EXPECT_EQ(ColumnOffset(revenue), 14u);
    EXPECT_EQ(ColumnSourceSize(revenue), 4u);
    EXPECT_EQ(ColumnInputScale(revenue), -2);
    EXPECT_FALSE(IsAnySourceColumnMismatched(sales.query));

    // One record of 6, 8 and 4 bytes, without separators.
    write(sales.path, "200312Nuts    1250");
    ASSERT_EQ(OpenDataSource("", sales.query), MessageId::None);
    bool newRecord = false;
    Outcome error;
    Status status;
    ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
    // A date of year and month reads as the first day of that month.
    EXPECT_EQ(columnReader(day).date(status, error), 20031201u);
    // The input scale of -2 turns 1250 into 12.5.
    EXPECT_EQ(columnReader(revenue).number(status), 12.5);
    CloseDataSource(sales.query);

    write(dictionary, std::string(Elements) + "Record Datatype Portable Date Size 7");
    EXPECT_TRUE(IsAnySourceColumnMismatched(sales.query));
    // An element without a name, decimals that are no number, and a datatype without a size.
    for (const char* broken : {"Element", "Element A Decimal x y", "Element A Record Datatype Character"}) {
        write(dictionary, broken);
        EXPECT_EQ(DoLoadColumns(sales.query), MessageId::PortableDictionaryInvalid) << broken;
    }
}

TEST(SourceColumns, AreListedForTheHost) {
    // The query has no columns of its own, so the names listed come from the file.
    const Sales sales("Date,Revenue\n", {});
    std::string listed;
    SetCallBackLoadSourceList([&](int list, std::string_view name, std::string_view, int position, int) {
        listed += std::to_string(list) + ":" + std::string(name) + "@" + std::to_string(position) + " ";
    });
    EXPECT_EQ(LoadFieldNamesListbox(7, sales.query), MessageId::None);
    EXPECT_EQ(listed, "7:Date@0 7:Revenue@1 ");
}

}  // namespace
}  // namespace engine
