#include "client/report/openreports.h"

#include <algorithm>
#include <filesystem>

#include "client/report/report.h"

namespace report {

Report* OpenReports::find(const std::string& path) const {
    const auto found = std::ranges::find_if(reports_, [&](const Report* each) {
        std::error_code error;  // a link to it names it, too
        const std::string& own = each->file().path();
        return !own.empty() && (own == path || std::filesystem::equivalent(own, path, error));
    });
    return found == reports_.end() ? nullptr : *found;
}

}  // namespace report
