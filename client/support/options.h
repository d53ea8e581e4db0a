// Options of reports that an administrator sets in quellmark.ini, section "Quellmark Report Options".
#pragma once

#include <cstdint>
#include <string_view>

namespace support {

std::int64_t reportOption(std::string_view key, std::int64_t fallback = 0);

}  // namespace support
