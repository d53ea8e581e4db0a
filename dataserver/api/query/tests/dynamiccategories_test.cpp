/*
 * Makes, changes, disables and removes categories on an open connection, and checks what reads,
 * cell queries, contexts and set programs then see of them. The fixture's helpers all go through
 * qmdsSetDynamicAlternateHierarchy: a list or a program gives the members, and an id without
 * anything else removes the category. Steps within a test build on each other, because new ids
 * count up from First and a query context stays until the next one is set.
 */
#include "dataserver/api/query/tests/queryfixture.h"

namespace {

using namespace shopcube;

class DynamicCategoriesTest : public QueryTest {
  protected:
    using QueryTest::QueryTest;

    // The new category's id, or 0 and the connection has the error.
    QmdsId add(const char* name, const void* members, bool isProgram = false, QmdsId dimension = Products) {
        const std::uint32_t flags = 0;
        const QmdsKindText texts[] = {{name, 2}, {name, 0}, {nullptr, 14}};
        const QmdsMemberSet set{members, isProgram};
        QmdsId id = 0;
        qmdsSetDynamicAlternateHierarchy(cube, &id, dimension, &flags, texts, &set);
        return id;
    }
    // Takes the members by value to append the closing 0. An empty list is therefore just that 0,
    // and is a valid one.
    QmdsId addList(const char* name, std::vector<QmdsId> members) {
        members.push_back(0);
        return add(name, members.data());
    }
    QmdsId addProgram(const std::string& program) { return add("Found", assemble(program).data(), true); }
    QmdsStatus remove(QmdsId id) { return qmdsSetDynamicAlternateHierarchy(cube, &id, 0, nullptr, nullptr, nullptr); }

    // The flush has to stay between the query and the reading of the value, since it completes
    // queries that are still pending.
    std::string cell(std::vector<QmdsId> categories) {
        categories.push_back(0);
        QmdsValue value;
        if (qmdsQuery(cube, categories.data(), &value) != StatusOk) return failure();
        EXPECT_EQ(qmdsFlushQueries(cube), StatusOk);
        return describe(value);
    }
    template <class Read>
    std::vector<QmdsId> list(Read read, QmdsId id, std::uint8_t mainLinks) {
        // The slots start as 99, so a count higher than the number of ids really written shows up
        // as a 99 in the comparison.
        std::vector<QmdsId> ids(8, 99);
        std::uint16_t count = 0;
        EXPECT_EQ(read(cube, id, ids.data(), 8, mainLinks, &count), StatusOk) << explain(cube);
        ids.resize(count);
        return ids;
    }

    // The id that a connection gives its first dynamic category; the following ones count up from
    // it.
    static constexpr QmdsId First = 0xD0000001;
};

class DynamicCategories : public DynamicCategoriesTest, public testing::WithParamInterface<DriverKind> {
  protected:
    DynamicCategories() : DynamicCategoriesTest(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Driver, DynamicCategories, testing::Values(DriverKind::Able, DriverKind::Local), driverName);

TEST_P(DynamicCategories, ShowUpInEveryRead) {
    QmdsCategory record;
    ASSERT_EQ(qmdsGetCategory(cube, Tea, &record), StatusOk);
    // Saved because the record is overwritten by later reads. Tea gets one more parent from each
    // of the two new categories, hence the 2 added below.
    const auto parentsBefore = record.parents;
    ASSERT_EQ(addList("Mix", {Tea, Bread}), First) << explain(cube);
    EXPECT_EQ(addList("Other", {Tea}), First + 1);

    ASSERT_EQ(qmdsGetCategory(cube, First, &record), StatusOk);
    EXPECT_EQ(record.dimension, Products);
    EXPECT_EQ(record.flags, textFlag(0) | textFlag(2));
    EXPECT_EQ(record.children, 2);
    EXPECT_EQ(record.alternateParents, 1);
    ASSERT_EQ(qmdsFindCategory(cube, Products, "Mix", &record), StatusOk);
    EXPECT_EQ(record.id, First);
    ASSERT_EQ(qmdsGetCategory(cube, Tea, &record), StatusOk);
    EXPECT_EQ(record.parents, parentsBefore + 2);
    ASSERT_EQ(qmdsGetCategory(cube, All, &record), StatusOk);
    // Gifts was there before; Mix and Other make three.
    EXPECT_EQ(record.alternateChildren, 3);

    using Ids = std::vector<QmdsId>;
    // The last argument picks the kind of link. A dynamic category has main links to its members
    // and an alternate one to the root, so each direction is full for one value and empty for the
    // other.
    EXPECT_EQ(list(qmdsGetChildren, First, 1), (Ids{Tea, Bread}));
    EXPECT_EQ(list(qmdsGetChildren, First, 0), Ids());
    EXPECT_EQ(list(qmdsGetParents, First, 0), Ids{All});
    EXPECT_EQ(list(qmdsGetParents, First, 1), Ids());
    EXPECT_EQ(list(qmdsGetChildren, All, 0), (Ids{Gifts, First, First + 1}));
    EXPECT_EQ(list(qmdsGetParents, Bread, 1), (Ids{Food, First}));
    EXPECT_EQ(list(qmdsGetParents, Bread, 0), Ids());
    char text[16];
    EXPECT_EQ(qmdsGetText(cube, First, 2, text, sizeof text), StatusOk);
    EXPECT_STREQ(text, "Mix");
    // A text kind that was never given is reported as not found, not as a failed call.
    EXPECT_EQ(qmdsGetText(cube, First, 3, text, sizeof text), StatusNotFound);
    EXPECT_EQ(error(cube), Error::NameNotFound);
    std::uint32_t classBits = 0;
    EXPECT_EQ(qmdsGetCategoryClass(cube, First, 0, &classBits), StatusOk);
    EXPECT_EQ(classBits, 2u);
    const auto id = std::to_string(First);
    EXPECT_EQ(runSet("children " + id), "Tea Bread");
    // Members are listed again under each parent: Tea appears below Gifts, Mix and Other.
    EXPECT_EQ(runSet("find All Mix 0 0"), id);
    EXPECT_EQ(runSet("full subtree All Group"),
              "All Drinks Food Gifts Tea Cheese " + id + " Tea Bread " + std::to_string(First + 1) + " Tea");

    EXPECT_EQ(remove(First + 1), StatusOk);
    // The id of a removed category isn't given out again, so the next one is First + 2 although
    // First + 1 is gone.
    EXPECT_EQ(addList("Next", {Ale}), First + 2);
    EXPECT_EQ(qmdsGetCategory(cube, First + 1, &record), StatusFailed);
    EXPECT_EQ(error(cube), Error::NotFound);
    // Removing Other also took away its link to Tea; Next holds Ale alone and adds none.
    EXPECT_EQ(list(qmdsGetParents, Tea, 1), (Ids{Drinks, Gifts, First}));

    EXPECT_EQ(qmdsClose(cube), StatusOk);
    cube = open(settings.file("shop.mdc"));
    // Starts as 1 so that the 0 must come from the call. The categories end with their connection:
    // after reopening the same file, the root has Gifts as its one alternate child.
    std::uint8_t exists = 1;
    EXPECT_EQ(qmdsIsDynamicAlternateHierarchy(cube, First, &exists), StatusOk);
    EXPECT_EQ(exists, 0);
    EXPECT_EQ(list(qmdsGetChildren, All, 0), Ids{Gifts});
}

// A parent and its child are both members; the child's rows count once.
TEST_P(DynamicCategories, StandInQueriesLikeOthers) {
    const QmdsId mix = addList("Mix", {Drinks, Tea}), none = addList("None", {});
    ASSERT_EQ(none, First + 1) << explain(cube);
    // Tea lies within Drinks, so the answer is the 26 of Drinks and not 26 + 10.
    EXPECT_EQ(cell({mix, Sales}), "26");
    EXPECT_EQ(cell({mix, Y1, Sales}), "23");
    // A category without members gives null, not 0.
    EXPECT_EQ(cell({none, Sales}), "-");

    if (kind == DriverKind::Local) {
        // Three products by two measures fill six values, with the measure changing fastest: 26
        // and 12 for Mix, 10 and 2 for Tea, then two nulls for the empty category.
        const QmdsId products[] = {mix, Tea, none, 0}, measures[] = {Sales, Costs, 0};
        const QmdsId* const lists[] = {products, measures, nullptr};
        QmdsValue values[6];
        ASSERT_EQ(qmdsVQuery(cube, lists, values), StatusOk) << explain(cube);
        std::string found;
        for (const auto& value : values) found += describe(value) + " ";
        EXPECT_EQ(found, "26 12 10 2 - - ");

        const QmdsId context[] = {mix, 0}, cell[] = {Sales, 0};
        QmdsId format = 0;
        EXPECT_EQ(qmdsGetCellFormatID(cube, context, cell, &format), StatusOk) << explain(cube);
        // The format comes from the measure in the cell; the dynamic category in the context
        // doesn't alter it.
        EXPECT_EQ(format, Sales);
    }

    // An id of 0 makes the list empty, which clears the context; the end of this test relies on
    // that.
    const auto context = [&](QmdsId id) {
        const QmdsId ids[] = {id, 0};
        return qmdsSetQueryContext(cube, ids);
    };
    ASSERT_EQ(context(mix), StatusOk) << explain(cube);
    EXPECT_EQ(cell({Sales}), "26");
    // The context also holds inside set programs: the years give 23 and 3, which add up to Mix's
    // 26.
    EXPECT_EQ(runSet("children Ever; domain Sales; query; evaluate", SetReturnValues), "Y1=23 Y2=3");
    const auto program = assemble("domain Sales; domain Y1; query");
    QmdsValue value;
    ASSERT_EQ(qmdsXQuery(cube, nullptr, program.data(), 1, 0, &value, nullptr, nullptr, nullptr), StatusOk);
    EXPECT_EQ(describe(value), "23");
    ASSERT_EQ(context(none), StatusOk);
    ASSERT_EQ(qmdsXQuery(cube, nullptr, program.data(), 1, 0, &value, nullptr, nullptr, nullptr), StatusOk);
    EXPECT_EQ(describe(value), "-");
    // A context passed with the call holds for that query alone. Afterwards the connection is back
    // to the empty category, so Sales is null again.
    const QmdsId inContext[] = {mix, Y2, 0};
    ASSERT_EQ(qmdsXQuery(cube, inContext, program.data(), 1, 0, &value, nullptr, nullptr, nullptr), StatusOk);
    EXPECT_EQ(cell({Sales}), "-");  // the context is what it was
    ASSERT_EQ(context(0), StatusOk);
    // A number in place of the null shows that the context is gone.
    EXPECT_EQ(cell({Sales}), "26");

    // Of a disabled one nothing is seen, and its cells are errors.
    const QmdsId enabled[] = {none, 0};
    // The list names what stays enabled, so leaving Mix out disables it. The query for its cell
    // still succeeds, and the error is in the value.
    EXPECT_EQ(qmdsEnableDynamicAlternateHierarchy(cube, enabled), StatusOk);
    EXPECT_EQ(cell({mix, Sales}), "state8");
    EXPECT_EQ(list(qmdsGetChildren, All, 0), (std::vector<QmdsId>{Gifts, none}));
    EXPECT_EQ(context(First + 9), StatusFailed);
    EXPECT_EQ(error(cube), Error::NotFound);
}

TEST_P(DynamicCategories, TakeTheirMembersFromPrograms) {
    const QmdsId best =
        addProgram("push number 2; store value 1; descendants All Item; domain Sales; query; top count 1");
    // The program stores 2 under number 1, and top count 1 takes its amount from there, not the 1
    // itself. That leaves two members, Tea with 10 and Ale with 8, and the cell gives 18.
    ASSERT_EQ(best, First) << explain(cube);
    EXPECT_EQ(runSet("children " + std::to_string(best)), "Tea Ale");
    EXPECT_EQ(cell({best, Sales}), "18");

    // Another program; the texts stay.
    const auto program = assemble("children Food");
    const QmdsMemberSet members{program.data(), 1};
    // An existing id with null flags and texts changes the members alone. The category keeps its
    // id, and the search by name still finds it.
    QmdsId id = best;
    ASSERT_EQ(qmdsSetDynamicAlternateHierarchy(cube, &id, Products, nullptr, nullptr, &members), StatusOk);
    EXPECT_EQ(runSet("children " + std::to_string(best)), "Bread Cheese Salt");
    EXPECT_EQ(runSet("find All Found 0 2"), std::to_string(best));

    // A program is refused for what it leaves as well as for what it contains: years are no
    // products, the root can't be a member, and nothing is stored under 9 on this connection.
    const struct {
        const char* program;
        Error error;
    } refused[] = {
        {"children Ever", Error::MemberOfOtherDimension},
        {"descendants All 999", Error::MemberOfOtherDimension},
        {"set member All", Error::RootAsMember},
        {"push measure 1", Error::InvalidInstruction},
        {"load 9", Error::NamedSetMissing},
    };
    for (const auto& [text, expected] : refused) {
        EXPECT_EQ(addProgram(text), 0u);
        EXPECT_EQ(error(cube), expected) << text;
    }
}

TEST_P(DynamicCategories, RefuseWhatCannotBeAMember) {
    const QmdsId first = addList("First", {Tea});
    const std::pair<QmdsId, Error> refused[] = {
        {All, Error::RootAsMember}, {first, Error::DynamicAsMember}, {Y1, Error::MemberOfOtherDimension}};
    for (const auto& [member, expected] : refused) {
        // The wrong member comes after a valid one, so one bad entry refuses the whole list and no
        // category is left behind.
        EXPECT_EQ(addList("Wrong", {Ale, member}), 0u);
        EXPECT_EQ(error(cube), expected);
    }
    // Sales does belong to this dimension; it is the dimension that takes no dynamic categories.
    const QmdsId sales[] = {Sales, 0};
    EXPECT_EQ(add("Wrong", sales, false, Measures), 0u);
    EXPECT_EQ(error(cube), Error::DynamicRefused);
    EXPECT_EQ(remove(first + 7), StatusFailed);
    EXPECT_EQ(error(cube), Error::NotFound);
}

// A driver that can't take a group for a category.
TEST_F(DynamicCategoriesTest, NeedADriverThatKnowsGroups) {
    // With this driver, removing an unknown id is an invalid argument, where the drivers above
    // report that it isn't found.
    EXPECT_EQ(remove(First), StatusFailed);
    EXPECT_EQ(error(cube), Error::InvalidArgument);
    EXPECT_EQ(addList("Mix", {Tea, Bread}), 0u);
    EXPECT_EQ(error(cube), Error::CannotConnect);
    // Without members there is nothing to group, so the category is accepted even here.
    EXPECT_NE(addList("Empty", {}), 0u);
}

}  // namespace
