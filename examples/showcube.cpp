// Prints a crosstab of any cube: the categories below the roots of its first two dimensions, or of its only one, for
// its first measure or the one that is named.
//
//   showcube FILE [MEASURE]
#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <vector>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"
#include "platform/text/text.h"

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

// A gap stays one: nothing was sold, or nobody knows.
std::string text(const QmdsValue& cell) {
    const qmds::Number value = qmds::unpack(cell);
    if (!qmds::isPresent(value.state)) return qmds::isMissing(value.state) ? "" : "error";
    char digits[400];
    std::snprintf(digits, sizeof digits, "%.2f", value.toDouble());
    return digits;
}

void print(QmdsConnection cube, const char* name) {
    QmdsId dimensions[2], measure;
    std::uint16_t count;
    // The measures are a dimension, too.
    check(qmdsGetDimensionList(cube, dimensions, 2, &count) == 0 && count > 1, cube);
    const bool single = count == 2;
    check(qmdsGetMeasureList(cube, &measure, 1, &count) == 0 && count > 0, cube);
    if (QmdsMeasure named; name) {
        check(qmdsFindMeasure(cube, name, &named) == 0, cube);
        measure = named.id;
    }
    const std::vector<QmdsId> columns = single ? std::vector{measure} : axis(cube, dimensions[0]);
    const std::vector<QmdsId> rows = axis(cube, dimensions[!single]);
    // All cells are asked for first, so that the data server can answer them together.
    std::vector<QmdsValue> cells(rows.size() * columns.size());
    for (std::size_t cell = 0; cell < cells.size(); ++cell) {
        const QmdsId place[] = {rows[cell / columns.size()], columns[cell % columns.size()], single ? 0 : measure, 0};
        check(qmdsQuery(cube, place, &cells[cell]) == 0, cube);
    }
    check(qmdsFlushQueries(cube) == 0, cube);

    // Line by line, with the names of both axes.
    std::vector<std::string> texts = {single ? "" : label(cube, measure)};
    for (const QmdsId column : columns) texts.push_back(label(cube, column));
    for (std::size_t cell = 0; cell < cells.size(); ++cell) {
        if (cell % columns.size() == 0) texts.push_back(label(cube, rows[cell / columns.size()]));
        texts.push_back(text(cells[cell]));
    }
    std::vector<std::size_t> widths(columns.size() + 1);
    for (std::size_t i = 0; i < texts.size(); ++i)
        widths[i % widths.size()] = std::max(widths[i % widths.size()], platform::characterCount(texts[i]));
    for (std::size_t i = 0; i < texts.size(); ++i) {
        const std::size_t column = i % widths.size();
        const std::string blanks(widths[column] - platform::characterCount(texts[i]), ' ');
        std::printf("%s%s", column == 0 ? texts[i].c_str() : ("  " + blanks).c_str(),
                    column == 0 ? blanks.c_str() : texts[i].c_str());
        if (column + 1 == widths.size()) std::printf("\n");
    }
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2 && count != 3) {
        std::fprintf(stderr, "usage: showcube FILE [MEASURE]\n");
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
        print(cube, arguments[2]);
        check(qmdsClose(cube) == 0, cube);
        check(qmdsFinal(client) == 0);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        status = 1;
    }
    qmdsProcessTerminate("showcube");
    return status;
}
