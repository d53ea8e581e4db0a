/*
 * Reads texts and root categories through the public calls and tests a category's texts against a
 * compiled pattern. Failures carry the error that the call left on the connection, while a missing
 * text is no failure.
 */
#include "dataserver/api/query/textsearch.h"

#include <bit>
#include <cstring>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace qmds::api {

Result<ObjectText> readText(Connection& connection, QmdsId object, std::uint16_t kind) {
    ObjectText found;
    found.text.resize(255);
    // Runs at most twice. A text of 254 bytes fits the first buffer with its zero; one of 255
    // fills it and is read again with 65535 bytes. That is the largest size the call can take, so
    // its result stands even without a zero.
    for (;;) {
        const auto size = static_cast<std::uint16_t>(found.text.size());
        const auto status = qmdsGetText(connection.number, object, kind, found.text.data(), size);
        if (status == StatusNotFound) return ObjectText{};
        if (status != StatusOk) return fail(connection.error);
        // A text without an ending zero was cut.
        const std::size_t length = strnlen(found.text.data(), size);
        if (length < size || size == UINT16_MAX) {
            found.known = true;
            found.text.resize(length);
            return found;
        }
        found.text.resize(UINT16_MAX);
    }
}

Result<> readRoots(Connection& connection, std::vector<QmdsId>& roots) {
    std::uint16_t count = 0;
    // The first call fetches just the count, which sizes the list for the second.
    if (qmdsGetDimensionList(connection.number, nullptr, 0, &count) != StatusOk) return fail(connection.error);
    std::vector<QmdsId> dimensions(count);
    if (qmdsGetDimensionList(connection.number, dimensions.data(), count, &count) != StatusOk)
        return fail(connection.error);
    roots.clear();
    for (const QmdsId id : dimensions) {
        QmdsDimension dimension;
        if (qmdsGetDimension(connection.number, id, &dimension) != StatusOk) return fail(connection.error);
        roots.push_back(dimension.rootCategory);
    }
    return {};
}

Result<TextSearch> TextSearch::compile(Connection& connection, const std::string& pattern, std::uint32_t options,
                                       std::uint32_t kinds) {
    auto compiled = platform::Pattern::compile(pattern, options);
    if (!compiled) return fail(Error::PatternWrong);
    return TextSearch(connection, std::move(*compiled), kinds);
}

Result<bool> TextSearch::matches(QmdsId category) const {
    // Visits the set bits from the lowest up, as `kinds & (kinds - 1)` clears the lowest one: 13
    // gives the kinds 0, 2 and 3. With no bit set nothing is read and nothing matches.
    for (std::uint32_t kinds = kinds_; kinds != 0; kinds &= kinds - 1) {
        const auto text = TRY(readText(*connection_, category, static_cast<std::uint16_t>(std::countr_zero(kinds))));
        if (pattern_.matches(text.text)) return true;
    }
    return false;
}

}  // namespace qmds::api
