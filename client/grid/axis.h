// The rows, columns or layers of a report, as a list of positions with headings over them. Everybody asks it; Editor
// and the steps of a refresh give it new content.
//
// An axis is a row of blocks; a block is a stack of groups, the innermost first; a group is a tree of members. The
// leaves of a group are what it contributes: a block has the product of its groups' leaves as positions, the innermost
// group changing fastest.
//
//     Explorer, owner Products, two levels; Food has no children; positions 2 and 4 are summaries
//     position   0          1       2           3       4
//     level 1    Stationery ..................  Food    Products
//     level 0    Notebooks  Paper   Stationery  joined  joined
//     starts     2          0       0           1       1
//     ends       0          0       1           1       2
//
// Nothing is stored for a position, so a million of them cost what their categories cost. Positions are those of the
// current list unless a call names another one; a position that doesn't exist has no members, levels or texts.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "client/grid/facts.h"
#include "client/grid/group.h"
#include "client/grid/listing.h"
#include "client/grid/member.h"
#include "client/grid/terms.h"

namespace grid {

struct GridState;

// A position that isn't as tall or wide as others, has a format of its own, or blanks behind it or a heading that ends
// there.
struct SpecialPosition {
    Position position = NoPosition;
    int extent = NoExtent;
    FormatId format = NoFormat;
    const std::vector<Blank>* blanks = nullptr;  // of its innermost member
};

// Which members a walk visits. SelectedByFormat: those selected, ordered by their formats.
enum class Walk : std::uint8_t { All, Leaves, Selected, Unselected, AboveLowest, SelectedByFormat };

class Selection;

class Axis {
  public:
    Axis(AxisId id, GridState& state) : id_(id), state_(state) {}
    Axis(const Axis&) = delete;
    Axis& operator=(const Axis&) = delete;

    AxisId id() const { return id_; }

    // ---- Positions
    Position count(List list = List::Current) const;
    ListKind currentList() const;
    int levels(Position position, List list = List::Current) const;  // 0 where there is none
    int outermost(Position position, List list = List::Current) const { return levels(position, list) - 1; }
    int mostLevels() const;  // that any position has
    // Between the current list and the actual one. "Other" stands for the first of its members and is where each of
    // them is found; -1 for what is hidden.
    Position toActual(Position position, List list = List::Current) const;
    Position toShown(Position actual) const;
    bool isOther(Position position, List list = List::Current) const {
        return position >= 0 && position == other_ && list == List::Current;
    }

    // ---- Headings
    MemberId at(Position position, int level, List list = List::Current) const;
    // The outermost level whose heading begins or ends there; the number of levels where a block does; -1 for none.
    int starts(Position position, List list = List::Current) const { return startsAfter(position - 1, position, list); }
    int ends(Position position, List list = List::Current) const { return endsBefore(position, position + 1, list); }
    // The same where more positions are left out, up to the previous or next one that is shown; -1 for none.
    int startsAfter(Position previous, Position position, List list = List::Current) const;
    int endsBefore(Position position, Position next, List list = List::Current) const;
    // From where to where the heading reaches.
    Span span(Position position, int level, List list = List::Current) const;
    // The heading one level out is the same member, so this one has no cell of its own.
    bool joined(Position position, int level, List list = List::Current) const;

    // ---- Finding
    // The next place where a member stands, behind a position of the current list; its first position there.
    Position next(MemberId member, Position after = NoPosition) const;
    Position find(PoolNumber expression, Position hint = NoPosition) const;  // a member with an equal expression
    Position findActual(PoolNumber expression) const;                        // the same in the actual list
    Position find(std::string_view label) const;
    // Small number of what stands there, given at first sight and kept while it stands. Names cells and picks colours.
    std::uint32_t key(Position position, List list = List::Current) const;

    // ---- Members
    QmdsId category(MemberId member) const;  // 0: it is no plain category
    MemberKind kind(MemberId member) const;
    const Member& own(MemberId member) const;  // all that it has of its own
    ExpressionFacts facts(MemberId member) const;
    PoolNumber expression(MemberId member) const;  // of a plain one, its category's number
    std::string label(MemberId member, LabelKind kind = LabelKind::Shown) const;
    std::string fullLabel(Position position, LabelKind kind = LabelKind::Shown) const;  // levels joined by "."
    // The shown labels of one level of a stretch, asked for in one call; joined headings are empty.
    std::vector<std::string> labels(Span positions, int level) const;
    FormatId format(MemberId member) const { return own(member).format; }
    FormatId formatAt(Position position) const;  // of the innermost member that has one
    int extent(MemberId member) const;
    const std::vector<Blank>& blanks(MemberId member) const { return own(member).blanks; }
    bool isSummary(MemberId member) const;
    bool underSummary(MemberId member) const;  // it or a member above it is one
    int outlineDepth(MemberId member) const;   // 0 for outer members; how far a row's label is indented
    // Whether the other axis can be ordered or ranked by it.
    bool canSortBy(MemberId member) const;
    bool canRank(MemberId member) const;
    // Whether rankings of this axis number a position of the actual list: summaries, ranks and forecasts aren't
    // numbered.
    bool canHaveOrdinal(Position actual) const;
    bool isRank(Position actual) const;
    HideReasons hiddenFor(MemberId member) const;
    HideReasons hiddenAt(Position actual) const;

    // ---- The axis as a whole
    int extent() const { return content_.extent; }                // of all its headings together; -1 unset
    int headingExtent() const { return content_.headingExtent; }  // where all headings share one column
    int levelExtent(Position position, int level) const;
    std::vector<SpecialPosition> special(Span positions) const;
    const std::set<QmdsId>& dimensions() const;
    bool holdsTime() const;
    bool holdsMeasures() const;
    // By the user; also members that an Explorer group would show again later.
    bool hasHidden() const;
    bool endsInSummary() const;
    std::uint64_t version() const { return version_; }  // grows with each change

    // Keeps what stands at a position, to find it again after members moved: at `start`, +1, -1, +2, -2 ...
    void remember(Position position);
    Position recall(Position start) const;

    // Visits members until the visitor answers no. Selected ones come in the order of selecting.
    void walk(Walk which, const std::function<bool(MemberRef)>& visit, const Selection* selection = nullptr) const;

    // ---- For Editor and the steps of a refresh
    const AxisContent& content() const { return content_; }
    void setContent(AxisContent content);
    void setExtent(int extent) { content_.extent = extent, ++version_; }
    void setHeadingExtent(int extent) { content_.headingExtent = extent, ++version_; }
    void setSort(const SortSettings& sort) { content_.sort = sort, ++version_; }
    void setOther(const OtherSettings& other) { content_.other = other, refreshLists(); }
    // Positions of the actual list that values hide; null: none.
    using Marks = std::shared_ptr<const std::vector<HideReasons>>;
    const Marks& marks() const { return marks_; }
    void setMarks(Marks marks);
    // Those that 80/20 gathers as "Other"; null: none.
    using Gathered = std::shared_ptr<const RankedBits>;
    const Gathered& gathered() const { return gathered_; }
    std::vector<QmdsId> gatheredCategories() const;
    void setGathered(Gathered gathered);
    void refreshLists();  // after members were hidden or shown

    // Where a member is kept.
    struct Home {
        int block = -1, group = -1;
        MemberTree::Node node = MemberTree::NoNode;
        explicit operator bool() const { return block >= 0; }
    };
    void setLevelExtent(const Home& home, int level, int extent);
    Home home(MemberId member) const;
    Home home(Position position, int level, List list = List::Current) const;  // none for "Other"
    // The stretches of the actual list over which a member stands, from one that ends at or behind `from` on, until the
    // visitor answers no.
    template <class Visitor>
    void forEachStretch(const Home& home, Position from, Visitor&& visit) const {
        const BlockPlace& block = places_[home.block];
        const MemberTree& tree = *group(home).tree;
        const Position inner = block.groups[home.group].inner, repeat = inner * tree.leaves();
        const Span leaves = tree.leavesOf(home.node);
        Position first = block.first + leaves.first * inner;
        const Position length = leaves.count() * inner;
        if (first + length <= from) first += ((from - first - length) / repeat + 1) * repeat;
        while (first < block.first + block.count && visit(Span{first, first + length - 1})) first += repeat;
    }
    // All members, each once, in display order within their groups.
    template <class Visitor>
    void forEachMember(Visitor&& visit) const {
        for (int block = 0; block < static_cast<int>(content_.blocks.size()); ++block)
            for (int group = static_cast<int>(content_.blocks[block].size()) - 1; group >= 0; --group)
                for (MemberTree::Node node = 0; node < content_.blocks[block][group].tree->size(); ++node)
                    visit(Home{block, group, node});
    }
    template <class Visitor>
    void forEachCalculated(Visitor&& visit) const {
        for (int block = 0; block < static_cast<int>(content_.blocks.size()); ++block)
            for (int group = 0; group < static_cast<int>(content_.blocks[block].size()); ++group) {
                const MemberTree& tree = *content_.blocks[block][group].tree;
                for (MemberTree::Node node = tree.findCategory(0); node != MemberTree::NoNode;
                     node = tree.findCategory(0, node + 1))
                    visit(Home{block, group, node});
            }
    }
    // The leaf of each group at a position, from the outermost group to the innermost; none for "Other".
    void leavesAt(Position position, List list, std::vector<Home>& leaves) const;
    const Group& group(const Home& home) const { return content_.blocks[home.block][home.group]; }
    QmdsId category(const Home& home) const { return group(home).tree->category(home.node); }
    MemberId member(const Home& home) const;
    const Member& own(const Home& home) const;
    bool isSummary(const Home& home) const;
    // The level of a group's innermost headings on its axis, and the positions below each of its leaves.
    int innermostLevel(int block, int group) const { return places_[block].groups[group].level; }
    Position inner(int block, int group) const { return places_[block].groups[group].inner; }
    Position firstOf(int block) const { return places_[block].first; }
    int blockAt(Position actual) const;
    MemberId otherMember() const;

  private:
    struct GroupPlace {
        Position inner = 1;  // positions for each of its leaves
        int level = 0;       // of its innermost headings
    };
    struct BlockPlace {
        Position first = 0, count = 0;
        int levels = 0;
        std::vector<GroupPlace> groups;
        Position last() const { return first + count - 1; }
    };

    const Listing* listing(List list) const;  // null: all positions
    Position leafAt(Position actual, int block, int group) const;
    template <class Places>
    Position findFirst(PoolNumber expression, Places&& firstOf) const;
    int boundary(Position before, Position behind) const;
    Position total() const;
    Span listed(Span actual, List list) const;

    AxisId id_;
    GridState& state_;
    AxisContent content_;
    std::vector<BlockPlace> places_;
    Marks marks_;
    Gathered gathered_;
    std::optional<Listing> shown_, shares_;  // none: nothing is hidden; no 80/20
    Position other_ = NoPosition;            // where "Other" stands in the current list
    mutable MemberId otherMember_ = 0;
    mutable std::unordered_map<std::uint64_t, std::uint32_t>
        keys_;  // of nested positions: the outer key, the inner one
    std::vector<PoolNumber> remembered_;
    std::uint64_t version_ = 0;
    mutable std::set<QmdsId> dimensions_;
    mutable std::uint64_t dimensionsOf_ = ~std::uint64_t{0};  // the version for which they were worked out
    mutable bool hasHidden_ = false;
    mutable std::uint64_t hasHiddenOf_ = ~std::uint64_t{0};  // likewise
};

}  // namespace grid
