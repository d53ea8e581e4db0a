// User classes: what they may do with the cube, which objects they don't see, and whose rows they leave out.
#include <algorithm>
#include <vector>

#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"

// Keeps the user classes of a cube: their rights, the objects denied to them and the categories
// whose rows they leave out. Callers name a class by id, while the stored sets hold its number, so
// classOf comes first wherever an existing class is used. For categories each list is kept twice,
// as a set of classes in cube.rights and as a link flag on the record saying that the set isn't
// empty; setListed keeps both in step, and forEachFlagged relies on the flag to find the
// categories concerned. Having filters is itself a right, which setting and removing them turns on
// and off.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

namespace {

// A class gets the right to filter by having a filter.
constexpr std::uint32_t GivenRights = qmds::RightOpen | qmds::RightCreate | qmds::RightAlter | qmds::RightDrop;

// Hands out a pointer to the cube's own entry, so what callers write through it changes the class
// directly.
Result<ClassEntry*> classOf(CubeConnection& cube, std::uint32_t id) {
    ClassEntry* entry = cube.classes.find(id);
    if (!entry) return fail(Error::NotFound, Location::Class, id);
    return entry;
}

// For a class that stays. Insertion and deletion set only the pending bit, having no older entry
// to mark.
void classesChanged(CubeConnection& cube, ClassEntry& entry) {
    entry.state.changed = true;
    cube.pending |= Pending::Classes;
}

// The classes that may not see a category, or leave out its rows.
struct ClassList {
    // Pointers to members let setListed serve both lists with the same steps; the constants below
    // pair each getter with its setter and flag.
    Result<ClassSet> (Rights::*classesOf)(std::uint32_t category);
    Result<> (Rights::*setClasses)(std::uint32_t category, const ClassSet& classes);
    std::uint32_t linkFlag;  // of categories for which there are any
};
constexpr ClassList Denied{&Rights::denied, &Rights::setDenied, LinkFlag::Secure};
constexpr ClassList Filtered{&Rights::filtered, &Rights::setFiltered, LinkFlag::Filtered};

// Whether the class is in that list.
Result<> setListed(CubeConnection& cube, CategoryRecord& category, const ClassList& list, std::uint16_t classNumber,
                   bool listed) {
    auto classes = TRY((cube.rights.*list.classesOf)(category.id));
    // Already as wanted: neither the set nor the record is written. This makes repeated grants,
    // revokes and duplicate ids in a filter list do nothing.
    if (classes.contains(classNumber) == listed) return {};
    classes.set(classNumber, listed);
    TRY((cube.rights.*list.setClasses)(category.id, classes));
    // Cleared first, then set again if a class remains. From {2, 5}, taking out 5 leaves {2} and
    // the flag stays; taking out 2 as well empties the set and the flag goes.
    category.linkFlags &= ~list.linkFlag;
    if (!classes.empty()) category.linkFlags |= list.linkFlag;
    return cube.categories.update(category);
}

// Of an object without a category record.
Result<> denyObject(CubeConnection& cube, std::uint32_t object, std::uint16_t classNumber, bool denied) {
    // Dimensions and levels carry no link flag for this, so there is no shortcut to those that
    // deny a class; qmdsmvDeleteClass has to go through them all.
    auto classes = TRY(cube.rights.denied(object));
    classes.set(classNumber, denied);
    return cube.rights.setDenied(object, classes);
}

Result<> setAccess(CubeConnection& cube, std::uint32_t userClass, std::uint32_t object, std::uint16_t kind,
                   bool denied) {
    auto entry = TRY(classOf(cube, userClass));
    const auto objectKind = static_cast<qmds::ObjectKind>(kind);
    TRY(changeFlags(cube, objectKind, object, 0, 0));  // is it there?
    if (objectKind != qmds::ObjectKind::Category && objectKind != qmds::ObjectKind::Measure)
        return denyObject(cube, object, entry->number, denied);
    // Measures take this way too, since they have a category record whose flag must follow the
    // set.
    auto category = TRY(cube.categories.get(object));
    return setListed(cube, category, Denied, entry->number, denied);
}

// Calls visit(category) for each that has one of these link flags.
template <class Visit>
Result<> forEachFlagged(CubeConnection& cube, std::uint32_t linkFlags, Visit visit) {
    // The visitor gets a record it may change and store. The flag only says that some class is
    // listed, so visitors that care about one class must look into the set.
    for (const DimensionEntry& dimension : cube.dimensions) {
        auto categories = TRY(categoriesOf(cube, dimension));
        for (CategoryRecord& category : categories)
            if (category.linkFlags & linkFlags) TRY(visit(category));
    }
    for (const MeasureEntry& measure : cube.measures) {  // some hang below nothing
        // Read afresh, because a measure that does hang in a dimension was visited above and may
        // have lost its flag there.
        auto category = TRY(cube.categories.get(measure.id));
        if (category.linkFlags & linkFlags) TRY(visit(category));
    }
    return {};
}

Result<> removeFilters(CubeConnection& cube, ClassEntry& entry) {
    // The right is set exactly when filters are stored, so without it the walk through all
    // categories can be spared.
    if (!(entry.rights & qmds::RightFilter)) return {};
    TRY(forEachFlagged(cube, LinkFlag::Filtered, [&](CategoryRecord& category) {
        return setListed(cube, category, Filtered, entry.number, false);
    }));
    entry.rights &= ~std::uint32_t{qmds::RightFilter};
    // The bitmap kept for the class's filters is dropped with them, as it would go on describing
    // categories that are no longer filtered.
    return cube.bitmaps.remove(Rights::filterOwner(entry.number));
}

}  // namespace

extern "C" {

QmdsStatus qmdsmvGetClass(void* driver, QmdsConnection connection, QmdsId userClass, std::uint32_t* rights) {
    return operation(driver, connection, Location::Class, [&](CubeConnection& cube) -> Result<> {
        auto entry = TRY(classOf(cube, userClass));
        *rights = entry->rights;
        return {};
    });
}

QmdsStatus qmdsmvGetClassList(void* driver, QmdsConnection connection, QmdsId* ids, std::uint16_t capacity,
                              std::uint16_t* count) {
    return operation(driver, connection, Location::Class, [&](CubeConnection& cube) -> Result<> {
        // The full number, whatever the capacity, so a caller can pass no array first to learn how
        // much room is needed.
        if (count) *count = static_cast<std::uint16_t>(cube.classes.size());
        if (!ids) return {};
        for (std::size_t i = 0; i < std::min<std::size_t>(capacity, cube.classes.size()); ++i)
            ids[i] = cube.classes[i].id;
        // A closing 0 is written only where there is room. With 3 classes, capacity 5 gives three
        // ids and a 0, capacity 3 just the ids, and capacity 2 the first two, with a count of 3.
        if (cube.classes.size() < capacity) ids[cube.classes.size()] = 0;
        return {};
    });
}

QmdsStatus qmdsmvInsertClass(void* driver, QmdsConnection connection, QmdsId userClass, const std::uint32_t* rights) {
    return update(driver, connection, Location::Class, [&](CubeConnection& cube) -> Result<> {
        if (!rights) return fail(Error::InvalidArgument, Location::Class, userClass);
        if (cube.classes.find(userClass)) return fail(Error::AlreadyPresent, Location::Class, userClass);
        // The limit is on numbers handed out, not on classes present, because the counter isn't
        // lowered when a class is deleted.
        if (cube.main.lastClassNumber >= MostObjects) return fail(Error::InvalidArgument, Location::Class, userClass);
        ClassEntry entry;
        entry.id = userClass;
        // Takes the counter's value, then raises it: at 4 the new class gets 4 and the next one 5.
        entry.number = cube.main.lastClassNumber++;
        entry.rights = *rights & GivenRights;
        cube.classes.append(entry);
        cube.pending |= Pending::Classes;
        return {};
    });
}

QmdsStatus qmdsmvUpdateClass(void* driver, QmdsConnection connection, QmdsId userClass, const std::uint32_t* rights) {
    return update(driver, connection, Location::Class, [&](CubeConnection& cube) -> Result<> {
        if (!rights) return fail(Error::InvalidArgument, Location::Class, userClass);
        auto entry = TRY(classOf(cube, userClass));
        // Rights outside the mask stay as stored. The right to filter thus survives an update that
        // doesn't mention it, and can't be gained by one that does.
        entry->rights = (entry->rights & ~GivenRights) | (*rights & GivenRights);
        classesChanged(cube, *entry);
        return {};
    });
}

QmdsStatus qmdsmvDeleteClass(void* driver, QmdsConnection connection, QmdsId userClass) {
    return update(driver, connection, Location::Class, [&](CubeConnection& cube) -> Result<> {
        auto entry = TRY(classOf(cube, userClass));
        const std::uint16_t number = entry->number;
        TRY(removeFilters(cube, *entry));
        // Denials of categories and measures are found by their flag; other classes in the same
        // sets are left alone.
        TRY(forEachFlagged(cube, LinkFlag::Secure,
                           [&](CategoryRecord& category) { return setListed(cube, category, Denied, number, false); }));
        for (const DimensionEntry& dimension : cube.dimensions) TRY(denyObject(cube, dimension.id, number, false));
        for (const LevelEntry& level : cube.levels) TRY(denyObject(cube, level.id, number, false));
        TRY(cube.texts.removeAll(userClass));
        // Last, since the steps above still need the entry and its number; the pointer mustn't be
        // used after this.
        cube.classes.remove(userClass);
        cube.pending |= Pending::Classes;
        return {};
    });
}

QmdsStatus qmdsmvGrantAccess(void* driver, QmdsConnection connection, QmdsId userClass, QmdsId object,
                             std::uint16_t objectKind) {
    return update(driver, connection, Location::Access,
                  [&](CubeConnection& cube) { return setAccess(cube, userClass, object, objectKind, false); });
}

QmdsStatus qmdsmvRevokeAccess(void* driver, QmdsConnection connection, QmdsId userClass, QmdsId object,
                              std::uint16_t objectKind) {
    return update(driver, connection, Location::Access,
                  [&](CubeConnection& cube) { return setAccess(cube, userClass, object, objectKind, true); });
}

QmdsStatus qmdsmvSetUserClassFilters(void* driver, QmdsConnection connection, QmdsId userClass,
                                     const QmdsId* categories) {
    return update(driver, connection, Location::Filter, [&](CubeConnection& cube) -> Result<> {
        auto entry = TRY(classOf(cube, userClass));
        std::vector<CategoryRecord> filtered;
        for (const QmdsId id : idList(categories)) {
            // Each id is looked up before the old filters are touched, so an unknown one ends the
            // call with these still in place.
            auto category = TRY(cube.categories.get(id));
            filtered.push_back(category);
        }
        // Nobody can name these.
        TRY(forEachFlagged(cube, LinkFlag::Filtered, [&](const CategoryRecord& category) -> Result<> {
            // The new list replaces the old one, but the caller can't include remnants in it.
            // Without this step, rows of a deleted category that the class was leaving out would
            // count for it again.
            if (isRemnant(category.id) && TRY(cube.rights.filtered(category.id)).contains(entry->number))
                filtered.push_back(category);
            return {};
        }));
        // Must follow the search for remnants, which reads the very sets that are emptied here.
        TRY(removeFilters(cube, *entry));
        for (const CategoryRecord& one : filtered) {
            // The records collected above are out of date once removeFilters has changed link
            // flags; storing them would bring old flags back. Hence only their ids are used.
            auto category = TRY(cube.categories.get(one.id));
            TRY(setListed(cube, category, Filtered, entry->number, true));
        }
        // With an empty list and no remnants the class stays without the right, which
        // removeFilters has just taken away.
        if (!filtered.empty()) entry->rights |= qmds::RightFilter;
        classesChanged(cube, *entry);
        return {};
    });
}

}  // extern "C"
