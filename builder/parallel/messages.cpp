#include "builder/parallel/messages.h"

#include "builder/language/installation.h"
#include "builder/language/strings.h"

namespace parallel {
namespace {

constexpr const char* LogDate = "%a %b %e %H:%M:%S %Y";

}  // namespace

std::string programTitle() {
    return language::GetProductTitle() + " " + language::LoadStringT(MessageId::DaServerTitle);
}

void Messages::openLog(const std::string& path, int detailLevel) {
    closeLog();
    detailLevel_ = detailLevel;
    if (path.empty()) return;
    log_ = std::fopen(path.c_str(), "ae");
    if (!log_) return;
    std::fprintf(log_, "%s(%s)  %s\n\n", programTitle().c_str(), language::GetBldProductVersion().c_str(),
                 language::localTime(LogDate).c_str());
    std::fflush(log_);
}

void Messages::closeLog() {
    if (!log_) return;
    std::fprintf(log_, "%s  %s\n", programTitle().c_str(), language::localTime(LogDate).c_str());
    std::fclose(std::exchange(log_, nullptr));
}

void Messages::report(const language::Message& message) {
    if (log_ && (message.level == 0 || message.level <= detailLevel_)) {
        std::fprintf(log_, "%s\t%s\n", language::localTime("%a %d %b %Y %X").c_str(), message.text.c_str());
        std::fflush(log_);
    }
    add(message.text);
}

}  // namespace parallel
