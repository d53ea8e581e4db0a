// The records of a cube as the storage library keeps them: little-endian, without gaps, each beginning with its key.
// Categories, links, access and the like go through the record cache; dimensions, levels, measures, partitions,
// classes and currencies are small tables, held in memory while a cube is open.
#pragma once

#include <cstdint>

#include "dataserver/cubestore/bitmaphead.h"

namespace local {

inline constexpr std::uint32_t CubeObject = 1;  // the cube itself: owner of its texts, key of its main record
inline constexpr std::uint32_t PartitionFilesKey = 0x80000001;
inline constexpr std::uint16_t FirstVersion = 31, Version = 32, LastVersion = 33;  // 33: several files or conversion

// The main record. Its first 44 bytes are what qmdsGetInfo gives away.
struct __attribute__((packed)) MainRecord {
    std::uint32_t key = CubeObject;
    std::uint16_t version = Version;
    std::uint32_t format = 0;
    std::uint32_t content = 0;
    std::uint16_t classes = 0, dimensions = 0, levels = 0, measures = 0, partitions = 0;
    std::uint32_t categories = 0;
    std::uint32_t firstDimension = 0;
    std::uint32_t lastClass = 0;  // 0: not secured
    std::uint32_t currentPeriod = 0;
    std::uint32_t measureDimension = 0;
    std::uint32_t firstLevel = 0;
    std::uint32_t firstMeasure = 0;
    std::uint32_t defaultCurrency = 0;
    std::uint32_t firstCurrency = 0;    // code
    std::uint32_t lastLink = 0;         // ids of links count up
    std::uint16_t lastClassNumber = 0;  // numbers of classes count up; none is given twice
    std::uint8_t status[40] = {};
    std::uint32_t lastHiddenColumn = 1;  // their ids have the top bit set as well
    std::uint32_t storedLinks = 0;       // 0: storage needn't be asked. So with the next three
    std::uint32_t storedExchangeRates = 0;
    std::uint32_t storedAllocations = 0;
    std::uint32_t storedCategoryCodes = 0;
    std::uint8_t reserved[10] = {};
};
static_assert(sizeof(MainRecord) == 136);

// The second main record of a cube: which files belong to it. Each of its files has one.
struct __attribute__((packed)) PartitionFilesRecord {
    std::uint32_t key = PartitionFilesKey;
    std::uint16_t files = 1;
    std::uint32_t buildStamp = 0;
    std::uint32_t commit = 0;  // number of the last one
    std::uint8_t reserved[122] = {};
};
static_assert(sizeof(PartitionFilesRecord) == 136);

struct DimensionRecord {
    std::uint32_t id = 0;
    std::uint32_t flags = 0;
    std::uint32_t root = 0;
    std::uint32_t effectiveRoot = 0;  // the root as the user class in force sees it; stored equal to `root`
    std::uint32_t next = 0;
    std::uint32_t reserved = 0;
};
static_assert(sizeof(DimensionRecord) == 24);

struct LevelRecord {
    std::uint32_t id = 0;
    std::uint32_t dimension = 0;
    std::uint32_t flags = 0;
    std::uint32_t next = 0;
};
static_assert(sizeof(LevelRecord) == 16);

struct MeasureRecord {
    std::uint32_t id = 0;
    std::uint32_t flags = 0;
    std::uint16_t decimals = 0;
    std::int16_t scale = 0;
    std::uint16_t rollup = 0;
    std::uint16_t timeRollup = 0;
    std::uint32_t weightOrLevel = 0;
    std::uint32_t hidden[3] = {};  // columns of averages and deviations: see MeasurePlan
    std::uint32_t next = 0;

    std::uint32_t weight() const { return weightOrLevel; }        // of a weighted average: the other measure
    std::uint32_t countedLevel() const { return weightOrLevel; }  // of a measure that counts categories
};
static_assert(sizeof(MeasureRecord) == 36);

struct PartitionRecord {
    std::uint16_t number = 0;
    std::uint16_t level = 0;
    std::uint32_t rows = 0;
    std::uint32_t rowsDone = 0;  // rows whose ancestors have their bits
    std::uint32_t head = 0;      // category
};
static_assert(sizeof(PartitionRecord) == 16);

struct __attribute__((packed)) ClassRecord {
    std::uint32_t id = 0;
    std::uint16_t number = 0;
    std::uint32_t rights = 0;
    std::uint32_t previous = 0;  // the class inserted before this one
};
static_assert(sizeof(ClassRecord) == 14);

// The partition of a special category that holds nothing with rows.
inline constexpr std::uint16_t SpecialFolder = 65535;

struct CategoryRecord {
    std::uint32_t id = 0;
    std::uint32_t level = 0;
    std::uint32_t dimension = 0;
    std::uint32_t flags = 0;
    std::uint32_t related = 0;  // the category that this one is a copy of
    std::uint16_t children = 0, alternateChildren = 0, parents = 0, alternateParents = 0;
    std::uint32_t firstPeriodOrClass = 0;
    std::uint32_t lastPeriod = 0;
    std::uint32_t currentPeriod = 0;
    std::uint32_t linkFlags = 0;
    std::uint16_t partition = 0;
    std::uint16_t partitionLevel = 0;
    std::uint32_t partitionList = 0;  // this and what follows: ids of the first links
    std::uint32_t firstChild = 0, firstAlternateChild = 0, firstParent = 0, firstAlternateParent = 0;

    std::uint32_t firstPeriod() const { return firstPeriodOrClass; }
    std::uint32_t calculationClass() const { return firstPeriodOrClass; }  // of a calculated category
};
static_assert(sizeof(CategoryRecord) == 68);

// One parent-child relation. It lies in two lists at once: its parent's children and its child's parents.
struct LinkRecord {
    std::uint32_t id = 0;
    std::uint32_t parent = 0;  // the complement to 2^32: a hidden link, which nothing here makes
    std::uint32_t child = 0;
    std::uint32_t nextParent = 0;  // next link of the child's list
    std::uint32_t nextChild = 0;   // next link of the parent's list

    // Ids of virtual and calculated categories have the top bit, too, but stay below.
    bool isHidden() const { return parent > 0xF0000000u; }
    std::uint32_t parentId() const { return isHidden() ? 0u - parent : parent; }
};
static_assert(sizeof(LinkRecord) == 20);

// Leads from the code of a category to the category. Codes with the same key take the next free ones.
struct __attribute__((packed)) CategoryCodeRecord {
    std::uint32_t key = 0;
    std::uint32_t category = 0;  // 0: removed, the search goes on behind it
    std::uint32_t dimension = 0;
    std::uint16_t marks = 0;
};
static_assert(sizeof(CategoryCodeRecord) == 14);

enum AllocationKind : std::uint16_t { AlwaysMissing = 1, SameValue = 2, SharedValue = 3 };

struct __attribute__((packed)) AllocationRecord {
    std::uint32_t measure = 0;
    std::uint32_t category = 0;
    std::uint32_t source = 0;  // category whose value is taken; 0: the category has its own
    std::uint32_t allocationMeasure = 0;
    std::uint16_t kind = 0;
};
static_assert(sizeof(AllocationRecord) == 18);

struct ExchangeRateRecord {
    std::uint32_t category = 0;  // time category; 0: the currency's default rate
    std::uint32_t currency = 0;
    double rate = 0;
};
static_assert(sizeof(ExchangeRateRecord) == 16);

struct CurrencyRecord {
    std::uint32_t code = 0;  // three letters, upper case, filled up with blanks, and a zero byte
    std::uint32_t number = 0;
    std::uint32_t rate = 0;
    std::uint16_t flags = 0;  // 0x2: base currency
    std::uint16_t decimals = 0;
    char name[256] = {};
    std::uint32_t next = 0;     // code of the next currency
    std::uint32_t aliasOf = 0;  // code of the primary one with the same number
    std::uint32_t rates = 0;    // number of its exchange rates; so with `rate`, primary codes only
};
static_assert(sizeof(CurrencyRecord) == 284);

// Names a block of 14,336 rows of one bitmap.
struct __attribute__((packed)) BitmapKey {
    std::uint32_t owner = 0;
    std::uint16_t partition = 0;
    std::uint16_t block = 0;
    std::uint8_t plane = 0;

    bool operator==(const BitmapKey&) const = default;
};
static_assert(sizeof(BitmapKey) == 9);

// The head of a stored block begins with its key; its packed bytes travel beside it.
using cubestore::BitmapHead;

// Bits for each class number, behind the key: the classes that may not see an object, or whose rows leave out those of
// a category.
struct AccessKey {
    std::uint32_t object = 0;
};
struct __attribute__((packed)) FilterKey {
    std::uint32_t category = 0;
    std::uint16_t block = 0;
};
static_assert(sizeof(FilterKey) == 6);

// Planes of a bitmap.
namespace Plane {
enum : std::uint8_t {
    Rows = 0,      // category: its rows and all below; measure: rows with an ordinary number
    OwnRows = 65,  // category: rows filed at it, not at a child
    Values = 128,  // + n: bit n of the magnitude. The block of plane 128 exists always and tells of the others
    Sign = 191,
};
}

}  // namespace local
