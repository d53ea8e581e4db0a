#include "builder/engine/sources/read/sqlreader.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include "builder/engine/sources/read/tests/sourcefiles.h"
#include "platform/paths/paths.h"
#include "platform/sql/tests/databases.h"
#include "platform/text/tests/germanlocale.h"

namespace engine {
namespace {

using platform::sql::sqliteFile;
using platform::sql::TestServer;
using testing::ElementsAre;

SourceSpec specOf(const std::string& connection, const std::string& sql) {
    return {
        .kind = SourceType::DataSource, .path = "sales.rqd", .connections = {{"Sales", "X", connection}}, .sql = sql};
}

// The rows with each field as its column reads it, or "-" for null.
std::vector<std::string> valuesOf(const SourceSpec& spec) {
    SourceSession source;
    Outcome error = source.open(spec, makeReader(spec.kind));
    std::vector<std::string> rows;
    while (error == MessageId::None && (error = source.nextBlock()) == MessageId::None && source.block().rows() > 0)
        for (std::size_t row = 0; row < source.block().rows(); ++row) {
            std::string& text = rows.emplace_back();
            for (int slot = 0; slot < static_cast<int>(source.block().fields(row)); ++slot) {
                const ColumnReader column(source, {.slot = slot});
                Status status;
                const std::string_view value = column.text(row, 0, status);
                text.append(slot ? "|" : "").append(status == Status::Null ? "-" : value);
            }
        }
    if (error != MessageId::None) rows.push_back(error.text());
    return rows;
}

std::string foreignLibrary() {
    return platform::joinPath(platform::programDirectory(), "libsinglerows.so");
}

TEST(SqlReader, ReadsSqlite) {
    const SourceFiles files;
    const std::string sales =
        sqliteFile(files.path("sales.db"),
                   "create table sale (day date, name text, price real, quantity integer, big "
                   "bigint);"
                   "insert into sale values ('2003-12-01', 'Schräuble 😀', 12.5, -3, 9007199254740993),"
                   "(null, null, null, null, null)");
    EXPECT_THAT(valuesOf(specOf(sales, "select * from sale")),
                ElementsAre("20031201|Schräuble 😀|12.5|-3|9007199254740993", "-|-|-|-|-"));

    // More rows than one fetch takes.
    const auto many = valuesOf(specOf(sales,
                                      "with recursive n(i) as (select 1 union all select i + 1 from n where i < 3000) "
                                      "select cast(i as integer) as i, 'x' || i as text from n"));
    ASSERT_EQ(many.size(), 3000u);
    EXPECT_EQ(many.back(), "3000|x3000");

    SqlReader reader;
    ASSERT_EQ(reader.open(specOf(sales, "select * from sale")), MessageId::None);
    std::vector<FieldDescription> fields;
    reader.describe(fields);
    std::vector<SqlType> types;
    for (const FieldDescription& field : fields) types.push_back(field.sqlType);
    EXPECT_THAT(types,
                ElementsAre(SqlType::Date, SqlType::LongText, SqlType::Float, SqlType::Integer, SqlType::BigInt));
}

TEST(SqlReader, TakesRowsOneByOneWhereTheDriverHasNoArrays) {
    const SourceFiles files;
    std::string sales = sqliteFile(files.path("sales.db"), "create table t (a integer); insert into t values (1), (2)");
    // A data source of the user's own may have any driver.
    const std::string own = files.write("odbc.ini", "[SingleRows]\nDriver=" + foreignLibrary() + "\n");
    ::setenv("ODBCINI", own.c_str(), 1);
    // The driver loads and leaves this library; what that keeps of the file would count as lost.
    ASSERT_TRUE(::dlopen("libodbcinst.so.2", RTLD_LAZY | RTLD_NODELETE));
    sales.replace(0, sales.find(';'), "DSN=SingleRows");
    EXPECT_THAT(valuesOf(specOf(sales, "select a from t")), ElementsAre("1", "2"));
    ::unsetenv("ODBCINI");
}

// Connections and statements come with models of strangers.
TEST(SqlReader, LoadsNoCodeAndWritesNoFileForAModel) {
    const SourceFiles files;
    const std::string sales = sqliteFile(files.path("sales.db"), "create table t (a integer)");
    const std::string behind = sales.substr(sales.find(';')), written = files.path("written");
    std::ofstream(files.path("sales.dsn")) << "[ODBC]\nDriver=SQLite3\n";
    const struct {
        std::string connection, told, sql = "select a from t";
    } cases[] = {
        {"Driver=" + foreignLibrary() + behind, "no driver of this name"},
        {"driver = {" + foreignLibrary() + "}" + behind, "no driver of this name"},
        {sales + ";Driver=" + foreignLibrary(), "no driver of this name"},
        {sales + ";LoadExt=" + foreignLibrary(), "LoadExt"},
        {sales + ";PWD={x;loadext =" + foreignLibrary() + ";}", "loadext"},
        {sales + ";TraceFile=" + written, "TraceFile"},
        {"FILEDSN=" + files.path("sales.dsn") + behind, "FILEDSN"},
        {sales, "load_extension", "select \"Load_Extension\"('" + foreignLibrary() + "')"},
    };
    for (const auto& [connection, told, sql] : cases) {
        SourceSpec spec = specOf(connection, sql);
        std::string heard;
        spec.tell = [&heard](const std::string& text) { heard += text; };
        EXPECT_EQ(SqlReader().open(spec), MessageId::CannotReadDatabaseOfFile) << connection;
        EXPECT_THAT(heard, testing::HasSubstr(told)) << connection;
    }
    EXPECT_FALSE(std::filesystem::exists(written));
    EXPECT_THAT(valuesOf(specOf("Driver={SQLite3}" + behind, "select a from t")), ElementsAre());
}

// SQLite keeps whatever it is given, and knows decimals only as texts.
TEST(SqlReader, TakesValuesAsTheyAre) {
    const SourceFiles files;
    std::string umlauts;
    for (int i = 0; i < 2500; ++i) umlauts += "ü";
    SourceSpec spec = specOf(sqliteFile(files.path("loose.db"),
                                        "create table t (a integer, b decimal(10,2), c date, d text);"
                                        "insert into t values (12.5, 1234.5, 20240229, '" +
                                            umlauts +
                                            "'),"
                                            "('none', 7, 'soon', 'x'), ('', '', '', '')"),
                             "select * from t");
    spec.thousands = '.';
    spec.decimalPoint = ',';
    EXPECT_THAT(valuesOf(spec),
                ElementsAre("12.5|1234.5|20240229|" + umlauts.substr(0, 3998), "none|7|99999999|x", "-|-|-|-"));

    SourceSession source;
    ASSERT_EQ(source.open(spec, makeReader(spec.kind)), MessageId::None);
    ASSERT_EQ(source.nextBlock(), MessageId::None);
    Status status;
    EXPECT_EQ(ColumnReader(source, {.slot = 0}).number(0, 0, status), 12.5);
    EXPECT_EQ(ColumnReader(source, {.slot = 1}).number(0, 0, status), 1234.5);
    ColumnReader(source, {.slot = 0}).number(1, 0, status);
    EXPECT_EQ(status, Status::Error);
}

// It stands where nobody gave a date.
TEST(SqlReader, KnowsTheFirstDateOfAll) {
    const SourceFiles files;
    const SourceSpec spec =
        specOf(sqliteFile(files.path("first.db"), "create table t (a date); insert into t values ('0001-01-01')"),
               "select a from t");
    SourceSession source;
    ASSERT_EQ(source.open(spec, makeReader(spec.kind)), MessageId::None);
    ASSERT_EQ(source.nextBlock(), MessageId::None);
    for (const DateInput format : {DateInput::None, DateInput::Ymd, DateInput::Dmy}) {
        Status status;
        Outcome error;
        EXPECT_EQ(ColumnReader(source, {.slot = 0, .format = format}).date(0, 0, status, error), 10101u);
    }
}

std::size_t memoryInUse() {
    std::size_t all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident * static_cast<std::size_t>(getpagesize());
}

TEST(SqlReader, NeverHoldsAWholeResult) {
    const SourceFiles files;
    const SourceSpec spec = specOf(sqliteFile(files.path("empty.db"), "create table t (a integer)"),
                                   "with recursive n(i) as (select 1 union all select i + 1 from n limit 100000) "
                                   "select i, printf('%.999c', 'x') from n");
    const std::size_t before = memoryInUse();
    SourceSession source;
    ASSERT_EQ(source.open(spec, makeReader(spec.kind)), MessageId::None);
    ASSERT_EQ(source.nextBlock(), MessageId::None);
    EXPECT_LT(memoryInUse(), before + 50'000'000);  // it has 100 MB
}

TEST(SqlReader, SaysWhatFails) {
    const SourceFiles files;
    const std::string sales = sqliteFile(files.path("sales.db"), "create table sale (name text, picture blob)");
    const auto open = [](SourceSpec spec, std::string* told = nullptr) {
        if (told) spec.tell = [told](const std::string& text) { *told += text; };
        return SqlReader().open(spec);
    };
    std::string told;
    EXPECT_EQ(open(specOf(sales, "select nonsense"), &told), MessageId::CannotReadDatabaseOfFile);
    EXPECT_THAT(told, testing::HasSubstr("nonsense"));
    EXPECT_EQ(open(specOf("Driver=Missing", "select 1")), MessageId::CannotReadDatabaseOfFile);
    EXPECT_EQ(open(specOf(sales, "select * from sale")), MessageId::QueryDefinitionHasBlobs);
    EXPECT_EQ(open(specOf(sales, "select name from sale where name = ?")), MessageId::ProcedureParametersNotSupported);
    EXPECT_EQ(open(specOf(sales, "delete from sale")), MessageId::DatabaseHasNoColumns);
    SourceSpec two = specOf(sales, "select name from sale");
    two.connections.push_back(two.connections.front());
    EXPECT_EQ(open(two), MessageId::CannotReadDatabaseOfFile);
}

TEST(SqlReader, BindsTheUserOutsideQuotes) {
    const BoundStatement bound = bindUser(
        "select ':user_name', x::user_name, :user_names from t -- :user_name\nwhere a = :user_name and b "
        "in(:user_classes)",
        "it's me", "A;B");
    EXPECT_EQ(bound.text,
              "select ':user_name', x::user_name, :user_names from t -- :user_name\nwhere a = ? and b in(?)");
    EXPECT_THAT(bound.parameters, ElementsAre("it's me", "A;B"));

    const SourceFiles files;
    SourceSpec spec = specOf(
        sqliteFile(files.path("t.db"), "create table t (owner text); insert into t values ('it''s me'), ('you')"),
        "select owner from t where owner = :user_name");
    spec.userName = "it's me";
    EXPECT_THAT(valuesOf(spec), ElementsAre("it's me"));
}

TEST(SqlReader, ReadsAServer) {
    const TestServer server;
    if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
    const std::string login = server.place() + "UID=tester;PWD=" + platform::sql::quoted(TestServer::Password);
    EXPECT_THAT(
        valuesOf(specOf(login,
                        "select 'Schräuble 😀'::text, 12.50::decimal(10,2), date '2003-12-01', time '01:02:03.5', "
                        "timestamp '2003-12-01 04:05', 1.5::real, 'ab'::char(3), true, null::integer, "
                        "date 'infinity', interval '1 day 02:03:04.5', interval '-25:00', interval '1 month'")),
        ElementsAre("Schräuble 😀|12.50|20031201|10203500|20031201|1.5|ab |1|-|99999999|1 02:03:04|-1 01:00:00|1 mon"));

    const auto numbers =
        specOf(login, "select 12.50::decimal(10,2), 1.5::real, 'NaN'::real, interval '1 day 02:03:04.5'");
    const auto sumOf = [&numbers] {
        SourceSession source;
        EXPECT_EQ(source.open(numbers, makeReader(numbers.kind)), MessageId::None);
        EXPECT_EQ(source.nextBlock(), MessageId::None);
        Status decimal, real, none;
        const double sum = ColumnReader(source, {.slot = 0}).number(0, 0, decimal) +
                           ColumnReader(source, {.slot = 1}).number(0, 0, real) +
                           ColumnReader(source, {.slot = 2}).number(0, 0, none);
        EXPECT_EQ(none, Status::Error);
        EXPECT_EQ(ColumnReader(source, {.slot = 3}).number(0, 0, none), 93'784'500);
        return decimal == Status::Ok && real == Status::Ok ? sum : 0;
    };
    EXPECT_EQ(sumOf(), 14);
    const SourceFiles files;
    if (const platform::GermanLocale german(files.path("")); german.isSet()) {
        EXPECT_EQ(sumOf(), 14);
    }

    constexpr const char* Levels[] = {"read committed", "read uncommitted", "read committed",
                                      "read committed", "repeatable read",  "serializable"};
    for (int level = 0; level < 6; ++level) {
        SourceSpec isolated = specOf(login, "select current_setting('transaction_isolation')");
        isolated.isolationLevel = level;
        EXPECT_THAT(valuesOf(isolated), ElementsAre(Levels[level]));
    }

    SqlReader reader;
    EXPECT_EQ(reader.open(specOf(login, "create table t (i integer)")), MessageId::DatabaseHasNoColumns);

    // Looking at the columns doesn't run the query.
    ASSERT_EQ(reader.open(specOf(login, "create sequence runs")), MessageId::DatabaseHasNoColumns);
    const SourceSpec counting = specOf(login, "select nextval('runs')");
    ASSERT_EQ(reader.open(counting), MessageId::None);
    std::vector<FieldDescription> fields;
    EXPECT_EQ(reader.describe(fields), MessageId::None);
    EXPECT_EQ(fields.size(), 1u);
    EXPECT_THAT(valuesOf(counting), ElementsAre("1"));

    // Who gives up doesn't leave the server at work.
    SourceSpec slow = specOf(login, "select pg_sleep(60), 'slow'");
    slow.wait = [](const std::function<bool()>& isReady) { return isReady() || isReady() || isReady(); };
    EXPECT_THAT(valuesOf(slow), ElementsAre(Outcome(MessageId::Cancelled).text()));
    EXPECT_THAT(valuesOf(specOf(login,
                                "select count(*) from pg_stat_activity where state = 'active' and query like "
                                "'%slow%' and pid <> pg_backend_pid()")),
                ElementsAre("0"));
    using platform::sql::Quoted;
    EXPECT_EQ(reader.open(specOf(login, "create role \"ann@shop it\" login password 'a+b%41'")),
              MessageId::DatabaseHasNoColumns);
    EXPECT_EQ(reader.open(specOf(server.place() + "UID=" + platform::sql::quoted("ann@shop it", Quoted::Value) +
                                     ";PWD=" + platform::sql::quoted("a+b%41"),
                                 "select 1")),
              MessageId::None);
    EXPECT_EQ(reader.open(specOf(server.place() + "UID=tester;PWD=wrong", "select 1")), MessageId::LoginInvalid);
    EXPECT_EQ(reader.open(specOf(server.place() + "UID=nobody;PWD=wrong", "select 1")), MessageId::LoginInvalid);
    EXPECT_EQ(reader.open(specOf("Driver=PostgreSQL Unicode;Servername=/nowhere;Database=x", "select 1")),
              MessageId::CannotReadDatabaseOfFile);
}

}  // namespace
}  // namespace engine
