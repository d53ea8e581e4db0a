/*
 * Reads a measure's format text into a mask and a count of decimals, and counts the decimals that
 * a value needs. Both work on characters: the first takes the decimals from the text before it
 * looks up the mask, the second lets to_chars round the value and then counts digits.
 */
#include "client/formats/numberformat.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

namespace formats {

std::optional<NumberFormat> parseCubeFormat(std::string_view text) {
    NumberFormat format;
    std::string mask(text);
    if (const auto mark = text.find('~'); mark != std::string_view::npos) {
        const char digit = mark + 1 < text.size() ? text[mark + 1] : '0';
        format.decimals = digit >= '0' && digit <= '9' ? digit - '0' : 0;
        mask.erase(mark, 2);
    } else if (const auto point = text.find('.'); point != std::string_view::npos) {
        // Stops at the first character that isn't 0: "0.0%" gives 3 - 1 - 1 = 1 decimal.
        const std::size_t end = std::min(text.find_first_not_of('0', point + 1), text.size());
        format.decimals = static_cast<int>(end - point - 1);
    }
    // What the cube builder calls its two plain formats.
    if (mask == "11110") mask = textOf(NumberMask::Grouped);
    if (mask == "11110%") mask = textOf(NumberMask::GroupedPercent);
    const std::optional<NumberMask> found =
        mask.find("E+") != std::string::npos ? NumberMask::Scientific : findMask(mask);
    if (!found) return {};
    format.mask = *found;
    return format;
}

int countDecimals(double value) {
    // Infinities and NaN are written without the e that the steps below look for.
    if (!std::isfinite(value) || value == 0) return 0;
    // "1.25000000000000e-03": 14 digits behind the point, less those that only fill up, moved by the exponent.
    constexpr int digits = 14;
    char text[40];
    const auto* const end =
        std::to_chars(text, text + sizeof text, std::fabs(value), std::chars_format::scientific, digits).ptr;
    const char* const mark = std::find(static_cast<const char*>(text), end, 'e');
    int exponent = 0;
    // from_chars takes a minus but no plus, so a plus is skipped.
    std::from_chars(mark + (mark[1] == '+' ? 2 : 1), end, exponent);
    const char* last = mark;
    while (last[-1] == '0') --last;
    // Leaves out the first digit and the point: 1.25e-03 has 4 - 2 = 2, and 2 + 3 gives 5
    // decimals, as in 0.00125. For 1500 it is 1 - 3, which is raised to 0.
    const int significant = static_cast<int>(last - text) - 2;
    return std::clamp(significant - exponent, 0, NumberFormat::MostDecimals);
}

}  // namespace formats
