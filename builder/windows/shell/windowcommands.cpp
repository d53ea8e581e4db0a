// The window's menus, toolbar and commands.
#include <QMenuBar>
#include <QStatusBar>

#include "builder/windows/dialogs/modelfiles/modelfiles.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "builder/windows/shell/rules.h"
#include "desktop/commands/toolbars.h"
#include "desktop/frames/childwindow.h"

namespace windows {

using desktop::CommandState;

// Menu entries are gathered in a map and handed over together, so that views and registered rows
// can join the window's own menus.
void BuilderWindow::addCommands() {
    desktop::Commands& all = commands();
    all.add(commandTable());
    std::map<int, std::vector<int>> entries;
    for (const Menu& menu : menus()) entries[menu.id] = menu.entries;
    std::vector<int> views;
    for (const ViewKind& kind : registry_.views()) {
        // A view whose command is already in the table keeps that row. Others get one from their
        // title and icon, so a view from outside needs no entry in the table.
        if (!all.command(kind.open)) {
            const desktop::Command row{.id = kind.open, .caption = kind.title, .icon = kind.icon};
            all.add({&row, 1});
        }
        views.push_back(kind.open);
    }
    // The views come before the menu's own entries, in the order of the registry: views A and B
    // before an entry C give A, B, C.
    entries[ViewMenu].insert(entries[ViewMenu].begin(), views.begin(), views.end());
    for (const Registry::Row& row : registry_.rows()) {
        // A separator is no command and isn't added as one, but it still takes its place in the
        // menu. A row whose menu is 0 makes a command without a menu entry.
        if (row.command.id != desktop::Separator) all.add({&row.command, 1});
        if (row.menu) entries[row.menu].push_back(row.command.id);
    }
    for (const auto& [menu, ids] : entries) all.setMenu(menu, ids);

    all.setList(RecentModels, [this] { return recent_.entries([this](const std::string& path) { open(path); }); });
    all.setList(ToolbarList, [this] {
        std::vector<desktop::MenuEntry> entries = toolbars().entries();
        // The tick says whether all toolbars are shown, and choosing the entry turns that round.
        entries.insert(entries.begin(), {"&All Toolbars", [this] { toolbars().showAll(!toolbars().allShown()); },
                                         CommandState::ticked(toolbars().allShown())});
        return entries;
    });
    all.setList(WindowList, [this] { return area().entries(); });
    std::vector<int> top = topMenus();
    // An empty diagram menu is left out of the menu bar altogether.
    if (entries[DiagramMenu].empty()) std::erase(top, DiagramMenu);
    showMenus(top);
    // The menu is recognised by its caption, so the text in the menu bar must equal the caption in
    // the command table, and the table must have a row for DiagramMenu. Without an active window
    // the menu is hidden.
    const auto followView = [this] {
        for (QAction* menu : menuBar()->actions())
            if (menu->text() == QLatin1String(commands().command(DiagramMenu)->caption))
                menu->setVisible(area().active() && area().active()->kind() == CategoriesView);
    };
    // Called once for the state at the start; after that the signal keeps it up to date.
    followView();
    connect(&area(), &QMdiArea::subWindowActivated, this, followView);
    addToolbar("Standard", standardToolbar());
}

// The window's own handlers come first, then one for each view, and the registered ones last,
// since those replace handlers that are already there.
void BuilderWindow::addHandlers() {
    const auto isOpen = [this] { return document_.isOpen(); };
    // Print uses activeView() without a test of its own, so this state has to cover the case that
    // there is none.
    const auto canPrint = [this] { return activeView() && activeView()->canPrint(); };
    handlers_ = {
        {NewModel, [this] { startNew(); }},
        {OpenModel,
         [this] {
             if (const auto path = chooseModel(*this)) open(*path);
         }},
        {SaveModel, [this] { save(); }, isOpen},
        {SaveModelAs, [this] { saveAs(); }, isOpen},
        {ModelProperties, [this] { showProperties(document_.model()); }, isOpen},
        {Print, [this] { activeView()->print(); }, canPrint},
        {Quit, [this] { close(); }},
        // The explorer works on a package that the model's steps back don't know.
        {Undo, [this] { document_.undo(); }, [this] { return document_.isOpen() && !area().find(ExplorerView); }},
        {InsertItem, [this] { insert(); },
         [this] {
             // The kind is asked for its name without an object. A kind called "Dimvault" gives
             // the caption "&Insert Dimvault..." and the tip "Insert Dimvault"; without a kind the
             // command is off.
             const ObjectKind* kind = insertedKind();
             CommandState state(kind != nullptr);
             if (kind) state.caption = "&Insert " + kind->name({}) + "...", state.tip = "Insert " + kind->name({});
             return state;
         }},
        {DefaultViews, [this] { showStandardViews(); }, isOpen},
        {SourceViewer, [this] { showViewer(!viewer_); },
         [this] { return CommandState::ticked(viewer_, document_.isOpen()); }},
        {ArrangeWindows, [this] { arrange(); }, isOpen},
        {NewWindow, [this] { showAnother(area().active()->kind()); }, [this] { return activeView() != nullptr; }},
        {CustomizeToolbars, [this] { toolbars().customize(this); }},
        {ShowStatusLine, [this] { statusBar()->setVisible(statusBar()->isHidden()); },
         [this] { return CommandState::ticked(!statusBar()->isHidden()); }},
    };
    // The handler keeps a copy of the id, not the loop's reference to the kind.
    for (const ViewKind& kind : registry_.views())
        handlers_.push_back({kind.open, [this, id = kind.open] { showView(id); }, isOpen});
    addRegistered();
}

// They take the place of the window's own.
void BuilderWindow::addRegistered() {
    // The handlers keep references to the registered commands, so those must stay where they are
    // for as long as handlers_ is used.
    for (const auto& [id, command] : registry_.commands()) {
        std::erase_if(handlers_, [id = id](const desktop::Handler& known) { return known.id == id; });
        // The model comes first: without an open one, only commands marked withoutModel go on.
        // Then a command's own state function decides, and failing that the table behind
        // isPossible(), where an id without a row is possible.
        const auto state = [this, id = id, &command = command] {
            if (!document_.isOpen() && !command.withoutModel) return CommandState(false);
            return command.state ? command.state(document_) : CommandState(isPossible(id, document_.facts()));
        };
        handlers_.push_back({id, [this, &command = command] { command.run(*this); }, state});
    }
}

}  // namespace windows
