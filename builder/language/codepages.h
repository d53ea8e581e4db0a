// The character sets of text files that are no UTF-8: what users call ANSI, and OEM for files from DOS. The settings
// "AnsiCodePage" and "OemCodePage" of the builder's ini file name them; they begin as the user's region has them.
#pragma once

#include <cstdint>

namespace language {

enum class FileCharacters : std::uint8_t { Ansi, Oem };

unsigned codePageOf(FileCharacters characters);
// Writes the region's into the ini file where that has none, as scripts that run at night have no region.
void keepCodePages();

}  // namespace language
