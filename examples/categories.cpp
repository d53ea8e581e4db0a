// Prints the tree of a cube: each dimension with its categories, and what the best lines of the first one sold.
//
//   categories FILE
#include <cstdio>
#include <exception>

#include "client/cube/cube.h"
#include "client/support/setquery.h"

namespace {

void print(cube::Category category, int depth) {
    std::printf("%*s%s\n", 2 * depth, "", category.label().c_str());
    for (const cube::Category child : category.children()) print(child, depth + 1);
}

void printBest(const cube::Cube& sales) {
    const QmdsId measure = sales.line().measure().id();
    const cube::Found best = sales.run(support::SetQuery::children(sales.dimensions()[0].root().id()).top(3, measure));
    const auto values = sales.values({best.ids});
    std::printf("\n%s\n", sales.line().measure().label().c_str());
    for (std::size_t i = 0; i < best.ids.size(); ++i)
        std::printf("  %-20s%15.2f\n", sales.category(best.ids[i]).label().c_str(), qmds::unpack(values[i]).toDouble());
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) {
        std::fprintf(stderr, "usage: categories FILE\n");
        return 2;
    }
    try {
        cube::DataServer server;
        const cube::Cube sales(server, {.source = arguments[1]});
        for (const cube::Dimension dimension : sales.dimensions()) print(dimension.root(), 0);
        printBest(sales);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
