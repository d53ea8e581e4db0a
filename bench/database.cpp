// Builds a cube of a million rows from a database, beside only reading these rows through the same driver. The database
// is the slower part: the build may take a third more than that, as its own work happens while the next rows come.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "bench/measure.h"
#include "bench/rows/rows.h"
#include "builder/modelaccess/application.h"
#include "builder/modelaccess/runs.h"
#include "platform/sql/sql.h"
#include "platform/sqlite/sqlite.h"
#include "platform/tests/settingsfolder.h"

namespace {

constexpr std::size_t Rows = 1'000'000;
// The build and the plain reading both use this text, so they fetch the same rows. The model finds
// its columns by their place in this list: a change of the order needs the offsets in writeModel
// changed too.
constexpr const char* Query = "select day, line, product, region, store, channel, quantity, revenue from sale";

// Takes the success, and ends the program with status 1 when it is false.
void must(bool done, const char* what) {
    if (done) return;
    std::fprintf(stderr, "%s fails\n", what);
    std::exit(1);
}

// The begin after the table's definition puts all rows into one transaction, which ends with the
// commit below. Without it SQLite would commit each row by itself, which is far slower for a
// million of them.
void makeDatabase(const std::string& path) {
    auto database = platform::Database::open(path, platform::OpenMode::Create);
    must(database && database->execute("create table sale (day date, line varchar(3), product varchar(5), region "
                                       "varchar(3), store varchar(4), channel varchar(2), quantity integer, revenue "
                                       "double); begin"),
         "the database");
    // Prepared once and bound anew for each row, so the statement isn't parsed a million times.
    auto insert = database->prepare("insert into sale values (?, ?, ?, ?, ?, ?, ?, ?)");
    must(insert.has_value(), "the table");
    for (const bench::Row& row : bench::rows(Rows)) {
        const auto date = row.date();
        char day[16];
        // Month and day are padded to two digits, as in 2021-03-07. That is ten characters and the
        // closing zero, which fit the 16.
        std::snprintf(day, sizeof day, "%d-%02u-%02u", int(date.year()), unsigned(date.month()), unsigned(date.day()));
        // In the order of the table's columns. The strings stay alive until the row has run, as
        // they are bound as views.
        const std::string texts[] = {day,
                                     bench::lineName(row.line()),
                                     bench::productName(row.product),
                                     bench::regionName(row.region()),
                                     bench::storeName(row.store),
                                     bench::channelName(row.channel)};
        // Parameters count from 1, so the six texts take 1 to 6 and the two numbers follow at 7
        // and 8.
        int column = 0;
        for (const std::string& text : texts) insert->bind(++column, std::string_view(text));
        insert->bind(7, std::int64_t{row.quantity}).bind(8, row.revenue());
        must(insert->run().has_value(), "a row");
    }
    must(database->execute("commit").has_value(), "the end");
}

// Writes the query with its connection to one file and the model that names this file to another.
// Both streams are temporaries that close at the end of their statement, so the files are complete
// when the function returns.
void writeModel(const std::string& folder, const std::string& connection) {
    std::ofstream(folder + "/sales.rqd") << "MIRVANE QUERY\nSTRUCTURE,1,3\nDATABASE,1\nSales=x;y;ODBC;" << connection
                                         << "\nBEGIN SQL\n"
                                         << Query << "\nEND SQL\n";
    // Offset 0 is the day and offset 7 the revenue, counted along the query's columns. Dimensions
    // and measures then refer to these columns by name.
    std::ofstream(folder + "/sales.mdl") << R"(Name "Sales" CharacterSet "nlsCSUnicode"
DataSource "Sales" SourceType DataSource Source "sales.rqd"
OrgName "day" Origin Source Offset 0 Class Date
OrgName "line" Origin Source Offset 1
OrgName "product" Origin Source Offset 2
OrgName "region" Origin Source Offset 3
OrgName "store" Origin Source Offset 4
OrgName "channel" Origin Source Offset 5
OrgName "quantity" Origin Source Offset 6
OrgName "revenue" Origin Source Offset 7
Dimension "Dates" DimType Date EarliestDate 20210101 LatestDate 20251231 Association "day"
Categories Root "Dates"
Levels "Year" DateFunction Year Generate Need Association "day"
Levels "Month" DateFunction Month Generate Need Association "day"
Dimension "Products"
Categories Root "Products"
Levels "Line" Association "line"
Levels "Product" Association "product"
Dimension "Stores"
Categories Root "Stores"
Levels "Region" Association "region"
Levels "Store" Association "store"
Dimension "Channels"
Categories Root "Channels"
Levels "Channel" Association "channel"
Measure "Quantity" Association "quantity"
Measure "Revenue" Storage Float64 Decimals 2 Association "revenue"
Cube "Sales" MdcFile "sales.mdc"
)";
}

// Opens a connection of its own each time and goes through every value of each block that is
// fetched, until a block has no rows. Adding up the lengths makes sure that the values are really
// looked at.
std::size_t readAll(const std::string& connection) {
    auto database = platform::sql::Connection::open(connection);
    auto cursor = database->run(Query);
    must(cursor.has_value(), "the query");
    std::size_t bytes = 0;
    for (auto rows = cursor->fetch(); rows && *rows > 0; rows = cursor->fetch())
        for (std::size_t row = 0; row < *rows; ++row)
            for (std::size_t column = 0; column < cursor->columns().size(); ++column)
                bytes += cursor->value(row, column).text.size();
    return bytes;
}

}  // namespace

int main() {
    const platform::SettingsFolder settings;
    const std::string& folder = settings.path();
    makeDatabase(folder + "/sales.db");
    const std::string connection = "Driver=SQLite3;Database=" + folder + "/sales.db";
    writeModel(folder, connection);
    std::size_t bytes = 0;
    // Each round of the build starts with a new host and application, so no open model is carried
    // over, and opening it is part of the time. The database is made beforehand and counts for
    // neither side.
    const auto [build, read] = bench::medianSecondsOfBoth(
        [&folder] {
            modelaccess::LwHost host;
            modelaccess::LwApplication application(host);
            must(buildCubes(application.openModel(folder + "/sales.mdl")).incompleteCubes == 0, "the build");
        },
        [&] { bytes += readAll(connection); }, 5);
    // The sum over all rounds must not be zero, or there was nothing to compare with.
    must(bytes > 0, "reading");
    // The ratio is only printed; it doesn't change the exit status.
    bench::printRatio("build", build, "rows alone", read);
}
