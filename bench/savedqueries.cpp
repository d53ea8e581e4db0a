// What saved queries cost beyond the set programs that they become, on a million categories: a search by name, and a
// subset of two levels with the parent of each category. An argument names a cube file, which is built when it isn't
// there.
#include "bench/salescube.h"
#include "client/queries/queries.h"

namespace {

using namespace bench;

// 1,000 groups and 1,000 * 999 items make exactly a million categories, not counting the root.
constexpr unsigned Groups = 1'000, PerGroup = 999;
// The values run on from 2, which makes FirstGroup 9. It has to stay last, as the groups and then
// the items take the ids from there upwards.
enum LargeId : QmdsId { LargeMeasures = 2, LargeTotal, LargeMeasure, Codes, Group, Item, Everything, FirstGroup };

// A thousand groups of "g7", each with items named "i7-998".
void buildLargeCube(const std::string& path) {
    must(qmdsProcessInitialize("bench"), "start");
    const QmdsClient client = qmdsInitial();
    const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "", nullptr, qmds::CreateSubcube,
                                 nullptr, nullptr, nullptr, nullptr);
    must(cube == 0, "create");
    const auto name = [cube](qmds::ObjectKind kind, QmdsId id, const std::string& text) {
        nameObject(cube, kind, id, text);
    };
    const QmdsDimension dimensions[] = {{Codes, 0, Everything, 0}, {LargeMeasures, qmds::FlagMeasure, LargeTotal, 0}};
    for (const QmdsDimension& dimension : dimensions) {
        must(qmdsInsertDimension(cube, &dimension), "dimension");
        name(qmds::ObjectKind::Dimension, dimension.id, dimension.id == Codes ? "Codes" : "Measures");
        addCategory(cube, dimension.id, dimension.rootCategory, 0);
    }
    // The levels come before the categories, whose records name them.
    for (const QmdsId id : {Group, Item}) {
        const QmdsLevel level{id, Codes, 0};
        must(qmdsInsertLevel(cube, &level), "level");
    }
    // Does what addCategory does, but with a level and a name, and always with a link: the parent
    // must be there already.
    const auto add = [&](QmdsId id, QmdsId level, QmdsId parent, const std::string& text) {
        const QmdsCategory record{id, level, Codes, 0, 0, 0, 0, 0, 0};
        must(qmdsInsertCategory(cube, &record), "category");
        must(qmdsInsertDrill(cube, parent, id, 0), "link");
        name(qmds::ObjectKind::Category, id, text);
    };
    for (unsigned group = 0; group < Groups; ++group) {
        add(FirstGroup + group, Group, Everything, "g" + std::to_string(group));
        // Items are numbered after the last group: "i7-998" gets 9 + 1,000 + 7 * 999 + 998 =
        // 9,000. A group's items have consecutive ids, and the next group's follow directly.
        for (unsigned i = 0; i < PerGroup; ++i)
            add(FirstGroup + Groups + group * PerGroup + i, Item, FirstGroup + group,
                "i" + std::to_string(group) + "-" + std::to_string(i));
    }
    addMeasure(cube, LargeTotal, LargeMeasure);
    name(qmds::ObjectKind::Measure, LargeMeasure, "Count");
    // The first item of the first group, id 1,009, ended by 0. This is the cube's only row,
    // because the queries here ask for categories and not for values.
    const QmdsId place[] = {FirstGroup + Groups, 0};
    const QmdsValue one = QmdsValue::int32(1);
    must(qmdsInsertData(cube, place, &one), "row");
    must(qmdsCommit(cube), "commit");
    must(qmdsClose(cube), "close");
    qmdsFinal(client);
    qmdsProcessTerminate("bench");
}

}  // namespace

int main(int argc, char** argv) {
    const CubePath file(argc, argv, "bench_savedqueries.mdc");
    // Building ends its own process and client before the server below is made.
    if (!std::filesystem::exists(file.path)) buildLargeCube(file.path);
    const cube::DataServer server;
    const cube::Cube cube(server, {.source = file.path});
    queries::Queries queries(cube);
    // If the text may stand anywhere in a name, "7-99" fits the 100 groups whose number ends in 7,
    // and in each the items 99 and 990 to 998: 1,000 in all. The second case returns the whole
    // million.
    const std::pair<const char*, queries::Definition> cases[] = {
        {"search by name", queries::FindQuery{.text = "7-99"}},
        {"two levels with parents", queries::AdvancedSubset{.dimension = Everything, .levels = {Group, Item}}},
    };
    for (const auto& [name, definition] : cases) {
        const queries::Key key = *queries.add(definition);
        // The translation into a set program happens here, outside the timing. The bare side below
        // therefore runs a finished program, while the saved side has whatever the run by key
        // adds.
        const support::SetQuery set =
            std::visit([&](const auto& one) { return queries::query(one, queries); }, definition);
        std::size_t found = 0, bare = 0;
        const auto [saved, program] = medianSecondsOfBoth([&] { found = queries.run(key).ids.size(); },
                                                          [&] { bare = cube.run(set).ids.size(); }, 5);
        // Both ways must find equally many categories, or the times don't compare; a difference
        // ends the process.
        must(found != bare, name);
        std::printf("%zu categories, ", found);
        printRatio(name, saved, "its set program", program);
    }
}
