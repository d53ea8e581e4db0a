// Reads a file of exported settings into the settings:
//
//     Windows Registry Editor Version 5.00            or REGEDIT4
//
//     [HKEY_LOCAL_MACHINE\Software\Mirvane\Suite]     makes the key; [-HKEY...] deletes it with all below
//     "Owner"="Ann"                                   @= is the value without a name, "Owner"=- deletes one
//     "Seats"=dword:0000000a
//     "Mark"=hex:01,02,\                              goes on in the next line; hex(2): is a text
//       03
//
// A file with anything else in it changes nothing.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/settings/settings.h"

namespace installer {

struct StepRun;

struct ImportedLine {
    std::string key;
    bool deletes = false;  // the key, or the value when there is a name
    std::optional<std::string> name;
    platform::SettingsValue value;
};
// Nothing when the text isn't such a file.
std::optional<std::vector<ImportedLine>> parseSettingsFile(std::string_view bytes);

// Notes what takes back all that was written.
bool importSettings(const std::string& file, const StepRun& run);

}  // namespace installer
