/*
 * Reads small comma-separated files through the engine's source functions and checks the values of
 * each row. Column settings and expressions are given before OpenDataSource; GetSourceRow then
 * steps from row to row, and column readers and slot functions read the row it stopped at, until
 * CloseDataSource. A wrong value shows up where it is read, while a source that can't be used is
 * refused when it is opened. The questions and messages that opening brings up go to the test
 * model's host, which gives prepared answers and records what was shown.
 */
#include "builder/engine/sources/datasource.h"

#include <gmock/gmock.h>

#include "builder/engine/expr/tests/typed.h"
#include "builder/engine/sources/tests/sales.h"

namespace engine {
namespace {

TEST(DataSource, GivesTheValuesOfColumns) {
    const Sales sales("Date,Product,Revenue\n2003-12-01,Nuts,12.5\n1999-02-28,\"Bolts, big\",-3\n",
                      {"Date", "Product", "Revenue"});
    ColumnSettings cents = columnSettings(sales.column("Revenue"));
    // With two places of scale the field 12.5 is read as 1250 and -3 as -300.
    cents.inputScale = 2;
    ASSERT_EQ(ColumnOk(sales.column("Revenue"), cents), MessageId::None);

    ASSERT_EQ(OpenDataSource("", sales.query), MessageId::None);
    const ColumnReader product = columnReader(sales.column("Product"));
    const SlotPlace date = slotOf(sales.column("Date")), revenue = slotOf(sales.column("Revenue"));
    bool newRecord = false, truncated = false;
    Status status;
    Outcome error;
    ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(GetSlotDate(date, error, status), 20031201u);
    EXPECT_EQ(GetSlotLong(revenue, error, status), 1250);
    ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(product.text(status), "Bolts, big");
    // At most 5 characters are wanted of "Bolts, big", so the text is cut and truncated is set.
    EXPECT_EQ(GetSlotAsciiValue(slotOf(sales.column("Product")), error, status, truncated, 5), "Bolts");
    EXPECT_TRUE(truncated);
    EXPECT_EQ(GetSlotShort(revenue, error, status), -300);
    // False with no error means the end of the rows; a failure to read also gives false, but sets
    // the error.
    EXPECT_FALSE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(error, MessageId::None);
    EXPECT_EQ(CloseDataSource(sales.query), MessageId::None);
}

TEST(DataSource, ComputesColumnsOfAnOpenSource) {
    const Sales sales("Date,Quantity,Price\n2003-12-01,3,1.5\n2003-12-02,x,2\n", {"Date", "Quantity", "Price"});
    // Names in an expression are looked up among the columns of the query, so a column must be
    // added before another one uses it, as Total is before Twice.
    const auto add = [&sales](const char* name, const char* expression) {
        const Ref<Column> column = ColumnCreate(0, sales.query, name, ColumnOrigin::Calculated);
        ColumnListLink(column);
        ColumnSettings settings = columnSettings(column);
        settings.name = name;
        settings.dataClass = DataClass::Quantity;
        EXPECT_EQ(ColumnOk(column, settings), MessageId::None);
        const auto object = [&sales](std::string_view used) { return Ref<Object>(sales.column(used)); };
        EXPECT_EQ(ColumnSetExpVal(column, typed::calculation(expression, object)), MessageId::None);
        return column;
    };
    const Ref<Column> total = add("Total", "\"Quantity\" * \"Price\"");
    const Ref<Column> twice = add("Twice", "\"Total\" * 2");

    ASSERT_EQ(OpenDataSource("", sales.query), MessageId::None);
    bool newRecord;
    Outcome error;
    Status status;
    ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
    // 3 * 1.5 is 4.5 for Total, and Twice makes 9 of it.
    EXPECT_EQ(columnReader(total).number(status), 4.5);
    EXPECT_EQ(GetSlotLong(slotOf(twice), error, status), 9);
    // The x in Quantity doesn't stop the row from being read. The error reaches Twice by way of
    // Total and is told only when the value is asked for, which is then 0.
    ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(GetSlotBigFloat(slotOf(twice), error, status), 0);
    EXPECT_EQ(status, Status::Error);
    EXPECT_EQ(error, MessageId::ColumnInputError);
    CloseDataSource(sales.query);

    // Now Total needs Twice and Twice needs Total, so neither can be calculated first. The circle
    // is found when the source is opened, before a row is read.
    ColumnSetExpVal(
        total, typed::calculation("\"Twice\" + 1", [twice](std::string_view) { return Ref<Object>(twice); }), true);
    const Outcome refused = OpenDataSource("", sales.query);
    EXPECT_EQ(refused, MessageId::ColumnNotCalculable);
    EXPECT_THAT(refused.text(), testing::HasSubstr("T"));
}

TEST(DataSource, AsksAboutAFileThatCannotBeOpened) {
    Sales sales("", {});
    const std::string missing = sales.model.file("missing.csv");
    // The first opening uses up two answers: Retry brings the question again and Cancel ends it
    // silently. The second opening gets Quit and returns an error that names the file. That makes
    // three questions shown.
    sales.model.host.answer(MessageId::CannotOpenFileRetry, {Answer::Retry, Answer::Cancel, Answer::Quit});
    EXPECT_EQ(OpenDataSource(missing, sales.query), MessageId::SilentCancel);
    const Outcome error = OpenDataSource(missing, sales.query);
    EXPECT_EQ(error, MessageId::CannotOpenFile);
    EXPECT_THAT(error.text(), testing::HasSubstr(missing));
    EXPECT_EQ(sales.model.host.shown.size(), 3u);
}

TEST(DataSource, RefusesKindsWithoutRows) {
    const Sales sales("", {});
    // Neither kind can be opened for rows: a package has a message of its own, while a dictionary
    // counts as an internal error whose code the host is shown.
    QuerySetSourceType(sales.query, SourceType::Package);
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::CannotConnectToPackage);
    QuerySetSourceType(sales.query, SourceType::Dictionary);
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::InternalError);
    EXPECT_THAT(sales.model.host.textOf(MessageId::InternalError), testing::HasSubstr("code 151"));
}

}  // namespace
}  // namespace engine
