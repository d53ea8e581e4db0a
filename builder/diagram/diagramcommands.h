// The commands of a diagram as one table: what each is called, when it can be used and what it does. Programs add
// diagramTable() to their own commands; a DiagramEditor answers them.
#pragma once

#include <span>
#include <vector>

#include "builder/modelaccess/model.h"
#include "desktop/commands/command.h"

namespace diagram {

using namespace modelaccess;

class DiagramEditor;

// Users' toolbars keep these numbers.
enum DiagramCommandId : int {
    ZoomIn = 7238,
    ZoomOut = 7239,
    FitInWindow = 7240,
    HideShow = 7241,
    Subdimension = 7242,
    NewDrillDown = 7243,
    SetCurrentPeriod = 7244,
    Exclude = 7245,
    Cloak = 7246,
    Suppress = 7247,
    Summarize = 7248,
    Apex = 7249,
    ShowCalculation = 7250,
    ClearShare = 7251,
    ChangeToCalculated = 7283,
    SetDefaultCategory = 7585,
};

std::span<const desktop::Command> diagramTable();  // with lines between groups
std::span<const int> diagramToolbar();

// What is selected, as far as commands depend on it.
struct Chosen {
    std::vector<LwCategory> categories{};
    std::vector<LwLevel> levels{};
    LwCategory single{};                    // the only selected box, when it shows a category
    bool isApex = false;                    // the single one is the apex of the view
    bool userView = false;                  // a view is shown, not the dimension itself
    bool ownView = false;                   // it belongs to a user class
    bool restricted = false;                // see DiagramHost
    ViewStatus status = ViewStatus::Shown;  // of the only selected box, in the view or in all cubes

    bool any() const { return !categories.empty() || !levels.empty(); }
};

std::vector<desktop::Handler> handlersOf(DiagramEditor& editor);

}  // namespace diagram
