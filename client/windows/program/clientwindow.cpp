/*
 * Ties the reports to their commands, menus and status line. The constructor merges the window's
 * own commands with those of the registry and binds handlers, which mostly act on the active child
 * window. Opening a source and duplicating a report both end in add(), which wraps the report in a
 * child window and connects its signals to the status line and the recent files. A lost connection
 * takes a path of its own: the notice is held until the user is idle, then one question decides
 * for all remote reports.
 */
#include "client/windows/program/clientwindow.h"

#include <map>

#include <QAction>
#include <QDragEnterEvent>
#include <QIcon>
#include <QMenu>
#include <QMimeData>
#include <QStatusBar>
#include <QSysInfo>

#include "client/page/actions/reportactions.h"
#include "client/report/explanations.h"
#include "client/report/report.h"
#include "client/support/texts/texts.h"
#include "client/windows/dialogs/finddialog.h"
#include "client/windows/format/formatcommands.h"
#include "client/windows/program/displaynavigator.h"
#include "client/windows/program/help.h"
#include "client/windows/program/oldmenu.h"
#include "client/windows/report/contextmenu.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/report/reportview.h"
#include "client/windows/report/reportwindow.h"
#include "desktop/application.h"
#include "desktop/commands/toolbars.h"
#include "desktop/dialogs/ask.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/guard.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

using desktop::Command;
using desktop::Separator;

constexpr int ReportKind = 1;  // of child windows
// Stands in the status line whenever showStatus() has no current place to name.
constexpr char Idle[] = "For Help, press F1.";

// A row only describes a command: its id, its label with "&" before the access key, a sentence
// with a short name behind the line break, its key and its icon. What the command does is bound
// apart, for instance in addHandlers() or addLists(), so a new row alone does nothing.
constexpr Command windowCommands[] = {
    {FileMenu, "&File"},
    {EditMenu, "&Edit"},
    {ViewMenu, "&View"},
    {ExploreMenu, "E&xplore"},
    {CalculateMenu, "&Calculate"},
    {FormatMenu, "F&ormat"},
    {DisplayMenu, "&Display"},
    {WindowMenu, "&Window"},
    {HelpMenu, "&Help"},
    {NewReport, "&New...", "Creates a new report.\nNew", "Ctrl+N", "document-new"},
    {OpenReport, "&Open...", "Opens an existing report.\nOpen", "Ctrl+O", "document-open"},
    {CloseReport, "&Close", "Closes the active report.\nClose", "Ctrl+W"},
    {CloseAll, "Close A&ll", "Closes all open reports.\nClose All"},
    {SaveReport, "&Save", "Saves the active report.\nSave", "Ctrl+S", "document-save"},
    {SaveReportAs, "Save &As...", "Saves the active report with a new name.\nSave As", "Ctrl+Shift+S"},
    {RecentReports, "Recent Files"},
    {SendReport, "Sen&d...", "Sends the active report through electronic mail.\nSend"},
    {ShowHelp, "&Contents", "Opens the help.\nHelp", "", "help-contents"},
    {TakeTour, "Quick &Tour", "Starts the Quellmark Quick Tour.\nQuick Tour"},
    {ShowRoadmap, "Road&map", "Describes the documentation available with Quellmark.\nRoadmap"},
    {BooksMenu, "&Online Books"},
    {BookList, "Books"},
    {MoreHelpList, "Release notes and web support"},
    {QueryToolList, "Query tool"},
    {AboutProgram, "&About Quellmark", "Shows the version number, system information, and copyright.\nAbout"},
    {Quit, "E&xit", "Quits the application.\nExit", "Ctrl+Q"},
    {Cut, "Cu&t", "Cuts the selection and puts it on the clipboard.\nCut", "Ctrl+X", "edit-cut"},
    {Copy, "&Copy", "Copies the selection and puts it on the clipboard.\nCopy", "Ctrl+C", "edit-copy"},
    {Paste, "&Paste", "Inserts clipboard contents.\nPaste", "Ctrl+V", "edit-paste"},
    {FindInReport, "&Find...", "Finds labels in the report.\nFind", "Ctrl+F", "edit-find"},
    {FindNext, "Find &Next", "Goes to the next match.\nFind next", "F3"},
    {FindPrevious, "Find Pre&vious", "Goes to the previous match.\nFind previous", "Shift+F3"},
    {ShowPreferences, "Pr&eferences...", "Changes the default settings for new reports.\nPreferences"},
    {ShowStatusLine, "&Status Bar", "Shows or hides the status bar.\nStatus bar"},
    {ToolbarMenu, "&Toolbars"},
    {ToolbarList, "Toolbars"},
    {CustomizeToolbars, "&Customize...", "Customizes menus and toolbars.\nCustomize Menu and Toolbars"},
    {ViewNormal, "&Normal", "Fills the window with the report.\nNormal"},
    {ViewPageWidth, "Page &Width", "Shows the page as wide as the window.\nPage Width"},
    {ViewPageLayout, "Page &Layout", "Shows the whole page as it will be printed.\nPage Layout"},
    {NextPane, "Next &Pane", "Goes to the next pane of the report.\nNext pane", "F6"},
    {NewExplorerReport, "New &Explorer Report", "Creates an Explorer report of what the active report shows."},
    {NewReporterReport, "New &Reporter Report", "Creates a Reporter report of what the active report shows."},
    {Cascade, "&Cascade", "Arranges the windows one over another.\nCascade"},
    {TileWindows, "&Tile", "Arranges the windows beside each other.\nTile"},
    {WindowList, "Windows"},
    {DrillUpList, "Categories above"},
    {DrillDownList, "Categories below"},
};

}  // namespace

// The size of recent_ comes from preferences_, which is read by its initializer in the class. This
// works because members are initialized in the order of their declaration, and preferences_ is
// declared before recent_. Moving recent_ above it would read a preference that does not exist
// yet.
ClientWindow::ClientWindow(const Registry& registry)
    // Without a title of its own: the desktop adds the program's name to that of the report.
    : MainWindow(""),
      registry_(registry),
      navigator_(new DisplayNavigator(this)),
      recent_(static_cast<std::size_t>(preferences_.recentFiles)) {
    // Without this Qt would not deliver the events that dragEnterEvent() and dropEvent() handle.
    setAcceptDrops(true);
    setWindowIcon(QIcon(QStringLiteral(":/icons/quellmark.svg")));
    desktop::setHelp(*this, HelpContents);
    // The window can also exist without a running Application; then these two hooks are left out.
    if (desktop::Application* program = desktop::Application::running()) {
        program->onFailure(showFailure);
        program->onHelp(showHelp);
    }
    addHandlers();
    addCommands();
    // Qt also emits this when the last window is deactivated, with no window given. The argument
    // is therefore ignored and showStatus() asks active() itself, which may be null.
    connect(&area(), &QMdiArea::subWindowActivated, this, [this] { showStatus(); });
    user_.onConnectionLost([this](const std::string& message) { reconnectLater(message); });
    statusBar()->addPermanentWidget(navigator_);
    setStatus(Idle);
}

ClientWindow::~ClientWindow() {
    // The windows are deleted by hand because Qt would delete them only in the destructor of a
    // base class. By then server_, user_ and reports_, which the reports were made with, would be
    // gone already.
    commands().setView(nullptr);
    for (desktop::ChildWindow* window : area().windows()) delete window;  // before the server that they ask
}

// Commands are added first, then menus are put together from their ids, then the lists and
// toolbars that refer to the same ids.
void ClientWindow::addCommands() {
    desktop::Commands& all = commands();
    all.add(windowCommands);
    all.add(registry_.commands());
    // Holds the window's own entries. Edit, Explore, Calculate, Format and Display are not among
    // them, so these menus have entries only when the registry brings some.
    std::map<int, std::vector<int>> menus = {
        {FileMenu,
         {NewReport, OpenReport, CloseReport, CloseAll, Separator, SaveReport, SaveReportAs, SetUpPage, PrintReport,
          SendReport, Separator, QueryToolList, Separator, RecentReports, Separator, Quit}},
        {ViewMenu,
         {ViewNormal, ViewPageWidth, ViewPageLayout, Separator, NextPane, Separator, ToolbarMenu, ShowStatusLine,
          ShowExplanation}},
        {ToolbarMenu, {ToolbarList, Separator, CustomizeToolbars}},
        {HelpMenu, {ShowHelp, TakeTour, ShowRoadmap, BooksMenu, MoreHelpList, Separator, AboutProgram}},
        {BooksMenu, {BookList}},
        {WindowMenu, {NewExplorerReport, NewReporterReport, Separator, Cascade, TileWindows, Separator, WindowList}},
    };
    // Entries of the registry go behind the window's own, and a menu that is not in the map yet is
    // created by the lookup. An entry for the View menu, for example, lands after ShowExplanation.
    for (const auto& [menu, entries] : registry_.menus()) {
        std::vector<int>& known = menus[menu];
        known.insert(known.end(), entries.begin(), entries.end());
    }
    for (const auto& [menu, entries] : menus) all.setMenu(menu, entries);
    addLists();
    std::vector<int> shown;
    // Walks the ids by number, so the order in which the menu ids are numbered is the order in the
    // menu bar. A menu without an entry in the map is passed over.
    for (int menu = FileMenu; menu <= HelpMenu; ++menu)
        if (menus.contains(menu)) shown.push_back(menu);
    showMenus(shown);
    addToolbar("Standard",
               {NewReport, OpenReport, SaveReport, Separator, actions::Undo, actions::Redo, Copy, Separator,
                actions::DrillDown, actions::DrillUp, actions::SwapRowsAndColumns, SortBySelection, Separator,
                actions::SuppressBoth, actions::SharesOfBoth, Separator, FindInReport, ShowExplanation});
    addToolbar("Format", {ToggleBold, ToggleItalic, ShowAsMoney});
    toolbars().addMenus(registry_.buttons());
    takeOldMenu(toolbars());
    // The number given is the place in the list of names: 0 is "Nothing" and falls through both
    // tests, 1 runs the Copy command, 2 copies the whole report if one is active.
    toolbars().setCopies({"Nothing", "Selections", "Report"}, [this](std::size_t what) {
        if (what == 1) commands().run(Copy);
        if (what == 2 && active()) active()->copyReport();
    });
}

// Lists are given as functions and not as finished entries, since recent files, open windows and
// the active report change while the program runs. The three that depend on a report give an empty
// list when none is active.
void ClientWindow::addLists() {
    desktop::Commands& all = commands();
    all.setList(RecentReports, [this] { return recent_.entries([this](const std::string& path) { open(path); }); });
    all.setList(BookList, bookEntries);
    all.setList(MoreHelpList, moreHelpEntries);
    all.setList(QueryToolList, queryToolEntries);
    all.setList(WindowList, [this] { return area().entries(); });
    all.setList(ToolbarList, [this] { return toolbars().entries(); });
    using Entries = std::vector<desktop::MenuEntry>;
    all.setList(DrillUpList, [this] { return active() ? drillUpEntries(active()->scene()) : Entries(); });
    all.setList(StyleList, [this] { return active() ? styleEntries(active()->scene()) : Entries(); });
    all.setList(DrillDownList, [this] { return active() ? drillDownEntries(active()->scene()) : Entries(); });
}

// A handler has an id, an action and, optionally, a function that tells the command's state. Some
// actions rely on that state: CloseReport uses the active window without a test, because isOpen
// has to hold for it. Keep such a condition when changing an action, or put a test into the
// action.
void ClientWindow::addHandlers() {
    const auto isOpen = [this] { return active() != nullptr; };
    const auto canCopy = [this] { return active() && active()->report().allowsChanges(); };
    // The status line is judged by isHidden(), which tells whether it was hidden itself;
    // isVisible() would also be false while the main window is not shown. The Explorer handler
    // captures canCopy by value, as the local is gone once this method returns.
    handlers_ = {
        {NewReport,
         [this] {
             // An empty path opens nothing. A cube goes through the same open() as a report's file
             // does.
             if (const std::string path = chooseCubeFile(folderFor(preferences_.cubeFolder)); !path.empty()) open(path);
         }},
        {OpenReport,
         [this] {
             if (const std::string path = chooseToOpen(folderFor(preferences_.reportFolder)); !path.empty()) open(path);
         }},
        {CloseReport, [this] { area().active()->close(); }, isOpen},
        {CloseAll, [this] { closeAll(); }, isOpen},
        {Quit, [this] { close(); }},
        {ShowHelp, [] { showHelp(HelpContents); }, [] { return hasHelp(); }},
        {TakeTour, [] { showHelp(HelpTour); }, [] { return hasHelp(); }},
        {ShowRoadmap, [] { showHelp(HelpRoadmap); }, [] { return hasHelp(); }},
        {AboutProgram, [this] { showAbout(); }},
        {ShowStatusLine, [this] { statusBar()->setVisible(statusBar()->isHidden()); },
         [this] { return desktop::CommandState::ticked(!statusBar()->isHidden()); }},
        {CustomizeToolbars, [this] { toolbars().customize(this); }},
        {NewExplorerReport, [this] { duplicate(grid::Mode::Explorer); },
         [this, canCopy] { return canCopy() && active()->report().canSetMode(grid::Mode::Explorer); }},
        {NewReporterReport, [this] { duplicate(grid::Mode::Reporter); }, canCopy},
        {FindInReport, [this] { find(); }, isOpen},
        {ShowPreferences, [this] { editPreferences(); }, [this] { return !registry_.preferencePages().empty(); }},
        {Cascade, [this] { area().cascadeSubWindows(); }, isOpen},
        {TileWindows, [this] { area().tileSubWindows(); }, isOpen},
    };
}

// ---- Reports

ReportWindow* ClientWindow::open(const std::string& source, std::optional<grid::Mode> mode) {
    // A report that is already open at this source is returned as it is: a mode passed by the
    // caller is not applied to it.
    for (ReportWindow* window : reports())
        if (report::OpenReports::isAt(window->report(), source)) {
            // The cast holds because add() puts each ReportWindow into a ChildWindow, which
            // becomes its parent.
            area().show(static_cast<desktop::ChildWindow&>(*window->parentWidget()));
            setStatus(std::string(support::text(support::TextId::ReportAlreadyOpen)));
            return window;
        }
    // Stays null when anything in the guarded block fails, which is how callers learn of it.
    ReportWindow* shown = nullptr;
    const bool isOpen = desktop::guarded([&] {
        // A copy of the preferred options, so the requested mode counts for this report only.
        report::ReportOptions options = report::optionsOf(preferences_);
        if (mode) options.mode = *mode;
        shown = add(std::make_unique<report::Report>(report::Program{server_, user_, reports_, options}, source));
    });
    // Recovery files stay out of the recent files, whether they open or not.
    if (report::kindOf(source) == report::FileKind::Recovery) return shown;
    // A source that failed is taken off the list, so that the menu does not go on offering it.
    if (isOpen)
        recent_.add(source);
    else
        recent_.remove(source);
    return shown;
}

// Takes over the report and gives it a window of its own. It does not touch the recent files at
// once; open() does that for a source, and the saved signal does it for a report that gets a file
// later.
ReportWindow* ClientWindow::add(std::unique_ptr<report::Report> report) {
    auto* shown = new ReportWindow(std::move(report), registry_, preferences_);
    // Must be read before area().open(), since the new window may become the active one.
    const desktop::ChildWindow* before = area().active();
    // The new window follows the one in front: behind a maximized report it is maximized, behind a
    // tiled one it is not, unless the preferences ask for it. The first window is always
    // maximized.
    const bool isLarge = !before || before->isMaximized() || preferences_.maximizesReports;
    desktop::ChildWindow* window = area().open(shown, ReportKind, shown->title());
    // Closing has its key as a command; Qt's own menu of the window would take it, too.
    for (QAction* entry : window->systemMenu()->actions()) entry->setShortcuts(QList<QKeySequence>());
    if (isLarge) window->showMaximized();
    shown->setFocus();
    connect(&shown->view(), &ReportView::changed, this, [this] { showStatus(); });
    // The file is looked up when the signal comes, because saving under a new name can change the
    // path. A report without a file adds nothing.
    connect(shown, &ReportWindow::saved, this, [this, shown] {
        if (const report::ReportFile& file = shown->report().file(); !file.empty()) recent_.add(file.path());
    });
    return shown;
}

// Where the user works, unless he prefers a folder.
std::string ClientWindow::folderFor(const std::string& preferred) const {
    // With no preferred folder, the folder of the first recent file is taken. With no recent files
    // either, the answer is the empty preference itself.
    const std::vector<std::string> files = recent_.paths();
    return preferred.empty() && !files.empty() ? platform::splitPath(files.front()).folder : preferred;
}

ReportWindow* ClientWindow::openArgument(std::string_view argument) {
    // Both prefixes are three characters long, which is what substr(3) cuts off: "/E=sales.mdc"
    // opens "sales.mdc" in Explorer mode. The comparison heeds case, so "/e=sales.mdc" is taken as
    // the name of a file.
    for (const auto& [prefix, mode] : {std::pair{"/E=", grid::Mode::Explorer}, {"/R=", grid::Mode::Reporter}})
        if (argument.starts_with(prefix)) return open(std::string(argument.substr(3)), mode);
    return open(std::string(argument));
}

void ClientWindow::duplicate(grid::Mode mode) {
    // Needs an active report, which the state of both commands ensures. When no copy comes back,
    // no window is added.
    if (std::unique_ptr<report::Report> copy = active()->report().duplicate(mode)) add(std::move(copy));
}

ReportWindow* ClientWindow::active() const {
    // The const_cast is needed because area() cannot be called on a const window; nothing is
    // changed through it.
    desktop::ChildWindow* window = const_cast<ClientWindow*>(this)->area().active();
    // Null also when the child window in front holds something other than a report, so callers
    // must test even while windows are open.
    return window ? dynamic_cast<ReportWindow*>(window->widget()) : nullptr;
}

std::vector<ReportWindow*> ClientWindow::reports() const {
    // A list of its own, which lets reconnect() close windows while it walks through them.
    std::vector<ReportWindow*> reports;
    for (desktop::ChildWindow* window : const_cast<ClientWindow*>(this)->area().windows())
        if (auto* report = dynamic_cast<ReportWindow*>(window->widget())) reports.push_back(report);
    return reports;
}

void ClientWindow::showAbout() {
    desktop::ask({.text = "Mirvane Quellmark",
                  .help = "Explores cubes and makes reports of them.",
                  .details = "Qt " + std::string(qVersion()) + "\n" + desktop::utf8(QSysInfo::prettyProductName()),
                  .mark = desktop::Mark::Information},
                 this);
}

void ClientWindow::find() {
    // There is at most one such dialog at a time. It is found again as a child of this window,
    // which is why it gets the window as its parent below.
    if (auto* open = findChild<FindDialog*>()) return open->activateWindow();
    auto* dialog = new FindDialog(
        [this](const actions::FindSettings& settings) {
            // The dialog is not modal, so the report in front may have changed or closed since it
            // was opened. The active one is looked up at each search.
            if (active()) active()->find(settings);
        },
        this);
    dialog->show();
}

// What is current, with its value.
void ClientWindow::showStatus() {
    const std::string text = active() ? report::currentPlaceText(active()->report()) : std::string();
    setStatus(text.empty() ? Idle : text);
    // Also called without a report: the navigator then hides.
    navigator_->follow(active());
}

void ClientWindow::offerToSave(ReportWindow& window) {
    using support::TextId;
    // The answer is the index of the button, so 0 is "Yes". Any other answer leaves the report
    // open and unsaved.
    const int answer = desktop::ask({.text = std::string(support::text(TextId::CubeStillMissing)),
                                     .help = std::string(support::text(TextId::SaveAfterDisconnection)),
                                     .buttons = {"&Yes", "&No"},
                                     .mark = desktop::Mark::Question},
                                    this);
    if (answer == 0) desktop::guarded([&] { window.saveAs(); });
}

// Each report on a server notices for itself; the user is asked once, and not over a dialog: it may keep ids, which
// mean others in a cube that was built anew.
void ClientWindow::reconnectLater(const std::string& message) {
    // The exchange sets the flag and gives its old value: the first notice gets through, and those
    // that follow return here. Only the first message is shown.
    if (std::exchange(isReconnecting_, true)) return;
    // The message is captured by value, as the reference may be dead when the user is idle. The
    // flag falls only after reconnect() has returned, so notices that arrive during its questions
    // and refreshes are dropped, too.
    user_.whenIdle([this, message] {
        reconnect(message);
        isReconnecting_ = false;
        return false;
    });
}

void ClientWindow::reconnect(const std::string& message) {
    // In the order of the buttons below, because the answer is the index of a button.
    enum { Reconnect, Save, Close };
    // Starting with Save makes the loop ask at least once if a report is active. Each Save stores
    // the active report and asks again, until the answer is another one. Without an active report
    // the answer stays Save, and the loop over the reports changes nothing.
    int answer = Save;
    while (answer == Save && active()) {
        answer = desktop::ask({.text = message,
                               .buttons = {"&Reconnect", "&Save...", "&Close"},
                               .mark = desktop::Mark::Failure,
                               .title = "Remote Connection"},
                              this);
        if (answer == Save) desktop::guarded([&] { active()->saveAs(); });
    }
    for (ReportWindow* window : reports()) {
        // Reports on local cubes have lost nothing and are left alone.
        if (!window->report().cube().source().isRemote()) continue;
        // Each report is refreshed under its own guard, so one that fails is offered for saving
        // and the others still get their turn.
        if (answer == Reconnect && !desktop::guarded([&] { window->report().refreshFromCube(); })) offerToSave(*window);
        if (answer == Close) window->parentWidget()->close();  // stays when its saving fails or is cancelled
    }
}

// ---- Closing, and files dropped on the window

bool ClientWindow::closeAll() {
    // Stops at the first window that refuses; those closed before it stay closed.
    for (desktop::ChildWindow* window : area().windows())
        if (!window->close()) return false;
    return true;
}

bool ClientWindow::mayClose() {
    // Asks the reports instead of closing their windows, so a refusal by the third leaves the
    // first two open.
    for (ReportWindow* report : reports())
        if (!report->mayClose()) return false;
    return true;
}

void ClientWindow::dragEnterEvent(QDragEnterEvent* event) {
    // Any URL is accepted here, and dropEvent() sorts out those that are not local files.
    event->setAccepted(event->mimeData()->hasUrls());
}

void ClientWindow::dropEvent(QDropEvent* event) {
    // Several files can be dropped at once. One that fails does not keep the others from opening,
    // since open() reports the failure and returns null.
    for (const QUrl& url : event->mimeData()->urls())
        if (url.isLocalFile()) open(desktop::utf8(url.toLocalFile()));
}

}  // namespace windows
