// Saving the open model, and copying model files.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>
#include <vector>

#include "builder/engine/model/application.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/session/workcopies.h"
#include "builder/language/installation.h"
#include "builder/language/strings.h"
#include "platform/paths/paths.h"
#include "platform/recordstore/lastcommit.h"
#include "platform/result.h"

namespace engine {

// Reads by offset from the start, so the source's own file position neither matters nor moves; the
// target is written from where it stands. Both descriptors stay open for the caller.
Outcome copyInto(int target, const std::string& targetName, int source, const std::string& sourceName) {
    constexpr std::size_t BlockBytes = 1 << 20;
    // The size serves only the error bar, and stays 0 if fstat fails. The copy itself ends where a
    // read gives nothing more.
    struct stat status {};
    ::fstat(source, &status);
    ErrorBar bar(MessageId::OpeningModelFile, status.st_size);
    std::vector<char> block(BlockBytes);
    for (off_t offset = 0;;) {
        const ssize_t size = ::pread(source, block.data(), block.size(), offset);
        if (size < 0) return fail(MessageId::CannotReadFile, sourceName);
        if (size == 0) return MessageId::None;
        // A write may take less than it is given: if 1,000,000 of 1,048,576 bytes go out, the next
        // round writes the other 48,576.
        for (ssize_t written = 0; written < size;) {
            const ssize_t part = ::write(target, block.data() + written, static_cast<std::size_t>(size - written));
            if (part < 0) return fail(MessageId::CannotWriteToFile, targetName);
            written += part;
        }
        offset += size;
        bar.step(size);
    }
}

namespace {

// The committed work copy as a new version of `path`, which stays locked when `lock` is given.
Outcome writeModelFile(const std::string& path, FileLock* lock) {
    // What is copied is the work copy as it is on disk, so the callers commit the store first.
    auto target = platform::SafeFile::create(path);
    if (!target) return fail(MessageId::CannotWriteToFile, HandleLongPathName(path));
    const int source = ::open(session().workFile.c_str(), O_RDONLY | O_CLOEXEC);
    if (source < 0) return fail(MessageId::CannotOpenFileForReading, session().workFile, Message_errno_Text(errno));
    const Outcome error = copyInto(target->descriptor(), path, source, session().workFile);
    ::close(source);
    if (error != MessageId::None) return error;
    // Locked before the commit, so that the new file is never under its name without a lock. The
    // caller's lock is replaced only once all has succeeded; until then the old one holds.
    FileLock held = lock ? FileLock::opened(target->descriptor()) : FileLock();
    if (const auto done = target->commit(); !done) return fail(MessageId::CannotWriteToFile, HandleLongPathName(path));
    if (lock) *lock = std::move(held);
    return MessageId::None;
}

// Why a model file may not be replaced; 0 when it may. `held` then keeps others from opening it meanwhile.
int obstacle(const std::string& path, FileLock& held) {
    // A file that doesn't exist yet stands in no one's way.
    if (::access(path.c_str(), F_OK) != 0) return 0;
    if (::access(path.c_str(), W_OK) != 0) return EACCES;
    // The file of the open model is locked by this session already, so `held` stays empty.
    if (openFiles().modelLock.holds(path)) return 0;
    // Only a lock held by someone else counts as busy; when locking fails for another reason, the
    // save goes on.
    held = FileLock::existing(path);
    // Whoever has it open would write over this model with his next save.
    return !held && errno == EWOULDBLOCK ? EBUSY : 0;
}

// Saving is no step: a back-out leads to where it led before.
bool commitSaved() {
    if (!openFiles().store) return true;
    // When the commit fails, the marks for back-outs stay as they were.
    if (!openFiles().store->commit()) return false;
    recordstore::forgetLastCommit();
    openFiles().undoesSaved |= 1;
    return true;
}

// Nothing is left to do for whoever resumes the model.
bool endJob() {
    // The middle test keeps an empty function from being called where no such service is set.
    if (session().restart || !cubeServices().buildPending || !cubeServices().buildPending()) return true;
    cubeServices().forgetPending();
    // A further commit, so that the work copy on disk forgets the job, too.
    return commitSaved();
}

// Brings the model back to where it was before a failed save.
class SavedState {
  public:
    // Has to be made before the save sets the new path and clears the flag, or it would remember
    // those.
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

}  // namespace

Outcome CopyModelFile(const std::string& target, const std::string& source, bool overwrite) {
    // Held to the end of the copy, and also the descriptor that is read from.
    const FileLock from = FileLock::existing(source);
    if (!from) return cannotOpen(source);
    // Asked before anything is created, so a no leaves nothing behind.
    if (!overwrite && language::FileExists(target) &&
        !userAgrees({MessageId::ReplaceFile, HandleLongPathName(target)}, {}, Answer::No))
        return fail(MessageId::SilentCancel);
    auto to = platform::SafeFile::create(target);
    if (!to) return fail(MessageId::CannotWriteToFile, target);
    TRY(copyInto(to->descriptor(), target, from.descriptor(), source));
    return to->commit() ? MessageId::None : fail(MessageId::CannotWriteToFile, target);
}

Outcome SaveDocument(const std::string& path) {
    const SavedState before;
    return guarded([&]() -> Outcome {
        // Set before the commit, so that the file copied from the work copy carries the new path.
        ApplicationSetClientPath(path);
        session().modified = false;
        if (!commitSaved()) return before.restore(MessageId::CannotWriteTemporaryModel);
        // Lives to the end of the save, so a foreign file stays locked until the new one has taken
        // its place.
        FileLock replaced;
        if (const int reason = obstacle(path, replaced); reason != 0)
            return before.restore({MessageId::CannotSaveReadOnly, path, Message_errno_Text(reason)});
        FileLock lock;
        if (writeModelFile(path, &lock) != MessageId::None) return before.restore(MessageId::SaveFailed);
        // Only now does the session move to the new file; the lock on the old one goes with this
        // assignment.
        openFiles().modelLock = std::move(lock);
        session().modelFile = path;
        session().modelFileExists = true;
        // No restore from here on: the model file is written, and a failure concerns only the work
        // copy.
        return endJob() ? MessageId::None : fail(MessageId::CannotWriteTemporaryModel);
    });
}

Outcome BatchSaveDocument(const std::string& path) {
    const SavedState before;
    const Outcome error = guarded([&] {
        ApplicationSetClientPath(path);
        session().modified = false;
        // A plain commit without commitSaved's marks for back-outs, since success ends with the
        // model closed.
        if (openFiles().store && !openFiles().store->commit()) return before.restore(MessageId::SaveFailed);
        FileLock replaced;
        if (const int reason = obstacle(path, replaced); reason != 0)
            return before.restore({MessageId::CannotSaveReadOnly, path, Message_errno_Text(reason)});
        // No lock is kept, as the model doesn't stay open.
        const Outcome written = writeModelFile(path, nullptr);
        return written == MessageId::None ? written : before.restore(written);
    });
    // After a failure the model stays open, with its former path and flag, so that it can be saved
    // elsewhere.
    if (error == MessageId::None) CloseModelIL();
    return error;
}

Outcome PromptForSavedQMDIL(const std::string& path) {
    const ModelFormat* format = modelFormat(language::CFileNameString(path).GetExt());
    // Unknown extensions, and formats that can only be read, are saved as a model file under the
    // path as given.
    if (!format || !format->write) return SaveDocument(path);
    const std::string full = MakeFullyQualifiedName(path);
    return guarded([&]() -> Outcome {
        // Unlike SaveDocument, this branch itself leaves the session's model file, its lock and
        // the modified flag alone.
        TRY(format->write(full));
        showPath(full);
        // The unfinished job is forgotten only after the commit has succeeded.
        return commitSaved() && endJob() ? MessageId::None : fail(MessageId::CannotWriteTemporaryModel);
    });
}

}  // namespace engine
