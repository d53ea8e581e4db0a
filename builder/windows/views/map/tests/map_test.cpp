// The dimension map, used as a person would use it.
#include "builder/windows/views/map/dimensionmap.h"

#include <fstream>

#include <QComboBox>
#include <QPrinter>

#include "builder/windows/tests/drags.h"
#include "builder/windows/views/map/mapprint.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// Opens the shop model for each test and gives places on the map by name. Its tests find the
// dimensions in the order Dates, Products, Stores, with the levels Line and Product in the second
// and Country and Store in the third.
struct MapFixture : Drags {
    MapFixture() { EXPECT_TRUE(openShop()); }

    // A dimension, or with a second name one of its levels: "Products", "Line".
    QRect place(const std::string& dimension, const std::string& level = {}) {
        const LwDimension found = model().dimensions().find(dimension);
        MapItem item{.dimension = found.id()};
        if (!level.empty()) item.level = found.levels().find(level).id();
        // Places move with each change of the map, so a test has to ask again after a drop that
        // shifts what it aims at next.
        const QRect place = map().placeOf(item);
        EXPECT_FALSE(place.isEmpty()) << dimension << "/" << level;
        return place;
    }
    // Qt::IgnoreAction as the result means that nothing took the column.
    Qt::DropAction dragColumn(const std::string& name, QPoint to, std::function<void()> over = {}) {
        return drag(SourcesView, model().sources().find("Sales").columns().find(name), to, std::move(over));
    }
    // "Products: Line Product", "Stores: ..."
    std::vector<std::string> shown() const {
        // Read from the model, not from the map, so it tells what a drop really did. A level on
        // two paths is listed in both.
        std::vector<std::string> all;
        for (const LwDimension& dimension : model().dimensions()) {
            std::string text = dimension.name();
            for (const LwDrillDown& path : dimension.drillDowns()) {
                text += ":";
                for (const LwLevel& level : path.levels()) text += " " + level.name();
            }
            all.push_back(text);
        }
        return all;
    }
};

TEST(DimensionMap, GrowsByColumnsThatAreDraggedOntoIt) {
    MapFixture shop;
    const std::vector<std::string> before = shop.shown();
    // Sixty pixels to the right of the last column there is no dimension to drop into, so the
    // column becomes a new one with a single level of its own name.
    const QPoint behind(shop.place("Stores").right() + 60, shop.place("Stores").center().y());
    EXPECT_NE(shop.dragColumn("Product", behind), Qt::IgnoreAction);
    EXPECT_EQ(shop.shown().back(), "Product: Product");
    // One undo must take back the dimension together with its level.
    test::choose(Undo);
    EXPECT_EQ(shop.shown(), before);

    // Into a column, then above and below its levels.
    const QRect line = shop.place("Products", "Line");
    // Here x chooses the dimension, and a y far below its levels means behind the lowest one.
    shop.dragColumn("Quantity", {line.center().x(), shop.map().viewport()->height() - 40});
    EXPECT_EQ(shop.shown()[1], "Products: Line Product Quantity");
    // Three pixels inside the upper edge mean above this level. Quantity went in below, so Line
    // still stands where it was measured.
    shop.dragColumn("Revenue", {line.center().x(), line.top() + 3},
                    [&] { test::picture(shop.window, "map drag edge"); });
    EXPECT_EQ(shop.shown()[1], "Products: Revenue Line Product Quantity");
    // Revenue has pushed Line down, so its place is asked for anew; its lower edge now means
    // behind it.
    shop.dragColumn("Store", {line.center().x(), shop.place("Products", "Line").bottom() - 3});
    EXPECT_EQ(shop.shown()[1], "Products: Revenue Line Store Product Quantity");
    // In the middle of a level, and as a second dimension of one name, there is no place for it.
    EXPECT_EQ(shop.dragColumn("Date", shop.place("Products", "Line").center()), Qt::IgnoreAction);
    test::checkWindow(shop.window);

    // Dates know their levels.
    shop.dragColumn("Date", {shop.place("Dates").center()});
    EXPECT_EQ(shop.shown()[0], "Date: Year Quarter Month");
    EXPECT_EQ(shop.model().dimensions()[0].kind(), ObjectType::DateDimension);
}

TEST(DimensionMap, IsUsedWithTheKeyboard) {
    MapFixture shop;
    // Asks the view each time, because the keys change the selection between the calls.
    const auto selected = [&] { return shop.window.showView(DimensionMapView)->selectedObject().name(); };
    shop.map().select({.dimension = shop.model().dimensions()[0].id()});
    test::key("Right");
    EXPECT_EQ(selected(), "Products");
    test::key("Down");
    EXPECT_EQ(selected(), "Line");
    test::key("F2");
    test::type("Product line");
    test::key("Return");
    EXPECT_EQ(selected(), "Product line");
    // Down reaches Product, the second level. Right keeps the depth and so lands on Store, the
    // second level of the next dimension.
    test::key("Down");
    test::key("Right");
    EXPECT_EQ(selected(), "Store");
    // Behind the lowest level comes a new one.
    test::onDialog([](QWidget&) {
        test::enter("Level name", "Till");
        test::press("OK");
    });
    test::key("Down");
    EXPECT_EQ(selected(), "Till");
    EXPECT_EQ(shop.shown()[2], "Stores: Country Store Till");
    // Home leaves the level for a dimension, so Del removes a whole column: two of three remain,
    // and the selection passes to Products instead of being lost.
    test::key("Home");
    test::key("Del");
    EXPECT_EQ(shop.shown().size(), 2u);
    EXPECT_EQ(selected(), "Products");
}

TEST(DimensionMap, ShowsDrillPathsCountsAndScope) {
    MapFixture shop;
    const LwDimension products = shop.model().dimensions().find("Products");
    const QRect line = shop.place("Products", "Line");
    // The answer is laid ready before the drop that raises the question. The drop goes through
    // with No as well, as the next check shows.
    test::answer("No");  // where paths meet, source values must be unique
    // The upper left corner of a level starts a new path in front of the others. It takes over the
    // levels from Line down, so both paths meet there.
    shop.dragColumn("Country", line.topLeft() + QPoint(3, 3), [&] { test::picture(shop.window, "map drag corner"); });
    EXPECT_EQ(shop.shown()[1], "Products: Country Line Product: Line Product");
    const QRect product = shop.place("Products", "Product");
    // The right side of a level starts a new path behind the others. The target is Product, so
    // only that level follows Store.
    shop.dragColumn("Store", product.bottomRight() - QPoint(3, 12),
                    [&] { test::picture(shop.window, "map drag side"); });
    EXPECT_EQ(shop.shown()[1], "Products: Country Line Product: Line Product: Store Product");
    shop.select(DimensionMapView, products);
    test::choose(7216);
    shop.select(MeasuresView, shop.model().measures().find("Revenue"));
    test::choose(ShowScope);
    test::settle();
    // The measure was selected in another view, and the panel above the map must have taken it
    // over.
    EXPECT_EQ(utf8(test::find<QComboBox>("scope of").currentText()), "Revenue");
    test::picture(shop.window, "map scope");
}

TEST(DimensionMap, IsPrintedWhole) {
    MapFixture shop;
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFileName(qt(shop.file("map.pdf")));
    // Small on purpose: with margins of 3 millimetres, 54 by 34 remain, so the map can't fit on
    // one page.
    printer.setPageSize(QPageSize(QSizeF(60, 40), QPageSize::Millimeter));
    printer.setPageMargins(QMarginsF(3, 3, 3, 3), QPageLayout::Millimeter);
    MapPrint(shop.map().contents(), shop.map().layout(), shop.map().font(), "Dimension Map for Model shop")
        .print(printer);
    std::ifstream file(shop.file("map.pdf"), std::ios::binary);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    int pages = 0;
    // The line break belongs to the search text: without it, the entry /Type /Pages for the page
    // tree would be counted too.
    for (auto at = text.find("/Type /Page\n"); at != text.npos; at = text.find("/Type /Page\n", at + 1)) ++pages;
    EXPECT_EQ(pages, 3);
}

}  // namespace
}  // namespace windows
