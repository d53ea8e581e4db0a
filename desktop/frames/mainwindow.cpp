/*
 * Puts together the main window's commands, toolbars, child window area and status line, and
 * carries its size and place from one run to the next. The constructor makes the parts;
 * showMenus() and addToolbar() then fill them with the program's command numbers. The place is
 * restored at the first show and kept when a close is accepted. `commands_` is told of changes
 * when the window is shown and when another child window becomes active.
 */
#include "desktop/frames/mainwindow.h"

#include <QCloseEvent>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QScreen>
#include <QStatusBar>
#include <QToolBar>

#include "desktop/commands/toolbars.h"
#include "desktop/drawing.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"
#include "desktop/text.h"
#include "desktop/texts.h"

namespace desktop {
namespace {

// Under this name the place is both kept and looked up, so the two stay in step.
constexpr char Name[] = "Main window";

}  // namespace

MainWindow::MainWindow(const std::string& title)
    : commands_(new Commands(*this, *this)),
      area_(new FrameArea(this)),
      toolbars_(std::make_unique<Toolbars>(*commands_)),
      status_(new QLabel(this)) {
    setObjectName(Name);
    setWindowTitle(qt(title));
    setCentralWidget(area_);
    status_->setObjectName("status");
    status_->setContentsMargins(space::Tight, 0, 0, 0);
    statusBar()->addWidget(status_, 1);
    statusBar()->setSizeGripEnabled(false);
    connect(area_, &QMdiArea::subWindowActivated, commands_, &Commands::changed);
}

// Defined here because the header only declares Toolbars, and the unique_ptr needs the whole type
// to delete it.
MainWindow::~MainWindow() = default;

void MainWindow::showMenus(const std::vector<int>& menus) {
    toolbars_->addMenus(menus);
    commands_->fill(*menuBar(), menus);
    // Lets eventFilter() see the menu bar's layout requests.
    menuBar()->installEventFilter(this);
}

QToolBar* MainWindow::addToolbar(const std::string& name, const std::vector<int>& ids) {
    auto* bar = new QToolBar(qt(name), this);
    bar->setObjectName(qt(name));
    bar->setMovable(false);
    addToolBar(bar);
    toolbars_->add(name, *bar, ids);
    return bar;
}

// Made anew at each call, so it lists the toolbars as they are now. The menu belongs to the
// caller.
QMenu* MainWindow::createPopupMenu() {
    auto* menu = new QMenu(this);
    commands_->append(*menu, toolbars_->entries());
    menu->addSeparator();
    commands_->append(*menu,
                      {{.caption = utf8(shown(Text::CustomizeEntry)), .run = [this] { toolbars_->customize(this); }}});
    return menu;
}

void MainWindow::setStatus(const std::string& text) {
    status_->setText(qt(text));
}

void MainWindow::closeEvent(QCloseEvent* event) {
    // Stays false when mayClose() doesn't get to return an answer, so the window remains open.
    bool closes = false;
    guarded([&] { closes = mayClose(); });
    event->setAccepted(closes);
    if (closes) Remembered(Name).keepPlace(*this);
}

void MainWindow::showEvent(QShowEvent* event) {
    // Only the first show sets the size; later ones leave the window as the user has it. With no
    // place to restore and no size set by the program, it takes four fifths of the free screen:
    // 1536 by 832 of 1920 by 1040.
    if (!std::exchange(opened_, true) && !Remembered(Name).restorePlace(*this) && !testAttribute(Qt::WA_Resized))
        resize(screen()->availableSize() * 4 / 5);
    QMainWindow::showEvent(event);
    commands_->changed();
}

// The icon that Qt puts before the menus for a maximised child window says nothing that its title doesn't.
bool MainWindow::eventFilter(QObject* object, QEvent* event) {
    // Looked up at each request, as Qt may set the sign long after the menus were filled. The
    // event itself still goes on to the menu bar.
    if (object == menuBar() && event->type() == QEvent::LayoutRequest)
        if (QWidget* sign = menuBar()->cornerWidget(Qt::TopLeftCorner)) sign->hide();
    return QMainWindow::eventFilter(object, event);
}

}  // namespace desktop
