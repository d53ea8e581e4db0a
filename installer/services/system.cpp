// What the system tells of itself, and the environment.
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include <unicode/locid.h>

#include "installer/services/machine.h"
#include "installer/services/textutilities.h"
#include "platform/text/resourcetexts.h"
#include "platform/text/text.h"

namespace installer {
namespace {

// Languages that are written in East Asian or complex scripts.
constexpr std::string_view AsianLanguages[] = {"0404", "0804", "0c04", "1004", "1404", "0411", "0412",
                                               "0812", "042b", "0465", "0437", "0447", "0439", "044b",
                                               "0457", "044e", "0446", "044f", "045a", "0449", "044a"};

// "" for the plain locale, and when none is set.
std::string languageSetting() {
    for (const char* const name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* const value = std::getenv(name);
        if (!value || !*value) continue;
        const std::string_view locale = value;
        const std::string_view plain = locale.substr(0, locale.find_first_of(".@"));
        return plain == "C" || plain == "POSIX" ? "" : std::string(plain);
    }
    return "";
}

// Numbers of "6.1.0-18-amd64", counted from 0.
std::string kernelNumber(int index) {
    utsname system;
    if (uname(&system)) return {};
    int numbers[2];
    return std::sscanf(system.release, "%d.%d", &numbers[0], &numbers[1]) == 2 ? std::to_string(numbers[index]) : "";
}

}  // namespace

std::string Programs::osName() const {
    return "Linux";
}
std::string Programs::osMajorVersion() const {
    return kernelNumber(0);
}
std::string Programs::osMinorVersion() const {
    return kernelNumber(1);
}
std::string Programs::servicePackName() const {
    return {};
}

std::string Programs::computerName() const {
    utsname system;
    return uname(&system) ? "" : system.nodename;
}

std::string Programs::userName() const {
    passwd entry, *found = nullptr;
    char buffer[4096];
    return getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found) || !found ? "" : found->pw_name;
}

std::string Programs::localeName() const {
    const platform::LocaleParts parts = platform::LocaleParts::of(languageSetting());
    if (!parts.language.empty() && !parts.region.empty()) return parts.language + "_" + parts.region;
    icu::Locale likely(parts.language.c_str());
    UErrorCode status = U_ZERO_ERROR;
    if (!parts.language.empty()) likely.addLikelySubtags(status);
    if (U_SUCCESS(status) && *likely.getCountry()) return parts.language + "_" + likely.getCountry();
    constexpr char Standard[] = "en_US";
    machine_.log.write(Unit::Environment, Entry::Warning, machine_.texts.format("IDS_WARN_GETLOCALE_FAIL", {Standard}));
    return Standard;
}

std::string Programs::systemLanguageId() const {
    const std::string setting = languageSetting();
    const auto locale = platform::Locale::find(setting.empty() ? "en_US" : setting);
    char text[16];
    std::snprintf(text, sizeof text, "%04x", locale ? locale->identifier() : 0);
    return locale ? text : "";
}

bool Programs::isAsianSystemLocale() const {
    return std::ranges::count(AsianLanguages, systemLanguageId()) > 0;
}

std::optional<std::string> Programs::environmentVariable(const std::string& name, bool quiet) const {
    const std::string upper = toUpper(name);
    const auto report = [&](Entry entry, const char* key, Values values) {
        machine_.log.write(Unit::Environment, entry, machine_.texts.format(key, values));
    };
    if (const char* const value = std::getenv(upper.c_str())) {
        report(Entry::Message, "IDS_MSG_GETENVVAR_SUCCESS", {value, upper});
        return value;
    }
    report(quiet ? Entry::Warning : Entry::Error, "IDS_ERR_GETENVVAR_FAIL", {upper});
    return {};
}

bool Programs::setEnvironmentVariable(const std::string& name, const std::string& value) const {
    if (name.empty()) return false;
    const std::string upper = toUpper(name);
    const bool isSet = !(value.empty() ? unsetenv(upper.c_str()) : setenv(upper.c_str(), value.c_str(), 1));
    machine_.log.write(
        Unit::Environment, isSet ? Entry::Message : Entry::Error,
        machine_.texts.format(isSet ? "IDS_MSG_SETENVVAR_SUCCESS" : "IDS_ERR_SETENVVAR_FAIL", {upper + "=" + value}));
    return isSet;
}

}  // namespace installer
