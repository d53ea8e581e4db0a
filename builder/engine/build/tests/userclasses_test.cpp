// Cubes for the user classes of the security directory, opened by its users.
#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/directory.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"
#include "platform/directory/directoryfile.h"

namespace engine {
namespace {

// Checks that one cube shows each user the part left by the view of their class. The directory is
// written first and one user's name and password are set, then the user classes are loaded from
// it. Each class gets a view without the other's region and is added to the cube before the build.
// At the end the built cube is opened with each user's password and its total compared.
TEST(DirectoryClasses, OpenCubesToTheirUsers) {
    const BuildModel build;
    ASSERT_TRUE(platform::changeDirectory([](platform::DirectoryContent& content) {
        platform::DirectoryNamespace sales;
        sales.name = "Sales";
        sales.classes = {{1, "Everybody", "", 0}, {2, "North", "", 1}, {3, "South", "", 1}};
        sales.users = {{1, "ann", platform::hashPassword("anns").value(), "", false, {2}},
                       {2, "bob", platform::hashPassword("bobs").value(), "", false, {3}}};
        content = {"Sales", {}, {sales}};
    }));
    authenticator() = {"ann", "anns", ""};
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);

    build.source("Sales", {"Region", "Revenue"}, "Region,Revenue\nNorth,10\nSouth,3\n");
    const Ref<Dimension> regions = makeDimension("Regions", {"Region"});
    makeMeasure("Revenue", "Revenue");
    const Ref<Cube> cube = makeCube("Sales", build.cubePath());
    ASSERT_EQ(ActPopulateAll(), MessageId::None);
    // A class and the region cut from its view. The whole source adds up to 13, so North without
    // South has 10 and South without North has 3.
    for (const auto& [name, other] : {std::pair{"North", "South"}, {"South", "North"}}) {
        const Ref<UserClass> user = UserFindByUserName(name);
        const Ref<View> view = ViewCreate(0, regions, ViewKind::Custom);
        ASSERT_EQ(ViewListLink(view), MessageId::None);
        ASSERT_EQ(ViewClipCategory(view, category(regions, other)), MessageId::None);
        SubsetSetView(UserScope(user), view);
        CubyAddUser(cube, user);
    }
    ASSERT_EQ(ILActBuildCubes(), MessageId::None) << session().error.text();

    for (const auto& [user, password, total] : {std::tuple{"ann", "anns", "10"}, {"bob", "bobs", "3"}}) {
        // Both users open the cube through the same client, so the login of the one is dropped
        // before the other's turn.
        qmdsAuthenticateLogout(dataServerClient());
        const QmdsConnection opened =
            qmdsOpen(dataServerClient(), build.cubePath().c_str(), nullptr, nullptr, nullptr, user, password, nullptr);
        char text[512] = "";
        // Fetched before the assertion, which would leave the test without the reason.
        if (opened == 0) qmdsExplain(0, text, sizeof text);
        ASSERT_NE(opened, 0) << user << ": " << text;
        EXPECT_EQ(BuiltCube(opened).cell("Revenue"), total) << user;
    }
}

}  // namespace
}  // namespace engine
