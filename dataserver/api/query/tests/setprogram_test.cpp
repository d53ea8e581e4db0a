#include "dataserver/api/query/tests/queryfixture.h"

namespace {

struct Case {
    const char* program;
    const char* answer;
    std::uint32_t options = 0;
};

class SetProgram : public QueryOnDriver {};
ON_ALL_DRIVERS(SetProgram);

TEST_P(SetProgram, FindsCategoriesByTheirPlace) {
    const Case cases[] = {
        {"children Drinks", "Tea Ale Cola"},
        {"children Drinks", "Tea<Drinks Ale<Drinks Cola<Drinks", SetReturnParents},
        {"children Tea", ""},
        {"step children All", "Gifts"},
        {"parents Tea", "Drinks Gifts"},
        {"step parents Gifts", "All"},
        {"set member Tea", "Tea"},
        {"descendants All Item", "Tea Ale Cola Bread Cheese Salt"},
        {"descendants All 0", "Tea Ale Cola Bread Cheese Salt"},
        {"descendants Tea 0", "Tea"},
        {"descendants All -2", "Tea Ale Cola Bread Cheese Salt Tea Cheese"},
        {"all descendants All Group", "All Drinks Food"},
        {"all descendants Drinks 0", "Drinks<0 Tea<Drinks Ale<Drinks Cola<Drinks", SetReturnParents},
        {"ancestors Ale Group", "Drinks"},
        {"ancestors Ale 0", "All"},
        {"ancestors All 0", "All"},
        {"ancestors Tea -2", "All Gifts"},
        {"all ancestors Ale 0", "Ale Drinks All"},
        {"full subtree All 0", "All Drinks Tea Ale Cola Food Bread Cheese Salt Gifts Tea Cheese"},
        {"progeny All 1 1", "Drinks Food"},
        {"progeny All 0 2", "Tea Cheese"},
        {"progeny Tea 1 0", "Tea"},
        {"progeny Tea 1 1", ""},
        {"all progeny All 1 1", "All Drinks Food"},
        {"all progeny Drinks 1 255; delete member 0", "Tea Ale Cola"},
        {"progeny plus leaves All 1 5", "Tea Ale Cola Bread Cheese Salt"},
        {"progeny plus leaves Tea 1 3", "Tea"},
        {"find All ^.ea$ 0 0", "Tea"},
        {"find 0 s 1 2", "Drinks Cheese Gifts Totals Sales Costs"},
        {"find Food alt 2 0; find All hot 12 3; union", "Salt Tea"},
        {"set member Tea; set member Bread; union; ancestors of set Group", "Drinks Food"},
        {"children Drinks; ancestors of set 0", "All"},
        {"parents Tea; descendents of set Item", "Tea"},
        {"children All; descendents of set Item", ""},
        {"set member All; progeny of set at level Item 0", "Tea Ale Cola Bread Cheese Salt"},
        {"set member All; progeny of set at level Item Group", "Tea<All Ale<All Cola<All Bread<All Cheese<All Salt<All",
         SetReturnParents},
        {"children All; progeny of set at depth 1 0", "Tea Ale Cola Bread Cheese Salt"},
        {"set member All; progeny of set plus leaves at depth 4 1", "Tea Ale Cola Bread Cheese Salt"},
    };
    for (const auto& [program, answer, options] : cases) EXPECT_EQ(runSet(program, options), answer) << program;
}

TEST_P(SetProgram, CombinesSets) {
    const Case cases[] = {
        {"children Drinks; set member Tea; union", "Tea Ale Cola Tea"},
        {"children Drinks; set member Tea; union; distinct", "Tea Ale Cola"},
        {"children Drinks; children Gifts; intersection", "Tea"},
        {"children Drinks; children Gifts; difference", "Ale Cola"},
        {"children Drinks; children Tea; intersection", ""},
        {"children Tea; children Drinks; union", "Tea Ale Cola"},
        {"children Gifts; children Ever; cross product", "Tea/Y1 Tea/Y2 Cheese/Y1 Cheese/Y2"},
        {"children Gifts; children Ever; cross product; set member Tea; set member Y2; cross product; difference",
         "Tea/Y1 Cheese/Y1 Cheese/Y2"},
        {"children Drinks; extract members 1 9", "Ale Cola"},
        {"children Drinks; extract members 2 1", ""},
        {"children Drinks; replace member 1 Salt; insert member 0 Bread; insert member 9 Food; delete member 1",
         "Bread Salt Cola Food"},
        {"children Drinks; count", "0=3"},
        {"named set 7; set member Tea; set member Ale; named set end; load 7", "Tea Ale"},
        {"children Drinks; store 1; load 1; load 1; union", "Tea Ale Cola Tea Ale Cola"},
    };
    for (const auto& [program, answer, options] : cases) EXPECT_EQ(runSet(program, options), answer) << program;
}

// Sales in the first year: Tea 9, Ale 7, Cola 7, Bread -2, Cheese 0, Salt none.
#define SALES "; domain Sales; domain Y1; query"
#define ITEMS "descendants All Item" SALES

TEST_P(SetProgram, ComparesAndRanksMembers) {
    constexpr std::uint32_t Values = SetReturnValues, Ranks = SetReturnRankPositions, Ties = SetReturnAllTies;
    const Case cases[] = {
        {ITEMS "; evaluate", "Tea=9 Ale=7 Cola=7 Bread=-2 Cheese=0 Salt=-", Values},
        {ITEMS "; evaluate", "Tea=9 Ale=7 Cola=7 Bread=-2 Cheese=0 Salt=0", Values | SetUseMissing},
        {ITEMS "; sort 0", "Bread Cheese Ale Cola Tea Salt"},
        {ITEMS "; sort 1", "Tea Cola Ale Cheese Bread Salt"},
        {"children Food; push text 0 2; sort 1", "Salt Cheese Bread"},
        {"push number 2; store value 1; " ITEMS "; top count 1", "Tea=9#1 Ale=7#2", Values | Ranks},
        {"push number 2; store value 1; " ITEMS "; top count 1", "Tea=9#1 Ale=7#2 Cola=7#2", Values | Ranks | Ties},
        {"push number 4; store value 1; " ITEMS "; top count 1", "Tea#1 Ale#2 Cola#2 Cheese#4", Ranks},
        {"push number 5; store value 1; " ITEMS "; top count 1", "Tea Ale Cola Cheese Bread", Ties},
        {"push number 3; store value 1; set member Salt; set member Salt; set member Tea; union; union" SALES
         "; top count 1",
         "Tea#1 Salt#2 Salt#3", Ranks},  // members without a value share no rank
        {"push number 0; store value 1; " ITEMS "; top count 1", "Tea Ale Cola Cheese Bread Salt"},
        {"push number 2.9; store value 1; " ITEMS "; bottom count 1", "Bread Cheese"},
        {"push number 99; store value 1; " ITEMS "; bottom count 1", "Bread Cheese Ale Cola Tea Salt"},
        {"push number 16; store value 1; " ITEMS "; top sum 1", "Tea Ale"},
        {"push number 17; store value 1; " ITEMS "; top sum 1", "Tea Ale Cola"},
        {"push number 0; store value 1; " ITEMS "; top sum 1", "Tea Ale Cola Cheese Bread"},
        {"push number 5; store value 1; " ITEMS "; bottom sum 1", "Bread Cheese Ale"},
        {"push number 50; store value 1; " ITEMS "; top percentile 1", "Tea Ale"},  // 10.5 of 21
        {"push number 100; store value 1; " ITEMS "; top percentile 1", "Tea Ale Cola"},
        {"push number 10; store value 1; " ITEMS "; bottom percentile 1", "Bread Cheese Ale"},
        // All below zero: the target is, too.
        {"push number 60; store value 1; children Drinks" SALES "; negate; top percentile 1", "Ale Cola"},
        {ITEMS "; push number 7; eq; filter", "Ale Cola"},
        {ITEMS "; push number 8; lt; filter", "Ale Cola Bread Cheese"},
        // Between: the second comparison looks at the sales again, not at the first answer.
        {ITEMS "; mark current value; push number 0; ge; filter; use current value; push number 7; le; filter",
         "Ale=7 Cola=7 Cheese=0", Values},
        {"children Drinks; push text 0 2; push string ^.?o; match 1; filter", "Cola"},
        {"children Drinks; push text 0 2; push string a; mismatch 0; filter", ""},
        {"children Drinks; push text 0 3; push string \"\"; match 12; filter", "Cola"},  // has no alias
        {"children Drinks; push text Tea 3; push string hot; match 0; filter", "Tea Ale Cola"},
        {ITEMS "; sum", "0=21"},
        {ITEMS "; min set", "0=-2"},
        {ITEMS "; max set", "0=9"},
        {ITEMS "; avg", "0=3.5"},
        {"children Drinks" SALES "; std", "0=0.94"},
        {"set member Salt" SALES "; std", "0=-"},
        {ITEMS "; is_null; any", "0=1"},
        {ITEMS "; is_null; not; all", "0=0"},
        {"children Tea" SALES "; all", "0=1"},
        // Members above the average of all.
        {"children Drinks; children Drinks" SALES "; avg; domain Sales; domain Y1; query; lt; filter", "Tea"},
        {"domain Tea; domain Sales; query", "0=10"},
    };
    for (const auto& [program, answer, options] : cases) EXPECT_EQ(runSet(program, options), answer) << program;
}

// The programs of the client's subsets and filters, instruction by instruction as it writes them.
TEST_P(SetProgram, AnswersTheProgramsOfClients) {
    const Case cases[] = {
        // Hierarchy filters, ended as each run of a filter is.
        {"set member Tea; distinct", "Tea"},
        {"set member All; progeny of set plus leaves at depth 2 1; distinct", "Tea Ale Cola Bread Cheese Salt"},
        {"progeny plus leaves All 1 2; distinct", "Tea Ale Cola Bread Cheese Salt"},
        {"all descendants All 0; all descendants All Group; difference; distinct", "Tea Ale Cola Bread Cheese Salt"},
        {"all descendants All Item; descendants All Item; difference; distinct", "All Drinks Food"},
        {"parents Ale; descendents of set Item; distinct", "Tea Ale Cola"},
        {"full subtree All Group; distinct", "All Drinks Food Gifts Tea Cheese"},
        {"all progeny Drinks 1 9; distinct", "Drinks<0 Tea<Drinks Ale<Drinks Cola<Drinks", SetReturnParents},
        // A lone "union" has nothing to unite.
        {"set member Tea; union; distinct", "error 49"},
        // Refined, by attribute, by name.
        {"children Drinks; ancestors of set Group; distinct", "Drinks"},
        {"descendants All Item; extract members 0 4; distinct", "Tea Ale Cola Bread Cheese"},
        {"descendants All Item; all descendants Gifts 0; intersection; distinct", "Tea Cheese"},
        {"descendants All Item; all descendants Gifts 0; difference; distinct", "Ale Cola Bread Salt"},
        {"descendants All Item; push text 0 2; push string Sal; match 13; filter; distinct", ""},
        {"descendants All Item; push text 0 2; push string Salt; match 13; filter; distinct", "Salt"},
        {"find All a 4 2; distinct", "All Ale"},
        // Value filters; the root of the members' dimension stands beside the member.
        {"push number 2; store value 1; descendants All Item; domain All; domain Sales; domain Y1; query; top count 1; "
         "distinct",
         "Tea Ale Cola", SetReturnAllTies},
        {"push number 50; store value 1; descendants All Item; domain All; domain Sales; domain Y1; query; "
         "bottom percentile 1; distinct",
         "Bread Cheese Ale Cola"},
        {"descendants All Item; domain All; domain Sales; domain Y1; query; mark current value; push number 0.0; gt; "
         "filter; distinct",
         "Tea Ale Cola"},
        {"descendants All Item; domain All; domain Sales; domain Y1; query; mark current value; push number 0.0; ge; "
         "filter; use current value; push number 7.0; le; filter; distinct",
         "Ale Cola Cheese"},
        // Custom subsets: by names in either text, by measure, by count, with single members taken out and added.
        {"descendants All 0; store 1; load 1; push text 0 2; push string a; match 6; filter; load 1; push text 0 1; "
         "push string \"\"; match 12; filter; intersection; load 1; push text 0 1; push string a; match 6; filter; "
         "union; "
         "distinct",
         "Ale"},
        {"children Drinks; domain Y1; domain Sales; query; store value 218; load value 218; is_null; push number 0; "
         "load value 218; push number 7.5; ge; iff; filter; distinct",
         "Tea"},
        {"descendants All 0; domain Y1; domain Sales; query; store value 218; load value 218; is_null; push number 0; "
         "load value 218; push number -1.0; ge; load value 218; push number 7.5; le; and; iff; filter; distinct",
         "Ale Cola Cheese"},
        {"descendants All 0; domain Y1; domain Sales; query; is_null; not; filter; distinct",
         "Tea Ale Cola Bread Cheese"},
        {"push number 2; store value 191; descendants All 0; domain Y1; domain Sales; query; top count 191; distinct",
         "Tea Ale"},
        {"all progeny Drinks 1 255; delete member 0; push text 0 2; push string a; match 2; filter; set member Tea; "
         "difference; set member Salt; set member Bread; union; union; distinct",
         "Ale Cola Salt Bread"},
    };
    for (const auto& [program, answer, options] : cases) EXPECT_EQ(runSet(program, options), answer) << program;
}

TEST_P(SetProgram, TellsWhatIsWrongWithAProgram) {
    const Case cases[] = {
        {"children Drinks; push measure 1", "error 48"},
        {"condition 1", "error 48"},
        {"union", "error 49"},
        {"count", "error 49"},
        {"store 1", "error 49"},
        {"children Drinks; intersection", "error 49"},
        {"children Drinks; add; evaluate", "error 49"},
        {"children Drinks; count; push number 1; add", "error 49"},
        {"", "error 54"},
        {"children Drinks; children Food", "error 54"},
        {"children Drinks; push number 1.5; filter", "error 159"},
        {"children Drinks; push number 1.5; any", "error 159"},
        {"children Drinks; filter", "error 160"},
        {"push number 1; filter", "error 160"},
        {"children Drinks; push number 1; store value 1; filter", "error 160"},
        {"children Drinks; replace member 3 Tea", "error 161"},
        {"children Drinks; delete member 3", "error 161"},
        {"children Drinks; push number 1; store value 0; filter", "error 162"},
        {"children Drinks; push number 1; top count 0", "error 162"},
        {"children Drinks; descendents of set 0", "error 162"},
        {"children All; progeny of set at level 0 0", "error 162"},
        {"children All; progeny of set at depth 1 1", "error 162"},
        {"children Drinks; push text 0 2; push string a; match 16; filter", "error 162"},
        {"children Drinks; push text 0 2; push string (; match 0; filter", "error 2120"},
        {"children Drinks; set member Y1; cross product; ancestors of set 0", "error 163"},
        {"children Drinks; set member Y1; cross product; delete member 0", "error 163"},
        {"children Drinks; load value 5; filter", "error 164"},
        {"children Drinks; use current value; filter", "error 164"},
        {"load 9", "error 165"},
        {"named set 3; children Drinks; distinct; named set end", "error 166"},
        {"children Drinks; push number 1; top count 1", "error 168"},
        {"push missing; store value 1; children Drinks; push number 1; top sum 1", "error 168"},
        {"children Drinks; set member Y1; cross product; children Drinks; union", "error 169"},
        {"children Drinks; push number 1; mark current value; evaluate", "error 170"},
        {"children Drinks; push number 1; mark current value; top count 1", "error 170"},
    };
    for (const auto& [program, answer, options] : cases) EXPECT_EQ(runSet(program, options), answer) << program;
}

TEST_P(SetProgram, KeepsStoredSetsForItsConnectionOnly) {
    QmdsConnection other = open(settings.file("shop.mdc"));
    ASSERT_NE(other, 0);
    EXPECT_EQ(runSet("children Drinks; store 4; set member Salt"), "Salt");
    EXPECT_EQ(runSet("load 4"), "Tea Ale Cola");
    std::swap(cube, other);
    EXPECT_EQ(runSet("load 4"), "error 165");
}

// What is written through the connection shows in the next query.
TEST_P(SetProgram, FollowsTheChangesOfACubeThatIsWritten) {
    using namespace shopcube;
    ASSERT_EQ(qmdsClose(cube), StatusOk);
    const auto path = settings.file("shop.mdc");
    cube =
        qmdsAlter(client, path.c_str(), nullptr, CreateSubcube, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    ASSERT_EQ(cube, 1) << explain(0);
    EXPECT_EQ(runSet("children Drinks"), "Tea Ale Cola");
    std::uint16_t relation = 0;
    EXPECT_EQ(qmdsRelationOf(cube, Drinks, Bread, &relation), StatusOk);
    EXPECT_EQ(relation, 8);
    constexpr QmdsId beer = 99;
    const QmdsCategory record{beer, Item, Products, 0, 0, 0, 0, 0, 0};
    ASSERT_EQ(qmdsInsertCategory(cube, &record), StatusOk) << explain(cube);
    ASSERT_EQ(qmdsInsertDrill(cube, Drinks, beer, 0), StatusOk) << explain(cube);
    EXPECT_EQ(runSet("children Drinks"), "Tea Ale Cola 99");
    EXPECT_EQ(qmdsRelationOf(cube, beer, All, &relation), StatusOk);
    EXPECT_EQ(relation, 4);
    EXPECT_EQ(runSet("descendants All Item", SetSuppressNulls), "Tea Ale Cola Bread Cheese");
}

}  // namespace
