// Subcubes against the cubes that they were taken from.
#include <gtest/gtest.h>
#include <unistd.h>

#include "dataserver/local/check/tests/soundcube.h"
#include "dataserver/local/engine/tests/rowscube.h"

namespace local::testing {
namespace {

using Ids = std::vector<QmdsId>;

QmdsStatus extract(CubeConnection& cube, Ids categories, const std::string& path) {
    categories.push_back(0);
    return qmdsmvExtractSubcube(&cube.context, cube.number, categories.data(), path.c_str());
}

QmdsValue cellOf(CubeConnection& cube, Ids ids) {
    ids.push_back(0);
    QmdsValue value = QmdsValue::absent(State::Unset);
    EXPECT_EQ(qmdsmvQuery(&cube.context, cube.number, ids.data(), &value), 0)
        << static_cast<int>(cube.context.error.number) << " for " << ids[0];
    return value;
}

std::string words(const Ids& ids) {
    std::string text;
    for (const QmdsId id : ids) text += std::to_string(id) + " ";
    return text;
}

TEST(Subcube, HasTheValuesOfItsSource) {
    for (const bool partitioned : {false, true}) {
        NewPath path;
        const RowsCube source(*path, partitioned, 20000);
        ReadCube whole(*path);
        const struct {
            Ids chosen;
            std::vector<Ids> cells;
        } cases[] = {
            {{110, 320}, {{}, {111}, {112, 203}, {110, 321}, {115, 204, 322}, {206}}},
            {{201}, {{}, {111}, {120}, {190}, {190, 310}, {121, 321}}},
            {{111, 203, 311}, {{}, {111, 203, 311}}},
        };
        for (const auto& [chosen, cells] : cases) {
            NewPath partPath;
            ASSERT_EQ(extract(*whole, chosen, *partPath), 0) << static_cast<int>((*whole).context.error.number);
            expectSound(*partPath);
            ReadCube part(*partPath);
            for (const MeasureUnderTest& measure : source.measures) {
                if (measure.rollup == RollupKind::None && partitioned) continue;
                for (Ids cell : cells) {
                    Ids inSource = chosen;
                    for (const QmdsId id : cell) {
                        std::erase_if(inSource, [&](QmdsId other) { return other / 100 == id / 100; });
                        inSource.push_back(id);
                    }
                    // What isn't rolled up lies at the coordinates that are asked for, not at the new root.
                    if (measure.rollup == RollupKind::None && inSource.size() != 3) continue;
                    cell.push_back(measure.id);
                    expectSame(cellOf(*part, cell), source.expected(measure, inSource),
                               words(cell) + "of " + words(chosen) + (partitioned ? "in parts" : ""));
                }
            }
        }
    }
}

TEST(Subcube, RefusesWhatIsNoPartAndLeavesNoFile) {
    NewPath path, partPath;
    const RowsCube source(*path, false, 100, {1101});
    ReadCube cube(*path);
    const std::pair<Ids, Error> cases[] = {{{}, Error::WholeCube},
                                           {{100, 200}, Error::WholeCube},
                                           {{77}, Error::SubcubeCategories},
                                           {{110, 111}, Error::SubcubeCategories}};
    for (const auto& [chosen, error] : cases) {
        EXPECT_EQ(extract(*cube, chosen, *partPath), 3);
        EXPECT_EQ((*cube).context.error.number, error) << words(chosen);
        EXPECT_NE(::access((*partPath).c_str(), F_OK), 0);
    }
    EXPECT_EQ(extract(*cube, {110}, *path), 3) << "a file that is there stays as it is";
    EXPECT_EQ((*cube).context.error.number, Error::CubeExists);
    expectSame(cellOf(*cube, {1101}), source.expected(source.measures[0], {}), "still there");
    EXPECT_EQ((*cube).context.cubes.size(), 1u);
}

}  // namespace
}  // namespace local::testing
