/*
 * Starts the data server for the process in the constructor and stops it in the destructor. The
 * version check, the process start and the opening of a client follow one another, and a failure
 * in one of them throws CubeError; so a finished object holds a client id other than zero.
 */
#include "client/cube/dataserver.h"

#include "client/cube/connection.h"
#include "client/cube/cube.h"
#include "client/support/texts/texts.h"
#include "platform/stream/stream.h"

namespace cube {

namespace {

constexpr char Program[] = "Quellmark Client";

}  // namespace

DataServer::DataServer() {
    std::uint32_t version[4] = {};
    qmdsGetVersionInfo(version);
    const auto [major, minor] = Abilities().apiVersion;
    // The major version must match and the minor one may be higher: for 10.2, 10.3 passes, while
    // 10.1 and 11.0 are refused.
    if (version[0] != major || version[1] < minor)
        throw CubeError(Cause::ServerFailed, 0,
                        support::text(support::TextId::DataServerTooOld,
                                      {std::to_string(major), std::to_string(minor), std::to_string(major + 1)}));
    if (qmdsProcessInitialize(Program) != qmds::StatusOk) {
        const ServerError error = ServerError::last(0);
        throw CubeError(Cause::ServerFailed, error.number, error.text);
    }
    constexpr std::size_t blockSize = 256;
    std::uint8_t block[blockSize] = {};
    client_ = qmdsInitialEx(0, block);
    if (client_ == 0) {
        // Read the error before terminating, which could replace it. The destructor doesn't run
        // for a constructor that throws, so the process is ended here.
        const ServerError error = ServerError::last(0);
        qmdsProcessTerminate(Program);
        throw CubeError(Cause::ServerFailed, error.number, error.text);
    }
    constexpr std::uint8_t grammar = 6;
    constexpr unsigned defaultDriver = 2;
    auto stream = platform::StreamReader::fromPointer(block);
    std::uint32_t kind = 0;
    // The reads move through the stream, so their order counts. If one fails, remoteOnly_ stays
    // false.
    if (stream.checkHeader(grammar, 1) == platform::StreamStatus::Ok && stream.getToken() == defaultDriver &&
        stream.getUnsigned(kind) == platform::StreamStatus::Ok)
        remoteOnly_ = kind > 1;
}

DataServer::~DataServer() {
    qmdsFinal(client_);
    qmdsProcessTerminate(Program);
}

}  // namespace cube
