/*
 * Defines what each tree of model objects shows. A shape is a set of plain functions: `top` gives
 * the first rows, `below` gives the rows under one of them, and the tree asks again for each row
 * it opens. The functions keep nothing between calls and find out from the row's object what kind
 * of row it is. Where one object can stand in several places, the row's owner is passed down from
 * parent to child and tells the places apart.
 */
#include <algorithm>

#include "builder/document/objectlists.h"
#include "builder/modelaccess/edit.h"
#include "builder/windows/sheets/cubes/cubesheet.h"
#include "builder/windows/views/trees/trees.h"
#include "builder/windows/views/trees/treeshape.h"

namespace windows {
namespace {

using Rows = std::vector<TreeRow>;

// All the rows get the same owner, or none if the objects stand only once in the tree.
Rows rowsOf(const auto& objects, const LwObject& owner = {}) {
    Rows rows;
    for (const auto& object : objects) rows.push_back({object, owner});
    return rows;
}

// Makes a plain function out of a list of the model. The list is a template argument because `top`
// is a function pointer and can't carry a captured value.
template <auto list>
Rows all(const LwModel& model) {
    return rowsOf((model.*list)());
}

// ---- Cubes, with the classes of people who may open them

// Whether this class or one below it is among a cube's users.
bool leadsTo(const LwUserClass& userClass, const std::vector<LwUserClass>& users) {
    // The class itself counts, not only those below it. The search ends at classes that have none
    // below them.
    if (std::ranges::count(users, userClass) > 0) return true;
    // Kept in a variable so that begin() and end() belong to the same list.
    const auto below = userClass.userClasses();
    return std::any_of(below.begin(), below.end(), [&](const LwUserClass& each) { return leadsTo(each, users); });
}

// Rows here are cubes or user classes. A class row must have its cube as owner, since the class
// alone doesn't say whose users to look for.
Rows belowCube(const TreeRow& row) {
    if (const auto userClass = row.object.as<LwUserClass>()) {
        const std::vector<LwUserClass> users = row.owner.as<LwCube>().users().all();
        Rows rows = rowsOf(userClass.userClasses(), row.owner);
        // Leaves only the branches that end at a user. If a cube's one user is "New sellers" below
        // "Sellers", "Sellers" stays as the way there, and its other classes go unless they lead
        // to a user too.
        std::erase_if(rows, [&](const TreeRow& each) { return !leadsTo(each.object.as<LwUserClass>(), users); });
        return rows;
    }
    const LwCube cube(row.object);
    Rows rows;
    if (!cube.users().empty()) {
        // Climbs from the first user to the topmost class, where the branch begins. belowCube()
        // then finds the way down again, row by row.
        LwUserClass top = cube.users()[0];
        while (const auto above = top.parent().as<LwUserClass>()) top = above;
        rows.push_back({top, cube});
    }
    // Member cubes come after the classes and have no owner, which makes them rows like the cubes
    // at the top.
    for (const LwCube& member : cube.cubes()) rows.push_back({member});
    return rows;
}

// ---- Measures

Rows topMeasures(const LwModel& model) {
    // Measures inside a folder are left out, as belowMeasure() shows them there; otherwise they
    // would appear twice.
    Rows rows;
    for (const LwMeasure& measure : model.measures())
        if (!Edit<LwMeasure>(measure)->parent) rows.push_back({measure});
    return rows;
}
Rows belowMeasure(const TreeRow& row) {
    return rowsOf(row.object.as<LwMeasure>().measures());
}

// ---- Sources

Rows belowSource(const TreeRow& row) {
    const auto source = row.object.as<LwDataSource>();
    // Columns and queries are rows too, but have nothing below them.
    if (!source) return {};
    return source.kind() == ObjectType::PackageSource ? rowsOf(source.queries()) : rowsOf(source.columns());
}

// ---- User classes

Rows topUserClass(const LwModel& model) {
    const LwUserClass top = model.rootUserClass();
    // Without a root class the tree is empty, instead of showing one row with no object.
    return top ? Rows{{top}} : Rows();
}
Rows belowUserClass(const TreeRow& row) {
    return rowsOf(row.object.as<LwUserClass>().userClasses());
}

// The object must belong to a model: the climb through the parents ends nowhere else.
LwModel modelOf(LwObject object) {
    while (!object.as<LwModel>()) object = object.parent();
    return LwModel(object);
}

// What the class sees of each dimension, then the classes below it.
Rows belowViewer(const TreeRow& row) {
    const auto userClass = row.object.as<LwUserClass>();
    // A view's row ends here; only classes open further.
    if (!userClass) return {};
    Rows rows;
    // The class goes along as owner because viewOf() can give the same view for several classes,
    // and the row has to say which one is meant.
    for (const LwDimension& dimension : modelOf(userClass).dimensions())
        rows.push_back({viewOf(userClass, dimension), userClass});
    std::ranges::copy(rowsOf(userClass.userClasses()), std::back_inserter(rows));
    return rows;
}

// ---- Dimensions

Rows belowDimension(const TreeRow& row) {
    const auto dimension = row.object.as<LwDimension>();
    return dimension ? rowsOf(document::ownViews(dimension)) : Rows();
}

// A branch of it can hold a million categories, so whether there are any isn't found out by reading them.
ObjectList<LwCategory> categoriesBelow(const TreeRow& row) {
    // Takes a drill-down or a category. Both callers deal with dimensions first, since those are
    // neither.
    const auto path = row.object.as<LwDrillDown>();
    return path ? path.categories() : row.object.as<LwCategory>().children();
}
Rows belowCategory(const TreeRow& row) {
    const auto dimension = row.object.as<LwDimension>();
    return dimension ? rowsOf(dimension.drillDowns()) : rowsOf(categoriesBelow(row));
}
bool hasCategories(const TreeRow& row) {
    // A dimension counts as openable even if it turns out to be empty. For the rest it's enough to
    // ask whether the list is empty, without making rows of it.
    return row.object.as<LwDimension>() || !categoriesBelow(row).empty();
}

std::string stateOf(const LwObject& object) {
    // The cube tree also has rows of user classes; their status stays blank.
    const auto cube = object.as<LwCube>();
    return cube ? statusText(cube) : std::string();
}

}  // namespace

// The class's own view comes first, then the dimension's view of all categories. If there is
// neither, the result is an empty view, so callers must be ready for that.
LwView viewOf(const LwUserClass& userClass, const LwDimension& dimension) {
    if (const LwView own = userClass.view(dimension)) return own;
    for (const LwView& view : dimension.views())
        if (Edit<LwView>(view)->kind == modelaccess::ViewKind::AllCategories) return view;
    return {};
}

// The shapes stand outside the unnamed namespace and need the `extern` declarations of the header,
// since a constant is otherwise known only in its own source file. The fields must be named in the
// order of the struct; those left out keep their defaults.
const TreeShape cubeTree{.inserted = ObjectType::Cube,
                         .title = MessageId::CaptionDimvaults,
                         .top = all<&LwModel::cubes>,
                         .below = belowCube,
                         .menu = {UpdateFromDirectory, UserClassBrowser, desktop::Separator, InsertItem},
                         .headings = {"Dimvault", "Status"},
                         .state = stateOf};
const TreeShape measureTree{.inserted = ObjectType::Measure,
                            .title = MessageId::CaptionMeasures,
                            .top = topMeasures,
                            .below = belowMeasure,
                            .menu = {InsertItem, InsertMeasureFolder},
                            .takesBelowAll = true};
const TreeShape sourceTree{.inserted = ObjectType::Source,
                           .title = MessageId::CaptionDataSources,
                           .top = all<&LwModel::sources>,
                           .below = belowSource,
                           .menu = {CheckColumns, ShowReference, InsertItem, desktop::Separator, SourceViewer},
                           .viewer = true};
// Has no `below`, which makes it a flat list.
const TreeShape signOnList{.inserted = ObjectType::SignOn,
                           .title = MessageId::CaptionSignOns,
                           .top = all<&LwModel::signOns>,
                           .menu = {UpdateFromDirectory, UserClassBrowser, InsertItem}};
const TreeShape userClassTree{.inserted = ObjectType::None,
                              .title = MessageId::CaptionUserClasses,
                              .top = topUserClass,
                              .below = belowUserClass,
                              .menu = {UpdateFromDirectory, UserClassBrowser}};
const TreeShape userClassViewTree{
    .inserted = ObjectType::None,
    .title = MessageId::CaptionUserClassViews,
    .top = topUserClass,
    .below = belowViewer,
    .menu = {OmitDimension, ResetView, UseCustomView, desktop::Separator, UpdateFromDirectory, UserClassBrowser}};
const TreeShape dimensionTree{.inserted = ObjectType::Dimension,
                              .title = MessageId::CaptionDimensionsAndViews,
                              .top = all<&LwModel::dimensions>,
                              .below = belowDimension,
                              .menu = {GenerateDateCategories}};
// Sets `isOpenable` so that a row can be marked as openable without `below` reading its
// categories.
const TreeShape categoryTree{.inserted = ObjectType::Dimension,
                             .title = MessageId::CaptionDimensionsAndViews,
                             .top = all<&LwModel::dimensions>,
                             .below = belowCategory,
                             .isOpenable = hasCategories};

}  // namespace windows
