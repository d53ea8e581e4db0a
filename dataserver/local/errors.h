// How the driver's own functions fail: with a number, the place that it happened at, and what message texts put in.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "dataserver/messages/messages.h"
#include "platform/result.h"

namespace local {

using qmds::Error;
using qmds::Location;

struct DriverFailure {
    Error number = Error::None;
    Location location = Location::General;
    std::uint32_t detail = 0;
    std::string text;

    // Asked for something that isn't there: no failure, unless the caller needs it. Absent texts have always had a
    // number of their own.
    bool notFound() const {
        return number == Error::NotFound || (number == Error::NameNotFound && location == Location::Text);
    }
};

template <class T = void>
using Result = platform::Result<T, DriverFailure>;

inline tl::unexpected<DriverFailure> fail(Error number, Location location, std::uint32_t detail = 0,
                                          std::string text = {}) {
    return tl::unexpected<DriverFailure>(DriverFailure{number, location, detail, std::move(text)});
}
// Passes on what another function failed with.
template <class T>
tl::unexpected<DriverFailure> failed(Result<T>& result) {
    return tl::unexpected<DriverFailure>(std::move(result.error()));
}

// For a record that another one names: its absence is damage, and no answer to what was asked.
template <class T>
Result<T> existing(Result<T>&& found) {
    if (!found && found.error().notFound()) found.error().number = Error::WrongRecord;
    return std::move(found);
}
// For what may as well be absent: nothing then, instead of a failure.
template <class T>
Result<std::optional<T>> ifPresent(Result<T>&& found) {
    if (found) return std::optional<T>(std::move(*found));
    return found.error().notFound() ? Result<std::optional<T>>() : failed(found);
}
// What isn't there needn't be removed, and a record that isn't there leaves its place as it was.
inline Result<> ifPresent(Result<> removed) {
    return removed || removed.error().notFound() ? Result<>() : removed;
}

}  // namespace local
