// Comparing and replacing parts of a text. Nothing begins or ends with an empty text.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace support {

bool beginsWith(std::string_view text, std::string_view start, bool matchCase = true);
bool endsWith(std::string_view text, std::string_view end, bool matchCase = true);
// From the left; what was put in isn't looked at again.
std::string replaceAll(std::string_view text, std::string_view find, std::string_view replacement);
// A character by its number in Unicode.
void appendCharacter(std::string& text, std::uint32_t code);

}  // namespace support
