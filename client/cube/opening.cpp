#include "client/cube/opening.h"

#include <algorithm>
#include <memory>

#include "client/cube/connection.h"
#include "dataserver/messages/messages.h"

namespace cube {

namespace {

using qmds::Error;

CubeError notOpened(const Source& source) {
    const ServerError error = ServerError::last(0);
    constexpr Error cancelled[] = {Error::Interrupted, Error::DirectoryCancelled};
    constexpr Error refused[] = {Error::CubeExists,       Error::SignOnRefused, Error::SignOnNeeded,
                                 Error::SignOnIncomplete, Error::SignOnExpired, Error::DirectoryFailed};
    const auto isOneOf = [&](const auto& all) { return std::ranges::find(all, Error(error.number)) != std::end(all); };
    const Cause cause = isOneOf(cancelled) ? Cause::Cancelled
                        : isOneOf(refused) ? Cause::ServerFailed
                                           : Cause::NotOpened;
    return {cause, error.number, "Can't open " + source.shown() + ": " + error.text};
}

}  // namespace

Opened open(const DataServer& server, const OpenRequest& request, CubeHost&) {
    Opened opened;
    opened.source = Source(request.source);
    Allocated<QmdsOpenInfo> owner(QmdsConnection{0});
    QmdsOpenInfo& info = owner.value;
    opened.connection = qmdsOpenEx(server.client(), opened.source.format().c_str(), nullptr, nullptr, nullptr, nullptr,
                                   nullptr, nullptr, nullptr, &opened.info, &info);
    if (opened.connection == 0) throw notOpened(opened.source);
    owner.connection = opened.connection;

    opened.dimensions.assign(info.dimensions, info.dimensions + opened.info.dimensions);
    opened.levels.assign(info.levels, info.levels + opened.info.levels);
    opened.measures.assign(info.measures, info.measures + opened.info.measures);
    opened.currencies.assign(info.currencies, info.currencies + info.currencyCount);
    if (info.status != nullptr) opened.status = *info.status;
    return opened;
}

}  // namespace cube
