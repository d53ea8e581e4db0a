/*
 * Reads and edits the text of an ini file in place, without a parsed copy. Lines walks over it and
 * gives views and offsets for each line; lookups return the views, and changes replace or cut the
 * bytes between offsets. Both point into the string, so a change ends the walk or waits until it
 * is over. set doesn't check what it is given: the storable tests are the caller's to make.
 */
#include "platform/settings/initext.h"

#include <algorithm>

#include "platform/text/text.h"

namespace platform {

namespace {

constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";

// Walks over a file line by line and knows the section in which it is.
struct Lines {
    enum Kind { Section, Value, Other };

    explicit Lines(std::string_view text) : text(text), end(text.starts_with(ByteOrderMark) ? 3 : 0) {}

    // Steps to the next line, whose bytes from begin to end include its line feed, if it has one.
    // The section stays set until the next header; key and value belong to the current line only
    // when its kind is Value.
    bool next() {
        begin = end;
        if (begin == text.size()) return false;
        auto lineFeed = text.find('\n', begin);
        end = lineFeed == text.npos ? text.size() : lineFeed + 1;
        std::string_view line = trim(text.substr(begin, end - begin));
        blank = line.empty();
        kind = Other;
        if (line.starts_with('[')) {
            kind = Section;
            headed = true;
            // "[A] ; x" gives "A". Without a "]" the count is huge and substr takes the rest of
            // the line.
            section = trim(line.substr(1, line.find(']') - 1));
        } else if (auto equals = line.find('='); equals != line.npos && !line.starts_with(';')) {
            kind = Value;
            key = trim(line.substr(0, equals));
            value = trim(line.substr(equals + 1));
            // The size test keeps a lone quote from counting as both ends of a pair.
            if (value.size() > 1 && (value.front() == '"' || value.front() == '\'') && value.back() == value.front())
                value = value.substr(1, value.size() - 2);
        }
        return true;
    }
    bool isKey(std::string_view wantedSection, std::string_view wantedKey) const {
        return kind == Value && equalIgnoringCase(section, wantedSection) && equalIgnoringCase(key, wantedKey);
    }

    std::string_view text, section, key, value;
    std::size_t begin = 0, end;
    Kind kind = Other;
    bool blank = false;
    bool headed = false;  // behind the first section's line
};

void addOnce(std::vector<std::string>& names, std::string_view name) {
    if (std::none_of(names.begin(), names.end(),
                     [&](const std::string& known) { return equalIgnoringCase(known, name); }))
        names.emplace_back(name);
}

// False: there are none of which this is true.
template <class Goes>
bool removeLines(std::string& text, Goes goes) {
    std::string kept;
    std::size_t from = 0;
    for (Lines line(text); line.next();) {
        if (!goes(line)) continue;
        // Copies the stretch between removed lines. A byte order mark lies before the first line's
        // begin, so it stays even if that line goes.
        kept.append(text, from, line.begin - from);
        from = line.end;
    }
    // A removed line ends behind position 0, so 0 means that none was removed.
    if (from == 0) return false;
    text = kept.append(text, from);
    return true;
}

}  // namespace

std::optional<std::string_view> IniText::get(std::string_view section, std::string_view key) const {
    for (Lines line(text_); line.next();)
        if (line.isKey(section, key)) return line.value;
    return {};
}

std::vector<std::string> IniText::sections() const {
    std::vector<std::string> names;
    for (Lines line(text_); line.next();)
        if (line.kind == Lines::Section) addOnce(names, line.section);
    return names;
}

// Sections of the same name are read as one, and a repeated key is told once.
std::vector<std::string> IniText::keys(std::string_view section) const {
    std::vector<std::string> names;
    for (Lines line(text_); line.next();)
        if (line.kind == Lines::Value && equalIgnoringCase(line.section, section)) addOnce(names, line.key);
    return names;
}

void IniText::addSection(std::string_view section) {
    for (Lines line(text_); line.next();)
        if (line.kind == Lines::Section && equalIgnoringCase(line.section, section)) return;
    // Without this the header would join an unended last line.
    if (!text_.empty() && text_.back() != '\n') text_ += '\n';
    text_.append("[").append(section).append("]\n");
}

void IniText::set(std::string_view section, std::string_view key, std::string_view value) {
    std::string entry(key);
    // Reading takes off outer blanks and one pair of quotes, so such values get a pair to lose:
    // "a" with its quotes is stored with two on each side.
    bool quoted = !value.empty() && (trim(value) != value || value.front() == '"' || value.front() == '\'');
    entry.append("=").append(quoted ? "\"" : "").append(value).append(quoted ? "\"" : "");

    // Makes sure there is a header, so that lastOfSection can't stay 0 below.
    addSection(section);
    std::size_t lastOfSection = 0;
    for (Lines line(text_); line.next();) {
        if (line.isKey(section, key)) {
            std::string_view old = std::string_view(text_).substr(line.begin, line.end - line.begin);
            // Replaces the line up to its line ending, which stays: of "x=1\r\n" three bytes go.
            // The walk must stop here, as its views are of the old text.
            text_.replace(line.begin, old.find_last_not_of("\r\n") + 1, entry);
            return;
        }
        // Blank lines don't count, so a new entry goes before those that separate this section
        // from the next. In "[A]\nx=1\n\n[B]\n" it is inserted at 8.
        if (equalIgnoringCase(line.section, section) && !line.blank) lastOfSection = line.end;
    }
    entry += text_.find("\r\n") == text_.npos ? "\n" : "\r\n";
    // The last line of the file may lack its line feed.
    if (text_[lastOfSection - 1] != '\n') entry.insert(0, "\n");
    text_.insert(lastOfSection, entry);
}

bool IniText::remove(std::string_view section, std::string_view key) {
    return removeLines(text_, [&](const Lines& line) { return line.isKey(section, key); });
}

bool IniText::removeSection(std::string_view section) {
    // Takes every section of that name with its comments. Lines before the first header have an
    // empty section name too; headed spares them when the name is empty.
    return removeLines(text_,
                       [&](const Lines& line) { return line.headed && equalIgnoringCase(line.section, section); });
}

bool IniText::storableSection(std::string_view name) {
    return name.find_first_of("]\r\n") == name.npos && trim(name) == name;
}

// A "[" in front would make the line a header, and a ";" a comment.
bool IniText::storableKey(std::string_view name) {
    return !name.empty() && name.find_first_of("=\r\n") == name.npos && trim(name) == name && name.front() != '[' &&
           name.front() != ';';
}

// Outer blanks and quotes are allowed, as set puts quotes around them.
bool IniText::storableValue(std::string_view value) {
    return value.find_first_of("\r\n") == value.npos;
}

}  // namespace platform
