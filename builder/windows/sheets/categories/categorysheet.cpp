/*
 * Tells the shell how categories and drill paths are named, titled and given pages. One class
 * serves regular and special categories through two instances that differ in special_; what else
 * matters, such as calculated or root, is asked of the object at each call. An empty object stands
 * for a category or path that is still to be made, so most methods test it before asking it
 * something. The function at the end registers the instances under their object types.
 */
#include "builder/windows/sheets/categories/categorysheet.h"

#include "builder/windows/kinds.h"
#include "builder/windows/sheets/categories/categorypages.h"
#include "builder/windows/sheets/shared/allocationpage.h"
#include "builder/windows/sheets/shared/formatpage.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/views/map/levelcommands.h"

namespace windows {

// The place is either the dimension itself or a category, which is then asked for its dimension.
// This works for a new category too, because the place comes from the edited copy and not from the
// object.
LwDimension dimensionOf(const Edit<LwCategory>& category) {
    const LwObject place = category.place();
    const auto dimension = place.as<LwDimension>();
    return dimension ? dimension : LwCategory(place).dimension();
}

std::string CategoryObject::name(const LwObject& object) const {
    const auto category = object.as<LwCategory>();
    // Asked before special_, so that a calculated special category is called calculated.
    if (category && category.isCalculated()) return textOf(MessageId::KindCalculatedCategory);
    if (special_) return textOf(MessageId::KindSpecialCategory);
    const bool isRoot = category && category.categoryKind() == CategoryKind::Root;
    return textOf(isRoot ? MessageId::KindRootCategory : MessageId::KindCategory);
}
const char* CategoryObject::icon(const LwObject& object) const {
    const auto category = object.as<LwCategory>();
    return category && category.isCalculated() ? "calculated" : "category";
}
std::string CategoryObject::nameLabel(const LwObject&) const {
    return textOf(MessageId::CategoryLabelLabel);
}
std::string CategoryObject::emptyName(const LwObject& object) const {
    const auto category = object.as<LwCategory>();
    // None stands for a category without an object. Unless special_ is set, it gets the source
    // value placeholder like a regular one.
    const CategoryKind kind = category ? category.categoryKind() : CategoryKind::None;
    return textOf(special_ || kind == CategoryKind::Special || kind == CategoryKind::Drill
                      ? MessageId::CategoryCodePlaceholder
                  : kind == CategoryKind::Root ? MessageId::PlaceholderFromDimension
                                               : MessageId::PlaceholderSourceValue);
}
// The code stands in for an empty name, but just for an object that exists; a new category keeps
// its empty title.
std::string CategoryObject::titleName(const LwObject& category, const std::string& name) const {
    return name.empty() && category ? Edit<LwCategory>(LwCategory(category))->code : name;
}
std::string CategoryObject::titleText(const LwObject& category, TitleText text) const {
    const Edit<LwCategory> copy{LwCategory(category)};
    // Whatever is neither the code nor the short name gets the source value.
    return text == TitleText::Code ? copy->code : text == TitleText::ShortName ? copy->shortName : copy->sourceValue;
}
std::unique_ptr<EditedObject> CategoryObject::copy(Edit<LwCategory> edit) const {
    return std::make_unique<PlaceCopy<LwCategory>>(std::move(edit));
}

// Picks the pages by the first test that fits: special, calculated, regular or new, and last root.
// The later returns rely on the earlier ones: past the third test the category is known to exist
// and to be a root.
std::vector<PageMaker> CategoryObject::pages(const LwObject& object) const {
    const auto category = object.as<LwCategory>();
    const bool calculated = category && category.isCalculated();
    const PageMaker order = page<CategoryOrderPage>("Order By", 254);
    // The Relative Time page comes with a condition, isInTime, which asks for the dimension of the
    // edited copy and so needs no object.
    if (special_ && !calculated)
        return {page<SpecialGeneralPage>("General", 255), page<RelativeTimePage>("Relative Time", 256, isInTime)};
    // A special category that is calculated gets the page and format of calculated ones, but
    // neither an order nor a relative time.
    if (special_) return {page<CalculatedGeneralPage>("General", 257), formatPage<LwCategory>()};
    if (calculated) return {page<CalculatedGeneralPage>("General", 257), order, formatPage<LwCategory>()};
    if (!category || category.categoryKind() != CategoryKind::Root)
        return {page<CategoryGeneralPage>("General", 253), order, allocationPage()};
    const PageMaker general = page<RootGeneralPage>("General", 250);
    // A root without a level gets no Order By page.
    if (!category.level()) return {general, allocationPage()};
    return {general, order, allocationPage()};
}

std::string DrillDownKind::name(const LwObject&) const {
    return textOf(MessageId::KindDrillCategory);
}
std::span<const ObjectHandler> DrillDownKind::commands() const {
    return drillDownCommands();
}
std::string DrillDownKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::CategoryLabelLabel);
}
std::string DrillDownKind::emptyName(const LwObject&) const {
    return textOf(MessageId::CategoryCodePlaceholder);
}
// Unlike a category, an existing path has its code as title even when it has a name. The name
// serves for a path still to be made.
std::string DrillDownKind::titleName(const LwObject& path, const std::string& name) const {
    return path ? Edit<LwDrillDown>(LwDrillDown(path))->code : name;
}
std::vector<PageMaker> DrillDownKind::pages(const LwObject& path) const {
    const PageMaker general = page<DrillGeneralPage>("General", 251);
    // The path is tested first, since a new one has no dimension to ask. It therefore starts
    // without the Time page.
    const bool isInTime = path && LwDrillDown(path).dimension().kind() == ObjectType::DateDimension;
    if (!isInTime) return {general};
    return {general, page<DrillTimePage>("Time", 252)};
}

void addCategorySheets(Registry& registry) {
    // Static, so that the kinds outlive this call whatever the registry keeps of them.
    static const CategoryObject category(false), special(true);
    static const DrillDownKind drillDown;
    registry.add(ObjectType::Category, category);
    // Both types share the one special instance; what differs between them is read from the
    // object.
    for (const ObjectType type : {ObjectType::SpecialCategory, ObjectType::RelativeTimeCategory})
        registry.add(type, special);
    for (const ObjectType type : {ObjectType::DrillDown, ObjectType::DateDrillDown}) registry.add(type, drillDown);
}

}  // namespace windows
