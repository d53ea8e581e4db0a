// Dimensions as programs build them: levels, drill paths, calendars and views.
#include "builder/modelaccess/association.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/tests/checks.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Applies an edit that needs nothing more than a name. It takes the edit by value, so that a fresh
// one can be passed in directly, and gives back the object that update() returns.
template <class T>
T named(Edit<T> edit, const std::string& name) {
    edit->name = name;
    return edit.update();
}

TEST(Levels, ComeWhereTheyArePut) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    const LwDrillDown byLine = products.drillDowns().find("By line");
    const LwLevel line = products.levels().find("Line"), product = products.levels().find("Product");

    const LwLevel group = named(line.newLevelAfter(), "Group");
    // Without a neighbour to go by, a new level lands at the bottom of the path. Below Product the
    // two paths run together, so Size shows up in both lists.
    named(byLine.newLevel(), "Size");
    // Product lies on both paths, so the path has to be named. Shade then comes above Product in
    // "By colour" and leaves "By line" as it was.
    named(product.newLevelBefore(products.drillDowns().find("By colour")), "Shade");
    EXPECT_THAT(names(byLine.levels()), ElementsAre("Line", "Group", "Product", "Size"));
    EXPECT_THAT(names(products.drillDowns().find("By colour").levels()),
                ElementsAre("Colour", "Shade", "Product", "Size"));
    EXPECT_EQ(group.fullName(byLine), "Line.Group");
    // Product is where "By line" and "By colour" meet.
    EXPECT_TRUE(product.isConvergence());
    EXPECT_TRUE(group.isManual());
    EXPECT_EQ(line.columnName(AssociationRole::Source), "Line");
    EXPECT_EQ(Edit<LwLevel>(group)->blankSubstitute, "( Blank )");

    group.moveBefore(line);
    EXPECT_THAT(names(byLine.levels()), ElementsAre("Group", "Line", "Product", "Size"));
    // A level can't be its own neighbour, and the move is refused with an error instead of being
    // passed over silently.
    EXPECT_EQ(failureOf([&] { group.moveBefore(group); }).number, MessageId::ObjectNotFound);
    // It leaves the path where it was, and comes to no other than that of its new neighbour.
    products.levels().find("Shade").moveAfter(line);
    EXPECT_THAT(names(byLine.levels()), ElementsAre("Group", "Line", "Shade", "Product", "Size"));
    EXPECT_THAT(names(products.drillDowns().find("By colour").levels()), ElementsAre("Colour", "Product", "Size"));
    group.remove();
    // The handle outlives the level, and exists() can still be asked of it.
    EXPECT_FALSE(group.exists());
}

TEST(Levels, KeepAnOrderForEachDrillPath) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    Edit<LwLevel> edit(products.levels().find("Product"));
    // Product is on two drill paths and has an order for each. The search below relies on that,
    // hence an ASSERT.
    ASSERT_EQ(edit->orders.size(), 2u);
    // The projection compares the drillDown of each order with the wanted path, so the test
    // doesn't depend on which order comes first.
    const auto order = std::ranges::find(edit->orders, products.drillDowns().find("By line"), &LevelOrder::drillDown);
    ASSERT_NE(order, edit->orders.end());
    EXPECT_TRUE(order->descending);
    order->descending = false;
    order->storage = ColumnStorage::Int32;
    // Copied before update(), so that the comparison is with what was asked for, whatever update()
    // does to the fields of the edit.
    const std::vector<LevelOrder> wanted = edit->orders;
    edit.update();
    // A new Edit reads the orders from the model. The old one could merely repeat what was typed
    // into it.
    EXPECT_EQ(Edit<LwLevel>(edit.object())->orders, wanted);
}

TEST(DrillPaths, MeetTheOthersAtTheirJoinLevel) {
    TestModel test;
    // The answer has to be laid ready before an edit can raise the question.
    test.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
    const LwDimension products = test.model.dimensions().find("Products");
    Edit<LwDrillDown> edit = products.newDrillDown();
    // This name stands for having none: the path ends up with its code, PRICES, as its name.
    edit->name = "<<From Dimension>>";
    edit->code = "PRICES";
    edit->joinLevel = products.levels().find("Product");
    const LwDrillDown prices = edit.update();
    EXPECT_EQ(prices.name(), "PRICES");
    EXPECT_THAT(names(prices.levels()), ElementsAre("Product"));
    // The edit is still good after update() and is used twice more below, so its join level must
    // not have been lost.
    EXPECT_EQ(edit->joinLevel, products.levels().find("Product"));

    edit->primary = true;
    edit.update();
    EXPECT_EQ(products.primaryDrillDown(), prices);
    // The primary path can't simply give up its place: clearing the flag is refused, and the
    // dimension isn't left without a primary path.
    edit->primary = false;
    EXPECT_EQ(failureOf([&] { edit.update(); }).number, MessageId::OperationNotAllowed);
    EXPECT_EQ(products.levels().find("Product").addDrillDown().kind(), ObjectType::DrillDown);
}

// "Lines" counts the products.
TEST(DrillPaths, StayPrimaryWhileAMeasureCountsTheirLevels) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    Edit<LwLevel> size = products.primaryDrillDown().newLevel();
    size->name = "Size";
    size->unique = true;
    size->associations = {{.label = "Product"}};
    // The new path starts from Size, and Product lies above that. Making it primary would leave
    // "Lines" counting a level outside the primary path.
    Edit<LwDrillDown> bySize(size.update().addDrillDown());
    bySize->primary = true;
    EXPECT_EQ(failureOf([&] { bySize.update(); }).number, MessageId::CountLevelNotInPrimaryPath);
}

TEST(Calendars, ADateDimensionIsMadeInOneStep) {
    const TestModel test;
    const LwModel& model = test.model;
    // Dates are plain numbers made of year, month and day: 20240101 is 1 January 2024.
    const LwDimension years = createDateDimension(
        model, {.name = "Years", .column = "Day", .earliestDate = 20240101, .latestDate = 20241231, .weeks = true});
    EXPECT_EQ(years.kind(), ObjectType::DateDimension);
    EXPECT_THAT(names(years.levels()), ElementsAre("Year", "Quarter", "Month", "Week"));
    // Opens a new Edit for each question and returns its period by value, as the Edit is gone when
    // the lambda ends.
    const auto period = [&](const char* level) { return Edit<LwLevel>(years.levels().find(level))->period; };
    EXPECT_EQ(period("Year").generation, DateGeneration::Need);
    EXPECT_EQ(period("Month").generation, DateGeneration::All);
    EXPECT_EQ(period("Month").timeRank, defaultTimeRank(DateFunction::Month));

    generateDates(years, 20240101, 20241231);
    // One full year was generated, hence twelve months. Places count from 0, so [2] below is
    // March.
    EXPECT_EQ(years.levels().find("Month").categories().count(), 12u);
    const LwCategory march = years.levels().find("Month").categories()[2];
    setCurrentPeriod(years, march);
    EXPECT_EQ(currentPeriod(years), march);

    // The name is refused before anything stays behind: the model's text must be the same after
    // the failed call, with no half-made dimension in it.
    const std::string before = test.text();
    EXPECT_EQ(failureOf([&] { createDateDimension(model, {.name = "Years", .column = "Day"}); }).number,
              MessageId::DimensionNameTaken);
    EXPECT_EQ(test.text(), before);
}

TEST(Calendars, ALunarYearBeginsWithAWeek) {
    const TestModel test;
    // The start asked for, 1 January 2024, is a Monday. The year is moved forward to the next
    // Sunday, 7 January, and not back by one day to 31 December.
    const LwDimension lunar = createDateDimension(test.model, {.name = "Lunar",
                                                               .column = "Day",
                                                               .earliestDate = 20240101,
                                                               .latestDate = 20251231,
                                                               .years = false,
                                                               .quarter = DateFunction::LunarQuarter,
                                                               .month = DateFunction::LunarMonth445,
                                                               .yearStart = 20240101});
    const Edit<LwDrillDown> path(lunar.primaryDrillDown());
    EXPECT_EQ(path->calendar.yearStart, 20240107u);  // a Sunday
    EXPECT_EQ(path->calendar.extraWeek, ExtraWeek::FourOrMore);
    EXPECT_TRUE(path->calendar.lunar);
    // There is no year level here, and it is the quarter that has Need, as Year had in the test
    // before.
    EXPECT_EQ(Edit<LwLevel>(lunar.levels().find("Quarter"))->period.generation, DateGeneration::Need);
    EXPECT_FALSE(canBeginYear(20240101, 0));
    // "eek" matches the word with a large or a small first letter.
    EXPECT_THAT(failureOf([] { verifyYearStart(20240101, 0); }).text, HasSubstr("eek"));
}

TEST(Calendars, FormatsAreOfferedAsALevelCanShowThem) {
    const TestModel test;
    // Not const, because dateSample() also rewrites the format it is given: single quotes around
    // fixed text come back as double ones.
    std::string format = "MMM 'of' yyyy";
    EXPECT_EQ(dateSample(format), "Nov of 1996");
    EXPECT_EQ(format, "MMM \"of\" yyyy");
    format = "no date";
    EXPECT_EQ(failureOf([&] { dateSample(format); }).number, MessageId::DateFormatInvalid);

    // Parts finer than the level are taken out together with their separators: "M/d/yyyy" becomes
    // "M/yyyy", and the weekday and day go from the long one. For a year just "yyyy" is left.
    const LabelFormats month = labelFormats(DateFunction::LunarMonth, "M/d/yyyy", "dddd, MMMM d, yyyy");
    EXPECT_EQ(month.key, "Monfmt1");
    EXPECT_EQ(month.shortDate, "M/yyyy");
    EXPECT_EQ(month.longDate, "MMMM yyyy");
    EXPECT_EQ(month.standard, defaultDateFormat(DateFunction::LunarMonth));
    EXPECT_EQ(labelFormats(DateFunction::Year, "M/d/yyyy", "MMMM yyyy").shortDate, "yyyy");
    EXPECT_EQ(defaultTimeRank(DateFunction::LunarMonth454), 30);
}

TEST(Calendars, RelativeTimesAreKnownByWhatTheyMean) {
    const TestModel test;
    const LwDimension dates = test.model.dimensions().find("Dates");
    const std::vector<PredefinedTime> times = predefinedTimes(dates);
    std::vector<std::string> found;
    for (const PredefinedTime& time : times) found.push_back(time.name);
    EXPECT_THAT(found, ElementsAre("None", "Current Month", "Year To-Date", "Life To-Date", "Year To-Date, Prior Year",
                                   "Last Month", "Last Year", "Current Month, Last Year", "Last Year To-Date"));
    // Each time is stored in a new category and looked up again by its meaning. If two entries
    // meant the same, they couldn't both come back with their own place.
    for (std::size_t place = 0; place < times.size(); ++place) {
        Edit<LwCategory> edit = dates.newSpecial();
        edit->label = times[place].name;
        edit->relativeTime = times[place].time;
        EXPECT_EQ(findTime(times, Edit<LwCategory>(edit.update())->relativeTime), place) << times[place].name;
    }
    // A time that is not in the list gives the size of the list, one past the last place, so the
    // result has to be checked before it is used as an index.
    EXPECT_EQ(findTime(times, Edit<LwCategory>(dates.specials().find("Three months"))->relativeTime), times.size());
}

TEST(Views, EndWithTheStatusThatWasAskedFor) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    Edit<LwView> edit = products.newView();
    EXPECT_EQ(edit->name, "Products View1");
    const LwView view = edit.update();
    // The number moves on because the first view was put into the model by update(). This second
    // edit is dropped without one.
    EXPECT_EQ(products.newView()->name, "Products View2");

    const LwCategory notebooks = products.findCategory("Notebooks"), lined = products.findCategory("Lined");
    const LwLevel line = products.levels().find("Line");
    // Taken while the new view has no status set, as the state to which the steps below must lead
    // back.
    const std::string before = test.text();
    // Filtered comes twice, once after Summarized and once after Apex. A status must not depend on
    // what an earlier one left behind.
    for (const ViewStatus status : {ViewStatus::Summarized, ViewStatus::Filtered, ViewStatus::Suppressed,
                                    ViewStatus::Cloaked, ViewStatus::Apex, ViewStatus::Filtered}) {
        view.setStatus(notebooks, status);
        EXPECT_EQ(view.status(notebooks), status);
    }
    // Lined was never set itself. It is below Notebooks, which the loop leaves as Filtered, and a
    // category excluded in this way can't be hidden on its own.
    EXPECT_EQ(view.status(lined), ViewStatus::Excluded);
    EXPECT_EQ(failureOf([&] { view.setStatus(lined, ViewStatus::Hidden); }).number, MessageId::OperationNotAllowed);
    view.setStatus(notebooks, ViewStatus::Shown);
    view.setStatus(line, ViewStatus::Summarized);
    EXPECT_EQ(view.status(line), ViewStatus::Summarized);
    view.setStatus(line, ViewStatus::Shown);
    // Setting Shown again takes back what the other statuses wrote, down to the last line of the
    // text.
    EXPECT_EQ(test.text(), before);

    Edit<LwView> long_(view);
    // A name that is too long is cut to 255 characters and raises no error.
    long_->name = std::string(300, 'v');
    long_.update();
    EXPECT_EQ(view.name(), std::string(255, 'v'));
}

TEST(Associations, CanBeEditedOneByOne) {
    const TestModel test;
    const LwLevel line = test.model.dimensions().find("Products").levels().find("Line");
    EXPECT_THAT(associationRoles(line), testing::Contains(AssociationRole::OrderBy));
    // The association joins the level when its own edit is updated. The level needs no edit for
    // that.
    Edit<LwAssociation> edit = newAssociation(line);
    edit->role = AssociationRole::Label;
    edit->label = "Price";
    const LwAssociation label = edit.update();
    EXPECT_EQ(line.columnName(AssociationRole::Label), "Price");
    EXPECT_EQ(label.parent(), line);
    EXPECT_EQ(findAssociation(line, test.model.sources().find("Sales"), AssociationRole::Label), label);
    // The source is part of the search: the same role under another source finds nothing, and the
    // empty result counts as false.
    EXPECT_FALSE(findAssociation(line, test.model.sources().find("Orders"), AssociationRole::Label));
    std::vector<std::string> columns;
    for (const LwColumn& column : associationColumns(line, Edit<LwLevel>(line)->associations))
        columns.push_back(column.name());
    // Price stays in the list although the Label association above already uses it.
    EXPECT_THAT(columns, ElementsAre("Day", "Product", "Price", "Double", "Half", "Both"));
    label.remove();
    // A role without an association gives an empty name, not an error.
    EXPECT_EQ(line.columnName(AssociationRole::Label), "");
}

}  // namespace
}  // namespace modelaccess
