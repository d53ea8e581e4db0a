// How numbers, money, dates and times are written somewhere: the user's own way, or that of one locale.
//
// A small value. Whoever formats is given one; the process has no current region.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/text/text.h"

namespace support {

class Region {
  public:
    // What the user has set goes before his locale, unless the installation forbids it: see localeMode().
    static Region user();
    static std::optional<Region> find(std::string_view name);     // "de-DE"
    static std::optional<Region> find(std::uint32_t identifier);  // 0x0407
    // Nowhere: values are written in the plain way that each formatter tells.
    static Region none() { return {std::nullopt, false}; }

    // A setting by a name that platform::localeValue knows; empty when there is none. `plain`: what is used nowhere.
    // Ask once before a loop.
    std::string value(std::string_view key, std::string_view plain = {}) const;
    // "de-de"; empty nowhere.
    std::string name() const { return locale_ ? locale_->name() : std::string(); }

  private:
    Region(std::optional<platform::Locale> locale, bool hasOwnSettings)
        : locale_(std::move(locale)), hasOwnSettings_(hasOwnSettings) {}

    std::optional<platform::Locale> locale_;
    bool hasOwnSettings_;
};

}  // namespace support
