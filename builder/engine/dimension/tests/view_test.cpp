/*
 * Checks what a view shows of a dimension when categories or levels are clipped, cloaked,
 * summarized or suppressed in it, or when an apex cuts it down. The tests apply such a change and
 * then read the status of each region, city and shop as a row of digits, so that its reach over
 * the tree can be seen at once. User classes tie views together: what the view of a parent class
 * hides also limits the views of the classes below it. Further tests cover categories that are
 * added, moved or deleted later, and the rules of the view list.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/testdimension.h"

namespace engine {
namespace {

class ViewTest : public testing::Test {
  protected:
    // Makes two equal halves whose codes tell their place: E, E1, E1s, E2, E2s and the same for W.
    // The ten digits in the expectations follow this order, so the first five belong to E and the
    // last five to W.
    ViewTest() {
        dimension = makeDimension("Places", {"Region", "City", "Shop"});
        path = RootPrimaryDrill(dimension->root);
        for (const char* region : {"E", "W"}) {
            const Ref<Category> parent = makeCategory({path, level(dimension, "Region")}, region, region);
            for (const char* city : {"1", "2"}) {
                const std::string name = std::string(region) + city;
                const Ref<Category> place = makeCategory({parent, level(dimension, "City")}, name, name);
                makeCategory({place, level(dimension, "Shop")}, name + "s", name + "s");
            }
        }
        view = custom("Mine");
    }
    Ref<View> custom(std::string_view name) {
        const Ref<View> made = ViewCreate(0, dimension, ViewKind::Custom);
        ViewSetName(made, name);
        ViewListLink(made);
        return made;
    }
    Ref<Category> at(std::string_view code) const { return DimensionFindCategoryByCatCode(dimension, code); }
    // The statuses of both regions, their cities and shops in the order of the tree.
    std::string shown(Ref<View> through) const {
        std::string statuses;
        TreeWalk walk(path);
        while (const Ref<Category> category = walk.next())
            statuses += static_cast<char>('0' + static_cast<int>(ViewCategoryStatus(through, category)));
        // Each status becomes one digit, the number of its enumerator. An untouched category gives
        // 0; a changed one and those below it mostly get different digits, which shows where a
        // change was made.
        return statuses;
    }
    // A class that sees the dimension through a view of its own.
    Ref<UserClass> userClass(std::string_view name, Ref<UserClass> parent, Ref<View> through) {
        // The view reaches the class through its scope, whose entry pairs it with the dimension.
        // ViewSetUser comes last, when the scope and the parent class are in place.
        const Ref<UserClass> user = createObject<UserClass>(ObjectType::UserClass, 0, name);
        const Ref<Subset> scope = make<Subset>();
        const Ref<SubsetDimension> entry = make<SubsetDimension>();
        edit(entry).dimension = dimension;
        edit(entry).view = through;
        subsetDimensions.addLast(scope, entry);
        modelSubsets.addLast(session().application, scope);
        edit(user).scope = scope;
        edit(user).parent = parent;
        if (parent) subClassesOf.addLast(parent, user);
        EXPECT_EQ(ViewSetUser(through, user), MessageId::None);
        return user;
    }

    TestModel model;
    Ref<Dimension> dimension;
    Ref<Category> path;
    Ref<View> view;
};

TEST_F(ViewTest, EachChangeHasItsReachAndIsTakenBack) {
    struct Case {
        Outcome (*change)(Ref<View>, Ref<Category>);
        // Clipping E gives 5 to E itself and 2 to the four categories below it, while W stays at
        // 0. Suppressing changes one digit only: what lies below a suppressed category remains as
        // it was.
        const char *region, *city;  // after it was done to each of them
    } const cases[] = {
        {ViewClipCategory, "5222200000", "0520000000"},
        {ViewCloakCategory, "7444400000", "0740000000"},
        {ViewSummarizeCategory, "3444400000", "0340000000"},
        {ViewSuppressCategory, "6000000000", "0600000000"},
    };
    for (const Case& c : cases) {
        ASSERT_EQ(c.change(view, at("E")), MessageId::None);
        EXPECT_EQ(shown(view), c.region);
        // The same call a second time takes the change back, so each case leaves a clean view for
        // the next.
        ASSERT_EQ(c.change(view, at("E")), MessageId::None);
        EXPECT_EQ(shown(view), "0000000000");
        ASSERT_EQ(c.change(view, at("E1")), MessageId::None);
        EXPECT_EQ(shown(view), c.city);
        ASSERT_EQ(c.change(view, at("E1")), MessageId::None);
    }
    for (const auto change : {ViewClipCategory, ViewCloakCategory, ViewSuppressCategory})
        EXPECT_EQ(change(view, dimension->root), MessageId::RootCannotLeaveView);
    // The root and the drill path are both refused, but for different reasons.
    EXPECT_EQ(ViewClipCategory(view, path), MessageId::CannotFilterDrillPath);
    // What lies inside comes back as it was.
    ViewCloakCategory(view, at("E1"));
    // E1 was cloaked before its level is clipped, yet it reads 5 like the other cities, and its
    // shop 2. Taking the clip back leaves 0 there, not the cloak.
    ViewClipLevel(view, level(dimension, "City"));
    EXPECT_EQ(shown(view), "0525205252");
    ViewClipLevel(view, level(dimension, "City"));
    EXPECT_EQ(shown(view), "0000000000");
}

TEST_F(ViewTest, AWalkMeetsOnlyWhatIsVisible) {
    const auto visible = [this](Ref<Category> top) {
        std::string codes;
        VisibleWalk walk(view, top);
        while (const Ref<Category> category = walk.next()) codes += CategoryGetCode(category) + ' ';
        return codes;
    };
    ViewSuppressCategory(view, at("E"));
    ViewClipCategory(view, at("E2"));
    ViewCloakCategory(view, at("W1"));
    ASSERT_EQ(CategorySetClipped(at("W2s"), true), MessageId::None);
    // E is suppressed and left out, but the walk still goes on to E1 below it. E2 is clipped and
    // missing with its shop. The cloaked W1 is met like a visible one, and W2s is clipped in the
    // dimension itself, which counts in the view as well.
    EXPECT_EQ(visible(path), "E1 E1s W W1 W1s W2 ");

    // Of a suppressed special, the members count while the data has them.
    const Ref<Category> special = SpecialCreate(0, dimension->root);
    ASSERT_EQ(SpecialLinkPrimary(special, at("W2")), MessageId::None);
    const Ref<Category> group = SpecialCreate(0, dimension->root);
    // Puts special below group, so a walk from group first meets special and then its member W2.
    ASSERT_EQ(SpecialLinkSpecial(special, group), MessageId::None);
    const std::string all = CategoryGetCode(special) + " W2 ";
    EXPECT_EQ(visible(group), all);
    ASSERT_EQ(CategorySetSuppressed(special, true), MessageId::None);
    EXPECT_EQ(visible(group), "");
    markUsed(special);
    EXPECT_EQ(visible(group), "W2 ");
}

TEST_F(ViewTest, TheApexCutsTheRestOff) {
    ViewSuppressCategory(view, at("E2"));
    ASSERT_EQ(ViewSetApex(view, at("E")), MessageId::None);
    // The apex E has 1 and the other half 2. E2 keeps the 6 from being suppressed earlier, so the
    // apex doesn't wipe out changes inside of it.
    EXPECT_EQ(shown(view), "1006022222");
    EXPECT_EQ(ViewCategoryStatus(view, dimension->root), ViewStatus::Excluded);
    // Categories of later builds see it too.
    const Ref<Level> cities = level(dimension, "City");
    EXPECT_EQ(ViewCategoryStatus(view, makeCategory({at("E"), cities}, "new")), ViewStatus::Shown);
    EXPECT_EQ(ViewCategoryStatus(view, makeCategory({at("W"), cities}, "new")), ViewStatus::Excluded);

    // The answers are used up in order: the first deletion is cancelled and leaves the apex in
    // place, the second one goes through.
    model.host.answer(MessageId::DeleteApexOfView, {Answer::No, Answer::Yes});
    EXPECT_EQ(CategoryDelete(at("E")), MessageId::UpdateCancelled);
    EXPECT_EQ(ViewApex(view), at("E"));
    EXPECT_EQ(CategoryDelete(at("E")), MessageId::None);
    EXPECT_EQ(ViewApex(view), dimension->root);
    // Six are left: W with its two cities and their shops, and the city added there above. With
    // the apex back at the root they are all visible again.
    EXPECT_EQ(shown(view), "000000");
    EXPECT_TRUE(model.host.saw(MessageId::ApexMoved));
}

TEST_F(ViewTest, AClassWhoseApexGoesTakesThatOfItsParent) {
    const Ref<View> below = view, above = custom("Above");  // the lower class has the older view
    userClass("Some", userClass("All", {}, above), below);
    ASSERT_EQ(ViewSetApex(above, at("E")), MessageId::None);
    // The lower view was never given an apex; it took over that of the class above.
    ASSERT_EQ(ViewApex(below), at("E"));
    // No answer about the apex is prepared for this deletion, unlike in the test before; it runs
    // with batchSpecifications switched on.
    const Switched<bool> batch(session().batchSpecifications, true);
    ASSERT_EQ(CategoryDelete(at("E")), MessageId::None);
    // Both views must end at the root. The lower one is first in the list, so it mustn't be left
    // with the deleted category that its parent class still had when its turn came.
    for (const Ref<View> through : {above, below}) EXPECT_EQ(ViewApex(through), dimension->root);
}

TEST_F(ViewTest, WhatAClassHidesStaysHiddenBelowIt) {
    const Ref<View> below = custom("Below");
    const Ref<UserClass> all = userClass("All", {}, view);
    userClass("Some", all, below);
    // Also when the lower class begins inside of it, or hides the other half.
    ASSERT_EQ(ViewSetApex(below, at("E1")), MessageId::None);
    ASSERT_EQ(ViewClipCategory(view, at("E")), MessageId::None);
    // Clipping E hides the lower view's apex E1 together with its shop, and what lies outside the
    // apex was excluded already, so nothing remains.
    EXPECT_EQ(shown(below), "2222222222");
    ASSERT_EQ(ViewClipCategory(view, at("E")), MessageId::None);
    // Once the parent's clip is gone, the lower view has its own apex back: 1 for E1, 0 for its
    // shop.
    EXPECT_EQ(shown(below), "2102222222");
    ASSERT_EQ(ViewSetApex(below, {}), MessageId::None);
    ASSERT_EQ(ViewClipCategory(below, at("W")), MessageId::None);
    ASSERT_EQ(ViewSummarizeCategory(view, at("W")), MessageId::None);
    // The lower view's own clip of W stays in force when the parent merely summarizes W: 5 and 2
    // hide more than the parent's change would.
    EXPECT_EQ(shown(below), "0000052222");
    // Another dimension's categories are none of its business.
    const Ref<Dimension> products = makeDimension("Products", {"Line"});
    // The call is accepted, but the category of the other dimension gets no status from this view.
    EXPECT_EQ(ViewCloakCategory(view, RootPrimaryDrill(products->root)), MessageId::None);
    EXPECT_EQ(statusIn(RootPrimaryDrill(products->root)->statuses, view->index), ViewStatus::Shown);
}

TEST_F(ViewTest, AClassNeverSeesWhatItsParentClassHides) {
    const Ref<View> below = custom("Below");
    const Ref<UserClass> all = userClass("All", {}, view);
    userClass("Some", all, below);
    ASSERT_EQ(ViewClipCategory(view, at("E1")), MessageId::None);
    ASSERT_EQ(ViewCloakLevel(view, level(dimension, "Shop")), MessageId::None);
    EXPECT_EQ(shown(below), shown(view));
    // The clip of E1 holds against the cloaked level: its shop stays at 2, while the other three
    // shops get 7.
    EXPECT_EQ(shown(view), "0520700707");
    // The second call that would normally take a change back is refused here, because the change
    // came from the parent class.
    EXPECT_EQ(ViewClipCategory(below, at("E1")), MessageId::AncestorViewRestricts);
    EXPECT_EQ(ViewCloakCategory(below, at("E1")), MessageId::AncestorViewRestricts);
    EXPECT_EQ(ViewCloakLevel(below, level(dimension, "Shop")), MessageId::AncestorViewRestricts);
    // A lower class may narrow its view further than its parent. Once the parent is narrowed to W
    // too, E lies outside of what it can see and can't be chosen.
    EXPECT_EQ(ViewSetApex(below, at("W")), MessageId::None);
    EXPECT_EQ(ViewSetApex(view, at("W")), MessageId::None);
    EXPECT_EQ(ViewSetApex(below, at("E")), MessageId::AncestorViewRestricts);

    const Ref<Category> later = makeCategory({at("E1"), level(dimension, "Shop")}, "later");
    const Ref<Category> other = makeCategory({at("W1"), level(dimension, "Shop")}, "later");
    for (const Ref<View> through : {view, below}) {
        EXPECT_EQ(ViewCategoryStatus(through, later), ViewStatus::Excluded);
        // The cloaked level also applies to shops added later, but below the clipped E1 exclusion
        // comes first.
        EXPECT_EQ(ViewCategoryStatus(through, other), ViewStatus::Cloaked);
    }
}

TEST_F(ViewTest, NewPathsAndSpecialsShowNoMoreThanTheirParents) {
    // A new special in a hidden group, as each new year makes one.
    const Ref<Category> group = SpecialCreate(0, dimension->root);
    ASSERT_EQ(ViewClipCategory(view, group), MessageId::None);
    EXPECT_EQ(ViewCategoryStatus(view, SpecialCreate(0, group)), ViewStatus::Excluded);

    // The path that a sub-dimension gets, and what is added to it later.
    ASSERT_EQ(ViewClipCategory(view, at("E1")), MessageId::None);
    ASSERT_TRUE(CategoryChangeToRoot(at("E1")));
    // The new path stands between E1 and its shops, so the shop's parent is now the path and the
    // path's parent is E1.
    const Ref<Category> own = CategoryParent(at("E1s"));
    ASSERT_EQ(CategoryParent(own), at("E1"));
    const Ref<Category> later = makeCategory({own, DrillFirstLevel(own)}, "later");
    for (const Ref<Category> hidden : {own, at("E1s"), later})
        EXPECT_EQ(ViewCategoryStatus(view, hidden), ViewStatus::Excluded);
}

TEST_F(ViewTest, WhatComesBelowAFilteredCategoryIsFilteredToo) {
    ASSERT_EQ(CategorySetClipped(at("W"), true), MessageId::None);
    // E2 moves with its shop from the visible region into the clipped one, ahead of W1, and has to
    // take on the new parent's state.
    ASSERT_EQ(CategoryMoveWithinLevel(at("E2"), at("W"), at("W1")), MessageId::None);
    makeCategory({at("W"), level(dimension, "City")}, "later");
    // Eleven digits, since one city was added: E, E1 and E1s are free, W has 5, and the seven
    // below it have 2, whether moved, new or there before.
    EXPECT_EQ(shown(view), "00052222222");
    ASSERT_EQ(CategorySetClipped(at("W"), false), MessageId::None);
    EXPECT_EQ(shown(view), "00000000000");
    ASSERT_EQ(CategoryMoveWithinLevel(at("E"), path, at("E")), MessageId::None);  // it stays where it is
    EXPECT_EQ(treeOf(path), "E(E1(E1s)) W(E2(E2s) W1(W1s) W2(W2s) later)");
}

TEST_F(ViewTest, HaveNamesAndPlacesInTheirList) {
    const Ref<View> second = custom("Second");
    EXPECT_EQ(ViewSetName(second, "Mine"), MessageId::ViewNameTaken);
    EXPECT_EQ(ViewSetName(second, "All Categories"), MessageId::ViewNameTaken);
    EXPECT_EQ(ViewSetName(second, " "), MessageId::ViewNameNeeded);
    const Ref<View> all = DimensionFindViewByIndex(dimension, 0);
    // Renaming the predefined view gives no error, but its name stays as it was.
    EXPECT_EQ(ViewSetName(all, "Everything"), MessageId::None);
    EXPECT_EQ(ViewGetName(all), "All Categories");
    // Place 1 is kept for the predefined views; place 2 is the first that a custom view can take,
    // here ahead of the older one.
    EXPECT_EQ(ViewListMove(second, 1), MessageId::CannotMovePredefinedView);
    ASSERT_EQ(ViewListMove(second, 2), MessageId::None);
    EXPECT_EQ(DimensionFindViewByIndex(dimension, 2), second);
    EXPECT_EQ(ViewDelete(all), MessageId::CannotDeletePredefinedView);

    // The next view with the same index starts anew.
    ViewClipCategory(view, at("E"));
    // Categories keep their statuses by the index of the view. The index is given out again after
    // a deletion, so the clip of E must be cleared, or the new view would start with it.
    const unsigned index = ViewIndex(view);
    ASSERT_EQ(ViewDelete(view), MessageId::None);
    view = custom("Third");
    EXPECT_EQ(ViewIndex(view), index);
    EXPECT_EQ(shown(view), "0000000000");
}

}  // namespace
}  // namespace engine
