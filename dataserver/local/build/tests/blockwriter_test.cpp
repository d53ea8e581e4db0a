/*
 * Checks what BlockWriter stores by unpacking its blocks with a simple reader and comparing rows.
 * Each test appends rows to a RowBuffer, which names categories by number, and keeps a copy in
 * rows_ that names them by id. RowReader puts the bits of the blocks back in their places, and
 * read brings them into the same form as rows_. The fixture and the reader both rely on category
 * ids starting at 1000 and column owners lying below.
 */
#include "dataserver/local/build/blockwriter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>

#include "dataserver/local/records/storedrecords.h"

namespace local {
namespace {

using qmds::State;
using Row = std::vector<std::int64_t>;  // categories, then number and state of each column

// Rebuilds the rows of a partition from its blocks, the plain way.
class RowReader {
  public:
    // The bitmaps of a block lie packed one after the other in the order of its heads, so each
    // packedLength leads to the next. The vectors are one block longer than the rows because the
    // last block may reach past them.
    RowReader(const std::vector<PackedBlocks>& blocks, std::size_t rows) {
        for (auto& categories : categories_) categories.resize(rows + cubestore::BlockRows);
        for (const PackedBlocks& block : blocks) {
            std::size_t at = 0;
            for (const auto& head : block.heads) {
                std::vector<std::uint8_t> bits(cubestore::BlockBytes);
                EXPECT_TRUE(unpackInto({block.bytes.data() + at, static_cast<std::size_t>(head.packedLength)},
                                       head.firstByte, head.lastByte, head.status & cubestore::Unpacked, bits.data()));
                at += static_cast<std::size_t>(head.packedLength);
                const bool ofCategory = head.owner >= 1000;
                auto& plane = planes_[{ofCategory ? 0 : head.owner, head.plane}];
                plane.resize(rows + cubestore::BlockRows);
                for (std::size_t bit = 0; bit < cubestore::BlockRows; ++bit) {
                    // The first row of a byte is its highest bit: bit 10 is 0x20 in byte 1.
                    if (!(bits[bit / 8] & 0x80 >> bit % 8)) continue;
                    const std::size_t row = head.block * cubestore::BlockRows + bit;
                    if (!ofCategory) {
                        plane[row] = true;
                        continue;
                    }
                    // Owner 3697 belongs to dimension 2, as 3697 / 1000 - 1 = 2. A row has one
                    // category in each dimension, so its place must still be 0.
                    auto& category = categories_[head.owner / 1000 - 1][row];
                    EXPECT_EQ(category, 0u);
                    category = head.owner;
                }
            }
        }
    }
    bool bit(std::uint32_t owner, std::uint8_t plane, std::size_t row) const {
        const auto found = planes_.find({owner, plane});
        return found != planes_.end() && found->second[row];
    }
    std::uint32_t category(std::size_t dimension, std::size_t row) const { return categories_[dimension][row]; }
    // Puts the magnitude together from one bit in each of 63 planes. Without its bit in
    // Plane::Rows a row has no number, and the same planes give its state instead; with it the
    // state is 1, which the tests expect for State::Number.
    std::pair<std::int64_t, std::int64_t> value(std::uint32_t owner, std::size_t row) const {
        std::int64_t magnitude = 0;
        for (int plane = 0; plane < 63; ++plane)
            if (bit(owner, static_cast<std::uint8_t>(Plane::Values + plane), row)) magnitude |= 1ll << plane;
        if (!bit(owner, Plane::Rows, row)) return {0, magnitude};
        return {bit(owner, Plane::Sign, row) ? -magnitude : magnitude, 1};
    }

  private:
    std::array<std::vector<std::uint32_t>, 3> categories_;
    std::map<std::pair<std::uint32_t, std::uint8_t>, std::vector<bool>> planes_;
};

StoredValue number(std::int64_t number) {
    return {number, State::Number};
}

class BlockWriterTest : public testing::Test {
  protected:
    // Ids fall while numbers rise, so that a place by id differs from the number.
    BlockWriterTest() {
        // Dimension 0 gets the ids 1040 down to 1001, dimension 1 gets 2003 to 2001 and dimension
        // 2 gets 3700 to 3001.
        for (const std::uint32_t size : {40u, 3u, 700u}) {
            std::vector<std::uint32_t> ids(size);
            for (std::uint32_t i = 0; i < size; ++i)
                ids[i] = 1000 * static_cast<std::uint32_t>(ids_.size() + 1) + size - i;
            ids_.push_back(ids);
        }
    }

    void append(const std::vector<std::uint32_t>& categories, const std::vector<StoredValue>& values) {
        buffer_.append(categories, values);
        Row row;
        for (std::size_t i = 0; i < ids_.size(); ++i) row.push_back(ids_[i][categories[i]]);
        for (const StoredValue& value : values) {
            row.push_back(value.number);
            row.push_back(static_cast<std::int64_t>(value.state));
        }
        rows_.push_back(row);
    }

    BlockWriter writer() const { return BlockWriter({{ids_.begin(), ids_.end()}, {Quantity, Revenue}}); }

    std::vector<Row> read(const std::vector<PackedBlocks>& blocks, std::size_t begin, std::size_t end) const {
        const RowReader reader(blocks, end);
        std::vector<Row> rows;
        for (std::size_t at = begin; at < end; ++at) {
            Row row;
            for (std::size_t dimension = 0; dimension < ids_.size(); ++dimension)
                row.push_back(reader.category(dimension, at));
            for (const std::uint32_t owner : {Quantity, Revenue}) {
                const auto [number, state] = reader.value(owner, at);
                row.push_back(number);
                row.push_back(state);
            }
            rows.push_back(row);
        }
        return rows;
    }

    static constexpr std::uint32_t Quantity = 77, Revenue = 78;
    std::vector<std::vector<std::uint32_t>> ids_;
    RowBuffer buffer_{3, 2};
    std::vector<Row> rows_;
};

TEST_F(BlockWriterTest, KeepsEachRowWithItsCategoriesAndValues) {
    std::mt19937_64 random(3);
    constexpr std::int64_t Largest = INT64_MAX;
    for (int i = 0; i < 2 * cubestore::BlockRows + 500; ++i) {
        const auto state = static_cast<State>(random() % 6);
        // A hundredth row that draws State::Number gets -INT64_MAX, whose magnitude sets all 63
        // planes; other numbers lie between -999 and 1000.
        const StoredValue revenue =
            state == State::Number
                ? StoredValue{i % 100 ? static_cast<std::int64_t>(random() % 2000) - 999 : -Largest, state}
                : StoredValue{0, state};
        append({static_cast<std::uint32_t>(random() % 40), static_cast<std::uint32_t>(random() % 3),
                static_cast<std::uint32_t>(random() % 700)},
               {{i % 7 + 1, State::Number}, revenue});
    }
    // The partition has rows already, which end in the middle of a block.
    constexpr std::uint32_t Before = 3 * cubestore::BlockRows + 4321;
    // The rows begin at 4321 in block 3 and, two blocks and 500 rows later, end at 4821 in block
    // 5, so three blocks are touched.
    const auto blocks = writer().write(buffer_, 5, Before, true);
    EXPECT_EQ(blocks.size(), 3u);
    std::vector<Row> stored = read(blocks, Before, Before + rows_.size());
    // The dimension with 700 categories orders the rows.
    EXPECT_TRUE(std::ranges::is_sorted(stored, {}, [](const Row& row) { return row[2]; }));
    // Sorted only after the stored order has been checked. Rows of the same category may stand in
    // any order, so both lists have to be sorted before they are compared.
    std::ranges::sort(stored);
    std::ranges::sort(rows_);
    EXPECT_EQ(stored, rows_);
    EXPECT_EQ(blocks.front().heads.front().partition, 5);
}

TEST_F(BlockWriterTest, MergesRowsOfTheSameCategories) {
    append({1, 2, 3}, {number(5), number(10)});
    append({1, 2, 4}, {number(6), number(20)});
    append({1, 2, 3}, {number(7), number(30)});
    append({1, 2, 3}, {number(1), number(-1)});  // may not be merged
    BlockWriter writer = this->writer();
    // The callback adds before it refuses, so -1 is already on the revenue when it returns false.
    // The expected sum is still 40: a refused merge has to leave the earlier row as it was.
    const auto blocks = writer.write(buffer_, 0, 0, true, [](std::size_t, StoredValue& into, StoredValue other) {
        into.number += other.number;
        return other.number >= 0;
    });
    EXPECT_EQ(writer.written(), 3u);
    const std::vector<Row> stored = read(blocks, 0, 3);
    // Rows 0 and 2 become one, with 5 + 7 = 12 and 10 + 30 = 40. Row 1 differs in its third
    // category and row 3 is refused, so three rows remain.
    const Row four{rows_[1]}, sum{rows_[0][0], rows_[0][1], rows_[0][2], 12, 1, 40, 1};
    EXPECT_THAT(stored, testing::UnorderedElementsAre(four, sum, rows_[3]));
}

}  // namespace
}  // namespace local
