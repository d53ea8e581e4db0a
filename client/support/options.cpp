#include "client/support/options.h"

#include "platform/settings/settings.h"

namespace support {

std::int64_t reportOption(std::string_view key, std::int64_t fallback) {
    return platform::IniFile("quellmark.ini").number("Quellmark Report Options", key, fallback);
}

}  // namespace support
