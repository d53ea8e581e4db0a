/*
 * Provides the commands that insert, add and delete levels, views and drill-down paths, and the
 * one that shows scope. Each kind of object has a table that pairs a command with what it does
 * and, for some, with a function that tells whether it is enabled. Inserting goes through an
 * object's sheet, which the user may cancel, while paths are added and deleted at once, each as
 * one step.
 */
#include "builder/windows/views/map/levelcommands.h"

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "builder/windows/shell/objectsheet.h"

namespace windows {

// Runs the sheet on the new object and returns it, or an empty one if the user cancels. The edit
// is moved into the sheet's copy, so the caller can't go on using it. The result is revealed only
// if a view is active.
template <class T>
T insertObject(BuilderWindow& window, Edit<T> made, ObjectType kind) {
    const ObjectKind& its = window.registry().kind(kind);
    ObjectSheet sheet(window, its, editedCopy(its, std::move(made)));
    if (!sheet.run()) return {};
    const T object(sheet.edited().object());
    if (ModelView* view = window.activeView()) view->reveal(object);
    return object;
}

// The template's body is in this file alone, so other files can use it only for the types named
// here.
template LwLevel insertObject(BuilderWindow&, Edit<LwLevel>, ObjectType);
template LwMeasure insertObject(BuilderWindow&, Edit<LwMeasure>, ObjectType);
template LwView insertObject(BuilderWindow&, Edit<LwView>, ObjectType);
template LwDimension insertObject(BuilderWindow&, Edit<LwDimension>, ObjectType);

Edit<LwLevel> newLevelAt(const LwObject& place) {
    if (const auto level = place.as<LwLevel>()) return level.newLevelBefore();
    if (const auto path = place.as<LwDrillDown>()) {
        const LwLevel first = path.levels()[0];
        // A level can lie on several paths, so the one meant is passed along. An empty path has no
        // first level to insert before.
        return first ? first.newLevelBefore(path) : path.newLevel();
    }
    // Whatever is neither a level nor a path is taken for a dimension, and the new level goes on
    // its first path.
    return place.as<LwDimension>().drillDowns()[0].newLevel();
}

namespace {

void insertLevel(const LwObject& place, BuilderWindow& window) {
    insertObject(window, newLevelAt(place), ObjectType::Level);
}

// The path of a level that lies on one alone, while its dimension keeps another.
LwDrillDown ownPath(const LwObject& object) {
    const auto level = object.as<LwLevel>();
    // If a dimension has two paths, a level on just one of them gives that path. A level on both,
    // or a dimension with a single path, gives none.
    return level.drillDowns().count() == 1 && level.dimension().drillDowns().count() > 1 ? level.drillDowns()[0]
                                                                                         : LwDrillDown();
}

}  // namespace

std::span<const ObjectHandler> dimensionCommands() {
    // Static, because the span returned only refers to the array.
    static const ObjectHandler handlers[] = {
        {InsertLevel, insertLevel},
        {AddView,
         [](const LwObject& object, BuilderWindow& window) {
             insertObject(window, object.as<LwDimension>().newView(), ObjectType::View);
         }},
    };
    return handlers;
}

std::span<const ObjectHandler> levelCommands() {
    static const ObjectHandler handlers[] = {
        {CreateDrillDown,
         [](const LwObject& object, BuilderWindow& window) {
             changeInOneStep(window.document().model(), [&] { object.as<LwLevel>().addDrillDown(); });
         }},
        {DeleteDrillDown,
         [](const LwObject& object, BuilderWindow& window) {
             // Relies on the state function below, which enables the command only if there is such
             // a path.
             changeInOneStep(window.document().model(), [&] { ownPath(object).remove(); });
         },
         [](const LwObject& object, BuilderWindow&) { return desktop::CommandState(bool(ownPath(object))); }},
        {desktop::Separator},
        {InsertLevel, insertLevel},
    };
    return handlers;
}

std::span<const ObjectHandler> drillDownCommands() {
    static const ObjectHandler handlers[] = {
        {InsertLevel, insertLevel},
        {DeleteDrillDown,
         [](const LwObject& object, BuilderWindow& window) {
             changeInOneStep(window.document().model(), [&] { object.remove(); });
         }},
    };
    return handlers;
}

std::span<const ObjectHandler> scopeCommands() {
    static const ObjectHandler handlers[] = {
        {ShowScope, [](const LwObject& object, BuilderWindow& window) { window.showScope(object); },
         [](const LwObject& object, BuilderWindow&) {
             const auto measure = object.as<LwMeasure>();
             if (!measure) return desktop::CommandState(true);
             const Edit<LwMeasure> settings(measure);
             // A measure that is a folder has a scope only with an expression; one that isn't has
             // it in any case.
             return desktop::CommandState(!settings->folder || !settings->expression.empty());
         }},
    };
    return handlers;
}

}  // namespace windows
