/*
 * Builds small cubes, puts queries over them into a collection, runs these and compares the codes
 * found, their order and the names given to the queries. A test opens a cube first, because
 * category ids and the query collection belong to the cube that is open. The later tests fill a
 * report with one query of each kind, carry it through XML, a binary archive or a copied text, and
 * expect the same results in a cube whose ids differ. They also cover cubes that have lost
 * categories, and files with random damage.
 */
#include "client/queries/queries.h"

#include <sys/wait.h>
#include <unistd.h>

#include <random>

#include "client/queries/subsetchoices.h"
#include "client/queries/tests/queriesfixture.h"
#include "client/support/archive.h"
#include "client/support/region.h"
#include "client/support/xml.h"
#include "platform/threads/tests/quietfork.h"

namespace queries {
namespace {

using support::Match;
using support::NameKind;
using testing::ElementsAre;
using testing::HasSubstr;
using Mode = ValueFilter::Mode;
using Operator = ValueFilter::Operator;

// Two drill paths over the same items: lines, and seasons.
TreeCube shop() {
    // Tea lies below both Drinks and Winter, so the tests can tell the main path from the one
    // through Seasons. Ale and Cola are on the main path only.
    TreeCube cube{{{"Products",
                    {"Line", "Season", "Item"},
                    {{.code = "All"},
                     {.code = "Seasons", .parents = {"All"}, .isBeside = true},
                     {.code = "Winter", .level = "Season", .parents = {"Seasons"}},
                     {.code = "Drinks", .level = "Line", .parents = {"All"}},
                     {.code = "Bread", .level = "Line", .parents = {"All"}},
                     {.code = "Tea", .level = "Item", .parents = {"Drinks", "Winter"}, .shortName = "T1"},
                     {.code = "Ale", .level = "Item", .parents = {"Drinks"}, .shortName = "A1"},
                     {.code = "Cola", .level = "Item", .parents = {"Drinks"}, .shortName = "C1"},
                     {.code = "Rye", .level = "Item", .parents = {"Bread", "Winter"}, .description = "dark"}}},
                   {"Years",
                    {"Year"},
                    {{.code = "Ever"},
                     {.code = "2024", .level = "Year", .parents = {"Ever"}},
                     {.code = "2025", .level = "Year", .parents = {"Ever"}}}}}};
    // In 2024 Tea leads with 5, but its -9 in 2025 would bring a sum over both years down to -4,
    // behind Ale's 3. Results therefore show whether the year was heeded. Rye has a row without a
    // value, which is not the same as 0.
    cube.rows = {{{"Tea", "2024"}, {5}},
                 {{"Ale", "2024"}, {3}},
                 {{"Cola", "2024"}, {-2}},
                 {{"Rye", "2024"}, {std::nullopt}},
                 {{"Tea", "2025"}, {-9}}};
    return cube;
}

TEST_F(QueriesTest, AreDescribedAndNumbered) {
    open(shop());
    const QmdsId drinks = id("Products/Drinks"), all = id("Products/All");
    // The scope decides the end of the name: the top category gives the dimension's name, a lower
    // one its own, and no scope gives all dimensions. The text "%s" must come out as it stands.
    const std::pair<Definition, const char*> cases[] = {
        {FindQuery{.text = "abc"}, R"(Contains "abc" (Long name in All dimensions))"},
        {FindQuery{.text = "%s", .match = Match::AtEnd, .name = NameKind::Short, .scope = all},
         R"(Ends with "%s" (Short name in "Products"))"},
        {FindQuery{
             .text = "a", .match = Match::AtStart, .matchCase = true, .name = NameKind::Description, .scope = drinks},
         R"(Match case begins with "a" (Description in "Drinks"))"},
        {FindQuery{.text = "a", .match = Match::AtEnd, .wholeName = true, .matchCase = true, .wildcards = true},
         R"(Match case, wildcards, whole category "a" (Long name in All dimensions))"},
        {ParentageQuery{drinks, Reach::Lowest}, "Lowest level children of (Drinks)"},
        {ParentageQuery{drinks, Reach::NextLevel}, "Next level children of (Drinks)"},
        {ParentageQuery{drinks, Reach::NextTwoLevels}, "Next two levels' children of (Drinks)"},
        {AdvancedSubset{.dimension = all}, "Subset 1"},
    };
    // The definitions differ from each other, so no alias here needs a number at its end.
    for (const auto& [definition, name] : cases) EXPECT_EQ(queries_->find(*queries_->add(definition))->alias, name);

    // The first case above already took the plain alias for "abc", so these two are the second and
    // third of that name, and the third ends in -2.
    const Key second = *queries_->add(FindQuery{.text = "abc"}), third = *queries_->add(FindQuery{.text = "abc"});
    EXPECT_THAT(queries_->find(third)->alias, testing::EndsWith("(Long name in All dimensions)-2"));
    EXPECT_TRUE(queries_->hasDefaultAlias(third));
    // An alias that was generated follows the definition when it is edited; one that the user
    // gave, as with the second query below, stays.
    queries_->edit(third, FindQuery{.text = "x"});
    EXPECT_THAT(queries_->find(third)->alias, HasSubstr("\"x\""));
    queries_->rename(second, "Our brands");
    queries_->edit(second, FindQuery{.text = "y"});
    EXPECT_EQ(queries_->find(second)->alias, "Our brands");
    // A given alias has to be unique too: the name is taken by the second query, so this one gets
    // -1.
    queries_->rename(third, "Our brands");
    EXPECT_EQ(queries_->find(third)->alias, "Our brands-1");
    // Subsets have a count of their own. Many queries were added since "Subset 1", yet this is
    // number 2.
    EXPECT_EQ(queries_->find(*queries_->add(AdvancedSubset{.dimension = all}))->alias, "Subset 2");
}

// One chain with a category on each level makes the reach countable: from All it takes in Line and
// Brand but not Item. Tea has only one level below it, so the second is simply absent.
TEST_F(QueriesTest, FindTheNextLevelsBelowAnyCategory) {
    open({{{"Products",
            {"Line", "Brand", "Item", "Size"},
            {{.code = "All"},
             {.code = "Drinks", .level = "Line", .parents = {"All"}},
             {.code = "Earl", .level = "Brand", .parents = {"Drinks"}},
             {.code = "Tea", .level = "Item", .parents = {"Earl"}},
             {.code = "Large", .level = "Size", .parents = {"Tea"}}}}}});
    const struct {
        const char* category;
        std::vector<std::string> found;
    } cases[] = {
        {"All", {"Drinks", "Earl"}}, {"Drinks", {"Earl", "Tea"}}, {"Earl", {"Tea", "Large"}}, {"Tea", {"Large"}}};
    for (const auto& [category, found] : cases)
        EXPECT_EQ(run(ParentageQuery{id(std::string("Products/") + category), Reach::NextTwoLevels}), found)
            << category;
}

TEST_F(QueriesTest, TellWhereChosenCategoriesOfASubsetLie) {
    open(shop());
    const QmdsId all = id("Products/All"), seasons = id("Products/Seasons"), drinks = id("Products/Drinks"),
                 tea = id("Products/Tea"), winter = id("Products/Winter");
    // A choice is a category together with the drill path it was chosen on, where 0 stands for the
    // main path. Drinks is chosen there, but Tea only under Seasons.
    AdvancedSubset subset{.dimension = all, .levels = {id("Products:Item")}, .included = {{drinks, 0}, {tea, seasons}}};
    using enum Chosen;
    // Tea on the main path has the chosen Drinks above it.
    EXPECT_TRUE(isBelowChosen(subset, Included, {tea, 0}, *cube_));
    EXPECT_FALSE(isBelowChosen(subset, Included, {drinks, 0}, *cube_)) << "itself";
    // On the Seasons path Tea lies below Winter and Seasons, and neither is chosen. Its own choice
    // doesn't count as being below one.
    EXPECT_FALSE(isBelowChosen(subset, Included, {tea, seasons}, *cube_)) << "chosen on the other drill path";
    EXPECT_FALSE(isBelowChosen(subset, Excluded, {tea, 0}, *cube_));
    EXPECT_TRUE(hasChosenBelow(subset, Included, {all, 0}, *cube_));
    // Winter has the chosen Tea below it on the same path. Drinks, further down, has Tea as a
    // child as well, but that choice belongs to Seasons and so doesn't count.
    EXPECT_TRUE(hasChosenBelow(subset, Included, {winter, seasons}, *cube_));
    EXPECT_FALSE(hasChosenBelow(subset, Included, {drinks, 0}, *cube_));
    // Tea is still chosen below Winter, but it is an Item, and the subset now goes no deeper than
    // Season.
    subset.levels = {id("Products:Season")};
    EXPECT_FALSE(hasChosenBelow(subset, Included, {winter, seasons}, *cube_)) << "deeper than the levels";
}

TEST_F(QueriesTest, FindThePartsOfASubsetByName) {
    open(shop());
    const QmdsId all = id("Products/All");
    const Key years = *queries_->add(FindQuery{.text = "2", .scope = id("Years/Ever")});
    const Key drinks = *queries_->add(FindQuery{.text = "a", .scope = id("Products/Drinks")});
    // The order matters: the query over the years comes first and gets "Mine" itself, while the
    // one over the drinks gets a numbered alias. That is why its alias is looked up below and not
    // spelled out.
    for (const Key key : {years, drinks}) queries_->rename(key, "Mine");
    AdvancedSubset subset{.dimension = all};
    EXPECT_FALSE(addFindQuery(subset, "Mine", *queries_)) << "it looks through the years";
    EXPECT_TRUE(addFindQuery(subset, queries_->find(drinks)->alias, *queries_));
    EXPECT_THAT(subset.findQueries, ElementsAre(drinks));

    // Winter is a category on the other path, not the head of one, so it is refused. Seasons is
    // accepted in lower case.
    EXPECT_FALSE(setDrillPath(subset, "Winter", *cube_));
    EXPECT_TRUE(setDrillPath(subset, "seasons", *cube_));
    EXPECT_EQ(subset.drillPath.id, id("Products/Seasons"));
    // Once levels are chosen, the next call still succeeds but leaves the path where it was.
    subset.levels = {id("Products:Item"), id("Products:Season")};
    EXPECT_TRUE(setDrillPath(subset, "", *cube_));
    EXPECT_EQ(subset.drillPath.id, id("Products/Seasons")) << "levels are chosen";

    // The 1 is Rye's position after Tea, which has 0; both are children of Winter. Case is
    // ignored, but the name must be whole, so "Te" finds nothing.
    EXPECT_THAT(findNamed(subset, "RYE", *cube_), ElementsAre(NamedCategory{id("Products/Rye"), 1})) << "behind tea";
    EXPECT_THAT(findNamed(subset, "Te", *cube_), ElementsAre());
    EXPECT_TRUE(hasCategoryNamed("rye", *cube_));
    EXPECT_FALSE(hasCategoryNamed("ry", *cube_));
}

TEST_F(QueriesTest, HavePlacesFor256) {
    open(shop());
    // Keys are handed out from 0 to 255 in the order of adding, and a full collection answers with
    // no key instead of throwing.
    for (int i = 0; i < 256; ++i) EXPECT_EQ(queries_->add(FindQuery{.text = std::to_string(i)}), i);
    EXPECT_EQ(queries_->add(FindQuery{.text = "more"}), std::nullopt);
    EXPECT_TRUE(queries_->remove(37));
    // The place freed by the removal is the only one left, so the subset must get key 37. It
    // refers to query 5, which can't be removed while the subset exists.
    EXPECT_EQ(queries_->add(AdvancedSubset{.dimension = id("Products/All"), .findQueries = {5}}), 37);
    EXPECT_FALSE(queries_->remove(5)) << "a subset uses it";
    // The operands run from left to right: the subset has to go first, and only then is query 5
    // free to go.
    EXPECT_TRUE(queries_->remove(37) && queries_->remove(5));
}

TEST_F(QueriesTest, RestrictByValue) {
    open(shop());
    const QmdsId all = id("Products/All"), revenue = id("Revenue"), year = id("Years/2024");
    // The German region writes a decimal comma, hence "-2,5" in the text for Between.
    const support::Region region = *support::Region::find("de-DE");
    // The values of 2024 add up to 6, and 80 percent of that is 4.8, which Tea reaches alone with
    // 5. From the bottom, -2 and 3 come to 1, so Tea is needed as well for 100 percent. Both ends
    // of Between belong to the range: Ale is exactly 3. Rye, without a value, passes only when the
    // filter is unset.
    const struct {
        Mode mode;
        Operator comparison;
        int count;
        double bound, second;
        const char* text;
        Codes found;  // of Tea 5, Ale 3, Cola -2 and Rye, which has no value
    } cases[] = {
        {Mode::Count, Operator::Largest, 2, 0, 0, "2 largest values of Revenue", {"Tea", "Ale"}},
        {Mode::Count, Operator::Smallest, 1, 0, 0, "1 smallest values of Revenue", {"Cola"}},
        {Mode::Percent, Operator::Largest, 80, 0, 0, "Top 80 percent of Revenue", {"Tea"}},
        {Mode::Percent, Operator::Smallest, 100, 0, 0, "Bottom 100 percent of Revenue", {"Cola", "Ale", "Tea"}},
        {Mode::Comparison, Operator::Above, 0, 3, 0, "Revenue greater than 3", {"Tea"}},
        {Mode::Comparison, Operator::AtLeast, 0, 3, 0, "Revenue greater or equal to 3", {"Tea", "Ale"}},
        {Mode::Comparison, Operator::Below, 0, 3, 0, "Revenue less than 3", {"Cola"}},
        {Mode::Comparison, Operator::AtMost, 0, 3, 0, "Revenue less or equal to 3", {"Ale", "Cola"}},
        {Mode::Comparison, Operator::Equal, 0, -2, 0, "Revenue equal to -2", {"Cola"}},
        {Mode::Comparison, Operator::Between, 0, -2.5, 3, "Revenue between -2,5 and 3", {"Ale", "Cola"}},
        {Mode::Unset, Operator::Unset, 0, 0, 0, "ValueFilterNameError", {"Tea", "Ale", "Cola", "Rye"}},
    };
    // Only items take part; lines and seasons would otherwise compete with them for the largest
    // values.
    AdvancedSubset items{.dimension = all, .levels = {id("Products:Item")}};
    for (const auto& [mode, comparison, count, bound, second, text, found] : cases) {
        const ValueFilter filter{.dimension = all,
                                 .measure = revenue,
                                 .mode = mode,
                                 .comparison = comparison,
                                 .count = count,
                                 .bound = bound,
                                 .secondBound = second,
                                 .basedOn = {year}};
        EXPECT_EQ(describe(filter, *cube_, region), text);
        // The subset refers to the filter by key, so the filter must be in the collection before
        // the subset runs. Each case adds a new one, and only the subset is removed again by
        // run().
        items.valueFilter = queries_->add(filter);
        EXPECT_EQ(run(items), found) << text;
    }
    // A word or sign stands for both the mode and the operator: "largest" means a count, ">=" a
    // comparison.
    EXPECT_EQ(parseOperator("largest"), std::pair(Mode::Count, Operator::Largest));
    EXPECT_EQ(parseOperator(">="), std::pair(Mode::Comparison, Operator::AtLeast));
    EXPECT_EQ(parseOperator(""), std::nullopt);
}

// Which categories of other dimensions the window offers for the values, and what it says of those that are gone.
TEST_F(QueriesTest, TakeValuesForTheDimensionLineAtFirst) {
    open(shop());
    const cube::Dimension products = cube_->dimension("Products");
    // The settings concern the dimensions other than the one given. This cube has two, so a single
    // text is expected, for Years.
    const auto texts = [&](const ValueFilter* filter) {
        Codes texts;
        for (const DimensionSetting& setting : settingsOf(filter, products)) texts.push_back(describe(setting));
        return texts;
    };
    // Without a filter the offer is the top category, here Ever.
    EXPECT_THAT(texts(nullptr), ElementsAre("Ever"));
    ValueFilter filter{.basedOn = {id("Years/2024")}};
    EXPECT_THAT(texts(&filter), ElementsAre("2024"));
    // A category that is gone keeps its code in the text, so the user can see which one the filter
    // was based on.
    filter.basedOn = {CubeObject::missing("Years", "2019")};
    EXPECT_THAT(texts(&filter), ElementsAre("2019 - Not valid"));
    // A filter that exists but has nothing for Years is reported as not valid. It doesn't fall
    // back to Ever as the missing filter did.
    filter.basedOn.clear();
    EXPECT_THAT(texts(&filter), ElementsAre("< New Dimension > - Not valid"));
}

TEST_F(QueriesTest, KeepTheirResultsWhenARunFails) {
    open(shop());
    const QmdsId all = id("Products/All");
    // This filter deliberately has no measure, which makes the subset's run fail further down.
    const int filter =
        queries_->add(ValueFilter{.dimension = all, .mode = Mode::Count, .comparison = Operator::Largest});
    const Key subset = *queries_->add(AdvancedSubset{.dimension = all, .levels = {id("Products:Line")}});
    const Codes lines{"Drinks", "Bread"};
    EXPECT_EQ(codes(queries_->run(subset).ids), lines);

    // The first question whether to stop is answered with yes. The counter then falls to -1, so
    // later runs are not cancelled.
    host_.questions = 0;
    // The cause has to be checked as well as the type, which is why the exception is caught by
    // hand.
    try {
        queries_->run(subset);
        ADD_FAILURE() << "Escape was pressed";
    } catch (const cube::CubeError& error) {
        EXPECT_EQ(error.cause, cube::Cause::Cancelled);
    }
    EXPECT_EQ(codes(queries_->find(subset)->found->ids), lines);

    // This is a copy; the collection learns of the filter only through edit(). The earlier result
    // outlives both the edit and the failed run after it.
    auto definition = std::get<AdvancedSubset>(queries_->find(subset)->definition);
    definition.valueFilter = filter;
    queries_->edit(subset, definition);
    EXPECT_THROW(queries_->run(subset), cube::CubeError) << "the restriction has no measure";
    EXPECT_EQ(codes(queries_->find(subset)->found->ids), lines);

    EXPECT_THAT(run(FindQuery{}), ElementsAre()) << "no text, no question";
}

// ---- Reports

class StoredQueries : public QueriesTest {
  protected:
    // One of each kind, with all settings.
    void fill() {
        // The subset is added last because it holds the keys of the search and the filter. The
        // other queries don't depend on each other.
        const QmdsId all = id("Products/All"), seasons = id("Products/Seasons");
        find = *queries_->add(FindQuery{.text = "e", .matchCase = true, .scope = all, .showsOptions = true});
        // The short names below Drinks are T1, A1 and C1, so "a" without regard to case finds only
        // Ale.
        drinks = *queries_->add(FindQuery{.text = "a", .name = NameKind::Short, .scope = id("Products/Drinks")});
        children = *queries_->add(ParentageQuery{id("Products/Drinks"), Reach::Lowest});
        // The bound plays no part in a count, but it has to survive saving: 0.1 has no exact
        // binary form, so lost digits would show when texts are compared.
        const int best = queries_->add(ValueFilter{.name = "Best",
                                                   .dimension = all,
                                                   .measure = id("Revenue"),
                                                   .mode = Mode::Count,
                                                   .comparison = Operator::Largest,
                                                   .count = 1,
                                                   .bound = 0.1,
                                                   .basedOn = {id("Years/2024")}});
        subset =
            *queries_->add(AdvancedSubset{.dimension = all,
                                          .otherPath = seasons,
                                          .levels = {id("Products:Item"), id("Products:Line")},
                                          .findQueries = {find},
                                          .included = {{id("Products/Drinks"), 0}, {id("Products/Winter"), seasons}},
                                          .excluded = {{id("Products/Cola"), 0}},
                                          .valueFilter = best});
        // These characters have a meaning in XML, so the alias comes back unchanged only if they
        // are escaped.
        queries_->rename(subset, "Warm <drinks> & \"more\"");
    }
    Codes codesOf(Key key) { return codes(queries_->run(key).ids); }
    // Runs the queries anew, so what is compared comes from the cube now open and not from stored
    // results. The filter keeps 1 value, yet two categories remain in the subset, one from each of
    // its two levels.
    void expectAll() {
        EXPECT_THAT(codesOf(find), ElementsAre("Tea", "Ale", "Bread", "Rye", "Seasons", "Winter"));
        EXPECT_THAT(codesOf(drinks), ElementsAre("Ale"));
        EXPECT_THAT(codesOf(children), ElementsAre("Tea", "Ale", "Cola"));
        EXPECT_THAT(codesOf(subset), ElementsAre("Drinks", "Tea"));
        EXPECT_EQ(queries_->find(subset)->alias, "Warm <drinks> & \"more\"");
    }
    // Writing takes its names from the object passed in. The caller has to keep that object or
    // save it, since the bytes are read back together with it.
    std::vector<std::uint8_t> archive(TestNames& names) {
        support::ArchiveWriter archive;
        queries_->write(archive, names);
        return std::move(archive).bytes();
    }
    std::vector<std::string> readArchive(std::span<const std::uint8_t> bytes, TestNames& names) {
        support::ArchiveReader archive(bytes);
        return queries_->read(archive, names);
    }

    // Set by fill() and used again after a file is read, so the tests rely on reading to restore
    // the same keys.
    Key find = 0, drinks = 0, children = 0, subset = 0;
};

TEST_F(StoredQueries, AreFoundAgainInARebuiltCube) {
    open(shop());
    fill();
    expectAll();
    const std::string text = write();
    TestNames names(*cube_);
    const std::vector<std::uint8_t> bytes = archive(names);
    pugi::xml_document pool;
    names.write(pool);

    // The ids now start at 500 and not at 10, so a query that had been stored by bare id would
    // find the wrong category or none.
    open(shop(), 500);
    EXPECT_THAT(read(text), ElementsAre());
    expectAll();
    EXPECT_EQ(write(), text);

    // A fresh collection, so nothing left from reading the XML can help the archive. The names are
    // read from the pool before the archive that needs them.
    queries_.emplace(*cube_);
    TestNames again(*cube_);
    again.read(pool);
    EXPECT_THAT(readArchive(bytes, again), ElementsAre());
    expectAll();
    EXPECT_EQ(write(), text);
    EXPECT_EQ(archive(again), bytes);
}

TEST_F(StoredQueries, NameWhatTheCubeLacksAndKeepTheRest) {
    open(shop());
    fill();
    const std::string text = write();
    TestNames names(*cube_);
    const std::vector<std::uint8_t> bytes = archive(names);
    pugi::xml_document pool;
    names.write(pool);

    TreeCube changed = shop();
    std::erase_if(changed.trees[0].members, [](const auto& member) { return member.code == "Cola"; });
    std::erase_if(changed.trees[1].members, [](const auto& member) { return member.code == "2024"; });
    // Index 3 is Drinks. Cola stood behind it, so erasing Cola didn't move it.
    changed.trees[0].members[3].code = "Beverages";
    // Children refer to their parent by code, so they must follow the new one.
    for (auto& member : changed.trees[0].members)
        if (!member.parents.empty() && member.parents[0] == "Drinks") member.parents[0] = "Beverages";
    // The rows name Cola and 2024, which are no longer in the trees.
    changed.rows.clear();
    open(changed, 500);
    // Drinks counts as gone although Beverages has taken over its children: categories are
    // recognised by their code.
    const auto gone = testing::UnorderedElementsAre("Products/Drinks", "Products/Cola", "Years/2024");
    EXPECT_THAT(read(text), gone);
    EXPECT_THAT(codesOf(find), ElementsAre("Tea", "Ale", "Bread", "Rye", "Seasons", "Winter"));
    EXPECT_FALSE(queries_->isComplete(drinks) || queries_->isComplete(children));
    EXPECT_THAT(codesOf(drinks), ElementsAre()) << "nothing is searched in place of what is gone";
    EXPECT_EQ(queries_->find(children)->name, "Lowest level children of (Drinks)");
    // A subset can do without one of its choices, so Drinks is dropped and Winter stays.
    const auto& left = std::get<AdvancedSubset>(queries_->find(subset)->definition);
    EXPECT_THAT(left.included, ElementsAre(AdvancedSubset::Choice{id("Products/Winter"), id("Products/Seasons")}));
    EXPECT_THROW(queries_->run(subset), cube::CubeError) << "its values were those of a year that is gone";
    EXPECT_THAT(write(), HasSubstr("Drinks")) << "what can't do without it names it still";

    // The archive treats the loss differently from the XML: queries that depend wholly on Drinks
    // are left out, not kept as incomplete. The subset stays in both.
    TestNames again(*cube_);
    again.read(pool);
    EXPECT_THAT(readArchive(bytes, again), gone);
    EXPECT_EQ(queries_->find(drinks), nullptr);
    EXPECT_EQ(queries_->find(children), nullptr);
    EXPECT_NE(queries_->find(subset), nullptr);
}

// A report of its own, with a data server that starts with it.
struct Report : StoredQueries {
    // Google Test declares this pure virtual. The empty body lets the test create a Report itself
    // and call its methods directly.
    void TestBody() override {}
    using StoredQueries::cube_;
    using StoredQueries::queries_;

    // Only the subset is copied; the search and the filter it uses must come along by themselves.
    // The names go into the same node, after the query has asked for them.
    std::string copied() {
        open(shop());
        fill();
        TestNames names(*cube_);
        pugi::xml_document clipboard;
        queries_->copy(subset, clipboard.append_child("Query"), names);
        names.write(clipboard.first_child());
        std::ostringstream text;
        clipboard.save(text);
        return text.str();
    }
    // The two queries added first take the places that the copied search and filter had in their
    // own report, so references must be renumbered on pasting.
    void paste(const std::string& text) {
        open(shop(), 500);
        queries_->add(ParentageQuery{id("Products/All")});
        queries_->add(ValueFilter{.name = "another"});
        pugi::xml_document clipboard;
        ASSERT_TRUE(clipboard.load_string(text.c_str()));
        for (const char* alias : {"Warm <drinks> & \"more\"", "Warm <drinks> & \"more\"-1"}) {
            TestNames names(*cube_);
            names.read(clipboard.first_child());
            const std::optional<Key> key = queries_->paste(clipboard.first_child(), names);
            ASSERT_TRUE(key);
            EXPECT_THAT(codesOf(*key), ElementsAre("Drinks", "Tea"));
            EXPECT_EQ(queries_->find(*key)->alias, alias);
        }
        // The four are the parentage query, the search and two subsets. Value filters are not
        // counted here.
        EXPECT_EQ(queries_->size(), 4) << "both subsets share the search";
        while (queries_->size() < Queries::Most - 1) queries_->add(FindQuery{});
        // One place is left. The search is already there, so the first paste needs room only for
        // its subset; the second finds the collection full and returns no key.
        for (const bool hasRoom : {true, false}) {
            TestNames names(*cube_);
            names.read(clipboard.first_child());
            EXPECT_EQ(queries_->paste(clipboard.first_child(), names).has_value(), hasRoom);
        }
    }
};

TEST(CopiedQueries, ArePastedInAnotherProcessWithAllThatTheyUse) {
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    // The fork comes before either side creates a Report, so each process starts a data server of
    // its own.
    const pid_t other = ::testing::quietFork();
    if (other == 0) {
        // Reading ends only when no process holds the writing end, so the child must close its own
        // copy or it would wait forever.
        close(pipe[1]);
        std::string text;
        char buffer[4096];
        for (ssize_t count; (count = ::read(pipe[0], buffer, sizeof buffer)) > 0;) text.append(buffer, count);
        Report().paste(text);
        // _exit() doesn't flush the streams, and messages about failures would be lost. It also
        // keeps the child from running the rest of the parent's tests; the status tells whether
        // anything failed.
        std::fflush(nullptr);
        _exit(testing::Test::HasFailure());
    }
    const std::string text = Report().copied();
    EXPECT_EQ(::write(pipe[1], text.data(), text.size()), static_cast<ssize_t>(text.size()));
    close(pipe[1]);
    close(pipe[0]);
    // If waitpid() fails, the status stays at -1 and the last check fails too.
    int status = -1;
    EXPECT_EQ(waitpid(other, &status, 0), other);
    EXPECT_EQ(status, 0);
}

// Whatever a file holds: it is read, or refused with a text, and then the report is as it was.
TEST_F(StoredQueries, SurviveDamagedFiles) {
    open(shop());
    fill();
    const std::string text = write();
    TestNames names(*cube_);
    const std::vector<std::uint8_t> bytes = archive(names);
    // A fixed seed repeats the same damage in every run, so a failure can be reproduced.
    std::mt19937 random(1);
    const auto upTo = [&](std::size_t most) { return std::uniform_int_distribution<std::size_t>(0, most)(random); };
    int refused = 0;
    // Starts from the intact report each time. A refusal must carry a text and leave the report
    // unchanged; after a successful read the queries must run, where only a CubeError is accepted,
    // and be writable.
    const auto check = [&](const auto& readDamaged) {
        read(text);
        try {
            readDamaged();
        } catch (const std::runtime_error& error) {
            ++refused;
            EXPECT_STRNE(error.what(), "");
            EXPECT_EQ(write(), text);
            return;
        }
        for (const auto& [key, query] : *queries_) {
            try {
                queries_->run(key);
            } catch (const cube::CubeError&) {
            }
        }
        write();
    };

    // Values at and beyond the limits: 255 is the last key and 256 one too many, 99999999999
    // exceeds 32 bits, and 1e999 exceeds a double.
    const std::array values = {"0", "1", "2", "7", "255", "256", "-1", "99999999999", "x", "", "true", "1e999"};
    for (int round = 0; round < 2000; ++round) {
        pugi::xml_document document;
        document.load_string(text.c_str());
        // Holds the queries and their direct children. It is collected before the damage, so
        // copies made in the same round aren't picked.
        std::vector<pugi::xml_node> nodes;
        for (pugi::xml_node query : document.child("ReportSettings").child("QueryList").children()) {
            nodes.push_back(query);
            nodes.insert(nodes.end(), query.begin(), query.end());
        }
        for (std::size_t count = upTo(2) + 1; count > 0; --count) {
            pugi::xml_node node = nodes[upTo(nodes.size() - 1)];
            const auto attributes = std::distance(node.attributes_begin(), node.attributes_end());
            // About one pick in ten repeats the node among its siblings, which gives duplicate
            // keys or entries. A node without attributes has nothing to overwrite, so it is always
            // repeated.
            if (upTo(9) == 0 || attributes == 0)
                node.parent().append_copy(node);
            else
                std::next(node.attributes_begin(), static_cast<int>(upTo(attributes - 1)))
                    ->set_value(values[upTo(values.size() - 1)]);
        }
        std::ostringstream damaged;
        document.save(damaged);
        check([&] { read(damaged.str()); });
    }
    for (int round = 0; round < 2000; ++round) {
        std::vector<std::uint8_t> damaged = bytes;
        // One to four bytes change. Half of them become 0 to 3, since small numbers are more
        // likely to pass as counts or kinds and get further into the reader.
        for (std::size_t count = upTo(3) + 1; count > 0; --count)
            damaged[upTo(damaged.size() - 1)] = static_cast<std::uint8_t>(upTo(1) == 0 ? upTo(3) : upTo(255));
        // A quarter of the archives are also cut at a random length, from nothing up to the whole.
        if (upTo(3) == 0) damaged.resize(upTo(damaged.size()));
        check([&] { readArchive(damaged, names); });
    }
    // Of the 4000 rounds more than 1000 must be refused; otherwise the damage would hardly test
    // the refusal.
    EXPECT_GT(refused, 1000);
}

// The add-in names what it saves itself; what it calls an alias was never the user's.
TEST_F(StoredQueries, TakeNoAliasFromTheAddIn) {
    open(shop());
    // The two documents differ only in the author. The same alias "x" is ignored with it and kept
    // without it.
    for (const bool byAddIn : {true, false}) {
        pugi::xml_document document;
        pugi::xml_node report = document.append_child("QuellmarkReport");
        if (byAddIn) report.append_attribute("Author") = "QMXL";
        pugi::xml_node find = report.append_child("QueryList").append_child("FindQuery");
        for (const char* attribute : {"QueryString", "Name", "Alias"}) find.append_attribute(attribute) = "x";
        TestNames names(*cube_);
        queries_->read(report, names);
        EXPECT_EQ(queries_->find(0)->alias, byAddIn ? R"(Contains "x" (Long name in All dimensions))" : "x");
    }
}

TEST_F(StoredQueries, NumberSubsetsAsTheyAreOpened) {
    open(shop());
    // The keys are out of order on purpose: the numbers expected below follow the position in the
    // file, not the key.
    const std::string text = R"(<ReportSettings><QueryList>
        <AdvancedSubset Key="5"/> <AdvancedSubset Key="2"/> <AdvancedSubset Key="9"/></QueryList></ReportSettings>)";
    const auto names = [this] {
        Codes names;
        for (const Key key : {5, 2, 9}) names.push_back(queries_->find(key)->name);
        return names;
    };
    // An ordinary read numbers from the last subset to the first, while restoring numbers in the
    // order of the file.
    read(text);
    EXPECT_THAT(names(), ElementsAre("Subset 3", "Subset 2", "Subset 1"));
    read(text, true);
    EXPECT_THAT(names(), ElementsAre("Subset 1", "Subset 2", "Subset 3"));
}

}  // namespace
}  // namespace queries
