// The data source viewer, used as a person would use it.
#include <fstream>

#include <QApplication>
#include <QClipboard>
#include <QElapsedTimer>
#include <QLabel>
#include <QPlainTextEdit>

#include "builder/windows/tests/drags.h"
#include "desktop/lists/datagrid.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// Opens the shop with its data source viewer. Rows come only after a rest, so a test selects a
// source and then calls await() before it looks at them.
struct Viewer : Drags {
    Viewer() {
        EXPECT_TRUE(openShop());
        test::choose(SourceViewer);
        test::settle();
    }
    LwDataSource source(const char* name) { return model().sources().find(name); }
    DataGrid& grid() { return test::find<DataGrid>("preview"); }
    // Until the rows are there, or the reason why not.
    void await() {
        QElapsedTimer since;
        since.start();
        // The timer and the reading need the event loop, so it is run here. After five seconds the
        // waiting ends, and the checks that follow fail instead of the test hanging.
        while (message() == "Loading..." && since.elapsed() < 5000)
            QApplication::processEvents(QEventLoop::AllEvents, 20);
    }
    std::string message() {
        for (const QLabel* label : grid().findChildren<QLabel*>())
            if (label->isVisible()) return utf8(label->text());
        // A grid without a visible label has no message, which ends await(), too.
        return {};
    }
};

TEST(SourcePreview, ShowsTheFirstRowsOnceTheSelectionRests) {
    Viewer shop;
    shop.select(SourcesView, shop.source("Products"));
    // The second selection comes before the first has rested, so the wait starts anew and no rows
    // are there yet.
    shop.select(SourcesView, shop.source("Sales"));
    EXPECT_EQ(shop.message(), "Loading...");
    EXPECT_EQ(shop.grid().rows(), nullptr);
    shop.await();
    ASSERT_TRUE(shop.grid().rows());
    EXPECT_EQ(shop.grid().rows()->rowCount(), 100);
    EXPECT_EQ(shop.grid().rows()->text(0, 1), "Cartridges");
    test::checkWindow(shop.window);

    // A column is selected on both sides, and can be dragged from here.
    const LwColumn country = shop.source("Sales").columns().find("Country");
    shop.select(SourcesView, country);
    // Places count from 0: in Date, Product, Country, Store, Country is 2 and Store is 3.
    EXPECT_EQ(shop.grid().selection(), GridSelection::column(2));
    shop.grid().select(GridSelection::column(3));
    EXPECT_EQ(shop.window.showView(SourcesView)->selectedObject().name(), "Store");
    shop.grid().setFocus();
    test::choose(Copy);
    // A copied column begins with its heading. "Store", the line break and "Hamburg" are 5 + 2 + 7
    // = 14 characters.
    EXPECT_EQ(utf8(QApplication::clipboard()->text()).substr(0, 14), "Store\r\nHamburg");
}

TEST(SourcePreview, ReadsAgainWhatChangedWhileItWasHidden) {
    Viewer shop;
    shop.select(SourcesView, shop.source("Products"));
    shop.await();
    // Choosing the command again hides the viewer, so the change below reaches a hidden page,
    // which only forgets its rows.
    test::choose(SourceViewer);
    std::ofstream(shop.file("one.csv")) << "Line,Product,Description\nNotebooks,Lined notebook,Notebook\n";
    Edit<LwDataSource> products(shop.source("Products"));
    products->path = shop.file("one.csv");
    // The answer must be ready before update(), which asks the question.
    test::answer("No");  // to the same path for all sources
    products.update();
    test::choose(SourceViewer);
    shop.await();
    ASSERT_TRUE(shop.grid().rows());
    // One line stands below the headings in the new file, so 1 shows that it was read.
    EXPECT_EQ(shop.grid().rows()->rowCount(), 1);
}

TEST(SourcePreview, SaysWhyThereAreNoRows) {
    Viewer shop;
    std::filesystem::remove(shop.file("products.csv"));
    // Headings without data are no failure: the grid has six columns and no rows.
    std::ofstream(shop.file("sales.csv")) << "Date,Product,Country,Store,Quantity,Revenue\n";
    shop.select(SourcesView, shop.source("Sales"));
    shop.await();
    EXPECT_EQ(shop.grid().rows()->columnCount(), 6);
    EXPECT_EQ(shop.grid().rows()->rowCount(), 0);
    shop.select(SourcesView, shop.source("Products"));
    shop.await();
    // A missing file leaves the grid without rows, and the message names the file.
    EXPECT_FALSE(shop.grid().rows());
    EXPECT_NE(shop.message().find("products.csv"), std::string::npos) << shop.message();
    test::picture(shop.window, "failed preview");
}

// This query has no database that could run it, so its text can't be stored. That is told, and the text stays.
TEST(SqlPage, KeepsWhatCannotBeStored) {
    Drags builder;
    ASSERT_TRUE(builder.openEverything());
    test::choose(SourceViewer);
    const LwDataSource package = builder.model().sources()[0];
    builder.select(SourcesView, package.queries()[0]);
    auto& text = test::find<QPlainTextEdit>("SQL");
    text.setFocus();
    test::type("select 1");
    // Both answers are prepared before the page is left: Yes to storing the text, then OK to the
    // refusal.
    test::onDialog([](QWidget& question) {
        test::checkWindow(question);
        test::press("Yes");
    });
    test::answer("OK");
    // Selecting another object leaves the page, and this is what sets off the storing.
    builder.select(SourcesView, package);
    EXPECT_EQ(utf8(text.toPlainText()), "select 1");
}

}  // namespace
}  // namespace windows
