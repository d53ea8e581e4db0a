/*
 * Stores macros and symbols and replaces "$(NAME)" references in texts. expandMacros() starts the
 * recursive expand(), which measures each name with nameLength(), expands references inside the
 * name, asks macroValue() for the value and expands that in turn. macroValue() looks first at the
 * predefined macros, then at those that were set, and last at boolean symbols. The setters store
 * names in upper case and the lookups convert theirs likewise. The mutex is held for single
 * accesses to the maps and not for a whole expansion, so another thread may change a macro in
 * between.
 */
#include "installer/services/macros.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdlib>
#include <vector>

#include "installer/services/machine.h"
#include "installer/services/textutilities.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {
namespace {

// Compared with names in upper case, so entries must be written that way. Being reserved doesn't
// give a name a value: LOCALE_TYPE isn't among the predefined macros, so it has one only when
// somebody sets it with `force`.
constexpr std::string_view ReservedNames[] = {
    "COMMONFILES", "COMPUTERNAME", "HOME",        "LOCALE_TYPE", "PROGRAMFILES", "TEMPDIR",   "THISDEFINITION",
    "THISTARGET",  "TIMESTAMP",    "USERNAME",    "WINDIR",      "WINDRIVE",     "WINSYSDIR", "_SUNOS_",
    "_HPUX_",      "_HPUX_11I",    "_HPUXPA_",    "_HPUXPA32_",  "_HPUXPA64_",   "_HPUXIA_",  "_HPUXIA32_",
    "_HPUXIA64_",  "_AIX_",        "_AIX_V4",     "_AIX_V5",     "_OSF1_",       "_OSF1_V4",  "_OSF1_V5",
    "_UNIX_",      "_LINUX_",      "_LINUXI386_", "_LINUXPPC_",  "_ZLINUX_",     "_WIN32_"};

constexpr char SystemFolder[] = "/usr/lib";
constexpr char SystemKey[] = "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows\\CurrentVersion";

// The value is a plain function pointer, so the lambdas in the table can't capture anything and
// get the machine as their argument.
struct Predefined {
    std::string_view name;
    std::optional<std::string> (*value)(const Machine&);
};
// These come before macros that were set: a TIMESTAMP set with `force` can be read by macro(), but
// texts still get the one from here.
constexpr Predefined PredefinedMacros[] = {
    {"TIMESTAMP", [](const Machine& m) { return std::optional(m.run.timeStamp); }},
    {"HOME",
     [](const Machine&) {
         // Without the variable the value is empty, so "$(HOME)" disappears from the text instead
         // of staying as written.
         const char* home = std::getenv("HOME");
         return std::optional<std::string>(home ? home : "");
     }},
    {"TEMPDIR", [](const Machine& m) { return std::optional(m.files.stripTrailingSlash(m.run.temporaryFolder)); }},
    {"COMPUTERNAME", [](const Machine& m) { return std::optional(m.programs.computerName()); }},
    {"THISDEFINITION",
     [](const Machine& m) {
         // Without a definition file there is no value, and the reference stays as written.
         const std::string& file = m.run.definitionFile;
         return file.empty() ? std::nullopt : std::optional(m.files.fileNamePart(file));
     }},
    {"USERNAME", [](const Machine& m) { return std::optional(m.programs.userName()); }},
    {"PROGRAMFILES",
     [](const Machine& m) { return std::optional(m.settings.valueIfAny(SystemKey, "ProgramFilesDir")); }},
    {"COMMONFILES", [](const Machine& m) { return std::optional(m.settings.valueIfAny(SystemKey, "CommonFilesDir")); }},
    {"WINDRIVE", [](const Machine&) { return std::optional<std::string>("/"); }},
    {"WINSYSDIR", [](const Machine&) { return std::optional<std::string>(SystemFolder); }},
    {"WINDIR", [](const Machine&) { return std::optional<std::string>("/usr"); }},
};

constexpr std::string_view LanguageMark = "$$";
constexpr char InvalidMacro[] = "invalid macro";
// Bounds the recursion of expand(), where each value and each name being expanded counts as one
// level.
constexpr std::size_t MostNested = 100;

// The length of the reference's name, whose first letter is text[0]; nothing when it is badly written.
std::optional<std::size_t> nameLength(std::string_view text) {
    // The caller has already taken off the opening "$(", so one bracket is open. In "A$(B))/x" the
    // depth rises to 2, falls to 1 at index 4 and to 0 at index 5, which is the length of the name
    // "A$(B)".
    int depth = 1;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const std::string_view rest = text.substr(at);
        if (rest.starts_with("$(") || rest.starts_with(LanguageMark)) {
            // Only "$(" opens a level; "$$" merely marks a language. Both are two characters long,
            // so the second one is skipped.
            depth += rest[1] == '(';
            ++at;
        } else if (rest[0] == ')') {
            if (--depth == 0) return at;
        } else if (const unsigned char letter = rest[0];
                   letter > SCHAR_MAX || (!std::isalnum(letter) && letter != '_')) {
            // Names consist of ASCII letters, digits and "_". A blank, a dot or any byte above 127
            // makes the reference badly written, and with it the whole text.
            return {};
        }
    }
    // The text ended before the closing bracket.
    return {};
}

}  // namespace

bool Macros::isReservedName(std::string_view name) {
    const std::string upper = toUpper(name);
    return upper.starts_with("_DW_") || std::ranges::count(ReservedNames, upper);
}

bool Macros::setMacro(std::string_view name, std::string_view value, bool force) {
    if (!force && isReservedName(name)) return false;
    const std::lock_guard lock(mutex_);
    macros_[toUpper(name)] = value;
    return true;
}

std::optional<std::string> Macros::macro(std::string_view name) const {
    const std::lock_guard lock(mutex_);
    const auto found = macros_.find(toUpper(name));
    return found == macros_.end() ? std::nullopt : std::optional(found->second);
}

bool Macros::isMacroDefined(std::string_view name) const {
    return macro(name).has_value();
}

void Macros::removeMacro(std::string_view name) {
    const std::lock_guard lock(mutex_);
    macros_.erase(toUpper(name));
}

// "APP_$$LANG$$" becomes "APP_DE", or "APP_EN" when there is no such macro.
std::string Macros::withLanguage(std::string name) const {
    const std::size_t first = name.find(LanguageMark), last = name.rfind(LanguageMark);
    // The positions are equal when there is no mark at all (both npos) or only one.
    if (first == last) return name;
    // In "APP_$$LANG$$" first is 4 and last is 10, so the kind is the 10 - 4 - 2 = 4 characters
    // "LANG". The replacement below covers 8 characters, both marks included.
    const std::string_view kind = std::string_view(name).substr(first + 2, last - first - 2);
    std::string language;
    if (kind == "LANG") {
        language = toUpper(platform::trim(machine_.texts.languageCode()));
    } else if (kind == "PRODLANG") {
        language = toUpper(platform::trim(machine_.run.productLanguage));
        // Only the first hyphen changes: "pt-BR" becomes "PT_BR".
        if (const std::size_t hyphen = language.find('-'); hyphen != language.npos) language[hyphen] = '_';
    } else {
        return name;
    }
    const auto with = [&](std::string_view code) { return std::string(name).replace(first, last + 2 - first, code); };
    const std::string wanted = with(language);
    // Only macros that were set count as defined here, not predefined ones or symbols. The name
    // with "EN" is returned unchecked, and macroValue() finds out whether it exists.
    return !language.empty() && isMacroDefined(wanted) ? wanted : with("EN");
}

std::optional<std::string> Macros::macroValue(std::string_view name) const {
    // Upper case comes first, so that "$$lang$$" is recognised as well.
    const std::string found = withLanguage(toUpper(name));
    // A match ends the search even when it has no value, so a macro set under the same name isn't
    // used instead.
    for (const Predefined& predefined : PredefinedMacros)
        if (predefined.name == found) return predefined.value(machine_);
    if (std::optional<std::string> value = macro(found)) return value;
    const std::optional<Symbol> symbol = this->symbol(found);
    // Symbols of other kinds, and boolean ones that aren't set, count as unknown.
    if (symbol && symbol->isSet && symbol->kind == Symbol::Kind::Boolean) return symbol->boolean ? "1" : "0";
    return {};
}

// `within`: the references that are being expanded. False: one is badly written, or they are nested too deeply.
bool Macros::expand(std::string_view text, std::vector<std::string>& within, std::string& result) const {
    // A failure leaves `result` half written and `within` unbalanced. That does no harm, as
    // expandMacros() then discards both.
    if (within.size() > MostNested) return false;
    for (std::size_t start; (start = text.find("$(")) != text.npos;) {
        result += text.substr(0, start);
        text.remove_prefix(start + 2);
        const std::optional<std::size_t> length = nameLength(text);
        if (!length) return false;
        std::string name;
        // The empty entry makes the name count as a level of nesting.
        within.emplace_back();  // a name that holds references
        if (!expand(text.substr(0, *length), within, name)) return false;
        within.pop_back();
        text.remove_prefix(*length + 1);
        const std::string key = toUpper(name);
        // A macro that is already being expanded isn't looked up again, which ends circles: with A
        // set to "$(A)/x", the text "$(A)" becomes "$(A)/x".
        const std::optional<std::string> value = std::ranges::count(within, key) ? std::nullopt : macroValue(name);
        if (!value) {
            // The name goes back with its inner references replaced: "$(X_$(B))" with B as "1" and
            // no X_1 becomes "$(X_1)".
            result.append("$(").append(name) += ')';
            continue;
        }
        within.push_back(key);
        if (!expand(*value, within, result)) return false;
        // Taken off again, so that the same macro can be used twice side by side, as in
        // "$(A)$(A)".
        within.pop_back();
    }
    result += text;
    return true;
}

std::string Macros::expandMacros(std::string_view text) const {
    std::string result;
    std::vector<std::string> within;
    return expand(text, within, result) ? result : InvalidMacro;
}

std::string Macros::expandPath(std::string_view path) const {
    const std::string expanded = expandMacros(path);
    // A path that can't be resolved is returned expanded but otherwise unchanged.
    return machine_.files.isPathNormal(expanded) ? expanded : machine_.files.fullPath(expanded).value_or(expanded);
}

// Where the source lies: as it is named, or in the setup folder. "" when nowhere.
std::string Macros::findSource(const std::string& source) const {
    // The empty base stands for the source as it is named and is tried first, so such a file wins
    // over one in the setup folder.
    for (const std::string& base : {std::string(), machine_.run.setupFolder})
        if (const auto path = machine_.files.fullPath(source, base); path && machine_.files.fileExists(*path))
            return *path;
    return {};
}

bool Macros::expandMacrosInFile(const std::string& source, const std::string& target) const {
    // Logs the outcome and gives the function's result: true only for the message of success.
    const auto report = [&](Entry entry, const char* key, Values values) {
        machine_.log.write(Unit::Others, entry, machine_.texts.format(key, values));
        return entry == Entry::Message;
    };
    const std::string from = findSource(source);
    if (from.empty()) return report(Entry::Error, "IDS_ERR_EXPAND_FILE_FIND_SRC", {source});
    // The source is read completely before anything is written, which is what lets both be the
    // same file.
    const Result<std::string> content = platform::readFile(from), to = machine_.files.fullPath(target);
    if (!content) return report(Entry::Error, "IDS_ERR_EXPAND_FILE_OPEN_SRC", {from});
    if (!to || !machine_.files.makeFolder(machine_.files.pathPart(*to)))
        return report(Entry::Error, "IDS_ERR_EXPAND_FILE_OPEN_DEST", {target});
    std::string expanded;
    for (std::string_view rest = *content; !rest.empty();) {
        // Each line is expanded by itself, so a badly written reference spoils only its own line.
        const std::string_view line = rest.substr(0, rest.find_first_of("\r\n"));
        expanded += expandPath(line);
        rest.remove_prefix(line.size());
        // The whole run of line ends is copied as it is, blank lines included: after "a" in
        // "a\r\n\r\nb" that is 4 characters.
        const std::size_t ends = std::min(rest.find_first_not_of("\r\n"), rest.size());
        expanded += rest.substr(0, ends);
        rest.remove_prefix(ends);
    }
    // Also the source itself is replaced only when all of it was written.
    if (!machine_.files.write(*to, expanded)) return report(Entry::Error, "IDS_ERR_EXPAND_FILE_WRITE", {*to});
    return report(Entry::Message, "IDS_EXPAND_SUCCESS", {from, *to});
}

bool Symbol::setValueFromText(const std::string& text) {
    // Text without a leading number gives 0, so "true" makes a boolean false, as does "-1". isSet
    // isn't touched, and until it is true macroValue() ignores the symbol.
    const long value = std::strtol(text.c_str(), nullptr, 10);
    switch (kind) {
        case Kind::Boolean:
            boolean = value > 0;
            return true;
        case Kind::Integer:
            integer = static_cast<std::int32_t>(value);
            return true;
        case Kind::Long:
            // The long kinds are held in 32 bits too. Where long has 64 bits, "4294967295" is cut
            // to -1 here.
            longInteger = static_cast<std::int32_t>(value);
            return true;
        case Kind::Unsigned:
            unsignedInteger = static_cast<std::uint32_t>(value);
            return true;
        case Kind::UnsignedLong:
            unsignedLong = static_cast<std::uint32_t>(value);
            return true;
        default:
            return false;
    }
}

std::string Symbol::kindName() const {
    // Indexed by Kind, so the order must follow the enum. A negative kind becomes a huge number in
    // the cast and fails the range check.
    constexpr const char* Names[] = {"unknown", "string", "boolean", "integer", "long", "unsigned integer"};
    const auto number = static_cast<std::size_t>(kind);
    return number < std::size(Names) ? Names[number] : "ERROR: not part of enum.";
}

bool Macros::setSymbol(std::string_view name, const Symbol& symbol, bool force) {
    if (!force && isReservedName(name)) return false;
    const std::lock_guard lock(mutex_);
    // Symbols and macros are kept apart, so one name can be both; in texts the macro then hides
    // the symbol.
    symbols_[toUpper(name)] = symbol;
    return true;
}

std::optional<Symbol> Macros::symbol(std::string_view name) const {
    const std::lock_guard lock(mutex_);
    const auto found = symbols_.find(toUpper(name));
    return found == symbols_.end() ? std::nullopt : std::optional(found->second);
}

bool Macros::isSymbolDefined(std::string_view name) const {
    return symbol(name).has_value();
}

int Macros::removeSymbol(const std::string& name) {
    const std::lock_guard lock(mutex_);
    return static_cast<int>(symbols_.erase(name));
}

std::map<std::string, Symbol> Macros::symbols() const {
    // The caller gets a copy and can walk through it without the lock.
    const std::lock_guard lock(mutex_);
    return symbols_;
}

void Macros::setSymbols(std::map<std::string, Symbol> symbols) {
    const std::lock_guard lock(mutex_);
    // Replaces all symbols and takes the keys as they are. They must be in upper case already, or
    // symbol() won't find them.
    symbols_ = std::move(symbols);
}

}  // namespace installer
