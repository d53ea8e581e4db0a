#include "builder/windows/shell/builderwindow.h"

#include <QStatusBar>

#include "builder/windows/shell/modelview.h"
#include "desktop/commands/toolbars.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/guard.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

constexpr std::size_t RecentModelCount = 4;

ModelView* viewIn(desktop::ChildWindow* window) {
    return window ? dynamic_cast<ModelView*>(window->widget()) : nullptr;
}

desktop::FileTypes fileTypes(MessageId filter) {
    return desktop::FileTypes::parse(language::Message(filter).text);
}

}  // namespace

BuilderWindow::BuilderWindow(Document& document, WindowHost& host, const Registry& registry)
    : MainWindow("Loomwright"), document_(document), host_(host), registry_(registry), recent_(RecentModelCount) {
    addHandlers();
    addCommands();
    setStatus("For Help, press F1.");
    arrange();
    host_.onChange([this](const Changes& changes) { refresh(changes); });
}

BuilderWindow::~BuilderWindow() {
    host_.onChange({});
    closeViews();
}

BuilderWindow& BuilderWindow::of(const QWidget& widget) {
    const QWidget* place = &widget;
    while (place && !dynamic_cast<const BuilderWindow*>(place)) place = place->parentWidget();
    return const_cast<BuilderWindow&>(dynamic_cast<const BuilderWindow&>(*place));
}

// ---- Menus and commands

void BuilderWindow::addCommands() {
    desktop::Commands& all = commands();
    all.add(commandTable());
    std::map<int, std::vector<int>> entries;
    for (const Menu& menu : menus()) entries[menu.id] = menu.entries;
    std::vector<int> views;
    for (const ViewKind& kind : registry_.views()) {
        if (!all.command(kind.open)) {
            const desktop::Command row{.id = kind.open, .caption = kind.title, .icon = kind.icon};
            all.add({&row, 1});
        }
        views.push_back(kind.open);
    }
    entries[ViewMenu].insert(entries[ViewMenu].begin(), views.begin(), views.end());
    for (const Registry::Row& row : registry_.rows()) {
        all.add({&row.command, 1});
        if (row.menu) entries[row.menu].push_back(row.command.id);
    }
    for (const auto& [menu, ids] : entries) all.setMenu(menu, ids);

    all.setList(RecentModels, [this] { return recent_.entries([this](const std::string& path) { open(path); }); });
    all.setList(ToolbarList, [this] { return toolbars().entries(); });
    all.setList(WindowList, [this] {
        std::vector<desktop::MenuEntry> windows;
        for (desktop::ChildWindow* window : area().windows())
            windows.push_back({desktop::utf8(window->windowTitle()), [this, window] { area().show(*window); },
                               desktop::CommandState::ticked(window == area().active())});
        return windows;
    });
    showMenus(topMenus());
    addToolbar("Standard", standardToolbar());
}

void BuilderWindow::addHandlers() {
    const auto isOpen = [this] { return document_.isOpen(); };
    handlers_ = {
        {NewModel, [this] { startNew(); }},
        {OpenModel,
         [this] {
             if (const auto path = fileTypes(MessageId::FilterModelsAndExports).open(this, "Open")) open(*path);
         }},
        {SaveModel, [this] { save(); }, isOpen},
        {SaveModelAs, [this] { saveAs(); }, isOpen},
        {ModelProperties, [this] { showProperties(document_.model()); }, isOpen},
        {Quit, [this] { close(); }},
        {Undo, [this] { document_.undo(); }, isOpen},
        {GenerateCategories, [this] { document_.generateCategories(); }, isOpen},
        {CreateCubes, [this] { document_.createCubes(); }, isOpen},
        {DefaultViews, [this] { showStandardViews(); }, isOpen},
        {ArrangeWindows, [this] { arrange(); }, isOpen},
        {NewWindow, [this] { showAnother(area().active()->kind()); }, [this] { return activeView() != nullptr; }},
        {CustomizeToolbars, [this] { toolbars().customize(this); }},
        {ShowStatusLine, [this] { statusBar()->setVisible(statusBar()->isHidden()); },
         [this] { return desktop::CommandState::ticked(!statusBar()->isHidden()); }},
    };
    for (const ViewKind& kind : registry_.views())
        handlers_.push_back({kind.open, [this, id = kind.open] { showView(id); }, isOpen});
    for (const auto& [id, command] : registry_.commands()) {
        std::function<desktop::CommandState()> state = isOpen;
        if (command.state)
            state = [this, isOpen, ask = command.state] {
                return isOpen() ? ask(document_) : desktop::CommandState(false);
            };
        std::erase_if(handlers_, [id = id](const desktop::Handler& known) { return known.id == id; });
        handlers_.push_back({id, [this, run = command.run] { run(*this); }, state});
    }
}

// ---- The model

bool BuilderWindow::startNew() {
    return replaceModel([this] { document_.startNew(); });
}

bool BuilderWindow::open(const std::string& path) {
    std::string file;
    if (!desktop::guarded([&] { file = Document::locate(path); })) {
        recent_.remove(path);
        return false;
    }
    const bool opened = replaceModel([&] { document_.open(file); });
    if (opened) recent_.add(file);
    return opened;
}

bool BuilderWindow::replaceModel(const std::function<void()>& open) {
    if (!mayClose()) return false;
    closeViews();
    const bool opened = desktop::guarded(open);
    if (opened) showStandardViews();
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
    const std::string known = document_.isOpen() ? document_.model().path() : std::string();
    const auto chosen = fileTypes(MessageId::FilterModelsAndExports)
                            .save(this, "Save As", known.empty() ? document_.title() + ".lmi" : known);
    if (!chosen) return false;
    document_.save(chosen->path);
    recent_.add(chosen->path);
    showTitle();
    return true;
}

bool BuilderWindow::mayClose() {
    if (!document_.isChanged()) return true;
    enum { Yes, No, Cancel };
    const int answer = desktop::ask({.text = "Save changes to " + document_.title() + "?",
                                     .buttons = {"&Yes", "&No", "Cancel"},
                                     .mark = desktop::Mark::Question},
                                    this);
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
    if (QWidget* content = made->focusProxy(); content && content->objectName().isEmpty())
        content->setObjectName(desktop::qt(kind->title));
    area().open(made, view, kind->title, kind->icon);
    made->setFocus();
    return made;
}

// They are out of the window at once, but live until whoever has called is done with them.
void BuilderWindow::closeViews() {
    commands().setView(nullptr);
    for (desktop::ChildWindow* window : area().windows()) {
        area().removeSubWindow(window);
        window->deleteLater();
    }
}

void BuilderWindow::showStandardViews() {
    closeViews();
    arrange();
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
    for (const ViewKind& kind : registry_.views()) layout.push_back({kind.open, kind.places[viewer_]});
    area().arrange(layout);
}

void BuilderWindow::refresh(const Changes& changes) {
    for (ModelView* view : views()) desktop::guarded([&] { view->refresh(changes); });
    commands().changed();
}

bool BuilderWindow::showProperties(const LwObject& object) {
    return kind(object).showProperties(object, *this);
}

}  // namespace windows
