/*
 * Checks queries with their columns, time arrays and filters, and the DynArray container. Many
 * tests copy the current settings of an object, change one thing, hand the copy to a check or an
 * update and compare the message that comes back. The fixture gives a test its own TestModel,
 * whose host plays the user: answers are set before the call that asks, and the questions shown
 * can be looked up afterwards. Measures and levels refer to columns by name, so what has been made
 * around a query decides whether its columns may be renamed or deleted.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/dynarray.h"
#include "builder/engine/model/tests/testsource.h"

namespace engine {
namespace {

class SourceTest : public testing::Test {
  protected:
    TestModel model;
};

TEST_F(SourceTest, NewQueriesAndColumnsHaveTheirDefaults) {
    const Ref<Query> query = QueryCreate();
    EXPECT_EQ(QuerySourceType(query), SourceType::DataSource);
    EXPECT_EQ(QueryStatus(query), SourceStatus::PopulateCreateDefault);
    EXPECT_EQ(QueryCharacterType(query), CharacterType::Ansi);
    EXPECT_TRUE(SourceSetsCurrentPeriod(query));
    EXPECT_EQ(QueryTimeArraySize(query), 1u);
    QuerySetTimeArrayType(query, TimeArray::Month, 4);
    // The size follows from the type of the array: 1 without an array, 12 for months.
    EXPECT_EQ(QueryTimeArraySize(query), 12u);
    // An empty reference reads as a delimited file, unlike a new query, which starts as a data
    // source.
    EXPECT_EQ(QuerySourceType({}), SourceType::Delimited);
    const Ref<Column> column = ColumnCreate(0, query, "REV", ColumnOrigin::Source);
    EXPECT_EQ(ColumnSourceSize(column), 1u);
    EXPECT_EQ(ColumnTimeArrayStartMonth(column), 1u);
    EXPECT_EQ(ColumnStoreType(column), ColumnStorage::Default);
}

TEST_F(SourceTest, NamesOfQueriesAreUnique) {
    const Ref<Query> sales = makeQuery("Sales"), costs = makeQuery("Costs");
    const auto rename = [costs](std::string_view name) {
        QuerySettings settings = querySettings(costs);
        settings.name = name;
        return QueryOk(costs, settings);
    };
    EXPECT_EQ(rename(""), MessageId::DataSourceNameNeeded);
    // Blanks at the end do not make a name different, so this one clashes with Sales.
    EXPECT_EQ(rename("Sales  "), MessageId::DataSourceNameTaken);
    EXPECT_EQ(QueryGetName(costs), "Costs");
    EXPECT_EQ(rename("Expenses"), MessageId::None);
    EXPECT_EQ(QueryGetQueryId("Expenses"), costs);
    // The lookup follows the rename: the old name finds nothing any more.
    EXPECT_FALSE(QueryGetQueryId("Costs"));
    EXPECT_EQ(QueryNextQuery(sales), costs);
    // Indexes count from 0, so Sales has 0 and Costs 1.
    EXPECT_EQ(QueryGetIndex(costs), 1);
}

TEST_F(SourceTest, ColumnsAreChecked) {
    const Ref<Query> query = makeQuery("Sales", {"Date", "Revenue"});
    const Ref<Column> column = QueryFindColumnByName(query, "Revenue");
    // Pairs of cases mark the borders: an input scale of -17 is refused and -16 accepted. The text
    // in `what` is printed on a failure and tells which case it was.
    const struct {
        const char* what;
        // A plain function pointer will do because the lambdas below capture nothing.
        void (*change)(ColumnSettings&);
        Outcome error;
    } Cases[] = {
        {"no name", [](ColumnSettings& c) { c.name = "  "; }, MessageId::ColumnNameNeeded},
        {"at sign", [](ColumnSettings& c) { c.name = "a@b"; }, MessageId::ColumnNameHasCharacter},
        {"taken", [](ColumnSettings& c) { c.name = "Date"; }, MessageId::ColumnNameTaken},
        {"scale", [](ColumnSettings& c) { c.scale = 17; }, MessageId::ScaleOutOfRange},
        {"decimals", [](ColumnSettings& c) { c.decimals = 10; }, MessageId::DecimalsOutOfRange},
        {"input scale", [](ColumnSettings& c) { c.inputScale = -17; }, MessageId::InputScaleOutOfRange},
        {"least input scale", [](ColumnSettings& c) { c.inputScale = -16; }, MessageId::None},
        {"months of days",
         [](ColumnSettings& c) {
             // Dates read as Ym do not reach down to days. The next case keeps the input and asks
             // for months, which is accepted.
             c.dateInput = DateInput::Ym;
             c.dateDetail = DateDetail::Day;
         },
         MessageId::DateFormatInconsistent},
        {"months of months",
         [](ColumnSettings& c) {
             c.dateInput = DateInput::Ym;
             c.dateDetail = DateDetail::Month;
         },
         MessageId::None},
        {"text as quantity",
         [](ColumnSettings& c) {
             c.storage = ColumnStorage::Text;
             c.dataClass = DataClass::Quantity;
         },
         MessageId::DataClassIncompatible},
        {"array without a date", [](ColumnSettings& c) { c.timeArray = TimeArray::Month; },
         MessageId::TimeArrayNeedsDateColumn},
        {"short array",
         [](ColumnSettings& c) {
             c.timeArray = TimeArray::Quarter;
             // Naming the date column gets past the check of the case before. What fails now is
             // the count, because Revenue is the last column and none follow it to fill the array.
             c.timeColumn = "Date";
         },
         MessageId::TimeArrayTooFewColumns},
    };
    for (const auto& c : Cases) {
        // A new copy for each case, so that changes do not add up from one case to the next.
        ColumnSettings settings = columnSettings(column);
        c.change(settings);
        EXPECT_EQ(ColumnVerify(column, settings), c.error) << c.what;
    }
}

TEST_F(SourceTest, ATimeArrayHasItsMembersAndGoesWithThem) {
    const Ref<Query> query = makeQuery(
        "Plan", {"Date", "Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec", "Remark"});
    // Jan heads the array and the eleven columns after it become its members, 12 in all. Date
    // stands before it and Remark behind it, so both stay outside.
    const Ref<Column> head = QueryFindColumnByName(query, "Jan");
    ColumnSettings settings = columnSettings(head);
    settings.timeArray = TimeArray::Month;
    settings.timeColumn = "Date";
    ASSERT_EQ(ColumnOk(head, settings), MessageId::None);
    // The head is not counted among its own members, so the first one is Feb.
    EXPECT_EQ(ColumnGetName(ColumnFirstArrayMember(head)), "Feb");
    EXPECT_EQ(ColumnGetName(ColumnNextArrayMember(QueryFindColumnByName(query, "Nov"))), "Dec");
    EXPECT_FALSE(ColumnNextArrayMember(QueryFindColumnByName(query, "Dec")));
    EXPECT_FALSE(ColumnIsInArray(QueryFindColumnByName(query, "Remark")));
    EXPECT_EQ(QueryTimeArraySize(query), 12u);
    // The array needs its date column, so that column cannot go while the array exists.
    EXPECT_EQ(ColumnDelete(QueryFindColumnByName(query, "Date")), MessageId::TimeArrayNeedsDateColumn);
    ASSERT_EQ(ColumnDelete(QueryFindColumnByName(query, "Mar")), MessageId::None);
    // Deleting one member takes the whole array along: of 14 columns 12 go, and Date and Remark
    // are left.
    EXPECT_EQ(QueryColumnCount(query), 2u);
    EXPECT_EQ(QueryTimeArraySize(query), 1u);
}

TEST_F(SourceTest, AColumnThatOthersNeedAsksBeforeItGoes) {
    const Ref<Query> query = makeQuery("Sales", {"Revenue"});
    const Ref<Column> column = QueryFindColumnByName(query, "Revenue");
    // The measure refers to the column by its name, which makes a rename as harmful as a delete.
    makeMeasure("Revenue", "Revenue");
    model.host.answer(MessageId::ColumnIsReferenced, {Answer::No});
    ColumnSettings settings = columnSettings(column);
    settings.name = "Turnover";
    // The same No comes back as SilentCancel from an edit and as Cancelled from a delete.
    EXPECT_EQ(ColumnOk(column, settings), MessageId::SilentCancel);
    EXPECT_EQ(ColumnDelete(column), MessageId::Cancelled);
    EXPECT_EQ(QueryDelete(query), MessageId::Cancelled);
    // After three refusals the column is still the same object under its old name.
    EXPECT_EQ(QueryFindColumnByName(query, "Revenue"), column);
    EXPECT_NE(model.host.textOf(MessageId::ColumnIsReferenced).find("Revenue"), std::string::npos);
    model.host.answer(MessageId::ColumnIsReferenced, {Answer::Yes});
    // One Yes lets the query go together with the column that the measure still names.
    EXPECT_EQ(QueryDelete(query), MessageId::None);
    EXPECT_FALSE(QueryNextQuery({}));
    EXPECT_EQ(ApplicationQueryCount(), 0u);
}

TEST_F(SourceTest, ColumnsAreFreeWhenThoseThatNamedThemAreGone) {
    const Ref<Query> query = makeQuery("Sales", {"Region", "City", "Revenue"});
    const Ref<Dimension> places = makeDimension("Places", {"Region", "City"});
    const Ref<Measure> revenue = makeMeasure("Revenue", "Revenue");
    EXPECT_NE(ColumnIsReferenced(QueryFindColumnByName(query, "City")), MessageId::None);
    EXPECT_TRUE(ColumnIsUsedByMeasure(QueryFindColumnByName(query, "Revenue")));
    // City is named by its level and Region by the other level, so both are free only after the
    // level and then the dimension are gone.
    ASSERT_EQ(LevelDelete(level(places, "City")), MessageId::None);
    ASSERT_EQ(DimensionDelete(places), MessageId::None);
    ASSERT_EQ(MeasureDelete(revenue), MessageId::None);
    // An empty reference asks for the first column, and an empty result ends the loop.
    for (Ref<Column> column; (column = QueryNextColumn(query, column));)
        EXPECT_EQ(ColumnIsReferenced(column), MessageId::None) << ColumnGetName(column);
    EXPECT_EQ(QueryDelete(query), MessageId::None);
    // With no references left, the query was deleted without a question to the user.
    EXPECT_TRUE(model.host.shown.empty());
}

TEST_F(SourceTest, FixedRecordsWithLineEndsAreToldToTheUser) {
    const Ref<Query> query = makeQuery("Fixed");
    const auto check = [&](const std::string& content) {
        const std::string path = model.file("data.txt");
        // Binary mode writes the line ends as given; text mode on Windows would turn \n into \r\n.
        // Each call overwrites the same file.
        std::ofstream(path, std::ios::binary) << content;
        return QueryCheckNewPath(query, path, SourceType::FixedTextWithoutLineEnds);
    };
    model.host.answer(MessageId::RecordsHaveLineEnds, {Answer::No});
    EXPECT_FALSE(check("0123\r\n4567"));
    // The answer is still No, so this can pass only if the line end is not held against the file:
    // a 0x1A byte stands before it.
    EXPECT_TRUE(check("0123\x1A\r\n4567"));
    EXPECT_TRUE(check("01234567"));
    model.host.answer(MessageId::DataSourceNotFoundContinue, {Answer::No});
    EXPECT_FALSE(QueryCheckNewPath(query, model.file("missing"), SourceType::Delimited));
}

TEST_F(SourceTest, FiltersBelongToTheirQuery) {
    const Ref<Query> query = makeQuery("Sales");
    const Ref<Filter> filter = FilterCreate();
    ASSERT_EQ(FilterUpdate(filter, {.name = "Big", .originalName = "", .condition = "REV > 1000", .query = query}),
              MessageId::None);
    FilterListLink(filter);
    // An empty filter stands for one yet to be made, and the name is already in use in this query.
    EXPECT_EQ(FilterEditName({}, "Big", query), MessageId::FilterNameTaken);
    EXPECT_EQ(FilterEditName(filter, "", query), MessageId::DataSourceNameNeeded);
    EXPECT_EQ(FilterGetExp(QueryNextFilter(query, {})), "REV > 1000");
    FilterDelete(filter);
    EXPECT_FALSE(QueryNextFilter(query, {}));
}

TEST(DynArray, KeepsHandlesInPlace) {
    // A negative size is accepted and gives an array that can be used, here still empty.
    DynArray* array = DynArray_Create(-5);
    EXPECT_EQ(DynArray_Index(array, 7), -1);
    for (std::uint32_t value : {3u, 1u}) DynArray_AddAt(array, value, 0);
    // Inserting 3 and then 1 at the front gave 1, 3. Putting 2 at position 1 makes it 1, 2, 3, and
    // the result is the new count, not the position.
    EXPECT_EQ(DynArray_AddAt(array, 2, 1), 3u);
    DynArray* copy = DynArray_ShallowCopy(array);
    DynArray_RemoveAt(array, 0);
    // The array is now 2, 3, so 3 moved from position 2 to 1. The copy has its own list and still
    // finds it at 2.
    EXPECT_EQ(DynArray_Index(array, 3), 1);
    EXPECT_EQ(DynArray_Index(copy, 3), 2);
    DynArray_Destroy(copy);
    DynArray_Destroy(array);
}

}  // namespace
}  // namespace engine
