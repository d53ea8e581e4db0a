// What a text model says of ids, with the files that it includes; found without reading its statements.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

namespace engine {

struct GivenIds {
    bool any = false;
    std::uint32_t highest = 0;  // of ten digits, but for stamps
};

GivenIds idsIn(std::FILE* file);  // which stays where it was
GivenIds idsIn(std::string_view text);

// The file that a model names behind "Use". One without a folder lies in the folder for models.
std::string includedPath(std::string name);

}  // namespace engine
