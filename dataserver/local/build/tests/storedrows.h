// Rows of an open cube as its bitmaps have them, read one by one: what tests compare with what they sent.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

#include "dataserver/local/build/rowbuffer.h"
#include "dataserver/local/context.h"

namespace local::testing {

class StoredRows {
  public:
    StoredRows(CubeConnection& cube, std::uint16_t partition)
        : cube_(cube), partition_(partition), rows_(cube.partitions[partition].rows) {}

    std::uint32_t size() const { return rows_; }

    // Which rows the plane of a bitmap has.
    std::vector<bool> bits(std::uint32_t owner, std::uint8_t plane = Plane::Rows) const {
        std::vector<bool> bits(rows_);
        for (std::uint32_t row = 0; row < rows_; row += cubestore::BlockRows) {
            BitmapBlock block;
            const auto number = static_cast<std::uint16_t>(row / cubestore::BlockRows);
            EXPECT_TRUE(cube_.bitmaps.block({owner, partition_, number, plane}, block));
            for (std::uint32_t i = 0; i < cubestore::BlockRows; ++i) {
                if (row + i < rows_)
                    bits[row + i] = block.test(i);
                else
                    EXPECT_FALSE(block.test(i)) << "a row that isn't there";
            }
        }
        return bits;
    }

    std::vector<StoredValue> column(std::uint32_t owner) const {
        std::vector<StoredValue> values(rows_, {0, qmds::State::Zero});
        for (std::uint8_t plane = 0; plane < Plane::Sign - Plane::Values; ++plane) {
            const auto set = bits(owner, Plane::Values + plane);
            for (std::uint32_t row = 0; row < rows_; ++row)
                if (set[row]) values[row].number |= std::int64_t{1} << plane;
        }
        const auto present = bits(owner), negative = bits(owner, Plane::Sign);
        for (std::uint32_t row = 0; row < rows_; ++row) {
            StoredValue& value = values[row];
            if (!present[row])
                value = {0, static_cast<qmds::State>(value.number)};
            else
                value = {negative[row] ? -value.number : value.number, qmds::State::Number};
        }
        return values;
    }

  private:
    CubeConnection& cube_;
    std::uint16_t partition_;
    std::uint32_t rows_;
};

}  // namespace local::testing
