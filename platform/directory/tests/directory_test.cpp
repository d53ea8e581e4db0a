/*
 * Tests what sessions of SecurityDirectory answer about sign-ons, classes and the sources these
 * may use. The fixture writes one known directory through changeDirectory, and the tests open
 * sessions on it, sign users on and compare statuses and names. Several tests then change the
 * stored directory under an open session: a sign-on by ticket sees the change at once, while the
 * generation stays as it was until refresh. The last test damages the file itself and checks that
 * it is refused and left alone.
 */
#include "platform/directory/directory.h"

#include <fstream>

#include <gmock/gmock.h>

#include "platform/directory/directoryfile.h"
#include "platform/tests/settingsfolder.h"

namespace platform {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Success and every kind of failure become one comparable value, so that a single EXPECT_EQ covers
// both. The result's own value is dropped.
template <class T>
DirectoryStatus statusOf(const DirectoryResult<T>& result) {
    return result ? DirectoryStatus::Ok : result.error().status;
}

// Keeps the order of the entries, so ElementsAre on the names checks the order too. The result
// must hold a value, since value() is taken without asking first.
template <class Entry>
std::vector<std::string> namesOf(const DirectoryResult<std::vector<Entry>>& entries) {
    std::vector<std::string> names;
    for (const auto& entry : entries.value()) {
        names.push_back(entry.name);
    }
    return names;
}

// Everybody (1) above Managers (2) and Clerks (3); ann is in both, bob only in Clerks.
class Directory : public testing::Test {
  protected:
    // The entries are linked by ids: the last number of a class is its parent (0 for the root),
    // and the list at the end of a user, cube, database or object holds class ids.
    void SetUp() override {
        // Passwords that are handed out again later must be recoverable, so they are enciphered,
        // while those of users are only hashed. The key belongs to the settings folder, which as a
        // member exists before SetUp runs.
        const auto secret = [](const char* text) { return directoryCipher().encipher(text).value(); };
        DirectoryNamespace sales, empty;
        sales.name = "Sales";
        sales.classes = {{1, "Everybody", "", 0}, {2, "Managers", "They see all", 1}, {3, "Clerks", "", 1}};
        // The flag sets "new" apart: with true, even the right password is answered by
        // MustChangePassword.
        sales.users = {{1, "ann", hashPassword("anns").value(), "", false, {2, 3}},
                       {2, "bob", hashPassword("bobs").value(), "", false, {3}},
                       {3, "new", hashPassword("news").value(), "", true, {3}}};
        sales.cubes = {{1, "Orders", "", "", "", secret("cube"), 0, {1}}, {2, "Salaries", "", "", "", "", 0, {2}}};
        sales.databases = {{1, "Warehouse", "", "server=w", SignOnKind::Named, {1}},
                           {2, "Archive", "", "server=a", SignOnKind::Basic, {1}}};
        // The fourth field is the database, 0 for none in particular; the two lists at the end are
        // users and classes. So "basic" is for ann by her user id 1, and "clerks" is for class 3
        // at database 1.
        sales.signOns = {{1, "basic", "", 0, "ann_w", secret("w1"), false, {1}, {}},
                         {2, "clerks", "", 1, "clerk", secret("w2"), false, {}, {3}}};
        sales.objects = {{1, "Model", "package", {2}}};
        empty.name = "Empty";
        // The first field names the default namespace, so a session opened without a name, or with
        // "<default>", is one on Sales.
        ASSERT_TRUE(changeDirectory([&](DirectoryContent& content) {
            content = {"Sales", {{"one", "host:1", {7, 8}}}, {sales, empty}};
        }));
    }
    // Edits Sales, the first of the two namespaces. A failed ASSERT leaves only this helper, so
    // the calling test still goes on.
    void change(const std::function<void(DirectoryNamespace&)>& edit) {
        ASSERT_TRUE(changeDirectory([&](DirectoryContent& content) { edit(content.namespaces[0]); }));
    }

    SettingsFolder settings_;
};

// Without the fixture nothing has written a directory. That must be told before anything else:
// cubes() without a user is NotPresent here, but NotSignedOn once a directory exists.
TEST(NoDirectory, AnswersNotPresent) {
    SettingsFolder settings;
    SecurityDirectory directory;
    constexpr auto NotPresent = DirectoryStatus::NotPresent;
    EXPECT_EQ(statusOf(directory.check()), NotPresent);
    EXPECT_EQ(statusOf(directory.namespaces()), NotPresent);
    EXPECT_EQ(statusOf(directory.defaultNamespace()), NotPresent);
    EXPECT_EQ(statusOf(directory.cubeCount("Orders")), NotPresent);
    EXPECT_EQ(statusOf(directory.signOn("ann", "anns")), NotPresent);
    EXPECT_EQ(statusOf(directory.signOn([](auto&) { return SignOnAnswer{}; })), NotPresent);
    EXPECT_EQ(statusOf(directory.signOnWithTicket("")), NotPresent);
    EXPECT_EQ(statusOf(directory.cubes()), NotPresent);
    EXPECT_EQ(statusOf(directory.databaseSignOn("Warehouse", {})), NotPresent);
}

// The refusals come first, so that user() can show that none of them leaves somebody signed on,
// not even where the password was right, as with "new" or with bob as a Manager.
TEST_F(Directory, SignsOnWhoProvesHimself) {
    SecurityDirectory directory("<default>");
    EXPECT_EQ(statusOf(directory.cubes()), DirectoryStatus::NotSignedOn);
    EXPECT_EQ(statusOf(directory.signOn("ann", "bobs")), DirectoryStatus::SignOnRefused);
    // An unknown user gets the same status as a wrong password, so the answer doesn't tell which
    // names exist.
    EXPECT_EQ(statusOf(directory.signOn("eve", "")), DirectoryStatus::SignOnRefused);
    EXPECT_EQ(statusOf(directory.signOn("new", "news")), DirectoryStatus::MustChangePassword);
    EXPECT_EQ(statusOf(directory.signOn("bob", "bobs", "Managers")), DirectoryStatus::NotPermitted);
    EXPECT_EQ(directory.user(), std::nullopt);
    EXPECT_EQ(statusOf(SecurityDirectory("Other").signOn("ann", "anns")), DirectoryStatus::UnknownNamespace);

    // Names of users and classes match in any case, and the class comes back as it is stored:
    // "clerks" gives "Clerks".
    const auto ann = directory.signOn("Ann", "anns", "clerks");
    ASSERT_TRUE(ann);
    EXPECT_EQ(ann->userClassName, "Clerks");
    EXPECT_EQ(ann->nameSpace, "Sales");

    // The ticket carries the chosen class along with the user: the second session is in class 3,
    // too, though it never named one.
    const auto ticket = directory.ticket().value();
    SecurityDirectory second;
    EXPECT_EQ(second.signOnWithTicket(ticket)->userClass, 3U);
    // A refused ticket also ends the sign-on that the session had, as the empty user() shows.
    EXPECT_EQ(statusOf(second.signOnWithTicket(ticket.substr(1))), DirectoryStatus::TicketRefused);
    EXPECT_EQ(second.user(), std::nullopt);
    // Ann is taken out of Clerks while her ticket still names class 3. The ticket is measured by
    // the classes she has now, so it no longer helps.
    change([](auto& space) { space.users[0].classes = {2}; });
    EXPECT_EQ(statusOf(second.signOnWithTicket(ticket)), DirectoryStatus::NotPermitted);

    std::string certificate;
    // Drawn inside the change, so that whatever drawing alters in bob's entry is stored with it.
    change([&](auto& space) { certificate = drawCertificate(space.users[1]).value(); });
    EXPECT_EQ(second.signOnWithCertificate(certificate)->name, "bob");
    EXPECT_EQ(statusOf(second.signOnWithCertificate("1" + certificate.substr(1))), DirectoryStatus::SignOnRefused);
    // Nobody drew a certificate for ann, and an empty one must not pass for hers.
    EXPECT_EQ(statusOf(second.signOnWithCertificate("")), DirectoryStatus::SignOnRefused);
}

TEST_F(Directory, AsksAPerson) {
    SecurityDirectory directory;
    std::vector<std::string> questions;
    // Makes a prompt that gives answer n at attempt n and cancels when the answers run out. The
    // answers are copied into it because the parameter ends with this call; the questions are
    // shared, so they pile up over several sign-ons.
    const auto ask = [&](std::vector<SignOnAnswer> answers) {
        return [&, answers](const SignOnQuestion& question) -> std::optional<SignOnAnswer> {
            questions.push_back(question.what + " " + question.user + std::to_string(question.attempt));
            return question.attempt <= answers.size() ? std::optional(answers[question.attempt - 1]) : std::nullopt;
        };
    };
    // With an empty prompt there is nobody to ask, which is a refusal and not a cancellation.
    EXPECT_EQ(statusOf(directory.signOn(SignOnPrompt())), DirectoryStatus::SignOnRefused);
    // The wrong password at attempt 1 leads to attempt 2, for which there is no answer. The second
    // question already offers "bob" as the user.
    EXPECT_EQ(statusOf(directory.signOn(ask({{"bob", "x", ""}}))), DirectoryStatus::Cancelled);
    // Nine answers are ready, but the third failure ends it.
    EXPECT_EQ(statusOf(directory.signOn(ask(std::vector<SignOnAnswer>(9)))), DirectoryStatus::SignOnRefused);
    // The first two come from the cancelled sign-on and the other three from the refused one,
    // whose empty user leaves only the number after the blank.
    EXPECT_THAT(questions, ElementsAre("Sales 1", "Sales bob2", "Sales 1", "Sales 2", "Sales 3"));
    EXPECT_EQ(directory.signOn(ask({{"bob", "bobs", ""}}))->name, "bob");
    EXPECT_EQ(directory.signOn(SignOnPrompt())->name, "bob") << "asked although signed on";

    EXPECT_EQ(directory.databaseSignOn("Warehouse", {})->password, "w2");
    // The 2 is the attempt to begin with: the stored sign-on is passed over and the prompt gives
    // its second answer, "own".
    EXPECT_EQ(directory.databaseSignOn("Warehouse", ask({{}, {"own", "p", ""}}), 2)->user, "own");
    EXPECT_EQ(directory.cubePassword("Orders", {}), "cube");
    // A cube that the directory doesn't know has no stored password, so the prompt is asked.
    EXPECT_EQ(directory.cubePassword("Elsewhere", ask({{"", "typed", ""}})), "typed");
}

// Rights come down the tree: Orders is for class 1, and bob gets it because Clerks lies below
// Everybody. Salaries is for Managers, so only ann sees it.
TEST_F(Directory, GivesEachUserWhatHisClassesMayUse) {
    SecurityDirectory ann, bob;
    ASSERT_TRUE(ann.signOn("ann", "anns"));
    ASSERT_TRUE(bob.signOn("bob", "bobs"));
    EXPECT_THAT(namesOf(ann.cubes()), ElementsAre("Orders", "Salaries"));
    EXPECT_THAT(namesOf(bob.cubes()), ElementsAre("Orders"));
    EXPECT_EQ(bob.cube("orders")->password, "cube");
    EXPECT_EQ(statusOf(bob.cube("Salaries")), DirectoryStatus::NotPermitted);
    EXPECT_EQ(statusOf(bob.cube("Nothing")), DirectoryStatus::NotFound);
    // The count goes by name alone, and includes a cube that bob may not open.
    EXPECT_EQ(bob.cubeCount("Salaries"), 1U);
    EXPECT_THAT(namesOf(ann.metadataObjects()), ElementsAre("Model"));
    EXPECT_TRUE(bob.metadataObjects()->empty());

    EXPECT_THAT(namesOf(ann.signOns()), ElementsAre("basic", "clerks"));
    // Warehouse is of kind Named and takes the sign-on made for it, "clerks"; Archive is of kind
    // Basic and takes "basic".
    EXPECT_EQ(ann.signOnFor(1)->userId, "clerk");
    EXPECT_EQ(ann.signOnFor(2)->password, "w1");
    EXPECT_EQ(statusOf(bob.signOnFor(2)), DirectoryStatus::NoSignOn);
    EXPECT_EQ(ann.database("archive")->signOnKind, SignOnKind::Basic);
    // Signing on again with one class narrows the session to it: as a Clerk, ann loses Salaries
    // although she is still a Manager.
    ASSERT_TRUE(ann.signOn("ann", "anns", "Clerks"));
    EXPECT_THAT(namesOf(ann.cubes()), ElementsAre("Orders"));
    EXPECT_THAT(namesOf(ann.userClasses()), ElementsAre("Clerks"));

    // Another key, as after a loss of the settings: the sign-on asks.
    std::filesystem::remove(settings_.file("keys.ini"));
    // The stored password can't be deciphered now. That is no failure of the call: the sign-on
    // comes with an empty password and its prompt flag set.
    EXPECT_EQ(ann.signOnFor(1)->password, "");
    EXPECT_TRUE(ann.signOnFor(1)->prompt);
    // Enciphered under the new key. The session has to refresh before it sees the new text.
    change([](auto& space) { space.signOns[1].password = directoryCipher().encipher("again").value(); });
    ASSERT_TRUE(ann.refresh());
    EXPECT_EQ(ann.signOnFor(1)->password, "again");
}

TEST_F(Directory, TellsTheTreeOfClassesAndItsChanges) {
    SecurityDirectory directory;
    EXPECT_EQ(directory.rootClass()->name, "Everybody");
    EXPECT_THAT(namesOf(directory.childClasses(1)), ElementsAre("Managers", "Clerks"));
    EXPECT_THAT(namesOf(directory.ancestry(3)), ElementsAre("Everybody", "Clerks"));
    EXPECT_EQ(directory.userClass("managers")->id, 2U);
    EXPECT_EQ(statusOf(directory.userClass(9)), DirectoryStatus::UnknownClass);
    // A namespace without classes has no root, which is told as an unknown class.
    EXPECT_EQ(statusOf(SecurityDirectory("Empty").rootClass()), DirectoryStatus::UnknownClass);

    // The generation has two parts. A new name changes only the lower 16 bits, while moving Clerks
    // below Managers changes the part above them, too.
    const auto before = directory.generation().value();
    change([](auto& space) { space.classes[1].name = "Heads"; });
    EXPECT_EQ(directory.generation(), before) << "changed under a session";
    ASSERT_TRUE(directory.refresh());
    const auto renamed = directory.generation().value();
    EXPECT_EQ(renamed >> 16, before >> 16);
    EXPECT_NE(renamed, before);
    change([](auto& space) { space.classes[2].parent = 2; });
    ASSERT_TRUE(directory.refresh());
    EXPECT_NE(directory.generation().value() >> 16, before >> 16);
}

TEST_F(Directory, KeepsSecretsAndRefusesDamage) {
    const auto path = settings_.file("directory.json");
    const auto text = readFile(path).value();
    // The short secrets are sought with their JSON quotes, because the bare letters could turn up
    // within keys or enciphered text.
    for (const char* secret : {"anns", "bobs", "\"w1\"", "\"cube\""}) {
        EXPECT_THAT(text, testing::Not(HasSubstr(secret)));
    }
    EXPECT_EQ(std::filesystem::status(path).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);

    // Everybody below Managers, which is below Everybody: 1, 2, 1 and so on. The change is refused
    // before anything is written, so the file keeps its text to the byte.
    const auto loop = changeDirectory([](DirectoryContent& content) { content.namespaces[0].classes[0].parent = 2; });
    EXPECT_EQ(statusOf(loop), DirectoryStatus::Unreadable);
    EXPECT_EQ(readFile(path).value(), text);
    // In turn: cut in half, empty, an array for an object, two classes with one id, and an id that
    // is no number.
    for (const std::string& damaged : {text.substr(0, text.size() / 2), std::string(), std::string("[1]"),
                                       std::string(R"({"namespaces":[{"name":"a","classes":[{"id":1},{"id":1}]}]})"),
                                       std::string(R"({"namespaces":[{"name":"a","users":[{"id":"x"}]}]})")}) {
        // The stream is a temporary, so it is closed and the text is in the file before the next
        // line reads it.
        std::ofstream(path) << damaged;
        EXPECT_EQ(statusOf(SecurityDirectory().check()), DirectoryStatus::Unreadable) << damaged.substr(0, 80);
        // Even a change that does nothing is refused, and the damaged text stays as it was instead
        // of being overwritten.
        EXPECT_FALSE(changeDirectory([](auto&) {}));
        EXPECT_EQ(readFile(path).value(), damaged);
    }
}

}  // namespace
}  // namespace platform
