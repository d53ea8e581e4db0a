/*
 * Turns the program's arguments into a CommandLine or throws a CommandLineError. read() goes
 * through them in order and hands each switch to take(), which deals with whole words first and
 * then looks up the first letter in a table of small functions. These answer whether they could
 * use the value. They fill the CommandLine, except that preferences go straight into the shared
 * main preferences, before later arguments have been looked at.
 */
#include "builder/document/commandline.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

#include "builder/language/preferences.h"

namespace document {
namespace {

using language::MessageId;

// Changes only A to Z, whatever the locale; other bytes, such as those of UTF-8, stay as they are.
char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
bool same(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, lower, lower);
}

// Drops every quote, not just a pair around the text: a"b"c becomes abc.
std::string withoutQuotes(std::string_view text) {
    std::string plain(text);
    std::erase(plain, '"');
    return plain;
}

// For "-d Key=Value".
bool setPreference(std::string_view text) {
    const std::string setting = withoutQuotes(text);
    // The first sign divides, so a value may hold more of them: "Key=a=b" sets Key to "a=b".
    const auto sign = setting.find('=');
    return sign != setting.npos &&
           language::GetMainPreferences().AddFromCommandLine(setting.substr(0, sign), setting.substr(sign + 1));
}

bool setLogDetail(std::string_view text) {
    int level = 0;
    // Nothing was read if the end is still the beginning, as with a bare -r.
    if (std::from_chars(text.data(), text.data() + text.size(), level).ptr == text.data()) return false;
    return language::GetMainPreferences().OverridePreference(MessageId::KeyLogDetailLevel, std::to_string(level),
                                                             language::PreferenceSource::CommandLine);
}

bool treatWorkCopy(CommandLine& line, WorkCopy how) {
    // The exchange stores the new way and returns the one before. After -p, a -i finds Resume
    // instead of Leave and is refused, and so is a second -p.
    return std::exchange(line.workCopy, how) == WorkCopy::Leave;  // it can be said once
}

bool runWithoutWindow(CommandLine& line, std::string_view value) {
    line.interactive = false;
    // Only the first character counts: -n and -n2 are accepted, -n3 is refused.
    return value.empty() || value.front() == '1' || value.front() == '2';  // states of a window that there is no more
}

bool add(std::vector<std::string>& list, std::string_view value) {
    if (!value.empty()) list.push_back(withoutQuotes(value));
    return !value.empty();
}

// Each takes the value behind its letter. False: it can't have this value.
struct Switch {
    char letter;
    bool (*take)(CommandLine& line, std::string_view value);
};
// The lambdas capture nothing and so convert to plain function pointers. Those that end in an
// assignment of true return that true as their success.
constexpr Switch switches[] = {
    {'a', [](CommandLine& line, std::string_view) { return line.demonstrate = true; }},
    {'b', runWithoutWindow},
    {'n', runWithoutWindow},
    {'d', [](CommandLine&, std::string_view value) { return value.empty() || setPreference(value); }},
    {'e',
     [](CommandLine& line, std::string_view) {
         line.createCubes = false;
         return line.updateCubes = line.save = true;
     }},
    {'f',
     [](CommandLine&, std::string_view value) {
         return value.empty() || language::GetMainPreferences().AddIniFileEntry(withoutQuotes(value), true);
     }},
    {'i', [](CommandLine& line, std::string_view) { return treatWorkCopy(line, WorkCopy::Discard); }},
    {'k',
     [](CommandLine& line, std::string_view value) {
         std::string plain = withoutQuotes(value);
         line.signOns.emplace_back(std::string_view(plain));
         // This copy of the password is overwritten before its memory is given back. An ordinary
         // memset could be left out by the compiler, as nobody reads the string afterwards.
         explicit_bzero(plain.data(), plain.size());
         return true;
     }},
    {'o',
     [](CommandLine& line, std::string_view value) {
         line.createCubes = false;
         // -o generates categories, -ox and -oX don't; both leave out the cubes.
         line.generateCategories = value.empty() || lower(value.front()) != 'x';
         return true;
     }},
    {'p', [](CommandLine& line, std::string_view) { return treatWorkCopy(line, WorkCopy::Resume); }},
    {'r', [](CommandLine&, std::string_view value) { return setLogDetail(value); }},
    {'s', [](CommandLine& line, std::string_view) { return line.save = true; }},
    {'t',
     [](CommandLine& line, std::string_view value) {
         line.currentPeriod = withoutQuotes(value);
         return !value.empty();
     }},
    {'u', [](CommandLine& line, std::string_view value) { return add(line.partitionCubes, value); }},
};

// What only another platform had a use for. It does nothing, so that old scripts go on.
bool isForgotten(std::string_view flag) {
    return same(flag.substr(0, 3), "dde") || same(flag, "Embedding") || same(flag, "Automation") ||
           same(flag.substr(0, 2), "pt");
}

void take(CommandLine& line, std::string_view flag) {
    // Must come before the table, where "nologo" would be an -n with the wrong value "ologo".
    if (same(flag, "nologo")) {
        line.logo = false;
        return;
    }
    // The forgotten words also go first: "Embedding" would otherwise count as -e and switch the
    // cubes off.
    if (flag.empty() || isForgotten(flag)) return;
    const auto found = std::ranges::find(switches, lower(flag.front()), &Switch::letter);
    if (found == std::end(switches)) return;  // as it always was
    if (!found->take(line, flag.substr(1)))
        throw CommandLineError("The switch -" + std::string(1, flag.front()) +
                               " can't be used like this: its value is missing or wrong, or it contradicts another.");
}

}  // namespace

CommandLine CommandLine::read(int count, char** arguments) {
    CommandLine line;
    std::string further;
    for (int i = 1; i < count; ++i) {
        char* argument = arguments[i];
        if (argument[0] != '-') {
            // The last file wins. That there was more than one matters only without a window, and
            // -n may still follow, so the check waits until the loop is done.
            if (!line.file.empty()) further = argument;
            line.file = argument;
            continue;
        }
        const std::string_view flag(argument + 1);
        take(line, flag);
        // Only after take(), because flag looks at these same characters. The dash and the letter
        // stay, the rest becomes asterisks.
        if (!flag.empty() && lower(flag.front()) == 'k') std::memset(argument + 2, '*', flag.size() - 1);
    }
    if (!line.interactive && !further.empty())
        throw CommandLineError("A run without a window is about one model. Start another one for “" + further + "”.");
    return line;
}

}  // namespace document
