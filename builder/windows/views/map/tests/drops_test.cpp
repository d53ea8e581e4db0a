// Drops on the dimension map, without a window: random ones on models of all shapes end as a plain calculation says.
#include <random>

#include <gmock/gmock.h>

#include "builder/modelaccess/testhost/testmodel.h"
#include "builder/windows/views/map/mapmodel.h"
#include "builder/windows/views/map/mapprint.h"

namespace windows {
namespace {

// Made-up sizes instead of a real font, so that the layout is the same on every machine: each byte
// is 7 pixels wide, which makes "Line" 28.
const MapMeasures measures{
    .line = 17, .width = [](const std::string& text, MapMeasures::Text) { return 7 * static_cast<int>(text.size()); }};

// The levels of each drill path from the top down, by their ids, and what should become of them.
using Paths = std::vector<std::vector<std::uint32_t>>;
// A path holds indexes into column.levels, which can shift when a level comes or goes. Ids stay,
// so paths from before and after a drop can be compared.
Paths pathsOf(const MapColumn& column) {
    Paths paths;
    for (const MapPath& path : column.paths) {
        paths.emplace_back();
        for (const int level : path.levels) paths.back().push_back(column.levels[level].id);
    }
    return paths;
}

// Works out the result on bare lists of ids, apart from carryOut(), which it is there to check.
// The drop speaks of the column as it was before, while the dragged id is that of the level that
// came out of it.
Paths expected(const MapColumn& column, const MapDrop& drop, std::uint32_t dragged) {
    Paths paths = pathsOf(column);
    // A negative level means below everything, which is taken as behind the last level of the
    // first path.
    const std::uint32_t beside = drop.level < 0 ? paths[0].back() : column.levels[drop.level].id;
    const bool behind = drop.behind || drop.level < 0;
    // A level moved within its column must leave its old places first, or it would stand there
    // twice. For one that comes from elsewhere nothing is erased.
    for (auto& path : paths) std::erase(path, dragged);
    if (drop.own != MapDrop::Path::Given) {
        const auto meeting =
            std::ranges::find_if(paths, [&](const auto& path) { return std::ranges::count(path, beside); });
        // A new path starts with the dragged level and goes on from the target down to the end of
        // the first path that holds it. With 9 dropped on 2 of the path 1 2 3, the new path is 9 2
        // 3.
        std::vector<std::uint32_t> made{dragged};
        made.insert(made.end(), std::ranges::find(*meeting, beside), meeting->end());
        paths.insert(drop.own == MapDrop::Path::First ? paths.begin() : paths.end(), made);
        return paths;
    }
    // With the paths 1 2 3 and 4 3, dropping 9 in front of 3 gives 1 2 9 3 and 4 9 3 when
    // drop.path is negative, as the level is shared. With drop.path 1 only the second changes.
    for (std::size_t path = 0; path < paths.size(); ++path) {
        const auto at = std::ranges::find(paths[path], beside);
        if (at != paths[path].end() && (drop.path < 0 || drop.path == static_cast<int>(path)))
            paths[path].insert(at + behind, dragged);
    }
    return paths;
}

struct Drop {
    MapDrop drop;
    LwObject dragged;
};

// Somewhere on the map, with something that can be dragged there.
std::optional<Drop> randomDrop(const LwModel& model, const MapContents& contents, std::mt19937& random) {
    // The remainder is taken by hand because the numbers of a distribution may differ between
    // standard libraries, while those of mt19937 don't. The count must not be zero.
    const auto any = [&](std::size_t count) { return static_cast<std::size_t>(random() % count); };
    std::vector<LwObject> draggable;
    for (const LwDimension& dimension : model.dimensions()) {
        draggable.push_back(dimension);
        for (const LwLevel& level : dimension.levels()) draggable.push_back(level);
    }
    for (const LwDataSource& source : model.sources())
        for (const LwColumn& column : source.columns()) draggable.push_back(column);
    const LwObject object = draggable[any(draggable.size())];
    const MapLayout layout = layOut(contents, measures);
    // The range goes past the map on purpose, to hit the places behind the last column and below
    // the levels. With a width of 300, a height of 200 and headings of 23, x runs from 0 to 349
    // and y from -23 to 259.
    const QPoint at(static_cast<int>(any(layout.width + 50)),
                    static_cast<int>(any(layout.height + 60 + layout.headings)) - layout.headings);
    const Dragged dragged{.kind = object.as<LwDimension>() ? Dragged::Dimension
                                  : object.as<LwLevel>()   ? Dragged::Level
                                                           : Dragged::Column,
                          .id = object.id(),
                          .name = object.name()};
    const auto drop = dropFor(contents, placeAt(layout, at), dragged);
    if (!drop) return {};
    // A drop that is accepted must also have something to show the user while dragging.
    EXPECT_FALSE(outlineOf(layout, *drop).place.isEmpty());
    return Drop{*drop, object};
}

// The seeds are fixed and named in the trace, so a failing step can be repeated. Model and
// contents are carried on from step to step, so that later drops meet shapes made by earlier ones.
TEST(MapDrops, EndAsTheirOutlineSays) {
    constexpr int Rounds = 2, Steps = 80;
    for (unsigned seed = 1; seed <= Rounds; ++seed) {
        TestModel test;
        std::mt19937 random(seed);
        MapContents contents = mapOf(test.model, false);
        int done = 0;
        for (int step = 0; step < Steps; ++step) {
            const auto wanted = randomDrop(test.model, contents, random);
            if (!wanted) continue;
            const auto& [drop, dragged] = *wanted;
            SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step) + ": " + dragged.name());
            const std::string before = test.text();
            test.host.changes.clear();
            LwObject made;
            try {
                // A refusal is a valid end, but it must leave the model's text as it was, and it
                // must not be that an object wasn't found, since the map showed it.
                made = carryOut(test.model, contents, drop, dragged);
            } catch (const LwError& error) {
                ASSERT_EQ(test.text(), before) << error.text;
                ASSERT_NE(error.number, MessageId::ObjectNotFound);
                continue;
            }
            ++done;
            ASSERT_EQ(test.host.changes.size(), 1u);
            // The map brought up to date from the old contents and the one change must equal a map
            // built from nothing.
            const MapContents after = mapOf(test.model, false, contents, test.host.changes[0]);
            ASSERT_EQ(after, mapOf(test.model, false));
            if (drop.dimension)
                ASSERT_EQ(after.columns[drop.column].id, made.id());
            else
                ASSERT_EQ(pathsOf(after.columns[drop.column]), expected(contents.columns[drop.column], drop, made.id()))
                    << "from " << testing::PrintToString(pathsOf(contents.columns[drop.column])) << ", behind "
                    << drop.behind << ", own " << static_cast<int>(drop.own) << ", path " << drop.path << ", level "
                    << (drop.level < 0 ? 0 : contents.columns[drop.column].levels[drop.level].id);
            // About one drop in three is backed out again, which must restore the text exactly;
            // the others stay as the ground for the next step.
            if (random() % 3 != 0) {
                contents = after;
                continue;
            }
            test.model.backOut();
            ASSERT_EQ(test.text(), before);
            contents = mapOf(test.model, false);
        }
        // Misses and refusals use up steps too. More than 16 of the 80 must have been carried out,
        // or the test would pass without having tested much.
        EXPECT_GT(done, Steps / 5);
    }
}

TEST(MapPages, HaveEachRowAndColumnWhole) {
    // 40 rows, and columns of 300, 300 and 900 pixels on pages of 700.
    MapLayout layout{.headings = 23, .row = 25, .width = 1500, .height = 1000};
    for (const int width : {300, 300, 900}) {
        layout.columns.push_back({.left = layout.columns.empty() ? 0 : layout.columns.back().left + 300});
        layout.columns.back().width = width;
    }
    // Of 523 pixels the headings take 23, which leaves 500 or 20 rows of 25; the title of 50 makes
    // that 18 on the first page. Each further page down starts with the last row of the one
    // before, hence 17 after 18. Column 2 begins at 600 and is cut at 700, so it comes again on
    // pages of its own, and only once although it is wider than a page.
    const std::vector<MapPage> pages = pagesOf(layout, QSize(700, 523), 50);
    // A column that is cut stands on the next page again; the title takes two rows.
    EXPECT_THAT(pages, testing::ElementsAre(MapPage{0, 2, 0, 18}, MapPage{0, 2, 17, 37}, MapPage{0, 2, 36, 40},
                                            MapPage{2, 2, 0, 20}, MapPage{2, 2, 19, 39}, MapPage{2, 2, 38, 40}));
}

}  // namespace
}  // namespace windows
