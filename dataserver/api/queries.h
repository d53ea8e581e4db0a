// What the larger queries take and give. Blocks inside results come from malloc; the caller frees them with
// qmdsDestroyAllocatedObject, the records themselves are the caller's own.
#pragma once

#include "dataserver/api/records.h"

// An ordered list of categories, or of tuples of `arity` categories.
struct QmdsCategorySet {
    QmdsId* members;  // count x arity
    QmdsValue* values;
    std::uint32_t* rankPositions;
    QmdsId* parents;
    std::uint32_t count;
    std::uint32_t arity;
};

struct QmdsQueryExResult {
    std::uint32_t count;
    std::uint32_t arity;
    QmdsId* members;
    void** extras;              // one array for each requested extra, then null
    QmdsValue** measureValues;  // one array for each requested measure, then null
    QmdsTextEntry* texts;
};

struct QmdsOpenInfoEx {
    QmdsCubeInfo cube;
    QmdsOpenInfo info;
    std::uint32_t firstCount;
    std::uint32_t secondCount;
    QmdsCategory* first;  // what a request asked below the first and the second of the cube's categories
    QmdsCategory* second;
};

// Rows of ids and values, filled batch by batch.
struct QmdsChildrenData {
    std::uint32_t capacity;  // rows that fit; not 0
    QmdsId* ids;             // capacity x idsPerRow
    QmdsValue* values;       // capacity x valuesPerRow
    std::uint32_t rows;      // filled in this batch
    std::uint32_t idsPerRow;
    std::uint32_t valuesPerRow;
};
using QmdsBatchCallback = std::uint8_t (*)(void* context, QmdsChildrenData* batch);

// Which rows and columns of a crosstab hold only empty cells.
struct QmdsZeroCheckOptions {  // what counts as empty; anything but 0 is yes
    std::uint32_t divisionByZero;
    std::uint32_t missing;
    std::uint32_t overflow;
    std::uint32_t zero;
};
struct QmdsZeroCheckCount {
    std::uint32_t items;
    std::uint32_t reserved;  // 0
};
struct QmdsZeroCheckResult {  // one byte for each item: 0 keep, 2 only empty cells
    std::uint8_t* first;
    std::uint8_t* second;
};

// One axis of a filter query: `count` members, each with the offset of its part in `program`; -1: the member stays.
struct QmdsFilterAxisMember {
    QmdsId member;
    std::int32_t offset;
};
struct QmdsFilterAxis {
    std::uint32_t count;
    std::uint32_t reserved;
    std::uint32_t length;  // of the program
    const QmdsFilterAxisMember* members;
    const std::uint8_t* program;
};
struct QmdsFilterMember {
    std::uint32_t mask;  // bit n: condition n holds in all cells
    QmdsValue* cells;
};
struct QmdsFilterResult {
    std::uint32_t rowCount;
    std::uint32_t columnCount;
    QmdsFilterMember* rows;
    QmdsFilterMember* columns;
};

// A text of a dynamic category; a null text or a kind of 5 or more ends such a list.
struct QmdsKindText {
    const char* text;
    std::uint16_t kind;
};
// The members of a dynamic category: a list of ids that ends with 0, or a category-set program.
struct QmdsMemberSet {
    const void* definition;
    std::uint8_t isProgram;
};

namespace qmds {

// What a category set brings along, and how it is made.
enum SetOption : std::uint32_t {
    SetUseMissing = 0x1,  // missing values count as 0
    SetReturnValues = 0x2,
    SetReturnRankPositions = 0x4,
    SetReturnAllTies = 0x8,  // with the last of a count come all that equal it
    SetRankWithRest = 0x10,  // for drivers
    SetReturnParents = 0x20,
    SetSuppressNulls = 0x40,  // without the categories that have no data
};

// What an extended query tells of each member, beside the options of its set.
enum QueryOption : std::uint32_t {
    QuerySetOptions = 0x3F,  // those that go to the set's program
    QueryReturnCategories = 0x8000,
    QueryReturnTextCode = 0x10000,
    QueryReturnTextTag = 0x20000,
    QueryReturnTextLabel = 0x40000,
    QueryReturnTextAlias = 0x80000,
    QueryReturnTextDescription = 0x100000,
    QueryReturnTextCalculation = 0x200000,
    QueryReturnTextQuery = 0x400000,
    QueryReturnTextByteCode = 0x800000,
    QueryHasChildren = 0x1000000,
    QueryHasStepChildren = 0x2000000,
    QueryHasOffspring = 0x4000000,  // children of either kind; likewise the forebears
    QueryHasParents = 0x8000000,
    QueryHasStepParents = 0x10000000,
    QueryHasForebears = 0x20000000,
};

}  // namespace qmds
