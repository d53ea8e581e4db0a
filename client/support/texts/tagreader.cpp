/*
 * Takes simple HTML apart into texts, start tags and end tags. next() empties the last token and
 * lets readText() go first; where a tag stands at the front, readTag() reads its name and has
 * readAttribute() collect the attributes up to the ">". These methods share `rest_`, the part not
 * yet read, and take from its front. References such as "&amp;" are decoded in texts and in quoted
 * values. Two functions at the end turn colours and sizes of HTML into numbers.
 */
#include "client/support/texts/tagreader.h"

#include <algorithm>
#include <charconv>

#include "client/support/texts/matching.h"
#include "platform/text/text.h"

namespace support {

namespace {

using platform::equalIgnoringCase;

constexpr std::string_view Blanks = " \t\r\n";

bool isOfWord(char character) {
    const auto byte = static_cast<unsigned char>(character);
    return byte >= 0x80 || (byte >= '0' && byte <= '9') || (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z');
}

void skip(std::string_view& text, std::string_view characters) {
    text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
}

// Of "#9" or "#x9"; 0 for what is no character.
std::uint32_t characterOf(std::string_view reference) {
    if (!reference.starts_with('#')) return 0;
    reference.remove_prefix(1);
    const bool isHexadecimal = reference.starts_with('x') || reference.starts_with('X');
    if (isHexadecimal) reference.remove_prefix(1);
    std::uint32_t code = 0;
    const auto [end, error] =
        std::from_chars(reference.data(), reference.data() + reference.size(), code, isHexadecimal ? 16 : 10);
    // from_chars stops at the first sign that is no digit, so "#12z" would pass as 12 without the
    // look at `end`.
    const bool isWhole = error == std::errc() && end == reference.data() + reference.size();
    const bool isSurrogate = code >= 0xD800 && code < 0xE000;
    return isWhole && !isSurrogate && code < 0x110000 ? code : 0;
}

}  // namespace

std::string decodeReferences(std::string_view text) {
    constexpr std::pair<std::string_view, std::string_view> named[] = {
        {"lt", "<"}, {"gt", ">"}, {"amp", "&"}, {"quot", "\""}, {"apos", "'"}, {"nbsp", "\u00A0"}};
    // Just enough for "#1114111" and "#x10FFFF", the highest character. The limit keeps a lone "&"
    // from reaching for a semicolon far behind it.
    constexpr std::size_t Longest = 8;  // of a reference, without its signs
    std::string decoded;
    while (!text.empty()) {
        const std::size_t begin = std::min(text.find('&'), text.size());
        decoded += text.substr(0, begin);
        text.remove_prefix(begin);
        if (text.empty()) break;
        const std::size_t end = text.substr(0, Longest + 2).find(';');
        const std::string_view reference = end == text.npos ? std::string_view() : text.substr(1, end - 1);
        const auto name = std::ranges::find(named, reference, &std::pair<std::string_view, std::string_view>::first);
        const std::uint32_t code = characterOf(reference);
        if (name != std::end(named)) {
            decoded += name->second;
        } else if (code != 0) {
            appendCharacter(decoded, code);
        } else {
            // What is no reference keeps its "&", and the search goes on right behind that. Since
            // decoded text isn't looked at again, "&amp;lt;" ends as "&lt;".
            decoded += '&';
            text.remove_prefix(1);
            continue;
        }
        text.remove_prefix(end + 1);
    }
    return decoded;
}

bool TagReader::is(std::string_view name) const {
    return equalIgnoringCase(name_, name);
}

// The first of several with one name counts. The view points into attributes_, so it holds until
// next() clears them.
std::optional<std::string_view> TagReader::attribute(std::string_view name) const {
    for (const auto& [own, value] : attributes_)
        if (equalIgnoringCase(own, name)) return value;
    return std::nullopt;
}

void TagReader::skipToBody() {
    constexpr std::string_view Body = "<body";
    for (std::size_t at = rest_.find('<'); at != rest_.npos; at = rest_.find('<', at + 1)) {
        if (!equalIgnoringCase(rest_.substr(at, Body.size()), Body)) continue;
        // A body tag that lacks its ">" uses up the rest.
        rest_.remove_prefix(std::min(rest_.find('>', at), rest_.size() - 1) + 1);
        return;
    }
}

bool TagReader::next() {
    text_.clear();
    name_.clear();
    attributes_.clear();
    if (rest_.empty()) {
        kind_ = Kind::None;
        return false;
    }
    // readText() gives false just where a tag begins at the front, which readTag() relies on when
    // it drops the first character.
    if (readText()) {
        kind_ = Kind::Text;
    } else {
        readTag();
    }
    return true;
}

// Up to the next tag. A "<" that another one follows before any ">", or no ">" at all, has opened none.
bool TagReader::readText() {
    std::size_t end = rest_.find('<');
    while (end != rest_.npos) {
        // In "a < b <B>" the sign behind the first "<" is another "<", so the search moves there;
        // that one meets a ">", and the text is "a < b ".
        const std::size_t sign = rest_.find_first_of("<>", end + 1);
        if (sign != rest_.npos && rest_[sign] == '>') break;
        end = sign;
    }
    text_ = decodeReferences(rest_.substr(0, end));
    const bool isThere = end != 0;
    rest_.remove_prefix(std::min(end, rest_.size()));
    return isThere;
}

std::string TagReader::readWord() {
    const std::size_t end = std::ranges::find_if_not(rest_, isOfWord) - rest_.begin();
    std::string word(rest_.substr(0, end));
    rest_.remove_prefix(end);
    return word;
}

void TagReader::readTag() {
    rest_.remove_prefix(1);
    kind_ = rest_.starts_with('/') ? Kind::End : Kind::Start;
    while (!rest_.empty() && rest_.front() != '>' && !isOfWord(rest_.front())) rest_.remove_prefix(1);
    name_ = readWord();
    while (!rest_.empty() && rest_.front() != '>') readAttribute();
    // A quoted value may have taken the last ">", as in <a b=">", and then nothing is left to
    // drop.
    if (!rest_.empty()) rest_.remove_prefix(1);
}

// Takes one character at least, whatever that is.
void TagReader::readAttribute() {
    // The search starts at 1, so a blank or "/" in front can't stop it at once, and the loop in
    // readTag() gets on.
    const std::size_t end = std::min(rest_.find_first_of("=> \t\r\n/", 1), rest_.size());
    const std::string_view name = platform::trim(rest_.substr(0, end));
    rest_.remove_prefix(end);
    // A copy, as the blanks are used up just when a "=" follows them. Otherwise the name stands
    // alone and gets an empty value.
    std::string_view behind = rest_;
    skip(behind, Blanks);
    if (name.empty() || name == "/" || !behind.starts_with('=')) {
        if (!name.empty() && name != "/") attributes_.emplace_back(name, "");
        return;
    }
    rest_ = behind.substr(1);
    skip(rest_, Blanks);
    const char quote = rest_.empty() ? '\0' : rest_.front();
    // A quote that isn't closed gives npos, and the value is then read as one without quotes.
    const std::size_t close = quote == '"' || quote == '\'' ? rest_.find(quote, 1) : rest_.npos;
    std::string value;
    if (close != rest_.npos) {
        value = decodeReferences(rest_.substr(1, close - 1));
        rest_.remove_prefix(close + 1);
    } else {
        // Without quotes only the first run of letters and digits counts, and the sign of a colour.
        const bool isColor = quote == '#';
        while (!rest_.empty() && rest_.front() != '>' && !isOfWord(rest_.front())) rest_.remove_prefix(1);
        value = (isColor ? "#" : "") + readWord();
        // Drops what is left of the value: of "50%" the word is "50", and the "%" goes here.
        rest_.remove_prefix(std::min(rest_.find_first_of("> \t\r\n"), rest_.size()));
    }
    attributes_.emplace_back(name, std::move(value));
}

std::uint32_t htmlColor(std::string_view value) {
    struct Named {
        std::string_view name;
        std::uint32_t red, green, blue;
    };
    constexpr Named all[] = {
        {"aqua", 0, 255, 255},     {"black", 0, 0, 0},     {"blue", 0, 0, 255},      {"fuchsia", 255, 0, 255},
        {"gray", 128, 128, 128},   {"green", 0, 128, 0},   {"lime", 0, 255, 0},      {"maroon", 128, 0, 0},
        {"navy", 0, 0, 128},       {"olive", 128, 128, 0}, {"purple", 128, 0, 128},  {"red", 255, 0, 0},
        {"silver", 192, 192, 192}, {"teal", 0, 128, 128},  {"white", 255, 255, 255}, {"yellow", 255, 255, 0},
    };
    const auto joined = [](std::uint32_t red, std::uint32_t green, std::uint32_t blue) {
        return red | green << 8 | blue << 16;
    };
    if (!value.starts_with('#')) {
        for (const Named& each : all)
            if (equalIgnoringCase(each.name, value)) return joined(each.red, each.green, each.blue);
        return 0;
    }
    // Without red it is black; what is missing behind it counts as full.
    const auto part = [&](std::size_t index, std::uint32_t missing) {
        // For green in "#ff8000" the index 1 gives position 3 and so "80", which is 128. The
        // minimum keeps substr within a short value.
        const std::string_view digits = value.substr(std::min(1 + 2 * index, value.size()), 2);
        std::uint32_t number = 0;
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number, 16);
        return error == std::errc() ? number : missing;
    };
    // Two hexadecimal digits reach 255 at most, so 256 can tell a missing red from a red of 0.
    constexpr std::uint32_t None = 256, Full = 255;
    const std::uint32_t red = part(0, None);
    return red == None ? 0 : joined(red, part(1, Full), part(2, Full));
}

int pointsOfHtmlSize(std::string_view value) {
    constexpr int points[] = {10, 8, 10, 12, 14, 16, 22, 36}, Usual = 10;
    int size = 0;
    // On failure the size stays 0, which gives 10 points as well; "7" gives 36 and "8" the usual
    // 10.
    std::from_chars(value.data(), value.data() + value.size(), size);
    return size >= 0 && size < static_cast<int>(std::size(points)) ? points[size] : Usual;
}

}  // namespace support
