// The data-server API of one process: its clients, drivers, connections, caches and trace. It lives from the first
// qmdsProcessInitialize to the last qmdsProcessTerminate; only these two may be called by several threads at once.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "dataserver/api/connection.h"
#include "dataserver/api/driverregistry.h"
#include "dataserver/api/trace.h"
#include "dataserver/util/objectcache.h"
#include "dataserver/util/sourcetype.h"
#include "dataserver/util/textcache.h"
#include "platform/directory/directory.h"

namespace qmds::api {

class Process {
  public:
    // The running process, or null before its start and after its end.
    static Process* current() { return current_; }
    static QmdsStatus start(const char* application);
    static QmdsStatus stop(const char* application);
    // Why there is no process; NotInitialized when none was started.
    static Error startError() { return startError_ == Error::None ? Error::NotInitialized : startError_; }

    ~Process();

    struct Client {
        QmdsClient id;
        std::uint32_t options;
    };
    // Numbers come from the clock, so that a restarted program gets others.
    QmdsClient addClient();
    Client* client(QmdsClient id);
    // Closes the client's connections, too.
    QmdsStatus endClient(QmdsClient id);

    Connection* connection(QmdsConnection number) {
        const std::size_t row = std::size_t{number} - 1;  // 0 becomes too large
        return row < connections_.size() ? connections_[row].get() : nullptr;
    }
    Connection& add(std::unique_ptr<Connection> connection);
    // The driver's failure to close is reported, but the connection is gone in any case.
    QmdsStatus close(Connection& connection);
    bool anyOpen() const;
    bool exclusivelyOpen() const;

    CallFailure lastError;  // of what ran without a connection
    QmdsStatus fail(CallFailure failure) {
        lastError = std::move(failure);
        return StatusFailed;
    }

    // Texts that the sign-on calls leave for the opens that follow.
    struct SignOn {
        std::string user, password, userClass, ticket, configuration;
        ~SignOn();
    };

    DriverRegistry drivers;
    Trace trace;
    std::unique_ptr<ObjectCache> cache = ObjectCache::forDataServer();
    SignOn signOn;
    std::unique_ptr<platform::SecurityDirectory> directory;  // see secured/directorysession.h
    std::string directoryNamespace;
    unsigned depth = 0;  // of calls within calls
    std::uint32_t opens = 0;

  private:
    static Process* current_;
    static unsigned users_;
    static Error startError_;

    std::vector<Client> clients_;
    std::vector<std::unique_ptr<Connection>> connections_;  // row n holds connection n + 1
};

inline Connection::DriverClock::DriverClock(Process& process) {
    if (!process.trace.timesDrivers()) [[likely]]
        return;
    process_ = &process;
    start_ = std::chrono::steady_clock::now();
}

inline Connection::DriverClock::~DriverClock() {
    if (process_ == nullptr) [[likely]]
        return;
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start_;
    process_->trace.addDriverTime(elapsed.count());
}

}  // namespace qmds::api
