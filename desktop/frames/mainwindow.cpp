#include "desktop/frames/mainwindow.h"

#include <QCloseEvent>
#include <QLabel>
#include <QMenuBar>
#include <QScreen>
#include <QStatusBar>
#include <QToolBar>

#include "desktop/drawing.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace desktop {
namespace {

constexpr char Name[] = "Main window";

}  // namespace

MainWindow::MainWindow(const std::string& title)
    : commands_(new Commands(*this, *this)), area_(new FrameArea(this)), status_(new QLabel(this)) {
    setObjectName(Name);
    setWindowTitle(qt(title));
    setCentralWidget(area_);
    setContextMenuPolicy(Qt::NoContextMenu);
    status_->setObjectName("status");
    status_->setContentsMargins(space::Tight, 0, 0, 0);
    statusBar()->addWidget(status_, 1);
    statusBar()->setSizeGripEnabled(false);
    connect(area_, &QMdiArea::subWindowActivated, commands_, &Commands::changed);
}

void MainWindow::showMenus(const std::vector<int>& menus) {
    commands_->fill(*menuBar(), menus);
    menuBar()->installEventFilter(this);
}

QToolBar* MainWindow::addToolbar(const std::string& name, const std::vector<int>& ids) {
    auto* bar = new QToolBar(qt(name), this);
    bar->setObjectName(qt(name));
    bar->setMovable(false);
    commands_->fill(*bar, ids);
    addToolBar(bar);
    return bar;
}

void MainWindow::setStatus(const std::string& text) {
    status_->setText(qt(text));
}

void MainWindow::closeEvent(QCloseEvent* event) {
    bool closes = false;
    guarded([&] { closes = mayClose(); });
    event->setAccepted(closes);
    if (closes) Remembered(Name).keepPlace(*this);
}

void MainWindow::showEvent(QShowEvent* event) {
    if (!std::exchange(opened_, true) && !Remembered(Name).restorePlace(*this) && !testAttribute(Qt::WA_Resized))
        resize(screen()->availableSize() * 4 / 5);
    QMainWindow::showEvent(event);
    commands_->changed();
}

// The icon that Qt puts before the menus for a maximised child window says nothing that its title doesn't.
bool MainWindow::eventFilter(QObject* object, QEvent* event) {
    if (object == menuBar() && event->type() == QEvent::LayoutRequest)
        if (QWidget* sign = menuBar()->cornerWidget(Qt::TopLeftCorner)) sign->hide();
    return QMainWindow::eventFilter(object, event);
}

}  // namespace desktop
