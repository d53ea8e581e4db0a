#include "builder/engine/session/modelfiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>

#include "builder/engine/model/application.h"
#include "builder/engine/model/modelfaults.h"
#include "builder/engine/model/recordtypes.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/workcopies.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"
#include "platform/paths/paths.h"
#include "platform/recordstore/storeformat.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

using language::LoadStringT;
using recordstore::Store;

constexpr int WorkCopyNames = 64'000;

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
    openFiles().workLock = lockWorkCopy(path);
    if (!openFiles().workLock) {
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
    openFiles().store = std::move(*store);
    ApplicationSetApp(ApplicationFind());
    if (!session().application) return fail(MessageId::CannotOpenModel);
    ApplicationCleanRunTimeTables();
    return ApplicationUpgradeVersion();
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

// A model that was saved as the last step of a job has it done.
bool endSavedJob() {
    if (!cubeServices().buildPending || !cubeServices().buildPending()) return false;
    cubeServices().forgetPending();
    return true;
}

Outcome nameWorkCopy(const std::string& path) {
    const bool isChanged = endSavedJob();
    if (!showPath(path) && !isChanged) return MessageId::None;
    return openFiles().store->commit() ? MessageId::None : fail(MessageId::CannotWriteTemporaryModel);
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
    if (error == MessageId::None) session().modelFile = path;
    return cleanedUp(error);
}

}  // namespace

OpenFiles& openFiles() {
    static OpenFiles files;
    return files;
}

Outcome storeFailure(const platform::Failure& failure) {
    session().storeError = failure.text;
    return fail(MessageId::PlainText, failure.text);
}

Outcome cannotOpen(const std::string& path) {
    const int error = errno;
    const std::string shown = HandleLongPathName(path);
    return fail(MessageId::CannotOpenFileForReading,
                error == EWOULDBLOCK ? shown + ", which another session has open" : shown, Message_errno_Text(error));
}

bool showPath(const std::string& path) {
    if (ApplicationGetClientPath() == path) return false;
    const bool modified = session().modified;
    ApplicationSetClientPath(path);
    session().modified = modified;
    return true;
}

FileLock lockWorkCopy(const std::string& workCopy) {
    const language::CFileNameString parts(workCopy);
    return FileLock::beside(parts.GetDir(true) + parts.GetFileName() + ".lck");
}

std::uint32_t GetNewId() {
    return static_cast<std::uint32_t>(std::time(nullptr));
}

bool storeFromNewerVersion() {
    return openFiles().store && openFiles().store->fromNewerVersion();
}

std::string MakeFullyQualifiedName(std::string_view path) {
    if (path.empty() || path.front() == '/' || path.front() == '\\') return std::string(path);
    return platform::joinPath(language::GetPrefStructPtr()->modelSaveDirectory, path);
}

bool LockModelFile() {
    if (!session().modelFileExists || session().modelFile.empty()) return false;
    if (!openFiles().modelLock) openFiles().modelLock = FileLock::existing(session().modelFile);
    return bool(openFiles().modelLock);
}
void UnlockModelFile() {
    openFiles().modelLock = {};
}

Outcome CreateWorkRP() {
    CleanWorkRP();
    TRY(qmdInitialize());
    return cleanedUp(guarded([] {
        TRY(reserveWorkCopy());
        auto store = Store::create(session().workFile);
        if (!store) return storeFailure(store.error());
        openFiles().store = std::move(*store);
        const Ref<Application> root = ApplicationCreate();
        ApplicationLink(root);
        ApplicationSetApp(root);
        edit(root).modelStamp = GetNewId();
        return openFiles().store->commit() ? MessageId::None : fail(MessageId::CannotWriteTemporaryModel);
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
        openFiles().modelLock = std::move(lock);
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

Outcome ModelFileOpenIL(const std::string& path, const ModelLogin& login, TextUse use) {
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
    FileLock lock = use == TextUse::Kept ? FileLock::existing(full) : FileLock();
    if (use == TextUse::Kept && !lock) return cannotOpen(full);
    const Outcome error = importModel(full, login, *format);
    if (error == MessageId::None) openFiles().modelLock = std::move(lock);
    return error;
}

void CleanWorkRP() {
    session().application = {};
    openFiles().store.reset();
    openFiles().undoesSaved = 0;
    if (!session().workFile.empty()) Store::remove(session().workFile);
    session().workFile.clear();
    openFiles().workLock = {};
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

Outcome LoadBackupModel(const std::string& workCopy, bool& processPending) {
    processPending = true;
    CleanWorkRP();
    TRY(qmdInitialize());
    openFiles().workLock = lockWorkCopy(workCopy);
    if (!openFiles().workLock) return fail(MessageId::CannotLockFile, workCopy);
    session().workFile = workCopy;
    const Outcome error = guarded([&workCopy] {
        const Outcome opened = openWorkCopy(workCopy);
        return opened == MessageId::None ? afterLoad() : opened;
    });
    if (error != MessageId::None) {
        // The work copy stays for another try.
        session().application = {};
        openFiles().store.reset();
        session().workFile.clear();
        openFiles().workLock = {};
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
