// Prints a crosstab of any cube: the categories below the roots of its first two dimensions, for its first measure.
//
//   showcube FILE
#include <cstdio>
#include <stdexcept>
#include <string>
#include <vector>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace {

void check(bool done, QmdsConnection cube = 0) {
    if (done) return;
    char text[512] = "unknown error";
    qmdsExplain(cube, text, sizeof text);
    throw std::runtime_error(text);
}

std::string label(QmdsConnection cube, QmdsId id) {
    char text[256] = "";
    check(qmdsGetText(cube, id, static_cast<std::uint16_t>(qmds::TextKind::Label), text, sizeof text - 1) == 0, cube);
    return text;
}

// The categories right below the root of a dimension, then the root as their total.
std::vector<QmdsId> axis(QmdsConnection cube, QmdsId dimension) {
    QmdsDimension record;
    check(qmdsGetDimension(cube, dimension, &record) == 0, cube);
    std::uint16_t count = 0;
    check(qmdsGetChildren(cube, record.rootCategory, nullptr, 0, 1, &count) == 0, cube);
    std::vector<QmdsId> ids(count);
    check(qmdsGetChildren(cube, record.rootCategory, ids.data(), count, 1, &count) == 0, cube);
    ids.push_back(record.rootCategory);
    return ids;
}

void print(QmdsConnection cube) {
    QmdsId dimensions[2], measure;
    std::uint16_t count;
    check(qmdsGetDimensionList(cube, dimensions, 2, &count) == 0 && count > 2, cube);
    check(qmdsGetMeasureList(cube, &measure, 1, &count) == 0 && count > 0, cube);
    const std::vector<QmdsId> columns = axis(cube, dimensions[0]), rows = axis(cube, dimensions[1]);
    // All cells are asked for first, so that the data server can answer them together.
    std::vector<QmdsValue> cells(rows.size() * columns.size());
    for (std::size_t cell = 0; cell < cells.size(); ++cell) {
        const QmdsId place[] = {rows[cell / columns.size()], columns[cell % columns.size()], measure, 0};
        check(qmdsQuery(cube, place, &cells[cell]) == 0, cube);
    }
    check(qmdsFlushQueries(cube) == 0, cube);

    std::printf("%-16s", label(cube, measure).c_str());
    for (const QmdsId column : columns) std::printf("%12s", label(cube, column).c_str());
    for (std::size_t cell = 0; cell < cells.size(); ++cell) {
        if (cell % columns.size() == 0) std::printf("\n%-16s", label(cube, rows[cell / columns.size()]).c_str());
        std::printf("%12.2f", qmds::unpack(cells[cell]).toDouble());
    }
    std::printf("\n");
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) {
        std::fprintf(stderr, "usage: showcube FILE\n");
        return 2;
    }
    int status = 0;
    try {
        check(qmdsProcessInitialize("showcube") == 0);
        const QmdsClient client = qmdsInitial();
        const std::string source = std::string("Local;") + arguments[1];
        const QmdsConnection cube =
            qmdsOpen(client, source.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        check(cube != 0);
        print(cube);
        check(qmdsClose(cube) == 0, cube);
        check(qmdsFinal(client) == 0);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        status = 1;
    }
    qmdsProcessTerminate("showcube");
    return status;
}
