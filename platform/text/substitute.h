// Fills the places of a message: "%1" to "%9", then "%A" to "%G".
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace platform {

// What is filled in is never searched for further places. Places without a value become empty.
std::string substitute(std::string_view text, std::span<const std::string> values);

// The same until no place is left, so that values may have places of their own. Throws std::logic_error when that
// never ends.
std::string substituteAll(std::string_view text, std::span<const std::string> values);

}  // namespace platform
