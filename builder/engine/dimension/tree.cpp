/*
 * Edits and walks the category tree of a dimension, in which link records join parents and
 * children, so one category can hang below several parents. Links also have entries in a key
 * index: a link leaves it before either end changes and is entered again afterwards, and a refusal
 * there fails the edit. The larger edits then tell the diagram observer and note what changed.
 * TreeWalk and CategoryWalk visit the tree and bear removals between two steps; the last functions
 * manage orphanages.
 */
#include "builder/engine/dimension/tree.h"

#include <algorithm>
#include <set>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "platform/result.h"

namespace engine {
namespace {

// A calculated category stands beside the data.
Ref<CategoryLink> nextRegular(Ref<Category> parent, Ref<CategoryLink> link) {
    while (link && link->child->flags.calculated) link = childrenOf.next(parent->part, link);
    return link;
}

}  // namespace

// An empty `previous` asks for the first child, and a parent without a part has no children to
// give.
Ref<CategoryLink> ParentNextKidRef(Ref<Category> parent, Ref<CategoryLink> previous) {
    return parent && parent->part ? childrenOf.next(parent->part, previous) : Ref<CategoryLink>();
}
Ref<CategoryLink> ParentPrevKidRef(Ref<Category> parent, Ref<CategoryLink> next) {
    return parent && parent->part ? childrenOf.previous(parent->part, next) : Ref<CategoryLink>();
}
Ref<CategoryLink> ParentNextNonCalculatedKidRef(Ref<Category> parent, Ref<CategoryLink> previous) {
    return nextRegular(parent, ParentNextKidRef(parent, previous));
}
Ref<CategoryLink> ParentFindKidRef(Ref<Category> parent, Ref<Category> child) {
    return findLink(parent, child);
}
Ref<CategoryLink> CategoryNextMomRef(Ref<Category> category, Ref<CategoryLink> previous) {
    return category ? parentsOf.next(category, previous) : Ref<CategoryLink>();
}
Ref<CategoryLink> CategoryFindMomRef(Ref<Category> category, Ref<Category> parent) {
    return findLink(parent, category);
}
Ref<Category> KidRefCategory(Ref<CategoryLink> link) {
    return link ? link->child : Ref<Category>();
}
Ref<Category> MomRefCategory(Ref<CategoryLink> link) {
    return link ? link->parent : Ref<Category>();
}

Ref<Category> ParentGetKidByIndex(Ref<Category> parent, int index) {
    // The place that was looked up last: windows ask for one child after the other.
    static struct {
        Ref<Category> parent;
        Ref<CategoryLink> link;
        int index = 0;
        std::uint64_t changes = 0;
    } cached;
    if (!parent || !parent->part || index < 0 || static_cast<std::uint32_t>(index) >= parent->part->childCount)
        return {};
    // An undo entry or a change of child order alters this sum and makes the remembered place
    // void. The link could otherwise lead to a removed child or carry a wrong index.
    const std::uint64_t changes = recordstore::undoCount() + childOrderChanges();
    if (cached.parent != parent || cached.changes != changes) {
        cached = {parent, childrenOf.first(parent->part), 0, changes};
    } else if (const int last = static_cast<int>(parent->part->childCount) - 1; index < cached.index / 2) {
        // Starts from the front or the end when that is nearer. From 80 among 100 children, index
        // 30 is reached from the front in 30 steps, not 50 back; from 10, index 90 is reached from
        // the end in 9.
        cached = {parent, childrenOf.first(parent->part), 0, changes};
    } else if (last - index < index - cached.index) {
        cached = {parent, childrenOf.last(parent->part), last, changes};
    }
    for (; cached.index < index; ++cached.index) cached.link = cached.link->inParent.next;
    for (; cached.index > index; --cached.index) cached.link = cached.link->inParent.previous;
    return cached.link->child;
}

// Lets a walk go on after the caller has moved or erased what it was given. A link still below its
// parent yields its present neighbour; otherwise the neighbour remembered earlier counts, if it is
// still there. When both are gone, this row of siblings ends.
Ref<CategoryLink> TreeWalk::following(const Step& step) const {
    if (isA<CategoryLink>(step.link.number) && step.link->parent == step.parent)
        return childrenOf.next(step.parent->part, step.link);
    const bool there = isA<CategoryLink>(step.following.number) && step.following->parent == step.parent;
    return there ? step.following : Ref<CategoryLink>();
}

// Steps to this link, or to the first one behind it that belongs to the walk.
Ref<Category> TreeWalk::go(Ref<Category> parent, Ref<CategoryLink> link) {
    // Below a root several paths lead to the same category: its first parent's counts.
    const bool once = top_->kind == CategoryKind::Root;
    while (link && once && parentsOf.first(link->child) != link) link = childrenOf.next(parent->part, link);
    if (!link) return {};
    path_.push_back({parent, link, childrenOf.next(parent->part, link)});
    return link->child;
}

Ref<Category> TreeWalk::next() {
    if (!isA<Category>(top_.number)) return {};
    const bool skip = std::exchange(skip_, false);
    // The first call starts below the top, which is itself not returned. Later calls descend into
    // the category returned last, unless it was skipped or its link is gone. A skip requested
    // before the first call has no effect.
    Ref<Category> parent = begun_ ? Ref<Category>() : top_;
    if (begun_ && path_.empty()) return {};
    if (begun_ && !skip && isA<CategoryLink>(path_.back().link.number)) parent = path_.back().link->child;
    begun_ = true;
    if (parent && parent->part)
        if (const Ref<Category> child = go(parent, childrenOf.first(parent->part))) return child;
    // Climbs until an ancestor has a sibling left, so a parent comes before its children and these
    // before its next sibling. An emptied path also ends later calls.
    while (!path_.empty()) {
        const Step step = path_.back();
        path_.pop_back();
        if (const Ref<CategoryLink> link = following(step))
            if (const Ref<Category> sibling = go(step.parent, link)) return sibling;
    }
    return {};
}

// Only a walk given neither dimension nor drill path goes on through all dimensions. With a drill
// path alone, `dimension_` is merely the first one and is not walked.
CategoryWalk::CategoryWalk(Ref<Dimension> dimension, Ref<Category> drillPath, Ref<Level> level)
    : dimension_(dimension ? dimension : DimensionNextDimension({})),
      level_(level),
      allDimensions_(!dimension && !drillPath),
      walk_(drillPath ? drillPath : DimensionRoot(dimension_)) {}

Ref<Category> CategoryWalk::next() {
    for (;;) {
        while (const Ref<Category> category = walk_.next())
            if (!level_ || category->level == level_) return category;
        // A dimension erased during the walk cannot be asked for its successor, so the walk ends
        // there. The outer loop passes over dimensions in which nothing matches.
        if (!allDimensions_ || !isA<Dimension>(dimension_.number)) return {};
        dimension_ = DimensionNextDimension(dimension_);
        if (!dimension_) return {};
        walk_ = TreeWalk(DimensionRoot(dimension_));
    }
}

Outcome ParentCheckKeyValue(Ref<Category> keyMom, Ref<Category> category, std::string_view sourceValue) {
    if (category && !CategoryPrimary(category)) return MessageId::None;
    if (!keyMom || !keyMom->part) return MessageId::SourceValueNeeded;
    // An empty value falls back on the key name of the category, if there is one; anything else
    // goes through TagShorten before the look-up. A category that already holds the value itself
    // does not clash.
    const std::string value =
        sourceValue.empty() && category ? CategoryGetKeyName(category) : TagShorten(sourceValue, LongestName);
    if (value.empty()) return MessageId::SourceValueNeeded;
    const Ref<Category> holder = ParentFindKeyKid(keyMom, value);
    if (!holder || holder == category) return MessageId::None;
    return sourceValueTaken(holder);
}

Outcome ParentAddKeyKid(Ref<Category> keyMom, Ref<Category> category) {
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (keyMomOf(link->parent) == keyMom) TRY(enterKeys(link));
    return MessageId::None;
}

void ParentRemoveKeyKid(Ref<Category> category, Ref<Category> keyKid) {
    const Ref<Category> keyMom = keyMomOf(category);
    for (Ref<CategoryLink> link : parentsOf.of(keyKid))
        if (keyMom && keyMomOf(link->parent) == keyMom) leaveKeys(link);
}

Outcome ParentRebuildKeyIndex(Ref<Category> keyMom, Ref<Category> category) {
    if (!keyMom) {
        session().backOut = true;
        return ProgramError(304);
    }
    // The entries of the whole subtree are taken out before any is put back. The category is
    // handled apart, because the walk returns only what lies below it.
    KeysAside keys;
    keys.takeParents(category);
    TreeWalk walk(category);
    while (const Ref<Category> child = walk.next()) keys.takeParents(child);
    return keys.restore();
}

void ParentDestroyKeyIndex(Ref<Category> keyMom) {
    if (!CategoryIsKeyMom(keyMom)) return;
    for (Ref<CategoryLink> link : childrenOf.of(keyMom->part)) leaveKeys(link);
}

// ---- The place of a link

namespace {

Outcome placeLink(Ref<Category> parent, Ref<CategoryLink> link, Ref<CategoryLink> before) {
    if (link == before) return MessageId::None;
    if (!link->parent) addParent(link, parent);
    // The key mom is found through the present parent, so the entries must go before relink
    // changes it. A link placed before itself is already where it belongs and has returned above.
    if (link->parent) leaveKeys(link);
    relink(link, parent, KidRefCategory(before));
    const Outcome error = enterKeys(link);
    return error == MessageId::None ? error : fail(error);
}

}  // namespace

Outcome ParentLinkKidRefLast(Ref<Category> parent, Ref<CategoryLink> link) {
    return placeLink(parent, link, {});
}
Outcome ParentLinkKidRefFirst(Ref<Category> parent, Ref<CategoryLink> link) {
    return placeLink(parent, link, ParentNextKidRef(parent, {}));
}
Outcome ParentLinkKidRefAfter(Ref<Category> parent, Ref<CategoryLink> after, Ref<CategoryLink> link) {
    return placeLink(parent, link, ParentNextKidRef(parent, after));
}

Ref<Category> makeCategory(const CategoryPlace& place, std::string_view sourceValue, std::string_view code,
                           ObjectId id) {
    // The lowest level makes leaves, the others parents. The source value has to be set before the
    // keys are entered. If either step fails, the new category is forgotten again and the caller
    // gets an empty reference.
    const CategoryKind kind = place.level->next ? CategoryKind::Parent : CategoryKind::Leaf;
    const Ref<Category> made = newCategory(kind, place.parent->dimension, place.level, code, id);
    if (!made) return {};
    if (place.parent->flags.reverseSign) edit(made).flags.reverseSign = 1;
    // What is filtered takes all below it along.
    if (CategoryClipped(place.parent)) edit(made).flags.inclusion = place.parent->flags.inclusion;
    Outcome error = setSourceValue(made, sourceValue);
    if (error == MessageId::None) error = enterKeys(link(place.parent, made, place.before));
    if (error == MessageId::None) {
        inheritStatuses(made, place.parent);
        return made;
    }
    forget(made);
    fail(error);
    return {};
}

// Made outlives use, while other values become Used: 2 stays 2 and just gets the date, 3 turns
// into 1. With today's date and a value up to 2 nothing is written, which spares repeated edits.
void markUsed(Ref<Category> category) {
    constexpr unsigned Used = 1, Made = 2;
    if (category->lastUse == session().today && category->flags.generation <= Made) return;
    Category& fields = edit(category);
    fields.lastUse = session().today;
    if (fields.flags.generation != Made) fields.flags.generation = Used;
}

// ---- Single operations

Ref<CategoryLink> ParentAddKid(Ref<Category> parent, Ref<Category> category, Ref<Category> before) {
    return link(parent, category, before);
}

Outcome ParentLinkCategory(Ref<Category> parent, Ref<Category> category, Ref<Category> before) {
    if (parent->dimension != category->dimension) return fail(MessageId::OnlyWithinDimension);
    const Ref<CategoryLink> made = link(parent, category, before);
    // When the key index refuses the link, it is taken out again, so the category does not stay
    // below this parent without an entry.
    if (const Outcome error = enterKeys(made); error != MessageId::None) {
        unlink(made);
        return fail(error);
    }
    parentsChanged(category);
    keepSorted(made);
    DiagramObserver::categoryAdded(made);
    noteChanged(parent);
    noteChanged(category);
    repaintCategories();
    return MessageId::None;
}

Outcome ParentAddCategory(Ref<Category> parent, Ref<Category> category) {
    const Ref<Category> drillPath = drillPathBelow(parent);
    if (drillPath && linkOn(category, drillPath)) return fail(MessageId::CategoryTwiceBelowPath);
    // An orphanage takes only what misses a parent: the others in its level are its siblings.
    const Ref<Category> orphanage = ParentOrphanage(parent);
    // Only a category of the level right below the parent goes to the parent itself. With Quarter
    // below Year, a quarter hangs below the year and a month below the year's orphanage. The
    // orphanage must not become its own child.
    const Ref<Level> next =
        parent->kind == CategoryKind::Drill ? DrillFirstLevel(parent) : LevelNextLevel(parent->level);
    const bool orphan = orphanage && orphanage != category && category->level != next;
    return ParentLinkCategory(orphan ? orphanage : parent, category);
}

// Stops at the first failure and leaves undoing to the caller. From a special category to the
// root, a primary child is not moved but removed, and a child the target already has just loses
// this link.
Outcome ParentMoveKids(Ref<Category> from, Ref<Category> to) {
    for (Ref<CategoryLink> child : childrenOf.of(from->part)) {
        const bool regular = CategoryPrimary(child->child);
        Outcome error = MessageId::None;
        if (from->kind == CategoryKind::Special && to->kind == CategoryKind::Root && regular)
            error = ParentRemoveKid(from, child);
        else if (findLink(to, child->child))
            unlinkNoted(child);
        else
            error = moveLink(child, to, {});
        if (error != MessageId::None) return error;
    }
    return MessageId::None;
}

Outcome ParentReplaceKid(Ref<Category> parent, Ref<Category> child, Ref<Category> other) {
    const Ref<CategoryLink> place = findLink(parent, child);
    if (!place || !other || child == other) return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        if (parent->dimension != other->dimension) return MessageId::OnlyWithinDimension;
        const Ref<Category> drillPath = CategoryPrimary(parent) ? drillPathBelow(parent) : Ref<Category>();
        if (findLink(parent, other) || (drillPath && linkOn(other, drillPath)))
            return MessageId::CategoryTwiceBelowPath;
        // An ancestor of the parent as its child would close a circle.
        if (CategoryIsDescendentOf(parent, other)) return MessageId::CannotConnectWithinLevel;
        DiagramObserver::categoryRemoved(place);
        // The link record stays and only changes its child, so the new child takes over the old
        // one's place. Keys and the parent list must be cleared first, while the link still leads
        // to the old child.
        leaveKeys(place);
        parentsOf.remove(child, place);
        edit(place).child = other;
        addParent(place, parent);
        TRY(enterKeys(place));
        inheritViews(other);
        hideParent(place);
        refreshOrder(place);
        keepSorted(place);
        DiagramObserver::categoryAdded(place);
        for (const Ref<Category> changed : {parent, child, other}) noteChanged(changed);
        repaintCategories();
        // A child left without a parent is erased; for a primary one only a primary parent counts.
        const bool stays = CategoryPrimary(child) ? bool(CategoryPrimaryParent(child)) : bool(child->parents);
        return stays ? MessageId::None : erase(child);
    });
}

Outcome ParentRemoveKid(Ref<Category> parent, Ref<CategoryLink> child) {
    const Ref<Category> category = child->child;
    // Another parent keeps the category alive, but for a primary category a special one does not
    // count: removed from its quarter, a month that otherwise hangs only below specials is erased.
    for (Ref<CategoryLink> other : parentsOf.of(category))
        if (other != child && (other->parent->kind != CategoryKind::Special || !CategoryPrimary(category))) {
            unlinkNoted(child);
            return MessageId::None;
        }
    return allOrNothing([=] {
        noteChanged(parent);
        return category->kind == CategoryKind::Drill ? DrillDelete(category) : erase(category);
    });
}

Outcome ParentDeleteParent(Ref<Category> parent) {
    if (CategoryType(parent) != CategoryKind::Parent) return MessageId::None;
    return allOrNothing([parent] {
        if (const Ref<Category> orphanage = ParentOrphanage(parent)) edit(orphanage).flags.orphanage = 0;
        return erase(parent);
    });
}

Outcome ParentDeleteKids(Ref<Category> category) {
    return allOrNothing([category] { return eraseChildren(category); });
}

Outcome ParentDeleteKidsAtDepth(Ref<Category> category, std::uint32_t depth, std::uint32_t childDepth) {
    return allOrNothing([=]() -> Outcome {
        // Erasing during the walk works because TreeWalk goes on from the remembered neighbours.
        TreeWalk walk(category);
        while (const Ref<Category> found = walk.next()) {
            const std::uint32_t distance = CategoryDistance(found);
            if (distance != childDepth) continue;
            const Ref<Category> parent = CategoryParent(found);
            // Both distances must fit: with `depth` 2 and `childDepth` 4, a category at 4 whose
            // parent is at 3 stays.
            if (!parent || CategoryDistance(parent) != depth) continue;
            TRY(erase(found));
        }
        return MessageId::None;
    });
}

// Cuts just this link and does not ask whether another parent is left, unlike ParentRemoveKid.
void CategoryUnlinkParent(Ref<Category> category, Ref<Category> parent) {
    if (const Ref<CategoryLink> found = findLink(parent, category)) unlinkNoted(found);
}

namespace {

// Each once, although it may hang below several others.
void collectSpecials(Ref<Category> category, std::vector<Ref<Category>>& specials, std::set<Number>& seen) {
    // Only specials are followed, so one below a regular child is not found. `seen` also ends the
    // descent when a special turns up again.
    if (!category || !category->part) return;
    for (Ref<CategoryLink> link : childrenOf.of(category->part)) {
        const Ref<Category> child = link->child;
        if (child->kind != CategoryKind::Special || !seen.insert(child.number).second) continue;
        specials.push_back(child);
        collectSpecials(child, specials, seen);
    }
}

}  // namespace

// `found` carries over between calls, so a caller can go through several categories in turn. It
// becomes true even when `after` was the last special here and the result is empty; the next
// category then yields its first.
Ref<Category> ParentNextSpecial(Ref<Category> category, Ref<Category> after, bool& found) {
    std::vector<Ref<Category>> specials;
    std::set<Number> seen;
    collectSpecials(category, specials, seen);
    auto next = specials.begin();
    if (after && !found) {
        next = std::ranges::find(specials, after);
        if (next == specials.end()) return {};
        found = true;
        ++next;
    }
    return next == specials.end() ? Ref<Category>() : *next;
}

// ---- Key orphanages

Ref<Category> ParentOrphanage(Ref<Category> parent) {
    return parent && parent->part ? parent->part->keyOrphanage : Ref<Category>();
}

Ref<Category> ParentGetKeyOrphanage(Ref<Category> category) {
    const Ref<OrphanReference> reference = sideRecordOf<OrphanReference>(category->id);
    return reference ? as<Category>(reference->orphans) : Ref<Category>();
}

void ParentSetKeyOrphanage(Ref<Category> category, Ref<Category> orphanage) {
    if (orphanage)
        edit(makeSideRecord<OrphanReference>(category->id)).orphans = orphanage;
    else
        dropSideRecord<OrphanReference>(category->id);
    noteChanged(category);
}

void ParentRemoveKeyOrphanage(Ref<Category> category) {
    dropSideRecord<OrphanReference>(category->id);
}

void ParentMarkOrphanage(Ref<Category> category, Ref<Category> orphanage, bool set) {
    const Ref<Category> keyMom = keyMomOf(category);
    if (!keyMom || !keyMom->part) return;
    const Ref<Category> before = keyMom->part->keyOrphanage;
    // A key mom has one marked orphanage at most, so the former one loses its flag before the new
    // one gets it. Clearing ignores `orphanage` and takes whatever is marked.
    if (set ? before == orphanage : !before) return;
    if (before) edit(before).flags.orphanage = 0;
    if (set) edit(orphanage).flags.orphanage = 1;
    edit(keyMom->part).keyOrphanage = set ? orphanage : Ref<Category>();
    ChangeScope::repaint(VisualKind::CategorySheet, Paint::NameChanged);
}

// Climbs through the primary ancestors and clears references to `orphanage`. With `keep` set, the
// nearest key mom on each way up is cleared too; above it `keep` turns false, so further key moms
// hold on to theirs.
void ParentForgetOrphanage(Ref<Category> parent, Ref<Category> orphanage, bool keep) {
    if (!CategoryPrimary(parent)) return;
    const bool keyMom = CategoryIsKeyMom(parent);
    if (parent->part->keyOrphanage == orphanage && (keep || !keyMom)) edit(parent->part).keyOrphanage = {};
    for (Ref<CategoryLink> above : parentsOf.of(parent))
        ParentForgetOrphanage(above->parent, orphanage, keep && !keyMom);
}

// The path's own orphanage wins if it lies above the level. Otherwise the chain of key orphanages
// is followed as far as it stays above: with depths 1, 2 and 3 and a level at 3, the one at 2 is
// taken. Without any, the drill path is returned.
Ref<Category> orphanageFor(Ref<Level> level, Ref<Category> drillPath) {
    const auto liesAbove = [=](Ref<Category> orphanage) {
        return orphanage && orphanage->level && orphanage->part &&
               LevelDepth(orphanage->level, drillPath) < LevelDepth(level, drillPath);
    };
    if (const Ref<Category> own = ParentOrphanage(drillPath); liesAbove(own)) return own;
    // A build has made one in each level between.
    Ref<Category> place = drillPath;
    for (Ref<Category> next; liesAbove(next = ParentGetKeyOrphanage(place));) place = next;
    return place;
}

}  // namespace engine
