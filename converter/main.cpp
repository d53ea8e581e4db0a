// qmrc SOURCE TARGET [NAME=VALUE]...: changes a saved report into the other mode. Ends with 1 when that is done.
#include <algorithm>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

#include "client/support/rendition.h"
#include "converter/conversion.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace {

struct Options {
    Credentials credentials;
    std::string mode, cube;
};

// What each option sets.
struct Option {
    std::string_view name;
    // Gives the text to set, so that read can assign to it without knowing which option it has.
    std::string& (*value)(Options&);
};
// One function for each field, all of the plain pointer type that the table holds; the lambdas
// below capture nothing and so convert to it too.
template <Credentials::Field field>
std::string& signOn(Options& options) {
    return options.credentials[field];
}
constexpr Option KnownOptions[] = {
    {"ticket", signOn<Credentials::Ticket>},
    {"userid", signOn<Credentials::DirectoryUser>},
    {"userpassword", signOn<Credentials::DirectoryPassword>},
    {"dbsignon", signOn<Credentials::DatabaseUser>},
    {"dbpassword", signOn<Credentials::DatabasePassword>},
    {"mdcpassword", signOn<Credentials::CubePassword>},
    {"userclass", signOn<Credentials::UserClass>},
    {"mode", [](Options& options) -> std::string& { return options.mode; }},
    {"cube", [](Options& options) -> std::string& { return options.cube; }},
};

std::string_view unquoted(std::string_view value) {
    // A lone quote is no pair and stays. Only the outer pair goes: "'a'" in double quotes keeps
    // its single ones.
    const bool isQuoted =
        value.size() > 1 && value.front() == value.back() && (value.front() == '"' || value.front() == '\'');
    return isQuoted ? value.substr(1, value.size() - 2) : value;
}

// False: there is no such option.
bool read(std::string_view argument, Options& options) {
    const std::size_t sign = argument.find('=');
    // An argument without a name or without a sign is skipped and doesn't count as unknown.
    if (sign == 0 || sign == argument.npos) return true;
    const std::string name(argument.substr(0, sign));
    const auto* const option = std::ranges::find_if(
        KnownOptions, [&](const Option& each) { return platform::equalIgnoringCase(each.name, name); });
    if (option == std::end(KnownOptions)) {
        std::fprintf(stderr, "Unknown keyword %s encountered\n", name.c_str());
        return false;
    }
    // The first sign ends the name, so a value may contain more of them, as encoded tickets can.
    // An option given twice keeps its last value.
    option->value(options) = unquoted(argument.substr(sign + 1));
    return true;
}

// Other users see the arguments of a process for as long as it runs.
void hide(char* argument) {
    std::string_view text(argument);
    const std::size_t sign = text.find('=');
    // Overwrites the process's own argument in place and keeps its length: ticket=abc becomes
    // ticket=***.
    if (sign != text.npos) std::fill(argument + sign + 1, argument + text.size(), '*');
}

// The region in which values are written, as the installation has it.
support::Region region() {
    const std::string settings = support::renditionFile(platform::programDirectory());
    if (settings.empty()) std::fputs("\nWARNING: can't load locale settings\n", stderr);
    // Without settings each value is empty, which leads to the user's region below.
    const auto setting = [&](std::string_view key) {
        return settings.empty() ? std::string() : support::configValue(settings, "Locale", key);
    };
    const std::string encoding = setting("encoding"), name = setting("nativelocale");
    // Only tries whether the code page can be opened; if not, the program warns and goes on.
    if (!encoding.empty() && !platform::CodePage::open(encoding))
        std::fputs("\nWARNING: Can not initialize QMCXML parser with the native locale and encoding\n", stderr);
    if (name.empty()) return support::Region::user();
    if (const auto found = support::Region::find(name)) return *found;
    std::fputs("\nWARNING: Can not set native locale\n", stderr);
    return support::Region::user();
}

}  // namespace

// The exit status is the number of the Result: 1 for converted, 0 for failed, also with bad
// arguments. ServerFailed is -1, which a shell sees as 255.
int main(int count, char** arguments) {
    constexpr std::size_t first = 3;  // behind the program's name and the two files
    const std::span all(arguments, static_cast<std::size_t>(count));
    if (all.size() < first) {
        std::fputs("Expected two file names as parameters\n", stderr);
        return 0;
    }
    Options options;
    bool areKnown = true;
    for (char* argument : all.subspan(first)) {
        // After an unknown option the others are no longer read, so only the first one is told.
        areKnown = areKnown && read(argument, options);
        // Has to follow read, which copies the value that is overwritten here. It runs for every
        // argument, also behind an unknown one.
        hide(argument);
    }
    const support::Region values = region();
    if (!areKnown) return 0;
    std::uint16_t connection = 0;
    // The engine's only owner is a temporary of this statement, so the engine ends when the
    // conversion has its result.
    return static_cast<int>(converter::Engine::ofProcess()->convert({.source = all[1],
                                                                     .target = all[2],
                                                                     .cube = options.cube,
                                                                     .mode = options.mode,
                                                                     .signOn = converter::signOnOf(options.credentials),
                                                                     .region = values},
                                                                    connection));
}
