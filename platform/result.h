// Result<T, E>: the value of an operation, or what went wrong. The one way in which the layers of platform/ fail.
//
// TRY(operation) is the operation's value. When it failed, the function around it returns the failure:
//
//     const std::string text = TRY(readFile(path));
//     TRY(file.commit());
//
// It stands alone or is the whole value of a variable: what else a statement has made so far wouldn't be cleaned up.
#pragma once

#include <string>
#include <type_traits>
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

// What TRY needs to know of a type: whether it stands for a failure, what a function returns then, and the value.
// This form is for types without a value, such as the builder's Outcome.
template <class Outcome>
struct Tried {
    static bool failed(const Outcome& outcome) { return outcome.failed(); }
    static Outcome failure(Outcome& outcome) { return std::move(outcome); }
    static void value(const Outcome&) {}
};
template <class T, class E>
struct Tried<tl::expected<T, E>> {
    static bool failed(const Result<T, E>& result) { return !result; }
    static tl::unexpected<E> failure(Result<T, E>& result) { return tl::unexpected<E>(std::move(result.error())); }
    static T value(Result<T, E>& result) {
        if constexpr (!std::is_void_v<T>) return std::move(*result);
    }
};

}  // namespace platform

#define TRY(operation)                                                  \
    ({                                                                  \
        auto tried = (operation);                                       \
        using TriedType = platform::Tried<decltype(tried)>;             \
        if (TriedType::failed(tried)) return TriedType::failure(tried); \
        TriedType::value(tried);                                        \
    })
