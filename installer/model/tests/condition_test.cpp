/*
 * Conditions are evaluated here against the package of a small test definition on a scratch
 * machine, and the verdict's truth and value are compared with what is expected. A large table
 * first pins what single kinds answer. Later tests rest on those answers: chains of joined
 * conditions, requirements attached to components, and the conditions of dialog pages. What the
 * user would be told or asked is read back from the scratch user, and a run that ends shows as a
 * thrown RunEnded.
 */
#include "installer/model/condition.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <random>

#include <dlfcn.h>

#include "installer/testing/testpackage.h"

namespace installer {
namespace {

using Kind = Condition::Kind;
using Comparison = Condition::Comparison;
using Join = Condition::Join;

// Members are initialized in this order: the definition needs the scratch machine, and package is
// a reference into the definition. GoogleTest builds a new fixture for each test, so macros, files
// and answers do not carry over.
struct Conditions : testing::Test {
    ScratchMachine scratch;
    Definition definition = TestPackage().definition(scratch.machine);
    Package& package = definition.package;

    // Fields not named here, such as join, negated and expected, keep their initial values. A test
    // that needs one of them has to build its own Condition.
    Verdict test(Kind kind, const std::string& argument, Comparison comparison = Comparison::Equal) {
        return Condition{.kind = kind, .comparison = comparison, .argument = argument}.test(package);
    }
};

TEST_F(Conditions, EachKindTestsItsOwn) {
    Machine& machine = scratch.machine;
    const std::string key = "HKEY_CURRENT_USER\\Software\\Test", root = scratch.root();
    ASSERT_TRUE(machine.settings.createKey(key));
    ASSERT_TRUE(machine.settings.setValue(key, "Owner", std::string("Ann")));
    // Stored as a number while Owner is a text. The table relies on the difference: SettingsNumber
    // gives "10" for Seats and fails for Owner, and SettingsValue holds for Seats but gives no
    // value.
    ASSERT_TRUE(machine.settings.setValue(key, "Seats", 10u));
    scratch.write("site.ini", "[Site]\nOwner=Ann\n");
    scratch.write("media/options.txt", "");
    // Names EDITOR alone, so ComponentInstalled holds for it, also when asked in small letters,
    // and fails for VIEWER.
    scratch.write("uninst.ini", "[Component List]\nEDITOR=1\n");
    machine.run.listFile = scratch.path("uninst.ini");
    // Lets the arguments below be written as $(ROOT)/..., and shows that they are expanded before
    // use: the Value row expects the real folder, not the macro.
    machine.macros.setMacro("ROOT", root);
    // Used only by the SymbolComparison checks after the table.
    machine.macros.setSymbol("TICKED", Symbol::of(true));
    definition.components.find("EDITOR")->set(Component::Selected);
    package.answerFile = scratch.path("answers.ans");
    // Chooses VIEWER, yet the table expects ComponentChosen to fail for it. The answer file counts
    // only once the package is made Silent, at the end of the test.
    scratch.write("answers.ans", "[Component List]\nVIEWER=1\n");

    // Value and comparison have defaults, so a row names them only where they differ. In
    // comparisons the first part is the left side: "a|b" is Less. Seats|9 is Greater because 10 >
    // 9 as numbers, while the text "10" would sort before "9". IniComparison turns this round:
    // Abe, the expected text, comes before Ann, so Less holds.
    const struct {
        Kind kind;
        std::string argument;
        bool holds;
        std::string value = {};
        Comparison comparison = Comparison::Equal;
    } cases[] = {
        {Kind::Always, "x", true},
        {Kind::Always, "", false},
        {Kind::Never, "x", false},
        {Kind::Value, "$(ROOT)/opt", true, root + "/opt"},
        {Kind::TextComparison, "a|a", true},
        {Kind::TextComparison, "a|b", true, "", Comparison::Less},
        {Kind::TextComparison, "b|a", true, "", Comparison::AtLeast},
        {Kind::TextComparison, "a|b", false, "", Comparison::Greater},
        {Kind::InstallMode, "NORMAL", true},
        {Kind::InstallMode, "UNATTENDED", false},
        {Kind::InstallMode, "normal", false},
        {Kind::Administrator, "x", true},
        {Kind::AdministratorsMember, "x", false},
        {Kind::PowerUsersMember, "x", true},
        {Kind::Platform, "LINUX", true},
        {Kind::Platform, "WINNT", false},
        {Kind::FileExists, "$(ROOT)/site.ini", true},
        {Kind::FileExists, "$(ROOT)", false},
        {Kind::FolderExists, "$(ROOT)", true},
        {Kind::FolderWritable, "$(ROOT)", true},
        {Kind::FolderWritable, "$(ROOT)/none", false},
        {Kind::FolderExecutable, "$(ROOT)", true},
        {Kind::ComponentInstalled, "editor", true},
        {Kind::ComponentInstalled, "VIEWER", false},
        {Kind::ComponentChosen, "EDITOR", true},
        {Kind::ComponentChosen, "VIEWER", false},
        {Kind::SettingsKey, key, true},
        {Kind::SettingsKey, key + "\\None", false},
        {Kind::SettingsValue, key + "\\Owner", true, "Ann"},
        {Kind::SettingsValue, key + "\\Seats", true},
        {Kind::SettingsValue, key + "\\None", false},
        {Kind::SettingsNumber, key + "\\Seats", true, "10"},
        {Kind::SettingsNumber, key + "\\Owner", false},
        {Kind::SettingsComparison, key + "\\Owner|Ann", true},
        // Numbers, not texts.
        {Kind::SettingsComparison, key + "\\Seats|9", true, "", Comparison::Greater},
        {Kind::IniValue, "$(ROOT)/site.ini|Site|Owner", true, "Ann"},
        {Kind::IniValue, "$(ROOT)/site.ini|Site|None", false},
        {Kind::IniComparison, "$(ROOT)/site.ini|Site|Owner|Ann", true, "Ann"},
        // The expected text stands on the left.
        {Kind::IniComparison, "$(ROOT)/site.ini|Site|Owner|Abe", true, "Ann", Comparison::Less},
        {Kind::DriveExists, "/", true},
        {Kind::DriveExists, "$(ROOT)", false},
        {Kind::DriveKind, "/|CDROM", false},
        {Kind::SpecialFolder, "PROGRAMS", true, scratch.path("home/.local/share/applications")},
        {Kind::SpecialFolder, "PRINTERS", false},
        {Kind::SystemFolder, "x", true},
        {Kind::FileVersion, "$(ROOT)/site.ini|1,0", false},
        {Kind::ServicePack, "SP1", false},
        {Kind::MajorVersion, "0", true, "", Comparison::Greater},
        {static_cast<Kind>(30), "x", false},
        {static_cast<Kind>(99), "x", false},
    };
    // The PROGRAMS row expects a folder below the home folder, so this must be set before the rows
    // are evaluated.
    machine.run.forAllUsers = false;
    for (const auto& c : cases) {
        // Rows have no names, so a failure is reported with the number of the kind and the
        // argument. A number also works for the rows whose kind is no enumerator.
        SCOPED_TRACE(std::to_string(static_cast<int>(c.kind)) + " " + c.argument);
        const Verdict verdict = test(c.kind, c.argument, c.comparison);
        EXPECT_EQ(verdict.holds, c.holds);
        // Compared for rows that do not hold as well: a condition that fails must leave the value
        // empty.
        EXPECT_EQ(verdict.value, c.value);
    }

    // The same symbol is tested against both values of expected, so the verdict must follow the
    // comparison and not just whether the symbol is set.
    Condition ticked{.kind = Kind::SymbolComparison, .argument = "$(TICKED)", .expected = true};
    EXPECT_TRUE(ticked.test(package).holds);
    ticked.expected = false;
    EXPECT_FALSE(ticked.test(package).holds);
    package.modes = Package::Silent;
    // The same argument failed in the table, where the package was not yet Silent.
    EXPECT_TRUE(test(Kind::InstallMode, "UNATTENDED").holds);
    EXPECT_TRUE(test(Kind::ComponentChosen, "VIEWER").holds) << "as the answer file has it";
}

// The C library is there for sure, and has functions of the right form.
TEST_F(Conditions, FunctionsOfLibrariesAnswer) {
    Dl_info library;
    // Finds the file that strnlen was loaded from, since the name and place of the C library
    // differ between systems. The result must be checked first: library is filled only on success.
    ASSERT_TRUE(::dladdr(reinterpret_cast<void*>(&::strnlen), &library));
    scratch.machine.macros.setMacro("LIBRARY", std::filesystem::canonical(library.dli_fname).string());
    // A call is function|library|argument, and holds when the function returns something other
    // than zero. getpid gives a positive number; strnlen gives 0 for an empty buffer. An unknown
    // function, an unknown library and an empty library name all make the condition fail without
    // an error.
    const struct {
        const char* call;
        bool holds;
    } cases[] = {{"getpid|$(LIBRARY)|x", true},
                 {"strnlen|$(LIBRARY)|x", false},  // of the buffer, which is empty
                 {"no_such_function|$(LIBRARY)", false},
                 {"getpid|none.so", false},
                 {"getpid|", false}};
    for (const auto& [call, holds] : cases) EXPECT_EQ(test(Kind::LibraryFunction, call).holds, holds) << call;
}

// As a plain evaluation from left to right has it.
bool plain(const Condition& condition) {
    // AdministratorsMember is false on the scratch machine, as the first table shows, so it holds
    // only when negated. Always holds even when negated is set, and the evaluation under test must
    // agree with that.
    bool holds = condition.kind == Kind::Always || (condition.kind == Kind::AdministratorsMember && condition.negated);
    // And does not bind tighter than Or. For "true Or x And false" this computes (true || x) &&
    // false, which is false, where C++ precedence would give true. Each joined condition is worked
    // out with its own others first, as if in brackets.
    for (const Condition& other : condition.others)
        holds = other.join == Join::And ? holds && plain(other) : holds || plain(other);
    return holds;
}

TEST_F(Conditions, ChainsAreReadFromLeftToRight) {
    // The fixed seed gives the same conditions on each run, so a failure can be repeated.
    std::mt19937 random(7);
    // A std::function and not a plain auto lambda, because the body calls make itself.
    const std::function<Condition(int)> make = [&](int depth) {
        // Only kinds whose answers plain() knows may be used here; another one would need a case
        // there as well.
        Condition condition{.kind = random() % 2 ? Kind::Always : Kind::AdministratorsMember, .argument = "x"};
        condition.join = random() % 2 ? Join::And : Join::Or;
        condition.negated = random() % 2;
        // At depth 0 nothing is joined; above it, 0 to 3 conditions are. Starting from 3, chains
        // nest at most three levels below the first condition, with 1 + 3 + 9 + 27 = 40 conditions
        // at the largest.
        for (int i = depth ? random() % 4 : 0; i > 0; --i) condition.others.push_back(make(depth - 1));
        return condition;
    };
    for (int i = 0; i < 500; ++i) {
        const Condition condition = make(3);
        EXPECT_EQ(condition.test(package).holds, plain(condition)) << condition.text(package);
    }
}

TEST_F(Conditions, TheFirstJoinedOneThatHoldsGivesTheValue) {
    const auto folder = [](const std::string& needed) {
        Condition condition{.kind = Kind::FolderWritable, .argument = needed};
        // Read from the left this is (writable And first path) Or second path. If the folder is
        // writable, the first path has already held and its value stays, although the second would
        // hold too. If not, the And part fails and the second path gives the value.
        condition.others = {{.kind = Kind::Value, .join = Join::And, .argument = "/opt/mirvane"},
                            {.kind = Kind::Value, .join = Join::Or, .argument = "/home/mirvane"}};
        return condition;
    };
    EXPECT_EQ(folder(scratch.root()).test(package).value, "/opt/mirvane");
    EXPECT_EQ(folder(scratch.path("none")).test(package).value, "/home/mirvane");
}

TEST_F(Conditions, RunningProgramsAreToldAndMayEndTheRun) {
    const std::vector<std::string> running = scratch.machine.programs.processNames();
    // The list below needs the name just as the machine reports it, so the prefix only finds the
    // entry and the full name is taken from there.
    const auto found =
        std::ranges::find_if(running, [](const auto& name) { return name.starts_with("installermodel"); });
    ASSERT_NE(found, running.end()) << "this test program runs for sure";
    const std::string& self = *found;
    // Programs are separated by "|", and "=" sets the title that the user sees. none-such does not
    // run, so only this program may be reported.
    const std::string list = "none-such|" + self + "=This one";
    EXPECT_TRUE(test(Kind::RunningPrograms, list).holds);
    EXPECT_EQ(scratch.user.running, (std::vector<Running>{{self, "This one", false}}));
    // From here on the user declines to continue, and the condition ends the run by an exception
    // instead of merely failing.
    scratch.user.goesOn = false;
    EXPECT_THROW(test(Kind::RunningPrograms, list), RunEnded);
    package.modes = Package::Silent;
    // The user would still decline, but a Silent run does not stop for RunningPrograms.
    // CriticalPrograms ends it all the same, unless none of the listed programs runs.
    EXPECT_TRUE(test(Kind::RunningPrograms, list).holds);
    EXPECT_THROW(test(Kind::CriticalPrograms, list), RunEnded);
    EXPECT_TRUE(test(Kind::CriticalPrograms, "none-such").holds);
}

// The argument must not be empty, as even Kind::Always fails with an empty one. AtStart is always
// added, so these requirements count for StartConditions and are passed over for
// InstallConditions.
Requirement requirement(bool holds, std::uint32_t flags) {
    return {.condition = {.kind = holds ? Kind::Always : Kind::Never, .argument = "x"},
            .flags = flags | Requirement::AtStart,
            .message = "Not here"};
}

TEST_F(Conditions, WhatIsNotMetIsToldByItsKind) {
    using R = Requirement;
    // An unmet Plain requirement gives No and stops there, so the Warning after it raises no
    // question. With GoesOn the next one is still evaluated, and its warning decides the result.
    // AsksToGoOn puts one question and gives No when no answer was prepared; LeavesOut gives No
    // without asking.
    const struct {
        std::vector<Requirement> requirements;
        Met met;
        std::size_t questions;
    } cases[] = {
        {{}, Met::Yes, 0},
        {{requirement(true, R::Plain)}, Met::Yes, 0},
        {{requirement(false, R::Warning), requirement(true, R::Plain)}, Met::Warned, 1},
        {{requirement(false, R::Plain), requirement(false, R::Warning)}, Met::No, 0},
        {{requirement(false, R::Plain | R::GoesOn), requirement(false, R::Warning)}, Met::Warned, 1},
        {{requirement(false, R::AsksToGoOn)}, Met::No, 1},
        {{requirement(false, R::LeavesOut)}, Met::No, 0},
    };
    for (const auto& c : cases) {
        // The scratch user is shared by all rows, so earlier questions would be counted again.
        scratch.user.questions.clear();
        Component component;
        // The number of conditions so far makes the names C0, C1 and so on. They must differ,
        // because attach refuses a name that is already taken.
        for (const Requirement& each : c.requirements)
            EXPECT_TRUE(component.attach("C" + std::to_string(component.conditions.size()), each));
        EXPECT_EQ(component.evaluate(package, StartConditions), c.met);
        EXPECT_EQ(scratch.user.questions.size(), c.questions);
        EXPECT_EQ(component.evaluate(package, InstallConditions), Met::Yes) << "of another phase";
    }
    Component component;
    component.attach("NEEDED", requirement(false, Requirement::Fatal));
    // The refused second requirement must not replace the first: the next line still meets the
    // Fatal one and ends the run.
    EXPECT_FALSE(component.attach("NEEDED", {}));
    EXPECT_THROW(component.evaluate(package, StartConditions), RunEnded);
    // With this prepared answer the question of AsksToGoOn ends the run, where the table, without
    // one, got No.
    scratch.user.answers = {1};
    // Assigned directly, since attach would refuse to replace NEEDED.
    component.conditions["NEEDED"] = requirement(false, Requirement::AsksToGoOn);
    EXPECT_THROW(component.evaluate(package, StartConditions), RunEnded);
    EXPECT_EQ(component.evaluate(package, StartConditions, "OTHER"), Met::No);
}

TEST_F(Conditions, PagesStopAtTheFirstThatDoesNotHold) {
    DialogEntry page;
    const auto add = [&](const std::string& macro, const Condition& condition) {
        page.conditions.push_back({.macro = macro, .condition = condition});
    };
    add("A", {.kind = Kind::Value, .argument = "x"});
    EXPECT_TRUE(page.applies(package));
    // B fails between two conditions that hold. A has stored its value in its macro, while C is
    // never reached, so its macro stays undefined.
    add("B", {.kind = Kind::Never, .argument = "x"});
    add("C", {.kind = Kind::Value, .argument = "y"});
    EXPECT_FALSE(page.applies(package));
    EXPECT_EQ(scratch.machine.macros.macro("A"), "x");
    EXPECT_FALSE(scratch.machine.macros.isMacroDefined("C"));
    // Conditions for a name are looked up apart from the page's own. PORT has none and applies,
    // although B in the page's list still fails.
    page.namedConditions["HOST"].condition = {.kind = Kind::Never, .argument = "x"};
    EXPECT_FALSE(page.applies(package, "HOST"));
    EXPECT_TRUE(page.applies(package, "PORT"));
}

}  // namespace
}  // namespace installer
