/*
 * Keeps the results of saved queries on the axes of a Reporter report: it inserts them, fills them
 * again, breaks them up and removes them, along with the calculations over them. The records are
 * in state_.sets, while the members on the axis carry just the set's number; placesOf() finds from
 * that number where a set stands. Changes to an axis are made on a copy of its content, which
 * state_.replace() then takes or turns down as too large. New members go in before the
 * calculations are remade, because the formulas are built from the members that stand there.
 */
#include "client/grid/categorysets.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "client/grid/editor.h"
#include "client/grid/gridstate.h"
#include "client/grid/setplaces.h"
#include "client/queries/queries.h"

namespace grid {

namespace {

using Node = MemberTree::Node;

// Those of several levels stand below each other.
Outline outlineOf(const cube::Found& found) {
    // Gives the members in preorder, with depths from 1. An id whose parent wasn't found, or that
    // is its own parent, becomes a top: ids 1, 2, 3 with parents 0, 1, 9 give 1 at depth 1, 2
    // below it at depth 2, and 3 at depth 1.
    Outline outline;
    const std::unordered_set<QmdsId> all(found.ids.begin(), found.ids.end());
    std::unordered_map<QmdsId, std::vector<QmdsId>> below;
    std::vector<QmdsId> tops;
    for (std::size_t i = 0; i < found.ids.size(); ++i) {
        // The list of parents may be shorter than that of the ids; those without an entry count as
        // having parent 0.
        const QmdsId parent = i < found.parents.size() ? found.parents[i] : 0;
        (parent != found.ids[i] && all.contains(parent) ? below[parent] : tops).push_back(found.ids[i]);
    }
    // The lambda gets itself as an argument so that it can recurse. Siblings keep the order in
    // which the query found them.
    const auto add = [&](const auto& self, const std::vector<QmdsId>& ids, std::uint32_t depth) -> void {
        for (const QmdsId id : ids) {
            outline.push_back({id, 0, depth});
            if (const auto children = below.find(id); children != below.end()) self(self, children->second, depth + 1);
        }
    };
    add(add, tops, 1);
    return outline;
}

}  // namespace

// ---- Which there are

CategorySet* CategorySets::byNumber(int number) {
    const auto found = std::ranges::find(state_.sets, number, &CategorySet::number);
    // Number 0 is what members outside a set carry, so it never names one. The pointer leads into
    // state_.sets and may not outlive a change of that list.
    return number == 0 || found == state_.sets.end() ? nullptr : &*found;
}

const CategorySet* CategorySets::at(Place place) const {
    const Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    const int number = home ? axis.own(home).set : 0;
    const auto found = std::ranges::find(state_.sets, number, &CategorySet::number);
    return number == 0 || found == state_.sets.end() ? nullptr : &*found;
}

const CategorySet* CategorySets::current() const {
    // The first axis with a current position decides: if no set stands there, the answer is null
    // and the other axes aren't asked.
    for (const Place& place : state_.current)
        if (place.position != NoPosition) return at(place);
    return nullptr;
}

std::vector<const CategorySet*> CategorySets::of(int query) const {
    std::vector<const CategorySet*> sets;
    for (const CategorySet& each : state_.sets)
        if (each.query == query) sets.push_back(&each);
    return sets;
}

AxisId CategorySets::axisOf(const CategorySet& set) const {
    return placesOf(state_, set.number).axis;
}

std::vector<const CategorySet*> CategorySets::on(AxisId axis) const {
    std::vector<const CategorySet*> sets;
    for (const CategorySet& each : state_.sets)
        if (axisOf(each) == axis) sets.push_back(&each);
    return sets;
}

// Nodes without a category are left out: the calculations, and the empty line that keeps the place
// of a set without members. An empty result therefore means that the set has no real members now.
std::vector<MemberId> CategorySets::membersOf(const CategorySet& set) const {
    std::vector<MemberId> members;
    const SetPlaces places = placesOf(state_, set.number);
    for (const auto& [first, end] : places.stretches)
        for (Node node = first; node < end; ++node)
            if (const MemberTree& tree = treeOf(state_, places); tree.category(node) != 0)
                members.push_back(tree.member(node));
    return members;
}

// An empty order means that there is nothing of the user's to keep. A set with categories in
// several stretches always has an order; one with a single filled stretch is compared with what
// the query found. If that was 1, 2, 3 and the axis shows 1, 3, 2, the order is returned; if it
// shows 1, 2, 3, the result is empty.
SetOrder CategorySets::orderOf(const CategorySet& set) const {
    const SetPlaces places = placesOf(state_, set.number);
    if (!places) return {};
    SetOrder order = grid::orderOf(state_, places);
    const auto filled = std::ranges::count_if(order, [](const auto& categories) { return !categories.empty(); });
    if (filled != 1) return filled == 0 ? SetOrder() : order;
    const SortSettings& sort = state_.axis(places.axis).content().sort;
    // What a repeating sort arranged doesn't count as the user's order.
    if (sort.by != SortBy::Nothing && sort.repeats) return {};
    const auto* query =
        state_.queries == nullptr ? nullptr : state_.queries->find(static_cast<queries::Key>(set.query));
    // There is nothing to compare with, so the axis decides: without a sort the order is taken as
    // the query's, with one it is kept.
    if (query == nullptr || !query->found) return sort.by == SortBy::Nothing ? SetOrder() : order;
    std::vector<QmdsId> found;
    for (const MemberTree::Entry& entry : outlineOf(*query->found)) found.push_back(entry.category);
    std::vector<QmdsId> shown;
    for (const auto& categories : order) shown.insert(shown.end(), categories.begin(), categories.end());
    return shown == found ? SetOrder() : order;
}

std::vector<const CategorySet*> CategorySets::selected(const Selection& selection) const {
    std::vector<const CategorySet*> sets;
    for (const CategorySet& each : state_.sets) {
        const AxisId axis = axisOf(each);
        const std::vector<MemberId> members = membersOf(each);
        // The test for emptiness is needed because all_of() is true for no members, and a set
        // without any would count as selected.
        if (!members.empty() && std::ranges::all_of(members, [&](MemberId id) {
                return selection.has(MemberRef{axis, id});
            }))
            sets.push_back(&each);
    }
    return sets;
}

std::vector<const CategorySet*> CategorySets::withSelectedCalculations(const Selection& selection) const {
    std::vector<const CategorySet*> sets;
    for (const CategorySet& each : state_.sets) {
        const AxisId axis = axisOf(each);
        // One selected calculation is enough, unlike in selected(), which wants each member.
        if (std::ranges::any_of(each.calculations, [&](const auto& calculation) {
                return selection.has(MemberRef{axis, calculation.member});
            }))
            sets.push_back(&each);
    }
    return sets;
}

// ---- Placing

std::optional<Outline> CategorySets::find(const CategorySet& set, bool runAgain) {
    // No value means that the query is unknown or not complete; an empty outline means that it ran
    // and found nothing. Callers treat the two differently. The query runs if asked to or if it
    // has no result yet, and a cube error thrown by that passes through.
    const auto key = static_cast<queries::Key>(set.query);
    const queries::SavedQuery* query = state_.queries == nullptr ? nullptr : state_.queries->find(key);
    if (query == nullptr || !state_.queries->isComplete(key)) return {};
    if (runAgain || !query->found) state_.queries->run(key);
    return outlineOf(*query->found);
}

Outcome CategorySets::insert(Place place, int query, Insert how) {
    if (state_.mode != Mode::Reporter) return Outcome::Refused;
    CategorySet set;
    set.query = query;
    // One above the highest number in use: with sets 1 and 4 the new one is 5.
    for (const CategorySet& each : state_.sets) set.number = std::max(set.number, each.number);
    ++set.number;
    std::optional<Outline> members = find(set, false);
    if (!members) return Outcome::NoTarget;
    const bool isSearch =
        std::holds_alternative<queries::FindQuery>(state_.queries->find(static_cast<queries::Key>(query))->definition);
    // A search that finds nothing is refused, while other queries may stand empty, with one line
    // that holds their place. As plain categories they would have no set to fill that line later,
    // so that is refused too.
    if (members->empty() && isSearch) return Outcome::Refused;
    // Over copies of another member they are plain categories, since a set has nothing but its own below it.
    const bool isPlain = how == Insert::OutsideHere;
    if (members->empty() && isPlain) return Outcome::Refused;
    if (members->empty()) members->push_back({});  // it keeps its place
    Member own;
    own.set = isPlain ? 0 : set.number;
    MemberId last = 0;
    // The first member is made from `own` and each later one like the one before it.
    for (MemberTree::Entry& entry : *members)
        last = entry.member = last == 0 ? state_.members.add(own) : state_.members.addLike(last);
    const Outcome outcome = Editor(state_).insertMembers(place, *members, how);
    // The set is recorded only once its members stand on the axis, so a failed insertion leaves no
    // record behind.
    if (outcome == Outcome::Done && !isPlain) state_.sets.push_back(std::move(set));
    return outcome;
}

// A category that has left the cube may have come back under another code, with its name.
MemberId CategorySets::keptByName(const CategorySet& set, QmdsId category) const {
    for (const CategorySet::Kept& each : set.kept) {
        // Kept categories that the cube still knows are matched by their id in replaceMembers();
        // here only the others are compared, by label and dimension. Category 0, the empty line,
        // matches nothing.
        if (category == 0 || state_.pool.id(each.category) != 0) continue;
        const auto name = state_.pool.find(each.category);
        const cube::Category found = state_.cube.category(category);
        if (found.label() == name.code && found.dimension().code() == state_.pool.name(name.dimension))
            return each.member;
    }
    return 0;
}

// Members that were there keep their numbers, and so all that they have of their own.
Outcome CategorySets::replaceMembers(CategorySet& set, Outline members, const SetOrder& order) {
    const SetPlaces places = placesOf(state_, set.number);
    if (!places) return Outcome::NoMember;
    AxisContent content = state_.axis(places.axis).content();
    Group& group = content.blocks[places.block][places.group];
    // From category to the member that had it. emplace() keeps the first entry, so a member that
    // stands on the axis wins over a kept one of the same category.
    std::unordered_map<QmdsId, MemberId> known;
    for (const auto& [first, end] : places.stretches)
        for (Node node = first; node < end; ++node)
            if (group.tree->category(node) != 0) known.emplace(group.tree->category(node), group.tree->member(node));
    for (const CategorySet::Kept& each : set.kept)
        if (const QmdsId category = state_.pool.id(each.category); category != 0) known.emplace(category, each.member);
    Member own = set.common;
    own.set = set.number;
    // One that still finds nothing keeps what its place has of its own, as steps back tell it.
    Member bare;
    bare.set = set.number;
    const Node here = places.stretches.front().first;
    const bool hasOwn = places.stretches.size() == 1 && !(state_.members[group.tree->member(here)] == bare);
    // The query still finds nothing and the one line there has settings of its own, so the line
    // stays and only the calculations are looked at.
    if (members.empty() && group.tree->category(here) == 0 && hasOwn) return remakeCalculations(set);
    if (members.empty()) members.push_back({});
    // New members start from the set's common settings, and later ones are like the new one
    // before. If 5 and 8 stood there and the query now gives 5, 9, 8, then 5 and 8 keep their
    // members and 9 gets a new one.
    MemberId last = 0;
    for (MemberTree::Entry& entry : members) {
        const auto before = known.find(entry.category);
        const MemberId namesake = before == known.end() ? keptByName(set, entry.category) : 0;
        if (before != known.end())
            entry.member = before->second;
        else if (namesake != 0)
            entry.member = namesake;
        else
            last = entry.member = last == 0 ? state_.members.add(own) : state_.members.addLike(last);
    }
    // Cleared only after the loop, since keptByName() reads it there. From now on the members on
    // the axis hold these settings.
    set.kept.clear();
    Outline outline = group.tree->outline();
    replaceSet(outline, places, members, order);
    setOutline(group, std::move(outline));
    if (!state_.replace(places.axis, std::move(content))) return Outcome::TooLarge;
    // After replace(), because this reads the axis anew and has to see the new members.
    return remakeCalculations(set);
}

// ---- Calculations over all members

Outcome CategorySets::addCalculation(const CategorySet& given, const CalculationRequest& request) {
    // The record is looked up by number because the given one is const.
    CategorySet* set = byNumber(given.number);
    if (set == nullptr) return Outcome::NoTarget;
    Member own;
    own.set = set->number;
    own.label = request.label;
    set->calculations.push_back({request, state_.members.add(own)});
    // The members aren't stored: remakeCalculations() fills them in from the set each time.
    set->calculations.back().request.members.clear();
    const Outcome made = remakeCalculations(*set);
    const MemberId member = set->calculations.back().member;
    const PoolNumber expression = state_.members[member].expression;
    // An expression of 0 means that the request couldn't be met; the record is then dropped again.
    // The format has to wait until here because it depends on the expression.
    if (made == Outcome::Done && expression != 0) {
        if (state_.formats != nullptr)
            state_.members.edit(member, [&](Member& each) {
                each.format = state_.formats->newFormat(MemberKind::Calculated, {}, expression);
            });
        return made;
    }
    set->calculations.pop_back();
    return made == Outcome::Done ? Outcome::Refused : made;
}

void CategorySets::sortAsFound(const CategorySet& set, Outline& members) {
    std::unordered_map<QmdsId, std::size_t> ranks;
    if (const std::optional<Outline> found = find(set, false))
        for (const MemberTree::Entry& each : *found) ranks.emplace(each.category, ranks.size());
    // Members that the query didn't find go behind the others, and the stable sort keeps their
    // order. With 7, 5, 9 found, the members 9, 4, 5 become 5, 9, 4. If the query can't be used,
    // ranks is empty and nothing moves.
    std::ranges::stable_sort(members, {}, [&](const MemberTree::Entry& each) {
        const auto rank = ranks.find(each.category);
        return rank == ranks.end() ? ranks.size() : rank->second;
    });
}

// Each one keeps its number and what it has of its own; only its formula is new.
Outcome CategorySets::remakeCalculations(CategorySet& set) {
    if (set.calculations.empty()) return Outcome::Done;
    const SetPlaces places = placesOf(state_, set.number);
    if (!places) return Outcome::NoMember;
    AxisContent content = state_.axis(places.axis).content();
    Group& group = content.blocks[places.block][places.group];
    Outline outline = group.tree->outline(), calculations;
    const auto isOld = [&](const MemberTree::Entry& entry) {
        return std::ranges::any_of(set.calculations, [&](const auto& each) { return each.member == entry.member; });
    };
    // The formulas are made over the top members alone; what stands below them is jumped over with
    // subtreeEnd(). `last` becomes the place behind the last of these subtrees that is no old
    // calculation, which is where the calculations go.
    std::vector<MemberTree::Entry> tops;
    std::size_t last = places.stretches.front().first;
    for (const auto& [first, end] : places.stretches)
        for (std::size_t place = first; place < end; place = subtreeEnd(outline, place)) {
            if (isOld(outline[place])) continue;
            if (outline[place].category != 0) tops.push_back(outline[place]);
            last = subtreeEnd(outline, place);
        }
    // `last` was counted with the old calculations still in the outline, so those ahead of it are
    // subtracted before they are erased. In calc, a, b, x with the set on the first three, last is
    // 3 and becomes 2; after erasing, the new entry goes between b and x.
    last -= static_cast<std::size_t>(std::count_if(outline.begin(), outline.begin() + last, isOld));
    std::erase_if(outline, isOld);
    // In the order of the query, whatever the user made of it: so a formula reads the same after each run.
    if (places.stretches.size() > 1 || !orderOf(set).empty()) sortAsFound(set, tops);
    std::vector<MemberRef> members;
    for (const MemberTree::Entry& each : tops) members.push_back({places.axis, each.member});
    for (CategorySet::Calculation& each : set.calculations) {
        CalculationRequest request = each.request;
        request.members = members;
        const std::vector<NewCalculation> made =
            members.empty() ? std::vector<NewCalculation>() : state_.calculations->make(request);
        // The calculation is then missing from the axis but remains in the set's list, so a later
        // run can place it.
        if (made.empty()) continue;  // until the set has members again
        state_.members.edit(each.member, [&](Member& own) {
            own.expression = made.front().expression;
            own.name = made.front().label;
        });
        calculations.push_back({0, each.member, 1});
    }
    // The entries have depth 1 within the set; places.depth tells insertEntries() where the set
    // itself stands.
    insertEntries(outline, std::min(last, outline.size()), places.depth, calculations);
    setOutline(group, std::move(outline));
    return state_.replace(places.axis, std::move(content)) ? Outcome::Done : Outcome::TooLarge;
}

// ---- Running again, breaking, removing

// Each change may move the others, so they are found anew by their numbers.
template <class Change>
Outcome CategorySets::changeAll(int query, Change change) {
    // Numbers are gathered first because a change may erase records, which would leave the
    // pointers from of() dangling. A change may drop its own set but not another of the same
    // query, since the lookup below expects to find it. The first failure ends the loop, and sets
    // changed before it stay changed.
    std::vector<int> numbers;
    for (const CategorySet* each : of(query)) numbers.push_back(each->number);
    for (const int number : numbers)
        if (const Outcome outcome = change(*byNumber(number)); outcome != Outcome::Done) return outcome;
    return numbers.empty() ? Outcome::NoTarget : Outcome::Done;
}

Outcome CategorySets::rerun(int query) {
    bool isFirst = true;
    std::map<int, SetOrder> orders;  // as they were against what the query found before
    // Taken before the query runs, since orderOf() compares the axis with the result that the run
    // replaces.
    for (const CategorySet* each : of(query)) orders[each->number] = orderOf(*each);
    return changeAll(query, [&](CategorySet& set) {
        // Only the first set runs the query again; the others take the result of that run.
        std::optional<Outline> members = find(set, std::exchange(isFirst, false));
        return members ? replaceMembers(set, std::move(*members), orders[set.number]) : Outcome::NoTarget;
    });
}

Outcome CategorySets::breakUp(const CategorySet& set) {
    if (membersOf(set).empty()) return remove(set);  // nothing would be left of it but an empty line
    // A copy, because mayChange() erases the record that `set` may refer to.
    const int number = set.number;
    return mayChange({&number, 1}) ? Outcome::Done : Outcome::Refused;
}

Outcome CategorySets::breakUp(int query) {
    return changeAll(query, [this](const CategorySet& set) { return breakUp(set); });
}

Outcome CategorySets::remove(const CategorySet& set) {
    const SetPlaces places = placesOf(state_, set.number);
    if (!places) return Outcome::NoMember;
    AxisContent content = state_.axis(places.axis).content();
    Group& group = content.blocks[places.block][places.group];
    Outline outline = group.tree->outline();
    // With no members and no order to put there, this just takes the set out.
    replaceSet(outline, places, {}, {});
    setOutline(group, std::move(outline));
    dropEmptyGroups(content);
    // The number is captured by value, since `set` may itself be one of the elements that
    // erase_if() moves or destroys.
    std::erase_if(state_.sets, [number = set.number](const CategorySet& each) { return each.number == number; });
    return state_.replace(places.axis, std::move(content)) ? Outcome::Done : Outcome::TooLarge;
}

Outcome CategorySets::remove(int query) {
    return changeAll(query, [this](const CategorySet& set) { return remove(set); });
}

// Breaks the sets if the host agrees to each of them. The questions come before the changes, so
// one refusal leaves them all whole. Numbers without a record aren't asked about.
bool CategorySets::mayChange(std::span<const int> sets) {
    for (const int number : sets)
        if (const CategorySet* set = byNumber(number); set != nullptr && !state_.host.mayBreak(*set)) return false;
    std::vector<MemberId> members;
    for (const Axis& axis : state_.axes)
        axis.forEachMember([&](const Axis::Home& home) {
            const int set = axis.own(home).set;
            // The calculations carry the set's number too, so they also become members of their
            // own.
            if (set != 0 && std::ranges::find(sets, set) != sets.end()) members.push_back(axis.member(home));
        });
    if (!members.empty()) state_.about(Effect::Looks);
    state_.members.edit(members, [](Member& own) { own.set = 0; });
    std::erase_if(state_.sets,
                  [&](const CategorySet& each) { return std::ranges::find(sets, each.number) != sets.end(); });
    return true;
}

void CategorySets::forgetGone() {
    // A set lives as long as a member on an axis carries its number; the empty line is enough for
    // that.
    std::erase_if(state_.sets, [this](const CategorySet& set) { return !placesOf(state_, set.number); });
}

// Undo texts have the members themselves. Their calculations stand there in the order of the list.
bool CategorySets::linkCalculations(CategorySet& set) {
    const SetPlaces places = placesOf(state_, set.number);
    auto next = set.calculations.begin();
    bool anyMember = false;
    for (const auto& [first, end] : places.stretches)
        for (Node node = first; node < end; ++node) {
            const MemberTree& tree = treeOf(state_, places);
            anyMember = anyMember || tree.category(node) != 0;
            // The first member with an expression goes to the first calculation, the second to the
            // second; the check against the end covers more such members than records.
            if (state_.members[tree.member(node)].expression != 0 && next != set.calculations.end())
                next++->member = tree.member(node);
        }
    // False tells fillPlaces() that the set has no real members yet and its query is needed.
    return anyMember;
}

std::vector<int> CategorySets::fillPlaces() {
    std::vector<int> failed;
    for (std::size_t i = 0; i < state_.sets.size(); ++i) {
        CategorySet& set = state_.sets[i];
        if (linkCalculations(set)) continue;
        // extract() takes the stored order out of the map, so it is used for this one filling.
        const auto stored = state_.setOrders.extract(set.number);
        const SetOrder order = stored ? stored.mapped() : SetOrder();
        try {
            std::optional<Outline> members = find(set, false);
            if (members && replaceMembers(set, std::move(*members), order) == Outcome::Done) continue;
        } catch (const cube::CubeError& error) {
            // Cancelling ends the whole filling. Other cube errors count against this set alone,
            // and the loop goes on with the next.
            if (error.cause == cube::Cause::Cancelled) throw;
        }
        if (order.size() > 1) replaceMembers(set, {}, {});  // it keeps one place
        // The query's key, not the set's number, so a query with two failing sets is listed twice.
        failed.push_back(set.query);
    }
    return failed;
}

}  // namespace grid
