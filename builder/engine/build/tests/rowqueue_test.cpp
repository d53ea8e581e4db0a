#include "builder/engine/build/rowqueue.h"

#include <gtest/gtest.h>

#include "builder/engine/session/engine.h"
#include "builder/engine/testhost/testmodel.h"
#include "dataserver/util/value.h"

namespace engine {
namespace {

// Many more rows than are sent at once, one of them at a category that isn't there.
TEST(RowQueue, SendsRowsInOrderAndTellsOfOneThatIsRefused) {
    const TestModel model;
    constexpr QmdsId Products = 10, All = 100, First = 101, Sum = 5, Measures = 2, AllMeasures = 4;
    constexpr int Rows = 50'000;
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
        const QmdsCategory product{First, 0, Products, 0, 0, 0, 0, 0, 0};
        const QmdsMeasure sum{Sum,
                              0,
                              0,
                              0,
                              static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                              static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                              0};
        ASSERT_EQ(qmdsInsertCategory(cube, &product) | qmdsInsertDrill(cube, All, First, 0) |
                      qmdsInsertMeasure(cube, &sum) | qmdsInsertDrill(cube, AllMeasures, Sum, 0),
                  0);
        RowQueue queue(cube, 2, 1);
        bool taken = true;
        for (int i = 0; i < Rows && taken; ++i) {
            const QmdsId categories[] = {i == refused ? 7 : First, 0};
            const QmdsValue value = QmdsValue::int32(i % 7);
            taken = queue.add(0, 0, categories, &value);
        }
        taken = taken && queue.settle();
        EXPECT_EQ(taken, refused < 0);
        if (taken) {
            EXPECT_EQ(qmdsCommit(cube), 0);
        }
        EXPECT_EQ(qmdsClose(cube), 0);
    }
}

}  // namespace
}  // namespace engine
