#include "dataserver/api/query/tests/queryfixture.h"

namespace {

using namespace shopcube;

class CategorySearch : public QueryTest {
  protected:
    std::string search(const char* pattern, std::uint16_t kinds, std::vector<QmdsId> start, std::uint32_t options = 0) {
        start.push_back(0);
        QmdsId match = 0;
        if (qmdsFindFirst(cube, pattern, options, kinds, start.data(), 7, &match) != StatusOk) return failure();
        std::string found;
        while (match != 0) {
            found += (found.empty() ? "" : " ") + nameOf(match);
            EXPECT_EQ(qmdsFindNext(cube, &match), StatusOk);
        }
        EXPECT_EQ(qmdsFindNext(cube, &match), StatusOk);
        EXPECT_EQ(match, 0u);
        return found;
    }
    std::vector<QmdsId> path() {
        std::vector<QmdsId> ids(8);
        std::uint16_t count = 0;
        EXPECT_EQ(qmdsFindPathOfLastMatch(cube, ids.data(), 8, &count), StatusOk);
        ids.resize(count);
        return ids;
    }
};

TEST_F(CategorySearch, FindsMatchAfterMatch) {
    constexpr std::uint16_t Codes = 1, Aliases = 8;
    EXPECT_EQ(search("^.ea", Codes, {All}), "Tea");
    EXPECT_EQ(search("e", Codes, {Food, Drinks}), "Bread Cheese Tea Ale");
    EXPECT_EQ(search("hot|^Cola", Codes | Aliases, {All}), "Tea Cola");
    EXPECT_EQ(search("E", Codes, {All}, 1), "");
    EXPECT_EQ(search("Drinks", Codes, {Drinks}), "Drinks");

    QmdsId match = 0;
    const QmdsId start[] = {Drinks, All, 0};
    ASSERT_EQ(qmdsFindFirst(cube, "Bread", 0, Codes, start, 7, &match), StatusOk);
    EXPECT_EQ(match, Bread);
    EXPECT_EQ(path(), (std::vector<QmdsId>{Bread, Food, All}));
    ASSERT_EQ(qmdsFindFirst(cube, "Drinks", 0, Codes, start, 7, &match), StatusOk);
    EXPECT_EQ(path(), std::vector<QmdsId>{Drinks});

    EXPECT_EQ(search("a", 0, {All}), "error 21");
    EXPECT_EQ(search("a", 0x100, {All}), "error 21");
    EXPECT_EQ(search("a", Codes, {}), "error 21");
    EXPECT_EQ(search("(", Codes, {All}), "error " + std::to_string(static_cast<int>(Error::PatternWrong)));
}

// Whoever wants a query to end gets the same error for every kind, and the next query works.
class Interruption : public QueryOnDriver {
  protected:
    static inline int steps, allowed;
    static std::uint8_t progress(std::uint32_t, void*) { return ++steps <= allowed; }
    static std::uint8_t cancel() { return ++steps > allowed; }

    void expectStopped(const std::function<QmdsStatus()>& query) {
        for (allowed = 0; allowed < 3; ++allowed) {
            steps = 0;
            EXPECT_EQ(query(), StatusFailed);
            EXPECT_EQ(error(cube), Error::Interrupted);
        }
    }
};
ON_ALL_DRIVERS(Interruption);

TEST_P(Interruption, StopsEachKindOfQuery) {
    const auto program = assemble("descendants All Item; domain Sales; query; sort 0; full subtree All 0; union");
    const auto expression = assemble("domain Sales; query; push number 1; add");
    std::vector<std::uint8_t> expressions;
    for (int i = 0; i < 4; ++i) expressions.insert(expressions.end(), expression.begin(), expression.end());
    QmdsCategorySet set;
    QmdsQueryExResult result;
    QmdsValue values[4];
    const auto getSet = [&] { return qmdsGetCategorySet(cube, program.data(), 0, cancel, &set); };
    const auto calculate = [&] {
        return qmdsXQuery(cube, nullptr, expressions.data(), 4, 0, values, nullptr, nullptr, cancel);
    };
    const auto queryEx = [&] {
        return qmdsQueryEx(cube, nullptr, program.data(), QueryReturnTextCode, nullptr, &result);
    };
    expectStopped(getSet);
    if (kind == DriverKind::Plain) expectStopped(calculate);  // others do it themselves, and need fewer steps

    ASSERT_EQ(qmdsRegisterCallback(cube, progress), StatusOk);
    expectStopped(queryEx);
    if (kind == DriverKind::Plain) {
        QmdsId match = 0;
        const QmdsId start[] = {All, 0};
        expectStopped([&] { return qmdsFindFirst(cube, "Salt", 0, 1, start, 7, &match); });
    }
    allowed = 1'000'000;
    EXPECT_EQ(queryEx(), StatusOk) << explain(cube);
    EXPECT_EQ(result.count, 18u);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 2, &result), StatusOk);
}

}  // namespace
