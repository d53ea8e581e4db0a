// Finds cubes that aren't where their connection string says.
#include <algorithm>

#include "client/cube/opening.h"
#include "client/support/locate.h"
#include "client/support/texts/texts.h"
#include "connections/session.h"
#include "dataserver/util/sourcetype.h"
#include "platform/text/text.h"

namespace cube {

namespace {

using support::TextId;

CubeError cancelled() {
    return {Cause::Cancelled, static_cast<std::uint32_t>(qmds::Error::Interrupted), "No cube was chosen."};
}

// "Oracle;...": neither a file nor a cube on a server. Its own driver finds it.
bool hasOwnDriver(const Source& source) {
    // It takes both a semicolon and a built-in type that isn't a local file, so a plain path
    // doesn't count.
    const auto* type = qmds::findBuiltinType(source.text());
    return source.text().find(';') != std::string::npos && type != nullptr && !type->isLocalFile();
}

std::optional<support::Located> locate(const Source& source, const OpenRequest& request) {
    support::LocateOptions options;
    options.folders = request.folders;
    return support::locate(source.path(), options);
}

// What a report has stored goes before the path that it was opened with.
Source fromReport(const Source& given, const OpenRequest& request) {
    // Runs before findMissing is looked at, so a stored file is searched for even when that is
    // off. When it isn't found, this throws and offers no choice.
    Source stored(request.storedSource);
    if (stored.isRemote()) {
        // A stored source that names a server but no cube takes the key of the given one as its
        // cube.
        if (stored.cubeName().empty()) stored.setCubeName(given.key());
        return stored;
    }
    if (const auto found = locate(stored, request)) return Source(found->path);
    throw CubeError(Cause::NotOpened, 0, support::text(TextId::CubeNotFound, {stored.shown()}));
}

// The user is told first, since chooseInstead() expects that. The same text becomes the failure
// for when nobody can be asked.
Source tellAndChoose(const Source& missing, bool isRemote, bool serverFailed, CubeHost& host) {
    const std::string shown = missing.shown();
    const std::string text = !isRemote      ? support::text(TextId::CubeNotFound, {shown})
                             : serverFailed ? support::text(TextId::ServerUnavailable, {missing.server()})
                                            : support::text(TextId::CubeNotFoundOnServer, {shown, ""});
    host.tell(text);
    return chooseInstead({shown, isRemote, serverFailed}, {Cause::NotOpened, 0, text}, host);
}

Source findOnServer(const Source& source, CubeHost& host) {
    const auto cubes = connections::Session().cubes(connections::parse(source.type() + ';' + source.server() + ';'));
    const auto isIt = [&](const connections::Connection& cube) {
        return platform::equalIgnoringCase(cube[connections::Field::Cube], source.cubeName());
    };
    // Without a list the server counts as unavailable; with a list that lacks the cube, the cube
    // counts as not found there.
    if (cubes && std::ranges::any_of(*cubes, isIt)) return source;
    return tellAndChoose(source, true, !cubes, host);
}

}  // namespace

Source chooseInstead(const CubeChoice& choice, const CubeError& failure, CubeHost& host) {
    const auto chosen = host.chooseCube(choice);
    // No value means that nobody could be asked, an empty one that the user gave up.
    if (!chosen) throw failure;
    if (chosen->empty()) throw cancelled();
    return Source(*chosen);
}

Source findCube(const DataServer& server, const OpenRequest& request, CubeHost& host) {
    const Source source(request.source);
    if (!request.storedSource.empty()) return fromReport(source, request);
    // Nothing was asked for, so nothing is missing: the user chooses without being told of a
    // failure.
    if (source.empty()) return chooseInstead({}, cancelled(), host);
    if (!request.findMissing || hasOwnDriver(source)) return source;
    if (source.isRemote()) return findOnServer(source, host);
    if (!server.isRemoteOnly())
        if (const auto found = locate(source, request)) return found->elsewhere ? Source(found->path) : source;
    return tellAndChoose(source, server.isRemoteOnly(), false, host);
}

}  // namespace cube
