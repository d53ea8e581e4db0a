// What the window consists of, by kind: views, kinds of objects, commands. The window knows nothing else of them.
//
//     void addCurrencies(Registry& registry) {                    // in a folder's own file
//         registry.add(ObjectType::CurrencyTable, currencyTableKind);
//         registry.add({.id = CurrencyTableCommand, .run = showCurrencies});
//     }
//
// kinds.cpp calls one such function for each folder. What is added later takes the place of what was there, so a plain
// view or sheet goes as soon as the real one is registered.
#pragma once

#include <deque>
#include <map>

#include "builder/document/document.h"
#include "builder/windows/shell/commands.h"
#include "builder/windows/shell/objectkind.h"
#include "desktop/frames/framearea.h"

namespace windows {

using document::Document;

class ModelView;

// A kind of view: measures, data sources, dimension map.
struct ViewKind {
    int open;           // the command that shows it, which is also its number
    const char* title;  // "Measures"
    const char* icon;
    desktop::Place places[2]{};  // in the default layout, and in that with the data source viewer
    std::function<ModelView*(Document&)> make{};
    // Whether the default layout opens it for this model; none: only when it is asked for.
    std::function<bool(const Document&)> standard{};
};

// A command on the whole model, such as a dialog of the menu Tools. Its caption, key and icon stand in the table of
// commands.cpp, or in one that the folder adds.
struct ModelCommand {
    int id;
    std::function<void(BuilderWindow&)> run{};
    // Asked while a model is open. None: as rules.cpp says, and always where it says nothing.
    std::function<desktop::CommandState(Document&)> state{};
    bool withoutModel = false;  // can be used while none is open, too
};

class Registry {
  public:
    void add(const ViewKind& kind);
    void add(ObjectType type, const ObjectKind& kind) { objects_[type] = &kind; }
    void add(const ModelCommand& command) { commands_[command.id] = command; }
    // Commands that commands.cpp doesn't have. With a menu they stand at its end.
    void add(std::span<const desktop::Command> table, int menu = 0);

    const std::deque<ViewKind>& views() const { return views_; }
    const ViewKind* view(int open) const;
    const ObjectKind& kind(ObjectType type) const;  // a plain one, when nobody has added it
    const ObjectKind& kind(const LwObject& object) const { return kind(object.kind()); }
    const std::map<int, ModelCommand>& commands() const { return commands_; }
    struct Row {
        desktop::Command command;
        int menu;
    };
    const std::vector<Row>& rows() const { return rows_; }

  private:
    std::deque<ViewKind> views_;
    std::map<ObjectType, const ObjectKind*> objects_;
    std::map<int, ModelCommand> commands_;
    std::vector<Row> rows_;
};

// Everything that the builder has (kinds.cpp).
Registry allKinds();

}  // namespace windows
