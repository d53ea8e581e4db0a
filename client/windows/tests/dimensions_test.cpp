// The dimension line and the viewer, used as a person would.
#include <QApplication>

#include "client/page/actions/adddirector.h"
#include "client/windows/dimensions/dimensionbar.h"
#include "client/windows/dimensions/flyout.h"
#include "client/windows/dimensions/folder.h"
#include "client/windows/tests/windowfixture.h"
#include "client/windows/viewer/viewer.h"
#include "desktop/lists/tree.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

class DimensionsTest : public WindowTest {
  protected:
    Flyout& flyout() {
        test::settle();
        auto* open = dynamic_cast<Flyout*>(QApplication::activePopupWidget());
        if (!open) throw std::runtime_error("no flyout is open");
        return *open;
    }
    static std::string entries(const FlyoutList& list) {
        std::string all;
        for (int i = 0; i < list.count(); ++i) all += (i ? "," : "") + list.name(i);
        return all;
    }
    void choose(const std::string& name) {
        for (int i = 0; i < flyout().count(); ++i)
            if (flyout().name(i) == name) return test::click(flyout(), flyout().placeOf(i).center());
        ADD_FAILURE() << name << " isn't among " << entries(flyout());
    }

    Viewer& viewer() { return *report().findChild<Viewer*>(); }
    // Selects the row with this text, opening branches on the way: "Products/Drinks".
    void select(const std::string& path) {
        Tree& tree = viewer().tree();
        QModelIndex at = tree.model()->index(0, 0);
        for (const QString& name : qt(path).split('/')) {
            tree.expand(at);
            const int count = tree.model()->rowCount(at);
            int row = 0;
            while (row < count && tree.model()->index(row, 0, at).data().toString() != name) ++row;
            ASSERT_LT(row, count) << path;
            at = tree.model()->index(row, 0, at);
        }
        tree.setCurrentIndex(at);
        test::settle();
    }
};

TEST_F(DimensionsTest, FiltersByWhatIsChosenInAFlyout) {
    const std::string before = text();
    test::picture(window, "line");
    test::press("All years");
    EXPECT_EQ(entries(flyout()), "All years,2024,2025");
    test::picture(flyout(), "flyout");
    choose("2024");
    const std::string filtered = text();
    EXPECT_NE(filtered, before);

    test::press("2024");  // a lowest category lists its neighbours
    EXPECT_EQ(entries(flyout()), "All years,2024,2025");
    test::key("Escape");
    EXPECT_EQ(text(), filtered);
    test::key("Ctrl+Z");
    EXPECT_EQ(text(), before);
    test::find("All years");
}

TEST_F(DimensionsTest, PutsCategoriesOfTheTreeOnTheAxes) {
    test::key("F8");
    select("All products/Drinks");
    test::picture(window, "viewer");
    test::press("Add as Rows");
    EXPECT_NE(text().find("Tea"), std::string::npos) << text();
    select("All years");
    test::key("Ctrl+Shift+R");  // changes places with the products
    EXPECT_EQ(grid().axis(grid::AxisId::Rows).fullLabel(0), "2024");
    select("All products/Bread");
    test::drag(*viewer().tree().viewport(), viewer().tree().visualRect(viewer().tree().currentIndex()).center(),
               test::find("Drinks"), {5, 5});
    EXPECT_EQ(text().find("Tea"), std::string::npos) << text();
    test::find("Bread");
}

}  // namespace
}  // namespace windows
