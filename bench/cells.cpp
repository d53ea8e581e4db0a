// How long single cells and whole crosstabs of the benchmark rows take, with everything in memory: run it with
// bench/compare. An argument names a cube file, which is built when it isn't there and kept.
#include <cstring>
#include <filesystem>

#include "bench/measure.h"
#include "bench/salescube.h"
#include "dataserver/util/opcodes.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace {

using Ids = std::vector<QmdsId>;

Ids idsFrom(QmdsId first, unsigned count) {
    Ids ids(count);
    for (unsigned i = 0; i < count; ++i) ids[i] = first + i;
    return ids;
}

class Cube {
  public:
    explicit Cube(const std::string& path)
        : driver_(qmdsmvInitial("Local")),
          connection_(
              qmdsmvOpen(driver_, nullptr, 1, ("Local;" + path).c_str(), "", "", "", "", "", nullptr, nullptr, 0)) {
        check(connection_ == 0);
    }
    ~Cube() { qmdsmvFinal(driver_); }

    double cell(const Ids& ids) {
        QmdsValue value;
        check(qmdsmvQuery(driver_, connection_, ids.data(), &value));
        return qmds::unpack(value).toDouble();
    }

    // The sum of all cells of rows by columns.
    double crosstab(const std::vector<std::uint8_t>& program, std::uint32_t cells) {
        values_.resize(cells);
        check(qmdsmvXQuery(driver_, connection_, nullptr, program.data(), cells, 0, values_.data(), nullptr, nullptr,
                           nullptr));
        double total = 0;
        for (const QmdsValue& value : values_) total += qmds::unpack(value).toDouble();
        return total;
    }

  private:
    void check(QmdsStatus status) {
        if (status == 0) return;
        char text[512] = "";
        qmdsmvExplain(driver_, connection_, text, sizeof text);
        std::fprintf(stderr, "%s\n", text);
        std::exit(1);
    }

    void* driver_;
    QmdsConnection connection_;
    std::vector<QmdsValue> values_;
};

std::vector<std::uint8_t> programFor(const Ids& rows, const Ids& columns) {
    std::vector<std::uint8_t> program;
    const auto domain = [&program](QmdsId id) {
        program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Domain));
        program.resize(program.size() + sizeof id);
        std::memcpy(&program[program.size() - sizeof id], &id, sizeof id);
    };
    for (const QmdsId row : rows)
        for (const QmdsId column : columns) {
            domain(row);
            domain(column);
            domain(bench::Revenue);
            program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Query));
            program.push_back(static_cast<std::uint8_t>(qmds::Opcode::End));
        }
    return program;
}

}  // namespace

int main(int count, char** arguments) {
    const bool keep = count > 1;
    const std::string path =
        keep ? arguments[1] : (std::filesystem::temp_directory_path() / "bench_cells.mdc").string();
    if (!std::filesystem::exists(path)) bench::buildSalesCube(path);
    {
        Cube cube(path);
        const Ids asked = {bench::FirstMonth + 26, bench::FirstLine + 4, bench::FirstRegion + 2, bench::Revenue, 0};
        const double value = cube.cell(asked);
        // Each cell is new, or its value would only be looked up; its categories were all asked for before.
        const auto newCells = [&cube](QmdsId date, QmdsId product, QmdsId store) {
            const unsigned dates = date == bench::FirstYear ? 5 : 10;
            const auto cell = [&](unsigned i, unsigned j, unsigned k) {
                cube.cell({date + i % dates, product + j, store + k, bench::Revenue, 0});
            };
            for (unsigned i = 0; i < 10; ++i) cell(i, i, i);
            return bench::medianSeconds(
                [&, next = 0u]() mutable {
                    ++next;
                    cell(next % 10, next / 10 % 10, (next + 1) % 10);
                },
                85);
        };
        bench::tell("cell", newCells(bench::FirstMonth, bench::FirstLine, bench::FirstRegion), value);
        bench::tell("top-cell", newCells(bench::FirstYear, bench::FirstLine, bench::FirstRegion));
        bench::tell("deep-cell", newCells(bench::FirstDay + 800, bench::FirstProduct, bench::FirstStore));
        const struct {
            const char* name;
            Ids rows, columns;
        } crosstabs[] = {
            {"months-by-lines", idsFrom(bench::FirstMonth, 60), idsFrom(bench::FirstLine, bench::lines)},
            {"products-by-regions", idsFrom(bench::FirstProduct, bench::products),
             idsFrom(bench::FirstRegion, bench::regions)},
        };
        for (const auto& [name, rows, columns] : crosstabs) {
            const auto program = programFor(rows, columns);
            const auto cells = static_cast<std::uint32_t>(rows.size() * columns.size());
            const double total = cube.crosstab(program, cells);
            bench::tell(name, bench::medianSeconds([&] { cube.crosstab(program, cells); }), total);
        }
    }
    if (!keep) std::filesystem::remove(path);
}
