#include "dataserver/api/query/tests/queryfixture.h"

namespace {

class ExtendedQuery : public QueryOnDriver {
  protected:
    // All that the result says, member by member.
    std::string run(const std::string& program, std::uint32_t options, std::vector<QmdsId> measures = {},
                    const QmdsId* context = nullptr) {
        measures.push_back(0);
        QmdsQueryExResult result;
        if (qmdsQueryEx(cube, context, assemble(program).data(), options,
                        measures.size() > 1 ? measures.data() : nullptr, &result) != StatusOk)
            return failure();
        std::string answer;
        const auto* text = result.texts;
        for (std::uint32_t i = 0; i < result.count; ++i) {
            answer += (i > 0 ? " " : "") + nameOf(result.members[i * result.arity]);
            for (auto** values = result.measureValues; values != nullptr && *values != nullptr; ++values)
                answer += "=" + describe((*values)[i]);
            for (; text != nullptr && text->id == result.members[i]; ++text)
                answer += ":" + std::string(text->text == nullptr ? "" : text->text);
        }
        last = result;
        EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 2, &result), StatusOk);
        return answer;
    }

    QmdsQueryExResult last{};  // its blocks are gone
};
ON_ALL_DRIVERS(ExtendedQuery);

TEST_P(ExtendedQuery, GivesValuesAndTexts) {
    using namespace shopcube;
    EXPECT_EQ(run("children Drinks", 0, {Sales, Costs}), "Tea=10=2 Ale=8=4 Cola=8=6");
    EXPECT_EQ(runSet("load 255"), "Tea Ale Cola");
    EXPECT_EQ(run("children Drinks", QueryReturnTextLabel | QueryReturnTextAlias),
              "Tea:Tea:hot Ale:Ale:cold Cola:Cola:");
    const QmdsId context[] = {Y1, 0};
    EXPECT_EQ(run("children Food", 0, {Sales}, context), "Bread=-2 Cheese=0 Salt=-");
    EXPECT_EQ(run("children Food", 0, {Sales}), "Bread=-1 Cheese=1 Salt=-");
    EXPECT_EQ(run("children Drinks; children Ever; cross product", QueryReturnCategories, {Sales}),
              "Tea=9 Tea=1 Ale=7 Ale=1 Cola=7 Cola=1");
    EXPECT_EQ(run("children Drinks; count", 0), "0");
    EXPECT_EQ(run("children Drinks; push measure 1; filter", 0, {Sales}), "error 1101");
    EXPECT_EQ(run("children Drinks; children Food", 0), "error 54");
}

TEST_P(ExtendedQuery, TellsOfRelatives) {
    using namespace shopcube;
    constexpr std::uint32_t options = SetReturnValues | SetReturnParents | QueryReturnCategories | QueryHasChildren |
                                      QueryHasStepChildren | QueryHasOffspring | QueryHasParents | QueryHasStepParents |
                                      QueryHasForebears;
    QmdsQueryExResult result;
    ASSERT_EQ(qmdsQueryEx(cube, nullptr, assemble("all progeny All 1 1; step children All; union").data(), options,
                          nullptr, &result),
              StatusOk)
        << explain(cube);
    ASSERT_EQ(result.count, 4u);
    const auto* parents = static_cast<QmdsId*>(result.extras[1]);
    EXPECT_EQ(std::vector<QmdsId>(parents, parents + 4), (std::vector<QmdsId>{0, All, All, All}));
    const auto* records = static_cast<QmdsCategory*>(result.extras[2]);
    EXPECT_EQ(records[1].id, Drinks);
    EXPECT_EQ(records[1].level, Group);
    const char* const expected[] = {"1111", "1000", "1111", "0110", "0001", "0111"};
    for (int flag = 0; flag < 6; ++flag) {
        const auto* has = static_cast<std::uint8_t*>(result.extras[3 + flag]);
        std::string found;
        for (int i = 0; i < 4; ++i) found += static_cast<char>('0' + has[i]);
        EXPECT_EQ(found, expected[flag]) << flag;
    }
    EXPECT_EQ(result.extras[9], nullptr);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 2, &result), StatusOk);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 2, &result), StatusOk);
}

class ExtendedQueryCache : public QueryTest {};

TEST_F(ExtendedQueryCache, SparesTheCallerFurtherReads) {
    using namespace shopcube;
    QmdsQueryExResult result;
    constexpr std::uint32_t options = QueryReturnCategories | QueryReturnTextCode | QueryReturnTextAlias;
    ASSERT_EQ(qmdsQueryEx(cube, nullptr, assemble("all descendants All 0").data(), options, nullptr, &result),
              StatusOk);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 2, &result), StatusOk);
    const auto before = driverCalls();
    QmdsCategory record;
    char text[32];
    std::uint16_t length = 0;
    for (const QmdsId id : {Drinks, Tea, Ale, Bread}) {
        EXPECT_EQ(qmdsGetCategory(cube, id, &record), StatusOk);
        EXPECT_EQ(qmdsGetText(cube, id, 0, text, sizeof text), StatusOk);
        EXPECT_EQ(qmdsGetTextLength(cube, id, 3, &length), id == Tea || id == Ale ? StatusOk : StatusNotFound);
    }
    EXPECT_EQ(driverCalls(), before);
    EXPECT_EQ(qmdsGetCategory(cube, All, &record), StatusOk);
    EXPECT_EQ(driverCalls(), before + 1);
}

}  // namespace
