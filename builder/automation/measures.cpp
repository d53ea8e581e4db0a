// Measures and their folders.
#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

// A calculated text enters the model at once, with all else that was written.
void setExpression(const Object& self, const std::string& text) {
    Session& session = sessionOf(self);
    // The text has to be among the edited settings before update() runs, since that call is what
    // carries it into the model.
    session.edit<LwMeasure>(self).set("ExpressionText", text);
    session.update(self);
}

void setFolder(const Object& self, bool folder) {
    changeNow<LwMeasure>(self, [folder](MeasureSettings& measure) { measure.folder = folder; });
}

// The numbers are the result: 0, 1 and 2 in the order of the enum, so its entries must not be
// reordered. A counted level decides first, whatever the expression holds; without one, an
// expression such as "a + b" gives 1 and an empty one 0.
int measureType(const Object& self) {
    const Edit<LwMeasure> edit = sessionOf(self).settings<LwMeasure>(self);
    enum { Regular, Calculated, CategoryCount };
    return edit->countedLevel ? CategoryCount : edit->expression.empty() ? Regular : Calculated;
}

// ---- The measure that weights the regular rollup, which settings know by its name

LwMeasure weight(const Object& self) {
    // Looked up by name among all measures of the model at each read; no handle is kept.
    Session& session = sessionOf(self);
    return session.model().measures().find(session.settings<LwMeasure>(self)->weight);
}
void setWeight(const Object& self, const LwMeasure& measure) {
    // Stores the name alone, and only in the edited settings. It is not updated here, in contrast
    // to the expression.
    sessionOf(self).edit<LwMeasure>(self)->weight = measure.name();
}

// ---- Folders

Object children(const Object& self) {
    if (!sessionOf(self).settings<LwMeasure>(self)->folder) throw Trouble(Problem::NotAllowed, "ChildMeasures");
    // A list is nothing but its owner's path with its name behind. The name must match the
    // ChildMeasures row, by which the path is followed.
    return {self.program, &classes::measures(), self.path + "/ChildMeasures"};
}

void addToFolder(const LwMeasure& folder, const LwMeasure& measure) {
    measure.moveToFolder(folder);
}
void removeFromFolder(const LwMeasure& folder, const LwMeasure& measure) {
    // moveToFolder({}) doesn't name the folder that is left, so without this test a measure could
    // be taken out of a different one.
    if (!folder.measures().position(measure)) throw LwError(messageOf(MessageId::OperationNotAllowed));
    measure.moveToFolder({});
}

// Measures in folders keep their places.
Members movesOutsideFolders() {
    // Wraps the call of the single row that moves() gives. The old call is copied into the lambda
    // before the assignment replaces it; fetched later, it would call itself. A measure in a
    // folder is turned away before the places are looked at. Moving to a numbered place doesn't
    // update the measure, so its edited settings go on waiting for Update.
    Members rows = moves(MoveUpdates::BesideObject);
    rows.front().call = [move = rows.front().call](const Object& self, const Values& places) {
        if (sessionOf(self).settings<LwMeasure>(self)->parent) throw Trouble(Problem::NotAllowed, "MoveItem");
        return move(self, places);
    };
    return rows;
}

Members folderRows() {
    Members rows;
    join(rows, property(
                   "IsFolder", [](const Object& self) { return sessionOf(self).settings<LwMeasure>(self)->folder; },
                   setFolder));
    join(rows, reads("ChildMeasures", children));
    // Applies to ChildMeasures, the row joined last, so it has to follow that line directly.
    rows.back().below = classes::measures;
    join(rows, calls("AddToFolder", addToFolder));
    join(rows, calls("RemoveFromFolder", removeFromFolder));
    return rows;
}

Object add(const Object& owner) {
    Session& session = sessionOf(owner);
    // The list of a folder is of the same class, but there the owner is the folder's measure, so
    // Add is refused. Comparing addresses is enough, as each class exists once. The test comes
    // before newMeasure(), which would already have changed the model.
    if (owner.type != &classes::model()) throw Trouble(Problem::ReadOnly, "Add");
    return session.add(classes::measure(), session.model().newMeasure(), owner);
}

}  // namespace

const Class& classes::measures() {
    // Serves the model and folders alike: membersOf() opens the measures of whatever object the
    // list's path lies below.
    static const Class made{"lwMeasures",
                            47,
                            {
                                collection(membersOf<ObjectType::Measure>),
                                removes(membersOf<ObjectType::Measure>),
                                adds(add),
                            }};
    return made;
}

const Class& classes::measure() {
    static const Class made{
        "lwMeasure",
        16,
        {item(), deletes(), movesOutsideFolders(), folderRows(), associates<LwMeasure>()},
        {
            fields<LwMeasure>({"Name", "Description", "Label", "ShortName", "Format", "FormatDecimals", "RegularRollup",
                               "RegularWeight", "TimeStateRollup", "TimeStateWeight", "DuplicateRollup",
                               "DuplicateWeight", "RollupTiming", "StorageType", "MissingValue", "IgnoreMissingValue",
                               "ReverseSign", "AllowCurrencyConversion", "AllowDrillThrough"}),
            narrow<LwMeasure, std::uint16_t>({"Precision", "OutputScale"}),
            reads("MeasureType", measureType),
            property("ExpressionText",
                     [](const Object& self) { return sessionOf(self).settings<LwMeasure>(self)->expression; },
                     setExpression, {.failure = "Update"}),
            checksExpression<LwMeasure>(),
            field<LwMeasure>("CategoryCountLevel"),
            list("Associations", associations),
            list("Reports", reports),
            property("ActivityMeasure", weight, setWeight),
        }};
    return made;
}

}  // namespace loomauto
