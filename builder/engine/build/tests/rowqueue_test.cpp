/*
 * Fills a small cube through the queue and reads it back, once with good rows alone and twice with
 * a bad one among them. Dimensions, the measure and the categories go in directly before the queue
 * exists; after that the rows go through add, and settle has the last word on whether they were
 * taken. A commit follows only when they were, while the connection is closed either way. The sums
 * kept beside the queue are then compared with what a new connection reads from the file.
 */
#include "builder/engine/build/rowqueue.h"

#include <gtest/gtest.h>

#include <array>

#include "builder/engine/build/cubewriter.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/testhost/testmodel.h"
#include "dataserver/util/value.h"

namespace engine {
namespace {

// Many more rows than are sent at once, one of them at a category that isn't there. New categories come all the time,
// and values in all the ways in which they are sent.
TEST(RowQueue, SendsRowsInOrderAndTellsOfOneThatIsRefused) {
    const TestModel model;
    constexpr QmdsId Products = 10, All = 100, First = 101, Sum = 5, Measures = 2, AllMeasures = 4;
    constexpr int Rows = 50'000, Categories = 40;
    // No row has the number -1, so the first round is all good. Row 10 is bad near the start, when
    // many rows still follow; row 49995 is bad so near the end that it may not show before settle.
    for (const int refused : {-1, 10, Rows - 5}) {
        const std::string path = model.file(("rows" + std::to_string(refused) + ".mdc").c_str());
        const QmdsConnection cube = qmdsCreate(dataServerClient(), path.c_str(), ("local;" + path).c_str(), "", nullptr,
                                               qmds::CreateSubcube, nullptr, nullptr, nullptr, nullptr);
        ASSERT_NE(cube, 0);
        for (const QmdsDimension& dimension :
             {QmdsDimension{Products, 0, All, 0}, {Measures, qmds::FlagMeasure, AllMeasures, 0}}) {
            const QmdsCategory root{dimension.rootCategory, 0, dimension.id, 0, 0, 0, 0, 0, 0};
            ASSERT_EQ(qmdsInsertDimension(cube, &dimension) | qmdsInsertCategory(cube, &root), 0);
        }
        const QmdsMeasure sum{Sum,
                              0,
                              2,
                              0,
                              static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                              static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                              0};
        ASSERT_EQ(qmdsInsertMeasure(cube, &sum) | qmdsInsertDrill(cube, AllMeasures, Sum, 0), 0);
        for (QmdsId id = First; id < First + Categories; ++id) {
            const QmdsCategory product{id, 0, Products, 0, 0, 0, 0, 0, 0};
            ASSERT_EQ(qmdsInsertCategory(cube, &product) | qmdsInsertDrill(cube, All, id, 0), 0);
        }
        RowQueue queue(cube, 2, 1);
        bool taken = true;
        std::array<double, Categories> totals{};
        for (int i = 0; i < Rows && taken; ++i) {
            // Each category gets 1250 rows in a run: row 1249 belongs to the first one, row 1250
            // to the second.
            const int product = i * Categories / Rows;
            // No category has the id 7: those of the products are 100 for the root and 101 to 140
            // below it.
            const QmdsId categories[] = {i == refused ? 7 : First + static_cast<QmdsId>(product), 0};
            const QmdsValue values[] = {QmdsValue::int32(i % 7),
                                        QmdsValue::float64(i % 9 / 4.0),
                                        QmdsValue::absent(qmds::State::Missing),
                                        {qmds::State::Number, 0, qmds::ValueType::Int32, 1, 15}};
            // Must match the four values above, slot by slot: the missing one adds nothing, and
            // the last is 15 with one decimal, so 1.5. Quarters and halves are exact in a double,
            // which lets the sums be compared without a tolerance.
            totals[static_cast<std::size_t>(product)] +=
                std::array{i % 7 * 1.0, i % 9 / 4.0, 0.0, 1.5}[static_cast<std::size_t>(i % 4)];
            taken = queue.add(0, 0, categories, &values[i % 4]);
        }
        // A row can be refused after its own add has returned true, so the result isn't known
        // before settle.
        taken = taken && queue.settle();
        EXPECT_EQ(taken, refused < 0);
        if (taken) {
            EXPECT_EQ(qmdsCommit(cube), 0);
        }
        EXPECT_EQ(qmdsClose(cube), 0);
        if (!taken) continue;
        const QmdsConnection reader = OpenQmds(path, {});
        for (int product = 0; product < Categories; ++product) {
            const QmdsId cell[] = {First + static_cast<QmdsId>(product), Sum, 0};
            QmdsValue value;
            ASSERT_EQ(qmdsQuery(reader, cell, &value) | qmdsFlushQueries(reader), 0);
            EXPECT_EQ(qmds::unpack(value).toDouble(), totals[static_cast<std::size_t>(product)]) << product;
        }
        qmdsClose(reader);
    }
}

}  // namespace
}  // namespace engine
