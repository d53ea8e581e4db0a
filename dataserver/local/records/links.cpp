/*
 * Maintains the link records that chain categories into main and alternate hierarchies. A link
 * between two categories sits in two chains at once, the parent's list of children and the child's
 * list of parents, while the heads and counts of these lists are in the category records. A List
 * value names the fields of one such chain, so walk(), splice() and unsplice() serve all four. The
 * splicing helpers change the category only in memory, and their callers must write it afterwards.
 * Partition lists reuse link records but hang in one chain only.
 */
#include "dataserver/local/records/links.h"

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {

using cubestore::StorageOps;
using Origin = RecordCache::Origin;

namespace {

// The counts in a category record have 16 bits, so one more link would wrap the count to 0.
constexpr std::uint16_t FullList = 65535;
// Partition numbers have 16 bits, so a list without repeats can't be longer; reaching this limit
// with more to come means a damaged chain.
constexpr std::uint32_t MostPartitions = 65536;

// The lists of a category, and where a link in them leads.
struct List {
    std::uint32_t CategoryRecord::*head;
    std::uint16_t CategoryRecord::*count;
    bool ofChildren;  // a parent's list, chained by nextChild; else a child's, chained by nextParent

    std::uint32_t other(const LinkRecord& link) const { return ofChildren ? link.child : link.parentId(); }
    std::uint32_t next(const LinkRecord& link) const { return ofChildren ? link.nextChild : link.nextParent; }
    void setNext(LinkRecord& link, std::uint32_t id) const { (ofChildren ? link.nextChild : link.nextParent) = id; }
};

// Main and alternate lists can share nextChild and nextParent because a link is of one kind and
// thus in only one of the two.
constexpr List mainChildren{&CategoryRecord::firstChild, &CategoryRecord::children, true};
constexpr List mainParents{&CategoryRecord::firstParent, &CategoryRecord::parents, false};
constexpr List alternateChildren{&CategoryRecord::firstAlternateChild, &CategoryRecord::alternateChildren, true};
constexpr List alternateParents{&CategoryRecord::firstAlternateParent, &CategoryRecord::alternateParents, false};

const List& childrenBy(Link link) {
    return link == Link::Main ? mainChildren : alternateChildren;
}
const List& parentsBy(Link link) {
    return link == Link::Main ? mainParents : alternateParents;
}

Result<> put(CubeConnection& cube, const LinkRecord& link, Origin origin) {
    TRY(cube.context.cache.put(CacheKind::Link, cube, &link, {}, origin));
    return {};
}

// Calls visit(link) for each link in stored order, until it answers true.
template <class Visit>
Result<> walk(CubeConnection& cube, const CategoryRecord& category, const List& list, Visit visit) {
    // The stored count bounds the walk. With a count of 3, a fourth id in the chain gives
    // WrongRecord, which also ends a chain that loops. A chain shorter than its count ends without
    // an error.
    std::uint32_t steps = category.*list.count;
    for (std::uint32_t id = category.*list.head; id != 0; --steps) {
        if (steps == 0) return fail(Error::WrongRecord, Location::Drill, category.id);
        auto link = TRY(existing(cube.links.get(id)));
        if (visit(link)) return {};
        id = list.next(link);
    }
    return {};
}

Result<std::vector<std::uint32_t>> members(CubeConnection& cube, const CategoryRecord& category, const List& list) {
    std::vector<std::uint32_t> ids;
    ids.reserve(category.*list.count);
    const bool skipHidden = (cube.main.content & Content::SkipHiddenLinks) != 0;
    TRY(walk(cube, category, list, [&](const LinkRecord& link) {
        if (!link.isHidden() || !skipHidden) ids.push_back(list.other(link));
        return false;
    }));
    // The chain runs from last to first: stored 30, 20, 10 becomes 10, 20, 30 for readers.
    std::reverse(ids.begin(), ids.end());
    return ids;
}

Result<std::optional<LinkRecord>> findMember(CubeConnection& cube, const CategoryRecord& category, const List& list,
                                             std::uint32_t other) {
    std::optional<LinkRecord> found;
    TRY(walk(cube, category, list, [&](const LinkRecord& link) {
        if (list.other(link) == other) found = link;
        return found.has_value();
    }));
    return found;
}

// Puts `link` into a list of `category`: before the entry `next` as readers see it, so behind it in the stored list.
// The caller writes `link` and `category`.
Result<> splice(CubeConnection& cube, CategoryRecord& category, const List& list, LinkRecord& link,
                std::uint32_t next) {
    // If readers see A, B, the stored chain is B, A. Adding C with `next` 0 makes it C, B, A, so C
    // is last for readers. Adding C before B makes it B, C, A, which readers see as A, C, B.
    if (next == 0) {
        list.setNext(link, category.*list.head);
        category.*list.head = link.id;
    } else {
        auto sibling = TRY(findMember(cube, category, list, next));
        if (!sibling) return fail(Error::NotFound, Location::Category, next);
        list.setNext(link, list.next(*sibling));
        list.setNext(*sibling, link.id);
        // The neighbour is written here because the caller never gets to see it.
        TRY(put(cube, *sibling, Origin::Changed));
    }
    ++(category.*list.count);
    return {};
}

// Takes the link that leads to `other` out of a list, and gives it. The caller writes `category`.
Result<LinkRecord> unsplice(CubeConnection& cube, CategoryRecord& category, const List& list, std::uint32_t other) {
    if (category.*list.head == 0) return fail(Error::NotFound, Location::Drill, other);
    // When the walk stops, `before` is the link visited just ahead of the match in the stored
    // chain, the one whose pointer must skip it. If it is empty, the match was the head.
    std::optional<LinkRecord> before, found;
    TRY(walk(cube, category, list, [&](const LinkRecord& link) {
        if (list.other(link) == other)
            found = link;
        else
            before = link;
        return found.has_value();
    }));
    if (!found) return fail(Error::NotFound, Location::Category, other);
    if (before) {
        list.setNext(*before, list.next(*found));
        TRY(put(cube, *before, Origin::Changed));
    } else {
        category.*list.head = list.next(*found);
    }
    --(category.*list.count);
    return *found;
}

Result<> erase(CubeConnection& cube, std::uint32_t id) {
    // The link must be out of its chains by now, since a walk that still met its id would fail to
    // read it.
    const bool stored = cube.context.cache.remove(CacheKind::Link, cube, &id);
    if (cube.main.storedLinks > 0) --cube.main.storedLinks;
    if (!stored || cube.isDynamic()) return {};
    LinkRecord link;
    link.id = id;
    return cube.file.call(&StorageOps::DeleteDrill, Location::Drill, link);
}

// Moves one entry of a list.
Result<> move(CubeConnection& cube, std::uint32_t owner, const List& list, std::uint32_t other, std::uint32_t next) {
    if (other == next) return {};
    auto category = TRY(cube.categories.get(owner));
    // The target is looked up before anything changes. unsplice() may already put a neighbour into
    // the cache, and failing after that would leave the chain at odds with the category's head and
    // count.
    if (next != 0) {
        auto place = TRY(findMember(cube, category, list, next));
        if (!place) return fail(Error::NotFound, Location::Category, next);
    }
    auto link = TRY(unsplice(cube, category, list, other));
    TRY(splice(cube, category, list, link, next));
    // The link is written only now, as splice() has just set its new pointer. Its place in the
    // other category's list stays as it was.
    TRY(put(cube, link, Origin::Changed));
    return cube.categories.update(category);
}

// Whether the category hangs outside its dimension's tree. Before the commit only the tree itself can tell.
Result<bool> isSpecial(CubeConnection& cube, const CategoryRecord& category) {
    if (category.linkFlags & LinkFlag::ClassBits) return (category.linkFlags & LinkFlag::Special) != 0;
    const DimensionEntry* dimension = cube.dimensions.find(category.dimension);
    if (!dimension) return fail(Error::NameNotFound, Location::Dimension, category.dimension);
    auto regular = TRY(cube.links.isBelow(dimension->root, category.id));
    return !regular;
}

// What hangs below a hidden category is hidden with it, unless one is regular and the other special.
Result<> inheritHidden(CubeConnection& cube, const CategoryRecord& parent, CategoryRecord& child) {
    if (!(parent.flags & qmds::FlagHidden) || child.flags & qmds::FlagHidden) return {};
    // A child without main parents or class bits takes the flag without a comparison. Otherwise
    // both must be regular or both special; a hidden special parent leaves a regular child
    // visible.
    const bool becomesLikeParent = child.parents == 0 && !(child.linkFlags & LinkFlag::ClassBits);
    if (!becomesLikeParent) {
        const auto above = isSpecial(cube, parent), below = isSpecial(cube, child);
        if (!above) return fail(above.error().number, above.error().location, above.error().detail);
        if (!below) return fail(below.error().number, below.error().location, below.error().detail);
        if (*above != *below) return {};
    }
    child.flags |= qmds::FlagHidden;
    return {};
}

}  // namespace

Result<LinkRecord> Links::get(std::uint32_t id) {
    LinkRecord link;
    if (cube_.context.cache.read(CacheKind::Link, cube_, id, link)) return link;
    if (cube_.isDynamic() || cube_.main.storedLinks == 0) return fail(Error::NotFound, Location::Drill, id);
    link.id = id;
    TRY(cube_.file.call(&StorageOps::GetDrill, Location::Drill, link));
    TRY(put(cube_, link, Origin::Stored));
    return link;
}

Result<std::vector<std::uint32_t>> Links::children(const CategoryRecord& category, Link link) {
    if (cube_.virtualCube) return cube_.virtualCube->categories.relatives(category.id, Direction::Down, link);
    return members(cube_, category, childrenBy(link));
}

Result<std::vector<std::uint32_t>> Links::parents(const CategoryRecord& category, Link link) {
    if (cube_.virtualCube) return cube_.virtualCube->categories.relatives(category.id, Direction::Up, link);
    return members(cube_, category, parentsBy(link));
}

Result<> Links::add(std::uint32_t parentId, std::uint32_t childId, Link kind, std::uint32_t next) {
    // Parent and child are read as two separate copies below. For one and the same category, the
    // second update would overwrite what the first had written.
    if (parentId == childId) return fail(Error::SpecialCategoryRefused, Location::Drill, childId);
    const List &ofParent = childrenBy(kind), &ofChild = parentsBy(kind);
    auto parent = TRY(cube_.categories.get(parentId));
    auto child = cube_.categories.get(childId);
    if (!child && child.error().notFound() && cube_.main.content & Content::SkipHiddenLinks) {
        // The category itself may come later.
        CategoryRecord placeholder;
        // The placeholder has nothing but its id. It then serves as the child like any other, and
        // gets its list head and count with the update at the end.
        placeholder.id = childId;
        const WriteInProgress guard(cube_);
        TRY(cube_.categories.insert(placeholder));
        child = placeholder;
    }
    if (!child) return failed(child);
    // Both counts are checked before anything is changed, since splice() raises them without a
    // test.
    if (parent.*ofParent.count == FullList || (*child).*ofChild.count == FullList)
        return fail(Error::TooManyLinks, Location::Drill);

    // A link is in both lists, so searching the child's side is enough. Only links of the same
    // kind are compared: a main and an alternate link may join the same pair.
    auto present = TRY(findMember(cube_, *child, ofChild, parentId));
    if (present) return fail(Error::AlreadyPresent, Location::Drill, childId);

    if (kind == Link::Main) TRY(inheritHidden(cube_, parent, *child));

    LinkRecord link{cube_.main.lastLink + 1, parentId, childId, 0, 0};
    if (cube_.context.cache.find(CacheKind::Link, cube_, &link.id))
        return fail(Error::AlreadyPresent, Location::Drill, link.id);
    // Each call fills in one pointer of the link: nextChild here, nextParent in the next line. The
    // record is therefore put only after both. `next` orders the parent's list; for the child the
    // new parent becomes the last.
    TRY(splice(cube_, parent, ofParent, link, next));
    TRY(splice(cube_, *child, ofChild, link, 0));
    cube_.main.lastLink = link.id;
    ++cube_.main.storedLinks;
    TRY(put(cube_, link, Origin::New));
    TRY(cube_.categories.update(parent));
    return cube_.categories.update(*child);
}

Result<> Links::moveChild(std::uint32_t parent, std::uint32_t child, Link link, std::uint32_t next) {
    return move(cube_, parent, childrenBy(link), child, next);
}

Result<> Links::moveParent(std::uint32_t child, std::uint32_t parent, Link link, std::uint32_t next) {
    return move(cube_, child, parentsBy(link), parent, next);
}

Result<> Links::remove(std::uint32_t parentId, std::uint32_t childId, Link kind) {
    auto parent = TRY(cube_.categories.get(parentId));
    auto child = TRY(cube_.categories.get(childId));
    auto link = TRY(unsplice(cube_, parent, childrenBy(kind), childId));
    // The second chain is walked while the link record still exists. Erasing it any earlier would
    // make this walk fail at its id.
    TRY(existing(unsplice(cube_, child, parentsBy(kind), parentId)));
    TRY(cube_.categories.update(parent));
    TRY(cube_.categories.update(child));
    return erase(cube_, link.id);
}

Result<> Links::detach(std::uint32_t id) {
    for (const Link kind : {Link::Main, Link::Alternate}) {
        for (const bool up : {true, false}) {
            // Read anew in each round, because remove() writes its own copy of this category with
            // changed heads and counts.
            auto category = TRY(cube_.categories.get(id));
            std::vector<std::uint32_t> others;
            const List& list = up ? parentsBy(kind) : childrenBy(kind);
            // The ids are gathered first, as remove() changes the chain. walk() also delivers
            // hidden links, which children() and parents() may leave out and which would then stay
            // behind.
            TRY(walk(cube_, category, list, [&](const LinkRecord& link) {
                others.push_back(list.other(link));
                return false;
            }));
            for (const std::uint32_t other : others) TRY(up ? remove(other, id, kind) : remove(id, other, kind));
        }
    }
    auto category = TRY(cube_.categories.get(id));
    std::uint32_t steps = MostPartitions;
    while (category.partitionList != 0) {
        if (steps-- == 0) return fail(Error::WrongRecord, Location::Drill, id);
        auto link = TRY(existing(get(category.partitionList)));
        // The head moves on before the record is erased. No second list needs mending, because the
        // child of such a link is a partition number and not a category.
        category.partitionList = link.nextParent;
        TRY(erase(cube_, link.id));
    }
    return cube_.categories.update(category);
}

// An entry of a partition list names the category as its parent and the partition as its child.
Result<std::vector<std::uint16_t>> Links::partitions(const CategoryRecord& special) {
    std::vector<std::uint16_t> numbers;
    for (std::uint32_t id = special.partitionList; id != 0;) {
        if (numbers.size() == MostPartitions) return fail(Error::WrongRecord, Location::Drill, special.id);
        auto link = TRY(existing(get(id)));
        numbers.push_back(static_cast<std::uint16_t>(link.child));
        id = link.nextParent;
    }
    std::reverse(numbers.begin(), numbers.end());
    return numbers;
}

Result<> Links::addPartition(std::uint32_t special, std::uint16_t partition) {
    auto category = TRY(cube_.categories.get(special));
    // The new entry points at the old head and becomes the head itself. After adding 3 and then 5
    // the chain is 5, 3, and partitions() turns it round to 3, 5.
    const LinkRecord link{++cube_.main.lastLink, special, partition, category.partitionList, 0};
    ++cube_.main.storedLinks;
    TRY(put(cube_, link, Origin::New));
    category.partitionList = link.id;
    return cube_.categories.update(category);
}

namespace {

enum class Way { Main, MainFirst, All };  // MainFirst: alternate links where there is no main one

// Goes up from `lower`, each category once.
Result<bool> reaches(CubeConnection& cube, std::uint32_t upper, std::uint32_t lower, Way way) {
    std::vector<std::uint32_t> open{lower};
    std::unordered_set<std::uint32_t> seen;
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        if (id == upper) return true;
        // A category reached by several ways is followed up once, which also ends a loop in the
        // links.
        if (!seen.insert(id).second) continue;
        auto category = TRY(id == lower ? cube.categories.get(id) : existing(cube.categories.get(id)));
        for (const Link link : {Link::Main, Link::Alternate}) {
            // For MainFirst the choice is made at each category on the way, so one path can mix
            // both kinds of link.
            if (link == Link::Alternate && (way == Way::Main || (way == Way::MainFirst && category.parents > 0)))
                continue;
            auto parents = TRY(cube.links.parents(category, link));
            open.insert(open.end(), parents.begin(), parents.end());
        }
    }
    return false;
}

}  // namespace

Result<bool> Links::isBelow(std::uint32_t upper, std::uint32_t lower) {
    return reaches(cube_, upper, lower, Way::Main);
}

Result<bool> Links::leadsTo(std::uint32_t upper, std::uint32_t lower) {
    return reaches(cube_, upper, lower, Way::All);
}

Result<bool> Links::isBelowByAnyLink(std::uint32_t upper, std::uint32_t lower) {
    // Say 7 has only the alternate parent 4, whose main parent is 1. Then isBelow(1, 7) is false,
    // but this is true. If 7 also had a main parent 5 without parents, this would be false as
    // well, while leadsTo(1, 7) stays true.
    return reaches(cube_, upper, lower, Way::MainFirst);
}

Result<bool> Links::overlap(std::uint32_t one, std::uint32_t other) {
    std::unordered_set<std::uint32_t> below;
    for (const std::uint32_t top : {one, other}) {
        std::unordered_set<std::uint32_t> seen;
        for (std::vector<std::uint32_t> open{top}; !open.empty();) {
            const std::uint32_t id = open.back();
            open.pop_back();
            // In the first round `below` is still empty, so that round just gathers what hangs
            // below `one`. If this is 1, 3, 4 and the second round goes from 2 to its child 4, the
            // answer is true. Equal arguments meet at once.
            if (below.contains(id)) return true;
            if (!seen.insert(id).second) continue;
            auto category = TRY(id == top ? cube_.categories.get(id) : existing(cube_.categories.get(id)));
            auto children = TRY(this->children(category, Link::Main));
            open.insert(open.end(), children.begin(), children.end());
        }
        below = std::move(seen);
    }
    return false;
}

}  // namespace local
