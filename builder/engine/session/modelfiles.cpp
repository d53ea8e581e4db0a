#include "builder/engine/session/modelfiles.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <vector>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/changenotice.h"
#include "builder/engine/model/modelfaults.h"
#include "builder/engine/model/recordtypes.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/session/workcopies.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"
#include "platform/paths/paths.h"
#include "platform/recordstore/lastcommit.h"
#include "platform/recordstore/storeformat.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

using language::LoadStringT;
using recordstore::Store;

constexpr int WorkCopyNames = 64'000;
constexpr std::size_t CopyBlock = 1 << 20;

struct Files {
    std::unique_ptr<Store> store;  // of the work copy
    FileLock workLock, modelLock;
    // Whether a back-out takes back what was saved: the lowest bit. The next ones tell it for when the last checkpoints
    // are forgotten.
    std::uint64_t undoesSaved = 0;
};
Files files;

Outcome storeFailure(const platform::Failure& failure) {
    session().storeError = failure.text;
    return fail(MessageId::PlainText, failure.text);
}

// Reserves a name that no other process has, readable by its owner only.
Outcome makeWorkCopy(std::string& path) {
    static std::uint16_t counter = 0;
    const std::string& directory = language::GetPrefStructPtr()->modelWorkDirectory;
    for (int attempt = 0; attempt < WorkCopyNames; ++attempt) {
        const auto number = static_cast<std::uint16_t>(++counter + static_cast<std::uint32_t>(::getpid()));
        char name[16];
        std::snprintf(name, sizeof name, "qmd%05u", unsigned{number});
        path = directory + name + LoadStringT(MessageId::ExtensionWorkCopy);
        const int descriptor = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (descriptor >= 0) {
            ::close(descriptor);
            return MessageId::None;
        }
        if (errno == EEXIST) continue;
        if (::access(directory.c_str(), R_OK | W_OK | X_OK) != 0)
            return fail(MessageId::NoAccessToWorkingPath, directory);
        break;
    }
    return fail(MessageId::CannotCreateFile, HandleLongPathName(path));
}

// A work copy of this process, empty and locked.
Outcome reserveWorkCopy() {
    CleanWorkRP();
    std::string path;
    TRY(makeWorkCopy(path));
    files.workLock = lockWorkCopy(path);
    if (!files.workLock) {
        Store::remove(path);
        return fail(MessageId::CannotLockFile, path);
    }
    session().workFile = path;
    return MessageId::None;
}

// `shown`: the file that a failure names, since nobody knows the work copy.
Outcome openWorkCopy(const std::string& shown) {
    auto store = Store::open(session().workFile, platform::OpenMode::Write, faultOfRecords);
    if (!store) {
        platform::Failure failure = store.error();
        if (const auto at = failure.text.find(session().workFile); at != std::string::npos)
            failure.text.replace(at, session().workFile.size(), shown);
        return storeFailure(failure);
    }
    files.store = std::move(*store);
    ApplicationSetApp(ApplicationFind());
    if (!session().application) return fail(MessageId::CannotOpenModel);
    ApplicationCleanRunTimeTables();
    return ApplicationUpgradeVersion();
}

Outcome cannotOpen(const std::string& path) {
    const int error = errno;
    const std::string shown = HandleLongPathName(path);
    return fail(MessageId::CannotOpenFileForReading,
                error == EWOULDBLOCK ? shown + ", which another session has open" : shown, Message_errno_Text(error));
}

void keepLogin(const ModelLogin& login) {
    if (!session().skipAuthentication) authenticator() = {login.login, login.password, login.userClass};
}

// What the families do with a model that was just loaded.
Outcome afterLoad() {
    for (const Family& family : families()) {
        const Outcome error = family.afterLoad ? family.afterLoad() : MessageId::None;
        if (error != MessageId::None) return fail(error);
    }
    for (Ref<Source> source = ApplicationNextSource({}); source; source = ApplicationNextSource(source))
        if (source->sourceType == SourceType::PackageRecord || source->sourceType == SourceType::KelvaneQuery)
            return fail(MessageId::OldPackageSource);
    return MessageId::None;
}

// A failed open leaves no model behind.
Outcome cleanedUp(Outcome error) {
    if (error != MessageId::None) {
        UnlockModelFile();
        session().modelFile.clear();
        CleanWorkRP();
        fail(error);
    }
    return error;
}

void forgetModel() {
    for (const Family& family : families())
        if (family.modelClosed) family.modelClosed();
    UnlockModelFile();
    session().modelFile.clear();
    session().modelFileExists = false;
    session().restart = false;  // an unfinished job goes with its model
    session().incrementalWarning = IncrementalWarning::None;
    authenticator() = {};
}

// Everything of `source` into an open file, block by block.
Outcome copyInto(int target, const std::string& targetName, int source, const std::string& sourceName) {
    struct stat status {};
    ::fstat(source, &status);
    ErrorBar bar(MessageId::OpeningModelFile, status.st_size);
    std::vector<char> block(CopyBlock);
    for (off_t offset = 0;;) {
        const ssize_t size = ::pread(source, block.data(), block.size(), offset);
        if (size < 0) return fail(MessageId::CannotReadFile, sourceName);
        if (size == 0) return MessageId::None;
        for (ssize_t written = 0; written < size;) {
            const ssize_t part = ::write(target, block.data() + written, static_cast<std::size_t>(size - written));
            if (part < 0) return fail(MessageId::CannotWriteToFile, targetName);
            written += part;
        }
        offset += size;
        bar.step(size);
    }
}

// The committed work copy as a new version of `path`, which stays locked when `lock` is given.
Outcome writeModelFile(const std::string& path, FileLock* lock) {
    auto target = platform::SafeFile::create(path);
    if (!target) return fail(MessageId::CannotWriteToFile, HandleLongPathName(path));
    const int source = ::open(session().workFile.c_str(), O_RDONLY | O_CLOEXEC);
    if (source < 0) return fail(MessageId::CannotOpenFileForReading, session().workFile, Message_errno_Text(errno));
    const Outcome error = copyInto(target->descriptor(), path, source, session().workFile);
    ::close(source);
    if (error != MessageId::None) return error;
    FileLock held = lock ? FileLock::opened(target->descriptor()) : FileLock();
    if (const auto done = target->commit(); !done) return fail(MessageId::CannotWriteToFile, HandleLongPathName(path));
    if (lock) *lock = std::move(held);
    return MessageId::None;
}

// Why a model file may not be replaced; 0 when it may. `held` then keeps others from opening it meanwhile.
int obstacle(const std::string& path, FileLock& held) {
    if (::access(path.c_str(), F_OK) != 0) return 0;
    if (::access(path.c_str(), W_OK) != 0) return EACCES;
    if (files.modelLock.holds(path)) return 0;
    held = FileLock::existing(path);
    // Whoever has it open would write over this model with his next save.
    return !held && errno == EWOULDBLOCK ? EBUSY : 0;
}

// Saving is no step: a back-out leads to where it led before.
bool commitSaved() {
    if (!files.store) return true;
    if (!files.store->commit()) return false;
    recordstore::forgetLastCommit();
    files.undoesSaved |= 1;
    return true;
}

// Brings the model back to where it was before a failed save.
class SavedState {
  public:
    SavedState() : modified_(session().modified), clientPath_(ApplicationGetClientPath()) {}
    Outcome restore(Outcome error) const {
        session().modified = modified_;
        ApplicationSetClientPath(clientPath_);
        commitSaved();  // or a crash would leave it under the new name
        return fail(error);
    }

  private:
    bool modified_;
    std::string clientPath_;
};

// The work copy says where its model lies, so that it can be offered by name after a crash.
bool showPath(const std::string& path) {
    if (ApplicationGetClientPath() == path) return false;
    const bool modified = session().modified;
    ApplicationSetClientPath(path);
    session().modified = modified;
    return true;
}
Outcome nameWorkCopy(const std::string& path) {
    if (!showPath(path)) return MessageId::None;
    return files.store->commit() ? MessageId::None : fail(MessageId::CannotWriteTemporaryModel);
}

Outcome importModel(const std::string& path, const ModelLogin& login, const ModelFormat& format) {
    TRY(CreateWorkRP());
    if (::access(path.c_str(), R_OK) != 0) return cleanedUp(cannotOpen(path));
    openBatchLog(path);
    if (authenticator().login.empty()) keepLogin(login);
    Outcome error = MessageId::None;
    {
        const Switched batch(session().batchSpecifications, true);
        error = guarded([&] { return format.read(path); });
    }
    if (error == MessageId::None) error = guarded(afterLoad);
    if (error == MessageId::None) error = guarded([&] { return nameWorkCopy(path); });
    if (error == MessageId::None) session().modelFile = path;  // a text that was read stays free for others
    return cleanedUp(error);
}

}  // namespace

FileLock lockWorkCopy(const std::string& workCopy) {
    const language::CFileNameString parts(workCopy);
    return FileLock::beside(parts.GetDir(true) + parts.GetFileName() + ".lck");
}

std::uint32_t GetNewId() {
    return static_cast<std::uint32_t>(std::time(nullptr));
}

bool storeFromNewerVersion() {
    return files.store && files.store->fromNewerVersion();
}

std::string MakeFullyQualifiedName(std::string_view path) {
    if (path.empty() || path.front() == '/' || path.front() == '\\') return std::string(path);
    return platform::joinPath(language::GetPrefStructPtr()->modelSaveDirectory, path);
}

Outcome CopyModelFile(const std::string& target, const std::string& source, bool overwrite) {
    const FileLock from = FileLock::existing(source);
    if (!from) return cannotOpen(source);
    if (!overwrite && language::FileExists(target) &&
        !userAgrees({MessageId::ReplaceFile, HandleLongPathName(target)}, {}, Answer::No))
        return fail(MessageId::SilentCancel);
    auto to = platform::SafeFile::create(target);
    if (!to) return fail(MessageId::CannotWriteToFile, target);
    TRY(copyInto(to->descriptor(), target, from.descriptor(), source));
    return to->commit() ? MessageId::None : fail(MessageId::CannotWriteToFile, target);
}

bool LockModelFile() {
    if (!session().modelFileExists || session().modelFile.empty()) return false;
    if (!files.modelLock) files.modelLock = FileLock::existing(session().modelFile);
    return bool(files.modelLock);
}
void UnlockModelFile() {
    files.modelLock = {};
}

Outcome CreateWorkRP() {
    CleanWorkRP();
    TRY(qmdInitialize());
    return cleanedUp(guarded([] {
        TRY(reserveWorkCopy());
        auto store = Store::create(session().workFile);
        if (!store) return storeFailure(store.error());
        files.store = std::move(*store);
        const Ref<Application> root = ApplicationCreate();
        ApplicationLink(root);
        ApplicationSetApp(root);
        edit(root).modelStamp = GetNewId();
        return files.store->commit() ? MessageId::None : fail(MessageId::CannotWriteTemporaryModel);
    }));
}

Outcome LoadApplication(const std::string& path, const ModelLogin& login) {
    UnlockModelFile();
    CleanWorkRP();
    TRY(qmdInitialize());
    // The lock comes first: who can't have the model leaves no work copy.
    FileLock lock = FileLock::existing(path);
    if (!lock) return cannotOpen(path);
    return cleanedUp(guarded([&]() -> Outcome {
        TRY(reserveWorkCopy());
        const int copy = ::open(session().workFile.c_str(), O_WRONLY | O_CLOEXEC);
        if (copy < 0) return fail(MessageId::CannotWriteToFile, session().workFile);
        Outcome error = copyInto(copy, session().workFile, lock.descriptor(), path);
        ::close(copy);
        if (error == MessageId::None) error = openWorkCopy(path);
        if (error != MessageId::None) return error;
        keepLogin(login);
        if (error = afterLoad(); error != MessageId::None) return error;
        if (error = nameWorkCopy(path); error != MessageId::None) return error;
        session().modelFile = path;
        session().modelFileExists = true;
        files.modelLock = std::move(lock);
        return MessageId::None;
    }));
}

Outcome CreateQMDIL(const std::string& path, const ModelLogin& login) {
    forgetModel();
    CleanWorkRP();
    if (path.empty()) {
        const Outcome error = CreateWorkRP();
        if (error == MessageId::None) openBatchLog("");
        return error;
    }
    openBatchLog(path);
    return LoadApplication(path, login);
}

Outcome ModelFileOpenIL(const std::string& path, const ModelLogin& login) {
    const std::string full = MakeFullyQualifiedName(path);
    session().modified = false;
    const std::string extension = language::CFileNameString(full).GetExt();
    const Hourglass hourglass;
    const bool isNamedStore = platform::equalIgnoringCase(extension, LoadStringT(MessageId::ExtensionModel));
    // Models that were saved under any other name are stores, too.
    if (isNamedStore || recordstore::isStore(full)) return CreateQMDIL(full, login);
    const ModelFormat* format = modelFormat(extension);
    if (!format) format = modelFormat(".mdl");
    if (!format || !format->read) return fail(MessageId::ImportTypeOrSyntaxError, full, 1, extension);
    forgetModel();
    return importModel(full, login, *format);
}

Outcome SaveDocument(const std::string& path) {
    const SavedState before;
    return guarded([&]() -> Outcome {
        ApplicationSetClientPath(path);
        session().modified = false;
        if (!commitSaved()) return before.restore(MessageId::CannotWriteTemporaryModel);
        FileLock replaced;
        if (const int reason = obstacle(path, replaced); reason != 0)
            return before.restore({MessageId::CannotSaveReadOnly, path, Message_errno_Text(reason)});
        FileLock lock;
        if (writeModelFile(path, &lock) != MessageId::None) return before.restore(MessageId::SaveFailed);
        files.modelLock = std::move(lock);
        session().modelFile = path;
        session().modelFileExists = true;
        return MessageId::None;
    });
}

Outcome BatchSaveDocument(const std::string& path) {
    const SavedState before;
    const Outcome error = guarded([&] {
        ApplicationSetClientPath(path);
        session().modified = false;
        if (files.store && !files.store->commit()) return before.restore(MessageId::SaveFailed);
        FileLock replaced;
        if (const int reason = obstacle(path, replaced); reason != 0)
            return before.restore({MessageId::CannotSaveReadOnly, path, Message_errno_Text(reason)});
        const Outcome written = writeModelFile(path, nullptr);
        return written == MessageId::None ? written : before.restore(written);
    });
    if (error == MessageId::None) CloseModelIL();
    return error;
}

Outcome PromptForSavedQMDIL(const std::string& path) {
    const ModelFormat* format = modelFormat(language::CFileNameString(path).GetExt());
    if (!format || !format->write) return SaveDocument(path);
    const std::string full = MakeFullyQualifiedName(path);
    return guarded([&]() -> Outcome {
        TRY(format->write(full));
        showPath(full);
        return commitSaved() ? MessageId::None : fail(MessageId::CannotWriteTemporaryModel);
    });
}

void CleanWorkRP() {
    session().application = {};
    files.store.reset();
    files.undoesSaved = 0;
    if (!session().workFile.empty()) Store::remove(session().workFile);
    session().workFile.clear();
    files.workLock = {};
    tellHost(host().shutDownPackages);
}

void CloseModelIL() {
    forgetModel();
    CleanWorkRP();
    oleAuthenticator() = {};
    session().restart = session().skipAuthentication = session().modified = false;
}

Outcome ShutDownApp() {
    CleanWorkRP();
    return qmdTerminate();
}

Outcome Checkpoint() {
    if (session().checkpointsOff || !files.store) return MessageId::None;
    const Hourglass hourglass;
    return guarded([]() -> Outcome {
        if (const auto done = files.store->commit(); !done) return storeFailure(done.error());
        files.undoesSaved <<= 1;
        session().backOutVisuals = false;
        return MessageId::None;
    });
}

void ForgetCheckpoint() {
    if (!session().checkpointsOff && files.store && recordstore::forgetLastCommit()) files.undoesSaved >>= 1;
}

namespace {

Outcome backOutTo(bool forgetsCheckpoint) {
    if (!files.store || !session().application) return MessageId::None;
    const ObjectId highest = session().application->highestId;
    const Switched visuals(session().backOutVisuals, true);
    const ChangeNotice notice;
    return guarded([&] {
        tellHost(host().closeDialogs);
        files.store->backOut();
        if (files.undoesSaved & 1) session().modified = true;
        files.undoesSaved &= ~std::uint64_t{1};
        if (forgetsCheckpoint) ForgetCheckpoint();
        showPath(session().modelFile);
        // An id is never drawn twice, whatever became of its object.
        if (session().application->highestId < highest) edit(session().application).highestId = highest;
        deleteDiagrams();
        if (cubeServices().forgetPending) cubeServices().forgetPending();
        for (const Family& family : families())
            if (family.afterBackOut) family.afterBackOut();
        ApplicationCleanRunTimeTables();
        return MessageId::None;
    });
}

}  // namespace

Outcome DoBackout() {
    return backOutTo(false);
}
Outcome backOutFailed() {
    return backOutTo(true);
}

void AppDoModelBackout() {
    if (host().backOut) return host().backOut();
    DoBackout();
    session().backOut = false;
}

Outcome LoadBackupModel(const std::string& workCopy, bool& processPending) {
    processPending = true;
    CleanWorkRP();
    TRY(qmdInitialize());
    files.workLock = lockWorkCopy(workCopy);
    if (!files.workLock) return fail(MessageId::CannotLockFile, workCopy);
    session().workFile = workCopy;
    const Outcome error = guarded([&workCopy] {
        const Outcome opened = openWorkCopy(workCopy);
        return opened == MessageId::None ? afterLoad() : opened;
    });
    if (error != MessageId::None) {
        // The work copy stays for another try.
        session().application = {};
        files.store.reset();
        session().workFile.clear();
        files.workLock = {};
        return error;
    }
    processPending = cubeServices().buildPending && cubeServices().buildPending();
    session().modelFile = ApplicationGetClientPath();
    session().modelFileExists = !session().modelFile.empty();
    return MessageId::None;
}

Outcome CheckResume(const std::string& workCopy) {
    forgetModel();
    session().restart = true;
    bool pending = false;
    const Outcome error = LoadBackupModel(workCopy, pending);
    if (error == MessageId::None) LockModelFile();
    return error;
}

}  // namespace engine
