/*
 * Tests database sources from the text of a definition file up to rows, sign-ons and scales. The
 * first group parses definitions or fills them by functions, without a database. The second writes
 * a definition file through the Database helper, applies it with use(), and then loads columns or
 * opens the source. Some of these tests read an SQLite file; those that need a server are skipped
 * when none runs.
 */
#include "builder/engine/sources/databasesource.h"

#include <gmock/gmock.h>

#include <fstream>
#include <random>

#include "builder/access/testfiles/bytewriter.h"
#include "builder/engine/model/directory.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/engine/sources/sqlservices.h"
#include "platform/directory/directory.h"
#include "platform/directory/directoryfile.h"
#include "platform/sql/sql.h"
#include "platform/sql/tests/databases.h"

namespace engine {
namespace {

using platform::sql::sqliteFile;
using testing::ElementsAre;
using testing::HasSubstr;

// The lines that most texts here begin with. Under this structure the DATABASE line holds a count
// and the names follow on lines of their own.
constexpr const char* Head = "MIRVANE QUERY\nSTRUCTURE,1,3\n";

Outcome parse(const std::string& text, QueryDefinition& definition, std::uint32_t isolationLevel = 0) {
    return parseQueryDefinition(text, "own.rqd", isolationLevel, "other.rqd", definition);
}

TEST(QueryDefinition, NamesDatabasesSqlAndColumns) {
    QueryDefinition file;
    // Checks what the parser puts up with: a blank before the first word, both kinds of line ends,
    // blanks around a connection and an unknown line at the end. Only the first equals sign
    // divides name from connection, so "UID=%s" stays whole. Between BEGIN SQL and END SQL a line
    // that starts with TITLE is plain text.
    ASSERT_EQ(
        parse(" MIRVANE QUERY\r\nSTRUCTURE,1,3\r\nTITLE,Sales, all\r\nDATABASE,2\r\nSales = a;b;PG;UID=%s \r\nStock\r\n"
              "ISOLATIONLEVEL,2\r\n  BEGIN SQL\r\nselect a,\r\nTITLE, COLUMN from t\r\nEND SQL\r\n"
              "COLUMN,x,First\r\nAGGREGATE,y,Second\r\nother\r\n",
              file),
        MessageId::None);
    EXPECT_EQ(file.title, "Sales, all");
    ASSERT_EQ(file.databases.size(), 2u);
    EXPECT_EQ(file.databases[0].name, "Sales");
    EXPECT_EQ(file.databases[0].connection, "a;b;PG;UID=%s");
    EXPECT_EQ(file.databases[1].name, "Stock");
    EXPECT_EQ(file.sql, "select a,\nTITLE, COLUMN from t\n");
    ASSERT_EQ(file.columns.size(), 2u);
    EXPECT_EQ(file.columns[1].name, "Second");
    EXPECT_TRUE(file.columns[1].isAggregate);

    // The older structure has the name on the DATABASE line itself. END SQL counts without a line
    // break behind it too.
    QueryDefinition old;
    ASSERT_EQ(parse("MIRVANE QUERY\nSTRUCTURE,1,1\nDATABASE,Sales\nBEGIN SQL\nx\nEND SQL", old), MessageId::None);
    EXPECT_EQ(old.databases[0].name, "Sales");
}

TEST(QueryDefinition, SaysWhatIsWrong) {
    // Each text breaks one rule. What is missing at the end, such as the SQL, its END SQL or a
    // database, is incomplete; SQL that is there but empty is a syntax error.
    const struct {
        std::string text;
        Outcome error;
    } cases[] = {
        {"select 1", MessageId::QueryDefinitionInvalid},
        {"MIRVANE QUERY\nTITLE,x\n", MessageId::QueryDefinitionSyntax},
        {"MIRVANE QUERY\nSTRUCTURE,2,1\n", MessageId::QueryDefinitionNotSupported},
        {std::string(Head) + "TITLE\n", MessageId::QueryDefinitionSyntax},
        {std::string(Head) + "DATABASE,1\n=x\n", MessageId::QueryDefinitionSyntax},
        {std::string(Head) + "DATABASE,1\nSales\n", MessageId::QueryDefinitionIncomplete},
        {std::string(Head) + "DATABASE,1\nSales\nBEGIN SQL\nselect 1\n", MessageId::QueryDefinitionIncomplete},
        {std::string(Head) + "DATABASE,1\nSales\nBEGIN SQL\nEND SQL\n", MessageId::QueryDefinitionSyntax},
        {std::string(Head) + "BEGIN SQL\nselect 1\nEND SQL\n", MessageId::QueryDefinitionIncomplete},
    };
    for (const auto& [text, error] : cases) {
        QueryDefinition file;
        EXPECT_EQ(parse(text, file), error) << text;
    }
}

// As programs around the engine use it.
TEST(QueryDefinition, IsFilledAndReadByFunctions) {
    QueryDefinition* const buffer = AllocateQueryFileBuffer();
    EXPECT_EQ(registerQueryQDB("Shop  ", " x;y;PG;z ", buffer), MessageId::None);
    EXPECT_EQ(registerQueryQDB("Stock", " ", buffer), MessageId::None);
    // A name of blanks alone is refused and adds nothing, so the walk below finds two databases.
    EXPECT_EQ(registerQueryQDB("  ", "x", buffer), MessageId::QueryDefinitionSyntax);
    registerQueryColumn('C', "Day", "Day", buffer);
    registerQueryColumn('A', "Total", "Total", buffer);
    registerQuerySQL("select 1", buffer);
    EXPECT_STREQ(GetQuerySQL(buffer), "select 1");

    const char *connection, *name, *text;
    bool isAggregate;
    // True starts from the first database and false goes on from there. Stock was given a blank
    // connection, which comes back as null; a null name marks the end.
    EXPECT_STREQ(GetQueryNextQDB(true, connection, buffer), "Shop");
    EXPECT_STREQ(connection, "x;y;PG;z");
    EXPECT_STREQ(GetQueryNextQDB(false, connection, buffer), "Stock");
    EXPECT_EQ(connection, nullptr);
    EXPECT_EQ(GetQueryNextQDB(false, connection, buffer), nullptr);
    // Positions count from 0, so 1 is Total, and 2 lies behind the last and gives false.
    EXPECT_TRUE(GetQueryColumn(1, isAggregate, name, text, buffer));
    EXPECT_TRUE(isAggregate);
    EXPECT_STREQ(name, "Total");
    EXPECT_FALSE(GetQueryColumn(2, isAggregate, name, text, buffer));

    // Empties the buffer for another use but doesn't free it.
    EXPECT_EQ(InitializeQueryFileBuffer(buffer), MessageId::None);
    EXPECT_EQ(GetQueryColumnCount(buffer), 0u);
    FreeQueryFileBuffer(buffer);
    EXPECT_EQ(GetQuerySQL(nullptr), nullptr);
}

TEST(QueryDefinition, MayHoldAnything) {
    const TestModel model;  // hears of isolation levels and map files
    const std::string good = std::string(Head) +
                             "TITLE,a\nDATABASE,2\nA=b\nC\nISOLATIONLEVEL,2\nMAPFILE,x\nBEGIN SQL\nx\nEND "
                             "SQL\nCOLUMN,a,b\n";
    // A fixed seed gives the same 2000 texts in each run, so a failure can be repeated.
    std::mt19937 random(3);
    for (int round = 0; round < 2000; ++round) {
        std::string text = good;
        // Puts in a line break, comma, equals sign, digit, zero byte or letter: characters that
        // can shift the parser's lines and fields.
        for (int changes = 0; changes < 4; ++changes) text[random() % text.size()] = "\n,=1\0S"[random() % 6];
        // Cuts the text at a random length, which may be 0. Each round starts from the good text
        // again, so the size to divide by is never 0.
        text.resize(random() % text.size());
        QueryDefinition file;
        // The outcome doesn't matter; the test is that the parser comes back from each text.
        parse(text, file, 1);
    }
}

// A query together with the definition file that it reads. The constructor only writes the file,
// so that a test can still change it and can check what use() answers. The model must stay the
// first member: makeQuery runs in the initializer list and needs it.
struct Database {
    explicit Database(const std::string& connection, const char* sql = "select day, name, price from sale",
                      const char* columns = "COLUMN,1,Date\nCOLUMN,2,Product\nCOLUMN,3,Revenue\n")
        : query(makeQuery("Sales")) {
        definition = model.file("sales.rqd");
        std::ofstream(definition) << Head << "DATABASE,1\nShop=x;y;ODBC;" << connection << "\nBEGIN SQL\n"
                                  << sql << "\nEND SQL\n"
                                  << columns;
    }
    Outcome use() {
        QuerySettings settings = querySettings(query);
        settings.sourceType = SourceType::DataSource;
        settings.clientPath = definition;
        return QueryOk(query, settings);
    }
    TestModel model;
    Ref<Query> query;
    std::string definition;
};

// The second row has neither day nor price, for the tests of null.
constexpr const char* Sales =
    "create table sale (day date, name varchar(20), price double);"
    "insert into sale values ('2003-12-01', 'Nuts', 12.5), (null, 'Bolts', null)";

TEST(DatabaseSource, IsReadByItsDefinitionFile) {
    // The process number keeps test programs that run at the same time from sharing a file.
    const std::string file = "/tmp/sales" + std::to_string(getpid()) + ".db";
    Database sales(sqliteFile(file, Sales));
    ASSERT_EQ(sales.use(), MessageId::None);
    // The type is the third part of the connection text "x;y;ODBC;...".
    EXPECT_EQ(DatabaseGetType(FindDBByName("Shop")), "ODBC");
    ASSERT_EQ(DoLoadColumns(sales.query), MessageId::None);
    std::vector<std::string> columns;
    for (Ref<Column> column; (column = QueryNextColumn(sales.query, column));) columns.push_back(ColumnGetName(column));
    EXPECT_THAT(columns, ElementsAre("Date", "Product", "Revenue"));
    EXPECT_FALSE(IsAnySourceColumnMismatched(sales.query));

    // Another file can stand in for a cube when it has the same columns at the same places.
    const Ref<Cube> cube = CubeCreate();
    const std::string other = sales.model.file("other.rqd");
    // The same columns, then two that have changed places, then one too few.
    for (const auto& [names, fits] : {std::pair("COLUMN,1,Date\nCOLUMN,2,Product\nCOLUMN,3,Revenue\n", true),
                                      std::pair("COLUMN,1,Date\nCOLUMN,2,Revenue\nCOLUMN,3,Product\n", false),
                                      std::pair("COLUMN,1,Date\nCOLUMN,2,Product\n", false)}) {
        // The SQL gives a single column, yet the first case fits: the names in the definition file
        // are compared, not the result.
        std::ofstream(other) << Head << "DATABASE,1\nShop\nBEGIN SQL\nselect 1\nEND SQL\n" << names;
        EXPECT_EQ(static_cast<bool>(CubySetSource(cube, sales.query, other, "", false)), fits) << names;
        if (!fits) {
            EXPECT_EQ(GetErrorNumberVar(), MessageId::DataSourceReadError);
        }
        // An empty path takes the other file away again before the next case.
        CubySetSource(cube, sales.query, "", "", false);
    }

    // Both ways of reading must give the same rows: within one process, and with the query's own
    // setting, which allows several.
    for (const Processes processes : {Processes::One, Processes::AsQuerySays}) {
        QuerySettings settings = querySettings(sales.query);
        settings.multiProcess = processes == Processes::AsQuerySays;
        ASSERT_EQ(QueryOk(sales.query, settings), MessageId::None);
        ASSERT_EQ(OpenDataSource("", sales.query, processes), MessageId::None);
        bool newRecord;
        Outcome error;
        Status status;
        ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
        // A date comes as one number, year, month and day: 2003-12-01 is 20031201.
        EXPECT_EQ(columnReader(QueryFindColumnByName(sales.query, "Date")).date(status, error), 20031201u);
        EXPECT_EQ(columnReader(QueryFindColumnByName(sales.query, "Revenue")).number(status), 12.5);
        ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
        // Read for the status alone; the number that comes with a null means nothing.
        columnReader(QueryFindColumnByName(sales.query, "Revenue")).number(status);
        EXPECT_EQ(status, Status::Null);
        EXPECT_FALSE(GetSourceRow(sales.query, newRecord, error));
        EXPECT_EQ(CloseDataSource(sales.query), MessageId::None);
    }
    std::filesystem::remove(file);
}

TEST(DatabaseSource, LeavesOutWhatIsNoDataOfItsOwn) {
    const std::string file = "/tmp/totals" + std::to_string(getpid()) + ".db";
    Database sales(sqliteFile(file, Sales), "select day, price, price as total from sale",
                   "COLUMN,1,N/A\nCOLUMN,2,Price\nAGGREGATE,3,Total\n");
    ASSERT_EQ(sales.use(), MessageId::None);
    ASSERT_EQ(DoLoadColumns(sales.query), MessageId::None);
    // A field that the definition file calls N/A makes no column, and the check below doesn't
    // count that as a mismatch.
    EXPECT_FALSE(QueryFindColumnByName(sales.query, "N/A"));
    // The offset is the place in the result, counted from 0. Price stays at 1 although no column
    // stands for place 0.
    EXPECT_EQ(ColumnOffset(QueryFindColumnByName(sales.query, "Price")), 1u);
    EXPECT_FALSE(IsAnySourceColumnMismatched(sales.query));
    EXPECT_EQ(columnSettings(QueryFindColumnByName(sales.query, "Price")).dataClass, DataClass::Quantity);
    // Price and Total hold the same numbers; the word AGGREGATE alone makes the second one
    // ignored.
    EXPECT_EQ(columnSettings(QueryFindColumnByName(sales.query, "Total")).dataClass, DataClass::Ignore);
    std::filesystem::remove(file);
}

TEST(DatabaseSource, TellsWhetherItsResultChanged) {
    const std::string file = "/tmp/result" + std::to_string(getpid()) + ".db";
    Database sales(sqliteFile(file, Sales));
    ASSERT_EQ(sales.use(), MessageId::None);
    // Describes the result anew at each call and frees it with the function that belongs to it.
    const auto result = [&sales] {
        return std::unique_ptr<DAReference, decltype(&APP_Free_DAReference)>(APP_GetSQL_DAReference(sales.query),
                                                                             APP_Free_DAReference);
    };
    const auto before = result();
    ASSERT_TRUE(before);
    EXPECT_EQ(before->columns[0].name, "day");  // not the definition file's name

    DmsSetUserEditable(QueryDms(sales.query), true);
    // Another filter leaves the columns alone and gives 0. One column fewer, another order or
    // another name differs. The last statement can't be run, so its description is null, which
    // differs too.
    const std::pair<const char*, std::uint32_t> cases[] = {
        {"select day, name, price from sale where price > 1", 0},
        {"select day, name from sale", 0x8900},
        {"select name, day, price from sale", 0x8900},
        {"select day, name, price as cost from sale", 0x8900},
        {"select nothing", 0x8900},
    };
    for (const auto& [sql, answer] : cases) {
        setText(edit(QueryDms(sales.query)).sql, sql);
        // The new description lives until the end of this statement, long enough for the
        // comparison.
        EXPECT_EQ(APP_Compare_DAReference(before.get(), result().get()), answer) << sql;
    }
    std::filesystem::remove(file);
}

TEST(DatabaseSource, LeavesItsDialogsToTheHost) {
    const TestModel model;
    std::uint32_t length = 0;
    char text[8] = "";
    // No dialog is registered yet, so both calls give NoSqlDialog.
    EXPECT_EQ(Call_sqlDbList(sizeof text, &length, text), -20);
    EXPECT_EQ(Call_sqlConnectionString(nullptr, "Shop", "PG", sizeof text, &length, text), -20);
    SetCallBackSqlConnectionString(
        [](void*, const char* signOn, const char* type, std::uint32_t size, std::uint32_t* length, char* buffer) {
            *length = static_cast<std::uint32_t>(std::snprintf(buffer, size, "%s:%s", signOn, type));
            return 0;
        });
    EXPECT_EQ(Call_sqlConnectionString(nullptr, "Shop", "PG", sizeof text, &length, text), 0);
    // Seven characters and the zero just fill the buffer of 8; the length leaves the zero out.
    EXPECT_STREQ(text, "Shop:PG");
    EXPECT_EQ(length, 7u);
    // The registered function would outlive this test, so it is taken back.
    SetCallBackSqlConnectionString({});
}

TEST(DatabaseSource, AsksForAnotherSignOn) {
    const platform::sql::TestServer server;
    if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
    // The two %s leave room for the user and password that the host is asked for.
    Database sales(server.place() + "UID=%s;PWD=%s", "select 1 as a, 2 as b, 3 as c");
    ASSERT_EQ(sales.use(), MessageId::None);
    int asked = 0;
    host().askSignOn = [&asked](std::string_view, std::string& user, std::string& password) {
        user = "tester";
        // Wrong the first time, right from then on.
        password = asked++ == 0 ? "wrong" : platform::sql::TestServer::Password;
        return 0;
    };
    // Cancel ends the first opening with LoginInvalid. The second must succeed after just one more
    // question, so the count ends at 2.
    sales.model.host.answer(MessageId::DatabaseAccessDenied, {Answer::Cancel, Answer::Ok});
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::LoginInvalid);
    EXPECT_THAT(sales.model.host.textOf(MessageId::DatabaseAccessDenied),
                testing::AllOf(HasSubstr("'Shop'"), HasSubstr("'tester'")));
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::None);
    EXPECT_EQ(asked, 2);
    CloseDataSource(sales.query);
}

TEST(DatabaseSource, LetsTheUserStopWhatTakesLong) {
    const platform::sql::TestServer server;
    if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
    const std::string login = server.place() + "UID=tester;PWD=" + platform::sql::quoted(server.Password);
    // The rows come after a minute, so a quick end can only come from the stop.
    Database sales(login, "select 1 as a, 2 as b, 3 as c from pg_sleep(60)");
    ASSERT_EQ(sales.use(), MessageId::None);
    std::string events;
    host().errorBar = [&events](ErrorBarEvent event) {
        events += event == ErrorBarEvent::Open ? "shown " : event == ErrorBarEvent::Close ? "gone" : "";
    };
    // Asks for the stop only once the bar has been shown, which proves that it opens before the
    // wait is over.
    host().abortRequested = [&events](int&, int&) { return !events.empty(); };
    // Opening succeeds; the wait, and so the stop, falls into the reading of the first row.
    ASSERT_EQ(OpenDataSource("", sales.query), MessageId::None);
    bool newRecord;
    Outcome error;
    EXPECT_FALSE(GetSourceRow(sales.query, newRecord, error));
    EXPECT_EQ(error, MessageId::Cancelled);
    EXPECT_EQ(events, "shown gone");
    CloseDataSource(sales.query);
}

TEST(DatabaseSource, FollowsTheDecimalsOfTheDatabase) {
    const platform::sql::TestServer server;
    if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
    const std::string login = server.place() + "UID=tester;PWD=" + platform::sql::quoted(server.Password);
    // A connection of the test's own, to change the table behind the engine's back.
    auto connection = platform::sql::Connection::open(login);
    ASSERT_TRUE(connection->run("create table sale (day date, price numeric(9,2), cost numeric(9,2))"));
    Database sales(login, "select * from sale", "COLUMN,1,Date\nCOLUMN,2,Price\nCOLUMN,3,Cost\n");
    ASSERT_EQ(sales.use(), MessageId::None);
    ASSERT_EQ(DoLoadColumns(sales.query), MessageId::None);
    EXPECT_EQ(ColumnScale(QueryFindColumnByName(sales.query, "Cost")), 2u);
    // Price has a measure and Cost has none. The update must carry the new scale on to the
    // measure, from 2 to 4, and to a column without one, from 2 to 3.
    const Ref<Measure> price = makeMeasure("Price", "Price");
    ASSERT_TRUE(connection->run("alter table sale alter price type numeric(9,4), alter cost type numeric(9,3)"));
    ASSERT_EQ(UpdateSourceColumnScalesQuery(sales.query), MessageId::None);
    EXPECT_EQ(measureSettings(price).scale, 4u);
    EXPECT_EQ(ColumnScale(QueryFindColumnByName(sales.query, "Cost")), 3u);
}

TEST(DatabaseSource, SignsOnAsTheDirectorySays) {
    Database sales("");
    // Replaces the helper's file with one that has only the name Shop, so the connection has to
    // come from the directory.
    tables::writeFile(sales.definition,
                      std::string(Head) + "DATABASE,1\nShop\nBEGIN SQL\nselect day from sale\nEND SQL\n");
    // The file stands where a user would.
    platform::sql::sqliteFile(sales.model.file("shop.db"), Sales);
    platform::DirectoryNamespace space;
    space.name = "Sales";
    space.classes = {{1, "Everybody", "", 0}};
    space.users = {{1, "ann", platform::hashPassword("anns").value(), "", false, {1}}};
    // The sign-on's user takes the place of %s, which here makes the path of the SQLite file.
    space.databases = {{7, "Shop", "", "x;y;ODBC;Driver=SQLite3;Database=%s", platform::SignOnKind::Named, {1}}};
    platform::DirectorySignOn& signOn = space.signOns.emplace_back();
    signOn.id = 1;
    signOn.database = 7;
    signOn.userId = sales.model.file("shop.db");
    signOn.users = {1};
    ASSERT_TRUE(platform::changeDirectory([&](auto& content) { content = {"Sales", {}, {space}}; }));
    platform::SecurityDirectory directory;
    ASSERT_TRUE(directory.signOn("ann", "anns"));
    // Must come before use(), which looks Shop up and takes over its number 7 from the directory.
    ASSERT_EQ(InheritSecurity(directory), MessageId::None);

    ASSERT_EQ(sales.use(), MessageId::None);
    EXPECT_EQ(DatabaseWdDatabaseId(FindDBByName("Shop")), 7u);
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::None);
    CloseDataSource(sales.query);
    // Ends the inherited sign-on, so that later tests don't run as this user.
    TerminateSecurity();
}

// Nothing follows the type in the connection here. The error must name the database, and the
// failed use() must not leave it in the model.
TEST(DatabaseSource, SaysWhichConnectionIsUnknown) {
    Database sales("");
    const Outcome error = sales.use();
    EXPECT_EQ(error, MessageId::ConnectionUnknown);
    EXPECT_THAT(error.text(), HasSubstr("Shop"));
    EXPECT_FALSE(FindDBByName("Shop"));
}

}  // namespace
}  // namespace engine
