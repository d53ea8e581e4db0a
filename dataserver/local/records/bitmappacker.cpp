#include "dataserver/local/records/bitmappacker.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace local {
namespace {

constexpr std::uint8_t AllOnesPattern[] = {192, 134, 128};
constexpr unsigned SparseForm = 0x10;
constexpr unsigned ClusteredForm = 0x20;
constexpr unsigned LargestParameter = 13;  // 2^13 is more than half a block
// The codes of a block take at most two bits for each position with k = 0, and less than that with a larger one.
constexpr std::size_t CodeBufferBytes = 2 * BlockBytes + 64;

std::uint64_t loadWord(const std::uint8_t* bytes) {
    std::uint64_t word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

class BitWriter {
  public:
    explicit BitWriter(std::uint8_t* out) : start_(out), at_(out) {}

    void code(unsigned value, unsigned parameter) {
        unsigned zeros = value >> parameter;
        for (; zeros > 32; zeros -= 32) put(0, 32);
        const std::uint64_t low = value & ((1u << parameter) - 1);
        put((1ull << zeros) | (low << (zeros + 1)), zeros + 1 + parameter);
    }
    std::size_t finish() { return static_cast<std::size_t>(at_ - start_) + (pending_ > 0 ? 1 : 0); }

  private:
    void put(std::uint64_t bits, unsigned count) {
        word_ |= bits << pending_;
        pending_ += count;
        std::memcpy(at_, &word_, sizeof word_);
        at_ += pending_ / 8;
        word_ >>= pending_ & ~7u;
        pending_ &= 7;
    }

    std::uint8_t* start_;
    std::uint8_t* at_;
    std::uint64_t word_ = 0;
    unsigned pending_ = 0;
};

// Reads codes from a word that is filled up before each. Its state is such that the compiler keeps it in registers:
// most of the time that bitmaps take is spent here.
class BitReader {
  public:
    // The last word of the bytes, or all of them, with zeros behind: so that whole words can be loaded up to the end.
    using End = std::array<std::uint8_t, 2 * sizeof(std::uint64_t)>;

    BitReader(std::span<const std::uint8_t> bytes, End& end)
        : bytes_(bytes.data()), size_(bytes.size()), end_(&end[0]) {
        end = {};
        const std::size_t inEnd = std::min(size_, sizeof(std::uint64_t));
        std::copy_n(bytes.end() - static_cast<std::ptrdiff_t>(inEnd), inEnd, end.begin());
        lastWord_ = size_ - inEnd;
    }

    // False: the bytes end before the code does. Whether its last bits were there isOver() tells.
    bool code(unsigned parameter, unsigned& value) {
        fill();
        const auto zeros = static_cast<unsigned>(std::countr_zero(word_));
        const unsigned length = zeros + 1 + parameter;
        if (length > HeldBits) return longCode(parameter, value);
        value = zeros << parameter | static_cast<unsigned>(word_ >> (zeros + 1) & ((1u << parameter) - 1));
        drop(length);
        return true;
    }
    bool isOver() const { return position() > size_ * 8; }

  private:
    static constexpr unsigned HeldBits = 56;

    std::size_t position() const { return next_ * 8 - held_; }
    // Bits above held_ may already stand in word_; they are those that are put there again.
    void fill() {
        const std::uint8_t* const from =
            next_ < lastWord_ ? bytes_ + next_ : end_ + std::min(next_ - lastWord_, sizeof(std::uint64_t));
        word_ |= loadWord(from) << held_;
        next_ += (63 - held_) / 8;
        held_ |= HeldBits;
    }
    void drop(unsigned count) {
        word_ >>= count;
        held_ -= count;
    }
    // Goes on bit by bit.
    bool longCode(unsigned parameter, unsigned& value) {
        unsigned zeros = 0;
        for (; (word_ & 1) == 0; ++zeros) {
            drop(1);
            fill();
            if (isOver()) return false;
        }
        drop(1);
        fill();
        value = zeros << parameter | static_cast<unsigned>(word_ & ((1u << parameter) - 1));
        drop(parameter);
        return true;
    }

    const std::uint8_t* bytes_;
    std::size_t size_, lastWord_ = 0, next_ = 0;  // in bytes
    const std::uint8_t* end_;
    std::uint64_t word_ = 0;
    unsigned held_ = 0;  // bits of it
};

// The parameter that is near the best one for `count` values with this total.
unsigned parameterFor(unsigned total, unsigned count) {
    unsigned parameter = 0;
    while (parameter < LargestParameter && (total >> (parameter + 1)) > count) ++parameter;
    return parameter;
}

// What is known of a block before it is packed.
struct Shape {
    unsigned first, last;  // bytes
    unsigned count;        // set bits
    unsigned runs;         // of set bits

    unsigned zeros() const { return (last + 1) * 8 - first * 8 - count; }
    unsigned denseBytes() const { return last - first + 1; }
};

// The least that the codes of `count` values with this total can take, so that hopeless forms aren't tried. Each has
// its one and its low bits; of the total, the low bits hold no more than all of them set.
unsigned leastBits(unsigned total, unsigned count) {
    const unsigned parameter = parameterFor(total, count);
    const unsigned low = count * ((1u << parameter) - 1);
    return count * (parameter + 1) + (total > low ? (total - low) >> parameter : 0);
}
unsigned sparseBits(const Shape& shape) {
    return leastBits(shape.zeros(), shape.count);
}
unsigned clusteredBits(const Shape& shape) {
    return leastBits(shape.zeros(), shape.runs) + leastBits(shape.count - shape.runs, shape.runs);
}

void putCount(std::uint8_t* out, unsigned count) {
    out[0] = static_cast<std::uint8_t>(count);
    out[1] = static_cast<std::uint8_t>(count >> 8);
}

// `forEach(f)` calls f(position) for each set bit in rising order, `dense(out)` writes the bytes first to last.
template <class ForEach, class Dense>
PackedBits pack(const Shape& shape, std::uint8_t* out, const ForEach& forEach, const Dense& dense) {
    PackedBits packed;
    packed.first = static_cast<std::int16_t>(shape.first);
    packed.last = static_cast<std::int16_t>(shape.last);
    if (shape.count == BlockPositions) {
        std::memcpy(out, AllOnesPattern, sizeof AllOnesPattern);
        packed.length = sizeof AllOnesPattern;
        packed.allOnes = true;
        return packed;
    }
    const unsigned sparse = sparseBits(shape) + 3 * 8;
    const unsigned clustered = clusteredBits(shape) + 4 * 8;
    if (std::min(sparse, clustered) < shape.denseBytes() * 8) {
        std::uint8_t codes[CodeBufferBytes];
        std::size_t length;
        unsigned next = shape.first * 8;
        if (sparse <= clustered) {
            const unsigned k = parameterFor(shape.zeros(), shape.count);
            codes[0] = static_cast<std::uint8_t>(SparseForm + k);
            putCount(codes + 1, shape.count);
            BitWriter writer(codes + 3);
            forEach([&](unsigned position) {
                writer.code(position - next, k);
                next = position + 1;
            });
            length = 3 + writer.finish();
        } else {
            const unsigned k = parameterFor(shape.zeros(), shape.runs);
            const unsigned k2 = parameterFor(shape.count - shape.runs, shape.runs);
            codes[0] = static_cast<std::uint8_t>(ClusteredForm + k);
            codes[1] = static_cast<std::uint8_t>(k2);
            putCount(codes + 2, shape.runs);
            BitWriter writer(codes + 4);
            unsigned extra = 0;  // ones of the open run after its first
            bool open = false;
            forEach([&](unsigned position) {
                if (open && position == next) {
                    ++extra;
                } else {
                    if (open) writer.code(extra, k2);
                    writer.code(position - next, k);
                    extra = 0;
                    open = true;
                }
                next = position + 1;
            });
            writer.code(extra, k2);
            length = 4 + writer.finish();
        }
        if (length < shape.denseBytes()) {
            std::memcpy(out, codes, length);
            packed.length = static_cast<std::uint16_t>(length);
            return packed;
        }
    }
    dense(out);
    packed.length = static_cast<std::uint16_t>(shape.denseBytes());
    packed.asItIs = true;
    return packed;
}

// Eight bytes as a number whose highest bit is the first position.
std::uint64_t positionsAt(const std::uint8_t* block, int word) {
    return __builtin_bswap64(loadWord(block + word * 8));
}

// Sets `length` bits from `start` on.
void setRun(std::uint8_t* block, unsigned start, unsigned length) {
    const unsigned end = start + length;
    const unsigned firstByte = start / 8;
    const unsigned endByte = end / 8;
    const auto head = static_cast<std::uint8_t>(0xFF >> (start % 8));
    const auto tail = static_cast<std::uint8_t>(~(0xFF >> (end % 8)));
    if (firstByte == endByte) {
        block[firstByte] |= head & tail;
        return;
    }
    block[firstByte] |= head;
    std::memset(block + firstByte + 1, 0xFF, endByte - firstByte - 1);
    if (tail) block[endByte] |= tail;
}

}  // namespace

PackedBits packPositions(std::span<const std::uint16_t> ascending, std::uint8_t* out) {
    if (ascending.empty()) return {};
    Shape shape{ascending.front() / 8u, ascending.back() / 8u, static_cast<unsigned>(ascending.size()), 1};
    for (std::size_t i = 1; i < ascending.size(); ++i) shape.runs += ascending[i] != ascending[i - 1] + 1;
    return pack(
        shape, out,
        [&](const auto& use) {
            for (const std::uint16_t position : ascending) use(position);
        },
        [&](std::uint8_t* bytes) {
            std::memset(bytes, 0, shape.denseBytes());
            for (const std::uint16_t position : ascending)
                bytes[position / 8 - shape.first] |= static_cast<std::uint8_t>(0x80 >> (position % 8));
        });
}

PackedBits packBlock(const std::uint8_t* block, std::uint8_t* out) {
    constexpr int Words = BlockBytes / 8;
    Shape shape{0, 0, 0, 0};
    int firstWord = Words;
    int lastWord = -1;
    std::uint64_t before = 0;  // the bit before the word, in the highest place
    for (int word = 0; word < Words; ++word) {
        const std::uint64_t bits = positionsAt(block, word);
        if (bits) {
            if (lastWord < 0) firstWord = word;
            lastWord = word;
            shape.count += static_cast<unsigned>(std::popcount(bits));
            shape.runs += static_cast<unsigned>(std::popcount(bits & ~((bits >> 1) | before)));
        }
        before = bits << 63;
    }
    if (lastWord < 0) return {};
    shape.first = static_cast<unsigned>(firstWord * 8 + std::countl_zero(positionsAt(block, firstWord)) / 8);
    shape.last = static_cast<unsigned>(lastWord * 8 + 7 - std::countr_zero(positionsAt(block, lastWord)) / 8);
    return pack(
        shape, out,
        [&](const auto& use) {
            for (int word = firstWord; word <= lastWord; ++word) {
                std::uint64_t bits = positionsAt(block, word);
                while (bits) {
                    const int place = std::countl_zero(bits);
                    use(static_cast<unsigned>(word * 64 + place));
                    bits &= ~(0x8000000000000000ull >> place);
                }
            }
        },
        [&](std::uint8_t* bytes) { std::memcpy(bytes, block + shape.first, shape.denseBytes()); });
}

namespace {

// Calls set(position) for single bits and setRun(start, length) for many of coded forms.
template <class Set, class SetRun>
bool decode(std::span<const std::uint8_t> packed, int first, int last, const Set& set, const SetRun& setRun) {
    if (packed.size() < 3) return false;
    if (std::equal(packed.begin(), packed.end(), std::begin(AllOnesPattern), std::end(AllOnesPattern))) {
        if (first != 0 || last != BlockBytes - 1) return false;
        setRun(0, BlockPositions);
        return true;
    }
    const unsigned form = packed[0] & 0xF0;
    const unsigned k = packed[0] & 0x0F;
    const auto end = static_cast<unsigned>(last + 1) * 8;
    auto next = static_cast<unsigned>(first) * 8;
    unsigned gap;
    if (k > LargestParameter) return false;
    BitReader::End bytesEnd;
    if (form == SparseForm) {
        BitReader reader(packed.subspan(3), bytesEnd);
        for (unsigned left = packed[1] | packed[2] << 8; left > 0; --left) {
            if (!reader.code(k, gap)) return false;
            const unsigned position = next + gap;
            if (position >= end) return false;
            set(position);
            next = position + 1;
        }
        return !reader.isOver();
    }
    if (form != ClusteredForm || packed.size() < 4 || packed[1] > LargestParameter) return false;
    BitReader reader(packed.subspan(4), bytesEnd);
    for (unsigned left = packed[2] | packed[3] << 8; left > 0; --left) {
        unsigned extra;
        if (!reader.code(k, gap) || !reader.code(packed[1], extra)) return false;
        const unsigned start = next + gap;
        if (start >= end || extra >= end - start) return false;
        setRun(start, extra + 1);
        next = start + extra + 1;
    }
    return !reader.isOver();
}

// Whether the bytes may be those of a block in this form; empty ones are `packed` to nothing.
bool liesInBlock(std::span<const std::uint8_t> packed, int first, int last, bool asItIs) {
    if (first < 0 || last >= BlockBytes) return false;
    return !asItIs || packed.size() == static_cast<std::size_t>(last - first + 1);
}

}  // namespace

bool unpackInto(std::span<const std::uint8_t> packed, int first, int last, bool asItIs, std::uint8_t* block) {
    if (last < first) return packed.empty();
    if (!liesInBlock(packed, first, last, asItIs)) return false;
    if (asItIs) {
        std::uint8_t* const to = block + first;
        std::size_t i = 0;
        for (; i + 8 <= packed.size(); i += 8) {
            const std::uint64_t both = loadWord(to + i) | loadWord(packed.data() + i);
            std::memcpy(to + i, &both, sizeof both);
        }
        for (; i < packed.size(); ++i) to[i] |= packed[i];
        return true;
    }
    return decode(
        packed, first, last,
        [block](unsigned position) { block[position / 8] |= static_cast<std::uint8_t>(0x80 >> (position % 8)); },
        [block](unsigned start, unsigned length) { setRun(block, start, length); });
}

template <class Number>
std::optional<NumberedBits> numberBits(std::span<const std::uint8_t> packed, int first, int last, bool asItIs,
                                       Number number, Number* numbers) {
    unsigned all = 0, given = 0;
    const auto set = [&](unsigned position) {
        const Number before = numbers[position];
        ++all;
        given += before == 0;
        numbers[position] = before == 0 ? number : before;
    };
    if (last < first) return packed.empty() ? std::optional(NumberedBits()) : std::nullopt;
    if (!liesInBlock(packed, first, last, asItIs)) return std::nullopt;
    if (asItIs) {
        for (std::size_t i = 0; i < packed.size(); ++i)
            for (unsigned left = packed[i]; left != 0; left &= left - 1)
                set((static_cast<unsigned>(first) + static_cast<unsigned>(i)) * 8 + 7 -
                    static_cast<unsigned>(std::countr_zero(left)));
        return NumberedBits{given, all - given};
    }
    const auto setAll = [&](unsigned start, unsigned length) {
        unsigned open = 0;
        for (Number& one : std::span(numbers + start, length)) {
            open += one == 0;
            one = one == 0 ? number : one;
        }
        all += length;
        given += open;
    };
    if (!decode(packed, first, last, set, setAll)) return std::nullopt;
    return NumberedBits{given, all - given};
}

template std::optional<NumberedBits> numberBits(std::span<const std::uint8_t>, int, int, bool, std::uint16_t,
                                                std::uint16_t*);
template std::optional<NumberedBits> numberBits(std::span<const std::uint8_t>, int, int, bool, std::uint32_t,
                                                std::uint32_t*);

}  // namespace local
