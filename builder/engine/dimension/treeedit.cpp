#include "builder/engine/dimension/treeedit.h"

#include <algorithm>
#include <cassert>
#include <charconv>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagramrows.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/session/progress.h"

namespace engine {
namespace {

bool isUntypedDate(Ref<Category> category) {
    return category->level->dateFunction != DateFunction::None &&
           std::ranges::find(DateTemplates, category->sourceValue.view()) != DateTemplates.end();
}

// A key mom and a source value below it.
const Index<CategoryLink> linksByValue([](Ref<CategoryLink> link) {
    const Ref<Category> child = link->child;
    if (!child->sourceValue || !CategoryIsKeyKid(child) || isUntypedDate(child)) return Key();
    const Ref<Category> keyMom = keyMomOf(link->parent);
    return keyMom ? Key(keyMom, child->sourceValue) : Key();
});

// A unique level and a source value in it.
const Index<Category> uniqueValues([](Ref<Category> category) {
    const bool registered = category->level && category->level->unique && !isUntypedDate(category);
    return registered ? Key(category->level, category->sourceValue) : Key();
});

std::uint64_t orderChanges = 0;

std::int32_t& outsideLevels(Ref<Category> category) {
    return edit(category->dimension).specialCount;
}

// Calls visit(link) for each key that hangs on this link: the child's own, or those of the first key kids below it.
template <class Visit>
void forEachKey(Ref<CategoryLink> link, Visit&& visit) {
    const Ref<Category> child = link->child;
    if (!CategoryPrimary(child) || !CategoryPrimary(link->parent)) return;
    if (CategoryIsKeyKid(child)) return visit(link);
    if (child->part && !CategoryIsKeyMom(child))
        for (Ref<CategoryLink> below : childrenOf.of(child->part)) forEachKey(below, visit);
}

// Two parents of a category can lie below the same key mom, where one link stands for both.
void enterOtherKeys(Ref<Category> child) {
    for (Ref<CategoryLink> link : parentsOf.of(child))
        forEachKey(link, [](Ref<CategoryLink> key) { linksByValue.add(key); });
}

bool isCatchAll(std::string_view value) {
    return value == "0" || value == "99991232" || value == "99999999";
}

void makePart(Ref<Category> category, Ref<ParentPart> part) {
    edit(part).category = category;
    edit(category).part = part;
}

}  // namespace

std::uint32_t dateOfSourceValue(std::string_view value) {
    std::uint32_t number = 0;
    const char* end = value.data() + value.size();
    // "YYYY" stands in a new category until its year is typed.
    if (std::from_chars(value.data(), end, number).ptr != end) return 0;
    constexpr std::uint32_t FirstOfMonth = 1, FirstOfYear = 101;
    if (value.size() <= 5) return number * 10000 + FirstOfYear;
    return value.size() == 6 ? number * 100 + FirstOfMonth : number;
}

// ---- Categories

Ref<Category> newCategory(CategoryKind kind, Ref<Dimension> dimension, Ref<Level> level, std::string_view code,
                          ObjectId id) {
    const Ref<Category> category = createObject<Category>(ObjectType::Category, id);
    if (!category) return {};
    Category& fields = edit(category);
    fields.kind = kind;
    fields.lastUse = session().today;
    fields.dimension = dimension;
    setPart(category, kind);
    setCode(category, code.empty() ? TagMakeUniqueName(std::to_string(category->id)) : std::string(code));
    if (level)
        enterLevel(category, level);
    else
        ++outsideLevels(category);
    if (const Outcome error = ApplicationAddCategories(1); error != MessageId::None) {
        forget(category);
        fail(error);
        return {};
    }
    return category;
}

void setPart(Ref<Category> category, CategoryKind kind) {
    const Ref<ParentPart> old = category->part;
    if (kind == CategoryKind::Leaf) {
        if (old) drop(old);
        edit(category).part = {};
        return;
    }
    Ref<ParentPart> part;
    if (kind == CategoryKind::Drill)
        part = make<DrillPart>();
    else if (kind == CategoryKind::Root)
        part = make<RootPart>();
    else
        part = make<ParentPart>();
    makePart(category, part);
    if (!old) return;
    ParentPart& fields = edit(part);
    fields.children = old->children;
    fields.childCount = old->childCount;
    fields.keyOrphanage = old->keyOrphanage;
    drop(old);
}

void setCode(Ref<Category> category, std::string_view code) {
    const std::string wanted = NormalizeName(code);
    if (category->name && category->name.view() == wanted) return;
    categoriesByCode.remove(category);
    setTag(edit(category).name, wanted);
    while (!categoriesByCode.add(category)) {
        const std::string suffix = "~" + std::to_string(++edit(session().application).nameCounter);
        setTag(edit(category).name, TagShorten(wanted, LongestName - suffix.size()) + suffix);
    }
}

Outcome setSourceValue(Ref<Category> category, std::string_view sourceValue) {
    const std::string value = NormalizeName(sourceValue);
    if (category->sourceValue.view() == value) return MessageId::None;
    if (const Tag tag = findTag(value)) {
        const Ref<Category> holder =
            category->level && category->level->unique ? uniqueValues.find({category->level, tag}) : Ref<Category>();
        if (holder && holder != category) return sourceValueTaken(holder);
        if (CategoryIsKeyKid(category))
            for (Ref<CategoryLink> parent : parentsOf.of(category)) {
                const Ref<Category> keyMom = keyMomOf(parent->parent);
                const Ref<CategoryLink> other = keyMom ? linksByValue.find({keyMom, tag}) : Ref<CategoryLink>();
                if (other && other->child != category) return sourceValueTaken(other->child);
            }
    }
    uniqueValues.remove(category);
    for (Ref<CategoryLink> parent : parentsOf.of(category)) linksByValue.remove(parent);
    const bool hadValue{category->sourceValue};
    setTag(edit(category).sourceValue, value);
    const Ref<Level> level = category->level;
    if (level && level->dateFunction != DateFunction::None && !category->flags.calculated && !value.empty())
        edit(category).date = isCatchAll(value) ? 0 : dateOfSourceValue(value);
    uniqueValues.add(category);
    for (Ref<CategoryLink> parent : parentsOf.of(category)) {
        linksByValue.add(parent);
        if (hadValue) refreshOrder(parent);
    }
    return MessageId::None;
}

Outcome enterLevel(Ref<Category> category, Ref<Level> level) {
    Category& fields = edit(category);
    fields.level = level;
    const std::string_view value = category->sourceValue.view();
    if (level->dateFunction != DateFunction::None && category->date == 0 && !value.empty() && !isCatchAll(value))
        fields.date = dateOfSourceValue(value);
    categoriesOf.addLast(level, category);
    ++edit(level).categoryCount;
    const bool taken = !uniqueValues.add(category) && level->unique && category->sourceValue;
    return taken ? sourceValueTaken(category) : MessageId::None;
}

void leaveLevel(Ref<Category> category) {
    const Ref<Level> level = category->level;
    if (!level) return;
    uniqueValues.remove(category);
    categoriesOf.remove(level, category);
    --edit(level).categoryCount;
    edit(category).level = {};
}

void forget(Ref<Category> category) {
    assert(!category->part || !category->part->children);
    while (const Ref<CategoryLink> parent = parentsOf.last(category)) unlink(parent);
    categoriesByCode.remove(category);
    if (category->level)
        leaveLevel(category);
    else
        --outsideLevels(category);
    ApplicationAddCategories(-1);
    if (category->part) drop(category->part);
    deleteObject(category);
}

// ---- Links

// Regular parents come first: the first one says where a category belongs.
void addParent(Ref<CategoryLink> link, Ref<Category> parent) {
    const Ref<Category> child = link->child;
    Ref<CategoryLink> before = parentsOf.last(child);
    if (CategoryPrimary(parent))
        while (before && !CategoryPrimary(before->parent)) before = parentsOf.previous(child, before);
    if (before)
        parentsOf.addAfter(child, before, link);
    else
        parentsOf.addFirst(child, link);
}

void hideParent(Ref<CategoryLink> link) {
    const Ref<Category> child = link->child;
    if (child->flags.hideValue && !child->flags.calculated && child->kind != CategoryKind::Drill)
        CategorySetHideValue(link->parent, true);
}

Ref<CategoryLink> link(Ref<Category> parent, Ref<Category> child, Ref<Category> before) {
    const Ref<CategoryLink> made = make<CategoryLink>();
    edit(made).child = child;
    addParent(made, parent);
    relink(made, parent, before);
    return made;
}

void relink(Ref<CategoryLink> link, Ref<Category> parent, Ref<Category> before) {
    if (const Ref<Category> old = link->parent) {
        childrenOf.remove(old->part, link);
        --edit(old->part).childCount;
    }
    edit(link).parent = parent;
    const Ref<ParentPart> part = parent->part;
    const Ref<CategoryLink> place = before ? findLink(parent, before) : Ref<CategoryLink>();
    const Ref<CategoryLink> previous =
        place && place != link ? childrenOf.previous(part, place) : childrenOf.last(part);
    if (previous)
        childrenOf.addAfter(part, previous, link);
    else
        childrenOf.addFirst(part, link);
    ++edit(part).childCount;
    if (place) ++orderChanges;
    diagramRows().forget();
    hideParent(link);
    refreshOrder(link);
}

void ParentUnlinkKidRef(Ref<Category> parent, Ref<CategoryLink> link) {
    if (!parent || !link || link->parent != parent) return;
    leaveKeys(link);
    const Ref<ParentPart> part = parent->part;
    ++orderChanges;
    diagramRows().forget();
    childrenOf.remove(part, link);
    --edit(part).childCount;
    const Ref<Category> child = link->child;
    parentsOf.remove(child, link);
    edit(link).parent = {};
    // What lies below a mere group is found through its first parent, which may be another one now.
    if (child->parents && child->part && !CategoryIsKeyMom(child) && CategoryPrimary(child))
        for (Ref<CategoryLink> below : childrenOf.of(child->part)) enterKeys(below);
}

void unlink(Ref<CategoryLink> link) {
    const Ref<Category> child = link->child;
    ParentUnlinkKidRef(link->parent, link);
    drop(link);
    enterOtherKeys(child);
}

void unlinkNoted(Ref<CategoryLink> link) {
    DiagramObserver::categoryRemoved(link);
    const Ref<Category> parent = link->parent, child = link->child;
    unlink(link);
    parentsChanged(child);
    noteChanged(parent);
    noteChanged(child);
    repaintCategories();
}

Outcome moveLink(Ref<CategoryLink> link, Ref<Category> parent, Ref<Category> before) {
    DiagramObserver::categoryRemoved(link);
    noteChanged(link->parent);
    KeysAside keys;
    keys.take(link);
    relink(link, parent, before);
    if (const Outcome error = keys.restore(); error != MessageId::None) return fail(error);
    parentsChanged(link->child);
    keepSorted(link);
    DiagramObserver::categoryAdded(link);
    noteChanged(parent);
    noteChanged(link->child);
    ObjectNoteUpdate(link->child, UpdateAction::CategoryMoveVertical);
    repaintCategories();
    return MessageId::None;
}

Ref<CategoryLink> findLink(Ref<Category> parent, Ref<Category> child) {
    // A child has a parent or two, a parent may have a million children.
    if (parent && child)
        for (Ref<CategoryLink> link : parentsOf.of(child))
            if (link->parent == parent) return link;
    return {};
}

bool liesOn(Ref<CategoryLink> link, Ref<Category> drillPath) {
    const Ref<Category> parent = link->parent;
    return parent == drillPath || (parent->level && LevelOnDrill(parent->level, drillPath));
}

Ref<CategoryLink> linkOn(Ref<Category> category, Ref<Category> drillPath) {
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (liesOn(link, drillPath)) return link;
    return {};
}

std::uint64_t childOrderChanges() {
    return orderChanges;
}

void repaintCategories() {
    ChangeScope::repaint(VisualKind::CategorySheet, Paint::NameChanged);
    ChangeScope::repaint(VisualKind::DimensionMap, Paint::NameChanged);
}

// ---- Keys

bool CategoryIsKeyMom(Ref<Category> category) {
    if (!category) return false;
    return category->kind == CategoryKind::Drill ||
           (category->kind == CategoryKind::Parent && LevelKeyLevel(category->level));
}

bool CategoryIsKeyKid(Ref<Category> category) {
    if (!category || !category->level) return false;
    if (category->kind == CategoryKind::Root) return true;
    return (category->kind == CategoryKind::Leaf || category->kind == CategoryKind::Parent) &&
           LevelKeyLevel(category->level);
}

Ref<Category> keyMomOf(Ref<Category> category) {
    while (category && !CategoryIsKeyMom(category))
        category = CategoryPrimary(category) ? CategoryParent(category) : Ref<Category>();
    return category;
}

Ref<Category> ParentFindKeyKid(Ref<Category> keyMom, std::string_view sourceValue) {
    const Ref<CategoryLink> link = linksByValue.find({keyMom, findTag(sourceValue)});
    return link ? link->child : Ref<Category>();
}

Ref<Category> findInUniqueLevel(Ref<Level> level, std::string_view sourceValue) {
    return uniqueValues.find({level, findTag(sourceValue)});
}

Outcome sourceValueTaken(Ref<Category> category) {
    return fail(MessageId::SourceValueNotUnique, CategoryGetKeyName(category), LevelGetEffectiveName(category->level));
}

Outcome enterKeys(Ref<CategoryLink> link) {
    Outcome error = MessageId::None;
    forEachKey(link, [&error](Ref<CategoryLink> key) {
        if (error != MessageId::None) return;
        const Ref<Category> child = key->child, keyMom = keyMomOf(key->parent);
        if (!linksByValue.add(key) && linksByValue.find({keyMom, child->sourceValue})->child != child)
            error = sourceValueTaken(child);
        else if (keyMom && keyMom->flags.keyOrphanage && !child->flags.belowKeyOrphanage)
            edit(child).flags.belowKeyOrphanage = 1;
    });
    return error;
}

void leaveKeys(Ref<CategoryLink> link) {
    forEachKey(link, [](Ref<CategoryLink> key) { linksByValue.remove(key); });
}

Outcome makeUnique(Ref<Level> level, bool unique) {
    if (level->unique == unique) return MessageId::None;
    for (Ref<Category> category : categoriesOf.of(level)) uniqueValues.remove(category);
    edit(level).unique = unique;
    for (Ref<Category> category : categoriesOf.of(level)) {
        if (uniqueValues.add(category)) continue;
        const Outcome error = sourceValueTaken(category);
        makeUnique(level, false);
        return error;
    }
    return MessageId::None;
}

void KeysAside::take(Ref<CategoryLink> link) {
    leaveKeys(link);
    links_.push_back(link);
}

void KeysAside::takeParents(Ref<Category> category) {
    for (Ref<CategoryLink> link : parentsOf.of(category)) take(link);
}

void KeysAside::takeChildren(Ref<Category> category) {
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part)) take(link);
}

void KeysAside::takeLevels(Ref<Dimension> dimension) {
    for (Ref<Level> level : modelLevels.of(session().application)) {
        if (level->dimension != dimension) continue;
        for (Ref<Category> category : categoriesOf.of(level))
            for (Ref<CategoryLink> link : parentsOf.of(category)) {
                linksByValue.remove(link);
                links_.push_back(link);
            }
    }
}

Outcome KeysAside::restore() {
    Outcome error = MessageId::None;
    for (Ref<CategoryLink> link : links_) {
        if (!isA<CategoryLink>(link.number)) continue;
        if (const Outcome taken = enterKeys(link); error == MessageId::None) error = taken;
        if (parentsOf.first(link->child) != parentsOf.last(link->child)) enterOtherKeys(link->child);
    }
    links_.clear();
    return error;
}

}  // namespace engine
