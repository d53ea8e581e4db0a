/*
 * Pairs a locale with the choice whether the user's own settings go before it, and looks values up
 * accordingly.
 */
#include "client/support/region.h"

#include "client/support/rendition.h"

namespace support {

Region Region::user() {
    // An empty mode, as when no ini file is named, also lets the user's own settings count.
    return {platform::Locale::user(), localeMode() != "0"};
}

std::optional<Region> Region::find(std::string_view name) {
    auto locale = platform::Locale::find(name);
    // A locale that was asked for speaks for itself, without the user's own settings.
    return locale ? std::optional(Region(std::move(*locale), false)) : std::nullopt;
}
std::optional<Region> Region::find(std::uint32_t identifier) {
    auto locale = platform::Locale::find(identifier);
    return locale ? std::optional(Region(std::move(*locale), false)) : std::nullopt;
}

std::string Region::value(std::string_view key, std::string_view plain) const {
    if (!locale_) return std::string(plain);
    return (hasOwnSettings_ ? platform::localeValue(key) : locale_->value(key)).value_or("");
}

}  // namespace support
