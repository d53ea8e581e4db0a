#include "client/cube/connection.h"

#include <algorithm>

#include "dataserver/messages/messages.h"

namespace cube {

namespace {

using qmds::Error;

// After these there is no connection any more.
bool meansLost(std::uint32_t number, bool isRemote) {
    constexpr Error gone[] = {Error::BadConnection,       Error::UnknownClient, Error::LibraryMissing,
                              Error::ExclusiveConnection, Error::DriverFailed,  Error::DriverUnusable,
                              Error::NoDefaultDriver};
    if (std::ranges::find(gone, Error(number)) != std::end(gone)) return true;
    // Of the driver for remote cubes: it can't reach the server, or the server ended the session.
    return isRemote && ((2001 <= number && number <= 2012) || (2052 <= number && number <= 2057));
}

// What the user must hear of, even where a text or record that can't be had is none: no memory, a driver that fails for
// reasons of its own, a search that is too wide, a server's notice.
constexpr std::uint32_t ToldAtOnce[] = {83, 92, 148, 627, 2067, 2111};

}  // namespace

const Connection* Connection::asking = nullptr;

ServerError ServerError::last(QmdsConnection connection) {
    ServerError error{qmdsGetError(connection), {}};
    char text[1024] = "";
    if (qmdsExplain(connection, text, sizeof text) == qmds::StatusOk) error.text = text;
    return error;
}

Connection::Interruptible::Interruptible(const Connection& connection)
    : connection_(connection), before_(std::exchange(asking, &connection)) {
    qmdsRegisterCallback(connection.number_, [](std::uint32_t, void*) -> std::uint8_t {
        if (!asking->isCancelled_) asking->isCancelled_ = asking->host_.cancelled();
        return !asking->isCancelled_;
    });
}

Connection::Interruptible::~Interruptible() {
    qmdsDeregisterCallback(connection_.number_);
    asking = before_;
    connection_.isCancelled_ = false;  // what fails from now on fails for other reasons
}

void Connection::close() const {
    if (number_ != 0) qmdsClose(std::exchange(number_, QmdsConnection{0}));
}

CubeError Connection::failure() const {
    if (number_ == 0) return {Cause::Cancelled, 0, "The connection to " + name_ + " was lost."};
    const ServerError error = ServerError::last(number_);
    if (isCancelled_) return {Cause::Cancelled, static_cast<std::uint32_t>(Error::Interrupted), error.text};
    if (meansLost(error.number, isRemote_)) return lost(error);
    return {Cause::ServerFailed, error.number, error.text};
}

void Connection::look() const {
    if (number_ == 0) throw failure();
    const std::uint32_t number = qmdsGetError(number_);
    if (meansLost(number, isRemote_)) throw lost(ServerError::last(number_));
    if (std::ranges::find(ToldAtOnce, number) != std::end(ToldAtOnce)) host_.tell(ServerError::last(number_).text);
}

CubeError Connection::lost(const ServerError& error) const {
    const std::string text = error.text + " " + name_ + ". ";
    close();
    host_.connectionLost(text);
    return {Cause::Cancelled, error.number, text};
}

}  // namespace cube
