#include "client/cube/tests/cubefixture.h"

namespace cube {
namespace {

using namespace salescube;
using support::SetQuery;
using testing::ElementsAre;

using OpenCube = CubeTest;

TEST_F(OpenCube, IsWalkedByPlainValues) {
    const Cube& cube = sales();
    EXPECT_EQ(cube.title(), "Sales cube");
    std::string tree;
    for (const Category group : cube.dimension("Products").root().children()) {
        tree += group.label() + "(";
        for (const Category product : group.children()) tree += product.label() + " ";
        tree += ") ";
    }
    EXPECT_EQ(tree, "Drinks(Tea Ale ) Bread() ");

    const Category drinks = cube.find(cube.dimension("Products"), "Drinks");
    EXPECT_EQ(drinks.id(), QmdsId{Drinks});
    EXPECT_EQ(drinks.level().id(), QmdsId{ProductGroup});
    EXPECT_EQ(drinks.parents().front(), cube.dimension("Products").root());
    EXPECT_TRUE(cube.measures()[0].category().isMeasure());
    EXPECT_FALSE(cube.find(cube.dimension("Products"), "Wine"));
    EXPECT_FALSE(cube.dimension("Nothing").root().children().front().dimension().root());
}

TEST_F(OpenCube, AnswersQueriesAndCells) {
    const Cube& cube = sales();
    const Found best = cube.run(SetQuery::children(Drinks).top(1, Costs), Cube::Parents::Wanted);
    EXPECT_THAT(best.ids, ElementsAre(Ale));
    EXPECT_THAT(best.parents, ElementsAre(Drinks));
    EXPECT_TRUE(cube.run(SetQuery()).ids.empty());

    const Ids products = {Tea, Ale}, years = {Year2024, Year2025};
    const auto numbers = [](const std::vector<QmdsValue>& values) {
        std::vector<double> result;
        for (const QmdsValue& value : values) result.push_back(qmds::unpack(value).toDouble());
        return result;
    };
    EXPECT_THAT(numbers(cube.values({products, years})), ElementsAre(2, 20, 4, 40));
    ASSERT_TRUE(sales().line().choose(2, cube.category(Costs)));
    ASSERT_TRUE(sales().line().choose(1, cube.category(Year2025)));
    EXPECT_THAT(numbers(cube.values({products})), ElementsAre(10, 20));
}

}  // namespace
}  // namespace cube
