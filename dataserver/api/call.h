// The frame of every exported function: is there a process, is the connection open, what shall the trace show, which
// error stays behind. What the function does is the body.
//
//     QmdsStatus qmdsDeleteLevel(QmdsConnection connection, QmdsId id) {
//         return call(Operation::DeleteLevel, connection, [&](Connection& c) { ... }, id);
//     }
#pragma once

#include <new>
#include <string>

#include "dataserver/api/process.h"

namespace qmds::api {

class CallDepth {
  public:
    explicit CallDepth(Process& process) : process_(process) { ++process_.depth; }
    ~CallDepth() { --process_.depth; }

  private:
    Process& process_;
};

// Arguments after the body are what the trace shows.
template <class Body, class... Shown>
QmdsStatus call(Operation operation, QmdsConnection number, Body&& body, const Shown&... shown) {
    Process* process = Process::current();
    if (process == nullptr) return StatusFailed;
    const CallDepth depth(*process);
    Connection* connection = process->connection(number);
    if (connection == nullptr) return process->fail(Error::BadConnection);

    const auto guarded = [&]() -> QmdsStatus {
        connection->error = Error::None;
        try {
            const QmdsStatus status = body(*connection);
            if (status == StatusOk) connection->error = Error::None;  // what a part of the work left behind
            return status;
        } catch (const std::bad_alloc&) {
            return connection->fail(Error::OutOfMemory);
        }
    };
    if (!process->trace.selects(operation, process->depth)) [[likely]]
        return guarded();

    std::string arguments;
    (show(arguments, shown), ...);
    Trace::Call traced(process->trace, operation, number, std::move(arguments));
    const QmdsStatus status = guarded();
    traced.end(status, status == StatusOk ? std::string_view() : messageText(connection->error));
    return status;
}

// The same for functions without a connection: the process keeps their error. They return a status, or a client or
// connection; `failed` is their answer without a process or memory.
template <class Result, class Body, class... Shown>
Result callProcess(Operation operation, Result failed, Body&& body, const Shown&... shown) {
    Process* process = Process::current();
    if (process == nullptr) return failed;
    const CallDepth depth(*process);
    const auto guarded = [&]() -> Result {
        process->lastError = {};
        try {
            return body(*process);
        } catch (const std::bad_alloc&) {
            process->fail(Error::OutOfMemory);
            return failed;
        }
    };
    if (!process->trace.selects(operation, process->depth)) return guarded();

    std::string arguments;
    (show(arguments, shown), ...);
    Trace::Call traced(process->trace, operation, 0, std::move(arguments));
    const Result result = guarded();
    const Error error = process->lastError.detail;
    traced.end(error == Error::None ? StatusOk : StatusFailed,
               error == Error::None ? std::string_view() : messageText(error));
    return result;
}

}  // namespace qmds::api
