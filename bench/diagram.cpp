// A dimension of a million categories in a window of 1,600 x 1,000 pixels, once all below one parent, once 1,000 below
// each of 1,000. From the event to the painted picture scrolling and zooming may take 16 ms, folding one category 50
// ms; unfolding the million twice as long as one walk over their rows.
#include <malloc.h>

#include <cstdlib>
#include <fstream>

#include <QScrollBar>

#include "bench/measure.h"
#include "builder/diagram/diagrampane.h"
#include "builder/document/document.h"
#include "desktop/application.h"
#include "platform/tests/settingsfolder.h"

namespace {

using namespace modelaccess;

// Writes the two files that a document opens: many.mdl, whose levels Group and Code take their
// members from columns 0 and 1, and many.csv with a row for each code. Two groups of three give
// G0,C0-0 up to G1,C1-2, so that no code occurs twice in the dimension.
void writeModel(const platform::SettingsFolder& folder, int groups, int members) {
    std::ofstream(folder.file("many.mdl"))
        << "Name \"Many\" CharacterSet \"nlsCSUnicode\"\n"
           "DataSource \"Rows\" SourceType FlatFile_ColNames Source \"many.csv\"\n"
           "  OrgName \"Group\" Origin Source Offset 0\n  OrgName \"Code\" Origin Source Offset 1\n"
           "Dimension \"Codes\"\nCategories Root \"Codes\"\n  Levels \"Group\" Association \"Group\"\n"
           "  Levels \"Code\" Association \"Code\"\n";
    std::ofstream rows(folder.file("many.csv"));
    rows << "Group,Code\n";
    for (int group = 0; group < groups; ++group)
        for (int member = 0; member < members; ++member) rows << "G" << group << ",C" << group << "-" << member << "\n";
}

// Gives a message its standard answer, so that no run waits for a person.
struct Host : LwHost {
    Answer show(const Message& message) override { return message.standard; }
};

// The measurements build on each other: the pane is unfolded once, then scrolled, zoomed out,
// fitted and at last folded, each from the state that the one before left.
class Bench {
  public:
    void run(const LwDimension& dimension) {
        const double walk = bench::medianSeconds(
            [&] {
                std::size_t letters = 0;
                for (const CategoryRow& row : dimension.walk()) letters += row.name().size();
                // Using the sum keeps the compiler from leaving out the walk.
                if (letters == 0) std::abort();
            },
            3);
        pane_.resize(1600, 1000);
        pane_.show();
        QCoreApplication::processEvents();
        path_ = {diagram::BoxKind::Category, {dimension.root().id(), dimension.primaryDrillDown().id()}};
        // Read after the pane is shown, so that the memory of its first showing is not counted for
        // the categories.
        const std::size_t before = mallinfo2().uordblks;
        // Opening unfolds the first levels, so that it belongs to the time.
        const double unfold = bench::seconds([&] {
            pane_.open(dimension.root());
            pane_.unfoldTo(path_, 1);
            paint();
        });
        bench::printRatio("opened and all unfolded", unfold, "a walk over all rows", walk);
        std::printf("memory for each category: %.2f bytes\n", static_cast<double>(mallinfo2().uordblks - before) / 1e6);

        QScrollBar& bar = *pane_.verticalScrollBar();
        tell("a row", [&] { bar.triggerAction(QAbstractSlider::SliderSingleStepAdd); });
        tell("a page", [&] { bar.triggerAction(QAbstractSlider::SliderPageStepAdd); });
        int place = 1;
        tell("any place", [&] { bar.setValue((place = place * 7919 % 1'000'003) * 20 % bar.maximum()); });
        double slowest = 0;
        // zoomOut changes the picture, so it is timed once in a step, while the paint can be
        // repeated for a median. Only the slowest of the twenty sums is told.
        for (int step = 0; step < 20; ++step)
            slowest =
                std::max(slowest, bench::medianSeconds([&] { paint(); }, 5) + bench::seconds([&] { pane_.zoomOut(); }));
        std::printf("slowest zoom step: %.2f ms\n", 1000 * slowest);
        pane_.fit();
        tell("all in the window", [&] {});
        diagram::BoxName one = pane_.layout().firstChild(path_);
        // path_ has two ids, so a name with three stands for a box straight below it. The loop
        // goes up to 500 boxes sideways and ends sooner at a name of another length.
        for (int i = 0; i < 500 && one.path.size() == 3; ++i) one = pane_.layout().beside(one, 1);
        bool folded = false;
        // The flag turns before each call, so that the runs fold and unfold by turns.
        tell("folding one", [&] { pane_.setFolded(one, folded = !folded); });
    }

  private:
    // repaint() paints before it returns, where update() would only ask for it and leave the
    // painting out of the measured time.
    void paint() { pane_.viewport()->repaint(); }
    template <class Event>
    void tell(const char* name, Event event) {
        const double time = bench::medianSeconds([&] {
            event();
            paint();
        });
        std::printf("%s: %.2f ms\n", name, 1000 * time);
    }
    diagram::DiagramPane pane_;
    diagram::BoxName path_;
};

}  // namespace

int main(int count, char** arguments) {
    // Qt chooses its platform when the application is constructed, so this must come first.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    desktop::Application application(count, arguments, "Loomwright");
    const int side = count > 1 ? std::atoi(arguments[1]) : 1000;
    // A side of 1,000 gives 1 x 1,000,000 and 1,000 x 1,000.
    for (const auto& [groups, members] : {std::pair(1, side * side), std::pair(side, side)}) {
        std::printf("---- %d x %d categories\n", groups, members);
        const platform::SettingsFolder folder;
        writeModel(folder, groups, members);
        Host host;
        document::Document document(host);
        document.open(folder.file("many.mdl"));
        document.generateCategories();
        const LwDimension dimension = document.model().dimensions()[0];
        Bench().run(dimension);
    }
    return 0;
}
