// Prints a crosstab of revenue by product line and quarter, summed from single sales, with the year's growth as a
// calculated column.
#include <array>
#include <cstdio>
#include <vector>

#include "dataserver/util/program.h"
#include "dataserver/util/summary.h"

namespace {

constexpr std::array lines = {"Tents", "Lamps", "Boots"};
constexpr std::size_t quarters = 4;

struct Sale {
    std::size_t line, quarter;
    std::int32_t cents;
};
constexpr Sale sales[] = {{0, 0, 12'000}, {0, 1, 18'950}, {0, 1, 12'050}, {0, 2, 41'999}, {0, 3, 9'001}, {1, 0, 4'500},
                          {1, 1, 4'000},  {1, 2, 1'900},  {1, 2, 1'900},  {1, 3, 6'100},  {2, 0, 9'900}, {2, 0, 11'100},
                          {2, 1, 19'000}, {2, 2, 15'050}, {2, 3, 8'000},  {2, 3, 18'000}};

// (last quarter - first quarter) / first quarter
qmds::Program growthProgram() {
    using qmds::Opcode;
    constexpr auto byte = [](auto value) { return static_cast<std::uint8_t>(value); };
    constexpr std::array code = {
        byte(Opcode::PushMeasure),   byte(0),          byte(0), byte(Opcode::PushMeasure), byte(quarters - 1), byte(0),
        byte(Opcode::PercentGrowth), byte(Opcode::End)};
    return qmds::Program::decode(code, qmds::Kind::CalculatedQuery).value();
}

}  // namespace

int main() {
    std::vector cells(lines.size() * quarters, qmds::Summary(qmds::RollupKind::Sum));
    for (const Sale& sale : sales) cells[sale.line * quarters + sale.quarter].add(QmdsValue::int32(sale.cents, 2));

    const qmds::Program growth = growthProgram();
    qmds::Evaluator evaluator;
    std::printf("%-8s%10s%10s%10s%10s%10s%10s\n", "Revenue", "Q1", "Q2", "Q3", "Q4", "Year", "Growth");
    for (std::size_t line = 0; line < lines.size(); ++line) {
        qmds::Summary year(qmds::RollupKind::Sum);
        std::vector<QmdsValue> row;
        std::printf("%-8s", lines[line]);
        for (std::size_t quarter = 0; quarter < quarters; ++quarter) {
            const qmds::Summary& cell = cells[line * quarters + quarter];
            std::printf("%10.2f", cell.number().toDouble());
            year.add(cell.number());
            row.push_back(cell.value());
        }
        double change = qmds::unpack(evaluator.run(growth, {row, {}, nullptr, {}}).value).toDouble();
        std::printf("%10.2f%9.1f%%\n", year.number().toDouble(), change * 100);
    }
}
