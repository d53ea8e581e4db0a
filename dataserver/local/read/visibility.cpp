/*
 * Decides what user classes see of a cube and puts classes in force. useClasses works the outcome
 * out in a View first, and only when nothing refuses it writes it to the cube's tables and keeps
 * the classes as state of the cube. The questions asked later, such as isVisible and isShown,
 * combine these tables with the access records of single categories. Several classes together see
 * what at least one of them sees, and no classes means no limits. Cells and searches from before a
 * change of class are dropped with it.
 */
#include "dataserver/local/read/visibility.h"

#include <algorithm>
#include <utility>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/search.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/virtual/virtualcube.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// Copies of the records, kept as state of the cube. When there is no such state yet, or the list
// is empty, nothing is limited.
struct ClassesInForce {
    std::vector<ClassRecord> classes;
};

using Classes = std::span<const ClassRecord>;

bool contains(const std::vector<std::uint32_t>& ids, std::uint32_t id) {
    return std::ranges::find(ids, id) != ids.end();
}

// What the object's own access record says.
Result<bool> isOpen(CubeConnection& cube, Classes classes, std::uint32_t object) {
    // Without classes the access record isn't even read.
    if (classes.empty()) return true;
    auto denied = TRY(cube.rights.denied(object));
    // One class that isn't denied is enough: an object denied to class 1 but not to class 2 is
    // open to both together.
    return std::ranges::any_of(classes, [&](const ClassRecord& one) { return !denied.contains(one.number); });
}

Result<bool> isOpen(CubeConnection& cube, Classes classes, const CategoryRecord& category) {
    // The flag on the category spares reading an access record for those that have none to heed.
    if (!(category.linkFlags & LinkFlag::Secure)) return true;
    return isOpen(cube, classes, category.id);
}

// The category itself comes first, then all that lies above it by these links, each once.
Result<std::vector<std::uint32_t>> upwards(CubeConnection& cube, std::uint32_t category,
                                           std::initializer_list<Link> links) {
    std::vector<std::uint32_t> ids;
    TRY(walkTree(cube, category, Direction::Up, links, [&](const CategoryRecord& one, std::uint32_t) {
        ids.push_back(one.id);
        return Result<Next>(Next::Further);
    }));
    return ids;
}

// 0 when no category is open.
Result<std::uint32_t> effectiveRoot(CubeConnection& cube, Classes classes, std::uint32_t root,
                                    std::initializer_list<Link> links) {
    if (root == 0) return root;
    std::vector<std::uint32_t> common;  // have all open ones so far at or below them
    TRY(walkTree(cube, root, Direction::Down, links,
                 [&](const CategoryRecord& category, std::uint32_t) -> Result<Next> {
                     auto open = TRY(isOpen(cube, classes, category));
                     // A closed category may still have open ones below it, so the walk goes on
                     // through it.
                     if (!open) return Next::Further;
                     auto above = TRY(upwards(cube, category.id, links));
                     if (common.empty())
                         common = std::move(above);
                     else
                         std::erase_if(common, [&](std::uint32_t id) { return !contains(above, id); });
                     // Whatever lies below an open category has the same ones above it and can't
                     // narrow the list, so it is left out. In a sound cube the root lies above
                     // all, so a list of one can't shrink further, and an empty list means that
                     // nothing open has been met.
                     return common.size() == 1 ? Next::Stop : Next::Beside;
                 }));
    // Moves on to each one that has the lowest so far above it. With Drinks and AllProducts in
    // common it stays at Drinks, as Drinks isn't above AllProducts; in the other order it moves
    // from AllProducts to Drinks.
    std::uint32_t lowest = common.empty() ? 0 : common.front();
    for (const std::uint32_t id : common) {
        auto above = TRY(upwards(cube, id, links));
        if (contains(above, lowest)) lowest = id;
    }
    return lowest;
}

// Works out what the classes see of the small tables, before anything changes.
struct View {
    struct Dimension {
        bool visible = true;
        std::uint32_t effectiveRoot = 0;
    };
    // These lists run parallel to the tables of the cube, entry by entry, so the tables must not
    // change between fill() and apply().
    std::vector<Dimension> dimensions;
    std::vector<bool> levels, measures;

    static Result<Dimension> of(CubeConnection& cube, Classes classes, const DimensionEntry& dimension) {
        // The tree first; a dimension may have nothing but further drill paths to show.
        auto root = effectiveRoot(cube, classes, dimension.root, {Link::Main});
        // Alternate links are followed only if the main ones led to nothing open, as they could
        // otherwise move the root.
        if (root && *root == 0) root = effectiveRoot(cube, classes, dimension.root, {Link::Main, Link::Alternate});
        if (!root) return failed(root);
        auto open = TRY(isOpen(cube, classes, dimension.id));
        // With classes in force a dimension needs something open in its tree besides being open
        // itself. Without them it is visible even when it has no tree. When nothing is open the
        // root stays the dimension's own.
        return Dimension{open && (*root != 0 || classes.empty()), *root ? *root : dimension.root};
    }

    // Dimensions have to come first, since levels look up whether theirs is visible.
    Result<> fill(CubeConnection& cube, Classes classes) {
        for (const DimensionEntry& dimension : cube.dimensions) {
            auto seen = TRY(of(cube, classes, dimension));
            dimensions.push_back(seen);
        }
        for (const LevelEntry& level : cube.levels) {
            auto open = TRY(isOpen(cube, classes, level.id));
            const std::size_t dimension = cube.dimensions.indexOf(level.dimension);
            // A level goes with its dimension, and one whose dimension isn't in the table is
            // hidden.
            levels.push_back(open && dimension < dimensions.size() && dimensions[dimension].visible);
        }
        for (const MeasureEntry& measure : cube.measures) {
            auto open = TRY(isOpen(cube, classes, measure.id));
            measures.push_back(open);
        }
        return {};
    }

    // Levels needn't be asked: none is visible without a visible dimension.
    bool isEmpty() const {
        return std::ranges::none_of(dimensions, &Dimension::visible) && std::ranges::count(measures, true) == 0;
    }

    void apply(CubeConnection& cube) const {
        for (std::size_t i = 0; i < dimensions.size(); ++i) {
            cube.dimensions[i].visible = dimensions[i].visible;
            cube.dimensions[i].effectiveRoot = dimensions[i].effectiveRoot;
        }
        for (std::size_t i = 0; i < levels.size(); ++i) cube.levels[i].visible = levels[i];
        for (std::size_t i = 0; i < measures.size(); ++i) cube.measures[i].visible = measures[i];
    }
};

}  // namespace

// A cube that can be updated has no limits, whatever classes are kept in its state.
std::span<const ClassRecord> classesInForce(CubeConnection& cube) {
    const auto* inForce = cube.findState<ClassesInForce>();
    return inForce && !cube.isUpdatable() ? Classes(inForce->classes) : Classes();
}

// Relies on the dimension's flag and root as View::apply left them; only the category's own access
// record is still asked.
Result<bool> isVisible(CubeConnection& cube, const CategoryRecord& category) {
    const Classes classes = classesInForce(cube);
    if (classes.empty()) return true;
    const DimensionEntry* dimension = cube.dimensions.find(category.dimension);
    if (!dimension) return fail(Error::WrongRecord, Location::Category, category.id);
    if (!dimension->visible) return false;
    // The root is shown even if it is closed itself, or the open branches below it would have no
    // common start.
    if (category.id == dimension->effectiveRoot) return true;
    return isOpen(cube, classes, category);
}

namespace {

// True for a measure with the hidden flag, which exists for the calculation of others. A category
// that isn't in the table of measures doesn't count as one.
bool onlyServesOthers(CubeConnection& cube, const CategoryRecord& category) {
    if (!(category.flags & qmds::FlagMeasure)) return false;
    const MeasureEntry* measure = cube.measures.find(category.id);
    return measure && measure->flags & qmds::FlagHidden;
}

}  // namespace

// Tells without reading categories whether isShown could leave some out for reasons other than
// classes: because they only hold rows, or are hidden measures. Classes aren't considered here.
bool findsAll(const CubeConnection& cube, std::uint32_t dimension) {
    if (cube.main.content & Content::RowHolders) return false;
    return cube.isUpdatable() || dimension != cube.main.measureDimension;
}

Result<bool> isShown(CubeConnection& cube, const CategoryRecord& category) {
    if (isRemnant(category.id)) return false;
    // In a cube that can be updated these stay in sight.
    if (!cube.isUpdatable() && (onlyHoldsRows(category) || onlyServesOthers(cube, category))) return false;
    return isVisible(cube, category);
}

// Looks through the small tables before it reads a category, so a measure is judged by its flag
// there. An id that is found nowhere counts as visible, not as hidden.
Result<bool> isObjectVisible(CubeConnection& cube, std::uint32_t id) {
    if (classesInForce(cube).empty()) return true;
    if (const auto* dimension = cube.dimensions.find(id)) return dimension->visible;
    if (const auto* level = cube.levels.find(id)) return level->visible;
    if (const auto* measure = cube.measures.find(id)) return measure->visible;
    auto category = TRY(ifPresent(cube.categories.get(id)));
    return category ? isVisible(cube, *category) : true;
}

namespace {

// A single unknown number fails the whole list. An empty list gives no classes, which stands for
// no limits.
Result<std::vector<ClassRecord>> classesOf(const CubeConnection& cube, std::span<const std::uint32_t> ids) {
    std::vector<ClassRecord> classes;
    for (const std::uint32_t id : ids) {
        const ClassEntry* entry = cube.classes.find(id);
        if (!entry) return fail(Error::UserClassMissing, Location::UserClass, id);
        classes.push_back(*entry);
    }
    return classes;
}

}  // namespace

// Answers for a class that needn't be in force and changes nothing in the cube. The categories
// must belong to the dimension, and the answers come in their order.
Result<std::vector<bool>> seenBy(CubeConnection& cube, const ClassRecord& userClass, const DimensionEntry& dimension,
                                 std::span<const CategoryRecord> categories) {
    const Classes classes(&userClass, 1);
    auto seen = TRY(View::of(cube, classes, dimension));
    std::vector<bool> visible;
    for (const CategoryRecord& category : categories) {
        // Asks by id and so reads the access record even for categories without the Secure flag.
        auto open = TRY(isOpen(cube, classes, category.id));
        visible.push_back(seen.visible && (open || category.id == seen.effectiveRoot));
    }
    return visible;
}

// Puts classes in force for rows and cells alone: neither the flags in the tables nor the name of
// the class change, and the right to open isn't checked. In a cube without classes the ids are
// ignored.
Result<> maskRows(CubeConnection& cube, std::span<const std::uint32_t> ids, bool all) {
    auto classes = TRY(classesOf(cube, cube.classes.empty() ? std::span<const std::uint32_t>() : ids));
    cube.state<ClassesInForce>().classes = std::move(classes);
    // Values worked out for other classes must not be answered again.
    forgetCells(cube);
    hiddenRows(cube).followClasses(all);
    return {};
}

Result<> useClasses(CubeConnection& cube, std::span<const std::uint32_t> ids, std::string name) {
    // Nothing to limit here, so the call succeeds without looking at the ids, even unknown ones.
    if (cube.isUpdatable() || cube.classes.empty()) return {};
    auto found = TRY(classesOf(cube, ids));
    std::vector<ClassRecord>& classes = found;
    // Everything that can refuse the classes comes before view.apply, so a refusal leaves the
    // earlier class fully in force.
    if (cube.virtualCube) TRY(cube.virtualCube->members.checkClasses(ids));
    const auto mayOpen = [](const ClassRecord& one) { return (one.rights & qmds::RightOpen) != 0; };
    // In a union one class with the right to open is enough. An empty list passes, as it lifts the
    // limits.
    if (!classes.empty() && std::ranges::none_of(classes, mayOpen)) return fail(Error::UseRefused, Location::General);
    View view;
    TRY(view.fill(cube, classes));
    if (!classes.empty() && view.isEmpty()) return fail(Error::NothingVisible, Location::General);

    view.apply(cube);
    cube.state<ClassesInForce>().classes = std::move(classes);
    cube.userClass = std::move(name);
    // Neither values nor places in the tree pass from one class to the next.
    cube.dropState<CurrentSearch>();
    forgetCells(cube);
    // Comes after the new classes are in the state, as do the members of a virtual cube.
    hiddenRows(cube).followClasses();
    if (cube.virtualCube) cube.virtualCube->members.followClasses();
    return {};
}

}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvSetUserClass(void* driver, QmdsConnection connection, const char* name, QmdsId userClass) {
    return operation(driver, connection, Location::UserClass, [&](CubeConnection& cube) {
        // The list ends with 0, so class 0 makes it empty and lifts all limits. A name given with
        // it is dropped.
        const QmdsId ids[] = {userClass, 0};
        return useClasses(cube, idList(ids), name && userClass != 0 ? name : "");
    });
}

QmdsStatus qmdsmvSetUserClassUnion(void* driver, QmdsConnection connection, const QmdsClassUnion* classes) {
    return operation(driver, connection, Location::UserClass, [&](CubeConnection& cube) -> Result<> {
        // No ids are needed when the count is 0, which lifts the limits like class 0.
        if (!classes || (classes->count > 0 && !classes->ids)) return fail(Error::InvalidArgument, Location::UserClass);
        std::string names;
        // The names only make up the label of the union, such as "Drinkers, Eaters", and the list
        // or single names may be null. The ids decide what is seen.
        for (std::uint16_t i = 0; classes->names && i < classes->count; ++i) {
            if (!classes->names[i]) continue;
            if (!names.empty()) names += ", ";
            names += classes->names[i];
        }
        return useClasses(cube, {classes->ids, classes->count}, std::move(names));
    });
}

}  // extern "C"
