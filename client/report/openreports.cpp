#include "client/report/openreports.h"

#include <algorithm>
#include <filesystem>

#include "client/report/report.h"

namespace report {

bool OpenReports::isAt(const Report& report, const std::string& path) {
    std::error_code error;  // a link to it names it, too
    const std::string& own = report.file().path();
    return !own.empty() && (own == path || std::filesystem::equivalent(own, path, error));
}

Report* OpenReports::find(const std::string& path) const {
    const auto found = std::ranges::find_if(reports_, [&](const Report* each) { return isAt(*each, path); });
    return found == reports_.end() ? nullptr : *found;
}

}  // namespace report
