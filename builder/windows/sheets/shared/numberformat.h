// The formats in which people see values, such as "$#,##0": which there are, and what they look like here. No widget.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace windows {

struct NumberFormatChoice {
    std::string stored;   // as the model keeps it; none: the values as they are
    std::string pattern;  // with "^" where decimals come
    std::string example;
};
const std::vector<NumberFormatChoice>& numberFormats();  // "General" first

// Signs of currencies and their places are those of the user's region.
struct NumberSigns {
    std::string decimal, thousands, moneyDecimal, moneyThousands, currency;
    int currencyPlace = 0;  // 0 before, 1 behind; 2 and 3 the same with a blank between
    static NumberSigns ofRegion();
};
std::string displayed(std::string_view pattern, unsigned decimals, const NumberSigns& signs);

}  // namespace windows
