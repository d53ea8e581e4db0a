/*
 * Works on sets of rows kept as bits, one per row, and on numbers kept as bit planes, one plane
 * for each power of two in use. The same operations exist in three forms, for any processor, for
 * AVX2 and for AVX-512, and each form fills a table of function pointers. At start the tables that
 * this processor can run are listed from the simplest to the widest, and the last becomes the
 * chosen one. Callers reach it through kernels(), and useKernels() puts another in its place.
 */
#include "dataserver/local/engine/kernels.h"

#include <immintrin.h>

#include <bit>
#include <vector>

// The loops are written once and inlined into functions that are compiled for one kind of processor each, so the
// compiler makes the most of its instructions. Only what it doesn't find by itself is written out below.
#define KERNEL_LOOP __attribute__((always_inline)) inline

namespace local {
namespace {

using Sum = unsigned __int128;

// How bits are counted where there is no instruction for it.
struct ByArithmetic {
    // Adds neighbouring counts in place: first in pairs of bits, then in fours, then in bytes. For
    // 1011 the pairs become 01 and 10, that is 1 and 2, and the next step makes 3 of them.
    static KERNEL_LOOP unsigned bits(Word word) {
        word -= word >> 1 & 0x5555555555555555;
        word = (word & 0x3333333333333333) + (word >> 2 & 0x3333333333333333);
        word = (word + (word >> 4)) & 0x0f0f0f0f0f0f0f0f;
        // The multiplication adds up all eight bytes in the topmost one. The total is at most 64,
        // so it fits there.
        return static_cast<unsigned>(word * 0x0101010101010101 >> 56);
    }
};
struct ByInstruction {
    static KERNEL_LOOP unsigned bits(Word word) { return static_cast<unsigned>(std::popcount(word)); }
};

// Counting is the one thing that differs between processors here; the other loops don't use it.
template <class Counting>
struct Loops {
    static KERNEL_LOOP void intersect(Word* rows, const Word* other, unsigned count) {
        for (unsigned i = 0; i < count; ++i) rows[i] &= other[i];
    }
    static KERNEL_LOOP void subtract(Word* rows, const Word* other, unsigned count) {
        for (unsigned i = 0; i < count; ++i) rows[i] &= ~other[i];
    }
    static KERNEL_LOOP void unite(Word* rows, const Word* other, unsigned count) {
        for (unsigned i = 0; i < count; ++i) rows[i] |= other[i];
    }
    static KERNEL_LOOP unsigned count(const Word* rows, unsigned count) {
        unsigned bits = 0;
        for (unsigned i = 0; i < count; ++i) bits += Counting::bits(rows[i]);
        return bits;
    }
    static KERNEL_LOOP unsigned countCommon(const Word* rows, const Word* other, unsigned count) {
        unsigned bits = 0;
        for (unsigned i = 0; i < count; ++i) bits += Counting::bits(rows[i] & other[i]);
        return bits;
    }
    static KERNEL_LOOP bool meets(const Word* rows, const Word* other, unsigned count) {
        // Collects all common bits rather than leaving at the first: without a branch inside, the
        // loop can be turned into vector instructions. No words at all give false.
        Word common = 0;
        for (unsigned i = 0; i < count; ++i) common |= rows[i] & other[i];
        return common != 0;
    }
    // True when some row is in the first set and not in the second, in other words when the first
    // is no subset of it.
    static KERNEL_LOOP bool exceeds(const Word* rows, const Word* other, unsigned count) {
        Word rest = 0;
        for (unsigned i = 0; i < count; ++i) rest |= rows[i] & ~other[i];
        return rest != 0;
    }
};

// Puts together the numbers of the 64 rows in one word. Only the powers in use have a plane,
// stored one behind the other from the lowest up. With used = 1001 in binary, the first plane
// stands for 1 and the second for 8, and a row set in both becomes 9.
template <class Value>
KERNEL_LOOP void rebuildByPlanes(const Planes& planes, unsigned word, Word negative, Value* values) {
    for (unsigned row = 0; row < WordRows; ++row) values[row] = 0;
    const Word* plane = planes.words + word;
    for (std::uint64_t left = planes.used; left != 0; left &= left - 1, plane += BlockWords) {
        const int power = std::countr_zero(left);
        const Word bits = *plane;
        // The cast comes before the shift, so that high powers are shifted in the width of the
        // value.
        for (unsigned row = 0; row < WordRows; ++row) values[row] |= static_cast<Value>(bits >> row & 1) << power;
    }
    // Planes hold magnitudes; the signs come separately, one bit per row.
    for (unsigned row = 0; row < WordRows; ++row)
        if (negative >> row & 1) values[row] = -values[row];
}

// Values are put together a byte at a time.
constexpr unsigned ValueBytes = 4;

// KERNEL_TARGET is replaced where this macro is used, so each namespace compiles the functions for
// its own processor. The namespace must have countCommon() by then, as sum() calls it. sum()
// counts the chosen rows in each plane and weighs the count by the plane's power: 3 rows in the
// plane for 1 and 2 in the plane for 4 give 11. Words run from first up to, but without, last. A
// count shifted by a high power can outgrow 64 bits, hence the wide type.
#define KERNEL_FUNCTIONS(Counting)                                                                 \
    KERNEL_TARGET void intersect(Word* rows, const Word* other, unsigned count) {                  \
        Loops<Counting>::intersect(rows, other, count);                                            \
    }                                                                                              \
    KERNEL_TARGET void subtract(Word* rows, const Word* other, unsigned count) {                   \
        Loops<Counting>::subtract(rows, other, count);                                             \
    }                                                                                              \
    KERNEL_TARGET void unite(Word* rows, const Word* other, unsigned count) {                      \
        Loops<Counting>::unite(rows, other, count);                                                \
    }                                                                                              \
    KERNEL_TARGET bool meets(const Word* rows, const Word* other, unsigned count) {                \
        return Loops<Counting>::meets(rows, other, count);                                         \
    }                                                                                              \
    KERNEL_TARGET bool exceeds(const Word* rows, const Word* other, unsigned count) {              \
        return Loops<Counting>::exceeds(rows, other, count);                                       \
    }                                                                                              \
    KERNEL_TARGET Sum sum(const Word* rows, const Planes& planes, unsigned first, unsigned last) { \
        Sum sum = 0;                                                                               \
        const Word* plane = planes.words + first;                                                  \
        for (std::uint64_t left = planes.used; left != 0; left &= left - 1, plane += BlockWords)   \
            sum += Sum{countCommon(rows + first, plane, last - first)} << std::countr_zero(left);  \
        return sum;                                                                                \
    }
// Filled by position, so the order has to be that of the fields in Kernels. The names mean the
// functions of the namespace in which the macro is used.
#define KERNEL_TABLE(name) \
    { name, intersect, subtract, unite, count, countCommon, meets, exceeds, sum, rebuild }

namespace plain {
#define KERNEL_TARGET
unsigned count(const Word* rows, unsigned count) {
    return Loops<ByArithmetic>::count(rows, count);
}
unsigned countCommon(const Word* rows, const Word* other, unsigned count) {
    return Loops<ByArithmetic>::countCommon(rows, other, count);
}
void rebuild(const Planes& planes, unsigned word, Word negative, std::int32_t* values) {
    rebuildByPlanes(planes, word, negative, values);
}
KERNEL_FUNCTIONS(ByArithmetic)
const Kernels table = KERNEL_TABLE("plain");
#undef KERNEL_TARGET
}  // namespace plain

namespace avx2 {
#define KERNEL_TARGET __attribute__((target("avx2,bmi,bmi2,popcnt")))
KERNEL_TARGET unsigned count(const Word* rows, unsigned count) {
    return Loops<ByInstruction>::count(rows, count);
}
KERNEL_TARGET unsigned countCommon(const Word* rows, const Word* other, unsigned count) {
    return Loops<ByInstruction>::countCommon(rows, other, count);
}

// One byte for each of 32 rows: 0xff where the row's bit is set.
KERNEL_TARGET KERNEL_LOOP __m256i spread(std::uint32_t bits) {
    // The shuffle can't cross the halves of the register, so the four bytes are repeated
    // throughout and each half finds the ones it needs. Rows 0 to 7 get a copy of byte 0, rows 8
    // to 15 of byte 1, and so on.
    const __m256i places = _mm256_setr_epi64x(0, 0x0101010101010101, 0x0202020202020202, 0x0303030303030303);
    // Within each eight bytes, the first keeps bit 0, the next bit 1, up to bit 7.
    const __m256i single = _mm256_set1_epi64x(static_cast<long long>(0x8040201008040201));
    const __m256i bytes = _mm256_shuffle_epi8(_mm256_set1_epi32(static_cast<int>(bits)), places);
    // What is left is either zero or exactly the single bit, so comparing with that bit gives the
    // full 0xff.
    return _mm256_cmpeq_epi8(_mm256_and_si256(bytes, single), single);
}

KERNEL_TARGET void rebuild(const Planes& planes, unsigned word, Word negative, std::int32_t* values) {
    alignas(32) std::uint8_t bytes[ValueBytes][WordRows];
    const Word* plane = planes.words + word;
    // The plane pointer runs on from one byte to the next, since unused powers take no room. With
    // used = 0x101 the second plane is bit 0 of byte 1, and a row set in both planes becomes 257.
    // Powers from 32 up are not reached.
    for (unsigned byte = 0; byte < ValueBytes; ++byte) {
        __m256i low = _mm256_setzero_si256(), high = low;
        for (std::uint64_t some = planes.used >> 8 * byte & 0xff; some != 0; some &= some - 1, plane += BlockWords) {
            const __m256i bit = _mm256_set1_epi8(static_cast<char>(1 << std::countr_zero(some)));
            low = _mm256_or_si256(low, _mm256_and_si256(spread(static_cast<std::uint32_t>(*plane)), bit));
            high = _mm256_or_si256(high, _mm256_and_si256(spread(static_cast<std::uint32_t>(*plane >> 32)), bit));
        }
        // Stored even when no plane belongs to this byte, because the loop below reads all four.
        _mm256_store_si256(reinterpret_cast<__m256i*>(bytes[byte]), low);
        _mm256_store_si256(reinterpret_cast<__m256i*>(bytes[byte] + 32), high);
    }
    // The top byte is made unsigned before its shift, as its highest bit would not fit into a
    // signed int.
    for (unsigned row = 0; row < WordRows; ++row)
        values[row] = static_cast<std::int32_t>(bytes[0][row] | bytes[1][row] << 8 | bytes[2][row] << 16 |
                                                static_cast<std::uint32_t>(bytes[3][row]) << 24);
    // Each round clears the lowest set bit, so only the negative rows are visited.
    for (; negative != 0; negative &= negative - 1) {
        std::int32_t& value = values[std::countr_zero(negative)];
        value = -value;
    }
}
KERNEL_FUNCTIONS(ByInstruction)
const Kernels table = KERNEL_TABLE("AVX2");
#undef KERNEL_TARGET
}  // namespace avx2

namespace avx512 {
#define KERNEL_TARGET __attribute__((target("avx512f,avx512bw,avx512vl,avx512dq,avx512vpopcntdq,avx2,bmi,bmi2,popcnt")))
constexpr unsigned Lanes = 8;

// A mask for the words that are left: 3 give 111 in binary, 8 or more give all lanes. The
// comparison also keeps the shift within the width of its type.
KERNEL_TARGET KERNEL_LOOP __mmask8 lanesFor(unsigned count) {
    return static_cast<__mmask8>(count >= Lanes ? 0xff : (1u << count) - 1);
}
KERNEL_TARGET unsigned count(const Word* rows, unsigned count) {
    __m512i bits = _mm512_setzero_si512();
    // Lanes that are masked out are not read from memory and count as zero, so the last round may
    // be a short one.
    for (unsigned i = 0; i < count; i += Lanes)
        bits = _mm512_add_epi64(bits, _mm512_popcnt_epi64(_mm512_maskz_loadu_epi64(lanesFor(count - i), rows + i)));
    return static_cast<unsigned>(_mm512_reduce_add_epi64(bits));
}
KERNEL_TARGET unsigned countCommon(const Word* rows, const Word* other, unsigned count) {
    __m512i bits = _mm512_setzero_si512();
    unsigned i = 0;
    // Full rounds need no mask; what remains is done once below. With 19 words there are two full
    // rounds and then three lanes.
    for (; i + Lanes <= count; i += Lanes)
        bits = _mm512_add_epi64(
            bits, _mm512_popcnt_epi64(_mm512_and_si512(_mm512_loadu_si512(rows + i), _mm512_loadu_si512(other + i))));
    if (i < count) {
        const __mmask8 lanes = lanesFor(count - i);
        const __m512i common =
            _mm512_and_si512(_mm512_maskz_loadu_epi64(lanes, rows + i), _mm512_maskz_loadu_epi64(lanes, other + i));
        bits = _mm512_add_epi64(bits, _mm512_popcnt_epi64(common));
    }
    return static_cast<unsigned>(_mm512_reduce_add_epi64(bits));
}

KERNEL_TARGET void rebuild(const Planes& planes, unsigned word, Word negative, std::int32_t* values) {
    // For each byte of the values, those of all 64 rows.
    __m512i bytes[ValueBytes];
    const Word* plane = planes.words + word;
    for (unsigned byte = 0; byte < ValueBytes; ++byte) {
        bytes[byte] = _mm512_setzero_si512();
        for (std::uint64_t some = planes.used >> 8 * byte & 0xff; some != 0; some &= some - 1, plane += BlockWords) {
            const __m512i bit = _mm512_set1_epi8(static_cast<char>(1 << std::countr_zero(some)));
            // The word of the plane serves directly as the mask for 64 bytes, so nothing has to be
            // spread out first.
            bytes[byte] = _mm512_or_si512(bytes[byte], _mm512_maskz_mov_epi8(*plane, bit));
        }
    }
    // Interleaving works within each quarter of a register, so the rows are first dealt out to the quarters.
    const __m512i dealt = _mm512_setr_epi32(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15);
    // Now the first quarter holds rows 0 to 3, 16 to 19, 32 to 35 and 48 to 51, and the next
    // quarter the four rows behind each of these.
    for (__m512i& byte : bytes) byte = _mm512_permutexvar_epi32(dealt, byte);
    const __m512i low[] = {_mm512_unpacklo_epi8(bytes[0], bytes[1]), _mm512_unpackhi_epi8(bytes[0], bytes[1])};
    const __m512i high[] = {_mm512_unpacklo_epi8(bytes[2], bytes[3]), _mm512_unpackhi_epi8(bytes[2], bytes[3])};
    // Bytes were joined to halves of a value, and now the halves to whole values. Thanks to the
    // dealing, the four registers hold rows 0 to 15, 16 to 31, 32 to 47 and 48 to 63, in order.
    const __m512i all[] = {_mm512_unpacklo_epi16(low[0], high[0]), _mm512_unpackhi_epi16(low[0], high[0]),
                           _mm512_unpacklo_epi16(low[1], high[1]), _mm512_unpackhi_epi16(low[1], high[1])};
    for (unsigned i = 0; i < 4; ++i) {
        const auto lanes = static_cast<__mmask16>(negative >> 16 * i);
        // Negative lanes take zero minus the value, the others keep it. The target needs no
        // alignment.
        _mm512_storeu_si512(values + 16 * i, _mm512_mask_sub_epi32(all[i], lanes, _mm512_setzero_si512(), all[i]));
    }
}
KERNEL_FUNCTIONS(ByInstruction)
const Kernels table = KERNEL_TABLE("AVX-512");
#undef KERNEL_TARGET
}  // namespace avx512

// The plain table needs no test, so the list is never empty. The order matters: the start value of
// chosen is the last entry.
std::vector<Kernels> runnable() {
    std::vector<Kernels> tables{plain::table};
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("popcnt") && __builtin_cpu_supports("bmi2")) {
        tables.push_back(avx2::table);
        if (__builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vl") &&
            __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vpopcntdq"))
            tables.push_back(avx512::table);
    }
    return tables;
}

const std::vector<Kernels>& tables() {
    // Built at the first call and constant from then on, so pointers to its elements stay valid
    // until the program ends.
    static const std::vector<Kernels> all = runnable();
    return all;
}

// Taken through the function, which makes sure that the list exists by now.
const Kernels* chosen = &tables().back();

}  // namespace

// Not part of the tables, so useKernels() doesn't affect it. It takes all powers up to 63, where
// the forms for 32 bits stop at four bytes.
void rebuild(const Planes& planes, unsigned word, Word negative, std::int64_t* values) {
    rebuildByPlanes(planes, word, negative, values);
}

const Kernels& kernels() {
    return *chosen;
}

std::span<const Kernels> allKernels() {
    return tables();
}

// Keeps the address and makes no copy, so the table must live as long as it is in use; those from
// allKernels() do. The pointer has no lock, so switch while no other thread is calling kernels().
void useKernels(const Kernels& table) {
    chosen = &table;
}

}  // namespace local
