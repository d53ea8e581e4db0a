// Levels, and what only those of time dimensions have.
#include "builder/automation/allocations.h"
#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

// ---- How its categories are ordered on one drill path, which is named by the path or its name

LevelOrder& orderIn(std::vector<LevelOrder>& orders, const AutomationValue& path, const std::string& member) {
    // Exactly one of the two pointers decides how paths are compared. The result refers into
    // `orders`, so it holds only as long as the caller's Edit does.
    const std::string* name = path.as<std::string>();
    const Object* object = path.as<Object>();
    if (!name && !object) throw Trouble(Problem::WrongType, member + ":DrillDown");
    LwDrillDown wanted;
    if (object) wanted = take<LwDrillDown>(*object, path, member);
    // By name the first match wins if two paths are called the same; by object it is the very path
    // that was given.
    for (LevelOrder& order : orders)
        if (name ? order.drillDown.name() == *name : order.drillDown == wanted) return order;
    throw Trouble(Problem::NotFound, "DrillDown");
}

// `part` picks the field of the order, so one template serves both the storage type and the
// direction, with T following the field.
template <class T>
Members orderBy(const std::string& name, T LevelOrder::*part) {
    // The value is returned as a copy, which it has to be: the edit it comes from ends with this
    // call.
    const auto get = [name, part](const LwLevel& level, const AutomationValue& path) {
        Edit<LwLevel> edit(level);
        return orderIn(edit->orders, path, name).*part;
    };
    const auto set = [name, part](const LwLevel& level, const AutomationValue& path, T value) {
        // An unknown path throws before anything is changed. Otherwise the one entry is changed
        // and update() is called at once, without waiting for the level's own Update.
        Edit<LwLevel> edit(level);
        orderIn(edit->orders, path, name).*part = value;
        edit.update();
    };
    return indexed(name, get, set, {.failure = name});
}

// ---- What all levels have

Members levelRows() {
    // Starts from the rows of any item and joins the rest in the order given. Both level classes
    // use the result, so a row added here appears on ordinary and date levels alike.
    Members rows = item();
    for (const Members& more : {
             deletes(),
             moves(),
             associates<LwLevel>(),
             allocation(),
             fields<LwLevel>({"Name", "Description", "BlankSubstitute", "Partition", "Unique", "UniqueMove",
                              "Inclusion", "NewCatsLocked", "RefreshDescription", "RefreshLabel", "RefreshShortName"}),
             reads("IsManual", &LwLevel::isManual),
             fixed("HasSubdimension", &LwLevel::hasSubdimension),  // it follows from its categories
             reads("CategoryCount", [](const LwLevel& level) { return level.categories().count(); }),
             reads("QualifiedName", &LwLevel::qualifiedName),
             list("LevelDrillDowns", classes::levelDrillDowns),
             list("LevelCategories", classes::levelCategories),
             list("Associations", classes::associations),
             calls("CreateAlternateDrillDown", &LwLevel::addDrillDown),
             orderBy("OrderByStorageType", &LevelOrder::storage),
             orderBy("OrderByDescending", &LevelOrder::descending),
         })
        join(rows, more);
    return rows;
}

// Below all others of the path.
Object add(const Object& owner, std::optional<int> type) {
    // Without a type it becomes an ordinary level. Type 7 gives a date level and 6 an ordinary
    // one, while 16 matches neither and throws. This is settled before newLevel(), so a wrong type
    // leaves no new level behind.
    const Class& wanted = type == classes::dateLevel().number() ? classes::dateLevel() : classes::level();
    if (type && *type != wanted.number()) throw Trouble(Problem::WrongValue, "Type");
    const LwDrillDown path = handleOf<LwDrillDown>(owner);
    return sessionOf(owner).add(wanted, path.newLevel(), owner);
}

}  // namespace

const Class& classes::levels() {
    // Built at the first call and kept until the program ends, so the address can stand for the
    // class in comparisons.
    static const Class made{"lwLevels",
                            46,
                            {
                                collectionByType(membersOf<ObjectType::Level>),
                                removes(membersOf<ObjectType::Level>),
                                addsByType(add),
                            }};
    return made;
}

const Class& classes::dimensionLevels() {
    // It has no rows to add or remove. The add above takes the list's owner for a drill path.
    static const Class made{"lwDimensionLevels", 56, {collectionByType(membersOf<ObjectType::Level>)}};
    return made;
}

const Class& classes::level() {
    static const Class made{"lwLevel", 6, {levelRows()}};
    return made;
}

const Class& classes::dateLevel() {
    // QualifiedName stands in both groups. The one in the second asks for the full name along the
    // drill path that is the level's parent.
    static const Class made{
        "lwDateLevel",
        7,
        {levelRows()},
        {
            fields<LwLevel>({"DateFunction", "DateFormat", "TimeRank", "GenerateDateCategories"}),
            reads("QualifiedName", [](const LwLevel& level) { return level.fullName(LwDrillDown(level.parent())); }),
        }};
    return made;
}

}  // namespace loomauto
