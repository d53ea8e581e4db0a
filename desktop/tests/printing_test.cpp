// Lists and trees on paper: every row is on some page, whole.
#include <gtest/gtest.h>
#include <QFile>
#include <QHeaderView>
#include <QPaintEngine>
#include <QPainter>
#include <QPrinter>
#include <QRegularExpression>

#include "desktop/icons/icon.h"
#include "desktop/icons/theme.h"
#include "desktop/lists/datagrid.h"
#include "desktop/lists/tree.h"
#include "desktop/printing/printjob.h"
#include "desktop/printing/printlists.h"
#include "desktop/testing/testing.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace desktop {
namespace {

// Paper that notes what is written on it, and where.
class Paper : public QPaintDevice, QPaintEngine {
  public:
    // Without the feature for paths, QPainter breaks shapes down into simpler calls such as
    // drawPolygon(), which is overridden below; drawPath() is not.
    Paper() : QPaintEngine(PaintEngineFeatures(AllFeatures) & ~PaintEngineFeatures(PainterPaths)) {}
    // Device and engine are one object, but Qt asks for the engine through a const method, hence
    // the cast.
    QPaintEngine* paintEngine() const override { return const_cast<Paper*>(this); }
    int metric(PaintDeviceMetric metric) const override {
        switch (metric) {
            case PdmWidth:
                return Area.width();
            case PdmHeight:
                return Area.height();
            case PdmDevicePixelRatio:
                return 1;
            case PdmDevicePixelRatioScaled:
                // Qt expects this ratio multiplied by its own fixed factor. For a ratio of 1 that
                // is the factor itself, and it has to agree with the answer above.
                return static_cast<int>(devicePixelRatioFScale());
            default:
                // Whatever else is asked gets 300, above all the dots per inch, from which the
                // sizes of fonts follow.
                return 300;
        }
    }
    void drawTextItem(const QPointF& place, const QTextItem& item) override {
        const double height = item.ascent() + item.descent();
        // The place is the start of the base line, so the text reaches from there up by its ascent
        // and down by its descent. All of that must lie on the paper, or the row is cut.
        EXPECT_TRUE(QRectF(Area).contains(QRectF(place.x(), place.y() - item.ascent(), item.width(), height)))
            << utf8(item.text());
        texts.append(item.text());
    }
    // QPainter gives up on a device whose engine returns false here.
    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    void updateState(const QPaintEngineState&) override {}
    void drawPixmap(const QRectF&, const QPixmap&, const QRectF&) override {}
    void drawPolygon(const QPointF*, int, PolygonDrawMode) override {}
    Type type() const override { return User; }

    static constexpr QRect Area{0, 0, 1200, 900};
    QStringList texts;
};

// Lays out first, because only that tells how many pages there are, then paints them in order,
// counting from 1. The texts come back in the order they were written. The painter is declared
// after the paper and so ends before it.
QStringList printed(PrintJob& job, int* pages = nullptr) {
    Paper paper;
    QPainter painter(&paper);
    const int count = job.layOut(painter, Paper::Area);
    for (int page = 1; page <= count; ++page) job.paint(painter, Paper::Area, page);
    if (pages) *pages = count;
    return paper.texts;
}

RecordTable manyRows(int count) {
    RecordTable table;
    table.addColumn({.id = 1, .name = "Number"});
    table.addColumn({.id = 2, .name = "Text"});
    for (int row = 0; row < count; ++row) {
        table.addRow();
        table.set(row, 1, row);
        table.set(row, 2, "text" + std::to_string(row));
    }
    return table;
}

TEST(Printing, HasEachRowOfATableOnce) {
    // 900 dots at 300 to the inch are only three inches, so 200 rows need several pages, while a
    // single row needs just one.
    for (const int count : {1, 37, 200}) {
        const RecordTable table = manyRows(count);
        DataGrid grid;
        grid.setRows(&table);
        const auto job = tableJob(*grid.horizontalHeader(), {.title = "Partitions", .footer = "confidential"});
        int pages = 0;
        const QStringList texts = printed(*job, &pages);
        // count() compares whole strings, so "text1" isn't found again in "text12". A row lost at
        // the end of a page gives 0, one repeated on the next page 2.
        for (int row = 0; row < count; ++row) EXPECT_EQ(texts.count("text" + QString::number(row)), 1) << row;
        // The heading and the footer must be on each page once, so their number is that of the
        // pages.
        EXPECT_EQ(texts.count("Number"), pages);
        EXPECT_EQ(texts.count("confidential"), pages);
    }
}

TEST(Printing, HasEachOpenRowOfATreeOnce) {
    struct Rows : RowSource {
        std::vector<RowId> children(RowId parent) override {
            std::vector<RowId> rows;
            // Ids are built from the parent's: the top rows are 1 to 20, and row 3 has 301 to 320
            // below it. Ids from 100 on have nothing below them, which ends the tree at two
            // levels.
            for (RowId i = 1; i <= 20 && parent < 100; ++i) rows.push_back(parent * 100 + i);
            return rows;
        }
        bool hasChildren(RowId row) override { return row < 100; }
        Look look(RowId row, int) override { return {.text = "r" + std::to_string(row)}; }
    } rows;
    Tree tree(rows);
    tree.setOpen(3, true);
    tree.setOpen(20, true);
    const auto job = treeJob(tree, {.title = "Sources"});
    // The pattern keeps the rows and drops the title. 20 top rows and twice 20 in the open
    // branches make 60. The first three are followed by r301, and since row 20 is the last at the
    // top, r2020 ends the list.
    const QStringList texts = printed(*job).filter(QRegularExpression("^r[0-9]+$"));
    EXPECT_EQ(texts.size(), 60);
    EXPECT_EQ(texts[3], "r301");
    EXPECT_EQ(texts.back(), "r2020");
}

TEST(Printing, WritesPagesAsPdfOrSaysWhyNot) {
    const RecordTable table = manyRows(300);
    DataGrid grid;
    grid.setRows(&table);
    const QString file = qt(platform::temporaryFolder() + "/printed.pdf");
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFormat(QPrinter::PdfFormat);
    printer.setOutputFileName(file);
    const auto job = tableJob(*grid.horizontalHeader(), {.title = "Partitions"});
    EXPECT_TRUE(job->print(printer));
    const auto pages = [&] {
        QFile pdf(file);
        EXPECT_TRUE(pdf.open(QFile::ReadOnly));
        // The line break in the pattern matters: without it, the "/Type /Pages" of the page tree
        // would be counted too.
        return pdf.readAll().count("/Type /Page\n");
    };
    EXPECT_GT(pages(), 3);

    // The job writes under the name with ".part" first, and this link sends that to a device on
    // which every write fails for lack of room. A link can't be made over an existing name, so
    // this also shows that the first print left nothing there.
    ASSERT_TRUE(QFile::link("/dev/full", file + ".part"));  // a disk without room
    // Laid ready beforehand, as print() returns only after its message has been answered.
    test::answer("OK");
    EXPECT_FALSE(job->print(printer));
    EXPECT_GT(pages(), 3);

    // Columns without width leave nothing to print. The job is made anew afterwards, and it must
    // refuse before it touches the finished file.
    for (int column = 0; column < 2; ++column) grid.setColumnWidth(column, 0);
    test::answer("OK");
    EXPECT_FALSE(tableJob(*grid.horizontalHeader(), {.title = "Partitions"})->print(printer));
    EXPECT_GT(pages(), 3);  // what was there stays
    QFile::remove(file);
}

// Those of a dark desktop can't be seen on paper.
TEST(Printing, HasIconsForLightGrounds) {
    // Draws the icon anew at each call, so it shows the set of icons chosen at that moment.
    const auto image = [] { return icon("dimension").pixmap(16).toImage(); };
    // A job of one page that prints nothing and only keeps what the icon looked like while it was
    // being painted.
    struct IconJob : PrintJob {
        using PrintJob::PrintJob;
        int layOut(QPainter&, const QRect&) override { return 1; }
        void paint(QPainter&, const QRect&, int) override { painted = icon("dimension").pixmap(16).toImage(); }
        QImage painted;
    } job("icons");
    const QString file = qt(platform::temporaryFolder() + "/icons.pdf");
    QPrinter printer;
    printer.setOutputFormat(QPrinter::PdfFormat);
    printer.setOutputFileName(file);
    chooseIcons(lightColours());
    const QImage light = image();
    chooseIcons(darkColours());
    const QImage dark = image();
    // Printed while the dark icons are chosen. The job has to change to the light ones for
    // painting and back again afterwards, which the checks on painted and image() show.
    EXPECT_TRUE(job.print(printer));
    // Were both sets alike, the checks that follow would prove nothing.
    EXPECT_NE(dark, light);
    EXPECT_EQ(job.painted, light);
    EXPECT_EQ(image(), dark);
    // The choice of icons holds for the whole program, so it is put back for the tests that come
    // after.
    chooseIcons(lightColours());
    QFile::remove(file);
}

}  // namespace
}  // namespace desktop
