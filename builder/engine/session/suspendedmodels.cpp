// Work copies that processes which died have left, and what users are asked and shown of model files.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "builder/engine/model/application.h"
#include "builder/engine/model/modelfaults.h"
#include "builder/engine/model/recordtypes.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/workcopies.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"

namespace engine {
namespace {

using language::LoadStringT;
using recordstore::Store;

constexpr std::size_t ShownPath = 40;

// FindFirstSuspendedModel fills this and FindNextSuspendedModel takes from its end, so a new
// search discards what an unfinished one had left.
std::vector<std::string> suspended;  // what is left of a search

bool isForeign(const std::string& workCopy) {
    return workCopy != session().workFile;
}

}  // namespace

// A work copy counts as suspended when its lock can be had, since a live session would hold it.
// The session's own copy is ruled out before a lock is tried. The lock is a temporary, so the
// answer holds only for the moment.
bool IsModelFileSuspended(const std::string& workCopy) {
    return isForeign(workCopy) && bool(lockWorkCopy(workCopy));
}

std::string FindFirstSuspendedModel() {
    suspended.clear();
    std::error_code error;
    const std::string extension = LoadStringT(MessageId::ExtensionWorkCopy);
    // With the error argument, a folder that can't be opened gives an empty search instead of an
    // exception.
    for (const auto& entry :
         std::filesystem::directory_iterator(language::GetPrefStructPtr()->modelWorkDirectory, error))
        if (entry.path().extension() == extension && IsModelFileSuspended(entry.path()))
            suspended.push_back(entry.path());
    // Descending order makes pop_back hand the paths out in ascending order: of a and b, b is
    // stored first and a is returned first.
    std::ranges::sort(suspended, std::greater());
    return FindNextSuspendedModel();
}

std::string FindNextSuspendedModel() {
    if (suspended.empty()) return {};
    const std::string path = suspended.back();
    suspended.pop_back();
    return path;
}

// Holds the lock while it removes the copy, so no other session can take it up meanwhile. A copy
// that is the session's own, locked or already gone ends in the message and false.
bool DeleteSuspendedModelFile(const std::string& workCopy) {
    if (isForeign(workCopy)) {
        const FileLock lock = lockWorkCopy(workCopy);
        if (lock && language::FileExists(workCopy)) {
            Store::remove(workCopy);
            if (!language::FileExists(workCopy)) return true;
        }
    }
    Message_PutMessage({MessageId::CannotDeleteFile, workCopy});
    return false;
}

// Returns an empty string when the store can't be opened, has no application or records no path.
// The record types are registered before the store is opened.
std::string GetModelPathFromQYFile(const std::string& workCopy) {
    registerRecordTypes();
    auto store = Store::open(workCopy, platform::OpenMode::Read, faultOfRecords);
    // A process that died while it wrote left changes to take back first.
    if (!store) store = Store::open(workCopy, platform::OpenMode::Write, faultOfRecords);
    if (!store) return {};
    const Ref<Application> root = ApplicationFind();
    return root ? root->clientPath.str() : std::string();
}

bool testLeftOverModel(const std::string& workCopy, std::string& modelPath) {
    if (const Outcome error = qmdInitialize(); error != MessageId::None) {
        tellHost(host().windowMessage, HostWindowMessage::StartFailed, error);
        return false;
    }
    modelPath = GetModelPathFromQYFile(workCopy);
    return !modelPath.empty();
}

bool CanChangeModel() {
    if (!session().restart) return true;
    // Yes clears the flag, so the question isn't put again for the same job; any other answer
    // leaves it set.
    if (Message_PutMessage(MessageId::LoseUnfinishedJob, {}, Answer::Yes) != Answer::Yes) return false;
    session().restart = false;
    return true;
}

bool IsModelChangedIL() {
    // Must be read before CanChangeModel, which clears the flag when the user agrees. The result
    // says whether the change may go ahead, and an abandoned job is forgotten and checkpointed
    // first.
    const bool unfinished = session().restart;
    if (!CanChangeModel()) return false;
    if (unfinished) {
        if (cubeServices().forgetPending) cubeServices().forgetPending();
        Checkpoint();
    }
    return true;
}

bool ModelFileExists(const std::string& path) {
    return host().fileExists ? host().fileExists(path) : language::FileExists(path);
}
bool RemoveLmhFile(const std::string& path) {
    return ::unlink(path.c_str()) == 0;
}

DocumentStatus GetDocumentStatus(const std::string& path) {
    DocumentStatus result;
    struct stat status;
    if (::stat(path.c_str(), &status) != 0) return result;
    std::tm local{};
    localtime_r(&status.st_mtime, &local);
    char date[32];
    // strftime returns 0 if the text doesn't fit, which leaves the date empty.
    result.date.assign(date, std::strftime(date, sizeof date, "%c", &local));
    result.size = static_cast<std::uint64_t>(status.st_size);
    // The model open in this session counts as locked without a try for its lock.
    result.locked = path == session().modelFile || !FileLock::existing(path);
    const bool workCopy = language::CFileNameString(path).GetExt() == LoadStringT(MessageId::ExtensionWorkCopy);
    result.suspended = workCopy && IsModelFileSuspended(path);
    return result;
}

std::string HandleLongPathName(const std::string& path) {
    if (path.size() < ShownPath) return path;
    const language::CFileNameString parts(path);
    const std::string directory = parts.GetDir(true), name = parts.GetFileNameExt();
    // Drops leading folders until "/..." (the 4), the rest and the name fit in 40. For
    // /home/somebody/projects/of/last/year/model.lmi the cut at 5 gives 45, the one at 14 gives 36
    // and is taken. If no cut fits, the name stands alone.
    for (auto at = directory.find('/', 1); at != std::string::npos; at = directory.find('/', at + 1))
        if (directory.size() - at + name.size() + 4 <= ShownPath) return "/..." + directory.substr(at) + name;
    return name;
}

}  // namespace engine
