/*
 * Gives dimensions their name, icon, commands and sheet pages, and supplies the copy that the
 * pages edit. DimensionCopy::update() either hands over to PlaceCopy or has a date dimension made
 * and carries the remaining settings over to it. The conditions for the Calculation and Time pages
 * look at that same copy. addDimensionSheets() enters the kinds of both dimensions and levels in
 * the registry.
 */
#include "builder/windows/sheets/dimensions/dimensionsheet.h"

#include "builder/modelaccess/datesof.h"
#include "builder/windows/dialogs/checks/checks.h"
#include "builder/windows/dialogs/datewizard/datewizard.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/dimensions/dimensionpages.h"
#include "builder/windows/sheets/dimensions/levelsheet.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/views/map/levelcommands.h"

namespace windows {
namespace {

DimensionSettings& settingsOf(EditedObject& edited) {
    return *dynamic_cast<DimensionCopy&>(edited).edit;
}

bool showsTime(EditedObject& edited) {
    return settingsOf(edited).time;
}

// Calculated categories and cubes that are divided by time exclude each other.
bool canCalculate(EditedObject& edited) {
    // The place is either the model itself or something whose parent is taken for the model, so it
    // must lie directly below it.
    const LwObject place = dynamic_cast<DimensionCopy&>(edited).edit.place();
    return !LwModel(place.kind() == ObjectType::Model ? place : place.parent()).hasPartitionedCube();
}

}  // namespace

void DimensionCopy::update() {
    // Four things must hold for the way below: no object yet, time wanted, standard levels, and a
    // column label to fill them from. With an empty label, for instance, the plain update runs.
    if (edit.object() || !edit->time || !levels.standard || levels.source.label.empty()) return PlaceCopy::update();
    const DimensionSettings chosen = *edit;
    const SourceElement& dates = levels.source;
    const LwDimension made =
        createDateDimension(LwModel(edit.place()),
                            {.name = chosen.name,
                             .earliestDate = chosen.calendar.earliestDate,
                             .latestDate = chosen.calendar.latestDate,
                             .workDays = chosen.calendar.workDays},
                            {.type = dates.type, .label = dates.label, .reference = dates.reference});
    // The call above takes only name, dates, work days and source. A setting that is neither
    // passed there nor copied here stays as the creation left it.
    Edit<LwDimension> rest(made);
    rest->description = chosen.description;
    rest->associations = chosen.associations;
    rest->newCategoriesLocked = chosen.newCategoriesLocked;
    rest->excludeAutoPartition = chosen.excludeAutoPartition;
    rest->defaultCategory = chosen.defaultCategory;
    rest->calendar.manualPeriod = chosen.calendar.manualPeriod;
    rest.update();
    // From now on the copy stands for the dimension just made, so another update() finds an object
    // and doesn't make a second one.
    edit = std::move(rest);
}

std::string DimensionKind::name(const LwObject&) const {
    return textOf(MessageId::KindDimension);
}
const char* DimensionKind::icon(const LwObject& dimension) const {
    return dimension.kind() == ObjectType::DateDimension ? "current-period" : "dimension";
}
std::span<const ObjectHandler> DimensionKind::commands() const {
    // Built at the first call and kept, because the returned span points into this vector and
    // would dangle if it were an ordinary local.
    static const std::vector<ObjectHandler> handlers = [] {
        const std::span<const ObjectHandler> ofMap = dimensionCommands();
        std::vector<ObjectHandler> all(ofMap.begin(), ofMap.end());
        all.push_back(
            {GenerateDateCategories,
             [](const LwObject& object, BuilderWindow& window) { generateDatesOf(object.as<LwDimension>(), window); },
             [](const LwObject& object, BuilderWindow&) {
                 return desktop::CommandState(object.kind() == ObjectType::DateDimension);
             }});
        all.push_back({CleanHouse, [](const LwObject& object, BuilderWindow& window) {
                           askCleanHouse(window, object.as<LwDimension>());
                       }});
        return all;
    }();
    return handlers;
}
std::unique_ptr<EditedObject> DimensionKind::copy(Edit<LwDimension> edit) const {
    return std::make_unique<DimensionCopy>(std::move(edit));
}
std::unique_ptr<EditedObject> DimensionKind::insert(const LwObject&, BuilderWindow& window) const {
    return copy(window.document().model().newDimension());
}

std::vector<PageMaker> DimensionKind::pages(const LwObject&) const {
    // showsTime reads the flag in the copy, not the kind in the model, so a dimension that isn't
    // made yet can have the Time page too.
    return {page<DimensionGeneralPage>("General", 199),
            page<DimensionCalculationPage>("Calculation", 202, canCalculate), allocationPage(),
            page<DimensionTimePage>("Time", 200, showsTime)};
}

void addDimensionSheets(Registry& registry) {
    static const DimensionKind dimension;
    static const LevelKind level;
    for (const ObjectType type : {ObjectType::Dimension, ObjectType::DateDimension}) registry.add(type, dimension);
    for (const ObjectType type : {ObjectType::Level, ObjectType::DateLevel}) registry.add(type, level);
}

}  // namespace windows
