// The menus and commands of the dimension line.
#include <QContextMenuEvent>

#include "client/cube/cube.h"
#include "client/page/actions/edits.h"
#include "client/report/report.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/dimensions/dimensionbar.h"
#include "client/windows/dimensions/folder.h"
#include "client/windows/dimensions/folderdialog.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/commands/commands.h"

namespace windows {
namespace {

using desktop::CommandState;
using support::text;
using support::TextId;

// The ids tie these texts to the handlers in paneHandlers() and to the menus; a new command needs
// an entry here and a handler there.
constexpr desktop::Command commands[] = {
    {ShowLine, "&Dimension Line", "Shows or hides the dimension line."},
    {ResetDimensions, "Rese&t Dimensions", "Resets the dimension line to the top level.\nReset Dimensions"},
    {ShareDimensions, "Sha&red Dimensions", "Lets reports on the same cube follow each other's dimension line."},
    {ShowLongNames, "Long Name&s", "Shows the long or the short names of the dimension."},
    {ExplainFolder, "E&xplain", "Explains what the dimension shows."},
    {HideFolders, "&Hide...", "Hides dimensions on the dimension line."},
    {UnhideFolders, "&Unhide...", "Shows hidden dimensions again."},
};

constexpr grid::UndoText Hides{TextId::UndoHideFolder, TextId::RedoHideFolder};
constexpr grid::UndoText Unhides{TextId::UndoUnhideFolder, TextId::RedoUnhideFolder};

// An empty description stays empty, so that no introducing phrase appears with nothing behind it.
std::string describe(const cube::Object& object) {
    const std::string description = object.text(cube::Text::Description);
    return description.empty() ? description : text(TextId::ExplainedDescription, {description});
}

}  // namespace

void DimensionBar::openMenu(std::span<const int> entries, const QPoint& where) {
    // Commands are looked up from home_ if it is set, otherwise from the bar itself. Where none
    // are found, no menu opens.
    if (desktop::Commands* all = desktop::Commands::of(home_ ? *home_ : *this)) all->popUp(entries, where);
}

void DimensionBar::contextMenuEvent(QContextMenuEvent* event) {
    constexpr int ofFolder[] = {ShowLongNames, desktop::Separator, ExplainFolder};
    constexpr int ofLine[] = {HideFolders, UnhideFolders};
    const Folder* folder = folderAt(event->pos());
    // The folder under the pointer becomes the current one before the menu opens, because
    // explainFolder() reads current_ and not the position of the click. Beside the folders,
    // current_ stays as it was.
    if (folder) current_ = folder->place();
    openMenu(folder ? std::span<const int>(ofFolder) : ofLine, event->globalPos());
}

// Pairs each command with its action and a function for its state. The states are computed when
// asked for, so they follow the report and the hidden folders without being told of changes.
std::vector<desktop::Handler> DimensionBar::paneHandlers() {
    const auto count = [this] { return scene_.report.cube().line().size(); };
    return {
        {ShowLine, [this] { setVisible(isHidden()); }, [this] { return CommandState::ticked(!isHidden()); }},
        {ResetDimensions, [this] { actions::resetDimensions(scene_, kept_); },
         [this] { return actions::canResetDimensions(scene_, kept_); }},
        {ShareDimensions, [this] { toggleSharing(); },
         [this] { return CommandState::ticked(scene_.report.sharesLine()); }},
        {ShowLongNames, [this] { toggleLongNames(); },
         [this] { return CommandState::ticked(dimension().shownNames() == cube::Text::LongName); }},
        {ExplainFolder, [this] { toggleExplanation(); }, [] { return CommandState::ticked(isExplaining()); }},
        {HideFolders, [this] { askForFolders(true); }, [this, count] { return kept_.hiddenCount() < count(); }},
        {UnhideFolders, [this] { askForFolders(false); }, [this] { return kept_.hiddenCount() > 0; }},
    };
}

void DimensionBar::askForFolders(bool isToHide) {
    FolderDialog dialog(isToHide ? FolderDialog::Way::Hide : FolderDialog::Way::Unhide, scene_.report.cube().line(),
                        kept_, window());
    // Returns before a Change exists, so cancelling or choosing nothing doesn't touch the grid.
    if (!dialog.run() || dialog.chosen().empty()) return;
    // Made before the folders change and completed by done() afterwards; refresh() then lets the
    // bar follow. The texts name the step for undo and redo.
    grid::Change change(scene_.report.grid(), isToHide ? Hides : Unhides);
    isToHide ? kept_.hide(dialog.chosen()) : kept_.show(dialog.chosen());
    change.done();
    refresh();
}

void DimensionBar::toggleSharing() {
    grid::Change change(scene_.report.grid());
    scene_.report.setSharesLine(!scene_.report.sharesLine());
    change.done();
}

// The report's headings follow.
void DimensionBar::toggleLongNames() {
    // Read before the change, as it decides the direction: long names turn to short ones, whatever
    // else is shown turns to long ones.
    const bool isLong = dimension().shownNames() == cube::Text::LongName;
    grid::Change change(scene_.report.grid());
    scene_.report.cube().showNames(dimension(), isLong ? cube::Text::ShortName : cube::Text::LongName);
    // Belongs between the start of the change and done(), like the change of names itself.
    scene_.report.grid().touch(grid::Grid::Touched::Formats);
    change.done();
    refresh();
}

void DimensionBar::toggleExplanation() {
    // isExplaining() also gives the command its tick, so tick and action go by the same state.
    isExplaining() ? closeExplanation() : explainFolder();
}

void DimensionBar::explainFolder() {
    const cube::Category shown = scene_.report.cube().line().shown(current_);
    std::string told = describe(shown);
    // The long name goes in front when it says more than the label: for a label "Q1" with the long
    // name "First quarter", the text begins with "First quarter", a blank line and then the
    // description. If both are equal, the description stands alone.
    if (const std::string name = shown.text(cube::Text::LongName); name != shown.label()) told = name + "\n\n" + told;
    // Two parts: the dimension, named by its root's long name, and below it the category now
    // shown, with what was gathered above.
    explain("",
            text(TextId::ExplainedDimension, {dimension().root().text(cube::Text::LongName), describe(dimension())}) +
                "\n" + text(TextId::ExplainedFilter, {shown.label(), told}),
            window());
}

// Makes the bar known as a pane above, then its commands, then their menu entries. The pane is
// registered as a function, so a bar is created when that is called with a scene. Both menu lists
// begin with a separator to set them apart from entries before them.
void addDimensions(Registry& registry) {
    registry.add(Pane{"dimensions", Side::Above, [](const actions::Scene& scene) { return new DimensionBar(scene); }});
    registry.add({}, commands);
    constexpr int view[] = {desktop::Separator, ShowLine},
                  explore[] = {desktop::Separator, ResetDimensions, ShareDimensions};
    registry.add(ViewMenu, view);
    registry.add(ExploreMenu, explore);
}

}  // namespace windows
