/*
 * Builds the list of number formats from two message texts and writes patterns with the signs of
 * the user's region. A pattern is kept twice: with '^' to tell where decimals come, and without it
 * as the stored form.
 */
#include "builder/windows/sheets/shared/numberformat.h"

#include <cstdlib>

#include "builder/windows/sheets/shared/texts.h"
#include "platform/text/text.h"

namespace windows {

const std::vector<NumberFormatChoice>& numberFormats() {
    // Made at the first call and kept, so references and iterators into it stay valid for callers.
    static const std::vector<NumberFormatChoice> formats = [] {
        // The first entry has three empty texts and stands for the general format, which puts the
        // first pattern at place 1.
        std::vector<NumberFormatChoice> made{{}};
        const std::vector<std::string> patterns = entries(MessageId::ListFormats);
        const std::vector<std::string> examples = entries(MessageId::ListFormatExamples);
        // Patterns and examples are paired by place, so the second list must be at least as long
        // as the first.
        for (std::size_t i = 0; i < patterns.size(); ++i) {
            std::string stored = patterns[i];
            std::erase(stored, '^');
            made.push_back({std::move(stored), patterns[i], examples[i]});
        }
        return made;
    }();
    return formats;
}

NumberSigns NumberSigns::ofRegion() {
    const auto value = [](const char* name, const char* otherwise) {
        return platform::localeValue(name).value_or(otherwise);
    };
    return {.decimal = value("sDecimal", "."),
            .thousands = value("sThousand", ","),
            .moneyDecimal = value("sMonDecimalSep", "."),
            .moneyThousands = value("sMonThousandSep", ","),
            .currency = value("sCurrency", "$"),
            .currencyPlace = std::atoi(value("iCurrency", "0").c_str())};
}

std::string displayed(std::string_view pattern, unsigned decimals, const NumberSigns& signs) {
    // Looked up before the loop, because it decides which decimal and thousands signs are used.
    // With German signs and place 3, "$1,000^" and 2 decimals first give "1.000,00"; 3 is odd, so
    // the currency goes behind, and at least 2, so a blank comes between: "1.000,00 €".
    const bool money = pattern.find('$') != pattern.npos;
    std::string number;
    for (const char sign : pattern) switch (sign) {
            case '$':
                break;
            case '^':
                if (decimals > 0) number += (money ? signs.moneyDecimal : signs.decimal) + std::string(decimals, '0');
                break;
            case ',':
                number += money ? signs.moneyThousands : signs.thousands;
                break;
            case 'K':
                number += textOf(MessageId::Thousands);
                break;
            case 'M':
                number += textOf(MessageId::Millions);
                break;
            default:
                number += sign;
        }
    if (!money) return number;
    const char* between = signs.currencyPlace >= 2 ? " " : "";
    return signs.currencyPlace % 2 == 0 ? signs.currency + between + number : number + between + signs.currency;
}

}  // namespace windows
