/*
 * Checks how the signs of a text file are found, in two ways. A table of short files gives the
 * exact signs expected for a preference. Then ten regions each write the same numbers, and all ten
 * read them with their own signs as the preference; there a number may be refused, but never taken
 * for another one. The files are written into a Shop, each over the one before.
 */
#include "builder/modelaccess/textsigns.h"

#include <gtest/gtest.h>

#include "builder/engine/expr/calc/values.h"
#include "builder/modelaccess/tests/shop.h"
#include "platform/text/separators.h"
#include "platform/text/text.h"

namespace modelaccess {
namespace {

TEST(TextSigns, FollowTheFileWhereItPlainlyHasOthers) {
    // The order is separator, thousands, decimal. These two differ in all three, so a case shows
    // which sign came from the file and which from the preference.
    constexpr TextSigns Us{',', ',', '.'}, German{';', '.', ','};
    const Shop shop;
    const struct {
        const char* rows;
        TextSigns preferred, expected;
    } cases[] = {
        {"Day,Revenue\n2024-01-05,47.90\n", Us, Us},
        {"Day,Revenue\n2024-01-05,47.90\n", German, {',', ',', '.'}},
        {"Tag;Umsatz\n05.01.2024;1.234,50\n", German, German},
        {"Tag;Umsatz\n05.01.2024;1.234,50\n", Us, {';', '.', ','}},
        {"Tag\tUmsatz\n05.01.2024\t1.234,50\n", German, {'\t', '.', ','}},
        {"\"a;b\",\"c;d\",e|f\n1,2,3\n", German, {',', '.', ','}},
        {"Code\nx\n", German, German},
        {"Jour;Ventes\n05/01/2024;1\u202F234,50\n06/01/2024;99,90\n", Us, {';', ' ', ','}},
        {"Tag;Umsatz\n05.01.2024;1\u2019234.50\n06.01.2024;99.90\n", German, {';', '\'', '.'}},
        // Whole numbers say nothing: 1.000 stays a thousand.
        {"Monat;Menge\n12.2023;1.000\n", German, German},
        {"Address,Pieces\n10.0.0.123,\"1,000\"\n", Us, Us},
        // Both kinds in one file: something else is written with a comma.
        {"a;b\n1,5;2.5\n", Us, {';', ',', '.'}},
    };
    for (const auto& [rows, preferred, expected] : cases) {
        const TextSigns found = signsFor(shop.write("signs.csv", rows), preferred);
        EXPECT_EQ(found, expected) << rows << found.separator << found.thousands << found.decimal;
    }
    // Without a file there are no lines and no rows, so nothing speaks against the preference.
    EXPECT_EQ(signsFor(shop.file("missing.csv"), German), German);
    EXPECT_TRUE(isPlainText(shop.file("signs.csv")));
    // The length is given because the text has zeros in it; without it the view would end at the
    // first one.
    EXPECT_FALSE(isPlainText(shop.write("utf16.txt", std::string_view("\xFF\xFEN\0a\0", 6))));
}

// Digits in the region's groups: "3;0" by thousands, "3;2;0" as in India.
std::string written(std::string_view number, const platform::Locale& region) {
    // The number must have a point: without one the last line would add the whole number again as
    // its decimals.
    const std::size_t point = number.find('.');
    const bool inLakhs = region.value("sGrouping") == "3;2;0";
    std::string text(number.substr(0, point));
    // Goes from the right, and stops before a sign would stand in front of the first digit.
    // 1234567 becomes 1,234,567; in lakhs the size falls to 2 after the first group, which gives
    // 12,34,567.
    for (std::size_t at = text.size(), size = 3; at > size; size = inLakhs ? 2 : 3)
        text.insert(at -= size, *region.value("sThousand"));
    return text + *region.value("sDecimal") + std::string(number.substr(point + 1));
}

// Each number is read as it was meant, or told to be none; whoever has the file's region reads all.
TEST(TextSigns, NeverMakeOtherNumbersOfTheSameOnes) {
    constexpr const char* Regions[] = {"en-US", "de-DE", "fr-FR", "de-CH", "pl-PL",
                                       "sv-SE", "pt-BR", "hi-IN", "ja-JP", "es-ES"};
    constexpr std::string_view Numbers[] = {"0.125", "7.500", "47.90", "234.567", "1234.500", "1234567.89"};
    const auto signsOf = [](const platform::Locale& region) {
        // A region's thousands sign can be several bytes long, like a no-break space in UTF-8,
        // while TextSigns holds a single char. So it goes through plainSign first.
        return TextSigns{'\t', platform::plainSign(*region.value("sThousand")).sign, region.value("sDecimal")->at(0)};
    };
    const Shop shop;
    for (const char* from : Regions) {
        const platform::Locale region = *platform::Locale::find(from);
        std::string rows = "Revenue\tDay\n";
        // The second column puts a tab into every line. Tab is also the separator preferred by
        // each reader, so only the signs of the digits are in question.
        for (const std::string_view number : Numbers) rows += written(number, region) + "\tx\n";
        const std::string file = shop.write("region.txt", rows);
        for (const char* reader : Regions) {
            const TextSigns signs = signsFor(file, signsOf(*platform::Locale::find(reader)));
            for (const std::string_view number : Numbers) {
                calc::Status status, plain;
                const std::string text = written(number, region);
                // "7,500" from de-DE could be 7500 to en-US; "47,90" in the same file is what
                // shows the comma to stand before decimals.
                const double read = calc::ParseSourceNumber(text, 0, status, {signs.thousands, signs.decimal});
                EXPECT_TRUE(status == calc::Status::Ok
                                ? read == calc::ParseSourceNumber(number, 0, plain, calc::NumberSeparators{})
                                : reader != from)
                    << text << " from " << from << " in " << reader << " is " << read;
            }
        }
    }
}

}  // namespace
}  // namespace modelaccess
