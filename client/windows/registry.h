// What the client's windows consist of. A folder adds its own in one function, which parts.cpp calls:
//
//     void addDimensions(Registry& registry) {
//         registry.add({"viewer", Side::Left, makeViewer});
//         registry.add(subsetActions(), subsetCommands);
//     }
//
// Actions and commands are numbered for the whole program: those on reports from 1 on, those of the window from 1000,
// of the dimension line from 2000, of the viewer from 3000, and so on.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <vector>

#include "client/page/actions/action.h"
#include "desktop/commands/command.h"

class QWidget;

namespace desktop {
class Binder;
class Form;
}  // namespace desktop
namespace report {
struct Preferences;
}

namespace windows {

enum class Side { Left, Above, Below };

// Something beside the report in its window. It belongs to one report.
struct Pane {
    const char* name;
    Side side;
    std::function<QWidget*(const actions::Scene&)> make;
};

// One page of the preferences. `fill` puts its controls there and binds them to what is edited.
struct PreferencePage {
    const char* title;
    std::function<void(desktop::Form&, desktop::Binder&, report::Preferences&)> fill;
};

// What a pane answers itself, whoever has the focus in its report.
class PaneHandlers {
  public:
    virtual ~PaneHandlers() = default;
    virtual std::vector<desktop::Handler> paneHandlers() = 0;
};

class Registry {
  public:
    // Each action needs a row with its number among the commands.
    void add(std::span<const actions::Action> actions, std::span<const desktop::Command> commands);
    // Entries at the end of a menu; 0 parts them.
    void add(int menu, std::span<const int> entries);
    // The buttons of a pane, as a menu that the user arranges like those of the window.
    void addButtons(int menu, std::span<const int> entries) {
        add(menu, entries);
        buttons_.push_back(menu);
    }
    void add(Pane pane) { panes_.push_back(std::move(pane)); }
    void add(PreferencePage page) { preferencePages_.push_back(std::move(page)); }

    const std::vector<actions::Action>& actions() const { return actions_; }
    const std::vector<desktop::Command>& commands() const { return commands_; }
    const std::map<int, std::vector<int>>& menus() const { return menus_; }
    const std::vector<int>& buttons() const { return buttons_; }
    const std::vector<Pane>& panes() const { return panes_; }
    const std::vector<PreferencePage>& preferencePages() const { return preferencePages_; }

  private:
    std::vector<actions::Action> actions_;
    std::vector<desktop::Command> commands_;
    std::map<int, std::vector<int>> menus_;
    std::vector<int> buttons_;
    std::vector<Pane> panes_;
    std::vector<PreferencePage> preferencePages_;
};

// Everything that the client has (parts.cpp).
Registry allParts();

}  // namespace windows
