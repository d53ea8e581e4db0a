// A report window of 1,600 x 1,000 with a million categories on its rows: how long a user waits for them and for the
// next page, to the painted picture, and what memory each needs: in the report, which is the client's alone, and in the
// whole process, where the data server keeps what it has read of the cube.
//
// The argument names the cube file of bench_reportgrid's long axes, which is built when it isn't there.
#include <malloc.h>

#include <QScrollBar>

#include "bench/longreport.h"
#include "client/windows/report/reportview.h"

namespace {

using namespace bench;

double allocated() {
    const struct mallinfo2 all = mallinfo2();
    return static_cast<double>(all.uordblks + all.hblkhd);
}

}  // namespace

int main(int count, char** arguments) {
    LongReport opened(count, arguments);
    report::Report& report = opened.report;
    windows::ReportView view(report, {});
    view.resize(1600, 1000);
    view.show();
    const auto paint = [&] {
        QApplication::processEvents();
        view.grab();
    };
    const auto put = [&](grid::AxisId axis, std::span<const QmdsId> categories) {
        grid::Change change(report.grid(), grid::UndoText::InsertCategories);
        must(report.grid().edit().insert({axis, -1, 0}, categories, grid::Insert::After) != grid::Outcome::Done,
             "insert");
        change.done();
    };
    const QmdsId column = AllKinds;
    put(grid::AxisId::Columns, {&column, 1});
    paint();

    std::vector<QmdsId> all(manyCount);
    std::iota(all.begin(), all.end(), FirstMany);
    const double before = allocated();
    double own = 0;
    std::printf("a million rows: %.2f s\n", seconds([&] {
                    put(grid::AxisId::Rows, all);
                    own = allocated() - before;
                    paint();
                }));
    std::printf("memory for a category: %.0f bytes in the report (at most 200), %.0f in the process\n", own / manyCount,
                (allocated() - before) / manyCount);
    std::printf("scrolling by a page: %.2f ms (at most 16)\n",
                1e3 * medianSeconds([&] {
                    view.verticalScrollBar()->triggerAction(QAbstractSlider::SliderPageStepAdd);
                    paint();
                }));
}
