// The toolbars of a window: which are shown and what is on them, as the user has arranged it, from one run to the next.
//
//     toolbars.add("Standard", bar, {New, Open, Save, Separator, Undo});
//     commands.setList(ToolbarList, [&] { return toolbars.entries(); });
//     toolbars.customize(this);
//
// The user can put any command on them, and launch items of his own, which start a program.
#pragma once

#include <deque>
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
    bool operator==(const LaunchItem&) const = default;
};

class Toolbars {
  public:
    explicit Toolbars(Commands& commands);

    struct Bar {
        std::string name;
        QWidget* widget;  // a QToolBar or FlowBar
        std::vector<int> standard, now;
    };
    // Fills it, with what the user has made of it when he did.
    void add(const std::string& name, QWidget& widget, std::vector<int> ids);
    const std::vector<Bar>& bars() const { return bars_; }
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

    // A dialog in which the user arranges all this.
    void customize(QWidget* parent);

  private:
    void store() const;
    std::string textOf(const std::vector<int>& ids) const;
    std::vector<int> idsOf(std::string_view text) const;
    void addItems();

    Commands& commands_;
    std::vector<Bar> bars_;
    std::deque<LaunchItem> items_;
};

}  // namespace desktop
