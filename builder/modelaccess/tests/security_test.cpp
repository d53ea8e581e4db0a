/*
 * Checks how user classes, sign-ons, passwords and currencies act on a model and on the cubes
 * built from it. For the first three, a shop logs on to a directory made for the test and takes
 * its classes into the model. Cubes are then opened through the cube interface to see which
 * categories a class finds or what an amount is in another currency. The currency tests make a
 * date dimension first, since rates belong to the dates of a level. The last test does without all
 * this and only expects that no build server answers.
 */
#include "builder/modelaccess/buildserver.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/directoryclasses.h"
#include "builder/modelaccess/tests/directory.h"
#include "builder/modelaccess/tests/shop.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;

// A shop whose user classes come from a directory.
struct Guarded : Sales {
    Guarded() {
        makeDirectory();
        host.logOn = LogOn{"ann", "", UserPassword};
        Edit<LwModel> edit(model);
        // Both settings must be in the model before it is updated from the directory below.
        edit->includeUserClasses = edit->useDirectory = true;
        edit.update();
        updateFromDirectory(model);
    }
    // Empty when the model has no such class, which a test below uses after a removal.
    LwUserClass userClass(const char* name) const { return model.findUserClass(name); }
};

// Opens the cube as the given class and looks for a category. A dimension that is left out
// altogether counts as not seen, just like a category that is filtered.
bool sees(const LwUserClass& user, const std::string& path, const char* product) {
    const QmdsConnection cube = openCube(path);
    // Comes before the search, which is to run with the limits of this class.
    EXPECT_EQ(qmdsSetUserClass(cube, nullptr, user.directoryClass()), 0);
    QmdsDimension products{};
    QmdsCategory found{};
    // The search for the category needs the id from the first call, so it runs only if that one
    // succeeded.
    const bool seen = qmdsFindDimension(cube, "Products", &products) == 0 &&
                      qmdsFindCategory(cube, products.id, product, &found) == 0;
    qmdsClose(cube);
    return seen;
}

TEST(UserClasses, LimitWhatTheirCubesShow) {
    Guarded shop;
    const LwUserClass clerks = shop.userClass("Clerks"), everybody = shop.userClass("Everybody");
    EXPECT_THAT(names(everybody.userClasses()), ElementsAre("Managers", "Clerks"));
    EXPECT_EQ(shop.userClass("Managers").directoryDescription(), "They see all");
    // Without generated categories there would be no Paper to filter.
    generateCategories(shop.model);

    // Clerks see no paper.
    const LwDimension products = shop.model.dimensions().find("Products");
    Edit<LwUserClass> edit(clerks);
    // The class needs a view of its own for this dimension before the status of a category in it
    // can be set.
    edit->subset.dimensions = {{.dimension = products, .kind = ViewKind::Custom}};
    edit.update();
    clerks.view(products).setStatus(products.findCategory("Paper"), ViewStatus::Filtered);
    EXPECT_EQ(clerks.views().count(), 1u);
    Edit<LwCube> cube(shop.sales);
    cube->users = {clerks, shop.userClass("Managers")};
    cube.update();
    EXPECT_TRUE(shop.sales.isFor(clerks));
    buildCubes(shop.model);
    EXPECT_FALSE(sees(clerks, shop.sales.file(), "Paper"));
    EXPECT_TRUE(sees(clerks, shop.sales.file(), "Notebooks"));
    // Shows that Paper is in the cube and only hidden from the clerks.
    EXPECT_TRUE(sees(shop.userClass("Managers"), shop.sales.file(), "Paper"));

    // Nobody sees more than the class above.
    Edit<LwUserClass> above(everybody);
    above->subset.dimensions = {{.dimension = products, .kind = ViewKind::OmitDimension}};
    above.update();
    // Everybody is the parent of Clerks, so leaving the dimension out there replaces the custom
    // view below.
    EXPECT_EQ(Edit<LwUserClass>(clerks)->subset.dimensions[0].kind, ViewKind::OmitDimension);
    // Resetting the view of the upper class takes away the one of the lower class too.
    everybody.resetView(products);
    EXPECT_FALSE(clerks.view(products));

    // A cube without its classes would be open to everybody.
    cube->users = {};
    cube.update();
    EXPECT_EQ(cube->makeCube, MakeCube::Off);
    EXPECT_TRUE(shop.host.find(MessageId::CubeLostItsUserClasses));
}

TEST(UserClasses, AreChosenFromTheDirectory) {
    Guarded shop;
    const DirectoryClasses directory(shop.model);
    EXPECT_EQ(directory.nameSpace(), "Sales");
    EXPECT_EQ(directory.root().children, 2u);
    // Classes are named by their ids in the directory, so the ids are taken from the tree. Clerks
    // is the second child of the root, as in the list above.
    const std::uint32_t root = directory.root().id, clerks = directory.children(root)[1].id;
    chooseUserClasses(shop.model, {.removed = {clerks}});
    EXPECT_FALSE(shop.userClass("Clerks"));
    // Each pair is a class and the class above it, with 0 for none. The parent is listed before
    // its child.
    chooseUserClasses(shop.model, {.added = {{root, 0}, {clerks, root}}});
    EXPECT_EQ(shop.userClass("Clerks").parent(), shop.userClass("Everybody"));
    const std::uint32_t stamp = directory.stamp();
    // Changes the directory itself while the tree read above is still in use.
    changeDirectory([](auto& sales) { sales.classes.push_back({4, "Temps", "", 3}); });
    EXPECT_EQ(directory.stamp(), stamp);  // a tree that is being read never changes underneath

    EXPECT_TRUE(failureOf([&] { logOn(shop.model, {"ann", "", "wrong"}); }).number != MessageId::None);
    // The failed attempt before must not stand in the way of a right one.
    EXPECT_NO_THROW(logOn(shop.model, {"ann", "", UserPassword}));
}

TEST(SignOns, AndCubesTakeWhatTheDirectoryHas) {
    Guarded shop;
    Edit<LwSignOn> signOn = shop.model.newSignOn();
    EXPECT_EQ(failureOf([&] { signOn.update(); }).number, MessageId::SignOnNameNeeded);
    // A refused sign-on must not be left in the model half made.
    EXPECT_TRUE(shop.model.signOns().empty());
    signOn->name = "Warehouse";
    // The directory knows a sign-on called Warehouse, so its values replace this one during the
    // update.
    signOn->userId = "nobody";
    signOn.update();
    EXPECT_EQ(signOn->userId, "reader_w");
    EXPECT_EQ(signOn->description, "Goods");
    EXPECT_FALSE(signOn->manual);
    EXPECT_TRUE(signOn.object().isInDirectory());

    Edit<LwSignOn> own = shop.model.newSignOn();
    own->name = "Own";
    own->userId = "me";
    // Own uses Warehouse, which is why Warehouse can't be removed further down.
    own->alias = signOn.object();
    own.set("Password", std::string("my secret"));
    own.update();
    // The directory has no sign-on called Own, so what was entered stays.
    EXPECT_EQ(own->userId, "me");
    // A password can be set but not read back, not even through the edit that set it.
    EXPECT_EQ(failureOf([&] { own.get("Password"); }).number, MessageId::OperationNotAllowed);
    EXPECT_EQ(failureOf([&] { signOn.object().remove(); }).number, MessageId::SignOnUsedAsAlias);
    EXPECT_EQ(directoryCubes(shop.model).size(), 1u);
    Edit<LwCube> cube(shop.sales);
    cube->description = "Some orders";
    cube.update();
    // As with the sign-on, the description from the directory wins over the one just entered.
    EXPECT_EQ(cube->description, "All orders");
}

TEST(Passwords, AreFoundNowhere) {
    Guarded shop;
    Edit<LwSignOn> signOn = shop.model.newSignOn();
    signOn->name = "Warehouse";
    // Both passwords contain the word that the search below looks for. A new one must contain it
    // too, or the search passes it over.
    signOn->connection = ClearText("Driver=SQLite3;PWD=hidden secret");
    signOn.update();
    Edit<LwCube> cube(shop.sales);
    cube->password = ClearText("my cube's secret");
    cube.update();
    buildCubes(shop.model);
    // Saves in two formats, so that the search covers each of them besides the cube.
    shop.model.save(shop.file("shop.lmi"));
    shop.model.save(shop.file("shop.mdl"));
    // An empty name gives the folder of the shop, with all that the steps above have written.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(shop.file(""))) {
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        // The empty second iterator marks the end, so the file is read whole and, being opened as
        // binary, byte by byte.
        const std::string content((std::istreambuf_iterator<char>(file)), {});
        EXPECT_EQ(content.find("secret"), std::string::npos) << entry.path();
    }
    // Messages to the user are another way for a password to get out.
    for (const ScriptedHost::Shown& shown : shop.host.shown)
        EXPECT_EQ(shown.message.text.find("secret"), std::string::npos);
}

TEST(Currencies, HaveRatesForTheirDates) {
    const Shop shop;
    shop.source("Sales", "Day,Revenue\n20240105,1\n20240210,2\n");
    // Gives the reason why there can be no currencies yet, not just a yes or no.
    EXPECT_EQ(shop.model.canHaveCurrencies(), MessageId::CurrencyNeedsTimeDimension);
    const LwDimension days = createDateDimension(shop.model, {.name = "Days", .column = "Day"});
    generateCategories(shop.model);
    // Found below by its date function, so the test doesn't depend on what the level is called.
    LwLevel months;
    for (const LwLevel& level : days.levels()) {
        Edit<LwLevel> edit(level);
        edit->unique = true;
        if (edit->period.function == DateFunction::Month) months = edit.update();
    }
    // Every currency belongs to a table, and there is none so far.
    EXPECT_EQ(failureOf([&] { shop.model.newCurrency().update(); }).number, MessageId::CurrencyTableNotFound);
    Edit<LwCurrencyTable> table = shop.model.newCurrencyTable();
    table.update();
    EXPECT_EQ(shop.model.currencyTable(CurrencyTableKind::Base), table.object());
    // A new table brings its default currency along.
    EXPECT_TRUE(table.object().defaultCurrency().isDefault());

    Edit<LwCurrencyRecord> yen = shop.model.newCurrency();
    yen->label = "Yen";
    yen->countryCode = "JPY";
    yen->dateLevel = months;
    // The rates follow from the dates of the chosen level, so the level must be stored before they
    // are made.
    yen.update().resetRates();
    // The rows lie in January and February 2024, hence at least two months with a rate.
    ASSERT_GE(yen.object().rates().count(), 2u);
    Edit<LwCurrencyRate> rate(yen.object().rates()[0]);
    rate->rate = 155.5;
    rate.update();
    // Read through a new edit, which shows what the model has stored.
    EXPECT_EQ(Edit<LwCurrencyRate>(rate.object())->rate, 155.5);
    rate->rate = -1;
    EXPECT_EQ(failureOf([&] { rate.update(); }).number, MessageId::ConversionRateInvalid);
    shop.model.removeCurrencies();
    EXPECT_TRUE(shop.model.currencies().empty());
}

// In a built cube, worked out by hand: members of the monetary union by way of the euro.
TEST(Currencies, ConvertAmountsAtTheRatesOfTheirYears) {
    const Shop shop;
    shop.source("Sales", "Day,Revenue\n20230105,10\n20240210,20\n");
    // The range covers just two years, so each currency has two dated rates to set.
    const LwDimension days = createDateDimension(
        shop.model, {.name = "Days", .column = "Day", .earliestDate = 20230101, .latestDate = 20241231});
    Edit<LwLevel> years(days.levels()[0]);
    years->unique = true;
    years.update();
    Edit<LwMeasure> revenue(shop.measure("Revenue", MeasureStorage::Float64));
    // Marks the measure as an amount of money, which is what the cube converts.
    revenue->currency = true;
    revenue->decimals = 2;
    revenue.update();
    const LwCube cube = shop.cube("Sales");
    generateCategories(shop.model);

    const auto addTable = [&](CurrencyTableKind kind) {
        Edit<LwCurrencyTable> table = shop.model.newCurrencyTable();
        table->kind = kind;
        return table.update();
    };
    const auto addCurrency = [&](const char* label, const char* code, bool inUnion) {
        Edit<LwCurrencyRecord> currency = shop.model.newCurrency();
        currency->label = label;
        currency->countryCode = code;
        currency->dateLevel = years.object();
        currency->inMonetaryUnion = inUnion;
        // Only members of the union get a date of entry.
        if (inUnion) currency->unionEntryDate = "19990101";
        currency.update().resetRates();
        return currency.object();
    };
    // Gives a currency one rate for each of the two years.
    const auto setRates = [](const LwCurrencyRecord& currency, double in2023, double in2024) {
        std::size_t set = 0;
        for (const LwCurrencyRate& each : currency.rates().all()) {
            Edit<LwCurrencyRate> rate(each);
            // Rates without a date are passed over; they belong to no year.
            if (!rate->date) continue;
            rate->rate = rate->date.name() == "2023" ? in2023 : in2024;
            rate.update();
            ++set;
        }
        // Makes sure that both years were found. Otherwise the amounts below would rest on rates
        // that nobody set.
        EXPECT_EQ(set, 2u) << currency.name();
    };
    const LwCurrencyRecord dollar = addTable(CurrencyTableKind::Base).defaultCurrency();
    const LwCurrencyRecord euro = addTable(CurrencyTableKind::Euro).defaultCurrency();
    const LwCurrencyRecord franc = addCurrency("Franc", "CHE", false), mark = addCurrency("Mark", "DEU", true);
    Edit<LwCurrencyRecord> dated(dollar);
    // A default currency comes with its table and not through addCurrency, so it gets its level
    // and its rates here.
    dated->dateLevel = years.object();
    dated.update().resetRates();
    setRates(franc, 2, 5);
    setRates(dollar, 2, 4);  // for a euro
    setRates(mark, 4, 2);    // for a euro, too
    buildCubes(shop.model);

    // Gives the whole revenue as the cube shows it in a currency. Each call opens a connection of
    // its own, so the display currency of one call doesn't reach the next.
    const auto shown = [&](const LwCurrencyRecord& currency) {
        const QmdsConnection connection = openCube(cube.file());
        QmdsMeasure measure{};
        EXPECT_EQ(qmdsFindMeasure(connection, "Revenue", &measure), 0);
        EXPECT_EQ(qmdsSetDisplayCurrency(connection, measure.id, currency.id()), 0) << currency.name();
        const QmdsId place[] = {measure.id, 0};
        QmdsValue value;
        EXPECT_EQ(qmdsQuery(connection, place, &value), 0);
        // The value is unpacked only after the flush, which completes the query.
        EXPECT_EQ(qmdsFlushQueries(connection), 0);
        const double amount = qmds::unpack(value).toDouble();
        qmdsClose(connection);
        return amount;
    };
    // Each year is converted at its own rate before the sum is formed: 20 for 2023 and 100 for
    // 2024 make 120.
    EXPECT_EQ(shown(franc), 10 * 2 + 20 * 5);
    // The dollar's rates are for a euro, so the amounts are divided: 5 and 5 make 10.
    EXPECT_EQ(shown(euro), 10 / 2 + 20 / 4);
    // First into euros, 5 for each year, then at the mark's own rates: 20 and 10 make 30.
    EXPECT_EQ(shown(mark), 10 / 2 * 4 + 20 / 4 * 2);
}

TEST(BuildServer, IsNotThere) {
    const Shop shop;
    // The server object is made inside the function too, so an error counts whether it comes from
    // making it or from the command.
    EXPECT_EQ(failureOf([] { BuildServer().run(ServerCommand::Status); }).number, MessageId::ServerConnectionFailed);
    EXPECT_EQ(failureOf([] { BuildServer().chooseConnection(); }).number, MessageId::ServerConnectionFailed);
}

}  // namespace
}  // namespace modelaccess
