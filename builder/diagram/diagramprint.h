// A diagram on paper: dark on white, over as many pages as the user wants.
#pragma once

#include "builder/diagram/diagrampane.h"
#include "builder/diagram/layout/pages.h"
#include "desktop/printing/printjob.h"

namespace diagram {

class DiagramPrint : public desktop::PrintJob {
  public:
    // `choose` lets the user say how many pages there are. False: he has cancelled.
    using Choose = std::function<bool(Pages& pages)>;
    DiagramPrint(const DiagramPane& pane, std::string name, Choose choose);

    int layOut(QPainter& painter, const QRect& area) override;
    void paint(QPainter& painter, const QRect& area, int page) override;

  private:
    const DiagramPane& pane_;
    const Choose choose_;
    Painting painting_;
    std::int64_t scale_;
    Pages pages_;
};

}  // namespace diagram
