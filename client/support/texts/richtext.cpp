/*
 * Splits rich text into tokens: next() hands out a run of text, a control word, or the begin or
 * end of a group. `rest_` is the part not yet read, and the reading methods take what they have
 * used off its front. skipDestination() passes over a part without telling the caller.
 * readColours() and readFonts() run next() themselves until their table ends, so they are called
 * right behind the word that opens the table.
 */
#include "client/support/texts/richtext.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <utility>

#include "client/support/texts/matching.h"
#include "platform/text/text.h"

namespace support {

namespace {

constexpr unsigned WesternEurope = 1252;

bool isLetter(char character) {
    return std::isalpha(static_cast<unsigned char>(character)) != 0;
}
bool isDigit(char character) {
    return std::isdigit(static_cast<unsigned char>(character)) != 0;
}

// A minus counts only with a digit behind it: "-12 x" gives 3, but "-x" gives 0, and the minus
// stays in the text.
std::size_t lengthOfNumber(std::string_view text) {
    std::size_t end = text.starts_with('-') ? 1 : 0;
    const std::size_t first = end;
    while (end < text.size() && isDigit(text[end])) ++end;
    return end == first ? 0 : end;
}

}  // namespace

// Characters that a backslash only protects, and bytes as two hexadecimal digits.
bool RichTextScanner::atEscape() const {
    // A backslash at the very end is no escape. It goes to readWord(), which makes a word with
    // empty text of it.
    return rest_.size() > 1 && rest_[0] == '\\' && std::string_view("\\{}'").find(rest_[1]) != std::string_view::npos;
}

bool RichTextScanner::next() {
    text_.clear();
    number_.reset();
    while (!rest_.empty()) {
        if (rest_[0] == '\r' || rest_[0] == '\n') {
            rest_.remove_prefix(1);
        } else if (rest_[0] == '{' || rest_[0] == '}') {
            kind_ = rest_[0] == '{' ? Kind::GroupBegins : Kind::GroupEnds;
            depth_ += kind_ == Kind::GroupBegins ? 1 : -1;
            rest_.remove_prefix(1);
            return true;
        } else if (rest_.starts_with("\\*")) {
            skipDestination();
        } else {
            return rest_[0] == '\\' && !atEscape() ? readWord() : readText();
        }
    }
    kind_ = Kind::None;
    return false;
}

// A part for other readers, up to the end of the group that it stands in.
void RichTextScanner::skipDestination() {
    // Starts at 1 for the group that is open already. In "{\*\x {a}}b" the inner braces take it to
    // 2 and back, the last one to 0, and the next token is "b".
    for (int depth = 1; depth > 0 && !rest_.empty();) {
        // A backslash takes its neighbour along, so that "\}" doesn't count as a brace.
        const std::size_t length = std::min<std::size_t>(rest_[0] == '\\' ? 2 : 1, rest_.size());
        depth += rest_[0] == '{' ? 1 : rest_[0] == '}' ? -1 : 0;
        // The closing brace is used up here and gives no GroupEnds, so depth_ has to drop now.
        if (depth == 0) --depth_;
        rest_.remove_prefix(length);
    }
}

bool RichTextScanner::readWord() {
    kind_ = Kind::Word;
    std::size_t end = 1;
    while (end < rest_.size() && isLetter(rest_[end])) ++end;
    if (end == 1) end = std::min<std::size_t>(2, rest_.size());  // a sign
    text_ = rest_.substr(1, end - 1);
    rest_.remove_prefix(end);
    if (const std::size_t length = lengthOfNumber(rest_); length > 0) {
        int number = 0;
        // A number too large for int leaves 0 here, and its digits are dropped all the same.
        std::from_chars(rest_.data(), rest_.data() + length, number);
        number_ = number;
        rest_.remove_prefix(length);
    }
    // One blank belongs to the word as its end; a second one is text.
    if (rest_.starts_with(' ')) rest_.remove_prefix(1);
    if (text_ == "rtlch" || text_ == "rtlpar") isRightToLeft_ = true;
    if (text_ == "ltrch") isRightToLeft_ = false;
    return true;
}

bool RichTextScanner::readText() {
    kind_ = Kind::Text;
    std::string bytes;  // of a row of escapes, in the code page
    const auto addBytes = [&] {
        if (bytes.empty()) return;
        const auto page = platform::CodePage::open(WesternEurope);
        text_ += page ? page->toUtf8(bytes) : bytes;
        bytes.clear();
    };
    while (!rest_.empty()) {
        const char first = rest_[0];
        if (first == '{' || first == '}' || (first == '\\' && !atEscape())) break;
        if (isInFonts_ && first == ';') {  // ends a font
            rest_.remove_prefix(1);
            break;
        }
        const bool isProtected = first == '\\';
        if (!isProtected || rest_[1] != '\'') {
            if (isProtected || (first != '\r' && first != '\n')) {
                // Bytes gathered so far go first, or they would land behind this character.
                addBytes();
                text_ += rest_[isProtected ? 1 : 0];
            }
            rest_.remove_prefix(isProtected ? 2 : 1);
        } else {
            unsigned char byte = 0;
            const std::string_view digits = rest_.substr(2, 2);
            // "\'e9" gives the byte 233. Without a hexadecimal digit `end` stays at the start, so
            // just the two signs go and the text behind them is kept.
            const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16);
            if (error == std::errc()) bytes += static_cast<char>(byte);
            rest_.remove_prefix(2 + (end - digits.data()));
        }
    }
    addBytes();
    return true;
}

// ---- Tables

std::vector<std::optional<std::uint32_t>> RichTextScanner::readColours() {
    std::vector<std::optional<std::uint32_t>> colours;
    std::optional<std::uint32_t> colour;
    while (next() && kind_ != Kind::GroupEnds) {
        if (kind_ == Kind::Word) {
            const int shift = text_ == "red" ? 0 : text_ == "green" ? 8 : text_ == "blue" ? 16 : -1;
            // Clamped, or \red300 would run over into the bits of green.
            const auto part = static_cast<std::uint32_t>(std::clamp(number_.value_or(0), 0, 255));
            if (shift >= 0) colour = colour.value_or(0) | part << shift;
        }
        if (kind_ != Kind::Text) continue;
        // A semicolon ends an entry: ";\red255\green128\blue0;" gives an empty one and then 255 +
        // 256 * 128 = 33023.
        for (const char character : text_)
            if (character == ';') colours.push_back(std::exchange(colour, std::nullopt));
    }
    return colours;
}

std::vector<RichTextFont> RichTextScanner::readFonts() {
    constexpr std::pair<const char*, int> families[] = {
        {"fswiss", 32}, {"froman", 16}, {"fscript", 64}, {"fmodern", 48}, {"fdecor", 80}};
    std::vector<RichTextFont> fonts;
    // Fonts may stand in groups of their own, so the depth tells the end of the table, not the
    // first GroupEnds.
    const int outside = depth_ - 1;
    isInFonts_ = true;
    std::size_t toSkip = 0;  // of the letters that stand for one told by its number
    while (depth_ > outside && next()) {
        if (kind_ == Kind::Word && text_ == "f") fonts.emplace_back().number = number_.value_or(0);
        if (fonts.empty()) continue;
        if (kind_ == Kind::Text) fonts.back().name += text_.substr(std::min(std::exchange(toSkip, 0), text_.size()));
        if (kind_ != Kind::Word) continue;
        if (text_ == "u" && number_) {
            // Numbers above 32767 come as negative ones; the cast turns -3913 into 61623.
            appendCharacter(fonts.back().name, static_cast<std::uint16_t>(*number_));
            toSkip = 1;
        }
        if (text_ == "fcharset") fonts.back().characterSet = number_.value_or(0);
        for (const auto& [word, family] : families)
            if (platform::equalIgnoringCase(text_, word)) fonts.back().family |= family;
    }
    isInFonts_ = false;
    return fonts;
}

}  // namespace support
