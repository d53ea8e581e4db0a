// How the API's own work on queries ends: with a value, or with the error that the connection then keeps.
#pragma once

#include "dataserver/api/connection.h"
#include "platform/result.h"

namespace qmds::api {

template <class T = void>
using Result = platform::Result<T, Error>;
using platform::fail;

// For what gives its error, or None.
inline Result<> resultOf(Error error) {
    return error == Error::None ? Result<>() : fail(error);
}

// What the caller of an exported operation gets.
inline QmdsStatus statusOf(Connection& connection, const Result<>& result) {
    return result ? QmdsStatus{StatusOk} : connection.fail(result.error());
}

}  // namespace qmds::api
