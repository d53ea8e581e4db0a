/*
 * Gives a run its start time, texts, temporary folder and logs, and takes away at its end what it
 * no longer needs. prepare() has to come first, because the restart notes and tidyUp() build on
 * the folders it stores in the run's facts. The lock is a flock on a file among the user's
 * settings, held from lock() to the destructor. A restart note holds the kernel's boot id and
 * counts only as long as that id is still the present one.
 */
#include "installer/run/surroundings.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <filesystem>

#include "installer/model/steps/specialfolders.h"
#include "installer/run/refusal.h"
#include "installer/services/helpers.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "platform/text/text.h"

namespace installer {

namespace {

namespace fs = std::filesystem;

// It differs with each start of the machine.
std::string presentStart() {
    // Trimmed because the kernel ends the id with a line break. Empty when it can't be read, so an
    // empty text must not count as a match.
    return std::string(platform::trim(platform::readFile("/proc/sys/kernel/random/boot_id").value_or("")));
}

// Tells whether the path still names the file that is open. lstat keeps a link in its place from
// being followed, and a name that is gone gives false.
bool isSameFile(int descriptor, const std::string& path) {
    struct stat open, named;
    return !::fstat(descriptor, &open) && !::lstat(path.c_str(), &named) && open.st_ino == named.st_ino &&
           open.st_dev == named.st_dev;
}

}  // namespace

std::optional<std::string> readOwnFile(const std::string& path) {
    // O_NOFOLLOW makes a link fail, and O_NONBLOCK keeps a pipe of that name from holding up the
    // run.
    const int file = ::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return {};
    struct stat status;
    std::optional<std::string> text;
    // Asked of the open descriptor rather than the path, so the file that is checked is the one
    // that is read.
    if (!::fstat(file, &status) && S_ISREG(status.st_mode) && status.st_uid == ::geteuid()) {
        // From here on an empty file gives an empty text, which differs from nothing.
        text.emplace();
        char block[4096];
        for (ssize_t size; (size = ::read(file, block, sizeof block)) > 0;) text->append(block, size);
    }
    ::close(file);
    return text;
}

void restartMachine(Machine& machine) {
    machine.log.write(Unit::Others, Entry::Message, machine.texts.text("IDS_REBOOT_MESSAGE"));
    machine.programs.run("systemctl reboot", {.waits = true});
}

Surroundings::~Surroundings() {
    // Below zero no lock is held. Otherwise the name goes before the descriptor is closed: the
    // other way round, another run could lock the file in between and then lose its name.
    if (lock_ < 0) return;
    ::unlink(lockFile_.c_str());
    ::close(lock_);
    // Set only when the folder wasn't there before lock(). rmdir leaves it alone if something else
    // has been stored in it.
    if (!madeSettingsFolder_.empty()) ::rmdir(madeSettingsFolder_.c_str());
}

Result<void> Surroundings::prepare() {
    RunFacts& run = machine_.run;
    const std::time_t now = std::time(nullptr);
    ::localtime_r(&now, &run.startTime);
    run.timeStamp = timeText(machine_, "%Y%m%d_%H%M", run.startTime);
    // A caller may have set it beforehand. It is needed now because the texts are loaded from
    // below it.
    if (run.setupFolder.empty()) run.setupFolder = machine_.files.ensureTrailingSlash(platform::programDirectory());
    // Before the temporary folder, whose refusals need the texts.
    loadTexts();
    TRY(prepareTemporaryFolder());
    machine_.log.openTemporary();
    run.forAllUsers = machine_.files.mayAccess(machineDataFolder(machine_), MayWrite);
    return {};
}

void Surroundings::loadTexts() {
    const std::string folder = machine_.run.setupFolder + "resource/";
    if (!machine_.files.folderExists(folder)) return;
    // A single dw_rc.txt takes precedence over the English catalogue.
    const std::string only = folder + "dw_rc.txt";
    machine_.texts.loadDefault(machine_.files.fileExists(only) ? only : folder + "dw_en_rc.txt");
    std::vector<std::string> catalogues = machine_.files.fileList(folder).value_or(std::vector<std::string>());
    // Keeps names such as dw_en_rc.txt and dw_rc.txt and drops everything else in the folder.
    std::erase_if(catalogues, [&](const std::string& path) {
        const std::string name = machine_.files.fileNamePart(path);
        return !name.starts_with("dw_") || !name.ends_with("rc.txt");
    });
    machine_.texts.initCatalogs(std::move(catalogues));
}

Result<void> Surroundings::prepareTemporaryFolder() {
    const Files& files = machine_.files;
    const std::string folder = files.ensureTrailingSlash(platform::temporaryFolder());
    if (!files.folderExists(folder)) {
        if (!files.makeFolder(folder)) return refuse(machine_, "IDS_GLBL_ERR_TEMP_PATH_DNE", {folder});
        // Lets tidyUp remove the folder again.
        madeTemporaryFolder_ = true;
    }
    if (!files.mayAccess(folder, MayRead | MayWrite | MayExecute))
        return refuse(machine_, "IDS_GLBL_ERR_TEMP_NO_PERMS", {folder});
    const Result<std::string> own = files.createTemporaryFolder(folder, "MIR_");
    if (!own) return refuse(machine_, "IDS_GLBL_ERR_CREATE_MIRTEMP_FAIL", {folder});
    // Stored only once everything has worked; tidyUp takes an empty ownFolder as nothing to do.
    machine_.run.temporaryFolder = folder;
    machine_.run.ownFolder = files.ensureTrailingSlash(*own);
    return {};
}

void Surroundings::tidyUp(int exitCode) {
    const std::string own = machine_.run.ownFolder;
    if (own.empty()) return;
    std::error_code error;
    // After a success the logs are let go and the folder is deleted with all it holds. After a
    // failure rmdir succeeds only on an empty folder, so logs in it stay.
    if (exitCode == 0) {
        machine_.log.discardTemporary();
        fs::remove_all(own, error);
    } else {
        ::rmdir(own.c_str());
    }
    if (madeTemporaryFolder_) ::rmdir(machine_.run.temporaryFolder.c_str());
}

bool Surroundings::lock() {
    const std::string usual = platform::settingsFolders().front();
    // Has to be asked before userSettingsFolder(), which may make the folder.
    const bool isThere = fs::exists(usual);
    const Result<std::string> folder = platform::userSettingsFolder();
    if (!folder) return true;  // nobody else can take it either
    if (!isThere && *folder == usual) madeSettingsFolder_ = usual;
    lockFile_ = platform::joinPath(*folder, "suitesetup.lock");
    // The run that ends removes the file, perhaps just when this one has opened it.
    for (;;) {
        lock_ = ::open(lockFile_.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
        if (lock_ < 0) return true;
        const bool isFree = !::flock(lock_, LOCK_EX | LOCK_NB);
        // Another run may remove the file between open and flock. The lock would then be on a file
        // without a name, and a third run could make and lock a new one, so the path is compared
        // and opened again if it differs.
        if (isFree && isSameFile(lock_, lockFile_)) return true;
        ::close(std::exchange(lock_, -1));
        // Held by another run. If it was free but no longer the named file, the loop tries again.
        if (!isFree) return false;
    }
}

std::string Surroundings::restartNote(bool ofRemoval) const {
    // Lies in the common temporary folder because ownFolder goes with the run.
    return machine_.run.temporaryFolder + (ofRemoval ? "dwuninstall.flg" : "dwinstall.flg");
}

bool Surroundings::waitsForRestart(bool ofRemoval) const {
    const std::optional<std::string> start = readOwnFile(restartNote(ofRemoval));
    // After a restart the id has changed, so an old note no longer counts though it is still
    // there. The test for empty matters when the boot id can't be read: two empty texts would be
    // equal.
    return start && !start->empty() && *start == presentStart();
}

void Surroundings::noteRestart(bool ofRemoval) const {
    const std::string note = restartNote(ofRemoval);
    // A note that can't be written is only logged and doesn't change the exit code.
    const bool isWritten = machine_.files.write(note, presentStart()).has_value();
    machine_.log.write(
        Unit::Globals, isWritten ? Entry::Message : Entry::Error,
        machine_.texts.format(isWritten ? "IDS_MSG_AFTER_REBOOT_REMOVE_SUCCESS" : "IDS_ERR_AFTER_REBOOT_REMOVE_FAILURE",
                              {note}));
}

}  // namespace installer
