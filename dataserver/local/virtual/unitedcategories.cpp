/*
 * Makes one category out of what the control cube and the members of a virtual cube hold under an
 * id, and keeps the result. Lookups by id go through find, which has load fill in what isn't known
 * yet. There the control cube is read first, then the members that mayHold lets through; gather
 * puts their parts in the terms of the virtual cube, and unite merges relatives, rights and texts.
 * Ends of periods, the current period and lookups by code build on these united categories.
 * findPeriods uses what setCurrentPeriod has stored, so that has to run first.
 */
#include "dataserver/local/virtual/unitedcategories.h"

#include <algorithm>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/records/textrecord.h"
#include "dataserver/local/virtual/ordermerge.h"
#include "dataserver/util/configuration.h"

namespace local {
namespace {

// 524288 categories. load checks this before it adds its own, so the number may be exceeded by
// what one call brings.
constexpr std::size_t MostKnown = std::size_t{1} << 19;
constexpr std::uint32_t TextFlags = 0x3fff0000;  // one for each kind of text
constexpr std::size_t LongestCount = 65535;

constexpr std::size_t Children = KnownCategory::listOf(Direction::Down, Link::Main);
constexpr std::size_t Parents = KnownCategory::listOf(Direction::Up, Link::Main);

// Class numbers are each cube's own, ids are common to all.
ClassSet translated(const ClassSet& classes, const CubeConnection& from, const CubeConnection& to) {
    // Matches classes by id: class 1901 may have number 3 in one cube and 1 in the other. A class
    // that the target cube doesn't have is dropped.
    ClassSet result;
    for (const ClassEntry& one : from.classes)
        if (const ClassEntry* same = to.classes.find(one.id); same && classes.contains(one.number))
            result.set(same->number, true);
    return result;
}

// Or would, if the control cube had them.
bool holdsOthers(const CategoryRecord& category) {
    // Special categories pass whatever their other flags say; the rest must have no class bits and
    // not be calculated.
    return isSpecial(category) || !(category.linkFlags & LinkFlag::ClassBits || category.flags & qmds::FlagCalculated);
}

// Adds the kinds of text that aren't there yet.
void addTexts(std::string& texts, const std::string& more) {
    if (texts == more) return;
    TextRecord all(texts);
    // A kind that is already there stays as it is, so whoever comes first wins: unite starts with
    // the control cube's texts, if it has the category, and goes on with the members by ascending
    // number.
    for (std::uint16_t kind = 0; kind < qmds::TextKindCount; ++kind) {
        const auto one = static_cast<TextKind>(kind);
        if (const auto text = TextRecord::find(more, one); text && !all.has(one)) all.add(one, *text);
    }
    texts = all.bytes();
}

}  // namespace

// A category in the control cube and in the members, before it is made one.
struct UnitedCategories::Gathered {
    std::uint32_t id;
    Found own;
    std::vector<std::pair<std::uint16_t, KnownCategory>> parts;

    // Needs the control cube's category or at least one part; with neither there is no front to
    // take. gather and load test this before they get here.
    const KnownCategory& first() const { return own ? *own : parts.front().second; }
};

// The setting is read once, here; changing it later has no effect on this object. Without it, or
// below 2, lists are joined in plain order.
UnitedCategories::UnitedCategories(CubeConnection& cube, Members& members)
    : cube_(cube),
      members_(members),
      inOrder_(qmds::iniFile().number(qmds::DataServerSection, "UseTopologicalSort", 0) >= 2) {}

// A category that the cube doesn't have gives an empty result, not an error; other failures are
// passed on.
Result<UnitedCategories::Found> UnitedCategories::read(CubeConnection& cube, std::uint32_t id) const {
    auto record = TRY(ifPresent(cube.categories.get(id)));
    if (!record) return Found();
    KnownCategory found;
    found.record = *record;
    for (const Link link : {Link::Main, Link::Alternate}) {
        auto children = TRY(cube.links.children(*record, link));
        found.relatives[KnownCategory::listOf(Direction::Down, link)] = std::move(children);
        auto parents = TRY(cube.links.parents(*record, link));
        found.relatives[KnownCategory::listOf(Direction::Up, link)] = std::move(parents);
    }
    auto texts = TRY(ifPresent(cube.texts.all(id)));
    if (texts) found.texts = std::move(*texts);
    // The link flags tell whether there are rights to read, which saves the lookup for the rest.
    // The classes are translated at once into the numbers of the virtual cube, since uniteRights
    // compares the sets of different members with each other.
    const auto readClasses = [&](std::uint32_t flag, auto read, ClassSet& classes) -> Result<> {
        if (!(record->linkFlags & flag)) return {};
        auto its = TRY((cube.rights.*read)(id));
        classes = translated(its, cube, cube_);
        return {};
    };
    TRY(readClasses(LinkFlag::Secure, &Rights::denied, found.denied));
    TRY(readClasses(LinkFlag::Filtered, &Rights::filtered, found.filtered));
    return Found(std::move(found));
}

// Whether it is worth looking into a member.
Result<bool> UnitedCategories::mayHold(const Gathered& one, const Member& member) const {
    // What the control cube doesn't know may be in whichever member, so none can be ruled out. For
    // the periods it does know, only the member at or above them by its head is worth opening,
    // except for special ones, which may hold periods of the members.
    if (!one.own || members_.isShared(one.own->record.dimension)) return true;
    if (!members_.isTime(one.own->record.dimension)) return false;
    if (holdsOthers(one.own->record)) return true;
    return members_.control().links.isBelow(member.head, one.id);
}

// Looks a category up in a member, and puts what it finds in the terms of the virtual cube.
Result<> UnitedCategories::gather(Gathered& one, std::uint16_t number, CubeConnection& cube) const {
    const Member& member = members_[number];
    // A member knows its head under the id of its anchor, so that is what is looked up for it.
    auto found = TRY(read(cube, one.id == member.head ? member.anchor : one.id));
    if (!found && !one.own) return {};
    const std::uint32_t dimension = found ? found->record.dimension : one.own->record.dimension;
    // One id has to mean the same dimension everywhere, or lists of different dimensions would be
    // merged. The first one gathered, with the control cube before the members, sets the measure.
    if ((one.own || !one.parts.empty()) && one.first().record.dimension != dimension)
        return fail(Error::MemberDiffers, Location::VirtualCube, one.id,
                    member.source + " has category " + std::to_string(one.id) + " in another dimension.");
    bool counts = false;
    // Called even if nothing was found: a member with another root adds a part to the common root
    // although it doesn't have that id. Categories in dimensions that are neither shared nor time
    // are left to the control cube.
    if (members_.isShared(dimension))
        counts = fitShared(one, member, dimension, found);
    else if (found && members_.isTime(dimension))
        counts = TRY(fitPeriod(one, member, cube, *found));
    if (counts) one.parts.emplace_back(number, std::move(*found));
    return {};
}

// What a member has of a category in a dimension that all of them share. False: nothing.
bool UnitedCategories::fitShared(const Gathered& one, const Member& member, std::uint32_t dimension,
                                 Found& found) const {
    const std::size_t place = cube_.dimensions.indexOf(dimension);
    const std::uint32_t root = cube_.dimensions[place].root, its = member.roots[place];
    if (one.id == root && its != root) {  // a root that only members have hangs below the control cube's
        // The part is made from the control cube's root and stripped to a single child. With root
        // 100 and a member whose root is 150, 100 gets the child 150, and the branch below gives
        // 150 the parent 100, so that the link can be followed both ways. The texts are emptied
        // because the control cube's own count anyway.
        found = *one.own;
        for (auto& list : found->relatives) list.clear();
        found->relatives[Children] = {its};
        found->texts.clear();
    } else if (found && one.id == its && its != root) {
        found->relatives[Parents] = {root};
    }
    return found.has_value();
}

// The same for periods, of which each member has its own below its head.
Result<bool> UnitedCategories::fitPeriod(const Gathered& one, const Member& member, CubeConnection& cube,
                                         KnownCategory& found) const {
    if (one.own && holdsOthers(one.own->record) && isSpecial(found.record)) {
        // It may hold periods that the control cube doesn't know. Of the others that alone tells whether they lie here:
        // a member that was built earlier still has the current period of that time.
        std::vector<std::uint32_t> more;
        // Kept are the children below the anchor, without the anchor itself, which isBelow counts
        // as lying below itself, and without those that the control cube knows.
        for (const std::uint32_t held : found.relatives[Children]) {
            const auto isKnown = TRY(ifPresent(members_.control().categories.get(held)));
            auto below = TRY(cube.links.isBelow(member.anchor, held));
            if (below && held != member.anchor && !isKnown) more.push_back(held);
        }
        for (auto& list : found.relatives) list.clear();
        found.relatives[Children] = std::move(more);
        found.texts.clear();
        return true;
    }
    // Comes before the test for the anchor, because head and anchor may be the same id, and then
    // the category must not be dropped.
    if (one.id == member.head) {
        // What is above the head is the control cube's.
        for (const Link link : {Link::Main, Link::Alternate})
            found.relatives[KnownCategory::listOf(Direction::Up, link)].clear();
        found.texts.clear();
        return true;
    }
    // The anchor has already been taken in under the id of the head; a second time under its own
    // id would show it twice.
    if (one.id == member.anchor) return false;
    // Relatives that name the anchor must name the head instead. With anchor 300 and head 310, the
    // parent 300 of a month becomes 310.
    for (auto& list : found.relatives) std::ranges::replace(list, member.anchor, member.head);
    // The rest of the member's time dimension, outside its anchor, isn't part of the virtual cube.
    return cube.links.isBelowByAnyLink(member.anchor, one.id);
}

// The lists come in the order in which they count.
std::vector<std::uint32_t> UnitedCategories::uniteLists(
    const std::vector<const std::vector<std::uint32_t>*>& lists) const {
    std::vector<std::uint32_t> united;
    if (inOrder_ && lists.size() > 1) {
        OrderMerge merge;
        for (const auto* list : lists) merge.add(*list);
        for (const OrderMerge::Item& item : merge.take().items) united.push_back(item.id);
        return united;
    }
    if (lists.size() == 1) return *lists.front();
    // The first place at which an id appears is the one it keeps: {120, 110} and {110, 130} give
    // {120, 110, 130}.
    std::unordered_set<std::uint32_t> seen;
    for (const auto* list : lists)
        for (const std::uint32_t id : *list)
            if (seen.insert(id).second) united.push_back(id);
    return united;
}

// Members count from the last to the first, then the control cube, then what the definition file adds. Periods are
// the control cube's own, so there it comes first.
void UnitedCategories::uniteRelatives(const Gathered& all, KnownCategory& united) {
    CategoryRecord& record = united.record;
    const bool isTime = members_.isTime(record.dimension);
    for (const Direction direction : {Direction::Down, Direction::Up})
        for (const Link link : {Link::Main, Link::Alternate}) {
            const std::size_t list = KnownCategory::listOf(direction, link);
            // An added link counts from both ends: as a child for its parent and as a parent for
            // its child.
            std::vector<std::uint32_t> more;
            for (const Added& one : added_) {
                if (one.link != link) continue;
                if (direction == Direction::Down && one.parent == all.id) more.push_back(one.child);
                if (direction == Direction::Up && one.child == all.id) more.push_back(one.parent);
            }
            std::vector<const std::vector<std::uint32_t>*> lists;
            if (all.own && isTime) lists.push_back(&all.own->relatives[list]);
            // Going backwards gives the last member first only because unite has sorted the parts
            // by number.
            for (auto part = all.parts.rbegin(); part != all.parts.rend(); ++part)
                lists.push_back(&part->second.relatives[list]);
            if (all.own && !isTime) lists.push_back(&all.own->relatives[list]);
            if (!more.empty()) lists.push_back(&more);
            united.relatives[list] = uniteLists(lists);
            if (list != Parents || isTime) continue;
            // Becomes false as soon as a member lacks a main parent that the united category has:
            // with two united parents, none of them added, a member with one gives 1 >= 2. Nothing
            // here sets it back to true.
            for (const auto& [number, part] : all.parts)
                membersAgree_ &= part.relatives[list].size() + more.size() >= united.relatives[list].size();
        }
    // The record has 16 bits for a count, so 70000 children are given as 65535; the list in
    // relatives stays complete.
    const auto count = [&](Direction direction, Link link) {
        return static_cast<std::uint16_t>(
            std::min(united.relatives[KnownCategory::listOf(direction, link)].size(), LongestCount));
    };
    record.children = count(Direction::Down, Link::Main);
    record.alternateChildren = count(Direction::Down, Link::Alternate);
    record.parents = count(Direction::Up, Link::Main);
    record.alternateParents = count(Direction::Up, Link::Alternate);
    // These came with the record of a single cube and don't lead to the united lists, which are in
    // relatives.
    record.firstChild = record.firstAlternateChild = record.firstParent = record.firstAlternateParent = 0;
}

// One member that shows a category is enough, unless the control cube hides it. Cells deny the figures of those
// that don't.
void UnitedCategories::uniteRights(const Gathered& all, KnownCategory& united) const {
    ClassSet denied = all.own ? all.own->denied : ClassSet(), filtered = all.own ? all.own->filtered : ClassSet();
    for (const ClassEntry& one : cube_.classes) {
        const auto inAll = [&](ClassSet KnownCategory::*set) {
            // all_of is true for an empty list, so without the first test a category that only the
            // control cube has would be denied to each class.
            return !all.parts.empty() && std::ranges::all_of(all.parts, [&](const auto& part) {
                return (part.second.*set).contains(one.number);
            });
        };
        if (inAll(&KnownCategory::denied)) denied.set(one.number, true);
        if (inAll(&KnownCategory::filtered)) filtered.set(one.number, true);
    }
    // Keeps who is denied in which member, even if the category as a whole stays visible. A class
    // denied in member 0 but not in member 1 is found here and not in united.denied; closedIn
    // reads it.
    for (const auto& [number, part] : all.parts)
        if (!part.denied.empty()) united.deniedIn.emplace_back(number, part.denied);
    CategoryRecord& record = united.record;
    // The record brought the flags of one cube, so both are worked out again from the united sets.
    record.linkFlags &= ~std::uint32_t{LinkFlag::Secure | LinkFlag::Filtered};
    if (!denied.empty()) record.linkFlags |= LinkFlag::Secure;
    if (!filtered.empty()) record.linkFlags |= LinkFlag::Filtered;
    united.denied = std::move(denied);
    united.filtered = std::move(filtered);
}

KnownCategory UnitedCategories::unite(Gathered&& all) {
    // The parts arrive in the order in which the members are used, which depends on what was asked
    // before. Sorted, they give the same result each time.
    std::ranges::sort(all.parts, {}, [](const auto& part) { return part.first; });
    KnownCategory united = all.first();
    CategoryRecord& record = united.record;
    united.isOwn = all.own.has_value();
    // The head of a member was read under the id of its anchor, so the copied record may have the
    // wrong one.
    record.id = all.id;

    uniteRelatives(all, united);
    for (const auto& [number, part] : all.parts)
        if (holdsOthers(record) && isSpecial(part.record)) record.linkFlags |= LinkFlag::Special;

    // Partitions are each member's own matter.
    record.flags &= ~std::uint32_t{qmds::FlagPartitionMask};
    record.partition = record.partitionLevel = 0;
    record.partitionList = 0;
    uniteRights(all, united);

    united.members.clear();
    for (const auto& [number, part] : all.parts) {
        addTexts(united.texts, part.texts);
        // Parts whose texts were emptied on the way add no flag either; it would promise a text
        // that isn't there.
        if (!part.texts.empty()) record.flags |= part.record.flags & TextFlags;
        united.members.push_back(number);
    }
    return united;
}

// Collects the period and everything above it by main links, for findPeriods to test against. With
// 0 the set stays empty, and no category has a current period.
Result<> UnitedCategories::setCurrentPeriod(std::uint32_t period) {
    withCurrentPeriod_.clear();
    std::vector<std::uint32_t> open;
    if (period != 0) open.push_back(period);
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        // What was seen before is passed over. This spares a second walk where two paths meet and
        // ends the walk if links form a circle.
        if (!withCurrentPeriod_.insert(id).second) continue;
        auto category = TRY(find(id));
        if (!category) continue;
        const auto& above = category->relatives[Parents];
        open.insert(open.end(), above.begin(), above.end());
    }
    currentPeriod_ = period;
    return {};
}

// Down to the first or last one that has none below it.
Result<std::uint32_t> UnitedCategories::findEnd(std::uint32_t period, bool last) {
    // The way so far. It stops the descent at a period that was already passed, and its last entry
    // is the result. The period must not be 0, or there would be no entry.
    std::vector<std::uint32_t> path;
    for (std::uint32_t next = period; next != 0 && std::ranges::find(path, next) == path.end();) {
        path.push_back(next);
        // Loads all the children together, so that the lookups below find them known and need not
        // open members one by one.
        auto below = TRY(relatives(next, Direction::Down, Link::Main));
        if (last) std::ranges::reverse(below);
        next = 0;
        for (std::size_t i = 0; i < below.size() && next == 0; ++i) {
            auto one = TRY(find(below[i]));
            // Calculated periods are stepped over. From 300 with the children 310 and 320, the
            // first end is looked for below 310 and the last below 320; a period with none but
            // calculated children is its own end.
            if (one && !(one->record.flags & qmds::FlagCalculated)) next = below[i];
        }
    }
    return path.back();
}

Result<> UnitedCategories::findPeriods(CategoryRecord& record) {
    if (!members_.isTime(record.dimension) || (record.flags & qmds::FlagCalculated)) return {};
    auto first = TRY(findEnd(record.id, false));
    auto last = TRY(findEnd(record.id, true));
    record.firstPeriodOrClass = first;
    record.lastPeriod = last;
    // The current period is given only to itself and to what lies above it; the others get 0.
    record.currentPeriod = withCurrentPeriod_.contains(record.id) ? currentPeriod_ : 0;
    return {};
}

Result<> UnitedCategories::load(std::span<const std::uint32_t> ids) {
    // This invalidates the pointers that find has returned, so none may be used after a call that
    // can load.
    if (known_.size() > MostKnown) known_.clear();
    std::vector<Gathered> all;
    for (const std::uint32_t id : ids) {
        if (known_.contains(id)) continue;
        auto own = TRY(read(members_.control(), id));
        all.push_back({id, std::move(own), {}});
    }
    // Asks a member for everything at once, so it is opened no more than once in a call, however
    // many ids there are. That counts when few members may be open. If one fails, nothing of this
    // call is kept, as known_ is filled at the end.
    for (const std::size_t number : members_.inOrderOfUse()) {
        std::vector<Gathered*> asked;
        for (Gathered& one : all) {
            auto may = TRY(mayHold(one, members_[number]));
            if (may) asked.push_back(&one);
        }
        if (asked.empty()) continue;
        auto cube = TRY(members_.open(number));
        for (Gathered* one : asked) TRY(gather(*one, static_cast<std::uint16_t>(number), *cube));
    }
    for (Gathered& one : all) {
        const std::uint32_t id = one.id;
        if (one.own || !one.parts.empty())
            known_.insert_or_assign(id, unite(std::move(one)));
        else
            known_.insert_or_assign(id, std::nullopt);
    }
    return {};
}

// Gives null for an id that neither the control cube nor a member has. The pointer leads into
// known_ and is good until that is cleared.
Result<const KnownCategory*> UnitedCategories::find(std::uint32_t id) {
    auto known = known_.find(id);
    if (known == known_.end()) {
        TRY(load({&id, 1}));
        known = known_.find(id);
    }
    return known->second ? &*known->second : nullptr;
}

Result<std::vector<std::uint32_t>> UnitedCategories::relatives(std::uint32_t id, Direction direction, Link link) {
    auto category = TRY(find(id));
    if (!category) return fail(Error::NotFound, Location::Category, id);
    // A copy, because load may clear known_ and with it the category that the list belongs to.
    std::vector<std::uint32_t> ids = category->relatives[KnownCategory::listOf(direction, link)];
    TRY(load(ids));
    return ids;
}

Result<std::uint32_t> UnitedCategories::find(std::uint32_t dimension, std::string_view code) {
    auto own = members_.control().categories.find(dimension, code);
    // Members are asked only if the control cube doesn't have the code; other errors are returned
    // as they are. Measures are looked up in the control cube alone.
    if (own || !own.error().notFound() || dimension == cube_.main.measureDimension) return own;
    for (const std::size_t number : members_.inOrderOfUse()) {
        auto cube = TRY(members_.open(number));
        auto found = TRY(ifPresent(cube->categories.find(dimension, code)));
        if (!found) continue;
        // A member may have the code for a category that isn't part of the virtual cube, such as a
        // period outside its anchor. The search then goes on in the next member.
        auto category = TRY(find(*found));
        if (category) return *found;
    }
    return own;
}

Result<> UnitedCategories::findAddedBelow(std::uint32_t category, std::vector<std::uint32_t>& found) const {
    for (const Added& one : added_) {
        if (one.link != Link::Main) continue;
        // The parent may be the category itself or lie below it. Children are appended to what the
        // caller has, and one added under two such parents appears twice.
        auto below = TRY(cube_.links.isBelow(category, one.parent));
        if (below) found.push_back(one.child);
    }
    return {};
}

std::vector<std::uint16_t> UnitedCategories::closedIn(const KnownCategory& category) const {
    const auto classes = classesInForce(cube_);
    // It takes all the classes in force to hide something: if one of two isn't denied, it shows.
    // Without classes nothing is hidden, which needs its own test since all_of is true for an
    // empty list.
    const auto hides = [&](const ClassSet& denied) {
        return !classes.empty() &&
               std::ranges::all_of(classes, [&](const ClassRecord& one) { return denied.contains(one.number); });
    };
    std::vector<std::uint16_t> closed;
    // A category that is hidden as a whole isn't listed for its members as well.
    for (const auto& [member, denied] : category.deniedIn)
        if (hides(denied) && !hides(category.denied)) closed.push_back(member);
    return closed;
}

void UnitedCategories::link(std::uint32_t parent, std::uint32_t child, Link link) {
    const auto same = [&](const Added& one) { return one.parent == parent && one.child == child && one.link == link; };
    // The same link given twice is kept once. What is already known was united without it and has
    // to be forgotten.
    if (std::ranges::none_of(added_, same)) added_.push_back({parent, child, link});
    forget();
}

}  // namespace local
