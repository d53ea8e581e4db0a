/*
 * Exercises reading rows and columns through a data source, on small comma-separated samples held
 * by Sales. A source is opened first, GetSourceRow then steps through the records, and the column
 * and slot readers return values of the current record until the source is closed.
 */
#include "builder/engine/da/datasource.h"

#include <gmock/gmock.h>

#include "builder/engine/da/tests/sales.h"

namespace engine {
namespace {

TEST(DataSource, GivesTheValuesOfColumns) {
    const Sales sales("Date,Product,Revenue\n2003-12-01,Nuts,12.5\n1999-02-28,\"Bolts, big\",-3\n",
                      {"Date", "Product", "Revenue"});
    ColumnSettings cents = columnSettings(sales.column("Revenue"));
    // Scale 2 moves the decimal point two places, so 12.5 is read as 1250 and -3 as -300.
    cents.inputScale = 2;
    ASSERT_EQ(ColumnOk(sales.column("Revenue"), cents), MessageId::None);

    ASSERT_EQ(OpenDataSource("", sales.query), MessageId::None);
    const ColumnReader product = columnReader(sales.column("Product"));
    const SlotPlace date = slotOf(sales.column("Date")), revenue = slotOf(sales.column("Revenue"));
    bool newRecord = false, truncated = false;
    Status status;
    MessageId error;
    ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(GetSlotDate(date, error, status), 20031201u);
    EXPECT_EQ(GetSlotLong(revenue, error, status), 1250);
    ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(product.text(status), "Bolts, big");
    // A limit of 5 cuts "Bolts, big" to "Bolts" and sets the truncated flag.
    EXPECT_EQ(GetSlotAsciiValue(slotOf(sales.column("Product")), error, status, truncated, 5), "Bolts");
    EXPECT_TRUE(truncated);
    EXPECT_EQ(GetSlotShort(revenue, error, status), -300);
    // False with no error is the end of the data, not a failure.
    EXPECT_FALSE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(error, MessageId::None);
    EXPECT_EQ(CloseDataSource(sales.query), MessageId::None);
}

TEST(DataSource, AsksAboutAFileThatCannotBeOpened) {
    Sales sales("", {});
    const std::string missing = sales.model.file("missing.csv");
    // Answers are used up in order: Retry and Cancel go to the first open, Quit to the second,
    // hence three questions shown.
    sales.model.host.answer(MessageId::CannotOpenFileRetry, {Answer::Retry, Answer::Cancel, Answer::Quit});
    EXPECT_EQ(OpenDataSource(missing, sales.query), MessageId::SilentCancel);
    EXPECT_EQ(OpenDataSource(missing, sales.query), MessageId::CannotOpenFile);
    EXPECT_THAT(language::Message_SubstituteParameters(MessageId::CannotOpenFile).text, testing::HasSubstr(missing));
    EXPECT_EQ(sales.model.host.shown.size(), 3u);
}

TEST(DataSource, RefusesKindsWithoutRows) {
    const Sales sales("", {});
    QuerySetSourceType(sales.query, SourceType::Dictionary);
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::InternalError);
    EXPECT_THAT(sales.model.host.textOf(MessageId::InternalError), testing::HasSubstr("code 151"));
}

}  // namespace
}  // namespace engine
