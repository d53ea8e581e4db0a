/*
 * Finds the range of a rule that holds a value, and tells whether a range hides.
 */
#include "client/formats/exceptionrule.h"

#include <algorithm>

#include "client/formats/style.h"

namespace formats {

bool ExceptionRange::hides() const {
    return isHiding || kindOfStyle(style) == StyleKind::Hidden;
}

// With ranges 0 to 10 and 10 to 20, the value 10 gives the first. NaN gives null.
const ExceptionRange* ExceptionRule::find(double value) const {
    const auto found = std::ranges::find_if(
        ranges, [value](const ExceptionRange& each) { return each.low <= value && value <= each.high; });
    return found == ranges.end() ? nullptr : &*found;
}

}  // namespace formats
