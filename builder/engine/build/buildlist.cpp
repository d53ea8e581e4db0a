#include "builder/engine/build/buildlist.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <thread>
#include <vector>

#include "builder/engine/build/cubewriter.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/pendingprocess.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/filelock.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"

namespace engine {
namespace {

struct Entry {
    Ref<CubeDefinition> cube{};
    std::string path{};
    FileLock lock{};         // keeps other builds out, as long as this process lives
    bool locked = false;     // the cube itself, for all who would open it
    bool isNewName = false;  // nobody had a file of this name: it is there, and empty until it gets the cube
};
std::vector<Entry> list;

Entry* find(Ref<CubeDefinition> cube) {
    const auto found = std::ranges::find(list, cube, &Entry::cube);
    return found == list.end() ? nullptr : &*found;
}

bool exists(const std::string& path) {
    std::error_code ignored;
    return std::filesystem::exists(path, ignored);
}

bool isEmptyFile(const std::string& path) {
    std::error_code missing;
    return std::filesystem::file_size(path, missing) == 0 && !missing;
}

// Whether the last lock failed because somebody has the cube; else its file can't be written at all.
bool isInUse() {
    constexpr std::uint32_t BeingUpdated = 7, Locked = 2110;  // errors of the data server
    const std::uint32_t error = qmdsGetError(0);
    return error == BeingUpdated || error == Locked;
}

bool setLock(const std::string& path, bool lock) {
    return qmdsLockCube(dataServerClient(), path.c_str(), ("local;" + path).c_str(), "", "", ".", 0, lock, nullptr) ==
           0;
}

// Takes the file when nobody else has it.
bool reserve(Entry& entry, const std::string& path) {
    FileLock lock = FileLock::beside(path + ".lock");
    if (!lock) {
        // Another build has it, or nobody may write here.
        if (errno != EWOULDBLOCK) fail(MessageId::CannotOpenFile, path, Message_errno_Text(errno));
        return false;
    }
    CubeReplacement::finishInterrupted(path);
    if (exists(path)) {
        // One that is replaced stays open to its readers until the new file takes its place: unlocking it only tests
        // whether it can be had. Nothing is written, so that no kill can leave a cube of several files half changed.
        const bool inPlace = isUpdatedInPlace(entry.cube) && !CubeReplacement::hasSeveralFiles(path);
        // Nobody has a packed file open. Only one that is updated must be unpacked.
        const bool isPacked = isPackedCube(path);
        if (isPacked && inPlace)
            if (const Outcome error = checkCubeHeader(path); error != MessageId::None) return fail(error), false;
        if ((!isPacked || inPlace) && !setLock(path, inPlace)) {
            if (!isInUse()) fail(dataServerFailure(0, path));
            return false;
        }
        entry.locked = inPlace;
    }
    entry.lock = std::move(lock);
    entry.path = path;
    return true;
}

// Takes a name that no file has. The file that it gets at once keeps others from taking it, too. One that is empty was
// left by a build that died.
bool reserveNewName(Entry& entry, const std::string& path) {
    FileLock lock = FileLock::beside(path + ".lock");
    if (!lock) return false;
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (file >= 0) ::close(file);
    if (file < 0 && !isEmptyFile(path)) return false;
    entry.lock = std::move(lock);
    entry.path = path;
    entry.isNewName = true;
    return true;
}

// Whether a file holds this very cube, from a build that couldn't have its first name.
bool isSameCube(Ref<CubeDefinition> definition, const std::string& path) {
    char source[4097] = "", name[129] = "";
    QmdsCubeStatus status{};
    if (qmdsGetHeader(path.c_str(), source, name) != 0 ||
        qmdsGetMDCStatus(dataServerClient(), path.c_str(), "", "", &status) != 0)
        return false;
    const Ref<Cube> cube = as<Cube>(definition);
    return status.clientStamp == ApplicationClientStamp() &&
           name == (cube ? cubeEffectiveName(cube) : CubyGetName(definition));
}

// The user has given the cube a second name for such cases. What lies there is replaced when it is this cube.
bool reserveSecondName(Entry& entry) {
    const std::string path = cubeAlternateOutputName(entry.cube);
    if (reserveNewName(entry, path)) return true;
    return isSameCube(entry.cube, path) && reserve(entry, path);
}

// Opens the cube for others again. Somebody who looks at it just now is gone in a moment.
bool unlock(const std::string& path) {
    constexpr int MostTries = 20;
    for (int tries = 0; tries < MostTries; ++tries) {
        if (setLock(path, false)) return true;
        if (!isInUse()) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(25));
    }
    return false;
}

// "sales_1.mdc"
std::string temporaryName(const std::string& path, int number) {
    const std::filesystem::path name(path);
    constexpr std::size_t LongestExtension = 4;
    const std::string extension = name.extension().string();
    const std::string end = extension.size() <= LongestExtension ? extension : "";
    return path.substr(0, path.size() - end.size()) + "_" + std::to_string(number) + end;
}

const bool registered = [] {
    cubeServices().memberMade = [](Ref<Cube> cube) {
        if (find(cube->group)) BuildListAdd(cube);
        return MessageId::None;
    };
    cubeServices().buildPending = [] { return ActCheckPendingProcess(); };
    cubeServices().forgetPending = ActCleanPendingProcess;
    cubeServices().memberGone = [](Ref<Cube> cube) { BuildListRemove(cube); };
    return true;
}();

}  // namespace

bool hasFile(Ref<CubeDefinition> cube) {
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    return !group || BorgVirtualCube(group);
}

bool isUpdatedInPlace(Ref<CubeDefinition> definition) {
    const Ref<Cube> cube = as<Cube>(definition);
    if (!cube || !CubeGetIncrUpdate(cube)) return false;
    // One in a bad state is refused when it is opened: built anew it would only have the rows that come now.
    const bool beginsAnew = cube->status <= CubeStatus::New || cube->status == CubeStatus::Missing;
    return !beginsAnew && exists(CubeGetOutputName(cube));
}

void BuildListAdd(Ref<CubeDefinition> cube) {
    if (!find(cube)) list.push_back({.cube = cube});
    if (const Ref<CubeGroup> group = as<CubeGroup>(cube))
        for (Ref<Cube> member; (member = BorgNextCube(group, member));) BuildListAdd(member);
}
bool BuildListFind(Ref<CubeDefinition> cube) {
    return find(cube) != nullptr;
}
void BuildListRemove(Ref<CubeDefinition> cube) {
    if (!find(cube)) return;
    ReleaseCubeOutputFile(cube);
    std::erase_if(list, [cube](const Entry& entry) { return entry.cube == cube; });
}
void BuildListFree() {
    BuildListReleaseAll();
    list.clear();
}
Ref<CubeDefinition> BuildListFirst() {
    return list.empty() ? Ref<CubeDefinition>() : list.front().cube;
}
std::string BuildListGetPath(Ref<CubeDefinition> cube) {
    const Entry* const entry = find(cube);
    return entry ? entry->path : std::string();
}
void BuildListSetPath(Ref<CubeDefinition> cube, std::string path) {
    if (Entry* const entry = find(cube)) entry->path = std::move(path);
}

namespace {

// Somebody has the cube: it gets another name, unless the user can free the file.
Outcome reserveOtherName(Entry& entry, const std::string& path) {
    const Ref<CubeDefinition> cube = entry.cube;
    if (CubyUseAltFileName(cube) && reserveSecondName(entry)) return MessageId::None;
    constexpr int MostTries = 99;
    int tries = 0;
    for (bool retry = true; retry && tries < MostTries; ++tries) {
        const Answer answer = Message_PutMessage({MessageId::CubeLockedRetry, path}, cube, Answer::No);
        if (answer == Answer::Cancel) return fail(MessageId::Cancelled);
        retry = answer == Answer::Yes;
        if (retry && reserve(entry, path)) return MessageId::None;
    }
    for (int number = 1; tries < MostTries; ++number, ++tries) {
        std::string name = temporaryName(path, number);
        if (session().interactive && host().cubeAlternateName) {
            BuildListSetPath(cube, name);
            name = host().cubeAlternateName(cube);
            BuildListSetPath(cube, {});
        }
        if (name.empty() || !reserveNewName(entry, name)) continue;
        Message_PutMessage({MessageId::CubeUsesTemporaryName, CubyGetName(cube), name}, cube);
        return MessageId::None;
    }
    return fail(MessageId::CubeLocked, path);
}

// A cube that grows from build to build would only have the rows that come now.
Outcome mayBeginAnew(Ref<CubeDefinition> definition, const std::string& path) {
    const Ref<Cube> cube = as<Cube>(definition);
    const bool isBuilt = cube && (cube->status == CubeStatus::Ok || cube->status == CubeStatus::Warnings);
    const bool hasLostRows = isBuilt && CubeGetIncrUpdate(cube) && !exists(path);
    if (!hasLostRows ||
        Message_PutMessage({MessageId::IncrementalCubeGone, path}, cube, Answer::Cancel) != Answer::Cancel)
        return MessageId::None;
    return fail(MessageId::Cancelled);
}

// A model that has no file yet lies in no folder of its own: what is there can be another one's. Scripts and models
// with a file build theirs anew each night, and are asked nothing.
Outcome mayReplace(Ref<CubeDefinition> definition, const std::string& path) {
    const Ref<Cube> cube = as<Cube>(definition);
    if (!cube || !session().interactive || !session().modelFile.empty() || !exists(path) || isEmptyFile(path))
        return MessageId::None;
    CubeFileHeader header;
    const bool isOwn = cubeServices().readHeader(cube, path, header) == MessageId::None &&
                       header.creationStamp == CubeCreationStamp(cube);
    if (isOwn || userAgrees({MessageId::CubeOfOtherModelReplaced, path}, cube, Answer::Cancel)) return MessageId::None;
    return fail(MessageId::Cancelled);
}

}  // namespace

Outcome ReserveCubeOutputFile(Ref<CubeDefinition> cube, bool force) {
    const Ref<Cube> member = as<Cube>(cube);
    if (list.empty() || (member && member->group && !find(member->group) && !find(cube))) return MessageId::None;
    if (!find(cube)) BuildListAdd(cube);
    Entry& entry = *find(cube);
    if (!entry.path.empty()) return MessageId::None;
    if (dataServerClient() == 0) return fail(MessageId::DataServerNotStarted);
    const std::string path = CubeGetOutputName(cube);
    constexpr std::size_t LongestPath = 256;
    if (path.size() > LongestPath) {
        return fail(MessageId::CannotOpenFile, path, std::string());
    }
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    TRY(mayReplace(cube, path));
    session().error = MessageId::None;
    if (reserve(entry, path)) return mayBeginAnew(cube, path);
    if (session().error != MessageId::None) return session().error;

    const bool keepsName = force || isUpdatedInPlace(cube) || (member && member->group && CubyPartOfVC(cube));
    if (keepsName && exists(path) && ::access(path.c_str(), W_OK) != 0)
        return fail(MessageId::CannotOpenFile, path, Message_errno_Text(errno));
    if (keepsName) {
        const Answer answer = Message_PutMessage({MessageId::CubeLocked, path}, cube, Answer::Ok);
        return answer == Answer::Cancel ? fail(MessageId::Cancelled) : fail(MessageId::CubeLocked, path);
    }
    return reserveOtherName(entry, path);
}

void ReleaseCubeOutputFile(Ref<CubeDefinition> cube) {
    Entry* const entry = find(cube);
    if (!entry || entry->path.empty()) return;
    // Who finds the mark in the cube and this file without a holder knows that the cube is free.
    if (entry->locked && !unlock(entry->path)) entry->lock.leaveFile();
    if (entry->isNewName && isEmptyFile(entry->path)) ::unlink(entry->path.c_str());
    *entry = {.cube = cube};
}

Outcome BuildListReserveAll(bool force) {
    for (std::size_t i = 0; i < list.size(); ++i)
        if (hasFile(list[i].cube)) TRY(ReserveCubeOutputFile(list[i].cube, force));
    return MessageId::None;
}
void BuildListReleaseAll() {
    for (const Entry& entry : list) ReleaseCubeOutputFile(entry.cube);
}

bool isWritten(Ref<CubeDefinition> cube) {
    const std::string path = BuildListGetPath(cube);
    return !path.empty() && hasFile(cube) && exists(path) && !isEmptyFile(path);
}

bool TestMDCInUse(Ref<CubeDefinition> cube) {
    const std::string path = CubeGetOutputName(cube);
    return hasFile(cube) && exists(path) && !isPackedCube(path) && !setLock(path, false);
}

}  // namespace engine
