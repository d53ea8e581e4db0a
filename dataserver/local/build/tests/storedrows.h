// What an open cube's bitmaps say, read row by row and added up the plain way: tests compare it with what they sent.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/context.h"

namespace local::testing {

// All rows of one partition.
class StoredRows {
  public:
    // The row count is taken once, here, and planes and columns are kept after their first
    // reading. What is committed later doesn't show, so make a new object after each change. The
    // cube must outlive it.
    StoredRows(CubeConnection& cube, std::uint16_t partition)
        : cube_(cube), partition_(partition), rows_(cube.partitions[partition].rows) {}

    std::uint32_t size() const { return rows_; }

    // Which rows the plane of a bitmap has.
    const std::vector<bool>& bits(std::uint32_t owner, std::uint8_t plane = Plane::Rows) {
        auto [found, isNew] = bits_.try_emplace({owner, plane});
        std::vector<bool>& bits = found->second;
        if (!isNew) return bits;
        bits.resize(rows_);
        // A plane is stored in blocks of BlockRows rows, and the block's number is the row divided
        // by that size. The last block may be partly used: bits past the end of the partition must
        // be clear, which is checked along the way.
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

    // Puts the numbers of a column together from its bit planes. Plane i adds 2 to the power of i,
    // so a row set in value planes 0 and 2 has 5, and with the sign plane set it is -5.
    const std::vector<StoredValue>& column(std::uint32_t owner) {
        auto [found, isNew] = columns_.try_emplace(owner);
        std::vector<StoredValue>& values = found->second;
        if (!isNew) return values;
        values.assign(rows_, {0, qmds::State::Zero});
        for (std::uint8_t plane = 0; plane < Plane::Sign - Plane::Values; ++plane) {
            const auto& set = bits(owner, Plane::Values + plane);
            for (std::uint32_t row = 0; row < rows_; ++row)
                if (set[row]) values[row].number |= std::int64_t{1} << plane;
        }
        for (std::uint32_t row = 0; row < rows_; ++row) {
            StoredValue& value = values[row];
            // The value planes serve two purposes, so they are gathered before this choice. In a
            // row that the owner's Rows plane has, they are a magnitude; elsewhere they hold the
            // code of a State, such as missing.
            if (!bits(owner)[row])
                value = {0, static_cast<qmds::State>(value.number)};
            else
                value = {bits(owner, Plane::Sign)[row] ? -value.number : value.number, qmds::State::Number};
        }
        return values;
    }

  private:
    CubeConnection& cube_;
    std::uint16_t partition_;
    std::uint32_t rows_;
    // bits() and column() hand out references into these maps. Adding entries to a std::map
    // doesn't move the others, so callers may hold several columns or planes while more are being
    // read.
    std::map<std::pair<std::uint32_t, std::uint8_t>, std::vector<bool>> bits_;
    std::map<std::uint32_t, std::vector<StoredValue>> columns_;
};

// Cells, worked out from the rows of the right partitions.
class StoredCells {
  public:
    // value() uses a partition's number as the index into this vector and into the cube's own
    // list, so the cube must list its partitions in the order of their numbers, from 0.
    explicit StoredCells(CubeConnection& cube) : cube_(cube) {
        for (const PartitionEntry& partition : cube.partitions) partitions_.emplace_back(cube, partition.number);
    }

    // Not a number: the cell is missing.
    double value(std::uint32_t measure, const std::vector<std::uint32_t>& categories) {
        // The measure must exist, and so must each category, because the results of the lookups
        // are used without a check.
        const MeasureEntry& entry = *cube_.measures.find(measure);
        const auto columns = columnsOf(entry, cube_.measures.find(entry.weight()));
        std::vector<double> totals(columns.size());
        std::set<std::int64_t> different;
        bool any = false;
        for (std::uint16_t number = 0; number < partitions_.size(); ++number) {
            // There are two ways to reach a cell. If the measure needs detail rows, all partitions
            // are read without their summary rows; otherwise the one partition that fits the
            // categories holds all that is needed.
            if (!columns.front().detailOnly && number != partitionOf(categories)) continue;
            StoredRows& rows = partitions_[number];
            const auto selected =
                select(rows, categories, columns.front().detailOnly ? &cube_.partitions[number] : nullptr);
            std::vector<const std::vector<StoredValue>*> values;
            for (const ValueColumn& column : columns) values.push_back(&rows.column(column.owner));
            for (const std::uint32_t row : selected) {
                // Settled once for the whole row, because `any` turns true at its first value.
                // Otherwise a Minimum in the second column would be compared with the 0 that its
                // total starts from.
                const bool first = !any;
                for (std::size_t i = 0; i < columns.size(); ++i) {
                    const StoredValue value = (*values[i])[row];
                    EXPECT_TRUE(value.present() || value.state == qmds::State::Missing);
                    if (!value.present()) continue;
                    any = true;
                    // Values are stored as whole numbers with a fixed count of decimals: 1234 with
                    // 2 decimals is 12.34.
                    const double one = static_cast<double>(value.number) / qmds::powerOfTen(columns[i].decimals);
                    different.insert(value.number);
                    switch (columns[i].rollup) {
                        case qmds::RollupKind::Minimum:
                            totals[i] = first ? one : std::min(totals[i], one);
                            break;
                        case qmds::RollupKind::Maximum:
                            totals[i] = first ? one : std::max(totals[i], one);
                            break;
                        default:
                            totals[i] += one;
                    }
                }
            }
        }
        if (!any) return NAN;
        const auto rollup = static_cast<qmds::RollupKind>(entry.rollup);
        // The count is of different stored numbers, not of rows: 3, 3 and 8 give 2.
        if (rollup == qmds::RollupKind::CategoryCount) return static_cast<double>(different.size());
        // The number of columns decides the formula: one is the result itself, two are a sum and
        // its divisor, and three are sum, weight and sum of squares for a variance. For the values
        // 1 and 3 with weight 1 these are 4, 2 and 10, and (10 - 16 / 2) / 2 = 1.
        if (totals.size() < 2) return totals[0];
        if (totals.size() == 2) return totals[0] / totals[1];
        return (totals[2] - totals[0] * totals[0] / totals[1]) / totals[1];  // of the whole population
    }

  private:
    // The finest partition that a category lies in.
    std::uint16_t partitionOf(const std::vector<std::uint32_t>& categories) {
        // Categories of level 0 leave the choice at partition 0. Between two of the same level,
        // the first one wins.
        std::uint16_t partition = 0, level = 0;
        for (const std::uint32_t id : categories) {
            const auto category = cube_.categories.get(id);
            if (category->partitionLevel <= level) continue;
            level = category->partitionLevel;
            partition = category->partition;
        }
        return partition;
    }
    // With a partition, rows that only sum up those of finer ones are left out.
    std::vector<std::uint32_t> select(StoredRows& rows, const std::vector<std::uint32_t>& categories,
                                      const PartitionEntry* detailOf) {
        std::vector<const std::vector<bool>*> wanted, unwanted;
        for (const std::uint32_t category : categories) wanted.push_back(&rows.bits(category));
        // A row that belongs to the head of a finer partition repeats what that partition has in
        // detail. As value() goes through all partitions in this case, it would be counted twice.
        if (detailOf)
            for (const PartitionEntry& finer : cube_.partitions)
                if (finer.level > detailOf->level) unwanted.push_back(&rows.bits(finer.head));
        std::vector<std::uint32_t> selected;
        for (std::uint32_t row = 0; row < rows.size(); ++row) {
            const auto has = [row](const std::vector<bool>* bits) { return (*bits)[row]; };
            // With no categories, all_of holds for each row, so the cell covers the whole
            // partition.
            if (std::ranges::all_of(wanted, has) && std::ranges::none_of(unwanted, has)) selected.push_back(row);
        }
        return selected;
    }

    CubeConnection& cube_;
    std::vector<StoredRows> partitions_;
};

}  // namespace local::testing
