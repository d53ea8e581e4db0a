// Result<T, E>: the value of an operation, or what went wrong. The one way in which the layers of platform/ fail.
#pragma once

#include <string>
#include <utility>

#include <tl/expected.hpp>

namespace platform {

// A failure of the machine: the system's error number (errno, or the library's own) and a text that says what
// happened, to what, and what to do.
struct Failure {
    int number = 0;
    std::string text;
};

template <class T, class E = Failure>
using Result = tl::expected<T, E>;

template <class E>
tl::unexpected<std::decay_t<E>> fail(E&& error) {
    return tl::unexpected<std::decay_t<E>>(std::forward<E>(error));
}

// The failure of a system call that has just set errno: "Can't <doing> <what>: <reason>".
Failure systemFailure(const std::string& doing, const std::string& what);

}  // namespace platform
