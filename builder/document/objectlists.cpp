/*
 * Walks a model and gathers cubes, views, columns or level names into plain vectors, and builds a
 * measure from a column. Each listing function goes through the model afresh and returns a new
 * vector, so a list doesn't follow later changes. Settings are read through Edit objects; only
 * makeMeasure calls update on one, and it does its work under a change guard and a savepoint.
 */
#include "builder/document/objectlists.h"

#include <set>

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/savepoint.h"

namespace document {
namespace {

constexpr std::size_t CommonViews = 2;  // of all categories, and of none

// The first association with the Source role decides, even when others follow. Its label counts
// only if its reference is empty; without such an association the result is an empty string.
std::string columnOf(const std::vector<Association>& associations) {
    for (const Association& each : associations)
        if (each.role == AssociationRole::Source) return each.reference.empty() ? each.label : each.reference;
    return {};
}

}  // namespace

std::vector<LwCube> cubeTree(const LwModel& model) {
    std::vector<LwCube> found;
    for (const LwCube& cube : model.cubes()) {
        found.push_back(cube);
        for (const LwCube& member : cube.cubes()) found.push_back(member);
    }
    return found;
}

std::vector<LwView> ownViews(const LwDimension& dimension) {
    std::vector<LwView> views = dimension.views().all();
    // The common views have to come first in the list. The minimum keeps the range inside a vector
    // with fewer than two; of five views the last three remain.
    views.erase(views.begin(), views.begin() + static_cast<std::ptrdiff_t>(std::min(CommonViews, views.size())));
    return views;
}

std::vector<LwColumn> queryColumns(const LwModel& model, Columns which) {
    std::vector<LwColumn> found;
    std::set<std::string> names;
    for (const LwDataSource& source : model.sources()) {
        if (source.kind() == ObjectType::PackageSource || source.kind() == ObjectType::PackageQuery) continue;
        for (const LwColumn& column : source.columns()) {
            const Edit<LwColumn> settings(column);
            const bool wanted = which == Columns::All ? settings->dataClass != DataClass::Member
                                                      : settings->dataClass == DataClass::Date;
            // The name is entered only for a wanted column, so that an unwanted one doesn't block
            // a later source's column of the same name.
            if (wanted && names.insert(settings->name).second) found.push_back(column);
        }
    }
    return found;
}

LwDataSource packageSource(const LwModel& model) {
    for (const LwDataSource& source : model.sources())
        if (source.kind() == ObjectType::PackageSource) return source;
    return {};
}

std::vector<std::string> levelNames(const LwModel& model, std::string_view column) {
    LwDimension fed;
    for (const LwDimension& dimension : model.dimensions()) {
        if (columnOf(Edit<LwDimension>(dimension)->associations) != column) continue;
        // With a second dimension on the same column it is open whose levels are meant, so the
        // search gives up.
        if (fed) return {};
        fed = dimension;
    }
    std::vector<std::string> names;
    if (!fed) return names;
    for (const LwLevel& level : fed.levels()) {
        const std::string name = level.name();
        names.push_back(name.empty() ? columnOf(Edit<LwLevel>(level)->associations) : name);
    }
    return names;
}

LwMeasure makeMeasure(const LwModel& model, const LwColumn& values, std::size_t place, const LwMeasure& folder) {
    // Declared before the savepoint and therefore destroyed after it, so the guard still holds
    // when the savepoint ends.
    const ChangeGuard toldOnce;
    Savepoint savepoint(model);
    const Edit<LwColumn> column(values);
    Edit<LwMeasure> edit = model.newMeasure();
    edit->name = column->name;
    const NumberForm form = values.measureStorage();  // so that no number is cut
    edit->storage = form.storage;
    edit->decimals = form.decimals;
    edit->scale = column->scale;
    const bool item = values.kind() == ObjectType::Attribute;
    edit->associations = {{.type = item ? AssociationType::PackageItem : AssociationType::Column,
                           .label = column->name,
                           .reference = item ? column->referenceName : std::string()}};
    edit->parent = folder;
    const LwMeasure made = edit.update();
    // A new measure is already in the model after the update; moving it is a second step, which
    // the default place leaves out.
    if (place != Last) made.moveTo(place);
    // Has to stay behind the last step that can throw, so that a measure made but not moved isn't
    // kept.
    savepoint.keep();
    return made;
}

}  // namespace document
