// What a program can do, as tables: a `Command` says what it is called, a `Handler` what it does and when.
//
//     enum Id : int { FileMenu = 1, Save, Remove };
//     constexpr Command table[] = {
//         {Save, "&Save", "Saves the model.\nSave", "Ctrl+S", "document-save"},
//         {Remove, "&Delete Item", "Deletes the selected object.", "Del", "edit-delete"},
//     };
//     class View : public QWidget, public CommandTarget {
//         std::span<const Handler> handlers() override { return handlers_; }
//         const std::vector<Handler> handlers_{{Remove, [this] { remove(); }, [this] { return hasSelection(); }}};
//     };
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace desktop {

// Between groups of entries, in the lists of menus and toolbars.
inline constexpr int Separator = 0;

struct Command {
    int id;  // of the program's own enum, above 0
    const char* caption;
    const char* prompt = "";  // for the status line; behind "\n" the tip of its button
    const char* key = "";     // "Ctrl+S"; several are parted by "; "
    const char* icon = "";
};

struct CommandState {
    CommandState(bool enabled = true) : enabled(enabled) {}
    // With a tick in menus, and a button that stays down.
    static CommandState ticked(bool checked, bool enabled = true) {
        CommandState state(enabled);
        state.checked = checked;
        return state;
    }

    bool enabled;
    std::optional<bool> checked;
    std::string caption;  // takes the place of the table's, so "&Delete Level"
    std::string tip;
};

struct Handler {
    int id;
    std::function<void()> run;
    std::function<CommandState()> state = {};  // none: always possible. Only looks, never asks or changes
};

// Who answers commands. The view that has the focus is asked first, then what next() names, at last the program.
class CommandTarget {
  public:
    virtual ~CommandTarget() = default;
    virtual std::span<const Handler> handlers() { return {}; }
    // What is selected here. It is asked before this one.
    virtual CommandTarget* selected() { return nullptr; }
    virtual CommandTarget* next() { return nullptr; }
};

// An entry of a menu that exists only while the menu is open, such as a recent file or a window.
struct MenuEntry {
    std::string caption;
    std::function<void()> run;
    CommandState state = {};
    const char* icon = "";
};

}  // namespace desktop
