// Opens that check the user: the cube's own password, what the security directory says of him and the cube, and the
// user classes that he works in.
#include <algorithm>
#include <cstdlib>

#include "dataserver/api/call.h"
#include "dataserver/api/opening.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/secured/cubepassword.h"
#include "dataserver/api/secured/directorysession.h"
#include "dataserver/api/secured/openrequest.h"
#include "dataserver/util/value.h"
#include "platform/cipher/cipher.h"
#include "platform/paths/paths.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

namespace {

using namespace qmds;
using namespace qmds::api;
using platform::DirectoryStatus;
using platform::StreamStatus;

const char* pointerTo(const std::optional<std::string>& text) {
    return text ? text->c_str() : nullptr;
}
std::optional<std::string> optionalText(const char* text) {
    return text == nullptr ? std::nullopt : std::optional<std::string>(text);
}

std::vector<QmdsId> classesOf(QmdsConnection connection) {
    std::uint16_t count = 0;
    if (qmdsGetClassList(connection, nullptr, 0, &count) != StatusOk || count == 0) return {};
    std::vector<QmdsId> classes(count);
    qmdsGetClassList(connection, classes.data(), count, &count);
    return classes;
}

// "Key=value;" items in front of a data-source string, or in what the driver made of it.
std::string itemOf(std::string_view text, std::string_view key) {
    while (true) {
        const auto item = text.substr(0, text.find(';'));
        const auto equals = item.find('=');
        if (equals == item.npos) return {};
        if (platform::equalIgnoringCase(item.substr(0, equals), key)) return std::string(item.substr(equals + 1));
        if (item.size() == text.size()) return {};
        text.remove_prefix(item.size() + 1);
    }
}

// The source wants somebody to sign on, or refused who did.
bool wantsSignOn(const CallFailure& failure) {
    const auto number = failure.detail == Error::DriverFailed ? Error(failure.driverError & 0xFFFF) : failure.detail;
    constexpr Error refusals[] = {Error(5), Error(8), Error(145), Error(146), Error(147)};
    return std::ranges::find(refusals, number) != std::end(refusals);
}

// Refusals that say no more than that the user may not.
Error signOnError(const platform::DirectoryFailure& failure) {
    constexpr int refusals[] = {-72, -61, -53, -41, -40, -38, -32, -7, -6, -3};
    if (std::ranges::find(refusals, static_cast<int>(failure.status)) != std::end(refusals))
        return Error::SignOnRefused;
    return failure.status == DirectoryStatus::Cancelled ? Error::Interrupted : errorOf(failure.status);
}

// One open, step by step. Whatever fails closes the connection again.
class SecuredOpen {
  public:
    SecuredOpen(Process& process, const SecuredRequest& request, OpenReport& report)
        : process_(process),
          request_(request),
          report_(report),
          source_(request.source),
          nameSpace_(request.nameSpace) {
        if (request.databaseUser) report_.databaseUser = *request.databaseUser;
        if (request.databasePassword) report_.databasePassword = *request.databasePassword;
    }

    QmdsConnection run() {
        if (request_.forgetsDirectory) process_.directory.reset();
        const auto opened = open();
        if (opened) return connection_->number;
        if (connection_ != nullptr) process_.close(*connection_);
        process_.fail(opened.error());
        return 0;
    }

  private:
    using Directory = platform::SecurityDirectory;
    using Result = platform::Result<void, CallFailure>;

    Result open() {
        if (const auto opened = openSource(); !opened) {
            // The directory may have the sign-on that is missing.
            if (!wantsSignOn(opened.error()) || !useDirectory(itemOfSource("CubeName")) || !report_.databaseSignOn)
                return opened;
            TRY(openSource());
        }
        if (request_.mode == OpenMode::OpenOnly) return {};
        TRY(askDirectory());
        TRY(checkPassword());
        report_.classes = classesOf(connection_->number);
        if (request_.mode == OpenMode::WithoutClasses || report_.classes.empty()) return {};
        return enterClasses();
    }

    Result openSource() {
        constexpr std::uint8_t grammar = 24;
        constexpr unsigned valueFollows = 96;
        platform::StreamWriter parameters(grammar, 1);
        parameters.putToken(valueFollows);
        parameters.putUnsigned(request_.openValue);
        parameters.close();
        const bool signsOn = report_.databaseSignOn || request_.databaseUser || request_.databasePassword;
        const bool hasUser = report_.databaseSignOn || request_.databaseUser;
        auto opened = TRY(openBasic(
            process_, {request_.client, source_, request_.argument, hasUser ? report_.databaseUser.c_str() : nullptr,
                       signsOn ? report_.databasePassword.c_str() : nullptr,
                       request_.openValue == 0 ? nullptr : parameters.bytes().data(), true}));
        readOpenInformation(opened.openInformation);
        connection_ = opened.connection;
        header_ = std::move(opened.header);
        report_.openText = header_.source;
        return {};
    }

    // Drivers may know who may open the source, and as whom it was opened.
    void readOpenInformation(std::uint8_t* message) {
        if (message == nullptr) return;
        constexpr std::uint8_t grammar = 23;
        constexpr unsigned namespaceFollows = 93, databaseUserFollows = 95;
        auto stream = platform::StreamReader::fromPointer(message);
        std::free(message);
        if (stream.checkHeader(grammar, 1) != StreamStatus::Ok) return;
        while (stream.skipToToken() == platform::StreamTag::Token) {
            const unsigned token = stream.getToken();
            std::string text;
            if (stream.getString(text) != StreamStatus::Ok) continue;
            if (token == namespaceFollows && nameSpace_.empty()) nameSpace_ = text;
            if (token == databaseUserFollows) report_.databaseUser = text;
        }
    }

    // What the driver says goes before what the caller wrote.
    std::string itemOfSource(std::string_view key) const {
        auto item = itemOf(report_.openText, key);
        return item.empty() ? itemOf(request_.source, key) : item;
    }

    // ---- The directory's word on the cube

    // Signs the user on once.
    platform::DirectoryResult<Directory*> signedOn(std::string_view nameSpace) {
        Directory& directory = directoryOf(process_, nameSpace);
        if (report_.user && signedOnIn_ == process_.directoryNamespace) return &directory;
        const Credential& credential = request_.credential;
        report_.user = TRY([&] {
            switch (credential.kind) {
                case Credential::Kind::SignOn:
                    return directory.signOn(credential.name, credential.password);
                case Credential::Kind::Ticket:
                    return directory.signOnWithTicket(credential.name);
                case Credential::Kind::Certificate:
                    return directory.signOnWithCertificate(credential.name, credential.userClass);
                case Credential::Kind::None:
                    break;
            }
            return directory.signOn(nullptr);  // whoever is signed on; nobody can be asked here
        }());
        if (const auto byDefault = directory.defaultNamespace()) report_.defaultNamespace = *byDefault;
        signedOnIn_ = process_.directoryNamespace;
        return &directory;
    }

    // Looks up the cube and its database for the user. False: the directory had no reason to be asked, or refused;
    // `refused_` tells why.
    bool useDirectory(const std::string& cubeName) {
        if (cubeName.empty()) return false;
        Directory& directory = directoryOf(process_, nameSpace_);
        (void)directory.refresh();
        const auto refuse = [&](const char* call, const platform::DirectoryFailure& failure) {
            refused_ = directoryFailure(process_, call, failure);
            return false;
        };
        const auto known = directory.cubeCount(cubeName);
        if (!known) {
            // Nobody is let in because the directory can't be read, or with a namespace that doesn't exist.
            const auto status = known.error().status;
            const bool saysNothing =
                status == DirectoryStatus::NotPresent || status == DirectoryStatus::NoDefaultNamespace;
            return saysNothing ? false : refuse("QueryAccessObjects", known.error());
        }
        if (*known == 0) return false;
        report_.inDirectory = true;
        cubeName_ = cubeName;
        if (const auto user = signedOn(nameSpace_); !user) {
            report_.signOnRefused = true;
            refuse("qmdsAuthCheck", user.error());
            refused_.detail = signOnError(user.error());
            return false;
        }
        const auto cube = directory.cube(cubeName);
        if (!cube) return refuse("FindUserCube", cube.error());
        if (cube->database != 0) {
            const auto signOn = directory.signOnFor(cube->database);
            if (!signOn) return refuse("FindDatabaseSignon", signOn.error());
            report_.databaseSignOn = true;
            report_.databaseUser = signOn->userId;
            report_.databasePassword = signOn->password;
        }
        const auto keepsSource = itemOfSource("NoOverrideConnectionString");
        const auto location = platform::trim(cube->location);
        if (!location.empty() && (keepsSource.empty() || keepsSource == "0")) source_ = location;
        return true;
    }

    Result askDirectory() {
        if (report_.inDirectory) return {};
        auto name = itemOfSource("CubeName");
        if (name.empty()) name = header_.cubeName;
        if (!useDirectory(name)) return refused_.detail == Error::None ? Result() : platform::fail(refused_);
        if (!report_.databaseSignOn && source_ == request_.source) return {};
        process_.close(*std::exchange(connection_, nullptr));
        return openSource();
    }

    // ---- The cube's own word

    Result checkPassword() {
        auto error = checkCubePassword(*connection_, pointerTo(request_.cubePassword));
        if (error == Error::CubePasswordWrong && report_.inDirectory && report_.user) {
            auto known = process_.directory->cubePassword(cubeName_, nullptr);
            if (known) {
                error = checkCubePassword(*connection_, known->c_str());
                platform::wipe(*known);
            }
        }
        if (error == Error::None) return {};
        report_.passwordRefused = true;
        connection_->error = error;
        return platform::fail(connection_->failure());
    }

    // Puts the classes into force that the user has in the directory and the cube knows.
    Result enterClasses() {
        char nameSpace[256] = "";
        constexpr QmdsId cubeItself = 1;
        if (connection_->ask(&QmdsDriverOps::GetText, cubeItself, static_cast<std::uint16_t>(TextKind::Security),
                             nameSpace, std::uint16_t{sizeof nameSpace - 1}) == StatusOk)
            report_.cubeNamespace = nameSpace;
        connection_->error = Error::None;
        const auto refuse = [&](const platform::DirectoryFailure& failure) {
            auto refused = directoryFailure(process_, "qmdsAuthCheck", failure);
            // Without a directory nobody can say who the user is.
            const bool isMissing = failure.status == DirectoryStatus::NotPresent;
            refused.detail = isMissing ? Error::SignOnRefused : signOnError(failure);
            report_.signOnRefused = true;
            return platform::fail(refused);
        };
        const auto directory = signedOn(report_.cubeNamespace.empty() ? nameSpace_ : report_.cubeNamespace);
        if (!directory) return refuse(directory.error());
        const auto own = (*directory)->userClasses();
        if (!own) return refuse(own.error());
        // A ticket or certificate for one class goes before the class that was asked for.
        const std::string_view wanted = report_.user->userClass != 0 ? std::string_view() : request_.userClass;
        for (const QmdsId id : report_.classes)
            for (const auto& one : *own)
                if (one.id == id && (wanted.empty() || platform::equalIgnoringCase(one.name, wanted)))
                    report_.chosen.push_back(one);
        if (report_.chosen.empty())
            return refuse({DirectoryStatus::NotPermitted, "The user has none of the cube's user classes."});
        return tellDriver();
    }

    // Drivers without such an operation leave the classes to their server.
    Result tellDriver() {
        std::vector<QmdsId> ids;
        std::vector<const char*> names;
        for (const auto& one : report_.chosen) {
            ids.push_back(one.id);
            names.push_back(one.name.c_str());
        }
        const QmdsClassUnion all{static_cast<std::uint16_t>(ids.size()), ids.data(), names.data()};
        const auto accepted = [&](QmdsStatus status) { return status == StatusOk || status == StatusNotSupported; };
        const auto together = connection_->ask(&QmdsDriverOps::SetUserClassUnion, &all);
        if (!accepted(together)) return platform::fail(connection_->failure());
        // A single class takes the place of a union, so it is given only when it is the only one or no union is known.
        if (ids.size() == 1 || together == StatusNotSupported)
            if (!accepted(connection_->ask(&QmdsDriverOps::SetUserClass, names.front(), ids.front())))
                return platform::fail(connection_->failure());
        const auto entered =
            connection_->ask(&QmdsDriverOps::AuthInfo, report_.openText.c_str(), report_.databaseUser.c_str(),
                             report_.databasePassword.c_str(), nullptr, nullptr);
        if (!accepted(entered)) return platform::fail(connection_->failure());
        connection_->error = Error::None;
        return {};
    }

    Process& process_;
    const SecuredRequest& request_;
    OpenReport& report_;
    std::string source_;
    std::string nameSpace_;  // of the directory; empty: the default one
    Connection* connection_ = nullptr;
    Header header_;
    std::string cubeName_;    // in the directory
    std::string signedOnIn_;  // namespace, once the user is signed on
    CallFailure refused_;
};

QmdsConnection openSecured(Process& process, const SecuredRequest& request, OpenReport& report) {
    // By the file's extension alone: a folder may have any name.
    const auto path = request.source.substr(request.source.find(';') + 1);
    if (platform::splitPath(path).extension != ".dmc") return SecuredOpen(process, request, report).run();
    const auto* connection = openDynamicCube(process, request.client, path.c_str(), 0, 0);
    return connection == nullptr ? 0 : connection->number;
}

void assign(std::string& target, const char* text) {
    platform::wipe(target);
    target.assign(text == nullptr ? "" : text);
}

// What the sign-on calls left for this open. A ticket goes before a user.
Credential storedCredential(const Process::SignOn& signOn) {
    if (!signOn.ticket.empty()) return {Credential::Kind::Ticket, signOn.ticket, {}, 0};
    if (!signOn.user.empty()) return {Credential::Kind::SignOn, signOn.user, signOn.password, 0};
    return {};
}

}  // namespace

extern "C" {

QmdsStatus qmdsAuthenticateUserWithSignon(QmdsClient client, const char* user, const char* password,
                                          const char* userClass) {
    return callProcess(
        Operation::AuthenticateUserWithSignon, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            assign(process.signOn.user, user);
            assign(process.signOn.password, password);
            assign(process.signOn.userClass, userClass);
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

QmdsStatus qmdsGetSecurityConfig(const char** text) {
    return callProcess(Operation::GetSecurityConfig, QmdsStatus{StatusFailed}, [&](Process& process) {
        if (text == nullptr) return process.fail(Error::InvalidArgument);
        const auto& configuration = process.signOn.configuration;
        *text = configuration.empty() ? nullptr : configuration.c_str();
        return QmdsStatus{StatusOk};
    });
}

QmdsConnection qmdsOpenAuth(QmdsClient client, const char* source, void* argument, const char* user,
                            const char* password, const char* cubePassword) {
    return callProcess(
        Operation::OpenAuth, QmdsConnection{0},
        [&](Process& process) {
            SecuredRequest request;
            request.client = client;
            request.source = source == nullptr ? "" : source;
            request.argument = argument;
            request.nameSpace = process.signOn.configuration;
            request.credential = storedCredential(process.signOn);
            request.userClass = process.signOn.userClass;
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
            return qmdsOpenAuth(client, source, argument, user, password, password);
        },
        Source{source}, Labelled{"USER", user}, Secret{"PASSWORD", password}, Labelled{"OLE_USER", directoryUser},
        Secret{"OLE_PASSWORD", directoryPassword}, Labelled{"OLE_USERCLASS", directoryClass});
}

QmdsConnection qmdsOpenEx2(QmdsClient client, const std::uint8_t* message, std::uint8_t** result) {
    return callProcess(Operation::OpenEx2, QmdsConnection{0}, [&](Process& process) -> QmdsConnection {
        if (result != nullptr) *result = nullptr;
        auto request = readRequest(message);
        if (!request) {
            process.fail(Error::StreamDamaged);
            return 0;
        }
        request->client = client;
        if (process.trace.details()) process.trace.note("#" + withoutSecrets(message));
        OpenReport report;
        const auto connection = openSecured(process, *request, report);
        if (result != nullptr) *result = writeReport(report, request->mode);
        return connection;
    });
}

}  // extern "C"
