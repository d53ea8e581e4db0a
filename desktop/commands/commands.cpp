/*
 * Keeps one QAction for each command and sets its text, tick and enabled state from whoever
 * answers the command now. Focus changes choose the view, find() walks from there to the program,
 * and state() and run() both go by what it finds. changed() gathers many changes into one queued
 * refresh(), while menus ask again as they open. An event filter on the application keeps plain
 * keys from commands that are not meant, and learns when a busy time has ended.
 */
#include "desktop/commands/commands.h"

#include <QAbstractSpinBox>
#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QTextEdit>
#include <QToolBar>

#include "desktop/dialogs/busy.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/text.h"

namespace desktop {
namespace {

constexpr char Id[] = "command";

// Goes down through what is selected first, so the innermost selection that knows the command wins
// over its owner.
const Handler* answerOf(CommandTarget* target, int id) {
    if (!target) return nullptr;
    if (const Handler* handler = answerOf(target->selected(), id)) return handler;
    for (const Handler& handler : target->handlers())
        if (handler.id == id) return &handler;
    return nullptr;
}

bool isTyping(const QWidget* focus) {
    return qobject_cast<const QLineEdit*>(focus) || qobject_cast<const QPlainTextEdit*>(focus) ||
           qobject_cast<const QTextEdit*>(focus) || qobject_cast<const QAbstractSpinBox*>(focus);
}

// A key that could also be meant for what has the focus. Function keys never are.
bool isPlain(const QKeyEvent& event) {
    const bool function = event.key() >= Qt::Key_F1 && event.key() <= Qt::Key_F35;
    // Shift doesn't count as a modifier here: Shift+Del is plain, Ctrl+S is not.
    return !function && !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
}

// The state's tip comes first, then the part of the prompt behind the line break, then the
// caption. "Saves the model.\nSave" with Ctrl+S gives "Save (Ctrl+S)". The caption is read from
// the action, so its text must be set before.
QString tipOf(const Command& command, const CommandState& state, const QAction& action) {
    QString tip = qt(state.tip);
    if (tip.isEmpty()) tip = qt(command.prompt).section(u'\n', 1);
    if (tip.isEmpty()) tip = action.text().remove(u'&').remove(QStringLiteral("..."));
    const QKeySequence key = action.shortcut();
    return key.isEmpty() ? tip : tip + QStringLiteral(" (%1)").arg(key.toString(QKeySequence::NativeText));
}

}  // namespace

Commands::Commands(QWidget& window, CommandTarget& program) : QObject(&window), window_(window), program_(program) {
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) { follow(now); });
    qApp->installEventFilter(this);
}

Commands* Commands::of(const QWidget& widget) {
    return widget.window()->findChild<Commands*>(QString(), Qt::FindDirectChildrenOnly);
}

// A row whose id is known replaces the old row but keeps the action, so menus and toolbars that
// hold it need no new one.
void Commands::add(std::span<const Command> table) {
    for (const Command& command : table) {
        table_.insert_or_assign(command.id, command);
        QAction*& action = actions_[command.id];
        if (!action) {
            action = new QAction(&window_);
            connect(action, &QAction::triggered, this, [this, id = command.id] { run(id); });
        }
        action->setProperty(Id, command.id);
        action->setObjectName(qt(command.caption).remove(u'&').remove(QStringLiteral("...")));
        action->setShortcuts(QKeySequence::listFromString(qt(command.key)));
        action->setIcon(icon(command.icon));
        action->setStatusTip(qt(command.prompt).section(u'\n', 0, 0));
        window_.addAction(action);
        show(command.id, *action);
    }
}

void Commands::add(const Command& command, std::function<void()> run) {
    // Stored before the row is added, since add() asks for the state at once and would find no
    // handler.
    own_[command.id] = {command.id, std::move(run)};
    add({&command, 1});
}

// Expects an id that add() has taken. Deleting the action also takes it off the window and off the
// menus and toolbars it stands in.
void Commands::remove(int id) {
    delete actions_.extract(id).mapped();
    table_.erase(id);
    own_.erase(id);
}

std::vector<int> Commands::ids() const {
    std::vector<int> ids;
    for (const auto& [id, command] : table_)
        if (!menus_.contains(id) && !lists_.contains(id)) ids.push_back(id);
    return ids;
}

const Command* Commands::command(int id) const {
    const auto found = table_.find(id);
    return found == table_.end() ? nullptr : &found->second;
}

void Commands::setMenu(int id, std::vector<int> entries) {
    menus_[id] = std::move(entries);
    emit menuChanged(id);
}

void Commands::setList(int id, std::function<std::vector<MenuEntry>()> entries) {
    lists_[id] = std::move(entries);
}

void Commands::fill(QMenuBar& bar, std::span<const int> menus) {
    bar.clear();
    for (const int id : menus) {
        auto* menu = new QMenu(qt(table_.at(id).caption), &bar);
        menu->setObjectName(qt(table_.at(id).caption).remove(u'&'));
        // Filled anew at each opening, so that lists, ticks and changed entries are those of the
        // moment.
        connect(menu, &QMenu::aboutToShow, this, [this, menu, id] { fill(*menu, menus_[id]); });
        fill(*menu, menus_[id]);
        bar.addMenu(menu);
    }
}

void Commands::fill(QMenu& menu, std::span<const int> ids) {
    menu.clear();
    // clear() drops the actions but not the submenus, which are children of this menu and would
    // pile up with each opening.
    for (QMenu* below : menu.findChildren<QMenu*>(Qt::FindDirectChildrenOnly)) below->deleteLater();
    for (const int id : ids) {
        // Ids of lists and menus usually have a row in the table and so an action, too. They are
        // therefore tested before the plain action.
        if (id == Separator)
            menu.addSeparator();
        else if (lists_.contains(id))
            addList(menu, id);
        else if (menus_.contains(id))
            addMenu(menu, id);
        else if (QAction* known = action(id)) {
            show(id, *known);
            menu.addAction(known);
        }
    }
}

void Commands::fill(QWidget& toolbar, std::span<const int> ids) {
    for (QAction* action : toolbar.actions()) {
        toolbar.removeAction(action);
        // Separators were made for this toolbar alone. The other actions belong to the window and
        // are only taken off.
        if (action->isSeparator()) delete action;
    }
    for (const int id : ids)
        if (id == Separator) {
            auto* line = new QAction(&toolbar);
            line->setSeparator(true);
            toolbar.addAction(line);
        } else if (QAction* known = action(id))
            toolbar.addAction(known);
}

// Submenus are filled at once to their full depth, so a menu must not contain itself, not even
// further down.
void Commands::addMenu(QMenu& menu, int id) {
    const auto command = table_.find(id);
    if (command == table_.end()) return;
    auto* below = new QMenu(qt(command->second.caption), &menu);
    below->setObjectName(qt(command->second.caption).remove(u'&'));
    below->setIcon(icon(command->second.icon));
    fill(*below, menus_[id]);
    below->setEnabled(!below->isEmpty());
    menu.addMenu(below);
}

void Commands::addList(QMenu& menu, int id) {
    std::vector<MenuEntry> entries;
    guarded([&] { entries = lists_[id](); });
    append(menu, std::move(entries));
}

void Commands::append(QMenu& menu, std::vector<MenuEntry> entries) {
    for (MenuEntry& entry : entries) {
        auto* action = menu.addAction(icon(entry.icon), qt(entry.caption));
        action->setEnabled(entry.state.enabled);
        action->setCheckable(entry.state.checked.has_value());
        action->setChecked(entry.state.checked.value_or(false));
        // Takes the function out of the entry, since the entries are gone by the time the user
        // clicks.
        connect(action, &QAction::triggered, this, [this, run = std::move(entry.run)] {
            guarded(run);
            changed();
        });
    }
}

void Commands::popUp(std::span<const int> ids, const QPoint& where) {
    auto* menu = new QMenu(&window_);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    fill(*menu, ids);
    // An empty menu would never open, hence never close and delete itself.
    if (menu->isEmpty())
        delete menu;
    else
        menu->popup(where);
}

QAction* Commands::action(int id) const {
    const auto found = actions_.find(id);
    return found == actions_.end() ? nullptr : found->second;
}

// Starts out disabled, which is the answer when no handler is found; a handler without a state
// function gives the default, enabled. While something is under way only `enabled` is overruled,
// and tick and caption stay.
CommandState Commands::state(int id) const {
    CommandState state(false);
    guarded([&] {
        if (const Handler* handler = find(id)) state = handler->state ? handler->state() : CommandState();
    });
    if (Busy::running()) state.enabled = false;
    return state;
}

void Commands::run(int id) {
    // Asked again here because the action may show an older state. An enabled state also means
    // that find() has a handler, which the next step relies on.
    if (!state(id).enabled) return;
    // A copy, since what runs may close the view that answered.
    guarded([run = find(id)->run] { run(); });
    changed();
}

void Commands::changed() {
    // One refresh is enough for all calls until it runs: three changes in one handler ask for the
    // states once.
    if (waiting_) return;
    waiting_ = true;
    QMetaObject::invokeMethod(
        this, [this] { refresh(); }, Qt::QueuedConnection);
}

// While something is under way this waits, so that buttons don't flicker; eventFilter() hears of the end.
void Commands::refresh() {
    // Leaves waiting_ set, so later calls of changed() queue nothing until eventFilter() starts a
    // new round.
    if (Busy::running()) return;
    waiting_ = false;
    for (const auto& [id, action] : actions_) show(id, *action);
}

void Commands::show(int id, QAction& action) const {
    const Command& command = table_.at(id);
    const CommandState now = state(id);
    // The text goes before the tip, since tipOf() may read it.
    action.setText(now.caption.empty() ? qt(command.caption) : qt(now.caption));
    action.setToolTip(tipOf(command, now, action));
    action.setCheckable(now.checked.has_value());
    action.setChecked(now.checked.value_or(false));
    action.setEnabled(now.enabled);
}

// Null when the view has been deleted or none is set; then only single commands and the program
// answer.
CommandTarget* Commands::view() const {
    return dynamic_cast<CommandTarget*>(view_.data());
}

void Commands::setView(QWidget* view) {
    if (view_ == view) return;
    view_ = view;
    changed();
}

// Menus and toolbars take the focus only for a moment; the view before them stays the one that is asked.
void Commands::follow(QWidget* focus) {
    // No focus, or one in another window, such as a dialog, leaves the view as it is.
    if (!focus || !window_.isAncestorOf(focus)) return;
    for (QWidget* widget = focus; widget && widget != &window_; widget = widget->parentWidget()) {
        if (qobject_cast<QMenuBar*>(widget) || qobject_cast<QToolBar*>(widget)) return;
        if (dynamic_cast<CommandTarget*>(widget)) return setView(widget);
    }
    // The focus lies in this window but in nothing that answers commands.
    setView(nullptr);
}

// The view and those behind it come first, then commands added with their own function, then the
// program. The loop stops at the program so that `withProgram` alone decides whether it is asked.
const Handler* Commands::find(int id, bool withProgram) const {
    for (CommandTarget* target = view(); target && target != &program_; target = target->next())
        if (const Handler* handler = answerOf(target, id)) return handler;
    if (const auto own = own_.find(id); own != own_.end()) return &own->second;
    return withProgram ? answerOf(&program_, id) : nullptr;
}

// A key without Ctrl or Alt counts only inside a view that answers its command, and never while text is typed.
bool Commands::takesKey(const QKeyEvent& event) const {
    if (isTyping(QApplication::focusWidget())) return false;
    // Without the keypad flag, Del on the keypad matches a shortcut "Del".
    const QKeySequence pressed(event.key() | int(event.modifiers() & ~Qt::KeypadModifier));
    for (const auto& [id, action] : actions_)
        if (action->shortcuts().contains(pressed)) return find(id, false);
    return true;
}

bool Commands::eventFilter(QObject* object, QEvent* event) {
    // A changed property of the application may mean that the busy time is over. If it isn't,
    // refresh() returns early again and waiting_ stays set for the next such event.
    if (event->type() == QEvent::DynamicPropertyChange && object == qApp && waiting_) {
        waiting_ = false;
        changed();
    }
    // Qt sends ShortcutOverride before it looks for a shortcut; accepting it turns the key into an
    // ordinary key press for the widget.
    if (event->type() != QEvent::ShortcutOverride || !object->isWidgetType()) return false;
    const auto& key = static_cast<const QKeyEvent&>(*event);
    if (!window_.isAncestorOf(static_cast<QWidget*>(object)) || !isPlain(key) || takesKey(key)) return false;
    event->accept();  // the key goes to the widget, not to the command
    return true;
}

}  // namespace desktop
