// What a cached category costs: Categories::get against a look-up in std::unordered_map that copies the same record.
#include <cstdio>
#include <filesystem>
#include <random>
#include <unordered_map>
#include <vector>

#include "bench/measure.h"
#include "dataserver/local/session/cubes.h"
#include "platform/paths/paths.h"

namespace {

using namespace local;

constexpr std::size_t LookUps = 1'000'000;

// Gives false when the cube can't be made, a category can't be inserted or the two sums differ.
// The context is declared first, so it outlives the cube made with it.
bool compare(const std::string& path, std::uint32_t count) {
    DriverContext context;
    auto created = createCube(context, {0, path, "", ""});
    if (!created) return false;
    Categories& categories = (*created)->categories;
    std::unordered_map<std::uint32_t, CategoryRecord> map;
    // Both containers get the ids 1 to count, with the dimension equal to the id, so that a sum of
    // dimensions shows whether the right records were found.
    for (std::uint32_t id = 1; id <= count; ++id) {
        CategoryRecord category;
        category.id = category.dimension = id;
        if (!categories.insert(category)) return false;
        map.emplace(id, category);
    }
    // The fixed seed gives the same ids in each run of the program. They lie between 1 and count,
    // so no look-up misses and the results can be used unchecked.
    std::mt19937 random(1);
    std::vector<std::uint32_t> ids(LookUps);
    for (std::uint32_t& id : ids) id = random() % count + 1;

    std::uint64_t cached = 0, plain = 0;
    const double ours = bench::medianSeconds([&] {
        for (const std::uint32_t id : ids) cached += categories.get(id)->dimension;
    });
    const double theirs = bench::medianSeconds([&] {
        for (const std::uint32_t id : ids) {
            // Copied on purpose, not bound to a reference: the copy is part of what is compared.
            const CategoryRecord category = map.find(id)->second;
            plain += category.dimension;
        }
    });
    std::printf("%u categories: ", count);
    bench::printRatio("cached", ours, "unordered_map", theirs);
    return cached == plain;
}

}  // namespace

int main() {
    std::string folder = platform::joinPath(platform::temporaryFolder(), "bench.XXXXXX");
    // mkdtemp writes the real name over the X's in the string itself, so the paths below are made
    // from the folder that exists.
    bool done = ::mkdtemp(folder.data()) != nullptr;
    // After a failure the remaining sizes are skipped, but the folder is still removed.
    for (const std::uint32_t count : {1'000, 10'000, 100'000})
        done = done && compare(platform::joinPath(folder, std::to_string(count) + ".mdc"), count);
    std::filesystem::remove_all(folder);
    if (!done) std::fprintf(stderr, "the cube failed\n");
    return done ? 0 : 1;
}
