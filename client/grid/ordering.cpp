/*
 * Sorts the members of an axis by label or by the values of one deciding member. sortAxis() gets a
 * key for each node, orderSiblings() sorts siblings level by level into a list of old node
 * numbers, and reorder() builds a new tree from that list. Keys and comparisons go by the nodes of
 * the tree before the sort, so a group's tree may be replaced only when its order is complete. In
 * Explorer mode the groups are filled anew first, and the resulting order of categories may be
 * kept with each group.
 */
#include "client/grid/ordering.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "client/grid/cellreader.h"
#include "client/grid/explorerfill.h"
#include "platform/text/text.h"

namespace grid {

namespace {

using Node = MemberTree::Node;

// Nodes are numbered from a member straight through all below it: `node + 1` is its first child,
// `tree_.end(node)` the first node after its branch. The result names each old node once, parents
// before their children.
class Orderer {
  public:
    Orderer(const GridState& state, const Axis& axis, int block, int group, const ComesBefore& comesBefore)
        : state_(state),
          axis_(axis),
          block_(block),
          group_(group),
          tree_(*axis.content().blocks[block][group].tree),
          comesBefore_(comesBefore) {}

    NodeOrder run() {
        order_.reserve(tree_.size());
        add(0, tree_.size());
        return std::move(order_);
    }

  private:
    struct Item {
        Node first, end;  // a member with what lies below it and what follows it
        bool stays;
    };

    // Whether a member holds its place while others are sorted around it. With a category, only
    // summaries do. Without one, all do in Reporter mode, but in Explorer mode just those whose
    // follower entry names neither category nor calculation.
    bool stays(Node node) const {
        const Axis::Home home{block_, group_, node};
        if (tree_.category(node) != 0) return axis_.isSummary(home);
        if (state_.mode == Mode::Reporter) return true;
        const auto& followers = axis_.group(home).followers;
        const auto follower = std::ranges::find(followers, tree_.member(node), &Follower::member);
        return follower != followers.end() && follower->category == 0 && follower->calculation == 0;
    }

    // The siblings from one node up to another, with all below them.
    void add(Node first, Node end) {
        std::vector<Item> items;
        for (Node node = first; node < end; node = tree_.end(node)) {
            // A follower travels with the item before it: B, its follower f, and A become A, B, f.
            // With nothing before it, it is an item of its own.
            const bool isFollower = state_.mode == Mode::Explorer && tree_.category(node) == 0 && !stays(node);
            if (isFollower && !items.empty())
                items.back().end = tree_.end(node);
            else
                items.push_back({node, tree_.end(node), stays(node)});
        }
        std::vector<Item> moving;
        std::ranges::copy_if(items, std::back_inserter(moving), [](const Item& each) { return !each.stays; });
        // Stable, so that equal keys keep their order. Followers have no say, as only the first
        // node of an item is compared.
        std::ranges::stable_sort(moving, [&](const Item& a, const Item& b) {
            steps_.next();
            return comesBefore_(a.first, b.first);
        });
        // Items that stay hold their slots, and the sorted ones fill the rest in turn: C, a
        // staying Total, A, B become A, Total, B, C.
        auto next = moving.begin();
        for (const Item& item : items) write(item.stays ? item : *next++);
    }

    void write(const Item& item) {
        for (Node node = item.first; node < item.end; node = tree_.end(node)) {
            order_.push_back(node);
            if (!tree_.isLeaf(node)) add(node + 1, tree_.end(node));
        }
    }

    const GridState& state_;
    const Axis& axis_;
    int block_, group_;
    const MemberTree& tree_;
    const ComesBefore& comesBefore_;
    Steps steps_{state_};
    NodeOrder order_;
};

// The keys by which shown labels compare. Most come from the cube, asked for together.
std::vector<std::string> labelKeys(const GridState& state, const Axis& axis, const MemberTree& tree) {
    std::vector<std::string> keys(tree.size());
    // Labels are read in runs, with goOn() before each. 100000 nodes take two: 0 to 65535 and
    // 65536 to 99999.
    constexpr Node run = 65536;
    for (Node first = 0; first < tree.size(); first += run) {
        state.goOn();
        const Node end = std::min(first + run, tree.size());
        const auto labels =
            state.cube
                .read(tree.categories().subspan(first, end - first), {.texts = {cube::Text::Label}, .records = false})
                .texts.front();
        for (Node node = first; node < end; ++node) {
            const MemberId member = tree.member(node);
            // The cube's label serves only for a category without a label of its own in the
            // report.
            const bool hasOwn = tree.category(node) == 0 || !state.members[member].label.empty();
            keys[node] = platform::collationKey(hasOwn ? axis.label(member) : std::string(labels[node - first]));
        }
    }
    return keys;
}

// Values of the deciding member by node; what is no number comes last in either order.
std::vector<double> valueKeys(const GridState& state, const Axis& axis, Position decider, SortOrder order) {
    // Values are read by position but used by node, so the two must agree; sortAxis() checks
    // hasOneLevel() before it calls this.
    const Position count = axis.count(List::Actual);
    CellReader::Positions all(static_cast<std::size_t>(count));
    std::iota(all.begin(), all.end(), 0);
    std::vector<QmdsValue> values(all.size());
    const CellReader reader(state, List::Actual, state.current[static_cast<std::size_t>(AxisId::Layers)].position);
    axis.id() == AxisId::Rows ? reader.read(all, {decider}, values) : reader.read({decider}, all, values);
    std::vector<double> keys;
    const double last = std::numeric_limits<double>::infinity();
    for (const QmdsValue& value : values)
        keys.push_back(!qmds::isPresent(value.state)    ? last
                       : order == SortOrder::Descending ? -qmds::unpack(value).toDouble()
                                                        : qmds::unpack(value).toDouble());
    return keys;
}

// One order for all siblings. A category with several parents stands among those of each, so where there are levels
// all are put in order together.
std::vector<QmdsId> orderOf(const MemberTree& tree, const ComesBefore& comesBefore = nullptr) {
    std::vector<Node> nodes;
    for (Node node = 0; node < tree.size(); ++node) {
        const Node above = tree.parent(node);
        // A node with the same category as the one above it would list that category a second
        // time.
        const bool isTotal = above != MemberTree::NoNode && tree.category(above) == tree.category(node);
        if (tree.category(node) != 0 && !isTotal) nodes.push_back(node);
    }
    if (comesBefore && tree.depth() > 1) std::ranges::stable_sort(nodes, comesBefore);
    std::vector<QmdsId> categories;
    for (const Node node : nodes) categories.push_back(tree.category(node));
    return categories;
}

}  // namespace

NodeOrder orderSiblings(const GridState& state, const Axis& axis, int block, int group,
                        const ComesBefore& comesBefore) {
    return Orderer(state, axis, block, group, comesBefore).run();
}

// `order` must hold each node once, so a sorted one means that nothing moved. Otherwise this group
// gets a new tree, and whoever shares the old one keeps it unchanged.
bool reorder(Group& group, const NodeOrder& order) {
    if (std::ranges::is_sorted(order)) return false;
    const MemberTree::Outline before = group.tree->outline();
    MemberTree::Outline outline;
    outline.reserve(order.size());
    for (const Node node : order) outline.push_back(before[node]);
    group.tree = std::make_shared<MemberTree>(outline);
    return true;
}

bool hasOneLevel(const Axis& axis) {
    const auto& blocks = axis.content().blocks;
    return blocks.size() == 1 && blocks[0].size() == 1 && blocks[0][0].levelCount() == 1;
}

void sortAxis(GridState& state, AxisId id) {
    Axis& axis = state.axis(id);
    AxisContent content = axis.content();
    const SortSettings sort = content.sort;
    const bool isKept = state.mode == Mode::Explorer && sort.by != SortBy::Nothing && !sort.repeats;
    // Explorer reports are always sorted from the cube's order, so that ties come out the same after an undo.
    if (state.mode == Mode::Explorer) {
        for (Block& block : content.blocks)
            for (Group& group : block) {
                group.order = nullptr;
                fill(group, state, id);
            }
        // orderSiblings() takes the tree from `axis`, while the label keys are numbered by the one
        // in `content`. Both must be the same tree.
        axis.setContent(content);
    }
    bool changed = false;
    if (sort.by == SortBy::Value) {
        // When sorting by value isn't possible, here or for want of the decider, an Explorer axis
        // stays as just filled and a Reporter axis as it was.
        if (id == AxisId::Layers || !hasOneLevel(axis)) return;
        const Position decider = state.axis(crossing(id)).findActual(sort.decider);
        if (decider == NoPosition) return;
        const std::vector<double> keys = valueKeys(state, axis, decider, sort.order);
        changed = reorder(content.blocks[0][0],
                          orderSiblings(state, axis, 0, 0, [&](Node a, Node b) { return keys[a] < keys[b]; }));
    }
    for (int block = 0; block < static_cast<int>(content.blocks.size()) && sort.by != SortBy::Value; ++block)
        for (int place = 0; place < static_cast<int>(content.blocks[block].size()); ++place) {
            Group& group = content.blocks[block][place];
            if (sort.by == SortBy::Nothing) continue;
            const std::vector<std::string> keys = labelKeys(state, axis, *group.tree);
            const bool ascending = sort.order == SortOrder::Ascending;
            const ComesBefore comesBefore = [&](Node a, Node b) {
                // Swapping the operands, unlike negating the result, leaves equal keys equal, so
                // ties keep their order when descending, too.
                return ascending ? keys[a] < keys[b] : keys[b] < keys[a];
            };
            const NodeOrder order = orderSiblings(state, axis, block, place, comesBefore);
            // Has to come before reorder(), as the comparison knows only the nodes of the old
            // tree.
            if (isKept && group.tree->depth() > 1) group.order = state.keep(orderOf(*group.tree, comesBefore));
            // reorder() stands first so that it runs for each group, even when `changed` is
            // already true.
            changed = reorder(group, order) || changed;
        }
    // Groups sorted by value or with a single level get their order here, from the tree as
    // reorder() left it.
    for (Block& block : content.blocks)
        for (Group& group : block)
            if (isKept && !group.order) group.order = state.keep(orderOf(*group.tree));
    // A kept order is part of the content, so it is set even when nothing moved.
    if (changed || isKept) axis.setContent(std::move(content));
}

}  // namespace grid
