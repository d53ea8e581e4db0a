/*
 * Connects a view's widget with commands, the viewer pane, printing and the context menu. A
 * derived view hands its widget to fill() once and calls selectionChanged() whenever its selection
 * moves, which updates the command states and feeds the pane while it is shown.
 */
#include "builder/windows/shell/modelview.h"

#include <algorithm>

#include <QCloseEvent>
#include <QSplitter>
#include <QTreeView>
#include <QVBoxLayout>

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/viewerpane.h"
#include "desktop/printing/printlists.h"
#include "desktop/text.h"

namespace windows {

// Answers the commands of the selected object as its kind says. The handlers are made anew when another kind is
// selected.
class ModelView::Selected : public desktop::CommandTarget {
  public:
    explicit Selected(ModelView& view) : view_(view) {}

    std::span<const desktop::Handler> handlers() override {
        const LwObject object = view_.selectedObject();
        if (!object || !object.exists()) return {};
        BuilderWindow& window = view_.builder();
        const ObjectKind& kind = window.kind(object);
        // Kinds are compared by address. Going from one cube to another keeps the handlers, which
        // works because they ask for the selected object when they run. The window and the kind
        // they capture have to outlive them.
        if (std::exchange(kind_, &kind) != &kind) answer(kind, window);
        return handlers_;
    }

  private:
    void answer(const ObjectKind& kind, BuilderWindow& window) {
        handlers_.clear();
        for (const ObjectHandler& handler : kind.commands()) {
            if (handler.id == desktop::Separator) continue;
            std::function<desktop::CommandState()> state;
            if (handler.state)
                state = [this, &window, ask = handler.state] { return ask(view_.selectedObject(), window); };
            handlers_.push_back(
                {handler.id, [this, &window, run = handler.run] { run(view_.selectedObject(), window); }, state});
        }
        handlers_.push_back({Properties, [this, &window] { window.showProperties(view_.selectedObject()); }});
        // removeSelected() is virtual, so the view decides what is deleted; whatever it does runs
        // inside changeInOneStep().
        handlers_.push_back(
            {DeleteItem,
             [this, &window] { changeInOneStep(window.document().model(), [this] { view_.removeSelected(); }); },
             [this, &kind] {
                 const LwObject object = view_.selectedObject();
                 desktop::CommandState state;
                 state.caption = "&Delete " + kind.name(object);
                 state.tip = "Delete " + object.name();
                 return state;
             }});
    }

    ModelView& view_;
    const ObjectKind* kind_ = nullptr;
    // handlers() gives a span into this vector, which ends when another kind refills it.
    std::vector<desktop::Handler> handlers_;
};

// What the window inserts. A key like "Ins" counts only where the view answers its command.
class ModelView::Inserting : public desktop::CommandTarget {
  public:
    explicit Inserting(ModelView& view) : view_(view) {}

    std::span<const desktop::Handler> handlers() override {
        const std::span<const desktop::Handler> all = view_.builder().handlers();
        // Lends the window's own handler as a span of one. The window has to list InsertItem, as
        // the length is 1 whatever find gives.
        return {std::ranges::find(all, InsertItem, &desktop::Handler::id), 1};
    }

  private:
    ModelView& view_;
};

ModelView::ModelView(Document& document)
    : document_(document),
      selected_(std::make_unique<Selected>(*this)),
      inserting_(std::make_unique<Inserting>(*this)) {}
ModelView::~ModelView() = default;

BuilderWindow& ModelView::builder() const {
    return BuilderWindow::of(*this);
}

desktop::CommandTarget* ModelView::selected() {
    return selected_.get();
}
desktop::CommandTarget* ModelView::next() {
    return inserting_.get();
}

void ModelView::fill(QWidget& widget, Viewer viewer) {
    content_ = &widget;
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    if (auto* frame = qobject_cast<QFrame*>(&widget)) frame->setFrameShape(QFrame::NoFrame);
    setFocusProxy(&widget);
    // viewer_ stays null here, which the other methods take as a view without a pane.
    if (viewer == Viewer::Without) return layout->addWidget(&widget);
    constexpr int Content = 1, Pane = 3;  // their shares of the width
    auto* splitter = new QSplitter(this);
    viewer_ = new ViewerPane(splitter);
    // The pane is already in the splitter as its child. Index 0 puts the content before it, so the
    // factors below go to the content as 0 and the pane as 1.
    splitter->insertWidget(0, &widget);
    splitter->setStretchFactor(0, Content);
    splitter->setStretchFactor(1, Pane);
    splitter->setChildrenCollapsible(false);
    viewer_->hide();
    layout->addWidget(splitter);
}

void ModelView::showViewer(bool shown) {
    // isVisibleTo() tells whether the pane is shown within the view, even while the view itself is
    // hidden. Hiding is given up when settle() says no; showing doesn't ask.
    if (!viewer_ || viewer_->isVisibleTo(this) == shown || (!shown && !viewer_->settle())) return;
    // The focus proxy passes this on to the content, before Qt has to find another place for the
    // focus of a hidden pane.
    if (!shown) setFocus();
    viewer_->setVisible(shown);
    // A pane that was hidden has missed the selections since, and gets the present one here.
    selectionChanged();
}

bool ModelView::mayClose() {
    return !viewer_ || viewer_->settle();
}

// Its window asks before it closes.
void ModelView::closeEvent(QCloseEvent* event) {
    event->setAccepted(mayClose());
}

void ModelView::selectionChanged() {
    if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->changed();
    if (!viewer_ || !viewer_->isVisibleTo(this)) return;
    const LwObject object = selectedObject();
    viewer_->show(object, builder().kind(object));
}

void ModelView::refreshViewer(const Changes& changes) {
    if (viewer_) viewer_->refresh(changes);
}

bool ModelView::canPrint() const {
    return qobject_cast<QTreeView*>(content_) != nullptr;
}

// Needs a tree as content, so canPrint() is to be asked first. A view that prints something else
// has to override both.
void ModelView::print() {
    desktop::printTree(*qobject_cast<QTreeView*>(content_), {.title = printTitle()}, this);
}

std::string ModelView::printTitle() const {
    return desktop::utf8(parentWidget()->windowTitle()) + " - " + document_.title();
}

// With ViewCube from the kind and InsertItem in own, the entries are Properties, DeleteItem, a
// separator, ViewCube, a separator and InsertItem. Without a selected object only own is left.
void ModelView::showMenu(const QPoint& where, std::span<const int> own) {
    std::vector<int> entries;
    if (const LwObject object = selectedObject()) {
        entries = {Properties, DeleteItem, desktop::Separator};
        for (const ObjectHandler& handler : builder().kind(object).commands()) entries.push_back(handler.id);
        entries.push_back(desktop::Separator);
    }
    entries.insert(entries.end(), own.begin(), own.end());
    desktop::Commands::of(*this)->popUp(entries, where);
}

}  // namespace windows
