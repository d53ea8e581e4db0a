// Streams within a compound file, the small file system that Excel keeps its workbooks in.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tables {

// The first stream of one of these names (in ASCII); nothing when there is none or the file is damaged.
std::optional<std::string> compoundStream(std::string_view file, std::initializer_list<std::string_view> names);

}  // namespace tables
