// Numbers as users type them, in the way of their region.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "client/support/region.h"

namespace formats {

struct TypedNumber {
    double value = 0;
    std::string meant;  // how the region writes it, where the user wrote something else: "1,2,3" for 123. Ask him
};

// Nothing for what is no number there.
std::optional<TypedNumber> parseNumber(std::string_view text, const support::Region& region);
// As a user of the region would type it; it is read as the same number.
std::string typedText(double value, const support::Region& region);
// With or without the region's currency.
std::optional<double> parseMoney(std::string_view text, const support::Region& region);

}  // namespace formats
