/*
 * Runs the preferences, the ini and registry access and the trace log against real files in a
 * settings folder made for each test. A test writes its ini files first, then calls
 * LoadPreferences, and checks both the selected values and the PrefStruct the engine reads. What
 * was saved is read back from the file, not from memory. PrefStruct, the environment and the trace
 * belong to the whole process, so a test has to set up what it relies on.
 */
#include "builder/language/preferences.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "builder/language/installation.h"
#include "builder/language/trace.h"
#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace language {
namespace {

// The section the preferences are read from and saved to; a key written elsewhere wouldn't be
// found by LoadPreferences.
constexpr auto Section = "Quellmark Loomwright";

class PreferencesTest : public testing::Test {
  protected:
    // A failed ASSERT leaves this helper but not the test that called it, which runs on and fails
    // at its own checks.
    void write(const char* file, const char* section, const char* key, const std::string& value) {
        ASSERT_TRUE(platform::IniFile(settings.file(file)).set(section, key, value));
    }
    // No value means the key isn't in the file, which differs from a key with an empty value.
    std::optional<std::string> saved(const char* key) {
        return platform::IniFile(settings.file("loomwright.ini")).get(Section, key);
    }

    // Declared before the preferences so that the folder is there when they are built and outlasts
    // them.
    platform::SettingsFolder settings;
    LwUiPreferences preferences;
};

TEST_F(PreferencesTest, TheFirstSourceWins) {
    write("loomwright.ini", Section, "LogFileName", "builder.log");
    write("mirvane.ini", Section, "LogFileName", "suite.log");
    write("mirvane.ini", Section, "CenturyBreak", "30");
    write("loomwright.ini", Section, "LogDetailLevel", "2");
    // An empty value still counts as a value: it must hide "/suite" in the second file.
    write("loomwright.ini", Section, "DumpCSVPath", "");
    write("mirvane.ini", Section, "DumpCSVPath", "/suite");
    ::setenv("LogDetailLevel", "3", 1);
    // The variable has to be set while this runs, and is removed right after so that later tests
    // don't see it.
    preferences.LoadPreferences();
    ::unsetenv("LogDetailLevel");

    EXPECT_EQ(preferences[MessageId::KeyLogFileName].text(), "builder.log");
    EXPECT_EQ(preferences["CenturyBreak"].number(), 30);
    EXPECT_EQ(preferences[MessageId::KeyDumpCSVPath].text(), "");
    EXPECT_EQ(preferences[MessageId::KeyDumpCSVPath].GetModifable(), PreferenceSource::IniFile);
    EXPECT_EQ(preferences[MessageId::KeyLogDetailLevel].number(), 3);
    EXPECT_EQ(GetPrefStructPtr()->logDetailLevel, 3);

    // What the environment gave stays, and isn't saved.
    preferences[MessageId::KeyLogDetailLevel] = 4;
    // The assignment is dropped without an error, because the value came from the environment.
    EXPECT_EQ(preferences[MessageId::KeyLogDetailLevel].number(), 3);
    preferences[MessageId::KeyLogFileName] = "new.log";
    EXPECT_EQ(saved("LogFileName"), "new.log");
    preferences.Save();
    // Still the file's own value: neither the 3 of the environment nor the refused 4 was written.
    EXPECT_EQ(saved("LogDetailLevel"), "2");
    // Nobody set this one, so Save also writes preferences that are at their default.
    EXPECT_EQ(saved("AutoAutoDesign"), "1");
    EXPECT_FALSE(saved("CenturyBreak"));  // private
}

// The value is added before the files are loaded, and loading must not overwrite it.
TEST_F(PreferencesTest, TheCommandLineGoesFirstAndKeepsTheFilesAsTheyAre) {
    EXPECT_TRUE(preferences.AddFromCommandLine("LogFileName", "given.log"));
    // A key that isn't in the table is refused, so the caller can report it.
    EXPECT_FALSE(preferences.AddFromCommandLine("NoSuchKey", "x"));
    write("loomwright.ini", Section, "LogFileName", "builder.log");
    preferences.LoadPreferences();
    EXPECT_EQ(preferences[MessageId::KeyLogFileName].text(), "given.log");
    preferences.Save();
    EXPECT_EQ(saved("LogFileName"), "builder.log");
    // One value from the command line is enough to keep Save from writing at all; in the test
    // above the same key was saved.
    EXPECT_FALSE(saved("AutoAutoDesign"));
}

TEST_F(PreferencesTest, TheEngineGetsSoundValues) {
    write("loomwright.ini", Section, "WorkFileSortBufferSize", "100000");
    write("loomwright.ini", Section, "DataWorkDirectory", "/one ;/two/");
    write("loomwright.ini", Section, "ModelSaveDirectory", "/models");
    // Answers for the decimal separator alone. It is set before loading because the values for the
    // engine are filled in then.
    preferences.SetMirLocale([](std::string_view name) -> std::optional<std::string> {
        return name == "SDecimal" ? std::optional<std::string>("'") : std::nullopt;
    });
    preferences.LoadPreferences();
    const PrefStruct& engine = *GetPrefStructPtr();
    EXPECT_EQ(engine.workFileMaxSize, 1'500'000'000u);
    // The size must fit the signed 32-bit number of a preference, whose limit is 2,147,483,647.
    EXPECT_EQ(preferences[MessageId::KeyWorkFileMaxSize].number(), 1'500'000'000);
    // 100,000 from the file is below what the engine accepts and is raised to 512,000.
    EXPECT_EQ(engine.workFileSortBufferSize, 512'000u);
    // Each directory of the list is handled by itself: the blank after "/one" goes and a separator
    // is added, while "/two/" already has one.
    EXPECT_EQ(engine.dataWorkDirectories, "/one/;/two/");
    // No work directory was given, so it follows the directory for saving models.
    EXPECT_EQ(engine.modelWorkDirectory, "/models/");
    EXPECT_EQ(engine.dataSourceDirectory, settings.path() + "/");
    EXPECT_EQ(engine.decimalPoint, '\'');
    EXPECT_EQ(engine.measureThreshold, 10);
}

TEST_F(PreferencesTest, ValuesOutsideTheTable) {
    preferences.LoadPreferences();
    preferences.SetDateFormat("Yrfmt1", "yyyy");
    // The angle brackets exist in the file alone; GetDateFormatA takes them off again.
    EXPECT_EQ(saved("Yrfmt1"), "<yyyy>");
    EXPECT_EQ(preferences.GetDateFormatA("Yrfmt1"), "yyyy");
    // Written after LoadPreferences and still seen, so the range is read from the file when asked
    // for. 250 is cut to the upper limit of 100.
    write("loomwright.ini", "Options", "WindowSnapRange", "250");
    EXPECT_EQ(preferences.GetWindowSnapRange(), 100);
    EXPECT_EQ(preferences["no key"].number(), 0);
}

TEST_F(PreferencesTest, SettingsMoveIntoTheNewFileOnce) {
    write("other.ini", "Part", "key", "old");
    const std::string file = settings.path() + "/sub.ini";
    ASSERT_TRUE(platform::IniFile(settings.file("sub.ini")).set("x", "y", "z"));
    // The path leads to a folder that doesn't exist; the value is found in the file of the same
    // name in the settings folder.
    EXPECT_EQ(GetPrivateProfileStringT("Part", "key", "none", settings.path() + "/missing/other.ini"), "old");
    EXPECT_EQ(GetPrivateProfileStringT("Part", "other", "none", file), "none");

    LwRegistry registry(LwRegistry::Root::IniFile, "Builder", file);
    // SetString takes pointers to both, so they need to be variables.
    const std::string key = "Caption", value = "Mine";
    EXPECT_TRUE(registry.SetString("Customize", &key, &value));
    EXPECT_EQ(platform::IniFile(file).get("Customize", "Caption"), "Mine");
    LwRegistry machine(LwRegistry::Root::Machine, "Builder");
    EXPECT_TRUE(machine.SetInt("Customize", "Number", -3));
    EXPECT_EQ(machine.GetInt("Customize", "Number", 0), -3);
    // The full path shows where the machine root keeps its sections: below Software\Mirvane, then
    // the registry's name.
    EXPECT_TRUE(machine.DeleteRegKey("Software\\Mirvane\\Builder\\Customize"));
    // The default differs from the one above and from the stored -3, so 7 can only mean that the
    // section is gone.
    EXPECT_EQ(machine.GetInt("Customize", "Number", 7), 7);
}

TEST_F(PreferencesTest, TheTraceKeepsTheLastFile) {
    for (const char* name : {"app.log", "app.001", "app.007"})
        ASSERT_TRUE(platform::SafeFile::create(settings.file(name))->commit());
    lwlog_Trace("lost: not started");
    // Without times the content of the log can be compared word for word.
    lwlog_TraceWithTime(false);
    lwlog_TraceStart(settings.file("app.log"));
    lwlog_Trace("%d lines\n", 2);
    lwlog_TraceSuspend(true);
    lwlog_Trace("not this one\n");
    lwlog_TraceSuspend(false);
    lwlog_TraceStop();
    // Neither the line from before the start nor the one written while suspended is there, but
    // suspending and restarting leave their own lines.
    EXPECT_EQ(*platform::readFile(settings.file("app.log")),
              "2 lines\nLog suspended.\nLog restarted.\nLog stopped.\n" + std::string(51, '-') + "\n");
    // The old app.log takes the number after the highest one, 7 + 1, and the gap from 002 to 006
    // isn't filled.
    EXPECT_TRUE(FileExists(settings.file("app.008")));
}

}  // namespace
}  // namespace language
