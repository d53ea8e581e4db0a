/*
 * Stores formats as attributes and Color children of an element, and reads them back over an
 * existing object. Writing compares with a default-constructed object and mostly leaves out what
 * is equal, so a faithful copy comes back only if reading starts from such an object too. Fonts
 * and patterns share the colour helpers, and numbers pass through readInto with their permitted
 * range.
 */
#include "client/formats/atomxml.h"

#include "client/support/xml.h"
#include "platform/text/text.h"

namespace formats {

namespace {

using support::readNumber;

// 31 is also what the 32-byte face field of an archive holds beside its ending zero.
constexpr int LongestFace = 31, LargestSize = 10000;

template <class Value>
void writeNumber(pugi::xml_node element, const char* attribute, Value value, Value usual) {
    // The cast lets enumerators and 8-bit fields be written as plain numbers.
    if (value != usual) element.append_attribute(attribute) = static_cast<int>(value);
}

template <class Value>
void readInto(pugi::xml_node element, const char* attribute, Value& value, int least, int most) {
    // The present value serves as the fallback, and the range is applied to wide integers before
    // the cast narrows the result to an enumerator or a byte.
    value = static_cast<Value>(readNumber(element, attribute, static_cast<std::int64_t>(value), least, most));
}

// Red is in the lowest 8 bits: 0x00FF80 is R 128, G 255, B 0.
constexpr std::pair<const char*, int> shades[] = {{"R", 0}, {"G", 8}, {"B", 16}};

void writeColor(pugi::xml_node parent, Color color, Color usual, const char* identifier = nullptr) {
    if (color == usual) return;
    pugi::xml_node element = parent.append_child("Color");
    if (identifier != nullptr) element.append_attribute("Identifier") = identifier;
    // A share of 0 gets no attribute, which readColor takes for 0 again. Black where another
    // colour is usual thus becomes a Color element without shares, not a missing element.
    for (const auto& [attribute, shift] : shades) writeNumber<Color>(element, attribute, color >> shift & 0xFF, 0);
}

Color readColor(pugi::xml_node element) {
    Color color = Black;
    for (const auto& [attribute, shift] : shades)
        color |= static_cast<Color>(readNumber(element, attribute, 0, 0, 0xFF)) << shift;
    return color;
}

}  // namespace

// ---- Fonts

void write(pugi::xml_node element, const Font& font) {
    const Font usual;
    if (font.face != usual.face) {
        element.append_attribute("FontName") = font.face.c_str();
        // Read takes the face from FontName alone, so both have to be written with the same text.
        element.append_attribute("NonScriptedName") = font.face.c_str();
    }
    writeNumber(element, "Height", font.height, usual.height);
    writeNumber(element, "Width", font.width, usual.width);
    writeNumber(element, "Weight", font.weight, usual.weight);
    // Written only when set. An element without it can't clear the flag of a font that is italic
    // already; the same holds for StrikeOut.
    if (font.italic) element.append_attribute("Italic") = "true";
    if (font.strikeOut) element.append_attribute("StrikeOut") = "true";
    writeNumber(element, "CharSet", font.characterSet, usual.characterSet);
    writeNumber(element, "LineOptions", font.lines, usual.lines);
    writeColor(element, font.color, usual.color);
}

void read(pugi::xml_node element, Font& font) {
    if (const pugi::xml_attribute face = element.attribute("FontName"))
        font.face = platform::cutAtCharacter(face.value(), LongestFace);
    readInto(element, "Height", font.height, -LargestSize, LargestSize);
    readInto(element, "Width", font.width, 0, LargestSize);
    readInto(element, "Weight", font.weight, 0, 1000);
    font.italic = element.attribute("Italic").as_bool(font.italic);
    font.strikeOut = element.attribute("StrikeOut").as_bool(font.strikeOut);
    readInto(element, "CharSet", font.characterSet, 0, 0xFF);
    readInto(element, "LineOptions", font.lines, 0, static_cast<int>(TextLines::OverAndDoubleUnder));
    // A Color child replaces the whole colour: shares it lacks become 0 instead of keeping those
    // of the font.
    if (const pugi::xml_node color = element.child("Color")) font.color = readColor(color);
}

// ---- Patterns

void write(pugi::xml_node element, const Pattern& pattern) {
    const Pattern usual;
    writeNumber(element, "Style", pattern.style, usual.style);
    writeColor(element, pattern.background, usual.background, "background");
    writeColor(element, pattern.foreground, usual.foreground, "foreground");
}

void read(pugi::xml_node element, Pattern& pattern) {
    readInto(element, "Style", pattern.style, Pattern::None, Pattern::Last);
    for (const pugi::xml_node& color : element.children("Color")) {
        // Compared by content, as value() gives a character pointer. A Color with another
        // Identifier or none counts as the foreground, and of several for one role the last wins.
        const bool isBackground = color.attribute("Identifier").value() == std::string_view("background");
        (isBackground ? pattern.background : pattern.foreground) = readColor(color);
    }
}

// ---- Alignments

void write(pugi::xml_node element, const Alignment& alignment) {
    const Alignment usual;
    writeNumber(element, "Value", alignment.numbers, usual.numbers);
    writeNumber(element, "Row", alignment.rows, usual.rows);
    writeNumber(element, "Column", alignment.columns, usual.columns);
}

void read(pugi::xml_node element, Alignment& alignment) {
    const int last = static_cast<int>(Align::Default);
    readInto(element, "Value", alignment.numbers, 0, last);
    readInto(element, "Row", alignment.rows, 0, last);
    readInto(element, "Column", alignment.columns, 0, last);
}

// ---- Number formats

void write(pugi::xml_node element, const NumberFormat& number) {
    // Mask and decimals are written even when they are as usual, unlike the fields of the other
    // formats.
    element.append_attribute("Identifier") = std::string(textOf(number.mask)).c_str();
    element.append_attribute("Decimals") = number.decimals;
    if (number.blank != 0) element.append_attribute("BlankWhen") = number.blank;
}

void read(pugi::xml_node element, NumberFormat& number) {
    // An unknown identifier gives Automatic, while a missing one leaves the mask alone.
    if (const pugi::xml_attribute mask = element.attribute("Identifier"))
        number.mask = withoutDecimals(findMask(mask.value()).value_or(NumberMask::Automatic));
    readInto(element, "Decimals", number.decimals, 0, NumberFormat::MostDecimals);
    // The upper limit is all three flags at once.
    readInto(element, "BlankWhen", number.blank, 0,
             NumberFormat::WhenZero | NumberFormat::WhenDividedByZero | NumberFormat::WhenMissing);
}

}  // namespace formats
