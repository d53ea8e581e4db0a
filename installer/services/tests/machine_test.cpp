// Log, macros, settings, and other programs.
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <thread>

#include "installer/services/tests/testmachine.h"

namespace installer {
namespace {

namespace fs = std::filesystem;

TEST(Log, MovesIntoItsFinalFile) {
    TestMachine test;
    Log& log = test.machine.log;
    test.machine.run.title = "$(PRODUCT)";
    test.machine.macros.setMacro("product", "Suite 7");
    log.write(Unit::Files, Entry::Warning, "before\n");
    const std::string temporary = log.path();
    log.open(test.path("logs/install.txt"), test.path("logs/error.txt"), false);
    log.write(Unit::Files, Entry::Error, "behind\n");
    log.toLogs(Entry::Error, "wrong\n");
    EXPECT_FALSE(fs::exists(temporary));
    const std::string text = test.content("logs/install.txt");
    EXPECT_TRUE(text.starts_with("Suite 7\nStarted: "));
    EXPECT_NE(text.find("WARNING: before\n"), std::string::npos);
    EXPECT_TRUE(text.ends_with("ERROR: behind\n"));
    EXPECT_TRUE(test.content("logs/error.txt").ends_with("\n\nwrong\n"));

    log.open(test.path("other.txt"), "", true);
    EXPECT_TRUE(test.content("other.txt").starts_with("Removal\n"));
    EXPECT_NE(test.content("other.txt").find("Suite 7"), std::string::npos);
    EXPECT_FALSE(fs::exists(test.path("logs/install.txt")));
    EXPECT_FALSE(fs::exists(test.path("logs/error.txt")));
    log.discardTemporary();
    EXPECT_TRUE(fs::exists(test.path("other.txt")));
}

TEST(Log, WritesWhatItsMaskAndUnitsAllow) {
    TestMachine test;
    Log& log = test.machine.log;
    std::string before = test.logged();
    const auto added = [&] {
        const std::string all = test.logged(), text = all.substr(before.size());
        before = all;
        return text;
    };
    log.write(Unit::Files, Entry::Message, "detail", Detail::Yes);
    EXPECT_EQ(added(), "");
    log.setMask(StandardMask | Details | WarningsAsErrors);
    log.write(Unit::Files, Entry::Message, "detail ", Detail::Yes);
    log.write(Unit::Files, Entry::Warning, "a");
    EXPECT_EQ(added(), "detail ERROR: a");
    log.setMask(StandardMask);
    {
        const auto silent = log.treat(Unit::Files, Log::Treatment::Silent);
        const auto downgraded = log.treat(Unit::Ini, Log::Treatment::Downgraded);
        log.write(Unit::Files, Entry::Error, "never");
        log.write(Unit::Ini, Entry::Error, "b");
    }
    log.write(Unit::Ini, Entry::Error, "c");
    EXPECT_EQ(added(), "WARNING: bERROR: c");
    log.setSecondPath(test.path("second.txt"));
    log.useSecond(true);
    log.write(Unit::Ini, Entry::Error, "d");
    EXPECT_EQ(added(), "");
    EXPECT_TRUE(test.content("second.txt").ends_with("\nERROR: d"));
    log.useSecond(false);
    log.discardTemporary();
    log.write(Unit::Ini, Entry::Error, "lost");
    EXPECT_EQ(log.path(), "");
}

TEST(Macros, AreReplacedAtEachLevel) {
    TestMachine test;
    Macros& macros = test.machine.macros;
    const std::pair<const char*, const char*> values[] = {
        {"A", "<$(b)>"},      {"b", "x"},          {"X_x", "nested"},   {"SELF", "1$(SELF)2"}, {"ROUND", "$(TRIP)"},
        {"TRIP", "$(round)"}, {"T_EN", "english"}, {"T_DE", "deutsch"}, {"BAD", "$(no-name)"}, {"PERCENT", "%s$$ )"}};
    for (const auto& [name, value] : values) EXPECT_TRUE(macros.setMacro(name, value));
    macros.setSymbol("ticked", Symbol::of(true));
    struct Case {
        const char *text, *result;
    } const cases[] = {
        {"$(a) $(B)", "<x> x"},       {"$(X_$(B))", "nested"},     {"$(None) $(N$(b))", "$(None) $(Nx)"},
        {"$(SELF)", "1$(SELF)2"},     {"$(ROUND)", "$(round)"},    {"$(Ticked)", "1"},
        {"$(T_$$LANG$$)", "english"}, {"a $(B", "invalid macro"},  {"$(a b)", "invalid macro"},
        {"$(BAD)", "invalid macro"},  {"$(a$b)", "invalid macro"}, {"$ ) $$ (", "$ ) $$ ("},
        {"$(PERCENT)", "%s$$ )"},     {"$(WINDRIVE)", "/"},        {"$(ä)", "invalid macro"},
    };
    for (const Case& c : cases) EXPECT_EQ(macros.expandMacros(c.text), c.result) << c.text;
    EXPECT_EQ(macros.expandPath("/$(B)/../y/./z"), "/y/z");
    EXPECT_EQ(macros.expandPath("$(B)/../y"), "x/../y");
    std::string deep;
    for (int level = 0; level < 100'000; ++level) deep += "$(";
    EXPECT_EQ(macros.expandMacros(deep + std::string(100'000, ')')), "invalid macro");

    for (const char* reserved : {"timestamp", "_dw_x", "_LINUX_"}) {
        EXPECT_FALSE(macros.setMacro(reserved, "1"));
        EXPECT_FALSE(macros.setSymbol(reserved, Symbol::of(true)));
        EXPECT_TRUE(macros.setMacro(reserved, "1", true));
    }
}

TEST(Macros, AreReplacedInWholeFiles) {
    TestMachine test;
    test.machine.macros.setMacro("A", "value");
    const std::string text = std::string(300, 'x') + "$(A)\r\n\n%s$(A)";
    const std::string file = test.put("a.txt", text), expected = std::string(300, 'x') + "value\r\n\n%svalue";
    EXPECT_TRUE(test.machine.macros.expandMacrosInFile("a.txt", test.path("new/b.txt")));  // from the setup folder
    EXPECT_EQ(test.content("new/b.txt"), expected);
    EXPECT_TRUE(test.machine.macros.expandMacrosInFile(file, file));
    EXPECT_EQ(test.content("a.txt"), expected);
    EXPECT_FALSE(test.machine.macros.expandMacrosInFile(file, test.path("new")));
    EXPECT_FALSE(test.machine.macros.expandMacrosInFile("none.txt", file));
    EXPECT_EQ(test.content("a.txt"), expected);
}

TEST(Settings, KeepTypesAndGoFromTheLeavesUp) {
    const platform::SettingsFolder folder;
    TestMachine test;
    const Settings& settings = test.machine.settings;
    const std::string key = "HKEY_LOCAL_MACHINE\\Software\\Test", lower = "hkey_local_machine\\software\\test\\Below";
    EXPECT_FALSE(settings.setValue(key, "a", "1"));
    for (const char* none : {"", "HKEY_USERS\\x", "Software"}) EXPECT_FALSE(settings.createKey(none));
    EXPECT_TRUE(settings.createKey(lower));
    EXPECT_TRUE(settings.setValue(key, "text", "%PATH%"));
    EXPECT_TRUE(settings.setValue(key, "number", 7u));
    EXPECT_TRUE(settings.setValue(lower, "(default)", "unnamed"));
    EXPECT_EQ(settings.value(key, "TEXT"), "%PATH%");
    EXPECT_EQ(settings.value(key, "number"), std::nullopt);
    EXPECT_EQ(settings.numberValue(key, "number"), 7u);
    EXPECT_EQ(settings.value(lower, "(Default)"), "unnamed");
    EXPECT_EQ(settings.keys(key, false), std::vector<std::string>{key + "\\Below"});

    EXPECT_FALSE(settings.deleteKey(key));
    EXPECT_FALSE(settings.deleteKey(key, true));  // the key below has a value
    EXPECT_TRUE(settings.keyExists(lower));
    EXPECT_TRUE(settings.deleteKey(key, true, true));
    EXPECT_FALSE(settings.keyExists(key));
    EXPECT_TRUE(settings.deleteKey(key));
    EXPECT_FALSE(settings.deleteKey("HKEY_LOCAL_MACHINE", true, true));
    EXPECT_FALSE(settings.grantKey(key));
}

struct TestPrograms : TestMachine {
    std::string script(const std::string& name, const std::string& text) const {
        put(name, "#!/bin/sh\n" + text + "\n");
        chmod(path(name).c_str(), 0755);
        return path(name);
    }
    std::string lastCode() const { return machine.macros.macro("LAST_EXIT_CODE").value_or("none"); }
    const Programs& programs = machine.programs;
};

TEST(Programs, GetTheirArgumentsWithoutAShell) {
    const TestPrograms test;
    const std::string program = test.script("my tool", "printf '%s|' \"$@\" >\"$0.out\"; pwd >>\"$0.out\"");
    EXPECT_EQ(test.programs.run(program + " a \"b c\" $(id);'x' \"\" *", {.waits = true, .inOwnFolder = true}), 0);
    EXPECT_EQ(test.content("my tool.out"),
              "a|b c|$(id);'x'||*|" + test.folder.substr(0, test.folder.size() - 1) + "\n");
    EXPECT_EQ(test.programs.run(".\\my tool x|startinfolder:/", {.waits = true}), 0);
    EXPECT_EQ(test.content("my tool.out"), "x|/\n");
}

TEST(Programs, TellHowTheyEnded) {
    TestPrograms test;
    struct Case {
        const char* script;
        int result;
        const char* code;
    } const cases[] = {{"exit 0", 0, "0"},
                       {"exit 5", 5, "5"},
                       {"exit 255", -1, "-1"},
                       {"kill -9 $$", 137, "137"},
                       {"exit 194", 0, "3010"}};
    for (const Case& c : cases) {
        EXPECT_EQ(test.programs.run(test.script("program", c.script), {.waits = true}), c.result) << c.script;
        EXPECT_EQ(test.lastCode(), c.code);
    }
    EXPECT_TRUE(test.machine.run.restartNeeded);
    EXPECT_EQ(test.programs.run(test.path("missing"), {.waits = true}), -1);
    EXPECT_EQ(test.lastCode(), std::to_string(ENOENT));
    EXPECT_TRUE(test.machine.run.configurationSucceeded);
    test.programs.run(test.script("program", "exit 2"), {.waits = true, .clearsConfiguration = true});
    EXPECT_FALSE(test.machine.run.configurationSucceeded);

    test.machine.run.configuring = test.machine.run.configuresStrictly = true;
    EXPECT_EQ(test.programs.run(test.script("program", "exit 1"), {.waits = true}), 0);
    EXPECT_EQ(test.machine.run.configuration, ConfigurationState::Failed);
}

TEST(Programs, AreEndedAfterTheirTime) {
    TestPrograms test;
    const std::string hanging = test.script("hanging", "sleep 60 & sleep 60");
    EXPECT_EQ(test.programs.runProcess({.program = hanging, .timeoutSeconds = "1"}), 1);
    EXPECT_GT(test.user.idleCalls, 5);
    EXPECT_EQ(test.programs.runProcess({.program = test.script("five", "exit 5"), .expectedExitCode = "5"}), 0);
    EXPECT_EQ(test.programs.runProcess({.program = test.path("five"), .expectedExitCode = "0"}), 1);
    EXPECT_EQ(test.programs.runProcess({.program = test.path("missing")}), -1);
}

TEST(Programs, OpenFilesAsTheSettingsSay) {
    const platform::SettingsFolder folder;
    TestPrograms test;
    const Settings& settings = test.machine.settings;
    const std::string root = "HKEY_CLASSES_ROOT\\", command = root + "page\\Shell\\Open\\Command";
    for (const std::string& key : {root + ".html", command}) EXPECT_TRUE(settings.createKey(key));
    EXPECT_TRUE(settings.setValue(root + ".html", "(Default)", "page"));
    struct Case {
        const char *command, *result;
    } const cases[] = {
        {"view \"%1\" -x", "view \"/a b.html\" -x"}, {"view %1", "view \"/a b.html\""}, {"view", "view \"/a b.html\""}};
    for (const Case& c : cases) {
        EXPECT_TRUE(settings.setValue(command, "(Default)", c.command));
        EXPECT_EQ(test.programs.openCommand("/a b.html"), c.result);
    }
    setenv("DISPLAY", ":none", 1);
    EXPECT_EQ(test.programs.openCommand(test.folder), "xdg-open \"" + test.folder + "\"");
    unsetenv("DISPLAY");
    unsetenv("WAYLAND_DISPLAY");
    EXPECT_EQ(test.programs.openCommand(test.folder), "");
    EXPECT_EQ(test.programs.openCommand("/a.txt"), "");
}

// A manager of services that knows "db" and refuses to stop "stubborn".
TEST(Programs, StopServicesOrSayWhyNot) {
    TestPrograms test;
    test.script("systemctl", R"(
name=$(eval echo \${$#})
case "$1 $3 $name" in
"show LoadState none") echo not-found ;;
"show LoadState "*) echo loaded ;;
"show ActiveState "*) echo inactive ;;
"show Description "*) echo "Data base" ;;
*stubborn) exit 1 ;;
"list-units "*) echo "db.service  loaded active running Data base" ;;
esac)");
    const std::string path = std::getenv("PATH");
    setenv("PATH", (test.folder + ":" + path).c_str(), 1);
    EXPECT_EQ(test.programs.stopService("db"), ServiceStop::Stopped);
    EXPECT_EQ(test.programs.stopService("none"), ServiceStop::NoService);
    EXPECT_EQ(test.programs.stopService("stubborn"), ServiceStop::Refused);
    EXPECT_EQ(test.programs.removeService("stubborn"), ServiceRemoval::Refused);
    EXPECT_EQ(test.programs.removeService("db"), ServiceRemoval::Removed);
    EXPECT_EQ(test.programs.serviceDisplayName("db"), "Data base");
    EXPECT_EQ(test.programs.listedServices({test.put("list", "Data base\r\nmore"), test.put("other", "x")}),
              std::vector<std::string>{"Data base"});
    setenv("PATH", test.folder.c_str(), 1);
    fs::remove(test.path("systemctl"));
    EXPECT_EQ(test.programs.stopService("db"), ServiceStop::NoManager);
    setenv("PATH", path.c_str(), 1);
}

TEST(Programs, NameTheSystemAndItsLanguage) {
    TestPrograms test;
    setenv("LC_ALL", "ja_JP.UTF-8", 1);
    EXPECT_EQ(test.programs.localeName() + test.programs.systemLanguageId(), "ja_JP0411");
    EXPECT_TRUE(test.programs.isAsianSystemLocale());
    setenv("LC_ALL", "C.UTF-8", 1);
    EXPECT_EQ(test.programs.localeName(), "en_US");
    EXPECT_NE(test.logged().find("WARNING: The system names no language"), std::string::npos);
    unsetenv("LC_ALL");
    EXPECT_TRUE(test.programs.setEnvironmentVariable("mirvane_test", std::string(2000, 'x')));
    EXPECT_EQ(test.programs.environmentVariable("Mirvane_Test"), std::string(2000, 'x'));
    EXPECT_TRUE(test.programs.setEnvironmentVariable("MIRVANE_TEST", ""));
    EXPECT_EQ(std::getenv("MIRVANE_TEST"), nullptr);
}

}  // namespace
}  // namespace installer
