// Finding members, positions and what names them.
#include <algorithm>

#include "client/grid/axis.h"
#include "client/grid/gridstate.h"

namespace grid {

// Tries the remembered node in each tree first, which costs one comparison per group, and searches
// the trees only if that fails. A member that stands at several nodes gets the first one found.
Axis::Home Axis::home(MemberId member) const {
    if (member == 0 || member == otherMember_) return {};
    // A reference into the member table, so a successful search also updates the hint for the next
    // call.
    std::uint32_t& hint = state_.members.node(member);
    // Where it was last, before any tree is searched.
    for (const bool searching : {false, true})
        for (int block = 0; block < static_cast<int>(content_.blocks.size()); ++block)
            for (int group = 0; group < static_cast<int>(content_.blocks[block].size()); ++group) {
                const MemberTree& tree = *content_.blocks[block][group].tree;
                if (searching) {
                    const MemberTree::Node found = tree.findMember(member);
                    if (found == MemberTree::NoNode) continue;
                    hint = found;
                } else if (hint >= tree.size() || tree.member(hint) != member) {
                    continue;
                }
                return {block, group, hint};
            }
    return {};
}

namespace {

// Whether a category may stand there again: it, or one that it stands below, has several parents.
bool hasSeveralWays(const cube::Cube& cube, const MemberTree& tree, MemberTree::Node node) {
    // Goes up to the root, as one ancestor with several parents is enough to repeat all that
    // stands below it.
    for (; node != MemberTree::NoNode; node = tree.parent(node))
        if (cube.category(tree.category(node)).record().parents > 1) return true;
    return false;
}

}  // namespace

// Members are made on first demand, so a large tree costs none for nodes that nobody asks about.
// The number is then kept in the tree, and later calls return it at once.
MemberId Axis::member(const Home& home) const {
    const MemberTree& tree = *group(home).tree;
    MemberId member = tree.member(home.node);
    if (member != 0) return member;
    member = state_.members.add();
    // A category below several parents is one member of an Explorer group, as its files know it.
    const QmdsId category = tree.category(home.node);
    if (group(home).owner != 0 && tree.depth() > 1 && hasSeveralWays(state_.cube, tree, home.node)) {
        // A category can stand both as a heading and as its summary. Those stay different members;
        // only nodes of the same sort share one.
        const bool isTotal = isSummary(home);
        for (MemberTree::Node node = tree.findCategory(category); node != MemberTree::NoNode;
             node = tree.findCategory(category, node + 1))
            if (isSummary(Home{home.block, home.group, node}) == isTotal) tree.setMember(node, member);
    }
    tree.setMember(home.node, member);
    // Spares home(member) its search.
    state_.members.node(member) = home.node;
    return member;
}

MemberId Axis::otherMember() const {
    if (otherMember_ == 0) otherMember_ = state_.members.add();
    return otherMember_;
}

Position Axis::next(MemberId member, Position after) const {
    // "Other" has no node in any tree, so its single position is compared directly. Member 0 must
    // not get here while otherMember_ is still 0.
    if (member != 0 && member == otherMember_) return other_ > after ? other_ : NoPosition;
    const Home found = home(member);
    if (!found) return NoPosition;
    const Position from = after == NoPosition ? 0 : toActual(after, List::Current) + 1;
    const Listing* listing = this->listing(List::Current);
    Position result = NoPosition;
    forEachStretch(found, from, [&](Span stretch) {
        // The walk starts with the stretch that ends at or behind `from`, which may be the one
        // `after` stands in. With stretches 0 to 2 and 3 to 5 and `after` at 1, the first is
        // passed over and the answer is 3.
        if (stretch.first < from) return true;
        // Counts the listed positions before the stretch. If the count is the same behind it, all
        // of it is hidden and the walk goes on; otherwise the count is the index of its first
        // listed position, and toShown allows for "Other".
        const Position shown = listing == nullptr ? 0 : listing->before(stretch.first);
        if (listing == nullptr)
            result = stretch.first;
        else if (shown < listing->before(stretch.last + 1))
            result = toShown(listing->actual(shown));
        return result == NoPosition;
    });
    return result;
}

// The first position with a member that stands for the expression; firstOf(home) tells where one stands.
template <class Places>
Position Axis::findFirst(PoolNumber expression, Places&& firstOf) const {
    // 0 for what is no plain category. All such members share category 0 in the trees, so their
    // expressions are compared as well.
    const QmdsId category = state_.pool.id(expression);
    Position first = NoPosition;
    // Later blocks lie further back, so the first block with a hit is enough. Within it each group
    // must be asked, as a member of any of them may stand first.
    for (int block = 0; block < static_cast<int>(content_.blocks.size()) && first == NoPosition; ++block)
        for (int group = 0; group < static_cast<int>(content_.blocks[block].size()); ++group) {
            const MemberTree& tree = *content_.blocks[block][group].tree;
            for (MemberTree::Node node = tree.findCategory(category); node != MemberTree::NoNode;
                 node = tree.findCategory(category, node + 1)) {
                const Home home{block, group, node};
                if (category == 0 && own(home).expression != expression) continue;
                const Position found = firstOf(home);
                if (found != NoPosition && (first == NoPosition || found < first)) first = found;
                // Nodes come in display order, so a later one of the same tree can't stand
                // earlier. Where all places of a node are hidden, the next node is tried.
                if (found != NoPosition) break;
            }
        }
    return first;
}

Position Axis::find(PoolNumber expression, Position hint) const {
    if (expression == 0) return NoPosition;
    // A hint wins even if the expression also stands further ahead. Without a hint there are no
    // levels, and the loop doesn't run.
    for (int level = 0; level < levels(hint); ++level)
        if (this->expression(at(hint, level)) == expression) return hint;
    return findFirst(expression, [this](const Home& home) { return next(member(home)); });
}

Position Axis::findActual(PoolNumber expression) const {
    if (expression == 0) return NoPosition;
    return findFirst(expression, [this](const Home& home) {
        Position first = NoPosition;
        // The first stretch will do, so the visitor answers no at once. No list is asked, so
        // hidden positions are found, too.
        forEachStretch(home, 0, [&](Span stretch) { return first = stretch.first, false; });
        return first;
    });
}

Position Axis::find(std::string_view label) const {
    // Labels are fetched in runs, so a match near the start doesn't cost the labels of the whole
    // axis.
    constexpr Position Run = 4096;
    for (Position first = 0, all = count(); first < all; first += Run) {
        const Span run{first, std::min(first + Run, all) - 1};
        int levels = 0;
        for (Position position = run.first; position <= run.last && levels == 0; ++position)
            levels = this->levels(position);
        Position found = NoPosition;
        for (int level = 0; level < levels; ++level) {
            const std::vector<std::string> labels = this->labels(run, level);
            const auto match = std::find(labels.begin(), labels.end(), label);
            if (match == labels.end()) continue;
            const Position position = first + static_cast<Position>(match - labels.begin());
            // Levels are searched one after the other, but the foremost position wins: a match at
            // 12 on level 0 gives way to one at 10 on level 1.
            if (found == NoPosition || position < found) found = position;
        }
        if (found != NoPosition) return found;
    }
    return NoPosition;
}

// Folds the members from the outermost to the innermost into one number. A lone member is its own
// key; each further one is joined to the key so far through keys_. Members 5, 8 and 9 look up the
// pair (5, 8), then the pair of that result and 9.
std::uint32_t Axis::key(Position position, List list) const {
    if (isOther(position, list)) return otherMember();
    const Position actual = toActual(position, list);
    if (actual == NoPosition) return 0;
    const int block = blockAt(actual);
    std::uint32_t key = 0;
    for (int group = static_cast<int>(places_[block].groups.size()) - 1; group >= 0; --group) {
        const MemberTree& tree = *content_.blocks[block][group].tree;
        const auto add = [&](MemberTree::Node node) {
            const MemberId member = this->member(Home{block, group, node});
            if (key == 0) {
                key = member;
                return;
            }
            std::uint32_t& joined = keys_[std::uint64_t{key} << 32 | member];
            // Taken from the same numbering as members, so the key of a pair can't equal the
            // number of a member.
            if (joined == 0) joined = state_.members.add();
            key = joined;
        };
        // With its heading: a category with several parents may stand below each of them.
        const MemberTree::Node leaf = tree.leaf(leafAt(actual, block, group));
        if (const MemberTree::Node above = tree.parent(leaf); above != MemberTree::NoNode) add(above);
        add(leaf);
    }
    return key;
}

// Keeps expressions, innermost level first, because positions change when members move.
void Axis::remember(Position position) {
    remembered_.clear();
    for (int level = 0; level < levels(position); ++level) remembered_.push_back(expression(at(position, level)));
}

Position Axis::recall(Position start) const {
    const Position all = count();
    if (start == NoPosition || all == 0) return NoPosition;
    // A start far behind a shortened axis goes to its middle: with 10 positions, 40 becomes 5, and
    // the search spreads both ways from there.
    if (start > all) start = all / 2;
    const auto matches = [&](Position position) {
        // One side may run off the axis while the other still has positions, so each is checked
        // here. Comparing the number of levels first also keeps the index into remembered_ in
        // range.
        if (position < 0 || position >= all || levels(position) != static_cast<int>(remembered_.size())) return false;
        for (int level = 0; level < levels(position); ++level)
            if (expression(at(position, level)) != remembered_[level]) return false;
        return true;
    };
    // Ends only when both sides have left the axis. At equal distance the position behind the
    // start is tried first.
    for (Position distance = 0; start - distance >= 0 || start + distance < all; ++distance)
        for (const Position position : {start + distance, start - distance})
            if (matches(position)) return position;
    return NoPosition;
}

}  // namespace grid
