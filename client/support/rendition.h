// What an installation says of itself, beside the programs: "rendition.cfg" names an ini file, and that one tells where
// regional settings come from.
#pragma once

#include <string>
#include <string_view>

namespace support {

// The value of a key in a settings file, `fallback` without one. This reader takes more than platform::IniFile does: a
// section or key counts when the one sought begins with it, and a section doesn't end where the next one begins.
std::string configValue(const std::string& path, std::string_view section, std::string_view key,
                        std::string_view fallback = {});

// Beside the programs, as rendition.cfg in `folder` names it; empty when it names none.
std::string renditionFile(const std::string& folder);

// To whom the program belongs, as the installation noted it: in the section "Rendition" of rendition.dat, in the folder
// above the programs. Without that the user is whoever is logged in, and the company is empty.
std::string registeredUser();
std::string registeredCompany();

// "0": the user's regional settings are those of his locale, whatever else he has set.
std::string localeMode();

}  // namespace support
