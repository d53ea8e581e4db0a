/*
 * Takes lines apart with full regard to quotes and blanks, counts their fields, and finds where a
 * row ends whose quoted text holds line ends. parse goes from field to field; plainField and
 * quotedField each fill one and return where it stopped. A double quote that is never closed is
 * noted in the field and counted in the block, which is how rowEnd and the caller learn that the
 * row may go on. The parser doesn't change after its construction, so several threads can use one.
 */
#include "builder/engine/sources/read/lineparser.h"

#include <algorithm>

#include "platform/text/text.h"

namespace engine {
namespace {

constexpr std::string_view WhiteSpace = " \t\v\f\r";
// The length is given because the last of these blanks is the zero itself, where a plain literal
// would end.
constexpr std::string_view MultibyteBlanks{" \t\f\r\0", 5};

constexpr LineStyle OneSeparator{WhiteSpace, false};
constexpr LineStyle BlanksSeparate{WhiteSpace, true};
constexpr LineStyle Multibyte{MultibyteBlanks, false};

std::string_view withoutBlanksAtEnd(const char* begin, const char* end) {
    while (end > begin && (end[-1] == ' ' || end[-1] == '\t')) --end;
    return {begin, static_cast<std::size_t>(end - begin)};
}

Field plain(const char* begin, const char* end) {
    const std::string_view text = withoutBlanksAtEnd(begin, end);
    Field field = Field::of(text);
    field.trimmed = text.end() != end;
    return field;
}

// A field that is too long loses its end, and the blanks that are then at its end.
void cut(Field& field, std::uint32_t longestText) {
    // Keeps at most one byte less than the limit, and no broken character at the end.
    const std::string_view kept = platform::cutAtCharacter(field.view(), longestText - 1);
    field = plain(kept.data(), kept.data() + kept.size());
}

}  // namespace

// For the first two character types the separator doesn't matter: even a blank then separates
// singly, not in runs.
const LineStyle& lineStyle(CharacterType characters, char separator) {
    if (characters == CharacterType::Default || characters == CharacterType::Multibyte) return Multibyte;
    return separator == ' ' ? BlanksSeparate : OneSeparator;
}

// Without a separator it becomes the line end, which no single line contains, so the whole line is
// one field.
LineParser::LineParser(CharacterType characters, char separator)
    : style_(lineStyle(characters, separator)), separator_(separator ? separator : '\n') {
    for (const char blank : style_.blanks) blank_[static_cast<unsigned char>(blank)] = true;
    // A tab that separates must not be skipped as a blank, or two in a row would lose the empty
    // field between them.
    if (!style_.runsSeparate) blank_[static_cast<unsigned char>(separator_)] = false;
    careful_ = blank_;
    for (const char special : {' ', '\t', '"', '\''}) careful_[static_cast<unsigned char>(special)] = true;
    // Comes last: the tab may just have been added, and as separator it would send nearly every
    // line the slow way.
    careful_[static_cast<unsigned char>(separator_)] = false;
}

// A field without quotes, or one whose quotes are text: from `at` to the next separator behind `from`.
const char* LineParser::plainField(const char* at, const char* from, const char* end, Field& field) const {
    const char* const stop = style_.runsSeparate ? std::find_if(from, end, [this](char byte) { return isBlank(byte); })
                                                 : std::find(from, end, separator_);
    field = plain(at, stop);
    return stop;
}

const char* LineParser::quotedField(const char* at, const char* end, Field& field, RowBlock& block) const {
    const char quote = *at;
    const char* close = at + 1;
    std::size_t doubled = 0;
    // Two quotes in a row stand for one in the text and are jumped over; the first single one
    // closes.
    for (; (close = std::find(close, end, quote)) != end; close += 2, ++doubled)
        if (close + 1 == end || close[1] != quote) break;
    if (close >= end) {  // never closed
        const char* const next = plainField(at, at, end, field);
        // An apostrophe often just begins a word, so only a double quote can make a row go on.
        field.openQuote = quote == '"';
        block.openQuotes += field.openQuote;
        return next;
    }

    const char* const next = std::find_if_not(close + 1, end, [this](char byte) { return isBlank(byte); });
    const bool runEnds = style_.runsSeparate && next > close + 1;
    // Other text behind the closing quote means that the quotes belong to the field. "red, dark"
    // wine,5 is searched from the closing quote, so the comma between the quotes doesn't end it.
    if (next != end && *next != separator_ && !runEnds) {
        // Where a field would begin it is the apostrophe of another one: 's-Gravenhage,5,'t Zand
        const char* before = close;
        while (before > at + 1 && isBlank(before[-1])) --before;
        return plainField(at, before[-1] == separator_ ? at : close, end, field);
    }

    std::string_view text(at + 1, static_cast<std::size_t>(close - at - 1));
    if (doubled) {
        // The line itself stays unchanged, so the shortened text is built in the block's memory.
        // It can't be longer than the original.
        char* const single = block.keep(text.size());
        char* out = single;
        for (const char* from = text.data(); from < close; ++from) {
            *out++ = *from;
            if (*from == quote) ++from;
        }
        text = {single, static_cast<std::size_t>(out - single)};
    }
    // Blanks within the quotes stay, unlike those at the end of a plain field.
    field = Field::of(text);
    return runEnds ? close + 1 : next;
}

bool LineParser::parse(std::string_view line, const RowLimits& limits, RowBlock& block) const {
    const char* at = line.data();
    const char* const end = at + line.size();
    std::size_t count = 0, bytes = 0;
    // The step forward passes the separator at which a field stopped. After a field that reached
    // the end it leads one past it, and this tells "1,2" from "1,2," below.
    for (;; ++at) {
        while (at < end && isBlank(*at)) ++at;
        if (at >= end) break;
        Field& field = block.room(count + 1, count)[count];
        if (*at == separator_) {
            field = Field::of({at, 0});
        } else {
            const bool quoted = *at == '"' || *at == '\'';
            at = quoted ? quotedField(at, end, field, block) : plainField(at, at, end, field);
            if (field.length >= limits.text) cut(field, limits.text);
        }
        bytes += field.length + 1;
        ++count;
    }
    const bool endsInSeparator = at == end && count > 0;  // else the last field has taken all
    if (endsInSeparator && limits.lastEmpty) {
        block.room(count + 1, count)[count] = Field::of({end, 0});
        ++count;
    }
    if (count) block.endRow(count);
    return bytes <= LongestRow;
}

// The limit is too high to cut a field of any row that is allowed, and an empty last field counts:
// "1,2," has three.
constexpr RowLimits WholeLine{.text = LongestRow + 1, .lastEmpty = true};

std::size_t LineParser::countFields(std::string_view line) const {
    RowBlock row;
    parse(line, WholeLine, row);
    return row.rows() ? row.fields(0) : 0;
}

LineParser::RowEnd LineParser::rowEnd(const char* line, const char* lineEnd, const char* end) const {
    // Where blanks separate, or the line is one field, a row never goes on behind its line.
    if (style_.runsSeparate || separator_ == '\n') return {lineEnd, 0};
    RowBlock row;
    // Each round adds the lines up to the next closing quote and parses again, since another quote
    // may open behind it.
    for (const char* stop = lineEnd;;) {
        row.clear();
        parse({line, static_cast<std::size_t>(stop - line)}, WholeLine, row);
        if (row.openQuotes == 0) return {stop, row.rows() ? row.fields(0) : 0};
        // A field with an open quote still begins with that quote, so the search starts one behind
        // it and goes on past the line.
        const char* close = std::ranges::find_if(row.lastRow(), &Field::openQuote)->text + 1;
        while ((close = std::find(close, end, '"')) != end && close + 1 != end && close[1] == '"') close += 2;
        // No closing quote so far: null asks for more text, unless the row would already be too
        // long, and then the quote is text.
        if (close == end) return {static_cast<std::size_t>(end - line) > LongestRow ? lineEnd : nullptr, 0};
        const char* const behind = std::find_if_not(close + 1, end, [this](char byte) { return isBlank(byte); });
        // A quote that closes must be followed by a separator or a line end; a CR before the line
        // end is skipped as a blank.
        if (behind == end || (*behind != separator_ && *behind != '\n')) return {lineEnd, 0};
        stop = std::find(behind, end, '\n');
        if (stop[-1] == '\r') --stop;
    }
}

}  // namespace engine
