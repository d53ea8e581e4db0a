/*
 * Checks the tree of user classes and what a class may see of dimensions and measures. The first
 * test builds a tree, tries links that would break it, and deletes a class that a cube uses. The
 * second gives classes views of one dimension, has the effective views recomputed, and checks that
 * what is hidden above stays hidden below, also when views or classes are changed or removed
 * later. Both run on one model from start to end, so a step relies on the tree and the views left
 * by those before it.
 */
#include <gtest/gtest.h>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/tests/testsource.h"

namespace engine {
namespace {

class UserClassTest : public testing::Test {
  protected:
    static Ref<UserClass> add(std::string_view name, Ref<UserClass> parent = {}) {
        const Ref<UserClass> user = UserCreate();
        UserSetUserName(user, name);
        UserListLink(user);
        // Children are kept in the order in which they are added, and the expected lists below
        // depend on it.
        if (parent) UserAddSubUser(parent, user);
        return user;
    }
    static std::string below(Ref<UserClass> parent) {
        std::string names;
        // Every name is followed by a blank, the last one too, so the expected texts end in one.
        for (Ref<UserClass> user; (user = UserNextSubUser(parent, user));) names += UserGetUserName(user) + ' ';
        return names;
    }
    TestModel model;
};

TEST_F(UserClassTest, ClassesFormATreeWithoutCircles) {
    const Ref<UserClass> all = add("All"), staff = add("Staff", all), guests = add("Guests", all);
    add("Clerks", staff);
    add("Drivers", staff);
    // Three links that must change nothing: Guests is already below All, All above Staff would
    // close a circle, and Staff cannot be below itself.
    UserAddSubUser(all, guests);
    UserAddSubUser(staff, all);
    UserAddSubUser(staff, staff);
    EXPECT_EQ(below(all), "Staff Guests ");
    EXPECT_FALSE(UserParent(all));

    EXPECT_EQ(UserEditUserName(staff, "Guests"), MessageId::InternalError);
    EXPECT_EQ(UserEditUserName(staff, " "), MessageId::InternalError);
    // A class does not clash with itself when it keeps its name.
    EXPECT_EQ(UserEditUserName(staff, "Staff"), MessageId::None);

    const Ref<Cube> cube = CubeCreate();
    CubeSettings settings = cubeSettings(cube);
    settings.name = "Sales";
    ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    CubeListLink(cube);
    CubyAddUser(cube, staff);
    CubyExpandUser(cube, staff);
    markUsersOfCube(cube);
    // The cube names Staff alone. The mark also goes up to All, but not sideways to Guests.
    EXPECT_TRUE(all->usedByCube && staff->usedByCube && !guests->usedByCube);

    EXPECT_EQ(UserDelete(staff), MessageId::None);
    // The children of a deleted class move up to its parent and line up behind those already
    // there.
    EXPECT_EQ(below(all), "Guests Clerks Drivers ");
    EXPECT_FALSE(CubyNextUserRef(cube, {}));
    // Without a class it would be open to everybody.
    EXPECT_EQ(CubyMakeCube(cube), MakeCube::Off);
    EXPECT_TRUE(model.host.saw(MessageId::CubeLostItsUserClasses));
    EXPECT_FALSE(UserFindByUserName("Staff"));
    // Indexes count from 0: Guests 0, Clerks 1, Drivers 2, and nothing at 3.
    EXPECT_EQ(UserGetUserByIndex(all, 2), UserFindByUserName("Drivers"));
    EXPECT_FALSE(UserGetUserByIndex(all, 3));
}

TEST_F(UserClassTest, AClassSeesNothingThatOneAboveExcludes) {
    const Ref<Dimension> places = makeDimension("Places", {"Region", "City"});
    const Ref<Category> path = RootPrimaryDrill(places->root);
    // Makes regions E and W with the cities E1, E2, W1 and W2; the codes are used to look them up
    // below.
    for (const char* region : {"E", "W"}) {
        const Ref<Category> parent = makeCategory({path, level(places, "Region")}, region, region);
        for (const char* city : {"1", "2"})
            makeCategory({parent, level(places, "City")}, region + std::string(city), region + std::string(city));
    }
    const Ref<Measure> margin = makeMeasure("Margin");
    const Ref<UserClass> all = add("All"), staff = add("Staff", all), clerks = add("Clerks", staff);
    const auto sees = [&](Ref<UserClass> user, const char* code) {
        const ViewStatus status = ViewCategoryStatus(SubsetView(UserScope(user), places), category(places, code));
        // An apex counts as seen, like a category that is shown.
        return status == ViewStatus::Shown || status == ViewStatus::Apex;
    };
    const auto own = [&](Ref<UserClass> user) { return SubsetView(UserScope(user), places); };

    // The lower class hides something itself, then the upper one does.
    ASSERT_EQ(UserSetEffectiveView(places, {}, clerks, ViewKind::Custom, false), MessageId::None);
    ASSERT_EQ(ViewClipCategory(own(clerks), category(places, "E1")), MessageId::None);
    ASSERT_EQ(UserSetEffectiveView(places, {}, all, ViewKind::Custom, false), MessageId::None);
    ASSERT_EQ(ViewClipCategory(own(all), category(places, "W")), MessageId::None);
    SubsetSetMeasureInclude(UserScope(all), margin, MeasureInclusion::No);
    // Carries down what the upper classes hide. Clerks hid E1 before All hid W, and both must hold
    // afterwards.
    ASSERT_EQ(recomputeEffectiveViews(), MessageId::None);
    // Staff has set nothing itself: it loses W and the cities under it through All, but keeps E1,
    // which only the class below hides.
    EXPECT_TRUE(sees(staff, "E1") && !sees(staff, "W") && !sees(staff, "W2"));
    EXPECT_TRUE(sees(clerks, "E2") && !sees(clerks, "E1") && !sees(clerks, "W2"));
    EXPECT_EQ(SubsetMeasureInclude(UserScope(clerks), margin), MeasureInclusion::No);

    // All hides W, so Staff cannot open the dimension in full.
    EXPECT_EQ(UserSetEffectiveView(places, {}, staff, ViewKind::AllCategories, false),
              MessageId::DimensionHiddenByAncestorView);
    // A new class below begins with what its parent sees, and so does one that gives up its own view.
    EXPECT_FALSE(sees(add("Temps", staff), "W1"));
    EXPECT_EQ(UserRevertToParentUser(clerks, places, false), MessageId::None);
    // Giving up its own view brings E1 back to Clerks, while W1 stays hidden from above.
    EXPECT_TRUE(sees(clerks, "E1") && !sees(clerks, "W1"));
    EXPECT_EQ(ViewDelete(own(clerks)), MessageId::None);
    // Deleting the view does not open the dimension either.
    EXPECT_FALSE(sees(clerks, "W1"));

    ASSERT_EQ(UserSetEffectiveView(places, {}, staff, ViewKind::OmitDimension, false), MessageId::None);
    // Leaving out the dimension for Staff leaves it out for Clerks below as well.
    EXPECT_EQ(ViewType(own(clerks)), ViewKind::OmitDimension);
    // Views of a class go with it.
    std::size_t views = 0;
    EXPECT_EQ(UserDelete(all), MessageId::None);
    for ([[maybe_unused]] Ref<View> view : viewsOf.of(places)) ++views;
    EXPECT_EQ(views, 2u);
}

}  // namespace
}  // namespace engine
