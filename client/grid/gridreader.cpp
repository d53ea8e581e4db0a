/*
 * Builds the content of a report from its XML. readGrid() settles the mode first, since it decides
 * how a Reader takes each axis: in an Explorer report a nested group names its owner and what the
 * user did to single categories, in a Reporter report it lists a tree of members. Names must be in
 * the state's pool before, because numbers in the text are looked up there. The result is
 * returned, but members, orders and the places of sets go straight into the state, even when a
 * later element turns out damaged and support::ReadError is thrown.
 */
#include <algorithm>
#include <string>
#include <utility>

#include "client/grid/explorerfill.h"
#include "client/grid/memberxml.h"
#include "client/grid/settingsxml.h"
#include "client/grid/setxml.h"
#include "client/grid/storedform.h"
#include "client/support/xml.h"

namespace grid {

namespace {

// Limits on what a text may ask for. addMembers() calls itself for each level of categories, so
// the first one also bounds the stack it uses.
constexpr int MostDepth = 200, MostLevels = 200, MostGroups = 64;

class Reader {
  public:
    // `saysMode`: the text names its mode, which else follows from what it has.
    Reader(GridState& state, Mode mode, bool saysMode = true)
        : state_(state), isExplorer_(mode == Mode::Explorer), saysMode_(saysMode) {}

    // A block is dropped when none of its groups could be read, so an axis may end up without
    // blocks. Without a SortController the content keeps its default sort.
    AxisContent readAxis(pugi::xml_node element) {
        AxisContent content;
        content.extent = readExtent(element, "Extent");
        content.headingExtent = readExtent(element, "HeadingExtent");
        const pugi::xml_node other = element.child("CustSuppressionCat");
        content.other = {.format = readFormat(other),
                         .hidden = other.attribute("Hidden").as_bool(),
                         .extent = readExtent(other, "Extent")};
        for (const pugi::xml_node& group : element.children("NestGroup"))
            if (Block block = readBlock(group); !block.empty()) content.blocks.push_back(std::move(block));
        if (const pugi::xml_node sort = element.child("SortController"))
            content.sort = {
                std::string_view(sort.attribute("SortBy").value()) == "values" ? SortBy::Value : SortBy::Label,
                readOrder(sort, "SortOrder", SortOrder::Ascending), state_.pool.parse(sort.attribute("RefIds").value()),
                sort.attribute("AutoSort").as_bool()};
        return content;
    }

    // What stands below a member that the cube lacks takes its place.
    void addMembers(pugi::xml_node parent, std::uint32_t depth, MemberTree::Outline& outline) {
        if (depth > MostDepth) fail("its categories are nested too deeply");
        for (const pugi::xml_node& element : parent.children("Category")) {
            // Most have nothing but their number.
            const bool isPlain = !element.first_attribute().next_attribute() && !element.first_child();
            Member own = isPlain ? Member() : readMember(element, state_.pool);
            if (element.attribute("QueryKey")) {  // the place of a set
                outline.push_back({0, state_.members.add(own), depth});
                // The entry is made even without an InOrder, so the place of the set is known; a
                // set with several places collects one order for each that has one.
                SetOrder& orders = state_.setOrders[own.set];
                if (const pugi::xml_attribute order = element.attribute("InOrder"))
                    orders.push_back(idsOf(split(order.value(), state_.pool)));
                addMembers(element, depth + 1, outline);
                continue;
            }
            own.expression = readExpression(element);
            MemberId shared = 0;
            bool isThere = false;
            // At the end isThere tells of the last number, the one that the children come behind.
            // If the cube lacks it, children of an element at depth 2 are read at depth 2 instead
            // of 3. A calculation counts as there even without a category.
            forEachNumber(element, [&](PoolNumber number) {
                const QmdsId category = state_.pool.id(number);
                isThere = category != 0 || own.expression != 0;
                if (isThere) outline.push_back({category, memberFor(own, shared), depth});
            });
            addMembers(element, isThere ? depth + 1 : depth, outline);
        }
    }

  private:
    // Stored from the outermost group inwards.
    Block readBlock(pugi::xml_node element) {
        // Each group goes to the front, so the innermost one ends up first: A holding B holding C
        // gives C, B, A. A group that can't be used is left out, while the walk goes on to those
        // inside it. A 65th group makes the reading fail.
        Block block;
        for (int count = 0; element; element = element.child("NestGroup")) {
            if (++count > MostGroups) fail("its dimensions are nested too deeply");
            Group group;
            readLevels(element, group);
            if (isExplorer_ ? !readOwner(element, group) : !readMembers(element, group)) continue;
            block.insert(block.begin(), std::move(group));
        }
        return block;
    }

    static void readLevels(pugi::xml_node element, Group& group) {
        group.levels.clear();
        for (const pugi::xml_node& level : element.children("NestLevel")) {
            if (group.levels.size() == MostLevels) fail("a dimension has too many levels");
            group.levels.push_back({readExtent(level, "Extent"), level.attribute("SummaryHidden").as_bool()});
        }
        if (group.levels.empty()) group.levels.emplace_back();
    }

    // ---- Reporter
    bool readMembers(pugi::xml_node element, Group& group) {
        MemberTree::Outline outline;
        addMembers(element, 1, outline);
        // Only a Reporter report can have a place for members and none of them.
        if (!saysMode_ && !element.child("Category")) fail("it doesn't say which dimension an axis has");
        // Nothing is left to show, so readBlock() leaves the group out.
        if (outline.empty()) return false;
        group.tree = std::make_shared<MemberTree>(outline);
        // Every depth of the tree needs its level. Stored levels are never cut: one level and a
        // tree of depth 3 give three, five levels stay five.
        group.levels.resize(std::max<std::size_t>(group.levels.size(), group.tree->depth()));
        return true;
    }

    // Members with nothing of their own need no number yet.
    MemberId memberFor(const Member& own, MemberId& last) {
        // 0 stands for a member without anything of its own. Otherwise the first one of an element
        // is added, and the rest are made from the one before, so "5-900" with a format gives one
        // add() and up to 895 addLike(). The caller's variable starts at 0 for each element.
        if (own == Member()) return 0;
        last = last == 0 ? state_.members.add(own) : state_.members.addLike(last);
        return last;
    }

    // ---- Explorer
    bool readOwner(pugi::xml_node element, Group& group) {
        const PoolNumber number = state_.pool.needed(element);
        cube::Category owner = state_.cube.category(state_.pool.id(number));
        // The dimension's top stands in for an owner that the cube lacks.
        if (!owner) owner = state_.cube.dimension(state_.pool.name(state_.pool.find(number).dimension)).root();
        if (!owner) return false;
        group.owner = owner.id();
        group.dimension = owner.dimension().id();
        if (std::string_view(element.attribute("Path").value()) == "alternate") group.path = Path::Alternate;
        // Order is an index into the state's orders: with three of them, 2 takes the last, while 3
        // or no attribute at all falls through to the numbers in InOrder. There keep() makes equal
        // orders share one copy.
        if (const pugi::xml_attribute order = element.attribute("Order"); order.as_uint(~0u) < state_.orders.size())
            group.order = state_.orders[order.as_uint()];
        else if (const std::vector<PoolNumber> kept = split(element.attribute("InOrder").value(), state_.pool);
                 !kept.empty())
            group.order = state_.keep(idsOf(kept));
        std::vector<Remembered> remembered;
        for (const pugi::xml_node& category : element.children("Category")) readOwnThings(category, group, remembered);
        // Sorted by category, and for the same one the entry that isn't a summary comes first.
        std::ranges::sort(remembered, {},
                          [](const Remembered& each) { return std::pair(each.category, each.isSummary); });
        group.remembered = std::make_shared<std::vector<Remembered>>(std::move(remembered));
        return true;
    }

    void readOwnThings(pugi::xml_node element, Group& group, std::vector<Remembered>& remembered) {
        Member own = readMember(element, state_.pool);
        if (const PoolNumber expression = readExpression(element); expression != 0) {
            own.expression = expression;
            readFollower(element, own, group);
            return;
        }
        // The mark moves from the member into the entry. Left in the member, it would keep
        // memberFor() from seeing that there is nothing else to store.
        const bool isSummary = std::exchange(own.summary, false);
        MemberId shared = 0;
        forEachNumber(element, [&](PoolNumber number) {
            if (const QmdsId category = state_.pool.id(number); category != 0)
                remembered.push_back({category, memberFor(own, shared), isSummary});
        });
    }

    // A follower stands behind a category or behind a calculation read earlier, so the order of
    // elements matters. As equal calculations share an expression, AfterEqual tells which is
    // meant: with 1 the first match is passed over and the second taken, with 0 or no attribute
    // the first.
    void readFollower(pugi::xml_node element, const Member& own, Group& group) {
        Follower follower{state_.members.add(own)};
        const PoolNumber after = state_.pool.parse(element.attribute("After").value());
        follower.category = state_.pool.id(after);
        int equal = element.attribute("AfterEqual").as_int();
        for (const Follower& each : group.followers)
            if (after != 0 && state_.members[each.member].expression == after && equal-- == 0)
                follower.calculation = each.member;
        // What followed a calculation that is gone went with it.
        if (follower.calculation != 0 || !state_.pool.isExpression(after)) group.followers.push_back(follower);
    }

    // What the cube lacks has no place in an order.
    std::vector<QmdsId> idsOf(const std::vector<PoolNumber>& numbers) const {
        std::vector<QmdsId> ids;
        for (const PoolNumber number : numbers)
            if (const QmdsId id = state_.pool.id(number); id != 0) ids.push_back(id);
        return ids;
    }

    // 0: the element stands for categories.
    PoolNumber readExpression(pugi::xml_node element) const {
        const std::string_view text = element.attribute("RefId").value();
        const PoolNumber number = text.starts_with('T') ? state_.pool.parse(text) : 0;
        return state_.pool.isExpression(number) ? number : 0;
    }

    // One number or, in undo texts, many: "5-900,12".
    template <class Visit>
    void forEachNumber(pugi::xml_node element, Visit&& visit) const {
        // Takes one row at a time: "5-900,12" visits 5 to 900, drops six characters and goes on
        // with 12. The last row has no comma behind it, so min() keeps the cut within the text.
        std::string_view text = element.attribute("RefId").value();
        do {
            const std::string_view row = text.substr(0, text.find(','));
            const std::size_t dash = row.find('-');
            const PoolNumber first = state_.pool.parse(row.substr(0, dash));
            const PoolNumber last = dash == row.npos ? first : state_.pool.parse(row.substr(dash + 1));
            if (first == 0 || last < first) fail("there is no category \"" + std::string(row) + "\"");
            for (PoolNumber number = first; number <= last; ++number) visit(number);
            text.remove_prefix(std::min(row.size() + 1, text.size()));
        } while (!text.empty());
    }

    [[noreturn]] static void fail(const std::string& what) {
        throw support::ReadError("The report is damaged: " + what + ".");
    }

    GridState& state_;
    bool isExplorer_, saysMode_;
};

// The first axis with a group decides: a group with RefId names an owner, as in Explorer. Without
// groups, the mere presence of Mode means Reporter; its value isn't read.
Mode readMode(pugi::xml_node specification) {
    for (const pugi::xml_node& axis : specification.children("ReportAxis"))
        if (const pugi::xml_node group = axis.child("NestGroup"))
            return group.attribute("RefId") ? Mode::Explorer : Mode::Reporter;
    return specification.child("ReportSettings").attribute("Mode") ? Mode::Reporter : Mode::Explorer;
}

}  // namespace

MemberTree::Outline readMembers(pugi::xml_node parent, GridState& state) {
    MemberTree::Outline outline;
    Reader(state, Mode::Reporter).addMembers(parent, 1, outline);
    return outline;
}

StoredGrid readGrid(pugi::xml_node specification, GridState& state) {
    StoredGrid grid;
    grid.mode = readMode(specification);
    grid.settings = readSettings(specification.child("ReportSettings"));
    grid.sets = readSets(specification.child("ReportSettings"), state);
    Reader reader(state, grid.mode, !specification.child("ReportSettings").attribute("Mode").empty());
    for (const AxisId id : allAxes) grid.current[static_cast<std::size_t>(id)].axis = id;
    for (const pugi::xml_node& element : specification.children("ReportAxis")) {
        if (!element.attribute("Identifier")) throw support::ReadError("Invalid Report Axis.");
        const std::string_view identifier = element.attribute("Identifier").value();
        const auto id = std::ranges::find(allAxes, identifier, identifierOf);
        if (id == std::end(allAxes)) continue;
        const auto place = static_cast<std::size_t>(*id);
        if (!grid.axes[place].blocks.empty()) continue;  // the first one counts
        grid.axes[place] = reader.readAxis(element);
        const pugi::xml_node sort = element.child("SortController");
        // Only Explorer reports ask for a sort here, and a missing Applied means yes.
        grid.sortAsked[place] = sort && grid.mode == Mode::Explorer && sort.attribute("Applied").as_bool(true);
        constexpr std::int64_t most = MostPositions;
        grid.current[place].position =
            static_cast<Position>(support::readNumber(element, "CurPos", NoPosition, NoPosition, most));
        // At most 200 levels in each of 64 groups, so 12800.
        grid.current[place].level =
            static_cast<int>(support::readNumber(element, "CurLevel", 0, 0, MostLevels * MostGroups));
    }
    return grid;
}

}  // namespace grid
