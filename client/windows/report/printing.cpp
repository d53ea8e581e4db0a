/*
 * Prints a report and lets the user set up its page. A print job first hands the report's paper
 * and margins to the printer, then lays the page out for the area it is given, and finally draws
 * one sheet at a time. Meanwhile the page on the screen borrows the printer's paper, which is
 * given back when the job ends. Page setup changes the stored layout as a step that can be undone.
 */
#include "client/windows/report/printing.h"

#include <QApplication>
#include <QPageLayout>
#include <QPageSize>
#include <QPainter>
#include <QPrinter>

#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/windows/dialogs/confirm.h"
#include "client/windows/report/pagesetup.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/printing/printjob.h"
#include "platform/settings/settings.h"

namespace windows {
namespace {

using actions::Scene;

constexpr double UnitsPerInch = 100;  // of places on paper

class ReportPrint : public desktop::PrintJob {
  public:
    explicit ReportPrint(const Scene& scene)
        : PrintJob(scene.report.title()), scene_(scene), paperBefore_(scene.page.paper()) {}
    // Laying out has put the printer's paper into the page that the window shows, so the earlier
    // one must return, even after cancelling.
    ~ReportPrint() override { scene_.page.setPaper(paperBefore_); }

  protected:
    // The report's own paper and margins, which the user may change. One that nobody chose is the printer's.
    void prepare(QPrinter& printer) override {
        const report::PageLayout& layout = scene_.report.pageLayout();
        // There are 72 points to an inch, so 254 tenths of a millimetre, one inch, become 72
        // points.
        const auto points = [](float tenths) { return tenths / report::TenthsInAnInch * 72; };
        if (layout.paper.type != report::Paper().type) {
            const QSizeF size(points(layout.paper.width), points(layout.paper.length));
            printer.setPageSize(QPageSize(size, QPageSize::Point));
        }
        // An upright report leaves the orientation of the printer as it is.
        if (layout.paper.orientation == report::Paper::Landscape) printer.setPageOrientation(QPageLayout::Landscape);
        const report::Margins& margins = layout.margins;
        printer.setPageMargins(
            {points(margins.left), points(margins.top), points(margins.right), points(margins.bottom)},
            QPageLayout::Point);
    }

    int layOut(QPainter& painter, const QRect& area) override {
        // Device pixels for each hundredth of an inch. At 600 dpi this is 6, so an area 4800
        // pixels wide becomes 800 units, or 8 inches.
        const double unit = painter.device()->logicalDpiX() / UnitsPerInch;
        const page::Size size{static_cast<int>(area.width() / unit), static_cast<int>(area.height() / unit)};
        // Must precede the call of sheets(), which divides the report by this paper.
        scene_.page.setPaper({size, {0, 0, size.width, size.height}});
        sheets_ = scene_.page.sheets(surface(painter));
        const int count = static_cast<int>(sheets_.size());
        const auto* printer = dynamic_cast<const QPrinter*>(painter.device());
        // Qt gives 0 when no range of pages was set. Who chose a range is not asked about the
        // number of pages.
        const bool areChosen = printer != nullptr && printer->fromPage() > 0;
        return areChosen || mayPrint(count) ? count : Cancelled;
    }
    void paint(QPainter& painter, const QRect&, int page) override {
        page::Surface paper = surface(painter);
        // Pages count from 1 and sheets from 0, so page 1 is sheet 0. The sheets come from layOut,
        // which must have run before.
        scene_.page.draw(paper, sheets_[static_cast<std::size_t>(page) - 1]);
    }

  private:
    static page::Surface surface(QPainter& painter) {
        return {painter, page::Target::Printer, page::Theme::paper(), page::Scale::paper()};
    }
    // Rows are added easily, and paper is gone for good.
    static bool mayPrint(int pages) {
        constexpr int FewPages = 10;
        const std::int64_t most = platform::IniFile("quellmark.ini").number("Settings", "PrintThreshold", FewPages);
        // Without a setting, 10 pages print at once and 11 bring up the question.
        return pages <= most ||
               confirm("The report takes " + std::to_string(pages) + " pages.", "Do you want to print all of them?");
    }

    Scene scene_;
    page::Paper paperBefore_;
    std::vector<page::Page::Sheet> sheets_;
};

void print(const Scene& scene) {
    // The temporary lives until run returns, and its end restores the paper.
    ReportPrint(scene).run(QApplication::activeWindow());
}

void setUpPage(const Scene& scene) {
    PageSetupDialog dialog(scene.report.pageLayout(), support::Region::user(), QApplication::activeWindow());
    // Giving up or changing nothing leaves no step to undo.
    if (!dialog.run() || dialog.layout() == scene.report.pageLayout()) return;
    grid::Change change(scene.report.grid(), {support::TextId::UndoFormat, support::TextId::RedoFormat});
    // Stands between the opening of the change and its done(), so that it belongs to this step.
    scene.report.pageLayout() = dialog.layout();
    change.done();
    scene.page.layOutAgain();
}

actions::ActionState canPrint(const Scene& scene) {
    // A report without rows or without columns has no cell to print.
    return actions::axis(scene, grid::AxisId::Rows).count() > 0 &&
           actions::axis(scene, grid::AxisId::Columns).count() > 0;
}

constexpr actions::Action printActions[] = {{SetUpPage, setUpPage, actions::always}, {PrintReport, print, canPrint}};
constexpr desktop::Command printCommands[] = {
    {SetUpPage, "Page Se&tup...", "Changes the paper and margins of the report.\nPage Setup"},
    {PrintReport, "&Print...", "Prints the active report, or saves it as a PDF file.\nPrint", "Ctrl+P",
     "document-print"},
};

}  // namespace

void addPrinting(Registry& registry) {
    registry.add(printActions, printCommands);
}

}  // namespace windows
