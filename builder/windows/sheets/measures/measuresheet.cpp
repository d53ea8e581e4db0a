/*
 * Ties the measure to the sheet: a working copy that remembers the chosen type, and a kind that
 * supplies names, icons and pages. Checking and storing both go through a cleaned copy, which
 * drops what belongs to other types. One kind serves plain and calculated measures alike.
 */
#include "builder/windows/sheets/measures/measuresheet.h"

#include "builder/windows/kinds.h"
#include "builder/windows/sheets/measures/measurepages.h"
#include "builder/windows/sheets/shared/formatpage.h"
#include "builder/windows/sheets/shared/reportspage.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/views/map/levelcommands.h"

namespace windows {

Edit<LwMeasure> MeasureCopy::result() const {
    Edit<LwMeasure> stored = edit;
    // Works on a copy, so that the expression and level typed for another type are still there
    // when the user goes back to it.
    if (type != MeasureType::Calculated) stored->expression.clear();
    if (type != MeasureType::CategoryCount) stored->countedLevel = {};
    return stored;
}

void MeasureCopy::verify() {
    // The cleaned settings don't tell that Calculated was chosen, so a missing expression must be
    // caught here.
    if (type == MeasureType::Calculated && edit->expression.empty())
        throw LwError(messageOf({MessageId::MeasureExpressionNeeded}));
    result().verify();
}

void MeasureCopy::update() {
    Edit<LwMeasure> stored = result();
    // If this throws, edit still holds the input for all types.
    stored.update();
    edit = std::move(stored);
}

std::string MeasureKind::name(const LwObject&) const {
    return textOf(MessageId::KindMeasureObject);
}
std::span<const ObjectHandler> MeasureKind::commands() const {
    return scopeCommands();
}
std::string MeasureKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::MeasureNameLabel);
}
const char* MeasureKind::icon(const LwObject& measure) const {
    // An empty object gets the plain icon, before its settings are read.
    if (!measure) return "measure";
    const Edit<LwMeasure> settings{LwMeasure(measure)};
    const bool isCalculated = !settings->expression.empty();
    if (settings->currency) return isCalculated ? "calculated-currency" : "measure-currency";
    return settings->folder ? "measure-folder" : isCalculated ? "calculated" : "measure";
}

std::vector<PageMaker> MeasureKind::pages(const LwObject&) const {
    const auto hasValues = [](EditedObject& edited) { return !dynamic_cast<MeasureCopy&>(edited).edit->folder; };
    PageMaker reports = reportsPage<LwMeasure>();
    reports.usable = hasValues;
    return {page<MeasureGeneralPage>("General", 143), page<MeasureTypePage>("Type", 157),
            page<MeasureRollupPage>("Rollup", 147, hasValues), formatPage<LwMeasure>(), reports};
}

std::unique_ptr<EditedObject> MeasureKind::copy(Edit<LwMeasure> edit) const {
    return std::make_unique<MeasureCopy>(std::move(edit));
}
std::unique_ptr<EditedObject> MeasureKind::insert(const LwObject&, BuilderWindow& window) const {
    return copy(window.document().model().newMeasure());
}

void addMeasureSheets(Registry& registry) {
    // Static, because it has to outlive this call; both types share it.
    static const MeasureKind measure;
    for (const ObjectType type : {ObjectType::Measure, ObjectType::CalculatedMeasure}) registry.add(type, measure);
}

}  // namespace windows
