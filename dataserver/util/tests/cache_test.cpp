// The caches against plain maps: what they still hold is right, and they keep to their limits.
#include <gtest/gtest.h>

#include <list>
#include <map>
#include <random>
#include <string>

#include "dataserver/util/objectcache.h"
#include "dataserver/util/qmdsut32.h"
#include "dataserver/util/textcache.h"
#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace qmds {
namespace {

// Only a view of the object's memory: a temporary passed in lives to the end of the calling
// statement, so the result must not be stored.
ObjectCache::Bytes bytesOf(const auto& value) {
    return {reinterpret_cast<const std::uint8_t*>(&value), sizeof value};
}

TEST(ObjectCache, TakesItsSizeFromTheSettings) {
    platform::SettingsFolder folder;
    EXPECT_EQ(qmdsCacheGetSize(), 1024);
    // The numbers hang together: 878792 is nine tenths of 976436, and 15814 lies halfway between
    // 13616 and 18013, both rounded down. A change to one sizing rule is likely to move several of
    // them.
    const auto defaults = ObjectCache::forDataServer()->limits();
    EXPECT_EQ(defaults.plannedRecords, 13616);
    EXPECT_EQ(defaults.slots, 18013);
    EXPECT_EQ(defaults.bytes, 976436);
    EXPECT_EQ(defaults.reliefLevel, 878792);
    EXPECT_EQ(defaults.records, 15814);

    platform::IniFile ini(qmdsGetIniFileName());
    ASSERT_TRUE(ini.set("Quellmark DataServer", "ObjectCacheSize", "50"));
    // A setting of 50 is expected to give the same byte limit as an explicit 100, so the small
    // setting is not taken as it stands.
    ObjectCache smallest;
    smallest.registerDefaultTypes();
    smallest.initialize(100);
    EXPECT_EQ(ObjectCache::forDataServer()->limits().bytes, smallest.limits().bytes);
}

// Runs the same random finds, inserts and removals on the cache and on a model made of a list by
// age and a map. After each round both must hold the same number of records, and each find must
// hit or miss in both.
TEST(ObjectCache, HoldsTheMostRecentlyUsed) {
    struct Record {
        std::uint32_t id, content;
    };
    ObjectCache cache;
    // Two key methods share the same owners and ids, so a mix-up between types would show as a
    // wrong hit.
    cache.registerType(ObjectCache::Category, {ObjectCache::KeyMethod::OwnerInUpper24, 1, 0, 0, 0, 0, 400});
    cache.registerType(ObjectCache::Level, {ObjectCache::KeyMethod::ByteString, 1, 0, 0, 0, 0, 400});
    cache.initialize(100);
    const auto limits = cache.limits();

    using Key = std::tuple<std::uint8_t, std::uint32_t, std::uint32_t>;
    std::list<Key> ages;  // newest first
    // Each entry keeps its round of insertion and its place in `ages`. List iterators survive
    // splicing and the removal of other elements, so the stored places stay good.
    std::map<Key, std::pair<std::uint32_t, std::list<Key>::iterator>> model;
    // A fixed seed gives the same sequence in each run, so a failing round can be repeated.
    std::mt19937 random(1);
    int hits = 0;
    for (std::uint32_t round = 0; round < 40000; ++round) {
        const std::uint8_t type = random() % 2 == 0 ? ObjectCache::Category : ObjectCache::Level;
        // 2 types, 3 owners and 200 ids make 1200 possible keys, few enough for many hits. Braces
        // evaluate from left to right, which keeps the order of the draws fixed.
        const Key key{type, random() % 3, random() % 200};
        const auto& [_, owner, id] = key;
        ObjectCache::Slot slot = 0;
        // After a miss, `slot` is handed on to insert below.
        auto* const entry = cache.find(type, owner, bytesOf(id), &slot);
        const auto known = model.find(key);
        ASSERT_EQ(entry != nullptr, known != model.end()) << round;
        if (entry == nullptr) {
            // Copies the cache's way of making room: once the limit is reached, the oldest go
            // until targetRecords is left. This has to happen before the new key enters the model,
            // or the counts would differ by one.
            if (static_cast<std::int32_t>(model.size()) >= limits.records)
                while (static_cast<std::int32_t>(model.size()) > limits.targetRecords) {
                    model.erase(ages.back());
                    ages.pop_back();
                }
            // The key is the first four bytes of the record, which is why `id` must stay the first
            // member of Record.
            ASSERT_TRUE(cache.insert(type, owner, bytesOf(Record{id, round}), sizeof id, &slot));
            ages.push_front(key);
            model[key] = {round, ages.begin()};
        } else if (random() % 50 == 0) {
            cache.remove(entry);
            ages.erase(known->second.second);
            model.erase(known);
        } else {
            ++hits;
            // A find counts as use, so the key becomes the newest.
            ages.splice(ages.begin(), ages, known->second.second);
            // The content is the round of insertion; a stale record under the right key would show
            // here.
            ASSERT_EQ(reinterpret_cast<Record*>(entry->record())->content, known->second.first);
        }
        ASSERT_EQ(cache.recordCount(), static_cast<std::int32_t>(model.size()));
    }
    // Guards against a run that hardly ever hits and so proves little.
    EXPECT_GT(hits, 1000);
    EXPECT_EQ(cache.firstBrokenSlot(), -1);
    // 32 is the 8 bytes of a Record and 24 more for each entry, the same 24 as in the 5024 below.
    EXPECT_EQ(cache.bytesInUse(), cache.recordCount() * 32);
}

TEST(ObjectCache, KeepsToItsBytes) {
    ObjectCache cache;
    cache.registerType(0, {ObjectCache::KeyMethod::OwnerInUpper24, 1, 0, 0, 0, 0, 10});
    cache.initialize(100);
    std::vector<std::uint8_t> record(5000);
    for (std::uint32_t id = 0; id < 100; ++id) {
        // A new id in the key bytes makes each of the 100 records a different one.
        std::memcpy(record.data(), &id, sizeof id);
        ASSERT_TRUE(cache.insert(0, 1, record, sizeof id));
        // The limit may be passed by one record at most: 5000 bytes and 24 for its entry.
        EXPECT_LE(cache.bytesInUse(), cache.limits().bytes + 5024);
    }
    // 65536 is one more than a 16-bit length can hold.
    EXPECT_FALSE(cache.insert(0, 1, std::vector<std::uint8_t>(65536), 4)) << "too long to be kept";
}

// A miss is allowed at any time, as the cache may drop records; a hit must give the text added
// last. Each miss adds a fresh random text, so an old one that comes back would be noticed.
TEST(TextCache, AnswersLikeAPlainMap) {
    ObjectCache cache;
    cache.registerType(ObjectCache::Texts, {ObjectCache::KeyMethod::OwnerInUpper16, 1, 1, 0, 0, 0, 69});
    cache.initialize(200);
    TextCache texts(cache);
    std::map<std::pair<std::uint32_t, int>, std::string> model;
    std::mt19937 random(2);
    int found = 0;
    for (int round = 0; round < 30000; ++round) {
        const std::uint32_t object = random() % 3000;
        const int kind = static_cast<int>(random() % TextKindCount);
        const auto lookup = texts.find(7, object, static_cast<TextKind>(kind));
        // Makes an empty entry for a new key. Being a reference, it also lets the miss branch
        // below store the new text in the model.
        std::string& expected = model[{object, kind}];
        if (lookup.text) {
            ++found;
            ASSERT_EQ(*lookup.text, expected) << object << ' ' << kind;
        } else {
            // Few different texts, so that kinds often share one; digits and separators belong to texts as well.
            expected = std::string(random() % 12, static_cast<char>(';' - random() % 3));
            ASSERT_TRUE(texts.add(7, object, static_cast<TextKind>(kind), expected));
        }
    }
    EXPECT_GT(found, 1000);
    EXPECT_EQ(cache.firstBrokenSlot(), -1);
}

// The steps build on each other: Code stores "NY", then Label takes the same text without using
// more bytes.
TEST(TextCache, SharesEqualTextsOfAnObject) {
    ObjectCache cache;
    cache.registerType(ObjectCache::Texts, {ObjectCache::KeyMethod::OwnerInUpper16, 1, 1, 0, 0, 0, 69});
    cache.initialize(100);
    const std::uint32_t object = 5;
    // With `existing` set, a text is taken only if the object's record already has it to share;
    // status 3 means nothing was added.
    const auto add = [&](TextKind kind, const char* text, bool existing) {
        return qmdsAddTextToCache(&cache, 1, &object, 4, static_cast<std::uint16_t>(kind), nullptr, text, 100,
                                  existing);
    };
    // Folds status and length into one number: -1 when the call doesn't return 0, so a known empty
    // text (0) differs from an unknown one.
    const auto length = [&](int kind) {
        std::uint16_t result = 0;
        std::uint8_t known = 0;
        const auto status = qmdsGetTextLengthFromCache(&cache, 1, &object, 4, static_cast<std::uint16_t>(kind), nullptr,
                                                       &known, &result);
        return status == 0 ? result : -1;
    };
    EXPECT_EQ(add(TextKind::Label, "NY", true), 3) << "no record yet";
    EXPECT_EQ(add(TextKind::Code, "NY", false), 0);
    const std::int32_t bytes = cache.bytesInUse();
    EXPECT_EQ(add(TextKind::Label, "NY", true), 0);
    EXPECT_EQ(add(TextKind::Label, "NY", true), 3) << "there already";
    EXPECT_EQ(cache.bytesInUse(), bytes);
    // The empty text needs no earlier equal one.
    EXPECT_EQ(add(TextKind::Alias, "", true), 0);
    EXPECT_EQ(length(2), 2);
    EXPECT_EQ(length(3), 0);
    EXPECT_EQ(length(4), -1) << "another kind that could share";
    EXPECT_EQ(length(14), -1);

    char text[] = "....";
    std::uint8_t known = 0;
    // With room for 2, both letters are copied, the dots behind them stay and the status is still
    // 0. With room for 3 the closing zero fits.
    EXPECT_EQ(qmdsGetTextFromCache(&cache, 1, &object, 4, 0, nullptr, text, 2, &known), 0);
    EXPECT_STREQ(text, "NY..") << "no room for the zero";
    EXPECT_EQ(qmdsGetTextFromCache(&cache, 1, &object, 4, 0, nullptr, text, 3, &known), 0);
    EXPECT_STREQ(text, "NY");
}

}  // namespace
}  // namespace qmds
