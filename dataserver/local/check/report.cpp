/*
 * Appends findings to the log that the settings name, flushing each piece as it is written. An
 * object's heading waits in its report until the first violation.
 */
#include "dataserver/local/check/report.h"

#include <utility>

#include "dataserver/util/configuration.h"

namespace local {

DiagnosticLog::DiagnosticLog() {
    const auto path = qmds::iniFile().get(qmds::DataServerSection, "qmeLogFile");
    if (path && !path->empty()) file_.open(*path, std::ios::app);
}

void DiagnosticLog::write(const std::string& text, Line line) {
    // A blank line before each heading keeps the objects apart.
    if (line == Line::Heading) file_ << '\n';
    file_ << text << std::flush;
}

void Report::tell(const std::string& what, std::int64_t value) {
    // The exchange empties the heading, so further violations of the same object add detail lines
    // only.
    if (!heading_.empty()) log_.write(std::exchange(heading_, {}), DiagnosticLog::Line::Heading);
    log_.write("\t " + what + " " + std::to_string(value) + "\n", DiagnosticLog::Line::Detail);
}

}  // namespace local
