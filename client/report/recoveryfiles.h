// Copies of reports that are being changed, for the case that the program or the machine fails. They lie in one folder
// of the user, which nobody else can read, and each is locked by its program; what isn't locked any more was left
// behind.
#pragma once

#include <functional>
#include <future>
#include <string>
#include <vector>

#include "client/report/reportfile.h"

namespace report {

// The copy of one report. It goes with this object, but not with a program that is killed.
class RecoveryFile {
  public:
    RecoveryFile() = default;
    ~RecoveryFile() { discard(); }
    RecoveryFile(const RecoveryFile&) = delete;
    RecoveryFile& operator=(const RecoveryFile&) = delete;

    // The report was opened from this copy, which is its own from now on.
    void adopt(ReportFile file) { file_ = std::move(file); }
    // In the background, where text() is called, too; the copy is named after the cube. Throws what went wrong with the
    // last one, as ReportError.
    void write(const std::string& cubeName, std::function<std::string()> text);
    void finish();
    void discard() noexcept;

  private:
    ReportFile file_;  // of the background while it writes
    std::future<void> writing_;
};

// What programs left that didn't close their reports, the oldest first. Opened by its path, a report gets its copy
// back.
std::vector<std::string> abandonedReports();
void removeAbandoned(const std::string& path);

}  // namespace report
