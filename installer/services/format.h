// Fills the places of a text with values.
//
//     format("Copied %1s to %2s.\n", {source, target})
//     format("%d files in \"%s\"", {12, folder})
//
// A text in which "%1" stands has numbered places: "%1s", "%2d", "%3ld". Any other takes its values in their order, at
// "%s", "%d" and "%ld"; "%%" is a "%". Texts come from files, so nothing else is a place, and one without a value stays
// as it is written.
#pragma once

#include <concepts>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

namespace installer {

class Value {
  public:
    Value(std::string_view text) : text_(text) {}
    Value(const std::string& text) : text_(text) {}
    Value(const char* text) : text_(text) {}
    template <std::integral Number>
    Value(Number number) : text_(std::to_string(number)) {}
    const std::string& text() const { return text_; }

  private:
    std::string text_;
};
using Values = std::initializer_list<Value>;

std::string format(std::string_view text, std::span<const Value> values);
inline std::string format(std::string_view text, Values values) {
    return format(text, std::span(values.begin(), values.size()));
}

}  // namespace installer
