/*
 * Replaces places such as "%1" by values, in one run or until none is left. The single run builds
 * a new string and so doesn't look at what it has put in; the repeated one edits its string and
 * goes over it again. Both find a value by the sign's position in `Signs`, so "%A" takes the
 * tenth.
 */
#include "platform/text/substitute.h"

#include <stdexcept>

namespace platform {
namespace {

constexpr std::string_view Signs = "123456789ABCDEFG";

std::string valueOf(std::size_t place, std::span<const std::string> values) {
    return place < values.size() ? values[place] : std::string();
}

}  // namespace

std::string substitute(std::string_view text, std::span<const std::string> values) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::size_t place = text[i] == '%' && i + 1 < text.size() ? Signs.find(text[i + 1]) : Signs.npos;
        if (place == Signs.npos)
            result += text[i];
        else {
            result += valueOf(place, values);
            ++i;
        }
    }
    return result;
}

std::string substituteAll(std::string_view text, std::span<const std::string> values) {
    // The last pass must find nothing, so at most 15 passes may replace something.
    constexpr int MostPasses = 16;
    std::string result(text);
    for (int pass = 0; pass < MostPasses; ++pass) {
        bool found = false;
        for (std::size_t place = Signs.size(); place-- > 0;) {
            const std::string sign{'%', Signs[place]}, value = valueOf(place, values);
            // Going on behind the value keeps "a%1" put in for "%1" from looping here; the next
            // pass meets it.
            for (std::size_t at = 0; (at = result.find(sign, at)) != result.npos; at += value.size()) {
                result.replace(at, sign.size(), value);
                found = true;
            }
        }
        if (!found) return result;
    }
    std::string reason = "Filling in the places of a text doesn't end. text=" + std::string(text);
    for (std::size_t place = 0; place < Signs.size(); ++place)
        reason += std::string(" p") + Signs[place] + "=" + valueOf(place, values);
    throw std::logic_error(reason);
}

}  // namespace platform
