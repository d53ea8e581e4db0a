/*
 * Joins the diagram's commands to an editor: a table of texts, keys and icons, the order of the
 * toolbar, and for each editor a list of handlers with an action and, mostly, a rule for when it
 * can be used. Rules and actions ask the editor for what is chosen each time they run, so no
 * selection is kept here. Most actions read the choice first and then do their work inside
 * editor.change(). The four statuses share one table of rows, and whether a user's view is shown
 * decides if they are set there or in all cubes. Changes of a status or an apex end with an update
 * of the cube groups.
 */
#include "builder/diagram/diagramcommands.h"

#include <algorithm>

#include "builder/diagram/diagrameditor.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/diagramsteps.h"

namespace diagram {
namespace {

using desktop::Command;
using desktop::CommandState;
using desktop::Separator;

// They get handlers below but no row in the table and no place in the toolbar.
constexpr int ShowProperties = 7211, DeleteItem = 7213;  // every view of the builder has these

// Each row has a number, a name with & before its access key, a hint, a shortcut and an icon. The
// fields go by position, so a command with an icon but no shortcut needs the empty string between
// them. Separators divide the groups.
constexpr Command Table[] = {
    {ZoomIn, "Zoom &In", "Shows less, and larger.\nZoom in", "Z", "zoom-in"},
    {ZoomOut, "Zoom &Out", "Shows more, and smaller.\nZoom out", "Shift+Z", "zoom-out"},
    {FitInWindow, "&Fit In Window", "Shows the whole diagram.\nFit in window", "Home", "zoom-fit-best"},
    {Separator, ""},
    {HideShow, "&Hide/Show", "Folds or unfolds what is below the selected categories and levels.", "H", "fold"},
    {Subdimension, "Create/Delete &Subdimension", "Lets a dimension of its own begin here, or ends it.", "T",
     "subdimension"},
    {NewDrillDown, "Create &Drill-Down", "Makes another drill path that meets the others at the selected level.", "D",
     "drill-path"},
    {Separator, ""},
    {SetCurrentPeriod, "Set C&urrent Period", "Relative times count from the selected period.", "U", "current-period"},
    {SetDefaultCategory, "Set Default Categor&y", "Reports begin with the selected category.", "Y", "default-category"},
    {Separator, ""},
    {Exclude, "E&xclude", "Leaves the selection out, with its values.", "C", "view-excluded"},
    {Cloak, "Cloa&k", "Leaves the selection out, but counts its values above.", "K", "view-cloaked"},
    {Suppress, "Supp&ress", "Leaves the selection out; what is below moves up.", "R", "view-suppressed"},
    {Summarize, "Su&mmarize", "Shows the selection without what is below.", "S", "view-summarized"},
    {Apex, "&Apex", "Lets the view begin with the selected category.", "A", "view-apex"},
    {Separator, ""},
    {ChangeToCalculated, "Chan&ge to Calculated Category...", "Gives the selected category a calculation.", "",
     "calculated"},
    {ShowCalculation, "Show Categor&y Calculation...", "Shows how the selected category is calculated."},
    {ClearShare, "C&lear Share Object", "Lets the selection show its own values again.", "L"},
};

bool isSpecial(const LwCategory& category) {
    return category.isSpecial();
}
bool isRegular(const LwCategory& category) {
    return !isSpecial(category);
}
bool hasParent(const LwCategory& category) {
    return !category.parents().empty();
}
// A category without parents can't be left out, nor can a drill category or a special one.
bool canLeave(const LwCategory& category) {
    return isRegular(category) && hasParent(category) && category.categoryKind() != CategoryKind::Drill;
}
// One selected level is enough, whatever the categories are. Among categories a single fitting one
// is enough too: with one regular and one special category Exclude can be used, and setStatus then
// passes over the special one.
bool someOf(const Chosen& chosen, bool (*fits)(const LwCategory&)) {
    return !chosen.levels.empty() || std::ranges::any_of(chosen.categories, fits);
}

// ---- Statuses, of a view or in all cubes. Setting one that something has takes it off.

struct StatusRow {
    // The command's number, by which canSet and setInAllCubes also tell the rows apart.
    int id;
    ViewStatus status;
    // Asked for categories only; levels are never tested.
    bool (*fits)(const LwCategory&);
    // Set where all cubes have no such status: setInAllCubes knows only leaving out and
    // suppressing.
    bool onlyInViews;
};
// Handlers keep references to these rows, so the table must live as long as the program.
constexpr StatusRow Statuses[] = {
    {Exclude, ViewStatus::Filtered, canLeave, false},
    {Cloak, ViewStatus::Cloaked, [](const LwCategory& one) { return isRegular(one) && hasParent(one); }, true},
    {Suppress, ViewStatus::Suppressed, hasParent, false},
    {Summarize, ViewStatus::Summarized, isRegular, true},
};

// Says whether the command can be used now, for setting the status as well as for taking it off.
// The refusals come first; what is left depends on whether anything selected fits the row.
bool canSet(const StatusRow& row, const Chosen& chosen) {
    // The apex can be summarized, but not left out of its own view.
    if (chosen.isApex && row.id != Summarize) return false;
    if (row.onlyInViews && !chosen.userView) return false;
    // With restrictions nothing can be set in all cubes, and in a user's view everything but
    // Suppress.
    if (chosen.restricted && (row.id == Suppress || !chosen.userView)) return false;
    if (row.id == Suppress && chosen.ownView) return false;
    // With restrictions Exclude works one way: something shown can be excluded, but once its
    // status is Filtered the command is off and can't bring it back.
    if (row.id == Exclude && chosen.restricted && chosen.status == ViewStatus::Filtered) return false;
    return someOf(chosen, row.fits);
}

void setInAllCubes(const StatusRow& row, const LwCategory& category) {
    // Only Exclude and Suppress come here, since canSet refuses the other two outside a user's
    // view. So the second branch means Suppress.
    if (row.id == Exclude)
        category.setFiltered(!category.isFiltered());
    else
        category.setSuppressed(!category.isSuppressed());
}
void setInAllCubes(const StatusRow& row, const LwLevel& level) {
    // A level has one status where a category has two flags. Excluding a suppressed level
    // therefore replaces Suppressed by Clipped, and excluding it once more shows it.
    const LevelStatus status = row.id == Exclude ? LevelStatus::Clipped : LevelStatus::Suppressed;
    level.setCategoryStatus(level.categoryStatus() == status ? LevelStatus::Shown : status);
}

void setStatus(const StatusRow& row, DiagramEditor& editor) {
    // A copy, because the editor drops its own record of the choice when the selection changes or
    // the diagram is refreshed.
    const Chosen chosen = editor.chosen();
    const LwView view = editor.view();
    // Takes categories and levels alike. Each object is switched by its own status: of two
    // categories, one excluded and one shown, Exclude shows the first and excludes the second.
    const auto set = [&](const auto& object) {
        if (!chosen.userView) return setInAllCubes(row, object);
        view.setStatus(object, view.status(object) == row.status ? ViewStatus::Shown : row.status);
    };
    editor.change([&] {
        for (const LwCategory& category : chosen.categories)
            if (row.fits(category)) set(category);
        for (const LwLevel& level : chosen.levels) set(level);
        // Done once, after all objects have their new status and still within the same change.
        updateCubeGroups(editor.host().model());
    });
}

// ---- All others

bool editsDimension(const Chosen& chosen) {
    return !chosen.userView && !chosen.restricted;
}

bool canBeApex(const Chosen& chosen) {
    // The present apex is ticked but can't be chosen again, so the command never takes an apex
    // off; another category has to be chosen instead. A category that the view excludes, cloaks,
    // suppresses or summarizes can't become the apex.
    return chosen.userView && chosen.single && isRegular(chosen.single) && !chosen.isApex &&
           chosen.status == ViewStatus::Shown;
}
void setApex(DiagramEditor& editor) {
    const Chosen chosen = editor.chosen();
    editor.change([&] {
        Edit<LwView> edit(editor.view());
        edit->apex = chosen.single;
        // The apex has to be stored before the cube groups are updated from the model.
        edit.update();
        updateCubeGroups(editor.host().model());
    });
}

bool hasManualPeriod(const LwDimension& dimension) {
    // The kind is tested first, so the calendar is read from date dimensions only. The edit serves
    // for reading here, and no update follows.
    return dimension.kind() == ObjectType::DateDimension && Edit<LwDimension>(dimension)->calendar.manualPeriod;
}

std::string codeOf(const LwCategory& category) {
    return Edit<LwCategory>(category)->code;
}
bool isDefault(const LwCategory& category) {
    // The dimension keeps the code of its default category, not a handle, so codes are compared.
    // An empty category is never the default, and its dimension isn't asked for.
    return category && Edit<LwDimension>(category.dimension())->defaultCategory == codeOf(category);
}
void setDefault(DiagramEditor& editor) {
    const LwCategory category = editor.chosen().single;
    editor.change([&] {
        Edit<LwDimension> edit(category.dimension());
        // Choosing the default again clears it: with "A1" stored, choosing A1 stores an empty
        // code, and choosing it once more stores "A1". isDefault reads through an edit of its own,
        // not through the one being changed.
        edit->defaultCategory = isDefault(category) ? std::string() : codeOf(category);
        edit.update();
    });
}

// A new drill path meets the others at the selected level. A selected path is the one that it goes before.
bool canAddDrillDown(const Chosen& chosen, const DiagramEditor& editor) {
    // Empty when no category is selected, which is allowed. One level alone will do, and so will
    // one level with one drill category; one level with an ordinary category is refused.
    const LwCategory path = chosen.categories.empty() ? LwCategory() : chosen.categories.front();
    return !chosen.userView && chosen.levels.size() == 1 && chosen.categories.size() <= 1 &&
           (!path || path.categoryKind() == CategoryKind::Drill) && editor.base().categoryKind() == CategoryKind::Root;
}
void makeDrillDown(DiagramEditor& editor) {
    const Chosen chosen = editor.chosen();
    // canAddDrillDown lets only a drill category through, so the first one can be taken as the
    // path. Without one, before stays empty.
    const LwDrillDown before = chosen.categories.empty() ? LwDrillDown() : chosen.categories.front().as<LwDrillDown>();
    editor.change([&] { addDrillDown(chosen.levels.front(), before); });
}

void changeSubdimension(DiagramEditor& editor) {
    const LwCategory category = editor.chosen().single;
    // Read before the change starts. A category of kind Root already begins a subdimension, so the
    // command ends it; any other gets one.
    const bool ends = category.categoryKind() == CategoryKind::Root;
    editor.change([&] { ends ? category.endSubdimension() : category.makeSubdimension(); });
}

void clearShare(DiagramEditor& editor) {
    const Chosen chosen = editor.chosen();
    // Takes the edit by value and without naming its type, so that one function serves categories
    // and levels. Each object is updated by itself.
    const auto clear = [](auto edit) {
        edit->shares = {};
        edit.update();
    };
    editor.change([&] {
        for (const LwCategory& category : chosen.categories) clear(Edit<LwCategory>(category));
        for (const LwLevel& level : chosen.levels) clear(Edit<LwLevel>(level));
    });
}

void changeToCalculated(DiagramEditor& editor) {
    const LwCategory category = editor.chosen().single;
    // A refusal comes before the question, so nobody has to agree to a change that can't be made.
    // The question is asked only if the model has a partitioned cube, and Cancel leaves everything
    // as it was.
    if (const Outcome refused = category.canCalculate(); refused != MessageId::None)
        throw LwError(messageOf(language::Message(refused)));
    if (editor.host().model().hasPartitionedCube()) {
        const Message question = messageOf({MessageId::ChangeInvalidatesPartitionedCubes});
        if (editor.host().ask(question) == Answer::Cancel) return;
    }
    editor.host().editCalculation(category);
}

}  // namespace

std::span<const Command> diagramTable() {
    return Table;
}
std::span<const int> diagramToolbar() {
    // The span only points at the array, so it has to be static. The commands for calculations and
    // shares are left to the menu.
    static constexpr int bar[] = {ZoomIn,       ZoomOut,      FitInWindow, Separator,        HideShow,
                                  Subdimension, NewDrillDown, Separator,   SetCurrentPeriod, SetDefaultCategory,
                                  Separator,    Exclude,      Cloak,       Suppress,         Summarize,
                                  Apex};
    return bar;
}

// The handlers refer to the editor and must not outlive it; the editor keeps them itself.
std::vector<desktop::Handler> handlersOf(DiagramEditor& editor) {
    const auto when = [&editor](bool (*rule)(const Chosen&)) {
        // The rule is copied into the handler, since the parameter is gone when this returns,
        // while the choice is asked for anew each time.
        return [&editor, rule] { return CommandState(rule(editor.chosen())); };
    };
    // Zooming and fitting have no rule, so nothing here limits when they can be used.
    std::vector<desktop::Handler> handlers{
        {ZoomIn, [&] { editor.zoomIn(); }},
        {ZoomOut, [&] { editor.zoomOut(); }},
        {FitInWindow, [&] { editor.fit(); }},
        {ShowProperties, [&] { editor.host().showProperties(editor.selectedObject()); },
         [&] { return CommandState(bool(editor.selectedObject())); }},
        {DeleteItem, [&] { editor.removeSelected(); },
         when([](const Chosen& chosen) { return editsDimension(chosen) && chosen.any(); })},
        {HideShow, [&] { editor.toggleFolded(); }, when([](const Chosen& chosen) { return chosen.any(); })},
        {Subdimension, [&] { changeSubdimension(editor); }, when([](const Chosen& chosen) {
             return editsDimension(chosen) && chosen.single && chosen.single.canChangeSubdimension();
         })},
        {NewDrillDown, [&] { makeDrillDown(editor); },
         [&] { return CommandState(canAddDrillDown(editor.chosen(), editor)); }},
        {SetCurrentPeriod,
         [&] {
             const LwCategory period = editor.chosen().single;
             editor.change([&] { setCurrentPeriod(period.dimension(), period); });
         },
         when([](const Chosen& chosen) {
             // The order matters: the category is known to exist before its dimension is asked
             // for.
             return chosen.single && isRegular(chosen.single) && hasManualPeriod(chosen.single.dimension());
         })},
        {SetDefaultCategory, [&] { setDefault(editor); },
         [&] {
             const LwCategory single = editor.chosen().single;
             // The first value is the tick, the second whether the command can be used. With no
             // single category both are false.
             return CommandState::ticked(isDefault(single), bool(single));
         }},
        {Apex, [&] { setApex(editor); },
         [&] { return CommandState::ticked(editor.chosen().isApex, canBeApex(editor.chosen())); }},
        {ChangeToCalculated, [&] { changeToCalculated(editor); },
         when([](const Chosen& chosen) { return chosen.single && !chosen.single.isCalculated(); })},
        {ShowCalculation, [&] { editor.host().editCalculation(editor.chosen().single); },
         when([](const Chosen& chosen) { return chosen.single && chosen.single.isCalculated(); })},
        {ClearShare, [&] { clearShare(editor); },
         when([](const Chosen& chosen) { return editsDimension(chosen) && chosen.any(); })},
    };
    // row refers to the static table, not to a copy in the loop, so the handlers can keep it after
    // the loop ends.
    for (const StatusRow& row : Statuses)
        handlers.push_back({row.id, [&] { setStatus(row, editor); },
                            [&] {
                                const Chosen& chosen = editor.chosen();
                                // Ticks the command by the status of the only selected box, apart
                                // from whether it can be used: an excluded category under
                                // restrictions shows Exclude ticked but out of use.
                                const bool has = chosen.status == row.status;
                                return CommandState::ticked(has, canSet(row, chosen));
                            }});
    return handlers;
}

}  // namespace diagram
