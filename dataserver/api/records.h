// The records that pass between callers, the data-server API and its drivers: what a cube's objects look like from
// outside. Their sizes are fixed, since a remote cube server and stored cubes keep the same bytes; numbers are
// little-endian.
//
// Lists of ids end with 0 where the caller's array has room for it; a count is always the full number of matches, also
// when the array is shorter.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

struct QmdsValue;  // one cell, 14 bytes: dataserver/util/value.h

using QmdsStatus = std::uint16_t;      // qmds::Status below
using QmdsConnection = std::uint16_t;  // 1 for the first; 0 is none
using QmdsClient = std::uint32_t;      // 0 is none
using QmdsId = std::uint32_t;          // a dimension, level, category, measure, class ...; 0 is none

// Called again and again by long operations with a running count and null; 0 stops the work.
using QmdsCallback = std::uint8_t (*)(std::uint32_t count, void* unused);
// Gets the lines that a long operation reports, each with its line feed.
using QmdsReport = void (*)(const char* line);
// Asked before each step of some operations; anything but 0 stops the work.
using QmdsCancelCallback = std::uint8_t (*)();

#pragma pack(push, 1)

struct QmdsDimension {
    QmdsId id;
    std::uint32_t flags;
    QmdsId rootCategory;
    std::uint32_t driverValue;  // kept for the driver
};

struct QmdsLevel {
    QmdsId id;
    QmdsId dimension;
    std::uint32_t flags;
};

struct QmdsCategory {
    QmdsId id;
    QmdsId level;  // 0: none
    QmdsId dimension;
    std::uint32_t flags;
    QmdsId related;                   // the category whose data this one shares
    std::uint16_t children;           // counts of links; 65,535 means at least that many
    std::uint16_t alternateChildren;  //
    std::uint16_t parents;            //
    std::uint16_t alternateParents;   //

    // The root of its dimension hangs below nothing.
    bool isRoot() const { return parents == 0 && alternateParents == 0; }
};

struct QmdsMeasure {
    QmdsId id;
    std::uint32_t flags;
    std::uint16_t decimals;
    std::int16_t scale;
    std::uint16_t rollup;
    std::uint16_t timeStateRollup;
    QmdsId weight;  // the measure by which averages are weighted
};

struct QmdsCurrency {
    char code[4];  // up to three letters
    QmdsId id;
    QmdsId related;
    std::uint16_t flags;
    std::uint16_t decimals;
    char name[256];
};

struct QmdsExchangeRate {
    QmdsId category;  // of the time dimension; 0: the currency's rate where no other is given
    QmdsId currency;
    double rate;
};

// What the builder notes about the cube's last update.
struct QmdsCubeStatus {
    std::uint32_t clientStamp;
    std::uint32_t cycle;
    std::uint32_t creationStamp;
    QmdsId mainDimension;
    std::uint32_t numbers[5];
    std::uint16_t state;  // 3 updated with warnings, 4 marked invalid, 5 marked failed
    std::uint16_t reserved;
};

struct QmdsCubeInfo {
    char path[260];
    char user[32];
    char userClass[256];
    char server[32];
    char type[16];
    std::uint32_t one;
    std::uint16_t version;
    std::uint32_t format;   // the low capability word
    std::uint32_t content;  // the high capability word
    std::uint16_t classes;
    std::uint16_t dimensions;
    std::uint16_t levels;
    std::uint16_t measures;
    std::uint16_t partitions;
    std::uint32_t categories;
    QmdsId firstDimension;
    std::uint32_t lastClass;  // 0: the cube is not secured
    QmdsId currentPeriod;
    QmdsId measureDimension;
};

#pragma pack(pop)

static_assert(sizeof(QmdsDimension) == 16 && sizeof(QmdsLevel) == 12 && sizeof(QmdsCategory) == 28);
static_assert(sizeof(QmdsMeasure) == 20 && sizeof(QmdsCurrency) == 272 && sizeof(QmdsExchangeRate) == 16);
static_assert(sizeof(QmdsCubeStatus) == 40 && sizeof(QmdsCubeInfo) == 640);
static_assert(offsetof(QmdsCubeInfo, classes) == 610 && offsetof(QmdsCubeInfo, lastClass) == 628);
static_assert(std::is_trivially_copyable_v<QmdsCubeInfo>);

// Rows to be inserted, one behind the other: for each its categories, ended by 0, and its values.
struct QmdsRows {
    std::uint32_t count;
    std::uint16_t categoriesOfRow;  // with the 0
    std::uint16_t valuesOfRow;
    const QmdsId* categories;
    const QmdsValue* values;
};

// One text of an object, as the API hands out several at once. An id of 0 ends such a list.
struct QmdsTextEntry {
    QmdsId id;
    std::uint16_t kind;    // qmds::TextKind
    std::uint16_t length;  // without the zero at the end; 0: no buffer
    char* text;
};

// All that a client wants to know when it opens a cube. Blocks come from malloc; qmdsDestroyAllocatedObject frees them.
struct QmdsOpenInfo {
    QmdsDimension* dimensions;
    QmdsCategory* categories;  // each dimension's root, then those of the first two measures
    QmdsLevel* levels;
    QmdsMeasure* measures;
    QmdsTextEntry* texts;
    std::uint8_t* header;  // a closed message, grammar 2
    std::uint16_t currencyCount;
    QmdsCurrency* currencies;
    QmdsCubeStatus* status;
};

// A server of cubes that the security directory knows.
struct __attribute__((packed)) QmdsServerEntry {
    char name[255];
    char location[255];
    std::uint32_t numbers[2];  // port and time limit
};
static_assert(sizeof(QmdsServerEntry) == 518);

// Several user classes that are in force together.
struct QmdsClassUnion {
    std::uint16_t count;
    const QmdsId* ids;
    const char* const* names;
};

namespace qmds {

enum Status : QmdsStatus {
    StatusOk = 0,
    StatusNotFound = 2,  // or the end of a list
    StatusFailed = 3,
    StatusNotSupported = 4,
    StatusNothingToExplain = 5,
};

// Flags of dimensions, levels, categories and measures; each kind of object uses some.
enum ObjectFlag : std::uint32_t {
    FlagTimeDimension = 0x1,
    FlagMeasure = 0x2,
    FlagPartitionMask = 0x3C,  // the partition level of a category
    FlagCurrentPeriod = 0x40,
    FlagRollupBefore = 0x80,
    FlagCalculated = 0x100,
    FlagMissing = 0x200,
    FlagDebit = 0x400,
    FlagHidden = 0x800,
    FlagUnique = 0x1000,
    FlagHideEmpty = 0x4000,
    FlagFirstText = 0x10000,  // one bit for each kind of text that the object has: see textFlag
};

constexpr std::uint32_t textFlag(unsigned kind) {
    return kind < 14 ? FlagFirstText << kind : 0;
}

// How a cube is made; the word that qmdsCreate and qmdsAlter take.
enum CreateFlag : std::uint32_t {
    CreateStableIds = 0x1,
    CreateSubcube = 0x2,
    CreateDrillThrough = 0x4,
    CreateNoRollback = 0x8,
    CreateTopCrosstab = 0x200,
    CreateAverageAllocation = 0x800,  // else the detail mode
    CreatePropagateInaccessible = 0x1000,
    CreateVirtualControl = 0x4000,
    CreateDynamicRelativeTime = 0x8000,
};

// Capabilities in QmdsCubeInfo::format.
enum CapabilityFlag : std::uint32_t {
    CapabilitySubcube = 0x2,
    CapabilityDrillThrough = 0x4,
    CapabilityStatus = 0x10,
};

enum ClassRight : std::uint32_t {
    RightOpen = 0x1,
    RightCreate = 0x2,
    RightAlter = 0x4,
    RightDrop = 0x8,
    RightFilter = 0x10,
};

enum CurrencyFlag : std::uint16_t {
    CurrencyOverride = 0x1,
    CurrencyIsEuro = 0x2,
    CurrencyEuroTriangulated = 0x4,
};

// How a child hangs below its parent: main links make the dimension's tree and its totals, alternate ones are further
// drill paths.
enum class Link : std::uint8_t { Main, Alternate };

// Reads ask for main links with 1, insertions make them with 0; both numbers reach the driver unchanged.
constexpr Link linkOfRead(std::uint8_t flag) {
    return flag ? Link::Main : Link::Alternate;
}
constexpr Link linkOfInsertion(std::uint8_t kind) {
    return kind ? Link::Alternate : Link::Main;
}

}  // namespace qmds
