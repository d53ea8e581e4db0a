#include "dataserver/local/session/cubes.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cassert>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <random>
#include <thread>

#include "dataserver/cubestore/storageerror.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/configuration.h"
#include "platform/paths/replacement.h"
#include "platform/text/text.h"

namespace local {

using cubestore::StorageOps;

namespace {

constexpr std::int64_t DefaultCacheKilobytes = 262144;
constexpr std::uint32_t StoragePacked = cubestore::Packed, StorageInUse = cubestore::InUse;
constexpr int LongestRepair = 10'000;            // ms
constexpr std::uint32_t OpenWhileUpdated = 0x8;  // option of the driver
constexpr std::size_t StampOffset = 8;           // of the build's stamp in the status block

Login loginTo(const StorageSession& session, const std::string& path) {
    return {static_cast<QmdsClient>(session.client), session.typeName + ";" + path, session.user, session.password};
}

// ---- Files

Result<> closeFiles(CubeConnection& cube) {
    const bool hasNoCommit = cube.isStored() && cube.files.commit == 0;
    while (!cube.partitionFiles.empty()) {
        // Its first commit may have reached some files before it failed: nothing of it stays.
        if (hasNoCommit) (void)cube.partitionFiles.back().call(&StorageOps::Rollback, Location::Rollback);
        TRY(closeFile(cube.partitionFiles.back()));
        cube.partitionFiles.pop_back();
    }
    return closeFile(cube.file);
}

Result<> readMainRecords(CubeConnection& cube) {
    auto read = cube.file.call(&StorageOps::GetApplication60, Location::Header, cube.main);
    // Older cubes have their main record in another place.
    if (!read) read = cube.file.call(&StorageOps::GetApplication, Location::Header, cube.main);
    if (!read) return read;
    cube.files = {};
    return ifPresent(cube.file.call(&StorageOps::GetApplication60, Location::Header, cube.files));
}

template <class Record>
Result<> writeMainRecord(const StorageFile& file, const Record& record) {
    const auto updated = file.call(&StorageOps::UpdateApplication60, Location::Header, record);
    if (updated || !updated.error().notFound()) return updated;
    // A cube with the older place gets the newer one.
    TRY(ifPresent(file.call(&StorageOps::DeleteApplication, Location::Header, record)));
    return file.call(&StorageOps::InsertApplication60, Location::Header, record);
}

// Who updates a cube in place marks it, and holds a lock on a file beside it that goes after the mark. When nobody
// holds it although the file is there, the process died or couldn't take its mark back. The cube is sound then.
class DeadUpdate {
  public:
    explicit DeadUpdate(const std::string& path)
        : name_(path + ".lock"), file_(::open(name_.c_str(), O_RDONLY | O_CLOEXEC)) {}
    DeadUpdate(const DeadUpdate&) = delete;
    DeadUpdate& operator=(const DeadUpdate&) = delete;
    ~DeadUpdate() {
        if (file_ >= 0) ::close(file_);
    }

    static bool isAt(const std::string& path) { return DeadUpdate(path).take(LOCK_SH); }
    bool take(int kind = LOCK_EX) {
        if (file_ < 0 || ::flock(file_, kind | LOCK_NB) != 0) return false;
        // The next update may have made the file anew meanwhile.
        struct stat locked {
        }, named{};
        return ::fstat(file_, &locked) == 0 && ::stat(name_.c_str(), &named) == 0 && locked.st_ino == named.st_ino;
    }
    void forget() { ::unlink(name_.c_str()); }

  private:
    std::string name_;
    int file_;
};

Result<> checkMainRecord(const CubeConnection& cube) {
    const std::uint16_t version = cube.main.version;
    if (version == 0) return fail(Error::HeaderDamaged, Location::OpenCube);
    if (version < FirstVersion) return fail(Error::FormatTooOld, Location::OpenCube);
    if (version > LastVersion) return fail(Error::FormatUnknown, Location::OpenCube);
    const bool refused = cube.mode == CubeMode::Query && (cube.main.content & Content::BeingUpdated) != 0 &&
                         (cube.context.options & OpenWhileUpdated) == 0 && !DeadUpdate::isAt(cube.file.session()->path);
    if (refused) return fail(Error::BeingUpdated, Location::OpenCube);
    return {};
}

// ---- Partition files

// An empty file only keeps a name.
bool isFile(const std::string& path) {
    std::error_code ignored;
    return std::filesystem::exists(path, ignored) && std::filesystem::file_size(path, ignored) > 0;
}
// Tells whether there was one. It fails where the file stays.
Result<bool> removeFile(DriverContext& context, const Login& login) {
    auto session = TRY(openSession(context, login));
    auto removed = destroyFile(*session);
    std::error_code ignored;
    if (!removed && std::filesystem::exists(session->path, ignored)) return failed(removed);
    return removed.has_value();
}

// From here on a rollback brings the partition files back to their last commit, even when some of them have another.
Result<> startTransactions(const CubeConnection& cube) {
    for (const auto& file : cube.partitionFiles) TRY(file.call(&StorageOps::StartTransaction, Location::Commit));
    return {};
}

bool isSameBuild(const CubeConnection& cube, const MainRecord& main, const PartitionFilesRecord& files) {
    return std::memcmp(cube.main.status + StampOffset, main.status + StampOffset, sizeof(std::uint32_t)) == 0 &&
           files.buildStamp == cube.files.buildStamp && files.commit == cube.files.commit;
}

// Takes back the commit of a partition file that the main file didn't follow, since the process or the machine stopped
// in between.
Result<> takeBackCommit(const CubeConnection& cube, StorageFile& file) {
    if (cube.mode == CubeMode::Update) return file.call(&StorageOps::Rollback, Location::Rollback);
    const auto session = file.session();
    TRY(closeFile(file));
    auto writable = TRY(openFile(session, cube.number, CubeMode::Update));
    const auto done = writable.call(&StorageOps::Rollback, Location::Rollback);
    TRY(closeFile(writable));
    if (!done) return done;
    file = TRY(openFile(session, cube.number, CubeMode::Query));
    return {};
}

// A packed file is unpacked first.
Result<StorageFile> openUnpacked(const std::shared_ptr<StorageSession>& session, const CubeConnection& cube) {
    auto file = openFile(session, cube.number, cube.mode);
    if (file || file.error().detail != StoragePacked) return file;
    cubestore::qmdbctUnpackMDC(session->library->instance, session->database, session->path.c_str());
    return openFile(session, cube.number, cube.mode);
}

Result<> openPartitionFile(CubeConnection& cube, const std::string& path) {
    const auto missing = [&] { return fail(Error::PartitionFileMissing, Location::OpenCube, 0, path); };
    auto session = openSession(cube.context, loginTo(*cube.file.session(), path));
    if (!session) return missing();
    auto file = openUnpacked(*session, cube);
    if (!file && file.error().detail == StorageInUse) return failed(file);
    if (!file) return missing();

    MainRecord main;
    PartitionFilesRecord files;
    const auto read = [&] {
        return file->call(&StorageOps::GetApplication60, Location::Header, main) &&
               file->call(&StorageOps::GetApplication60, Location::Header, files);
    };
    bool sound = read();
    if (sound && files.buildStamp == cube.files.buildStamp && files.commit == cube.files.commit + 1) {
        if (auto done = takeBackCommit(cube, *file); !done) {
            (void)closeFile(*file);
            return done;
        }
        sound = read();
    }
    cube.partitionFiles.push_back(*file);
    if (!sound || !isSameBuild(cube, main, files))
        return fail(Error::PartitionFileForeign, Location::OpenCube, 0, path);
    return {};
}

Result<> openPartitionFiles(CubeConnection& cube) {
    for (int number = 1; number < cube.files.files; ++number) {
        const std::string path = partitionFileName(cube.file.session()->path, number);
        auto opened = openPartitionFile(cube, path);
        // Nobody updates the cube while we have its main file: another reader takes a commit back, and is done soon.
        for (int wait = 0; !opened && opened.error().detail == StorageInUse && wait < LongestRepair; ++wait) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            opened = openPartitionFile(cube, path);
        }
        if (!opened) return opened;
    }
    return cube.mode == CubeMode::Update ? startTransactions(cube) : Result<>();
}

// Whether a partition file is left of the time when the cube had more of them.
bool isSurplus(DriverContext& context, const StorageSession& main, const PartitionFilesRecord& files, int number) {
    const std::string path = partitionFileName(main.path, number);
    if (!isFile(path)) return false;
    auto session = openSession(context, loginTo(main, path));
    if (!session) return false;
    auto file = openFile(*session, context.nextCube(), CubeMode::Query);
    if (!file) return false;
    PartitionFilesRecord found;
    const bool read = file->call(&StorageOps::GetApplication60, Location::Header, found).has_value();
    return closeFile(*file) && read && found.buildStamp == files.buildStamp;
}

// A commit that failed between two files leaves states that don't belong together. Such a cube must be rolled back
// before it is committed again: its files would look alike.
Result<> checkPartitionFiles(const CubeConnection& cube) {
    if (cube.files.commit == 0) return {};  // a new cube
    for (const auto& file : cube.partitionFiles) {
        PartitionFilesRecord files;
        TRY(file.call(&StorageOps::GetApplication60, Location::Header, files));
        if (files.buildStamp != cube.files.buildStamp || files.commit != cube.files.commit)
            return fail(Error::PartitionFileForeign, Location::Commit, 0, file.session()->path);
    }
    return {};
}

// ---- Settings

void readOptions(CubeConnection& cube, std::uint32_t cacheKilobytes) {
    const auto settings = qmds::iniFile();
    const auto number = [&](const char* key, std::int64_t fallback) {
        return settings.number(qmds::DataServerSection, key, fallback);
    };
    constexpr std::pair<const char*, std::uint32_t> switches[] = {
        {"DisableZeroCheck", Option::DisableZeroCheck},
        {"DisableMaxZeroSuppress", Option::DisableMaxZeroSuppress},
    };
    for (const auto& [key, option] : switches)
        if (number(key, 0) != 0) cube.options |= option;

    if (!cube.context.cubes.empty()) return;  // the cache is in use
    const auto* const size = cube.mode == CubeMode::Update ? "WriteCacheSize" : "ReadCacheSize";
    const auto kilobytes = cacheKilobytes ? cacheKilobytes : number(size, DefaultCacheKilobytes);
    const auto flushPercentage = number("flushPercentage", CacheSettings().flushPercentage);
    cube.context.cache.configure(CacheSettings::forSize(static_cast<std::size_t>(std::max<std::int64_t>(kilobytes, 0)),
                                                        static_cast<unsigned>(flushPercentage)));
}

Result<> openFiles(CubeConnection& cube, const Login& login, const OpenOptions& options) {
    auto session = TRY(openSession(cube.context, login));
    cube.file = TRY(options.asMember ? openUnpacked(session, cube) : openFile(session, cube.number, cube.mode));
    TRY(readMainRecords(cube));
    TRY(checkMainRecord(cube));
    if (!options.onlyCheck) {
        readOptions(cube, options.cacheKilobytes);
        TRY(openPartitionFiles(cube));
    }
    if (cube.main.classes > 0) cube.user = login.user;
    return cube.loadTables();
}

// The same when other files were taking the cube's place and stopped half-way: that is ended first.
Result<> openWholeCube(CubeConnection& cube, const Login& login, const OpenOptions& options) {
    auto opened = openFiles(cube, login, options);
    const Error error = opened ? Error::None : opened.error().number;
    if (error != Error::PartitionFileForeign && error != Error::PartitionFileMissing) return opened;
    const std::string path = cube.file.session()->path;
    TRY(closeFiles(cube));
    platform::finishReplacement(path);
    return openFiles(cube, login, options);
}

// ---- New files

// A file of a new cube. It holds nothing before the first commit, and without one it goes when it is closed.
Result<StorageFile> makeFile(const CubeConnection& cube, const Login& login) {
    auto session = TRY(openSession(cube.context, login));
    TRY(createFile(*session));
    auto file = openFile(session, cube.number, CubeMode::Update);
    if (!file) (void)destroyFile(*session);  // or its name would be taken
    return file;
}

MainRecord emptyMainRecord() {
    MainRecord main;
    main.format = std::uint32_t{qmds::CreateSubcube} | Format::Always;
    return main;
}

// The empty cube that a lock has made: a new one takes its place.
Result<CubeConnection*> takeOver(DriverContext& context, const Login& login) {
    auto found = openCube(context, login, {.mode = CubeMode::Update});
    if (!found) return fail(Error::CubeExists, Location::CreateCube);
    const MainRecord& main = (*found)->main;
    const bool isEmpty = main.dimensions == 0 && main.categories == 0 && (*found)->files.files == 1;
    if (isEmpty && (main.content & Content::BeingUpdated) != 0) return found;
    TRY(closeCube(**found));
    return fail(Error::CubeExists, Location::CreateCube);
}

Result<CubeConnection*> createMainFile(DriverContext& context, const Login& login) {
    auto cube = std::make_unique<CubeConnection>(context, context.nextCube(), CubeMode::Update);
    auto file = makeFile(*cube, login);
    if (!file && file.error().number == Error::CubeExists) return takeOver(context, login);
    if (!file) return failed(file);
    cube->file = *file;
    cube->main = emptyMainRecord();
    readOptions(*cube, 0);
    context.cubes.push_back(std::move(cube));
    return context.cubes.back().get();
}

Result<> createPartitionFiles(CubeConnection& cube, std::uint16_t files) {
    cube.files.files = files;
    cube.files.buildStamp = std::random_device{}();
    for (int number = 1; number < files; ++number) {
        const std::string path = partitionFileName(cube.file.session()->path, number);
        const Login login = loginTo(*cube.file.session(), path);
        // This cube is new, so what has only begun to grow there is of no use to anybody.
        if (!isFile(path)) TRY(removeFile(cube.context, login));
        auto file = TRY(makeFile(cube, login));
        cube.partitionFiles.push_back(file);
    }
    return startTransactions(cube);
}

// Ends an update whose process died, where that can be done. Others may read the cube meanwhile, or it may be
// write-protected: then the mark stays for the next who opens it.
void takeMarkBack(DriverContext& context, const Login& login, const std::string& path) {
    DeadUpdate update(path);
    if (!update.take()) return;
    auto cube = openCube(context, login, {.mode = CubeMode::Update});
    if (!cube) return;
    (*cube)->main.content &= ~std::uint32_t{Content::BeingUpdated};
    if (commitStorage(**cube)) update.forget();
    (void)closeCube(**cube);
}

}  // namespace

Result<CubeConnection*> openCube(DriverContext& context, const Login& login, const OpenOptions& options) {
    auto cube = std::make_unique<CubeConnection>(context, context.nextCube(), options.mode);
    auto files = openWholeCube(*cube, login, options);
    if (files && options.mode == CubeMode::Query && (cube->main.content & Content::BeingUpdated) != 0) {
        const std::string path = cube->file.session()->path;
        TRY(closeFiles(*cube));
        takeMarkBack(context, login, path);
        files = openWholeCube(*cube, login, options);
    }
    if (!files) {
        (void)closeFiles(*cube);
        return failed(files);
    }
    context.cubes.push_back(std::move(cube));
    CubeConnection& opened = *context.cubes.back();
    if (options.onlyCheck || options.asMember || !VirtualCube::isVirtual(opened)) return &opened;
    opened.virtualCube = std::make_unique<VirtualCube>(opened, login);
    if (auto joined = opened.virtualCube->open(); !joined) {
        (void)closeCube(opened);
        return failed(joined);
    }
    return &opened;
}

Result<> closeCube(CubeConnection& cube) {
    if (cube.virtualCube) TRY(cube.virtualCube->close());
    TRY(closeFiles(cube));
    std::erase_if(cube.context.cubes, [&](const auto& open) { return open.get() == &cube; });
    return {};
}

Result<CubeConnection*> createCube(DriverContext& context, const Login& login, std::uint16_t files, bool locked) {
    auto cube = createMainFile(context, login);
    if (!cube) return cube;
    const auto complete = [&]() -> Result<> {
        if (files > 1) TRY(createPartitionFiles(**cube, files));
        if (!locked) return {};
        (*cube)->main.content |= Content::BeingUpdated;
        return commitStorage(**cube);
    };
    if (auto completed = complete(); !completed) {
        (void)closeCube(**cube);
        return failed(completed);
    }
    return cube;
}

Result<> destroyCube(CubeConnection& cube) {
    const auto session = cube.file.session();
    const PartitionFilesRecord files = cube.files;
    auto& context = cube.context;
    TRY(closeCube(cube));
    if (files.files > 1) {
        // While somebody reads the cube nothing is removed, and the main file goes last: without it nobody would know
        // whose the others are.
        auto main = TRY(openFile(session, context.nextCube(), CubeMode::Update));
        Result<bool> removed = true;
        for (int number = 1; removed && (number < files.files || isSurplus(context, *session, files, number)); ++number)
            removed = removeFile(context, loginTo(*session, partitionFileName(session->path, number)));
        TRY(closeFile(main));
        if (!removed) return failed(removed);
    }
    return destroyFile(*session);
}

Result<> removeRemains(DriverContext& context, const Login& login) {
    auto session = TRY(openSession(context, login));
    const std::string path = session->path;
    if (isFile(path)) return fail(Error::CubeExists, Location::DestroyCube);
    auto removed = destroyFile(*session);
    // Without its main file nobody can read what the others hold, but they keep the name from a new cube.
    for (int number = 1; TRY(removeFile(context, loginTo(*session, partitionFileName(path, number)))); ++number)
        removed = {};
    return removed;
}

Result<> commitStorage(CubeConnection& cube) {
    if (!cube.isStored()) return {};
    assert(cube.files.files <= cube.partitionFiles.size() + 1);
    TRY(checkPartitionFiles(cube));
    auto files = cube.files;
    if (files.files > 1) ++files.commit;
    const auto commit = [&](const StorageFile& file) -> Result<> {
        TRY(writeMainRecord(file, cube.main));
        if (files.files > 1) TRY(writeMainRecord(file, files));
        return file.call(&StorageOps::Commit, Location::Commit);
    };
    for (const auto& file : cube.partitionFiles) TRY(commit(file));
    TRY(commit(cube.file));
    cube.files = files;
    return startTransactions(cube);
}

Result<> rollbackStorage(CubeConnection& cube) {
    if (!cube.isStored()) return {};
    cube.discardRecords();
    // What the main file has counts, whatever was said of its last commit.
    TRY(cube.file.call(&StorageOps::Rollback, Location::Rollback));
    const PartitionFilesRecord before = cube.files;
    auto read = readMainRecords(cube);
    if (!read && read.error().notFound())
        cube.main = emptyMainRecord();  // a new cube, never committed
    else if (!read)
        return read;
    if (cube.files.commit == 0) cube.files = before;  // the main file doesn't know its new partition files yet
    if (cube.files.commit != before.commit) TRY(startTransactions(cube));
    for (const auto& file : cube.partitionFiles) TRY(file.call(&StorageOps::Rollback, Location::Rollback));
    TRY(checkPartitionFiles(cube));
    return cube.loadTables();
}

Result<> removeSurplusFiles(CubeConnection& cube) {
    const std::size_t needed = cube.main.partitions;  // a file for each, beside the main file
    if (!cube.isStored() || needed == 0 || needed >= cube.partitionFiles.size()) return {};
    // The main file must never name a file that is gone.
    const auto before = cube.files.files;
    cube.files.files = static_cast<std::uint16_t>(needed + 1);
    if (auto done = commitStorage(cube); !done) {
        cube.files.files = before;
        return done;
    }
    while (cube.partitionFiles.size() > needed) {
        const auto session = cube.partitionFiles.back().session();
        TRY(closeFile(cube.partitionFiles.back()));
        cube.partitionFiles.pop_back();
        TRY(destroyFile(*session));
    }
    return {};
}

std::string partitionFileName(std::string_view mainFile, int number) {
    constexpr std::string_view extension = ".mdc";
    if (mainFile.size() >= extension.size() &&
        platform::equalIgnoringCase(mainFile.substr(mainFile.size() - extension.size()), extension))
        mainFile.remove_suffix(extension.size());
    return std::string(mainFile) + std::to_string(number) + ".mdp";
}

}  // namespace local
