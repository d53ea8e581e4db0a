/*
 * Sends clicks, keys and drags to a diagram of the Products dimension and looks at what is
 * selected, what is folded and where boxes lie. Some tests change the model directly instead, and
 * the pane takes that up when refresh() is called. Boxes are looked up by the names along their
 * path and turned into points of the viewport with rectOf(), so a test has to unfold a box before
 * it can click on it.
 */
#include "builder/diagram/diagrampane.h"

#include <gmock/gmock.h>

#include <QDropEvent>

#include "builder/diagram/objectdrag.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "desktop/testing/testing.h"

namespace diagram {
namespace {

namespace test = desktop::test;
using testing::ElementsAre;

class PaneTest : public testing::Test {
  protected:
    PaneTest() {
        pane.open(products.root());
        test::open(pane, 900, 500);
    }

    // By the names of its categories.
    BoxName box(const std::vector<std::string>& names) const {
        // Goes one step down for each name: it takes the first box with that name whose path is
        // one id longer than the path so far. {"By line", "Notebooks"} goes from one id to two and
        // then three. Only name and depth are compared, not the parent, so a name should occur
        // once at its depth. One that isn't found is passed over, and the result is shorter.
        BoxName name{BoxKind::Category, {products.root().id()}};
        for (const std::string& wanted : names)
            for (const Box& one : pane.layout().picture({-100'000, -100'000, 100'000, 100'000}).boxes)
                if (one.parent >= 0 && one.object().name() == wanted && one.kind == BoxKind::Category) {
                    const BoxName found = pane.layout().picture({-100'000, -100'000, 100'000, 100'000}).nameOf(one);
                    if (found.path.size() == name.path.size() + 1) {
                        name = found;
                        break;
                    }
                }
        return name;
    }
    void click(const BoxName& name, Qt::KeyboardModifiers keys = {}) {
        test::click(*pane.viewport(), pane.rectOf(name).center(), Qt::LeftButton, keys);
    }
    std::vector<std::string> selected() const {
        std::vector<std::string> names;
        for (const LwObject& object : pane.selectedObjects()) names.push_back(object.name());
        return names;
    }

    TestModel model;
    LwDimension products = model.model.dimensions().find("Products");
    DiagramPane pane;
};

TEST_F(PaneTest, IsSelectedAndFoldedWithTheMouse) {
    const BoxName path = box({"By line"}), notebooks = box({"By line", "Notebooks"});
    test::picture(pane, "diagram-pane");
    click(notebooks);
    EXPECT_THAT(selected(), ElementsAre("Notebooks"));
    // Shift adds to the selection in the order of the clicks, and takes out what is in it already.
    click(box({"Favourites"}), Qt::ShiftModifier);
    EXPECT_THAT(selected(), ElementsAre("Notebooks", "Favourites"));
    click(notebooks, Qt::ShiftModifier);
    EXPECT_THAT(selected(), ElementsAre("Favourites"));

    // The sign is looked up at each click, as its box can move when the branch is folded or
    // unfolded.
    const auto clickSign = [&] {
        const QRect sign = Painting::signOf(*pane.layout().find(path), pane.rectOf(path));
        test::click(*pane.viewport(), sign.center());
    };
    clickSign();
    EXPECT_FALSE(pane.layout().find(notebooks));
    // A click on the sign only folds: the box it belongs to isn't selected.
    EXPECT_THAT(selected(), ElementsAre("Favourites"));
    clickSign();
    EXPECT_TRUE(pane.layout().find(notebooks));
}

TEST_F(PaneTest, CanBeUsedWithTheKeyboardAlone) {
    pane.setFocus();
    std::vector<std::string> way;
    // With nothing selected, the first key goes to the root. Up from Notebooks, the first of its
    // siblings, goes on to the level Line above them, and left from there leads to the drill-down.
    for (const char* key : {"Ctrl+Right", "Ctrl+Right", "Ctrl+Right", "Ctrl+Down", "Ctrl+Up", "Ctrl+Up", "Ctrl+Left"}) {
        test::key(key);
        way.push_back(pane.selectedObject().name());
    }
    EXPECT_THAT(way, ElementsAre("Products", "By line", "Notebooks", "Pens", "Notebooks", "Line", "By line"));
}

TEST_F(PaneTest, LooksTheSameAfterStepsBack) {
    const BoxName notebooks = box({"By line", "Notebooks"});
    pane.setFolded(notebooks, false);
    pane.select({box({"By line", "Notebooks", "Sketchbook"})});
    const QRect place = pane.rectOf(pane.selection().front());
    // Marks the state that backOut() returns to.
    model.model.checkpoint();
    products.findCategory("Lined").remove();
    pane.refresh();
    EXPECT_THAT(selected(), ElementsAre("Sketchbook"));
    model.model.backOut();
    pane.refresh();
    EXPECT_THAT(selected(), ElementsAre("Sketchbook"));
    EXPECT_EQ(pane.rectOf(pane.selection().front()), place);
    EXPECT_TRUE(pane.reveal(products.findCategory("Fountain")));
    EXPECT_THAT(selected(), ElementsAre("Fountain"));
}

// The window hears of a change more than once.
TEST_F(PaneTest, KeepsWhatIsSelectedInItsPlace) {
    pane.resize(900, 173);
    ASSERT_TRUE(pane.reveal(products.findCategory("Blue")));
    test::settle();
    // This is a place in the window, not in the diagram. When boxes elsewhere go, the pane has to
    // scroll to make up for it.
    const QPoint place = pane.rectOf(pane.selection().front()).topLeft();
    products.findCategory("Lined").remove();
    pane.refresh();
    pane.refresh();
    EXPECT_EQ(pane.rectOf(pane.selection().front()).topLeft(), place);
}

// Any change can make calculated categories, as their definitions say.
TEST_F(PaneTest, KnowsWhereBoxesAreAfterCategoriesWereCalculated) {
    const auto shown = [&] { return box({"By line", "Notebooks"}); };
    pane.setFolded(shown(), false);
    const std::uint32_t before = pane.layout().find(shown())->node.breadth;
    // Under its new name the category leads to one more calculated category below Notebooks, hence
    // the breadth that is greater by one.
    products.findCategory("Fountain").rename("Ballpoint");
    pane.refresh();
    EXPECT_EQ(pane.layout().find(shown())->node.breadth, before + 1);
    ASSERT_TRUE(pane.reveal(products.findCategory("Sketchbook")));
    // reveal() has selected Sketchbook already. Only with an empty selection does the click show
    // that the box is found where it is drawn.
    pane.select({});
    click(box({"By line", "Notebooks", "Sketchbook"}));
    EXPECT_THAT(selected(), ElementsAre("Sketchbook"));
}

TEST_F(PaneTest, WhatIsSelectedCanBeDraggedAway) {
    struct Taker : QWidget {
        // Qt delivers a drop only to a widget that accepts drops and has accepted the drag, so
        // both events before the drop are answered too.
        Taker() { setAcceptDrops(true); }
        void dragEnterEvent(QDragEnterEvent* event) override { event->acceptProposedAction(); }
        void dragMoveEvent(QDragMoveEvent* event) override { event->acceptProposedAction(); }
        void dropEvent(QDropEvent* event) override { taken = windows::ObjectDrag::of(*event->mimeData()); }
        std::vector<LwObject> taken;
    } taker;
    test::open(taker, 200, 100);
    test::open(pane);
    // Nothing was selected before, so the press that begins the drag has to select Notebooks as
    // well.
    test::drag(*pane.viewport(), pane.rectOf(box({"By line", "Notebooks"})).center(), taker, {10, 10});
    ASSERT_EQ(taker.taken.size(), 1u);
    EXPECT_EQ(taker.taken.front().name(), "Notebooks");
}

}  // namespace
}  // namespace diagram
