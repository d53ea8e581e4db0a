/*
 * Writes the state of a grid as XML: an element for each axis that has blocks, with its groups
 * nested in it, then one element for the settings. A group without an owner is written as its
 * member tree; one with an owner only gets its followers and the members that have something of
 * their own. Text for undo refers to orders by their place in the state and joins neighbours into
 * ranges. Text for files spells short orders out and puts one element in the place of a set's
 * members. A single Writer takes all axes in turn, because what it notes about sets must last from
 * one to the next.
 */
#include <algorithm>
#include <charconv>
#include <iterator>
#include <map>
#include <string>
#include <vector>

#include "client/grid/categorysets.h"
#include "client/grid/explorerfill.h"
#include "client/grid/memberxml.h"
#include "client/grid/settingsxml.h"
#include "client/grid/setxml.h"
#include "client/grid/storedform.h"

namespace grid {

namespace {

using Node = MemberTree::Node;

// Of an order that the user made once, in files. A longer one would fill them; it is made again by the same sort.
constexpr std::size_t LongestOrder = 20'000;

// Its fields live for different spans: mustSort_ is set anew for each axis, numbers_ for each
// tree, and writtenSets_ is kept until the last axis is done.
class Writer {
  public:
    // Undo text joins leaves whatever `alike` says; for other uses the caller decides.
    Writer(GridState& state, TextUse use, Alike alike)
        : state_(state), use_(use), joinsAlike_(use == TextUse::Undo || alike == Alike::Joined) {}

    void writeAxis(pugi::xml_node specification, const Axis& axis) {
        const AxisContent& content = axis.content();
        if (content.blocks.empty()) return;
        pugi::xml_node element = specification.append_child("ReportAxis");
        writeExtent(element, "Extent", content.extent);
        writeExtent(element, "HeadingExtent", content.headingExtent);
        writeOther(element, content.other);
        element.append_attribute("Identifier") = identifierOf(axis.id());
        const Place current = state_.currentOn(axis.id());
        if (current.position != NoPosition) element.append_attribute("CurPos") = current.position;
        if (current.level != 0) element.append_attribute("CurLevel") = current.level;
        // Must be known before the groups and the sort are written, since both go by it. Undo
        // never needs it, as it stores the place of an order and not its categories, however long
        // it is.
        mustSort_ = use_ != TextUse::Undo && hasLongOrder(content);
        for (const Block& block : content.blocks) writeGroup(element, block, block.size());
        writeSort(element, content);
    }

  private:
    static void writeOther(pugi::xml_node axis, const OtherSettings& other) {
        if (other.format == NoFormat && !other.hidden && other.extent == NoExtent) return;
        pugi::xml_node element = axis.append_child("CustSuppressionCat");
        writeFormat(element, other.format);
        if (other.hidden) element.append_attribute("Hidden") = trueText;
        writeExtent(element, "Extent", other.extent);
    }

    // One order that is too long decides for the whole axis: none of its groups then writes its
    // categories, and the sort has to bring all of them back. An order of exactly 20,000 is still
    // written.
    static bool hasLongOrder(const AxisContent& content) {
        return std::ranges::any_of(content.blocks, [](const Block& block) {
            return std::ranges::any_of(
                block, [](const Group& group) { return group.order && group.order->size() > LongestOrder; });
        });
    }

    void writeSort(pugi::xml_node axis, const AxisContent& content) {
        const SortSettings& sort = content.sort;
        if (sort.by == SortBy::Nothing) return;
        pugi::xml_node element = axis.append_child("SortController");
        element.append_attribute("SortBy") = sort.by == SortBy::Value ? "values" : "labels";
        element.append_attribute("SortOrder") = orderText(sort.order);
        if (sort.repeats) element.append_attribute("AutoSort") = trueText;
        // A sort made once has already had its effect on the orders that are written, so it is
        // marked as not to be applied. With mustSort_ those orders are left out, and so is the
        // mark.
        if (state_.mode == Mode::Explorer && !sort.repeats && !mustSort_) element.append_attribute("Applied") = "false";
        if (sort.decider != 0) element.append_attribute("RefIds") = state_.pool.reference(sort.decider).c_str();
        axis.append_attribute("RankOrSort") = "Sort";
    }

    // The outermost of `count` groups, with the others inside it.
    void writeGroup(pugi::xml_node parent, const Block& block, std::size_t count) {
        // Blocks have the innermost group first, so the recursion runs from the back: of three
        // groups, block[2] encloses block[1], which encloses block[0], and a count of 0 ends it.
        if (count == 0) return;
        const Group& group = block[count - 1];
        pugi::xml_node element = parent.append_child("NestGroup");
        if (group.owner != 0) element.append_attribute("RefId") = referenceOf(group.owner).c_str();
        if (group.path == Path::Alternate) element.append_attribute("Path") = "alternate";
        // Shared pointers are compared here, not categories: the third entry of state_.orders
        // gives 2. The order must be in that list, and the text can only be read together with the
        // same list.
        if (group.order && use_ == TextUse::Undo)
            element.append_attribute("Order") =
                static_cast<unsigned>(std::ranges::find(state_.orders, group.order) - state_.orders.begin());
        else if (group.order && !mustSort_)
            element.append_attribute("InOrder") = inOrder(*group.order).c_str();
        for (const GroupLevel& level : group.levels) {
            pugi::xml_node stored = element.append_child("NestLevel");
            writeExtent(stored, "Extent", level.extent);
            if (level.summaryHidden) stored.append_attribute("SummaryHidden") = trueText;
        }
        if (group.owner != 0)
            writeOwnThings(element, group);
        else
            writeMembers(element, *group.tree);
        writeGroup(element, block, count - 1);
    }

    // Categories become pool numbers first, as files refer to them by these; their sequence is the
    // order itself and must not be changed.
    std::string inOrder(const std::vector<QmdsId>& categories) {
        std::vector<PoolNumber> numbers;
        for (const QmdsId category : categories) numbers.push_back(state_.pool.number(category));
        return joined(numbers, state_.pool);
    }

    // ---- Reporter: the tree
    // For steps back all numbers are looked up first: a million of them lie far apart, and so the machine can look for
    // many at once.
    void writeMembers(pugi::xml_node parent, const MemberTree& tree) {
        // Without joining the size is 0, so nothing is looked up. writeAlike reads this by node
        // and may only be called when joinsAlike_ is set.
        numbers_.resize(joinsAlike_ ? tree.size() : 0);
        for (Node node = 0; node < numbers_.size(); ++node)
            numbers_[node] = state_.pool.numberAlone(tree.category(node));
        writeMembers(parent, tree, 0, tree.size());
    }

    // Goes over siblings only. tree.end(node) is the node behind everything below this one: if
    // node 4 ends at 8, nodes 5 to 7 go to the inner call and 8 is the next sibling.
    void writeMembers(pugi::xml_node parent, const MemberTree& tree, Node first, Node end) {
        for (Node node = first; node < end;) {
            // In files, neighbours that came with the same set are passed over together with all
            // below them, and writeSet stands for the whole stretch. Only a node without a
            // category hands over its own settings; for others an empty Member is passed. Undo
            // writes each member, so that it comes back exactly as it was.
            const int set = state_.members[tree.member(node)].set;
            if (set != 0 && use_ != TextUse::Undo) {
                writeSet(parent, set, tree.category(node) == 0 ? state_.members[tree.member(node)] : Member());
                while (node < end && state_.members[tree.member(node)].set == set) node = tree.end(node);
                continue;
            }
            pugi::xml_node element = parent.append_child("Category");
            // Taken before writeAlike moves `node` on. It holds for all the joined leaves, as they
            // share these settings.
            const Member& own = state_.members[tree.member(node)];
            if (joinsAlike_ && isPlainLeaf(tree, node)) {
                node = writeAlike(element, tree, node, end);
                writeMember(element, own, state_.pool);
                continue;
            }
            const QmdsId category = tree.category(node);
            if (category == 0 && own.expression == 0)  // it holds the place of a set that found nothing
                element.append_attribute("QueryKey") = queryOf(own.set);
            else
                writeReference(element, category == 0 ? own.expression : state_.pool.number(category), 0);
            writeMember(element, own, state_.pool);
            writeMembers(element, tree, node + 1, tree.end(node));
            node = tree.end(node);
        }
    }

    // In the place of all its members, or of a stretch of them when the user has put them in order. Files number the
    // sets anew. `own`: what the place of an empty one has.
    void writeSet(pugi::xml_node parent, int number, Member own) {
        // `number` is the grid's own and need not be the place in the list, hence the search.
        const auto set = std::ranges::find(state_.sets, number, &CategorySet::number);
        if (set == state_.sets.end()) return;
        // The order is worked out at the first stretch and kept, since the next one may lie behind
        // other members or on a later call.
        const auto [written, isFirst] = writtenSets_.try_emplace(number);
        auto& [order, stretch] = written->second;
        if (isFirst) order = orderOf(*set);
        // Without an order the set is written once, at its first place. With one, each call uses
        // up one stretch, even an empty one that writes nothing: of [A, B], [], [C], the first and
        // third calls make an element. The count must advance in both cases, or later stretches
        // would get the wrong categories.
        if (order.empty() ? !isFirst : order[stretch].empty()) return void(++stretch);
        pugi::xml_node element = parent.append_child("Category");
        element.append_attribute("QueryKey") = set->query;
        // `own` is a copy, so clearing the old number leaves the state alone; the new one is
        // written below.
        own.set = 0;
        // A calculation made in the set has no category either, but its settings are not those of
        // the set's place.
        if (own.expression == 0) writeMember(element, own, state_.pool);
        // Counted from 1 in the sequence of state_.sets, so the first set is 1 whatever its number
        // in the grid.
        element.append_attribute("Set") = static_cast<int>(set - state_.sets.begin()) + 1;
        if (!order.empty()) element.append_attribute("InOrder") = inOrder(order[stretch]).c_str();
        ++stretch;
    }

    // The limit is for all stretches together: 11,000 and 10,000 categories are too many. The
    // empty order returned then makes writeSet treat the set as having one place, without any
    // categories listed.
    SetOrder orderOf(const CategorySet& set) const {
        SetOrder order = CategorySets(state_).orderOf(set);
        std::size_t length = 0;
        for (const auto& categories : order) length += categories.size();
        return length > LongestOrder ? SetOrder() : order;
    }

    int queryOf(int set) const {
        const auto found = std::ranges::find(state_.sets, set, &CategorySet::number);
        return found == state_.sets.end() ? 0 : found->query;
    }

    static bool isPlainLeaf(const MemberTree& tree, Node node) { return tree.isLeaf(node) && tree.category(node) != 0; }

    // Leaves side by side that have the same of their own are one element. Answers where they end.
    Node writeAlike(pugi::xml_node element, const MemberTree& tree, Node first, Node end) {
        // Settings are compared by address below, which is quick and enough, because equal
        // settings are kept only once for all members.
        const Member& own = state_.members[tree.member(first)];
        std::string numbers;
        // The mark is put in front of the digits and skipped for the first number, so the list
        // does not begin with a comma.
        const auto put = [&numbers](char mark, PoolNumber number) {
            char digits[16] = {mark};
            const auto [last, error] = std::to_chars(digits + 1, std::end(digits), number);
            numbers.append(digits + (numbers.empty() ? 1 : 0), last);
        };
        Node node = first;
        while (node < end && isPlainLeaf(tree, node) && &state_.members[tree.member(node)] == &own) {
            // Extends a range while the numbers rise by one in the sequence of the tree. Leaves
            // numbered 5, 6, 7, 9 give "5-7,9"; 7, 6, 5 stay "7,6,5", because their sequence has
            // to survive.
            Node last = node;
            while (last + 1 < end && isPlainLeaf(tree, last + 1) && numbers_[last + 1] == numbers_[last] + 1 &&
                   &state_.members[tree.member(last + 1)] == &own)
                ++last;
            put(',', numbers_[node]);
            if (last > node) put('-', numbers_[last]);
            node = last + 1;
        }
        element.append_attribute("RefId") = numbers.c_str();
        return node;
    }

    // ---- Explorer: what members have of their own, whether they are shown now or not
    void writeOwnThings(pugi::xml_node parent, const Group& group) {
        struct Own {
            PoolNumber number;
            const Member* own;
            bool isSummary;
            bool operator==(const Own&) const = default;
        };
        std::vector<Own> all;
        for (const Remembered& each : rememberedOf(group, state_.members))
            all.push_back({state_.pool.number(each.category), &state_.members[each.member], each.isSummary});
        // Ordinary members come before summaries, each part by rising number. The ranges below
        // rely on this, as they only look at the next entry.
        std::ranges::sort(all, {}, [](const Own& each) { return std::pair(each.isSummary, each.number); });
        for (std::size_t i = 0; i < all.size();) {
            std::size_t last = i;
            // A range needs the next number, the same settings by address and the same kind.
            // Members 7, 8 and 9 that agree end with `last` two further than `i` and are written
            // as "7-9". Files get an element for each member.
            while (use_ == TextUse::Undo && last + 1 < all.size() &&
                   all[last + 1] == Own{all[last].number + 1, all[i].own, all[i].isSummary})
                ++last;
            pugi::xml_node element = parent.append_child("Category");
            writeReference(element, all[i].number, static_cast<PoolNumber>(last - i));
            writeMember(element, *all[i].own, state_.pool);
            if (all[i].isSummary) element.append_attribute("Summary") = trueText;
            i = last + 1;
        }
        // Followers keep the sequence of the group and are never sorted: AfterEqual counts along
        // it.
        for (const Follower& follower : group.followers) writeFollower(parent, group, follower);
    }

    void writeFollower(pugi::xml_node parent, const Group& group, const Follower& follower) {
        const Member& own = state_.members[follower.member];
        pugi::xml_node element = parent.append_child("Category");
        writeReference(element, own.expression, 0);
        // What it follows is a calculation, if it names one, or else a category. A number of 0
        // writes no attribute.
        if (const PoolNumber after = follower.calculation != 0 ? state_.members[follower.calculation].expression
                                                               : state_.pool.number(follower.category);
            after != 0)
            element.append_attribute("After") = state_.pool.reference(after).c_str();
        // The expression alone does not tell equal calculations apart, so their count is added.
        // The first of them has 0, which is left out.
        if (const int equal = equalBefore(group, follower.calculation); equal > 0)
            element.append_attribute("AfterEqual") = equal;
        writeMember(element, own, state_.pool);
    }

    // The same calculation may stand there more than once.
    int equalBefore(const Group& group, MemberId calculation) const {
        // Counts followers with the same expression that stand before the wanted one. With
        // expressions 40, 40, 55, the second follower gives 1. A calculation that is not among the
        // followers gives 0, as the first one does.
        int equal = 0;
        for (const Follower& each : group.followers) {
            if (each.member == calculation) return equal;
            if (state_.members[each.member].expression == state_.members[calculation].expression) ++equal;
        }
        return 0;
    }

    std::string referenceOf(QmdsId category) { return state_.pool.reference(state_.pool.number(category)); }

    // `more` is how many numbers follow the first in the range: 7 with 2 more ends in "-9", and 0
    // gives a single reference.
    void writeReference(pugi::xml_node element, PoolNumber number, PoolNumber more) {
        std::string reference = state_.pool.reference(number);
        if (more > 0) reference += "-" + std::to_string(number + more);
        element.append_attribute("RefId") = reference.c_str();
    }

    GridState& state_;
    TextUse use_;
    bool joinsAlike_;
    bool mustSort_ = false;            // the axis, when the file is read
    std::vector<PoolNumber> numbers_;  // by node of the tree that is written
    struct WrittenSet {
        SetOrder order;           // empty: it has one place
        std::size_t stretch = 0;  // the next one
    };
    // By the grid's number of the set, not the one that files get.
    std::map<int, WrittenSet> writtenSets_;
};

}  // namespace

// The axes come first and the settings behind them. The host adds to the same settings element
// last, after the grid's own entries, so its names must differ from those.
void writeGrid(pugi::xml_node specification, GridState& state, TextUse use, Alike alike) {
    Writer writer(state, use, alike);
    for (const Axis& axis : state.axes) writer.writeAxis(specification, axis);
    pugi::xml_node settings = specification.append_child("ReportSettings");
    writeSettings(settings, state.settings);
    if (state.mode == Mode::Reporter) settings.append_attribute("Mode") = "reporter";
    if (use == TextUse::Undo) state.pool.writeLine(settings);
    writeSets(settings, state, use);
    state.host.writeSettings(settings);
}

}  // namespace grid
