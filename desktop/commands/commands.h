// All commands of one window: an action for each row of the tables, with one state in menus, toolbars and keys.
//
//     commands.add(table);
//     commands.setMenu(FileMenu, {New, Open, Separator, RecentList, Separator, Quit});
//     commands.setList(RecentList, [&] { return recent.entries(); });
//
// States are asked when a menu opens, and once, before the next key arrives, after changed(). A command that nobody
// answers is disabled; an id that no table has is left out of menus and toolbars.
#pragma once

#include <map>
#include <span>
#include <vector>

#include <QObject>
#include <QPointer>

#include "desktop/commands/command.h"

class QAction;
class QKeyEvent;
class QMenu;
class QMenuBar;
class QPoint;
class QWidget;

namespace desktop {

class Commands : public QObject {
    Q_OBJECT
  public:
    // `program` answers what nobody before it does.
    Commands(QWidget& window, CommandTarget& program);
    // Those of the window in which the widget lies; null when it has none.
    static Commands* of(const QWidget& widget);

    void add(std::span<const Command> table);
    // One that does this, whoever has the focus.
    void add(const Command& command, std::function<void()> run);
    void remove(int id);
    // Makes the command `id` a menu: wherever it is listed, its caption opens these.
    void setMenu(int id, std::vector<int> entries);
    const std::vector<int>& menu(int id) const { return menus_.at(id); }
    // Wherever `id` is listed stand these entries, made anew each time the menu opens. Its row in the table names them
    // for users who arrange menus.
    void setList(int id, std::function<std::vector<MenuEntry>()> entries);

    void fill(QMenuBar& bar, std::span<const int> menus);
    void fill(QMenu& menu, std::span<const int> ids);
    void fill(QWidget& toolbar, std::span<const int> ids);  // its actions become these
    void append(QMenu& menu, std::vector<MenuEntry> entries);
    // Opens a context menu at a place on the screen; it deletes itself.
    void popUp(std::span<const int> ids, const QPoint& where);

    QWidget& window() const { return window_; }
    std::vector<int> ids() const;  // of all that can stand on a toolbar
    const Command* command(int id) const;
    QAction* action(int id) const;  // null when no table has it
    CommandState state(int id) const;
    // Does what the command does now, when it can be done.
    void run(int id);
    // Something has changed on which states depend: selection, focus, document.
    void changed();
    void refresh();  // at once

    // The view that is asked first. It is the last one in this window that had the focus.
    CommandTarget* view() const;
    void setView(QWidget* view);

    bool eventFilter(QObject* object, QEvent* event) override;

  signals:
    void menuChanged(int id);  // its entries are others

  private:
    const Handler* find(int id, bool withProgram = true) const;
    void follow(QWidget* focus);
    void show(int id, QAction& action) const;
    void addMenu(QMenu& menu, int id);
    void addList(QMenu& menu, int id);
    bool takesKey(const QKeyEvent& event) const;

    QWidget& window_;
    CommandTarget& program_;
    QPointer<QWidget> view_;
    std::map<int, Command> table_;
    std::map<int, QAction*> actions_;
    std::map<int, Handler> own_;  // of single commands
    std::map<int, std::vector<int>> menus_;
    std::map<int, std::function<std::vector<MenuEntry>()>> lists_;
    bool waiting_ = false;
};

}  // namespace desktop
