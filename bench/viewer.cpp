// How long a user waits for the lists of the dimension line and the viewer, compared with the bare call for what they
// show: 60,000 categories below one parent (more a cube doesn't take), and a million in groups of a thousand.
//
// The argument names the cube file of bench_reportgrid's long axes, which is built when it isn't there.
#include <QScrollBar>

#include "bench/longreport.h"
#include "client/page/actions/adddirector.h"
#include "client/page/page.h"
#include "client/windows/dimensions/flyoutlist.h"
#include "client/windows/viewer/trees.h"
#include "desktop/text.h"

namespace {

using namespace bench;
using windows::CategoryRows;

// All times come in seconds and are printed in milliseconds. The limit is 1.2 times the bare call
// plus the allowance: 50 ms and 0.016 allow 76 ms. It is only printed; the exit code doesn't
// depend on it.
void tellOpening(const char* what, double ours, double bare, double allowance) {
    std::printf("%s: %.2f ms, the bare call %.2f ms (at most %.2f)\n", what, 1e3 * ours, 1e3 * bare,
                1e3 * (1.2 * bare + allowance));
}

}  // namespace

int main(int count, char** arguments) {
    LongReport opened(count, arguments);
    report::Report& report = opened.report;
    page::PageHost host;
    page::Page page(report.grid(), host);
    actions::AddDirector director(report);
    const actions::Scene scene{report, page, &director};
    cube::Cube& cube = report.cube();

    // Forgetting first makes each run fetch the children again instead of finding them in memory.
    // The opened lists below are timed from the same state.
    const double bare = medianSeconds([&] {
        cube.forgetCategories();
        cube.children(AllWide);
    });
    const double flyout = medianSeconds([&] {
        cube.forgetCategories();
        windows::FlyoutList list(cube, windows::flyoutOf(cube.category(AllWide), {}), nullptr, Qt::ToolTip);
        // Grabbing renders the widget into a picture, so layout and painting count although no
        // event loop runs.
        list.grab();
    });
    tellOpening("a flyout", flyout, bare, 0.016);

    CategoryRows rows(scene);
    const double branch = medianSeconds([&] {
        cube.forgetCategories();
        // The rows outlive the tree of each run, so they have to forget along with the cube;
        // otherwise the later runs would open a branch that is known already.
        rows.forget();
        windows::CategoryTree tree(rows, scene, nullptr);
        tree.resize(300, 800);
        tree.show();
        tree.setOpen(CategoryRows::CubeRow, true);
        // The third row below the cube is the wide one, so this index depends on the order of the
        // dimensions in the file.
        const desktop::RowId wide = rows.children(CategoryRows::CubeRow)[2];
        tree.setOpen(wide, true);
        tree.grab();
        // Makes sure that the branch really opened; a tree that stayed closed would look fast.
        must(!tree.isOpen(wide), "an open branch");
    });
    tellOpening("an open branch", branch, bare, 0.1);

    // This tree stays open for the scrolling and for the search further down.
    rows.forget();
    windows::CategoryTree tree(rows, scene, nullptr);
    tree.resize(300, 800);
    tree.show();
    tree.setOpen(CategoryRows::CubeRow, true);
    tree.setOpen(rows.children(CategoryRows::CubeRow)[2], true);
    // Each run goes on from where the last one stopped, so it has to paint another page.
    const double page_ = medianSeconds([&] {
        tree.verticalScrollBar()->triggerAction(QAbstractSlider::SliderPageStepAdd);
        tree.grab();
    });
    std::printf("scrolling by a page: %.2f ms (at most 16)\n", 1e3 * page_);

    const cube::Categories wide = cube.children(AllWide);  // keeps its ids
    const std::span<const QmdsId> all = wide.ids();
    // The search below types this whole label and must arrive at the row that bears it.
    const QString last = desktop::qt(cube.category(all.back()).label());
    // The measure for the search: all names read again in one call.
    const double names = medianSeconds([&] {
        cube.forgetCategories();
        cube.read(all, {.texts = {cube::Text::LongName}});
    });
    QApplication::setKeyboardInputInterval(0);  // each search begins anew
    const double letters = medianSeconds([&] {
        cube.forgetCategories();
        // Back to the first row, so that every search has the whole list before it.
        tree.setCurrentIndex(tree.model()->index(0, 0));
        // The function is virtual, so a tree's own version still runs when it is called through
        // the base class.
        static_cast<QAbstractItemView&>(tree).keyboardSearch(last);
        must(tree.currentIndex().data().toString() != last, "the last row");
    });
    // 2e3 times the seconds is twice the time of the names in milliseconds.
    std::printf("letters that only the last row has: %.1f ms, all names %.1f ms (at most %.1f)\n", 1e3 * letters,
                1e3 * names, 2e3 * names);

    // One run for each group. The ids are copied, because the list of children lasts only for its
    // turn of the loop.
    std::vector<actions::AddDirector::Run> runs;
    for (const cube::Category group : cube.children(AllMany)) {
        const cube::Categories children = group.children();
        runs.emplace_back(children.ids().begin(), children.ids().end());
    }
    director.choose(std::move(runs));
    // Collects the answers of all buttons over all runs. If none was ever possible, the choice
    // didn't reach the actions, and the program ends with 1.
    bool isAnyPossible = false;
    const double states = medianSeconds([&] {
        for (const actions::Action& action : actions::addActions()) isAnyPossible |= action.state(scene).isEnabled;
    });
    std::printf("the state of every button with a million chosen: %.4f ms (at most 1)\n", 1e3 * states);
    return isAnyPossible ? 0 : 1;
}
