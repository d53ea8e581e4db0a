// Reads all row bitmaps of a cube of ten million rows through the driver's Bitmaps, and the same rows of the same file
// with bare SQLite range queries.
#include <sqlite3.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <numeric>

#include "bench/measure.h"
#include "bench/rows/rows.h"
#include "dataserver/cubestore/bitmaploader.h"
#include "dataserver/local/build/blockwriter.h"
#include "dataserver/local/session/cubes.h"
#include "platform/sqlite/sqlite.h"

namespace {

constexpr std::size_t Dimensions = 4, Columns = 2;
constexpr unsigned sizes[Dimensions] = {bench::days, bench::products, bench::stores, bench::channels};

void stop(const char* what) {
    std::fprintf(stderr, "%s failed\n", what);
    std::exit(1);
}

// Writes the rows' bitmaps as a build does. The owners are numbered dimension by dimension, columns last.
void fill(const std::string& path) {
    std::vector<std::vector<std::uint32_t>> ids(Dimensions);
    std::uint32_t next = 1;
    for (std::size_t i = 0; i < Dimensions; ++i) {
        ids[i].resize(sizes[i]);
        std::iota(ids[i].begin(), ids[i].end(), next);
        next += sizes[i];
    }
    local::BlockWriter writer({{ids.begin(), ids.end()}, {next, next + 1}});
    local::RowBuffer buffer(Dimensions, Columns);
    cubestore::BitmapLoader loader("");
    std::uint32_t before = 0;
    const auto flush = [&] {
        for (const auto& block : writer.write(buffer, buffer.rows(), 0, before)) {
            std::vector<cubestore::StorageRecord> records;
            const std::uint8_t* data = block.bytes.data();
            for (const auto& head : block.heads) {
                const auto length = static_cast<std::uint32_t>(head.packedLength);
                records.push_back({const_cast<cubestore::BitmapHead*>(&head), sizeof head, length,
                                   const_cast<std::uint8_t*>(data), length});
                data += length;
            }
            if (!loader.add(records)) stop("loading");
        }
        before += static_cast<std::uint32_t>(buffer.rows());
        buffer.drop(buffer.rows());
    };
    for (const auto& row : bench::rows()) {
        const std::uint32_t categories[] = {row.day, row.product, row.store, row.channel};
        const local::StoredValue values[] = {{row.quantity, qmds::State::Number}, {row.cents, qmds::State::Number}};
        buffer.append(categories, values);
        if (buffer.full()) flush();
    }
    flush();
    auto file = cubestore::CubeFile::open(path, cubestore::CubeMode::Update);
    if (!file || !loader.writeTo(**file) || !(*file)->commit()) stop("writing");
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
        local::DriverContext driver;
        auto created = local::createCube(driver, {1, "Local;" + path, "", ""});
        if (!created || !local::closeCube(**created)) stop("creating");
        fill(path);

        auto cube = local::openCube(driver, {1, "Local;" + path, "", ""});
        auto database = platform::Database::open(path, platform::OpenMode::Read);
        if (!cube || !database) stop("opening");
        // The same cache, and one transaction, as the driver has it.
        (void)database->execute("PRAGMA cache_size=-65536; BEGIN");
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
