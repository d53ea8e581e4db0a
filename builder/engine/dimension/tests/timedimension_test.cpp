/*
 * Generates the categories of time dimensions from date functions and checks the relative times
 * that follow a current period. Most tests build a dimension over a date range, make one of its
 * categories the current period and compare the members that the specials then have. The codes in
 * the expectations are dates, so gaps, ends of months and fiscal or lunar years can be checked by
 * the calendar. Members are also compared after categories or levels go, after a saved model is
 * opened again, and in a dimension without dates, where positions in the tree take the place of
 * dates.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/datedimension.h"

namespace engine {
namespace {

using testing::ElementsAre;
using enum DateFunction;

// make() fills column and path as it builds a dimension, so a test that uses them must call it
// first or set them itself. workDays is read at that moment too; changing it later has no effect
// on a dimension already made.
class TimeDimensionTest : public testing::Test {
  protected:
    // A time dimension whose levels generate all dates.
    Ref<Dimension> make(std::initializer_list<DateFunction> functions, std::uint32_t from, std::uint32_t to,
                        const DrillDateSettings& calendar = {.yearStart = 20240101}) {
        const Ref<Dimension> dimension = makeDateDimension(model.host, {functions, from, to, calendar, workDays});
        column = DimensionNextAssociation(dimension, {});
        path = RootPrimaryDrill(dimension->root);
        return dimension;
    }

    // First, last and number of a special's members, after it became today.
    std::string members(Ref<Dimension> time, const char* special) {
        // Looks the special up by its code and shortens its members, so that a long total fits in
        // one line: five days give "20240101..20240105: 5", a single one just its code.
        const std::vector<std::string> all = codes(category(time, special));
        if (all.empty()) return "none";
        return all.size() == 1 ? all.front() : all.front() + ".." + all.back() + ": " + std::to_string(all.size());
    }
    // The code may belong to any level, so a month such as "202402" works as well as a day. A
    // failed assertion leaves just this helper, and the calling test goes on.
    void becomes(Ref<Dimension> time, const char* day) {
        ASSERT_EQ(DimensionSetCurrentPeriod(time, category(time, day)), MessageId::None);
    }

    // Keeps the order of the links, which the expectations rely on: front and back are taken as
    // the first and last date.
    static std::vector<std::string> codes(Ref<Category> parent) {
        std::vector<std::string> codes;
        for (Ref<CategoryLink> link; (link = ParentNextKidRef(parent, link));)
            codes.push_back(CategoryGetCode(link->child));
        return codes;
    }

    TestModel model;
    Ref<Association> column;
    Ref<Category> path;
    // One bit for each day of the week; 0x7F makes all seven working days.
    std::uint32_t workDays = 0x7F;
};

TEST_F(TimeDimensionTest, YearsToDaysAreGenerated) {
    const Ref<Dimension> time = make({Year, Quarter, Month, Day}, 20231230, 20240302);
    EXPECT_THAT(codes(path), ElementsAre("2023", "2024"));
    // A quarter has the date of its first day as its code, here 1 January, so that code doesn't
    // find the day itself. The second quarter is missing since the range ends in March.
    EXPECT_THAT(codes(category(time, "2024")), ElementsAre("20240101"));
    EXPECT_THAT(codes(category(time, "20240101")), ElementsAre("202401", "202402", "202403"));
    // February lies wholly in the range and gets the 29 days of a leap year, while March stops at
    // the end of the range.
    EXPECT_EQ(codes(category(time, "202402")).size(), 29u);
    EXPECT_THAT(codes(category(time, "202403")), ElementsAre("20240301", "20240302"));
    EXPECT_EQ(CategoryGetLabel(category(time, "202403")), "2024/Mar");
    EXPECT_EQ(CategoryGetLabel(category(time, "20240101")), "2024 Q1");

    // A second run over a longer range makes only what is missing.
    const ObjectId february = category(time, "202402")->id;
    ASSERT_EQ(DimensionGenerateDates(time, 20240201, 20240304), MessageId::None);
    // The same id shows that the month was kept and not made anew; the list of days shows that
    // none was added twice.
    EXPECT_EQ(category(time, "202402")->id, february);
    EXPECT_THAT(codes(category(time, "202403")), ElementsAre("20240301", "20240302", "20240303", "20240304"));
}

TEST_F(TimeDimensionTest, DatesOutsideTheRangeHaveCategoriesOfTheirOwn) {
    const Ref<Dimension> time = make({Year, Month}, 20200101, 20201231);
    // The bounds are widened after the first build, so 2021 is now generated by the runs below,
    // while December 2019 and January 2022 fall outside.
    edit(time).earliestDate = 20200101;
    edit(time).latestDate = 20211231;
    // Two runs, since the categories for early and late dates must be found again the second time
    // and not be doubled. Their codes sort before and after the years.
    for (int run = 0; run < 2; ++run) ASSERT_EQ(DimensionGenerateDates(time, 20191201, 20220115), MessageId::None);
    EXPECT_THAT(codes(path), ElementsAre("0", "2020", "2021", "99991232"));
    EXPECT_EQ(CategoryGetLabel(category(time, "0")), "Early Dates");
    EXPECT_EQ(DimensionGenerateDates(time, 20210102, 20210101), MessageId::DateRangeReversed);
    // A date must exist in the calendar, not just be in order: 30 February is refused, and so is a
    // year start in month 13.
    EXPECT_EQ(DimensionGenerateDates(time, 20210102, 20210230), MessageId::DateInvalid);
    EXPECT_EQ(DrillDateOk(path, {.yearStart = 20211301}), MessageId::DateInvalid);
}

TEST_F(TimeDimensionTest, AsksBeforeItMakesVeryMany) {
    // Starts without any level, so that the check after the refusal can tell whether one was made.
    const Ref<Dimension> time = make({}, 0, 0);
    DatePattern pattern;
    pattern.generation.fill(DateGeneration::All);
    pattern.functions = {Year, Quarter, Month, Week, Day};
    model.host.answer(MessageId::ManyDateCategoriesPossible, {Answer::No});
    EXPECT_EQ(DimensionDateLevels(time, column, 19900101, 19991231, pattern, path, true),
              MessageId::DateGenerationCancelled);
    // The question names the number of categories to expect. After the answer No, the path still
    // has no level.
    EXPECT_THAT(model.host.textOf(MessageId::ManyDateCategoriesPossible), testing::HasSubstr("4710"));
    EXPECT_FALSE(DrillFirstLevel(path));
    // A lunar quarter between calendar levels is refused even when the user agrees to the number
    // of categories.
    pattern.functions[QuarterSlot] = LunarQuarter;
    model.host.answer(MessageId::ManyDateCategoriesPossible, {Answer::Yes});
    EXPECT_EQ(DimensionDateLevels(time, column, 19900101, 19991231, pattern, path, true),
              MessageId::DateLevelsNotAllowed);
}

TEST_F(TimeDimensionTest, DrillPathsMeetAtTheirDays) {
    const Ref<Dimension> time = make({Year, Month, Day}, 20240101, 20240630);
    model.host.answer(MessageId::SourceValuesMayRepeat, {Answer::No});
    // The second path shares the Day level with the first one, so both lead down to the same day
    // categories.
    const Ref<Category> fiscal = DrillCreate(0, time->root, level(time, "Day"));
    ASSERT_TRUE(fiscal);
    ASSERT_EQ(DrillDateOk(fiscal, {.yearStart = 20240401}), MessageId::None);
    const Ref<Level> years = LevelCreateBeforeInDrill(0, fiscal, level(time, "Day"));
    ASSERT_TRUE(years);
    const Ref<Association> source = AssociationCreate(0, years, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(source, "Date");
    LevelSettings settings = levelSettings(years);
    settings.name = "Fiscal Year";
    // The new level gets the function Year, and the path's own year start turns that into fiscal
    // years. Without generation set to All and another run, the path would have no years to hang
    // the days below.
    settings.dateFunction = Year;
    settings.dateGeneration = DateGeneration::All;
    ASSERT_EQ(LevelOk(years, settings), MessageId::None);
    ASSERT_EQ(DimensionGenerateDates(time, 20240101, 20240630), MessageId::None);
    // Each day hangs once below each path.
    std::vector<std::string> days;
    for (Ref<CategoryLink> year; (year = ParentNextKidRef(fiscal, year));)
        days.push_back(CategoryGetLabel(year->child) + ' ' + codes(year->child).front() + ".." +
                       codes(year->child).back());
    // A fiscal year is named after the calendar year it ends in: 31 March 2024 still belongs to
    // 2024, 1 April opens 2025. The first one is cut short by the start of the range.
    EXPECT_THAT(days, ElementsAre("2024 20240101..20240331", "2025 20240401..20240630"));
    // January to June 2024 have 31 + 29 + 31 + 30 + 31 + 30 = 182 days, so a day that hangs below
    // two paths is counted once.
    EXPECT_EQ(LevelCategoryCount(level(time, "Day")), 182u);

    // Relative times follow the calendar of their own path.
    const Ref<Category> special = SpecialCreate(0, time->root);
    SpecialSettings toDate = specialSettings(special);
    toDate.time = {
        .aggregate = TimeAggregate::ToDate, .targetLevel = "Day", .toDateLevel = "Fiscal Year", .drillPath = fiscal};
    ASSERT_EQ(SpecialOk(special, toDate), MessageId::None);
    becomes(time, "20240402");
    // On 2 April the calendar year has run for 31 + 29 + 31 + 2 = 93 days, but the fiscal year,
    // which this special follows through its drill path, for two.
    EXPECT_EQ(members(time, "YTD"), "20240101..20240402: 93");
    EXPECT_THAT(codes(special), ElementsAre("20240401", "20240402"));
}

TEST_F(TimeDimensionTest, LunarYearsHaveWholeWeeks) {
    // The second year would end four days before its date: it gets a 53rd week.
    make({LunarYear, LunarQuarter, LunarMonth445, Week}, 20240128, 20260131,
         {.yearStart = 20230129, .extraWeek = ExtraWeek::FourOrMore, .weekStart = 0, .lunar = true});
    // The first year ends three days before 29 January, fewer than the four that call for another
    // week. The second would end on 25 January 2026, four days before, and so runs on to the 31st.
    ASSERT_THAT(codes(path), ElementsAre("20240128", "20250126"));
    std::vector<std::size_t> weeks;
    for (Ref<CategoryLink> year; (year = ParentNextKidRef(path, year));)
        for (Ref<CategoryLink> quarter; (quarter = ParentNextKidRef(year->child, quarter));)
            for (Ref<CategoryLink> month; (month = ParentNextKidRef(quarter->child, month));)
                weeks.push_back(codes(month->child).size());
    // Twelve months for each of two years. The first adds up to 4 * 13 = 52 weeks; in the second
    // the last quarter is 4, 5, 5 and brings it to 53.
    EXPECT_THAT(weeks, ElementsAre(4, 4, 5, 4, 4, 5, 4, 4, 5, 4, 4, 5, 4, 4, 5, 4, 4, 5, 4, 4, 5, 4, 5, 5));
}

TEST_F(TimeDimensionTest, RelativeTimesFollowTheCurrentPeriod) {
    const Ref<Dimension> time = make({Year, Month, Day}, 20220101, 20240331);
    // The specials are generated along with the levels but stay empty until there is a current
    // period.
    for (const char* special : {"Current Day", "Yesterday", "MTD", "Prior MTD", "YTD", "Prior YTD"})
        EXPECT_EQ(members(time, special), "none") << special;

    becomes(time, "20240105");
    EXPECT_EQ(members(time, "Current Day"), "20240105");
    EXPECT_EQ(members(time, "Yesterday"), "20240104");
    EXPECT_EQ(members(time, "MTD"), "20240101..20240105: 5");
    EXPECT_EQ(members(time, "Prior MTD"), "20231201..20231205: 5");
    EXPECT_EQ(members(time, "YTD"), "20240101..20240105: 5");
    EXPECT_EQ(members(time, "Prior YTD"), "20230101..20230105: 5");
    // The group starts with the year before the current one, though the dimension goes back to
    // 2022. Only the start of the text is compared, as it goes on with the remaining days.
    EXPECT_EQ(treeOf(category(time, "YTD Grouped")).substr(0, 26), "2023 To-Date(2023/01/01 20");

    // Over the end of the year, and on a day that other months and years don't have.
    becomes(time, "20240101");
    EXPECT_EQ(members(time, "Yesterday"), "20231231");
    becomes(time, "20240229");
    // 2023 has no 29 February, so the total ends on the 28th: 31 + 28 = 59 days.
    EXPECT_EQ(members(time, "Prior YTD"), "20230101..20230228: 59");
    becomes(time, "20240331");
    // 31 March is cut to 29 February in the same way, which gives the whole month.
    EXPECT_EQ(members(time, "Prior MTD"), "20240201..20240229: 29");

    // Gaps: a to-date total ends at the last day that there is, a single day has nothing.
    for (const char* gone : {"20240215", "20240214"}) ASSERT_EQ(CategoryDelete(category(time, gone)), MessageId::None);
    becomes(time, "20240315");
    EXPECT_EQ(members(time, "Prior MTD"), "20240201..20240213: 13");
    EXPECT_EQ(members(time, "Yesterday"), "20240314");

    // A longer period means its last day, or the last one with data.
    becomes(time, "202402");
    EXPECT_EQ(members(time, "Current Day"), "20240229");
    markUsed(category(time, "20240220"));
    // Marking a category as used doesn't itself move the relative times here; this call works them
    // out again for the same current period.
    ASSERT_EQ(DimensionSetRelativeTimes(time), MessageId::None);
    EXPECT_EQ(members(time, "Current Day"), "20240220");

    // Before the first period there is nothing.
    becomes(time, "20220101");
    // On the first day of the range there is neither a day before nor a year before, and the
    // specials are emptied instead of keeping their former members.
    EXPECT_EQ(members(time, "Yesterday"), "none");
    EXPECT_EQ(members(time, "Prior YTD"), "none");
}

TEST_F(TimeDimensionTest, RelativeTimesFollowPeriodsThatComeAndGo) {
    const Ref<Dimension> time = make({Year, Month}, 20230101, 20240331);
    becomes(time, "202403");
    EXPECT_EQ(members(time, "Last Month"), "202402");
    ASSERT_EQ(CategoryDelete(category(time, "202402")), MessageId::None);
    // The deletion alone brings the specials up to date, without setting the current period again.
    // The step back now passes over the gap to January.
    EXPECT_EQ(members(time, "Last Month"), "202401");
    EXPECT_EQ(members(time, "YTD"), "202401..202403: 2");
    // A new period counts when its date is typed.
    const Ref<Category> february = CategoryCreate({.code = "February", .parent = category(time, "2024")});
    ASSERT_TRUE(february);
    // The new category has no source value yet, so it has no date and is left out, although it
    // hangs in the right year.
    EXPECT_EQ(members(time, "YTD"), "202401..202403: 2");
    CategorySettings settings = categorySettings(february);
    settings.sourceValue = "202402";
    ASSERT_EQ(CategoryOk(february, settings), MessageId::None);
    EXPECT_EQ(members(time, "Last Month"), "February");
    // With its date typed, February counts between January and March whatever its code; three
    // members now lie between the same ends.
    EXPECT_EQ(members(time, "YTD"), "202401..202403: 3");
}

TEST_F(TimeDimensionTest, RelativeTimesEndWithTheirLevel) {
    const Ref<Dimension> time = make({Year, Month, Day}, 20230101, 20240331);
    becomes(time, "20240205");
    ASSERT_EQ(members(time, "MTD"), "20240201..20240205: 5");
    ASSERT_EQ(LevelDelete(level(time, "Month")), MessageId::None);
    ASSERT_EQ(DimensionGenerateDates(time, 20230101, 20240331), MessageId::None);
    becomes(time, "20240205");
    // The specials themselves are still there without the Month level, but have nothing to show.
    // The year to date doesn't need months and has 31 + 5 = 36 days.
    for (const char* special : {"MTD", "Prior MTD", "MTD Grouped"})
        EXPECT_EQ(members(time, special), "none") << special;
    EXPECT_EQ(members(time, "YTD"), "20240101..20240205: 36");
}

TEST_F(TimeDimensionTest, RunningTotalsCountWorkDays) {
    // Clears the first and last bit, which takes Saturday and Sunday out. It has to come before
    // make().
    workDays = 0b0111110;
    const Ref<Dimension> time = make({Month, Day}, 20240201, 20240430);
    EXPECT_TRUE(CategorySuppressed(category(time, "20240302")));
    const Ref<Category> special = SpecialCreate(0, time->root);
    SpecialSettings settings = specialSettings(special);
    settings.code = "Last 3";
    settings.time = {.aggregate = TimeAggregate::Running, .runningPeriods = 3, .targetLevel = "Day"};
    ASSERT_EQ(SpecialOk(special, settings), MessageId::None);
    becomes(time, "20240304");
    // 4 March 2024 is a Monday: the 2nd and 3rd are passed over without being counted, so three
    // periods reach back to Thursday, 29 February.
    EXPECT_THAT(codes(special), ElementsAre("20240229", "20240301", "20240304"));

    // A group has one child for each context, which stays as long as it fits.
    settings.time = {.aggregate = TimeAggregate::RunningGroup,
                     .runningPeriods = 2,
                     .contextOffset = -1,
                     .targetLevel = "Day",
                     .contextLevel = "Month"};
    ASSERT_EQ(SpecialOk(special, settings), MessageId::None);
    // One month before 4 March is 4 February, a Sunday. As the end of the total it counts although
    // it is off; the second period is then the Friday before.
    EXPECT_EQ(treeOf(special), "2024/Feb(2024/02/02 2024/02/04) 2024/Mar(2024/03/01 2024/03/04)");
    const Ref<Category> before = ParentGetKidByIndex(special, 0);
    becomes(time, "20240410");
    EXPECT_EQ(treeOf(special), "2024/Mar(2024/03/08 2024/03/10) 2024/Apr(2024/04/09 2024/04/10)");
    // The first child is the same object as before, although its label went from February to
    // March: groups reuse their children when the period moves on.
    EXPECT_EQ(ParentGetKidByIndex(special, 0), before);

    edit(session().application).serverStamp = 1;
    const Ref<Update> last = modelUpdates.last(session().application);
    ASSERT_EQ(DimensionSetRelativeTimes(time), MessageId::None);
    // Working the relative times out again without a change must leave no update behind, so the
    // last one in the list is still the same.
    EXPECT_EQ(modelUpdates.last(session().application), last);
}

TEST_F(TimeDimensionTest, ASavedModelGoesOnFromItsCurrentPeriod) {
    becomes(make({Year, Month, Day}, 20230101, 20240331), "20240105");
    // The id is kept and not the reference, since closing the model ends the objects that
    // references point to. The dimension is looked up again by name after opening.
    const ObjectId group = ParentGetKidByIndex(category(DimensionFindByName("Time"), "YTD Grouped"), 0)->id;
    const std::string file = model.file("time.lmi");
    ASSERT_EQ(SaveDocument(file), MessageId::None);
    CloseModelIL();
    ASSERT_EQ(ModelFileOpenIL(file), MessageId::None);
    const Ref<Dimension> time = DimensionFindByName("Time");
    EXPECT_EQ(members(time, "YTD"), "20240101..20240105: 5");
    becomes(time, "20240106");
    EXPECT_EQ(members(time, "YTD"), "20240101..20240106: 6");
    // The group's child was recognised after loading and reused when the day moved on, so its id
    // survives both the file and the new period.
    EXPECT_EQ(ParentGetKidByIndex(category(time, "YTD Grouped"), 0)->id, group);
}

// Seasons of different lengths, with 3, 2 and 4 races, make it visible what happens when a
// position has no counterpart in the season before.
TEST_F(TimeDimensionTest, WithoutDatesTheOrderOfTheTreeCounts) {
    const Ref<Dimension> seasons = makeDimension("Seasons", {"Season", "Race"});
    path = RootPrimaryDrill(seasons->root);
    for (const auto& [season, races] :
         std::initializer_list<std::pair<const char*, int>>{{"A", 3}, {"B", 2}, {"C", 4}}) {
        const Ref<Category> parent = makeCategory({path, level(seasons, "Season")}, season, season);
        for (int race = 1; race <= races; ++race) {
            const std::string code = season + std::to_string(race);
            makeCategory({parent, level(seasons, "Race")}, code, code);
        }
    }
    bool completed = false;
    const Ref<Category> special = SpecialCreate(0, seasons->root);
    SpecialSettings settings = specialSettings(special);
    settings.code = "Prior";
    // The levels have no date functions here, so the test gives the ranks that say which period is
    // the longer one.
    LevelSetTimeRank(level(seasons, "Season"), 10);
    LevelSetTimeRank(level(seasons, "Race"), 20);
    settings.time = {.aggregate = TimeAggregate::ToDate,
                     .contextOffset = -1,
                     .targetLevel = "Race",
                     .toDateLevel = "Season",
                     .contextLevel = "Season"};
    ASSERT_EQ(SpecialOk(special, settings), MessageId::None);
    becomes(seasons, "B2");
    // B2 is the second race of its season, so the total runs up to the second race of season A.
    EXPECT_THAT(codes(special), ElementsAre("A1", "A2"));
    becomes(seasons, "C4");  // the season before had only two
    EXPECT_THAT(codes(special), ElementsAre("B1", "B2"));
    becomes(seasons, "A1");
    // Season A is the first one, so nothing comes before it and the members of the last period are
    // removed.
    EXPECT_THAT(codes(special), testing::IsEmpty());

    ASSERT_EQ(DimensionGenerateTimeSpecials(seasons, path, {}, completed), MessageId::None);
    EXPECT_TRUE(completed);
    // The generated special takes its name from the level and is filled at once from the period
    // that is still current, A1.
    EXPECT_EQ(members(seasons, "Current Race"), "A1");
}

}  // namespace
}  // namespace engine
