// The way from "New" to a model, as a person goes it.
#include "builder/windows/dialogs/modelwizard/modelwizard.h"

#include <fstream>

#include <QLineEdit>

#include "builder/access/testfiles/tablefiles.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/testhost/scriptedpackages.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "builder/modelaccess/tests/directory.h"
#include "builder/modelaccess/tests/shop.h"
#include "builder/modelaccess/textsigns.h"
#include "builder/windows/tests/builderfixture.h"
#include "desktop/text.h"
#include "platform/sql/tests/databases.h"

namespace windows {
namespace {

using namespace desktop;

// Splits at every comma and knows no quotes, so it suits only files without commas inside fields.
// An empty field at the end of a row is dropped: "a,b," gives two.
std::vector<std::string> fieldsOf(const std::string& row) {
    std::vector<std::string> fields;
    std::istringstream parts(row);
    for (std::string part; std::getline(parts, part, ',');) fields.push_back(part);
    return fields;
}

// The sum of a column of a text file, by adding up its texts.
double sumOf(const std::string& path, const std::string& column) {
    std::ifstream rows(path);
    std::string row;
    // The first row holds the titles and must be read off before the sum begins.
    std::getline(rows, row);
    const std::vector<std::string> names = fieldsOf(row);
    // An unknown column gives the place behind the last title, where at() throws instead of adding
    // up a wrong column.
    const auto place = static_cast<std::size_t>(std::ranges::find(names, column) - names.begin());
    double sum = 0;
    while (std::getline(rows, row)) sum += std::atof(fieldsOf(row).at(place).c_str());
    return sum;
}

std::vector<const SourceKind*> withPackages() {
    std::vector<const SourceKind*> kinds = offeredKinds();
    // Packages go in front, where the constructor of NewSource expects them.
    kinds.insert(kinds.begin(), &PackageKindRow);
    return kinds;
}

// A letter for each page, from the first to the last.
std::string wayOf(const NewSource& source, WizardPage first) {
    // The letters stand in the order of WizardPage: Introduction, Name, Kind, File, Security,
    // Package, Finish, FinishPackage. A page added there needs its letter at the same place.
    constexpr std::string_view Letters = "INKFSPEX";
    std::string way;
    // Follows `next` alone, and so doesn't depend on whether the pages are answered.
    for (std::optional<WizardPage> page = first; page; page = after(*page, source).next)
        way += Letters[static_cast<std::size_t>(*page)];
    return way;
}

// Each row gives three choices and the way that results. Asking for security adds S to the plain
// way, while a package has it in any case, through the authentication of its kind.
TEST(ModelWizard, AsksOnlyWhatIsNeeded) {
    for (const auto& [onlySource, security, package, way] :
         std::initializer_list<std::tuple<bool, bool, bool, const char*>>{
             {false, false, false, "INKFE"},
             {false, true, false, "INKFSE"},
             {false, false, true, "INKSPX"},
             {false, true, true, "INKSPX"},
             {true, false, false, "KF"},
             {true, false, true, "KSPX"},
         }) {
        NewSource source(onlySource, SourceType::None, withPackages());
        source.security = security;
        // Place 0 is the package and place 1 the first ordinary kind, so the negated flag is the
        // place.
        source.setKind(!package);
        EXPECT_EQ(wayOf(source, onlySource ? WizardPage::Kind : WizardPage::Introduction), way);
        // Nothing leads on while an answer is missing.
        source.settings.name.clear();
        // The path is still empty here, which is why the file page can't lead on either.
        const WizardStep unnamed = after(WizardPage::Kind, source), unread = after(WizardPage::File, source);
        EXPECT_FALSE(unnamed.goOn || unnamed.finish || unread.goOn || unread.finish);
        // For an added source the kind is the first page, so there is nothing to go back to.
        EXPECT_EQ(unnamed.back, !onlySource);
        source.settings.path = "sales.csv";
        // With a path the file page finishes only for an added source; a new model still has its
        // Finish page ahead, and a package its own pages.
        EXPECT_EQ(after(WizardPage::File, source).finish, onlySource && !package);
    }
    NewSource package(false, SourceType::None, withPackages());
    // No page follows, yet Next works, because AutoDesign is one more step. Without it the same
    // page offers Finish.
    EXPECT_TRUE(after(WizardPage::FinishPackage, package).goOn);
    package.designPackage = false;
    EXPECT_TRUE(after(WizardPage::FinishPackage, package).finish);
}

// Covers the proposed kind and the names that go with it, both the placeholder for a kind and the
// name taken from a file.
TEST(ModelWizard, OffersTheKindThatWasMadeLast) {
    NewSource first;
    EXPECT_EQ(first.its().type, SourceType::DataSource);
    EXPECT_EQ(first.settings.name, "<New Data source>");
    first.setKind(1);
    EXPECT_EQ(first.settings.name, "<New Flat file>");
    // From here on the name counts as the user's own, and a change of kind must leave it.
    first.settings.name = "Mine";
    first.setKind(3);
    EXPECT_EQ(first.settings.name, "Mine");
    EXPECT_EQ(NewSource(false, SourceType::DBase).its().type, SourceType::DBase);
    // Both lines ask for no packages. Here the list has none, so passing over the first place
    // gives delimited text; below, the package itself is passed over and the query comes next.
    EXPECT_EQ(NewSource(true, SourceType::None, offeredKinds(), false).its().type, SourceType::DelimitedWithNames);
    EXPECT_EQ(NewSource(true, SourceType::Package, withPackages(), false).its().type, SourceType::DataSource);

    NewSource named;
    for (const auto& [kind, path, name] : std::initializer_list<std::tuple<std::size_t, const char*, const char*>>{
             {1, "C:\\data\\sales.csv", "sales"},
             {1, "/data/sales.v2.csv", "sales.v2"},
             {4, "C:\\db\\shop.mdb", "shop_Orders"}}) {
        named.setKind(kind);
        named.settings.path = path;
        // Set for all three kinds, to show that only the one that reads a table adds it to the
        // name.
        named.settings.dataRange = "Orders";
        EXPECT_EQ(standardName(named), name);
    }
}

TEST(ModelWizard, FollowsTheFileUntilAKindIsChosen) {
    const platform::SettingsFolder folder;
    NewSource source;
    // Writes a real file each time, since followFile ignores a path without one. Its content is
    // plain text, so the extension decides.
    const auto follow = [&](const char* name) {
        source.settings.path = folder.file(name);
        std::ofstream(source.settings.path) << "x";
        source.followFile();
        return source.its().type;
    };
    EXPECT_EQ(follow("sales.rqd"), SourceType::DataSource);
    EXPECT_EQ(follow("sales.csv"), SourceType::DelimitedWithNames);
    EXPECT_EQ(follow("plan.xlsx"), SourceType::ExcelDatabase);
    // Going back and forth shows that a followed file doesn't count as the user's choice; the next
    // file can change the kind again.
    EXPECT_EQ(follow("sales.csv"), SourceType::DelimitedWithNames);
    EXPECT_EQ(follow("plan.xlsx"), SourceType::ExcelDatabase);
    // Now the kind is the user's, and a text file no longer changes it.
    source.ownKind = true;
    EXPECT_EQ(follow("sales.csv"), SourceType::ExcelDatabase);
    // The new NewSource also clears ownKind, so it is the shared extension that keeps the crosstab
    // here.
    source = NewSource(true, SourceType::ExcelCrosstab);
    EXPECT_EQ(follow("plan.xls"), SourceType::ExcelCrosstab);
}

TEST(ModelWizard, LeadsFromNewToAModelWithTheKeyboardAlone) {
    Builder builder;
    // Set up before the command is chosen, because the wizard runs inside test::choose and returns
    // only when it is closed.
    test::onDialog([&](QWidget& wizard) {
        test::checkWindow(wizard);
        test::key("Return");
        test::checkWindow(wizard);
        test::type("Stationery");
        test::key("Return");
        test::checkWindow(wizard);
        // Moves from the name of the source to the list of kinds, where Down picks the second one;
        // the proposed name follows at once.
        test::key("Tab");
        test::key("Down");  // the first kind of text
        EXPECT_EQ(utf8(test::find<QLineEdit>("Data source name").text()), "<New Flat file>");
        test::key("Return");
        // The file page has no path yet, so Next must wait.
        EXPECT_FALSE(test::find("Next").isEnabled());
        test::type(builder.file("sales.csv"));
        // Typing the path alone has filled in the separator.
        EXPECT_EQ(utf8(test::find<QLineEdit>("Field delimiter").text()), ",");
        test::checkWindow(wizard);
        test::key("Return");
        test::checkWindow(wizard);
        test::key("Return");
    });
    // Prepared ahead, like the steps above: the question comes up while the command below runs.
    test::answer("Yes");  // dates are read as they are written
    test::choose(NewModel);

    const LwModel model = builder.model();
    EXPECT_EQ(model.name(), "Stationery");
    // The source was left with its proposed name and so is called after sales.csv.
    const LwDataSource source = model.sources().find("sales");
    ASSERT_TRUE(source);
    EXPECT_EQ(source.columns().count(), 6u);
    EXPECT_GE(model.dimensions().count(), 3u);
    ASSERT_TRUE(model.measures().find("Revenue"));
    test::checkWindow(builder.window);

    Edit<LwCube> cube = model.newCube();
    cube->name = "Stationery";
    cube->file = builder.file("stationery.mdc");
    cube.update();
    builder.document.createCubes();
    // Compares the finished cube with a sum taken straight from the text, so an error anywhere
    // between the file and the cube shows. The tolerance is half a cent.
    EXPECT_NEAR(std::atof(total(builder.file("stationery.mdc"), "Revenue").c_str()),
                sumOf(builder.file("sales.csv"), "Revenue"), 0.005);
}

// Only prepares the answers for the next dialog; it has to be called before the step that brings
// up the log-on.
void logOnAsAnn() {
    test::onDialog([](QWidget&) {
        test::enter("User ID", "ann");
        test::enter("Password", UserPassword);
        test::press("Log On");
    });
}

// Each page is cancelled once; at last Finish is refused first.
TEST(ModelWizard, LeavesNothingBehind) {
    Builder builder;
    makeDirectory();
    // The new model is begun before its text is taken, so the comparison sees only what the wizard
    // does.
    builder.window.startNew();
    const std::string before = builder.text();
    // The log-on is expected once for all runs; preparing it again would leave answers waiting for
    // a dialog that doesn't come.
    bool loggedOn = false;
    const auto run = [&](int pages, const std::string& file, const std::function<void()>& end) {
        NewSource source(false, SourceType::DelimitedWithNames);
        // Puts the security page on the way, which makes it the fifth.
        source.security = true;
        // Given beforehand, so that Next works on the file page without any typing.
        source.settings.path = file;
        test::onDialog([&](QWidget& wizard) {
            for (int page = 0; page < pages; ++page) {
                // Counted from 0, the pages are introduction, name, kind, file and security.
                if (page == 4) {
                    test::press("Include user classes");
                    test::checkWindow(wizard);
                    if (!std::exchange(loggedOn, true)) logOnAsAnn();
                }
                test::press("Next");
            }
            end();
            test::press("Cancel");
        });
        ModelWizard wizard(builder.window, source);
        EXPECT_FALSE(wizard.run());
        // The number of pages tells which of the runs has failed.
        EXPECT_EQ(builder.text(), before) << pages;
    };
    // With 5 pages the security page has been left by Next, so user classes are in the model
    // already and Cancel has to remove them again.
    for (int pages = 0; pages <= 5; ++pages) run(pages, builder.file("sales.csv"), [] {});
    run(5, builder.file("missing.csv"), [&] {
        EXPECT_TRUE(builder.model().findUserClass("Clerks"));
        test::answer("No");  // it isn't there: no source
        test::press("Finish");
        // The refused Finish takes back its own changes only. The user classes of the earlier page
        // stay until Cancel, after which run() compares the text once more.
        EXPECT_TRUE(builder.model().sources().empty());
        EXPECT_TRUE(builder.model().findUserClass("Clerks"));
    });
}

TEST(ModelWizard, TakesUserClassesFromTheDirectory) {
    Builder builder;
    makeDirectory();
    test::onDialog([&](QWidget&) {
        test::press("Next");
        // Pressed on the page of the model's name; without it the security page would not appear.
        test::press("Include security in this model");
        test::press("Next");
        test::pick("Source type", "Delimited-field text with column titles");
        test::press("Next");
        test::enter("File name", builder.file("sales.csv"));
        test::press("Next");
        test::press("Include user classes");
        // Who cancels the log-on stays, and hears nothing of it.
        test::onDialog([](QWidget& logOn) {
            test::checkWindow(logOn);
            test::press("Cancel");
            test::answer("No");  // nor later
        });
        test::press("Next");
        // After the cancelled log-on the wizard is still on the security page, and the model has
        // taken nothing over. The log-on prepared next serves the second attempt.
        EXPECT_FALSE(Edit<LwModel>(builder.model())->includeUserClasses);
        logOnAsAnn();
        test::press("Next");
        // It is on by default, so pressing it switches AutoDesign off; that is why the model has
        // no dimensions in the end.
        test::press("Run AutoDesign");
        test::press("Finish");
    });
    test::choose(NewModel);
    EXPECT_TRUE(builder.model().findUserClass("Clerks"));
    EXPECT_TRUE(builder.model().dimensions().empty());
    EXPECT_EQ(builder.window.activeView()->inserted(), ObjectType::None);  // the view of user classes
}

TEST(ModelWizard, AddsASourceToTheOpenModel) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const std::string before = builder.text();
    // Semicolons and a decimal comma, which the file itself has to reveal.
    std::ofstream(builder.file("rates.csv")) << "Day;Rate\n2024-01-05;1,25\n";
    // With a source selected in its view, the insert command means one more source.
    builder.select(SourcesView, builder.model().sources()[0]);
    test::onDialog([&](QWidget& wizard) {
        // The wizard for a single source begins with the kind.
        EXPECT_FALSE(test::find("Back").isEnabled());
        test::pick("Source type", "Delimited-field text with column titles");
        test::press("Next");
        // Prepared before Browse is pressed, as the file dialog opens within that press.
        test::onDialog([&](QWidget&) {
            test::type(builder.file("rates.csv"));
            test::key("Return");
        });
        test::press("Browse");
        EXPECT_EQ(utf8(test::find<QLineEdit>("File name").text()), builder.file("rates.csv"));
        test::checkWindow(wizard);
        // For an added source the file page is the last one.
        test::press("Finish");
    });
    test::choose(InsertItem);
    const LwDataSource made(builder.window.activeView()->selectedObject());
    ASSERT_EQ(made.name(), "rates");
    const Edit<LwDataSource> settings(made);
    // The separator was proposed when the file was named, the decimal sign found when the source
    // was made.
    EXPECT_EQ(settings->fieldSeparator, ";");
    EXPECT_EQ(settings->decimalPoint, ',');
    EXPECT_EQ(builder.model().name(), "Shop");
    // A single Undo has to restore the whole text, so all changes of the wizard must lie in one
    // step.
    test::choose(Undo);
    EXPECT_EQ(builder.text(), before);
}

// Enter leads on before the tables could be seen: they are shown first.
TEST(ModelWizard, LetsTheTableBeChosen) {
    Builder builder;
    builder.window.startNew();
    // Both tables have the same content, and only the name shows which one was read.
    tables::TestTable orders = tables::salesTable(), stock = tables::salesTable();
    orders.name = "Orders";
    stock.name = "Stock";
    tables::writeAccess(builder.file("shop.mdb"), {orders, stock});
    test::onDialog([&](QWidget& wizard) {
        // The kind was given to NewSource as the last one made, so its page needs no choice.
        test::press("Next");
        test::type(builder.file("shop.mdb"));
        // This Return brings up the list of tables; the second one, after Down has moved to Stock,
        // finishes.
        test::key("Return");
        test::checkWindow(wizard);
        test::key("Down");
        test::key("Return");
    });
    ModelWizard wizard(builder.window, NewSource(true, SourceType::Access));
    ASSERT_TRUE(wizard.run());
    EXPECT_EQ(wizard.made.name(), "shop_Stock");
    EXPECT_EQ(Edit<LwDataSource>(wizard.made)->dataRange, "Stock");
}

// ---- What the sources that it makes read

void prefer(const char* separator, const char* thousands, const char* decimal) {
    // Overrides the three signs of a region: separator of lists, separator of thousands and
    // decimal point.
    language::LwUiPreferences& preferences = language::GetMainPreferences();
    for (const auto& [key, value] : {std::pair(MessageId::KeySlist, separator),
                                     {MessageId::KeySThousand, thousands},
                                     {MessageId::KeySdecimal, decimal}})
        preferences.OverridePreference(key, value, language::PreferenceSource::IniFile);
    // The check that follows makes sure that the getters give the overridden signs from here on.
    preferences.UpdatePreferencesStruct();
    EXPECT_EQ(preferences.GetWinDecimalPoint(), decimal[0]);
}

struct Totals : Builder {
    // Of a model with this one source.
    double of(SourceType type, const std::string& path, const std::string& table = {}) {
        // Every call starts a fresh model, so the totals of earlier sources can't mix in.
        document.startNew();
        NewSource source(false, type);
        source.settings.path = path;
        source.settings.dataRange = table;
        // No page does this here, so it is called by hand between naming the file and making the
        // source.
        source.proposeSeparator();
        makeSource(model(), source);
        if (type == SourceType::DelimitedWithNames) test::answer("Yes");  // dates are read as they are written
        designModel(model());
        Edit<LwCube> cube = model().newCube();
        // The count gives each cube a file of its own within the same test.
        cube->name = "Cube " + std::to_string(++cubes);
        cube->file = file(cube->name + ".mdc");
        cube.update();
        document.createCubes();
        return std::atof(total(cube->file, "Revenue").c_str());
    }
    int cubes = 0;
};

// Numbers of databases and spreadsheets have no signs of a region.
TEST(ModelWizard, MakesSourcesOfEachKindWithTheSameTotals) {
    Totals builder;
    // These signs don't suit numbers with a decimal point, so a source that applied them to stored
    // numbers would miss the total.
    prefer(";", ".", ",");
    std::ifstream lines(builder.file("sales.csv"));
    tables::TestTable table{"sales", {}, {}};
    std::string line,
        sql = "begin; create table sales (\"Date\" date, \"Product\" varchar(20), \"Revenue\" double precision);";
    using Type = tables::TestTable::Type;
    table.columns = {{"Date", Type::Date}, {"Product", Type::Text}, {"Revenue", Type::Number}};
    std::getline(lines, line);
    double sum = 0;
    // The limit of 300 rows and the row of titles make up the 301 rows of the range named "all"
    // below.
    for (int row = 0; row < 300 && std::getline(lines, line); ++row) {
        const std::vector<std::string> fields = fieldsOf(line);
        // stoi stops at the first character that is no digit: "2024-01-05" gives 2024, from place
        // 5 on 1, and from place 8 on 5.
        const int year = std::stoi(fields[0]), month = std::stoi(fields[0].substr(5)),
                  day = std::stoi(fields[0].substr(8));
        const double revenue = std::atof(fields[5].c_str());
        table.rows.push_back({tables::dateOf(year, month, day), fields[1], revenue});
        sql += "insert into sales values ('" + fields[0] + "', '" + fields[1] + "', " + fields[5] + ");";
        sum += revenue;
    }
    tables::writeDbf(builder.file("sales.dbf"), table);
    EXPECT_NEAR(builder.of(SourceType::DBase, builder.file("sales.dbf")), sum, 0.005);
    // Where no such file can be written, the check is passed over.
    if (tables::writeExcel(builder.file("sales.xls"), {table}, {{"all", "sales!$A$1:$C$301"}})) {
        EXPECT_NEAR(builder.of(SourceType::ExcelDatabase, builder.file("sales.xls"), "all"), sum, 0.005);
    }
    // Numbers that are texts have signs of their own.
    using Rows = std::vector<std::vector<tables::Value>>;
    // The minus stands behind the second number: 1234.50 - 7.25 = 1227.25.
    const tables::TestTable exported{
        "Export", {{"Account", Type::Text}, {"Revenue", Type::Text}}, Rows{{"Rent", "1.234,50"}, {"Power", "7,25-"}}};
    if (const std::string book = builder.file("export.xlsx");
        tables::writeExcel(book, {exported}, {}, tables::ExcelVersion::Excel2010)) {
        // The opposite of the signs in the sheet, which must therefore be found in its texts.
        prefer(",", ",", ".");
        EXPECT_EQ(builder.of(SourceType::ExcelDatabase, book, "Export$"), 1227.25);
    }
    // Without names the sheets are the tables.
    if (const std::string plan = builder.file("plan.xlsx");
        tables::writeExcel(plan, {table}, {}, tables::ExcelVersion::Excel2010)) {
        // The sheet is offered with "$" at the end, and the same name is then used to read it.
        EXPECT_EQ(sheetsOf(plan, SourceType::ExcelDatabase), std::vector<std::string>{"sales$"});
        EXPECT_NEAR(builder.of(SourceType::ExcelDatabase, plan, "sales$"), sum, 0.005);
    }
    // A query file that leads to an SQLite database with the same rows; the "commit" closes the
    // "begin" at the start of the SQL.
    std::ofstream(builder.file("sales.rqd")) << "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\nShop=x;y;ODBC;"
                                             << platform::sql::sqliteFile(builder.file("sales.sqlite"), sql + "commit")
                                             << "\nBEGIN SQL\nselect * from sales\nEND SQL\n";
    EXPECT_NEAR(builder.of(SourceType::DataSource, builder.file("sales.rqd")), sum, 0.005);
}

TEST(ModelWizard, FindsTitlesBelowOtherLines) {
    const platform::SettingsFolder folder;
    const std::string file = folder.file("export.csv");
    // Each text comes with the first title expected below other lines. Titles at the very top,
    // rows with gaps, a single column and an empty file give none.
    for (const auto& [text, titles] : std::initializer_list<std::pair<const char*, const char*>>{
             {"Account:;12;;\nFrom:;1.12.2025;;\n\nDay;Text;Payee;Amount\n1.12.2025;Rent;Ann;-5\n", "Day"},
             {"Day;Text;Payee;Amount\n1.12.2025;Rent;Ann;-5\n", ""},
             {"Day;Text;;\n1.12.2025;;;-5\n", ""},
             {"One\n1\n", ""},
             {"", ""}}) {
        std::ofstream(file) << text;
        EXPECT_EQ(titlesBelow(file, ';'), titles) << text;
    }
    // Commas occur within the row of values too, in "Rent, heating" and "-5,00", but only the
    // semicolon parts the row of titles.
    std::ofstream(file) << "Account of Ann\n\nDay;Text;Amount\n1.12.2025;Rent, heating;-5,00\n";
    EXPECT_EQ(signsFor(file, {}).separator, ';');
    // A zero character makes the file no text, although its second line looks like titles.
    std::ofstream(file) << '\0' << "\nDay;Text;Payee;Amount\n";
    EXPECT_EQ(titlesBelow(file, ';'), "") << "no text at all";
}

// The second file has the same months as the first one, and lies in the same time dimension.
TEST(ModelWizard, ReadsDatesLikeThoseOfTheFirstSource) {
    Builder builder;
    builder.document.startNew();
    const LwModel model = builder.model();
    const auto insert = [&](const char* name, const char* rows) {
        // Made as an added source, since only such a one takes over how dates are read.
        NewSource source(true, SourceType::DelimitedWithNames);
        source.settings.path = builder.file(name);
        std::ofstream(source.settings.path) << rows;
        // The first column is the month in each of the files.
        return makeSource(model, source).columns()[0];
    };
    const auto format = [](const LwColumn& column) { return Edit<LwColumn>(column)->dateInput; };
    Edit<LwColumn> actual(insert("actual.csv", "Month,Cost\n31.01.2025,5\n"));
    EXPECT_EQ(actual->dateInput, DateInput::Predefined);
    // Set by hand, as a user would, so that there is a format for later sources to follow.
    actual->dateInput = DateInput::Dmy;
    actual.update();
    // 01.01.2025 is written like the dates of the first file and takes its format. The two files
    // after it, with year-first dates and with a word, keep the predefined one.
    EXPECT_EQ(format(insert("budget.csv", "Month,Budget\n01.01.2025,7\n")), DateInput::Dmy);
    EXPECT_EQ(format(insert("forecast.csv", "Month,Forecast\n2025-01-01,7\n")), DateInput::Predefined);
    EXPECT_EQ(format(insert("words.csv", "Month,Words\nnever,7\n")), DateInput::Predefined);
}

TEST(ModelWizard, ReadsFilesFromOtherRegions) {
    Totals builder;
    std::ofstream(builder.file("german.csv"))
        << "Tag;Artikel;Revenue\n05.01.2024;Apfel;1.234,50\n06.01.2024;Birne;7,25\n";
    // The quotes keep the comma in "1,234.50" from parting the field.
    std::ofstream(builder.file("us.csv"))
        << "Day,Product,Revenue\n01/05/2024,Apple,\"1,234.50\"\n01/06/2024,Pear,7.25\n";
    // Both files are read under both sets of signs, so the preferences can't be what makes a total
    // right: 1234.50 + 7.25 = 1241.75 each time.
    for (const auto& [separator, thousands, decimal] :
         std::initializer_list<std::tuple<const char*, const char*, const char*>>{{";", ".", ","}, {",", ",", "."}}) {
        prefer(separator, thousands, decimal);
        for (const char* name : {"german.csv", "us.csv"})
            EXPECT_EQ(builder.of(SourceType::DelimitedWithNames, builder.file(name)), 1241.75) << name << decimal;
    }
}

}  // namespace
}  // namespace windows
