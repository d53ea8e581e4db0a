// Subsets on a report find their categories anew whenever it is opened, and say why when they can't.
#include "client/cube/customsubset.h"
#include "client/queries/queries.h"
#include "client/report/tests/reportfixture.h"

namespace report {
namespace {

using grid::AxisId;
using testing::HasSubstr;

// The report is saved with two subsets and opened on a cube built again, so both must be found by
// what defines them, since the ids differ by then. The last part spoils one of the two queries and
// expects the other subset to stay.
TEST_F(ReportTest, SubsetsAreFilledAnewOrSayWhyNot) {
    auto report = open(build(), {.mode = grid::Mode::Reporter});
    const int years = *report->queries().add(queries::FindQuery{.text = "Y?", .wildcards = true});
    EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor&) {
        return report->grid().sets().insert({AxisId::Rows, -1, 0}, years, grid::Insert::After);
    }));
    cube::CustomSubset picked{.method = cube::CustomSubset::PickList, .name = "Picked", .dimension = "Products"};
    picked.included = {{"Products", "Tea"}, {"Products", "Bread"}};
    picked.create(report->cube());
    // The copy is taken after create, so the report's list has whatever create stored in the
    // subset.
    report->grid().customSubsets().push_back(picked);
    EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
        return edit.insert({AxisId::Columns, -1, 0}, {&picked.category, 1}, grid::Insert::After);
    }));
    const std::string shown = text(*report);
    // Picked sums Tea and Bread: 5 and 50 make 55, which is the 11 and 44 that the next test shows
    // for them over both years.
    EXPECT_THAT(shown, HasSubstr("Picked|Y1 5|Y2 50|"));
    for (const char* name : {"shop.qmx", "shop.qmr"}) report->save(file(name));
    report.reset();

    build();  // with other ids
    for (const char* name : {"shop.qmx", "shop.qmr"}) EXPECT_EQ(text(*open(file(name))), shown) << name;
    EXPECT_THAT(user.messages(), testing::IsEmpty());

    std::string damaged = *platform::readFile(file("shop.qmx"));
    constexpr std::size_t tooMuch = 100'000;
    // The inner search finds the query that starts with Y, the outer one the question mark that
    // ends it. The query becomes Y with 100,001 question marks. If either search failed, insert
    // would throw, so the test can't go on with an undamaged file.
    damaged.insert(damaged.find("?\"", damaged.find("QueryString=\"Y")), tooMuch, '?');
    write("damaged.qmx", damaged);
    EXPECT_THAT(text(*open(file("damaged.qmx"))), HasSubstr("Picked|"));
    // No message had come before this opening, so the one counted here is about the damaged query.
    // The check ends the test if there is none, as the next line reads the first.
    ASSERT_EQ(user.messages().size(), 1);
    EXPECT_THAT(user.messages()[0], HasSubstr("can't be shown: "));
}

// Ale is put on the rows first, then a query that finds Tea and Bread. Sorting by value sets Ale
// between these two, so the subset is no longer in one piece.
TEST_F(ReportTest, SubsetsKeepTheOrderThatPartedThem) {
    const auto report = open(build(), {.mode = grid::Mode::Reporter});
    const cube::Dimension products = report->cube().dimension("Products");
    const QmdsId years = report->cube().dimension("Years").root().id(), ale = report->cube().find(products, "Ale").id();
    for (const auto& [axis, category] : {std::pair{AxisId::Columns, &years}, {AxisId::Rows, &ale}})
        EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            return edit.insert({axis, -1, 0}, {category, 1}, grid::Insert::After);
        }));
    const int key = *report->queries().add(queries::FindQuery{.text = "ea"});
    EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor&) {
        return report->grid().sets().insert({AxisId::Rows, 0, 0}, key, grid::Insert::After);
    }));
    EXPECT_TRUE(change(*report, grid::UndoText::Sort, [&](grid::Editor& edit) {
        const grid::Axis& columns = report->grid().axis(AxisId::Columns);
        return edit.sort(AxisId::Rows, {.by = grid::SortBy::Value, .decider = columns.expression(columns.at(0, 0))});
    }));
    const std::string sorted = " Ever|Tea 11|Ale 22|Bread 44|";
    EXPECT_EQ(text(*report), sorted);
    // Running the query again finds the same members, and they must keep their places on both
    // sides of Ale rather than come together.
    EXPECT_TRUE(
        change(*report, grid::UndoText::AddSubset, [&](grid::Editor&) { return report->grid().sets().rerun(key); }));
    EXPECT_EQ(text(*report), sorted);
    for (const char* name : {"parted.qmx", "parted.qmr"}) {
        report->save(file(name));
        const auto again = open(file(name));
        EXPECT_EQ(text(*again), sorted) << name;
        // The key comes from the first report, so this also needs the files to keep query keys.
        // Both members go although they stand apart, and Ale stays as it was added by itself.
        EXPECT_TRUE(
            change(*again, grid::UndoText::AddSubset, [&](grid::Editor&) { return again->grid().sets().remove(key); }));
        EXPECT_EQ(text(*again), " Ever|Ale 22|") << name;
    }
}

TEST_F(ReportTest, CategoriesTakeThePlaceOfAnEmptySubset) {
    const auto report = open(build(), {.mode = grid::Mode::Reporter});
    const QmdsId tea = report->cube().find(report->cube().dimension("Products"), "Tea").id();
    // Tea has nothing below it here, so the query finds no category. Inserting it must succeed all
    // the same.
    const int none = *report->queries().add(queries::ParentageQuery{tea});
    EXPECT_TRUE(change(*report, grid::UndoText::AddSubset, [&](grid::Editor&) {
        return report->grid().sets().insert({AxisId::Rows, -1, 0}, none, grid::Insert::After);
    }));
    EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
        return edit.insert({AxisId::Rows, 0, 0}, {&tea, 1}, grid::Insert::InsideHere);
    }));
    EXPECT_EQ(report->grid().axis(AxisId::Rows).fullLabel(0), "Tea");
    // Tea came in as a category of its own and didn't join the subset: no subset of this query is
    // left on the grid.
    EXPECT_THAT(report->grid().sets().of(none), testing::IsEmpty());
}

TEST_F(ReportTest, SubsetsThatACubeCannotShowStayInTheReport) {
    auto report = open(build());
    cube::CustomSubset subset{.method = cube::CustomSubset::ByName, .name = "Teas", .dimension = "Products"};
    subset.byName = {{"T", cube::NameSearch::Contains, {{"Products", "Tea"}, cube::SearchPlace::Lowest}}};
    subset.create(report->cube());
    // The subset is in the report's list but on no axis, so only the list can carry it through the
    // files.
    report->grid().customSubsets().push_back(subset);
    report->save(file("teas.qmx"));
    report.reset();

    build({"Tea"});
    // Saving over the same file is the step that could lose the subset, since it was opened on a
    // cube without the Tea that the subset searches below.
    open(file("teas.qmx"))->save(file("teas.qmx"));
    const auto said = user.messages();
    EXPECT_THAT(said, testing::Contains(HasSubstr("The subset \"Teas\" can't be shown: ")));
    // A message may say that the subset can't be shown, but none may call it lost, because the
    // file still has it. The last lines prove that with Tea back in the cube.
    EXPECT_THAT(said, testing::Each(testing::Not(testing::AllOf(HasSubstr("Teas"), HasSubstr("this is lost")))));
    build();
    EXPECT_THAT(open(file("teas.qmx"))->grid().customSubsets(), testing::SizeIs(1));
}

}  // namespace
}  // namespace report
