// Random axes against a plain walk over all their positions.
#include "client/grid/axis.h"

#include <algorithm>
#include <random>

#include "client/grid/axisview.h"
#include "client/grid/gridstate.h"
#include "client/grid/tests/gridfixture.h"

namespace grid {
namespace {

// What the plain walk knows of one actual position. Level 0, the innermost, comes first in the
// lists by level, and the innermost group comes first in totals.
struct Walked {
    int levels = 0;
    bool beginsBlock = false;
    std::vector<int> headings;  // by level: a number for each heading, wherever it stands
    std::vector<MemberId> members;
    std::vector<bool> totals;  // by group: its heading repeats the one over it
    HideReasons hidden;
};

class AxisTest : public GridTest {
  protected:
    // A plain remainder of a generator with a fixed seed, so each run of the tests sees the same
    // axes and a failing round can be repeated. The count has to be above 0.
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }

    // Makes a tree as a list in which each entry is followed by those below it. With only four
    // categories a child often repeats its parent, which makes it a total.
    MemberTree::Outline randomOutline(int deepest) {
        constexpr QmdsId categories[] = {salescube::Drinks, salescube::Tea, salescube::Ale, salescube::Bread};
        MemberTree::Outline outline;
        std::uint32_t depth = 1;
        for (int count = 1 + below(6); count > 0; --count) {
            outline.push_back({categories[below(4)], state->members.add(), depth});
            // The next entry goes at most one level deeper than this one, since a deeper jump
            // would leave it without a parent. After depth 2 with a deepest of 3, the next depth
            // is 1, 2 or 3.
            depth = 1 + below(std::min<int>(depth + 1, deepest));
        }
        return outline;
    }

    AxisContent randomContent() {
        AxisContent content;
        for (int blocks = below(3) + 1; blocks > 0; --blocks) {
            Block& block = content.blocks.emplace_back();
            for (int groups = below(3) + 1; groups > 0; --groups) {
                Group& group = block.emplace_back();
                group.tree = std::make_shared<MemberTree>(randomOutline(1 + below(3)));
                // Half of the time a group gets one level more than its tree is deep, so that even
                // its deepest leaves have to extend over two levels.
                group.levels.resize(group.tree->depth() + below(2));
            }
        }
        return content;
    }

    // One entry for each position, by nested loops.
    std::vector<Walked> walk(const AxisContent& content, const Axis::Marks& marks) {
        std::vector<Walked> all;
        int nextHeading = 0;
        for (const Block& block : content.blocks) {
            Walked walked;
            walked.beginsBlock = true;
            // All positions of a block are copies of the same start and inherit beginsBlock, so it
            // is taken back below for all but the first.
            const std::size_t first = all.size();
            addGroups(block, block.size(), walked, nextHeading, all);
            for (std::size_t i = first + 1; i < all.size(); ++i) all[i].beginsBlock = false;
        }
        // Marks count by actual position, so they can be added only when the whole list stands.
        for (std::size_t i = 0; i < all.size(); ++i)
            if (marks) all[i].hidden |= (*marks)[i];
        return all;
    }

    // Works from the outermost group, the last of the block, inwards. Each leaf of a group runs
    // through all groups inside it, and a position is complete when no group is left.
    void addGroups(const Block& block, std::size_t count, const Walked& outside, int& nextHeading,
                   std::vector<Walked>& all) {
        if (count == 0) {
            all.push_back(outside);
            return;
        }
        const Group& group = block[count - 1];
        const MemberTree::Outline outline = group.tree->outline();
        std::vector<std::pair<int, MemberTree::Entry>> way;  // the headings over the entry at hand
        for (std::size_t i = 0; i < outline.size(); ++i) {
            // Drops what doesn't stand over this entry: at depth 2 only the heading of depth 1 is
            // kept. The number given next is new on each pass, so a member that repeats under
            // several outer headings has a different heading under each.
            way.resize(outline[i].depth - 1);
            way.emplace_back(nextHeading++, outline[i]);
            if (i + 1 < outline.size() && outline[i + 1].depth > outline[i].depth) continue;  // no leaf
            Walked walked = outside;
            walked.levels += group.levelCount();
            std::vector<int> headings;
            std::vector<MemberId> members;
            for (int depth = group.levelCount(); depth >= 1; --depth) {  // from the innermost level
                // Levels below the leaf's own depth repeat the leaf. With three levels and a leaf
                // at depth 2, depths 3 and 2 both give the leaf and depth 1 its parent, so the two
                // inner levels share one heading number.
                const auto& [heading, entry] = way[std::min<std::size_t>(depth, way.size()) - 1];
                headings.push_back(heading);
                members.push_back(entry.member);
                // One hidden heading at any level hides the whole position.
                if (state->members[entry.member].hidden) walked.hidden |= HideReason::User;
            }
            // Inner groups come later in the recursion but have the lower levels, so they go in
            // front of what is there.
            walked.headings.insert(walked.headings.begin(), headings.begin(), headings.end());
            walked.members.insert(walked.members.begin(), members.begin(), members.end());
            // Compares the leaf with the heading directly over it. A leaf at the top of its tree
            // has none and is no total.
            walked.totals.insert(walked.totals.begin(),
                                 way.size() > 1 && way[way.size() - 2].second.category == way.back().second.category);
            addGroups(block, count - 1, walked, nextHeading, all);
        }
    }

    // The highest level at which a heading begins here. The first position of a block gives the
    // number of levels, one more than any heading has. Otherwise both positions lie in the same
    // block and have equally many levels, so the lists can be compared level by level.
    static int startOf(const std::vector<Walked>& all, std::size_t i) {
        if (all[i].beginsBlock) return all[i].levels;
        for (int level = all[i].levels - 1; level >= 0; --level)
            if (all[i].headings[level] != all[i - 1].headings[level]) return level;
        return -1;
    }
    // A heading ends where the next position begins another one, so the answer is taken from
    // there. The end of a block or of the axis counts as the number of levels.
    static int endOf(const std::vector<Walked>& all, std::size_t i) {
        return i + 1 == all.size() || all[i + 1].beginsBlock ? all[i].levels : startOf(all, i + 1);
    }
    // The same where only some are listed.
    static int startOf(const std::vector<Walked>& all, const std::vector<std::size_t>& listed, std::size_t place) {
        // Positions left out since the previous listed one count as well. If 0 and 3 are listed
        // and an outer heading began at 1, it has to show as beginning at 3.
        int starts = 0;
        for (std::size_t i = place == 0 ? 0 : listed[place - 1] + 1; i <= listed[place]; ++i)
            starts = std::max(starts, startOf(all, i));
        return starts;
    }
    static int endOf(const std::vector<Walked>& all, const std::vector<std::size_t>& listed, std::size_t place) {
        // The mirror image: looks from this position up to the one before the next listed, or to
        // the end of the axis.
        int ends = 0;
        for (std::size_t i = listed[place]; i < (place + 1 < listed.size() ? listed[place + 1] : all.size()); ++i)
            ends = std::max(ends, endOf(all, i));
        return ends;
    }
    static bool isJoined(const Walked& here, int level) {
        return level + 1 < here.levels && here.headings[level] == here.headings[level + 1];
    }
    static Span spanOf(const std::vector<Walked>& all, const std::vector<std::size_t>& listed, Position place,
                       int level) {
        // Heading numbers are unique, so comparing them is enough to stop at a neighbour with the
        // same member. The span counts in listed places, and a heading with hidden positions in
        // its middle is still one span.
        const int heading = all[listed[place]].headings[level];
        const auto isHere = [&](std::size_t each) {
            // Another block may have fewer levels, so the level has to exist before it is read.
            return all[each].levels > level && all[each].headings[level] == heading;
        };
        Span span{place, place};
        while (span.first > 0 && isHere(listed[span.first - 1])) --span.first;
        while (span.last + 1 < static_cast<Position>(listed.size()) && isHere(listed[span.last + 1])) ++span.last;
        return span;
    }

    void check(const Axis& axis, const std::vector<Walked>& all, List list) {
        // Maps places in the tested list to actual positions. For the current list these are the
        // ones without any reason to be hidden.
        std::vector<std::size_t> listed;
        for (std::size_t i = 0; i < all.size(); ++i)
            if (list == List::Actual || !all[i].hidden) listed.push_back(i);
        ASSERT_EQ(axis.count(list), static_cast<Position>(listed.size()));
        for (Position position = 0; position < axis.count(list); ++position) {
            const std::size_t actual = listed[position];
            const Walked& here = all[actual];
            ASSERT_EQ(axis.levels(position, list), here.levels);
            ASSERT_EQ(axis.starts(position, list), startOf(all, listed, position)) << position;
            ASSERT_EQ(axis.ends(position, list), endOf(all, listed, position)) << position;
            for (int level = 0; level < here.levels; ++level) {
                ASSERT_EQ(axis.at(position, level, list), here.members[level]);
                ASSERT_EQ(axis.joined(position, level, list), isJoined(here, level));
                ASSERT_EQ(axis.span(position, level, list), spanOf(all, listed, position, level)) << position;
            }
            if (list == List::Current) {
                ASSERT_EQ(axis.toActual(position), static_cast<Position>(actual));
                ASSERT_EQ(axis.toShown(static_cast<Position>(actual)), position);
            }
        }
    }

    static bool isIn(const Walked& position, const Filter& filter) {
        if (filter.withoutSummaries && position.totals.front()) return false;
        // The innermost group's own total doesn't count here. Totals of {true, false} pass, since
        // 1 isn't more than 1, but {false, true} has one in an outer group and is dropped.
        if (filter.withoutNestedSummaries && std::ranges::count(position.totals, true) > position.totals.front())
            return false;
        // A heading that covers several levels counts at the highest of them. If levels 0 and 1
        // are joined, bit 1 of withoutLevels removes the position and bit 0 doesn't.
        int level = 0;  // of its innermost heading
        while (isJoined(position, level)) ++level;
        return (filter.withoutLevels >> level & 1) == 0;
    }

    void checkView(const Axis& axis, const std::vector<Walked>& all, const Filter& filter) {
        // Two numberings are kept side by side: listed has actual positions, for the walk, and
        // positions has those of the current list, which the view is asked in.
        std::vector<std::size_t> listed;
        std::vector<Position> positions;
        Position position = 0;
        for (std::size_t i = 0; i < all.size(); ++i) {
            if (all[i].hidden) continue;
            if (isIn(all[i], filter)) listed.push_back(i), positions.push_back(position);
            // Counts each position that isn't hidden, also one the filter leaves out.
            ++position;
        }
        const AxisView view(axis, filter);
        ASSERT_EQ(view.count(), static_cast<Position>(listed.size()));
        for (Position index = 0; index < view.count(); ++index) {
            const Walked& here = all[listed[index]];
            ASSERT_EQ(view.position(index), positions[index]);
            ASSERT_EQ(view.index(positions[index]), index);
            // A view names the outermost level at the border of a block, where the walk gives one
            // more, hence the limit.
            ASSERT_EQ(view.starts(index), std::min(startOf(all, listed, index), here.levels - 1)) << index;
            ASSERT_EQ(view.ends(index), std::min(endOf(all, listed, index), here.levels - 1)) << index;
            for (int level = 0; level < here.levels; ++level)
                ASSERT_EQ(view.span(index, level), spanOf(all, listed, index, level)) << index << " " << level;
        }
    }

    // Where each member begins to stand, one after the other.
    void checkNext(const Axis& axis, const std::vector<Walked>& all) {
        std::vector<const Walked*> shown;
        for (const Walked& each : all)
            if (!each.hidden) shown.push_back(&each);
        // Goes through hidden positions, too, so members that are shown nowhere are asked for and
        // have to give no position at all.
        for (const Walked& each : all)
            for (std::size_t level = 0; level < each.members.size(); ++level) {
                std::vector<Position> expected, found;
                // Heading numbers count from 0, so -1 matches none and the first find is always
                // taken. The value is kept over positions without the member.
                int last = -1;
                for (std::size_t i = 0; i < shown.size(); ++i) {
                    const auto place = std::ranges::find(shown[i]->members, each.members[level]);
                    if (place == shown[i]->members.end()) continue;
                    const int heading = shown[i]->headings[place - shown[i]->members.begin()];
                    // A heading over several positions is expected once, at its first shown one,
                    // while the same member under another heading is expected again.
                    if (heading != last) expected.push_back(static_cast<Position>(i));
                    last = heading;
                }
                for (Position at = axis.next(each.members[level]); at != NoPosition;
                     at = axis.next(each.members[level], at))
                    found.push_back(at);
                ASSERT_EQ(found, expected);
            }
    }

    void SetUp() override {
        GridTest::SetUp();
        state = std::make_unique<GridState>(sales(), host, Mode::Reporter);
    }

    std::unique_ptr<GridState> state;

  private:
    std::mt19937 random_{7};
};

TEST_F(AxisTest, AgreesWithAWalkOverAllPositions) {
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        Axis& axis = state->axis(AxisId::Rows);
        const AxisContent content = randomContent();
        // Nested groups multiply their leaves, and the checks walk along spans for each position
        // and level, so large axes are skipped to keep the test quick.
        if (countPositions(content.blocks) > 300) continue;
        // Some members are hidden by the user, in some rounds some positions by their values, too.
        axis.setContent(content);
        // Members are collected during the walk over the axis and changed after it. The content is
        // set already, so the axis also has to notice a change that comes later.
        std::vector<MemberId> hidden;
        axis.forEachMember([&](const Axis::Home& home) {
            if (round % 3 != 0 && below(5) == 0) hidden.push_back(axis.member(home));
        });
        state->members.edit(hidden, [](Member& own) { own.hidden = true; });
        Axis::Marks marks;
        // Together with the test above, the rounds cover all mixtures: round 0 has only marks,
        // round 1 only hidden members, round 4 may have both, and round 3 shows everything.
        if (round % 4 == 0) {
            std::vector<HideReasons> reasons(axis.count(List::Actual));
            for (HideReasons& each : reasons)
                if (below(3) == 0) each = HideReason::Empty;
            marks = std::make_shared<std::vector<HideReasons>>(std::move(reasons));
        }
        // Also done without marks, since the axis is the same in all rounds and would keep those
        // of an earlier one.
        axis.setMarks(marks);
        // Reads the hidden flags from the state, so it has to come after the edit.
        const std::vector<Walked> all = walk(content, marks);
        // A failed ASSERT leaves only the helper it stands in. The wrapper ends the test as well,
        // so that later checks don't add failures that follow from the first.
        ASSERT_NO_FATAL_FAILURE(check(axis, all, List::Actual));
        ASSERT_NO_FATAL_FAILURE(check(axis, all, List::Current));
        ASSERT_NO_FATAL_FAILURE(checkNext(axis, all));
        // The remainder runs through all combinations of the three innermost levels. With 0 the
        // view has to list each shown position.
        ASSERT_NO_FATAL_FAILURE(checkView(axis, all, {.withoutLevels = static_cast<std::uint32_t>(round % 8)}));
        ASSERT_NO_FATAL_FAILURE(checkView(axis, all, {.withoutSummaries = true}));
        ASSERT_NO_FATAL_FAILURE(checkView(axis, all, {.withoutNestedSummaries = true}));
    }
}

}  // namespace
}  // namespace grid
