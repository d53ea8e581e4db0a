/*
 * Fills a WorkSet with random records of two words and two values, sorts it and reads it back
 * through CellBlocks, once with merging and once without. A map keyed by the same two words
 * gathers sum, last value and record count while the records are added. Because the map runs in
 * key order, it can be walked in step with the merged cells that follow the sort.
 */
#include "builder/engine/build/cellblocks.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace engine {
namespace {

// Cells of one record and of many, one of them larger than a block; each is made of its own records in their order.
TEST(CellBlocks, MakeOneOfAllRecordsOfACell) {
    std::mt19937 random(4 + GTEST_FLAG_GET(random_seed));
    const RecordLayout layout{.cell = 2, .values = 2};
    MergeRules rules{.measures = std::vector<MeasureRule>(2)};
    rules.measures[1].ways.fill(MergeWay::Last);
    for (const bool merges : {true, false}) {
        rules.merges = merges;
        WorkSet set(layout);
        struct Cell {
            double sum = 0, last = 0;
            std::size_t records = 0;
        };
        std::map<std::pair<std::uint32_t, std::uint32_t>, Cell> expected;
        constexpr int Count = 300'000;
        for (int i = 0; i < Count; ++i) {
            const RecordView record(set.add(1), layout);
            // Two records in three go to the one cell (7, 1), which thus holds at least 200,000 of
            // the 300,000.
            record.word(0) = i % 3 ? 7 : random() % 500;
            record.word(1) = record.word(0) == 7 ? 1 : random() % 300;
            // Eighths add up exactly in a double, so the sums can be compared for equality
            // whatever the order of adding.
            record.value(0) = static_cast<double>(random() % 1000) / 8;
            record.value(1) = i;
            Cell& cell = expected[{record.word(0), record.word(1)}];
            cell = {cell.sum + record.value(0), record.value(1), cell.records + 1};
        }
        set.sort();
        CellBlocks blocks(set, rules);
        std::size_t cells = 0;
        auto next = expected.begin();
        for (std::span<Records> pieces; !(pieces = blocks.next()).empty();)
            for (Records& piece : pieces)
                for (std::size_t at = 0; at < piece.size(); at += layout.size(), ++cells) {
                    // Unmerged pieces are only counted: one cell for each record added.
                    if (!merges) continue;
                    const RecordView cell(&piece[at], layout);
                    ASSERT_NE(next, expected.end());
                    ASSERT_EQ(next->first, std::pair(cell.word(0), cell.word(1)));
                    ASSERT_EQ(next->second.sum, cell.value(0));
                    ASSERT_EQ(next->second.last, cell.value(1));
                    ++next;
                }
        EXPECT_EQ(cells, merges ? expected.size() : Count);
    }
}

}  // namespace
}  // namespace engine
