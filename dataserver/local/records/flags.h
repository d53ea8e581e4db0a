// The flag words of an open cube and of a category's links. Object flags (dimensions, categories, measures, levels)
// are those that the data-server API hands out: dataserver/api/records.h.
#pragma once

#include <cstdint>

namespace local {

// The stored word `format`: what the cube is. Its other bits are the qmds::CreateFlag that the cube was made with.
namespace Format {
enum : std::uint32_t {
    HasStatus = 0x10,
    Always = 0x100,              // set in every cube
    CheckSelectedRows = 0x1000,  // access is checked for selected rows
    Dynamic = 0x2000,            // lives in memory, without storage behind it
    Control = 0xc000,            // two bits: how the builder controls the cube
};
}

// The stored word `content`: what the cube holds.
namespace Content {
enum : std::uint32_t {
    OwnRowPlanes = 0x40,      // plane 65: rows filed at a category itself
    CategoryCountIds = 0x80,  // rows of category counts hold ids
    CalculatedCategories = 0x100,
    RowHolders = 0x200,     // some category only holds rows: see onlyHoldsRows
    BeingUpdated = 0x800,   // a build has begun and isn't committed
    MadeFromCube = 0x1000,  // a subcube
    SkipHiddenLinks = 0x4000,
    TextsOfCube = 0x3fff0000,  // bit 16 + n: object 1 has a text of kind n
};
}

// The word `options`, in memory only: how this connection works.
namespace Option {
enum : std::uint32_t {
    DisableZeroCheck = 0x20000,
    DisableMaxZeroSuppress = 0x40000,
    WriteInProgress = 0x80000,    // records that are stored stay in memory, see context.h
    PartitionHeads = 0x40000000,  // some category got a partition level
};
}

// The word `pending`, in memory only: what the next commit has to write or check.
namespace Pending {
enum : std::uint32_t {
    Dimensions = 0x1,
    Measures = 0x2,
    Partitions = 0x4,
    Levels = 0x8,
    Periods = 0x20,
    DrillStructure = 0x40,
    CalculatedMeasures = 0x80,
    Currencies = 0x400,
    PrepareConversion = 0x800,
    Classes = 0x2000,
    RowsChanged = 0x20000,  // in any bitmap: what is summed up of rows is out of date
};
}

// A category's second flag word, `linkFlags`.
namespace LinkFlag {
enum : std::uint32_t {
    Secure = 0x1,  // an access record exists
    Visible = 0x2,
    RootAdjusted = 0x4,
    Allocated = 0x8,
    ClassBits = 0x30,  // 0 not committed, measure or calculated; 1 regular; 2 special
    Regular = 0x10,
    Special = 0x20,
    DerivedBitmap = 0x40,  // the parents' bitmaps hold the union of their children's
    SpecialKind = 0x80,
    PreciseAverageUsed = 0x1000,
    TrulyAllocated = 0x2000,
    Filtered = 0x8000,
    FormA3 = 0x10000,
};
}

}  // namespace local
