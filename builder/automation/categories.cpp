// Categories, regular and special, and the lists that they lie in.
#include "builder/automation/allocations.h"
#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

// ---- What all categories have

// Its label, or else its code.
std::string name(const Object& self) {
    const Edit<LwCategory> edit = sessionOf(self).settings<LwCategory>(self);
    return edit->label.empty() ? edit->code : edit->label;
}
// Writes the label even where the name read so far was the code. With an empty name the code shows
// again.
void setName(const Object& self, const std::string& name) {
    sessionOf(self).edit<LwCategory>(self).set("Label", name);
}

std::uint32_t lastUse(const Object& self) {
    constexpr std::uint32_t NotYet = 19991231;
    // The session is asked first, so a category that is still new there isn't looked up for its
    // last use.
    return sessionOf(self).isNew(self) ? NotYet : handleOf<LwCategory>(self).lastUse();
}

// `Other` is the class of categories that fit.
template <class Other>
Members connects() {
    // Without a path the shorter connect is called, rather than the longer one with an empty
    // drill-down. A path that is given has to be a drill-down.
    const auto connect = [](const LwCategory& category, const Other& other, const Optional& path) {
        if (path.isAbsent()) return category.connect(LwCategory(other));
        category.connect(LwCategory(other), objectIn<LwDrillDown>(path, "DrillDown"));
    };
    return calls("ConnectWithCategory", connect, {.arguments = {"Category"}});
}

// What regular and special categories have in common. A row added here shows up in both classes,
// so it has to work for either.
Members categoryRows() {
    Members rows = item();
    for (const Members& more : {
             deletes(),
             allocation(),
             fields<LwCategory>(
                 {"Code", "Label", "ShortName", "Format", "Inclusion", "ReverseSign", "Description", "ExpressionText"}),
             property("Name", name, setName),
             checksExpression<LwCategory>(),
             reads("LastUseDate", lastUse),
             reads("Level", &LwCategory::level),
             reads("Dimension", &LwCategory::dimension),
             list("ChildCategories", classes::childCategories),
             list("ParentCategories", classes::parentCategories),
         })
        join(rows, more);
    return rows;
}

// ---- Regular ones

void moveToCategory(const LwCategory& category, const RegularCategory& parent, const Optional& before) {
    // With no `before`, an empty category is passed on as the next one.
    const auto next = before.isAbsent() ? RegularCategory() : objectIn<RegularCategory>(before, "Category");
    category.moveBelow(LwCategory(parent), LwCategory(next));
}

// ---- Lists

Object addRegular(const Object& owner, const LwObject& above, const LwLevel& level) {
    Session& session = sessionOf(owner);
    // Below a drill-down the level is passed on even if it is empty. Below a category, an empty
    // level selects the newCategory that takes none.
    if (const LwDrillDown path = above.as<LwDrillDown>())
        return session.add(classes::category(), path.newCategory(level), owner);
    // Sets, special categories and other owners can't get regular categories this way and end in
    // the error.
    if (above.kind() != ObjectType::Category) throw Trouble(Problem::ReadOnly, "Add");
    const LwCategory parent(above);
    return session.add(classes::category(), level ? parent.newCategory(level) : parent.newCategory(), owner);
}

// Special categories lie below a dimension's root, or below each other.
Object addSpecial(const Object& owner, const LwObject& above) {
    Session& session = sessionOf(owner);
    if (above.kind() == ObjectType::SpecialCategory)
        return session.add(classes::specialCategory(), LwCategory(above).newSpecial(), owner);
    // From here on the owner may be a dimension, or the category that is its root. Any other
    // category leads to its dimension too, but fails the comparison with the root, which empties
    // the handle and so ends in the error below.
    LwDimension dimension = above.as<LwDimension>();
    if (above.kind() == ObjectType::Category) {
        dimension = LwCategory(above).dimension();
        if (!(dimension.root() == above)) dimension = {};
    }
    if (!dimension) throw Trouble(Problem::ReadOnly, "Add");
    return session.add(classes::specialCategory(), dimension.newSpecial(), owner);
}

// An existing category, into a set.
Object addToSet(const Object& category, const LwObject& above) {
    const auto regular = objectIn<RegularCategory>(category);
    const LwCategorySet set = above.as<LwCategorySet>();
    if (!regular || !set) throw Trouble(Problem::WrongType, "Type");
    set.addCategory(LwCategory(regular));
    return category;
}

// The type decides what happens: an object is an existing category for a set, 13 or nothing makes
// a regular category, 14 a special one, and other numbers are an error.
Object add(const Object& self, const Optional& type, const Optional& level) {
    const Object owner = ownerOf(self);
    // The level is read before the type is looked at, so it has to be a level even where it isn't
    // used; addRegular alone needs it.
    const LwLevel wanted = level.isAbsent() ? LwLevel() : objectIn<LwLevel>(level, "Level");
    const LwObject above = handleOf<LwObject>(owner);
    if (const Object* category = type.as<Object>()) return addToSet(*category, above);
    const int number = type.isAbsent() ? classes::category().number() : typeIn(type, "Add(Type)");
    if (number == classes::category().number()) return addRegular(owner, above, wanted);
    if (number == classes::specialCategory().number()) return addSpecial(owner, above);
    throw Trouble(Problem::WrongValue, "Type");
}

// From a set the category goes, but stays in the model.
void removeFromSet(const Object& list, const Object& member) {
    const Object owner = ownerOf(list);
    // The list leads to the set that owns it, and the member is taken with that set as owner, not
    // with the list.
    handleOf<LwCategorySet>(owner).removeCategory(take<LwCategory>(owner, member));
}

// Members are deleted from the model unless another `remove` is given, so a list that only refers
// to categories has to pass its own. The same `open` serves listing and removing.
Members categoryList(OpenListing open, RemoveMember remove = deleteMember) {
    Members rows = collectionByType(open);
    join(rows, removes(open, remove));
    join(rows, calls("Add", add));
    return rows;
}

}  // namespace

const Class& classes::childCategories() {
    static const Class made{"lwChildCategories", 38, {categoryList(membersOf<ObjectType::Category, Which::Children>)}};
    return made;
}
const Class& classes::parentCategories() {
    static const Class made{"lwParentCategories", 39, {categoryList(membersOf<ObjectType::Category, Which::Parents>)}};
    return made;
}
// Add works here only with an existing category as its type. Without a type or with a number it
// ends in an error, since the owner is a set and neither addRegular nor addSpecial accepts one.
const Class& classes::setCategories() {
    static const Class made{"lwSetCategories", 37, {categoryList(membersOf<ObjectType::Category>, removeFromSet)}};
    return made;
}
// Has neither Add nor Remove, so scripts can only read the categories of a level.
const Class& classes::levelCategories() {
    static const Class made{"lwLevelCategories", 67, {collectionByType(membersOf<ObjectType::Category>)}};
    return made;
}

const Class& classes::category() {
    static const Class made{
        "lwCategory",
        13,
        {categoryRows()},
        {
            fields<LwCategory>({"KeyName", "Partition", "Orphanage", "FormatDecimals", "HideValue"}),
            reads("IsPrimary", [](const LwCategory& category) { return !category.isSpecial(); }),
            calls("MoveToLevel", &LwCategory::moveToLevel),
            calls("MoveToCategory", moveToCategory, {.arguments = {"Category"}}),
            connects<RegularCategory>(),
        }};
    return made;
}

// Connects with regular, special and relative time categories, while lwCategory takes
// RegularCategory only. The two offsets go through narrow as 16-bit numbers, which reach from
// -32768 to 32767.
const Class& classes::specialCategory() {
    using AnyCategory = HandleOf<ObjectType::Category, ObjectType::SpecialCategory, ObjectType::RelativeTimeCategory>;
    static const Class made{
        "lwSpecialCategory",
        14,
        {categoryRows()},
        {
            fields<LwCategory>({"Rollup", "Aggregate", "RunningPeriods", "ToDateLevel", "TargetLevel", "ContextLevel"}),
            narrow<LwCategory, std::int16_t>({"TargetOffset", "ContextOffset"}),
            connects<AnyCategory>(),
        }};
    return made;
}

}  // namespace loomauto
