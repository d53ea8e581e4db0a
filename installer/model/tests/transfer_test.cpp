// The test package comes, changes and goes.
#include <gtest/gtest.h>

#include <csignal>
#include <filesystem>
#include <random>
#include <thread>

#include <sys/wait.h>

#include "installer/testing/testpackage.h"

namespace installer {
namespace {

Outcome install(Package& package, std::vector<std::string> names) {
    if (package.registered) {
        const std::string key = "HKEY_LOCAL_MACHINE\\" + package.settingsKey;
        package.machine.settings.createKey(key);
        package.machine.settings.setValue(key, "VersionInfo", package.location + "/complist.txt");
    }
    package.readInstalled();
    package.select(names, Component::Selected);
    package.recomputeSelectionFlags();
    const Outcome outcome = package.transfer(package.location, Transfer::Install);
    package.writeVersions(package.location + "/complist.txt", true);
    package.registerLocations();
    package.registerInstallInfo();
    package.updateRenditionFile();
    return outcome;
}

Outcome remove(Package& package, std::vector<std::string> names) {
    package.keepInstalled();
    package.select(names, Component::Removing);
    return package.remove();
}

struct Transfers : testing::Test {
    ScratchMachine scratch;
    std::string file(const std::string& name) { return scratch.read("opt/test/" + name); }
};
// Of a package that is registered, or isn't.
struct BothKinds : Transfers, testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(Registered, BothKinds, testing::Bool());

TEST_P(BothKinds, ComesChangesAndGoes) {
    const Contents before = scratch.contents();
    const auto written = [&](TestPackage package) {
        package.registered = GetParam();
        return package.write(scratch);
    };
    {
        Definition definition = written({});
        EXPECT_TRUE(install(definition.package, {"EDITOR"}));
        EXPECT_EQ(file("bin/editor"), "editor 7.5.2008.1\n");
        EXPECT_EQ(file("help/editor/keys.html"), "editor/keys.html 7.5.2008.1\n");
        EXPECT_EQ(file("lib/common.txt"), "common.txt 7.5.2008.1\n") << "required by the editor";
        EXPECT_EQ(file("bin/viewer"), "");
        EXPECT_TRUE(scratch.machine.files.isExecutable(scratch.path("opt/test/bin/editor")));
        EXPECT_TRUE(definition.package.isInstalled("EDITOR"));
        EXPECT_FALSE(definition.package.isInstalled("VIEWER"));
    }
    {  // The other one joins; what is there already isn't touched.
        scratch.write("opt/test/bin/editor", "changed by hand");
        Definition definition = readAgain(scratch);
        EXPECT_TRUE(install(definition.package, {"EDITOR", "VIEWER"}));
        EXPECT_EQ(file("bin/viewer"), "viewer 7.5.2008.1\n");
        EXPECT_EQ(file("bin/editor"), "changed by hand");
    }
    {  // Only the editor has a newer version.
        scratch.write("opt/test/bin/viewer", "changed by hand");
        Definition definition = written({.editorVersion = "7.5.2009.1"});
        definition.package.readInstalled();
        EXPECT_TRUE(definition.components.find("EDITOR")->has(Component::FoundOlder));
        EXPECT_TRUE(definition.components.find("VIEWER")->has(Component::FoundCurrent));
        EXPECT_TRUE(install(definition.package, {}));
        EXPECT_EQ(file("bin/editor"), "editor 7.5.2009.1\n");
        EXPECT_EQ(file("bin/viewer"), "changed by hand");
    }
    scratch.write("opt/test/bin/mine.txt", "of the user");
    {
        Definition definition = readAgain(scratch);
        EXPECT_TRUE(remove(definition.package, {"VIEWER"}));
        EXPECT_EQ(file("bin/viewer"), "");
        EXPECT_EQ(scratch.machine.ini.read(scratch.path("opt/test/bin/site.ini"), "Editor", "Owner"), "Ann");
        EXPECT_NE(file("lib/common.txt"), "") << "the editor still needs it";
    }
    {
        Definition definition = readAgain(scratch);
        EXPECT_TRUE(remove(definition.package, {"EDITOR"}));
        Contents left = scratch.contents();
        std::erase_if(left, [](const auto& entry) { return entry.first.starts_with("media/"); });
        Contents expected = before;
        expected.erase("media/");
        expected["opt/"];
        expected["opt/test/"];
        expected["opt/test/bin/"];
        expected["opt/test/bin/mine.txt"] = "of the user";
        EXPECT_EQ(left, expected);
    }
}

TEST_P(BothKinds, KilledOnesAreFinishedOrRemoved) {
    std::mt19937 random(3);
    for (int round = 0; round < 12; ++round) {
        TestPackage{.registered = GetParam(), .packed = round % 2 == 0}.write(scratch);
        const pid_t child = ::fork();
        if (child == 0) {
            Definition definition = readAgain(scratch);
            install(definition.package, {"EDITOR", "VIEWER"});
            ::_exit(0);
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 60000));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);

        if (round % 3) {
            Definition definition = readAgain(scratch);
            EXPECT_TRUE(install(definition.package, {"EDITOR", "VIEWER"}));
            EXPECT_EQ(file("bin/editor"), "editor 7.5.2008.1\n");
            EXPECT_EQ(file("bin/viewer"), "viewer 7.5.2008.1\n");
        }
        Definition definition = readAgain(scratch);
        const bool isComplete = definition.package.isInstalled("EDITOR") && definition.package.isInstalled("VIEWER");
        EXPECT_TRUE(remove(definition.package, {"EDITOR", "VIEWER"}));
        EXPECT_FALSE(definition.package.isInstalled("EDITOR") || definition.package.isInstalled("VIEWER"));
        EXPECT_TRUE(!isComplete || file("bin/editor") + file("lib/common.txt") == "") << round;
        std::filesystem::remove_all(scratch.path("opt"));
    }
}

TEST_F(Transfers, AFileThatCannotBeCopiedIsToldAndCopiedNextTime) {
    Definition definition = TestPackage{.packed = false}.write(scratch);
    // A folder stands where the file should go.
    scratch.write("opt/test/bin/editor/x", "");
    scratch.user.answers = {0, 1};  // try again, then skip
    Outcome outcome = install(definition.package, {"EDITOR"});
    EXPECT_TRUE(outcome.failed && !outcome.stopped);
    ASSERT_EQ(scratch.user.questions.size(), 2u);
    EXPECT_NE(scratch.user.questions[0].text.find("bin/editor"), std::string::npos);
    EXPECT_NE(file("help/editor/start.html"), "") << "the rest is there";
    EXPECT_TRUE(definition.package.isInstalled("EDITOR"));

    std::filesystem::remove_all(scratch.path("opt/test/bin/editor"));
    Definition again = readAgain(scratch);
    EXPECT_TRUE(install(again.package, {"EDITOR"}));
    EXPECT_EQ(file("bin/editor"), "editor 7.5.2008.1\n");
}

TEST_F(Transfers, PreservedFilesComeBackWhenNothingReplacesThem) {
    Definition definition = TestPackage().write(scratch);
    Package& package = definition.package;
    package.preservedFolders["lib"] = ".new";
    package.preservedFiles["bin/editor"] = ".new";
    scratch.write("opt/test/lib/mine.txt", "mine");
    scratch.write("opt/test/bin/editor", "mine");
    EXPECT_TRUE(install(package, {"EDITOR"}));
    EXPECT_EQ(file("lib/mine.txt"), "mine");
    EXPECT_EQ(file("bin/editor"), "editor 7.5.2008.1\n");
    EXPECT_EQ(file("bin/editor.testtovk1"), "mine");
    package.preserve(true, false);
    EXPECT_EQ(file("bin/editor"), "mine");
    EXPECT_EQ(file("bin/editor.new"), "editor 7.5.2008.1\n");
}

TEST_F(Transfers, WorkstationsUseWhatLiesInTheNetwork) {
    for (const bool packed : {true, false}) {
        Definition media = TestPackage{.packed = packed}.write(scratch);
        media.package.applyInstallType(InstallType::Default);
        Component& viewer = *media.components.find("VIEWER");
        std::swap(viewer.mediaFolder, viewer.fileGroups[0].mediaFolder);  // which holds for all groups then
        EXPECT_TRUE(media.package.transfer(scratch.path("net"), Transfer::Administrative));
        if (!packed) {
            EXPECT_EQ(scratch.read("net/bin/viewer"), "viewer 7.5.2008.1\n");
        }
        const std::string copied = packed ? "/zipfiles/EDITOR.tar.gz" : "/help/editor/start.html";
        EXPECT_EQ(scratch.read("net" + copied), scratch.read("media" + copied));
        EXPECT_FALSE(scratch.contents().contains("opt/test/bin/"));
        EXPECT_FALSE(media.package.isInstalled("EDITOR"));
    }
    Definition definition = readAgain(scratch);
    scratch.machine.run.setupFolder = scratch.path("net/");
    Package& package = definition.package;
    package.applyInstallType(InstallType::Default);
    definition.components.find("VIEWER")->fileGroups[0].set(FileGroup::OnEachWorkstation);
    EXPECT_TRUE(package.transfer(package.location, Transfer::Workstation));
    EXPECT_EQ(file("bin/viewer"), "viewer 7.5.2008.1\n");
    EXPECT_EQ(file("bin/editor"), "");
    EXPECT_TRUE(scratch.contents().contains("home/.local/share/applications/test-editor.desktop"));
}

TEST_F(Transfers, WhatHasNoPlaceOrIsMissingIsAFailure) {
    Definition definition = TestPackage().write(scratch);
    FileGroup& group = definition.components.find("VIEWER")->fileGroups[0];
    group.destination = "$(NOBODY)/bin";
    EXPECT_TRUE(install(definition.package, {"VIEWER"}).failed);
    for (const bool isShared : {false, true})
        for (const bool isMissing : {false, true}) {
            std::filesystem::remove_all(scratch.path("opt"));
            Definition again = readAgain(scratch);
            FileGroup& files = again.components.find("VIEWER")->fileGroups[0];
            files.set(FileGroup::Shared, isShared);
            if (isMissing) files.entries.emplace_back("not in the archive");
            EXPECT_EQ(install(again.package, {"VIEWER"}).failed, isMissing) << isShared;
            EXPECT_NE(file("bin/viewer"), "");
        }
}

TEST_F(Transfers, WhatIsReplacedIsKeptOrStays) {
    for (const bool packed : {true, false})
        for (const bool canKeep : {true, false}) {
            SCOPED_TRACE(testing::Message() << packed << canKeep);
            Definition definition = TestPackage{.packed = packed}.write(scratch);
            Package& package = definition.package;
            package.wantsBackup = true;
            package.modes = Package::Silent;
            scratch.write("opt/test/bin/editor", "mine");
            if (!canKeep) scratch.write("opt/test/uninstall/backup", "a file in place of the folder");
            EXPECT_EQ(install(package, {"EDITOR"}).failed, !canKeep);
            EXPECT_EQ(file("bin/editor"), canKeep ? "editor 7.5.2008.1\n" : "mine");
            if (canKeep) {
                EXPECT_EQ(contentsOf(package.backupFolder()), (Contents{{"bin/", ""}, {"bin/editor", "mine"}}));
                Definition again = readAgain(scratch);
                again.package.removesAll = true;
                EXPECT_TRUE(remove(again.package, {"EDITOR"}));
                EXPECT_EQ(contentsOf(scratch.path("opt")), Contents());
            }
            std::filesystem::remove_all(scratch.path("opt"));
        }
}

TEST_F(Transfers, FontsAreLinkedWhereProgramsLookForThem) {
    Definition definition = TestPackage().write(scratch);
    definition.components.find("VIEWER")->fileGroups[0].set(FileGroup::Fonts);
    scratch.machine.run.forAllUsers = false;
    const std::string link = "home/.local/share/fonts/viewer";
    EXPECT_TRUE(install(definition.package, {"VIEWER"}));
    EXPECT_EQ(scratch.contents()[link], "-> " + scratch.path("opt/test/bin/viewer"));
    EXPECT_TRUE(remove(readAgain(scratch).package, {"VIEWER"}));
    EXPECT_FALSE(scratch.contents().contains(link));
}

TEST_F(Transfers, ComponentsWithoutFilesNeedNoFolder) {
    Definition definition = TestPackage().write(scratch);
    Component& viewer = *definition.components.find("VIEWER");
    viewer.fileGroups.clear();
    viewer.destination = "$(APPPATH)/nothing";
    EXPECT_TRUE(install(definition.package, {"VIEWER"}));
    EXPECT_TRUE(definition.package.isInstalled("VIEWER"));
}

TEST_F(Transfers, ARunThatEndsInTheMiddleCanBeTakenBack) {
    Definition definition = TestPackage().write(scratch);
    Step fatal = Step::createFolder("$(APPPATH)/never");
    fatal.phase = Phase::BehindFiles;
    fatal.attach("NO", {.condition = {.kind = Condition::Kind::Never, .argument = "x"},
                        .flags = Requirement::Fatal | Requirement::AtInstall});
    definition.components.find("EDITOR")->steps = {fatal};
    EXPECT_THROW(install(definition.package, {"EDITOR", "VIEWER"}), RunEnded);
    EXPECT_NE(file("bin/editor"), "");
    EXPECT_EQ(file("bin/viewer"), "");
    EXPECT_TRUE(remove(readAgain(scratch).package, {"EDITOR"}));
    EXPECT_FALSE(scratch.contents().contains("opt/"));
}

TEST_F(Transfers, WithoutARecordNothingIsRemovedUntilItIsMadeAgain) {
    TestPackage().write(scratch);
    EXPECT_TRUE(install(readAgain(scratch).package, {"EDITOR"}));
    scratch.write("opt/test/uninstall/undo.dat", "DW\x2c");
    EXPECT_TRUE(remove(readAgain(scratch).package, {"EDITOR"}).failed);
    EXPECT_NE(file("bin/editor"), "");
    EXPECT_TRUE(install(readAgain(scratch).package, {}));
    EXPECT_TRUE(remove(readAgain(scratch).package, {"EDITOR"}));
    EXPECT_EQ(contentsOf(scratch.path("opt")), Contents());
}

TEST_F(Transfers, StepsForTheRemovalKeepTheValuesOfTheInstall) {
    Definition definition = TestPackage().write(scratch);
    definition.components.find("EDITOR")->undo = {
        Step::of(SystemStep{"$(OWNER)", scratch.path("told.txt"), SystemStep::Code::Echo}, Phase::None)};
    EXPECT_TRUE(install(definition.package, {"EDITOR"}));
    Definition again = readAgain(scratch);
    scratch.machine.macros.setMacro("OWNER", "Bob");
    EXPECT_TRUE(remove(again.package, {"EDITOR"}));
    EXPECT_EQ(scratch.read("told.txt"), "Ann");
}

TEST_F(Transfers, UndoStepsOfADefinitionJoinThoseOfTheInstall) {
    Definition definition = TestPackage().write(scratch);
    definition.undo.add("EDITOR",
                        {Step::undoing(SystemStep{"gone", scratch.path("told.txt"), SystemStep::Code::Echo})});
    ASSERT_TRUE(definition.write(scratch.machine, scratch.path("media/setup.msp")));
    EXPECT_TRUE(install(readAgain(scratch).package, {"EDITOR"}));
    EXPECT_TRUE(remove(readAgain(scratch).package, {"EDITOR"}));
    EXPECT_EQ(scratch.read("told.txt"), "gone");
    EXPECT_FALSE(scratch.contents().contains("opt/"));
}

// Archives of their own may have files that say what else is to be done.
struct ControlFiles : Transfers {
    // The editor's files are those in the folder "content".
    Definition withArchive() {
        Definition definition = TestPackage{.packed = false}.write(scratch);
        definition.package.removesOrphans = true;
        definition.package.contentsScript = "contents.js";
        EXPECT_TRUE(
            scratch.machine.archives.createFromPath(scratch.path("media/doc.tar.gz"), ".", scratch.path("content")));
        FileGroup group("DOC", ".", "");
        group.entries = {FileEntry("doc.tar.gz")};
        group.entries[0].isArchive = true;
        definition.components.find("EDITOR")->fileGroups = {group};
        return definition;
    }
};

TEST_F(ControlFiles, ThatCannotBeObeyedAreAFailure) {
    scratch.write("content/guide.dynatoc", "docInfo['id'] = 'guide';\n");
    scratch.write("opt/test/contents.js/x", "a folder in place of the script");
    EXPECT_TRUE(install(withArchive().package, {"EDITOR"}).failed);
}

TEST_F(ControlFiles, LieInArchivesThatWorkstationsFindInTheNetwork) {
    scratch.write("content/page", "page");
    for (const bool fromNetwork : {false, true}) {
        Definition definition = withArchive();
        definition.components.find("EDITOR")->fileGroups[0].set(FileGroup::OnEachWorkstation);
        definition.package.applyInstallType(InstallType::Default);
        if (fromNetwork) scratch.machine.run.setupFolder = scratch.path("net/");
        EXPECT_TRUE(fromNetwork ? definition.package.transfer(definition.package.location, Transfer::Workstation)
                                : definition.package.transfer(scratch.path("net"), Transfer::Administrative));
    }
    EXPECT_EQ(file("page"), "page");
}

TEST_F(ControlFiles, AreObeyedAndGo) {
    scratch.write("content/doc/new.html", "new");
    scratch.write("content/filelist.orphan",
                  "// older versions had these\ndoc/old.html\n../../outside.txt\nlink/target.txt\n");
    scratch.write("content/start.shortcut",
                  "[1]\nfolder=PROGRAMS\nsource=/bin/true\ndest=start\ndesc=Start\n[3]\ndest=no\n");
    scratch.write("content/guide.dynatoc", "docInfo = new Array();\ndocInfo['id'] = 'guide';\n");
    scratch.write("opt/outside.txt", "");
    scratch.write("opt/test/doc/old.html", "");
    scratch.write("elsewhere/target.txt", "");
    std::filesystem::create_symlink(scratch.path("elsewhere"), scratch.path("opt/test/link"));

    Definition definition = withArchive();
    Package& package = definition.package;
    const Component& editor = *definition.components.find("EDITOR");
    const Contents before = scratch.contents();

    EXPECT_TRUE(install(package, {"EDITOR"}));
    EXPECT_EQ(file("doc/new.html"), "new");
    EXPECT_NE(file("contents.js").find("'guide'"), std::string::npos);
    const Contents installed = scratch.contents();
    EXPECT_FALSE(installed.contains("opt/test/doc/old.html"));
    EXPECT_TRUE(installed.contains("opt/outside.txt") && installed.contains("elsewhere/target.txt"));
    EXPECT_TRUE(installed.contains("home/.local/share/applications/start.desktop"));
    for (const char* control : {"filelist.orphan", "start.shortcut", "guide.dynatoc"})
        EXPECT_FALSE(installed.contains(std::string("opt/test/") + control));

    Definition again = readAgain(scratch);
    again.components.find("EDITOR")->fileGroups = editor.fileGroups;
    EXPECT_TRUE(remove(again.package, {"EDITOR"}));
    Contents expected = before;
    expected.erase("opt/test/doc/old.html");
    expected.erase("opt/test/doc/");
    EXPECT_EQ(scratch.contents(), expected);
}

}  // namespace
}  // namespace installer
