/*
 * Turns sizes, numbers, times, error numbers and version names into text or plain integers. Words
 * come from the machine's texts, digits are written by ICU for the user's region, and names of
 * days and months come from the platform's locale data, not from the C locale. The version
 * functions share versionPart(), which finds where a version begins, and numberAt(), which reads
 * one number of it.
 */
#include "installer/services/helpers.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>

#include <unicode/locid.h>
#include <unicode/numberformatter.h>

#include "installer/services/machine.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {
namespace {

struct SizeUnit {
    std::int64_t size;
    const char* key;
};
// From large to small, since sizeText() takes the first unit that fits.
constexpr SizeUnit SizeUnits[] = {{1 << 30, "IDS_GIGABYTES"}, {1 << 20, "IDS_MEGABYTES"}, {1 << 10, "IDS_KILOBYTES"}};

struct ErrorText {
    int number;
    const char* key;
};
constexpr ErrorText ErrorTexts[] = {
    {ENOENT, "IDS_ERR_ENOENT"}, {E2BIG, "IDS_ERR_E2BIG"},     {ENOEXEC, "IDS_ERR_ENOEXEC"},    {EBADF, "IDS_ERR_EBADF"},
    {ENOMEM, "IDS_ERR_ENOMEM"}, {EACCES, "IDS_ERR_EACCES"},   {EEXIST, "IDS_ERR_EEXIST"},      {EXDEV, "IDS_ERR_EXDEV"},
    {EINVAL, "IDS_ERR_EINVAL"}, {EMFILE, "IDS_ERR_EMFILE"},   {ENOSPC, "IDS_ERR_ENOSPC"},      {EDOM, "IDS_ERR_EDOM"},
    {ERANGE, "IDS_ERR_ERANGE"}, {EDEADLK, "IDS_ERR_EDEADLK"}, {ENOTEMPTY, "IDS_ERR_ENOTEMPTY"}};

constexpr std::string_view DateLanguages[] = {"DE", "FR", "JA", "ES", "NL", "SV"};

// Names of days and months, as strftime asks for them. The first day is Monday.
std::string withNames(std::string_view format, const std::tm& time, const platform::Locale& locale) {
    // tm_wday counts from Sunday as 0, the names from Monday as 1: Sunday gives (0 + 6) % 7 + 1 =
    // 7, Monday 7 % 7 + 1 = 1. A name that the locale lacks becomes empty text.
    const std::string day = std::to_string((time.tm_wday + 6) % 7 + 1), month = std::to_string(time.tm_mon + 1);
    const std::pair<std::string_view, std::string> names[] = {{"%a", "sAbbrevDayName" + day},
                                                              {"%A", "sDayName" + day},
                                                              {"%b", "sAbbrevMonthName" + month},
                                                              {"%B", "sMonthName" + month}};
    std::string result(format);
    for (const auto& [place, name] : names) result = replaceSubstrings(result, place, locale.value(name).value_or(""));
    return result;
}

bool isDigit(char character) {
    return character >= '0' && character <= '9';
}

// What stands from the first digit behind a "-" on; "" when there is none.
std::string_view versionPart(std::string_view text) {
    // A "-" inside the name is passed over: "my-tool-8.1" gives "8.1".
    for (std::size_t at = text.find('-'); at != text.npos && at + 1 < text.size(); at = text.find('-', at + 1))
        if (isDigit(text[at + 1])) return text.substr(at + 1);
    return {};
}

// Reads the leading number only, so "3.1-22" gives 3. Without a number, or with one too big for
// int, from_chars leaves the 0.
int numberAt(std::string_view text) {
    text = platform::trim(text);
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

}  // namespace

std::string numberText(std::string_view number) {
    using namespace icu::number;
    UErrorCode status = U_ZERO_ERROR;
    const icu::Locale region(platform::Locale::user().name().c_str());
    const FormattedNumber formatted =
        NumberFormatter::withLocale(region)
            .precision(Precision::fixedFraction(2))
            .formatDecimal({number.data(), static_cast<std::int32_t>(number.size())}, status);
    std::string text;
    formatted.toString(status).toUTF8String(text);
    // ICU calls do nothing once status holds a failure, so one check at the end covers them.
    return U_SUCCESS(status) ? text : "";
}

std::string sizeText(const Machine& machine, std::int64_t bytes) {
    for (const SizeUnit& unit : SizeUnits) {
        if (bytes < unit.size) continue;
        char text[32];
        // Cut, not rounded, and padded to two digits: 1100000 bytes are 1 MB and 51424 over, 51424
        // * 100 / 1048576 = 4, so "1.04".
        std::snprintf(text, sizeof text, "%ld.%02ld", bytes / unit.size, bytes % unit.size * 100 / unit.size);
        return numberText(text) + machine.texts.text(unit.key);
    }
    return numberText(std::to_string(bytes)) + machine.texts.text("IDS_BYTES");
}

std::string timeText(const Machine& machine, std::string_view format, const std::tm& time) {
    std::tm shown = time;
    if (shown.tm_year == 0) {
        const std::time_t now = std::time(nullptr);
        localtime_r(&now, &shown);
    }
    const std::string language = machine.texts.languageCode();
    const auto locale = platform::Locale::find(std::ranges::count(DateLanguages, language) ? language : "en");
    // "%c" is spelled out first, because withNames() has to find the "%A" and "%B" in it.
    const std::string plain = replaceSubstrings(std::string(format), "%c", "%A, %d %B %Y %H:%M:%S");
    char text[256];
    // strftime returns 0 when the text doesn't fit, which makes the result empty.
    return {text, std::strftime(text, sizeof text, withNames(plain, shown, *locale).c_str(), &shown)};
}

std::string errorText(const Machine& machine, int number) {
    for (const ErrorText& text : ErrorTexts)
        if (text.number == number) return machine.texts.text(text.key);
    char buffer[256];
    // This strerror_r returns the text, which needn't stand in buffer.
    return strerror_r(number, buffer, sizeof buffer);
}

bool isVersionString(std::string_view text) {
    const std::size_t last = text.rfind('-');
    // A dot must come before the last hyphen: "name-8.3.1" fails, as only "name" stands there.
    if (last == text.npos || text.substr(0, last).find('.') == text.npos) return false;
    const std::string_view version = versionPart(text);
    for (std::size_t at = 0; at < version.size(); ++at)
        if ((version[at] == '-' || version[at] == '.') && (at + 1 == version.size() || !isDigit(version[at + 1])))
            return false;
    return version.find_first_of("-.") != version.npos;
}

int majorVersion(std::string_view text) {
    const std::string_view version = versionPart(text);
    // A version needs a dot here: "name-8.3.1" gives 8, "name-8" gives 0.
    return version.find('.') == version.npos ? 0 : numberAt(version);
}

bool sameMajorVersion(std::string_view a, std::string_view b) {
    return a.empty() || b.empty() || majorVersion(a) == majorVersion(b);
}

std::vector<int> parseVersionNumbers(std::string_view text) {
    std::string_view version = versionPart(text);
    // A plain "8.3.1" has no hyphen and is read from its start.
    if (version.empty()) version = text;
    std::vector<int> numbers;
    // Each round takes the number before a dot and drops it: "8.3.1-22" gives 8 and 3, and leaves
    // "1-22" for the 1 and the 22 below.
    for (std::size_t dot; (dot = version.find('.')) != version.npos; version.remove_prefix(dot + 1))
        numbers.push_back(numberAt(version));
    numbers.push_back(numberAt(version));
    if (const std::size_t hyphen = version.find('-'); hyphen != version.npos)
        numbers.push_back(numberAt(version.substr(hyphen + 1)));
    return numbers;
}

}  // namespace installer
