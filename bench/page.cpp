// How long a crosstab's picture takes, compared with drawing its texts alone, and how long a user waits for the next
// page of an axis of a million categories.
//
// The argument names the cube file of bench_reportgrid's long axes, which is built when it isn't there.
#include <random>

#include <QGuiApplication>
#include <QImage>
#include <QPainter>

#include "bench/longcube.h"
#include "client/page/page.h"
#include "desktop/palette.h"

namespace {

using namespace bench;
using grid::AxisId;

// Joins a grid and the page that shows it, and is the host of both: what the grid tells goes
// through tell to the page. report_ is declared before page_, since the page is made from it and
// must be destroyed first. After a scroll or a change of size, main calls layOut and then paint,
// both on the same image.
class Window : public page::PageHost, public grid::Host {
  public:
    explicit Window(cube::Cube& cube) : report_(cube, *this), page_(report_, *this) {
        report_.fillByDefault();
        grid::Change change(report_);
        const QmdsId rows = AllMany, columns = AllKinds;
        report_.edit().insert({AxisId::Columns, -1, 0}, {&columns, 1}, grid::Insert::Replace);
        report_.edit().insert({AxisId::Rows, -1, 0}, {&rows, 1}, grid::Insert::Replace);
        must(report_.edit().insert({AxisId::Rows, 0, 0}, {&rows, 1}, grid::Insert::InsideHere) != grid::Outcome::Done,
             "a million rows");
        change.done();
        page_.add("Crosstab");
    }
    void tell(grid::Hint hint, const grid::HintInfo& info) override { page_.hear(hint, info); }

    void layOut() {
        page::Surface surface(image_, page::Target::Screen, theme_, page::Scale::screen());
        page_.layOut(surface, {0, 0, image_.width(), image_.height()});
    }
    void paint() {
        page::Surface surface(image_, page::Target::Screen, theme_, page::Scale::screen());
        // The image is used again for each picture, so the ground covers the last one first.
        surface.fill({0, 0, image_.width(), image_.height()}, page::Tone::Ground);
        page_.draw(surface);
    }
    // One row in a million gets a height of its own.
    void sizeARow() {
        grid::Change change(report_, grid::UndoText::DragSize);
        const grid::MemberRef row{AxisId::Rows,
                                  report_.axis(AxisId::Rows).at(report_.axis(AxisId::Rows).count() / 2, 0)};
        // The height grows by one with each call, 41 the first time, so that no run repeats a size
        // that the row already has.
        report_.edit().setExtent({&row, 1}, ++height_);
        change.done();
    }
    void scrollTo(std::int64_t place) { page_.scrollTo(page::Direction::Down, place); }
    std::int64_t most() const { return page_.scrolling(page::Direction::Down).most; }

    // The figures of as many cells, and the headings of their rows, each by itself.
    void paintTextsAlone() {
        constexpr int rowHeight = 28, columnWidth = 103, padding = 8;
        QPainter painter(&image_);
        QFont font("Arial");
        font.setPixelSize(13);
        painter.setFont(font);
        // 1000 / 28 gives 35 full rows. Column 0 stands for the row's heading, and the text in row
        // 2, column 3 is "2003".
        for (int row = 0; row < image_.height() / rowHeight; ++row)
            for (unsigned column = 0; column <= kindCount + 1; ++column) {
                const QRect cell(static_cast<int>(column) * columnWidth, row * rowHeight, columnWidth - padding,
                                 rowHeight);
                painter.drawText(cell, Qt::AlignRight | Qt::AlignVCenter, QString::number(row * 1000 + column));
            }
    }

  private:
    QImage image_{1600, 1000, QImage::Format_RGB32};
    page::Theme theme_{desktop::lightColours()};
    grid::Grid report_;
    page::Page page_;
    int height_ = 40;
};

}  // namespace

int main(int count, char** arguments) {
    // Must come before the application is made, which reads it to choose its platform; the program
    // then runs without a screen.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication program(count, arguments);
    // Qt has taken its own arguments out of count and arguments by now, so the cube's name is
    // looked for among the rest.
    const CubePath large(count, arguments, "bench_reportgrid_long.mdc");
    const cube::DataServer server;
    if (!std::filesystem::exists(large.path)) buildLongCube(server.client(), large.path);
    cube::Cube cube(server, {.source = large.path});
    Window window(cube);
    window.layOut();

    const auto [all, texts] = medianSecondsOfBoth([&] { window.paint(); }, [&] { window.paintTextsAlone(); });
    printRatio("picture", all, "its texts alone", texts);
    std::mt19937 random(3);
    double slowest = 0;
    // Keeps the slowest of 20 jumps, with no warm-up, so rows met for the first time count in
    // full. The places run from 0 to most() - 1, which needs a most() above 0.
    for (int page = 0; page < 20; ++page)
        slowest = std::max(slowest, seconds([&] {
                               window.scrollTo(static_cast<std::int64_t>(random()) % window.most());
                               window.layOut();
                               window.paint();
                           }));
    std::printf("the next page of a million rows: %.2f ms at most\n", 1e3 * slowest);
    // Six rounds in all, one to warm up and five measured. Each sizes the row anew, so the layout
    // is made for a changed axis every time.
    const double sized = medianSeconds(
        [&] {
            window.sizeARow();
            window.layOut();
            window.paint();
        },
        5);
    std::printf("after one of them was sized: %.2f ms\n", 1e3 * sized);
}
