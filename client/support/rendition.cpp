/*
 * Reads notes of the installation from settings files, with a lenient line reader of its own.
 * configValue reads the file anew on each call and goes through it once; the other functions
 * supply path, section and key. localeMode needs two such reads: renditionFile finds the name of
 * the ini file, then that file is asked.
 */
#include "client/support/rendition.h"

#include <pwd.h>
#include <unistd.h>

#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace support {

namespace {

// The next line of `text`, which loses it.
std::string_view takeLine(std::string_view& text) {
    const std::size_t end = text.find('\n');
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
    return line;
}

bool means(std::string_view written, std::string_view sought) {
    written = platform::trim(written);
    // "Base" in the file counts when "Base Rendition Name" is sought, but not the other way round.
    // Every text begins with an empty one, so that is ruled out.
    return !written.empty() && sought.starts_with(written);
}

// The name between the brackets of "[name]". Another sign may stand for the first one: "(name]".
std::string_view sectionName(std::string_view line, std::size_t end) {
    const std::size_t bracket = line.find('[');
    // For "]" alone begin is 1 and end is 0, which gives an empty name.
    const std::size_t begin = bracket == std::string_view::npos ? 1 : bracket + 1;
    return begin < end ? line.substr(begin, end - begin) : std::string_view();
}

}  // namespace

std::string configValue(const std::string& path, std::string_view section, std::string_view key,
                        std::string_view fallback) {
    const auto file = platform::readFile(path);
    std::string_view rest = file ? std::string_view(*file) : std::string_view();
    bool inside = false;
    while (!rest.empty()) {
        const std::string_view line = takeLine(rest);
        if (!inside) {
            const std::size_t end = line.find(']');
            inside = end != std::string_view::npos && means(sectionName(line, end), section);
            continue;
        }
        // The first fitting key wins, and one with nothing behind "=" gives an empty text, not the
        // fallback.
        const std::size_t equals = line.find('=');
        if (equals != std::string_view::npos && means(line.substr(0, equals), key))
            return std::string(platform::trim(line.substr(equals + 1)));
    }
    return std::string(fallback);
}

std::string renditionFile(const std::string& folder) {
    const std::string name =
        configValue(platform::joinPath(folder, "rendition.cfg"), "Rendition", "Base Rendition Name");
    return name.empty() ? std::string() : platform::joinPath(folder, name + ".ini");
}

namespace {

std::string registered(std::string_view key) {
    const std::string folder = platform::joinPath(platform::programDirectory(), "..");
    return configValue(platform::joinPath(folder, "rendition.dat"), "Rendition", key);
}

}  // namespace

std::string registeredUser() {
    if (std::string user = registered("Base Rendition User"); !user.empty()) return user;
    // Null when the account has no entry. The data belongs to the C library and a later call may
    // overwrite it, so the name is copied into the result.
    const passwd* account = ::getpwuid(::getuid());
    if (account == nullptr) return {};
    // The full name stands before the first comma; when it is blank the login name serves.
    const std::string_view details = account->pw_gecos == nullptr ? "" : account->pw_gecos;
    const std::string_view name = platform::trim(details.substr(0, details.find(',')));
    return std::string(name.empty() ? account->pw_name : name);
}

std::string registeredCompany() {
    return registered("Base Rendition Company");
}

std::string localeMode() {
    const std::string file = renditionFile(platform::programDirectory());
    return file.empty() ? file : configValue(file, "Quellmark Locale Mode", "LocaleMode");
}

}  // namespace support
