// The rows of the benchmarks as a cube: dates (year, month, day), products (line, product), stores (region, store) and
// channels; quantity and revenue. Built through the data-server API, as any program does.
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <numeric>
#include <ranges>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "bench/rows/rows.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/opcodes.h"
#include "dataserver/util/value.h"

namespace bench {

// Categories have the ids of their dimension's root + 1, 2, 3 ... level by level, in the order of the rows' numbers.
enum CubeId : QmdsId {
    // The next three follow as 3, 4 and 5. A further measure must go after Revenue, and its id
    // must stay below 10, where the ids of the dimensions begin.
    Measures = 2,
    AllMeasures,
    Quantity,
    Revenue,
    Dates = 10,
    Products,
    Stores,
    Channels,
    AllDates = 10'000,
    FirstYear = AllDates + 1,
    // The 5 and the 60 below are the numbers of years and months that addStructure makes. A longer
    // span has to change both here and in its loops, or the ids of two levels overlap.
    FirstMonth = FirstYear + 5,
    // This comes to 10,066, so `days` may be at most 9,934 before the last day would take the id
    // of AllProducts.
    FirstDay = FirstMonth + 60,
    AllProducts = 20'000,
    FirstLine = AllProducts + 1,
    FirstProduct = FirstLine + lines,
    AllStores = 30'000,
    FirstRegion = AllStores + 1,
    FirstStore = FirstRegion + regions,
    AllChannels = 40'000,
    FirstChannel = AllChannels + 1,
};

// Chooses the call that buildSalesCube makes for each row: qmdsInsertData for Single,
// qmdsInsertPartitionData for ByPartition. The rows themselves are the same.
enum class Insertion { Single, ByPartition };

// Takes the condition of failure, the opposite of an assert: callers pass a status, or a
// comparison such as `cube == 0` that is true when something went wrong. Anything but 0 ends the
// process with code 1, so the code after a call may count on its success.
inline void must(QmdsStatus status, const char* what) {
    if (status == 0) return;
    // Empty from the start, so that the line below can be printed even if the explanation leaves
    // the buffer alone.
    char text[512] = "";
    qmdsExplain(1, text, sizeof text);
    std::fprintf(stderr, "%s: %s\n", what, text);
    std::exit(1);
}

// A parent of 0 marks the root of a dimension, which gets a record but no link. For the others the
// parent has to be inserted before, since the link names both; addStructure therefore goes from
// the top level down.
inline void addCategory(QmdsConnection cube, QmdsId dimension, QmdsId id, QmdsId parent) {
    const QmdsCategory record{id, 0, dimension, 0, 0, 0, 0, 0, 0};
    must(qmdsInsertCategory(cube, &record), "category");
    if (parent != 0) must(qmdsInsertDrill(cube, parent, id, 0), "link");
}

// A sum, below the category that holds the measures.
inline void addMeasure(QmdsConnection cube, QmdsId all, QmdsId id, std::uint16_t decimals = 0) {
    const QmdsMeasure record{id,
                             0,
                             decimals,
                             0,
                             static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                             static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                             0};
    // The record doesn't name its place in the tree; the link in the next statement puts the
    // measure below `all`.
    must(qmdsInsertMeasure(cube, &record), "measure");
    must(qmdsInsertDrill(cube, all, id, 0), "link");
}

// As code and as label.
inline void nameObject(QmdsConnection cube, qmds::ObjectKind kind, QmdsId id, const std::string& text) {
    for (const auto of : {qmds::TextKind::Code, qmds::TextKind::Label})
        must(qmdsInsertText(cube, static_cast<std::uint16_t>(kind), id, static_cast<std::uint16_t>(of), text.c_str()),
             "text");
}

// Makes the whole tree before any row: dimensions with their roots, then the levels from the top
// down, then the measures. The rows refer to the lowest categories by number alone, so the loops
// here and the ids in CubeId must agree.
inline void addStructure(QmdsConnection cube) {
    // Rows name their categories in the order of the first four. The measures are a dimension too,
    // but a row has no category for them, as its values stand in their place.
    const QmdsDimension dimensions[] = {{Dates, qmds::FlagTimeDimension, AllDates, 0},
                                        {Products, 0, AllProducts, 0},
                                        {Stores, 0, AllStores, 0},
                                        {Channels, 0, AllChannels, 0},
                                        {Measures, qmds::FlagMeasure, AllMeasures, 0}};
    for (const QmdsDimension& dimension : dimensions) {
        must(qmdsInsertDimension(cube, &dimension), "dimension");
        addCategory(cube, dimension.id, dimension.rootCategory, 0);
    }
    for (unsigned year = 0; year < 5; ++year) addCategory(cube, Dates, FirstYear + year, AllDates);
    // Month 13 is the second month of the second year: 13 / 12 = 1, so its parent is FirstYear +
    // 1.
    for (unsigned month = 0; month < 60; ++month) addCategory(cube, Dates, FirstMonth + month, FirstYear + month / 12);
    for (unsigned day = 0; day < days; ++day) {
        // The calendar turns the number of the day into a date, so months of different length and
        // leap days need no care.
        const std::chrono::year_month_day date = firstDay + std::chrono::days(day);
        // Months counted from January 2021: a day in March 2022 gives 1 * 12 + 3 - 1 = 14. The
        // result must stay from 0 to 59. An earlier firstDay would make it negative, and 60 would
        // already be the id of the first day.
        const int month = (int(date.year()) - 2021) * 12 + static_cast<int>(unsigned(date.month())) - 1;
        addCategory(cube, Dates, FirstDay + day, FirstMonth + static_cast<unsigned>(month));
    }
    for (unsigned line = 0; line < lines; ++line) addCategory(cube, Products, FirstLine + line, AllProducts);
    for (unsigned i = 0; i < products; ++i)
        addCategory(cube, Products, FirstProduct + i, FirstLine + i / (products / lines));
    for (unsigned region = 0; region < regions; ++region) addCategory(cube, Stores, FirstRegion + region, AllStores);
    for (unsigned i = 0; i < stores; ++i)
        addCategory(cube, Stores, FirstStore + i, FirstRegion + i / (stores / regions));
    for (unsigned i = 0; i < channels; ++i) addCategory(cube, Channels, FirstChannel + i, AllChannels);
    addMeasure(cube, AllMeasures, Quantity);
    // Two decimals, in keeping with the 2 that buildSalesCube gives with the cents of each row;
    // change them together.
    addMeasure(cube, AllMeasures, Revenue, 2);
}

// Of a run of `count` rows the first ones; they are in order of date.
inline void buildSalesCube(const std::string& path, Insertion way = Insertion::Single, std::size_t count = allRows,
                           std::size_t first = allRows) {
    // Process, client and cube are opened in this order and ended in reverse below. A caller can
    // therefore start the same process name again afterwards, as SalesCube does.
    must(qmdsProcessInitialize("bench"), "start");
    const QmdsClient client = qmdsInitial();
    const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "", nullptr, qmds::CreateSubcube,
                                 nullptr, nullptr, nullptr, nullptr);
    must(cube == 0, "create");
    addStructure(cube);
    // The run is asked for with its full count and then cut, so `first` picks a span of time from
    // it: bench/services.cpp takes two years this way. With a count of 1,000 and the default
    // `first`, the minimum is 1,000 and nothing is cut.
    for (const Row& row : rows(count) | std::views::take(std::min(first, count))) {
        // One category of the lowest level for each dimension but the measures, ended by 0.
        const QmdsId categories[] = {FirstDay + row.day, FirstProduct + row.product, FirstStore + row.store,
                                     QmdsId{FirstChannel} + row.channel, 0};
        // Nothing here names the measures: the values stand in the order in which addStructure
        // adds them, quantity before revenue.
        const QmdsValue values[] = {QmdsValue::int32(row.quantity), QmdsValue::int32(row.cents, 2)};
        must(way == Insertion::Single ? qmdsInsertData(cube, categories, values)
                                      : qmdsInsertPartitionData(cube, 0, 0, categories, values),
             "row");
    }
    must(qmdsCommit(cube), "commit");
    must(qmdsClose(cube), "close");
    qmdsFinal(client);
    qmdsProcessTerminate("bench");
}

using Ids = std::vector<QmdsId>;

// idsFrom(FirstMonth, 60) gives 10,006 to 10,065. A count of 0 gives an empty list.
inline Ids idsFrom(QmdsId first, unsigned count) {
    Ids ids(count);
    std::iota(ids.begin(), ids.end(), first);
    return ids;
}

// One cell for each row and column.
inline std::vector<std::uint8_t> crosstabProgram(const Ids& rows, const Ids& columns) {
    std::vector<std::uint8_t> program;
    const auto domain = [&program](QmdsId id) {
        program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Domain));
        // The id follows a single byte and so has no alignment; its bytes are copied instead of
        // being written through a pointer.
        program.resize(program.size() + sizeof id);
        std::memcpy(&program[program.size() - sizeof id], &id, sizeof id);
    };
    for (const QmdsId row : rows)
        for (const QmdsId column : columns) {
            // Cells follow row by row: with 12 columns, row 2 and column 3, counted from 0, is
            // cell 27. Each is a closed expression of its own, three pushed ids, a query and an
            // end, so a program has rows times columns of them.
            domain(row);
            domain(column);
            domain(Revenue);
            program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Query));
            program.push_back(static_cast<std::uint8_t>(qmds::Opcode::End));
        }
    return program;
}

// The cube, built when it isn't there, and open for queries.
class SalesCube {
  public:
    explicit SalesCube(const std::string& path) {
        // A file that is there is taken as it is, without a look at its rows. Building comes
        // before the start below because buildSalesCube starts and ends the process itself.
        if (!std::filesystem::exists(path)) buildSalesCube(path);
        must(qmdsProcessInitialize("bench"), "start");
        client_ = qmdsInitial();
        connection = qmdsOpen(client_, ("Local;" + path).c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        must(connection == 0, "open");
    }
    ~SalesCube() {
        qmdsFinal(client_);
        qmdsProcessTerminate("bench");
    }

    // Passes no length and, unlike listed, adds no 0, so the caller's ids must bring their own
    // end. The value is unpacked only after the flush.
    double cell(const Ids& ids) const {
        QmdsValue value;
        must(qmdsQuery(connection, ids.data(), &value), "cell");
        must(qmdsFlushQueries(connection), "cell");
        return qmds::unpack(value).toDouble();
    }

    // The sum of all cells of a program.
    double crosstab(const std::vector<std::uint8_t>& program, std::size_t cells) {
        // The buffer is a member, so repeated runs of one program find it at its size already and
        // time no allocation.
        values_.resize(cells);
        // The number of cells isn't taken from the program. It must equal the number of
        // expressions in it, since it also gives the size of the buffer for the answers.
        must(qmdsXQuery(connection, nullptr, program.data(), static_cast<std::uint32_t>(cells), 0, values_.data(),
                        nullptr, nullptr, nullptr),
             "crosstab");
        return total();
    }

    // The sum of all combinations of the lists.
    double listed(std::vector<Ids> lists) {
        std::size_t cells = 1;
        std::vector<const QmdsId*> pointers;
        for (Ids& list : lists) {
            // Counted before the closing 0 joins the list: lists of 60 and 12 ids give 720 cells.
            // An empty list makes it 0.
            cells *= list.size();
            list.push_back(0);
            // Taken after the 0 is added, because push_back may move the ids. The lists came by
            // value, so the caller's stay without the 0.
            pointers.push_back(list.data());
        }
        // As the 0 ends a list, the null pointer ends the list of lists.
        pointers.push_back(nullptr);
        values_.resize(cells);
        must(qmdsVQuery(connection, pointers.data(), values_.data()), "lists");
        return total();
    }

    // The crosstabs that bench/compare knows.
    void tellCrosstabs() {
        const struct {
            const char* name;
            Ids rows, columns;
        } crosstabs[] = {
            {"months-by-lines", idsFrom(FirstMonth, 60), idsFrom(FirstLine, lines)},
            {"products-by-regions", idsFrom(FirstProduct, products), idsFrom(FirstRegion, regions)},
        };
        for (const auto& [name, rows, columns] : crosstabs) {
            const auto program = crosstabProgram(rows, columns);
            const std::size_t cells = rows.size() * columns.size();
            // This run gives the sum to tell and lies outside the timing.
            const double total = crosstab(program, cells);
            tell(name, medianSeconds([&] { crosstab(program, cells); }), total);
        }
    }

    QmdsConnection connection;

  private:
    double total() const {
        double total = 0;
        // Cells in any other state are passed over, so a sum of 0 may also mean that no cell held
        // a number.
        for (const QmdsValue& value : values_)
            if (value.state == qmds::State::Number) total += qmds::unpack(value).toDouble();
        return total;
    }

    QmdsClient client_;
    std::vector<QmdsValue> values_;
};

// A cube's path from the arguments, or a new one that goes with the object.
class CubePath {
  public:
    CubePath(int count, char** arguments, const char* name)
        : path(count > 1 ? arguments[1] : (std::filesystem::temp_directory_path() / name).string()), keep_(count > 1) {}
    // A file named by the user stays; one in the temporary folder goes. Removing a file that was
    // never made is no error.
    ~CubePath() {
        if (!keep_) std::filesystem::remove(path);
    }
    std::string path;

  private:
    bool keep_;
};

}  // namespace bench
