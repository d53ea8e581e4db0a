/*
 * Fills texts in one of two ways, chosen by whether "%1" stands in the text. The numbered way
 * first collects the places and then builds the result from the pieces between them; the other
 * does both in one pass. What a value holds is copied as it is, so a "%s" inside a value is never
 * taken for a place.
 */
#include "installer/services/format.h"

#include <algorithm>
#include <vector>

namespace installer {
namespace {

// Letters of the place's type behind a "%" or its number; 0: this is no place.
std::size_t typeLength(std::string_view text) {
    if (text.starts_with("ld")) return 2;
    return text.starts_with('s') || text.starts_with('d') ? 1 : 0;
}

std::string formatNumbered(std::string_view text, std::span<const Value> values) {
    struct Place {
        std::size_t start, length;
        char number;
    };
    std::vector<Place> places;
    for (std::size_t at = text.find('%'); at != text.npos; at = text.find('%', at + 1)) {
        // A backslash in front keeps a "%" from being a place, and the backslash stays in the
        // result. A place needs at least a number and a type behind the "%".
        if ((at > 0 && text[at - 1] == '\\') || at + 2 >= text.size()) continue;
        if (const std::size_t type = typeLength(text.substr(at + 2))) {
            places.push_back({at, 2 + type, text[at + 1]});
            at += 1 + type;
        }
    }
    const std::size_t count = std::min(values.size(), places.size());
    std::string result;
    std::size_t done = 0;
    for (const Place& place : places) {
        result += text.substr(done, place.start - done);
        done = place.start + place.length;
        const int number = place.number - '0';
        if (number >= 1 && number <= 9 && static_cast<std::size_t>(number) <= count)
            result += values[number - 1].text();
        else
            (result += '%').append(1, place.number) += 's';
    }
    return result += text.substr(done);
}

std::string formatInOrder(std::string_view text, std::span<const Value> values) {
    std::string result;
    auto value = values.begin();
    for (std::size_t at = 0; at < text.size(); ++at) {
        const std::string_view behind = text.substr(at + 1);
        const std::size_t type = text[at] == '%' ? typeLength(behind) : 0;
        if (type && value != values.end()) {
            result += value++->text();
            // Passes over the type only; the loop's own step takes the "%". For "%ld" that is 2 +
            // 1.
            at += type;
        } else {
            result += text[at];
            // "%%" gives one "%": the first is copied and the second passed over.
            if (text[at] == '%' && behind.starts_with('%')) ++at;
        }
    }
    return result;
}

}  // namespace

std::string format(std::string_view text, std::span<const Value> values) {
    return text.find("%1") == text.npos ? formatInOrder(text, values) : formatNumbered(text, values);
}

}  // namespace installer
