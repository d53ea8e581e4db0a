/*
 * Follows a database source from its definition file to its values. The first tests give texts
 * straight to the parser; the others write a definition file, set it as the source of a query and
 * read rows through OpenDataSource and GetSourceRow. SQLite serves for plain reading, while the
 * sign-on test needs a running server and is skipped without one.
 */
#include "builder/engine/da/databasesource.h"

#include <gmock/gmock.h>

#include <fstream>
#include <random>

#include "builder/engine/da/sourcecolumns.h"
#include "builder/engine/model/tests/testsource.h"
#include "platform/sql/tests/databases.h"

namespace engine {
namespace {

using platform::sql::sqliteFile;
using testing::ElementsAre;
using testing::HasSubstr;

// The start of a definition in the new layout, where DATABASE gives the number of lines that
// follow it.
constexpr const char* Head = "MIRVANE QUERY\nSTRUCTURE,1,3\n";

MessageId parse(const std::string& text, QueryDefinition& definition, std::uint32_t isolationLevel = 0) {
    return parseQueryDefinition(text, "own.rqd", isolationLevel, "other.rqd", definition);
}

// The text also tries what a file may vary: a blank before the first keyword, CR LF, blanks around
// the equals sign, and an unknown line at the end, which is passed over.
TEST(QueryDefinition, NamesDatabasesSqlAndColumns) {
    QueryDefinition file;
    ASSERT_EQ(
        parse(" MIRVANE QUERY\r\nSTRUCTURE,1,3\r\nTITLE,Sales, all\r\nDATABASE,2\r\nSales = a;b;PG;UID=%s \r\nStock\r\n"
              "ISOLATIONLEVEL,2\r\n  BEGIN SQL\r\nselect a,\r\nTITLE, COLUMN from t\r\nEND SQL\r\n"
              "COLUMN,x,First\r\nAGGREGATE,y,Second\r\nother\r\n",
              file),
        MessageId::None);
    // Only the first comma separates, so the title keeps its own.
    EXPECT_EQ(file.title, "Sales, all");
    ASSERT_EQ(file.databases.size(), 2u);
    EXPECT_EQ(file.databases[0].name, "Sales");
    EXPECT_EQ(file.databases[0].connection, "a;b;PG;UID=%s");
    EXPECT_EQ(file.databases[1].name, "Stock");
    // Between BEGIN SQL and END SQL nothing is a keyword, so the line with TITLE and COLUMN stays
    // in the statement. Line ends become a single LF.
    EXPECT_EQ(file.sql, "select a,\nTITLE, COLUMN from t\n");
    ASSERT_EQ(file.columns.size(), 2u);
    EXPECT_EQ(file.columns[1].name, "Second");
    EXPECT_TRUE(file.columns[1].isAggregate);

    // Layout 1 has the name itself behind DATABASE, where layout 3 has a number.
    QueryDefinition old;
    ASSERT_EQ(parse("MIRVANE QUERY\nSTRUCTURE,1,1\nDATABASE,Sales\nBEGIN SQL\nx\nEND SQL", old), MessageId::None);
    EXPECT_EQ(old.databases[0].name, "Sales");
}

// The error tells the kind of failure: Invalid without the first line, NotSupported for an unknown
// structure, Syntax for a line that can't be read or an empty statement, and Incomplete when the
// databases, the SQL or its END SQL are not there.
TEST(QueryDefinition, SaysWhatIsWrong) {
    const struct {
        std::string text;
        MessageId error;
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

// Damages a good definition 2000 times. The result is not checked, since damage may leave a valid
// text; the parser only has to come back.
TEST(QueryDefinition, MayHoldAnything) {
    const TestModel model;  // hears of isolation levels and map files
    const std::string good = std::string(Head) +
                             "TITLE,a\nDATABASE,2\nA=b\nC\nISOLATIONLEVEL,2\nMAPFILE,x\nBEGIN SQL\nx\nEND "
                             "SQL\nCOLUMN,a,b\n";
    std::mt19937 random(3);
    for (int round = 0; round < 2000; ++round) {
        std::string text = good;
        // The literal has six characters, the zero byte among them; the modulus leaves out its
        // terminating zero. So line ends, separators, digits and zeros land in any place.
        for (int changes = 0; changes < 4; ++changes) text[random() % text.size()] = "\n,=1\0S"[random() % 6];
        // The new length is below the old one, so at least one character goes and the text may
        // even be empty.
        text.resize(random() % text.size());
        QueryDefinition file;
        // Level 1 differs from the 2 in the text, so the message about another isolation level is
        // tried as well.
        parse(text, file, 1);
    }
}

// A query together with the definition file that it reads. The constructor only writes the file;
// use() makes it the query's source, so a test can check the result of that step by itself.
struct Database {
    explicit Database(const std::string& connection, const char* sql = "select day, name, price from sale")
        : query(makeQuery("Sales")) {
        definition = model.file("sales.rqd");
        // The stream is a temporary and closes at the end of this statement, so the file is
        // complete before use() reads it.
        std::ofstream(definition) << Head << "DATABASE,1\nShop=x;y;ODBC;" << connection << "\nBEGIN SQL\n"
                                  << sql
                                  << "\nEND SQL\n"
                                     "COLUMN,1,Date\nCOLUMN,2,Product\nCOLUMN,3,Revenue\n";
    }
    MessageId use() {
        // Starts from the query's present settings, so that only the kind of source and the path
        // change.
        QuerySettings settings = querySettings(query);
        settings.sourceType = SourceType::DataSource;
        settings.clientPath = definition;
        return QueryOk(query, settings);
    }
    // Must stand before the query: members are set up in this order, and makeQuery already runs in
    // the initialiser list.
    TestModel model;
    Ref<Query> query;
    std::string definition;
};

// The second row has neither date nor price, for the check of missing values.
constexpr const char* Sales =
    "create table sale (day date, name varchar(20), price double);"
    "insert into sale values ('2003-12-01', 'Nuts', 12.5), (null, 'Bolts', null)";

TEST(DatabaseSource, IsReadByItsDefinitionFile) {
    // The process number keeps test runs at the same time from sharing a file.
    const std::string file = "/tmp/sales" + std::to_string(getpid()) + ".db";
    Database sales(sqliteFile(file, Sales));
    ASSERT_EQ(sales.use(), MessageId::None);
    EXPECT_EQ(DatabaseGetType(FindDBByName("Shop")), "ODBC");
    ASSERT_EQ(DoLoadColumns(sales.query), MessageId::None);
    std::vector<std::string> columns;
    for (Ref<Column> column; (column = QueryNextColumn(sales.query, column));) columns.push_back(ColumnGetName(column));
    EXPECT_THAT(columns, ElementsAre("Date", "Product", "Revenue"));
    EXPECT_FALSE(IsAnySourceColumnMismatched(sales.query));

    // Reads the same rows twice, first in this process and then with several allowed; the values
    // must not differ. The second way needs both the setting of the query and the argument of
    // OpenDataSource.
    for (const Processes processes : {Processes::One, Processes::AsQuerySays}) {
        QuerySettings settings = querySettings(sales.query);
        settings.multiProcess = processes == Processes::AsQuerySays;
        ASSERT_EQ(QueryOk(sales.query, settings), MessageId::None);
        ASSERT_EQ(OpenDataSource("", sales.query, processes), MessageId::None);
        bool newRecord;
        MessageId error;
        Status status;
        ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
        EXPECT_EQ(columnReader(QueryFindColumnByName(sales.query, "Date")).date(status, error), 20031201u);
        EXPECT_EQ(columnReader(QueryFindColumnByName(sales.query, "Revenue")).number(status), 12.5);
        ASSERT_TRUE(GetSourceRow(sales.query, newRecord, error));
        // Called for its status alone; the number of a missing price means nothing.
        columnReader(QueryFindColumnByName(sales.query, "Revenue")).number(status);
        EXPECT_EQ(status, Status::Null);
        // The table has two rows, so the third call finds the end.
        EXPECT_FALSE(GetSourceRow(sales.query, newRecord, error));
        EXPECT_EQ(CloseDataSource(sales.query), MessageId::None);
    }
    std::filesystem::remove(file);
}

TEST(DatabaseSource, AsksForAnotherSignOn) {
    const platform::sql::TestServer server;
    if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
    // The two %s are the places for user and password, which the definition itself doesn't know.
    Database sales(server.place() + "UID=%s;PWD=%s", "select 1 as a, 2 as b, 3 as c");
    ASSERT_EQ(sales.use(), MessageId::None);
    int asked = 0;
    // Gives a wrong password the first time and the right one from then on; the count shows how
    // often the user was asked.
    host().askSignOn = [&asked](std::string_view, std::string& user, std::string& password) {
        user = "tester";
        password = asked++ == 0 ? "wrong" : platform::sql::TestServer::Password;
        return 0;
    };
    // The answers are used in this order. Cancel ends the first open with LoginInvalid, and the
    // second open succeeds, after two questions in all.
    sales.model.host.answer(MessageId::DatabaseAccessDenied, {Answer::Cancel, Answer::Ok});
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::LoginInvalid);
    EXPECT_THAT(sales.model.host.textOf(MessageId::DatabaseAccessDenied), HasSubstr("Shop"));
    EXPECT_EQ(OpenDataSource("", sales.query), MessageId::None);
    EXPECT_EQ(asked, 2);
    CloseDataSource(sales.query);
}

// With nothing behind the type there is no way to connect. The step must fail in use() already,
// name the database in its message and leave no database of that name in the model.
TEST(DatabaseSource, SaysWhichConnectionIsUnknown) {
    Database sales("");
    EXPECT_EQ(sales.use(), MessageId::ConnectionUnknown);
    EXPECT_THAT(language::Message_SubstituteParameters(MessageId::ConnectionUnknown).text, HasSubstr("Shop"));
    EXPECT_FALSE(FindDBByName("Shop"));
}

}  // namespace
}  // namespace engine
