// Cubes whose records have sound checksums and senseless content, as a faulty program would write them: links in
// circles, counts and ids that fit nothing. Every operation has to end, with whatever answer.
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <random>

#include "dataserver/cubestore/cubefile.h"
#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/local/tests/filesinmemory.h"
#include "platform/sqlite/sqlite.h"

namespace local {
namespace {

using cubestore::RecordKind;
using testing::CubeBuild;
using testing::Driver;
using testing::NewPath;

constexpr QmdsId Products = 1, Time = 3;
constexpr QmdsId ids[] = {100, 110, 111, 112, 120, 121, 190, 300, 311, 1001, 1101, 1102};

void buildCube(const std::string& path) {
    CubeBuild build(path);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.dimension(Products, 100);
    build.dimension(Time, 300, qmds::FlagTimeDimension);
    const QmdsLevel level{50, Products, 0};
    build.done(qmdsmvInsertLevel(build.driver(), build.connection(), &level));
    for (const QmdsId group : {110, 120}) {
        build.category(group, Products, 100);
        for (QmdsId product = group + 1; product < group + 4; ++product)
            build.category(product, Products, group, 0, 50);
    }
    build.category(190, Products, 0);
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), 100, 190, 1));
    build.done(qmdsmvInsertDrill(build.driver(), build.connection(), 190, 111, 0));
    for (QmdsId month = 311; month < 315; ++month) build.category(month, Time, 300);
    build.measure(1101, qmds::RollupKind::Sum, 2);
    build.measure(1102, qmds::RollupKind::Average);
    for (const QmdsId id : {100, 111, 1101})
        build.done(qmdsmvInsertText(build.driver(), build.connection(), 0, id, 2, "a label"));
    const QmdsCurrency currency{"USD", 1, 0, 0, 2, "Dollar"};
    build.done(qmdsmvInsertCurrency(build.driver(), build.connection(), &currency));
    const std::uint32_t rights = qmds::RightOpen | qmds::RightAlter;
    build.done(qmdsmvInsertClass(build.driver(), build.connection(), 60, &rights));
    for (unsigned i = 0; i < 60; ++i)
        build.row({111 + i % 2 * 10 + i % 3, 311 + i % 4}, {QmdsValue::int32(100, 2), QmdsValue::int32(5)});
    build.commit();
    build.close();
}

struct Record {
    RecordKind kind;
    std::uint64_t key;
};

std::vector<Record> allRecords(const std::string& path) {
    auto database = platform::Database::open(path, platform::OpenMode::Read);
    auto query = database->prepare("SELECT kind, key FROM record WHERE kind > 0");
    std::vector<Record> records;
    while (query->step().value_or(false))
        records.push_back({RecordKind(query->integer(0)), static_cast<std::uint64_t>(query->integer(1))});
    return records;
}

std::uint32_t sizeOf(RecordKind kind) {
    switch (kind) {
        case RecordKind::Application60:
            return sizeof(MainRecord);
        case RecordKind::Dimension:
            return sizeof(DimensionRecord);
        case RecordKind::Level:
            return sizeof(LevelRecord);
        case RecordKind::Measure:
            return sizeof(MeasureRecord);
        case RecordKind::Partition:
            return sizeof(PartitionRecord);
        case RecordKind::Class:
            return sizeof(ClassRecord);
        case RecordKind::Category:
            return sizeof(CategoryRecord);
        case RecordKind::Drill:
            return sizeof(LinkRecord);
        case RecordKind::CategoryIndex:
            return sizeof(CategoryCodeRecord);
        case RecordKind::Allocation:
            return sizeof(AllocationRecord);
        case RecordKind::ExchangeRate:
            return sizeof(ExchangeRateRecord);
        case RecordKind::Currency:
            return sizeof(CurrencyRecord);
        default:
            return 4;  // texts and the like: all but the key lies beside
    }
}

// Changes some bytes behind the key, mostly to numbers that mean something elsewhere in the cube.
void change(cubestore::CubeFile& file, const Record& chosen, std::mt19937& random) {
    std::vector<std::uint8_t> bytes(sizeOf(chosen.kind)), data(2000);
    std::memcpy(bytes.data(), &chosen.key, std::min(bytes.size(), sizeof chosen.key));
    cubestore::StorageRecord record{bytes.data(), static_cast<std::uint32_t>(bytes.size()), 0, data.data(), 2000};
    ASSERT_EQ(file.get(chosen.kind, record), true) << static_cast<int>(chosen.kind);
    std::span<std::uint8_t> content(bytes.data() + 4, bytes.size() - 4);
    if (content.empty()) content = std::span(data).first(record.dataSize);
    if (content.size() < 4) return;
    const std::size_t place = random() % (content.size() - 3);
    std::uint32_t number = static_cast<std::uint32_t>(random());
    if (random() % 3) number = ids[random() % std::size(ids)];
    if (random() % 3 == 0) number = random() % 20;
    std::memcpy(&content[random() % 4 ? place / 4 * 4 : place], &number, sizeof number);
    ASSERT_EQ(file.update(chosen.kind, record), true);
}

void readAll(void* driver, QmdsConnection cube) {
    QmdsCubeInfo info;
    qmdsmvGetInfo(driver, cube, &info);
    std::vector<QmdsId> list(100);
    std::uint16_t count = 0;
    qmdsmvGetDimensionList(driver, cube, list.data(), 100, &count);
    qmdsmvGetMeasureList(driver, cube, list.data(), 100, &count);
    qmdsmvGetLevelList(driver, cube, list.data(), 100, &count);
    std::vector<QmdsCurrency> currencies(10);
    qmdsmvGetCurrencyList(driver, cube, currencies.data(), 10, &count);
    QmdsId match = 0;
    QmdsStatus found = qmdsmvFindFirst(driver, cube, "label", 2, 0xffff, nullptr, 0, &match);
    for (int i = 0; i < 100 && found == qmds::StatusOk; ++i) found = qmdsmvFindNext(driver, cube, &match);
    qmdsmvFindPathOfLastMatch(driver, cube, list.data(), 100, &count);
    char text[300];
    for (const QmdsId id : ids) {
        QmdsCategory category;
        QmdsMeasure measure;
        QmdsDimension dimension;
        qmdsmvGetCategory(driver, cube, id, &category);
        qmdsmvGetMeasure(driver, cube, id, &measure);
        qmdsmvGetDimension(driver, cube, id % 4, &dimension);
        qmdsmvGetText(driver, cube, id, 2, text, sizeof text);
        qmdsmvGetMeasureDimensionList(driver, cube, id, list.data(), 100, &count);
        std::uint32_t bits = 0;
        qmdsmvGetCategoryClass(driver, cube, id, 0, &bits);
        for (const std::uint8_t main : {0, 1}) {
            qmdsmvGetChildren(driver, cube, id, list.data(), 100, main, &count);
            qmdsmvGetParents(driver, cube, id, list.data(), 100, main, &count);
        }
        qmdsmvFindCategory(driver, cube, Products, "a label", &category);
        for (const QmdsId month : {300, 311})
            for (const QmdsId column : {1101, 1102}) {
                const QmdsId cell[] = {id, month, column, 0};
                QmdsValue value;
                qmdsmvQuery(driver, cube, cell, &value);
            }
    }
    const QmdsId products[] = {100, 110, 111, 190, 0}, months[] = {300, 311, 0}, measures[] = {1101, 1102, 0};
    const QmdsId* const lists[] = {products, months, measures, nullptr};
    std::vector<QmdsValue> values(4 * 2 * 2);
    qmdsmvVQuery(driver, cube, lists, values.data());
    qmdsmvFlushQueries(driver, cube);
}

void changeAndCommit(void* driver, QmdsConnection cube) {
    const QmdsCategory category{115, 0, Products, 0, 0, 0, 0, 0, 0};
    qmdsmvInsertCategory(driver, cube, &category);
    qmdsmvInsertDrill(driver, cube, 110, 115, 0);
    qmdsmvDeleteDrill(driver, cube, 120, 121, 0);
    qmdsmvDeleteCategory(driver, cube, 112);
    const QmdsId categories[] = {115, 311, 0};
    const QmdsValue values[] = {QmdsValue::int32(1), QmdsValue::int32(1)};
    qmdsmvInsertData(driver, cube, categories, values);
    if (qmdsmvCommit(driver, cube) != qmds::StatusOk) qmdsmvRollback(driver, cube);
}

TEST(DamagedRecords, NeverCrashOrHang) {
    const testing::FilesInMemory memory;
    const NewPath sound, damaged;
    buildCube(*sound);
    const auto records = allRecords(*sound);
    ASSERT_GT(records.size(), 40u);
    unsigned opened = 0;
    for (unsigned round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        std::mt19937 random(round + 300u * GTEST_FLAG_GET(random_seed));  // others: --gtest_random_seed=<number>
        std::filesystem::remove(*damaged);
        std::filesystem::copy_file(*sound, *damaged);
        {
            auto file = cubestore::CubeFile::open(*damaged, cubestore::CubeMode::Update);
            ASSERT_TRUE(file);
            for (unsigned i = 0; i <= random() % 3; ++i) change(**file, records[random() % records.size()], random);
            ASSERT_TRUE((*file)->commit());
        }
        const Driver driver;
        const std::string source = "Local;" + *damaged;
        if (const auto cube = qmdsmvOpen(driver, nullptr, 1, source.c_str(), "", "", "", "", "", nullptr, nullptr, 0)) {
            ++opened;
            readAll(driver, cube);
            qmdsmvClose(driver, cube);
        }
        if (const auto cube = qmdsmvAlter(driver, nullptr, 1, source.c_str(), nullptr, 0, "", "", "", "", "")) {
            changeAndCommit(driver, cube);
            readAll(driver, cube);
        }
    }
    EXPECT_GT(opened, 100u);  // else the damage was never met
}

}  // namespace
}  // namespace local
