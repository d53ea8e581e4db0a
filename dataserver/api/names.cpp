// Many names turned into records at once.
#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "platform/stream/stream.h"

namespace {

using namespace qmds;
using namespace qmds::api;
using platform::StreamStatus;

constexpr QmdsId NoRoot = 0xFFFFFFFF;

// Reads the message and looks each name up by itself. False when the message isn't as the counts say.
bool resolve(QmdsConnection connection, platform::StreamReader& stream, std::span<QmdsDimension> dimensions,
             std::span<QmdsCategory> categories) {
    constexpr unsigned dimensionFollows = 1, categoryFollows = 2, end = 201;
    std::string name;
    for (auto& dimension : dimensions) {
        if (stream.getToken() != dimensionFollows || stream.getString(name) != StreamStatus::Ok) return false;
        if (qmdsFindDimension(connection, name.c_str(), &dimension) != StatusOk) dimension = {0, 0, NoRoot, 0};
    }
    for (auto& category : categories) {
        std::uint32_t place = 0;
        if (stream.getToken() != categoryFollows || stream.getUnsigned(place) != StreamStatus::Ok ||
            stream.getString(name) != StreamStatus::Ok || place >= dimensions.size())
            return false;
        const QmdsId dimension = dimensions[place].id;
        if (dimension == 0 || qmdsFindCategory(connection, dimension, name.c_str(), &category) != StatusOk)
            category = {};
    }
    return stream.getToken() == end;
}

}  // namespace

extern "C" QmdsStatus qmdsResolveNames(QmdsConnection number, const std::uint8_t* names, std::uint32_t dimensionCount,
                                       QmdsDimension* dimensions, std::uint32_t categoryCount,
                                       QmdsCategory* categories) {
    return call(
        Operation::ResolveNames, number,
        [&](Connection& connection) -> QmdsStatus {
            if (names == nullptr || (dimensionCount > 0 && dimensions == nullptr) ||
                (categoryCount > 0 && categories == nullptr))
                return connection.fail(Error::InvalidArgument);
            if (connection.process.trace.details()) connection.process.trace.note("#" + describeMessage(names));
            if (const auto offered = connection.offer(&QmdsDriverOps::ResolveNames, names, dimensionCount, dimensions,
                                                      categoryCount, categories))
                return *offered;
            auto stream = platform::StreamReader::fromPointer(names);
            const bool isMessage = stream.checkHeader(stream.grammar(), 1) == StreamStatus::Ok;
            if (!isMessage || !resolve(number, stream, {dimensions, dimensionCount}, {categories, categoryCount}))
                return connection.fail(Error::InternalError);
            return StatusOk;
        },
        dimensionCount, categoryCount);
}
