/*
 * Turns fonts, patterns, alignments, number formats and exceptions into comma separated texts and
 * back. The textOf functions write with joined and quoted; the parse functions take the fields in
 * the same order through Fields, which moves along the text and stores a number only if it lies
 * within its range. After the first bad number no further ones are taken, so the values they were
 * meant for keep what they held. Writer and reader of a type must therefore change together,
 * position by position.
 */
#include "client/formats/looktexts.h"

#include <array>
#include <charconv>
#include <initializer_list>
#include <optional>

#include "client/support/texts/texts.h"
#include "platform/text/text.h"

namespace formats {

namespace {

using support::TextId;

constexpr std::size_t LongestFace = 30;

std::string joined(std::initializer_list<int> numbers) {
    std::string text;
    for (const int number : numbers) text += (text.empty() ? "" : ", ") + std::to_string(number);
    return text;
}

// Texts without commas or quotes stay bare. One like a "b" becomes "a ""b""", which Fields::quoted
// undoes.
std::string quoted(const std::string& text) {
    if (text.find_first_of(",\"") == std::string::npos) return text;
    std::string result = "\"";
    for (const char letter : text) result += letter == '"' ? "\"\"" : std::string(1, letter);
    return result + '"';
}

// Takes one field after the other.
class Fields {
  public:
    explicit Fields(std::string_view text) : rest_(text) {}

    std::string text() {
        const std::size_t begin = rest_.find_first_not_of(' ');
        rest_.remove_prefix(std::min(begin, rest_.size()));
        return rest_.starts_with('"') ? quoted() : std::string(platform::trim(next()));
    }
    // Nothing where no number stands, or one that can't be.
    std::optional<int> number(int least, int most) {
        if (isOver_) return {};
        const std::string_view field = platform::trim(next());
        int number = 0;
        const auto [end, error] = std::from_chars(field.data(), field.data() + field.size(), number);
        isOver_ = error != std::errc() || number < least || number > most;
        return isOver_ ? std::nullopt : std::optional(number);
    }
    template <class Value>
    void into(Value& value, int least, int most) {
        if (const auto found = number(least, most)) value = static_cast<Value>(*found);
    }
    // Stored when all three are there.
    void into(Color& color) {
        // The three are read from left to right, as they stand in the text. Once one fails, the
        // later ones fail too, so blue alone tells that red and green are there.
        const auto red = number(0, 255), green = number(0, 255), blue = number(0, 255);
        if (blue) color = rgb(static_cast<unsigned>(*red), static_cast<unsigned>(*green), static_cast<unsigned>(*blue));
    }

  private:
    // Cuts out the text up to the next comma and drops the comma as well. Without a comma the
    // whole rest is the field, and an empty rest gives an empty field, which number() refuses.
    std::string_view next() {
        const std::size_t end = std::min(rest_.find(','), rest_.size());
        const std::string_view field = rest_.substr(0, end);
        rest_.remove_prefix(std::min(end + 1, rest_.size()));
        return field;
    }
    std::string quoted() {
        std::string text;
        std::size_t at = 1;
        for (; at < rest_.size(); ++at) {
            // Of two quotes in a row the first is skipped and the second kept; a quote before
            // anything else, or at the end, closes the text. With "a""b", x the result is a"b and
            // the loop stops at the comma.
            if (rest_[at] == '"' && (at + 1 == rest_.size() || rest_[++at] != '"')) break;
            text += rest_[at];
        }
        rest_.remove_prefix(std::min(at, rest_.size()));
        next();  // up to the comma
        return text;
    }

    std::string_view rest_;
    bool isOver_ = false;
};

}  // namespace

// ---- Fonts, patterns, alignments, number formats

std::string textOf(const Font& font) {
    const Color color = font.color;
    return font.face + ", " +
           joined({font.weight, font.italic, font.points(), font.lines == TextLines::Under, font.strikeOut,
                   font.characterSet, 0, 0, 0, 0, static_cast<int>(font.lines), redOf(color), greenOf(color),
                   blueOf(color)});
}

void parse(std::string_view text, Font& font) {
    const std::size_t face = text.find(',');
    // Without a comma, face is npos and so above the limit too: such a text leaves the font
    // untouched.
    if (face > LongestFace) return;
    Fields fields(text);
    // This sets everything but the face back to its default, so fields that are missing further on
    // leave defaults and not the values of the old font.
    font = {.face = fields.text()};
    int points = font.points(), ignored = 0;
    fields.into(font.weight, 0, 1000);
    fields.into(font.italic, 0, 255);
    fields.into(points, 1, 1000);
    font.setPoints(points);
    // Underlining is written twice; this flag is passed over, as the field for lines says it in
    // full.
    fields.into(ignored, 0, 255);
    fields.into(font.strikeOut, 0, 255);
    fields.into(font.characterSet, 0, 255);
    for (int i = 0; i < 4; ++i) fields.into(ignored, 0, 255);
    fields.into(font.lines, 0, static_cast<int>(TextLines::OverAndDoubleUnder));
    fields.into(font.color);
}

std::string textOf(const Pattern& pattern) {
    return joined({pattern.style, redOf(pattern.foreground), greenOf(pattern.foreground), blueOf(pattern.foreground),
                   redOf(pattern.background), greenOf(pattern.background), blueOf(pattern.background)});
}

void parse(std::string_view text, Pattern& pattern) {
    Fields fields(text);
    fields.into(pattern.style, Pattern::None, Pattern::Last);
    fields.into(pattern.foreground);
    fields.into(pattern.background);
}

std::string textOf(const Alignment& alignment) {
    return joined(
        {static_cast<int>(alignment.rows), static_cast<int>(alignment.columns), static_cast<int>(alignment.numbers)});
}

void parse(std::string_view text, Alignment& alignment) {
    Fields fields(text);
    for (Align* const align : {&alignment.rows, &alignment.columns, &alignment.numbers})
        fields.into(*align, 0, static_cast<int>(Align::Default));
}

std::string textOf(const NumberFormat& number) {
    return std::to_string(static_cast<int>(number.mask)) + "," + std::to_string(number.decimals);
}

void parse(std::string_view text, NumberFormat& number) {
    Fields fields(text);
    number.decimals = 0;
    fields.into(number.mask, 0, MaskCount - 1);
    // The count of decimals stands apart, so the mask is brought to its form without them: "4,2"
    // reads mask 4, "0.00", which becomes 2, "0", with two decimals.
    number.mask = withoutDecimals(number.mask);
    fields.into(number.decimals, 0, NumberFormat::MostDecimals);
}

// ---- Exceptions

std::string textOf(const ExceptionRule& rule) {
    return quoted(rule.name) + ", " + joined({rule.driver != 0, static_cast<int>(rule.where), 0, 0}) + ", " +
           quoted(rule.macro) + ", " + quoted(rule.macroStyle);
}

void parse(std::string_view text, ExceptionRule& rule) {
    Fields fields(text);
    rule.name = fields.text();
    int ignored = 0;
    // The text tells only whether there is a driver, not which, so the field is passed over and
    // rule.driver stays as it is.
    fields.into(ignored, 0, 1);
    fields.into(rule.where, 0, static_cast<int>(ExceptionRule::Where::All));
    fields.into(ignored, -1, 0x7FFFFFFF);
    fields.into(ignored, -1, 2);
    rule.macro = fields.text();
    rule.macroStyle = fields.text();
}

namespace {

// With nine decimals, or with all digits where these say something else.
std::string boundText(double bound) {
    if (bound >= ExceptionRange::Open) return std::string(support::text(TextId::NoUpperBound));
    if (bound <= -ExceptionRange::Open) return std::string(support::text(TextId::NoLowerBound));
    // The largest double has 309 digits before the point; with sign, point and nine decimals that
    // makes 320 characters, so the fixed form fits.
    std::array<char, 400> text;
    constexpr int decimals = 9;
    auto end = std::to_chars(text.data(), text.data() + text.size(), bound, std::chars_format::fixed, decimals).ptr;
    double back = 0;
    std::from_chars(text.data(), end, back);
    // 0.1 is written as 0.100000000 and reads back equal. 1e-10 would be 0.000000000, which reads
    // back as 0, so the shortest text that gives the same value replaces it.
    if (back != bound) end = std::to_chars(text.data(), text.data() + text.size(), bound).ptr;
    return {text.data(), end};
}

double boundOf(const std::string& text, double open, TextId word) {
    double bound = 0;
    if (text == support::text(word)) return open;
    // A failed read leaves bound alone, so a text that is neither the word nor a number gives 0.
    std::from_chars(text.data(), text.data() + text.size(), bound);
    return bound;
}

}  // namespace

std::string textOf(const ExceptionRange& range) {
    const std::string style(range.isHiding ? support::text(TextId::HiddenStyle) : range.style);
    return quoted(style) + ", " + boundText(range.high) + ", " + boundText(range.low);
}

void parse(std::string_view text, ExceptionRange& range) {
    Fields fields(text);
    range.style = fields.text();
    range.high = boundOf(fields.text(), ExceptionRange::Open, TextId::NoUpperBound);
    range.low = boundOf(fields.text(), -ExceptionRange::Open, TextId::NoLowerBound);
}

}  // namespace formats
