#include "dataserver/api/secured/openrequest.h"

#include "dataserver/api/trace.h"
#include "platform/cipher/cipher.h"
#include "platform/stream/stream.h"

namespace qmds::api {
namespace {

using platform::StreamStatus;

enum RequestToken : unsigned {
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

enum ReportToken : unsigned {
    TokenInDirectory = 60,
    TokenDatabaseAsked = 61,
    TokenPasswordRefused = 62,
    TokenCubeClass = 63,
    TokenChosenClass = 64,
    TokenChosenName = 65,
    TokenUser = 66,
    TokenUserNamespace = 67,
    TokenOpenText = 68,
    TokenSignOnRefused = 69,
    TokenCubeNamespace = 77,
    TokenDefaultNamespace = 78,
};

void wipe(std::optional<std::string>& secret) {
    if (secret) platform::wipe(*secret);
}

}  // namespace

SecuredRequest::~SecuredRequest() {
    platform::wipe(credential.name);
    platform::wipe(credential.password);
    wipe(databasePassword);
    wipe(cubePassword);
}

OpenReport::~OpenReport() {
    platform::wipe(databasePassword);
}

std::string withoutSecrets(const std::uint8_t* message) {
    return describeMessage(message,
                           {TokenSignOn, TokenTicket, TokenCertificate, TokenDatabaseSignOn, TokenCubePassword});
}

std::optional<SecuredRequest> readRequest(const std::uint8_t* message) {
    if (message == nullptr) return std::nullopt;
    constexpr std::uint8_t grammar = 7;
    auto stream = platform::StreamReader::fromPointer(message);
    if (stream.checkHeader(grammar, 1) != StreamStatus::Ok) return std::nullopt;

    SecuredRequest request;
    std::uint32_t number = 0;
    bool classesAsked = false;
    bool good = true;
    const auto text = [&](std::string& target) { good = good && stream.getString(target) == StreamStatus::Ok; };
    const auto value = [&](std::uint32_t& target) { good = good && stream.getUnsigned(target) == StreamStatus::Ok; };
    const auto credential = [&](Credential::Kind kind) {
        request.credential.kind = kind;
        text(request.credential.name);
    };
    while (good) {
        switch (stream.getToken()) {
            case TokenSource:
                text(request.source);
                break;
            case TokenArgument:
                value(number);
                request.argument = reinterpret_cast<void*>(std::uintptr_t{number});
                break;
            case TokenSignOn:
                credential(Credential::Kind::SignOn);
                text(request.credential.password);
                break;
            case TokenTicket:
                credential(Credential::Kind::Ticket);
                break;
            case TokenCertificate:
                credential(Credential::Kind::Certificate);
                value(number);
                value(request.credential.userClass);
                break;
            case TokenUserClass:
                text(request.userClass);
                break;
            case TokenNamespace:
                text(request.nameSpace);
                break;
            case TokenDatabaseSignOn:
                text(request.databaseUser.emplace());
                text(request.databasePassword.emplace());
                break;
            case TokenCubePassword:
                text(request.cubePassword.emplace());
                break;
            case TokenClassesToDriver:
                classesAsked = stream.peekToken() == TokenClasses;
                break;
            case TokenAfterClasses:
                good = classesAsked;
                break;
            case TokenClasses:
            case TokenNoPrompt:
                break;
            case TokenForgetDirectory:
                request.forgetsDirectory = true;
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
                return request.source.empty() ? std::nullopt : std::optional(std::move(request));
            default:
                good = false;
        }
    }
    return std::nullopt;
}

std::uint8_t* writeReport(const OpenReport& report, OpenMode mode) {
    constexpr std::uint8_t grammar = 8;
    platform::StreamWriter stream(grammar, 1);
    const auto mark = [&](bool applies, ReportToken token) {
        if (applies) stream.putToken(token);
    };
    const auto number = [&](ReportToken token, std::uint32_t value) {
        stream.putToken(token);
        stream.putUnsigned(value);
    };
    const auto text = [&](ReportToken token, const std::string& value) {
        if (value.empty()) return;
        stream.putToken(token);
        stream.putString(value);
    };
    mark(report.inDirectory, TokenInDirectory);
    mark(report.signOnRefused, TokenSignOnRefused);
    mark(report.databaseSignOn, TokenDatabaseAsked);
    mark(report.passwordRefused, TokenPasswordRefused);
    for (const QmdsId id : report.classes) number(TokenCubeClass, id);
    for (const auto& one : report.chosen) {
        number(TokenChosenClass, one.id);
        text(TokenChosenName, one.name);
    }
    if (report.user) {
        number(TokenUser, report.user->id);
        text(TokenUserNamespace, report.user->nameSpace);
    }
    text(TokenDefaultNamespace, report.defaultNamespace);
    text(TokenCubeNamespace, report.cubeNamespace);
    if (mode == OpenMode::WithOpenText) {
        std::string all = report.openText + "\t" + report.databaseUser + "\t" + report.databasePassword;
        for (const auto& one : report.chosen) all += "\t" + one.name;
        stream.putToken(TokenOpenText);
        stream.putString(all);
        platform::wipe(all);
    }
    stream.close();
    return stream.release();
}

}  // namespace qmds::api
