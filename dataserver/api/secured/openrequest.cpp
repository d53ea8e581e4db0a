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

// Reads a request token by token.
class RequestReader {
  public:
    explicit RequestReader(platform::StreamReader& stream) : stream_(stream) {}

    // Nothing when something doesn't belong into a request.
    std::optional<SecuredRequest> read() {
        while (good_) {
            const unsigned token = stream_.getToken();
            if (token == TokenEnd && !request_.source.empty()) return std::move(request_);
            if (!takeSignOn(token) && !takeOption(token)) return std::nullopt;
        }
        return std::nullopt;
    }

  private:
    // These two tell whether the token is one of theirs.
    bool takeSignOn(unsigned token) {
        switch (token) {
            case TokenSignOn:
                credential(Credential::Kind::SignOn);
                text(request_.credential.password);
                return true;
            case TokenTicket:
                credential(Credential::Kind::Ticket);
                return true;
            case TokenCertificate:
                credential(Credential::Kind::Certificate);
                number();
                request_.credential.userClass = number();
                return true;
            case TokenUserClass:
                text(request_.userClass);
                return true;
            case TokenNamespace:
                text(request_.nameSpace);
                return true;
            case TokenDatabaseSignOn:
                text(request_.databaseUser.emplace());
                text(request_.databasePassword.emplace());
                return true;
            case TokenCubePassword:
                text(request_.cubePassword.emplace());
                return true;
            default:
                return false;
        }
    }

    bool takeOption(unsigned token) {
        switch (token) {
            case TokenSource:
                text(request_.source);
                return true;
            case TokenArgument:
                request_.argument = reinterpret_cast<void*>(std::uintptr_t{number()});
                return true;
            case TokenClassesToDriver:
                classesAsked_ = stream_.peekToken() == TokenClasses;
                return true;
            case TokenAfterClasses:
                return classesAsked_;
            case TokenClasses:
            case TokenNoPrompt:
                return true;
            case TokenForgetDirectory:
                return request_.forgetsDirectory = true;
            case TokenOpenOnly:
                request_.mode = OpenMode::OpenOnly;
                return true;
            case TokenWithoutClasses:
                request_.mode = OpenMode::WithoutClasses;
                return true;
            case TokenWithOpenText:
                request_.mode = OpenMode::WithOpenText;
                return true;
            case TokenOpenValue:
                request_.openValue = number();
                return true;
            default:
                return false;
        }
    }

    void credential(Credential::Kind kind) {
        request_.credential.kind = kind;
        text(request_.credential.name);
    }
    void text(std::string& target) { good_ = good_ && stream_.getString(target) == StreamStatus::Ok; }
    std::uint32_t number() {
        std::uint32_t value = 0;
        good_ = good_ && stream_.getUnsigned(value) == StreamStatus::Ok;
        return value;
    }

    platform::StreamReader& stream_;
    SecuredRequest request_;
    bool classesAsked_ = false;
    bool good_ = true;
};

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
    return RequestReader(stream).read();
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
