/*
 * Runs each way to build a SetQuery against the small shop cube and compares the members with a
 * list written by hand. The cases go from relatives in the hierarchy through names and values to
 * unions, intersections and differences. OpenCube::run sends each query to the server, except an
 * empty one. A new kind of query needs just one more row in the table.
 */
#include "client/support/setquery.h"

#include "client/support/tests/opencube.h"
#include "dataserver/api/query/tests/shopcube.h"

namespace support {
namespace {

using namespace shopcube;
using qmds::Link;

TEST(SetQuery, AsksForWhatItsNameSays) {
    const OpenCube shop(shopcube::build);
    // The common start of many rows: Tea, Ale, Cola, Bread, Cheese and Salt, in this order. The
    // range rows count on it, as range goes by position.
    const SetQuery items = SetQuery::descendants(All, Item);
    // Limits a value condition to the first year. Without it both years count: Ale has 7 in the
    // first year but 8 in all.
    const QmdsId firstYear[] = {0, Y1};
    // Positions in range count from 0 and both ends belong to it, so 1 to 2 are Ale and Cola. Salt
    // has no value and passes no value condition, not even "below 1". For topPercent the sum is 10
    // + 8 + 8 - 1 + 1 = 26, and 30 percent of it is 7.8, which Tea reaches alone with 10. In a
    // union a member stays where it first came: Salt, then Tea. Names match without regard to case
    // unless matchCase is set, so "c" then finds neither Cola nor Cheese.
    const struct {
        const char* what;
        SetQuery query;
        std::vector<QmdsId> answer;
    } cases[] = {
        {"children", SetQuery::children(All), {Drinks, Food}},
        {"alternate children", SetQuery::children(All, Link::Alternate), {Gifts}},
        {"parents", SetQuery::parents(Bread), {Food}},
        {"alternate parents", SetQuery::parents(Gifts, Link::Alternate), {All}},
        {"siblings", SetQuery::siblings(Salt, Item), {Bread, Cheese, Salt}},
        {"ancestors", SetQuery::ancestors(Ale), {All}},
        {"ancestors at a level", SetQuery::ancestors(Ale, Group), {Drinks}},
        {"lowest descendants", SetQuery::descendants(Food), {Bread, Cheese, Salt}},
        {"with descendants", SetQuery::withDescendants(Drinks), {Drinks, Tea, Ale, Cola}},
        {"subtree", SetQuery::subtree(All, Group), {All, Drinks, Food, Gifts, Tea, Cheese}},
        {"at depth", SetQuery::atDepth(All, 1), {Drinks, Food}},
        {"at depth or end", SetQuery::atDepthOrEnd(Drinks, 2), {Tea, Ale, Cola}},
        {"below an alternate link", SetQuery::atDepth(All, 2, Link::Alternate), {Tea, Cheese}},
        {"with depth", SetQuery::withDepth(All, 1), {All, Drinks, Food}},
        {"above a level", SetQuery::aboveLevel(All, Item), {All, Drinks, Food}},
        {"below a level", SetQuery::belowLevel(All, Group), {Tea, Ale, Cola, Bread, Cheese, Salt}},
        {"ancestors of all", SetQuery::of(std::vector<QmdsId>{Tea, Ale}).ancestorsOfAll(Group), {Drinks}},
        {"descendants of all", SetQuery::of(All).descendantsOfAll(Item, Group), {Tea, Ale, Cola, Bread, Cheese, Salt}},
        {"depth below all", SetQuery::of(All).depthBelowAll(2, 1), {Tea, Ale, Cola, Bread, Cheese, Salt}},
        {"depth or end", SetQuery::children(All).depthOrEndBelowAll(2), {Tea, Ale, Cola, Bread, Cheese, Salt}},
        {"range", items.range(1, 2), {Ale, Cola}},

        {"anywhere", items.named("E", Match::Anywhere), {Tea, Ale, Bread, Cheese}},
        {"at start", items.named("c", Match::AtStart), {Cola, Cheese}},
        {"matched case", items.named("c", Match::AtStart, NameKind::Long, {.matchCase = true}), {}},
        {"at end", items.named("a", Match::AtEnd), {Tea, Cola}},
        {"whole", items.named("ale", Match::Whole), {Ale}},
        {"signs in a name are no wildcards", items.named("C*a", Match::Whole), {}},
        {"wildcards", items.named("C*a", Match::Anywhere, NameKind::Long, {.wildcards = true}), {Cola}},
        {"short name", items.named("o", Match::Anywhere, NameKind::Short), {Tea, Ale}},
        {"short name, else the long one", items.named("o", Match::Anywhere, NameKind::ShortElseLong), {Tea, Ale, Cola}},
        {"nothing hides behind a zero byte", items.named({"Ale\0\1\1", 6}, Match::Whole), {Ale}},
        {"find", SetQuery::find(Drinks, "l", Match::Anywhere), {Ale, Cola}},
        {"find everywhere", SetQuery::find(0, "y", Match::AtStart), {Y1, Y2}},
        {"find by short name", SetQuery::find(All, "hot", Match::Whole, NameKind::Short), {Tea}},
        {"find by either", SetQuery::find(All, "ea", Match::Anywhere, NameKind::ShortElseLong), {Bread}},

        // In the first year 9, 7, 7, -2, 0 and nothing; in both 10, 8, 8, -1, 1 and nothing.
        {"above", items.where(Sales, Comparison::Above, 8), {Tea}},
        {"at least", items.where(Sales, Comparison::AtLeast, 8), {Tea, Ale, Cola}},
        {"below", items.where(Sales, Comparison::Below, 1), {Bread}},
        {"at most", items.where(Sales, Comparison::AtMost, 0, firstYear), {Bread, Cheese}},
        {"equal", items.where(Sales, Comparison::Equal, 7, firstYear), {Ale, Cola}},
        {"between", items.between(Sales, 1, 8), {Ale, Cola, Cheese}},
        {"with a value", items.withValue(Sales), {Tea, Ale, Cola, Bread, Cheese}},
        {"top with ties", items.top(2, Sales), {Tea, Ale, Cola}},
        {"bottom", items.bottom(1, Sales), {Bread}},
        {"percent of the sum", items.topPercent(30, Sales), {Tea}},
        {"top of a top", items.top(5, Sales).bottom(1, Costs), {Tea}},
        {"members named twice count once", (items | items).top(4, Sales), {Tea, Ale, Cola, Cheese}},

        {"union", SetQuery::of(Salt) | items.top(1, Sales) | SetQuery::of(Salt), {Salt, Tea}},
        {"intersection", items & SetQuery::children(Gifts), {Tea, Cheese}},
        {"difference", items - SetQuery::children(Drinks), {Bread, Cheese, Salt}},
        {"what names nothing stays so", SetQuery::of(QmdsId{0}).named("a", Match::Anywhere).top(3, Sales), {}},
        {"and takes nothing away", (items - SetQuery()).range(0, 0) | SetQuery(), {Tea}},
    };
    // Lists are compared, not sets, so the order of the members and any repetition count here. A
    // failed row doesn't stop the others, and its message starts from the row's name.
    for (const auto& [what, query, answer] : cases) EXPECT_EQ(shop.run(query), answer) << what;
}

}  // namespace
}  // namespace support
