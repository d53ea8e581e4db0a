// Whole runs, from the command line to the exit code.
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <random>
#include <thread>

#include <sys/wait.h>

#include "installer/run/answerfile.h"
#include "installer/run/tests/setuprun.h"

namespace installer {
namespace {

namespace fs = std::filesystem;

// Leaves out the answer file, which install() writes anew each time, and the media, so that the
// state before and after a run can be compared as a whole.
struct Setup : SetupRuns {
    // What lies on the machine, but for the answers.
    Contents installed() const {
        Contents contents = scratch.contents();
        std::erase_if(contents,
                      [](const auto& entry) { return entry.first == "site.ans" || entry.first.starts_with("media/"); });
        return contents;
    }
};

// One package in three steps: the viewer alone, then the editor joining it, then a run with
// nothing left to add. The removal has to lead back to exactly the first state.
TEST_F(Setup, InstallsJoinsAndRemoves) {
    TestPackage{}.write(scratch);
    const Contents before = installed();
    EXPECT_EQ(install(answers("VIEWER=1\n")), 0) << printed;
    EXPECT_EQ(scratch.read("opt/test/bin/viewer"), "viewer 7.5.2008.1\n");
    // An empty text stands for a file that isn't there.
    EXPECT_EQ(scratch.read("opt/test/bin/editor"), "");
    EXPECT_EQ(install(answers("VIEWER=1\nEDITOR=1\n")), 0) << printed;
    EXPECT_EQ(scratch.read("opt/test/bin/editor"), "editor 7.5.2008.1\n");
    EXPECT_EQ(install(answers("VIEWER=1\nEDITOR=1\n")), 0) << "all is there already" << printed;

    EXPECT_EQ(remove(), 0) << printed;
    EXPECT_EQ(installed(), before);
}

TEST_F(Setup, RemovesOneComponentOfARegisteredPackage) {
    TestPackage{.registered = true}.write(scratch);
    const Contents before = installed();
    ASSERT_EQ(install(answers("VIEWER=1\nEDITOR=1\n")), 0) << printed;
    const std::string list = scratch.path("opt/test/uninstall/uninst.ini");
    // A 0 in the list keeps the component. The viewer goes, while the editor and the common file
    // stay.
    ASSERT_TRUE(scratch.machine.ini.write(list, "Component List", "EDITOR", "0"));
    ASSERT_EQ(remove(), 0) << printed;
    EXPECT_EQ(scratch.read("opt/test/bin/viewer"), "");
    EXPECT_NE(scratch.read("opt/test/bin/editor"), "");
    EXPECT_NE(scratch.read("opt/test/lib/common.txt"), "");
    // Set back to 1, so the second removal takes the rest and nothing may be left over.
    ASSERT_TRUE(scratch.machine.ini.write(list, "Component List", "EDITOR", "1"));
    ASSERT_EQ(remove(), 0) << printed;
    EXPECT_EQ(installed(), before);
}

TEST_F(Setup, RefusesBeforeAnythingIsWritten) {
    TestPackage{}.write(scratch);
    const Contents before = installed();
    struct Case {
        std::string answers, told;
    };
    // In turn: no component chosen, no location given, a macro in the path that isn't defined, and
    // a path with a drive letter. Each has to name its reason and leave the machine as it was.
    for (const Case& refused : std::vector<Case>{{answers("VIEWER=0\nEDITOR=0\n"), "No component is chosen"},
                                                 {answers("VIEWER=1\n", ""), "APPPATH\" in section \"Dialog3\""},
                                                 {answers("VIEWER=1\n", "$(NOBODY)/test"), "nobody has defined"},
                                                 {answers("VIEWER=1\n", "C:\\Programs"), "no path here"}}) {
        EXPECT_EQ(install(refused.answers), 1);
        EXPECT_NE(printed.find(refused.told), std::string::npos) << printed;
        EXPECT_EQ(installed(), before) << refused.told;
    }
    EXPECT_EQ(run("media", {"-nogui"}), 1) << "there is nobody to ask";
    EXPECT_EQ(run("media", {"-nogui", "-s", "-u"}), 1) << "nothing is installed";
    EXPECT_EQ(installed(), before);
}

TEST_F(Setup, DamagedDefinitionsInstallNothing) {
    TestPackage{}.write(scratch);
    const std::string whole = scratch.read("media/setup.msp");
    const Contents before = installed();
    std::mt19937 random(5);
    for (int round = 0; round < 25; ++round) {
        // The length is drawn from 0 to one less than the whole, so at least the last byte is
        // always missing.
        scratch.write("media/setup.msp", whole.substr(0, random() % whole.size()));
        EXPECT_EQ(install(answers("VIEWER=1\n")), 1);
        EXPECT_EQ(installed(), before);
    }
}

// Adds an agreement page to the package and writes the definition over the first one. Only the
// answer to that page differs between the two runs.
TEST_F(Setup, NobodyInstallsBeforeTheTermsAreAgreedTo) {
    Definition definition = TestPackage{}.write(scratch);
    definition.package.dialogs.emplace_back(DialogEntry::Kind::Agreement);
    ASSERT_TRUE(definition.write(scratch.machine, scratch.path("media/setup.msp")));
    const std::string others = answers("VIEWER=1\n");
    EXPECT_EQ(install(others + "[Dialog8]\nI Agree=n\n"), 1);
    EXPECT_NE(printed.find("I Agree"), std::string::npos) << printed;
    EXPECT_EQ(install(others + "[Dialog8]\nI Agree=Y\n"), 0) << printed;
}

// As somebody does who goes through all pages.
struct Clicks : Wizard {
    // Sets the location and the macros that a user would fill in, then starts the work itself,
    // because runSetup leaves that to the wizard.
    WizardEnd show(Installation& installation) override {
        Package& package = installation.definition().package;
        if (!installation.removes()) {
            package.location = package.machine.macros.expandMacros("$(HOME)") + "/chosen";
            package.machine.macros.setMacro("APPPATH", package.location);
            package.machine.macros.setMacro("OWNER", "Ann");
            package.machine.macros.setMacro("PROGRAMFOLDER", "Test");
        }
        // The same component is marked for either direction, so this also serves a removal.
        std::vector<std::string> names = {"VIEWER"};
        package.select(names, installation.removes() ? Component::Removing : Component::Selected);
        installation.work();
        // `restart` stays false, so no test restarts the machine.
        return {.finished = true};
    }
};

TEST_F(Setup, RecordedAnswersInstallTheSame) {
    TestPackage{}.write(scratch);
    Clicks clicks;
    ASSERT_EQ(run("media", {}, &clicks), 0) << printed;
    // Read before the folder is deleted, as the recorded answers lie inside it.
    const std::string recorded = scratch.read("home/chosen/uninstall/answers.ans");
    const auto programs = [&] { return contentsOf(scratch.path("home/chosen/bin")); };
    const Contents wanted = programs();
    // Deleted by hand rather than removed by a run, so that the second installation has to bring
    // the programs back from the recorded answers alone.
    fs::remove_all(scratch.path("home/chosen"));
    ASSERT_EQ(install(recorded), 0) << printed << recorded;
    EXPECT_EQ(programs(), wanted);
}

TEST_F(Setup, BelievesNobodyElsesTemporaryFiles) {
    // Giving a file to another user takes root's rights.
    if (::geteuid() != 0) GTEST_SKIP() << "only root can plant files of another user";
    TestPackage{}.write(scratch);
    scratch.write("victim", "mine");
    const auto plant = [&](const std::string& name, const std::string& text) {
        scratch.write("tmp/" + name, text);
        ASSERT_EQ(::chown(scratch.path("tmp/" + name).c_str(), 65534, 65534), 0);
    };
    std::string start = platform::readFile("/proc/sys/kernel/random/boot_id").value_or("");
    // Cuts off the line break of the boot id. waitsForRestart compares a note as it stands, so
    // with the break the planted ones would be passed over even if they were believed.
    start.pop_back();
    plant("dwinstall.flg", start);
    plant("dwuninstall.flg", start);
    plant("altname.ini", "[Rendition]\nName=EVIL\n");
    // A run that wrote through this link would change "victim", which is compared at the end.
    fs::create_symlink(scratch.path("victim"), scratch.path("tmp/vovaror_izevod_uze.ziz"));
    // Goes through only if both planted notes are passed over: a believed dwuninstall.flg would
    // end even an installation with 1.
    ASSERT_EQ(install(answers("VIEWER=1\n")), 0) << printed;
    EXPECT_EQ(scratch.read("opt/test/rendition.dat").find("EVIL"), std::string::npos);
    EXPECT_EQ(remove(), 0) << printed;
    EXPECT_EQ(scratch.read("victim"), "mine");

    // Those of this user count.
    scratch.write("tmp/dwuninstall.flg", start);
    // Writing over the planted file may leave its owner as it was, so it is given back to this
    // user. The group stays as it is.
    ASSERT_EQ(::chown(scratch.path("tmp/dwuninstall.flg").c_str(), ::geteuid(), -1), 0);
    EXPECT_EQ(install(answers("VIEWER=1\n")), 1);
    // Now the file belongs to this user but doesn't hold the present boot id, so it no longer bars
    // the run.
    scratch.write("tmp/dwuninstall.flg", "an earlier start");
    EXPECT_EQ(install(answers("VIEWER=1\n")), 0) << printed;
}

// Even rounds kill an installation, odd ones a removal. Whatever state that leaves, the next
// installation has to complete it, and a removal after that has to clear everything away.
TEST_F(Setup, KilledRunsAreFinishedByTheNext) {
    TestPackage{}.write(scratch);
    const Contents before = installed();
    std::mt19937 random(61);
    for (int round = 0; round < 12; ++round) {
        const bool removes = round % 2;
        // A removal needs something to remove, so odd rounds install first.
        ASSERT_TRUE(!removes || install(answers("VIEWER=1\nEDITOR=1\n")) == 0) << printed;
        const pid_t child = ::fork();
        if (child == 0) {
            // The child shares the scratch files but not the memory. It leaves through _exit, so
            // the cleanup of the test program doesn't run a second time.
            removes ? remove() : install(answers("VIEWER=1\nEDITOR=1\n"));
            ::_exit(0);
        }
        // Less than 80 milliseconds, so the kill may hit the child at its start, in the middle or
        // after its end.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 80000));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // The lock of a killed run doesn't stand in the way, since the kernel drops a flock with
        // the process that held it.
        ASSERT_EQ(install(answers("VIEWER=1\nEDITOR=1\n")), 0) << printed;
        EXPECT_EQ(scratch.read("opt/test/bin/editor"), "editor 7.5.2008.1\n");
        EXPECT_EQ(scratch.read("opt/test/bin/viewer"), "viewer 7.5.2008.1\n");
        ASSERT_EQ(remove(), 0) << printed;
        Contents left = installed();
        // A folder that a run had just made when it was killed, and hadn't noted yet, stays behind empty.
        for (const char* made : {"opt/", "home/.local/share/applications/"}) left.erase(made);
        EXPECT_EQ(left, before) << "round " << round;
    }
}

}  // namespace
}  // namespace installer
