/*
 * Tests characters, comparison, code pages, regional settings and countries against fixed
 * expectations. Most non-ASCII texts are written as bytes, so that each case shows what UTF-8 or a
 * code page holds. The tests of the user's locale choose it through environment variables, which
 * stay set for later tests in the same process. So a test that depends on them has to set or clear
 * those that would win, LC_ALL above all.
 */
#include "platform/text/language.h"
#include "platform/text/text.h"

#include <gmock/gmock.h>

#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace platform {
namespace {

using testing::ElementsAre;

TEST(Characters, AreFoundInAnyBytes) {
    // The characters begin at bytes 0, 1, 3 and 6, and the text ends at 10. A cut at 5 bytes
    // therefore goes back to 3, as the third character needs bytes 3 to 5. The loop runs to 11 to
    // show that a limit beyond the end gives the whole text.
    const std::string_view text = "a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80";  // 1, 2, 3 and 4 bytes
    EXPECT_TRUE(validUtf8(text));
    EXPECT_EQ(characterCount(text), 4U);
    EXPECT_EQ(characterLength(text, 3), 3U);
    EXPECT_EQ(characterLength(text, text.size()), 0U);
    std::vector<std::size_t> cuts;
    for (std::size_t bytes = 0; bytes <= text.size() + 1; ++bytes) {
        cuts.push_back(cutAtCharacter(text, bytes).size());
    }
    EXPECT_THAT(cuts, ElementsAre(0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 10));

    // "\xC3" lacks its second byte because "(" can't continue it, "\xFF" occurs nowhere in UTF-8,
    // and "\xE2\x82" lacks its third byte. With "(" that makes five characters, since the two
    // bytes of the cut one count separately.
    const std::string_view wrong = "\xC3(\xFF\xE2\x82";  // cut, alone, cut at the end
    EXPECT_FALSE(validUtf8(wrong));
    EXPECT_EQ(characterCount(wrong), 5U);
    EXPECT_EQ(toUpper(wrong), wrong);
}

TEST(Characters, CompareWithAndWithoutCase) {
    // The sharp s stays as it is and doesn't become "SS". The letters after it are written "\x65"
    // and "\x45" because a hex escape takes all hex digits that follow: a plain "e" would become
    // part of "\x9F".
    EXPECT_EQ(toUpper("stra\xC3\x9F\x65 \xC3\xA9"), "STRA\xC3\x9F\x45 \xC3\x89");
    EXPECT_EQ(toLower("\xC3\x89TÉ"), "\xC3\xA9té");
    EXPECT_TRUE(equalIgnoringCase("\xC3\x89t\xC3\xA9", "\xC3\xA9T\xC3\x89"));
    EXPECT_FALSE(equalIgnoringCase("abc", "abcd"));
    // Wrong bytes have no case and are compared as they are, so two different ones aren't equal.
    EXPECT_FALSE(equalIgnoringCase("\xC3", "\xC4"));
    EXPECT_LT(compareIgnoringCase("a", "B"), 0);
    // In byte order "a" (0x61) comes after "B" (0x42), the reverse of the line above.
    EXPECT_GT(compare("a", "B"), 0);
    EXPECT_EQ(trim(" \t a b \r\n"), "a b");
    EXPECT_EQ(trim("  "), "");
}

TEST(Characters, CollateAsTheUserSorts) {
    ::setenv("LC_ALL", "de_DE.UTF-8", 1);
    EXPECT_LT(collate("\xC3\x84pfel", "Birne"), 0);
    EXPECT_LT(collate("apfel", "Birne"), 0);
    EXPECT_NE(collate("Birne", "birne"), 0);
    EXPECT_EQ(collate("Birne", "birne", true), 0);
}

TEST(CodePages, TurnTextsBothWays) {
    struct Case {
        const char* name;
        const char* bytes;
        const char* utf8;
    };
    for (const auto& [name, bytes, utf8] : {
             Case{"windows-1252", "\x80 \xE9", "\xE2\x82\xAC \xC3\xA9"},
             Case{"850", "\x82", "\xC3\xA9"},
             Case{"437", "\x82", "\xC3\xA9"},
             Case{"1250", "\xE8", "\xC4\x8D"},
             Case{"932", "\x83\x41", "\xE3\x82\xA2"},
             Case{"936", "\xC4\xE3", "\xE4\xBD\xA0"},
             Case{"28591", "\xE9", "\xC3\xA9"},
             Case{"65001", "\xC3\xA9", "\xC3\xA9"},
         }) {
        // atoi gives 0 for "windows-1252", which is then opened by name; the other cases are
        // opened by number.
        const auto number = static_cast<unsigned>(std::atoi(name));
        const auto set = number ? CodePage::open(number) : CodePage::open(name);
        ASSERT_TRUE(set) << name;
        EXPECT_EQ(set->toUtf8(bytes), utf8) << name;
        EXPECT_EQ(set->fromUtf8(utf8), bytes) << name;
    }
    const auto latin = CodePage::open(1252).value();
    // One "?" stands for a whole character that the set lacks, here three bytes, and one for a
    // wrong byte.
    EXPECT_EQ(latin.fromUtf8("1 \xE3\x82\xA2 \xFF"), "1 ? ?");
    // Each of these bytes takes two in UTF-8, so 200,000 bytes have to come back as 100,000.
    const std::string large(100'000, '\xE9');
    EXPECT_EQ(latin.fromUtf8(latin.toUtf8(large)), large);
    EXPECT_FALSE(CodePage::open("klingon"));
    EXPECT_FALSE(CodePage::open(""));
    EXPECT_FALSE(CodePage::open(99999));
}

TEST(Locales, KnowTheRegionsHabits) {
    struct Case {
        const char* locale;
        std::vector<std::pair<const char*, const char*>> values;
    };
    // The keys are written in mixed case, as their case doesn't matter. In sGrouping "3;0" repeats
    // groups of three, while "3;2;0" goes on with groups of two: 12,34,567. iDate is 0 for month
    // first, 1 for day first and 2 for year first, in line with the short dates "M/d/yyyy" and
    // "dd.MM.yyyy". iFirstDayOfWeek counts from Monday, so 6 is Sunday. The two Serbian cases
    // differ in script alone, and this decides between the code pages 1250 and 1251.
    for (const auto& [name, values] : {
             Case{"en-us",
                  {{"SDecimal", "."},
                   {"SThousand", ","},
                   {"SGrouping", "3;0"},
                   {"SList", ","},
                   {"SShortDate", "M/d/yyyy"},
                   {"SLongDate", "dddd, MMMM d, yyyy"},
                   {"SDate", "/"},
                   {"iDate", "0"},
                   {"iLDate", "0"},
                   {"STime", ":"},
                   {"ITime", "0"},
                   {"sTimeFormat", "h:mm:ss tt"},
                   {"S2359", "PM"},
                   {"SCurrency", "$"},
                   {"INegCurr", "1"},
                   {"ICurrDigits", "2"},
                   {"SDayName1", "Monday"},
                   {"SAbbrevDayName7", "Sun"},
                   {"SMonthName12", "December"},
                   {"sLanguage", "ENU"},
                   {"iMeasure", "1"},
                   {"iFirstDayOfWeek", "6"}}},
             Case{"de-DE",
                  {{"sDecimal", ","},
                   {"sThousand", "."},
                   {"sList", ";"},
                   {"sShortDate", "dd.MM.yyyy"},
                   {"sDate", "."},
                   {"iDate", "1"},
                   {"iLDate", "1"},
                   {"iTime", "1"},
                   {"iTLZero", "1"},
                   {"iCurrency", "3"},
                   {"iNegCurr", "8"},
                   {"sMonthName3", "M\xC3\xA4rz"},
                   {"sIntlSymbol", "EUR"},
                   {"sLanguage", "DEU"},
                   {"sCountry", "Deutschland"},
                   {"iFirstDayOfWeek", "0"}}},
             Case{"hi-IN", {{"sGrouping", "3;2;0"}}},
             Case{"zh-CN", {{"sIntlSymbol", "CNY"}, {"iAnsiCodePage", "936"}}},
             Case{"zh-TW", {{"iAnsiCodePage", "950"}}},
             Case{"pl-PL", {{"iAnsiCodePage", "1250"}, {"iOemCodePage", "852"}}},
             Case{"sr-Latn-RS", {{"iAnsiCodePage", "1250"}}},
             Case{"sr-RS", {{"iAnsiCodePage", "1251"}}},
             Case{"fr-FR", {{"iAnsiCodePage", "1252"}, {"iOemCodePage", "850"}}},
             Case{"ar-SA", {{"sDate", "/"}}},
             Case{"fr-CA", {{"sTime", ":"}}},
             Case{"ja-JP", {{"iCurrDigits", "0"}, {"iDate", "2"}, {"iLDate", "2"}}},
         }) {
        const auto locale = Locale::find(name);
        ASSERT_TRUE(locale) << name;
        EXPECT_EQ(locale->name(), toLower(name));
        for (const auto& [key, value] : values) {
            // A key without a value shows up as "unknown" in the failure, and the remaining keys
            // are still checked.
            EXPECT_EQ(locale->value(key).value_or("unknown"), value) << name << " " << key;
        }
    }
    const auto german = Locale::find(0x0407);
    ASSERT_TRUE(german);
    EXPECT_EQ(german->name(), "de-de");
    EXPECT_EQ(german->identifier(), 0x0407U);
    EXPECT_EQ(german->country()->code, "DEU");
    EXPECT_EQ(german->value("sMonthName13"), std::nullopt);
    EXPECT_FALSE(Locale::find("xx-YY"));
    EXPECT_THAT(Locale::names(), testing::Contains("en-us"));
}

// LC_NUMERIC goes before LANG for numbers only: the decimal sign is the British ".", while the
// date sign comes from the German locale. The settings file then outdoes both. For messages
// LC_MESSAGES goes before LANG in the same way, and of "nl_BE" just the language is left.
TEST(Locales, FollowTheUserAndTheSettings) {
    SettingsFolder settings;
    ::unsetenv("LC_ALL");
    ::setenv("LANG", "de_DE.UTF-8", 1);
    ::setenv("LC_NUMERIC", "en_GB.UTF-8", 1);
    EXPECT_EQ(localeValue("sDecimal"), ".");
    EXPECT_EQ(localeValue("sDate"), ".");
    EXPECT_EQ(defaultCountry()->code, "DEU");
    ASSERT_TRUE(IniFile("locale.ini").set("intl", "sDate", "-"));
    EXPECT_EQ(localeValue("sDate"), "-");
    EXPECT_EQ(localeValue("sNothing"), std::nullopt);
    EXPECT_EQ(messageLanguage(), "de");
    ::setenv("LC_MESSAGES", "nl_BE.UTF-8", 1);
    EXPECT_EQ(messageLanguage(), "nl");
    ::unsetenv("LC_MESSAGES");
}

TEST(Countries, HaveTheirCurrencies) {
    ::setenv("LC_ALL", "C", 1);
    struct Case {
        const char *code, *name, *currency, *symbol;
        unsigned digits;
    };
    // The code is found in either case, as "can" shows. The yen sign is the full-width one,
    // U+FFE5, and the Kuwaiti symbol ends in an invisible right-to-left mark, U+200F; both belong
    // to the expected bytes.
    for (const auto& [code, name, currency, symbol, digits] : {
             Case{"USA", "United States", "USD", "$", 2},
             Case{"can", "Canada", "CAD", "$", 2},
             Case{"DEU", "Germany", "EUR", "\xE2\x82\xAC", 2},
             Case{"JPN", "Japan", "JPY", "\xEF\xBF\xA5", 0},
             Case{"KWT", "Kuwait", "KWD", "\xD8\xAF.\xD9\x83.\xE2\x80\x8F", 3},
         }) {
        const auto* country = findCountry(code);
        ASSERT_TRUE(country) << code;
        EXPECT_EQ(country->name, name);
        EXPECT_EQ(country->currency, currency);
        EXPECT_EQ(country->symbol, symbol);
        EXPECT_EQ(country->digits, digits);
    }
    // "EUR" is the code of a currency, not of a country.
    EXPECT_EQ(findCountry("EUR"), nullptr);
    // The locale "C" names no region, yet the expected country is the USA.
    EXPECT_EQ(defaultCountry()->code, "USA");
    EXPECT_GT(countries().size(), 200U);
}

}  // namespace
}  // namespace platform
