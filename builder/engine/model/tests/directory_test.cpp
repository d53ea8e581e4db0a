/*
 * Checks how a model takes its user classes, cube settings and sign-ons from a security directory,
 * and how it gets on when the directory is gone. The fixture writes one namespace to the directory
 * and sets ann's credentials, then each test loads from it and looks at the model. Changes to the
 * directory go through change(), which also turns security off, so the load that follows starts
 * logged off. Answers to the host's questions are set before the call that asks them.
 */
#include "builder/engine/model/directory.h"

#include <gtest/gtest.h>

#include "builder/engine/model/tests/testsource.h"
#include "platform/directory/directoryfile.h"

namespace engine {
namespace {

using platform::DirectoryNamespace;

// Everybody (1) above Managers (2) and Clerks (3); ann is a manager.
class DirectoryTest : public testing::Test {
  protected:
    // The last number of a class is the id of its parent, with 0 for the root: Managers and Clerks
    // both have 1, so they stand under Everybody. The lists in braces at the end of users, cubes
    // and databases hold class ids too.
    DirectoryTest() {
        // Cube and sign-on passwords are enciphered because they must be read back as text later.
        // A user's password is only compared, so a hash is enough there.
        const auto secret = [](const char* text) { return platform::directoryCipher().encipher(text).value(); };
        DirectoryNamespace sales;
        sales.name = "Sales";
        sales.classes = {{1, "Everybody", "", 0}, {2, "Managers", "They see all", 1}, {3, "Clerks", "", 1}};
        sales.users = {{1, "ann", platform::hashPassword("anns").value(), "", false, {2}}};
        sales.cubes = {{7, "Orders", "All orders", "", "", secret("cube"), 0, {1}}};
        sales.databases = {{4, "Warehouse", "Goods", "server=w", platform::SignOnKind::Named, {1}}};
        sales.signOns = {{5, "reader", "", 4, "reader_w", secret("w1"), false, {1}, {}}};
        sales.objects = {{8, "Stock", "Framewell Model", {2}}, {9, "Other", "Report", {2}}};
        EXPECT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
            content = {"Sales", {}, {sales}};
        }));
        authenticator() = {"ann", "anns", ""};
    }
    static void change(const std::function<void(DirectoryNamespace&)>& edit) {
        // ASSERT_TRUE needs a function that returns void, and on failure it leaves only this
        // helper, not the test that called it.
        ASSERT_TRUE(
            platform::changeDirectory([&](platform::DirectoryContent& content) { edit(content.namespaces[0]); }));
        ApplicationTurnOffSecurity();
    }
    static std::string tree(Ref<UserClass> top) {
        std::string text = UserGetUserName(top);
        // A class without children ends here. Without this return the last step would turn its own
        // '(' into ')', and Clerks would read "Clerks)".
        if (!UserNextSubUser(top, {})) return text;
        text += '(';
        // Each child adds its text and a blank, and the last blank then becomes the closing
        // bracket: "Everybody(Managers Clerks " ends as "Everybody(Managers Clerks)".
        for (Ref<UserClass> user; (user = UserNextSubUser(top, user));) text += tree(user) + ' ';
        text.back() = ')';
        return text;
    }
    static std::string tree() { return tree(UserNextUser({})); }

    TestModel model;
};

TEST_F(DirectoryTest, ClassesFollowTheDirectory) {
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);
    EXPECT_EQ(tree(), "Everybody(Managers Clerks)");
    EXPECT_EQ(UserGetUserDescription(UserFindByUserName("Managers")), "They see all");

    // Names follow without a question, the tree with one.
    change([](DirectoryNamespace& sales) { sales.classes[2].name = "Sellers"; });
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);
    EXPECT_EQ(tree(), "Everybody(Managers Sellers)");
    EXPECT_TRUE(model.host.shown.empty());

    // The root keeps its id 1, so this counts as a change within the same tree: class 3 goes and
    // class 4 comes in under Managers.
    const auto rebuild = [](DirectoryNamespace& sales) {
        sales.classes = {{1, "Everybody", "", 0}, {2, "Managers", "", 1}, {4, "Temps", "", 2}};
    };
    // The first load gets No and the second Yes. A refusal is no error: the load returns None,
    // leaves the old tree and ends with security off.
    model.host.answer(MessageId::UpdateUserClasses, {Answer::No, Answer::Yes});
    change(rebuild);
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);
    EXPECT_EQ(tree(), "Everybody(Managers Sellers)");
    EXPECT_FALSE(GetAppSecurityKnob());
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);
    EXPECT_EQ(tree(), "Everybody(Managers(Temps))");
    EXPECT_FALSE(UserFindByUserName("Sellers"));

    // Another root throws all classes away: only when somebody says so.
    change([](DirectoryNamespace& sales) { sales.classes = {{9, "Others", "", 0}, {2, "Managers", "", 9}}; });
    // No answer is set for this question yet, and the classes stay as they were although the load
    // returns None.
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);
    EXPECT_TRUE(model.host.saw(MessageId::RebuildUserClasses));
    EXPECT_EQ(tree(), "Everybody(Managers(Temps))");
    model.host.answer(MessageId::RebuildUserClasses, {Answer::Yes});
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);
    EXPECT_EQ(tree(), "Others(Managers)");
}

TEST_F(DirectoryTest, SignOnsAndCubesTakeItsSettings) {
    const Ref<SignOn> signOn = DatabaseCreate();
    ASSERT_EQ(DatabaseOk(signOn, {.name = "Warehouse"}), MessageId::None);
    DatabaseListLink(signOn);
    const Ref<Cube> cube = CubeCreate();
    CubeSettings settings = cubeSettings(cube);
    settings.name = "Orders";
    ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    CubeListLink(cube);

    ASSERT_EQ(UpdateAthenticatorInfo(false), MessageId::None);
    // The directory's user id reaches the sign-on only after ApplicationSetUseAuthenticator(true),
    // even though the name Warehouse matches before that.
    EXPECT_EQ(DatabaseGetUserId(signOn), "");
    ApplicationSetUseAuthenticator(true);
    ASSERT_EQ(UpdateAthenticatorInfo(false), MessageId::None);
    EXPECT_EQ(DatabaseGetUserId(signOn) + " " + std::string(DatabaseGetPassword(signOn).view()), "reader_w w1");
    EXPECT_FALSE(DatabasePromptForPassword(signOn));
    EXPECT_EQ(CubyGetPassword(cube).view(), "cube");
    EXPECT_EQ(UniqueDescription(cube->id), "All orders");

    std::uint32_t id = 0;
    EXPECT_EQ(LoadWDCubesComboIL(true, id), "Orders");
    // The argument true starts the list and false goes on with it. The call that finds no further
    // cube must leave id alone, since GetWDAutoCubeInfo takes it next.
    EXPECT_FALSE(LoadWDCubesComboIL(false, id));
    DirectoryCubeInfo info;
    EXPECT_TRUE(GetWDAutoCubeInfo(id, info));
    EXPECT_EQ(info.password.view(), "cube");
    DirectorySignOnInfo database;
    EXPECT_EQ(GetWDDatabaseInfoByName("Warehouse", database), MessageId::None);
    EXPECT_EQ(database.userId, "reader_w");
    EXPECT_EQ(GetWDDatabaseInfoByName("Nowhere", database), MessageId::SignOnExpected);
    EXPECT_EQ(LoadWDNameSpaceIL(true), "Sales");
    EXPECT_FALSE(LoadWDNameSpaceIL(false));
    std::optional<std::string> object;
    EXPECT_EQ(LoadWDMetaDataObjectsIL(true, object), MessageId::None);
    EXPECT_EQ(object, "Stock");
    EXPECT_EQ(GetMetaDataObjectIdIL("Stock", id), MessageId::None);
    EXPECT_EQ(id, 8u);

    // The cube stays in the directory and only its password goes, so the model's cube must follow
    // to an empty password. The sign-on loses its whole database entry and stops using the
    // authenticator.
    change([](DirectoryNamespace& sales) { sales.databases.clear(), sales.cubes[0].password.clear(); });
    ASSERT_EQ(UpdateAthenticatorInfo(false), MessageId::None);
    EXPECT_FALSE(DatabaseUseAuthenticator(signOn));
    EXPECT_TRUE(CubyGetPassword(cube).empty());
}

TEST_F(DirectoryTest, ALogOnIsAskedForAsOftenAsTheUserWants) {
    authenticator() = {"ann", "wrong", ""};
    EXPECT_EQ(ApplicationTurnOnSecurity(true), MessageId::AuthenticationError);
    // The message about a failed log-on must not repeat the password that was tried.
    EXPECT_EQ(session().error.text().find("wrong"), std::string::npos);
    int asked = 0;
    host().logOn = [&asked](std::string& login, std::string& password, std::string&) {
        login = "ann";
        // The first attempt gives "no" and fails, the second gives "anns" and succeeds, which
        // leaves asked at 2.
        password = ++asked == 2 ? "anns" : "no";
        return 1;
    };
    model.host.answer(MessageId::LogOnToDirectory, {Answer::Yes});
    EXPECT_EQ(ApplicationTurnOnSecurity(true), MessageId::None);
    EXPECT_EQ(asked, 2);
    EXPECT_EQ(logOnUserName(), "ann");
    ApplicationTurnOffSecurity();
    EXPECT_FALSE(GetAppSecurityKnob());

    // A host that is logged on lends its session for as long as it likes.
    platform::SecurityDirectory session;
    // A session that nobody has signed on cannot be inherited.
    EXPECT_EQ(InheritSecurity(session), MessageId::DirectoryLogonFailed);
    ASSERT_TRUE(session.signOn("ann", "anns"));
    EXPECT_EQ(InheritSecurity(session), MessageId::None);
    ApplicationTurnOffSecurity();
    // Turning security off doesn't end an inherited session: ann's class is still known.
    // TerminateSecurity is what lets go of it.
    EXPECT_EQ(logOnUserClasses(), std::vector<std::string>{"Managers"});
    TerminateSecurity();
    EXPECT_FALSE(GetAppSecurityKnob());
}

TEST_F(DirectoryTest, AModelOpensWithoutItsDirectory) {
    ApplicationSetIncludeUsers(true);
    ApplicationSetUseAuthenticator(true);
    ASSERT_EQ(UILoadUserClasses(false), MessageId::None);
    ASSERT_EQ(SaveDocument(model.file("sales.lmi")), MessageId::None);
    CloseModelIL();
    // The model is saved and closed before the directory file goes, so the classes seen after
    // opening can only come from the model file.
    ASSERT_TRUE(std::filesystem::remove(model.file("directory.json")));
    ASSERT_EQ(ModelFileOpenIL(model.file("sales.lmi")), MessageId::None);
    EXPECT_TRUE(model.host.saw(MessageId::CannotLoadDirectoryLibraries));
    EXPECT_EQ(tree(), "Everybody(Managers Clerks)");
    EXPECT_EQ(UpdateDbFromWD(), MessageId::None);
}

}  // namespace
}  // namespace engine
