/*
 * Turns preferences, region settings and environment variables into paths and short texts. Nothing
 * is cached here: the preferences are read anew in each call that needs them, and
 * workFileMemoryLimit also writes its corrected value back. Only expandPath reports failure
 * through an Outcome; where a region setting or a message is missing, a substitute text stands in.
 */
#include "builder/engine/session/paths.h"

#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>

#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace engine {
namespace {

constexpr std::size_t LongestPath = 4095;

bool isNameCharacter(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

std::string region(std::string_view name, std::string_view otherwise) {
    return platform::localeValue(name).value_or(std::string(otherwise));
}

std::string twoDigits(int number) {
    return (number < 10 ? "0" : "") + std::to_string(number);
}

}  // namespace

Outcome expandPath(std::string_view source, std::string& path) {
    path.clear();
    // With the preference off, the text is copied as it stands, with its "$" and backslashes and
    // without the length check.
    if (language::GetPrefStructPtr()->fileNameVariables == 0) {
        path = source;
        return MessageId::None;
    }
    for (std::size_t i = 0; i < source.size(); ++i) {
        // Only a backslash right before "$" is dropped; others stay part of the path.
        if (source[i] == '\\' && i + 1 < source.size() && source[i + 1] == '$') {
            path += source[++i];
            continue;
        }
        if (source[i] != '$') {
            path += source[i];
            continue;
        }
        const bool braces = i + 1 < source.size() && source[i + 1] == '{';
        // `braces` counts as 1: in "${HOME}/x" the name runs from 2 up to 6 and i ends on the
        // brace at 6; in "$HOME/x" it runs from 1 up to 5 and i ends at 4. Either way the loop
        // goes on with the slash.
        const std::size_t begin = i + 1 + braces;
        std::size_t end = begin;
        while (end < source.size() && isNameCharacter(source[end])) ++end;
        if (braces && (end == source.size() || source[end] != '}'))
            return Outcome(MessageId::VariableBraceMissing, source);
        const std::string name(source.substr(begin, end - begin));
        const char* value = std::getenv(name.c_str());
        if (!value) return Outcome(MessageId::VariableNotDefined, name);
        // The value goes in as it is; a "$" in it isn't expanded again.
        path += value;
        i = end - 1 + braces;
    }
    return path.size() > LongestPath ? Outcome(MessageId::InvalidFileName, source) : MessageId::None;
}

std::string fileNameOf(std::string_view path) {
    return language::CFileNameString(path).GetFileNameExt();
}
std::string directoryOf(std::string_view path) {
    return language::CFileNameString(path).GetDir(true);
}

std::string completePath(std::string_view base, std::string_view path) {
    // An empty path counts as full, so it stays empty and doesn't become the directory of the
    // base.
    const bool full = path.empty() || path.front() == '/' || path.front() == '\\';
    return full ? std::string(path) : directoryOf(base) + std::string(path);
}

std::string SetFullSourcePathName(std::string_view path) {
    return completePath(language::GetPrefStructPtr()->dataSourceDirectory, path);
}

std::int64_t getFileTimestamp(const std::string& path) {
    struct stat status {};
    // Any failure of stat gives NoTimestamp, so a file that can't be reached looks like a missing
    // one.
    return ::stat(path.c_str(), &status) == 0 ? status.st_mtime : NoTimestamp;
}
std::string GetDataWorkDefaultPath() {
    return language::GetPrefStructPtr()->dataWorkDirectories;
}

std::string moduleLocation(std::string_view path) {
    std::string directory(path.empty() ? std::string_view(platform::programDirectory()) : path);
    language::EnsureTrailingSeparator(directory);
    return directory;
}

char SystemDefaultDecimalPoint() {
    return language::GetPrefStructPtr()->decimalPoint;
}
char SystemDefaultThousandSep() {
    return language::GetPrefStructPtr()->thousandsSeparator;
}
int GetPrefEnablePCOptimizer() {
    return language::GetPrefStructPtr()->localOptimizer;
}
std::uint32_t workFileMemoryLimit() {
    std::uint32_t& limit = language::GetPrefStructPtr()->workFileMaxSize;
    // The reference puts the result into the preferences themselves: a setting of 0 becomes
    // 10'000'000 there.
    return limit = std::clamp(limit, 10'000'000u, 1'500'000'000u);
}

std::string GenerateTimeString(int hour, int minute) {
    const bool halfDays = region("iTime", "0") == "0";
    // 14 becomes 2, but 12 % 12 would show noon as 0.
    const int shown = halfDays && hour != 12 ? hour % 12 : hour;
    std::string text = std::to_string(shown) + region("sTime", ":") + twoDigits(minute);
    if (!halfDays) return text;
    const std::string half = hour >= 12 ? region("s2359", "") : region("s1159", "");
    return half.empty() ? text : text + " " + half;
}

std::string GenerateDateString(int year, int month, int day) {
    const std::string separator = region("sDate", "/"), order = region("iDate", "0");
    const std::string y = std::to_string(year), m = twoDigits(month), d = twoDigits(day);
    // 5 March 2024 with "/" is 03/05/2024 for "0", 05/03/2024 for "1" and 2024/03/05 for anything
    // else.
    if (order == "0") return m + separator + d + separator + y;
    if (order == "1") return d + separator + m + separator + y;
    return y + separator + m + separator + d;
}

std::string insertDecimalPoint(std::string_view digits, std::size_t decimals) {
    std::string text(digits);
    if (decimals == 0) return text;
    // Zeros fill up to one digit before the point: "5" with 2 decimals becomes "005", then "0.05".
    if (text.size() <= decimals) text.insert(0, decimals + 1 - text.size(), '0');
    const char point = SystemDefaultDecimalPoint();
    return text.insert(text.size() - decimals, 1, point ? point : '.');
}

std::string trimToLength(std::string_view text, std::size_t size) {
    // One byte of `size` is held back, so sizes 0 and 1 both give an empty text.
    text = platform::cutAtCharacter(text, size == 0 ? 0 : size - 1);
    // With nothing but blanks the search gives npos, and npos + 1 is 0, so the result is empty.
    return std::string(text.substr(0, text.find_last_not_of(" \t") + 1));
}

std::string LoadStringRepl(MessageId id) {
    std::string text = language::LoadStringT(id);
    if (text.empty()) {
        char failed[64];
        std::snprintf(failed, sizeof failed, "LoadStringRepl failed to load %#x", static_cast<unsigned>(id));
        return failed;
    }
    for (const auto& [letter, product] :
         {std::pair{'F', MessageId::ClientProduct}, std::pair{'P', MessageId::BuilderProduct}})
        while (text.find({'^', letter}) != std::string::npos) {
            const std::string next = language::Message_InsertTextParm(text, language::LoadStringT(product), letter);
            // A marker that can't be replaced would be found again without end.
            if (next == text) break;
            text = next;
        }
    return text;
}

// Reads errno, so it has to come straight after the call that failed.
Answer promptForFileError(const std::string& path) {
    return Message_PutMessage({MessageId::CannotOpenFileRetry, HandleLongPathName(path), Message_errno_Text(errno)}, {},
                              Answer::Quit);
}

}  // namespace engine
