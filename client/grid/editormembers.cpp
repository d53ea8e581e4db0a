// What members have of their own, and which of them are shown.
#include <algorithm>
#include <iterator>
#include <utility>

#include "client/grid/editor.h"
#include "client/grid/explorerfill.h"
#include "client/grid/gridstate.h"

namespace grid {

namespace {

// The common end of changes to members: an empty list gives NoMember and announces nothing,
// otherwise the effects are announced before the members change.
template <class Change>
Outcome edit(GridState& state, const std::vector<MemberId>& members, Effects effects, Change&& change) {
    if (members.empty()) return Outcome::NoMember;
    state.about(effects);
    state.members.edit(members, change);
    return Outcome::Done;
}

}  // namespace

// Turns references into ids for edit above. References without a member and those to what 80/20
// gathered are left out, so a selection of nothing else gives NoMember.
template <class Change>
Outcome Editor::editMembers(Members members, Effects effects, Change&& change) {
    std::vector<MemberId> ids;
    ids.reserve(members.size());
    for (const MemberRef& each : members)
        if (each.member != 0 && state_.axis(each.axis).kind(each.member) != MemberKind::Other)
            ids.push_back(each.member);
    return edit(state_, ids, effects, change);
}

// What 80/20 gathered is no lasting member, so its axis keeps what it has.
template <class Change>
Outcome Editor::editOther(Members members, Change&& change) {
    Outcome outcome = Outcome::NoMember;
    for (const MemberRef& each : members) {
        if (state_.axis(each.axis).kind(each.member) != MemberKind::Other) continue;
        // Read anew for each member, so a later change builds on what an earlier one stored for
        // the same axis. The outcome is that of the last one, or NoMember if nothing gathered was
        // among the members.
        OtherSettings settings = state_.axis(each.axis).content().other;
        change(settings);
        outcome = setOther(each.axis, settings);
    }
    return outcome;
}

// ---- Hiding

Outcome Editor::hide(Members members) {
    std::vector<MemberRef> whole;  // a blank names the member before it, which stays
    std::ranges::copy_if(members, std::back_inserter(whole), [](const MemberRef& each) { return each.blank == 0; });
    // A selection can hold both kinds, and each of the two calls passes over what belongs to the
    // other. It is enough if one of them found something.
    const Outcome other = editOther(whole, [](OtherSettings& settings) { settings.hidden = true; });
    const Outcome outcome = editMembers(whole, Effect::Hidden, [](Member& own) { own.hidden = true; });
    // Being hidden decides which members the lists of an axis hold, so they are renewed after the
    // flags are set.
    for (Axis& axis : state_.axes) axis.refreshLists();
    return other == Outcome::Done ? other : outcome;
}

// Clears the hidden flag throughout the axis, both for lasting members and for what 80/20
// gathered.
Outcome Editor::unhide(AxisId id) {
    Axis& axis = state_.axis(id);
    std::vector<MemberId> hidden;
    const auto take = [&](MemberId member) {
        if (member != 0 && state_.members[member].hidden) hidden.push_back(member);
    };
    for (const Block& block : axis.content().blocks)
        for (const Group& group : block) {
            for (MemberTree::Node node = 0; node < group.tree->size(); ++node) take(group.tree->member(node));
            // A hidden member may be missing from the present tree and only be remembered by its
            // group. Without this loop it would still be hidden when it comes back.
            if (group.remembered)
                for (const Remembered& each : *group.remembered) take(each.member);
        }
    OtherSettings other = axis.content().other;
    // Gives back the old flag while clearing it, so the settings are stored again only if there
    // was something to show.
    const bool wasHidden = std::exchange(other.hidden, false);
    if (wasHidden) setOther(id, other);
    // With no lasting member to show, the outcome depends on whether the gathered one was hidden.
    if (hidden.empty()) return wasHidden ? Outcome::Done : Outcome::NoMember;
    state_.about(Effect::Hidden);
    state_.members.edit(hidden, [](Member& own) { own.hidden = false; });
    axis.refreshLists();
    return Outcome::Done;
}

Outcome Editor::showSummary(AxisId id, bool on) {
    // The axis id serves as the index, so the order has to be rows, columns, layers, as the ids
    // count.
    constexpr std::uint8_t bits[] = {Settings::OnRows, Settings::OnColumns, Settings::OnLayers};
    const std::uint8_t bit = bits[static_cast<std::size_t>(id)];
    if (state_.mode != Mode::Explorer) return Outcome::Refused;
    if (((state_.settings.showSummary & bit) != 0) == on) return Outcome::Done;
    state_.about(membersOf(id));
    // Flipping is enough, since the line that returns Done has ruled out that the bit already is
    // as asked. It comes before the filling, which works from the state.
    state_.settings.showSummary ^= bit;
    AxisContent content = state_.axis(id).content();
    for (Block& block : content.blocks)
        for (Group& group : block) fill(group, state_, id);
    return put(id, std::move(content));
}

Outcome Editor::showSummary(AxisId id, int level, bool on) {
    const Axis& axis = state_.axis(id);
    const Axis::Home home = axis.home(0, level, List::Actual);
    if (state_.mode != Mode::Explorer) return Outcome::Refused;
    if (!home) return Outcome::NoGroup;
    AxisContent content = axis.content();
    Group& group = content.blocks[home.block][home.group];
    // Levels are counted over the whole axis, but stored by group from its innermost one. If the
    // group begins at level 2, level 3 of the axis is its levels[1].
    group.levels[level - axis.innermostLevel(home.block, home.group)].summaryHidden = !on;
    fill(group, state_, id);
    return put(id, std::move(content));
}

// ---- Labels, looks and sizes

Outcome Editor::rename(MemberRef member, std::string_view label) {
    // An empty label would mean having none of one's own; resetLabel is the way to that.
    if (label.empty()) return Outcome::Refused;
    return editMembers({&member, 1}, Effects(Effect::Looks) | Effect::Order, [&](Member& own) { own.label = label; });
}

Outcome Editor::resetLabel(MemberRef member) {
    return editMembers({&member, 1}, Effects(Effect::Looks) | Effect::Order, [](Member& own) { own.label.clear(); });
}

// Blanks are formatted one by one, as each names a place within its member, while whole members
// are collected and changed in one go.
Outcome Editor::setFormat(Members members, FormatId format) {
    std::vector<MemberId> whole;
    whole.reserve(members.size());
    for (const MemberRef& each : members) {
        if (each.blank == 0) {
            if (each.member != 0) whole.push_back(each.member);
            continue;
        }
        editMembers({&each, 1}, Effect::Looks, [&](Member& own) {
            // Blanks count from 1, so blank 2 is blanks[1]. A number beyond those the member has
            // is passed over.
            if (each.blank <= static_cast<int>(own.blanks.size())) own.blanks[each.blank - 1].format = format;
        });
    }
    if (whole.empty()) return members.empty() ? Outcome::NoMember : Outcome::Done;
    // Goes to edit directly and not through editMembers, so the members are not sorted by kind
    // here.
    return edit(state_, whole, Effect::Looks, [&](Member& own) { own.format = format; });
}

Outcome Editor::setExtent(Members members, int extent) {
    if (members.empty()) return Outcome::NoMember;
    // The axis decides which size is meant: the column extent on columns, the row extent on rows
    // and layers. Gathered members keep theirs in the settings of the axis, hence the second call.
    for (const AxisId axis : allAxes) {
        std::vector<MemberRef> there;
        for (const MemberRef& each : members)
            if (each.axis == axis && each.blank == 0) there.push_back(each);
        editMembers(there, Effect::Looks,
                    [&](Member& own) { (axis == AxisId::Columns ? own.columnExtent : own.rowExtent) = extent; });
        editOther(there, [&](OtherSettings& settings) { settings.extent = extent; });
    }
    for (const MemberRef& each : members)
        if (each.blank > 0)
            editMembers({&each, 1}, Effect::Looks, [&](Member& own) {
                if (each.blank <= static_cast<int>(own.blanks.size())) own.blanks[each.blank - 1].extent = extent;
            });
    // Any selection that isn't empty gives Done, even if none of its members could take the size.
    return Outcome::Done;
}

// Precedence is kept only for calculations and ranks; other kinds, forecasts among them, are
// refused. It bears on the figures, so the effect is Values and not Looks.
Outcome Editor::setPrecedence(MemberRef member, bool raised) {
    const MemberKind kind = state_.axis(member.axis).kind(member.member);
    if (kind != MemberKind::Calculated && kind != MemberKind::Rank) return Outcome::Refused;
    return editMembers({&member, 1}, Effect::Values, [&](Member& own) { own.precedence = raised; });
}

Outcome Editor::setLevelExtent(Place place, int extent) {
    Axis& axis = state_.axis(place.axis);
    const Axis::Home home = axis.home(place.position, place.level);
    // The size belongs to a level of the group found here, so there has to be a member at this
    // place to lead to it.
    if (!home) return Outcome::NoGroup;
    state_.about(Effect::Looks);
    axis.setLevelExtent(home, place.level, extent);
    return Outcome::Done;
}

// The size is kept by the axis itself, so no member is edited and an empty axis takes it, too.
Outcome Editor::setHeadingExtent(AxisId axis, int extent) {
    state_.about(Effect::Looks);
    state_.axis(axis).setHeadingExtent(extent);
    return Outcome::Done;
}

Outcome Editor::setAxisExtent(AxisId axis, int extent) {
    state_.about(Effect::Looks);
    state_.axis(axis).setExtent(extent);
    return Outcome::Done;
}

// ---- Blanks

Outcome Editor::insertBlanks(Members members) {
    if (state_.mode != Mode::Reporter) return Outcome::Refused;
    // A new blank goes behind those the member has: with two there, it becomes number 3.
    return editMembers(members, Effect::Looks, [](Member& own) { own.blanks.emplace_back(); });
}

Outcome Editor::removeBlanks(Members members) {
    if (state_.mode != Mode::Reporter) return Outcome::Refused;
    // From the last one on, so that the numbers of the others stay right.
    std::vector<MemberRef> blanks;
    std::ranges::copy_if(members, std::back_inserter(blanks), [](const MemberRef& each) { return each.blank > 0; });
    // With blanks 1 and 3 of a member chosen, 3 goes first. Were 1 to go first, the old 3 would
    // become 2 and be missed.
    std::ranges::sort(blanks, std::greater());
    // If the selection names no single blank, its members lose all they have.
    if (blanks.empty()) return editMembers(members, Effect::Looks, [](Member& own) { own.blanks.clear(); });
    for (const MemberRef& each : blanks)
        editMembers({&each, 1}, Effect::Looks, [&](Member& own) {
            if (each.blank <= static_cast<int>(own.blanks.size()))
                own.blanks.erase(own.blanks.begin() + each.blank - 1);
        });
    return Outcome::Done;
}

}  // namespace grid
