#include "builder/parallel/commandline.h"

#include <charconv>
#include <string_view>

#include "platform/text/text.h"

namespace parallel {
namespace {

bool parseSwitch(std::string_view word, CommandLine& line) {
    if (!word.starts_with('/') && !word.starts_with('-')) return false;
    word.remove_prefix(1);
    if (word.empty()) return true;
    if (platform::equalIgnoringCase(word, "hidewindow")) return line.hidden = true;
    if (word.size() < 3 || word[1] != '=') return false;
    const std::string letter = platform::toLower(word.substr(0, 1));
    const std::string_view value = word.substr(2);
    if (letter == "l") {
        if (value.size() < 2 || value.front() != '"' || value.back() != '"') return false;
        line.locale = value.substr(1, value.size() - 2);
        return true;
    }
    int* const end = letter == "r" ? &line.input : letter == "w" ? &line.output : nullptr;
    if (!end) return false;
    const auto [stop, failure] = std::from_chars(value.begin(), value.end(), *end);
    return failure == std::errc{} && stop == value.end() && *end >= 0;
}

}  // namespace

std::optional<CommandLine> parseCommandLine(int count, char** words) {
    CommandLine line;
    for (int i = 1; i < count; ++i)
        if (!parseSwitch(words[i], line)) return {};
    return line;
}

}  // namespace parallel
