/*
 * Reads and writes an ini file through its name, keeping no text between calls. Each call locates
 * the file anew; reads ask its IniText, and writes pass a function that edits the text to
 * SharedFile::change. What can't be stored is refused before that.
 */
#include <cerrno>
#include <charconv>

#include "platform/settings/settings.h"
#include "platform/settings/sharedfile.h"

namespace platform {

namespace {

Failure notStorable(std::string_view what, std::string_view text) {
    return {EINVAL, "Can't store the " + std::string(what) + " \"" + std::string(text) +
                        "\" in an ini file: it holds characters that end it. Remove line breaks, and \"=\" or \"]\" "
                        "from names"};
}

}  // namespace

std::string IniFile::path() const {
    return SharedFile::locate(name_).readPath;
}

std::optional<std::string> IniFile::get(std::string_view section, std::string_view key) const {
    auto text = SharedFile::locate(name_).read();
    // The value is a view into `text`, so `text` has to live until the copy below is made.
    auto value = text->get(section, key);
    return value ? std::optional<std::string>(*value) : std::nullopt;
}

std::int64_t IniFile::number(std::string_view section, std::string_view key, std::int64_t fallback) const {
    std::string value = get(section, key).value_or("");
    std::int64_t number = fallback;
    // from_chars takes a "-" but no "+". "+5" gives 5 and "12px" gives 12; "px" or a number too
    // large leaves the fallback.
    const char* start = value.data() + (value.starts_with('+') ? 1 : 0);
    std::from_chars(start, value.data() + value.size(), number);
    return number;
}

std::vector<std::string> IniFile::sections() const {
    return SharedFile::locate(name_).read()->sections();
}

std::vector<std::string> IniFile::keys(std::string_view section) const {
    return SharedFile::locate(name_).read()->keys(section);
}

Result<void> IniFile::set(std::string_view section, std::string_view key, std::string_view value) {
    if (!IniText::storableSection(section)) return fail(notStorable("section", section));
    if (!IniText::storableKey(key)) return fail(notStorable("key", key));
    // A value such as "a", a line break and "b=c" would otherwise add a key of its own.
    if (!IniText::storableValue(value)) return fail(notStorable("value", value));
    return SharedFile::locate(name_).change([&](IniText& text) -> Result<void> {
        text.set(section, key, value);
        return {};
    });
}

// Whether a line was there isn't passed on: a missing key is no failure here, unlike in
// SettingsTree::removeValue.
Result<void> IniFile::remove(std::string_view section, std::string_view key) {
    return SharedFile::locate(name_).change([&](IniText& text) -> Result<void> {
        text.remove(section, key);
        return {};
    });
}

Result<void> IniFile::removeSection(std::string_view section) {
    return SharedFile::locate(name_).change([&](IniText& text) -> Result<void> {
        text.removeSection(section);
        return {};
    });
}

}  // namespace platform
