// Sources of every kind that this machine can read, with the same small table in each.
#include "builder/access/testfiles/bytewriter.h"
#include "builder/access/testfiles/tablefiles.h"
#include "builder/modelaccess/sourcerows.h"
#include "builder/modelaccess/tests/shop.h"
#include "platform/sql/tests/databases.h"

namespace modelaccess {
namespace {

using testing::HasSubstr;

// Adds a way to turn a file of the shop's folder into a source of any type. The table argument
// names the table, query or range in files that can hold several, and stays empty for the others.
struct Kinds : Shop {
    LwDataSource make(SourceType type, const char* name, const std::string& table = {}) {
        Edit<LwDataSource> edit = model.newSource(type);
        // One test adds many sources to the same model, so each takes a name that is still free.
        edit->name = model.freeSourceName("Source");
        edit->path = file(name);
        edit->dataRange = table;
        return edit.update();
    }
};

// Its columns, then its rows.
std::string read(const LwDataSource& source) {
    // Puts the whole source on one line: a space after each column name, a "/" before each row and
    // a space before each value. An empty value leaves its space behind, so a row without a day
    // reads "/  Bolts -3".
    SourceRows rows(source);
    std::string text;
    for (const LwColumn& column : rows.columns()) text += column.name() + " ";
    // Asks for two rows at a time, so that the three rows of the table need a second call. count()
    // tells how many rows the last call brought.
    while (rows.read(2))
        for (std::size_t row = 0; row < rows.count(); ++row) {
            text += "/";
            for (std::size_t column = 0; column < rows.columns().size(); ++column)
                text += " " + std::string(rows.text(row, column));
        }
    return text;
}

TEST(SourceKinds, ShowTheSameTable) {
    Kinds kinds;
    const auto file = [&](const char* name) { return kinds.file(name); };
    // Small but awkward: a letter outside ASCII, a negative number, and empty fields of each
    // column type.
    tables::writeFile(file("sales.csv"), "Day,Name,Price\n20031201,Schräuble,12.5\n,Bolts,-3\n19990228,,\n");
    tables::writeDbf(file("sales.dbf"));
    tables::writeParadox(file("sales.db"));
    // "Again" is a query on the Sales table. It is read further down as a source type of its own
    // and must show the same rows.
    tables::writeAccess(file("sales.mdb"), {tables::salesTable()}, {{"Again", {{5, 0, "", "Sales"}}}});
    tables::writeLotus(file("sales.wk1"), tables::LotusVersion::Wk1);
    const std::string connection = platform::sql::sqliteFile(
        file("sales.sqlite"),
        "create table sales (\"Day\" date, \"Name\" varchar(20), \"Price\" double precision);"
        "insert into sales values ('2003-12-01', 'Schräuble', 12.5), (null, 'Bolts', -3), ('1999-02-28', null, null)");
    tables::writeFile(file("sales.rqd"), "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\nShop=x;y;ODBC;" + connection +
                                             "\nBEGIN SQL\nselect * from sales\nEND SQL\n");
    // The text file is checked against a written-out result, and the other kinds are then compared
    // with it. The date stored as 2003-12-01 in SQLite must also arrive as 20031201.
    const std::string csv = read(kinds.make(SourceType::DelimitedWithNames, "sales.csv"));
    EXPECT_EQ(csv, "Day Name Price / 20031201 Schräuble 12.5/  Bolts -3/ 19990228  ");
    EXPECT_EQ(read(kinds.make(SourceType::DBase, "sales.dbf")), csv);
    EXPECT_EQ(read(kinds.make(SourceType::FoxPro, "sales.dbf")), csv);
    EXPECT_EQ(read(kinds.make(SourceType::Clipper, "sales.dbf")), csv);
    EXPECT_EQ(read(kinds.make(SourceType::Paradox, "sales.db")), csv);
    EXPECT_EQ(read(kinds.make(SourceType::Access, "sales.mdb", "Sales")), csv);
    EXPECT_EQ(read(kinds.make(SourceType::AccessQuery, "sales.mdb", "Again")), csv);
    EXPECT_EQ(read(kinds.make(SourceType::LotusDatabase, "sales.wk1", "Sales")), csv);
    EXPECT_EQ(read(kinds.make(SourceType::DataSource, "sales.rqd")), csv);
    // Where no Excel file can be written this check is left out, and the test can still pass.
    if (tables::writeExcel(file("sales.xls"))) {
        EXPECT_EQ(read(kinds.make(SourceType::ExcelDatabase, "sales.xls", "Sales")), csv);
    }
}

TEST(SourceKinds, SayWhyTheyCannotBeRead) {
    Kinds kinds;
    tables::writeFile(kinds.file("broken.dbf"), "nonsense");
    // The message has to name the file, as the user may have many sources.
    EXPECT_THAT(failureOf([&] { kinds.make(SourceType::DBase, "broken.dbf"); }).text, HasSubstr("broken.dbf"));

    // A user who gives no password can try again.
    const std::string connection =
        platform::sql::sqliteFile(kinds.file("a.sqlite"), "create table t (a int); insert into t values (7)");
    tables::writeFile(kinds.file("a.rqd"), "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\nShop=x;y;ODBC;" + connection +
                                               ";UID=%s;PWD=%s\nBEGIN SQL\nselect a from t\nEND SQL\n");
    // The %s marks in the connection ask for a user and a password. The host has no sign-on to
    // give yet, which counts as cancelling and not as a wrong password.
    EXPECT_EQ(failureOf([&] { kinds.make(SourceType::DataSource, "a.rqd"); }).number, MessageId::LoginCancelled);
    kinds.host.signOn = SignOn{"Shop", "me", "mine"};
    // The file is the same as in the failed attempt, so the refusal has left nothing behind that
    // stands in the way.
    EXPECT_EQ(read(kinds.make(SourceType::DataSource, "a.rqd")), "a / 7");

    // Letters of another character set are there again as soon as the right one is chosen.
    tables::writeFile(kinds.file("ansi.csv"), "Name\nSchr\xE4uble\n");
    // The byte E4 is ä in the Windows character set and õ in the OEM one. The same edit switches
    // there and back, and the ä returns because the bytes are read again from the file.
    Edit<LwDataSource> ansi(kinds.make(SourceType::DelimitedWithNames, "ansi.csv"));
    ansi->characterType = CharacterType::Oem;
    EXPECT_EQ(read(ansi.update()), "Name / Schrõuble");
    ansi->characterType = CharacterType::Ansi;
    EXPECT_EQ(read(ansi.update()), "Name / Schräuble");
}

}  // namespace
}  // namespace modelaccess
