// The server as its clients meet it, on a bus of its own.
#include <gmock/gmock.h>
#include <signal.h>

#include <QCoreApplication>
#include <QDBusPendingCall>
#include <QDeadlineTimer>
#include <filesystem>
#include <fstream>
#include <set>

#include "builder/automation/tests/told.h"
#include "platform/tests/settingsfolder.h"
#include "testfiles/sourcefolder.h"

namespace loomauto {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Qt needs one to wait for anything.
struct Application {
    // QCoreApplication keeps references to the count and the arguments, so these are members that
    // live as long as it does, declared before it. The list ends with a null pointer, as that of
    // main does.
    int count = 1;
    char name[5] = "test";
    char* arguments[2] = {name, nullptr};
    QCoreApplication application{count, arguments};
};

// Application is a base, so that it exists before the bus member starts its processes and is
// destroyed after them.
struct Server : testing::Test, InMemory, Application {
    platform::SettingsFolder folder;
    // Needs the folder's path, so it has to stay below the folder.
    TestBus bus{folder.path()};

    // Until it is true, or long after it should be.
    template <class Condition>
    static bool becomes(Condition condition) {
        // Events are handled between the checks, or Qt would not notice replies and
        // disconnections. The last check after the loop decides, so a condition that comes true
        // just at the deadline still counts.
        const QDeadlineTimer late(Patience);
        while (!condition() && !late.hasExpired()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
        return condition();
    }
};

TEST_F(Server, TellsAllThatClientsNeed) {
    const Client client(bus, "walker");
    BusCaller caller(client);
    Walk walk(caller, folder.path());
    walk.open();
    // Taken out after the walk has collected the members and before the passes below use them.
    std::erase_if(walk.things.at("Application").members, [](const Told& member) { return member.name == "Quit"; });
    EXPECT_THAT(walk.changeAll(), IsEmpty());
    EXPECT_THAT(walk.callAll(), IsEmpty());
    EXPECT_THAT(walk.refuseAll(), IsEmpty());
    EXPECT_THAT(walk.deleteAll(), IsEmpty());
}

TEST_F(Server, IsOneForEachClient) {
    constexpr int Clients = 8;
    std::vector<QDBusConnection> clients;
    std::vector<QDBusPendingCall> calls;
    for (int i = 0; i < Clients; ++i) clients.push_back(bus.connect("client" + QString::number(i)));
    // All requests are sent before the first reply is awaited, so that the eight servers start
    // side by side.
    for (const QDBusConnection& client : clients) calls.push_back(client.asyncCall(createServer(), Patience));
    std::set<QString> servers;
    for (QDBusPendingCall& call : calls) {
        call.waitForFinished();
        servers.insert(call.reply().arguments().value(0).toString());
    }
    // Names in a set count once, so eight of them mean that no two clients share a server. An
    // empty name would count as well, which the next check rules out.
    EXPECT_EQ(servers.size(), std::size_t{Clients});
    EXPECT_FALSE(servers.contains(QString()));

    // Each ends with its client.
    clients.clear();
    // Qt closes a connection only when its name is given up and no handle is left, so both steps
    // are needed.
    for (int i = 0; i < Clients; ++i) QDBusConnection::disconnectFromBus("client" + QString::number(i));
    // A further connection asks the bus about the servers, as their own clients are gone.
    QDBusConnection watcher = bus.connect("watcher");
    EXPECT_TRUE(becomes([&] {
        return std::ranges::none_of(
            servers, [&](const QString& server) { return watcher.interface()->isServiceRegistered(server).value(); });
    }));
    QDBusConnection::disconnectFromBus("watcher");
}

TEST_F(Server, EndsAfterTheBuildOfAKilledClient) {
    // Outlives the block below, whose end disconnects the client. The number must be fetched
    // inside, while the bus can still tell it.
    pid_t server = 0;
    {
        const Client client(bus, "killed");
        server = client.process();
        const QDBusMessage model =
            client.call("/Application", "OpenModel", {MIRVANE_SOURCE_DIR "/examples/shop/shop.mdl"});
        ASSERT_EQ(model.errorMessage(), "");
        // Sent without waiting for a reply, so the client leaves right after asking for the build.
        client.connection.send(client.message("/1", "CreateMDCFiles"));
    }
    // Signal 0 is not delivered but only tells whether the process exists, so a result other than
    // 0 means that it has ended.
    EXPECT_TRUE(becomes([&] { return ::kill(server, 0) != 0; }));
}

TEST_F(Server, GoesOnWithWhatAKilledOneLeft) {
    const std::string file = folder.file("left.mdl");
    {
        const Client client(bus, "killed");
        BusCaller caller(client);
        const std::string model = caller.call("/Application", "NewModel", {}).as<Object>()->path;
        // Gives the model a file name, by which the next client recognizes it.
        caller.call(model, "SaveAs", {file});
        // Fetched before the kill, since the bus knows the process only as long as the server is
        // connected.
        const auto server = client.process();
        ::kill(server, SIGKILL);
        // Its work copy is locked until it is gone.
        ASSERT_TRUE(becomes([server] { return ::kill(server, 0) != 0; }));
    }
    // Gets a new server, but with the same folder, where the killed one left its work copy.
    const Client client(bus, "next");
    BusCaller caller(client);
    const std::string list = caller.read("/Application", "SuspendedModels").as<Object>()->path;
    // The item's path stands for the work copy, and it is all that goes back to the server in
    // OpenSuspendedModel.
    const automation::Value left = caller.call(list, "Item", {1});
    EXPECT_EQ(caller.read(left.as<Object>()->path, "ModelName"), automation::Value(file));
    const automation::Value model = caller.call("/Application", "OpenSuspendedModel", {left});
    EXPECT_EQ(caller.read(model.as<Object>()->path, "FullName"), automation::Value(file));
}

TEST_F(Server, EndsWhenItsClientWasGoneBeforeItCame) {
    const QDBusConnection other = bus.connect("other");
    // Starts a server without a Create, so that it runs and has a process number before any client
    // is named to it.
    other.interface()->startService(Loomwright);
    // Asked before the call, as the name may have no owner afterwards.
    const auto server = static_cast<pid_t>(other.interface()->servicePid(Loomwright).value());
    QDBusMessage create = QDBusMessage::createMethodCall(Loomwright, "/", Loomwright, "CreateFor");
    create << ":1.987654321";  // nobody's name
    // The server must both refuse and end: with no client whose departure it could notice, it
    // would otherwise stay.
    EXPECT_EQ(other.call(create, QDBus::Block, Patience).type(), QDBusMessage::ErrorMessage);
    EXPECT_TRUE(becomes([&] { return ::kill(server, 0) != 0; }));
    QDBusConnection::disconnectFromBus("other");
}

TEST_F(Server, EndsWithItsBus) {
    // An optional, so that the bus can be ended while the client still exists. Its reset kills the
    // daemon and waits for it.
    std::optional<TestBus> other(folder.path());
    const Client client(*other, "last");
    // Needs the bus to answer, so it comes before the reset.
    const pid_t server = client.process();
    other.reset();
    EXPECT_TRUE(becomes([&] { return ::kill(server, 0) != 0; }));
}

TEST_F(Server, AnswersWhateverItIsAsked) {
    const Client client(bus, "asking");
    // No model has been made on this server yet, so even "/1" leads nowhere. Each path has to
    // bring an error reply, not silence or the server's end.
    const QString names[] = {"/nowhere", "/1", "/1/42", "/Application/Nothing", "/7/7/7"};
    for (const QString& path : names) EXPECT_NE(client.call(path, "Update").errorName(), "") << path.toStdString();
    // Three kinds of refusal, each with its own D-Bus error: a number where a text belongs, a
    // method that does not exist, and a write to a property that is only for reading.
    EXPECT_THAT(client.call("/Application", "OpenModel", {1}).errorName().toStdString(), HasSubstr("InvalidArgs"));
    EXPECT_THAT(client.call("/Application", "Nonsense").errorName().toStdString(), HasSubstr("UnknownMethod"));
    EXPECT_THAT(client.property("/Application", "Set", {Loomwright, "Name", QVariant::fromValue(QDBusVariant("x"))})
                    .errorName()
                    .toStdString(),
                HasSubstr("PropertyReadOnly"));

    BusCaller caller(client);
    const std::string model = caller.call("/Application", "NewModel", {}).as<Object>()->path;
    const std::string signOn = caller.call(model + "/Signons", "Add", {}).as<Object>()->path;
    const std::string secret = "geheim-7731";
    caller.write(signOn, "Name", "Lager");
    caller.write(signOn, "Password", secret);
    caller.call(signOn, "Update", {});
    // The password can be written but not read back, neither by itself nor among all properties
    // below.
    EXPECT_THAT(client.property(signOn.c_str(), "Get", {Loomwright, "Password"}).errorName().toStdString(),
                HasSubstr("AccessDenied"));
    const QVariantMap all =
        qdbus_cast<QVariantMap>(client.property(signOn.c_str(), "GetAll", {Loomwright}).arguments()[0]);
    // Shows that GetAll did answer; with an empty map the loop after it would pass without
    // checking anything.
    EXPECT_EQ(all["Name"], "Lager");
    for (const QVariant& value : all) EXPECT_THAT(value.toString().toStdString(), Not(HasSubstr(secret)));

    // Texts come back unchanged, whatever their script and length.
    const std::string texts[] = {"売上高 «größe» \"'`$%\\/", std::string(300'000, 'x')};
    // The first text mixes scripts with quotes, a dollar sign and a backslash; the second has
    // 300,000 characters. Both go through BusCaller in both directions.
    for (const std::string& text : texts) {
        caller.write(model, "ServerConnect", text);
        EXPECT_EQ(caller.read(model, "ServerConnect"), automation::Value(text));
    }
    EXPECT_EQ(caller.read("/Application", "Name"), automation::Value("Veltor Mirvane Loomwright"));
}

// The lines between two marks, without their indentation.
std::string exampleIn(const std::string& path, const std::string& first) {
    std::ifstream file(path);
    std::string example;
    for (std::string line; std::getline(file, line);)
        if (!example.empty() || line.find(first) != line.npos) {
            if (!line.empty() && !line.starts_with("    ")) break;
            example += (line.empty() ? line : line.substr(4)) + "\n";
        }
    return example;
}

// Scripts as their authors run them, from the project's root and on a bus that they bring along.
struct Scripts : Server {
    const QString settings = QString::fromStdString(folder.path());

    // Runs a program to its end and returns what it printed. Its checks are EXPECT, since ASSERT
    // returns without a value and so cannot stand in a function that gives one.
    std::string run(const QString& program, const QStringList& arguments) const {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const char* name : {"XDG_DATA_HOME", "MIRVANE_SETTINGS", "ModelSaveDirectory", "CubeSaveDirectory"})
            environment.insert(name, settings);
        // Keeps Python from writing its compiled files into the source folder.
        environment.insert("PYTHONDONTWRITEBYTECODE", "1");
        QProcess run;
        run.setProcessEnvironment(environment);
        // Lets commands name the examples by paths relative to the project.
        run.setWorkingDirectory(MIRVANE_SOURCE_DIR);
        run.start(program, arguments);
        EXPECT_TRUE(run.waitForFinished(Patience));
        EXPECT_EQ(run.exitCode(), 0) << run.readAllStandardError().toStdString();
        return run.readAllStandardOutput().toStdString();
    }
    const QString programs = QString::fromStdString(platform::programDirectory());
    void runOnBus(const QString& commands) const {
        // The session bus lasts as long as the shell does. The server registers itself first, and
        // only if that succeeds do the commands run. The shell splits the line at spaces, so the
        // paths in it must have none.
        run("dbus-run-session", {"--", "sh", "-c", programs + "/loomauto && " + commands});
    }
    // Needs no bus: it reads the cube file that the scripts left in the settings folder.
    std::string cube() const { return run(programs + "/showcube", {settings + "/shop.mdc", "Revenue"}); }
};

TEST_F(Scripts, OfTheReadmeRun) {
    const std::string example = exampleIn(MIRVANE_SOURCE_DIR "/README.md", "import dbus");
    // An empty script would run without an error, so a missing example has to stop the test here.
    ASSERT_NE(example, "");
    // The temporary stream closes at the end of the statement, so the file is complete before
    // Python reads it.
    std::ofstream(folder.file("example.py")) << example;
    runOnBus("exec /usr/bin/python3 " + settings + "/example.py");
    EXPECT_THAT(cube(), HasSubstr("1481627.20"));
    std::stringstream saved;
    saved << std::ifstream(folder.file("shop.mdl")).rdbuf();
    EXPECT_THAT(saved.str(), HasSubstr("Net revenue"));
}

TEST_F(Scripts, OfTheExamplesMakeAModelAndBuildItAgain) {
    runOnBus("/usr/bin/python3 examples/scripts/makeshop.py " + settings);
    EXPECT_THAT(cube(), HasSubstr("1481627.20"));
    // Without this, the second check could pass on the cube of the first script; now nightly.py
    // has to build it from the saved model.
    std::filesystem::remove(folder.file("shop.mdc"));
    runOnBus("/usr/bin/python3 examples/scripts/nightly.py " + settings + "/shop.mdl");
    EXPECT_THAT(cube(), HasSubstr("1481627.20"));
}

}  // namespace
}  // namespace loomauto
