// Subcubes of random virtual cubes against the same rows in one cube.
#include <cmath>
#include <filesystem>

#include "dataserver/local/check/tests/soundcube.h"
#include "dataserver/local/subcube/tests/subcubes.h"
#include "dataserver/local/virtual/tests/randomcube.h"

namespace local::testing {
namespace {

// The roots tie the two halves together: a category chosen for the subcube replaces its
// dimension's root there, and the cells asked for afterwards fall back to it.
void compare(unsigned seed) {
    RandomCube source(seed);
    const NewPath wholePath, path, partPath;
    source.build(*wholePath, *path);
    // Even seeds use no class; odd ones take one of two, so 9 gives 4 % 2 = 0 and 15 gives 7 % 2 =
    // 1.
    const Ids classes = seed % 2 == 0 ? Ids{} : Ids{RandomCube::Classes[seed / 2 % 2]};
    ReadCube whole(*wholePath), joined(*path);
    for (CubeConnection* cube : {&*whole, &*joined}) useClasses(*cube, classes);
    std::map<QmdsId, QmdsId> roots{
        {RandomCube::Products, 100}, {RandomCube::Places, 200}, {RandomCube::Time, RandomCube::TimeRoot}};
    Ids chosen;
    for (auto& [dimension, root] : roots) {
        const QmdsId id = source.drawFrom(source.idsToAsk(dimension));
        auto category = (*whole).categories.get(id);
        if (source.draw(2) || id == root || !category || isSpecial(*category) ||
            category->flags & qmds::FlagCalculated || cellOf(*whole, {id, 1101}).state == qmds::State::Denied)
            continue;
        chosen.push_back(root = id);
    }
    // If no dimension was narrowed, place 201 is chosen, and becomes the root as well, to keep the
    // later cells inside the subcube.
    if (chosen.empty()) chosen.push_back(roots[RandomCube::Places] = 201);
    const std::string what = "seed " + std::to_string(seed) + ", members " + words(source.heads()) + "subcube " +
                             words(chosen) + "classes " + words(classes);
    const QmdsStatus extracted = extract(*joined, chosen, *partPath);
    const Error error = (*joined).context.error.number;
    // Not everything that is drawn makes a subcube.
    if (extracted != 0 && (error == Error::NotVisible || error == Error::SubcubeCategories)) return;
    ASSERT_EQ(extracted, 0) << what << static_cast<int>(error);
    // Members that have a part get files of their own beside the control cube, so the folder is
    // searched for them.
    for (const auto& file : std::filesystem::directory_iterator(platform::splitPath(*partPath).folder))
        if (file.path().extension() == ".mdc" && file.path() != *partPath) expectSound(file.path());

    ReadCube part(*partPath);
    if (!(*part).classes.empty()) useClasses(*part, classes);
    for (int i = 0; i < 100 && !::testing::Test::HasFailure(); ++i) {
        Ids cell{RandomCube::Measures[source.draw(RandomCube::Measures.size())].id};
        const MeasureEntry* measure = (*part).measures.find(cell[0]);
        if (cell[0] == 1113 || !measure || measure->flags & qmds::FlagHidden) continue;  // it isn't rolled up
        for (const auto& [dimension, root] : roots) {
            const QmdsId id = source.drawFrom(source.idsToAsk(dimension));
            // The cell must mean the same in both cubes. With 201 chosen, a drawn 200 would reach
            // beyond the subcube, so 201 is asked for instead.
            const bool isThere = id != RandomCube::TimeRoot && id % 100 != 0 && (*part).categories.get(id);
            cell.push_back(isThere ? id : root);
        }
        const QmdsValue expected = cellOf(*whole, cell), value = cellOf(*part, cell);
        // A cell denied in the source sets no expectation; other absent cells must agree in their
        // state.
        EXPECT_TRUE(isSame(value, expected) || expected.state == qmds::State::Denied)
            << words(cell) << "is " << qmds::unpack(value).toDouble() << ", state " << static_cast<int>(value.state)
            << ", in the source " << qmds::unpack(expected).toDouble() << ", state " << static_cast<int>(expected.state)
            << "; " << what;
    }
}

// With the default random seed of 0 the listed seeds run as they are; 3 turns 8 into 3008. Steps
// of 1000 keep each seed's choice of class, since 1000 is a multiple of 4.
TEST(RandomVirtualSubcubes, HaveTheValuesOfTheirSource) {
    // Other cubes: --gtest_random_seed=<number>
    for (const unsigned seed : {8, 9, 12, 15, 28, 34, 41, 84}) compare(seed + 1000u * GTEST_FLAG_GET(random_seed));
}

}  // namespace
}  // namespace local::testing
