/*
 * Turns category ids into a text and back by way of the data server, sizing each buffer before or
 * after a first call. A refusal at either call throws CubeError.
 */
#include "client/cube/contexts.h"

#include <algorithm>
#include <limits>

namespace cube {

std::vector<QmdsId> ended(std::span<const QmdsId> ids) {
    std::vector<QmdsId> list(ids.begin(), ids.end());
    list.push_back(0);
    return list;
}

std::string encodeContext(const Connection& connection, std::span<const QmdsId> categories) {
    const auto list = ended(categories);
    std::uint16_t length = 0;
    connection.call(qmdsEncodeContext, list.data(), std::uint16_t{0}, nullptr, &length);
    std::string text(std::size_t{length} + 1, '\0');
    // The size has 16 bits: with a length of 65535 the buffer has 65536 bytes, which would wrap to
    // 0.
    connection.call(qmdsEncodeContext, list.data(),
                    static_cast<std::uint16_t>(std::min<std::size_t>(text.size(), UINT16_MAX)), text.data(), &length);
    return text.c_str();
}

std::vector<QmdsId> decodeContext(const Connection& connection, const std::string& context) {
    constexpr QmdsId gone = std::numeric_limits<QmdsId>::max();
    // A category is a line.
    std::vector<QmdsId> ids(static_cast<std::size_t>(std::ranges::count(context, '\n')) + 1);
    std::uint16_t count = 0;
    const auto ask = [&] {
        connection.call(qmdsDecodeContext, context.c_str(), static_cast<std::uint16_t>(ids.size()), ids.data(), &count);
    };
    ask();
    // The line count was a guess; the server's own count decides, with a second call if it is
    // larger.
    if (count > ids.size()) {
        ids.resize(count);
        ask();
    }
    ids.resize(std::min<std::size_t>(count, ids.size()));
    // Replaced, not erased, so the other ids keep their places.
    std::ranges::replace(ids, gone, QmdsId{0});
    return ids;
}

}  // namespace cube
