#include "dataserver/api/process.h"

#include <algorithm>
#include <ctime>
#include <mutex>
#include <new>

#include "dataserver/api/call.h"
#include "platform/cipher/cipher.h"

namespace qmds::api {

Process* Process::current_ = nullptr;
unsigned Process::users_ = 0;
Error Process::startError_ = Error::None;

namespace {
std::mutex processLock;
}

QmdsStatus Process::start(const char* application) {
    const std::lock_guard guard(processLock);
    if (current_ == nullptr) {
        try {
            auto process = std::make_unique<Process>();
            if (auto driver = process->drivers.loadDefault(); !driver) {
                startError_ = driver.error();
                process->trace.note("Error: qmdsProcessInitialize - code " +
                                    std::to_string(static_cast<int>(startError_)));
                return StatusFailed;
            }
            current_ = process.release();
        } catch (const std::bad_alloc&) {
            startError_ = Error::OutOfMemory;
            return StatusFailed;
        }
    }
    startError_ = Error::None;
    ++users_;
    return callProcess(
        Operation::ProcessInitialize, QmdsStatus{StatusFailed}, [](Process&) { return QmdsStatus{StatusOk}; },
        application);
}

QmdsStatus Process::stop(const char* application) {
    const std::lock_guard guard(processLock);
    if (current_ == nullptr) {
        startError_ = Error::NotInitialized;
        return StatusFailed;
    }
    callProcess(
        Operation::ProcessTerminate, QmdsStatus{StatusFailed}, [](Process&) { return QmdsStatus{StatusOk}; },
        application);
    if (--users_ == 0) {
        delete current_;
        current_ = nullptr;
    }
    return StatusOk;
}

Process::~Process() {
    while (!clients_.empty()) endClient(clients_.back().id);
    for (auto& connection : connections_)
        if (connection) close(*connection);
    const auto& used = cache->statistics();
    trace.note("# Object Cache statistics: lookups " + std::to_string(used.lookups) + ", hits " +
               std::to_string(used.hits) + ", inserts " + std::to_string(used.inserts) + ", records " +
               std::to_string(cache->recordCount()));
}

Process::SignOn::~SignOn() {
    platform::wipe(password);
    platform::wipe(ticket);
}

QmdsClient Process::addClient() {
    auto id = static_cast<QmdsClient>(std::time(nullptr));
    while (id == 0 || client(id) != nullptr) ++id;
    clients_.push_back({id, 0});
    return id;
}

Process::Client* Process::client(QmdsClient id) {
    const auto found =
        std::find_if(clients_.begin(), clients_.end(), [&](const Client& each) { return each.id == id; });
    return found == clients_.end() ? nullptr : &*found;
}

QmdsStatus Process::endClient(QmdsClient id) {
    if (std::erase_if(clients_, [&](const Client& each) { return each.id == id; }) == 0)
        return fail(Error::UnknownClient);
    for (auto& connection : connections_)
        if (connection && connection->client == id) close(*connection);
    for (const auto& driver : drivers.loaded()) driver->query.TerminateClient(driver->context, id);
    return StatusOk;
}

Connection& Process::add(std::unique_ptr<Connection> connection) {
    auto row = std::find(connections_.begin(), connections_.end(), nullptr);
    if (row == connections_.end()) row = connections_.insert(row, nullptr);
    connection->number = static_cast<QmdsConnection>(row - connections_.begin() + 1);
    connection->serial = ++opens;
    *row = std::move(connection);
    return **row;
}

QmdsStatus Process::close(Connection& connection) {
    auto& driver = *connection.driver;
    if (driver.query.DeleteFQCache != nullptr) driver.query.DeleteFQCache(driver.context, connection.driverNumber);
    const QmdsStatus status = driver.query.Close(driver.context, connection.driverNumber);
    if (status != StatusOk) {
        fail(CallFailure::of(driver, connection.driverNumber));
        // Nobody can reach the cube any more: what couldn't be stored is given up, and its file is free again. Beside a
        // cube that is open for update the client has no other.
        if (connection.exclusive) driver.query.TerminateClient(driver.context, connection.client);
    }
    connections_[connection.number - 1].reset();
    return status == StatusOk ? StatusOk : StatusFailed;
}

bool Process::anyOpen() const {
    return std::any_of(connections_.begin(), connections_.end(), [](const auto& each) { return each != nullptr; });
}

bool Process::exclusivelyOpen() const {
    return std::any_of(connections_.begin(), connections_.end(),
                       [](const auto& each) { return each && each->exclusive; });
}

}  // namespace qmds::api
