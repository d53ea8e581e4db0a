// Crosstabs whose cells are nearly all empty, each in another store, so that none is asked for twice: run it with
// bench/compare. Then what it costs to share the same rows out among many more cells. An argument names a cube file, as
// for bench/cells.
#include "bench/drivercube.h"
#include "bench/salescube.h"

namespace {

using namespace bench;

// The products and days that have sales in a store.
class FilledLines {
  public:
    explicit FilledLines(const std::string& path) : cube_(path) {}

    double count(QmdsId store) {
        const QmdsZeroCheckOptions empty{0, 1, 0, 1};
        const QmdsZeroCheckCount productCount{products, 0}, dayCount{days, 0};
        const QmdsId fixed[] = {Revenue, store, 0};
        std::vector<std::uint8_t> emptyProducts(products), emptyDays(days);
        QmdsZeroCheckResult result{emptyProducts.data(), emptyDays.data()};
        constexpr std::uint32_t BothAxes = 3;
        cube_.call(qmdsmvZeroCheck, &empty, BothAxes, nullptr, fixed, &productCount, products_.data(), &dayCount,
                   days_.data(), &result);
        return static_cast<double>(std::ranges::count(emptyProducts, 0) + std::ranges::count(emptyDays, 0));
    }

  private:
    // The end of each item's ids, then all ids.
    static std::vector<std::uint32_t> items(QmdsId first, unsigned count) {
        std::vector<std::uint32_t> items = idsFrom(0, count + 1);
        const Ids ids = idsFrom(first, count);
        items.insert(items.end(), ids.begin(), ids.end());
        return items;
    }
    DriverCube cube_;
    std::vector<std::uint32_t> products_ = items(FirstProduct, products), days_ = items(FirstDay, days);
};

// The median over stores that nobody has asked for yet, after a first one that has the others read what all need.
template <class Ask>
double medianOfStores(QmdsId& store, Ask&& ask) {
    return medianSeconds([&] { ask(store++); }, 15);
}

}  // namespace

int main(int count, char** arguments) {
    const CubePath file(count, arguments, "bench_crosstabs.mdc");
    SalesCube cube(file.path);
    QmdsId store = FirstStore;
    const auto inStore = [&](const Ids& rows, const Ids& columns) {
        return [&cube, rows, columns](QmdsId store) { return cube.listed({rows, columns, {store}, {Revenue}}); };
    };
    const Ids allProducts = idsFrom(FirstProduct, products), allDays = idsFrom(FirstDay, days),
              allMonths = idsFrom(FirstMonth, 60), allYears = idsFrom(FirstYear, 5);
    const auto whole = inStore(allProducts, allDays);
    const double total = whole(store++);
    tell("empty-cells", medianOfStores(store, whole), total);
    {
        FilledLines lines(file.path);
        QmdsId next = FirstStore;
        const double filled = lines.count(next++);
        tell("empty-lines", medianOfStores(next, [&](QmdsId store) { lines.count(store); }), filled);
    }
    const double years = medianOfStores(store, inStore(allProducts, allYears));
    const double months = medianOfStores(store, inStore(allProducts, allMonths));
    printRatio("12 times the cells", months, "products by years", years);
    printRatio("30 times the cells", medianOfStores(store, whole), "products by months", months);
}
