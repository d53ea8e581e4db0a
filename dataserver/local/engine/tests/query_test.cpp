// Cells of a built cube, read in another process, against a plain loop over the rows.
#include "dataserver/local/engine/tests/rowscube.h"

using namespace local;
using namespace local::testing;

namespace {

// Random cells: any category of a dimension, or none.
std::vector<QmdsId> randomCell(std::mt19937& random) {
    const std::vector<std::vector<QmdsId>> choices = {
        {0, 100, 110, 120, 111, 115, 121, 127, RowsCube::Special}, {0, 200, 201, 206}, {0, 300, 310, 320, 311, 324}};
    std::vector<QmdsId> cell;
    for (const auto& ids : choices)
        if (const QmdsId id = ids[random() % ids.size()]; id != 0) cell.push_back(id);
    return cell;
}

std::string nameOf(const MeasureUnderTest& measure, const std::vector<QmdsId>& cell) {
    std::string name = "rollup " + std::to_string(static_cast<int>(measure.rollup)) + " at";
    for (const QmdsId id : cell) name += " " + std::to_string(id);
    return name;
}

void checkCells(bool partitioned) {
    const NewPath path;
    const RowsCube rows(*path, partitioned);
    constexpr unsigned cells = 60;
    inAnotherProcess([&] {
        Driver driver;
        const QmdsConnection cube =
            qmdsmvOpen(driver, nullptr, 1, ("Local;" + rows.path()).c_str(), "", "", "", "", "", nullptr, nullptr, 0);
        ASSERT_NE(cube, 0) << driver.error();
        std::mt19937 random(7);
        for (unsigned i = 0; i < cells; ++i) {
            const auto cell = randomCell(random);
            for (const MeasureUnderTest& measure : rows.measures) {
                auto ids = cell;
                ids.push_back(measure.id);
                ids.push_back(0);
                QmdsValue value;
                ASSERT_EQ(qmdsmvQuery(driver, cube, ids.data(), &value), 0) << driver.error();
                expectSame(value, rows.expected(measure, cell), nameOf(measure, cell));
            }
        }
    });
}

}  // namespace

TEST(Query, GivesWhatALoopOverTheRowsGives) {
    checkCells(false);
}

TEST(Query, ReadsPartitionsAsOneCube) {
    checkCells(true);
}
