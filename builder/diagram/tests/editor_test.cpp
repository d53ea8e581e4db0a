// Gestures and commands, used as a person would, and what they make of the model.
#include "builder/diagram/diagrameditor.h"

#include <random>

#include <gmock/gmock.h>
#include <QLineEdit>
#include <QtTest/QTest>

#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "desktop/application.h"
#include "desktop/guard.h"
#include "desktop/testing/testing.h"

namespace diagram {
namespace {

namespace test = desktop::test;
using testing::ElementsAre;

// Answers for the application when the editor asks it for something. Both inserts put in the name
// that a person would otherwise type, then hand the edit to the base class, so gestures run
// through without a dialog.
struct Host : DiagramHost {
    explicit Host(const LwModel& model) : open(model) {}
    LwModel model() const override { return open; }
    LwObject insert(Edit<LwCategory> category) override {
        if (cancels) return {};
        category->label = "New";
        return DiagramHost::insert(std::move(category));
    }
    LwObject insert(Edit<LwLevel> level) override {
        if (cancels) return {};
        level->name = "New level";
        return DiagramHost::insert(std::move(level));
    }
    bool showProperties(const LwObject& object) override {
        shown.push_back(object.name());
        return true;
    }
    LwModel open;
    // While this is true, both inserts return an empty object before the base class is reached, as
    // if the person had given up halfway.
    bool cancels = false;
    std::vector<std::string> shown;
};

// Shows the Products dimension in a window, with four levels unfolded below its root. Gestures go
// to the viewport at points taken from rectOf(), so a box has to be unfolded and within the window
// before a test can use it.
class EditorTest : public testing::Test {
  protected:
    EditorTest() {
        editor.open(products.root());
        editor.unfoldTo(editor.layout().pathTo(products.root()), 4);
        test::open(editor, 1100, 600);
    }

    // The failure handler belongs to the application, which outlives a test.
    // StaysRightUnderRandomUse sets one that refers to a local variable, so it has to be taken off
    // here, even after an assertion has ended that test early.
    void TearDown() override { desktop::Application::running()->onFailure({}); }

    // The layout finds the path of a category. For a level the name is put together by hand: the
    // path of the primary drill-down, the level's id after it, and the kind changed to Level. An
    // empty object is reported as a failure.
    BoxName box(const LwObject& object) const {
        EXPECT_TRUE(object);
        if (const auto category = object.as<LwCategory>()) return editor.layout().pathTo(category);
        BoxName name = editor.layout().pathTo(LwCategory(products.primaryDrillDown()));
        name.kind = BoxKind::Level;
        name.path.push_back(object.id());
        return name;
    }
    // On the first drill path.
    BoxName first(std::initializer_list<const char*> codes) const {
        // The path holds ids from the root down: {"Pens", "Fountain"} gives the root, the
        // drill-down, Pens and Fountain. The codes must be given in that order without gaps, as
        // nothing here checks that one is the parent of the next.
        BoxName name{BoxKind::Category, {products.root().id(), products.primaryDrillDown().id()}};
        for (const char* code : codes) name.path.push_back(category(code).id());
        return name;
    }
    LwCategory category(const char* code) const { return products.findCategory(code); }
    QPoint left(const BoxName& name) const { return editor.rectOf(name).center() - QPoint(30, 0); }
    QPoint right(const BoxName& name) const { return editor.rectOf(name).center() + QPoint(30, 0); }
    // A command without a state counts as enabled. One that is disabled is reported and still run,
    // and an id that no handler has fails the test.
    void run(int id) {
        for (const desktop::Handler& handler : editor.handlers())
            if (handler.id == id) {
                EXPECT_TRUE(!handler.state || handler.state().enabled) << id;
                return handler.run();
            }
        ADD_FAILURE() << "no command " << id;
    }
    // An id that no handler has gives false too, just like a disabled command.
    bool isEnabled(int id) const {
        for (const desktop::Handler& handler : editor.handlers())
            if (handler.id == id) return !handler.state || handler.state().enabled;
        return false;
    }
    void drawLine(QPoint from, QPoint to) { test::slide(*editor.viewport(), from, to); }
    void drop(QPoint from, QPoint to) { test::drag(*editor.viewport(), from, *editor.viewport(), to); }

    // Each name is followed by a comma, so a parent without children gives an empty text, and
    // comparing the texts compares the order as well.
    std::string below(const LwCategory& parent) const {
        std::string names;
        for (const LwCategory& child : parent.children()) names += child.name() + ",";
        return names;
    }

    // The order of these members matters, as they are made from top to bottom: the host is given
    // the model, the dimension is looked up in it, and the editor is built on the host. They go in
    // the reverse order, the editor first.
    TestModel model;
    Host host{model.model};
    LwDimension products = model.model.dimensions().find("Products");
    DiagramEditor editor{host};
};

// Products are ordered by their values, so these decide on places among them.
TEST_F(EditorTest, LinesMakeAndConnect) {
    const LwCategory notebooks = category("Notebooks"), pens = category("Pens");
    const std::string before = model.text();
    const QRect lined = editor.rectOf(first({"Notebooks", "Lined"}));
    // Two pixels above the box of Lined, thus beside the children of Notebooks but on none of
    // them. A line that ends here makes a category, while one that ends on a box connects the two.
    const QPoint space(lined.center().x(), lined.top() - 2);
    host.cancels = true;
    drawLine(right(first({"Notebooks"})), space);
    EXPECT_EQ(model.text(), before);

    host.cancels = false;
    drawLine(right(first({"Notebooks"})), space);
    // The line ended above Lined, yet New comes after Sketchbook, because the point doesn't decide
    // on the place.
    EXPECT_EQ(below(notebooks), "Lined,Sketchbook,New,Share of notebooks,average ( \"Lined\" , \"Sketchbook\" ),");
    EXPECT_EQ(editor.selectedObject().name(), "New");

    // Fountain has a parent already. The line takes it away from Pens, which is left without
    // children, and doesn't give it a second parent.
    drawLine(right(first({"Notebooks"})), editor.rectOf(first({"Pens", "Fountain"})).center());
    EXPECT_EQ(below(pens), "");
    EXPECT_EQ(below(notebooks),
              "Lined,Sketchbook,New,Share of notebooks,average ( \"Lined\" , \"Sketchbook\" ),Fountain,");
}

TEST_F(EditorTest, CategoriesAreMovedByDrops) {
    const LwCategory notebooks = category("Notebooks"), pens = category("Pens");
    // The target is a box in the middle of its siblings: Fountain becomes a child of Notebooks
    // right after Sketchbook, not a child of Sketchbook.
    drop(left(first({"Pens", "Fountain"})), editor.rectOf(first({"Notebooks", "Sketchbook"})).center());
    EXPECT_EQ(below(notebooks), "Lined,Sketchbook,Fountain,Share of notebooks,average ( \"Lined\" , \"Sketchbook\" ),");
    EXPECT_EQ(below(pens), "");
    // Dropped on its sibling Notebooks, Pens stays below the same parent and takes the place
    // before it.
    drop(left(first({"Pens"})), editor.rectOf(first({"Notebooks"})).center());
    EXPECT_EQ(below(LwCategory(products.primaryDrillDown())), "Pens,Notebooks,");
    // One that can't go there keeps all where they are.
    const std::string before = model.text();
    // The answer has to be arranged before the drop that will need it.
    test::answer("OK");
    drop(left(first({"Notebooks"})), editor.rectOf(first({"Notebooks", "Lined"})).center());
    EXPECT_EQ(model.text(), before);
}

// Two editors share one host and one model. A category dragged from one to the other is taken
// while both show Products, and refused once the other shows Staff.
TEST_F(EditorTest, OtherDiagramsTakeWhatBelongsToTheirDimension) {
    DiagramEditor other(host);
    other.open(products.root());
    other.unfoldTo(other.layout().pathTo(products.root()), 4);
    test::open(other, 900, 500);
    test::open(editor);
    const LwCategory notebooks = category("Notebooks"), fountain = category("Fountain");
    // Worked out once and used for both drags. In the second it is just a point in the window,
    // whatever Staff shows there.
    const QPoint onSketchbook = other.rectOf(first({"Notebooks", "Sketchbook"})).center();
    test::drag(*editor.viewport(), left(first({"Pens", "Fountain"})), *other.viewport(), onSketchbook);
    EXPECT_TRUE(fountain.parents().position(notebooks));

    other.open(model.model.dimensions().find("Staff").root());
    const std::string before = model.text();
    // The first drag was carried out by the other editor, so this one has to take up the change
    // before it is asked where Notebooks lies.
    editor.refresh();
    test::drag(*editor.viewport(), left(first({"Notebooks"})), *other.viewport(), onSketchbook);
    EXPECT_EQ(model.text(), before);
}

TEST_F(EditorTest, LevelsAreMadeAndMoved) {
    const LwLevel line = products.levels()[0], product = products.levels()[1];
    const auto levels = [&] {
        std::string names;
        for (const LwLevel& level : products.primaryDrillDown().levels()) names += level.name() + ",";
        return names;
    };
    EXPECT_EQ(levels(), "Line,Product,");
    const QRect last = editor.rectOf(box(product));
    // The line starts at the level Line and ends 8 pixels right of its box, at the height of
    // Product. That is before the column of Product, so the new level goes between the two.
    drawLine(right(box(line)), QPoint(editor.rectOf(box(line)).right() + 8, last.center().y()));
    EXPECT_EQ(levels(), "Line,New level,Product,");
}

TEST_F(EditorTest, NamesAreTypedWhereTheyStand) {
    const LwCategory notebooks = category("Notebooks");
    editor.select({box(notebooks)});
    editor.setFocus();
    // F2 opens a field over the selected box, and Return hands in what was typed. The keys go to
    // whatever has the focus, which is why the editor is given it first.
    test::key("F2");
    test::type("Jotters");
    test::key("Return");
    test::settle();
    EXPECT_EQ(notebooks.name(), "Jotters");
    // Boxes are named by ids, so the selection still holds after the name has changed.
    EXPECT_EQ(editor.selectedObject(), notebooks);
}

TEST_F(EditorTest, CommandsChangeWhatIsSelected) {
    const LwCategory lined = category("Lined"), notebooks = category("Notebooks");
    editor.select({box(lined)});
    run(Exclude);
    EXPECT_TRUE(lined.isFiltered());
    // The same command takes the status off again.
    run(Exclude);
    EXPECT_FALSE(lined.isFiltered());
    run(Suppress);
    EXPECT_TRUE(lined.isSuppressed());
    run(SetDefaultCategory);
    // The dimension keeps its default category by code, so codes are compared and not objects.
    EXPECT_EQ(Edit<LwDimension>(products)->defaultCategory, Edit<LwCategory>(lined)->code);
    // Removes Lined. The selection passes to its parent Notebooks, and that is what HideShow then
    // folds.
    run(7213);
    EXPECT_FALSE(lined.exists());
    EXPECT_EQ(editor.selectedObject(), notebooks);
    run(HideShow);
    EXPECT_EQ(editor.layout().find(box(notebooks))->node.kind, NodeKind::Collapsed);
    // Takes back the removal in the model only. The editor learns of it with refresh(), and Lined
    // is looked up afresh by its code.
    model.model.backOut();
    editor.refresh();
    EXPECT_TRUE(category("Lined"));
}

// There are two ways to show nothing: an editor in which no diagram was opened, and one whose
// dimension was removed while a box of it was selected. Commands without a state are passed over,
// as they have nothing to tell.
TEST_F(EditorTest, CommandsRestWhereNothingIsShown) {
    const auto expectRest = [](const DiagramEditor& shown) {
        for (const desktop::Handler& handler : shown.handlers())
            if (handler.state) {
                EXPECT_FALSE(handler.state().enabled) << handler.id;
            }
    };
    expectRest(DiagramEditor(host));
    const LwDimension staff = model.model.dimensions().find("Staff");
    editor.open(staff.root());
    ASSERT_TRUE(editor.reveal(staff.findCategory("Works")));
    staff.remove();
    editor.refresh();
    expectRest(editor);
}

TEST_F(EditorTest, CommandsChangeTheDimension) {
    const LwDimension staff = model.model.dimensions().find("Staff");
    const LwCategory works = staff.findCategory("Works"), pens = category("Pens");
    editor.open(staff.root());
    ASSERT_TRUE(editor.reveal(works));
    // One command switches to and fro: the first run makes Works a Parent, the second a Root
    // again. Works has to stay selected in between, or the second run would miss it.
    for (const CategoryKind kind : {CategoryKind::Parent, CategoryKind::Root}) {
        run(Subdimension);
        EXPECT_EQ(works.categoryKind(), kind);
        EXPECT_EQ(editor.selectedObject(), works);
    }
    editor.open(products.root());

    const std::size_t paths = products.drillDowns().count();
    editor.select({box(products.levels()[1])});
    // With a level selected, a command for categories rests, while one for the whole dimension can
    // still run.
    EXPECT_FALSE(isEnabled(Subdimension));
    run(NewDrillDown);
    EXPECT_EQ(products.drillDowns().count(), paths + 1);

    const LwView view = products.newView().update();
    editor.open(products.root(), view);
    editor.unfoldTo(editor.layout().pathTo(products.root()), 4);
    // In a view the command that removes categories is disabled.
    EXPECT_FALSE(isEnabled(7213));
    editor.select({first({"Pens"})});
    run(Apex);
    EXPECT_EQ(Edit<LwView>(view)->apex, pens);
    // Once Pens is the apex, it can neither be made the apex again nor be excluded.
    EXPECT_FALSE(isEnabled(Apex));
    EXPECT_FALSE(isEnabled(Exclude));

    const LwDimension dates = model.model.dimensions().find("Dates");
    Edit<LwDimension> edit(dates);
    edit->calendar.manualPeriod = true;
    // Changes to an Edit reach the model with update(), so this comes before the diagram is
    // opened.
    edit.update();
    editor.open(dates.root());
    const LwCategory january = dates.findCategory("Jan");
    ASSERT_TRUE(editor.reveal(january));
    run(SetCurrentPeriod);
    EXPECT_EQ(currentPeriod(dates), january);
}

// Whatever is done in it, it looks like one that was opened just now, and what was refused has changed nothing.
TEST_F(EditorTest, StaysRightUnderRandomUse) {
    constexpr int Steps = 100;
    bool refused = false;
    desktop::Application::running()->onFailure([&](const std::exception_ptr&) { refused = true; });
    // Googletest's seed is 0 unless tests are shuffled, so a plain run takes the same steps each
    // time. A shuffled run can be repeated with its seed.
    std::mt19937 random(static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed()));
    const auto below = [&](std::size_t count) { return static_cast<int>(random() % count); };
    // Writes down the place and name of each box in an area meant to hold the whole diagram.
    // Places are in units of the layout, so scrolling the window makes no difference.
    const auto drawn = [](const DiagramLayout& layout) {
        std::string text;
        for (const Box& box : layout.picture({-100'000, -100'000, 100'000, 100'000}).boxes)
            text +=
                std::to_string(box.centre.x) + "," + std::to_string(box.centre.y) + " " + box.object().name() + "\n";
        return text;
    };
    for (int step = 0; step < Steps; ++step) {
        // A picture of its own for this step: the references to two of its boxes stay good while
        // the editor changes.
        const Picture picture = editor.layout().picture({-100'000, -100'000, 100'000, 100'000});
        const Box &one = picture.boxes[random() % picture.boxes.size()],
                  &other = picture.boxes[random() % picture.boxes.size()];
        const BoxName name = picture.nameOf(one);
        // The end is off the centre by -40 to 39 pixels across and -10 to 9 down, so that gestures
        // also end near edges and in gaps.
        const QPoint from = editor.rectOf(name).center(),
                     to = editor.rectOf(picture.nameOf(other)).center() + QPoint(below(80) - 40, below(20) - 10);
        // Mouse events only make sense within the viewport. A gesture with an end outside it
        // becomes folding or unfolding instead.
        const bool seen = editor.viewport()->rect().contains(from) && editor.viewport()->rect().contains(to);
        const std::string before = model.text();
        refused = false;
        editor.select({name});
        const int work = below(4);
        if (work == 0) {
            const desktop::Handler& handler = editor.handlers()[random() % editor.handlers().size()];
            // 7213 is left out because it removes what is selected, and many steps of that would
            // leave little to work on.
            if (handler.id != 7213 && (!handler.state || handler.state().enabled)) desktop::guarded(handler.run);
        } else if (work == 1 && seen) {
            drop(from - QPoint(20, 0), to);
        } else if (work == 2 && seen) {
            drawLine(from + QPoint(20, 0), to);
        } else {
            // Folds in one case of three and otherwise unfolds, so the diagram tends to stay open.
            editor.setFolded(name, below(3) == 0);
            refused = true;  // it's no change of the model
        }
        if (refused) {
            ASSERT_EQ(model.text(), before) << "step " << step << ", " << work;
        }
        editor.fit();
        // Opens the same dimension anew and unfolds the same branches. If the editor has kept up
        // with the model, both layouts have the same boxes in the same places.
        const LwDiagram fresh = LwDiagram::open(products.root());
        fresh.unfold(editor.layout().diagram().branches());
        ASSERT_EQ(drawn(editor.layout()), drawn(DiagramLayout(fresh))) << "after step " << step << ", " << work;
        fresh.close();
    }
}

TEST_F(EditorTest, ViewsGetTheirStatuses) {
    const LwView view = products.newView().update();
    editor.open(products.root(), view);
    editor.unfoldTo(editor.layout().pathTo(products.root()), 4);
    // Each status goes to a category of its own, so none takes the place of another.
    const std::pair<int, const char*> steps[] = {
        {Summarize, "Pens"}, {Cloak, "Sketchbook"}, {Suppress, "Notebooks"}, {Exclude, "Lined"}};
    for (const auto& [id, code] : steps) {
        editor.select({box(category(code))});
        for (const desktop::Handler& handler : editor.handlers())
            if (handler.id == id) {
                EXPECT_TRUE(handler.state().enabled) << code;
                handler.run();
                // The state is asked for again after the run. A command that tells nothing of a
                // check mark counts as not checked.
                EXPECT_TRUE(handler.state().checked.value_or(false)) << code;
            }
    }
    test::picture(editor, "diagram-view");
    EXPECT_EQ(view.status(category("Pens")), ViewStatus::Summarized);
    EXPECT_EQ(view.status(category("Lined")), ViewStatus::Filtered);
}

}  // namespace
}  // namespace diagram
