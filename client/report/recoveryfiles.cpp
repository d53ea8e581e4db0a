/*
 * Writes one report's recovery copy on a background thread and finds the copies that other
 * programs left. The first write reserves a new file name, later ones save to the same file. An
 * error in the background waits in the future until the next write() or finish() throws it.
 * Whether a copy is abandoned shows when it is opened: one that may be written has no living
 * owner.
 */
#include "client/report/recoveryfiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <filesystem>

#include "client/report/reporterror.h"
#include "client/support/datetext.h"
#include "platform/settings/settings.h"

namespace report {

namespace {

namespace fs = std::filesystem;

constexpr const char* Ending = ".qmx.save";

fs::path folder() {
    const auto settings = platform::userSettingsFolder();
    if (!settings) throw ReportError::notSaved("recovery", settings.error());
    return fs::path(*settings) / "recovery";
}

// An empty file keeps it for whoever asked first: reports that share a dimension line are copied at the same moment.
std::string reservePath(const std::string& cubeName) {
    const auto region = support::Region::user();
    const std::time_t now = std::time(nullptr);
    std::string name = cubeName + ' ' + dateText(region, support::DateForm::Short, now) + ' ' + timeText(region, now);
    // A slash, as in many short dates, would otherwise split the name into folders.
    std::erase_if(name, [](char letter) { return letter == ':' || letter == '/'; });
    const fs::path place = folder();
    std::error_code error;
    fs::create_directories(place, error);
    fs::permissions(place, fs::perms::owner_all, error);  // what isn't saved yet is nobody else's business
    // No two living programs have the same number.
    for (int number = 1;; ++number) {
        const fs::path path = place / (name + ' ' + std::to_string(::getpid()) + '-' + std::to_string(number) + Ending);
        // O_EXCL makes the test and the creation one step, so two callers can't get the same name.
        // Failures other than a taken name are left to the save that follows.
        const int descriptor = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (descriptor < 0 && errno == EEXIST) continue;
        if (descriptor >= 0) ::close(descriptor);
        return path.string();
    }
}

}  // namespace

void RecoveryFile::write(const std::string& cubeName, std::function<std::string()> text) {
    // Waits for the last copy, so that file_ has one user at a time. If that copy failed, its
    // error leaves here and the new one isn't begun.
    finish();
    writing_ = std::async(std::launch::async, [this, cubeName, text = std::move(text)] {
        const std::string bytes = text();
        if (!file_.empty()) return file_.save(file_.path(), bytes);
        const std::string path = reservePath(cubeName);
        try {
            file_.save(path, bytes);
        } catch (...) {
            // Takes the reserved file away again; file_ has no path yet that discard() could
            // remove.
            std::error_code error;
            fs::remove(path, error);
            throw;
        }
    });
}

void RecoveryFile::finish() {
    if (writing_.valid()) writing_.get();
}

void RecoveryFile::discard() noexcept {
    // wait() rather than get(), which would throw the background's error out of a noexcept method.
    if (writing_.valid()) writing_.wait();
    writing_ = {};
    std::error_code error;
    if (!file_.empty()) fs::remove(file_.path(), error);
    file_ = {};
}

std::vector<std::string> abandonedReports() {
    std::vector<std::pair<fs::file_time_type, std::string>> found;
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder(), error)) {
        const std::string path = entry.path().string();
        // An empty file is only a name that reservePath() has reserved, with nothing in it to
        // recover.
        if (!path.ends_with(Ending) || entry.file_size(error) == 0) continue;
        const auto file = LockedFile::open(path);
        if (file && file->mayWrite()) found.emplace_back(entry.last_write_time(error), path);
    }
    std::ranges::sort(found);
    std::vector<std::string> paths;
    for (auto& [time, path] : found) paths.push_back(std::move(path));
    return paths;
}

void removeAbandoned(const std::string& path) {
    std::error_code error;
    const auto file = LockedFile::open(path);
    if (file && file->mayWrite()) fs::remove(path, error);
}

}  // namespace report
