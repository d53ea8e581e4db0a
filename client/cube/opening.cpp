/*
 * Turns a request into an Opened that is signed on, read and checked. open() gets a source from
 * findCube() and loops: connect() signs on and reads what the data server tells, and when that
 * fails, insteadOf() either throws or yields another source for the next round. Errors of the data
 * server travel as ServerError in a Result up to open() or adopt(), where they become CubeError,
 * while checkState() throws by itself. A connection that comes with the request skips finding,
 * signing on and refreshing.
 */
#include "client/cube/opening.h"

#include <algorithm>
#include <map>
#include <variant>

#include "client/support/texts/texts.h"
#include "dataserver/messages/messages.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

namespace cube {

namespace {

using qmds::Error;
using support::TextId;

const char* orNull(const std::string& text) {
    return text.empty() ? nullptr : text.c_str();
}

// A request can say more than the arguments of a plain open.
QmdsConnection openByRequest(const DataServer& server, const Source& source, const SignOn& signOn) {
    enum Token : unsigned {
        Cube = 10,
        User = 21,
        Ticket = 23,
        Certificate = 24,
        UserClass = 30,
        Database = 31,
        CubePassword = 32,
        Namespace = 34,
        OpenText = 76,
    };
    constexpr std::uint8_t grammar = 7;
    platform::StreamWriter request(grammar, 1);
    // Writes nothing for an empty text and says so, so that what belongs to a token is written
    // only after the token itself.
    const auto put = [&](Token token, const std::string& text) {
        if (text.empty()) return false;
        request.putToken(token);
        request.putString(text);
        return true;
    };
    put(Cube, source.format());
    request.putToken(OpenText);
    if (put(Certificate, signOn.certificate)) {
        request.putUnsigned(signOn.certificateClass == 0);
        request.putUnsigned(signOn.certificateClass);
    } else {
        // A ticket goes before a directory user, who is written only when there is no ticket. The
        // directory password follows its user directly and is never sent alone.
        if (!put(Ticket, signOn.ticket) && put(User, signOn.directoryUser))
            request.putSafeString(signOn.directoryPassword);
        put(UserClass, signOn.directoryClass);
        if (!signOn.password.empty() && put(Database, signOn.user)) request.putSafeString(signOn.password);
        put(CubePassword, signOn.cubePassword);
    }
    put(Namespace, signOn.nameSpace);
    // The request has to be closed before its bytes are handed over.
    request.close();
    return qmdsOpenEx2(server.client(), request.bytes().data(), nullptr);
}

QmdsConnection openOnce(const DataServer& server, const Source& source, const SignOn& signOn) {
    // Only a sign-on of a program takes the request; the others fit the arguments of a plain open,
    // where empty parts go as null.
    if (signOn.isOfProgram()) return openByRequest(server, source, signOn);
    return qmdsOpen(server.client(), source.format().c_str(), nullptr, orNull(signOn.user), orNull(signOn.password),
                    orNull(signOn.directoryUser), orNull(signOn.directoryPassword), orNull(signOn.directoryClass));
}

// Translates an error into the part of the sign-on to ask for. No value means that no answer of
// the user would help, and openSignedOn() gives up at once.
std::optional<SignOnQuestion::Wanted> wantedAfter(std::uint32_t error) {
    using enum SignOnQuestion::Wanted;
    switch (Error(error)) {
        case Error::CubePasswordWrong:
            return CubePassword;
        case Error::SignOnRefused:
            return DirectoryUser;
        case Error::SignOnNeeded:
        case Error::SignOnIncomplete:
            return SourceUser;
        default:
            return {};
    }
}

bool isAnswered(SignOnQuestion::Wanted wanted, const SignOn& signOn) {
    return !(wanted == SignOnQuestion::Wanted::DirectoryUser ? signOn.directoryUser : signOn.password).empty();
}

// Asks for what the cube wants to know of its user, up to three times for each part of it.
platform::Result<QmdsConnection, ServerError> openSignedOn(const DataServer& server, const Source& source,
                                                           SignOn& signOn, CubeHost& host) {
    constexpr int mostQuestions = 3;
    std::map<SignOnQuestion::Wanted, int> asked;
    for (;;) {
        if (const QmdsConnection number = openOnce(server, source, signOn); number != 0) return number;
        // There is no connection to ask for its error yet, hence 0.
        ServerError error = ServerError::last(0);
        const auto wanted = wantedAfter(error.number);
        // A new entry of the map starts at 0, so the counts 0, 1 and 2 lead to a question and the
        // fourth failure of the same kind ends with its error. Other kinds have counts of their
        // own.
        if (!wanted || asked[*wanted]++ == mostQuestions) return platform::fail(std::move(error));
        // The host writes the answers into signOn, which the next round opens with.
        switch (host.askSignOn({source.key(), *wanted, isAnswered(*wanted, signOn)}, signOn)) {
            case CubeHost::Answer::Yes:
                break;
            case CubeHost::Answer::No:
                // The new number makes notOpened() report a cancellation; the text of the server's
                // error stays. When nobody can be asked, the number stays, too.
                error.number = static_cast<std::uint32_t>(Error::DirectoryCancelled);
                [[fallthrough]];
            case CubeHost::Answer::Nobody:
                return platform::fail(std::move(error));
        }
    }
}

bool unpack(const Source& source, CubeHost& host) {
    host.busy(support::text(TextId::UnpackingCube, {source.shown()}));
    const bool done = qmdsUnpackMDC(source.path().c_str()) == qmds::StatusOk;
    host.busy("");
    return done;
}

// ---- What the cube's server says of itself and of the cube: pairs of a key and its value.

bool read(platform::StreamReader& message, std::variant<bool*, std::uint32_t*, std::string*> value) {
    // The variant holds exactly one of the three pointers, so just one of the reads below runs and
    // replaces this status.
    platform::StreamStatus status = platform::StreamStatus::WrongKind;
    if (bool** flag = std::get_if<bool*>(&value)) status = message.getBool(**flag);
    if (std::uint32_t** number = std::get_if<std::uint32_t*>(&value)) status = message.getUnsigned(**number);
    if (std::string** text = std::get_if<std::string*>(&value)) status = message.getString(**text);
    return status == platform::StreamStatus::Ok;
}

}  // namespace

Abilities readAbilities(const std::uint8_t* header, bool savesAsCube) {
    enum Token : unsigned { KeyFollows = 1, ValueFollows = 2, EntryEnds = 3, End = 201 };
    constexpr std::uint8_t grammar = 2;
    // Versions start at 0.0, so a server that doesn't tell its version counts as older in
    // checkState(). A header that can't be read gives the default Abilities instead, which don't
    // compare as older.
    Abilities told{.apiVersion = {0, 0}};
    // These two come as numbers and become flags at the end. Without an entry of its own, saving
    // keeps what the caller passed in.
    std::uint32_t saves = savesAsCube, drills = 0;
    const struct {
        std::string_view key;
        std::variant<bool*, std::uint32_t*, std::string*> value;
    } entries[] = {
        {"ReportConversionRequired", &told.needsReportConversion},
        {"SaveasMDC", &saves},
        {"DrillThruAllowed", &drills},
        {"DrillThruMachineName", &told.drillMachine},
        {"AuthenticatorConfigName", &told.authenticator},
        {"APIMajorVersion", &told.apiVersion[0]},
        {"APIMinorVersion", &told.apiVersion[1]},
    };
    auto message = platform::StreamReader::fromPointer(header);
    if (message.checkHeader(grammar, 2) != platform::StreamStatus::Ok) return {};
    // The end stands for an unknown key, so a value that comes before any key is skipped like one
    // of an unknown key.
    const auto* entry = std::end(entries);
    for (unsigned token = message.getToken(); token != End; token = message.getToken()) {
        std::string key;
        if (token == KeyFollows && read(message, &key))
            entry = std::ranges::find_if(entries,
                                         [&](const auto& each) { return platform::equalIgnoringCase(each.key, key); });
        else if (token == ValueFollows && (entry == std::end(entries) || read(message, entry->value)))
            message.skipToToken();  // over what only newer programs know
        else if (token != EntryEnds)
            return {};
    }
    told.savesAsCube = saves != 0;
    told.drillsThrough = drills != 0;
    return told;
}

namespace {

// Needs opened.info filled in already, since three of the array lengths come from there; only the
// currencies bring their own count. Without a status, the zeroed one stays, which checkState()
// lets pass.
void take(Opened& opened, const QmdsOpenInfo& info) {
    opened.dimensions.assign(info.dimensions, info.dimensions + opened.info.dimensions);
    opened.levels.assign(info.levels, info.levels + opened.info.levels);
    opened.measures.assign(info.measures, info.measures + opened.info.measures);
    opened.currencies.assign(info.currencies, info.currencies + info.currencyCount);
    if (info.status != nullptr) opened.status = *info.status;
    const bool savesAsCube = (opened.info.format & qmds::CapabilitySubcube) != 0;
    if (info.header == nullptr)
        opened.abilities.savesAsCube = savesAsCube;
    else
        opened.abilities = readAbilities(info.header, savesAsCube);
}

platform::Result<Opened, ServerError> readOpened(std::unique_ptr<Connection> connection, const Source& source) {
    Opened opened;
    opened.connection = std::move(connection);
    opened.source = source;
    const QmdsConnection number = opened.connection->number();
    Allocated<QmdsOpenInfo> info(number);
    // The error is fetched while `opened` still owns the connection, which goes away with it on
    // return.
    if (qmdsGetOpenInfo(number, nullptr, &opened.info, &info.value) != qmds::StatusOk)
        return platform::fail(ServerError::last(number));
    take(opened, info.value);
    return opened;
}

// ---- Failures and states

CubeError notOpened(const Source& source, const ServerError& error) {
    constexpr Error cancelled[] = {Error::Interrupted, Error::DirectoryCancelled};
    constexpr Error refused[] = {Error::CubeExists,       Error::SignOnRefused, Error::SignOnNeeded,
                                 Error::SignOnIncomplete, Error::SignOnExpired, Error::DirectoryFailed};
    const auto isOneOf = [&](const auto& all) { return std::ranges::find(all, Error(error.number)) != std::end(all); };
    // The cause decides what comes next: only NotOpened lets insteadOf() offer another cube, while
    // the other two are thrown on. An expired sign-on, for example, is ServerFailed and ends the
    // opening.
    const Cause cause = isOneOf(cancelled) ? Cause::Cancelled
                        : isOneOf(refused) ? Cause::ServerFailed
                                           : Cause::NotOpened;
    return {cause, error.number, "Can't open " + source.shown() + ": " + error.text};
}

// What to open in place of a cube that can't be opened. Throws when that is the end.
Source insteadOf(const Source& source, const ServerError& error, CubeHost& host) {
    const CubeError failure = notOpened(source, error);
    constexpr std::uint32_t disabled = 2003;
    // When tell() answers yes, the matter ends as a cancellation. Otherwise the error goes the
    // usual way below.
    if (source.isRemote() && error.number == disabled &&
        host.tell(support::text(TextId::CubeDisabled, {source.server(), source.cubeName()})))
        throw CubeError(Cause::Cancelled, error.number, failure.what());
    if (failure.cause != Cause::NotOpened) throw failure;
    host.tell(failure.what());
    return chooseInstead({source.shown(), source.isRemote(), false}, failure, host);
}

void checkState(const Opened& opened, CubeHost& host) {
    enum State : std::uint16_t { HasWarnings = 3, Invalid = 4 };
    constexpr std::size_t fewest = 2;  // that of the measures, and one for them to be looked at by
    // This goes first, so a cube with a single dimension is reported as Empty even when that is
    // not the one of the measures. NoMeasures is left for cubes with two or more.
    if (opened.dimensions.size() < fewest || opened.measures.empty())
        throw CubeError(Cause::Empty, 0, opened.source.shown() + " has no dimensions or measures that you may see.");
    const auto isOfMeasures = [](const QmdsDimension& each) { return (each.flags & qmds::FlagMeasure) != 0; };
    if (std::ranges::none_of(opened.dimensions, isOfMeasures))
        throw CubeError(Cause::NoMeasures, 0, opened.source.shown() + " lacks the dimension of its measures.");
    const std::uint16_t state = opened.status.state;
    // States up to 3 go on, 4 is reported as marked invalid, and 5 or more as marked failed.
    if (state > HasWarnings)
        throw CubeError(
            Cause::Unusable, state,
            std::string(support::text(state == Invalid ? TextId::CubeMarkedInvalid : TextId::CubeMarkedFailed)));
    // Only a plain No stops here. When nobody can be asked, the cube opens despite its warnings.
    if (state == HasWarnings && host.ask(std::string(support::text(TextId::CubeHasWarnings))) == CubeHost::Answer::No)
        throw CubeError(Cause::Cancelled, state, "The cube has warnings.");
    if (opened.source.isRemote() && opened.abilities.apiVersion < Abilities().apiVersion)
        host.tell(std::string(support::text(TextId::RemoteServerIsOlder)));
}

}  // namespace

platform::Result<Opened, ServerError> connect(const DataServer& server, const Source& source, CubeHost& host,
                                              Packed packed, const std::string& ownClass) {
    SignOn signOn = host.signOn(source.key());
    // The sign-on for this very cube goes first, then the one stored under "*", and the caller's
    // class only when both are empty.
    if (signOn.empty()) signOn = host.signOn("*");
    if (signOn.empty()) signOn.directoryClass = ownClass;
    auto number = openSignedOn(server, source, signOn, host);
    // Unpacking is tried once, and only for the error that says the cube is packed. The second try
    // uses the same signOn, so answers already given aren't asked for again.
    if (!number && packed == Packed::IsUnpacked &&
        number.error().number == static_cast<std::uint32_t>(Error::CubePacked) && unpack(source, host))
        number = openSignedOn(server, source, signOn, host);
    if (!number) return platform::fail(std::move(number.error()));
    return readOpened(std::make_unique<Connection>(server.client(), *number, source.shown(), source.isRemote(), host),
                      source);
}

namespace {

// A connection that somebody else opened.
Opened adopt(const DataServer& server, const OpenRequest& request, CubeHost& host) {
    const Source source(request.source);
    auto connection =
        std::make_unique<Connection>(server.client(), request.connection, source.shown(), source.isRemote(), host);
    // Set before the steps below that can fail, so that it already holds when one of them throws.
    connection->staysOpen = true;
    auto opened = readOpened(std::move(connection), source);
    if (!opened) throw notOpened(source, opened.error());
    checkState(*opened, host);
    return std::move(*opened);
}

}  // namespace

Opened open(const DataServer& server, const OpenRequest& request, CubeHost& host) {
    if (request.connection != 0) return adopt(server, request, host);
    Source source = findCube(server, request, host);
    // A cube chosen instead goes straight to connect() and not through findCube() again. The loop
    // ends with an opened cube or with an exception from insteadOf() or checkState().
    for (;;) {
        auto opened = connect(server, source, host);
        if (!opened) {
            source = insteadOf(source, opened.error(), host);
            continue;
        }
        // A cube in a bad state throws out of the loop; no other one is offered for it.
        checkState(*opened, host);
        if (request.refresh) opened = refreshed(server, std::move(*opened), host);
        // Comes after refreshed(), which may return another Opened, so that it is set on the
        // connection the caller gets.
        opened->connection->staysOpen = request.keepConnection;
        return std::move(*opened);
    }
}

}  // namespace cube
