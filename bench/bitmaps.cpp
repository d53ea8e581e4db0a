// Reads all row bitmaps of a cube of ten million rows through the driver's Bitmaps, and the same rows of the same file
// with bare SQLite range queries.
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "bench/measure.h"
#include "bench/salescube.h"
#include "dataserver/local/session/cubes.h"
#include "platform/sqlite/sqlite.h"

namespace {

void stop(const char* what) {
    std::fprintf(stderr, "%s failed\n", what);
    std::exit(1);
}

struct Bitmap {
    std::int64_t owner, plane;
};

std::vector<Bitmap> allBitmaps(platform::Database& database) {
    std::vector<Bitmap> all;
    auto query = database.prepare("SELECT DISTINCT owner, plane FROM bitmap");
    if (!query) stop("listing");
    while (query->step().value_or(false)) all.push_back({query->integer(0), query->integer(1)});
    return all;
}

}  // namespace

int main() {
    std::string folder = (std::filesystem::temp_directory_path() / "bench.XXXXXX").string();
    if (!::mkdtemp(folder.data())) stop("making a folder");
    const std::string path = folder + "/rows.mdc";
    {
        bench::buildSalesCube(path);
        local::DriverContext driver;
        auto cube = local::openCube(driver, {1, "Local;" + path, "", ""});
        auto database = platform::Database::open(path, platform::OpenMode::Read);
        if (!cube || !database) stop("opening");
        // The same cache, and one transaction, as the driver has it.
        (void)database->execute("PRAGMA cache_size=-131072; BEGIN");
        const auto bitmaps = allBitmaps(*database);
        const auto blocks = local::Bitmaps::blocksOf(bench::allRows);

        std::size_t bytes = 0, runs = 0;
        local::PackedRun run;
        const auto readOurs = [&] {
            runs = 0;
            for (const auto& [owner, plane] : bitmaps) {
                const local::BitmapKey key{static_cast<std::uint32_t>(owner), 0, 0, static_cast<std::uint8_t>(plane)};
                if (!(*cube)->bitmaps.read(key, blocks, run)) stop("reading");
                runs += run.size();
            }
        };
        auto query = database->prepare(
            "SELECT \"group\", data FROM bitmap WHERE owner=?1 AND plane=?2 AND partition=0 AND \"group\" BETWEEN 0 "
            "AND "
            "?3");
        const auto readBare = [&] {
            bytes = 0;
            for (const auto& [owner, plane] : bitmaps) {
                query->bind(1, owner).bind(2, plane).bind(3, std::int64_t{blocks / 8});
                while (query->step().value_or(false)) bytes += query->blob(1).size();
            }
        };
        const auto [ours, bare] = bench::medianSecondsOfBoth(readOurs, readBare);
        std::printf("%zu bitmaps in %zu blocks, %.1f MB\n", bitmaps.size(), runs, static_cast<double>(bytes) / 1e6);
        bench::printRatio("Bitmaps", ours, "bare SQLite", bare);
    }
    std::filesystem::remove_all(folder);
}
