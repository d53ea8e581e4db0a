// The sheets of sources, columns and sign-ons, and the SQL of a query, used as a person would use them.
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTabBar>

#include "builder/language/preferences.h"
#include "builder/windows/tests/drags.h"
#include "builder/windows/views/sources/modifysql.h"
#include "desktop/lists/datagrid.h"
#include "desktop/text.h"
#include "platform/sql/tests/databases.h"

namespace windows {
namespace {

using namespace desktop;

// Goes through all pages that can be shown, then presses this button.
void visitPages(std::string_view end, bool look = true) {
    // The script is set up before the sheet opens, because the sheet is modal and showProperties()
    // returns only once it is closed. It runs after visitPages() has returned, so it captures by
    // value; the text behind end must still be there then, as a literal is.
    test::onDialog([=](QWidget& sheet) {
        auto& tabs = test::find<QTabBar>("tabs");
        for (int tab = 0; tab < tabs.count(); ++tab) {
            if (!tabs.isTabEnabled(tab)) continue;
            tabs.setCurrentIndex(tab);
            test::settle();
            if (look) test::checkWindow(sheet);
        }
        // The button is pressed only after the last page, so that what a page does when it is
        // shown or left has happened before the sheet ends.
        test::press(end);
    });
}

// Opens the sheet of each source, column and sign-on, turns all its pages and presses OK. The text
// of the model must then be the same as before, which fails as soon as a page writes back a value
// in another form than it was read.
TEST(SourceSheets, LeaveNoTraceWhenNothingIsChanged) {
    Drags builder;
    ASSERT_TRUE(builder.openEverything());
    language::GetMainPreferences().OverridePreference(MessageId::KeySQLView, "1",
                                                      language::PreferenceSource::CommandLine);
    const std::string before = builder.text();
    std::vector<LwObject> all;
    for (const LwDataSource& source : builder.model().sources()) {
        // Skips the columns of a package too, not just the package itself.
        if (source.kind() == ObjectType::PackageSource) continue;
        all.push_back(source);
        for (const LwColumn& column : source.columns()) all.push_back(column);
    }
    for (const LwSignOn& signOn : builder.model().signOns()) all.push_back(signOn);
    std::set<ObjectType> looked;
    for (const LwObject& object : all) {
        SCOPED_TRACE(object.name());
        // insert() gives true in .second only for a kind that wasn't in the set yet. So the
        // windows are checked for the first object of each kind, while the pages are turned and
        // the text compared for all of them.
        visitPages("OK", looked.insert(object.kind()).second);
        EXPECT_TRUE(builder.window.showProperties(object));
        EXPECT_EQ(builder.text(), before);
    }
    // Keeps the test from passing on a model that has too few kinds of objects to say anything.
    EXPECT_GE(looked.size(), 4u);
}

TEST(SourceSheets, ChangeASourceAndTakeItBack) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const LwDataSource sales = builder.model().sources().find("Sales");
    const std::string before = builder.text();
    // One script for both ends. It runs with Cancel first, which must leave the text as it was,
    // and then with OK on the same unchanged source, so both runs meet the same questions.
    const auto change = [&](const char* end) {
        test::onDialog([=](QWidget&) {
            test::pick("Character set", "DOS code page (OEM)");
            // Typed as two characters, a backslash and a t; the model gets the one tab character
            // that is compared below.
            test::enter("Field delimiter", "\\t");
            test::press("Server");
            // Prepared for the question that the next Ctrl+PgDown raises, not for the button just
            // pressed. As the page stays, the path is entered there and the same key is pressed a
            // second time to go on.
            test::answer("No");  // no path there was given: the page stays
            test::key("Ctrl+PgDown");
            test::enter("Server data file", "/srv/sales.csv");
            test::key("Ctrl+PgDown");
            test::press("Dimvault creation");
            EXPECT_FALSE(test::find("Default").isEnabled());
            test::enter("Decimal separator", ",");
            test::answer("OK");  // what is lost for the speed
            test::press("Maximize data access speed");
            // Only OK leads to this question, so with Cancel no answer is prepared that nobody
            // asks for. The string_view compares the letters; two char pointers would compare
            // addresses.
            if (std::string_view(end) == "OK") test::answer("No");  // other sources stay where they are
            test::press(end);
        });
        builder.window.showProperties(sales);
    };
    change("Cancel");
    EXPECT_EQ(builder.text(), before);
    change("OK");
    const Edit<LwDataSource> now(sales);
    EXPECT_EQ(now->characterType, CharacterType::Oem);
    EXPECT_EQ(now->fieldSeparator, "\t");
    EXPECT_EQ(now->serverPath, "/srv/sales.csv");
    EXPECT_TRUE(now->onServer);
    EXPECT_EQ(now->status, SourceStatus::PopulateOnly);
    EXPECT_EQ(now->decimalPoint, ',');
    EXPECT_STREQ(builder.window.kind(sales).icon(sales), "data-source-server");
    // A single Undo has to take back all that the sheet changed, from the character set to the
    // decimal separator, so OK may make only one step of it.
    test::choose(Undo);
    EXPECT_EQ(builder.text(), before);
}

TEST(SourceSheets, KeepTheColumnsWhenTheTypeChanges) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const LwDataSource sales = builder.model().sources().find("Sales");
    // Counted before the sheet opens, since the test compares this number with the one after the
    // new type is set. It doesn't look at the names of the columns.
    const std::size_t columns = sales.columns().count();
    test::onDialog([](QWidget&) {
        test::pick("Source type", "Delimited-field text");
        test::press("OK");
    });
    EXPECT_TRUE(builder.window.showProperties(sales));
    EXPECT_EQ(Edit<LwDataSource>(sales)->type, SourceType::Delimited);
    EXPECT_EQ(sales.columns().count(), columns);
}

TEST(SourceSheets, CalculateAColumn) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const LwDataSource sales = builder.model().sources().find("Sales");
    builder.select(SourcesView, sales);
    test::onDialog([](QWidget& sheet) {
        test::type("Half");
        // Stands inside the script of the sheet and before the press that opens the question: a
        // script has to wait for its dialog. The OK in it takes the numeric answer, which is why
        // the column is a Quantity at the end.
        test::onDialog([](QWidget& question) {
            test::checkWindow(question);
            test::press("OK");  // numeric
        });
        test::press("Calculated");
        // Answers the message that the first OK brings up while the calculation is empty. The
        // sheet stays open, so the calculation can be entered and OK pressed again.
        test::answer("OK");  // without a calculation there is nothing to be calculated
        test::press("OK");
        test::enter("Calculation", "\"Revenue\" / 2");
        test::checkWindow(sheet);
        test::press("OK");
    });
    test::choose(InsertColumn);
    const LwColumn half = sales.columns().find("Half");
    // Stops the test here if the column wasn't made, as the lines below read from it.
    ASSERT_TRUE(half);
    EXPECT_EQ(half.kind(), ObjectType::CalculatedColumn);
    EXPECT_EQ(builder.window.activeView()->selectedObject(), half);
    EXPECT_EQ(Edit<LwColumn>(half)->dataClass, DataClass::Quantity);
}

TEST(SourceSheets, KeepPasswordsToThemselves) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    language::GetMainPreferences().OverridePreference(MessageId::KeySQLView, "1",
                                                      language::PreferenceSource::CommandLine);
    Edit<LwSignOn> made = builder.model().newSignOn();
    made->name = "Warehouse";
    made->databaseTypeName = "Nowhere";  // isn't installed here
    const LwSignOn signOn = made.update();
    test::onDialog([](QWidget& sheet) {
        test::enter("User ID", "reader");
        // A new sign-on asks for its password each time, so the field is closed until "Prompt for
        // password" is pressed. Pressing it again further below switches the asking back on, and
        // the stored password is gone after that.
        EXPECT_FALSE(test::find("Password").isEnabled());
        test::press("Prompt for password");
        test::enter("Password", "open sesame");
        test::checkWindow(sheet);
        // Ctrl+PgDown leaves the page and brings up a dialog in which the password is typed once
        // more, so its script is set up before the key.
        test::onDialog([](QWidget&) {
            test::type("open sesame");
            test::press("OK");
        });
        test::key("Ctrl+PgDown");
        test::checkWindow(sheet);
        test::key("Ctrl+PgDown");
        test::onDialog([](QWidget& text) {
            test::checkWindow(text);
            test::enter("Connection", "Server=w;UID=%s;PWD=%s");
            test::press("OK");
        });
        test::press("Edit");
        test::checkWindow(sheet);
        test::press("OK");
    });
    EXPECT_TRUE(builder.window.showProperties(signOn));
    const Edit<LwSignOn> now(signOn);
    EXPECT_EQ(now->password.view(), "open sesame");
    EXPECT_EQ(now->connection.view(), "Server=w;UID=%s;PWD=%s");
    EXPECT_EQ(now->databaseTypeName, "Nowhere");
    // The password is in the model, as read above, but not readable in its text. Looking for one
    // word of it also finds a password that was written only in part.
    EXPECT_EQ(builder.text().find("sesame"), std::string::npos);
    // Who is asked each time has none. One that was typed into the connection text isn't seen again.
    test::onDialog([](QWidget& sheet) {
        const auto edit = [&](std::string_view typed) {
            // Capturing by reference works here because press("Edit") returns only when the dialog
            // is closed, so typed is still there while the script runs.
            test::onDialog([&](QWidget&) {
                EXPECT_FALSE(test::find<QPlainTextEdit>("Connection").toPlainText().contains("sesame"));
                test::enter("Connection", typed);
                test::press("OK");
            });
            test::press("Edit");
            EXPECT_EQ(sheet.findChild<QLabel*>("Connection String")->text(), "UID=%s;PWD=*****;Server=w");
        };
        test::press("Prompt for password");
        test::key("Ctrl+PgDown");
        test::key("Ctrl+PgDown");
        // The braces hold a semicolon inside the password. Cutting the text at each semicolon
        // would hide "{open" and leave "sesame}" to be seen, so the label has to show the whole
        // value as stars.
        edit("UID=%s;PWD={open;sesame};Server=w");
        // Enters the text with the stars, as someone would who changes nothing. They mustn't
        // become the password: at the end the connection still has {open;sesame}.
        edit("UID=%s;PWD=*****;Server=w");
        test::press("OK");
    });
    EXPECT_TRUE(builder.window.showProperties(signOn));
    EXPECT_TRUE(Edit<LwSignOn>(signOn)->password.empty());
    EXPECT_EQ(Edit<LwSignOn>(signOn)->connection.view(), "UID=%s;PWD={open;sesame};Server=w");
}

TEST(ModifySql, TriesWhatIsTypedAndTakesItBack) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const std::string secret = "hidden words";
    const std::string connection =
        platform::sql::sqliteFile(builder.file("sales.sqlite"),
                                  "create table sales (product varchar(20), revenue double precision);"
                                  "insert into sales values ('Lined', 12.5), ('Sketchbook', 3)");
    // The stream is a temporary, so the file is written and closed at the end of this statement,
    // before a source points to it.
    std::ofstream(builder.file("sales.rqd")) << "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\nShop=x;y;ODBC;" << connection
                                             << ";PWD=" << secret << "\nBEGIN SQL\nselect * from sales\nEND SQL\n";
    Edit<LwDataSource> made = builder.model().newSource(SourceType::DataSource);
    made->name = "Query";
    made->path = builder.file("sales.rqd");
    const LwDataSource query = made.update();
    // Of the two rows only 'Lined' with 12.5 is above 5, hence one row in the preview. The comment
    // at the end would swallow anything added on the same line, and the non-breaking space, which
    // Qt's toPlainText() turns into a plain one, must come back as typed.
    const std::string before = builder.text(), sql = "select * from sales where revenue > 5 -- prix\u00a0net";
    const auto change = [&](const char* end) {
        test::onDialog([=](QWidget& sheet) {
            test::checkWindow(sheet);
            test::find("SQL").setFocus();
            test::key("Ctrl+A");
            test::type("select * from nowhere");
            // There is no table of this name, so leaving the page brings up a refusal. Its labels
            // may not show the password, though the connection that was tried contains it.
            test::onDialog([=](QWidget& refusal) {
                test::checkWindow(refusal);
                for (const QLabel* label : refusal.findChildren<QLabel*>())
                    EXPECT_FALSE(label->text().contains(qt(secret)));
                test::press("OK");
            });
            test::key("Ctrl+PgDown");
            test::key("Ctrl+A");
            test::type(sql);
            test::key("Ctrl+PgDown");
            const GridRows* rows = test::find<DataGrid>("preview").rows();
            // ASSERT_TRUE returns from this script only, not from the test, and it can stand here
            // because the script returns nothing.
            ASSERT_TRUE(rows);
            EXPECT_EQ(rows->rowCount(), 1);
            EXPECT_EQ(rows->text(0, 0), "Lined");
            test::checkWindow(sheet);
            test::press(end);
        });
        return modifySql(builder.window, query);
    };
    EXPECT_FALSE(change("Cancel"));
    EXPECT_EQ(builder.text(), before);
    EXPECT_TRUE(change("OK"));
    EXPECT_EQ(Edit<LwDataSource>(query)->sql, sql);

    // What the database refused was logged, without its password.
    builder.text();
    for (const auto& entry : std::filesystem::recursive_directory_iterator(builder.folder.file(""))) {
        // The .rqd file is left out because the test itself wrote the password into it. Every
        // other file in the folder is searched.
        if (!entry.is_regular_file() || entry.path().extension() == ".rqd") continue;
        EXPECT_EQ(platform::readFile(entry.path()).value().find(secret), std::string::npos) << entry.path();
    }
}

}  // namespace
}  // namespace windows
