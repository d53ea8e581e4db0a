/*
 * Sends entries to the install log, the error log, a second log or the console. write() first
 * applies the unit's treatment and the mask, prefixKey() then chooses the prefix or drops the
 * entry, and append() opens the file when it is first needed and puts a due header before the
 * entry. The mutex can't be locked twice by one thread: mask(), prefixKey(), append() and pathOf()
 * take it themselves and must be called without it, while move() must be called with it.
 */
#include "installer/services/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "installer/services/helpers.h"
#include "installer/services/machine.h"
#include "platform/paths/paths.h"

namespace installer {
namespace {

// Indexed by Entry, so the order must stay that of the enum.
constexpr const char* PlainPrefixes[] = {"IDS_MSG_PREFIX", "IDS_WARN_PREFIX", "IDS_ERR_PREFIX", "IDS_SYSERR_PREFIX"};

// lstat() doesn't follow links, so a link that leads nowhere counts as there too.
bool isThere(const std::string& path) {
    struct stat status;
    return !path.empty() && !lstat(path.c_str(), &status);
}

// No link, and of this user.
bool isOwnFile(const std::string& path) {
    // lstat() describes a symbolic link itself, which then isn't a regular file. The count of 1
    // also refuses a file that has a second name through a hard link.
    struct stat status;
    return !lstat(path.c_str(), &status) && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
           status.st_nlink == 1;
}

// write() may take only part of the text, so the rest is offered again, also after a signal. A
// result of 0 counts as failure, or the loop might never end.
bool writeAll(int descriptor, std::string_view text) {
    while (!text.empty()) {
        const ssize_t written = ::write(descriptor, text.data(), text.size());
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        text.remove_prefix(written);
    }
    return true;
}

}  // namespace

Log::~Log() {
    for (const File* file : {&install_, &error_, &second_})
        if (file->descriptor >= 0) close(file->descriptor);
}

std::uint32_t Log::mask() const {
    const std::lock_guard lock(mutex_);
    return mask_;
}

void Log::setMask(std::uint32_t mask) {
    const std::lock_guard lock(mutex_);
    mask_ = mask;
}

// Each guard puts back what it found, so guards for the same unit must end in the reverse order of
// their making, as nested scopes do.
Log::Treated::Treated(Log& log, Unit unit, Treatment treatment) : log_(log), unit_(unit) {
    const std::lock_guard lock(log_.mutex_);
    before_ = std::exchange(log_.treatments_[static_cast<int>(unit)], treatment);
}

Log::Treated::~Treated() {
    const std::lock_guard lock(log_.mutex_);
    log_.treatments_[static_cast<int>(unit_)] = before_;
}

// The key of what stands before such an entry; null when none are written.
const char* Log::prefixKey(Entry entry) const {
    // The order decides: with Warnings and WarningsAsErrors both set, a warning gets the error
    // prefix. An entry whose own bit is off isn't lost while Messages is on: with a mask of 0x2 an
    // error is written with IDS_MSG_PREFIX.
    const std::uint32_t mask = this->mask();
    if ((mask & Errors && entry == Entry::Error) || (mask & WarningsAsErrors && entry == Entry::Warning))
        return "IDS_ERR_PREFIX";
    if (mask & Warnings && entry == Entry::Warning) return "IDS_WARN_PREFIX";
    if (mask & SystemErrors && entry == Entry::SystemError) return "IDS_SYSERR_PREFIX";
    return mask & Messages ? "IDS_MSG_PREFIX" : nullptr;
}

void Log::write(Unit unit, Entry entry, std::string_view text, Detail detail) {
    bool usesSecond = false;
    Treatment treatment;
    {
        // The shared state is read in one go and the lock given up again, because prefixKey() and
        // append() below lock the same mutex.
        const std::lock_guard lock(mutex_);
        treatment = treatments_[static_cast<int>(unit)];
        // Only units that are Logged go to the second log; Downgraded ones stay in the install
        // log.
        usesSecond = usesSecond_ && !second_.path.empty() && treatment == Treatment::Logged;
        if (treatment == Treatment::Logged && !(mask_ & (detail == Detail::Yes ? Details : StandardMask))) return;
        // Printed entries are dropped while the second log is in use.
        if (treatment == Treatment::Printed && usesSecond_) return;
        if (treatment == Treatment::Downgraded && entry == Entry::Error && !(mask_ & WarningsAsErrors))
            entry = Entry::Warning;
    }
    if (treatment == Treatment::Silent) return;
    if (treatment == Treatment::Printed) {
        const std::string line = machine_.texts.text(PlainPrefixes[static_cast<int>(entry)]) + std::string(text);
        std::fwrite(line.data(), 1, line.size(), stdout);
    } else if (const char* prefix = prefixKey(entry)) {
        append(usesSecond ? second_ : install_, machine_.texts.text(prefix).append(text));
    }
}

void Log::error(Entry entry, std::string_view text) {
    if (const char* prefix = prefixKey(entry)) append(error_, machine_.texts.text(prefix).append(text));
}

void Log::toLogs(Entry entry, std::string_view text) {
    if (!prefixKey(entry)) return;
    // prefixKey() only tells here whether the entry is wanted; in both logs the line gets the
    // message prefix.
    const bool isError =
        entry == Entry::Error || entry == Entry::SystemError || (entry == Entry::Warning && mask() & WarningsAsErrors);
    append(isError ? error_ : install_, machine_.texts.text("IDS_MSG_PREFIX").append(text));
}

void Log::append(File& file, std::string line) {
    const std::lock_guard lock(mutex_);
    if (mask_ & ToConsole) {
        std::fwrite(line.data(), 1, line.size(), stdout);
        return;
    }
    if (file.path.empty()) return;
    // An existing file is only opened when it passes isOwnFile(), and O_NOFOLLOW still refuses a
    // link that was put there after the check. After a failure the descriptor stays negative, so
    // the next entry tries again.
    if (file.descriptor < 0 && (!isThere(file.path) || isOwnFile(file.path)))
        file.descriptor = ::open(file.path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW, 0644);
    if (file.descriptor < 0) return;
    // The exchange empties dueHeader, so the header is written once.
    if (!file.dueHeader.empty()) line.insert(0, std::exchange(file.dueHeader, {}) + "\n");
    writeAll(file.descriptor, line);
}

void Log::openTemporary() {
    const std::string start = machine_.run.ownFolder + machine_.macros.expandPath(".$(TIMESTAMP)_tmp");
    const std::lock_guard lock(mutex_);
    install_.path = start + ".log";
    error_.path = start + "_error.log";
}

void Log::open(const std::string& install, const std::string& error, bool uninstalls) {
    for (const std::string& path : {install, error})
        if (const std::string folder = platform::splitPath(path).folder;
            !folder.empty() && !machine_.files.folderExists(folder))
            (void)machine_.files.makeFolder(folder);
    // Built before the lock is taken, since anything called on the way that logged an entry would
    // wait for this mutex for ever.
    const std::string header = this->header(uninstalls);
    const std::lock_guard lock(mutex_);
    move(install_, install, header, uninstalls);
    move(error_, error, header, uninstalls);
}

// Needs the lock. What can't be moved stays in the old file.
void Log::move(File& file, const std::string& path, const std::string& header, bool goesOn) {
    if (path == file.path) return;
    // Only an existing file of this user is continued. Otherwise whatever has the new name is
    // removed, so that O_EXCL below can create the file.
    goesOn &= isOwnFile(path);
    if (!path.empty() && !goesOn) ::unlink(path.c_str());
    if (file.descriptor >= 0) close(std::exchange(file.descriptor, -1));
    const std::string old = std::exchange(file.path, path);
    file.isTemporary = false;
    file.dueHeader = header;
    // With no old entries to move, the header waits in dueHeader, and append() creates the file
    // with the first entry.
    if (!isThere(old)) return;
    const platform::Result<std::string> content = platform::readFile(old);
    if (!path.empty()) {
        // A continued log must still exist, and a new one must not exist yet: O_EXCL fails if
        // something has taken the name since the unlink.
        const int kind = goesOn ? O_NOFOLLOW : O_CREAT | O_EXCL;
        file.descriptor = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC | kind, 0644);
        if (!content || file.descriptor < 0) return;
        file.dueHeader.clear();
        // The old file is deleted only after its content has been written to the new one. With an
        // empty path it is deleted without a copy.
        if (!writeAll(file.descriptor, header + "\n" + *content)) return;
    }
    ::unlink(old.c_str());
}

void Log::discardTemporary() {
    const std::lock_guard lock(mutex_);
    // A log that open() has given a new path is no longer temporary and stays. For the others the
    // path is emptied, after which append() drops what would go to a file.
    for (File* file : {&install_, &error_}) {
        if (!file->isTemporary) continue;
        if (file->descriptor >= 0) close(std::exchange(file->descriptor, -1));
        if (!file->path.empty()) ::unlink(std::exchange(file->path, {}).c_str());
    }
}

void Log::setSecondPath(const std::string& path) {
    // An existing second log is continued without another header.
    const bool isNew = !path.empty() && !isThere(path);
    if (const std::string folder = platform::splitPath(path).folder;
        isNew && !folder.empty() && !machine_.files.folderExists(folder))
        (void)machine_.files.makeFolder(folder);
    const std::string header = isNew ? this->header(false) : "";
    {
        const std::lock_guard lock(mutex_);
        if (second_.descriptor >= 0) close(std::exchange(second_.descriptor, -1));
        second_ = {.path = path, .dueHeader = header, .isTemporary = false};
    }
    // The empty entry makes append() write the due header at once, so the file exists before
    // anything is logged. It takes the lock itself, hence the block above.
    if (isNew) append(second_, "");
}

void Log::useSecond(bool uses) {
    const std::lock_guard lock(mutex_);
    usesSecond_ = uses;
}

std::string Log::pathOf(const File& file) const {
    const std::lock_guard lock(mutex_);
    return file.path;
}

std::string Log::header(bool uninstalls) const {
    const Texts& texts = machine_.texts;
    const bool hasLanguage = texts.isInitialised();
    std::string title = machine_.macros.expandPath(machine_.run.title);
    if (uninstalls) title = texts.text("IDS_LOG_UNINSTALL");
    if (title.empty()) title = texts.text("IDS_LOG_INSTALL");
    const std::string user = machine_.programs.userName();
    // The values fill the text's placeholders by position, so their order is fixed by
    // IDS_LOG_HEADER. An empty one is shown as "?".
    const std::string values[] = {title,
                                  timeText(machine_, "%c", machine_.run.startTime),
                                  user,
                                  user,
                                  machine_.programs.computerName(),
                                  machine_.programs.osName(),
                                  " ",
                                  hasLanguage ? texts.systemLocale() : "",
                                  hasLanguage ? texts.codeValue(texts.languageCode()) : ""};
    std::vector<Value> shown;
    for (const std::string& value : values) shown.emplace_back(value.empty() ? "?" : value);
    return machine_.macros.expandPath(format(texts.text("IDS_LOG_HEADER"), shown));
}

}  // namespace installer
