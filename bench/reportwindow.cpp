// How long a user waits in the report window, from what he does to the painted picture of 1,600 x 1,000, on the rows of
// all benchmarks. DuckDB answers for the same figures in the same run:
//
//   page="sum(revenue) FROM rows WHERE line = 'L05' AND product <= 'P0440'"
//   by="GROUP BY ALL"
//   bench/compare --query "drill=SELECT product, year(date), $page $by" --query "swap=SELECT year(date), product, $page
//   $by" --query "filter=SELECT product, year(date), $page AND region = 'R03' $by" build/release/bin/bench_reportwindow
//
// The argument names the cube file, which is built when it isn't there.
#include <algorithm>

#include <QApplication>

#include "bench/salescube.h"
#include "client/grid/grid.h"
#include "client/report/report.h"
#include "client/windows/report/reportview.h"

namespace {

using namespace bench;
using grid::AxisId;

class Window {
  public:
    explicit Window(const std::string& cube) : report_({server_, user_, reports_}, cube), view_(report_, {}) {
        view_.resize(1600, 1000);
        view_.show();
        show();
    }

    // Until what is to be seen has been painted.
    void show() {
        QApplication::processEvents();
        view_.grab();
    }
    template <class Edit>
    void change(Edit&& edit) {
        {
            grid::Change change(report_.grid(), grid::UndoText::DrillDown);
            if (edit(report_.grid().edit()) != grid::Outcome::Done) must(1, "change");
            change.done();
        }
        show();
    }

  private:
    cube::DataServer server_;
    report::ReportUser user_;
    report::OpenReports reports_;
    report::Report report_;
    windows::ReportView view_;
};

double median(const std::function<void()>& work) {
    std::vector<double> times;
    for (int run = 0; run < 9; ++run) times.push_back(seconds(work));
    std::ranges::nth_element(times, times.begin() + times.size() / 2);
    return times[times.size() / 2];
}

}  // namespace

int main(int count, char** arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication program(count, arguments);
    const CubePath cube(count, arguments, "bench_reportgrid.mdc");
    if (!std::filesystem::exists(cube.path)) buildSalesCube(cube.path);

    tell("open", median([&] { Window window(cube.path); }));
    Window window(cube.path);
    const auto place = [](AxisId axis, QmdsId category) {
        return [=](grid::Editor& edit) { return edit.insert({axis, -1, 0}, {&category, 1}, grid::Insert::Replace); };
    };
    window.change(place(AxisId::Columns, AllDates));
    window.change(place(AxisId::Rows, AllProducts));
    // Each run asks for other figures, or they would be known already.
    unsigned next = 0;
    const auto choose = [](QmdsId category) { return [=](grid::Editor& edit) { return edit.choose(category); }; };
    tell("drill", median([&] { window.change(choose(FirstLine + ++next % lines)); }));
    tell("swap", median([&] {
             window.change([](grid::Editor& edit) { return edit.swapAxes(AxisId::Rows, AxisId::Columns); });
         }));
    tell("filter", median([&] { window.change(choose(FirstRegion + ++next % regions)); }));
}
