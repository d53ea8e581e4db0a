// Settings of the suite's tools, in sections of numbers and texts, for the user or for the machine.
//
// They lie in the settings tree below "Software\company\edition\Framewell". Company and edition are what rendition.cfg
// in the program directory says, else "Mirvane" and "FramewellDefaultRendition".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/settings/settings.h"

namespace platform {

inline constexpr char ProductName[] = "Framewell";

class UserConfiguration {
  public:
    explicit UserConfiguration(SettingsRoot root) : tree_(root) {}

    // What is missing or of another type gives the fallback.
    std::uint32_t number(std::string_view section, std::string_view entry, std::uint32_t fallback = 0) const;
    std::string text(std::string_view section, std::string_view entry, std::string_view fallback = {}) const;

    Result<void> set(std::string_view section, std::string_view entry, std::uint32_t value);
    Result<void> set(std::string_view section, std::string_view entry, std::string_view text);
    // Removing what isn't there succeeds.
    Result<void> remove(std::string_view section, std::string_view entry);
    Result<void> removeSection(std::string_view section);

    static std::string company();
    static std::string edition();

  private:
    SettingsTree tree_;
};

}  // namespace platform
