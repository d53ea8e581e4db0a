// Positions and headings: the arithmetic over blocks, groups and leaves.
#include "client/grid/axis.h"

#include <algorithm>

#include "client/grid/gridstate.h"

namespace grid {

// Gives the number of positions that blocks would need: the product of the leaves within a block,
// summed over the blocks. Groups of 3 and 4 leaves and a second block of 5 give 12 + 5 = 17. Past
// MostPositions it stops early, so a result above the limit only tells that there are too many,
// not how many.
std::int64_t countPositions(const std::vector<Block>& blocks) {
    std::int64_t count = 0;
    for (const Block& block : blocks) {
        std::int64_t product = 1;
        for (const Group& group : block) {
            product *= group.tree->leaves();
            // Tested after each factor, so the product can't go on growing through a block of many
            // groups.
            if (product > MostPositions) return product;
        }
        count += product;
        if (count > MostPositions) return count;
    }
    return count;
}

// ---- Content and lists

void Axis::setContent(AxisContent content) {
    // Works out the place of each block and group once, so that later lookups need only divisions.
    // The lists come last, since they need the places.
    content_ = std::move(content);
    places_.clear();
    Position first = 0;
    for (const Block& block : content_.blocks) {
        BlockPlace place{first, 1, 0, {}};
        for (const Group& group : block) {
            // Noted before the group's own leaves and levels are counted in, so it holds what lies
            // inside the group. For 3 leaves on one level, then 4 leaves on two levels, the places
            // are {1, 0} and {3, 1}, and the block ends with 12 positions and 3 levels.
            place.groups.push_back({place.count, place.levels});
            place.count *= group.tree->leaves();
            place.levels += group.levelCount();
        }
        first += place.count;
        places_.push_back(std::move(place));
    }
    // Both are indexed by positions of the former content; refreshLists would read them with the
    // new ones.
    marks_ = nullptr;
    gathered_ = nullptr;
    refreshLists();
}

// The level counts on the axis, but a group keeps its levels from its own innermost one: where
// that is axis level 1, axis level 2 is levels[1]. The home must exist and the level lie in its
// group, as neither is checked here.
void Axis::setLevelExtent(const Home& home, int level, int extent) {
    Group& group = content_.blocks[home.block][home.group];
    group.levels[level - innermostLevel(home.block, home.group)].extent = extent;
    ++version_;
}

// Marks need an entry for each actual position, because refreshLists reads them all.
void Axis::setMarks(Marks marks) {
    marks_ = std::move(marks);
    refreshLists();
}

void Axis::setGathered(Gathered gathered) {
    gathered_ = std::move(gathered);
    refreshLists();
}

namespace {

// The leaves over which no heading is hidden; null when that are all.
Listing::Leaves shownLeaves(const MemberTree& tree, const MemberTable& members) {
    std::vector<bool> hidden;
    for (MemberTree::Node node = 0; node < tree.size(); ++node) {
        const MemberId member = tree.member(node);
        // A node without a member yet has nothing of its own, so it can't be hidden.
        if (member == 0 || !members[member].hidden) continue;
        // Sized at the first hidden member; later calls find the same size and keep what is
        // already marked.
        hidden.resize(tree.leaves());
        const Span leaves = tree.leavesOf(node);
        std::fill(hidden.begin() + leaves.first, hidden.begin() + leaves.last + 1, true);
    }
    if (hidden.empty()) return nullptr;
    return std::make_shared<RankedBits>(hidden.size(), [&](std::size_t leaf) { return !hidden[leaf]; });
}

}  // namespace

// Builds each list from the one before: what the user hides, then the marks on top, then 80/20,
// and at last the place of "Other". Needed after each change to hidden members, marks, gathered
// positions or content.
void Axis::refreshLists() {
    ++version_;
    shown_.reset();
    shares_.reset();
    other_ = NoPosition;
    bool anyHidden = false;
    std::vector<Listing::BlockLeaves> leaves;
    for (const Block& block : content_.blocks) {
        auto& groups = leaves.emplace_back();
        for (const Group& group : block) {
            groups.push_back({group.tree->leaves(), shownLeaves(*group.tree, state_.members)});
            anyHidden = anyHidden || groups.back().shown;
        }
    }
    // Without hidden members shown_ stays empty, and the lookups take positions as they are.
    if (anyHidden) shown_.emplace(leaves);
    const std::size_t positions = total();
    if (marks_) {
        // With nothing hidden by the user, a listing of all leaves stands in. Once there are
        // marks, shown_ exists even if none of them hides a position.
        const Listing byUser = shown_.value_or(Listing(leaves));
        shown_.emplace(RankedBits(positions, [&](std::size_t position) {
            return !(*marks_)[position] && byUser.has(static_cast<Position>(position));
        }));
    }
    if (!gathered_) return;
    shares_.emplace(RankedBits(positions, [&](std::size_t position) {
        return !(*gathered_)[position] && (!shown_ || shown_->has(static_cast<Position>(position)));
    }));
    // "Other" gets the place its first member would have among the remaining positions. If 3 is
    // the first one gathered and 1 is hidden, only 0 and 2 come before it, so it stands at 2.
    if (!content_.other.hidden && gathered_->count() > 0)
        other_ = shares_->before(static_cast<Position>(gathered_->find(0)));
}

// Current falls back from 80/20 to the shown positions, and from those to all of them.
const Listing* Axis::listing(List list) const {
    if (list == List::Current && shares_) return &*shares_;
    return list != List::Actual && shown_ ? &*shown_ : nullptr;
}

ListKind Axis::currentList() const {
    if (shares_) return ListKind::Shares;
    return shown_ ? ListKind::Shown : ListKind::Actual;
}

Position Axis::total() const {
    return places_.empty() ? 0 : places_.back().first + places_.back().count;
}

// "Other" isn't in the listing of shares, so it is added here.
Position Axis::count(List list) const {
    const Listing* listing = this->listing(list);
    if (listing == nullptr) return total();
    return listing->count() + (list == List::Current && other_ != NoPosition ? 1 : 0);
}

// Callers may pass -1 or a position behind the end, as startsAfter and endsBefore do at the edges;
// both give NoPosition.
Position Axis::toActual(Position position, List list) const {
    if (position < 0 || position >= count(list)) return NoPosition;
    if (isOther(position, list)) return static_cast<Position>(gathered_->find(0));
    const Listing* listing = this->listing(list);
    if (listing == nullptr) return position;
    // The listing doesn't know "Other", so what stands behind it is one further than its index
    // there. With 3 and 4 of six positions gathered, the listing is 0, 1, 2, 5 and "Other" stands
    // at 3; position 4 has index 3, which is actual 5.
    const bool isBehindOther = list == List::Current && other_ != NoPosition && position > other_;
    return listing->actual(position - (isBehindOther ? 1 : 0));
}

Position Axis::toShown(Position actual) const {
    if (actual < 0 || actual >= total()) return NoPosition;
    const Listing* listing = this->listing(List::Current);
    if (listing == nullptr) return actual;
    // Asked before the listing, which lacks gathered positions. When "Other" is hidden, this gives
    // NoPosition.
    if (gathered_ && (*gathered_)[static_cast<std::size_t>(actual)]) return other_;
    if (!listing->has(actual)) return NoPosition;
    const Position listed = listing->before(actual);
    return listed + (other_ != NoPosition && listed >= other_ ? 1 : 0);
}

// ---- Headings

int Axis::blockAt(Position actual) const {
    // Finds the first block that begins behind the position and steps back one. Of several blocks
    // with the same start this takes the last, so blocks without positions are passed over.
    const auto behind = std::upper_bound(places_.begin(), places_.end(), actual,
                                         [](Position wanted, const BlockPlace& each) { return wanted < each.first; });
    return static_cast<int>(behind - places_.begin()) - 1;
}

// Reads one digit of a number whose digits are the leaves of the groups. With groups of 3 and 4
// leaves, offset 7 has leaf 7 / 1 % 3 = 1 in the inner and 7 / 3 % 4 = 2 in the outer one.
Position Axis::leafAt(Position actual, int block, int group) const {
    const BlockPlace& place = places_[block];
    return (actual - place.first) / place.groups[group].inner % content_.blocks[block][group].tree->leaves();
}

Axis::Home Axis::home(Position position, int level, List list) const {
    const Position actual = isOther(position, list) ? NoPosition : toActual(position, list);
    if (actual == NoPosition || level < 0) return {};
    const int block = blockAt(actual);
    const Block& groups = content_.blocks[block];
    if (level >= places_[block].levels) return {};
    // From the outermost group inwards to the first that begins at or below the level. The
    // innermost begins at level 0, so the search ends there at the latest.
    int group = static_cast<int>(groups.size()) - 1;
    while (places_[block].groups[group].level > level) --group;
    const MemberTree& tree = *groups[group].tree;
    // Levels count outwards, depths inwards. In a group of three levels that begins at level 1,
    // level 1 is depth 3 and level 3 is depth 1.
    const int depth = groups[group].levelCount() - (level - places_[block].groups[group].level);
    return {block, group, tree.ancestor(tree.leaf(leafAt(actual, block, group)), depth)};
}

void Axis::leavesAt(Position position, List list, std::vector<Home>& leaves) const {
    leaves.clear();
    const Position actual = isOther(position, list) ? NoPosition : toActual(position, list);
    if (actual == NoPosition) return;
    const int block = blockAt(actual);
    for (int group = static_cast<int>(places_[block].groups.size()) - 1; group >= 0; --group)
        leaves.push_back({block, group, content_.blocks[block][group].tree->leaf(leafAt(actual, block, group))});
}

int Axis::levels(Position position, List list) const {
    if (isOther(position, list)) return 1;
    const Position actual = toActual(position, list);
    return actual == NoPosition ? 0 : places_[blockAt(actual)].levels;
}

int Axis::mostLevels() const {
    int most = 0;
    for (const BlockPlace& place : places_) most = std::max(most, place.levels);
    return most;
}

// Asking may add a member to the state, since a node gets its member only when it is first needed.
MemberId Axis::at(Position position, int level, List list) const {
    if (isOther(position, list)) return level == 0 ? otherMember() : 0;
    const Home found = home(position, level, list);
    return found ? member(found) : 0;
}

bool Axis::joined(Position position, int level, List list) const {
    const Home here = home(position, level, list), outside = home(position, level + 1, list);
    // Nodes are numbered per tree, so equal nodes mean the same heading only within one group.
    return here && outside && here.group == outside.group && here.node == outside.node;
}

// The outermost level on which different headings stand over two positions, the first one before the second.
int Axis::boundary(Position before, Position behind) const {
    // Both positions must lie in the same block. An outer group decides before the inner ones are
    // looked at; -1 is left for a position compared with itself.
    const int block = blockAt(before);
    for (int group = static_cast<int>(places_[block].groups.size()) - 1; group >= 0; --group) {
        const Position a = leafAt(before, block, group), b = leafAt(behind, block, group);
        const Group& content = content_.blocks[block][group];
        if (a != b) return places_[block].groups[group].level + content.levelCount() - content.tree->parting(a, b);
    }
    return -1;
}

int Axis::startsAfter(Position previous, Position position, List list) const {
    if (isOther(position, list)) return previous == NoPosition ? 1 : 0;
    const Position actual = toActual(position, list);
    if (actual == NoPosition) return -1;
    const int block = blockAt(actual);
    // What was left out before it counts, too: the blocks that begin there, or the headings that change on the way.
    const Position before = toActual(previous, list);
    const int blockBefore = before == NoPosition ? -1 : blockAt(before);
    if (blockBefore == block) return boundary(before, actual);
    // In the former block, only headings that change between the previous position and the block's
    // end count. Each block begun since then, also one left out entirely, counts with all its
    // levels.
    int most = before == NoPosition ? 0 : boundary(before, places_[blockBefore].last());
    for (int each = blockBefore + 1; each <= block; ++each) most = std::max(most, places_[each].levels);
    return most;
}

int Axis::endsBefore(Position position, Position next, List list) const {
    if (isOther(position, list)) return next == NoPosition || next >= count(list) ? 1 : 0;
    const Position actual = toActual(position, list);
    if (actual == NoPosition) return -1;
    const int block = blockAt(actual);
    const Position behind = toActual(next, list);
    // With nothing behind, the number of blocks stands for the next one, so the loop below ends
    // every block from this one on.
    const int blockBehind = behind == NoPosition ? static_cast<int>(places_.size()) : blockAt(behind);
    if (blockBehind == block) return boundary(actual, behind);
    int most = behind == NoPosition ? 0 : boundary(places_[blockBehind].first, behind);
    for (int each = block; each < blockBehind; ++each) most = std::max(most, places_[each].levels);
    return most;
}

// The positions of a list that lie in a stretch of the actual one.
Span Axis::listed(Span actual, List list) const {
    const Listing* listing = this->listing(list);
    if (listing == nullptr) return actual;
    // Both ends are included. In a list of 0, 1, 2, 5 the stretch 2 to 5 becomes 2 to 3; a stretch
    // of which nothing is listed ends one before its start.
    return {listing->before(actual.first), listing->before(actual.last + 1) - 1};
}

Span Axis::span(Position position, int level, List list) const {
    if (isOther(position, list)) return {position, position};
    const Home found = home(position, level, list);
    if (!found) return {};
    if (shares_ && list == List::Current) return {position, position};  // such an axis has one level
    const BlockPlace& block = places_[found.block];
    const GroupPlace& place = block.groups[found.group];
    const MemberTree& tree = *group(found).tree;
    const Position repeat = place.inner * tree.leaves(), offset = toActual(position, list) - block.first;
    const Span leaves = tree.leavesOf(found.node);
    // Goes to the start of the current repetition of the tree, then to the heading's first leaf.
    // With 3 leaves, an inner of 1 and a heading over leaves 1 and 2, offset 7 gives 7 / 3 * 3 + 1
    // = 7, so it reaches from 7 to 8.
    const Position first = block.first + offset / repeat * repeat + leaves.first * place.inner;
    return listed({first, first + leaves.count() * place.inner - 1}, list);
}

}  // namespace grid
