// Something on paper, page by page.
//
//     class MapPrint : public PrintJob {
//         int layOut(QPainter& painter, const QRect& area) override;    // how many pages it takes
//         void paint(QPainter& painter, const QRect& area, int page) override;
//     };
//     MapPrint(map).run(this);
//
// Measures come from fonts, which have their sizes on every printer.
#pragma once

#include <string>

class QPainter;
class QPrinter;
class QRect;
class QWidget;

namespace desktop {

class PrintJob {
  public:
    // As the printer's queue shows it.
    explicit PrintJob(std::string name) : name_(std::move(name)) {}
    virtual ~PrintJob() = default;

    // Asks for printer and pages. False: it was cancelled, or couldn't be printed, and the user knows why.
    bool run(QWidget* parent);
    // The same for a printer that was chosen already.
    bool print(QPrinter& printer, QWidget* parent = nullptr);

    // The paper with which the dialog begins.
    virtual void prepare(QPrinter& /*printer*/) {}
    // Called once, before the first page: how many there are. 0: no row fits on this paper.
    static constexpr int Cancelled = -1;  // the user was asked something, and wants to print no longer
    virtual int layOut(QPainter& painter, const QRect& area) = 0;
    virtual void paint(QPainter& painter, const QRect& area, int page) = 0;  // from 1

  private:
    bool printPages(QPrinter& printer, QWidget* parent);
    std::string name_;
};

}  // namespace desktop
