// A tree lies in an ini file: a section for each key, named by its whole path, a line for each value.
//
//   [Software\Mirvane\Reader]
//   @=text:the value without a name
//   Recent files=number:8
//   Window=bytes:000a1f
//
// What would end a name or text stands as "%" and two hex digits.
#include <cerrno>
#include <charconv>
#include <utility>

#include "platform/settings/settings.h"
#include "platform/settings/sharedfile.h"
#include "platform/text/text.h"

namespace platform {

namespace {

// A value really named "@" is stored as "%40", so the two can't be confused.
constexpr std::string_view Unnamed = "@";
// The mark in front of a stored value tells its type when it is read back.
constexpr std::string_view TextMark = "text:", NumberMark = "number:", BytesMark = "bytes:";

std::string hexByte(unsigned char byte) {
    constexpr char digits[] = "0123456789abcdef";
    return {digits[byte >> 4], digits[byte & 15]};
}

// Two hex digits as a byte, or -1.
int byteAt(std::string_view text, std::size_t position) {
    unsigned byte = 0;
    // Too few characters left, as for a "%" at the end of a text.
    if (position + 2 > text.size()) return -1;
    const char* start = text.data() + position;
    auto [end, error] = std::from_chars(start, start + 2, byte, 16);
    // Both characters have to be digits: "4g" stops after one and gives -1.
    return error == std::errc() && end == start + 2 ? static_cast<int>(byte) : -1;
}

// Masks control characters, "%", blanks at either end, which the ini file would trim, and what the
// caller names as special. " a]" with "]" as special becomes "%20a%5d".
std::string masked(std::string_view text, std::string_view special) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Unsigned, so that bytes from 0x80 up don't count as less than a blank.
        auto byte = static_cast<unsigned char>(text[i]);
        bool outerBlank = byte == ' ' && (i == 0 || i + 1 == text.size());
        if (byte < ' ' || byte == '%' || outerBlank || special.find(text[i]) != special.npos)
            result.append("%").append(hexByte(byte));
        else
            result += text[i];
    }
    return result;
}

// The reverse of masked. A "%" without two hex digits behind it stands for itself: "%41b" gives
// "Ab", while "100%" stays as it is.
std::string unmasked(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        int byte = text[i] == '%' ? byteAt(text, i + 1) : -1;
        result += byte < 0 ? text[i] : static_cast<char>(byte);
        if (byte >= 0) i += 2;
    }
    return result;
}

std::string valueName(std::string_view name) {
    // "=" would end the name, and a "[" or ";" in front would make the line something else.
    return name.empty() ? std::string(Unnamed) : masked(name, "=[;@\"'");
}

// Keys come with either separator, and perhaps with one at their ends.
std::string sectionOf(std::string_view key) {
    // Leading, doubled and trailing separators go: "/Software//Mirvane/" becomes
    // "Software\Mirvane". Lookups and writes both come through here, so every spelling of a key
    // finds the same section.
    std::string section;
    for (char c : masked(key, "]")) {
        bool separates = c == '/' || c == '\\';
        if (!separates)
            section += c;
        else if (!section.empty() && section.back() != '\\')
            section += '\\';
    }
    if (!section.empty() && section.back() == '\\') section.pop_back();
    return section;
}

// The separator has to follow the key: "Soft\A" is below "Soft", but "Software" isn't. Below the
// empty key lies every section with a name.
bool isBelow(std::string_view section, std::string_view key) {
    return key.empty() ? !section.empty()
                       : section.size() > key.size() && section[key.size()] == '\\' &&
                             equalIgnoringCase(section.substr(0, key.size()), key);
}

std::string encoded(const SettingsValue& value) {
    if (auto* text = std::get_if<std::string>(&value)) return std::string(TextMark) + masked(*text, "");
    if (auto* number = std::get_if<std::uint32_t>(&value)) return std::string(NumberMark) + std::to_string(*number);
    std::string result(BytesMark);
    for (std::uint8_t byte : std::get<std::vector<std::uint8_t>>(value)) result += hexByte(byte);
    return result;
}

// Gives nothing for an unknown mark, a number that doesn't fit 32 bits, or bytes with a bad or
// single digit. Characters behind a number are ignored: "number:8x" is 8.
std::optional<SettingsValue> decoded(std::string_view value) {
    if (value.starts_with(TextMark)) return unmasked(value.substr(TextMark.size()));
    if (value.starts_with(NumberMark)) {
        value.remove_prefix(NumberMark.size());
        std::uint32_t number = 0;
        auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
        return error == std::errc() ? std::optional<SettingsValue>(number) : std::nullopt;
    }
    if (!value.starts_with(BytesMark)) return {};
    std::vector<std::uint8_t> bytes;
    for (std::size_t i = BytesMark.size(); i < value.size(); i += 2) {
        int byte = byteAt(value, i);
        if (byte < 0) return {};
        bytes.push_back(static_cast<std::uint8_t>(byte));
    }
    return bytes;
}

SharedFile fileOf(SettingsRoot root) {
    if (root == SettingsRoot::User) return SharedFile::ofUser("user.tree");
    return SharedFile::ofMachine(root == SettingsRoot::Machine ? "machine.tree" : "classes.tree");
}

Failure missing(std::string_view what, std::string_view name) {
    return {ENOENT, "There is no " + std::string(what) + " \"" + std::string(name) + "\" in the settings"};
}

// Adds the keys above first: "A\B\C" adds "A", "A\B" and then itself. So "A\B" remains a key of
// its own when "A\B\C" is removed.
void addKey(IniText& text, const std::string& section) {
    for (auto end = section.find('\\'); end != section.npos; end = section.find('\\', end + 1))
        text.addSection(std::string_view(section).substr(0, end));
    text.addSection(section);
}

}  // namespace

// A value that can't be decoded looks the same as a missing one.
std::optional<SettingsValue> SettingsTree::read(std::string_view key, std::string_view name) const {
    auto text = fileOf(root_).read();
    auto value = text->get(sectionOf(key), valueName(name));
    return value ? decoded(*value) : std::nullopt;
}

// A value of another type counts as missing; nothing is converted.
std::optional<std::string> SettingsTree::text(std::string_view key, std::string_view name) const {
    auto value = read(key, name);
    return value && std::holds_alternative<std::string>(*value) ? std::optional(std::get<std::string>(*value))
                                                                : std::nullopt;
}

std::optional<std::uint32_t> SettingsTree::number(std::string_view key, std::string_view name) const {
    auto value = read(key, name);
    return value && std::holds_alternative<std::uint32_t>(*value) ? std::optional(std::get<std::uint32_t>(*value))
                                                                  : std::nullopt;
}

bool SettingsTree::exists(std::string_view key) const {
    std::string wanted = sectionOf(key);
    for (const std::string& section : fileOf(root_).read()->sections())
        if (equalIgnoringCase(section, wanted) || isBelow(section, wanted)) return true;
    return false;
}

std::vector<std::string> SettingsTree::keys(std::string_view key) const {
    std::string parent = sectionOf(key);
    std::vector<std::string> names;
    for (const std::string& section : fileOf(root_).read()->sections()) {
        if (!isBelow(section, parent)) continue;
        // Cuts off the parent and its separator, then takes the part up to the next one: below
        // "Software", "Software\Mirvane\Reader" gives "Mirvane". It is unmasked only after the
        // cut, as a "%5c" would otherwise act as a separator.
        std::string_view below = std::string_view(section).substr(parent.empty() ? 0 : parent.size() + 1);
        std::string name = unmasked(below.substr(0, below.find('\\')));
        // Several sections can lead to the same child, which is told once.
        if (std::none_of(names.begin(), names.end(),
                         [&](const std::string& known) { return equalIgnoringCase(known, name); }))
            names.push_back(std::move(name));
    }
    return names;
}

std::vector<std::string> SettingsTree::values(std::string_view key) const {
    std::vector<std::string> names = fileOf(root_).read()->keys(sectionOf(key));
    // Compared before unmasking, because "%40" becomes "@" as well.
    for (std::string& name : names) name = name == Unnamed ? "" : unmasked(name);
    return names;
}

// Masking leaves no line breaks in the key, name or value, so the checks that IniFile::set makes
// are not repeated.
Result<void> SettingsTree::write(std::string_view key, std::string_view name, const SettingsValue& value) {
    return fileOf(root_).change([&](IniText& text) -> Result<void> {
        std::string section = sectionOf(key);
        addKey(text, section);
        text.set(section, valueName(name), encoded(value));
        return {};
    });
}

Result<void> SettingsTree::create(std::string_view key) {
    return fileOf(root_).change([&](IniText& text) -> Result<void> {
        addKey(text, sectionOf(key));
        return {};
    });
}

Result<void> SettingsTree::removeValue(std::string_view key, std::string_view name) {
    return fileOf(root_).change([&](IniText& text) -> Result<void> {
        // IniText::remove tells whether a line went; none becomes ENOENT.
        if (!text.remove(sectionOf(key), valueName(name))) return fail(missing("value", name));
        return {};
    });
}

Result<void> SettingsTree::removeKey(std::string_view key) {
    return removeSections(key, false);
}
Result<void> SettingsTree::removeTree(std::string_view key) {
    return removeSections(key, true);
}

// Removes the key's section and those below it, or refuses with ENOTEMPTY if there are any below
// and they may not go. An empty key with withKeysBelow takes every section.
Result<void> SettingsTree::removeSections(std::string_view key, bool withKeysBelow) {
    return fileOf(root_).change([&](IniText& text) -> Result<void> {
        std::string wanted = sectionOf(key);
        // Removed from the text before the keys below are looked at, so a refusal relies on
        // SharedFile::change not keeping the text of a failed call.
        bool found = text.removeSection(wanted);
        // sections() returns copies of the names, so the text can change during the loop.
        for (const std::string& section : text.sections()) {
            if (!isBelow(section, wanted)) continue;
            if (!withKeysBelow)
                return fail(
                    Failure{ENOTEMPTY, "Can't remove the settings key \"" + wanted + "\": it holds other keys"});
            // A key without a section of its own counts as found when something below it was
            // removed.
            found |= text.removeSection(section);
        }
        if (!found) return fail(missing("key", key));
        return {};
    });
}

}  // namespace platform
