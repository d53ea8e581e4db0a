/*
 * Parses what was typed by the user's region and returns the number, unless the field had to
 * refuse it.
 */
#include "client/windows/dialogs/typedfield.h"

#include <utility>

#include "client/formats/typednumber.h"
#include "desktop/dialogs/ask.h"

namespace windows {

std::optional<double> typedNumber(QWidget& field, std::string& text, const std::string& refusal) {
    const auto typed = formats::parseNumber(text, support::Region::user());
    if (typed && typed->meant.empty()) return typed->value;
    if (!typed) {
        desktop::refuseValue(field, refusal);
    } else {
        // The message needs both texts: “1,5” as it was typed, and the 15 that replaces it.
        const std::string before = std::exchange(text, typed->meant);
        desktop::refuseValue(field, "“" + before + "” means " + text + " here.", "Go on if that is right.");
    }
    return {};
}

}  // namespace windows
