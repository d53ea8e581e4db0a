/*
 * Works out regional settings under their old names from ICU's data, and also compares texts and
 * lists countries with their currencies. The environment gives a locale name for each category,
 * and settingOf() finds the setting in one of two tables and calls its function with the locale of
 * that category. localeValue() lets locale.ini go first, while a Locale object uses its one name
 * for all categories. Settings are computed anew at each request; the collators and the country
 * lists are kept for the life of the process, the lists behind a mutex.
 */
#include <unicode/coll.h>
#include <unicode/datefmt.h>
#include <unicode/dcfmtsym.h>
#include <unicode/decimfmt.h>
#include <unicode/dtfmtsym.h>
#include <unicode/smpdtfmt.h>
#include <unicode/ucurr.h>
#include <unicode/uloc.h>
#include <unicode/ulocdata.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <functional>
#include <map>
#include <mutex>

#include "platform/settings/settings.h"
#include "platform/text/language.h"
#include "platform/text/region.h"
#include "platform/text/text.h"

namespace platform {

namespace {

std::string utf8(const icu::UnicodeString& text) {
    std::string result;
    text.toUTF8String(result);
    return result;
}

// What the user set for one part of the region, as all programs of the system read it; empty when that is no region.
std::string ownLocaleName(const char* category) {
    // The first variable that is set and not empty decides, even when it names no region: with
    // LC_ALL=C the result is empty although LANG may say nl_NL. An encoding or modifier is cut
    // off, so "nl_NL.UTF-8" becomes "nl_NL" and "C.UTF-8" counts as "C".
    for (const char* variable : {"LC_ALL", category, "LANG"}) {
        if (const char* value = std::getenv(variable); value && *value) {
            const std::string_view name(value);
            const auto locale = name.substr(0, name.find_first_of(".@"));
            return locale == "C" || locale == "POSIX" ? "" : std::string(locale);
        }
    }
    return {};
}
std::string userLocaleName(const char* category) {
    const std::string own = ownLocaleName(category);
    return own.empty() ? "en_US" : own;
}

// Fills in the script and country that a short name leaves out, so "nl" becomes "nl_Latn_NL".
// Callers that need a country, script or currency go through this, since ICU reads these from the
// name itself.
icu::Locale withRegion(const icu::Locale& locale) {
    auto full = locale;
    UErrorCode status = U_ZERO_ERROR;
    full.addLikelySubtags(status);
    return full;
}

// Three letters, such as "NLD" for "nl" or "nl_NL"; the same form as Country::code, which
// findCountry() compares it with.
std::string regionCode(const std::string& locale) {
    return withRegion(icu::Locale(locale.c_str())).getISO3Country();
}

// What a run of one letter in ICU's patterns is in the old notation.
std::string pictureOf(UChar letter, std::int32_t run) {
    switch (letter) {
        case u'y':
            // The length of the run is dropped, so a short date that ICU writes as "M/d/yy" still
            // shows four digits of the year.
            return "yyyy";
        case u'E':
        case u'c':
            // Weekdays share the letter d with the day of the month, and the length tells them
            // apart: one or two for the day, three or four for the weekday. longDateOrder()
            // depends on this.
            return run >= 4 ? "dddd" : "ddd";
        case u'L':
            return std::string(static_cast<std::size_t>(run), 'M');
        case u'k':
            return std::string(static_cast<std::size_t>(run), 'H');
        case u'K':
            return std::string(static_cast<std::size_t>(run), 'h');
        case u'a':
        case u'b':
        case u'B':
            return "tt";
        case u'G':       // the era
        case u'\u200E':  // marks of the writing direction
        case u'\u200F':
            return {};
        case u'\u202F':
            return " ";
        default:
            return utf8(icu::UnicodeString(run, letter, run));
    }
}

// The old notation of pictures: "dddd, MMMM d, yyyy" and "h:mm:ss tt".
std::string picture(const icu::Locale& locale, icu::DateFormat::EStyle date, icu::DateFormat::EStyle time) {
    const std::unique_ptr<icu::DateFormat> format(icu::DateFormat::createDateTimeInstance(date, time, locale));
    // The pattern can be asked of a SimpleDateFormat but not of its base class; with another kind,
    // or none at all, the picture is empty.
    const auto* simple = dynamic_cast<const icu::SimpleDateFormat*>(format.get());
    if (!simple) return {};
    icu::UnicodeString pattern;
    simple->toPattern(pattern);
    std::string result;
    bool quoted = false;
    // Goes through the pattern by runs of one letter, because the length of a run carries meaning:
    // "EEEE, MMMM d, y" becomes "dddd, MMMM d, yyyy".
    for (std::int32_t i = 0; i < pattern.length();) {
        const UChar letter = pattern[i];
        std::int32_t run = 1;
        while (i + run < pattern.length() && pattern[i + run] == letter) ++run;
        i += run;
        // An odd run of quotes opens or closes quoted text, while an even one leaves the state
        // alone, as a doubled quote is a literal one. In "d 'de' MMMM" the letters of "de" are
        // thus copied and not taken for fields.
        if (letter == u'\'') quoted ^= run % 2;
        const bool asWritten = quoted || letter == u'\'';
        // The quotes themselves stay in the picture; separator() recognises words by them.
        result += asWritten ? utf8(icu::UnicodeString(run, letter, run)) : pictureOf(letter, run);
    }
    // Leaving out an era or a direction mark can leave a space at either end.
    return std::string(trim(result));
}

std::string shortDate(const icu::Locale& locale) {
    return picture(locale, icu::DateFormat::kShort, icu::DateFormat::kNone);
}
std::string longDate(const icu::Locale& locale) {
    return picture(locale, icu::DateFormat::kFull, icu::DateFormat::kNone);
}
std::string timeOfDay(const icu::Locale& locale) {
    return picture(locale, icu::DateFormat::kNone, icu::DateFormat::kMedium);
}

// 0 month, day, year; 1 day, month, year; 2 year, month, day.
std::string dateOrder(const std::string& picture) {
    // The first field decides: "M/d/yyyy" gives 0, "dd-MM-yyyy" 1 and "yyyy/M/d" 2. A picture
    // without fields, as picture() returns on failure, counts as 0.
    const auto first = picture.find_first_of("dMy");
    return first == std::string::npos || picture[first] == 'M' ? "0" : picture[first] == 'd' ? "1" : "2";
}

std::string longDateOrder(const icu::Locale& locale) {
    auto picture = longDate(locale);
    // The weekday has to go first, or its d would be taken for the day: "dddd, MMMM d, yyyy"
    // becomes ", MMMM d, yyyy", which starts with the month and gives 0.
    if (const auto weekday = picture.find("ddd"); weekday != std::string::npos)
        picture.erase(weekday, picture.find_first_not_of('d', weekday) - weekday);
    return dateOrder(picture);
}

// What stands between the first two fields of a picture; `usual` when that is a word.
std::string separator(const std::string& picture, const char* fields, const char* usual) {
    // Skips the whole first run of field letters and takes what stands before the next one: in
    // "dd-MM-yyyy" `from` is 2 and `to` is 3, which gives "-". With fewer than two fields the
    // searches end in npos and `usual` is returned.
    const auto start = picture.find_first_of(fields);
    const auto from = picture.find_first_not_of(fields, start);
    const auto to = picture.find_first_of(fields, from);
    const auto found = to == std::string::npos ? usual : picture.substr(from, to - from);
    return found.find('\'') == std::string::npos ? found : usual;
}

// The symbols that go with the digits 0 to 9, which the suite writes everywhere.
std::string symbol(const icu::Locale& locale, icu::DecimalFormatSymbols::ENumberFormatSymbol which) {
    UErrorCode status = U_ZERO_ERROR;
    auto latin = locale;
    // Some locales have digits of their own by default, with other separators beside them. The
    // keyword is set on a copy, so the caller's locale keeps its digits.
    latin.setKeywordValue("numbers", "latn", status);
    const icu::DecimalFormatSymbols symbols(latin, status);
    return U_SUCCESS(status) ? utf8(symbols.getSymbol(which)) : "";
}

std::string grouping(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::NumberFormat> format(icu::NumberFormat::createInstance(locale, status));
    const auto* decimal = dynamic_cast<const icu::DecimalFormat*>(format.get());
    if (!decimal || !decimal->isGroupingUsed()) return "0";
    const auto first = decimal->getGroupingSize(), second = decimal->getSecondaryGroupingSize();
    // The group next to the decimals comes first. Groups of three give "3;0"; where the further
    // groups have two digits, as in India, the result is "3;2;0". ICU reports a second size of 0
    // or less when there is none.
    return std::to_string(first) + (second > 0 && second != first ? ";" + std::to_string(second) : "") + ";0";
}

std::string currencyCode(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    // Room for the three letters of a code and the closing zero, on which the conversion below
    // relies to find the end.
    std::array<UChar, 4> code{};
    ucurr_forLocale(withRegion(locale).getName(), code.data(), code.size(), &status);
    return U_SUCCESS(status) ? utf8(icu::UnicodeString(code.data())) : "";
}

// Gives the symbol or the long name, as `style` asks, in the language of `locale`. When ICU fails,
// the code stands in for it.
std::string currencyText(const std::string& code, const icu::Locale& locale, UCurrNameStyle style) {
    UErrorCode status = U_ZERO_ERROR;
    std::int32_t length = 0;
    // A currency without a name is answered with the code itself, so that must live on.
    auto wide = icu::UnicodeString::fromUTF8(code);
    const auto* name = ucurr_getName(wide.getTerminatedBuffer(), locale.getName(), style, nullptr, &length, &status);
    return U_SUCCESS(status) ? utf8(icu::UnicodeString(name, length)) : code;
}

// Digits behind the decimal sign: 2 for "USD", 0 for "JPY", and 2 when ICU fails.
unsigned currencyDigits(const std::string& code) {
    UErrorCode status = U_ZERO_ERROR;
    const auto digits =
        ucurr_getDefaultFractionDigits(icu::UnicodeString::fromUTF8(code).getTerminatedBuffer(), &status);
    return U_SUCCESS(status) ? static_cast<unsigned>(digits) : 2;
}

struct CurrencyPlace {
    bool before, spaced;
};
CurrencyPlace currencyPlace(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::NumberFormat> format(icu::NumberFormat::createCurrencyInstance(locale, status));
    const auto* decimal = dynamic_cast<const icu::DecimalFormat*>(format.get());
    // Without a pattern to read, the sign is taken to stand before the amount with no space.
    if (!decimal) return {true, false};
    icu::UnicodeString pattern;
    decimal->toPattern(pattern);
    // U+00A4 marks the place of the currency in a pattern. In "¤#,##0.00" it is at 0 and the first
    // # at 1, so the sign goes before; in "#,##0.00 ¤" it is behind the digits. A space counts
    // wherever it stands in the pattern, and may be a no-break one.
    const auto sign = pattern.indexOf(u'\u00A4'), digit = pattern.indexOf(u'#');
    return {sign < digit, pattern.indexOf(u'\u00A0') >= 0 || pattern.indexOf(u' ') >= 0};
}

// `forms` is ordered as: before, after, before with a space, after with a space. For a locale that
// writes the sign behind the amount with a space the index is 1 + 2 = 3, so iCurrency gives "3"
// and iNegCurr "8". A new list must keep this order.
std::string currencyForm(const icu::Locale& locale, std::array<const char*, 4> forms) {
    const auto place = currencyPlace(locale);
    return forms[(place.before ? 0 : 1) + (place.spaced ? 2 : 0)];
}

std::string yesNo(bool value) {
    return value ? "1" : "0";
}

// "ENU", "ENG", "DEU", "FRA": the language's two letters and one that tells its kind.
std::string shortLanguage(const icu::Locale& locale) {
    // German is "de" and "deu", so the third letter makes "DEU". English takes the first letter of
    // its country instead: "en_GB" gives "ENG", and plain "en" gets US as its likely country and
    // gives "ENU".
    const std::string language = locale.getLanguage(), three = locale.getISO3Language();
    const std::string region = withRegion(locale).getCountry();
    return toUpper(language + (language == "en" ? region.substr(0, 1) : three.empty() ? "" : three.substr(2)));
}

// One of the names that `list` gives with their number.
template <class List>
std::string nameIn(const icu::Locale& locale, int index, List list) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::DateFormatSymbols symbols(locale, status);
    std::int32_t count = 0;
    // The array belongs to `symbols`, which ends with this call, so the name is copied out before
    // returning. An index past the end gives an empty text; a negative one isn't caught here, so
    // callers must pass 0 or more.
    const icu::UnicodeString* names = list(symbols, count);
    return index < count ? utf8(names[index]) : "";
}

using DateSymbols = icu::DateFormatSymbols;

std::string monthName(const icu::Locale& locale, int month, DateSymbols::DtWidthType width) {
    // ICU counts months from 0, the settings from 1. The standalone form is the name as it stands
    // by itself, which in some languages differs from the one used within a date.
    return nameIn(locale, month - 1, [width](const DateSymbols& symbols, std::int32_t& count) {
        return symbols.getMonths(count, DateSymbols::STANDALONE, width);
    });
}

// Day 1 is Monday.
std::string dayName(const icu::Locale& locale, int day, DateSymbols::DtWidthType width) {
    // ICU's array of weekdays has Sunday at 1 and nothing of use at 0. Monday, day 1, becomes 2;
    // Sunday, day 7, becomes 7 % 7 + 1 = 1.
    return nameIn(locale, day % 7 + 1, [width](const DateSymbols& symbols, std::int32_t& count) {
        return symbols.getWeekdays(count, DateSymbols::STANDALONE, width);
    });
}

std::string halfDay(const icu::Locale& locale, int half) {
    return nameIn(locale, half,
                  [](const DateSymbols& symbols, std::int32_t& count) { return symbols.getAmPmStrings(count); });
}

std::string firstDayOfWeek(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(locale, status));
    // ICU counts from Sunday as 1, the setting from Monday as 0: Monday is (2 + 5) % 7 = 0 and
    // Sunday (1 + 5) % 7 = 6.
    return U_SUCCESS(status) ? std::to_string((calendar->getFirstDayOfWeek() + 5) % 7) : "0";
}

std::string measurement(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    // "1" stands for the measures of the United States; metric and British ones both give "0".
    return yesNo(ulocdata_getMeasurementSystem(withRegion(locale).getName(), &status) == UMS_US);
}

// The character sets of texts that tell none, from the times of windows and before.
struct CodePages {
    // Two-letter codes with a space between them, so that a search for one code can't match across
    // two neighbours.
    std::string_view languages, script;  // without a script: all others
    const char *ansi, *oem;
};
// The first row that fits wins, so rows with a script must stay above those that take the same
// language without one: "sr" in Cyrillic gets 1251 and otherwise falls through to 1250, and "zh"
// gets 950 for Hant and otherwise 936.
constexpr CodePages AllCodePages[] = {
    {"sr uz az bs", "Cyrl", "1251", "866"},
    {"be bg kk ky mk mn ru tg tt uk", "", "1251", "866"},
    {"bs cs hr hu pl ro sk sl sq sr", "", "1250", "852"},
    {"el", "", "1253", "737"},
    {"az tr uz", "", "1254", "857"},
    {"he", "", "1255", "862"},
    {"ar fa ur", "", "1256", "720"},
    {"et lt lv", "", "1257", "775"},
    {"vi", "", "1258", "1258"},
    {"th", "", "874", "874"},
    {"ja", "", "932", "932"},
    {"ko", "", "949", "949"},
    {"zh", "Hant", "950", "950"},
    {"zh", "", "936", "936"},
};

const char* codePage(const icu::Locale& locale, const char* CodePages::*kind) {
    // The script is filled in where the name has none: "zh_TW" is taken as Hant and finds 950.
    const std::string language = locale.getLanguage(), script = withRegion(locale).getScript();
    constexpr CodePages Western{"", "", "1252", "850"};
    const auto pages = std::ranges::find_if(AllCodePages, [&](const CodePages& one) {
        // An empty language would be found in every row, hence the check; it gets the Western
        // pages, as does a language that no row lists.
        return !language.empty() && one.languages.find(language) != one.languages.npos &&
               (one.script.empty() || one.script == script);
    });
    return (pages == std::end(AllCodePages) ? Western : *pages).*kind;
}

using Symbols = icu::DecimalFormatSymbols;
using Names = icu::DateFormatSymbols;

// Each regional setting: its old name, the part of the user's region that it belongs to, and how it is found.
struct Setting {
    const char* name;
    const char* category;
    std::string (*value)(const icu::Locale&);
};
constexpr const char *Numbers = "LC_NUMERIC", *Money = "LC_MONETARY", *Times = "LC_TIME", *Words = "LC_MESSAGES",
                     *Characters = "LC_CTYPE";
// The category decides which environment variable supplies the locale, so amounts can follow one
// region and dates another. Some entries ignore the locale and give a fixed value.
const Setting Settings[] = {
    {"sDecimal", Numbers, [](auto& l) { return symbol(l, Symbols::kDecimalSeparatorSymbol); }},
    {"sThousand", Numbers, [](auto& l) { return symbol(l, Symbols::kGroupingSeparatorSymbol); }},
    {"sGrouping", Numbers, grouping},
    {"sList", Numbers,
     [](auto& l) -> std::string { return symbol(l, Symbols::kDecimalSeparatorSymbol) == "," ? ";" : ","; }},
    {"sNegativeSign", Numbers, [](auto&) -> std::string { return "-"; }},
    {"iNegNumber", Numbers, [](auto&) -> std::string { return "1"; }},
    {"iDigits", Numbers, [](auto&) -> std::string { return "2"; }},
    {"iLZero", Numbers, [](auto&) -> std::string { return "1"; }},
    {"iMeasure", Numbers, measurement},

    {"sMonDecimalSep", Money, [](auto& l) { return symbol(l, Symbols::kMonetarySeparatorSymbol); }},
    {"sMonThousandSep", Money, [](auto& l) { return symbol(l, Symbols::kMonetaryGroupingSeparatorSymbol); }},
    {"sMonGrouping", Money, grouping},
    {"sCurrency", Money, [](auto& l) { return currencyText(currencyCode(l), l, UCURR_SYMBOL_NAME); }},
    {"sIntlSymbol", Money, currencyCode},
    {"iCurrDigits", Money, [](auto& l) { return std::to_string(currencyDigits(currencyCode(l))); }},
    {"iCurrency", Money,
     [](auto& l) {
         return currencyForm(l, {"0", "1", "2", "3"});
     }},
    {"iNegCurr", Money,
     [](auto& l) {
         return currencyForm(l, {"1", "5", "9", "8"});
     }},
    {"iNegSignPosn", Money,
     [](auto& l) {
         return currencyForm(l, {"3", "1", "3", "1"});
     }},
    {"iPosSymPrecedes", Money, [](auto& l) { return yesNo(currencyPlace(l).before); }},
    {"iNegSymPrecedes", Money, [](auto& l) { return yesNo(currencyPlace(l).before); }},
    {"iPosSepBySpace", Money, [](auto& l) { return yesNo(currencyPlace(l).spaced); }},
    {"iNegSepBySpace", Money, [](auto& l) { return yesNo(currencyPlace(l).spaced); }},

    {"sShortDate", Times, shortDate},
    {"sLongDate", Times, longDate},
    {"sTimeFormat", Times, timeOfDay},
    {"sDate", Times, [](auto& l) { return separator(shortDate(l), "dMy", "/"); }},
    {"sTime", Times, [](auto& l) { return separator(timeOfDay(l), "hHms", ":"); }},
    {"iDate", Times, [](auto& l) { return dateOrder(shortDate(l)); }},
    {"iLDate", Times, longDateOrder},
    {"iTime", Times, [](auto& l) { return yesNo(timeOfDay(l).find('H') != std::string::npos); }},
    {"iTLZero", Times, [](auto& l) { return yesNo(timeOfDay(l).starts_with("HH") || timeOfDay(l).starts_with("hh")); }},
    {"s1159", Times, [](auto& l) { return halfDay(l, 0); }},
    {"s2359", Times, [](auto& l) { return halfDay(l, 1); }},
    {"iFirstDayOfWeek", Times, firstDayOfWeek},

    {"iAnsiCodePage", Characters, [](auto& l) -> std::string { return codePage(l, &CodePages::ansi); }},
    {"iOemCodePage", Characters, [](auto& l) -> std::string { return codePage(l, &CodePages::oem); }},
    {"sLanguage", Words, shortLanguage},
    {"sCountry", Money,
     [](auto& l) {
         // The country is named in the language of the same locale: "nl_NL" gives "Nederland".
         icu::UnicodeString text;
         return utf8(withRegion(l).getDisplayCountry(l, text));
     }},
};

// Names that end with a number: "sMonthName12", "sDayName1".
struct NumberedSetting {
    std::string_view name;
    std::string (*value)(const icu::Locale&, int number, Names::DtWidthType width);
    Names::DtWidthType width;
    // The highest number that has a name; the lowest is 1.
    int count;
};
constexpr NumberedSetting NumberedSettings[] = {
    {"sMonthName", monthName, Names::WIDE, 12},
    {"sAbbrevMonthName", monthName, Names::ABBREVIATED, 12},
    {"sDayName", dayName, Names::WIDE, 7},
    {"sAbbrevDayName", dayName, Names::ABBREVIATED, 7},
};

using LocaleOf = std::function<icu::Locale(const char* category)>;

std::optional<std::string> settingOf(std::string_view key, const LocaleOf& localeOf) {
    // Whole names are tried before a number is split off, as "s1159" and "s2359" contain digits
    // themselves.
    for (const auto& setting : Settings)
        if (equalIgnoringCase(setting.name, key)) return setting.value(localeOf(setting.category));
    // "sMonthName12" is split at 10 into "sMonthName" and 12. Without digits, or with a number too
    // large for an int, `number` stays 0 and no entry accepts it, nor does "sMonthName13" pass its
    // limit of 12.
    const auto digits = std::min(key.find_first_of("0123456789"), key.size());
    int number = 0;
    std::from_chars(key.data() + digits, key.data() + key.size(), number);
    for (const auto& setting : NumberedSettings)
        if (equalIgnoringCase(setting.name, key.substr(0, digits)) && number >= 1 && number <= setting.count)
            return setting.value(localeOf(Times), number, setting.width);
    return std::nullopt;
}

std::vector<Country> allCountries(const std::string& language) {
    std::vector<Country> all;
    const icu::Locale words(language.c_str());
    // ICU's list of two-letter codes ends with a null pointer.
    for (auto region = uloc_getISOCountries(); *region; ++region) {
        // "und" leaves the language open, and the likely one is then filled in: NL becomes
        // "nl_Latn_NL". That makes the symbol below the one written in the country itself, while
        // the names are in `language`.
        const auto locale = withRegion(icu::Locale("und", *region));
        const auto code = currencyCode(locale);
        if (code.empty()) continue;
        icu::UnicodeString name;
        all.push_back({.code = locale.getISO3Country(),
                       .name = utf8(locale.getDisplayCountry(words, name)),
                       .currency = code,
                       .currencyName = currencyText(code, words, UCURR_LONG_NAME),
                       .symbol = currencyText(code, locale, UCURR_SYMBOL_NAME),
                       .digits = currencyDigits(code)});
    }
    // The order follows the user's LC_COLLATE, which may be another locale than that of the names.
    std::ranges::sort(all, [](auto& a, auto& b) { return collate(a.name, b.name) < 0; });
    return all;
}

}  // namespace

namespace {

// Null where the locale has none.
const icu::Collator* collator(bool ignoreCase) {
    // Made once, at the first call, for the whole process; a later change of the environment has
    // no effect on the order. That keeps the keys of collationKey() comparable with each other.
    static const auto collators = [] {
        std::array<std::unique_ptr<icu::Collator>, 2> made;
        for (std::size_t i = 0; i < made.size(); ++i) {
            UErrorCode status = U_ZERO_ERROR;
            made[i].reset(icu::Collator::createInstance(icu::Locale(userLocaleName("LC_COLLATE").c_str()), status));
            // Secondary strength passes over case but still tells accents apart: "a" equals "A"
            // and not "á". Tertiary strength tells case apart too. The place in the array is the
            // value of `ignoreCase`.
            if (made[i]) made[i]->setStrength(i == 0 ? icu::Collator::TERTIARY : icu::Collator::SECONDARY);
        }
        return made;
    }();
    return collators[ignoreCase].get();
}

}  // namespace

int collate(std::string_view left, std::string_view right, bool ignoreCase) {
    const icu::Collator* order = collator(ignoreCase);
    // Without a collator the plain comparisons take over, so there is always an order.
    if (order == nullptr) return ignoreCase ? compareIgnoringCase(left, right) : compare(left, right);
    const auto piece = [](std::string_view text) {
        return icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size()));
    };
    UErrorCode status = U_ZERO_ERROR;
    return order->compareUTF8(piece(left), piece(right), status);
}

// Comparing two keys byte by byte gives the order that collate() gives with case counted, which
// saves work when the same texts are compared often. The key is binary and ends with a zero byte;
// without a collator it is the text itself.
std::string collationKey(std::string_view text) {
    const icu::Collator* order = collator(false);
    if (order == nullptr) return std::string(text);
    const icu::UnicodeString characters =
        icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())));
    // A first guess: "abc" gets 3 * 2 + 8 = 14 bytes.
    std::string key(text.size() * 2 + 8, '\0');
    const auto write = [&] {
        return order->getSortKey(characters, reinterpret_cast<std::uint8_t*>(key.data()),
                                 static_cast<std::int32_t>(key.size()));
    };
    // ICU returns the length it needs even when the buffer is too small. The resize then either
    // cuts off the unused end or makes room, and in the second case the key has to be written
    // again in full.
    const auto length = static_cast<std::size_t>(write());
    const bool fitted = length <= key.size();
    key.resize(length);
    if (!fitted) write();
    return key;
}

// Goes by LC_ALL, LC_CTYPE and LANG, in that order; "C" and "POSIX" count as no region.
bool hasRegion() {
    return !ownLocaleName(Characters).empty();
}

std::optional<std::string> localeValue(std::string_view name) {
    // An entry in locale.ini wins, also for a name that the tables don't have.
    if (auto own = IniFile("locale.ini").get("intl", name)) return own;
    return settingOf(name, [](const char* category) { return icu::Locale(userLocaleName(category).c_str()); });
}

// The language alone: "nl" for "nl_NL", and "en" when the user set nothing.
std::string messageLanguage() {
    return icu::Locale(userLocaleName(Words).c_str()).getLanguage();
}

std::optional<Locale> Locale::find(std::string_view name) {
    // Brings the name into ICU's form, "nl-nl" to "nl_NL", because the comparison with the
    // available locales is exact. The result keeps this form, without the script that may have
    // been added for the search.
    const auto locale = icu::Locale::createCanonical(std::string(name).c_str());
    std::int32_t count = 0;
    const auto* available = icu::Locale::getAvailableLocales(count);
    const auto known = [&](const icu::Locale& sought) {
        return std::find(available, available + count, sought) != available + count;
    };
    // "zh-CN" is kept as "zh-Hans-CN".
    return known(locale) || known(withRegion(locale)) ? std::optional(Locale(locale.getName())) : std::nullopt;
}

std::optional<Locale> Locale::find(std::uint32_t identifier) {
    std::array<char, ULOC_FULLNAME_CAPACITY> name{};
    UErrorCode status = U_ZERO_ERROR;
    uloc_getLocaleForLCID(identifier, name.data(), name.size(), &status);
    // Goes through the search by name, so an identifier that ICU can translate still gives nothing
    // when that locale isn't available.
    return U_SUCCESS(status) && name[0] ? find(name.data()) : std::nullopt;
}

Locale Locale::user() {
    // Takes the name from the numbers category and uses it for everything, so its values can
    // differ from those of localeValue(), which follows each category and locale.ini.
    return Locale(userLocaleName(Numbers));
}

std::vector<std::string> Locale::names() {
    std::vector<std::string> all;
    std::int32_t count = 0;
    const auto* available = icu::Locale::getAvailableLocales(count);
    for (std::int32_t i = 0; i < count; ++i) all.push_back(Locale(available[i].getName()).name());
    return all;
}

// "nl_NL" is given as "nl-nl", a form that find() accepts again.
std::string Locale::name() const {
    auto text = toLower(name_);
    std::ranges::replace(text, '_', '-');
    return text;
}

// The Windows number of the locale, 1033 for "en_US"; 0 when ICU knows none.
std::uint32_t Locale::identifier() const {
    return uloc_getLCID(name_.c_str());
}

std::optional<std::string> Locale::value(std::string_view key) const {
    // The category is ignored: dates, money and numbers all come from this one locale.
    return settingOf(key, [this](const char*) { return icu::Locale(name_.c_str()); });
}

// Null when the region isn't in the list, for instance because it has no currency.
const Country* Locale::country() const {
    return findCountry(regionCode(name_));
}

std::span<const Country> countries() {
    // Guards both the search in the map and the filling of a list. The span stays valid after the
    // lock is gone, because a map doesn't move its elements when others are added and a filled
    // list isn't changed again.
    static std::mutex mutex;
    static std::map<std::string, std::vector<Country>> inLanguage;
    const auto language = userLocaleName(Words);
    const std::lock_guard lock(mutex);
    auto& all = inLanguage[language];
    if (all.empty()) all = allCountries(language);
    return all;
}

const Country* findCountry(std::string_view code) {
    const auto all = countries();
    const auto found = std::ranges::find_if(all, [&](auto& country) { return equalIgnoringCase(country.code, code); });
    // Points into the lists that countries() keeps, so the pointer stays good while the process
    // runs and the caller doesn't own it.
    return found == all.end() ? nullptr : &*found;
}

// The country of the money category, so LC_MONETARY=de_DE gives the entry for "DEU" whatever the
// language of messages is.
const Country* defaultCountry() {
    return findCountry(regionCode(userLocaleName(Money)));
}

}  // namespace platform
