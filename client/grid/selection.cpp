/*
 * Keeps, for each axis, a bit per selected member, a list in the order of selecting, and the
 * selected blanks apart from both. Changes made by the user's side go through `tell`, so the host
 * hears of them before and after; most first return early if nothing would change. `dropMissing`
 * and `forget` work silently, which leaves the telling to their caller. Deselecting clears only
 * the bit, so whatever reads the order has to ask the bit as well.
 */
#include "client/grid/selection.h"

#include <algorithm>

#include "client/grid/grid.h"

namespace grid {

Selection::Selection(Grid& grid) : grid_(grid) {
    grid_.add(*this);
}
Selection::~Selection() {
    grid_.remove(*this);
}

// ---- One axis

void Selection::OfAxis::set(MemberId member, bool on) {
    // Member 0 stands for none. Returning when nothing changes keeps `count` equal to the number
    // of set bits, and means that only selecting can get as far as growing the bits.
    if (member == 0 || has(member) == on) return;
    if (member >= isSelected.size()) isSelected.resize(member + 1);
    if (on) {
        compact();  // else a member that was selected before would keep its old place
        order.push_back(member);
    }
    isSelected[member] = on;
    count += on ? 1 : -1;
}

// Each selected member is in `order` once, so equal sizes mean that no stale entry is left. With A
// and B selected and A deselected, `order` is still A, B while `count` is 1; selecting A again
// first drops the old A and gives B, A.
void Selection::OfAxis::compact() {
    if (static_cast<std::int64_t>(order.size()) == count) return;
    std::erase_if(order, [this](MemberId each) { return !isSelected[each]; });
}

// ---- Changes

template <class Change>
void Selection::tell(Change&& change) {
    grid_.host().tell(Hint::SelectionChanges);
    change();
    grid_.host().tell(Hint::SelectionChanged);
}

void Selection::clear() {
    // `isEmpty` counts members only, so blanks must be asked for separately.
    if (isEmpty() && std::ranges::all_of(axes_, [](const OfAxis& each) { return each.blanks.empty(); })) return;
    tell([this] { forget(); });
}

void Selection::forget() {
    for (OfAxis& each : axes_) each = {};
}

void Selection::clear(AxisId axis) {
    if (of(axis).count == 0 && of(axis).blanks.empty()) return;
    tell([&] { of(axis) = {}; });
}

void Selection::select(MemberRef member, bool on) {
    // For a blank, `has` searches the list of blanks, so the same one can't be added twice.
    if (member.member == 0 || has(member) == on) return;
    tell([&] {
        if (member.blank == 0)
            of(member.axis).set(member.member, on);
        else if (on)
            of(member.axis).blanks.push_back(member);
        else
            std::erase(of(member.axis).blanks, member);
    });
}

// Starts from nothing, so the order becomes that of the axis and selected blanks are dropped. A
// member met in several places counts once, since `set` ignores repeats.
void Selection::selectAll(AxisId id) {
    const Axis& axis = grid_.axis(id);
    tell([&] {
        of(id) = {};
        axis.forEachMember([&](const Axis::Home& home) { of(id).set(axis.member(home), true); });
        if (axis.gathered()) of(id).set(axis.otherMember(), true);
    });
}

// Axis and level come from `from`; `to` gives only a position. Where a position has fewer levels,
// its outermost heading is taken: level 2 becomes 1 where `outermost` is 1.
void Selection::range(Place from, Place to, bool on) {
    const Axis& axis = grid_.axis(from.axis);
    const auto [first, last] = std::minmax(from.position, to.position);
    tell([&] {
        for (Position position = first; position <= last; ++position)
            of(from.axis).set(axis.at(position, std::min(from.level, axis.outermost(position))), on);
    });
}

void Selection::dropMissing() {
    for (const AxisId id : allAxes) {
        OfAxis& selected = of(id);
        if (selected.count == 0 && selected.blanks.empty()) continue;
        const Axis& axis = grid_.axis(id);
        // As long as the selection's bits: members with higher numbers can't be selected.
        std::vector<bool> isThere(selected.isSelected.size());
        axis.forEachMember([&](const Axis::Home& home) {
            const MemberId member = axis.group(home).tree->member(home.node);
            if (member < isThere.size()) isThere[member] = true;
        });
        if (const MemberId other = axis.otherMember(); other < isThere.size()) isThere[other] = true;
        // Deselecting leaves `order` as it is, so it can be walked meanwhile.
        for (const MemberId member : selected.order)
            if (!isThere[member]) selected.set(member, false);
        // Blanks of a member are numbered from 1, so number 3 goes once its member has only two.
        std::erase_if(selected.blanks, [&](const MemberRef& each) {
            return !axis.home(each.member) || each.blank > static_cast<int>(axis.blanks(each.member).size());
        });
    }
}

// ---- Questions

bool Selection::has(MemberRef member) const {
    const OfAxis& selected = of(member.axis);
    if (member.blank != 0) return std::ranges::find(selected.blanks, member) != selected.blanks.end();
    return selected.has(member.member);
}

bool Selection::has(Place place) const {
    return of(place.axis).count > 0 && of(place.axis).has(grid_.axis(place.axis).at(place.position, place.level));
}

std::int64_t Selection::count(AxisId axis) const {
    return of(axis).count;
}
std::int64_t Selection::count() const {
    return axes_[0].count + axes_[1].count + axes_[2].count;
}
std::int64_t Selection::blanks(AxisId axis) const {
    return static_cast<std::int64_t>(of(axis).blanks.size());
}

std::vector<MemberRef> Selection::members(AxisId axis) const {
    const OfAxis& selected = of(axis);
    std::vector<MemberRef> members;
    members.reserve(static_cast<std::size_t>(selected.count) + selected.blanks.size());
    for (const MemberId member : selected.order)
        if (selected.has(member)) members.push_back({axis, member});
    members.insert(members.end(), selected.blanks.begin(), selected.blanks.end());
    return members;
}

std::vector<MemberRef> Selection::members() const {
    std::vector<MemberRef> all;
    for (const AxisId axis : allAxes) {
        const std::vector<MemberRef> some = members(axis);
        all.insert(all.end(), some.begin(), some.end());
    }
    return all;
}

}  // namespace grid
