/*
 * Keeps the open model and the child windows that show it in step. New, open and resume go through
 * replaceModel(), which asks, closes the views, exchanges the model and opens the standard views.
 * A view is found by the number of its kind, which also names its help. Changes that the host
 * reports arrive in refresh(), which hands them to the open views. viewer_ chooses between two
 * layouts, so it is set before arrange() is called.
 */
#include "builder/windows/shell/builderwindow.h"

#include <stdexcept>

#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/windows/dialogs/modelfiles/modelfiles.h"
#include "builder/windows/dialogs/recovery/recovery.h"
#include "builder/windows/shell/modelview.h"
#include "builder/windows/shell/objectsheet.h"
#include "desktop/application.h"
#include "desktop/dialogs/ask.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr char HintForHelp[] = "For Help, press F1.";

using document::WorkCopy;
// An installation with dialogs of its own keeps no list.
std::size_t recentModelCount() {
    return language::IsProductCustomized() ? 0 : 4;
}

ModelView* viewIn(desktop::ChildWindow* window) {
    return window ? dynamic_cast<ModelView*>(window->widget()) : nullptr;
}

}  // namespace

BuilderWindow::BuilderWindow(Document& document, WindowHost& host, const Registry& registry)
    : MainWindow("Loomwright"), document_(document), host_(host), registry_(registry), recent_(recentModelCount()) {
    desktop::setHelp(*this, 0);
    addHandlers();
    addCommands();
    setStatus(HintForHelp);
    updatePreferences();
    arrange();
    host_.onChange([this](const Changes& changes) { refresh(changes); });
    host_.onFreeze([this](bool frozen) { area().setUpdatesEnabled(!frozen); });
}

BuilderWindow::~BuilderWindow() {
    // The callbacks capture this window, so the host must let go of them before the window is
    // gone.
    host_.onChange({});
    host_.onFreeze({});
    closeViews();
}

BuilderWindow& BuilderWindow::of(const QWidget& widget) {
    // Begins with the widget itself and goes up by parents. A view under construction has none yet
    // and ends in the exception.
    for (const QWidget* place = &widget; place; place = place->parentWidget())
        if (const auto* window = dynamic_cast<const BuilderWindow*>(place)) return const_cast<BuilderWindow&>(*window);
    throw std::logic_error("A view stands in the builder's window only once it is made.");
}

// ---- The model

bool BuilderWindow::startNew() {
    return replaceModel([this] { document_.startNew(); });
}

bool BuilderWindow::open(const std::string& path, WorkCopy workCopy) {
    std::string file;
    std::optional<WorkCopy> chosen = workCopy;
    const bool found = desktop::guarded([&] {
        file = Document::locate(path);
        // Only Leave, the default, leads to the question. If it is cancelled, chosen is empty and
        // nothing is opened, but the path stays in the recent list; one that can't be located is
        // removed from it.
        if (workCopy == WorkCopy::Leave && document_.suspended(file)) chosen = askForRecovery(this);
    });
    if (!found) recent_.remove(path);
    if (!found || !chosen || !replaceModel([&] { document_.open(file, *chosen); })) return false;
    recent_.add(file);
    return true;
}

bool BuilderWindow::resume(const SuspendedModel& suspended) {
    return replaceModel([&] { document_.resume(suspended); });
}

bool BuilderWindow::replaceModel(const std::function<void()>& open) {
    // Asked while nothing has been touched, so "Cancel" costs nothing. The views then go before
    // the model they show is exchanged. If opening fails, no views are opened, but title and
    // commands are still brought up to date.
    if (!mayClose()) return false;
    closeViews();
    const bool opened = desktop::guarded(open);
    host_.endProgress();
    document_.changed();
    if (opened) showStandardViews();
    setStatus(HintForHelp);
    showTitle();
    commands().changed();
    return opened;
}

void BuilderWindow::showTitle() {
    setWindowTitle(desktop::qt(document_.isOpen() ? document_.title() + " - Loomwright" : "Loomwright"));
}

bool BuilderWindow::save() {
    if (document_.path().empty()) return saveAs();
    document_.save();
    return true;
}

bool BuilderWindow::saveAs() {
    const std::optional<std::string> path = chooseModelName(*this);
    if (!path) return false;
    document_.save(*path);
    recent_.add(*path);
    showTitle();
    return true;
}

bool BuilderWindow::mayClose() {
    for (ModelView* view : views())
        if (!view->mayClose()) return false;
    if (!document_.isChanged()) return true;
    // Must keep the order of the buttons, since the answer is compared with these numbers.
    enum { Yes, No, Cancel };
    const int answer = desktop::ask({.text = "Save changes to " + document_.title() + "?",
                                     .buttons = {"&Yes", "&No", "Cancel"},
                                     .mark = desktop::Mark::Question},
                                    this);
    // Yes counts only if save() succeeds: whoever cancels the choice of a name for a new model
    // keeps it open.
    return answer == No || (answer == Yes && save());
}

// ---- Views

std::vector<ModelView*> BuilderWindow::views() const {
    std::vector<ModelView*> found;
    for (desktop::ChildWindow* window : const_cast<BuilderWindow*>(this)->area().windows())
        if (ModelView* view = viewIn(window)) found.push_back(view);
    return found;
}

ModelView* BuilderWindow::activeView() const {
    return viewIn(const_cast<BuilderWindow*>(this)->area().active());
}

ModelView* BuilderWindow::showView(int view) {
    desktop::ChildWindow* window = area().find(view);
    if (!window) return showAnother(view);
    area().show(*window);
    ModelView* shown = viewIn(window);
    shown->setFocus();
    return shown;
}

ModelView* BuilderWindow::showAnother(int view) {
    const ViewKind* kind = registry_.view(view);
    if (!kind || !document_.isOpen()) return nullptr;
    ModelView* made = kind->make(document_);
    desktop::setHelp(*made, view);
    if (QWidget* content = made->focusProxy(); content && content->objectName().isEmpty())
        content->setObjectName(desktop::qt(kind->title));
    area().open(made, view, kind->title, kind->icon);
    made->showViewer(viewer_);
    return made;
}

// They are out of the window at once, but live until whoever has called is done with them.
void BuilderWindow::closeViews(int view) {
    commands().setView(nullptr);
    for (desktop::ChildWindow* window : area().windows()) {
        // 0 stands for all kinds, so no kind of view may have that number.
        if (view && window->kind() != view) continue;
        area().removeSubWindow(window);
        window->deleteLater();
    }
}

void BuilderWindow::showStandardViews() {
    closeViews();
    viewer_ = language::GetMainPreferences()[MessageId::KeyDsPreviewShowByDefault].number() != 0;
    arrange();
    // Each showView() brings its view to the front, so the last one opened would stay there. The
    // first is remembered and shown once more at the end.
    int first = 0;
    for (const ViewKind& kind : registry_.views()) {
        if (!kind.standard || !kind.standard(document_)) continue;
        showView(kind.open);
        if (!first) first = kind.open;
    }
    if (first) showView(first);
}

void BuilderWindow::arrange() {
    std::vector<desktop::Placing> layout;
    // The bool serves as index: places[0] is the place without the viewer, places[1] the one with
    // it.
    for (const ViewKind& kind : registry_.views()) layout.push_back({kind.open, kind.places[viewer_]});
    area().arrange(layout);
}

void BuilderWindow::showViewer(bool shown) {
    viewer_ = shown;
    arrange();
    for (ModelView* view : views()) view->showViewer(shown);
    if (shown) showView(SourcesView);
}

void BuilderWindow::showScope(const LwObject& object) {
    if (ModelView* map = showAnother(DimensionMapView)) map->showScope(object);
}

// ---- Objects

bool BuilderWindow::showProperties(const LwObject& object) {
    return object && kind(object).showProperties(object, *this);
}

const ObjectKind* BuilderWindow::insertedKind() const {
    const ModelView* view = activeView();
    if (!view || !document_.isOpen()) return nullptr;
    const LwObject selected = view->selectedObject();
    // The kind of the selected object goes before the one that the view inserts. Both are asked
    // about the same selected object, and the first that agrees is taken.
    for (const ObjectKind* kind : {&registry_.kind(selected), &registry_.kind(view->inserted())})
        if (kind->canInsert(selected)) return kind;
    return nullptr;
}

// Needs an active view and a kind from insertedKind(). If make() gives back an empty object,
// nothing is revealed.
void BuilderWindow::insert() {
    const ObjectKind* kind = insertedKind();
    ModelView* view = activeView();
    if (const LwObject made = kind->make(view->selectedObject(), *this)) view->reveal(made);
}

void BuilderWindow::refresh(const Changes& changes) {
    document_.changed();
    showTitle();
    // Guarded one by one, so that a view that fails doesn't keep the others from being refreshed.
    for (ModelView* view : views()) desktop::guarded([&] { view->refresh(changes); });
    commands().changed();
}

void BuilderWindow::updatePreferences() {
    document_.updatePreferences();
    area().setSnapRange(language::GetMainPreferences().GetWindowSnapRange());
    for (ModelView* view : views()) view->preferencesChanged();
}

}  // namespace windows
