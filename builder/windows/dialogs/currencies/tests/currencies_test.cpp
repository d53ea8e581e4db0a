// Currencies and their rates, used as a person would use them.
#include "builder/windows/tests/builderfixture.h"

#include <fstream>

#include "builder/windows/dialogs/currencies/currencyrules.h"
#include "desktop/lists/tree.h"

namespace windows {
namespace {

using namespace desktop;

// Opens the shop model and makes its year level fit to carry rates: dateLevels() offers only
// levels marked unique. The mark is stored before the categories are generated.
struct Currencies : Builder {
    Currencies() {
        openShop();
        // Rates hold for dates, which have to be unique.
        Edit<LwLevel> year(model().dimensions().find("Dates").levels()[0]);
        year->unique = true;
        year.update();
        document.generateCategories();
    }
};

// Adds a currency and types its rate twice over, first ending with Cancel and then with OK, to
// show that only OK changes the model and that one Undo takes all of it back.
TEST(CurrencyTable, TakesRatesFromTheKeyboard) {
    Currencies builder;
    const std::string before = builder.text();
    const auto visit = [&](const char* end) {
        // What is to happen in a dialog is set before the command that opens it. The same holds
        // for the inner dialog, set before its button is pressed.
        test::onDialog([&, end](QWidget& window) {
            test::onDialog([](QWidget& currency) {
                test::enter("Currency label", "Swiss francs");
                test::pick("Country code", "Switzerland  ( CHE )");
                test::checkWindow(currency);
                test::press("OK");
            });
            test::press("Add New Currency");
            auto& tree = test::find<Tree>("Base table");
            // The new currency is the current row. Its rates become rows only when it is opened,
            // so this comes before Down moves to the first of them.
            tree.setOpen(tree.current(), true);
            tree.setFocus();
            test::key("Down");
            // The minus is refused at the first character, the x at the last. Both show the
            // message, and editing starts again with F2.
            for (const char* wrong : {"-2", "1.5x"}) {
                test::key("F2");
                test::type(wrong);
                // The answer to the message is set before Return, which brings the message up.
                test::answer("OK");
                test::key("Return");
            }
            test::key("F2");
            test::type("1.25");
            test::key("Return");
            test::checkWindow(window);
            test::press(end);
        });
        test::choose(CurrencyTables);
    };
    visit("Cancel");
    // Compares the whole model as text, so anything left behind by the cancelled dialog would
    // show.
    EXPECT_EQ(builder.text(), before);
    visit("OK");
    LwCurrencyRecord made;
    for (const LwCurrencyRecord& each : builder.model().currencies())
        if (each.name() == "Swiss francs") made = each;
    ASSERT_TRUE(made);
    // Neither refused text may have left a trace in the rate.
    EXPECT_EQ(Edit<LwCurrencyRate>(made.rates()[0])->rate, 1.25);
    test::choose(Undo);
    EXPECT_EQ(builder.text(), before);
}

// Switches triangulation on and off again within one visit to the dialog, and checks the model
// while the dialog is still open.
TEST(CurrencyTable, TriangulatesByWayOfTheEuro) {
    Currencies builder;
    test::onDialog([&](QWidget& window) {
        test::press("Use Euro triangulation");
        test::checkWindow(window);
        EXPECT_TRUE(test::find("Euro table").isVisible());
        EXPECT_TRUE(builder.model().currencyTable(CurrencyTableKind::Euro));
        // With the euro table there, the default currency has two rates; after switching back it
        // must have none.
        EXPECT_EQ(builder.model().currencyTable(CurrencyTableKind::Base).defaultCurrency().rates().count(), 2u);
        // The question comes up when the button is pressed, so its answer is set first.
        test::answer("Yes");  // the rates of the euro's members begin anew
        test::press("Use Euro triangulation");
        EXPECT_FALSE(builder.model().currencyTable(CurrencyTableKind::Euro));
        EXPECT_TRUE(builder.model().currencyTable(CurrencyTableKind::Base).defaultCurrency().rates().empty());
        test::press("OK");
    });
    test::choose(CurrencyTables);
    // Only the euro table goes; the base table stays after the dialog has closed.
    EXPECT_TRUE(builder.model().currencyTable(CurrencyTableKind::Base));
}

// Amounts are read in the other currency in the end, at the rates of their years.
TEST(CurrencyTable, LoadsItsRatesFromASource) {
    Currencies builder;
    // One currency on days in two years, with different rates, so that mixing up the years would
    // be noticed.
    std::ofstream(builder.file("rates.csv"))
        << "Day,Country,Name,Rate\n2023-05-05,CHE,Franc,2\n2024-05-05,CHE,Franc,4\n";
    Edit<LwDataSource> source = builder.model().newSource(SourceType::DelimitedWithNames);
    source->name = "Rates";
    source->path = builder.file("rates.csv");
    source.update();
    // The day column is marked as a date before the table refers to it.
    Edit<LwColumn> day(source.object().columns().find("Day"));
    day->dataClass = DataClass::Date;
    day.update();
    Edit<LwCurrencyTable> table = builder.model().newCurrencyTable();
    // Associations name columns of the source by label, so these labels have to match the first
    // line of the file.
    table->associations = {{.role = AssociationRole::CurrencyDate, .label = "Day"},
                           {.role = AssociationRole::CountryCode, .label = "Country"},
                           {.role = AssociationRole::Label, .label = "Name"},
                           {.role = AssociationRole::Rate, .label = "Rate"}};
    table.update();
    // Taken after the source and the table were added, so Cancel is measured against a model that
    // has both.
    const std::string before = builder.text();
    const auto load = [&](const char* end) {
        test::onDialog([&, end](QWidget& window) {
            test::answer("OK");  // rates that all dates had until now
            test::press("Load Table");
            // The default currency and the franc: two lines for the same country make one currency
            // with two rates.
            EXPECT_EQ(builder.model().currencies().count(), 2u);
            test::checkWindow(window);
            test::onDialog([](QWidget&) {
                // A currency that is being added counts as fed with every role the table's
                // associations have, its label among them.
                EXPECT_FALSE(test::find("Currency label").isEnabled());  // the source gives it
                EXPECT_TRUE(test::find("Country code").isEnabled());
                test::press("Cancel");
            });
            test::press("Add New Currency");
            test::press(end);
        });
        test::choose(CurrencyTables);
    };
    load("Cancel");
    EXPECT_EQ(builder.text(), before);
    load("OK");
    // Keyed by the category of the date. The file has days, but the rates are expected under their
    // years.
    std::map<std::string, double> rates;
    for (const LwCurrencyRecord& each : builder.model().currencies())
        if (!each.isDefault())
            for (const LwCurrencyRate& rate : each.rates())
                rates[Edit<LwCurrencyRate>(rate)->date.name()] = Edit<LwCurrencyRate>(rate)->rate;
    EXPECT_EQ(rates["2023"], 2);
    EXPECT_EQ(rates["2024"], 4);

    // Pressing the button again lets go of the source, which has to clear the associations of the
    // base table.
    test::onDialog([](QWidget&) {
        test::press("Use an external currency data source");
        test::press("OK");
    });
    test::choose(CurrencyTables);
    EXPECT_TRUE(builder.model().currencyTable(CurrencyTableKind::Base).associations().empty());
}

// The comma is a decimal sign only where the region says so: "1,5" is 1.5 with a comma and
// unreadable with a point. Blanks around a number don't matter, and ".5" needs no digit before its
// sign.
TEST(CurrencyRates, AreReadAsTheyAreShown) {
    const struct {
        const char *text, *decimal;
        std::optional<double> rate;
    } cases[] = {{"1.5", ".", 1.5}, {"1,5", ",", 1.5}, {"1,5", ".", {}}, {"na", ".", 0},     {" 2 ", ".", 2},
                 {"-1", ".", {}},   {"", ".", {}},     {"1e5", ".", {}}, {"1.2.3", ".", {}}, {".5", ".", 0.5}};
    for (const auto& [text, decimal, rate] : cases) EXPECT_EQ(rateOf(text, decimal), rate) << text;
    // What is shown must be readable again. 0 takes the way through the text for no rate.
    for (const double rate : {0.0, 1.25, 1234.5}) EXPECT_EQ(rateOf(rateText(rate, ","), ","), rate);
}

}  // namespace
}  // namespace windows
