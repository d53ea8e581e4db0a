/*
 * Looks up numbered texts of a component in tab-separated files beside the program. resourceText()
 * asks the one Files object of the process for the file that suits the locale best, which is
 * parsed once for each pair of component and locale and then shared. LocaleParts splits the
 * locale's name to find less exact files. A text that can't be found gives a marker that tells
 * what was sought, not an error.
 */
#include "platform/text/resourcetexts.h"

#include <charconv>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace platform {
namespace {

constexpr std::string_view Suffix = ".tsv";

using Texts = std::map<unsigned, std::string>;
struct File {
    std::string name;
    Texts texts;
};

std::string unescaped(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Looks one character ahead: a backslash with n, t or another backslash becomes one
        // character, and `i` then skips the second. Other pairs, and a backslash at the very end,
        // stay as they are.
        const char next = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : '\0';
        const char sign = next == 'n' ? '\n' : next == 't' ? '\t' : next == '\\' ? '\\' : '\0';
        result += sign ? sign : text[i];
        i += sign != '\0';
    }
    return result;
}

Texts parse(std::string_view lines) {
    Texts texts;
    while (!lines.empty()) {
        const std::size_t end = std::min(lines.find('\n'), lines.size());
        std::string_view line = lines.substr(0, end);
        lines.remove_prefix(std::min(end + 1, lines.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        unsigned number = 0;
        const auto [behind, error] = std::from_chars(line.data(), line.data() + line.size(), number);
        const std::size_t tab = static_cast<std::size_t>(behind - line.data());
        // A line counts when it is a number directly followed by a tab: "12", tab, "Hello" gives
        // text 12. Others are skipped, and of two lines with the same number the later one wins.
        if (error == std::errc() && tab < line.size() && line[tab] == '\t')
            texts[number] = unescaped(line.substr(tab + 1));
    }
    return texts;
}

class Files {
  public:
    static Files& ofProcess() {
        static Files files;
        return files;
    }

    std::shared_ptr<const File> find(const std::string& component, const std::string& locale) {
        // Held while the file is read as well, so threads that ask at the same time don't parse it
        // twice.
        const std::scoped_lock lock(mutex_);
        const std::pair key(component, locale);
        if (const auto known = files_.find(key); known != files_.end()) return known->second;
        for (const std::string& name : namesFor(component, locale))
            if (const auto text = readFile(joinPath(programDirectory(), name)))
                return files_[key] = std::make_shared<File>(File{name, parse(*text)});
        return nullptr;  // it may come later
    }

  private:
    // Where to look, in this order.
    static std::vector<std::string> namesFor(const std::string& component, const std::string& locale) {
        const std::string start = component + "Resource";
        std::vector<std::string> names;
        const auto add = [&](const std::string& part) { names.push_back(start + part + std::string(Suffix)); };
        LocaleParts parts = LocaleParts::of(locale);
        if (!parts.language.empty()) {
            // From exact to general. For "app" and "de-AT.x" these are appResourcede-AT.x.tsv,
            // appResourcede_AT.x.tsv, appResourcede_AT.tsv and appResourcede.tsv.
            add(locale);
            add(parts.name());
            parts.variant.clear();
            add(parts.name());
            add(parts.language);
            // Next comes a file for the same language in another region, its start compared
            // without regard to case. A directory that can't be read adds nothing.
            const std::string any = toUpper(start + parts.language);
            std::error_code ignored;
            for (const auto& entry : std::filesystem::directory_iterator(programDirectory(), ignored))
                if (const std::string name = entry.path().filename();
                    toUpper(name).starts_with(any) && name.ends_with(Suffix))
                    names.push_back(name);
        }
        // The file without a language is the last resort, and the sole one when the locale's name
        // couldn't be split.
        add("");
        return names;
    }

    std::mutex mutex_;
    std::map<std::pair<std::string, std::string>, std::shared_ptr<const File>> files_;
};

}  // namespace

// Splits "nl-NL.x" into "nl", "NL" and "x"; name() puts them together as "nl_NL.x". Language and
// region have exactly two characters, so "nld" gives empty parts, as does a separator with nothing
// behind it.
LocaleParts LocaleParts::of(std::string_view name) {
    constexpr std::size_t Letters = 2;
    const auto isSeparator = [&](std::size_t at, char sign) { return name[at] == sign || name[at] == '-'; };
    // It becomes part of a file's name.
    if (name.find_first_of("/\\") != name.npos || name.find_first_of("-._") < Letters || name.size() < Letters)
        return {};
    LocaleParts parts{std::string(name.substr(0, Letters)), {}, {}};
    if (name.size() == Letters) return parts;
    if (!isSeparator(Letters, '_') || name.size() < 2 * Letters + 1) return {};
    parts.region = name.substr(Letters + 1, Letters);
    if (parts.region.find_first_of("-._") != parts.region.npos) return {};
    const std::size_t end = 2 * Letters + 1;
    if (name.size() == end) return parts;
    if (!isSeparator(end, '.') || name.size() == end + 1) return {};
    parts.variant = name.substr(end + 1);
    return parts;
}

std::string LocaleParts::name() const {
    return language + (region.empty() ? "" : "_" + region) + (variant.empty() ? "" : "." + variant);
}

// For text 12 of "app" in "nl_NL" the marker is "app-nl_NL-12" without a file, and
// "app-nl_NL-appResource.tsv-12" when that file lacks the number.
std::string resourceText(std::string_view component, std::string_view locale, unsigned number) {
    const std::string prefix = std::string(component) + "-" + std::string(locale) + "-";
    const auto file = Files::ofProcess().find(std::string(component), std::string(locale));
    if (!file) return prefix + std::to_string(number);
    const auto text = file->texts.find(number);
    return text == file->texts.end() ? prefix + file->name + "-" + std::to_string(number) : text->second;
}

}  // namespace platform
