#include "client/windows/report/reportcommands.h"

#include "client/page/actions/reportactions.h"

namespace windows {
namespace {

using desktop::Command;
using desktop::Separator;

constexpr Command reportCommands[] = {
    {actions::Undo, "&Undo", "Takes back the last change.\nUndo", "Ctrl+Z", "edit-undo"},
    {actions::Redo, "&Redo", "Does again what was taken back.\nRedo", "Ctrl+Y; Ctrl+Shift+Z", "edit-redo"},
    {actions::SwapRowsAndColumns, "&Swap Rows and Columns", "Exchanges rows and columns.\nSwap rows and columns", "",
     "swap-axes"},
    {actions::HideSelected, "&Hide", "Hides the selected categories.\nHide"},
    {actions::UnhideAll, "&Unhide", "Shows all hidden categories.\nUnhide"},
};

constexpr int editMenu[] = {actions::Undo, actions::Redo};
constexpr int exploreMenu[] = {actions::SwapRowsAndColumns, Separator, actions::HideSelected, actions::UnhideAll};

}  // namespace

void addReportCommands(Registry& registry) {
    registry.add(actions::reportActions(), reportCommands);
    registry.add(EditMenu, editMenu);
    registry.add(ExploreMenu, exploreMenu);
}

}  // namespace windows
