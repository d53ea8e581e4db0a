// Paths as texts: nothing here looks at the disk, but for the current folder.
#pragma once

#include <string>
#include <string_view>

#include "platform/result.h"

namespace installer::paths {

std::string withSlashes(std::string_view path);  // "/" in place of "\"
std::string ensureSlash(std::string path);
std::string stripSlash(std::string path);  // "/" keeps it
bool isAbsolute(std::string_view path);
// Paths of another system, such as "C:\x" and "\\server\share". Taken as names they would make odd folders.
bool isForeign(std::string_view path);
std::string_view fileName(std::string_view path);
std::string_view folder(std::string_view path);  // ends in "/"; a bare name stays as it is

// Without "." and "..", step by step. "/" stays at the end where it was, and for ".".
std::string resolve(std::string_view absolute);
// The same from a base on, or from the current folder.
platform::Result<std::string> full(std::string_view path, std::string_view base = {});

}  // namespace installer::paths
