/*
 * Holds an ini text as separate lines and edits them there, so text() gives untouched lines back
 * byte for byte. A Section is a pair of indices into lines_, found by section() or wholeFile() and
 * then passed to the functions that read or edit. An edit that changes the number of lines leaves
 * older Sections pointing at the wrong places, so look them up again afterwards. New lines go in
 * through insert(), which sees to the line ends.
 */
#include "installer/services/initext.h"

#include <algorithm>

#include "platform/text/text.h"

namespace installer {
namespace {

using platform::trim;

// The order matters: "a\r\n" loses "\n" first, and only then is "\r" the last character.
std::string_view withoutEnd(std::string_view line) {
    if (line.ends_with('\n')) line.remove_suffix(1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// The name that a line begins a section with. The bracket may stand anywhere in it.
std::optional<std::string_view> headerName(std::string_view line) {
    // The first "[" and the last "]" count, so "x [A] y" gives "A" and "[]" gives no header. When
    // the only "]" stands before the "[", as in "][A", the name runs to the end of the line.
    line = withoutEnd(line);
    const std::size_t opening = line.find('['), closing = line.rfind(']');
    if (opening == line.npos || closing == line.npos || closing == opening + 1) return {};
    return trim(closing < opening ? line.substr(opening + 1) : line.substr(opening + 1, closing - opening - 1));
}

std::string_view withoutQuotes(std::string_view value) {
    const std::string_view inner = trim(value);
    // A value without a matching pair of quotes comes back untrimmed, blanks included. A lone
    // quote mark is both first and last character and gives an empty value.
    if (inner.empty() || (inner[0] != '"' && inner[0] != '\'') || inner.back() != inner[0]) return value;
    return inner.size() == 1 ? std::string_view() : inner.substr(1, inner.size() - 2);
}

std::optional<std::string_view> textBeforeEquals(std::string_view line) {
    const std::size_t equals = line.find('=');
    return equals == line.npos ? std::nullopt : std::optional(trim(line.substr(0, equals)));
}

bool isComment(std::string_view line) {
    return !headerName(line) && line.find(';') != line.npos && line.find('=') == line.npos;
}

}  // namespace

std::optional<std::string_view> iniKey(std::string_view line) {
    return headerName(line) ? std::nullopt : textBeforeEquals(line);
}

IniText::IniText(std::string_view text) {
    while (!text.empty()) {
        // The end includes the "\n"; a last line without one runs to the end of the text. "a\nb"
        // gives min(1, 2) + 1 = 2, so "a\n", and then "b".
        const std::size_t end = std::min(text.find('\n'), text.size() - 1) + 1;
        lines_.emplace_back(text.substr(0, end));
        text.remove_prefix(end);
    }
}

std::string IniText::text() const {
    std::string text;
    for (const std::string& line : lines_) text += line;
    return text;
}

std::optional<IniText::Section> IniText::section(std::string_view name) const {
    const auto isHeader = [](const std::string& line) { return headerName(line).has_value(); };
    // A line that is no header gives nullopt, which equals no name. Of several sections with the
    // same name the first is taken, and case matters.
    const auto header =
        std::ranges::find_if(lines_, [&](const std::string& line) { return headerName(line) == trim(name); });
    if (header == lines_.end()) return {};
    const auto next = std::find_if(header + 1, lines_.end(), isHeader);
    return Section{static_cast<std::size_t>(header - lines_.begin()), static_cast<std::size_t>(next - lines_.begin())};
}

std::vector<std::string> IniText::lines(const Section& section) const {
    std::vector<std::string> lines;
    for (std::size_t at = section.begin(); at < section.end; ++at) lines.emplace_back(withoutEnd(lines_[at]));
    return lines;
}

std::size_t IniText::find(const Section& section, std::string_view key) const {
    // In a file without sections a value in brackets begins none.
    const auto keyOf = section.header == wholeFile().header ? textBeforeEquals : iniKey;
    // For wholeFile() the header is the largest std::size_t, and begin() wraps round to 0.
    std::size_t at = section.begin();
    while (at < section.end && keyOf(lines_[at]) != trim(key)) ++at;
    return at;
}

std::optional<std::string> IniText::value(const Section& section, std::string_view key) const {
    const std::size_t at = find(section, key);
    if (at == section.end) return {};
    const std::string_view line = withoutEnd(lines_[at]);
    return std::string(withoutQuotes(line.substr(line.find('=') + 1)));
}

void IniText::insert(std::size_t at, std::string_view line) {
    // The last line of a text may lack its "\n"; without this the new line would be glued to it.
    if (at > 0 && !lines_[at - 1].ends_with('\n')) lines_[at - 1] += '\n';
    lines_.insert(lines_.begin() + at, std::string(line) + '\n');
}

void IniText::set(const Section& section, std::string_view key, std::string_view value) {
    // A changed key keeps its place, while a new one goes to the end of the section, right before
    // the next header.
    const std::size_t at = find(section, key);
    if (at < section.end) lines_.erase(lines_.begin() + at);
    if (!value.empty()) insert(at, std::string(trim(key)).append("=").append(value));
}

// Needs a section from section(), since the header of wholeFile() is no index into lines_.
void IniText::remove(const Section& section) {
    lines_.erase(lines_.begin() + section.header, lines_.begin() + section.end);
}

void IniText::replace(const Section& section, std::span<const std::string> lines) {
    lines_.erase(lines_.begin() + section.begin(), lines_.begin() + section.end);
    std::size_t at = section.begin();
    for (const std::string& line : lines) insert(at++, line);
}

void IniText::append(std::string_view section, std::span<const std::string> lines) {
    insert(lines_.size(), std::string("[").append(section) + "]");
    for (const std::string& line : lines) insert(lines_.size(), line);
}

void IniText::comment(const Section& section, std::string_view key, std::string_view comment) {
    const std::string line = ";" + std::string(comment);
    if (key.empty()) return insert(section.begin(), line);
    std::size_t at = find(section, key);
    // The increment steps past the key's line, so the search for the same comment starts below it.
    if (at++ == section.end) return;
    for (; at < section.end && isComment(lines_[at]); ++at)
        if (withoutEnd(lines_[at]) == line) return;
    insert(at, line);
    if (at + 1 == lines_.size()) insert(at + 1, "");
}

}  // namespace installer
