// What the client's entities cost over plain data-server calls: a cube of a million categories, walked and read both
// ways.
//
//   bench_entities [CUBE]      keeps the cube for the next run
#include <malloc.h>

#include <cstring>
#include <functional>
#include <random>

#include "bench/salescube.h"
#include "client/cube/cube.h"

namespace {

using bench::must;

// The items are numbered from 100, above the ids of dimensions, roots and measure, so that no two
// meet.
constexpr QmdsId Items = 2, Measures = 3, AllItems = 10, AllMeasures = 11, Count = 12, First = 100;
constexpr unsigned Width = 100;  // of each of the three levels

// Builds the cube in the order in which its parts refer to each other: dimensions, their roots,
// the measure, then the items. It is committed before it is closed.
void buildCube(QmdsClient client, const std::string& path) {
    const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Items", nullptr, 0, nullptr, nullptr,
                                 nullptr, nullptr);
    must(cube == 0, "create");
    const QmdsDimension dimensions[] = {{Items, 0, AllItems, 0}, {Measures, qmds::FlagMeasure, AllMeasures, 0}};
    for (const QmdsDimension& dimension : dimensions) {
        must(qmdsInsertDimension(cube, &dimension), "dimension");
        bench::addCategory(cube, dimension.id, dimension.rootCategory, 0);
    }
    bench::addMeasure(cube, AllMeasures, Count);
    QmdsId next = First;
    // Numbers the items depth first, a parent before its children: 100 is the first of the top
    // level, 101 its first child, 102 to 201 the children of that one, and 202 the second child of
    // 100. It is a std::function because a lambda cannot call itself by name.
    const std::function<void(QmdsId, int)> fill = [&](QmdsId parent, int levels) {
        for (unsigned i = 0; i < Width; ++i) {
            const QmdsId id = next++;
            bench::addCategory(cube, Items, id, parent);
            for (const auto& [kind, name] :
                 {std::pair(qmds::TextKind::Code, "I"), {qmds::TextKind::Label, "Item no. "}})
                must(qmdsInsertText(cube, static_cast<std::uint16_t>(qmds::ObjectKind::Category), id,
                                    static_cast<std::uint16_t>(kind), (name + std::to_string(id)).c_str()),
                     "text");
            if (levels > 1) fill(id, levels - 1);
        }
    };
    fill(AllItems, 3);
    must(qmdsCommit(cube), "commit");
    must(qmdsClose(cube), "close");
}

// ---- The same loops, by plain calls and by entities. Each gives the letters that it has seen.

class Plain {
  public:
    explicit Plain(QmdsConnection cube) : cube_(cube) {}

    // The text is copied out of the buffer on the stack, so the string outlives the call.
    std::string label(QmdsId id) {
        char text[256];
        must(qmdsGetText(cube_, id, static_cast<std::uint16_t>(qmds::TextKind::Label), text, sizeof text), "text");
        return text;
    }
    // Sums the labels of all that lies below, without that of the category itself. An item without
    // children gives an empty list, which ends the recursion.
    std::size_t walk(QmdsId id) {
        std::uint16_t count = 0;
        // Room for 128 is enough for one call, since no category here has more than the 100
        // children of Width. A larger Width would need more room.
        std::vector<QmdsId> ids(128);
        must(qmdsGetChildren(cube_, id, ids.data(), 128, 1, &count), "children");
        ids.resize(count);
        std::size_t letters = 0;
        for (const QmdsId child : ids) letters += label(child).size() + walk(child);
        return letters;
    }

  private:
    QmdsConnection cube_;
};

// Counts just as Plain::walk does, again without the label of the start, so that main can compare
// the two sums.
std::size_t walk(const cube::Category& category) {
    std::size_t letters = 0;
    for (const cube::Category child : category.children()) letters += child.label().size() + walk(child);
    return letters;
}

double megabytesInUse() {
    const struct mallinfo2 info = mallinfo2();
    return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

}  // namespace

int main(int count, char** arguments) {
    const bench::CubePath path(count, arguments, "entities.mdc");
    const cube::DataServer server;
    if (!std::filesystem::exists(path.path)) buildCube(server.client(), path.path);
    const cube::Cube cube(server, {.source = path.path});
    // Both ways share one connection, so that neither has a cube of its own to warm up.
    Plain plain(cube.connection());

    std::size_t seen = 0, seenPlain = 0;
    constexpr std::size_t runs = 3;
    // What the data server keeps of a walk is there before the entities begin.
    for (int i = 0; i < 2; ++i) seenPlain = plain.walk(AllItems);
    // The walk begins from a temporary entity that is gone when the memory is read again, so the
    // difference is what stays behind.
    const double before = megabytesInUse();
    seen = walk(cube.category(AllItems));
    std::printf("left in memory: %.1f MB more\n", megabytesInUse() - before);
    // Compared here, as the timed loops below add to both sums.
    if (seen != seenPlain) return std::fprintf(stderr, "the walks differ\n"), 1;
    const cube::Category root = cube.category(AllItems);
    const auto walks = bench::medianSecondsOfBoth([&] { seen += walk(root); },
                                                  [&] { seenPlain += plain.walk(AllItems); }, runs, bench::threadClock);
    bench::printRatio("walk and labels: entities", walks.first, "plain calls", walks.second);

    std::mt19937 random(1);
    std::vector<QmdsId> thousand(1000);
    // The draws stay below 1,000,100, and the ids run without a gap up to 1,010,199, so each one
    // names an item.
    for (QmdsId& id : thousand) id = First + random() % (Width * Width * Width);
    // 200 rounds over 1,000 ids make 200,000 labels for a measurement.
    constexpr int rounds = 200;
    const auto labels = bench::medianSecondsOfBoth(
        [&] {
            for (int i = 0; i < rounds; ++i)
                for (const QmdsId id : thousand) seen += cube.category(id).label().size();
        },
        [&] {
            for (int i = 0; i < rounds; ++i)
                for (const QmdsId id : thousand) seenPlain += plain.label(id).size();
        },
        runs, bench::threadClock);
    bench::printRatio("a thousand labels again and again: entities", labels.first, "plain calls", labels.second);

    // 100 * (1 + 100 * (1 + 100)) = 1,010,100, the items of all three levels.
    const bench::Ids all = bench::idsFrom(First, Width * (1 + Width * (1 + Width)));
    const auto reads =
        bench::medianSecondsOfBoth([&] { seen += cube.read(all, {.texts = {cube::Text::Label}}).texts[0].size(); },
                                   [&] {
                                       for (const QmdsId id : all) seenPlain += plain.label(id).size();
                                   },
                                   3 * runs, bench::threadClock);
    bench::printRatio("labels of all: read()", reads.first, "plain calls", reads.second);
    // Using both sums also keeps the compiler from dropping the loops.
    return seen > 0 && seenPlain > 0 ? 0 : 1;
}
