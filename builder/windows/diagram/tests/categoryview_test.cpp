/*
 * Drives the category view and its popup through the real builder window, with keys, commands and
 * drags, and then checks the model or the diagram. Tests select something first, since that brings
 * up the view in which editor() looks. Events are settled between an input and its check. Where a
 * command opens a dialog, the code that answers it is handed to onDialog() before the command is
 * chosen.
 */
#include "builder/windows/diagram/categoryview.h"

#include <QApplication>
#include <QPlainTextEdit>
#include <QTabWidget>
#include <QTreeView>

#include "builder/diagram/diagramcommands.h"
#include "builder/windows/diagram/diagrampopup.h"
#include "builder/windows/tests/drags.h"
#include "builder/windows/views/trees/objecttree.h"

namespace windows {
namespace {

namespace test = desktop::test;

// Opens the shop model with generated categories, so that each test finds levels with categories
// in Products.
class CategoryViewTest : public testing::Test {
  protected:
    CategoryViewTest() {
        builder.openShop();
        products = builder.model().dimensions().find("Products");
        builder.document.generateCategories();
        test::settle();
    }
    diagram::DiagramEditor& editor() const {
        // The editor is looked up anew on each call, because the active view can change within a
        // test. It has to be a category view.
        return *builder.window.activeView()->findChild<diagram::DiagramEditor*>();
    }

    Builder builder;
    LwDimension products;
};

TEST_F(CategoryViewTest, IsUsedWithTheKeyboardAlone) {
    const LwCategory notebook = *products.levels()[1].categories().begin();
    builder.select(CategoriesView, notebook);
    test::picture(builder.window, "categories");
    EXPECT_EQ(editor().selectedObject(), notebook);
    editor().setFocus();
    // F2 starts to edit the name in the diagram, and Return takes it over.
    test::key("F2");
    test::type("Pocket");
    test::key("Return");
    test::settle();
    EXPECT_EQ(notebook.name(), "Pocket");
    test::key("C");
    test::settle();
    EXPECT_TRUE(notebook.isFiltered());
    // The whole model is kept as text after the renaming and filtering, so the undo below has to
    // bring back exactly that state and nothing earlier.
    const std::string before = builder.text();
    test::key("Del");
    test::settle();
    EXPECT_FALSE(notebook.exists());
    test::key("Ctrl+Z");
    test::settle();
    EXPECT_TRUE(builder.text() == before);
    // The old handle is valid again after the undo, and the diagram has a box for the category
    // once more.
    EXPECT_TRUE(editor().layout().find(editor().layout().pathTo(notebook)));
}

TEST_F(CategoryViewTest, LettersInTheIndexAreNoCommands) {
    const LwCategory notebook = *products.levels()[1].categories().begin();
    ModelView& view = builder.select(CategoriesView, notebook);
    view.findChild<QTreeView*>()->setFocus();
    test::settle();
    // In the diagram this key filters the selected category; here the tree has the focus and takes
    // it.
    test::key("C");
    test::settle();
    EXPECT_FALSE(notebook.isFiltered());
}

TEST_F(CategoryViewTest, LooksTheSameInTheSavedModel) {
    const LwCategory notebooks = *products.levels()[0].categories().begin();
    builder.select(CategoriesView, notebooks);
    // Folding and zooming both affect the rectangle of the box, so comparing places after loading
    // covers the two at once.
    editor().setFolded(editor().selection().front(), true);
    editor().zoomIn();
    const std::string path = builder.file("shop.lmi");
    builder.model().save(path);
    // The place has to be read now, because opening the file replaces the model and its diagram.
    const QRect place = editor().rectOf(editor().selection().front());
    ASSERT_TRUE(builder.window.open(path));
    test::settle();
    // The old handle belongs to the model that was closed, so the dimension is looked up in the
    // new one.
    products = builder.model().dimensions().find("Products");
    builder.select(CategoriesView, products);
    const diagram::BoxName box = editor().layout().pathTo(*products.levels()[0].categories().begin());
    EXPECT_EQ(editor().layout().find(box)->node.kind, NodeKind::Collapsed);
    EXPECT_EQ(editor().rectOf(box), place);
}

TEST_F(CategoryViewTest, ShowsAViewOfTheDimension) {
    const LwView view = products.newView().update();
    auto& shown = dynamic_cast<CategoryView&>(builder.select(CategoriesView, view));
    EXPECT_EQ(editor().view(), view);
    // A view is only looked at, so the builder is told of no selected object.
    EXPECT_FALSE(shown.selectedObject());
    const LwCategory line = *products.levels()[0].categories().begin();
    // The category is visible in the new view, so revealing it doesn't fall back to the whole
    // dimension. The S below therefore changes the view.
    EXPECT_TRUE(shown.reveal(line));
    editor().setFocus();
    test::settle();
    test::key("S");
    test::settle();
    EXPECT_EQ(view.status(line), ViewStatus::Summarized);
    test::picture(builder.window, "view");
}

// What a class sees of a dimension is chosen beside the diagram.
TEST(UserClassViews, AreOmittedResetAndMadeTheirOwn) {
    Drags builder;
    ASSERT_TRUE(builder.openEverything());
    const LwUserClass sellers = builder.model().findUserClass("New sellers");
    const LwDimension dimension = builder.model().dimensions()[0];
    auto* pane = builder.window.showView(CategoriesView)->findChild<QTabWidget*>();
    // The second tab holds the user classes.
    pane->setCurrentIndex(1);
    auto& index = dynamic_cast<ObjectTree&>(*pane->currentWidget());
    // The reset gives a known start, whatever the model file says about this class.
    sellers.resetView(dimension);
    index.select({viewOf(sellers, dimension), sellers});
    index.setFocus();
    test::settle();
    // The view is looked up on each call, since a command can give the class another view object.
    const auto seen = [&] { return *Edit<LwView>(viewOf(sellers, dimension)); };
    test::picture(builder.window, "views of user classes");
    test::choose(OmitDimension);
    EXPECT_EQ(seen().kind, modelaccess::ViewKind::OmitDimension);
    // A custom view isn't offered while the dimension is omitted, so the reset has to come in
    // between.
    test::choose(ResetView);  // it is still selected
    test::choose(UseCustomView);
    EXPECT_EQ(seen().kind, modelaccess::ViewKind::Custom);
    EXPECT_EQ(seen().userClass, sellers);
    test::choose(DeleteItem);
    // Deleting resets the class, which then sees the dimension through a view that isn't its own.
    EXPECT_NE(seen().userClass, sellers);
}

TEST_F(CategoryViewTest, GivesACategoryItsCalculationAndShowsIt) {
    const LwLevel level = products.levels()[1];
    const LwCategory first = level.categories()[0], second = level.categories()[1];
    // For a category with the code N1 this gives the expression "N1" * 2, with the quotes.
    const std::string text = "\"" + Edit<LwCategory>(first)->code + "\" * 2";
    Edit<LwCategory> nameless(second);
    // Only an empty label is filled with the expression, which is checked below.
    nameless->label.clear();
    nameless.update();
    builder.select(CategoriesView, second);
    test::onDialog([&](QWidget&) {
        test::type(text);
        test::press("OK");
    });
    test::choose(diagram::ChangeToCalculated);
    test::settle();
    EXPECT_TRUE(second.isCalculated());
    EXPECT_EQ(Edit<LwCategory>(second)->label, text);
    // The category is calculated by now, so the same dialog title isn't expected: its expression
    // is shown, and Close ends it.
    test::onDialog([&](QWidget& shown) {
        test::checkWindow(shown);
        EXPECT_EQ(test::find<QPlainTextEdit>("Calculation").toPlainText().toStdString(), text);
        test::press("Close");
    });
    test::choose(diagram::ShowCalculation);
}

// Where an expression is written, the categories can be looked at in a window of their own, and dragged from there.
TEST_F(CategoryViewTest, ExpressionsOpenOnePopup) {
    const LwLevel level = products.levels()[1];
    const LwCategory first = level.categories()[0];
    builder.select(CategoriesView, level.categories()[1]);
    test::onDialog([&](QWidget& window) {
        auto& text = test::find<QPlainTextEdit>("Expression definition");
        // End goes to the last of the components, and Return on it opens the popup.
        test::find("Available Components").setFocus();
        test::key("End");
        test::key("Return");
        test::settle();
        auto& popup = dynamic_cast<DiagramPopup&>(*QApplication::activeWindow());
        test::picture(popup, "popup");
        EXPECT_EQ(popup.pane().base(), products.root());
        // Asking for a diagram while the popup is visible gives back the same window, whichever
        // dimension is asked for.
        EXPECT_EQ(&DiagramPopup::show(builder.model().dimensions()[0], builder.window), &popup);
        EXPECT_TRUE(popup.pane().reveal(first));
        const QPoint place = popup.pane().rectOf(popup.pane().selection().front()).center();
        EXPECT_NE(test::drag(*popup.pane().viewport(), place, *text.viewport(), {4, 4}), Qt::IgnoreAction);
        // The drop writes the code in quotes with a space behind it, ready for the next part of
        // the expression.
        EXPECT_EQ(text.toPlainText().toStdString(), "\"" + Edit<LwCategory>(first)->code + "\" ");
        window.activateWindow();
        // The answer is prepared before Cancel is pressed, because the question comes up during
        // that press.
        test::answer("Yes");
        test::press("Cancel");  // the popup goes with it
    });
    test::choose(diagram::ChangeToCalculated);
    test::settle();
    // The popup was a child of the expression window, so none may be left among the top-level
    // windows.
    for (const QWidget* open : QApplication::topLevelWidgets()) EXPECT_FALSE(dynamic_cast<const DiagramPopup*>(open));
}

}  // namespace
}  // namespace windows
