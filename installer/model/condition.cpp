/*
 * Tests conditions against the package and the machine, and puts them into words. For each one
 * testAlone() expands the macros of its argument, finds the row of its kind in Rows and calls the
 * function there, which returns whether it holds and may leave a value in Asked. Negation is
 * applied afterwards, so the functions know nothing of it. Condition::test() then goes through the
 * further conditions from left to right, while Condition::text() uses the same table for the
 * wording and tests nothing.
 */
#include "installer/model/condition.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <compare>

#include <sys/utsname.h>

#include "installer/model/package.h"
#include "installer/model/programcheck.h"
#include "installer/model/steps/specialfolders.h"
#include "installer/services/textutilities.h"

namespace installer {

namespace {

using Comparison = Condition::Comparison;
using Kind = Condition::Kind;

// One test that is being made.
struct Asked {
    // These are references, so an Asked must not outlive the test it is made for.
    Package& package;
    Machine& machine;
    const Condition& condition;
    std::string argument;  // without macros
    std::string value;     // what the test has found

    // Its `count` parts between bars; the last one has all that is left.
    std::vector<std::string> parts(std::size_t count) const {
        std::vector<std::string> parts(count);
        std::string_view rest = argument;
        for (std::string& part : parts) {
            // With a count of 3, "a|b|c|d" gives "a", "b" and "c|d". Where bars are lacking, the
            // parts that remain are empty.
            const std::size_t end = &part == &parts.back() ? std::string_view::npos : rest.find('|');
            part = rest.substr(0, end);
            // The 1 is for the bar. Behind the last part there is none, and without min() more
            // would be removed than is left, which is undefined.
            rest.remove_prefix(std::min(rest.size(), part.size() + 1));
        }
        return parts;
    }
    template <class T>
    bool compare(const T& a, const T& b) const {
        // Texts are compared character by character, so "10" is less than "9"; numbers by their
        // value. Both sides must be of one type.
        const std::strong_ordering order = a <=> b;
        switch (condition.comparison) {
            case Comparison::Equal:
                return order == 0;
            case Comparison::Less:
                return order < 0;
            case Comparison::Greater:
                return order > 0;
            case Comparison::AtMost:
                return order <= 0;
            case Comparison::AtLeast:
                return order >= 0;
        }
        return false;
    }
    // For tests that need some comparison to be set but don't care which. It relies on the five
    // lying side by side in the enum, from Equal to AtLeast.
    bool hasComparison() const {
        return condition.comparison >= Comparison::Equal && condition.comparison <= Comparison::AtLeast;
    }
};

// A value of the settings, as key and name.
struct ValuePath {
    explicit ValuePath(const std::string& path) {
        // Split at the last backslash: "Software\Quellmark\Version" is the value "Version" of the
        // key "Software\Quellmark". Without a backslash both stay empty.
        const std::size_t end = path.rfind('\\');
        if (end != std::string::npos) key = path.substr(0, end), name = path.substr(end + 1);
    }
    std::string key, name;
};

bool always(Asked&) {
    return true;
}
bool never(Asked&) {
    return false;
}
bool comparable(Asked& asked) {
    return asked.hasComparison();
}

// Holds unless negated, and hands on its argument. Behind other conditions it thus supplies the
// value that applies when they hold.
bool ownValue(Asked& asked) {
    asked.value = asked.argument;
    return true;
}

bool text(Asked& asked) {
    const std::vector<std::string> sides = asked.parts(2);
    return asked.compare(sides[0], sides[1]);
}

bool installMode(Asked& asked) {
    using P = Package;
    if (!asked.hasComparison()) return false;
    // Silent isn't asked about, so a run can be both NORMAL and UNATTENDED. The words must be in
    // capitals, and an unknown one doesn't hold.
    if (asked.argument == "NORMAL") return !asked.package.is(P::Administrative | P::Workstation);
    for (const auto& [name, mode] : {std::pair("ADMIN", P::Administrative), std::pair("WORKSTATION", P::Workstation),
                                     std::pair("UNATTENDED", P::Silent)})
        if (asked.argument == name) return asked.package.is(mode);
    return false;
}

bool platform(Asked& asked) {
    if (!asked.hasComparison()) return false;
    utsname system{};
    ::uname(&system);
    // Either "LINUX" or the machine name of uname, such as "x86_64", in capitals or not. If uname
    // fails, the name stays empty and matches nothing, as the argument isn't empty.
    const std::string wanted = toUpper(asked.argument);
    return wanted == "LINUX" || wanted == toUpper(system.machine);
}

bool fileExists(Asked& asked) {
    return asked.hasComparison() && asked.machine.files.fileExists(asked.argument);
}
bool folderExists(Asked& asked) {
    return asked.hasComparison() && asked.machine.files.folderExists(asked.argument);
}
bool writable(Asked& asked) {
    return asked.hasComparison() && asked.machine.files.mayAccess(asked.argument, MayWrite);
}
bool executable(Asked& asked) {
    return asked.hasComparison() && asked.machine.files.mayAccess(asked.argument, MayExecute);
}

bool componentInstalled(Asked& asked) {
    return asked.package.isInstalled(toUpper(asked.argument));
}

bool componentChosen(Asked& asked) {
    const Package& package = asked.package;
    // Looked up by the argument as it was written, with neither macros expanded nor capitals made,
    // unlike in componentInstalled().
    const Component* component = package.components.find(asked.condition.argument);
    if (!component) return false;
    if (component->has(Component::Selected)) return true;
    // In a silent run the answer file can choose a component that isn't selected, but only one
    // that is offered.
    return package.is(Package::Silent) && component->has(Component::Offered) &&
           asked.machine.ini.read(package.answerFile, "Component List", asked.condition.argument) == "1";
}

bool settingsKey(Asked& asked) {
    if (!asked.machine.settings.keyExists(asked.argument)) return false;
    // A key without a default value still holds, with an empty value.
    asked.value = asked.machine.settings.value(asked.argument, "(Default)").value_or("");
    return true;
}

bool settingsValue(Asked& asked) {
    const ValuePath path(asked.argument);
    const Settings& settings = asked.machine.settings;
    const std::optional<std::string> text = settings.value(path.key, path.name);
    asked.value = text.value_or("");
    // A number is enough for the test to hold, but leaves the value empty; settingsNumber() is the
    // one that passes it on.
    return text || settings.numberValue(path.key, path.name);
}

bool settingsNumber(Asked& asked) {
    const ValuePath path(asked.argument);
    const std::optional<std::uint32_t> number = asked.machine.settings.numberValue(path.key, path.name);
    if (number) asked.value = std::to_string(*number);
    return number.has_value();
}

std::int32_t toNumber(std::string_view text) {
    while (!text.empty() && text[0] == ' ') text.remove_prefix(1);
    std::int32_t number = 0;
    // Reads as far as there are digits: "12 MB" gives 12. Without digits, or when the number
    // doesn't fit, it stays 0. from_chars() doesn't skip spaces, hence the loop above.
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

bool settingsComparison(Asked& asked) {
    const std::vector<std::string> parts = asked.parts(2);
    const ValuePath path(parts[0]);
    // What is stored decides how to compare: a text as text, and only when there is none a number
    // as a number.
    if (const auto text = asked.machine.settings.value(path.key, path.name)) return asked.compare(*text, parts[1]);
    const auto number = asked.machine.settings.numberValue(path.key, path.name);
    // Both sides have a sign, so a stored 0xFFFFFFFF counts as -1. With neither text nor number
    // nothing holds, whatever the comparison.
    return number && asked.compare(static_cast<std::int32_t>(*number), toNumber(parts[1]));
}

bool iniValue(Asked& asked) {
    // File, section and key, as in "/etc/app.ini|Setup|Folder".
    const std::vector<std::string> parts = asked.parts(3);
    if (!asked.machine.files.fileExists(parts[0])) return false;
    asked.value = asked.machine.ini.read(parts[0], parts[1], parts[2]);
    return !asked.value.empty();
}

bool iniComparison(Asked& asked) {
    const std::vector<std::string> parts = asked.parts(4);
    if (!asked.machine.files.fileExists(parts[0])) return false;
    asked.value = asked.machine.ini.read(parts[0], parts[1], parts[2]);
    // The text of the condition is on the left and the value read on the right: Less with "5"
    // holds when the file has "7".
    return asked.compare(parts[3], asked.value);
}

bool majorVersion(Asked& asked) {
    return asked.compare(asked.machine.programs.osMajorVersion(), asked.argument);
}
bool minorVersion(Asked& asked) {
    return asked.compare(asked.machine.programs.osMinorVersion(), asked.argument);
}
bool servicePack(Asked& asked) {
    // An empty text stands for the service pack. As testAlone() lets no empty argument through,
    // Less and AtMost hold and the other comparisons don't.
    return asked.compare(std::string(), asked.argument);
}

bool driveKind(Asked& asked) {
    const std::vector<std::string> parts = asked.parts(2);
    // Only a mount point is asked for its kind; a folder below one doesn't hold.
    if (parts[0].empty() || !asked.machine.files.isMountPoint(parts[0])) return false;
    const MountKind kind = asked.machine.files.mountKind(parts[0]);
    for (const auto& [word, meant] :
         {std::pair("REMOVABLE", MountKind::Removable), std::pair("FIXED", MountKind::Fixed),
          std::pair("REMOTE", MountKind::Network), std::pair("CDROM", MountKind::Disc)})
        if (parts[1] == word) return kind == meant;
    return false;
}
bool driveExists(Asked& asked) {
    return asked.machine.files.isMountPoint(asked.argument);
}

bool specialFolder(Asked& asked) {
    // A name that isn't known counts as "DESKTOP" instead of failing.
    asked.value = folderOf(asked.machine, isSpecialFolder(asked.argument) ? asked.argument : "DESKTOP");
    return !asked.value.empty();
}

// As two numbers, of which each has two parts of 16 bits.
std::array<std::uint32_t, 2> versionPair(std::string_view text, char separator, bool& isVersion) {
    std::array<std::uint32_t, 4> parts{};
    isVersion = false;
    for (std::uint32_t& part : parts) {
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), part);
        if (error != std::errc()) break;
        isVersion = true;
        text.remove_prefix(end - text.data());
        if (text.empty() || text[0] != separator) break;
        text.remove_prefix(1);
    }
    // "7.5.2008.1" becomes 458757 and 131596289. The first number decides unless both are equal.
    // The masks keep a second or fourth part above 65535 from changing the one before it.
    return {parts[0] << 16 | (parts[1] & 0xffff), parts[2] << 16 | (parts[3] & 0xffff)};
}

bool fileVersion(Asked& asked) {
    const std::vector<std::string> parts = asked.parts(2);
    const std::optional<std::string> version = asked.machine.files.fileVersion(parts[0]);
    bool isVersion;
    const auto wanted = versionPair(parts[1], ',', isVersion);
    // Has to come before the next call, which uses isVersion again, for the file's version. That
    // result isn't looked at: a version without numbers counts as 0.0.0.0.
    if (!version || !isVersion) return false;
    return asked.compare(versionPair(*version, '.', isVersion), wanted);
}

bool asianSystem(Asked& asked) {
    return asked.machine.programs.isAsianSystemLocale();
}
bool systemLocale(Asked& asked) {
    return asked.machine.programs.systemLanguageId() == asked.argument;
}

bool symbol(Asked& asked) {
    // Takes the argument with its macros, as the name of the symbol is needed here and not what it
    // expands to.
    const std::string name = macroName(asked.condition.argument);
    const std::optional<Symbol> symbol = asked.machine.macros.symbol(name);
    return symbol && symbol->isSet && symbol->kind == Symbol::Kind::Boolean &&
           asked.compare(symbol->boolean, asked.condition.expected);
}

bool libraryFunction(Asked& asked) {
    return callLibrary(asked.machine, asked.condition.argument);
}

bool runningPrograms(Asked& asked) {
    checkPrograms(asked.package, asked.argument, asked.condition.kind == Kind::CriticalPrograms);
    // What counts is the call above; the condition itself holds whatever programs are found.
    return true;
}

// What each kind tests, and its text.
struct Row {
    Kind kind;
    bool (*test)(Asked&);
    const char* text;
};
// Found by kind, so the order of the rows is free. A kind without a row doesn't hold, even
// negated. An empty text means that textAlone() has no words for the kind, apart from
// LibraryFunction, which it words itself.
constexpr Row Rows[] = {
    {Kind::Value, ownValue, ""},
    {Kind::TextComparison, text, "IDS_STRING_COMPARISON"},
    {Kind::InstallMode, installMode, "IDS_INSTALL_MODE"},
    {Kind::Administrator, always, "IDS_ADMIN_PRIVILEGES"},
    {Kind::Platform, platform, "IDS_OPERATING_SYSTEM"},
    {Kind::RunningPrograms, runningPrograms, "IDS_DETECT_APP"},
    {Kind::TemporaryFolder, always, "IDS_TEMP_DIR_EXISTS"},
    {Kind::FileExists, fileExists, "IDS_FILE_EXISTS"},
    {Kind::FolderExists, folderExists, "IDS_DIRECTORY_EXISTS"},
    {Kind::FolderWritable, writable, "IDS_DIR_WRITABLE"},
    {Kind::FolderExecutable, executable, "IDS_DIR_EXECUTABLE"},
    {Kind::SetupLanguage, comparable, "IDS_SETUP_LANGUAGE"},
    {Kind::SystemLanguage, comparable, "IDS_SYSTEM_LANGUAGE"},
    {Kind::ComponentInstalled, componentInstalled, "IDS_COMPONENT_EXISTS"},
    {Kind::ComponentChosen, componentChosen, "IDS_COMPONENT_INSTALLABLE"},
    {Kind::SettingsKey, settingsKey, "IDS_REG_KEY_EXISTS"},
    {Kind::SettingsValue, settingsValue, "IDS_REG_VALUE_EXISTS"},
    {Kind::SettingsComparison, settingsComparison, "IDS_REGISTRY_COMPARISON"},
    {Kind::IniValue, iniValue, "IDS_INI_VALUE_EXISTS"},
    {Kind::IniComparison, iniComparison, "IDS_INI_COMPARISON"},
    {Kind::MajorVersion, majorVersion, "IDS_OS_MAJOR_VERSION"},
    {Kind::MinorVersion, minorVersion, "IDS_OS_MINOR_VERSION"},
    {Kind::ServicePack, servicePack, "IDS_SP_TYPE"},
    {Kind::DriveKind, driveKind, "IDS_DRIVE_TYPE"},
    {Kind::SpecialFolder, specialFolder, ""},
    {Kind::SystemFolder, always, ""},
    {Kind::WindowsFolder, always, ""},
    {Kind::FileVersion, fileVersion, "IDS_FILE_VERSION"},
    {Kind::AdministratorsMember, never, "IDS_ADMINISTRATOR_USER"},
    {Kind::PowerUsersMember, always, "IDS_POWERUSER_PRIVILEGES"},
    {Kind::MultibyteSystem, asianSystem, "IDS_MULTIBITE_SYSTEM"},
    {Kind::SystemLocale, systemLocale, "IDS_SYSTEM_LOCALE"},
    {Kind::LibraryFunction, libraryFunction, ""},
    {Kind::DriveExists, driveExists, "IDS_DRIVE_EXISTS"},
    {Kind::SettingsNumber, settingsNumber, ""},
    {Kind::SymbolComparison, symbol, "IDS_BOOLEAN_COMPARISON"},
    {Kind::CriticalPrograms, runningPrograms, "IDS_DETECT_CRITICAL_APP"},
};

const Row* rowOf(Kind kind) {
    const Row* row = std::ranges::find(Rows, kind, &Row::kind);
    return row == std::end(Rows) ? nullptr : row;
}

Verdict testAlone(const Condition& condition, Package& package) {
    Asked asked{package, package.machine, condition, package.machine.macros.expandPath(condition.argument), {}};
    // Checked after the expansion, so a macro that comes out empty fails as well. As it stands
    // before the next test, Kind::Always needs an argument too.
    if (asked.argument.empty()) return {};
    // These two can't be negated.
    if (condition.kind == Kind::Always) return {.holds = true};
    const Row* row = rowOf(condition.kind);
    if (!row) return {};
    // != flips the result when the condition is negated: for a file that is lacking, false != true
    // holds.
    Verdict verdict{.holds = row->test(asked) != condition.negated};
    if (verdict.holds) verdict.value = std::move(asked.value);
    return verdict;
}

std::string textAlone(const Condition& condition, Package& package) {
    // Indexed by the number of the comparison, so the order must be that of the enum. A number
    // beyond the list gives no operator.
    static constexpr const char* Operators[] = {" == ", " < ", " > ", " <= ", " >= "};
    const Row* row = rowOf(condition.kind);
    const Machine& machine = package.machine;
    const auto comparison = static_cast<std::size_t>(condition.comparison);
    const std::string between = comparison < std::size(Operators) ? Operators[comparison] : "";
    // The argument goes in with its macros, so the text shows what the definition says and not
    // what it means on this machine.
    Asked asked{package, package.machine, condition, condition.argument, {}};
    if (condition.kind == Kind::LibraryFunction) {
        const std::vector<std::string> parts = asked.parts(3);
        return "execute function " + parts[0] + " from library " + parts[1] + " using argument " + parts[2];
    }
    if (!row || !*row->text) return {};
    if (condition.kind == Kind::TextComparison) {
        const std::vector<std::string> sides = asked.parts(2);
        return machine.texts.format(row->text, {sides[0], between, sides[1]});
    }
    return machine.texts.format(row->text, {between, condition.argument});
}

}  // namespace

Verdict Condition::test(Package& package) const {
    Verdict verdict = testAlone(*this, package);
    if (others.empty()) return verdict;
    std::string value;
    for (const Condition& other : others) {
        // Passes over what can't change the verdict: an Or after one that holds, an And after one
        // that doesn't. And doesn't bind more strongly: A Or B And C is (A Or B) And C. Tests that
        // act, such as runningPrograms(), don't run when passed over.
        if (other.join != (verdict.holds ? Join::And : Join::Or)) continue;
        // `other` may have further conditions of its own, which are settled first, as if in
        // brackets.
        verdict = other.test(package);
        if (verdict.holds && value.empty()) value = verdict.value;
    }
    // The value is the first that one of the others gave; that of this condition counts only when
    // it stands alone. It can be there though the verdict fails in the end, so callers must look
    // at `holds`.
    return {.holds = verdict.holds, .value = std::move(value)};
}

std::string Condition::text(Package& package) const {
    std::string text = textAlone(*this, package);
    // Each condition in the list is worded, also one that test() would pass over.
    for (const Condition& other : others)
        text += (other.join == Join::Or ? " OR " : " AND ") + textAlone(other, package);
    return text;
}

}  // namespace installer
