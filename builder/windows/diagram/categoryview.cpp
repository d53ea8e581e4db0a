/*
 * Shows the categories of a dimension, or what a view shows of it, in an editable diagram beside
 * two trees, one of dimensions and one of user classes. A choice in the current tree goes through
 * followIndex() to open(), which points the editor at it and reveals it in the tree of dimensions.
 * While the trees are moved by code, following_ is set, so that their selection doesn't come back
 * as a choice. Commands that a tree doesn't handle go on to the view, whose handlers are the
 * editor's and one more. What the editor needs from the window, such as sheets and questions, it
 * asks through DiagramHost.
 */
#include "builder/windows/diagram/categoryview.h"

#include <QKeyEvent>
#include <QSplitter>
#include <QTabWidget>
#include <QVBoxLayout>

#include "builder/diagram/diagramprint.h"
#include "builder/language/strings.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/diagram/diagrampopup.h"
#include "builder/windows/diagram/pagesdialog.h"
#include "builder/windows/dialogs/datewizard/datewizard.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/objectsheet.h"
#include "builder/windows/views/trees/objecttree.h"
#include "desktop/commands/flowbar.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {

using diagram::DiagramEditor;
using diagram::DiagramPane;
using Seen = modelaccess::ViewKind;  // how much of a dimension

// A tree beside the diagram. What it doesn't answer itself the diagram does.
class CategoryView::Index : public ObjectTree {
  public:
    Index(CategoryView& view, const TreeShape& shape) : ObjectTree(view.document(), shape), view_(view) {
        // Keys arrive at the focus proxy and not at this widget, so the filter has to watch the
        // proxy.
        focusProxy()->installEventFilter(this);
    }
    CommandTarget* next() override { return &view_; }
    std::span<const desktop::Handler> handlers() override { return handlers_; }
    // A view goes when its user class sees as much as the class above again.
    void removeSelected() override {
        // With an owner the view stands under a user class, and removing it means resetting what
        // that class sees. A view without an owner is removed like other objects.
        if (const auto view = selectedObject().as<LwView>(); view && selectedOwner())
            return LwUserClass(selectedOwner()).resetView(view.dimension());
        ObjectTree::removeSelected();
    }

  private:
    // What the selected user class sees of the selected dimension.
    void changeView(Seen kind) {
        const LwUserClass userClass(selectedOwner());
        const LwDimension dimension = selectedObject().as<LwView>().dimension();
        changeInOneStep(document().model(), [&] {
            // Seeing all categories is reached by a reset, so no part of that kind is written
            // below.
            if (kind == Seen::AllCategories) return userClass.resetView(dimension);
            Edit<LwUserClass> edit(userClass);
            std::vector<Subset::Part>& parts = edit->subset.dimensions;
            // The old part goes before the new one is added, so that the class doesn't get two
            // parts for one dimension. With parts {Products: omitted, Years: custom}, choosing
            // custom for Products leaves {Years: custom, Products: custom}.
            std::erase_if(parts, [&](const Subset::Part& part) { return part.dimension == dimension; });
            parts.push_back({dimension, kind});
            edit.update();
        });
        // The class may now see the dimension through another view object, so the view is looked
        // up again. Selecting it together with its class lets the next command work on the same
        // row.
        select({viewOf(userClass, dimension), userClass});
    }
    // Whether the selected view can become one of this kind.
    desktop::CommandState stateOf(Seen kind) {
        const auto view = selectedObject().as<LwView>();
        // Without a user class as owner there is nobody whose sight could be changed, so the
        // commands are disabled for views in the tree of dimensions.
        if (!view || !selectedOwner()) return false;
        const Edit<LwView> now(view);
        // A view of its own is offered while the class still uses one that belongs to another
        // class or to none. An omitted dimension has to be reset first.
        if (kind == Seen::Custom) return now->kind != Seen::OmitDimension && now->userClass != selectedOwner();
        return now->kind != kind;
    }
    desktop::Handler handler(int id, Seen kind) {
        return {id, [this, kind] { changeView(kind); }, [this, kind] { return stateOf(kind); }};
    }

    // Letters look for rows here, though they are commands in the diagram.
    bool eventFilter(QObject* tree, QEvent* event) override {
        if (event->type() != QEvent::ShortcutOverride) return ObjectTree::eventFilter(tree, event);
        const auto* key = static_cast<QKeyEvent*>(event);
        const bool letter = !key->text().isEmpty() && key->text().front().isPrint();
        // Qt sends ShortcutOverride before it looks for a shortcut, and accepting it makes the key
        // an ordinary key press for the tree. C and Shift+Z are kept for the tree that way;
        // Ctrl+Z, and keys without printable text such as Del, stay commands.
        if (!letter || key->modifiers() & (Qt::ControlModifier | Qt::AltModifier)) return false;
        event->accept();
        return true;
    }

    CategoryView& view_;
    const std::vector<desktop::Handler> handlers_{handler(OmitDimension, Seen::OmitDimension),
                                                  handler(ResetView, Seen::AllCategories),
                                                  handler(UseCustomView, Seen::Custom)};
};

CategoryView::CategoryView(Document& document)
    : ModelView(document), index_(new QTabWidget), bar_(new desktop::FlowBar), editor_(new DiagramEditor(*this)) {
    constexpr int IndexWidth = 190;
    auto* splitter = new QSplitter(this);
    auto* side = new QWidget(splitter);
    auto* column = new QVBoxLayout(side);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(bar_);
    column->addWidget(editor_, 1);
    editor_->setFrameShape(QFrame::NoFrame);
    // The side column entered the splitter when it was created as its child, so position 0 puts
    // the trees to its left.
    splitter->insertWidget(0, index_);
    // The widths start as 190 to 760. Room that is gained later goes to the diagram, the only part
    // with a stretch factor.
    splitter->setSizes({IndexWidth, 4 * IndexWidth});
    splitter->setStretchFactor(1, 1);
    splitter->setChildrenCollapsible(false);
    index_->setDocumentMode(true);
    dimensions_ = addIndex(dimensionTree, MessageId::KindDimension);
    userClasses_ = addIndex(userClassViewTree, MessageId::KindUserClass);
    fill(*splitter);
    setFocusProxy(editor_);

    // The editor's handlers are copied once, so the editor must exist by now. Their order is kept
    // and the view's own command follows them.
    handlers_.assign(editor_->handlers().begin(), editor_->handlers().end());
    handlers_.push_back({GenerateDateCategories, [this] { generateDatesOf(editor_->base().dimension(), builder()); },
                         [this] {
                             // The open diagram is checked first, so base() is only asked for a
                             // dimension when there is one.
                             return desktop::CommandState(editor_->isOpen() && editor_->base().dimension().kind() ==
                                                                                   ObjectType::DateDimension);
                         }});

    using desktop::guard;
    connect(index_, &QTabWidget::currentChanged, this, guard([this](int) {
                // The selection of the tree that came to the front decides what is shown. If that
                // is shown already, open() returns early, which is why the refresh below is a call
                // of its own.
                followIndex();
                editor_->refresh();  // what can be changed depends on it
            }));
    connect(editor_, &DiagramPane::selectionChanged, this, guard([this] { selectionChanged(); }));
    connect(editor_, &DiagramPane::menuWanted, this, guard([this](const QPoint& where) {
                std::vector<int> entries;
                // selectedObject() is empty while a view is shown, even when something is chosen
                // in the diagram. In that case these two entries are put in front here.
                if (!selectedObject() && editor_->chosen().any())
                    entries = {Properties, DeleteItem, desktop::Separator};
                for (const desktop::Command& command : diagram::diagramTable()) entries.push_back(command.id);
                entries.insert(entries.end(), {desktop::Separator, FindCategory});
                showMenu(where, entries);
            }));
    // The first dimension is shown at the start. In a model without dimensions the diagram stays
    // closed until refresh() finds one.
    if (!document.model().dimensions().empty()) open(document.model().dimensions()[0]);
}

CategoryView::~CategoryView() = default;

CategoryView::Index* CategoryView::addIndex(const TreeShape& shape, MessageId title) {
    auto* index = new Index(*this, shape);
    index->onChosen([this] { followIndex(); });
    index_->addTab(index, desktop::qt(language::LoadStringT(title)));
    return index;
}

// The toolbar's actions are the window's, which it only has once it is shown.
void CategoryView::showEvent(QShowEvent* event) {
    // Show events come again each time the view reappears, so a bar that has actions is left
    // alone. If the window's commands can't be found yet, the next show event tries again.
    if (bar_->actions().isEmpty())
        if (desktop::Commands* commands = desktop::Commands::of(*this)) {
            std::vector<int> ids(diagram::diagramToolbar().begin(), diagram::diagramToolbar().end());
            ids.insert(ids.end(), {desktop::Separator, FindCategory});
            commands->fill(*bar_, ids);
        }
    ModelView::showEvent(event);
}

// ---- What is shown

void CategoryView::followIndex() {
    // open() and refresh() move the selection in the trees themselves. Without this return, such a
    // move would open something in the middle of their work.
    if (following_) return;
    // The cast holds because addIndex() is the only place that adds tabs, and it adds nothing but
    // an Index.
    const auto* index = static_cast<Index*>(index_->currentWidget());
    // Other rows, such as a user class itself, leave the diagram as it is.
    if (const LwObject chosen = index->selectedObject(); chosen.as<LwDimension>() || chosen.as<LwView>()) open(chosen);
}

void CategoryView::open(const LwObject& object) {
    // Opening what is already shown would start the diagram afresh for nothing. An empty object
    // gets past this test while a diagram is open, and then clears it.
    if (object == shown_ && editor_->isOpen()) return;
    const auto view = object.as<LwView>();
    const LwDimension dimension = view ? view.dimension() : object.as<LwDimension>();
    shown_ = object;
    // An object that is neither a dimension nor a view gives an empty category, and the diagram
    // shows nothing.
    editor_->open(dimension ? dimension.root() : LwCategory(), view);
    following_ = true;
    // A view that belongs to a user class isn't looked for in the tree of dimensions, whose
    // selection stays where it was.
    const bool ofClass = view && Edit<LwView>(view)->userClass;
    if (object && !ofClass) dimensions_->reveal(object);
    following_ = false;
    // Going from a dimension to a view, or back, changes what selectedObject() answers, so this is
    // reported even if no box was clicked.
    selectionChanged();
}

void CategoryView::refresh(const Changes& changes) {
    if (!document().isOpen()) return;
    // Rebuilding the trees can move their selection, which must not open another diagram before
    // shown_ has been checked below.
    following_ = true;
    dimensions_->refresh(changes);
    userClasses_->refresh(changes);
    following_ = false;
    // The handle outlives its object: after the shown dimension is deleted, shown_ is still set
    // but exists() is false. It is emptied, and the first remaining dimension takes its place.
    if (shown_ && !shown_.exists()) shown_ = {};
    if (!shown_ && !document().model().dimensions().empty()) return open(document().model().dimensions()[0]);
    // This is also reached when no dimension is left, so the editor itself has to cope with a root
    // that is gone.
    editor_->refresh();
}

LwObject CategoryView::selectedObject() const {
    return editor_->view() ? LwObject() : editor_->selectedObject();
}

bool CategoryView::reveal(const LwObject& object) {
    if (object.as<LwDimension>() || object.as<LwView>()) return open(object), true;
    const auto level = object.as<LwLevel>();
    const auto category = object.as<LwCategory>();
    if (!level && !category) return false;
    const LwDimension dimension = level ? level.dimension() : category.dimension();
    // A view of the right dimension stays open here, so that a category can be revealed within it.
    // Only another dimension, or no diagram at all, makes a new one open.
    if (!editor_->base() || editor_->base().dimension() != dimension) open(dimension);
    if (editor_->reveal(object)) return true;
    open(dimension);  // the view hides it
    // The result is false only if the object isn't found in the whole dimension either.
    return editor_->reveal(object);
}

void CategoryView::preferencesChanged() {
    editor_->preferencesChanged();
    dimensions_->preferencesChanged();
    userClasses_->preferencesChanged();
}

void CategoryView::print() {
    const auto choose = [this](diagram::Pages& pages) { return PagesDialog(pages, *editor_).run(); };
    diagram::DiagramPrint(*editor_, printTitle(), choose).run(this);
}

// ---- What the diagram asks for

bool CategoryView::showProperties(const LwObject& object) {
    return builder().showProperties(object);
}

LwObject CategoryView::insert(Edit<LwCategory> category) {
    // A category that is put directly under the root, or under a special category, gets the sheet
    // for special categories. Anywhere else it gets the ordinary one.
    const bool special =
        LwCategory(category.place()).isSpecial() || LwCategory(category.place()).categoryKind() == CategoryKind::Root;
    const ObjectKind& kind = builder().registry().kind(special ? ObjectType::SpecialCategory : ObjectType::Category);
    ObjectSheet sheet(builder(), kind, editedCopy(kind, std::move(category)));
    // An empty object tells the editor that the sheet was cancelled. Otherwise the object comes
    // from the sheet's copy, because the edit that was passed in has been moved from.
    return sheet.run() ? sheet.edited().object() : LwObject();
}
LwObject CategoryView::insert(Edit<LwLevel> level) {
    const ObjectKind& kind = builder().registry().kind(ObjectType::Level);
    ObjectSheet sheet(builder(), kind, editedCopy(kind, std::move(level)));
    return sheet.run() ? sheet.edited().object() : LwObject();
}

void CategoryView::editCalculation(const LwCategory& category) {
    Edit<LwCategory> edit(category);
    // What is calculated already is changed in its sheet.
    if (category.isCalculated()) return expressions::showCalculation(this, category.name(), edit->expression);
    const auto text = expressions::editExpression(this, LwExpression(edit), textOf(MessageId::CategoryCalculation),
                                                  withDiagram(category.dimension(), builder()));
    // No text, or the text that was there before, ends the matter without a change to the model.
    if (!text || *text == edit->expression) return;
    editor_->change([&] {
        edit->expression = *text;
        // A category without a label takes the expression as its label; one that has a label keeps
        // it.
        if (edit->label.empty()) edit->label = *text;
        edit.update();
    });
}

Answer CategoryView::ask(const Message& question) {
    return windows::ask(question);
}
// This depends on the tab in front and not on what the diagram shows, so a change of tabs has to
// refresh the editor.
bool CategoryView::isRestricted() const {
    return index_->currentWidget() == userClasses_;
}

// ---- The kind of view

// The dimension of what is selected elsewhere comes up.
static void showCategories(BuilderWindow& window) {
    // The selection is read before showView(), which can make another view the active one.
    LwObject selected = window.activeView() ? window.activeView()->selectedObject() : LwObject();
    // A drill-down path can't be revealed by this view, so its dimension stands in for it.
    if (const auto path = selected.as<LwDrillDown>()) selected = path.dimension();
    ModelView* view = window.showView(CategoriesView);
    // For kinds that reveal() doesn't know it returns false, and the view keeps what it showed.
    if (view && selected && selected.exists()) view->reveal(selected);
}

void addCategoryView(Registry& registry) {
    registry.add(ViewKind{.open = CategoriesView,
                          .title = "Categories",
                          .icon = "category",
                          .places = {{0.125f, 0.125f, 0.75f, 0.75f}, {0.125f, 0.125f, 0.75f, 0.75f}},
                          .make = [](Document& document) -> ModelView* { return new CategoryView(document); }});
    registry.add(ModelCommand{.id = CategoriesView, .run = showCategories});
    registry.add(diagram::diagramTable(), DiagramMenu);
}

}  // namespace windows
