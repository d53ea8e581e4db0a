// A cube with an axis of a million categories, and others of fewer.
#pragma once

#include <string>

#include "bench/salescube.h"

namespace bench {

// The ranges must not meet: Wide ends at 559,999, Narrow at 605,999, Few with its groups at
// 1,100,099 and Many with its groups at 3,000,999. Check this before raising a count.
inline constexpr QmdsId Many = 2, Few = 3, Wide = 4, Narrow = 5, Kinds = 6, LargeMeasures = 7, AllMany = 10,
                        AllFew = 11, AllWide = 12, AllNarrow = 13, AllKinds = 14, LargeTotal = 15, Count = 16,
                        FirstWide = 500'000, FirstNarrow = 600'000, FirstKind = 20, FirstFew = 1'000'000,
                        FirstMany = 2'000'000;
inline constexpr unsigned fewCount = 100'000, manyCount = 1'000'000, kindCount = 5, groupSize = 1000,
                          wideCount = 60'000,
                          narrowCount = 6'000;  // a category has at most 65,535 children

// Two dimensions in groups of a thousand and two flat ones, each ten times as large as the next. All have values.
inline void buildLongCube(QmdsClient client, const std::string& path) {
    const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Items", nullptr, 0, nullptr, nullptr,
                                 nullptr, nullptr);
    must(cube == 0, "create");
    const auto name = [cube](qmds::ObjectKind kind, QmdsId id, const std::string& text) {
        nameObject(cube, kind, id, text);
    };
    const QmdsDimension dimensions[] = {{Many, 0, AllMany, 0},   {Few, 0, AllFew, 0},
                                        {Wide, 0, AllWide, 0},   {Narrow, 0, AllNarrow, 0},
                                        {Kinds, 0, AllKinds, 0}, {LargeMeasures, qmds::FlagMeasure, LargeTotal, 0}};
    // In the order of the dimensions above, as one index serves both lists.
    const char* names[] = {"Many", "Few", "Wide", "Narrow", "Kinds", "Measures"};
    for (std::size_t i = 0; i < std::size(dimensions); ++i) {
        must(qmdsInsertDimension(cube, &dimensions[i]), "dimension");
        name(qmds::ObjectKind::Dimension, dimensions[i].id, names[i]);
        addCategory(cube, dimensions[i].id, dimensions[i].rootCategory, 0);
        name(qmds::ObjectKind::Category, dimensions[i].rootCategory, "All");
    }
    // The number at the end keeps the names of the leaves in a dimension apart, even where mix
    // gives two of them the same remainder. A group is named with the number of its first leaf and
    // so shares its name.
    const auto add = [&](QmdsId dimension, QmdsId id, QmdsId parent, std::uint64_t number) {
        addCategory(cube, dimension, id, parent);
        name(qmds::ObjectKind::Category, id,
             "Item " + std::to_string(mix(number) % 10'000'000) + " of " + std::to_string(number));
    };
    // The ids of the groups follow those of the leaves. In Few leaf 2,500 has the id 1,002,500 and
    // belongs to group 1,000,000 + 100,000 + 2 = 1,100,002, which was added at leaf 2,000: a group
    // is there before its first leaf.
    const auto addGroups = [&](QmdsId dimension, QmdsId root, QmdsId first, unsigned count) {
        for (unsigned i = 0; i < count; ++i) {
            const QmdsId group = first + count + i / groupSize;
            if (i % groupSize == 0) add(dimension, group, root, i);
            add(dimension, first + i, group, i);
        }
    };
    addGroups(Many, AllMany, FirstMany, manyCount);
    addGroups(Few, AllFew, FirstFew, fewCount);
    for (unsigned i = 0; i < wideCount; ++i) add(Wide, FirstWide + i, AllWide, i);
    for (unsigned i = 0; i < narrowCount; ++i) add(Narrow, FirstNarrow + i, AllNarrow, i);
    for (unsigned i = 0; i < kindCount; ++i) add(Kinds, FirstKind + i, AllKinds, i);
    addMeasure(cube, LargeTotal, Count);
    name(qmds::ObjectKind::Measure, Count, "Count");
    // One row for each leaf of Many. The smaller dimensions start again when they run out, so that
    // a category of Few gets 10 rows and one of Kinds 200,000.
    for (unsigned i = 0; i < manyCount; ++i) {
        // The entries follow the order in which the dimensions were inserted. Row 250,000 goes to
        // 2,250,000, 1,050,000, 510,000, 604,000 and 20.
        const QmdsId place[] = {FirstMany + i,
                                FirstFew + i % fewCount,
                                FirstWide + i % wideCount,
                                FirstNarrow + i % narrowCount,
                                FirstKind + i % kindCount,
                                0};
        // Values run from 0 to 999 and depend only on the row, so that each build gives the same
        // cube.
        const QmdsValue value = QmdsValue::int32(static_cast<std::int32_t>(mix(i) % 1000));
        must(qmdsInsertData(cube, place, &value), "row");
    }
    must(qmdsCommit(cube), "commit");
    must(qmdsClose(cube), "close");
}

}  // namespace bench
