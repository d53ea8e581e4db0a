/*
 * Prints a diagram into images, once on a single page across and then on several, and compares the
 * joined pages pixel by pixel. For each print, layOut() comes first and settles the pages, then
 * paint() draws them one by one.
 */
#include "builder/diagram/diagramprint.h"

#include <gmock/gmock.h>
#include <QImage>
#include <QPainter>

#include "builder/modelaccess/testhost/testmodel.h"
#include "desktop/testing/testing.h"

namespace diagram {
namespace {

struct Printed {
    QImage all;
    int pages = 0;
};

// All pages side by side, in the size that the diagram has on the screen.
Printed printed(const DiagramPane& pane, int across) {
    Pages chosen;
    // Stands for the person who chooses the pages. The copy in chosen is what the sizes below are
    // worked out from.
    DiagramPrint job(pane, "Test", [&](Pages& pages) {
        pages.setAcross(across);
        chosen = pages;
        return true;
    });
    QImage paper(600, 400, QImage::Format_RGB32);
    QPainter device(&paper);
    const int count = job.layOut(device, paper.rect());
    // Units of the layout for one pixel of the screen. If a line of 20 pixels were 200 units high,
    // this would be 10, and a page 6000 units wide would become 600 pixels.
    const std::int64_t unit = 2 * HalfHeight / pane.painting().lineHeight();
    const Area first = chosen.page(1);
    const QSize size(static_cast<int>(first.width() / unit), static_cast<int>(first.height() / unit));
    QImage all(size.width() * chosen.across(), size.height() * chosen.down(), QImage::Format_RGB32);
    all.fill(Qt::white);
    for (int page = 1; page <= count; ++page) {
        QImage one(size, QImage::Format_RGB32);
        one.fill(Qt::white);
        QPainter painter(&one);
        job.paint(painter, one.rect(), page);
        painter.end();
        // Pages are numbered down each column first. With two down, page 3 gives 2 / 2 = 1 and 2 %
        // 2 = 0: second column, top row.
        const QPoint place((page - 1) / chosen.down() * size.width(), (page - 1) % chosen.down() * size.height());
        QPainter(&all).drawImage(place, one);
    }
    return {all, count};
}

// The greatest one of any pixel. Smoothed lines differ a little with the place where their page cuts them.
int difference(const QImage& one, const QImage& other) {
    // The second image must be at least as large as the first.
    int greatest = 0;
    for (int y = 0; y < one.height(); ++y)
        for (int x = 0; x < one.width(); ++x)
            greatest = std::max(greatest, std::abs(qGray(one.pixel(x, y)) - qGray(other.pixel(x, y))));
    return greatest;
}

TEST(Print, PagesSideBySideAreTheWholeDiagram) {
    const TestModel model;
    const LwDimension products = model.model.dimensions().find("Products");
    DiagramPane pane;
    pane.open(products.root());
    pane.unfoldTo(pane.layout().pathTo(products.root()), 4);
    desktop::test::open(pane, 500, 300);
    const Printed whole = printed(pane, 1);
    EXPECT_EQ(whole.pages, 1);
    for (const int across : {2, 3}) {
        const Printed parts = printed(pane, across);
        // More pages than columns means more than one row, so cuts in both directions are covered.
        EXPECT_GT(parts.pages, across);
        // The joined images can differ in size, so only the part they share is compared.
        const QRect both = whole.all.rect().intersected(parts.all.rect());
        EXPECT_LT(difference(whole.all.copy(both), parts.all.copy(both)), 100) << across;
    }
    if (const char* folder = std::getenv("MIRVANE_PICTURES"))
        whole.all.save(QString::fromUtf8(folder) + "/printed.png");
}

}  // namespace
}  // namespace diagram
