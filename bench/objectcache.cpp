// What a hit in the object cache costs, beside one in std::unordered_map with the same records and keys.
#include <array>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <unordered_map>
#include <vector>

#include "bench/measure.h"
#include "dataserver/util/objectcache.h"

namespace {

constexpr std::uint32_t Records = 10'000;
constexpr std::size_t Lookups = 1'000'000;
constexpr std::uint32_t Owner = 1;
// A hit in the cache may cost at most three times one in the map; beyond that the program fails.
constexpr double MostTimes = 3;

using Record = std::array<std::uint32_t, 7>;  // a category's 28 bytes, its id first

qmds::ObjectCache::Bytes bytes(const void* data, std::size_t size) {
    return {static_cast<const std::uint8_t*>(data), size};
}

}  // namespace

int main() {
    qmds::ObjectCache cache;
    cache.registerDefaultTypes();
    cache.initialize(1024);
    std::unordered_map<std::uint32_t, Record> map;
    for (std::uint32_t id = 1; id <= Records; ++id) {
        const Record record{id, id * 3};
        map.emplace(id, record);
        // The last argument makes the record's first 4 bytes, its id, the key that find is given
        // below.
        cache.insert(qmds::ObjectCache::Category, Owner, bytes(&record, sizeof record), sizeof id);
    }
    std::vector<std::uint32_t> ids(Lookups);
    std::mt19937 random(1);
    // Gives ids from 1 to 10,000, just those inserted. Both loops use what they find without a
    // test, so an id outside that range must not get in.
    for (std::uint32_t& id : ids) id = random() % Records + 1;

    std::uint64_t fromMap = 0;
    const double mapTime = bench::medianThreadSeconds([&] {
        // Needs 64 bits: a million numbers of up to 30,000 can add up to 3e10.
        std::uint64_t sum = 0;
        for (const std::uint32_t id : ids) sum += map.find(id)->second[1];
        fromMap = sum;
    });
    std::uint64_t fromCache = 0;
    const double cacheTime = bench::medianThreadSeconds([&] {
        std::uint64_t sum = 0;
        for (const std::uint32_t& id : ids) {
            auto* const entry = cache.find(qmds::ObjectCache::Category, Owner, bytes(&id, sizeof id));
            // The second number of a record is three times its id, 21 for id 7, so the sums differ
            // if the cache gives a wrong record for one id.
            sum += reinterpret_cast<const std::uint32_t*>(entry->record())[1];
        }
        fromCache = sum;
    });
    if (fromCache != fromMap) {
        std::puts("The cache gives other records than the map.");
        return EXIT_FAILURE;
    }
    const double ratio = bench::printRatio("hits in the object cache", cacheTime, "in std::unordered_map", mapTime);
    return ratio <= MostTimes ? EXIT_SUCCESS : EXIT_FAILURE;
}
