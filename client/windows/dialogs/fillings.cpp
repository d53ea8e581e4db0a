/*
 * Offers two commands that open a small dialog and apply its result to the active display as one
 * step for undo. Each works on a copy of the present values, to which the dialog's fields are
 * bound, and opens a grid::Change only when something is really to be changed. The state functions
 * make sure that there is an active display, or a crosstab, before the commands use it.
 */
#include "client/windows/dialogs/fillings.h"

#include <QApplication>
#include <QComboBox>

#include "client/page/actions/edits.h"
#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"
#include "client/windows/dialogs/patternlist.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

using actions::ActionState;
using actions::Scene;
using formats::Pattern;
using support::TextId;

// ---- The background

class BackgroundDialog : public desktop::Dialog {
  public:
    // The fields are bound to the caller's variables, which have to outlive the dialog.
    BackgroundDialog(Pattern& pattern, bool& isForAll, QWidget* parent) : Dialog("Display Background", parent) {
        desktop::Form form(body());
        addPattern(form, bind, pattern);
        bind(form.check("Set as &default"), isForAll);
        addOkCancel();
    }
};

// Of the active display, or of all that have none of their own.
void setBackground(const Scene& scene) {
    page::FrameProperties& display = scene.page.active()->properties();
    // A display without a pattern of its own shows the page's, so the dialog begins with that.
    const Pattern before = display.hasOwnPattern ? display.pattern : scene.page.ground();
    Pattern pattern = before;
    bool isForAll = false;
    BackgroundDialog dialog(pattern, isForAll, QApplication::activeWindow());
    // An unchanged pattern still goes on if it is to be the default, because it may have belonged
    // to this display alone until now.
    if (!dialog.run() || (pattern == before && !isForAll)) return;
    grid::Change change(scene.report.grid(), {TextId::UndoFormat, TextId::RedoFormat});
    // As the default, the pattern goes to the page and this display gives up its own to follow it.
    // Other displays with their own pattern keep it.
    display.hasOwnPattern = !isForAll;
    if (isForAll)
        scene.page.setGround(pattern);
    else
        display.pattern = pattern;
    scene.page.drawAgain();
    change.done();
}
ActionState hasDisplay(const Scene& scene) {
    return scene.page.active() != nullptr;
}

// ---- The mark of subsets

class SubsetPatternDialog : public desktop::Dialog {
  public:
    SubsetPatternDialog(int& style, QWidget* parent) : Dialog("Subset Patterns", parent) {
        desktop::Form form(body());
        QComboBox* patterns = addPatternList(form);
        bind(patterns, style);
        showSamples(*patterns, {});
        addOkCancel();
    }
};

// Who chooses one wants to see it.
void setSubsetPattern(const Scene& scene) {
    // The cast to a reference throws for any other frame; canMarkSubsets() lets only a crosstab
    // through.
    auto& crosstab = dynamic_cast<page::Crosstab&>(*scene.page.active());
    // A copy, so cancelling leaves the crosstab untouched.
    page::CrosstabSettings settings = crosstab.settings();
    SubsetPatternDialog dialog(settings.setsPattern, QApplication::activeWindow());
    if (!dialog.run()) return;
    // Set before the comparison: choosing the same pattern while the marks are hidden is still a
    // change, since it shows them.
    settings.showSets = true;
    if (settings == crosstab.settings()) return;
    grid::Change change(scene.report.grid(), {TextId::UndoHighlightSubsets, TextId::RedoHighlightSubsets});
    crosstab.set(settings);
    change.done();
}
ActionState canMarkSubsets(const Scene& scene) {
    return !actions::isExplorer(scene) && dynamic_cast<page::Crosstab*>(scene.page.active()) != nullptr;
}

constexpr actions::Action all[] = {
    {SetSubsetPattern, setSubsetPattern, canMarkSubsets},
    {SetBackground, setBackground, hasDisplay},
};
constexpr desktop::Command commands[] = {
    {SetSubsetPattern, "Subset &Pattern...", "Chooses the pattern that marks the categories of subsets."},
    {SetBackground, "Display &Background...", "Changes the background of displays.\nDisplay Background"},
};

}  // namespace

void addFillings(Registry& registry) {
    constexpr int entries[] = {SetSubsetPattern, SetBackground};
    registry.add(all, commands);
    registry.add(DisplayMenu, entries);
}

}  // namespace windows
