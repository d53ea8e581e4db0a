/*
 * Tests searching categories by a pattern, stepping forwards through the matches and back through
 * those already found. first starts a search and keeps its pattern; next and previous pass that
 * pattern on, so a test can change it between two steps. Each step gives either a label or the
 * number of a message as text, so one comparison covers both outcomes.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/categorysearch.h"
#include "builder/engine/dimension/tests/testdimension.h"

namespace engine {
namespace {

class CategorySearchTest : public testing::Test {
  protected:
    // Gives labels of what is found, or the message's name.
    std::string first(CategorySearchSettings settings) {
        pattern = settings.pattern;
        // These texts stand for no restriction, so a test names a dimension or level just when it
        // wants to narrow the search.
        if (settings.dimension.empty()) settings.dimension = "All dimensions";
        if (settings.level.empty()) settings.level = "All levels";
        Ref<Category> found;
        return answer(LoomCatFindFirst(settings, found), found);
    }
    std::string next(bool matchCase = false) {
        Ref<Category> found;
        return answer(LoomCatGenericFind(found, pattern, matchCase), found);
    }
    std::string previous() {
        Ref<Category> found;
        return answer(LoomCatGenericFindPrev(found, pattern, false), found);
    }
    static std::string answer(Outcome error, Ref<Category> found) {
        return error == MessageId::None ? CategoryGetLabelOrCode(found) : std::to_string(static_cast<int>(error.id()));
    }
    static Ref<Dimension> fill(const char* name, std::initializer_list<const char*> cities) {
        const Ref<Dimension> dimension = makeDimension(name, {"City"});
        for (const char* city : cities)
            makeCategory({RootPrimaryDrill(dimension->root), level(dimension, "City")}, city);
        return dimension;
    }

    TestModel model;
    std::string pattern;
};

TEST_F(CategorySearchTest, GoesForthAndBackThroughAllDimensions) {
    const Ref<Dimension> east = fill("East", {"Salem", "Boston", "salt"});
    fill("West", {"Dallas", "SALINAS"});
    // Case is ignored here, and the search passes from East on to West.
    EXPECT_EQ(first({.pattern = "^sal"}), "Salem");
    EXPECT_EQ(next(), "salt");
    EXPECT_EQ(next(), "SALINAS");
    EXPECT_EQ(next(), "35008");
    // The failed step forwards didn't move the position: it is still at SALINAS, and the one
    // before is salt.
    EXPECT_EQ(previous(), "salt");
    EXPECT_EQ(previous(), "Salem");
    EXPECT_EQ(previous(), "35009");

    // Deleted ones are passed over; a changed case tests the history again.
    EXPECT_EQ(next(), "salt");
    ASSERT_EQ(CategoryDelete(ParentFindKeyKid(RootPrimaryDrill(east->root), "Salem")), MessageId::None);
    EXPECT_EQ(previous(), "35009");
    pattern = "^SAL";
    // With case counted, salt no longer fits the pattern, so the step goes on to SALINAS.
    EXPECT_EQ(next(true), "SALINAS");

    EXPECT_EQ(first({.pattern = "a", .dimension = "West"}), "Dallas");
    EXPECT_EQ(first({.pattern = "a", .dimension = "West", .level = "City"}), "Dallas");
    EXPECT_EQ(first({.pattern = "a", .dimension = "North"}), "35007");
    EXPECT_EQ(first({.pattern = "a", .field = SearchField{9}}), "35010");
    // An open bracket alone is no valid pattern. After that failure there is no search that next
    // could continue.
    EXPECT_EQ(first({.pattern = "(", .dimension = "West"}), "35517");
    EXPECT_EQ(next(), "35006");
    EXPECT_EQ(first({.pattern = "a", .abort = [] { return true; }}), "34818");
}

TEST_F(CategorySearchTest, RemembersTheLast500) {
    const Ref<Dimension> many = fill("Many", {});
    for (int i = 0; i < 510; ++i)
        makeCategory({RootPrimaryDrill(many->root), level(many, "City")}, "C" + std::to_string(i));
    EXPECT_EQ(first({.pattern = "C[0-9]"}), "C0");
    // Starting at C0, 509 steps reach C509.
    for (int i = 1; i < 510; ++i) next();
    std::string last, found;
    while ((found = previous()) != "35009") last = found;
    // C10 to C509 are exactly 500 finds; the ten oldest, C0 to C9, have been dropped.
    EXPECT_EQ(last, "C10");
}

}  // namespace
}  // namespace engine
