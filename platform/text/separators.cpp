/*
 * Reads the decimal and list signs from the suite's settings or from the region, and carries
 * numbers between C's notation and one with another decimal sign. What neither source has falls
 * back to "." and ",". Both directions of the conversion go through one helper, which changes the
 * first occurrence and leaves later ones.
 */
#include "platform/text/separators.h"

#include <charconv>

#include "platform/settings/userconfiguration.h"
#include "platform/text/text.h"

namespace platform {
namespace {

std::string replaced(std::string_view text, std::string_view old, std::string_view now) {
    std::string result(text);
    if (const std::size_t at = old.empty() ? text.npos : text.find(old); at != text.npos)
        result.replace(at, old.size(), now);
    return result;
}

}  // namespace

Separators suiteSeparators() {
    const UserConfiguration user(SettingsRoot::User);
    return {user.text("LocaleUsage", "SuiteCachedDecimalSeparator", "."),
            user.text("LocaleUsage", "SuiteCachedListSeparator", ",")};
}

Separators regionSeparators() {
    const Separators plain;
    return {localeValue("sDecimal").value_or(plain.decimal), localeValue("sList").value_or(plain.list)};
}

PlainSign plainSign(std::string_view text) {
    constexpr std::pair<std::string_view, char> Signs[] = {
        {"\u00A0", ' '}, {"\u202F", ' '}, {"\u2009", ' '}, {"\u2019", '\''}};
    for (const auto& [sign, plain] : Signs)
        if (text.starts_with(sign)) return {plain, sign.size()};
    return text.empty() ? PlainSign() : PlainSign{text[0], 1};
}

double numberFrom(std::string_view text, std::string_view decimal) {
    std::string plain(trim(text));
    if (decimal != ".") {
        // Here "." can't be the decimal sign, yet from_chars would take it for one: "1.5" read
        // with "," is cut to "1".
        plain.resize(std::min(plain.size(), plain.find('.')));  // no part of this number
        plain = replaced(plain, decimal, ".");
    }
    if (plain.starts_with('+')) plain.erase(0, 1);
    double value = 0;
    // from_chars heeds no locale and leaves `value` alone when it fails, so a text without a
    // number gives 0.
    std::from_chars(plain.data(), plain.data() + plain.size(), value);
    return value;
}

std::string withDecimalSign(std::string_view number, std::string_view decimal) {
    return replaced(number, ".", decimal);
}

}  // namespace platform
