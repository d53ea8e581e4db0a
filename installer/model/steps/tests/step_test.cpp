// Each step is applied on a machine that had other things before, and taken back: then all is as it was.
#include "installer/model/steps/step.h"

#include <gtest/gtest.h>

#include "installer/testing/testpackage.h"

namespace installer {
namespace {

using System = SystemStep::Code;

constexpr char SharedFiles[] = "HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\SharedDLLs";

struct Steps : testing::Test {
    Steps() {
        scratch.machine.macros.setMacro("ROOT", scratch.root());
        scratch.machine.run.forAllUsers = false;
        scratch.write("there/old.txt", "old $(OWNER)\n");
        scratch.write("there/site.ini", "; by hand\n[Other]\nKey=1\n");
        scratch.machine.macros.setMacro("OWNER", "Ann");
        const Settings& settings = scratch.machine.settings;
        settings.createKey("HKEY_LOCAL_MACHINE\\Software\\There");
        settings.setValue("HKEY_LOCAL_MACHINE\\Software\\There", "Old", std::string("1"));
    }
    static Step system(System code, std::string source, std::string target) {
        return Step::of(SystemStep{std::move(source), std::move(target), code});
    }
    static Step setting(SettingsStep::Code code, const std::string& key, const std::string& name,
                        const std::string& data) {
        return Step::of(
            SettingsStep{.key = key, .valueName = name, .data = data, .type = SettingsStep::Type::Text, .code = code});
    }

    ScratchMachine scratch;
    Definition definition{scratch.machine};
    Package& package = definition.package;
};

TEST_F(Steps, AreTakenBackExactly) {
    scratch.write("settings.reg",
                  "REGEDIT4\r\n\r\n[HKEY_LOCAL_MACHINE\\Software\\New\\Deep]\r\n@=\"x\"\r\n\"Seats\"=dword:0000000a\r\n"
                  "[HKEY_LOCAL_MACHINE\\Software\\There]\r\n\"Bytes\"=hex:01,02,\\\r\n  03\r\n");
    const std::string xml =
        "<c><registryvalue rootkey='HKLM' keypath='Software\\Xml' name='A' value='1'/>"
        "<command application='/bin/sh' arguments='-c \"echo $0 > [ROOT]/flag\"' condition='ADD'/>"
        "<command application='/bin/rm' arguments='[ROOT]/flag' condition='REMOVE'/></c>";
    scratch.write("site.xml", xml);
    const struct {
        Step step;
        std::string shows;  // a file that shows that it was applied
    } cases[] = {
        {Step::createFolder("$(ROOT)/new/deep"), "new/deep/"},
        {Step::createFolder("$(ROOT)/there/deep"), "there/deep/"},
        {system(System::RenameFolder, "$(ROOT)/there", "$(ROOT)/moved"), "moved/"},
        {system(System::RenameFile, "$(ROOT)/there/old.txt", "$(ROOT)/there/new.txt"), "there/new.txt"},
        {system(System::CopyFile, "$(ROOT)/there/old.txt", "$(ROOT)/copies/new.txt"), "copies/new.txt"},
        {system(System::ExpandFile, "$(ROOT)/there/old.txt", "$(ROOT)/there/new.txt"), "there/new.txt"},
        {system(System::Echo, "text", "$(ROOT)/there/echo.txt"), "there/echo.txt"},
        {system(System::ImportSettings, "$(ROOT)/settings.reg", ""), ""},
        {system(System::ApplyConfiguration, "$(ROOT)/site.xml", ""), "flag"},
        {Step::createEntry("$(ROOT)/new/site.ini", "Site", "Owner", "$(OWNER)"), "new/site.ini"},
        {Step::createEntry("$(ROOT)/there/site.ini", "Site", "Owner", "$(OWNER)"), ""},
        {Step::createEntry("$(ROOT)/there/site.ini", "Other", "Owner", "$(OWNER)"), ""},
        {setting(SettingsStep::Code::CreateKey, "Software\\New\\Deep", "Owner", "$(OWNER)"), ""},
        {setting(SettingsStep::Code::CreateKey, "Software\\There", "New", "$(OWNER)"), ""},
        {setting(SettingsStep::Code::SetValue, "Software\\There", "New", "$(OWNER)"), ""},
        {Step::createShortcut({.folder = "PROGRAMS", .target = "/bin/true", .linkName = "new"}),
         "home/.local/share/applications/new.desktop"},
        {Step::createShortcut({.folder = "$(ROOT)/new/deep", .target = "/bin/true", .linkName = "new"}),
         "new/deep/new.desktop"},
    };
    const Contents before = scratch.contents();
    std::vector<Step> all;
    for (const auto& [step, shows] : cases) {
        SCOPED_TRACE(step.text(package) + shows);
        std::vector<Step> undo;
        EXPECT_EQ(step.apply(package, &undo), StepStatus::Done);
        const Contents applied = scratch.contents();
        EXPECT_NE(applied, before);
        EXPECT_TRUE(shows.empty() || applied.contains(shows));
        EXPECT_EQ(Step::takeBack(undo, package), StepStatus::Done);
        EXPECT_EQ(scratch.contents(), before);
        if (step.kind() != 1 || std::get<SystemStep>(step.action).code != System::RenameFolder) all.push_back(step);
    }

    // One in the middle that fails doesn't stop the others, and leaves nothing to take back.
    all.insert(all.begin() + 5, system(System::CopyFile, "$(ROOT)/none", "$(ROOT)/none too"));
    for (Step& step : all) step.phase = Phase::BeforeFiles;
    std::vector<Step> undo;
    EXPECT_EQ(Step::apply(all, Phase::BeforeFiles, package, &undo), StepStatus::Failed);
    EXPECT_EQ(Step::takeBack(undo, package), StepStatus::Done);
    EXPECT_EQ(scratch.contents(), before);
}

TEST_F(Steps, WhatOthersHavePutThereStays) {
    std::vector<Step> undo;
    ASSERT_EQ(Step::createFolder("$(ROOT)/new").apply(package, &undo), StepStatus::Done);
    ASSERT_EQ(Step::createEntry("$(ROOT)/new/a.ini", "S", "K", "1").apply(package, &undo), StepStatus::Done);
    ASSERT_EQ(setting(SettingsStep::Code::CreateKey, "Software\\There", "", "").apply(package, &undo),
              StepStatus::Done);
    scratch.machine.ini.write(scratch.path("new/a.ini"), "S", "Mine", "2");
    EXPECT_EQ(Step::takeBack(undo, package), StepStatus::Done);
    EXPECT_EQ(scratch.machine.ini.read(scratch.path("new/a.ini"), "S", "Mine"), "2");
    EXPECT_EQ(scratch.machine.ini.read(scratch.path("new/a.ini"), "S", "K"), "");
    EXPECT_EQ(scratch.machine.settings.value("HKEY_LOCAL_MACHINE\\Software\\There", "Old"), "1");
}

TEST_F(Steps, AnswerHowTheyEnded) {
    Step conditional = Step::createFolder("$(ROOT)/never");
    conditional.attach("NO", {.condition = {.kind = Condition::Kind::Never, .argument = "x"}});
    const struct {
        Step step;
        StepStatus status;
    } cases[] = {
        {system(System::DeleteFile, "", "$(ROOT)/none"), StepStatus::Done},
        {system(System::DeleteEmptyFolder, "", "$(ROOT)/there"), StepStatus::Failed},
        {system(System::MacroFromSettings, "M", "HKEY_LOCAL_MACHINE\\Software\\There\\Old"), StepStatus::Done},
        {system(System::MacroFromSettings, "M", "nothing"), StepStatus::Failed},
        {system(System::SetMacro, "HOME", "x"), StepStatus::Failed},
        {system(System::SetEnvironment, "A", "b"), StepStatus::Done},
        {system(static_cast<System>(99), "", ""), StepStatus::Done},
        {system(System::ImportSettings, "$(ROOT)/there/old.txt", ""), StepStatus::Failed},
        {Step::of(ProcessStep{.command = "/none such", .code = 1}), StepStatus::NotStarted},
        {Step::of(ProcessStep{.command = "/bin/false", .waits = true, .code = 1}), StepStatus::Done},
        {Step::of(ProcessStep{.command = "/none such"}), StepStatus::Done},
        {Step::createEntry("/proc/none.ini", "S", "K", "1"), StepStatus::Failed},
        {setting(SettingsStep::Code::SetValue, "Software\\None", "A", "1"), StepStatus::Failed},
        {Step::of(LibraryStep{}), StepStatus::Done},
        {Step(), StepStatus::Done},
        {conditional, StepStatus::NotWanted},
    };
    for (const auto& [step, status] : cases) {
        SCOPED_TRACE(step.text(package));
        std::vector<Step> undo;
        EXPECT_EQ(step.apply(package, &undo), status);
        EXPECT_TRUE(undo.empty());
    }
    EXPECT_EQ(scratch.machine.macros.macro("M"), "1");
    EXPECT_FALSE(scratch.machine.settings.keyExists("HKEY_LOCAL_MACHINE\\Software\\None"));
}

TEST_F(Steps, SharedFilesGoWithTheirLastUser) {
    const std::string path = scratch.path("there/old.txt");
    const Step release = system(System::ReleaseSharedFile, "", path);
    ASSERT_TRUE(scratch.machine.settings.createKey(SharedFiles));
    ASSERT_TRUE(scratch.machine.settings.setValue(SharedFiles, path, 2u));
    EXPECT_EQ(release.apply(package, nullptr), StepStatus::Done);
    EXPECT_EQ(scratch.machine.settings.numberValue(SharedFiles, path), 1u);
    EXPECT_EQ(release.apply(package, nullptr), StepStatus::Done);
    EXPECT_FALSE(scratch.machine.settings.numberValue(SharedFiles, path));
    EXPECT_FALSE(scratch.machine.files.fileExists(path));
}

TEST_F(Steps, DamagedExportsChangeNothing) {
    const std::string good = "Windows Registry Editor Version 5.00\n[HKEY_CURRENT_USER\\Software\\A]\n\"B\"=\"1\"\n";
    const Contents before = scratch.contents();
    for (const std::string& bad : {std::string("[HKEY_CURRENT_USER\\Software\\A]\n"), good + "\"C\"=what\n",
                                   good + "\"C=\"1\"\n", good + "[HKEY_CURRENT_USER\\Software\n",
                                   good + "[HKEY_CURRENT_USER]\n", good + "\"C\"=hex:1x\n", good + "C=1\n"}) {
        scratch.write("tmp/bad.reg", bad);
        EXPECT_EQ(system(System::ImportSettings, "$(ROOT)/tmp/bad.reg", "").apply(package, nullptr), StepStatus::Failed)
            << bad;
        EXPECT_EQ(scratch.contents(), before);
    }
}

TEST_F(Steps, AreDescribedForPeople) {
    EXPECT_EQ(system(System::CopyFile, "$(ROOT)", "b").text(package), "Copy file " + scratch.root() + " to  b");
    EXPECT_EQ(Step::of(ProcessStep{.command = "$(ROOT)", .waits = true, .code = 1, .isBatch = true}).text(package),
              "Launch blocking batch application $(ROOT)");
    Step step = Step::createShortcut({.folder = "PROGRAMS", .target = "t", .linkName = "l", .title = "T"});
    step.attach("NEEDED", {.condition = {.kind = Condition::Kind::FileExists, .argument = "x"}});
    EXPECT_EQ(step.text(package, "> "),
              "Create shortcut T to file t in folder PROGRAMS as link l\n> Condition: File that exists == x");
}

}  // namespace
}  // namespace installer
