#include "builder/modelaccess/textsigns.h"

#include <gtest/gtest.h>

#include "builder/modelaccess/tests/shop.h"

namespace modelaccess {
namespace {

TEST(TextSigns, FollowTheFileWhereItPlainlyHasOthers) {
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
    EXPECT_EQ(signsFor(shop.file("missing.csv"), German), German);
    EXPECT_TRUE(isPlainText(shop.file("signs.csv")));
    EXPECT_FALSE(isPlainText(shop.write("utf16.txt", std::string_view("\xFF\xFEN\0a\0", 6))));
}

}  // namespace
}  // namespace modelaccess
