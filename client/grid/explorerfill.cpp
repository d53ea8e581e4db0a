/*
 * Builds the member tree of an Explorer group from the cube, the settings and what is known of
 * earlier members. fill() notes the members of the old tree and of the remembered list, then walks
 * the cube from the owner downwards, one level of the group per depth, closing levels with their
 * totals. Calculations are put in afterwards, because they look for their place among the finished
 * entries. Last, entries whose category was there before get their member number back. The state
 * is only read, so marks, levels and followers must be up to date before the call.
 */
#include "client/grid/explorerfill.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace grid {

namespace {

using Node = MemberTree::Node;

// The same category may stand there twice: as a heading and as the total below it.
bool comesBefore(const Remembered& a, const Remembered& b) {
    // Sorting, dropping doubles and the search in recall() all rely on this one order. The member
    // number takes no part in it.
    return a.category != b.category ? a.category < b.category : a.isSummary < b.isSummary;
}

bool isTotal(const Group& group, Node node) {
    // A total repeats the category of the heading above it, or at the top that of the group's
    // owner. An owner that stands alone therefore counts as a total too.
    const Node above = group.tree->parent(node);
    return group.tree->category(node) == (above == MemberTree::NoNode ? group.owner : group.tree->category(above));
}

// Members of the tree, then those that aren't shown now. isKept(member) chooses.
template <class IsKept>
std::vector<Remembered> collect(const Group& group, IsKept&& isKept) {
    std::vector<Remembered> all;
    for (Node node = 0; node < group.tree->size(); ++node) {
        const MemberId member = group.tree->member(node);
        // Calculations have no category and are left out; they live on in the followers.
        if (group.tree->category(node) != 0 && member != 0 && isKept(member))
            all.push_back({group.tree->category(node), member, isTotal(group, node)});
    }
    if (group.remembered)
        for (const Remembered& each : *group.remembered)
            if (isKept(each.member)) all.push_back(each);
    // Stable, so that for the same key the member of the tree stays in front of the remembered
    // one, and it is the tree's number that survives below.
    std::stable_sort(all.begin(), all.end(), comesBefore);
    const auto isSame = [](const Remembered& a, const Remembered& b) { return !comesBefore(a, b); };
    all.erase(std::unique(all.begin(), all.end(), isSame), all.end());
    return all;
}

class Filler {
  public:
    Filler(Group& group, const GridState& state, AxisId axis)
        : group_(group),
          state_(state),
          axis_(axis),
          holdsMeasures_(state.cube.measureDimension().id() == group.dimension) {}

    void run() {
        // Taken before the tree and the remembered list are replaced, as both are sources.
        const std::vector<Remembered> known = collect(group_, [](MemberId) { return true; });
        // The mark sits on a member but works by category, also when that member is merely
        // remembered and not shown.
        for (const Remembered& each : known)
            if (state_.members[each.member].removed) removed_.insert(each.category);
        if (group_.order)
            for (const QmdsId category : *group_.order) places_.emplace(category, places_.size());
        MemberTree::Outline outline;
        add(group_.owner, 1, outline);
        // addFollowers() reads the last entry, so the outline must not stay empty.
        if (outline.empty()) outline.push_back({group_.owner, 0, 1});  // without children it stands alone
        addFollowers(outline);
        std::vector<Remembered> own = known;
        // Only members with data of their own are worth remembering; the others are still in known
        // for this one run.
        std::erase_if(own, [this](const Remembered& each) { return !state_.members.hasOwn(each.member); });
        group_.remembered = own.empty() ? nullptr : std::make_shared<std::vector<Remembered>>(std::move(own));
        // A new tree and not a change to the old one, which copies of the content may share.
        group_.tree = std::make_shared<MemberTree>(outline);
        // Uses known and not the shorter remembered list, so members without data of their own
        // keep their number as well.
        recall(known);
    }

  private:
    // Who was there gets his number back.
    void recall(const std::vector<Remembered>& known) const {
        if (known.empty()) return;
        for (Node node = 0; node < group_.tree->size(); ++node) {
            const Remembered wanted{group_.tree->category(node), 0, isTotal(group_, node)};
            if (wanted.category == 0) continue;
            // The search gives the first entry that isn't smaller, which may be another category;
            // the second comparison makes sure of a match. Categories that are new keep number 0.
            const auto found = std::lower_bound(known.begin(), known.end(), wanted, comesBefore);
            if (found != known.end() && !comesBefore(wanted, *found)) group_.tree->setMember(node, found->member);
        }
    }

    std::vector<QmdsId> childrenOf(QmdsId category, Path path) const {
        const cube::Categories children = state_.cube.children(category, path);
        std::vector<QmdsId> ids(children.ids().begin(), children.ids().end());
        if (!removed_.empty()) std::erase_if(ids, [this](QmdsId id) { return removed_.contains(id); });
        // Records are read only when calculated categories have to be told apart.
        if (state_.settings.calculatedCategories || holdsMeasures_) return ids;
        const auto records = state_.cube.read(ids, {.records = true}).records;
        // Moves the kept ids forward in place: 4, 5, 6 with 5 calculated becomes 4, 6 and is cut
        // to two.
        std::size_t kept = 0;
        for (std::size_t i = 0; i < ids.size(); ++i)
            if ((records[i].flags & qmds::FlagCalculated) == 0) ids[kept++] = ids[i];
        ids.resize(kept);
        return ids;
    }

    std::size_t placeOf(QmdsId category) const {
        const auto found = places_.find(category);
        // Categories missing from the kept order share the place behind all others. With three
        // places known they get 3, and the stable sort leaves them in the order of the cube.
        return found == places_.end() ? places_.size() : found->second;
    }

    void add(QmdsId parent, std::uint32_t depth, MemberTree::Outline& outline) const {
        // Level 0 is the innermost and ends the recursion. A group of three levels has level 2 at
        // depth 1.
        const int level = group_.levelCount() - static_cast<int>(depth);
        // The group's own path applies to the first step below the owner; from there on the main
        // path is taken.
        std::vector<QmdsId> children = childrenOf(parent, depth == 1 ? group_.path : Path::Main);
        if (!places_.empty()) std::ranges::stable_sort(children, {}, [this](QmdsId id) { return placeOf(id); });
        // Without children there is no total either.
        if (children.empty()) return;
        outline.reserve(outline.size() + children.size() + 1);
        for (const QmdsId child : children) {
            outline.push_back({child, 0, depth});
            if (level > 0) add(child, depth + 1, outline);
        }
        // The total stands behind the children at their depth and carries the parent's category,
        // which is how isTotal() knows it.
        if (showsSummary(level) && !holdsMeasures_) outline.push_back({parent, 0, depth});
    }

    bool showsSummary(int level) const {
        constexpr std::uint8_t bits[] = {Settings::OnRows, Settings::OnColumns, Settings::OnLayers};
        // The report's setting decides on the outermost level alone; the levels further in heed
        // just their own switch.
        const bool isOutermost = level == group_.levelCount() - 1;
        return !group_.levels[level].summaryHidden &&
               (!isOutermost || (state_.settings.showSummary & bits[static_cast<std::size_t>(axis_)]) != 0);
    }

    // A forecast goes on where the lowest members end; its steps stand one behind the other.
    void addBehindLastPeriod(MemberId member, MemberTree::Outline& outline) const {
        std::uint32_t lowest = 0;
        for (const MemberTree::Entry& entry : outline) lowest = std::max(lowest, entry.depth);
        std::vector<QmdsId> above(lowest + 1, group_.owner);  // by depth: the category over the entries there
        std::size_t place = 0;
        for (std::size_t i = 0; i < outline.size(); ++i) {
            const MemberTree::Entry& entry = outline[i];
            // Finds the last entry at the lowest depth that isn't a total. In 2023(1), Q1(2),
            // Q2(2), 2023(2) the place is 3, behind Q2 and in front of the total. Calculations
            // count too, which puts the next step behind the one before.
            if (entry.depth == lowest && (entry.category == 0 || entry.category != above[lowest - 1])) place = i + 1;
            above[entry.depth] = entry.category;
        }
        if (place == 0) place = outline.size();  // the owner alone is the last period
        outline.insert(outline.begin() + static_cast<std::ptrdiff_t>(place), {0, member, lowest});
    }

    // One that followed a category among others makes no sense behind its total when it compares it with these.
    bool isWithinOwner(MemberId calculation) const {
        const std::vector<PoolNumber> categories =
            state_.calculations->categories(state_.members[calculation].expression);
        // Ids of 0, the owner itself and categories of other dimensions don't stand in the way. An
        // expression that names no categories passes.
        return std::ranges::all_of(categories, [this](PoolNumber number) {
            const QmdsId id = state_.pool.id(number);
            return id == 0 || id == group_.owner || state_.cube.category(id).dimension().id() != group_.dimension ||
                   state_.cube.relation(group_.owner, id) == cube::Relation::Above;
        });
    }

    // Calculations stand behind what they follow and all that lies below it; those that follow nothing before the
    // total.
    void addFollowers(MemberTree::Outline& outline) const {
        // The order of the list matters: what follows another calculation finds it only if that
        // was inserted before.
        for (const Follower& follower : group_.followers) {
            const auto isFollowed = [&](const MemberTree::Entry& each) {
                return follower.calculation != 0 ? each.member == follower.calculation
                                                 : each.category == follower.category && follower.category != 0;
            };
            // Takes the first match, so a heading is found before the total with the same
            // category.
            auto place = std::find_if(outline.begin(), outline.end(), isFollowed);
            if (follower.category == 0 && follower.calculation == 0) {
                if (readForecast(state_.pool.bytes(state_.members[follower.member].expression))) {
                    addBehindLastPeriod(follower.member, outline);
                    continue;
                }
                place = outline.end();
                // A, B and the total become A, B, the calculation and the total. Without a total
                // at the end it goes last.
                if (outline.back().category == group_.owner && outline.back().depth == 1) --place;
                outline.insert(place, {0, follower.member, 1});
                continue;
            }
            // What it follows isn't shown now. The follower stays in the group's list and is tried
            // again at the next fill.
            if (place == outline.end()) continue;
            const std::uint32_t depth = place->depth;
            if (place->category == group_.owner && depth == 1 && !isWithinOwner(follower.member)) continue;
            // Passes over everything deeper, to the first entry of the same or a lesser depth. A
            // later follower of the same category thus lands in front of an earlier one.
            place = std::find_if(place + 1, outline.end(),
                                 [&](const MemberTree::Entry& each) { return each.depth <= depth; });
            outline.insert(place, {0, follower.member, depth});
        }
    }

    Group& group_;
    const GridState& state_;
    AxisId axis_;
    bool holdsMeasures_;  // these have no total
    std::unordered_set<QmdsId> removed_;
    std::unordered_map<QmdsId, std::size_t> places_;  // in the order that is kept
};

}  // namespace

Group explorerGroup(QmdsId dimension, QmdsId owner) {
    // Names just the dimension and the owner; the members come with fill().
    Group group;
    group.dimension = dimension;
    group.owner = owner;
    return group;
}

std::vector<Remembered> rememberedOf(const Group& group, const MemberTable& members) {
    // Filters while gathering, so the result holds members with data of their own, sorted and
    // without doubles, in the form that fill() expects in the remembered list.
    return collect(group, [&](MemberId member) { return members.hasOwn(member); });
}

void fill(Group& group, const GridState& state, AxisId axis) {
    Filler(group, state, axis).run();
}

}  // namespace grid
