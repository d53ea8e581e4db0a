// The toolbars and menus of a window: which toolbars are shown and what is on all of them, as the user has arranged it,
// from one run to the next.
//
//     toolbars.add("Standard", bar, {New, Open, Save, Separator, Undo});
//     commands.setList(ToolbarList, [&] { return toolbars.entries(); });
//     toolbars.customize(this);
//
// The user can put any command on them, and launch items of his own, which start a program.
#pragma once

#include <deque>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "desktop/commands/command.h"

class QWidget;

namespace desktop {

class Commands;

struct LaunchItem {
    std::string caption;
    std::string program;
    std::string arguments;  // parted by blanks; quotes hold together what has some
    bool minimiseFirst = false;
    std::size_t copyFirst = 0;  // what goes to the clipboard before it starts; 0: nothing
    bool operator==(const LaunchItem&) const = default;
};

class Toolbars {
  public:
    explicit Toolbars(Commands& commands);

    struct Bar {
        std::string name;
        QWidget* widget;  // a QToolBar or FlowBar; null: a menu
        int menu;         // its command
        std::vector<int> standard, now = {};
    };
    // Fills them, with what the user has made of them when he did.
    void add(const std::string& name, QWidget& widget, std::vector<int> ids);
    void addMenus(std::span<const int> menus);
    const std::vector<Bar>& bars() const { return bars_; }  // toolbars first
    void set(std::size_t bar, std::vector<int> ids);

    bool isShown(std::string_view name) const;
    void show(std::string_view name, bool shown);
    void showAll(bool shown);
    bool allShown() const;
    // Entries of a menu: each toolbar, with a tick while it is shown.
    std::vector<MenuEntry> entries();

    const std::deque<LaunchItem>& launchItems() const { return items_; }
    int idOf(std::size_t item) const;
    void setLaunchItems(std::deque<LaunchItem> items);
    // What they can copy first: names to choose from, the first of which stands for nothing.
    void setCopies(std::vector<std::string> names, std::function<void(std::size_t place)> copy);
    const std::vector<std::string>& copies() const { return copies_; }

    // A dialog in which the user arranges all this.
    void customize(QWidget* parent);

  private:
    void add(Bar bar);
    void fill(const Bar& bar);
    void store() const;
    std::string textOf(const std::vector<int>& ids) const;
    std::vector<int> idsOf(std::string_view text, const std::vector<int>& standard) const;
    void addItems();
    void launch(const LaunchItem& item) const;

    Commands& commands_;
    std::vector<Bar> bars_;
    std::deque<LaunchItem> items_;
    std::vector<std::string> copies_;
    std::function<void(std::size_t)> copy_;
};

}  // namespace desktop
