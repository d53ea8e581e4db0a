#include "client/windows/program/clientwindow.h"

#include <QAction>
#include <QMenu>
#include <QStatusBar>

#include "client/windows/report/reportcommands.h"
#include "client/windows/report/reportwindow.h"
#include "desktop/commands/toolbars.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/guard.h"

namespace windows {
namespace {

using desktop::Command;
using desktop::Separator;

constexpr std::size_t RecentReportCount = 4;
constexpr int ReportKind = 1;  // of child windows

constexpr Command windowCommands[] = {
    {FileMenu, "&File"},
    {EditMenu, "&Edit"},
    {ViewMenu, "&View"},
    {ExploreMenu, "E&xplore"},
    {WindowMenu, "&Window"},
    {OpenReport, "&Open...", "Opens a report or a cube.\nOpen", "Ctrl+O", "document-open"},
    {CloseReport, "&Close", "Closes the report.\nClose", "Ctrl+W"},
    {SaveReport, "&Save", "Saves the report.\nSave", "Ctrl+S", "document-save"},
    {SaveReportAs, "Save &As...", "Saves the report under a new name.\nSave as", "Ctrl+Shift+S"},
    {RecentReports, "Recent Files"},
    {Quit, "E&xit", "Ends the program.\nExit", "Ctrl+Q"},
    {ShowStatusLine, "&Status Bar", "Shows or hides the status bar.\nStatus bar"},
    {CustomizeToolbars, "&Customize Toolbars...", "Chooses what stands on the toolbars.\nCustomize toolbars"},
    {WindowList, "Windows"},
};

}  // namespace

ClientWindow::ClientWindow(const Registry& registry)
    : MainWindow("Quellmark"), registry_(registry), recent_(RecentReportCount) {
    addHandlers();
    addCommands();
    setStatus("For Help, press F1.");
}

ClientWindow::~ClientWindow() {
    commands().setView(nullptr);
    for (desktop::ChildWindow* window : area().windows()) delete window;  // before the server that they ask
}

void ClientWindow::addCommands() {
    desktop::Commands& all = commands();
    all.add(windowCommands);
    all.add(registry_.commands());
    std::map<int, std::vector<int>> menus = {
        {FileMenu,
         {OpenReport, CloseReport, Separator, SaveReport, SaveReportAs, Separator, RecentReports, Separator, Quit}},
        {EditMenu, {}},
        {ViewMenu, {ShowStatusLine, CustomizeToolbars}},
        {ExploreMenu, {}},
        {WindowMenu, {WindowList}},
    };
    for (const auto& [menu, entries] : registry_.menus()) {
        std::vector<int>& known = menus[menu];
        known.insert(known.end(), entries.begin(), entries.end());
    }
    for (const auto& [menu, entries] : menus) all.setMenu(menu, entries);
    all.setList(RecentReports, [this] { return recent_.entries([this](const std::string& path) { open(path); }); });
    all.setList(WindowList, [this] { return area().entries(); });
    showMenus({FileMenu, EditMenu, ViewMenu, ExploreMenu, WindowMenu});
    addToolbar("Standard", {OpenReport, SaveReport, Separator, registry_.actions()[0].id, registry_.actions()[1].id});
}

void ClientWindow::addHandlers() {
    const auto isOpen = [this] { return active() != nullptr; };
    handlers_ = {
        {OpenReport,
         [this] {
             if (const std::string path = chooseToOpen(); !path.empty()) open(path);
         }},
        {CloseReport, [this] { area().active()->close(); }, isOpen},
        {SaveReport, [this] { active()->save(); }, isOpen},
        {SaveReportAs, [this] { active()->saveAs(); }, isOpen},
        {Quit, [this] { close(); }},
        {ShowStatusLine, [this] { statusBar()->setVisible(statusBar()->isHidden()); },
         [this] { return desktop::CommandState::ticked(!statusBar()->isHidden()); }},
        {CustomizeToolbars, [this] { toolbars().customize(this); }},
    };
}

ReportWindow* ClientWindow::open(const std::string& source, grid::Mode mode) {
    ReportWindow* shown = nullptr;
    const bool isOpen = desktop::guarded([&] {
        report::ReportOptions options;
        options.mode = mode;
        shown = new ReportWindow({server_, user_, reports_, options}, source, registry_);
    });
    if (!isOpen) {
        recent_.remove(source);
        return nullptr;
    }
    desktop::ChildWindow* window = area().open(shown, ReportKind, shown->title());
    // Closing has its key as a command; Qt's own menu of the window would take it, too.
    for (QAction* entry : window->systemMenu()->actions()) entry->setShortcuts(QList<QKeySequence>());
    if (area().windows().size() == 1) window->showMaximized();
    shown->setFocus();
    recent_.add(source);
    return shown;
}

ReportWindow* ClientWindow::openArgument(std::string_view argument) {
    for (const auto& [prefix, mode] : {std::pair{"/E=", grid::Mode::Explorer}, {"/R=", grid::Mode::Reporter}})
        if (argument.starts_with(prefix)) return open(std::string(argument.substr(3)), mode);
    return open(std::string(argument));
}

ReportWindow* ClientWindow::active() const {
    desktop::ChildWindow* window = const_cast<ClientWindow*>(this)->area().active();
    return window ? dynamic_cast<ReportWindow*>(window->widget()) : nullptr;
}

bool ClientWindow::mayClose() {
    for (desktop::ChildWindow* window : area().windows())
        if (auto* report = dynamic_cast<ReportWindow*>(window->widget()); report && !report->mayClose()) return false;
    return true;
}

}  // namespace windows
