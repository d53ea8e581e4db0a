// A tree with a branch of a million rows: from opening it to the painted rows, for a page down, and what it takes in
// memory beside the source.
#include <cstdio>
#include <numeric>

#include <malloc.h>
#include <QScrollBar>

#include "bench/measure.h"
#include "desktop/application.h"
#include "desktop/lists/tree.h"

namespace {

// The children have the ids 1 to 1,000,000, so the branch takes the next one and can't be mistaken
// for one of them.
constexpr desktop::RowId Rows = 1'000'000, Branch = Rows + 1;

struct Source : desktop::RowSource {
    // The root has the branch as its one child, and the branch gets its million ids anew with each
    // call. The source keeps none of this, nor the texts it makes in look.
    std::vector<desktop::RowId> children(desktop::RowId parent) override {
        if (parent == desktop::Root) return {Branch};
        std::vector<desktop::RowId> rows(Rows);
        std::iota(rows.begin(), rows.end(), 1);
        return rows;
    }
    bool hasChildren(desktop::RowId row) override { return row == Branch; }
    desktop::Look look(desktop::RowId row, int) override {
        return {.text = "Category " + std::to_string(row), .icon = "category"};
    }
};

}  // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    desktop::Application application(argc, argv, "Bench");
    Source source;
    std::vector<double> times;
    double bytes = 0;
    for (int run = 0; run < 9; ++run) {
        desktop::Tree tree(source);
        tree.resize(400, 900);
        tree.show();
        // The first showing is finished before the clock starts, so that only opening the branch
        // and painting it are timed.
        QApplication::processEvents();
        // The C library counts large blocks that it maps directly apart from the rest of the heap.
        // Lists of a million entries may be such blocks, so both figures are added.
        const std::size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
        times.push_back(bench::seconds([&] {
            tree.setOpen(Branch, true);
            // repaint paints at once, where update would only ask for it and the time would leave
            // the painting out.
            tree.viewport()->repaint();
        }));
        bytes = static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd - before) / Rows;
        // Each run times a new tree, but paging and refreshing are measured only on the ninth,
        // with its branch open. The nine times are then sorted and the one at index 4 is the
        // median.
        if (run < 8) continue;
        const double page = bench::medianSeconds([&] {
            tree.verticalScrollBar()->triggerAction(QAbstractSlider::SliderPageStepAdd);
            tree.viewport()->repaint();
        });
        const double refresh = bench::medianSeconds([&] { tree.refresh(); });
        std::sort(times.begin(), times.end());
        std::printf(
            "open %.1f ms (at most 100), page %.2f ms (at most 16), refresh %.1f ms, %.0f bytes a row (at most 80)\n",
            1000 * times[times.size() / 2], 1000 * page, 1000 * refresh, bytes);
    }
}
