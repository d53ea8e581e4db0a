// Cells of random cubes whose upper totals are kept, against sums over a list of their rows: also after rows have come
// and categories have moved.
#include "dataserver/local/engine/uppertotals.h"

#include <map>
#include <random>
#include <set>

#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/local/engine/listedcells.h"
#include "dataserver/local/session/cubes.h"

namespace local::testing {
namespace {

using qmds::RollupKind;
using qmds::State;

// In the order of the three results of Model::at and without gaps, as compareCells uses the
// distance from Sum as an index.
constexpr QmdsId Sum = 1101, Lowest = 1102, Highest = 1103;

// Three dimensions with the roots 100, 200 and 300. Some categories hang below two others, and rows may be filed at
// any.
class Model {
  public:
    // Each root gets 29 categories. A parent is always made before its child, so no ring can
    // arise. Only seeds divisible by 3 give some categories a second parent.
    explicit Model(unsigned seed) : random_(seed) {
        for (const QmdsId root : {100u, 200u, 300u}) {
            std::vector<QmdsId>& its = categories[root] = {root};
            for (QmdsId id = root + 1; id < root + 30; ++id) {
                // Three at the top, some below these, and leaves anywhere below the top.
                const auto parent = [&] {
                    // One of the first nine below the root at most: the fourth category chooses
                    // among three, later ones among up to nine. Ids from root + 10 on therefore
                    // never have children.
                    return id < root + 4 ? root : its[1 + draw(std::min<std::size_t>(its.size() - 1, 9))];
                };
                parents[id].insert(parent());
                // May draw the same parent again, which the set swallows.
                if (seed % 3 == 0 && draw(8) == 0) parents[id].insert(parent());
                its.push_back(id);
            }
        }
    }

    // `below` must not be 0.
    std::size_t draw(std::size_t below) { return random_() % below; }
    QmdsId one(QmdsId root) { return categories[root][draw(categories[root].size())]; }
    // Three times in four the root or one of its first five categories, where kept totals are
    // likely to matter; otherwise any category, leaves included.
    QmdsId mostlyUpper(QmdsId root) { return draw(4) == 0 ? one(root) : root + static_cast<QmdsId>(draw(6)); }

    // Gives the same rows to the cube and to the model, with one value for all three measures.
    void addRows(CubeBuild& build, int count) {
        for (int i = 0; i < count; ++i) {
            Row row{{one(100), one(200), one(300)}, static_cast<std::int32_t>(draw(2001)) - 1000};
            const QmdsValue value = draw(20) == 0 ? QmdsValue::absent(State::Missing) : QmdsValue::int32(row.value);
            build.row({row.at[0], row.at[1], row.at[2]}, {value, value, value});
            // A row without a value is sent to the cube but not kept here, so a cell that has only
            // such rows must be missing.
            if (value.state == State::Number) rows.push_back(row);
        }
    }
    bool isBelow(QmdsId upper, QmdsId lower) const {
        const auto above = parents.find(lower);
        return upper == lower || (above != parents.end() &&
                                  std::ranges::any_of(above->second, [&](QmdsId one) { return isBelow(upper, one); }));
    }
    // Sum, smallest and largest; nothing without rows.
    std::optional<std::array<std::int64_t, 3>> at(const std::array<QmdsId, 3>& cell) const {
        std::optional<std::array<std::int64_t, 3>> found;
        for (const Row& row : rows) {
            if (!isBelow(cell[0], row.at[0]) || !isBelow(cell[1], row.at[1]) || !isBelow(cell[2], row.at[2])) continue;
            // The sum starts at 0 because this row is added just below; smallest and largest start
            // with its value.
            if (!found) found = {0, row.value, row.value};
            auto& [sum, lowest, highest] = *found;
            sum += row.value;
            lowest = std::min<std::int64_t>(lowest, row.value);
            highest = std::max<std::int64_t>(highest, row.value);
        }
        return found;
    }

    struct Row {
        std::array<QmdsId, 3> at;
        std::int32_t value;
    };
    // Holds every category of a root, while `parents` has no entry for the root itself.
    std::map<QmdsId, std::vector<QmdsId>> categories;  // of each root, itself first
    std::map<QmdsId, std::set<QmdsId>> parents;
    std::vector<Row> rows;

  private:
    std::mt19937 random_;
};

// Gives how many of the cells were known without rows.
unsigned compareCells(const std::string& path, Model& model) {
    ReadCube cube(path);
    auto& upper = (*cube).state<UpperTotals>();
    unsigned known = 0;
    for (int i = 0; i < 150; ++i) {
        const std::array<QmdsId, 3> at{model.mostlyUpper(100), model.mostlyUpper(200), model.mostlyUpper(300)};
        const auto expected = model.at(at);
        for (const QmdsId measure : {Sum, Lowest, Highest}) {
            const auto value = cellsOf(*cube).value(std::vector{at[0], at[1], at[2], measure});
            EXPECT_TRUE(value);
            const std::string what = ::testing::PrintToString(at) + " " + std::to_string(measure);
            EXPECT_EQ(value->state, expected ? State::Number : State::Missing) << what;
            if (expected && value->state == State::Number) {
                EXPECT_EQ(qmds::unpack(*value).toDouble(), (*expected)[measure - Sum]) << what;
            }
        }
        std::vector<std::uint32_t> categories(at.begin(), at.end());
        // Roots are left out of the question, since a whole dimension narrows nothing.
        std::erase_if(categories, [](std::uint32_t id) { return id % 100 == 0; });
        // No value means that the kept totals can't answer and the cell has to come from rows.
        // Counted for the sum only.
        known += *upper.total({.column = Sum, .categories = categories}) != std::nullopt;
    }
    return known;
}

// Each seed is compared twice: after the first build, and after more rows and moved categories,
// when totals kept earlier would be wrong if they were not brought up to date.
TEST(UpperTotals, AreWhatTheRowsAddUpTo) {
    std::array<unsigned, 2> known{};  // of simple trees, and of others
    for (unsigned seed = 1; seed <= 6; ++seed) {
        SCOPED_TRACE(seed);
        const NewPath path;
        Model model(seed);
        {
            CubeBuild build(*path);
            build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
            for (const auto& [root, categories] : model.categories) {
                build.dimension(root / 100, root);
                // All categories are made without a parent first and linked afterwards, as one may
                // have two parents.
                for (const QmdsId id : categories)
                    if (id != root) build.category(id, root / 100, 0);
            }
            for (const auto& [id, parents] : model.parents)
                for (const QmdsId parent : parents)
                    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), parent, id, 0));
            build.measure(Sum, RollupKind::Sum, 0, 0, qmds::FlagMissing);
            build.measure(Lowest, RollupKind::Minimum, 0, 0, qmds::FlagMissing);
            build.measure(Highest, RollupKind::Maximum, 0, 0, qmds::FlagMissing);
            model.addRows(build, 8000);
            build.commit();
            build.close();
        }
        known[seed % 3 == 0] += compareCells(*path, model);
        {
            CubeBuild build(CubeBuild::Existing(), *path);
            model.addRows(build, 500);
            for (int i = 0; i < 3; ++i) {
                // From root + 20 on, where categories have no children, so only the rows filed at
                // the category itself move with it.
                const QmdsId root = 100 * (1 + static_cast<QmdsId>(model.draw(3))),
                             id = root + 20 + static_cast<QmdsId>(model.draw(10));
                auto& parents = model.parents[id];
                const QmdsId from = *parents.begin(), to = root + 1 + static_cast<QmdsId>(model.draw(5));
                // Skips a link that exists already and one that would close a ring.
                if (parents.contains(to) || model.isBelow(id, to)) continue;
                // The new link comes before the old one goes, so the category is never without a
                // parent. Where there are two parents, only the one with the lowest id is
                // exchanged.
                build.done(qmdsmvInsertDrill(build.driver(), build.connection(), to, id, 0));
                build.done(qmdsmvDeleteDrill(build.driver(), build.connection(), from, id, 0));
                parents.erase(from);
                parents.insert(to);
            }
            build.commit();
            build.close();
        }
        known[seed % 3 == 0] += compareCells(*path, model);
    }
    // Cells worked out from rows would be right as well, so without these limits the test could
    // pass with no kept total ever used. The simple trees ask 1200 questions, the others 600.
    EXPECT_GT(known[0], 80u);
    EXPECT_GT(known[1], 10u);
}

// 101 has rows of its own and hangs below the root, and also below 103, whose many children are too many to keep.
TEST(UpperTotals, KnowACategoryThatHangsAtTwoHeights) {
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(1, 100);
    for (const auto& [id, parent] : {std::pair{101u, 100u}, {102, 100}, {103, 102}, {104, 101}})
        build.category(id, 1, parent);
    // Now the rows of 101 reach 100 directly and also through 103 and 102.
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), 103, 101, 0));
    for (QmdsId id = 110; id < 160; ++id) build.category(id, 1, 103);
    build.measure(Sum, RollupKind::Sum);
    // Odd rows go to 101, even ones to children of 103: 1500 each.
    for (QmdsId i = 0; i < 3000; ++i) build.row({i % 2 ? 101 : 110 + i % 50}, {QmdsValue::int32(1)});
    build.commit();
    build.close();
    ReadCube cube(*path);
    // 100, 102 and 103 have 1500 + 1500 rows. A total of 4500 for 100 would mean that the rows of
    // 101 were counted along both paths.
    for (const auto& [id, rows] : {std::pair{100u, 3000}, {101, 1500}, {102, 3000}, {103, 3000}})
        EXPECT_EQ(qmds::unpack(*cellsOf(*cube).value(std::vector<QmdsId>{id, Sum})).toDouble(), rows) << id;
}

TEST(UpperTotals, FailEachQuestionWhenTheyAreDamaged) {
    const NewPath path;
    CubeBuild build(*path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(1, 100);
    build.measure(Sum, RollupKind::Sum);
    build.row({100}, {QmdsValue::int32(1)});
    build.commit();
    const std::uint8_t bytes[] = {1, 2, 3};
    // Put under the key of the upper totals after the build has committed, then written by a
    // storage commit of its own.
    ASSERT_DONE(insertExtension(build.cube(), UpperTotals::Key, bytes));
    ASSERT_DONE(commitStorage(build.cube()));
    build.close();
    ReadCube cube(*path);
    // Asked twice, so that a failed first reading isn't taken for a cube without upper totals the
    // next time.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(cellsOf(*cube).value(std::vector<QmdsId>{100, Sum})->state, State::Error) << i;
}

TEST(UpperTotals, AreRefusedWhenTheyAreUnsound) {
    // Three entries in the one dimension, so the cells 1 and 2 are valid places in it and 3 would
    // not be. Each cell has its total in the column.
    const UpperCells cells{
        {{7, {{}, {71, 70}, {72, 70}}}}, {1, 2}, {{1101, Fold::Sum, {Total{.sum = 5, .rows = 1}, {}}}}};
    const auto bytes = cells.write();
    ASSERT_TRUE(bytes && UpperCells::read(*bytes));
    // Reading and writing again must give the same bytes, so nothing is lost on the way.
    EXPECT_EQ(UpperCells::read(*bytes)->write(), bytes);
    std::mt19937 random(3);
    for (int i = 0; i < 2000; ++i) {
        auto changed = *bytes;
        // One byte is replaced, and about every fourth copy is also cut short, down to nothing at
        // times. The fixed seed makes a failure repeatable.
        changed[random() % changed.size()] = static_cast<std::uint8_t>(random());
        if (random() % 4 == 0) changed.resize(random() % changed.size());
        // Some changes, such as another sum, can still be read. Then at least no cell may point
        // past the entries of its dimension, as it would be used as an index.
        if (const auto read = UpperCells::read(changed)) {
            for (const std::uint32_t cell : read->cells) EXPECT_LT(cell, read->dimensions[0].above.size());
        }
    }
}

}  // namespace
}  // namespace local::testing
