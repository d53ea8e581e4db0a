/*
 * Prints a pane's diagram: layOut() cuts it into pages and lets choose_ settle how many, then
 * paint() draws one of them. Both share pages_ and scale_, so layOut() has to run first. The pane
 * is held by reference and must outlive the job.
 */
#include "builder/diagram/diagramprint.h"

#include <algorithm>

#include <QPainter>

namespace diagram {

DiagramPrint::DiagramPrint(const DiagramPane& pane, std::string name, Choose choose)
    : PrintJob(std::move(name)), pane_(pane), choose_(std::move(choose)) {
    Look look = Look::onPaper(pane);
    // In pixels a font has the same size on every printer, as the boxes have.
    look.font.setPixelSize(QFontInfo(look.font).pixelSize());
    painting_.setLook(look);
    // Makes a box as high as one line of text: 160 units over a line of 16 pixels give 10 units
    // per pixel. At least 1, since paint() divides by it.
    scale_ = std::max<std::int64_t>(2 * HalfHeight / painting_.lineHeight(), 1);
}

int DiagramPrint::layOut(QPainter&, const QRect& area) {
    pages_ = Pages(pane_.layout(), scale_, {area.width(), area.height()});
    return choose_(pages_) ? pages_.count() : Cancelled;
}

void DiagramPrint::paint(QPainter& painter, const QRect& area, int page) {
    const Area shown = pages_.page(page);
    const Viewport viewport{.extents = shown,
                            .size = {shown.width() / scale_, shown.height() / scale_},
                            .origin = {shown.left, shown.top},
                            .scale = {scale_, scale_}};
    const double factor = std::min(area.width() / double(viewport.size.x), area.height() / double(viewport.size.y));
    painter.scale(factor, factor);
    painter.setClipRect(0, 0, static_cast<int>(viewport.size.x), static_cast<int>(viewport.size.y));
    const DiagramLayout& layout = pane_.layout();
    painting_.paint(painter, layout.picture(shown, 1, DiagramLayout::Lines::All), viewport);
    for (Box head : layout.heads()) {
        head.centre.y = Pages::HeadsAt;
        if (head.area().meets(shown)) painting_.paintBox(painter, head, viewport, false);
    }
}

}  // namespace diagram
