// Where the data server finds its settings.
#pragma once

#include <string>

#include "platform/settings/settings.h"

namespace qmds {

inline constexpr const char* DataServerSection = "Quellmark DataServer";

// The suite's ini file: the edition's own beside its programs, else the one that the settings folders hold. Looked up
// once, then kept.
const std::string& iniFileName();
platform::IniFile iniFile();
// The same file for programs that lie in `programFolder`.
std::string findIniFile(const std::string& programFolder);
// The settings key of the suite's configuration.
const std::string& configurationKey();

}  // namespace qmds
