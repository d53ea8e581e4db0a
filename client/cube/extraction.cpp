/*
 * Writes a part straight to its path when that can't be resolved, and otherwise into a
 * PartReplacement that then takes the place of the existing file. Both ways go through
 * extractTo(), which packs the origin into a small token stream for the query. Failures travel as
 * CubeError, and so does one notice that comes after the new file is in place.
 */
#include "client/cube/extraction.h"

#include <filesystem>
#include <optional>

#include "client/cube/contexts.h"
#include "client/cube/partreplacement.h"
#include "client/support/texts/texts.h"
#include "dataserver/messages/messages.h"
#include "platform/stream/stream.h"

namespace cube {

namespace {

void extractTo(const Connection& connection, std::span<const QmdsId> categories, const std::string& path,
               const std::string& origin) {
    constexpr std::uint8_t grammar = 4;
    constexpr unsigned originFollows = 1;
    platform::StreamWriter options(grammar, 1);
    options.putToken(originFollows);
    options.putString(origin);
    options.close();
    connection.query(qmdsExtractSubcubeEx, ended(categories).data(), path.c_str(), options.bytes().data());
}

}  // namespace

void extract(const Connection& connection, std::span<const QmdsId> categories, const std::string& path,
             const std::string& origin, const Connection* replaced) {
    std::error_code error;
    const std::string target = std::filesystem::canonical(path, error).string();  // behind links
    // A path that doesn't exist yet has no canonical form, so a new part is written directly.
    if (error) return extractTo(connection, categories, path, origin);

    const CubeError inUse(Cause::ServerFailed, static_cast<std::uint32_t>(support::TextId::SubcubeInUse),
                          "Can't replace " + target + ". Check whether you may write there, or choose another name.");
    PartReplacement replacement(connection, target);
    if (!replacement) throw inUse;
    std::optional<CubeError> notice;  // of a part that is whole, but not quite at the categories
    try {
        extractTo(connection, categories, replacement.path(), origin);
    } catch (const CubeError& failure) {
        // Any other failure leaves before takePlace(), so the old file stays. This one waits until
        // the new file is in place.
        if (failure.number != static_cast<std::uint32_t>(qmds::Error::SpecialReplaced)) throw;
        notice = failure;
    }
    if (!replacement.takePlace(replaced)) throw inUse;
    if (notice) throw *notice;
}

}  // namespace cube
