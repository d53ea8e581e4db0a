// Streams within a compound file, a small file system in one file: old workbooks of Excel and archive reports are such.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

bool isCompoundFile(std::string_view bytes);
// Nothing when the file is damaged or has no such stream. Any thread may ask.
std::optional<std::string> readCompoundStream(std::string_view file, const char* name);

}  // namespace platform
