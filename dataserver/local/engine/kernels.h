// The inner loops over rows, 64 to a word. There is one table of them for each kind of processor; which one runs is
// chosen when the driver starts. Nothing else in the engine knows what it runs on, and all tables give the same
// results.
#pragma once

#include <cstdint>
#include <span>

#include "dataserver/cubestore/bitmaphead.h"

namespace local {

// 64 rows, the first one in the lowest bit.
using Word = std::uint64_t;
inline constexpr unsigned WordRows = 64;
inline constexpr unsigned BlockWords = cubestore::BlockRows / WordRows;

// The bits of one measure in a block: a row's magnitude is the sum of 2^k over the planes k that have its bit. Only
// planes in `used` are there, one behind the other.
struct Planes {
    const Word* words = nullptr;
    std::uint64_t used = 0;
};

struct Kernels {
    const char* name;

    // Over `count` words.
    void (*intersect)(Word* rows, const Word* other, unsigned count);
    void (*subtract)(Word* rows, const Word* other, unsigned count);
    void (*unite)(Word* rows, const Word* other, unsigned count);
    unsigned (*count)(const Word* rows, unsigned count);
    unsigned (*countCommon)(const Word* rows, const Word* other, unsigned count);
    // Is some row in both, or in `rows` only?
    bool (*meets)(const Word* rows, const Word* other, unsigned count);
    bool (*exceeds)(const Word* rows, const Word* other, unsigned count);

    // The magnitudes of the rows from word `first` to before word `last`, added up.
    unsigned __int128 (*sum)(const Word* rows, const Planes& planes, unsigned first, unsigned last);
    // The values of the 64 rows of one word; those in `negative` get their sign. For planes below 31.
    void (*rebuild)(const Planes& planes, unsigned word, Word negative, std::int32_t* values);
};

// As Kernels::rebuild, for any number of planes.
void rebuild(const Planes& planes, unsigned word, Word negative, std::int64_t* values);

// The table for this processor.
const Kernels& kernels();
// All tables that this processor can run, for tests.
std::span<const Kernels> allKernels();
// Makes kernels() give another table.
void useKernels(const Kernels& table);

}  // namespace local
