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
    for (QWidget* open : QApplication::topLevelWidgets())
        if (auto* one = dynamic_cast<DiagramPopup*>(open); one && one->isVisible()) popup = one;
    if (!popup) popup = new DiagramPopup(object, window, parent ? parent : &window);
    popup->setVisible(true);
    popup->raise();
    popup->activateWindow();
    return *popup;
}

DiagramPopup::DiagramPopup(const LwObject& object, BuilderWindow& window, QWidget* parent)
    : Dialog("Categories", parent), window_(window), pane_(new diagram::DiagramPane(&body())) {
    constexpr QSize Least(420, 320);
    setAttribute(Qt::WA_DeleteOnClose);
    body().layout()->addWidget(pane_);
    pane_->setMinimumSize(Least);
    addButton("Close", [this] { accept(); });
    setSizable();

    using desktop::guard;
    connect(pane_, &diagram::DiagramPane::menuWanted, this, guard([this](const QPoint& where) { showMenu(where); }));
    connect(new QShortcut(QKeySequence::Find, this), &QShortcut::activated, this, guard([this] { find(); }));
    const auto view = object.as<LwView>();
    pane_->open((view ? view.dimension() : LwDimension(object)).root(), view);
    pane_->setFocus();
}

// What was changed meanwhile is there when the user comes back.
void DiagramPopup::changeEvent(QEvent* event) {
    Dialog::changeEvent(event);
    if (event->type() == QEvent::ActivationChange && isActiveWindow()) desktop::guarded([this] { pane_->refresh(); });
}

void DiagramPopup::showMenu(const QPoint& where) {
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto add = [&](const char* text, auto run) {
        connect(menu->addAction(QLatin1String(text)), &QAction::triggered, this, desktop::guard(run));
    };
    add("&Zoom In\tZ", [this] { pane_->zoomIn(); });
    add("Zoom Out\tShift+Z", [this] { pane_->zoomOut(); });
    add("&Fit In Window\tHome", [this] { pane_->fit(); });
    menu->addSeparator();
    add("&Find Category...\tCtrl+F", [this] { find(); });
    menu->popup(where);
}

// Looks only in the dimension that is shown.
void DiagramPopup::find() {
    const LwDimension dimension = pane_->base().dimension();
    const auto show = [this](const LwCategory& category) { pane_->reveal(category); };
    if (!find_)
        find_ = new FindDialog(window_.document().model(), window_.host(),
                               {[dimension] { return std::vector{dimension}; }, show}, this);
    find_->show();
    find_->raise();
    find_->activateWindow();
}

}  // namespace windows
