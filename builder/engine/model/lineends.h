// Names stand on one line: the model's text format has no way to write a line end in them.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace engine {

// With a blank in place of each line end.
inline std::string onOneLine(std::string_view text) {
    std::string line(text);
    for (std::size_t at = 0; (at = line.find("\r\n", at)) != std::string::npos;) line.erase(at, 1);
    std::ranges::replace(line, '\n', ' ');
    return line;
}

}  // namespace engine
