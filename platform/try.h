// TRY(operation) is the operation's value. When it failed, the function around it returns the failure:
//
//     const std::string text = TRY(readFile(path));
//     TRY(file.commit());
//
// It stands alone or is the whole value of a variable: what else a statement has made so far wouldn't be cleaned up.
#pragma once

#include <type_traits>
#include <utility>

#include "platform/result.h"

namespace platform {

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
