// Makes a small cube of stationery sales and prints a crosstab of it: the way of every program that writes or reads
// cubes.
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include <unistd.h>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"
#include "platform/paths/paths.h"

namespace {

enum Id : QmdsId {
    Measures = 1,
    Products,
    Quarters,
    AllMeasures = 10,
    Revenue,
    AllProducts = 20,
    Notebooks,
    Paper,
    Cards,
    SquaredNotebook,
    Diary,
    LetterPaper,
    Envelopes,
    Year = 30,
    FirstQuarter,
    SecondQuarter,
    ThirdQuarter,
    FourthQuarter,
};

struct Category {
    Id id, dimension;
    QmdsId parent;
    const char* name;
};
constexpr Category categories[] = {{AllMeasures, Measures, 0, "All measures"},
                                   {AllProducts, Products, 0, "All products"},
                                   {Notebooks, Products, AllProducts, "Notebooks"},
                                   {SquaredNotebook, Products, Notebooks, "Squared notebook"},
                                   {Diary, Products, Notebooks, "Diary"},
                                   {Paper, Products, AllProducts, "Paper"},
                                   {LetterPaper, Products, Paper, "Letter paper"},
                                   {Envelopes, Products, Paper, "Envelopes"},
                                   {Cards, Products, AllProducts, "Cards"},
                                   {Year, Quarters, 0, "Year"},
                                   {FirstQuarter, Quarters, Year, "Q1"},
                                   {SecondQuarter, Quarters, Year, "Q2"},
                                   {ThirdQuarter, Quarters, Year, "Q3"},
                                   {FourthQuarter, Quarters, Year, "Q4"}};

struct Sale {
    Id product, quarter;
    std::int32_t cents;
};
constexpr Sale sales[] = {{SquaredNotebook, FirstQuarter, 12'000}, {SquaredNotebook, SecondQuarter, 18'950},
                          {Diary, SecondQuarter, 12'050},          {Diary, ThirdQuarter, 41'999},
                          {SquaredNotebook, FourthQuarter, 9'001}, {LetterPaper, FirstQuarter, 4'500},
                          {Envelopes, SecondQuarter, 4'000},       {LetterPaper, ThirdQuarter, 1'900},
                          {Envelopes, ThirdQuarter, 1'900},        {Envelopes, FourthQuarter, 6'100},
                          {Cards, FirstQuarter, 21'000},           {Cards, SecondQuarter, 19'000},
                          {Cards, ThirdQuarter, 15'050},           {Cards, FourthQuarter, 26'000}};

// Throws the data server's explanation when something failed.
void check(bool done, QmdsConnection cube = 0) {
    if (done) return;
    char text[512] = "unknown error";
    qmdsExplain(cube, text, sizeof text);
    throw std::runtime_error(text);
}

void build(QmdsClient client, const std::string& path) {
    const QmdsConnection cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Stationery", nullptr, 0,
                                           nullptr, nullptr, nullptr, nullptr);
    check(cube != 0);
    const auto done = [cube](QmdsStatus status) { check(status == qmds::StatusOk, cube); };
    const auto name = [&](qmds::ObjectKind kind, QmdsId id, const char* text) {
        done(qmdsInsertText(cube, static_cast<std::uint16_t>(kind), id,
                            static_cast<std::uint16_t>(qmds::TextKind::Code), text));
    };

    const QmdsDimension dimensions[] = {{Measures, qmds::FlagMeasure, AllMeasures, 0},
                                        {Products, 0, AllProducts, 0},
                                        {Quarters, qmds::FlagTimeDimension, Year, 0}};
    for (const QmdsDimension& dimension : dimensions) done(qmdsInsertDimension(cube, &dimension));
    for (const Category& category : categories) {
        const QmdsCategory record = {category.id, 0, category.dimension, 0, 0, 0, 0, 0, 0};
        done(qmdsInsertCategory(cube, &record));
        if (category.parent != 0) done(qmdsInsertDrill(cube, category.parent, category.id, 0));
        name(qmds::ObjectKind::Category, category.id, category.name);
    }
    const QmdsMeasure revenue = {Revenue,
                                 0,
                                 2,
                                 0,
                                 static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                                 static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                                 0};
    done(qmdsInsertMeasure(cube, &revenue));
    done(qmdsInsertDrill(cube, AllMeasures, Revenue, 0));
    name(qmds::ObjectKind::Measure, Revenue, "Revenue");

    for (const Sale& sale : sales) {
        const QmdsId cell[] = {sale.product, sale.quarter, 0};
        const QmdsValue value = QmdsValue::int32(sale.cents, 2);
        done(qmdsInsertData(cube, cell, &value));
    }
    done(qmdsCommit(cube));
    done(qmdsClose(cube));
}

std::string name(QmdsConnection cube, QmdsId category) {
    char text[256] = "";
    check(qmdsGetText(cube, category, static_cast<std::uint16_t>(qmds::TextKind::Code), text, sizeof text - 1) ==
              qmds::StatusOk,
          cube);
    return text;
}

// The categories right below `parent`, then `parent` itself as their total.
std::vector<QmdsId> axis(QmdsConnection cube, QmdsId parent) {
    std::uint16_t count = 0;
    check(qmdsGetChildren(cube, parent, nullptr, 0, 1, &count) == qmds::StatusOk, cube);
    std::vector<QmdsId> ids(count);
    check(qmdsGetChildren(cube, parent, ids.data(), count, 1, &count) == qmds::StatusOk, cube);
    ids.push_back(parent);
    return ids;
}

void print(QmdsConnection cube) {
    const std::vector<QmdsId> rows = axis(cube, AllProducts), columns = axis(cube, Year);
    // All cells are asked for first, so that the data server can answer them together.
    std::vector<QmdsValue> cells(rows.size() * columns.size());
    for (std::size_t cell = 0; cell < cells.size(); ++cell) {
        const QmdsId place[] = {rows[cell / columns.size()], columns[cell % columns.size()], Revenue, 0};
        check(qmdsQuery(cube, place, &cells[cell]) == qmds::StatusOk, cube);
    }
    check(qmdsFlushQueries(cube) == qmds::StatusOk, cube);

    std::printf("%-14s", "Revenue");
    for (QmdsId column : columns) std::printf("%10s", name(cube, column).c_str());
    for (std::size_t cell = 0; cell < cells.size(); ++cell) {
        if (cell % columns.size() == 0) std::printf("\n%-14s", name(cube, rows[cell / columns.size()]).c_str());
        std::printf("%10.2f", qmds::unpack(cells[cell]).toDouble());
    }
    std::printf("\n");
}

}  // namespace

int main() {
    const std::string path =
        platform::joinPath(platform::temporaryFolder(), "crosstab." + std::to_string(::getpid()) + ".mdc");
    int status = 0;
    try {
        check(qmdsProcessInitialize("crosstab") == qmds::StatusOk);
        const QmdsClient client = qmdsInitial();
        build(client, path);
        const QmdsConnection cube =
            qmdsOpen(client, ("Local;" + path).c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        check(cube != 0);
        print(cube);
        check(qmdsClose(cube) == qmds::StatusOk, cube);
        check(qmdsFinal(client) == qmds::StatusOk);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        status = 1;
    }
    qmdsProcessTerminate("crosstab");
    std::filesystem::remove(path);
    return status;
}
