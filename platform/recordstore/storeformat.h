// What a file holds, for those who don't know yet.
#pragma once

#include <string>

namespace recordstore {

// By its first bytes, whatever its name says.
bool isStore(const std::string& path);

}  // namespace recordstore
