// What can be done to a report. Menus, keys, tests and other programs run the same actions:
//
//     const Action swap{SwapRowsAndColumns, swapRowsAndColumns, hasRowsAndColumns};
//     if (swap.state(scene).isEnabled) swap.run(scene);
//
// An action is one step for Undo. It throws what the cube throws, and then the report is as it was.
#pragma once

#include <optional>
#include <string>

namespace cube {
class Category;
}
namespace page {
class Page;
}
namespace report {
class Report;
}
namespace texts {
class PageTexts;
}

namespace actions {

class AddDirector;

// A report with the page that shows it, who adds categories to it, and the texts round it.
struct Scene {
    report::Report& report;
    page::Page& page;
    AddDirector* director = nullptr;    // null for who adds none
    texts::PageTexts* texts = nullptr;  // null for who shows none
};

struct ActionState {
    ActionState(bool isEnabled = true) : isEnabled(isEnabled) {}

    bool isEnabled;
    std::optional<bool> isChecked = {};
    std::string caption = {};  // takes the place of the command's own
};

// Shows another category at a place of the dimension line, in one step. Measures may have several places there.
void showOnLine(const Scene& scene, std::size_t place, const cube::Category& category);

struct Action {
    int id;  // the program's number of the command
    void (*run)(const Scene&);
    ActionState (*state)(const Scene&);  // only looks, never asks or changes
};

}  // namespace actions
