/*
 * Names, finds and removes the files of one log. create lists the files up to the given day,
 * oldest first, takes the number after the last and adds the new file at the end; removeOldest
 * then deletes from the front of that same list, so it has to follow create.
 */
#include "platform/log/logfiles.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace platform {
namespace {

constexpr int LastNumber = 9999;
constexpr std::size_t DayLength = 8, NumberLength = 4;

bool digits(std::string_view text) {
    return std::ranges::all_of(text, [](char sign) { return sign >= '0' && sign <= '9'; });
}

}  // namespace

LogFiles::LogFiles(const std::string& path) {
    const PathParts parts = splitPath(path);
    folder_ = parts.folder;
    start_ = parts.name + "_";
    extension_ = parts.extension;
}

void LogFiles::list(const std::string& day) {
    files_.clear();
    std::error_code failure;
    for (const auto& entry : std::filesystem::directory_iterator(folder_, failure)) {
        const std::string name = entry.path().filename();
        // For "Test_20240229_0001.log" this is 5 + 8 + 1 + 4 = 18, and the extension makes it 22.
        // With fixed widths the parts are cut out by position.
        const std::size_t length = start_.size() + DayLength + 1 + NumberLength;
        if (name.size() != length + extension_.size() || !equalIgnoringCase(name.substr(0, start_.size()), start_) ||
            !equalIgnoringCase(name.substr(length), extension_))
            continue;
        File file{name, name.substr(start_.size(), DayLength), 0, 0};
        const std::string number = name.substr(length - NumberLength, NumberLength);
        // Days written as year, month and day sort as text. Later days are left out here, which
        // keeps them from being removed.
        if (!digits(file.day) || name[length - NumberLength - 1] != '_' || !digits(number) || file.day > day) continue;
        file.number = std::stoi(number);
        struct stat status {};
        if (::stat(entry.path().c_str(), &status) == 0)
            file.changed = status.st_mtim.tv_sec * 1'000'000'000LL + status.st_mtim.tv_nsec;
        files_.push_back(std::move(file));
    }
    // A day whose numbers have begun anew is in the order of time.
    const auto begunAnew = [&](const std::string& day) {
        const auto has = [&](int number) {
            return std::ranges::any_of(files_, [&](const File& f) { return f.day == day && f.number == number; });
        };
        // After 9999 comes 1 again, so both together show that the numbers have gone round.
        return has(LastNumber) && has(1);
    };
    // Only the newest day listed is looked at.
    const bool anew = !files_.empty() && begunAnew(std::ranges::max(files_, {}, &File::day).day);
    std::ranges::sort(files_, [&](const File& a, const File& b) {
        if (a.day != b.day) return a.day < b.day;
        // With 9998, 9999, 1 and 2 there, the order by number would make 1 the oldest; the time of
        // change puts 9998 first.
        return anew && a.changed != b.changed ? a.changed < b.changed : a.number < b.number;
    });
}

int LogFiles::create(const std::string& day, std::string& path) {
    list(day);
    // A day without files begins at 0, so its first file gets 1.
    int number = !files_.empty() && files_.back().day == day ? files_.back().number : 0;
    for (int attempt = 0; attempt < LastNumber; ++attempt) {
        number = number % LastNumber + 1;
        // Leading zeros: 7 gives 10007, and without its first digit "0007".
        const std::string digits = std::to_string(LastNumber + 1 + number).substr(1);
        const std::string name = start_ + day + "_" + digits + extension_;
        path = joinPath(folder_, name);
        // O_EXCL lets just one process make a given name; another that tries it gets EEXIST and
        // takes the next number.
        const int descriptor = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_APPEND | O_CLOEXEC, 0600);
        if (descriptor < 0 && errno == EEXIST) continue;
        if (descriptor >= 0) files_.push_back({name, day, number, 0});
        return descriptor;
    }
    return -1;
}

void LogFiles::removeOldest(std::size_t keep) {
    std::error_code ignored;
    // Written as a sum, because size() - keep would wrap around when there are fewer files than
    // that.
    for (std::size_t i = 0; i + keep < files_.size(); ++i)
        std::filesystem::remove(joinPath(folder_, files_[i].name), ignored);
}

}  // namespace platform
