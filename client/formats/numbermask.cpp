/*
 * Keeps the fixed table of number masks and answers from it with a mask's text, flags and form
 * without decimals. The value of a NumberMask is its index in the table; findMask goes the other
 * way and compares texts. Automatic and General get their texts from the support texts and not
 * from the table.
 */
#include "client/formats/numbermask.h"

#include <array>

#include "client/support/numberstyle.h"
#include "client/support/texts/texts.h"

namespace formats {

namespace {

using namespace support;

struct Mask {
    std::string_view text;
    std::uint32_t flags;
    // Index of the row to use when decimals are counted apart; a row may name itself. The
    // scientific rows, with E or e, lead to 17, "0.0E+00".
    std::uint8_t withoutDecimals;
};

constexpr std::uint32_t Grouping = GroupDigits, KBefore = ThousandsBefore, KAfter = ThousandsAfter,
                        MBefore = MillionsBefore, MAfter = MillionsAfter;

// Rows stand in the order of the NumberMask values, and withoutDecimals refers to rows by index as
// well. Settings texts hold a mask as its number, so a row put in between would change what they
// mean; "#,##0%" stands at the end, apart from the other percentages.
constexpr std::array<Mask, MaskCount> masks{{
    {"", 0, 0},
    {"", TinyIsScientific, 1},
    {"0", 0, 2},
    {"0.0", 0, 2},
    {"0.00", 0, 2},
    {"#,##0", Grouping, 5},
    {"#,##0.00", Grouping, 5},
    {"$0", Currency, 7},
    {"$0.00", Currency, 7},
    {"$#,##0", Currency | Grouping, 9},
    {"$#,##0.00", Currency | Grouping, 9},
    {"0%", PercentAfter, 11},
    {"0.0%", PercentAfter, 11},
    {"0.00%", PercentAfter, 11},
    {"%0", PercentBefore, 14},
    {"%0.0", PercentBefore, 14},
    {"%0.00", PercentBefore, 14},
    {"0.0E+00", Scientific, 17},
    {"0.00E+00", Scientific, 17},
    {"0.000E+00", Scientific, 17},
    {"0.0e+00", Scientific, 17},
    {"0.00e+00", Scientific, 17},
    {"0.000e+00", Scientific, 17},
    {"0K", KAfter, 23},
    {"0.00K", KAfter, 23},
    {"#,##0K", Grouping | KAfter, 25},
    {"#,##0.00K", Grouping | KAfter, 25},
    {"K0", KBefore, 27},
    {"K0.00", KBefore, 27},
    {"K#,##0", Grouping | KBefore, 29},
    {"K#,##0.00", Grouping | KBefore, 29},
    {"$0K", Currency | KAfter, 31},
    {"$0.00K", Currency | KAfter, 31},
    {"$#,##0K", Currency | Grouping | KAfter, 33},
    {"$#,##0.00K", Currency | Grouping | KAfter, 33},
    {"0M", MAfter, 35},
    {"0.00M", MAfter, 35},
    {"#,##0M", Grouping | MAfter, 37},
    {"#,##0.00M", Grouping | MAfter, 37},
    {"M0", MBefore, 39},
    {"M0.00", MBefore, 39},
    {"M#,##0", Grouping | MBefore, 41},
    {"M#,##0.00", Grouping | MBefore, 41},
    {"$0M", Currency | MAfter, 43},
    {"$0.00M", Currency | MAfter, 43},
    {"$#,##0M", Currency | Grouping | MAfter, 45},
    {"$#,##0.00M", Currency | Grouping | MAfter, 45},
    {"#,##0%", Grouping | PercentAfter, 47},
}};

const Mask& maskOf(NumberMask mask) {
    // For a value beyond the table at() throws and doesn't read past the end.
    return masks.at(static_cast<std::size_t>(mask));
}

}  // namespace

std::string_view textOf(NumberMask mask) {
    // findMask compares with this function's results, so General is found by its word and not by
    // the empty text of a row.
    if (mask == NumberMask::Automatic) return text(TextId::AutomaticNumbers);
    if (mask == NumberMask::General) return text(TextId::GeneralNumbers);
    return maskOf(mask).text;
}

std::uint32_t flagsOf(NumberMask mask) {
    return maskOf(mask).flags;
}

bool isPercent(NumberMask mask) {
    return (flagsOf(mask) & (PercentBefore | PercentAfter)) != 0;
}

NumberMask withoutDecimals(NumberMask mask) {
    return static_cast<NumberMask>(maskOf(mask).withoutDecimals);
}

std::optional<NumberMask> findMask(std::string_view text) {
    // Starts at General, so a mask with a lower number is never the answer. Texts must match
    // exactly, and of equal ones the lowest number wins.
    for (int number = static_cast<int>(NumberMask::General); number < MaskCount; ++number)
        if (const auto mask = static_cast<NumberMask>(number); textOf(mask) == text) return mask;
    return {};
}

}  // namespace formats
