/*
 * Turns the calls of a program into conversions by the process's one engine, and their results
 * into the numbers that the program gets. The setters only store values; the ConvertReport without
 * parameters passes them to the other one, which checks the file names before the engine is asked.
 */
#include "converter/converter.h"

#include "converter/conversion.h"

namespace {

enum Answer : unsigned long { Converted = 0, NoSource = 2, NoTarget = 3, Failed = 6, ServerFailed = 7 };

Answer answerOf(converter::Result result) {
    switch (result) {
        case converter::Result::Converted:
            return Converted;
        case converter::Result::ServerFailed:
            return ServerFailed;
        case converter::Result::Failed:
            break;
    }
    // Behind the switch, so that a value outside the enumeration also counts as failed.
    return Failed;
}

}  // namespace

// Shares ownership of the engine, which keeps the data server and its open cube from one
// conversion to the next.
CReportConverter::CReportConverter() : engine_(converter::Engine::ofProcess()) {}

unsigned long CReportConverter::ConvertReport() {
    const char* mode = mode_ == Reporter ? "reporter" : mode_ == Explorer ? "explorer" : "";
    // connection_ goes by reference: the number that the engine leaves in it is where the next
    // call goes on.
    return ConvertReport(source_, target_, cube_, mode, connection_, credentials_);
}

unsigned long CReportConverter::ConvertReport(const char* source, const char* target, const std::string& cube,
                                              const std::string& mode, std::uint16_t& connection,
                                              const Credentials* credentials) {
    // Both checks have to come before the call below, which makes a std::string of each pointer
    // and must not get a null one.
    if (source == nullptr) return NoSource;
    if (target == nullptr) return NoTarget;
    return answerOf(engine_->convert({.source = source,
                                      .target = target,
                                      .cube = cube,
                                      .mode = mode,
                                      .signOn = converter::signOnOf(credentials ? *credentials : Credentials())},
                                     connection));
}
