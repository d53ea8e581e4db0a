// Opens that check the user: the cube's own password, and its user classes. These need the security directory; where
// there is none, a cube with classes opens only for callers that ask for no class.
#include "dataserver/api/securedopen.h"

#include <algorithm>
#include <vector>

#include "dataserver/api/call.h"
#include "dataserver/api/opening.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/hex.h"
#include "dataserver/util/value.h"
#include "platform/cipher/cipher.h"
#include "platform/stream/stream.h"

namespace qmds::api {

// The driver keeps the hash as hexadecimal digits, filled up with zero bytes. What can't be read or understood lets
// nobody in, but for drivers that only read: other servers' cubes have no password of this kind.
Error checkCubePassword(Connection& connection, const char* password) {
    constexpr QmdsId cubeItself = 1;
    const auto kind = static_cast<std::uint16_t>(TextKind::Password);
    // The driver is told 512 although the array holds 513, and the array starts out zeroed. So the
    // text ends in a zero byte even when all 512 digits are used, which is room for a hash of 256
    // bytes.
    char digits[513] = "";
    const auto status = connection.ask(&QmdsDriverOps::GetText, cubeItself, kind, digits, std::uint16_t{512});
    // Stops only on a plain failure of a driver that can write cubes. Any other status that is not
    // OK goes on below as a cube without a password.
    if (status == StatusFailed && connection.driver->writesCubes) return Error::DriverFailed;
    // The question may have left an error on the connection even where the answer is that there is
    // no password. It is cleared, so that it can't be taken later for the outcome of the open.
    connection.error = Error::None;
    if (status != StatusOk || *digits == 0) return Error::None;
    const auto bytes = fromHex(digits);
    // Cuts the hash at the first zero byte, because verifyPassword must not see the filling.
    // Digits 24320000 give the bytes 24 32 00 00, and a hash of two characters remains.
    const std::string hash = bytes ? std::string(bytes->begin(), std::find(bytes->begin(), bytes->end(), 0)) : "";
    // Leaving the password out is the same as a wrong one as soon as the cube has a hash, and
    // verifyPassword is never given a null pointer.
    return password != nullptr && platform::verifyPassword(password, hash) ? Error::None : Error::CubePasswordWrong;
}

}  // namespace qmds::api

namespace {

using namespace qmds;
using namespace qmds::api;
using platform::StreamStatus;

// How far openSecured goes. Normal and WithOpenText make all checks, WithoutClasses accepts a cube
// that has user classes, and OpenOnly returns as soon as the driver has opened the cube.
// WithOpenText also makes writeReport add the open text.
enum class OpenMode { Normal, OpenOnly, WithoutClasses, WithOpenText };

// One open as the caller asked for it, filled either from plain arguments (qmdsOpenAuth) or from a
// message (readRequest), so that both ways share openSecured.
struct SecuredOpen {
    QmdsClient client = 0;
    std::string source;
    void* argument = nullptr;
    // Optional, because a missing text and an empty one must stay different: pointerTo turns a
    // missing one back into a null pointer for the driver.
    std::optional<std::string> databaseUser, databasePassword;
    std::optional<std::string> cubePassword;
    OpenMode mode = OpenMode::Normal;
    std::uint32_t openValue = 0;

    // Wipes the passwords on every way out, failures included. Declaring a destructor also means
    // the struct has no implicit move, so std::move on a request copies it and each copy wipes its
    // own strings.
    ~SecuredOpen() {
        if (databasePassword) platform::wipe(*databasePassword);
        if (cubePassword) platform::wipe(*cubePassword);
    }
};

// What the caller's result message tells, beside the connection.
struct OpenReport {
    // Set together with a refused open. The caller gets connection number 0 in either case, and
    // these flags tell a wrong cube password from a missing sign-on.
    bool passwordRefused = false;
    bool signOnRefused = false;
    std::vector<QmdsId> classes;
    std::string openText;
};

std::optional<std::string> optionalText(const char* text) {
    return text == nullptr ? std::nullopt : std::optional<std::string>(text);
}
// The pointer belongs to the string inside the optional, so the request must stay alive and
// unchanged for as long as the pointer is used.
const char* pointerTo(const std::optional<std::string>& text) {
    return text ? text->c_str() : nullptr;
}

// Asks twice: first without a buffer, just for the number of classes, then with a vector of
// exactly that size.
std::vector<QmdsId> classesOf(QmdsConnection connection) {
    std::uint16_t count = 0;
    if (qmdsGetClassList(connection, nullptr, 0, &count) != StatusOk || count == 0) return {};
    std::vector<QmdsId> classes(count);
    qmdsGetClassList(connection, classes.data(), count, &count);
    return classes;
}

// Gives up a connection that is already open. The failure is copied out before the close, so
// nothing reads the connection afterwards, and is then recorded in the process, where the caller
// can still ask for it with connection number 0. Returns 0, so callers can return its result
// directly.
QmdsConnection refuse(Process& process, Connection& connection, Error error) {
    connection.error = error;
    const auto failure = connection.failure();
    process.close(connection);
    process.fail(failure);
    return 0;
}

QmdsConnection openSecured(Process& process, const SecuredOpen& request, OpenReport& report) {
    if (request.source.find(".dmc") != request.source.npos) {
        const auto path = request.source.substr(request.source.find(';') + 1);
        const auto* connection = openDynamicCube(process, request.client, path.c_str(), 0, 0);
        return connection == nullptr ? 0 : connection->number;
    }
    constexpr std::uint8_t grammar = 24;
    constexpr unsigned valueFollows = 96;
    // Holds the open value as a small message of its own. The writer must live until openBasic
    // returns, because openBasic gets a bare pointer into its bytes.
    platform::StreamWriter parameters(grammar, 1);
    parameters.putToken(valueFollows);
    parameters.putUnsigned(request.openValue);
    parameters.close();
    // With an open value of 0 the driver gets a null pointer and not a message that says 0.
    const auto opened = openBasic(
        process, {request.client, request.source, request.argument, pointerTo(request.databaseUser),
                  pointerTo(request.databasePassword), request.openValue == 0 ? nullptr : parameters.bytes().data()});
    if (!opened) {
        process.fail(opened.error());
        return 0;
    }
    auto& connection = *opened->connection;
    // Kept before any check, so that the report can carry it even when the open is refused further
    // down.
    report.openText = opened->header.source;
    if (request.mode == OpenMode::OpenOnly) return connection.number;

    // The password comes before the classes: a caller who does not know it gets a report without
    // class ids.
    if (const auto error = checkCubePassword(connection, pointerTo(request.cubePassword)); error != Error::None) {
        report.passwordRefused = true;
        return refuse(process, connection, error);
    }
    // The ids go into the report in the refused case too. A caller can see from them which classes
    // the cube has, and ask again with TokenWithoutClasses.
    report.classes = classesOf(connection.number);
    if (request.mode != OpenMode::WithoutClasses && !report.classes.empty()) {
        report.signOnRefused = true;
        return refuse(process, connection, Error::SignOnRefused);
    }
    return connection.number;
}

// ---- Requests and results as messages

enum RequestToken : unsigned {
    // These numbers are the message format that callers write, so they can't be renumbered. Tokens
    // 70 to 79 carry no value; the others, except the end, are followed by the strings and numbers
    // that readRequest takes in the same order.
    TokenSource = 10,
    TokenArgument = 11,
    TokenSignOn = 21,
    TokenTicket = 23,
    TokenCertificate = 24,
    TokenUserClass = 30,
    TokenDatabaseSignOn = 31,
    TokenCubePassword = 32,
    TokenNamespace = 34,
    TokenClassesToDriver = 70,
    TokenAfterClasses = 71,
    TokenClasses = 72,
    TokenOpenOnly = 73,
    TokenWithoutClasses = 74,
    TokenNoPrompt = 75,
    TokenWithOpenText = 76,
    TokenForgetDirectory = 79,
    TokenOpenValue = 80,
    TokenEnd = 201,
};

// The sign-on to the directory is read and passed over: there is none to ask.
std::optional<SecuredOpen> readRequest(const std::uint8_t* message) {
    if (message == nullptr) return std::nullopt;
    constexpr std::uint8_t grammar = 7;
    auto stream = platform::StreamReader::fromPointer(message);
    if (stream.checkHeader(grammar, 1) != StreamStatus::Ok) return std::nullopt;

    SecuredOpen request;
    // Takes the strings that have no use here, the directory password and the ticket among them.
    // They have to be read to reach the next token, and this is why both ways out of the loop wipe
    // it.
    std::string unused;
    std::uint32_t number = 0;
    bool classesAsked = false;
    bool good = true;
    // Once good is false these read no more, so a case with several values needs no check between
    // them; the loop condition ends the reading after the break.
    const auto text = [&](std::string& target) { good = good && stream.getString(target) == StreamStatus::Ok; };
    const auto value = [&](std::uint32_t& target) { good = good && stream.getUnsigned(target) == StreamStatus::Ok; };
    while (good) {
        switch (stream.getToken()) {
            case TokenSource:
                text(request.source);
                break;
            case TokenArgument:
                value(number);
                // The message has room for 32 bits only, so a pointer passed this way must fit
                // into them.
                request.argument = reinterpret_cast<void*>(std::uintptr_t{number});
                break;
            case TokenSignOn:
                text(unused);
                text(unused);
                break;
            case TokenTicket:
            case TokenUserClass:
            case TokenNamespace:
                text(unused);
                break;
            case TokenCertificate:
                text(unused);
                value(number);
                value(number);
                break;
            case TokenDatabaseSignOn:
                // emplace makes the optional hold a string before it is read, so an empty string
                // in the message still counts as given.
                text(request.databaseUser.emplace());
                text(request.databasePassword.emplace());
                break;
            case TokenCubePassword:
                text(request.cubePassword.emplace());
                break;
            case TokenClassesToDriver:
                // Looks ahead without taking the token; TokenClasses itself is then read by the
                // next round and passed over.
                classesAsked = stream.peekToken() == TokenClasses;
                break;
            case TokenAfterClasses:
                // Token 71 is accepted only after a token 70 that was directly followed by 72.
                // Anywhere else it makes the message damaged.
                good = classesAsked;
                break;
            case TokenClasses:
            case TokenNoPrompt:
            case TokenForgetDirectory:
                break;
            case TokenOpenOnly:
                request.mode = OpenMode::OpenOnly;
                break;
            case TokenWithoutClasses:
                request.mode = OpenMode::WithoutClasses;
                break;
            case TokenWithOpenText:
                request.mode = OpenMode::WithOpenText;
                break;
            case TokenOpenValue:
                value(request.openValue);
                break;
            case TokenEnd:
                platform::wipe(unused);
                // The source is the one thing a request can't do without. The result is a copy,
                // and the local request wipes its own passwords when it goes.
                return request.source.empty() ? std::nullopt : std::optional(std::move(request));
            default:
                good = false;
        }
    }
    platform::wipe(unused);
    return std::nullopt;
}

// Builds the answer to qmdsOpenEx2: the refusals, then one token and id for each class, then the
// open text if it was asked for. After a plain successful open of a cube without classes the
// message holds no entries.
std::uint8_t* writeReport(const SecuredOpen& request, const OpenReport& report) {
    constexpr std::uint8_t grammar = 8;
    constexpr unsigned passwordRefused = 62, cubeClass = 63, openText = 68, signOnRefused = 69;
    platform::StreamWriter stream(grammar, 1);
    if (report.signOnRefused) stream.putToken(signOnRefused);
    if (report.passwordRefused) stream.putToken(passwordRefused);
    for (const auto id : report.classes) {
        stream.putToken(cubeClass);
        stream.putUnsigned(id);
    }
    if (request.mode == OpenMode::WithOpenText) {
        stream.putToken(openText);
        // Three parts with tabs between, and a missing user or password leaves its part empty but
        // keeps the tab. Source "x" with user "ann" and no password gives "x", tab, "ann", tab.
        // The result can hold a password, so it must be treated as a secret.
        stream.putString(report.openText + "\t" + request.databaseUser.value_or("") + "\t" +
                         request.databasePassword.value_or(""));
    }
    stream.close();
    return stream.release();
}

// Replaces a stored sign-on text. The old one is wiped first, null is stored as an empty text, and
// anything beyond 255 characters is cut off without an error.
void assign(std::string& target, const char* text) {
    constexpr std::size_t longest = 255;
    platform::wipe(target);
    target.assign(text == nullptr ? "" : text);
    if (target.size() > longest) target.resize(longest);
}

}  // namespace

extern "C" {

// Only stores the sign-on in the process and asks no directory, so StatusOk does not mean that the
// user is known.
QmdsStatus qmdsAuthenticateUserWithSignon(QmdsClient client, const char* user, const char* password,
                                          const char* userClass) {
    return callProcess(
        Operation::AuthenticateUserWithSignon, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            assign(process.signOn.user, user);
            assign(process.signOn.password, password);
            assign(process.signOn.userClass, userClass);
            // A sign-on by name displaces an earlier ticket, as a ticket empties the user below.
            assign(process.signOn.ticket, nullptr);
            return StatusOk;
        },
        client, Labelled{"USER", user}, Secret{"PASSWORD", password}, Labelled{"CLASS", userClass});
}

QmdsStatus qmdsAuthenticateUserWithTicket(QmdsClient client, const char* ticket) {
    return callProcess(
        Operation::AuthenticateUserWithTicket, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            assign(process.signOn.ticket, ticket);
            assign(process.signOn.user, nullptr);
            return StatusOk;
        },
        client, Secret{"TICKET", ticket});
}

QmdsStatus qmdsSetSecurityConfig(const char* text) {
    return callProcess(
        Operation::SetSecurityConfig, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            assign(process.signOn.configuration, text);
            return StatusOk;
        },
        text);
}

// Hands out a pointer to the string the process keeps, not a copy. It is good only until
// qmdsSetSecurityConfig changes that string, and the caller must not free it. No configuration
// gives a null pointer and still StatusOk.
QmdsStatus qmdsGetSecurityConfig(const char** text) {
    return callProcess(Operation::GetSecurityConfig, QmdsStatus{StatusFailed}, [&](Process& process) {
        if (text == nullptr) return process.fail(Error::InvalidArgument);
        const auto& configuration = process.signOn.configuration;
        *text = configuration.empty() ? nullptr : configuration.c_str();
        return QmdsStatus{StatusOk};
    });
}

// Runs in the normal mode, so a cube with user classes is refused. The report is dropped here, and
// the caller learns the reason from the error alone.
QmdsConnection qmdsOpenAuth(QmdsClient client, const char* source, void* argument, const char* user,
                            const char* password, const char* cubePassword) {
    return callProcess(
        Operation::OpenAuth, QmdsConnection{0},
        [&](Process& process) {
            SecuredOpen request;
            request.client = client;
            request.source = source == nullptr ? "" : source;
            request.argument = argument;
            request.databaseUser = optionalText(user);
            request.databasePassword = optionalText(password);
            request.cubePassword = optionalText(cubePassword);
            OpenReport report;
            return openSecured(process, request, report);
        },
        Source{source}, Labelled{"USER", user}, Secret{"PASSWORD", password}, Secret{"MDC_PASSWORD", cubePassword});
}

QmdsConnection qmdsOpen(QmdsClient client, const char* source, void* argument, const char* user, const char* password,
                        const char* directoryUser, const char* directoryPassword, const char* directoryClass) {
    return callProcess(
        Operation::Open, QmdsConnection{0},
        [&](Process&) -> QmdsConnection {
            if (qmdsAuthenticateUserWithSignon(client, directoryUser, directoryPassword, directoryClass) != StatusOk)
                return 0;
            // This older call has one password for two purposes: it goes to the database and is
            // tried on the cube as well.
            return qmdsOpenAuth(client, source, argument, user, password, password);
        },
        Source{source}, Labelled{"USER", user}, Secret{"PASSWORD", password}, Labelled{"OLE_USER", directoryUser},
        Secret{"OLE_PASSWORD", directoryPassword}, Labelled{"OLE_USERCLASS", directoryClass});
}

QmdsConnection qmdsOpenEx2(QmdsClient client, const std::uint8_t* message, std::uint8_t** result) {
    return callProcess(Operation::OpenEx2, QmdsConnection{0}, [&](Process& process) -> QmdsConnection {
        // Set before anything can fail, so that a caller never finds an old pointer there after a
        // damaged message.
        if (result != nullptr) *result = nullptr;
        auto request = readRequest(message);
        if (!request) {
            process.fail(Error::StreamDamaged);
            return 0;
        }
        request->client = client;
        // Done only after readRequest has gone through the whole message, so the description never
        // walks over a damaged one. The tokens listed are the ones followed by sign-on data or
        // passwords.
        if (process.trace.details())
            process.trace.note("#" + describeMessage(message, {TokenSignOn, TokenTicket, TokenCertificate,
                                                               TokenDatabaseSignOn, TokenCubePassword}));
        OpenReport report;
        const auto connection = openSecured(process, *request, report);
        // Written for a refused open too, since that is when the caller needs the refusal flags
        // and the class ids.
        if (result != nullptr) *result = writeReport(*request, report);
        return connection;
    });
}

}  // extern "C"
