/*
 * Changes saved reports into the other mode, one after another over a single data server.
 * Engine::convert starts that server when it is first needed and hands the work to run, which
 * opens the report, brings the connection up to date, changes the mode and writes the file. run
 * fails by exceptions, which convert turns into a told reason and a Result. The open cube outlives
 * a conversion: its number goes back through `connection`, and opened_ notes which numbers are the
 * engine's to close.
 */
#include "converter/conversion.h"

#include <cstdio>
#include <cstdlib>

#include "client/report/report.h"
#include "converter/messages/loader.h"
#include "converter/reportlog.h"
#include "dataserver/api/qmds.h"
#include "platform/paths/paths.h"

namespace converter {

namespace {

enum Message { DataServerNotStarted = 8000, CubeIsInvalid = 20114, CubeHasFailed = 20115 };

// Nobody is there: each cube gets the one sign-on, and all questions the answer that goes on.
class Caller : public report::ReportUser {
  public:
    explicit Caller(const cube::SignOn& signOn) : signOn_(signOn) {}
    cube::SignOn signOn(const std::string&) override { return signOn_; }

  private:
    // A reference, so the Conversion has to outlive the Caller; in run it does.
    const cube::SignOn& signOn_;
};

platform::Result<void> write(const std::string& path, const std::string& text) {
    auto file = TRY(platform::SafeFile::create(path));
    // TRY returns at the first step that fails, so commit comes only after the whole text is
    // written.
    TRY(file.write(text));
    return file.commit();
}

std::string explanation(const cube::CubeError& failure) {
    constexpr std::uint32_t invalid = 4;
    // For an unusable cube `number` holds its state and not an error code: 4 picks the text for an
    // invalid cube, any other state the one for a failed cube.
    if (failure.cause == cube::Cause::Unusable)
        return message(failure.number == invalid ? CubeIsInvalid : CubeHasFailed);
    return failure.what();
}

// `detail` is for the log only.
void tell(const std::string& reason, const std::string& detail = {}) {
    std::fprintf(stderr, "Unable to Convert File. %s\n", reason.c_str());
    logReport("Unable to Convert File. " + reason + detail);
}

Result tell(const cube::CubeError& failure, const std::string& source) {
    const bool hasState = failure.cause == cube::Cause::Unusable;
    // The number stands under one heading and 0 under the other: state 4 of an unusable cube is
    // logged as ErrorCode 0 and Cube Status 4.
    tell(explanation(failure), " \nCause: " + std::to_string(static_cast<int>(failure.cause)) +
                                   "\nErrorCode: " + std::to_string(hasState ? 0 : failure.number) + "\nCube Status: " +
                                   std::to_string(hasState ? failure.number : 0) + "\nFile Name: " + source);
    return failure.cause == cube::Cause::ServerFailed ? Result::ServerFailed : Result::Failed;
}

}  // namespace

cube::SignOn signOnOf(const Credentials& credentials) {
    cube::SignOn signOn;
    signOn.nameSpace = credentials[Credentials::Namespace];
    signOn.user = credentials[Credentials::DatabaseUser];
    signOn.password = credentials[Credentials::DatabasePassword];
    signOn.cubePassword = credentials[Credentials::CubePassword];
    signOn.directoryUser = credentials[Credentials::DirectoryUser];
    signOn.directoryPassword = credentials[Credentials::DirectoryPassword];
    signOn.directoryClass = credentials[Credentials::UserClass];
    // A text that doesn't begin with a number gives 0.
    signOn.certificateClass =
        static_cast<std::uint32_t>(std::strtoul(credentials[Credentials::CertificateClass].c_str(), nullptr, 10));
    signOn.ticket = credentials[Credentials::Ticket];
    signOn.certificate = credentials[Credentials::Certificate];
    return signOn;
}

std::shared_ptr<Engine> Engine::ofProcess() {
    // Weak, so that this variable doesn't keep the server running: once the last owner has gone,
    // lock gives null and the next call makes a new engine.
    static std::weak_ptr<Engine> present;
    std::shared_ptr<Engine> engine = present.lock();
    if (!engine) present = engine = std::make_shared<Engine>();
    return engine;
}

void Engine::run(const Conversion& conversion, std::uint16_t& connection) {
    Caller caller(conversion.signOn);
    report::OpenReports reports;
    report::ReportOptions options;
    options.undoSteps = 0;
    options.region = conversion.region;
    const auto known = opened_.find(connection);
    const report::SharedCube shared{.source = conversion.cube,
                                    .connection = connection,
                                    .opened = known == opened_.end() ? std::string() : known->second,
                                    .staysOpen = true};
    report::Report report({*server_, caller, reports, options, {}, shared}, conversion.source);
    // Another number means that the report needed another cube. Say 0 came in and 5 was opened: 5
    // is noted and handed back. A later report that gets 6 closes 5 here. A connection that the
    // program opened is not in opened_ and stays open.
    if (const std::uint16_t own = report.cube().connection(); own != connection) {
        // The cube of the reports before this one.
        if (known != opened_.end()) {
            qmdsClose(known->first);
            opened_.erase(known);
        }
        // Noted before the change of mode, which can throw: a conversion that fails later still
        // leaves its cube open for the next one.
        opened_[own] = report.cube().source().format();
        connection = own;
    }

    const bool isReporter = report.grid().mode() == grid::Mode::Reporter;
    // Counts as converted, though nothing is written. A mode that is neither word never matches,
    // so such a report is always changed.
    if (conversion.mode == (isReporter ? "reporter" : "explorer")) return;
    report.findCurrentPlaces();
    if (!report.setMode(isReporter ? grid::Mode::Explorer : grid::Mode::Reporter))
        throw std::runtime_error(conversion.source +
                                 " has no rows or no columns, so it can't become an Explorer report.");
    // The whole text is made before write touches the target, so source and target may be the same
    // file.
    if (const auto written = write(conversion.target, report.savedText(conversion.target)); !written)
        throw std::runtime_error("Can't write " + conversion.target + ": " + written.error().text);
}

Result Engine::convert(const Conversion& conversion, std::uint16_t& connection) {
    try {
        // If the start throws, server_ stays empty and the next conversion tries again.
        if (!server_) server_.emplace();
    } catch (const cube::CubeError& failure) {
        // A version that doesn't fit has no number, and says itself what to install.
        tell(failure.number == 0 ? failure.what() : message(DataServerNotStarted));
        return Result::Failed;
    }
    try {
        run(conversion, connection);
        return Result::Converted;
    } catch (const report::ReportError& failure) {
        // A cube's error inside a report's error decides the Result, so that a failure of the
        // server is still told apart from others.
        if (failure.cause) return tell(*failure.cause, conversion.source);
        tell(failure.what());
    } catch (const cube::CubeError& failure) {
        return tell(failure, conversion.source);
    } catch (const std::exception& failure) {
        tell(failure.what());
    }
    return Result::Failed;
}

}  // namespace converter
