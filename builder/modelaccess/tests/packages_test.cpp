/*
 * Takes what a package offers through candidates into a model, and checks each stage on the way.
 * Most tests start with a shop whose model has one package source, answered by a scripted service
 * that a test can make fail. A browser on that source designs candidates, the test includes some
 * of them, and applying writes them to the model, where built cubes or generated SQL show the
 * outcome. The last test merges handmade candidates and needs neither model nor service.
 */
#include "builder/modelaccess/packages.h"
#include "builder/modelaccess/association.h"
#include "builder/modelaccess/datesof.h"
#include "builder/modelaccess/packagebrowser.h"
#include "builder/modelaccess/sourcerows.h"
#include "builder/modelaccess/testhost/scriptedpackages.h"
#include "builder/modelaccess/tests/directory.h"
#include "builder/modelaccess/tests/shop.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Gives one text for each dimension: its own name, then those of its levels. "Year Year Month" is
// thus the dimension Year with the levels Year and Month.
std::vector<std::string> names(const std::vector<DimensionCandidate>& dimensions) {
    std::vector<std::string> names;
    for (const DimensionCandidate& each : dimensions) {
        std::string text = each.settings.name;
        for (const LevelCandidate& level : each.levels) text += " " + level.settings.name;
        names.push_back(text);
    }
    return names;
}

// A base of its own, because bases are constructed in the order in which they are listed. Shop
// gets the address of a service that already exists, and is destroyed before it. As a member of
// Packaged the service would be constructed after Shop.
struct WithPackages {
    ScriptedPackages service;
};
struct Packaged : WithPackages, Shop {
    Packaged() : Shop(&service) {
        // The service gets its database and the host its log on before the model is asked for
        // packages below.
        service.useDatabase(file("shop.db"));
        makeDirectory();
        host.logOn = LogOn{"ann", "", UserPassword};
        Edit<LwDataSource> edit = model.newSource(SourceType::Package);
        edit->name = "Package";
        edit->packageModel = packageModels(model).at(0);
        // Looks below the package model that the line before has just put into the edit, so the
        // two can't change places.
        edit->package = packagesOf(model, edit->packageModel).at(0);
        package = edit.update();
    }
    LwDataSource package;
};

TEST(Packages, OfferWhatLiesBesideAnAssociation) {
    const Packaged shop;
    const Association line{.type = AssociationType::PackageItem, .reference = "line"}, column{.label = "Line"};
    std::vector<std::string> items;
    // The column comes first, so the package item has to be found behind it.
    for (const PackageEntry& item : associationItems(shop.model, {column, line})) items.push_back(item.name);
    EXPECT_THAT(items, ElementsAre("Line", "Color", "Product", "Year", "Month", "Revenue", "Pieces"));
    // A column alone offers nothing, even though its label equals the name of an item.
    EXPECT_TRUE(associationItems(shop.model, {column}).empty());
}

TEST(Packages, HaveDatesForTimeDimensions) {
    const Packaged shop;
    const LwDimension made = createDateDimension(
        shop.model, {.name = "Months"}, {.type = AssociationType::PackageItem, .label = "Month", .reference = "month"});
    ASSERT_EQ(made.levels().count(), 3u);
    for (const LwLevel& level : made.levels()) {
        // One item makes three levels, and each of them must carry that same item as its first
        // association.
        const Association dates = Edit<LwLevel>(level)->associations.at(0);
        EXPECT_EQ(dates.type, AssociationType::PackageItem);
        EXPECT_EQ(dates.reference, "month");
    }
}

TEST(Packages, BecomeDimensionsAndMeasures) {
    Packaged shop;
    EXPECT_TRUE(isOpen(shop.package));
    PackageBrowser browser(shop.package);
    browser.suppressAlternates = false;
    ASSERT_TRUE(browser.design());
    // Color and Product share one candidate with Line. Once applied, they show up as a second
    // drill-down of that dimension.
    EXPECT_THAT(names(browser.dimensions()), ElementsAre("Line Line Product Color", "Year Year Month"));
    for (DimensionCandidate& dimension : browser.dimensions()) choose(dimension, Choice::Included);
    for (MeasureCandidate& measure : browser.measures()) toggle(measure);
    browser.refresh();  // the choices stay
    browser.apply();
    // Applying uses the candidates up. They come back only with the new design further down.
    EXPECT_TRUE(browser.dimensions().empty());

    const LwDimension products = shop.model.dimensions().find("Line");
    EXPECT_EQ(products.drillDowns().count(), 2u);
    // Qualified lookup takes the function declared directly in modelaccess before the one in the
    // unnamed namespace above, which accepts only candidates.
    EXPECT_THAT(modelaccess::names(products.drillDowns()[1].levels()), ElementsAre("Color", "Product"));
    EXPECT_EQ(shop.model.dimensions().find("Year").kind(), ObjectType::DateDimension);
    EXPECT_EQ(Edit<LwMeasure>(shop.model.measures().find("Revenue"))->decimals, 2u);
    const LwCube cube = shop.cube("Sales");
    buildCubes(shop.model);
    EXPECT_EQ(total(cube.file(), "Revenue"), "35.75");
    // Notebooks have 30.75 of 35.75, which leaves 5.00 for the other lines, so the cube really
    // tells the lines apart.
    EXPECT_EQ(total(cube.file(), "Revenue", "Line", "Notebooks"), "30.75");

    // What the model has is fixed from now on.
    browser.design();
    EXPECT_EQ(choiceOf(browser.dimensions()[0]), Choice::Fixed);
    // Toggling reports whether it changed anything; a fixed measure stays as it is.
    EXPECT_FALSE(toggle(browser.measures()[0]));
    EXPECT_EQ(browser.dimensions().size(), 2u);
}

TEST(Packages, BecomeNothingWhenSomethingFails) {
    Packaged shop;
    PackageBrowser browser(shop.package);
    browser.design();
    choose(browser.dimensions()[0], Choice::Included);
    const std::string before = shop.text();
    // Set only after the design, so that there are candidates to apply when the service fails.
    shop.service.failure = "out of order";
    EXPECT_THAT(failureOf([&] { browser.apply(); }).text, HasSubstr("out of order"));
    // Applying is all or nothing: the text of the model must be the same to the last character.
    EXPECT_EQ(shop.text(), before);
    EXPECT_THAT(failureOf([&] { browser.refresh(); }).text, HasSubstr("out of order"));
    // A refresh that fails must not cost the user the choices made so far.
    EXPECT_EQ(choiceOf(browser.dimensions()[0]), Choice::Included);
}

TEST(Packages, HaveQueriesWithFilters) {
    Packaged shop;
    PackageBrowser browser(shop.package);
    browser.design();
    for (MeasureCandidate& measure : browser.measures()) toggle(measure);
    choose(browser.dimensions()[0], Choice::Included);
    browser.apply();
    // The query isn't made here by hand: applying the chosen measures and dimension has added it
    // to the package.
    const LwDataSource query = shop.package.queries().find("Revenue");
    ASSERT_TRUE(query);
    EXPECT_EQ(query.package(), shop.package);
    Edit<LwFilter> filter = query.newFilter();
    EXPECT_EQ(failureOf([&] { filter.update(); }).number, MessageId::FilterNameNeeded);
    // A refused update leaves the edit usable, so the same one is now completed and updated.
    filter->name = "Notebooks only";
    filter->condition = "line = 'Notebooks'";
    filter.update();
    Edit<LwFilter> other = query.newFilter();
    other->name = "Notebooks only";
    // Names are unique among the filters of a query. The second filter fails on its name, before
    // its missing condition matters.
    EXPECT_EQ(failureOf([&] { other.update(); }).number, MessageId::FilterNameTaken);
    generateQueries(shop.package);
    EXPECT_THAT(Edit<LwDataSource>(query)->sql, HasSubstr("where line = 'Notebooks'"));

    // The user's own SQL stands as long as it gives the same columns.
    Edit<LwDataSource> edit(query);
    const std::string sql = edit->sql;
    edit->sql = "select 1 as one";
    // The replacement gives a single column called one, not those that the query has.
    EXPECT_EQ(failureOf([&] { applyEditedSql(edit); }).number, MessageId::ColumnExpected);
    EXPECT_EQ(Edit<LwDataSource>(query)->sql, sql);
    // Drops the refused text, so that the next attempt starts from the stored state.
    edit.reset();
    // The appended text leaves the selected columns alone, which is what makes this SQL
    // acceptable.
    edit->sql = sql + " and 1 = 1";
    applyEditedSql(edit);
    EXPECT_THAT(Edit<LwDataSource>(query)->sql, HasSubstr("1 = 1"));
    SourceRows rows(query);
    EXPECT_TRUE(rows.read(10));
    EXPECT_EQ(rows.count(), 2u);
}

TEST(Packages, AreOfflineWithoutAService) {
    // This shop is given no service, unlike Packaged. The source itself can still be made and
    // saved; only work that needs its contents is refused.
    const Shop shop;
    Edit<LwDataSource> edit = shop.model.newSource(SourceType::Package);
    edit->name = "Package";
    const LwDataSource package = edit.update();
    EXPECT_EQ(failureOf([&] { PackageBrowser browser(package); }).number, MessageId::PackageServiceOffline);
    EXPECT_EQ(failureOf([&] { generateQueries(package); }).number, MessageId::PackageServiceOffline);
}

TEST(Candidates, AreOneWhenTheyShareALevel) {
    // Makes a candidate with a single path that runs through all its levels in the given order.
    const auto dimension = [](std::initializer_list<const char*> items) {
        DimensionCandidate made;
        PathCandidate& path = made.paths.emplace_back();
        for (const char* item : items) {
            // A path holds indexes into the levels of its dimension. The size before the push is
            // the index of the level added next.
            path.levels.push_back(made.levels.size());
            made.levels.push_back({.item = item});
        }
        return made;
    };
    // The first, third and fourth share c, directly or through each other, and become one with the
    // levels a, b, c and d. The second shares nothing and stays alone, so two are left.
    std::vector<DimensionCandidate> dimensions{dimension({"a", "b", "c"}), dimension({"x", "y"}), dimension({"a", "c"}),
                                               dimension({"d", "c"})};
    mergeDimensions(dimensions);
    ASSERT_EQ(dimensions.size(), 2u);
    EXPECT_EQ(dimensions[0].levels.size(), 4u);
    EXPECT_EQ(dimensions[0].paths.size(), 2u);  // a-c lies on a-b-c

    DimensionCandidate& first = dimensions[0];
    const PathCandidate& path = first.paths[0];
    EXPECT_EQ(choiceOf(first), Choice::Excluded);
    choose(first.levels[1], Choice::Included);
    EXPECT_EQ(choiceOf(first, path), Choice::Partly);
    // Depth counts from the end of the path: a lies two steps from c.
    EXPECT_EQ(depthOf(path, 0), 2u);
    // Only b is included, so b is both edges. Seen from the lowest edge, a is within and c, beyond
    // b, is not; seen from the highest edge, c is within.
    EXPECT_TRUE(isWithin(first, path, 0, Edge::Lowest));
    EXPECT_FALSE(isWithin(first, path, 2, Edge::Lowest));
    EXPECT_TRUE(isWithin(first, path, 2, Edge::Highest));
    // One fixed level is enough to make the whole dimension fixed, and then it can't be toggled.
    first.levels[1].choice = Choice::Fixed;
    EXPECT_EQ(choiceOf(first), Choice::Fixed);
    EXPECT_FALSE(toggle(first));
}

}  // namespace
}  // namespace modelaccess
