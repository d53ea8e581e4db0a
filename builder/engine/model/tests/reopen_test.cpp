// A model of sources, measures, cubes, sign-ons, user classes and currencies is the same in the next process.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/tests/testsource.h"

namespace engine {
namespace {

// All settings as text, by the exported functions.
std::string toldModel() {
    // Two models are compared by this text, so it holds names, numbers and deciphered passwords
    // but no addresses, which would differ between processes.
    std::ostringstream out;
    // The pattern of all these loops: an empty reference asks for the first object, and an empty
    // one that comes back ends the loop.
    for (Ref<Query> query; (query = QueryNextQuery(query));) {
        out << QueryGetName(query) << ' ' << QueryGetPath(query) << ' ' << int(QuerySourceType(query)) << ' '
            << QueryFieldSeparator(query) << ' ' << QueryTimeArraySize(query) << '\n';
        for (Ref<Column> column; (column = QueryNextColumn(query, column));)
            out << "  " << ColumnGetName(column) << ' ' << ColumnOffset(column) << ' ' << int(ColumnDataClass(column))
                << ' ' << ColumnGetName(ColumnGetTimeColumn(column)) << ' ' << ColumnIsUsedByMeasure(column) << '\n';
        for (Ref<Filter> filter; (filter = QueryNextFilter(query, filter));)
            out << "  " << FilterGetName(filter) << ' ' << FilterGetExp(filter) << '\n';
    }
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) {
        out << MeasureGetName(measure) << ' ' << int(MeasureRollup(measure)) << ' ' << MeasureGetFormat(measure) << ' '
            << MeasureGetWeight(measure) << ' ' << QueryGetName(MeasureNextQuery(measure, {}));
        // The leaf level isn't a stored setting but follows from columns and levels, so this also
        // shows that sources and dimensions fit together again after loading.
        for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));)
            out << ' ' << LevelGetName(MeasureLeafLevel(measure, dimension));
        out << '\n';
    }
    for (Ref<CubeGroup> group; (group = BorgNextBorg(group));)
        out << CubyGetName(group) << ' ' << LevelGetName(BorgGroupLevel(group)) << ' ' << BorgVirtualCube(group) << ' '
            << CubeGetOutputName(group) << '\n';
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) {
        out << CubyGetName(cube) << ' ' << CubeGetOutputName(cube) << ' ' << cubeEffectivePassword(cube).view();
        // Each measure is asked for in each cube, which shows the excluded ones as well as those
        // included.
        for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));)
            out << ' ' << int(SubsetMeasureInclude(CubeScope(cube), measure));
        out << '\n';
    }
    for (Ref<SignOn> signOn; (signOn = DatabaseNextDatabase(signOn));)
        out << DatabaseGetName(signOn) << ' ' << DatabaseGetPassword(signOn).view() << ' '
            << DatabaseGetQualifiedDatabaseNameDecrypt(signOn).view() << ' ' << DatabaseGetName(DatabaseAliasId(signOn))
            << '\n';
    for (Ref<UserClass> user; (user = UserNextUser(user));) {
        out << UserGetUserName(user) << ' ' << UserGetUserName(UserParent(user));
        for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));)
            out << ' ' << ViewGetName(SubsetView(UserScope(user), dimension));
        out << '\n';
    }
    for (Ref<Currency> currency; (currency = ApplicationNextCurrency(currency));) {
        out << currencySettings(currency).countryCode << ' ' << CurrencyIsDefaultCurrency(currency)
            << CurrencyIsEuroBase(currency);
        // The rate's date is written as an id, so the text is the same only if that object comes
        // back with the id it had.
        for (Ref<ConversionRate> rate; (rate = CurrencyNextConvRate(currency, rate));)
            out << ' ' << ConversionRateGetDateUId(rate) << '=' << rate->rate << ' '
                << int(ApplicationGetCurrencyTableType(rate->table));
        out << '\n';
    }
    return out.str();
}

// Needs the result of makeModel: it looks up the dimensions Places and Years by name and takes the
// first cube. The password is used for the sign-on and for the qualified database name, so both
// must be enciphered in the saved file.
void makePeople(const ClearText& password) {
    const Ref<SignOn> shared = DatabaseCreate(), other = DatabaseCreate();
    ASSERT_EQ(DatabaseOk(shared, {.name = "Shared", .password = password}), MessageId::None);
    DatabaseSetQualifiedDatabaseNameEncrypt(shared, password);
    // The alias refers to the first sign-on, which therefore gets its settings before this one.
    ASSERT_EQ(DatabaseOk(other, {.name = "Other", .alias = shared}), MessageId::None);
    DatabaseListLink(shared);
    DatabaseListLink(other);

    const Ref<UserClass> all = UserCreate(), clerks = UserCreate();
    UserSetUserName(all, "All");
    UserSetUserName(clerks, "Clerks");
    UserListLink(all);
    UserListLink(clerks);
    // Both classes are in the model's list already. This puts Clerks below All, and the custom
    // view and the cube's user that follow give each of them something to lose on the way.
    UserAddSubUser(all, clerks);
    ASSERT_EQ(UserSetEffectiveView(ApplicationFindDimensionByName("Places"), {}, all, ViewKind::Custom, false),
              MessageId::None);
    CubyAddUser(CubeNextCube({}), clerks);

    // Both tables are made before the currency, so that the rates filled in at the end have tables
    // to belong to.
    for (const CurrencyTableKind kind : {CurrencyTableKind::Base, CurrencyTableKind::Euro}) {
        Outcome error;
        ASSERT_TRUE(ApplicationCreateCurrencyTable(kind, 0, error));
    }
    const Ref<Currency> yen = CurrencyCreate();
    const Ref<Level> year = level(ApplicationFindDimensionByName("Years"), "Year");
    // The level is made unique before the currency takes it as its date level.
    ASSERT_EQ(LevelSetUnique(year, true), MessageId::None);
    ASSERT_EQ(CurrencyOk(yen, {.countryCode = "JPN", .dateLevel = year}), MessageId::None);
    ASSERT_EQ(PopDefaultCurrencyRate(yen, false, true, false), MessageId::None);
}

// Builds things in the order in which they are needed: columns first, then dimensions over them,
// then measures, and last the cubes and groups that use all of these. A failed ASSERT returns from
// here only, so the caller has to ask whether one failed.
void makeModel(const ClearText& password) {
    const Ref<Query> query = makeQuery("Sales", {"Year", "Region", "Revenue", "Units"});
    const Ref<Filter> filter = FilterCreate();
    FilterUpdate(filter, {.name = "Big", .originalName = "", .condition = "Revenue > 10", .query = query});
    FilterListLink(filter);
    const Ref<Dimension> years = makeDimension("Years", {"Year"}), places = makeDimension("Places", {"Region"});
    DimensionSettings time = dimensionSettings(years);
    time.time = true;
    ASSERT_EQ(DimensionOk(years, time), MessageId::None);
    // The two years become the parts of the groups made below. One of them shows up in the text as
    // "By year/2025.mdc".
    for (const char* year : {"2025", "2026"})
        makeCategory({RootNextMapDrill(years->root, {}), level(years, "Year"), {}}, year, year);

    ASSERT_EQ(LevelSetUnique(level(places, "Region"), true), MessageId::None);
    // Units comes before the loop because the average in it names Units as its weight.
    makeMeasure("Units", "Units");
    // Goes through the rollup values 1 to 10 by number, so that each is written and read at least
    // once. Two of them need more than a column: Average gets a weight, and CategoryCount gets a
    // level to count and no column at all.
    for (int rollup = 1; rollup <= 10; ++rollup) {
        MeasureSettings settings;
        settings.rollup = static_cast<Rollup>(rollup);
        if (settings.rollup == Rollup::Average) settings.weight = "Units";
        const bool counts = settings.rollup == Rollup::CategoryCount;
        if (counts) settings.countedLevel = level(places, "Region");
        const std::string name = "Rollup " + std::to_string(rollup);
        // The name in the message tells which rollup was refused.
        ASSERT_TRUE(makeMeasure(name, counts ? "" : "Revenue", settings)) << name;
    }

    const Ref<Cube> cube = CubeCreate();
    CubeSettings single = cubeSettings(cube);
    single.name = "All sales";
    single.password = password;
    ASSERT_EQ(CubeOk(cube, single), MessageId::None);
    CubeListLink(cube);
    // Excluding one measure gives the scope something other than its starting state, which a
    // loaded model could show by chance.
    SubsetSetMeasureInclude(CubyScope(cube), MeasureFindByRpName("Rollup 3"), MeasureInclusion::No);
    // Two groups over the same level, one partitioned by time and one not, so that both kinds are
    // saved.
    for (const bool partitioned : {false, true}) {
        const Ref<CubeGroup> group = BorgCreate();
        CubeGroupSettings settings = cubeGroupSettings(group);
        settings.name = partitioned ? "By year" : "Plain";
        settings.groupLevel = level(years, "Year");
        settings.timePartitioned = partitioned;
        ASSERT_EQ(BorgOk(group, settings), MessageId::None);
        BorgListLink(group);
    }
    // Runs once both groups are linked, so that it meets them together with the categories they
    // are split by.
    ASSERT_EQ(ApplicationUpdateBorgs(), MessageId::None);
}

TEST(Reopen, AnotherProcessHasTheSameModel) {
    // The 312 characters hold the word that the scan at the end looks for, and their length puts a
    // long secret through saving and loading too.
    const std::string password = "open sesame " + std::string(300, 'x');
    TestModel model;
    makeModel(password.c_str());
    // A failed ASSERT in makeModel ends only that function. Without this check the test would go
    // on with half a model.
    if (HasFatalFailure()) return;
    makePeople(password.c_str());
    if (HasFatalFailure()) return;
    // The text is taken while the model is still open. The child gets it as part of its copy of
    // the memory.
    const std::string path = model.file("sales.lmi"), told = toldModel();
    // Guards the comparison below: two texts that both lack the groups' cubes would be equal as
    // well.
    EXPECT_NE(told.find("By year/2025.mdc"), std::string::npos) << told;
    ASSERT_EQ(SaveDocument(path), MessageId::None);
    // Closed before the fork, so the child starts without an open model and must read everything
    // from the file.
    CloseModelIL();

    const pid_t child = ::fork();
    if (child == 0) {
        // The child reports by its exit status alone. It leaves with _exit, which runs no
        // destructors or exit handlers, so it can't clear away objects that the parent still uses
        // or go on with the other tests.
        const bool same = LoadApplication(path) == MessageId::None && toldModel() == told;
        ::_exit(same ? 0 : 1);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // A child ended by a signal gives a status other than 0 too, so a crash while loading fails
    // the test just as a difference does.
    EXPECT_EQ(status, 0);

    // Looks through the files that saving has left, in subfolders as well. The password was given
    // to a cube, a sign-on and a database name, and none of these may stand readable on disk.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(model.folder.path())) {
        if (!entry.is_regular_file()) continue;
        // Each file gets a stream of its own. Inserting the buffer of an empty file sets the
        // stream's fail bit, and a shared one would take in nothing after that.
        std::ostringstream content;
        content << std::ifstream(entry.path(), std::ios::binary).rdbuf();
        EXPECT_EQ(content.str().find("sesame"), std::string::npos) << entry.path();
    }
}

}  // namespace
}  // namespace engine
