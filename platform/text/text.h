// Texts in UTF-8: characters, comparison, code pages, and what the user's region writes how.
//
// A text that is no valid UTF-8 never fails: each wrong byte counts as one character.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/result.h"

namespace platform {

bool validUtf8(std::string_view text);
std::size_t characterCount(std::string_view text);
// Bytes of the character that begins at `position`; 0 at the end.
std::size_t characterLength(std::string_view text, std::size_t position);
// The longest start of `text` with at most `bytes` bytes that doesn't split a character.
std::string_view cutAtCharacter(std::string_view text, std::size_t bytes);

// The last place behind the start and up to `most` bytes where a line may end, as the text's language has it; 0 for none.
std::size_t lastLineEnd(std::string_view text, std::size_t most);

std::string toLower(std::string_view text);
std::string toUpper(std::string_view text);
std::string_view trim(std::string_view text);
// A number as it was typed in: 15 digits, or 16 when it has more. "." stands before its decimals in every locale.
std::string numberText(double value);

// Byte order.
int compare(std::string_view left, std::string_view right);
// Without regard to case, the same in every locale.
int compareIgnoringCase(std::string_view left, std::string_view right);
bool equalIgnoringCase(std::string_view left, std::string_view right);
// As the user's language sorts.
int collate(std::string_view left, std::string_view right, bool ignoreCase = false);
// Bytes that compare as the texts collate, for sorting many of them.
std::string collationKey(std::string_view text);

// A character set, by name ("windows-1252") or by number (1252, 850, 65001).
class CodePage {
  public:
    static Result<CodePage> open(std::string_view name);
    static Result<CodePage> open(unsigned number);
    CodePage(CodePage&&) noexcept;
    CodePage& operator=(CodePage&&) noexcept;
    ~CodePage();

    std::string toUtf8(std::string_view bytes) const;
    // Characters that the set lacks become "?".
    std::string fromUtf8(std::string_view text) const;

  private:
    struct Converter;
    explicit CodePage(std::unique_ptr<Converter> converter);
    std::unique_ptr<Converter> converter_;
};

// A regional setting of the user's locale, by its old name, whatever its case. The settings file locale.ini, section
// "intl", goes before the locale. Unknown names give nothing. Read once what a loop needs.
//   numbers    sDecimal sThousand sGrouping sList sNegativeSign iNegNumber iDigits iLZero iMeasure
//   currency   sCurrency sIntlSymbol sMonDecimalSep sMonThousandSep sMonGrouping iCurrDigits iCurrency iNegCurr
//              iNegSignPosn iPosSymPrecedes iNegSymPrecedes iPosSepBySpace iNegSepBySpace
//   dates      sShortDate sLongDate sDate iDate iLDate iFirstDayOfWeek (0 is Monday) sMonthName1..12
//              sAbbrevMonthName1..12 sDayName1..7 (1 is Monday) sAbbrevDayName1..7
//   times      sTimeFormat sTime iTime iTLZero s1159 s2359
//   region     sCountry sLanguage ("ENU")
std::optional<std::string> localeValue(std::string_view name);

struct Country;

// One region's settings, whatever the user's are.
class Locale {
  public:
    static Locale user();
    // "de-DE", "en-us" or "fr_CA"; by identifier: 0x0407.
    static std::optional<Locale> find(std::string_view name);
    static std::optional<Locale> find(std::uint32_t identifier);
    static std::vector<std::string> names();

    std::string name() const;  // in lower case: "de-de"
    std::uint32_t identifier() const;
    std::optional<std::string> value(std::string_view key) const;  // the names of localeValue
    const Country* country() const;                                // null when it names none

  private:
    explicit Locale(std::string name) : name_(std::move(name)) {}
    std::string name_;
};

struct Country {
    std::string code;  // three letters
    std::string name;
    std::string currency;  // three letters
    std::string currencyName;
    std::string symbol;
    unsigned digits = 2;
};
// All countries with a currency, by name.
std::span<const Country> countries();
const Country* findCountry(std::string_view code);
// The country of the user's locale; null when it names none.
const Country* defaultCountry();

}  // namespace platform
