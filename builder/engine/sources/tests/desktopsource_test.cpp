/*
 * Writes one small table in many file formats and databases and checks that each gives the same
 * columns and rows, whether the engine reads it itself or through another process. Sources makes a
 * query for a file in the test model's folder, read loads its columns, and readRows opens, reads
 * and closes the source. Further tests cover the memory a sparse sheet takes, numbers kept as
 * text, the wording of errors, the listing of tables and the asking for sign-ons. Formats and
 * servers that the machine can't provide are left out or skipped.
 */
#include <gmock/gmock.h>

#include "builder/access/testfiles/bytewriter.h"
#include "builder/access/testfiles/tablefiles.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/engine/sources/desktopreader.h"
#include "builder/engine/sources/processreader.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/engine/sources/sourcelists.h"
#include "platform/sql/sql.h"
#include "platform/sql/tests/databases.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Keeps one model for all the queries of a test. The counter gives each query a name of its own.
struct Sources {
    // The file is named relative to the model's folder. The table is needed only where a file can
    // hold several, and stays empty for the others.
    Ref<Query> make(SourceType type, const std::string& file, const std::string& table = {}) {
        const Ref<Query> query = makeQuery("Query " + std::to_string(++count));
        QuerySettings settings = querySettings(query);
        settings.sourceType = type;
        settings.clientPath = model.file(file.c_str());
        settings.dataRange = table;
        EXPECT_EQ(QueryOk(query, settings), MessageId::None) << file;
        return query;
    }
    // A definition file for a database with the table.
    std::string define(const std::string& name, const std::string& connection) {
        // The name serves twice, as that of the file and as the key of the line with the
        // connection. It is returned so that the call can stand where make expects a file.
        tables::writeFile(model.file(name.c_str()), "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\n" + name + "=x;y;ODBC;" +
                                                        connection + "\nBEGIN SQL\nselect * from sales\nEND SQL\n");
        return name;
    }
    TestModel model;
    int count = 0;
};

// Day, name and price of each row as dates, texts and numbers are read, "-" for null.
std::vector<std::string> readRows(Ref<Query> query, const std::vector<Ref<Column>>& columns, bool byProcess) {
    QuerySettings settings = querySettings(query);
    settings.multiProcess = byProcess;
    EXPECT_EQ(QueryOk(query, settings), MessageId::None);
    EXPECT_EQ(OpenDataSource({}, query, Processes::AsQuerySays), MessageId::None);
    // Makes sure that the rows come the way that was asked for. Without this check, comparing both
    // ways could succeed although the engine read the file itself each time.
    EXPECT_EQ(dynamic_cast<ProcessReader*>(&openSource().reader()) != nullptr, byProcess);
    std::vector<std::string> lines;
    bool newRecord;
    Outcome error;
    while (GetSourceRow(query, newRecord, error)) {
        Status status;
        // Every read sets the status anew, so it is looked at before the next column is read. The
        // second row of the table becomes "- Bolts -3.000000", as it has no day.
        const std::uint32_t date = columnReader(columns[0]).date(status, error);
        std::string& line = lines.emplace_back(status == Status::Null ? "-" : std::to_string(date));
        const std::string name(columnReader(columns[1]).text(status));
        line += status == Status::Null ? " -" : " " + name;
        const double price = columnReader(columns[2]).number(status);
        line += status == Status::Null ? " -" : " " + std::to_string(price);
    }
    EXPECT_EQ(error, MessageId::None);
    CloseDataSource(query);
    return lines;
}

// The loaded columns, then the rows, which are the same through another process.
std::vector<std::string> read(Ref<Query> query) {
    // The text of a failure takes the place of the rows, so a failed comparison shows the reason.
    if (const Outcome error = DoLoadColumns(query); error != MessageId::None) return {error.text()};
    // The first line is kept for the columns, as in "Day@0 Name@1 Price@2 ".
    std::vector<std::string> lines(1);
    std::vector<Ref<Column>> columns;
    // A null column asks for the first one, and null comes back after the last.
    for (Ref<Column> column; (column = QueryNextColumn(query, column));) {
        lines[0] += ColumnGetName(column) + "@" + std::to_string(ColumnOffset(column)) + " ";
        columns.push_back(column);
    }
    // readRows takes three columns for granted. With another number the line of columns alone is
    // returned, and the caller's comparison fails and shows them.
    if (columns.size() != 3) return lines;
    ColumnSettings day = columnSettings(columns[0]);
    // In a text file the day is only text, such as 2003-12-01, and needs to be told the order of
    // its parts.
    day.dateInput = DateInput::Ymd;
    EXPECT_EQ(ColumnOk(columns[0], day), MessageId::None);
    EXPECT_FALSE(IsAnySourceColumnMismatched(query));

    const std::vector<std::string> rows = readRows(query, columns, false);
    // Kinds that a process can read are read a second time through it, and must give the very same
    // lines.
    if (ProcessReader::serves(QuerySourceType(query))) {
        EXPECT_EQ(readRows(query, columns, true), rows);
    }
    lines.insert(lines.end(), rows.begin(), rows.end());
    return lines;
}

TEST(DesktopSource, GivesTheSameTableAsEveryOtherKind) {
    Sources sources;
    const auto file = [&sources](const char* name) { return sources.model.file(name); };
    // An empty field stands for null here: the second row lacks the day, the third the name and
    // the price.
    tables::writeFile(file("sales.csv"), "Day,Name,Price\n2003-12-01,Schräuble,12.5\n,Bolts,-3\n1999-02-28,,\n");
    tables::writeDbf(file("sales.dbf"));
    tables::writeParadox(file("sales.db"));
    // "Again" is a query stored in the file over the table Sales, so that the same rows can be
    // read as a table and as a query.
    tables::writeAccess(file("sales.mdb"), {tables::salesTable()}, {{"Again", {{5, 0, "", "Sales"}}}});
    tables::writeLotus(file("sales.wk1"), tables::LotusVersion::Wk1);

    // Used for SQLite and for the server alike, with nulls where the text file has empty fields.
    constexpr const char* Table =
        "create table sales (\"Day\" date, \"Name\" varchar(20), \"Price\" double precision);"
        "insert into sales values ('2003-12-01', 'Schräuble', 12.5), (null, 'Bolts', -3), ('1999-02-28', null, null)";
    const std::string sqlite = file("sales.sqlite");

    const auto isSales =
        ElementsAre("Day@0 Name@1 Price@2 ", "20031201 Schräuble 12.500000", "- Bolts -3.000000", "19990228 - -");
    EXPECT_THAT(read(sources.make(SourceType::DelimitedWithNames, "sales.csv")), isSales);
    EXPECT_THAT(read(sources.make(SourceType::DBase, "sales.dbf")), isSales);
    EXPECT_THAT(read(sources.make(SourceType::FoxPro, "sales.dbf")), isSales);
    EXPECT_THAT(read(sources.make(SourceType::Paradox, "sales.db")), isSales);
    EXPECT_THAT(read(sources.make(SourceType::Access, "sales.mdb", "Sales")), isSales);
    EXPECT_THAT(read(sources.make(SourceType::AccessQuery, "sales.mdb", "Again")), isSales);
    EXPECT_THAT(read(sources.make(SourceType::LotusDatabase, "sales.wk1", "Sales")), isSales);
    const std::string connection = platform::sql::sqliteFile(sqlite, Table);
    EXPECT_THAT(read(sources.make(SourceType::DataSource, sources.define("lite.rqd", connection))), isSales);

    // When no such workbook can be written, only this kind is left out and the test goes on.
    if (tables::writeExcel(file("sales.xls"))) {
        EXPECT_THAT(read(sources.make(SourceType::ExcelDatabase, "sales.xls", "Sales")), isSales);
    }
    // The server has to come last, because skipping leaves the test at once and nothing after it
    // would be checked.
    const platform::sql::TestServer server;
    if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
    const std::string login =
        server.place() + "UID=tester;PWD=" + platform::sql::quoted(platform::sql::TestServer::Password);
    // The table must exist on the server before the query reads from it.
    ASSERT_TRUE(platform::sql::Connection::open(login)->run(Table));
    EXPECT_THAT(read(sources.make(SourceType::DataSource, sources.define("server.rqd", login))), isSales);
}

// A few cells can lie far apart.
TEST(DesktopSource, TakesNoMoreMemoryThanItsCells) {
    const TestModel model;
    std::string rows;
    // Rows 2 to 199 have a single 1 in XFD, the last of 16384 columns, which makes 198 cells.
    for (int row = 2; row < 200; ++row)
        rows += "<row r=\"" + std::to_string(row) + "\"><c r=\"XFD" + std::to_string(row) + "\"><v>1</v></c></row>";
    // The last cell lies in the last row a sheet can have. A full grid up to there would have
    // about 17 billion cells, of which 199 are filled.
    rows += "<row r=\"1048576\"><c r=\"XFD1048576\"><v>7</v></c></row>";
    const std::string path = model.file("corners.xlsx");
    tables::writeSheetXml(path, rows);
    // The second number in statm is the count of resident pages, so it is multiplied by the size
    // of a page.
    const auto memoryInUse = [] {
        std::size_t all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * static_cast<std::size_t>(getpagesize());
    };
    const std::size_t before = memoryInUse();
    const auto reader = makeReader(SourceType::ExcelDatabase);
    ASSERT_EQ(reader->open({.kind = SourceType::ExcelDatabase, .path = path, .dataRange = "Data$"}), MessageId::None);
    RowBlock block;
    std::size_t count = 0;
    double sum = 0;
    while (reader->next(block) == MessageId::None && block.rows() > 0) {
        count += block.rows();
        // Column XFD has the index 16383, as fields are counted from 0. Rows without a cell must
        // add 0.
        for (std::size_t row = 0; row < block.rows(); ++row) sum += block.field(row, 16383).real;
    }
    // The reader and its block still exist here, so what they hold is counted.
    EXPECT_LT(memoryInUse(), before + 100'000'000);
    // All rows but the first are given, also the empty ones in between: 1048576 - 1.
    EXPECT_EQ(count, 1048575u);
    // 198 cells of 1 and the 7 in the corner.
    EXPECT_EQ(sum, 205);
}

// Whatever separators the source's texts have.
TEST(DesktopSource, KnowsNumbersAmongTexts) {
    Sources sources;
    // The first price is a number in the sheet, the second a text that only looks like one.
    const tables::TestTable mixed{"Mixed", {{"Price", tables::TestTable::Type::Number}}, {{12.5}, {"1.250,5"}}};
    if (!tables::writeExcel(sources.model.file("mixed.xls"), {mixed}, {})) GTEST_SKIP() << "gnumeric isn't installed";
    const Ref<Query> query = sources.make(SourceType::ExcelDatabase, "mixed.xls", "Mixed$");
    QuerySettings settings = querySettings(query);
    // The separators apply to texts alone. "1.250,5" becomes 1250.5, while the number 12.5 must
    // stay as it is, although its point would separate thousands in a text.
    settings.thousandsSeparator = '.';
    settings.decimalPoint = ',';
    ASSERT_EQ(QueryOk(query, settings), MessageId::None);
    ASSERT_EQ(DoLoadColumns(query), MessageId::None);
    ASSERT_EQ(OpenDataSource({}, query), MessageId::None);
    const ColumnReader price = columnReader(QueryNextColumn(query, {}));
    bool newRecord;
    Outcome error;
    Status status;
    ASSERT_TRUE(GetSourceRow(query, newRecord, error));
    EXPECT_EQ(price.number(status), 12.5);
    ASSERT_TRUE(GetSourceRow(query, newRecord, error));
    EXPECT_EQ(price.number(status), 1250.5);
    CloseDataSource(query);
}

TEST(DesktopSource, SaysWhatIsWrongWithAFile) {
    Sources sources;
    tables::writeFile(sources.model.file("broken.dbf"), "nonsense");
    tables::writeAccess(sources.model.file("sales.mdb"));
    const Outcome broken = OpenDataSource({}, sources.make(SourceType::DBase, "broken.dbf"));
    EXPECT_EQ(broken, MessageId::CannotOpenDbase);
    EXPECT_THAT(broken.text(), testing::AllOf(HasSubstr("broken.dbf"), HasSubstr("(Data corrupted in file)")));
    // The path given to OpenDataSource goes before the query's own file. The reason is therefore a
    // missing file and no longer the corrupted data of broken.dbf.
    const Outcome missing =
        OpenDataSource(sources.model.file("missing.dbf"), sources.make(SourceType::DBase, "broken.dbf"));
    EXPECT_EQ(missing, MessageId::CannotOpenDbase);
    EXPECT_THAT(missing.text(), HasSubstr("(No such file"));
    // The file itself can be read, so the message has to name the table that isn't in it.
    const Outcome unknown = OpenDataSource({}, sources.make(SourceType::Access, "sales.mdb", "Nothing"));
    EXPECT_EQ(unknown, MessageId::CannotOpenAccess);
    EXPECT_THAT(unknown.text(), HasSubstr("\"Nothing\""));
}

TEST(DesktopSource, ListsTablesAndRanges) {
    const TestModel model;
    tables::writeAccess(model.file("sales.mdb"), {tables::salesTable()}, {{"Cheap", {{5, 0, "", "Sales"}}}});
    tables::writeLotus(model.file("sales.wk1"), tables::LotusVersion::Wk1);
    // LoadDataRangeIL gives one name a call and keeps its place in position, which must start at 0
    // and be passed on unchanged. An empty name ends the list, and so does an error, so a file of
    // the wrong kind gives an empty list too.
    const auto listed = [&model](const char* file, SourceType type) {
        std::vector<std::string> names;
        std::string name;
        std::size_t position = 0;
        while (LoadDataRangeIL(model.file(file), type, position, name) == MessageId::None && !name.empty())
            names.push_back(name);
        return names;
    };
    EXPECT_THAT(listed("sales.mdb", SourceType::Access), ElementsAre("Sales"));
    EXPECT_THAT(listed("sales.mdb", SourceType::AccessQuery), ElementsAre("Cheap"));
    EXPECT_THAT(listed("sales.wk1", SourceType::LotusDatabase), ElementsAre("Sales"));
    EXPECT_THAT(listed("sales.mdb", SourceType::DBase), ElementsAre());
}

TEST(SourceLists, AskForSignOnsBeforeABuild) {
    TestModel model;
    const Ref<Query> query = makeQuery("Sales");
    // The query is tied to the sign-on Shop through its database definition, which gives the
    // engine something to ask for.
    edit(query).database = makeDatabaseDefinition(query);
    const Ref<SignOn> shop = DatabaseCreate();
    ASSERT_EQ(DatabaseOk(shop, {.name = "Shop"}), MessageId::None);
    DatabaseListLink(shop);
    addSignOn(QueryDms(query), shop);
    int asked = 0;
    // The first question is answered with 1, which cancels, and each later one with 0, which
    // accepts.
    host().askSignOn = [&asked](std::string_view, std::string&, std::string&) { return asked++ == 0 ? 1 : 0; };

    // A query that is only populated needs no sign-on for creating, so nobody is asked.
    edit(query).status = SourceStatus::PopulateOnly;
    EXPECT_EQ(LoadPasswordsForCreate(), MessageId::None);
    EXPECT_EQ(asked, 0);
    // The cancelled sign-on isn't remembered and is asked for again by the next call. The accepted
    // one is, so three calls make two questions.
    EXPECT_EQ(LoadQueryPasswords(), MessageId::LoginCancelled);
    EXPECT_EQ(LoadQueryPasswords(), MessageId::None);
    EXPECT_EQ(LoadQueryPasswords(), MessageId::None);  // known by now
    EXPECT_EQ(asked, 2);
}

}  // namespace
}  // namespace engine
