/*
 * Takes a print job from the dialog to paper or a file. run lets the user choose, print sees to
 * the file, and printPages paints, calling layOut once for the number of pages and then paint for
 * each page wanted.
 */
#include "desktop/printing/printjob.h"

#include <algorithm>
#include <filesystem>
#include <optional>

#include <QFile>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>

#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/guard.h"
#include "desktop/icons/theme.h"
#include "desktop/text.h"
#include "desktop/texts.h"

namespace desktop {
namespace {

constexpr int LongJob = 10;  // pages; longer ones show how far they are
constexpr QMarginsF Margins{10, 10, 10, 10};

Question notPrinted(const std::string& name) {
    return {.text = utf8(shown(Text::NotPrinted, {qt(name)})), .help = utf8(shown(Text::NotPrintedHelp))};
}

// Qt doesn't say when a disk is full. What was cut lacks the mark at its end.
bool isWhole(const QString& path) {
    constexpr qint64 tail = 16;
    // Reads at most the last 16 bytes, from the start if the file is shorter, and trims a line end
    // behind the mark. Pipes and the like can't be read from the end and count as cut.
    QFile file(path);
    return file.open(QIODevice::ReadOnly) && !file.isSequential() &&
           file.seek(std::max<qint64>(file.size() - tail, 0)) && file.read(tail).trimmed().endsWith("%%EOF");
}

// Paper is light, whatever the desktop is.
struct IconsForPaper {
    IconsForPaper() { chooseIcons(lightColours()); }
    ~IconsForPaper() { QIcon::setThemeName(before); }
    // Set before the constructor's body runs, so it still has the theme from before chooseIcons.
    const QString before = QIcon::themeName();
};

}  // namespace

bool PrintJob::run(QWidget* parent) {
    QPrinter printer(QPrinter::HighResolution);
    printer.setPageMargins(Margins, QPageLayout::Millimeter);
    prepare(printer);
    QPrintDialog dialog(&printer, parent);
    dialog.setObjectName("print");
    dialog.setOption(QAbstractPrintDialog::PrintPageRange);
    return dialog.exec() == QDialog::Accepted && print(printer, parent);
}

// A file takes the place of an old one only when it is whole.
bool PrintJob::print(QPrinter& printer, QWidget* parent) {
    // For a.pdf the pages go to a.pdf.part in the same folder, so that a rename can put it in
    // place. When the job fails or is cancelled the part is removed and an old a.pdf stays.
    const QString file = printer.outputFileName(), part = file + QStringLiteral(".part");
    if (!file.isEmpty()) printer.setOutputFileName(part);
    bool printed = false;
    guarded([&] { printed = printPages(printer, parent); });
    if (file.isEmpty()) return printed;
    printer.setOutputFileName(file);
    std::error_code failure;
    const bool isDone =
        printed && isWhole(part) && (std::filesystem::rename(utf8(part), utf8(file), failure), !failure);
    if (!isDone) QFile::remove(part);
    if (printed && !isDone) ask(notPrinted(name_), parent);
    return isDone;
}

bool PrintJob::printPages(QPrinter& printer, QWidget* parent) {
    printer.setDocName(qt(name_));
    QPainter painter;
    if (!painter.begin(&printer)) {
        ask(notPrinted(name_), parent);
        return false;
    }
    const QRect area(QPoint(), printer.pageLayout().paintRectPixels(printer.resolution()).size());
    const int pages = layOut(painter, area);
    if (pages <= 0) {
        printer.abort();
        if (pages == Cancelled) return false;
        ask({.text = utf8(shown(Text::NoRoom, {qt(name_)})), .help = utf8(shown(Text::NoRoomHelp))}, parent);
        return false;
    }
    // Both are 0 when no range was chosen. Of 5 pages, 0 to 0 gives 1 to 5, and 3 to 9 gives 3 to
    // 5.
    const int first = std::clamp(printer.fromPage(), 1, pages);
    const int last = printer.toPage() ? std::clamp(printer.toPage(), first, pages) : pages;
    std::optional<Busy> busy;
    if (last - first > LongJob) busy.emplace(utf8(shown(Text::Printing, {qt(name_)})), Busy::Stop::Button, parent);
    const bool backwards = printer.pageOrder() == QPrinter::LastPageFirst;
    for (int i = 0; i <= last - first; ++i) {
        if (busy) busy->progress(i, last - first + 1);
        // The painter has begun the first page already, so only later ones need newPage.
        if ((busy && !busy->step()) || (i > 0 && !printer.newPage())) {
            printer.abort();
            return false;
        }
        // Lives for one page, so the desktop's own icons are back before `busy` is asked again.
        // save and restore keep fonts and pens of one page from the next.
        const IconsForPaper light;
        painter.save();
        paint(painter, area, backwards ? last - i : first + i);
        painter.restore();
    }
    return painter.end();
}

}  // namespace desktop
