// Questions put together at random, held against plain loops over the categories.
#include <algorithm>
#include <functional>
#include <limits>
#include <optional>

#include "client/support/tests/opencube.h"
#include "client/support/tests/randomcube.h"

namespace support {
namespace {

using qmds::Link;
using Set = std::set<QmdsId>;

// The answer is a set, so it says nothing about the order in which the query gives its members.
// The text is for the message of a failure.
struct Question {
    SetQuery query;
    Set answer;
    std::string text;
};

// Builds a query and its expected answer side by side: each step that extends the SetQuery does
// the same to the Set with a plain loop. It keeps references, so model and cube must outlive it,
// and it draws from the model's random numbers.
class Questions {
  public:
    // The values come from the server too, one cell at a time, so the questions check filters and
    // ranks against them but not the sums themselves. A category without a value gets no entry in
    // values_.
    Questions(RandomCube& model, const OpenCube& cube) : model_(model), cube_(cube) {
        for (const auto& [id, category] : model.categories) {
            const QmdsId cell[] = {id, RandomCube::Amount, 0};
            QmdsValue value;
            EXPECT_EQ(qmdsQuery(cube.cube, cell, &value), qmds::StatusOk);
            EXPECT_EQ(qmdsFlushQueries(cube.cube), qmds::StatusOk);
            if (qmds::isPresent(value.state)) values_[id] = qmds::unpack(value).toDouble();
        }
    }

    // The depth limits the nesting: at 0 only relatives is left, which ends the recursion. From
    // any(3) a question combines up to eight relatives. Left and right are drawn in statements of
    // their own, which fixes the order of their draws.
    Question any(int depth) {
        if (depth == 0 || below(4) == 0) return relatives();
        if (below(2) == 0) return refined(any(depth - 1));
        Question left = any(depth - 1);
        const Question right = any(depth - 1);
        switch (below(3)) {
            case 0:
                left.answer.insert(right.answer.begin(), right.answer.end());
                return {left.query | right.query, left.answer, "(" + left.text + " | " + right.text + ")"};
            case 1:
                std::erase_if(left.answer, [&](QmdsId id) { return !right.answer.contains(id); });
                return {left.query & right.query, left.answer, "(" + left.text + " & " + right.text + ")"};
            default:
                std::erase_if(left.answer, [&](QmdsId id) { return right.answer.contains(id); });
                return {left.query - right.query, left.answer, "(" + left.text + " - " + right.text + ")"};
        }
    }

  private:
    std::size_t below(std::size_t limit) { return model_.below(limit); }
    const RandomCube::Category& category(QmdsId id) const { return model_.categories.at(id); }
    Set listed(const std::vector<QmdsId>& ids) const { return {ids.begin(), ids.end()}; }

    // Walks over links (main, alternate) until `ends`; collects the ends, or all that it meets.
    using Ends = std::function<bool(QmdsId, unsigned depth)>;
    // Goes no further than an end, even if more ends lie behind it. With `all`, whatever is met is
    // collected, also on branches that never reach an end; without it such branches give nothing.
    // A category reached on two paths is walked twice, and met keeps it once.
    void walk(QmdsId id, bool down, std::array<bool, 2> links, const Ends& ends, bool all, Set& met,
              unsigned depth = 0) const {
        const bool isEnd = ends(id, depth);
        if (isEnd || all) met.insert(id);
        if (isEnd) return;
        for (const std::size_t link : {0, 1})
            if (links[link])
                for (const QmdsId next : (down ? category(id).children : category(id).parents)[link])
                    walk(next, down, links, ends, all, met, depth + 1);
    }
    // With a level, a branch ends at the first category of that level, which may be the start
    // itself. With level 0 it ends where the walked links run out: a category with alternate
    // children only is an end for descendants but not for subtree, which passes alternate as true.
    Set down(QmdsId id, QmdsId level, bool all, bool alternate = false) const {
        Set met;
        walk(
            id, true, {true, alternate},
            [&](QmdsId each, unsigned) {
                if (level != 0) return category(each).level == level;
                return category(each).children[0].empty() && (!alternate || category(each).children[1].empty());
            },
            all, met);
        return met;
    }
    // Goes over main links alone, so a category whose only parent is an alternate one gives an
    // empty set, unless it is an end itself.
    Set up(QmdsId id, QmdsId level) const {
        Set met;
        walk(
            id, false, {true, false},
            [&](QmdsId each, unsigned) {
                return level == 0 ? each == RandomCube::Root : category(each).level == level;
            },
            false, met);
        return met;
    }
    // So many steps down, the first one over `link`. orEnd: or where the main links end before.
    Set steps(QmdsId id, unsigned count, std::size_t link, bool orEnd, bool all) const {
        Set met;
        if (all || count == 0) met.insert(id);
        if (count == 0) return met;
        // If the first step is to go over alternate links, a category that has alternate children
        // isn't an end yet, though it has no main ones.
        if (orEnd && category(id).children[0].empty() && (link == 0 || category(id).children[1].empty()))
            met.insert(id);
        // The link holds for the first step alone: with link 1 and count 2 the result is the main
        // children of the alternate children.
        for (const QmdsId child : category(id).children[link]) met.merge(steps(child, count - 1, 0, orEnd, all));
        return met;
    }

    Question relatives() {
        // Mostly from the top, where answers are long.
        const auto id = static_cast<QmdsId>(RandomCube::Root + (below(3) != 0 ? 0 : below(RandomCube::Categories + 1)));
        // About a third of the questions get level 0; the others get 21 to 23.
        const auto level =
            static_cast<QmdsId>(below(3) == 0 ? 0 : RandomCube::FirstLevel + 1 + below(RandomCube::Levels));
        const std::size_t link = below(2);
        const auto linkKind = static_cast<Link>(link);
        const auto depth = static_cast<std::uint8_t>(1 + below(3));
        const auto& [ownLevel, name, shortName, children, parents] = category(id);
        // Reads like " 100 22/2'" for Root, level 22, depth 2 and alternate links. It names all of
        // them, whichever the chosen case uses.
        const std::string where = " " + std::to_string(id) + " " + std::to_string(level) + "/" + std::to_string(depth) +
                                  (link == 0 ? "" : "'");
        switch (below(11)) {
            case 0:
                return {SetQuery::of(id), {id}, "of" + where};
            case 1:
                return {SetQuery::children(id, linkKind), listed(children[link]), "children" + where};
            case 2:
                return {SetQuery::parents(id, linkKind), listed(parents[link]), "parents" + where};
            case 3:
                return {SetQuery::descendants(id, level), down(id, level, false), "descendants" + where};
            case 4:
                return {SetQuery::withDescendants(id, level), down(id, level, true), "with descendants" + where};
            case 5:
                return {SetQuery::subtree(id, level), down(id, level, true, true), "subtree" + where};
            case 6:
                return {SetQuery::ancestors(id, level), up(id, level), "ancestors" + where};
            case 7:
                return {SetQuery::atDepth(id, depth, linkKind), steps(id, depth, link, false, false),
                        "at depth" + where};
            case 8:
                return {SetQuery::atDepthOrEnd(id, depth, linkKind), steps(id, depth, link, true, false),
                        "at depth or end" + where};
            case 9:
                return {SetQuery::withDepth(id, depth, linkKind), steps(id, depth, link, false, true),
                        "with depth" + where};
            default: {
                // One or two small letters. The names are in small letters as well, so starts_with
                // agrees with a search that ignores case.
                const std::string text = model_.word().substr(below(2));
                Set found;
                for (const QmdsId each : down(id, 0, true, true))
                    if (category(each).name.starts_with(text)) found.insert(each);
                return {SetQuery::find(id, text, Match::AtStart), found, "find " + text + where};
            }
        }
    }

    // Adds one condition to the query and erases from the answer whatever fails the same condition
    // in plain code.
    Question refined(Question of) {
        auto& [query, answer, text] = of;
        const auto keep = [&](SetQuery next, const std::string& how, const std::function<bool(QmdsId)>& stays) {
            std::erase_if(answer, [&](QmdsId id) { return !stays(id); });
            return Question{std::move(next), answer, text + how};
        };
        // Whole numbers from -6 to 9, somewhat wider than the leaf values of -4 to 7, so limits
        // are also hit exactly.
        const double number = static_cast<double>(below(16)) - 6;
        // Callers pick `missing` so that it fails the comparison: -1000 is never above number and
        // 1000 never at most number, so a category without a value drops out.
        const auto valueOr = [this](QmdsId id, double missing) {
            const auto found = values_.find(id);
            return found == values_.end() ? missing : found->second;
        };
        // Of those that have a value, whoever has fewer than `count` better ones stays.
        const auto best = [&](int count, double sign) {
            // A copy, as keep erases from the answer while the test runs; each member is ranked
            // among all that were there before. The returned lambda captures by value because best
            // has returned by the time it is called.
            const Set all = answer;
            return [=, this](QmdsId id) {
                const auto isBetter = [&](QmdsId other) {
                    // A sign of -1 turns the order round for bottom. With values 9, 7, 7 and a
                    // count of 2, each 7 has one better member, so all three stay, just as
                    // OpenCube::run asks for all ties.
                    return values_.contains(other) && values_.at(other) * sign > values_.at(id) * sign;
                };
                return values_.contains(id) && std::count_if(all.begin(), all.end(), isBetter) < count;
            };
        };
        constexpr QmdsId amount = RandomCube::Amount;
        const int count = static_cast<int>(1 + below(5));
        const std::string word = model_.word().substr(below(2));
        switch (below(8)) {
            case 0:
                // withValue comes first to match best, where members without a value neither stay
                // nor count as better.
                return keep(query.withValue(amount).top(count, amount), ".top" + std::to_string(count), best(count, 1));
            case 1:
                return keep(query.withValue(amount).bottom(count, amount), ".bottom" + std::to_string(count),
                            best(count, -1));
            case 2:
                return keep(query.where(amount, Comparison::Above, number), ".above" + std::to_string(number),
                            [&](QmdsId id) { return valueOr(id, -1000) > number; });
            case 3:
                return keep(query.where(amount, Comparison::AtMost, number), ".at most" + std::to_string(number),
                            [&](QmdsId id) { return valueOr(id, 1000) <= number; });
            case 4:
                // Both limits belong to the range. A missing value fails at the first comparison
                // already.
                return keep(query.between(amount, number, number + 4), ".between" + std::to_string(number),
                            [&](QmdsId id) { return valueOr(id, 1000) <= number + 4 && valueOr(id, -1000) >= number; });
            case 5:
                return keep(query.withValue(amount), ".with value", [&](QmdsId id) { return values_.contains(id); });
            case 6:
                return keep(query.named(word, Match::Anywhere), ".named " + word,
                            [&](QmdsId id) { return category(id).name.find(word) != std::string::npos; });
            default:
                // Where there is a short name, the long one isn't looked at, even if it ends in
                // the word.
                return keep(query.named(word, Match::AtEnd, NameKind::ShortElseLong), ".short " + word, [&](QmdsId id) {
                    const auto& [level, name, shortName, children, parents] = category(id);
                    return (shortName.empty() ? name : shortName).ends_with(word);
                });
        }
    }

    RandomCube& model_;
    const OpenCube& cube_;
    // Holds no entry for a category without a value, so a missing key isn't the same as 0.
    std::map<QmdsId, double> values_;
};

// Eight cubes get 300 questions each. The cube is built before the first question is drawn, as
// both use the model's random numbers, and the seed in the message tells which cube to build
// again.
TEST(SetQuery, GivesWhatPlainLoopsGive) {
    for (unsigned seed = 1; seed <= 8; ++seed) {
        RandomCube model(seed);
        const OpenCube cube([&](QmdsClient client, const std::string& path) { model.build(client, path); });
        Questions questions(model, cube);
        int answered = 0;
        for (int i = 0; i < 300; ++i) {
            const Question question = questions.any(3);
            const auto found = cube.run(question.query);
            EXPECT_EQ(Set(found.begin(), found.end()), question.answer) << "cube " << seed << ": " << question.text;
            // The sets compared above hide a member that is given twice; the plain count shows it.
            EXPECT_EQ(found.size(), question.answer.size()) << "a category comes twice: " << question.text;
            answered += found.size() > 1;
            // Stops at the first failure, which also covers one from building or opening the cube.
            if (testing::Test::HasFailure()) return;
        }
        // Empty answers on both sides would agree as well, so more than 50 of the 300 must have at
        // least two members.
        EXPECT_GT(answered, 50) << "too many questions ask for nothing";
    }
}

}  // namespace
}  // namespace support
