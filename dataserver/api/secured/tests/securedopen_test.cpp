// Cubes with user classes, and a security directory that says who has which.
#include <fstream>
#include <sstream>

#include "dataserver/api/tests/apifixture.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/directory/directory.h"
#include "platform/directory/directoryfile.h"
#include "platform/loader/loader.h"
#include "platform/stream/stream.h"

using namespace qmds;

namespace {

// These tests open a cube that has user classes and check who gets in, what each one sees and
// which error turns the others away. SetUp() writes a directory of users and servers, starts the
// client, builds the cube and enters two classes in it. The tests then open it by plain arguments,
// by tickets or by token streams, and some rewrite the directory in between to see the next open
// follow it. The path, the client and the directory are shared state, so a sign-on or an entry
// left by one step bears on the next.
constexpr QmdsId Managers = 8002, Clerks = 8003;  // classes of the cube, by the ids of the directory

// On the real driver. The clerks may not see the costs; ann is a manager and a clerk, bob a clerk, eve neither.
class SecuredOpenTest : public ApiTest {
  protected:
    // Settings go in here because the constructor runs before SetUp(), and so before start().
    SecuredOpenTest() {
        setting("Quellmark Server - Dimvault", "Library",
                platform::joinPath(platform::programDirectory(), "libqmdsdv32.so"));
        setting("Quellmark DataServer", "queryLogFile", settings.file("trace.txt"));
        setting("Quellmark DataServer", "LogLevel", "2");
        setting("Quellmark DataServer", "LogDisplayDepth", "9");
    }
    void SetUp() override {
        platform::DirectoryNamespace space;
        space.name = "Sales";
        // Both classes of the cube are entered under 8001. Eve has just 8001, which the cube
        // itself doesn't know, so she can sign on to the directory and still get no class of the
        // cube.
        space.classes = {{8001, "Everybody", "", 0}, {Managers, "Managers", "", 8001}, {Clerks, "Clerks", "", 8001}};
        space.users = {{1, "ann", platform::hashPassword("anns").value(), "", false, {Managers, Clerks}},
                       {2, "bob", platform::hashPassword("bobs").value(), "", false, {Clerks}},
                       {3, "eve", platform::hashPassword("eves").value(), "", false, {8001}}};
        // This is bob's certificate, index 1. It is drawn before the directory is stored from
        // space, so an entry that the draw changes is the one that gets stored.
        certificate = platform::drawCertificate(space.users[1]).value();
        ASSERT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
            content = {"Sales", {{"one", "host:1", {7, 8}}, {"two", "host:2", {9, 10}}}, {space}};
        }));
        start();
        path = settings.file("sales.mdc");
        salescube::build(client, path);
        const auto cube = qmdsAlter(client, path.c_str(), nullptr, CreateSubcube, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, nullptr);
        ASSERT_NE(cube, 0) << explain(0);
        const std::uint32_t rights = RightOpen;
        // Both classes start with the same rights, and the next call takes the costs from the
        // clerks alone. A user with both classes therefore still sees the costs through the
        // managers.
        for (const QmdsId one : {Managers, Clerks}) ASSERT_EQ(qmdsInsertClass(cube, one, &rights), StatusOk);
        ASSERT_EQ(qmdsRevokeAccess(cube, Clerks, salescube::Costs, 3), StatusOk) << explain(cube);
        // The tests open the file anew by its path, so the classes have to be in it once this cube
        // is closed.
        ASSERT_EQ(qmdsClose(cube), StatusOk) << explain(0);
    }

    QmdsConnection openAs(const char* user, const char* password, const char* userClass = nullptr) {
        return qmdsOpen(client, path.c_str(), nullptr, nullptr, nullptr, user, password, userClass);
    }
    // The values are the tokens themselves: openBy() writes the mode into the request as it is.
    enum Mode : unsigned { WithoutClasses = 74, WithOpenText = 76 };
    // Opens by a token stream where openAs() passes arguments. Without a user, token 21 and both
    // its strings are left out and the password is ignored. The answer, if wanted, gets the last
    // text of the report.
    QmdsConnection openBy(const char* user, const char* password, Mode mode, std::string* answer = nullptr) {
        platform::StreamWriter request(7, 1);
        request.putToken(10);
        request.putString(path);
        if (user != nullptr) {
            request.putToken(21);
            request.putString(user);
            request.putString(password);
        }
        request.putToken(mode);
        request.close();
        std::uint8_t* result = nullptr;
        const auto cube = qmdsOpenEx2(client, request.bytes().data(), &result);
        // The error is kept before the report is read and released, so tests compare refusal after
        // openBy() and error(0) after the other ways to open.
        refusal = cube == 0 ? error(0) : Error::None;
        if (answer != nullptr) *answer = textOf(result);
        // The report is released here, which is why textOf() hands out a string of its own and no
        // pointer into it.
        qmdsDestroyAllocatedObject(0, 7, &result);
        return cube;
    }
    // The last text of a report.
    static std::string textOf(const std::uint8_t* result) {
        auto report = platform::StreamReader::fromPointer(result);
        std::string text;
        // Each text overwrites the one before it, so the last stays. A report without tokens gives
        // an empty text.
        for (report.checkHeader(8, 1); report.skipToToken() == platform::StreamTag::Token;) {
            report.getToken();
            (void)report.getString(text);
        }
        return text;
    }
    // Reads the whole file at each call. If there is no file the text is empty, and a search for a
    // secret in it finds nothing.
    std::string trace() const {
        std::ifstream file(settings.file("trace.txt"));
        std::stringstream text;
        text << file.rdbuf();
        return text.str();
    }
    // Any status but StatusOk counts as not seeing, and that includes a cube that didn't open.
    // Make sure that the cube is not 0 before relying on false.
    static bool seesCosts(QmdsConnection cube) {
        QmdsMeasure measure;
        return qmdsGetMeasure(cube, salescube::Costs, &measure) == StatusOk;
    }

    std::string path, certificate;
    Error refusal = Error::None;  // of the last openBy()
};

// The classes of a user add up unless one is named: ann sees the costs with both classes, but not
// as a clerk only. Naming a class that the user lacks is refused, as bob finds with Managers, and
// is not replaced by one he has.
TEST_F(SecuredOpenTest, GivesEachUserHisClasses) {
    const struct {
        const char *user, *password, *userClass;
        Error error;
        bool seesCosts;
    } cases[] = {
        {"ann", "anns", nullptr, Error::None, true},
        {"ann", "anns", "Clerks", Error::None, false},
        {"bob", "bobs", nullptr, Error::None, false},
        {"bob", "bobs", "Managers", Error::SignOnRefused, false},
        {"bob", "anns", nullptr, Error::SignOnRefused, false},
        {"eve", "eves", nullptr, Error::SignOnRefused, false},
        {nullptr, nullptr, nullptr, Error::SignOnRefused, false},
    };
    for (const auto& c : cases) {
        const std::string name = std::string(c.user ? c.user : "nobody") + " as " + (c.userClass ? c.userClass : "all");
        // An open leaves the client signed on, as the check below shows. Without this the user of
        // one case could still count in the next, above all in the one that names nobody.
        qmdsAuthenticateLogout(client);
        const auto cube = openAs(c.user, c.password, c.userClass);
        EXPECT_EQ(cube != 0, c.error == Error::None) << name;
        std::uint8_t signedOn = 0;
        if (cube == 0) {
            EXPECT_EQ(error(0), c.error) << name;
            continue;
        }
        EXPECT_EQ(qmdsIsAuthenticated(client, &signedOn), StatusOk);
        EXPECT_EQ(signedOn, 1);
        EXPECT_EQ(seesCosts(cube), c.seesCosts) << name;
        EXPECT_EQ(qmdsClose(cube), StatusOk);
    }
}

TEST_F(SecuredOpenTest, TakesTicketsAndCertificates) {
    platform::SecurityDirectory directory;
    ASSERT_TRUE(directory.signOn("bob", "bobs"));
    // A ticket stands for the latest sign-on of the directory object, so each is taken before the
    // next signOn(). The first is bob's, the second ann's for Clerks alone.
    const std::string ticket = directory.ticket().value();
    ASSERT_TRUE(directory.signOn("ann", "anns", "Clerks"));
    const std::string ticketOfClerk = directory.ticket().value();
    // A ticket that came after a sign-on counts, and so does the class that it is for.
    qmdsAuthenticateUserWithSignon(client, "ann", "anns", nullptr);
    for (const std::string& shown : {ticket, ticketOfClerk}) {
        qmdsAuthenticateUserWithTicket(client, shown.c_str());
        const auto clerks = qmdsOpenAuth(client, path.c_str(), nullptr, nullptr, nullptr, nullptr);
        ASSERT_NE(clerks, 0) << explain(0);
        EXPECT_FALSE(seesCosts(clerks));
        qmdsClose(clerks);
        // Ann is a manager again before the next ticket, so the costs can stay hidden only if the
        // ticket takes the place of her sign-on.
        qmdsAuthenticateUserWithSignon(client, "ann", "anns", "Managers");
    }
    // Ann is still signed on as a manager at this point. A bad ticket must not fall back on that.
    qmdsAuthenticateUserWithTicket(client, "forged");
    EXPECT_EQ(qmdsOpenAuth(client, path.c_str(), nullptr, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(error(0), Error::SignOnRefused);

    // The same request goes out twice, once with the true certificate and once with one character
    // more, so nothing but the certificate can make the difference.
    for (const std::string& shown : {certificate, certificate + "x"}) {
        platform::StreamWriter request(7, 1);
        request.putToken(10);
        request.putString(path);
        request.putToken(24);
        request.putString(shown);
        request.putUnsigned(0);
        request.putUnsigned(Clerks);
        request.close();
        std::uint8_t* result = nullptr;
        const auto cube = qmdsOpenEx2(client, request.bytes().data(), &result);
        EXPECT_EQ(cube != 0, shown == certificate) << explain(0);
        auto report = platform::StreamReader::fromPointer(result);
        EXPECT_EQ(report.checkHeader(8, 1), platform::StreamStatus::Ok);
        if (cube != 0) {
            EXPECT_FALSE(seesCosts(cube));
            qmdsClose(cube);
            std::uint32_t id = 0;
            std::string name;
            // Bob is only a clerk, yet both ids are expected: token 63 lists the classes of the
            // cube, not his. The class that was taken follows as an id under 64 and as a name
            // under 65. Each value has to be read before the next token can be.
            for (const QmdsId expected : {Managers, Clerks}) {
                EXPECT_EQ(report.getToken(), 63u);
                report.getUnsigned(id);
                EXPECT_EQ(id, expected);
            }
            EXPECT_EQ(report.getToken(), 64u);
            report.getUnsigned(id);
            EXPECT_EQ(id, Clerks);
            EXPECT_EQ(report.getToken(), 65u);
            report.getString(name);
            EXPECT_EQ(name, "Clerks");
        } else {
            EXPECT_EQ(report.getToken(), 69u);  // refused
        }
        qmdsDestroyAllocatedObject(0, 7, &result);
    }

    // Proves that the trace was written at all, since the searches below would also succeed on an
    // empty one.
    EXPECT_NE(trace().find("Open_Ex2"), std::string::npos);
    for (const std::string& secret : {std::string("anns"), ticket, certificate})
        EXPECT_EQ(trace().find(secret), std::string::npos);
}

// A cube that takes its data from a database is opened as whom the directory says.
TEST_F(SecuredOpenTest, TakesDatabaseSignOnsFromTheDirectory) {
    char source[4097], name[129];
    ASSERT_EQ(qmdsGetHeader(path.c_str(), source, name), StatusOk);
    ASSERT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
        auto& space = content.namespaces[0];
        // The cube leads to database 5, and the sign-on for database 5 lists user 1, ann. Class
        // 8001 lets in ann and bob alike, as their classes are entered under it, so bob gets as
        // far as the database and fails there for want of a sign-on.
        space.cubes = {{1, name, "", "", "", "", 5, {8001}}};
        space.databases = {{5, "Warehouse", "", "", platform::SignOnKind::Named, {8001}}};
        const std::string secret = platform::directoryCipher().encipher("opensesame").value();
        space.signOns = {{1, "reader", "", 5, "reader", secret, false, {1}, {}}};
    }));
    std::string answer;
    auto cube = openBy("ann", "anns", WithOpenText, &answer);
    EXPECT_NE(cube, 0) << explain(0);
    // The answer holds the deciphered password between tabs, followed by the names of ann's
    // classes. The trace and the directory file are searched for the same word below and must not
    // have it.
    EXPECT_NE(answer.find("\treader\topensesame\tManagers\tClerks"), answer.npos) << answer;
    qmdsClose(cube);
    EXPECT_EQ(openBy("bob", "bobs", WithOpenText), 0);
    EXPECT_EQ(refusal, Error::DirectoryFailed) << "he has no sign-on";
    EXPECT_EQ(trace().find("opensesame"), std::string::npos);
    const auto directory = platform::readFile(settings.file("directory.json"));
    EXPECT_TRUE(directory && directory->find("opensesame") == std::string::npos);
}

// Drivers may say in which namespace their users are, and as whom they opened a database.
TEST_F(SecuredOpenTest, FollowsWhatTheDriverTells) {
    // The client is ended first and started again after the setting, so that it comes up with the
    // other driver.
    qmdsProcessTerminate("test");
    setting("Quellmark Server - Testcubes", "Library", driverPath("te"));
    start();
    path = "Testcubes;demo";
    std::string answer;
    const auto cube = openBy("ann", "anns", WithOpenText, &answer);
    EXPECT_NE(cube, 0) << explain(0);
    // SetUp() enters no sign-ons in the directory, so this name can't come from there.
    EXPECT_NE(answer.find("\treader\t"), answer.npos) << answer;
    qmdsClose(cube);
}

// The directory may close a cube to a user, name another source for it, and know its password.
TEST_F(SecuredOpenTest, FollowsTheDirectorysEntryOfACube) {
    char source[4097], name[129];
    ASSERT_EQ(qmdsGetHeader(path.c_str(), source, name), StatusOk);
    ASSERT_STRNE(name, "");
    // Replaces the whole list of cubes, so one entry is in force after each call. The name from
    // the header ties it to the cube. The classes are moved out, which is good for one run of the
    // callback. A failed assertion leaves only this lambda, and the test goes on.
    const auto enter = [&](std::vector<std::uint32_t> classes, const std::string& location) {
        ASSERT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
            content.namespaces[0].cubes = {{1, name, "", location, "",
                                            platform::directoryCipher().encipher("sesame").value(), 0,
                                            std::move(classes)}};
        }));
    };
    enter({Managers}, "");
    EXPECT_EQ(openAs("bob", "bobs"), 0);
    EXPECT_EQ(error(0), Error::DirectoryNotPermitted);
    // Whoever does without user classes still has to be somebody.
    qmdsAuthenticateLogout(client);
    EXPECT_EQ(openBy(nullptr, nullptr, WithoutClasses), 0);
    EXPECT_EQ(refusal, Error::SignOnRefused);
    EXPECT_EQ(openBy("bob", "bobs", WithoutClasses), 0);
    EXPECT_EQ(refusal, Error::DirectoryNotPermitted);
    auto cube = openBy("ann", "anns", WithoutClasses);
    EXPECT_NE(cube, 0) << explain(0);
    EXPECT_TRUE(seesCosts(cube));
    qmdsClose(cube);
    // The entry already holds a password while the cube has none yet, and that must not hinder the
    // open.
    cube = openAs("ann", "anns");
    EXPECT_NE(cube, 0) << explain(0);
    qmdsClose(cube);
    enter({Managers}, "Local;/nowhere.mdc");
    EXPECT_EQ(openAs("ann", "anns"), 0);
    // The entry still points to a file that doesn't exist, as the failed open has just shown. The
    // prefix makes the path given here count instead.
    const std::string itself = "NoOverrideConnectionString=1;Local;" + path;
    cube = qmdsOpen(client, itself.c_str(), nullptr, nullptr, nullptr, "ann", "anns", nullptr);
    EXPECT_NE(cube, 0) << explain(0);
    qmdsClose(cube);

    enter({Managers}, "");
    cube =
        qmdsAlter(client, path.c_str(), nullptr, CreateSubcube, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(qmdsSetPassword(cube, client, "sesame"), StatusOk);
    EXPECT_EQ(qmdsClose(cube), StatusOk);
    // Only ann's own password is passed, so the one of the cube, sesame, has to come from the
    // directory's entry.
    cube = openAs("ann", "anns");
    EXPECT_NE(cube, 0) << explain(0);
    qmdsClose(cube);
}

// Not even a cube without user classes opens when the directory could close it but can't be read.
TEST_F(SecuredOpenTest, OpensNothingWithADamagedDirectory) {
    path = settings.file("open.mdc");
    salescube::build(client, path);
    // This cube gets no classes, so nobody in particular can open it. That it opens now shows that
    // the failures below are due to the directory.
    auto cube = openAs(nullptr, nullptr);
    EXPECT_NE(cube, 0) << explain(0);
    qmdsClose(cube);
    qmdsSetSecurityConfig("Nowhere");
    EXPECT_EQ(openAs(nullptr, nullptr), 0);
    EXPECT_EQ(error(0), Error::DirectoryFailed);
    qmdsSetSecurityConfig(nullptr);
    cube = openAs(nullptr, nullptr);
    EXPECT_NE(cube, 0) << "the default namespace again: " << explain(0);
    qmdsClose(cube);
    // The temporary stream is closed at the end of this statement, so the broken text is in the
    // file before the next open. Nothing mends it afterwards, so this step comes last.
    std::ofstream(settings.file("directory.json")) << "{\"namespaces\": [";
    EXPECT_EQ(openAs(nullptr, nullptr), 0);
    EXPECT_EQ(error(0), Error::DirectoryUnreadable);
}

TEST_F(SecuredOpenTest, ListsServers) {
    // The buffer is input as well: the hosts are added to the list that it holds, each after a
    // tab.
    char hosts[64] = "local";
    EXPECT_EQ(qmdsGetHostList(client, hosts, sizeof hosts), StatusOk);
    EXPECT_STREQ(hosts, "local\tone\ttwo");
    // With 8 bytes, a tab and one take 4 and the final zero a fifth. Adding two would need 9, so
    // that host is left out whole, and the status is still StatusOk.
    char few[] = "\0........";
    EXPECT_EQ(qmdsGetHostList(client, few, 8), StatusOk);
    EXPECT_STREQ(few, "\tone");
    std::uint32_t count = 0;
    // Without an array the call just counts, which tells how many entries the second call needs.
    EXPECT_EQ(qmdsGetQuellmarkServerList(client, nullptr, 0, &count), StatusOk);
    ASSERT_EQ(count, 2u);
    QmdsServerEntry servers[2];
    EXPECT_EQ(qmdsGetQuellmarkServerList(client, servers, 2, &count), StatusOk);
    EXPECT_STREQ(servers[1].location, "host:2");
    EXPECT_EQ(servers[1].numbers[1], 10u);

    const std::string enciphered = platform::directoryCipher().encipher("open sesame").value();
    // Exactly enough: 11 characters and the final zero.
    char clear[12];
    EXPECT_EQ(qmdsAuthDecryptText(client, 0, sizeof clear, enciphered.c_str(), &count, clear), StatusOk);
    EXPECT_STREQ(clear, "open sesame");
    EXPECT_EQ(qmdsAuthDecryptText(client, 0, sizeof clear, "rubbish", &count, clear), StatusFailed);
}

}  // namespace
