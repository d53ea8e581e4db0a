// What went wrong with a cube.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

namespace cube {

enum class Cause : std::uint8_t {
    Unreadable = 0,    // the state of the cube can't be read
    Incompatible = 1,  // the report was made for another cube
    Cancelled = 2,     // by the user, or he has been told already: nothing more to show
    NotOpened = 4,     // not found, or it can't be opened
    NoMeasures = 6,    // the dimension of the measures is missing
    ServerFailed = 7,  // the data server refused or failed; `number` is its error
    Empty = 10,        // no dimension or no measure that this user may see
    Unusable = 11,     // marked invalid or failed; `number` is the cube's state
};

// Its text says what happened and to what, never with a password.
class CubeError : public std::runtime_error {
  public:
    CubeError(Cause cause, std::uint32_t number, const std::string& text)
        : std::runtime_error(text), cause(cause), number(number) {}

    Cause cause;
    std::uint32_t number;
};

}  // namespace cube
