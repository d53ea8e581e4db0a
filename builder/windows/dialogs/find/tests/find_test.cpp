// The search for categories, used as a person would use it.
#include "builder/windows/dialogs/find/finddialog.h"

#include "builder/windows/tests/builderfixture.h"

namespace windows {
namespace {

using namespace desktop;

struct Search : Builder {
    // The search needs categories, so they are generated before its dialog is opened.
    Search() {
        EXPECT_TRUE(openShop());
        test::choose(GenerateCategories);
        test::choose(FindCategory);
        test::settle();
    }
    // Each hit is selected in a view, so the selected category tells what was found. Without one
    // the name is empty.
    std::string shown() {
        ModelView* view = nullptr;
        for (ModelView* each : window.views())
            if (each->selectedObject().as<LwCategory>()) view = each;
        return view ? view->selectedObject().name() : std::string();
    }
};

TEST(FindCategory, GoesFromHitToHit) {
    Search search;
    test::checkWindow(*QApplication::activeWindow());
    EXPECT_FALSE(test::find("Find Next").isEnabled());
    test::enter("Find what", "book");
    test::press("Find Next");
    const std::string first = search.shown();
    EXPECT_FALSE(first.empty());
    test::key("F3");
    const std::string second = search.shown();
    EXPECT_NE(second, first);
    test::key("Shift+F3");
    EXPECT_EQ(search.shown(), first);
    // Other words begin at the first category again.
    test::pick("Direction", "Previous");
    test::enter("Find what", "pen");
    // A changed text together with the direction Previous raises a message, whose answer has to be
    // ready before the button is pressed.
    test::answer("OK");
    test::press("Find Next");
    EXPECT_NE(search.shown(), first);
    // The lists for dimension and level are folded away at first.
    test::press("Options >>");
    test::checkWindow(*QApplication::activeWindow());
    test::pick("Dimension(s)", "Stores");
    // The level comes second, because choosing a dimension refills the levels and sets them back
    // to all.
    test::pick("Level", "Country");
    test::enter("Find what", "it");
    test::press("Find Next");
    EXPECT_EQ(search.shown(), "Italy");
    test::answer("OK");  // there is no other
    test::press("Find Next");
    test::press("Close");
}

}  // namespace
}  // namespace windows
