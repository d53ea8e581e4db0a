// How long it takes to open a cube and get a first answer, each time another one: run it with bench/compare. An
// argument names a cube file, as for bench/cells.
#include "bench/salescube.h"

namespace {

using namespace bench;

// In a cube that is opened for it.
double firstAnswer(const std::string& path, std::vector<Ids> lists) {
    return SalesCube(path).listed(std::move(lists));
}

// `ask` gets the number of the run, as the queries of bench/compare do.
template <class Ask>
void tellFirst(const char* name, Ask&& ask) {
    const double total = ask(0);
    tell(name, medianSeconds([&, run = 1u]() mutable { ask(run++); }), total);
}

}  // namespace

int main(int count, char** arguments) {
    const CubePath file(count, arguments, "bench_firstanswers.mdc");
    if (!std::filesystem::exists(file.path)) buildSalesCube(file.path);
    tellFirst("first-cell", [&](unsigned run) {
        return firstAnswer(file.path,
                           {{FirstMonth + 26 + run}, {FirstLine + (4 + run) % 10}, {FirstRegion + 2}, {Revenue}});
    });
    tellFirst("first-crosstab", [&](unsigned run) {
        return firstAnswer(file.path,
                           {idsFrom(FirstMonth, 60), idsFrom(FirstLine, lines), {FirstRegion + run % 10}, {Revenue}});
    });
    tellFirst("first-drill", [&](unsigned run) {
        constexpr unsigned inLine = products / lines;
        return firstAnswer(file.path, {idsFrom(FirstProduct + run % lines * inLine, inLine),
                                       idsFrom(FirstMonth + run % 5 * 12, 12),
                                       {FirstStore + run},
                                       {Revenue}});
    });
    // Further down than totals are likely to be kept.
    tellFirst("first-deep-crosstab", [&](unsigned run) {
        return firstAnswer(file.path,
                           {idsFrom(FirstProduct, products), idsFrom(FirstMonth, 60), {FirstStore + run}, {Revenue}});
    });
}
