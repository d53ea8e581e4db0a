/*
 * Offers diagrams to look at and drag from, apart from the one that is edited. DiagramTools
 * attaches itself to a pane and gives it a menu and a search. DiagramPopup puts such a pane into a
 * window of its own, and show() brings up the visible one before it makes another. withDiagram()
 * hands both to an expression editor as callbacks, so that the editor needs no knowledge of the
 * builder's window.
 */
#include "builder/windows/diagram/diagrampopup.h"

#include <QApplication>
#include <QLayout>
#include <QMenu>
#include <QShortcut>

#include "builder/windows/dialogs/find/finddialog.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/guard.h"

namespace windows {

DiagramPopup& DiagramPopup::show(const LwObject& object, BuilderWindow& window, QWidget* parent) {
    DiagramPopup* popup = nullptr;
    // The open popup is found among Qt's windows, so no pointer to it has to be kept. Hidden ones
    // are passed over, since a closed popup is deleted a little later and can still be in the
    // list.
    for (QWidget* open : QApplication::topLevelWidgets())
        if (auto* one = dynamic_cast<DiagramPopup*>(open); one && one->isVisible()) popup = one;
    if (!popup) popup = new DiagramPopup(object, window, parent ? parent : &window);
    popup->setVisible(true);
    popup->raise();
    popup->activateWindow();
    return *popup;
}

DiagramPopup::DiagramPopup(const LwObject& object, BuilderWindow& window, QWidget* parent)
    : Dialog("Categories", parent), pane_(new diagram::DiagramPane(&body())) {
    constexpr QSize Least(420, 320), Usual(820, 600);
    setAttribute(Qt::WA_DeleteOnClose);
    body().layout()->addWidget(pane_);
    pane_->setMinimumSize(Least);
    addButton("Close", [this] { accept(); });
    setSizable();
    // The tools are a child of the pane, which deletes them.
    new DiagramTools(*pane_, window);
    resize(Usual);
    layout()->activate();  // its first place fits the room that it has
    const auto view = object.as<LwView>();
    pane_->open((view ? view.dimension() : LwDimension(object)).root(), view);
    pane_->setFocus();
}

// What was changed meanwhile is there when the user comes back.
void DiagramPopup::changeEvent(QEvent* event) {
    Dialog::changeEvent(event);
    // The event comes on leaving the window too; only the return is worth a refresh.
    if (event->type() == QEvent::ActivationChange && isActiveWindow()) desktop::guarded([this] { pane_->refresh(); });
}

expressions::ExpressionOptions withDiagram(const LwDimension& dimension, BuilderWindow& window) {
    expressions::ExpressionOptions options;
    // The window is captured by reference and has to outlive the options. The dimension below is
    // captured by value.
    options.equipDiagram = [&window](diagram::DiagramPane& pane) { new DiagramTools(pane, window); };
    options.openDiagram = [&window, dimension](QWidget& parent) {
        DiagramPopup::show(dimension.views()[0], window, &parent);
    };
    return options;
}

// ---- What users can do with it

DiagramTools::DiagramTools(diagram::DiagramPane& pane, BuilderWindow& window)
    : QObject(&pane), pane_(pane), window_(window) {
    using desktop::guard;
    connect(&pane, &diagram::DiagramPane::menuWanted, this, guard([this](const QPoint& where) { showMenu(where); }));
    connect(new QShortcut(QKeySequence::Find, &pane), &QShortcut::activated, this, guard([this] { find(); }));
}

void DiagramTools::showMenu(const QPoint& where) {
    auto* menu = new QMenu(&pane_);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto add = [&](const char* text, auto run) {
        // The text behind the tab is only displayed beside the entry. It sets up no shortcut; the
        // keys are handled elsewhere.
        connect(menu->addAction(QLatin1String(text)), &QAction::triggered, this, desktop::guard(run));
    };
    add("&Zoom In\tZ", [this] { pane_.zoomIn(); });
    add("Zoom Out\tShift+Z", [this] { pane_.zoomOut(); });
    add("&Fit In Window\tHome", [this] { pane_.fit(); });
    menu->addSeparator();
    add("&Find Category...\tCtrl+F", [this] { find(); });
    // popup() returns at once, so the menu lives on the heap and deletes itself when it closes.
    menu->popup(where);
}

// Looks only in the dimension that is shown.
void DiagramTools::find() {
    const LwDimension dimension = pane_.base().dimension();
    const auto show = [this](const LwCategory& category) { pane_.reveal(category); };
    // The pointer becomes null when the dialog is destroyed, and the next search makes a new one.
    // Until then the same dialog comes to the front.
    if (!find_)
        find_ = new FindDialog(window_.document().model(), window_.host(),
                               {[dimension] { return std::vector{dimension}; }, show}, pane_.window());
    find_->show();
    find_->raise();
    find_->activateWindow();
}

}  // namespace windows
