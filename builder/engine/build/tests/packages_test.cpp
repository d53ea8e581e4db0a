/*
 * Runs the package sources against a made-up service, from the items in the model to the figures
 * of a cube. Dimensions and measures carry package items, the engine hands these to callbacks that
 * gather them in a list, and the list becomes SQL over a small SQLite file. The queries made this
 * way are then read like those of any other source. The service is global state, so the fixture
 * registers it anew for each test and clears it afterwards; a test that clears it earlier plays a
 * service that is offline.
 */
#include "builder/engine/sources/packages.h"

#include <gmock/gmock.h>

#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/directory.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/sources/datasource.h"
#include "platform/directory/directoryfile.h"
#include "platform/sql/tests/databases.h"

namespace engine {
namespace {

using testing::ElementsAre;

// A package service that writes "select <items>" over an SQLite file, whose columns are called like the items.
class PackagesTest : public testing::Test {
  protected:
    // Security comes first: a namespace with one class and one user is written to the directory,
    // the user signs on, and the session takes that over. Then come the service, the model's items
    // and last the source named Shop. The checks are EXPECTs because ASSERT can't be used in a
    // constructor.
    PackagesTest() {
        platform::DirectoryNamespace sales;
        sales.name = "Sales";
        sales.classes = {{1, "Everybody", "", 0}};
        sales.users = {{1, "ann", platform::hashPassword("anns").value(), "", false, {1}}};
        EXPECT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
            content = {"Sales", {}, {sales}};
        }));
        platform::SecurityDirectory directory;
        EXPECT_TRUE(directory.signOn("ann", "anns"));
        EXPECT_EQ(InheritSecurity(directory), MessageId::None);
        registerService();

        dimension = makeDimension("Products", {"Product"});
        // Product is identified by one item and labelled by another, so its query has to select
        // two columns.
        addItem(level(dimension, "Product"), AssociationRole::Source, "product");
        addItem(level(dimension, "Product"), AssociationRole::Label, "title");
        measure = makeMeasure("Revenue");
        const Ref<Association> item =
            AssociationCreate(0, measure, AssociationType::PackageItem, AssociationRole::Source);
        AssociationSetObjectReferenceName(item, "revenue");
        MeasureAddSourceAssociation(measure, item, AssociationType::PackageItem);
        source = FlarelCreate("Shop");
        FlarelListLink(source);
    }
    // The callbacks hold a pointer to this fixture and would outlive it in the global host, so
    // they are removed here.
    ~PackagesTest() override {
        packageHost() = {};
        TerminateSecurity();
    }

    // Gives a level one more package item in the given role. The item gets its object name before
    // it is added to the level.
    static void addItem(Ref<Level> level, AssociationRole role, const char* object) {
        const Ref<Association> item = AssociationCreate(0, level, AssociationType::PackageItem, role);
        AssociationSetObjectReferenceName(item, object);
        LevelAddAssociation(level, item, AssociationType::PackageItem, role);
    }

    // A query comes about in steps: the list is emptied, items are added one by one, and the text
    // joins them, so product and title give "select product, title from t". The table has 12 and 1
    // for nut and 2 for bolt, 15 in all.
    void registerService() {
        connection = platform::sql::sqliteFile(model.file("shop.db"),
                                               "create table t (product text, title text, color text, revenue double);"
                                               "insert into t values ('nut', 'Nuts', 'grey', 12), "
                                               "('bolt', 'Bolts', 'blue', 2), ('nut', 'Nuts', 'grey', 1)");
        const auto add = [this](std::string_view object) {
            items.emplace_back(object);
            return true;
        };
        SetCallBack_IsFlarelOnLine([] { return true; });
        SetCallBack_IsFlarelAlive([] { return true; });
        SetCallBack_ModelOpen([](auto...) { return true; });
        // The name is kept even when the service refuses, and decides what IsObjectValid answers
        // from then on.
        SetCallBack_selectPackage([this](std::string_view package) {
            selected = package;
            return selects;
        });
        // Depot knows just product and stock; every other package accepts whatever it is asked
        // for.
        SetCallBack_IsObjectValid([this](std::string_view object) {
            return selected != "Depot" || object == "product" || object == "stock";
        });
        SetCallBack_getFlarelError([] { return std::string("no such package"); });
        SetCallBack_initializeQuerySpecification([this] { items.clear(); });
        SetCallBack_addLeveltoQuerySpecification(add);
        SetCallBack_addMeasuretoQuerySpecification(add);
        SetCallBack_addPropertytoQuerySpecification(
            [add](std::string_view item, std::string_view) { return add(item); });
        // Only product goes with a measure, so the query of Revenue selects product and revenue
        // but not title.
        SetCallBack_isMeasureInScope([](std::string_view, std::string_view item) { return item == "product"; });
        SetCallBack_isQuerySpecificationValid([] { return true; });
        SetCallBack_generateQuerySpecificationSQL([] { return true; });
        SetCallBack_getQuerySpecificationSQL([this] {
            std::string sql;
            for (const std::string& item : items) sql += (sql.empty() ? "select " : ", ") + item;
            return sql + " from t";
        });
        SetCallBack_getQuerySpecificationConnectionCount([] { return 1; });
        SetCallBack_getQuerySpecificationConnectionLogicalName([](int) { return std::string("ShopData"); });
        SetCallBack_getQuerySpecificationConnectionString([this](int) { return ClearText(connection); });
        SetCallBack_getQuerySpecificationConnectionDatabaseType([](int) { return std::string("ODBC"); });
        SetCallBack_getQuerySpecificationColumnCount([this] { return static_cast<int>(items.size()); });
        // Columns are shown under another name than the item they come from, "The title" for
        // title. The reference name below is the bare item, so a mix-up of the two would come to
        // light.
        SetCallBack_getQuerySpecificationColumnName(
            [this](int i) { return "The " + items[static_cast<std::size_t>(i)]; });
        SetCallBack_getQuerySpecificationColumnRefName([this](int i) { return items[static_cast<std::size_t>(i)]; });
    }
    std::vector<std::string> queries() const { return queries(source); }
    // Gives each query of a source as its name and SQL in one text, in the order of the source's
    // list, so that a single match covers number, order and content.
    static std::vector<std::string> queries(Ref<PackageSource> source) {
        std::vector<std::string> names;
        for (Ref<Query> query; (query = FlarelNextQuery(source, query));)
            names.push_back(QueryGetName(query) + ": " + QueryGetSql(query));
        return names;
    }

    TestModel model;
    std::string connection;
    std::vector<std::string> items;
    std::string selected;
    // Set to false, it makes the service refuse every package.
    bool selects = true;
    Ref<Dimension> dimension;
    Ref<Measure> measure;
    Ref<PackageSource> source;
};

TEST_F(PackagesTest, MakeQueriesThatAreReadLikeOthers) {
    // Before its queries are made the source doesn't count as valid, and afterwards it does.
    EXPECT_FALSE(ApplicationCheckFlarelDataSourceValid());
    ASSERT_EQ(FlarelGenerateQueries(source), MessageId::None);
    EXPECT_THAT(queries(),
                ElementsAre("Products: select product, title from t", "Revenue: select product, revenue from t"));
    EXPECT_TRUE(ApplicationCheckFlarelDataSourceValid());

    const Ref<Query> products = FlarelNextQuery(source, {});
    ASSERT_EQ(OpenDataSource({}, products), MessageId::None);
    bool newRecord;
    Outcome error;
    Status status;
    // The first row of the table is a nut, and its column is looked up by the shown name.
    ASSERT_TRUE(GetSourceRow(products, newRecord, error));
    EXPECT_EQ(columnReader(QueryFindColumnByName(products, "The title")).text(status), "Nuts");
    CloseDataSource(products);

    // More of the package in the model is more in its queries. Without the service they stay as they are.
    addItem(level(dimension, "Product"), AssociationRole::Description, "color");
    ASSERT_EQ(refreshPackageQueries(), MessageId::None);
    EXPECT_THAT(queries(), ElementsAre("Products: select product, title, color from t", testing::_));
    // A copy of the host is kept, so the service can go offline and come back with the same
    // callbacks. Offline, a reset gives an error and leaves the old queries as they were.
    const PackageHost online = packageHost();
    packageHost() = {};
    EXPECT_EQ(FlarelResetQueries(source), MessageId::PackageServiceOffline);
    EXPECT_THAT(queries(), ElementsAre("Products: select product, title, color from t", testing::_));
    packageHost() = online;

    // What the model no longer asks for goes, and all else is made anew.
    while (const Ref<Association> item = MeasureNextAssociation(measure, {}))
        ASSERT_EQ(AssociationDelete(item, false), MessageId::None);
    // The measure has lost its package item, so its query isn't made again, while that of Products
    // comes back with all three columns.
    ASSERT_EQ(FlarelResetQueries(source), MessageId::None);
    EXPECT_THAT(queries(), ElementsAre("Products: select product, title, color from t"));
    EXPECT_EQ(FlarelDelete(source), MessageId::None);
    EXPECT_FALSE(ApplicationUsesFlarel());
}

// What two packages have isn't read twice.
TEST_F(PackagesTest, KeepToTheirOwnItems) {
    const Ref<PackageSource> depot = FlarelCreate("Depot");
    PackageSettings settings = packageSettings(depot);
    // The second source reads a package that has no title and no revenue, so of the model's items
    // only product is left for it and it gets a single query.
    settings.package = "Depot";
    ASSERT_EQ(FlarelUpdate(depot, settings), MessageId::None);
    FlarelListLink(depot);
    ASSERT_EQ(refreshPackageQueries(), MessageId::None);
    EXPECT_THAT(queries(), ElementsAre("Products: select product, title from t", testing::_));
    EXPECT_THAT(queries(depot), ElementsAre("Products: select product from t"));
    // A reset has to select the package of its own source. With Depot still selected, title and
    // revenue would be turned down.
    ASSERT_EQ(FlarelResetQueries(source), MessageId::None);
    EXPECT_EQ(selected, "");
    EXPECT_TRUE(ApplicationCheckFlarelDataSourceValid());
}

TEST_F(PackagesTest, GiveCubesTheirData) {
    makeCube("Sales", model.file("sales.mdc"));
    // No queries were generated by hand, so the build sees to that itself. The total is 12 + 2 + 1
    // = 15, and nut has 12 + 1 = 13.
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();
    BuiltCube cube(model.file("sales.mdc"));
    EXPECT_EQ(cube.cell("Revenue"), "15");
    EXPECT_EQ(cube.cell("Revenue", {{"Products", "nut"}}), "13");
}

TEST_F(PackagesTest, SayWhyTheyCannotBeOpened) {
    // Three ways to fail are told apart: a service that gives a reason, whose text ends up in the
    // session's error; one that gives none, which leads to a general message; and no service at
    // all.
    selects = false;
    EXPECT_EQ(FlarelGenerateQueries(source), MessageId::PackageServiceError);
    EXPECT_THAT(session().error.text(), testing::HasSubstr("no such package"));
    EXPECT_THAT(queries(), ElementsAre());
    SetCallBack_getFlarelError([] { return std::string(); });
    SetCallBack_ModelOpen([](auto&&...) { return false; });
    int count = 0;
    EXPECT_EQ(GetFlarelPackageCount("Shop", 1, count), MessageId::CannotConnectToPackage) << "nobody knows why";
    packageHost() = {};
    EXPECT_EQ(FlarelOpenRepository(source), MessageId::PackageServiceOffline);
}

TEST_F(PackagesTest, DenyUserClassesWhatThePackageDenies) {
    const Ref<UserClass> clerks = UserCreate();
    UserSetUserName(clerks, "Clerks");
    UserListLink(clerks);
    // The service denies the class everything. Generating the security views turns this into a
    // scope for the class, with the measure excluded and the Product level filtered.
    SetCallBack_SecurityhasAccess([](std::uint32_t, std::string_view) { return false; });
    ASSERT_EQ(FlarelGenerateSecurityViews(source), MessageId::None);
    // The scope is made by the call above and is used by all the checks that follow, so the test
    // ends here without it.
    ASSERT_TRUE(clerks->scope);
    EXPECT_EQ(SubsetMeasureInclude(clerks->scope, measure), MeasureInclusion::No);
    const Ref<View> view = SubsetView(clerks->scope, dimension);
    ASSERT_TRUE(view);
    EXPECT_EQ(ViewLevelStatus(view, level(dimension, "Product")), ViewStatus::Filtered);
}

}  // namespace
}  // namespace engine
