// Looks and texts of a million cells, as a view asks for them row by row, against their plain digits. Three products in
// ten have formats of their own, and an exception looks at every cell. An argument names a cube file, which is built
// when it isn't there.
#include <array>
#include <charconv>

#include "bench/salescube.h"
#include "client/formats/celllooks.h"
#include "client/formats/formateditor.h"

namespace {

using namespace bench;

constexpr unsigned StoreCount = 100, ColumnCount = 10;
// Each product is followed by all its stores, so product p covers the rows from p * 100 to p * 100
// + 99. The choice of the formatted products relies on this.
constexpr grid::Position RowCount = products * StoreCount;

// Each edit is a change of its own, and their order matters: the stores are put inside products
// that must already be on the rows.
void fill(grid::Grid& report) {
    const auto change = [&](auto&& edit) {
        grid::Change change(report, grid::UndoText::DrillDown);
        must(edit(report.edit()) != grid::Outcome::Done, "edit");
        change.done();
    };
    change([](grid::Editor& editor) { return editor.setMode(grid::Mode::Reporter); });
    const auto insert = [&](grid::Place place, const Ids& ids, grid::Insert how) {
        change([&](grid::Editor& editor) { return editor.insert(place, ids, how); });
    };
    insert({grid::AxisId::Rows, -1, 0}, idsFrom(FirstProduct, products), grid::Insert::Replace);
    insert({grid::AxisId::Rows, 0, 0}, idsFrom(FirstStore, StoreCount), grid::Insert::InsideAll);
    insert({grid::AxisId::Columns, -1, 0}, idsFrom(FirstMonth, ColumnCount), grid::Insert::Replace);
}

}  // namespace

int main(int argc, char** argv) {
    const CubePath file(argc, argv, "bench_celltexts.mdc");
    // A small cube is enough, because the measured loop never reads its cells: the values come
    // from a vector.
    if (!std::filesystem::exists(file.path)) buildSalesCube(file.path, Insertion::Single, 1000);
    const cube::DataServer server;
    cube::Cube cube(server, {.source = file.path});
    grid::Host host;
    grid::Grid report(cube, host);
    formats::FormatList formats(cube);
    formats::CellLooks looks(report, formats, support::Region::user());
    // The looks are attached before the report is filled, and they and the editor below share the
    // same list of formats.
    report.use(looks);
    report.fillByDefault();
    fill(report);

    formats::FormatEditor editor(report, formats);
    std::vector<grid::MemberRef> bold, money;
    const grid::Axis& rows = report.axis(grid::AxisId::Rows);
    // The positions computed below are right only if each product really has its hundred rows.
    must(rows.count() != RowCount, "rows");
    for (grid::Position product = 0; product < static_cast<grid::Position>(products); ++product)
        if (product % 10 < 3)
            (product % 10 == 0 ? bold : money).push_back({rows.id(), rows.at(product * StoreCount, 1)});
    editor.toggleBold(bold);
    editor.showAsMoney(money);
    // The values below run from 0 to 1,008.99, so 900 lies within them: 892 of the thousand are
    // smaller and 108 larger. The exception thus meets cells on both sides of its limit.
    editor.setException({.name = "High", .ranges = {{"High Automatic Exceptions", false, 900}}});
    editor.applyException("High");

    std::vector<QmdsValue> values;
    for (int i = 0; i < 1000; ++i) values.push_back(QmdsValue::float64(i * 1.01));
    std::size_t size = 0, next = 0;  // keeps the work from being left out
    // The counter next runs on through both loops and all rounds. A round takes a multiple of
    // 1,000 values, so each one starts at the first value again and both loops see the same values
    // in the same order.
    const auto shown = [&] {
        for (grid::Position row = 0; row < RowCount; ++row)
            for (grid::Position column = 0; column < static_cast<grid::Position>(ColumnCount); ++column) {
                const QmdsValue& value = values[next++ % values.size()];
                size += looks.cell(row, column, value).text(value).size();
            }
    };
    // The end pointer less the start of the buffer is the length of the text. The longest,
    // 1008.99, takes 7 of the 64 characters.
    const auto plain = [&] {
        std::array<char, 64> text{};
        for (std::int64_t i = 0; i < std::int64_t{RowCount} * ColumnCount; ++i)
            size += static_cast<std::size_t>(std::to_chars(text.data(), text.data() + text.size(),
                                                           qmds::unpack(values[next++ % values.size()]).toDouble(),
                                                           std::chars_format::fixed, 2)
                                                 .ptr -
                                             text.data());
    };
    const auto [time, plainTime] = medianSecondsOfBoth(shown, plain, 7);
    printRatio("looks and texts", time, "std::to_chars", plainTime);
    // Using the size here makes the texts count as needed. The exit status is 0 as long as
    // anything was written.
    return size == 0;
}
