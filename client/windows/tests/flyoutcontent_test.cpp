// What flyouts list, on random cubes with several parents, alternate links and hidden categories.
#include <set>

#include <gtest/gtest.h>

#include "client/cube/cube.h"
#include "client/cube/tests/randomcube.h"
#include "client/windows/dimensions/flyoutcontent.h"
#include "platform/tests/settingsfolder.h"

namespace windows {
namespace {

// A plain walk down from the root.
void collect(const cube::Category& from, std::set<QmdsId>& all) {
    // A category with several parents is met once for each of them. The failed insert ends the
    // walk at the second meeting, so what lies below it isn't walked again.
    if (!all.insert(from.id()).second) return;
    for (const cube::Category child : from.allChildren()) collect(child, all);
}

// From what one flyout offers to the next one, as a user would go.
std::set<QmdsId> reachedFrom(const cube::Cube& cube, QmdsId start) {
    std::set<QmdsId> reached{start};
    // An open entry keeps the drill path beside the category, because the flyout is made from
    // both. A category enters this list only when it is new to `reached`, which also makes the
    // loop end.
    std::vector<std::pair<QmdsId, std::vector<QmdsId>>> open{{start, {}}};
    while (!open.empty()) {
        const auto [shown, drillPath] = open.back();
        open.pop_back();
        const FlyoutContent content = flyoutOf(cube.category(shown), drillPath);
        EXPECT_EQ(content.ids[content.own], shown);
        const auto take = [&](const FlyoutContent& list) {
            for (std::size_t place = 0; place < list.ids.size(); ++place)
                if (reached.insert(list.ids[place]).second)
                    open.emplace_back(list.ids[place], wayTo(cube, list, place));
        };
        take(content);
        // The list itself is taken first, then the lists behind its places up to and including the
        // category's own. Places after that one aren't opened.
        for (std::size_t place = 0; place <= content.own; ++place)
            if (content.opens(place)) take(listBehind(cube, content, place));
    }
    return reached;
}

TEST(FlyoutContent, LeadsFromEachCategoryToAllOthers) {
    const platform::SettingsFolder settings;
    const cube::DataServer server;
    for (unsigned seed = 1; seed <= 8; ++seed) {
        const std::string path = settings.file(("random" + std::to_string(seed) + ".mdc").c_str());
        cube::RandomCube random(server.client(), path, seed);
        const cube::Cube cube(server, {.source = path});
        const cube::Category root = cube.dimensions().front().root();
        std::set<QmdsId> all;
        collect(root, all);
        // Guards against a cube so small that reaching all of it would prove little.
        ASSERT_GT(all.size(), 10u);
        std::size_t at = 0;
        for (const QmdsId start : all)
            if (at++ % 10 == 0) {
                // Runs for the starts at 0, 10, 20 and so on, in order of id, since a full search
                // from every category would take long.
                EXPECT_EQ(reachedFrom(cube, start), all) << "seed " << seed << ", from " << start;
            }
    }
}

}  // namespace
}  // namespace windows
