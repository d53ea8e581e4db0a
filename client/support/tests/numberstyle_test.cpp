/*
 * Checks the text that NumberStyle makes of a number from three sources: the region, the overrides
 * given in code and the flags for scale and symbols. Regions are taken by name or, through
 * locale.ini, as the user has set them. Rounding is held against whole-number arithmetic. The
 * patterns meant for spreadsheets are run through a real one, Gnumeric's ssconvert, which has to
 * be installed, and what it shows is compared with text().
 */
#include "client/support/numberstyle.h"

#include <array>
#include <charconv>
#include <cstdlib>
#include <fstream>
#include <limits>
#include <random>
#include <sstream>

#include <gtest/gtest.h>

#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace support {
namespace {

Region regionOf(std::string_view name) {
    // The result is dereferenced unchecked, so the name must be one that Region::find() knows.
    return name.empty() ? Region::none() : *Region::find(name);
}

TEST(NumberStyle, WritesAsTheRegionDoes) {
    // What the overrides leave out comes from the region: three decimals and brackets without one,
    // two decimals and a minus for en-US. A scale divides first, so 1234.5 in thousands is 1.2345
    // and shows as K1.23; Unscaled adds the symbol only, and 12 becomes 12K. Grouping "2;3;0"
    // counts from the right, two digits and then threes: 12,345,678,90. More than nine decimals
    // are cut to nine.
    const struct {
        const char* region;
        std::uint32_t flags;
        NumberOverrides overrides;
        double value;
        std::string text;
    } cases[] = {
        {"", GroupDigits, {.digits = 2}, 1234.5, "1,234.50"},
        {"", GroupDigits, {}, -1234.5, "(1,234.500)"},
        {"", Currency, {.currencySymbol = "$"}, -5, "($5.000)"},
        {"", ThousandsBefore, {.thousandsSymbol = "K", .digits = 2}, 1234.5, "K1.23"},
        {"", MillionsAfter | GroupDigits, {.millionsSymbol = "M", .digits = 0}, 1234567890, "1,235M"},
        {"", ThousandsAfter | Unscaled, {.thousandsSymbol = "K", .digits = 0}, 12, "12K"},

        {"en-US", GroupDigits, {}, -1234567.891, "-1,234,567.89"},
        {"en-US", GroupDigits | Currency, {}, -1234.5, "-$1,234.50"},
        {"en-US", GroupDigits | Currency | ThousandsAfter, {.thousandsSymbol = "K"}, 1234567, "$1,234.57K"},
        {"de-DE", GroupDigits, {}, 1234567.891, "1.234.567,89"},
        {"de-DE", GroupDigits | Currency, {}, -1234.5, "-1.234,50 €"},
        {"de-DE", GroupDigits | Currency | ThousandsAfter, {.thousandsSymbol = "T"}, 1234567, "1.234,57T €"},
        {"de-CH", GroupDigits, {}, 1234567.891, "1’234’567.89"},
        {"fr-FR", GroupDigits, {.digits = 0}, 1234567, "1\u202F234\u202F567"},
        {"en-IN", GroupDigits, {}, 1234567.891, "12,34,567.89"},
        {"ja-JP", GroupDigits | Currency, {}, 1234.5, "￥1,235"},

        {"en-US", 0, {}, 1234567, "1234567.00"},
        {"en-US", GroupDigits, {.grouping = "2;3;0"}, 1234567890, "12,345,678,90.00"},
        {"en-US", GroupDigits, {.grouping = "0"}, 1234567, "1234567.00"},
        {"en-US",
         GroupDigits,
         {.negativeSign = "minus ", .decimalSeparator = "::", .thousandsSeparator = "_"},
         -1e3,
         "minus 1_000::00"},
        {"en-US", PercentAfter, {.digits = 1}, 0.12345, "12.3%"},
        {"en-US", PercentBefore, {.digits = 0}, -0.285, "%-29"},
        {"en-US", 0, {.digits = 12}, 1. / 3, "0.333333333"},

        {"en-US", 0, {}, -0.001, "0.00"},  // nothing is left of the sign
        {"en-US", 0, {}, 1.005, "1.01"},   // as its text says, though it lies a little below
        {"en-US", GroupDigits, {}, 123456789012345, "123,456,789,012,345.00"},
        {"en-US", GroupDigits, {}, 1e15, "1,000,000,000,000,000.00"},
        {"en-US", GroupDigits, {}, 2e16, "2.00E+16"},
        {"en-US", Scientific, {.digits = 0}, -12345, "-1E+04"},
        {"de-DE", Scientific, {}, 12345, "1,23E+04"},
        {"en-US", TinyIsScientific, {}, 1e-10, "1.00E-10"},
        {"en-US", 0, {}, std::numeric_limits<double>::infinity(), ""},
        {"en-US", 0, {}, std::numeric_limits<double>::quiet_NaN(), ""},
    };
    for (const auto& [region, flags, overrides, value, text] : cases) {
        const NumberStyle style(regionOf(region), overrides, flags);
        EXPECT_EQ(style.text(value), text) << region;
        // The parts are for callers that place the symbols themselves; joined, they must give the
        // same text.
        const NumberParts parts = style.parts(value);
        EXPECT_EQ(std::string(parts.before) + parts.digits + std::string(parts.after), text) << region;
    }
}

// What users set by hand: all forms of negative numbers, and no zero before the decimals.
TEST(NumberStyle, WritesAsTheUserHasSet) {
    const platform::SettingsFolder settings;
    platform::IniFile locale("locale.ini");
    // A failed ASSERT leaves only this lambda, not the test. It also needs a function that returns
    // void, which this one is.
    const auto set = [&](const char* key, const char* value) { ASSERT_TRUE(locale.set("intl", key, value)); };
    // Asks for the user's region anew in each call, so that it sees the settings written just
    // before.
    const auto text = [](std::uint32_t flags, double value) {
        return NumberStyle(Region::user(), {.thousandsSymbol = "K", .digits = 1}, flags).text(value);
    };
    set("iLZero", "0");
    set("sCurrency", "F");
    set("iNegSepBySpace", "1");
    // The form number goes into two keys: iNegNumber rules the plain columns, iNegSignPosn the
    // money ones. The percent sign stays outside of brackets and sign, as in (50.0)% and 50.0-%,
    // but the K belongs to the number, as in (1.5K) and 1.5K-. In forms 3 and 4 the money sign
    // clings to the symbol, before or behind it, wherever the symbol stands.
    const struct {
        const char *form, *plain, *percent, *thousands, *moneyBefore, *moneyBehind;
    } cases[] = {{"0", "(.5)", "(50.0)%", "(1.5K)", "(F 5.0)", "(5.0 F)"},
                 {"1", "-.5", "-50.0%", "-1.5K", "-F 5.0", "-5.0 F"},
                 {"2", "- .5", "- 50.0%", "- 1.5K", "F 5.0-", "5.0 F-"},
                 {"3", ".5-", "50.0-%", "1.5K-", "-F 5.0", "5.0- F"},
                 {"4", ".5 -", "50.0 -%", "1.5K -", "F -5.0", "5.0 F-"}};
    for (const auto& [form, plain, percent, thousands, moneyBefore, moneyBehind] : cases) {
        set("iNegNumber", form);
        set("iNegSignPosn", form);
        EXPECT_EQ(text(0, -0.5), plain);
        EXPECT_EQ(text(PercentAfter, -0.5), percent);
        EXPECT_EQ(text(ThousandsAfter, -1500), thousands);
        set("iNegSymPrecedes", "1");
        EXPECT_EQ(text(Currency, -5), moneyBefore);
        set("iNegSymPrecedes", "0");
        EXPECT_EQ(text(Currency, -5), moneyBehind);
    }
    // Whether the zero is dropped depends on the rounded number: 0.96 becomes 1.0, and its 1 must
    // stay.
    EXPECT_EQ(text(0, 0.96), "1.0");
}

TEST(NumberStyle, RoundsAsTheDecimalsSay) {
    const NumberStyle style(Region::none(), {.digits = 2}, 0);
    std::mt19937_64 random(11);
    for (int i = 0; i < 100'000; ++i) {
        const std::uint64_t thousandths = random() % 1'000'000'000'000;
        // Rounds half up without floating point: 1005 thousandths give 101 cents, the text 1.01.
        // The double next to 1.005 lies a little below it, so rounding its binary value would give
        // 1.00.
        const std::uint64_t cents = (thousandths + 5) / 10;
        // Adding 100 and cutting the first digit keeps the leading zero: 5 cents become 105, then
        // 05.
        std::string text = std::to_string(cents / 100) + "." + std::to_string(100 + cents % 100).substr(1);
        ASSERT_EQ(style.text(static_cast<double>(thousandths) / 1000), text);
    }
}

// A spreadsheet of another maker shows cells with these patterns.
std::vector<std::string> shownBySpreadsheet(const std::vector<std::pair<std::string, double>>& cells) {
    const platform::SettingsFolder folder;
    std::ofstream file(folder.file("cells.gnumeric"));
    file << "<?xml version=\"1.0\" encoding=\"UTF-8\"?><gnm:Workbook xmlns:gnm=\"http://www.gnumeric.org/v10.dtd\">"
            "<gnm:SheetNameIndex><gnm:SheetName>S</gnm:SheetName></gnm:SheetNameIndex>"
            "<gnm:Sheets><gnm:Sheet><gnm:Name>S</gnm:Name><gnm:Cells>";
    for (std::size_t row = 0; row < cells.size(); ++row) {
        file << "<gnm:Cell Row=\"" << row << "\" Col=\"0\" ValueType=\"40\" ValueFormat=\"";
        // The pattern stands inside an attribute, so its quotes are escaped. Nothing else is, so
        // patterns must hold no ampersand or less-than sign.
        for (const char letter : cells[row].first) letter == '"' ? file << "&quot;" : file << letter;
        // to_chars writes no end mark; the zeros behind the number serve as one. It gives the
        // shortest text that reads back as the same double, well under 32 characters.
        std::array<char, 32> number{};
        std::to_chars(number.data(), number.data() + number.size(), cells[row].second);
        file << "\">" << number.data() << "</gnm:Cell>";
    }
    file << "</gnm:Cells></gnm:Sheet></gnm:Sheets></gnm:Workbook>";
    // The converter is another process and must find the whole file on disk.
    file.close();
    // Keeps the formatted text rather than the raw value, and adds no quotes, so with one column
    // each line is just what the cell shows.
    const std::string command =
        "LC_ALL=C.utf8 ssconvert -T Gnumeric_stf:stf_assistant -O 'format=preserve separator=| quoting-mode=never' " +
        folder.file("cells.gnumeric") + " " + folder.file("cells.txt") + " 2>/dev/null";
    // Not an ASSERT, as those need a function that returns void. If the converter fails, the count
    // of lines is checked by the caller.
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::ifstream shown(folder.file("cells.txt"));
    std::vector<std::string> texts;
    const std::string minus = "\u2212";  // as it is printed
    for (std::string line; std::getline(shown, line); texts.push_back(line))
        for (std::size_t at; (at = line.find(minus)) != std::string::npos;) line.replace(at, minus.size(), "-");
    return texts;
}

TEST(NumberStyle, GivesASpreadsheetPatternsThatShowTheSame) {
    const platform::SettingsFolder settings;
    // Both lists grow in step, so the same index means the same case. All 2400 cells are gathered
    // first, and the converter is started only once.
    std::vector<std::pair<std::string, double>> cells;
    std::vector<std::string> texts;
    const std::uint32_t scales[] = {
        0,          ThousandsBefore,        ThousandsAfter, MillionsAfter, PercentAfter, PercentBefore,
        Scientific, PercentAfter | Unscaled};
    for (const char* form : {"0", "1", "2", "3", "4"}) {
        platform::IniFile locale("locale.ini");
        for (const char* key : {"iNegNumber", "iNegSignPosn"}) ASSERT_TRUE(locale.set("intl", key, form));
        ASSERT_TRUE(locale.set("intl", "iLZero", form[0] == '4' ? "0" : "1"));
        // The third symbol holds a bracket and a quote, which have a meaning of their own in
        // patterns, and the last one ends in a minus.
        for (const char* symbol : {"$", "EUR", "a]b\"", "R-"})
            for (const std::uint32_t scale : scales)
                for (const std::uint32_t flags : {0u, std::uint32_t{GroupDigits}, GroupDigits | Currency}) {
                    const NumberStyle style(
                        Region::user(),
                        {.thousandsSymbol = "K", .millionsSymbol = "Mio. ", .currencySymbol = symbol, .digits = 2},
                        flags | scale);
                    for (const double value : {0., 0.25, -0.75, 1234567.125, -9876543.}) {
                        // The pattern is asked for with the value, so each cell gets its own.
                        cells.emplace_back(style.pattern(value), value);
                        texts.push_back(style.text(value));
                    }
                }
    }
    const auto shown = shownBySpreadsheet(cells);
    // Stops here if lines are lacking, as the loop below takes both lists by the same index.
    ASSERT_EQ(shown.size(), texts.size());
    for (std::size_t i = 0; i < texts.size(); ++i) {
        // Leaves out negative numbers that round to nothing: -0.75 in thousands is -0.00075, and
        // two decimals show only zeros. The style drops the sign then, which a pattern need not
        // do.
        if (cells[i].second < 0 && texts[i].find_first_of("123456789") == std::string::npos) continue;
        // Room for a bracket.
        const std::string line = shown[i].substr(0, shown[i].find_last_not_of(' ') + 1);
        // For a text of blanks only, npos + 1 wraps to 0 and the result is empty.
        EXPECT_EQ(line, texts[i].substr(0, texts[i].find_last_not_of(' ') + 1))
            << cells[i].first << " " << cells[i].second;
    }
}

}  // namespace
}  // namespace support
