// Texts in UTF-8: characters, comparison, code pages, and what the user's region writes how.
//
// A text that is no valid UTF-8 never fails: each wrong byte counts as one character.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/result.h"

namespace platform {

bool validUtf8(std::string_view text);
std::size_t characterCount(std::string_view text);
// Bytes of the character that begins at `position`; 0 at the end.
std::size_t characterLength(std::string_view text, std::size_t position);
// The longest start of `text` with at most `bytes` bytes that doesn't split a character.
std::string_view cutAtCharacter(std::string_view text, std::size_t bytes);

std::string toLower(std::string_view text);
std::string toUpper(std::string_view text);
std::string_view trim(std::string_view text);

// Byte order.
int compare(std::string_view left, std::string_view right);
// Without regard to case, the same in every locale.
int compareIgnoringCase(std::string_view left, std::string_view right);
bool equalIgnoringCase(std::string_view left, std::string_view right);
// As the user's language sorts.
int collate(std::string_view left, std::string_view right, bool ignoreCase = false);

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
    explicit CodePage(void* converter) : converter_(converter) {}
    void* converter_;
};

// A regional setting of the user's locale, by its old name: "sDecimal", "sThousand", "sList", "iDate", "sDate",
// "sShortDate", "sLongDate", "sTime", "iTime", "s1159", "s2359", "sCurrency", "iCurrency", "iNegCurr", "iCurrDigits",
// "iDigits", "iLZero", "iNegNumber", "sGrouping", "iCountry", "sCountry", "sLanguage", "iFirstDayOfWeek",
// "sMonthName1".."12", "sAbbrevMonthName1".."12", "sDayName1".."7", "sAbbrevDayName1".."7" (1 is Monday). The settings
// file locale.ini, section "intl", goes before the locale. Unknown names give nothing.
std::optional<std::string> localeValue(std::string_view name);

struct Country {
    std::string code;  // three letters
    std::string name;
    std::string currency;      // three letters
    std::string currencyName;
    std::string symbol;
    unsigned digits = 2;
};
// All countries with a currency, by name.
std::span<const Country> countries();
// The country of the user's locale; null when it names none.
const Country* defaultCountry();

}  // namespace platform
