/*
 * Turns errno into a Failure with a readable text.
 */
#include "platform/result.h"

#include <cerrno>
#include <cstring>

namespace platform {

Failure systemFailure(const std::string& doing, const std::string& what) {
    // Copied first: building the text may change errno.
    int number = errno;
    return {number, "Can't " + doing + " " + what + ": " + std::strerror(number)};
}

}  // namespace platform
