/*
 * Answers questions about a category and changes its settings, keeping the tree around it in step.
 * Many of the readers take an empty reference and give an empty value for it. Filters, signs and
 * hidden values spread along the parent and child links, each by its own rule about direction and
 * special categories. CategoryOk runs the full cycle for a filled-in CategorySettings:
 * CategoryVerify tests it against the category and its surroundings, then CategoryUpdate applies
 * it through the single setters inside allOrNothing. Calling CategoryUpdate directly leaves out
 * the tests that only CategoryVerify makes.
 */
#include "builder/engine/dimension/category.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/expression.h"
#include "platform/result.h"

namespace engine {
namespace {

// A switch in the flags of a category that may be none.
#define ENGINE_CATEGORY_FLAG(Function, flag)          \
    bool Function(Ref<Category> category) {           \
        return category && category->flags.flag != 0; \
    }

Inclusion inclusionOf(Ref<Category> category) {
    return category ? static_cast<Inclusion>(category->flags.inclusion) : Inclusion::None;
}

void setInclusion(Ref<Category> category, Inclusion inclusion) {
    if (inclusionOf(category) == inclusion) return;
    edit(category).flags.inclusion = static_cast<std::uint32_t>(inclusion);
    noteChanged(category);
    DiagramObserver::categoryChanged(category);
}

bool isDimensionRoot(Ref<Category> category) {
    return category->kind == CategoryKind::Root && !category->parents;
}

bool hasFilteredParent(Ref<Category> category) {
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (CategoryClipped(link->parent)) return true;
    return false;
}

void clip(Ref<Category> category, bool on) {
    // Stops where the state is already right and, when a filter is lifted, at a category that
    // another filtered parent still holds. With parents A and B both filtered, lifting A leaves
    // their shared child filtered until B is lifted too.
    if (CategoryClipped(category) == on || (!on && hasFilteredParent(category))) return;
    // The category changes before its children, since they look at it through hasFilteredParent
    // and would otherwise stay filtered. Filtered replaces an earlier Suppress, and lifting gives
    // Default, so the Suppress doesn't come back.
    setInclusion(category, on ? Inclusion::Filtered : Inclusion::Default);
    // A special category passes the change to all its children, but a primary one doesn't pass it
    // to a special child.
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (CategoryPrimary(link->child) || !CategoryPrimary(category)) clip(link->child, on);
}

Outcome checkOutOfView(Ref<Category> category, bool on) {
    // The root is refused whether on is true or false. The partition matters only for leaving the
    // view, and one that comes from the level counts too.
    if (isDimensionRoot(category)) return fail(MessageId::RootCannotLeaveView);
    // A model that is read may have both from elsewhere.
    if (on && CategoryPartition(category) != 0 && !session().batchSpecifications)
        return fail(MessageId::SuppressedWithPartition);
    return MessageId::None;
}

}  // namespace

CategoryKind CategoryType(Ref<Category> category) {
    return category ? category->kind : CategoryKind::None;
}
bool CategoryPrimary(Ref<Category> category) {
    return category && category->kind != CategoryKind::Special;
}
std::string CategoryGetCode(Ref<Category> category) {
    return category ? category->name.str() : std::string();
}
std::string CategoryGetLabel(Ref<Category> category) {
    return category ? category->label.str() : std::string();
}
std::string CategoryGetKeyName(Ref<Category> category) {
    return category ? category->sourceValue.str() : std::string();
}
// Falls back from the label to the source value, then to the dimension's name for a category with
// no parents, and last to the code.
std::string CategoryGetLabelOrCode(Ref<Category> category) {
    if (!category) return {};
    if (category->label) return category->label.str();
    if (category->sourceValue) return category->sourceValue.str();
    if (!category->parents && category->dimension) return category->dimension->name.str();
    return category->name.str();
}
std::string CategoryGetDimension(Ref<Category> category) {
    return category ? DimensionGetName(category->dimension) : std::string();
}
Ref<Dimension> CategoryDimension(Ref<Category> category) {
    return category ? category->dimension : Ref<Dimension>();
}
Ref<Level> CategoryLevel(Ref<Category> category) {
    return category ? category->level : Ref<Level>();
}
std::string CategoryGetTag(Ref<Category> category) {
    return category && category->flags.hasSideData ? UniqueGetTag(category->id) : std::string();
}
std::uint32_t CategoryKidCount(Ref<Category> category) {
    return category && category->part ? category->part->childCount : 0;
}
Inclusion CategoryRetention(Ref<Category> category) {
    return inclusionOf(category);
}
bool CategorySuppressed(Ref<Category> category) {
    return inclusionOf(category) == Inclusion::Suppress;
}
bool CategoryClipped(Ref<Category> category) {
    return inclusionOf(category) == Inclusion::Filtered;
}
ENGINE_CATEGORY_FLAG(CategorySign, reverseSign)
ENGINE_CATEGORY_FLAG(CategoryHideValue, hideValue)
ENGINE_CATEGORY_FLAG(CategoryOrphanageFlag, orphanage)
ENGINE_CATEGORY_FLAG(CategoryIsKeyOrphanage, keyOrphanage)
ENGINE_CATEGORY_FLAG(CategoryIsCalculated, calculated)
#undef ENGINE_CATEGORY_FLAG

Inclusion effectiveInclusion(Ref<Category> category) {
    // The category's own choice comes first, then the level's retention. A level set to Suppress
    // takes out only a category whose source value is the level's blank substitute: with "none" as
    // the substitute, "none" is suppressed and "Paris" retained.
    const Inclusion own = inclusionOf(category);
    if (own != Inclusion::Default || !category->level) return own;
    const Inclusion retention = category->level->retention;
    if (retention == Inclusion::Default) return Inclusion::Retain;
    if (retention != Inclusion::Suppress) return retention;
    const std::string blank = LevelGetBlankSubstitute(category->level);
    return category->sourceValue.view() == blank ? Inclusion::Suppress : Inclusion::Retain;
}

std::uint32_t CategoryLastUsedDate(Ref<Category> category) {
    if (!category) return 0;
    // The count is (years since 1990 * 12 + month) * 31 + day, with month and day from 1. For 31
    // December 1999 that is (9 * 12 + 12) * 31 + 31 = 3751, which splits into day 0, month 1, year
    // 10.
    std::uint32_t day = category->lastUse % 31, month = category->lastUse / 31 % 12, year = category->lastUse / 31 / 12;
    // Months and days count from 1, so the last of each has become the next one's nought.
    const auto monthBefore = [&] {
        month = 12;
        --year;
    };
    // The month is put right before the day borrows from it. For 3751 the month is 1, so only the
    // day borrows: it becomes 31, the month drops to 0 and turns into 12 of year 9, giving
    // 19991231.
    if (month == 0) monthBefore();
    if (day == 0) {
        day = 31;
        if (--month == 0) monthBefore();
    }
    return (1990 + year) * 10000 + month * 100 + day;
}

// ---- Its place

Ref<Category> CategoryParent(Ref<Category> category) {
    const Ref<CategoryLink> first = category ? parentsOf.first(category) : Ref<CategoryLink>();
    return first ? first->parent : Ref<Category>();
}

Ref<Category> CategoryRoot(Ref<Category> category) {
    while (category && category->kind != CategoryKind::Root) category = CategoryParent(category);
    return category;
}

Ref<Category> CategoryPrimaryParent(Ref<Category> category) {
    if (!category) return {};
    Ref<Category> first;
    for (Ref<CategoryLink> link : parentsOf.of(category)) {
        const Ref<Category> parent = link->parent;
        if (!CategoryPrimary(parent)) continue;
        // A root or a parent on a primary drill path wins at once; the first other primary parent
        // is kept as a fallback. Special parents don't count, so a category with no other kind
        // gets none.
        if (parent->kind == CategoryKind::Root || DrillPrimary(drillPathBelow(parent))) return parent;
        if (!first) first = parent;
    }
    return first;
}

Ref<Category> CategoryMom(Ref<Category> category, Ref<Category> drillPath) {
    if (!category) return {};
    if (!drillPath) return CategoryParent(category);
    // A category without a link on that path gives none, rather than a parent from another path.
    const Ref<CategoryLink> link = linkOn(category, drillPath);
    return link ? link->parent : Ref<Category>();
}

std::uint32_t CategoryDistance(Ref<Category> category) {
    if (!category) return 0;
    // A category without a level counts the steps up to the nearest ancestor that has one and adds
    // that level's distance; one with no parent is at 0. A special category follows its first
    // parent, because CategoryPrimaryParent would skip special ones above it.
    if (category->level) return category->level->distance;
    const Ref<Category> parent =
        category->kind == CategoryKind::Special ? CategoryParent(category) : CategoryPrimaryParent(category);
    return parent ? CategoryDistance(parent) + 1 : 0;
}

std::uint32_t CategoryDepth(Ref<Category> category, Ref<Category> drillPath) {
    return category && category->level ? LevelDepth(category->level, drillPath) : CategoryDistance(category);
}

bool CategoryInPrimaryDrill(Ref<Category> category) {
    if (!category) return false;
    if (category->level) return LevelInPrimaryDrill(category->level);
    return category->kind == CategoryKind::Root || DrillPrimary(category);
}

std::uint16_t CategoryPartition(Ref<Category> category) {
    if (!category) return 0;
    const std::uint16_t own = category->flags.hasSideData ? UniquePartition(category->id) : std::uint16_t{0};
    // 0 means no partition of its own, so the level's applies. A category can override the level's
    // number but not cancel it with 0.
    return own != 0 ? own : LevelPartition(category->level);
}

Ref<Level> CategoryFindLevelByIndex(Ref<Category> category, int index) {
    // A negative index means the category's own level. Otherwise 0 is the first level below the
    // category, 1 the one after it, and an index past the last level gives none. A root goes by
    // its primary path, and another category without a level is taken as a drill path.
    if (!category || index < 0) return CategoryLevel(category);
    Ref<Level> level = category->kind == CategoryKind::Root ? DrillFirstLevel(RootPrimaryDrill(category))
                       : category->level                    ? category->level->next
                                                            : DrillFirstLevel(category);
    while (level && index-- > 0) level = level->next;
    return level;
}

bool CategoryIsDescendentOf(Ref<Category> category, Ref<Category> ancestor) {
    if (!category || !ancestor) return false;
    // A category counts as its own descendant. The search then climbs through all parents, not
    // just the first, so a link on any path is enough.
    if (category == ancestor) return true;
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (CategoryIsDescendentOf(link->parent, ancestor)) return true;
    return false;
}

Ref<ItemObject> CategoryGetItmObj(Ref<Category> category) {
    return itemOf(category);
}

Ref<Visual> CategoryPSCreate() {
    return windowOf(VisualKind::CategorySheet);
}

// ---- Setting

void warnOfCalculations(Ref<Category> category) {
    // This only warns: suppressCategory and CategorySetClipped go on with the change afterwards.
    const Ref<Category> calculated = CategoryRefCalcCat(category);
    if (!calculated) return;
    Message_PutMessage({MessageId::SuppressedCategoryInCalculation, CategoryGetLabelOrCode(category),
                        CategoryGetLabelOrCode(calculated)},
                       category);
}

namespace {

// Expressions know it by its label and code.
void renameItem(Ref<Category> category) {
    // Takes the label and code as they stand now, so the setters call it after storing the new
    // one.
    const Ref<ItemObject> item = category->flags.hasSideData ? itemObjects.find({0, category->id}) : Ref<ItemObject>();
    if (item) ItemSetIdent(item, CategoryGetLabelOrCode(category), category->name.view());
}

void setSign(Ref<Category> category, bool reverse) {
    // Goes on to the children even where this category already has the sign, so a branch that
    // differs further down is brought into line.
    if (category->flags.reverseSign != reverse) {
        edit(category).flags.reverseSign = reverse;
        noteChanged(category);
    }
    // The rule for special categories is the other way round from clip: a primary category passes
    // the sign to all its children, a special one only to special children.
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (CategoryPrimary(category) || !CategoryPrimary(link->child)) setSign(link->child, reverse);
}

void setHidden(Ref<Category> category, bool hide) {
    if (!CategoryPrimary(category)) return;
    if (category->flags.hideValue != hide) {
        edit(category).flags.hideValue = hide;
        noteChanged(category);
    }
    // A calculated category, and a drill path other than the primary one, take the flag themselves
    // but pass it no further.
    const bool stops = category->kind == CategoryKind::Drill && !DrillPrimary(category);
    if (category->flags.calculated || stops) return;
    // Hiding climbs to the parents, while showing goes down to the children. So hiding a category
    // hides what lies above it, but showing it again leaves those parents hidden.
    if (hide) {
        for (Ref<CategoryLink> link : parentsOf.of(category)) setHidden(link->parent, true);
    } else if (category->part) {
        for (Ref<CategoryLink> link : childrenOf.of(category->part)) setHidden(link->child, false);
    }
}

}  // namespace

Outcome CategorySetCode(Ref<Category> category, std::string_view code) {
    return allOrNothing([=] {
        if (NormalizeName(code).empty()) return MessageId::CategoryCodeNeeded;
        setCode(category, code);
        renameItem(category);
        noteChanged(category);
        return MessageId::None;
    });
}

void CategorySetLabel(Ref<Category> category, std::string_view label) {
    if (!category || category->label.view() == NormalizeName(label)) return;
    ChangeScope scope;
    changeName(category, &Category::label, label);
    renameItem(category);
    // The category has a place among the children of each parent, so each link is refreshed from
    // the new label first and then sorted.
    for (Ref<CategoryLink> link : parentsOf.of(category)) {
        refreshOrder(link);
        keepSorted(link);
    }
    if (category->kind == CategoryKind::Drill) DimensionMakeLevelItmObjNames(category->dimension);
    scope.finish();
}

Outcome CategorySetKeyName(Ref<Category> category, std::string_view sourceValue) {
    return allOrNothing([&]() -> Outcome {
        if (category->sourceValue.view() == NormalizeName(sourceValue)) return MessageId::None;
        TRY(setSourceValue(category, sourceValue));
        for (Ref<CategoryLink> link : parentsOf.of(category)) keepSorted(link);
        noteChanged(category);
        // The outcome of periodsChanged becomes that of the whole call, so a failure there reaches
        // allOrNothing even though the value is already stored.
        return periodsChanged(category->dimension);
    });
}

void CategorySetTag(Ref<Category> category, std::string_view shortName) {
    if (category && UniqueSetTag(category->id, shortName)) noteChanged(category);
}

void CategorySetSign(Ref<Category> category, bool reverse) {
    // If the category already has this sign, nothing is passed down, even where children differ.
    if (category && category->flags.reverseSign != reverse) setSign(category, reverse);
}

void CategorySetHideValue(Ref<Category> category, bool hide) {
    if (category && category->flags.hideValue != hide) setHidden(category, hide);
}

void suppressCategory(Ref<Category> category) {
    warnOfCalculations(category);
    setInclusion(category, Inclusion::Suppress);
    repaintCategories();
}

Outcome CategorySetSuppressed(Ref<Category> category, bool on) {
    return allOrNothing([=]() -> Outcome {
        if (CategorySuppressed(category) == on) return MessageId::None;
        TRY(checkOutOfView(category, on));
        // A drill path suppressed earlier under the same root goes back to Default, so this call
        // leaves just one of them suppressed.
        if (on && category->kind == CategoryKind::Drill)
            for (Ref<CategoryLink> link : childrenOf.of(CategoryRoot(category)->part))
                if (link->child->kind == CategoryKind::Drill && CategorySuppressed(link->child))
                    setInclusion(link->child, Inclusion::Default);
        // The filter has to be lifted while the category still reads as Filtered: once Suppress is
        // stored, clip would return at once and the children would stay filtered. Below a filtered
        // parent the request ends without a change or an error.
        if (CategoryClipped(category)) {
            if (hasFilteredParent(category)) return MessageId::None;
            clip(category, false);
        }
        if (on) {
            suppressCategory(category);
        } else {
            setInclusion(category, Inclusion::Default);
            repaintCategories();
        }
        return MessageId::None;
    });
}

Outcome CategorySetClipped(Ref<Category> category, bool on) {
    return allOrNothing([=]() -> Outcome {
        // A request to filter a drill path ends without a change or an error.
        if (category->kind == CategoryKind::Drill || CategoryClipped(category) == on) return MessageId::None;
        TRY(checkOutOfView(category, on));
        if (on) warnOfCalculations(category);
        clip(category, on);
        repaintCategories();
        return MessageId::None;
    });
}

// ---- All settings

CategorySettings categorySettings(Ref<Category> category) {
    // The partition given may be the level's. checkPartition and CategoryUpdate compare with
    // CategoryPartition too, so handing these settings back unchanged doesn't write the level's
    // number into the category.
    return {.code = CategoryGetCode(category),
            .sourceValue = CategoryGetKeyName(category),
            .label = CategoryGetLabel(category),
            .shortName = CategoryGetTag(category),
            .share = ObjectUniqueId(CategoryShare(category)),
            .inclusion = CategoryRetention(category),
            .partition = CategoryPartition(category),
            .orphanage = CategoryOrphanageFlag(category),
            .reverseSign = CategorySign(category),
            .hideValue = CategoryHideValue(category)};
}

namespace {

Outcome checkDate(Ref<Category> category, std::string_view value) {
    const Ref<Level> level = category->level;
    const DateFunction function = LevelSpecialFunction(level);
    if (function == DateFunction::None || category->flags.calculated || session().batchSpecifications)
        return MessageId::None;
    // These pass before the month test, which 0 and 99999999 would fail: their months would read
    // as 0 and 99.
    if (value == "0" || value == "99991232" || value == "99999999") return MessageId::None;
    std::uint32_t number = 0;
    // Eight digits at most keep number below 100000000, well within 32 bits.
    if (value.size() > 8) return MessageId::DateSourceValueInvalid;
    for (const char digit : value) {
        if (digit < '0' || digit > '9') return MessageId::DateSourceValueInvalid;
        number = number * 10 + static_cast<std::uint32_t>(digit - '0');
    }
    if (function == DateFunction::Year) return number > 10000 ? MessageId::DateSourceValueInvalid : MessageId::None;
    if (function == DateFunction::LunarYear) return MessageId::None;
    // A month value ends in the month, so 202413 gives 13 and fails. For the remaining date
    // functions the last two digits are cut off first: 20241305 becomes 202413 and fails the same
    // way. Those last two digits aren't tested themselves.
    const std::uint32_t month = function == DateFunction::Month ? number % 100 : number / 100 % 100;
    return month < 1 || month > 12 ? MessageId::MonthSourceValueInvalid : MessageId::None;
}

Outcome checkSourceValue(Ref<Category> category, std::string_view value) {
    if (value == category->sourceValue.view()) return MessageId::None;
    // In a unique level another category may not hold the value; finding the category itself is no
    // clash.
    if (LevelUnique(category->level))
        if (const Ref<Category> holder = findInUniqueLevel(category->level, value); holder && holder != category)
            return sourceValueTaken(holder);
    TRY(checkDate(category, value));
    if (CategoryIsKeyKid(category))
        for (Ref<CategoryLink> link : parentsOf.of(category))
            if (const Ref<Category> keyMom = keyMomOf(link->parent)) TRY(ParentCheckKeyValue(keyMom, category, value));
    return MessageId::None;
}

Outcome checkPartition(Ref<Category> category, const CategorySettings& settings) {
    constexpr std::uint16_t Partitions = 16;
    if (settings.partition == CategoryPartition(category)) return MessageId::None;
    // Taking a partition away with 0 still has to pass this check, but none of the rules below it.
    TRY(ApplicationCheckIncremental(MessageId::MayInvalidatePartitionCategory));
    if (settings.partition == 0) return MessageId::None;
    const CategoryKind kind = category->kind;
    if (kind == CategoryKind::Leaf || kind == CategoryKind::Special || isDimensionRoot(category))
        return MessageId::PartitionNotForKind;
    if (!CategoryInPrimaryDrill(category)) return MessageId::PartitionOnlyInPrimaryPath;
    if (settings.partition >= Partitions) return MessageId::PartitionOutOfRange;
    // Looks at the inclusion being asked for, not the stored one, since both arrive in the same
    // settings.
    if (settings.inclusion == Inclusion::Suppress || settings.inclusion == Inclusion::Filtered)
        return MessageId::SuppressedWithPartition;
    for (Ref<View> view : viewsOf.of(category->dimension))
        if (CategoryViewStatus(category, view->index) == ViewStatus::Cloaked) return MessageId::SuppressedWithPartition;
    return MessageId::None;
}

Outcome setOrphanage(Ref<Category> category, bool on) {
    if (category->flags.orphanage == on) return MessageId::None;
    edit(category).flags.orphanage = on;
    for (Ref<CategoryLink> link : parentsOf.of(category)) ParentMarkOrphanage(link->parent, category, on);
    return MessageId::None;
}

Outcome updateInclusion(Ref<Category> category, Inclusion inclusion) {
    if (inclusionOf(category) == inclusion) return MessageId::None;
    if (inclusion == Inclusion::Suppress) return CategorySetSuppressed(category, true);
    if (inclusion == Inclusion::Filtered) return CategorySetClipped(category, true);
    // Other choices can't simply overwrite Filtered, because the filter has to be lifted from the
    // children as well, which CategorySetClipped does.
    const Outcome error = CategoryClipped(category) ? CategorySetClipped(category, false) : MessageId::None;
    // Below a filtered parent it stays filtered.
    if (error != MessageId::None || CategoryClipped(category)) return error;
    setInclusion(category, inclusion);
    return MessageId::None;
}

}  // namespace

Outcome CategoryVerify(Ref<Category> category, const CategorySettings& settings) {
    const auto check = [&]() -> Outcome {
        const std::string code = NormalizeName(settings.code);
        const Ref<Category> holder = DimensionFindCategoryByCatCode(category->dimension, code);
        if (holder && holder != category) return MessageId::CategoryCodeTaken;
        if (code.empty()) return MessageId::CategoryCodeNeeded;
        if (!settings.sourceValue.empty()) TRY(checkSourceValue(category, NormalizeName(settings.sourceValue)));
        TRY(checkPartition(category, settings));
        if (settings.orphanage && !category->flags.orphanage && CategoryIsKeyMom(category))
            return MessageId::OrphanageNotInNextLevel;
        // A share of 0, or the one in force, asks for no new share, so there is nothing to test.
        if (settings.share == 0 || settings.share == ObjectUniqueId(CategoryShare(category))) return MessageId::None;
        return CategoryEditShareCategory(category, category->dimension, as<Category>(UniqueObject(settings.share)));
    };
    return guarded(check);
}

Outcome CategoryUpdate(Ref<Category> category, const CategorySettings& settings) {
    return allOrNothing([&]() -> Outcome {
        {
            SuppressUpdates quiet;
            if (NormalizeName(settings.code) != category->name.view()) TRY(CategorySetCode(category, settings.code));
            // Without a value, one that a source feeds keeps its own.
            if (!settings.sourceValue.empty() || !CategoryIsKeyKid(category))
                TRY(CategorySetKeyName(category, settings.sourceValue));
            CategorySetLabel(category, settings.label);
            setOrphanage(category, settings.orphanage);
            // While batchSpecifications is on, the day of last use stays as it was, so reading a
            // model doesn't count as using its categories.
            if (!session().batchSpecifications && category->lastUse != session().today)
                edit(category).lastUse = session().today;
            TRY(updateInclusion(category, settings.inclusion));
            CategorySetSign(category, settings.reverseSign);
            if (settings.partition != CategoryPartition(category)) UniqueSetPartition(category->id, settings.partition);
            CategorySetTag(category, settings.shortName);
            if (settings.share != ObjectUniqueId(CategoryShare(category))) TRY(setShare(category, settings.share));
        }
        // What hides the parents, too, which may outlive the category.
        CategorySetHideValue(category, settings.hideValue);
        noteChanged(category);
        repaintCategories();
        return MessageId::None;
    });
}

Outcome CategoryOk(Ref<Category> category, const CategorySettings& settings) {
    // The first test that fails ends the call before CategoryUpdate starts.
    const Outcome error = CategoryVerify(category, settings);
    return error == MessageId::None ? CategoryUpdate(category, settings) : error;
}

}  // namespace engine
