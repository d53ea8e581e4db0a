#include "dataserver/local/session/cubes.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstring>
#include <random>

#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/configuration.h"
#include "platform/text/text.h"

namespace local {

using cubestore::StorageOps;

namespace {

constexpr std::int64_t DefaultCacheKilobytes = 262144;
constexpr std::uint32_t StoragePacked = 149;     // the storage library's number for a packed file
constexpr std::uint32_t OpenWhileUpdated = 0x8;  // option of the driver
constexpr std::size_t StampOffset = 8;           // of the build's stamp in the status block

Login loginTo(const StorageSession& session, const std::string& path) {
    return {static_cast<QmdsClient>(session.client), session.typeName + ";" + path, session.user, session.password};
}

// ---- Files

Result<> closeFiles(CubeConnection& cube) {
    while (!cube.partitionFiles.empty()) {
        LOCAL_TRY(closeFile(cube.partitionFiles.back()));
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
    if (auto files = cube.file.call(&StorageOps::GetApplication60, Location::Header, cube.files);
        !files && !files.error().notFound())
        return files;
    return {};
}

template <class Record>
Result<> writeMainRecord(const CubeFile& file, const Record& record) {
    const auto updated = file.call(&StorageOps::UpdateApplication60, Location::Header, record);
    if (updated || !updated.error().notFound()) return updated;
    // A cube with the older place gets the newer one.
    if (auto removed = file.call(&StorageOps::DeleteApplication, Location::Header, record);
        !removed && !removed.error().notFound())
        return removed;
    return file.call(&StorageOps::InsertApplication60, Location::Header, record);
}

// Who updates a cube in place holds a lock on a file beside it. When nobody does although the file is there, the
// process died, and the cube is as it was before.
bool isForsaken(const std::string& path) {
    const int file = ::open((path + ".lock").c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool forsaken = ::flock(file, LOCK_SH | LOCK_NB) == 0;
    ::close(file);
    return forsaken;
}

Result<> checkMainRecord(const CubeConnection& cube) {
    const std::uint16_t version = cube.main.version;
    if (version == 0) return fail(Error::HeaderDamaged, Location::OpenCube);
    if (version < FirstVersion) return fail(Error::FormatTooOld, Location::OpenCube);
    if (version > LastVersion) return fail(Error::FormatUnknown, Location::OpenCube);
    const bool refused = cube.mode == CubeMode::Query && (cube.main.content & Content::BeingUpdated) != 0 &&
                         (cube.context.options & OpenWhileUpdated) == 0 && !isForsaken(cube.file.session()->path);
    if (refused) return fail(Error::BeingUpdated, Location::OpenCube);
    return {};
}

// ---- Partition files

bool isSameBuild(const CubeConnection& cube, const MainRecord& main, const PartitionFilesRecord& files) {
    return std::memcmp(cube.main.status + StampOffset, main.status + StampOffset, sizeof(std::uint32_t)) == 0 &&
           files.buildStamp == cube.files.buildStamp && files.commit == cube.files.commit;
}

// A packed file is unpacked first.
Result<CubeFile> openUnpacked(const std::shared_ptr<StorageSession>& session, const CubeConnection& cube) {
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
    if (!file) return missing();
    cube.partitionFiles.push_back(*file);

    MainRecord main;
    PartitionFilesRecord files;
    if (!file->call(&StorageOps::GetApplication60, Location::Header, main) ||
        !file->call(&StorageOps::GetApplication60, Location::Header, files) || !isSameBuild(cube, main, files))
        return fail(Error::PartitionFileForeign, Location::OpenCube, 0, path);
    return {};
}

Result<> openPartitionFiles(CubeConnection& cube) {
    for (int number = 1; number < cube.files.files; ++number)
        LOCAL_TRY(openPartitionFile(cube, partitionFileName(cube.file.session()->path, number)));
    return {};
}

// A commit that failed between two files leaves states that don't belong together, and nothing brings back the older
// one. Such a cube must not be committed again: its files would look alike.
Result<> checkPartitionFiles(const CubeConnection& cube) {
    for (const auto& file : cube.partitionFiles) {
        PartitionFilesRecord files;
        LOCAL_TRY(file.call(&StorageOps::GetApplication60, Location::Header, files));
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
        {"DecomposePartitionedSpecials", Option::DecomposePartitionedSpecials},
        {"DisableZeroSuppressionPreProcessing", Option::DisableZeroSuppressionPreProcessing},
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
    auto session = openSession(cube.context, login);
    if (!session) return failed(session);
    auto file = options.asMember ? openUnpacked(*session, cube) : openFile(*session, cube.number, cube.mode);
    if (!file) return failed(file);
    cube.file = *file;
    LOCAL_TRY(readMainRecords(cube));
    LOCAL_TRY(checkMainRecord(cube));
    if (!options.onlyCheck) {
        readOptions(cube, options.cacheKilobytes);
        LOCAL_TRY(openPartitionFiles(cube));
    }
    if (cube.main.classes > 0) cube.user = login.user;
    return cube.loadTables();
}

// ---- New files

// Makes a file with its main records.
Result<> createCubeFile(DriverContext& context, const Login& login, const MainRecord& main,
                        const PartitionFilesRecord& files) {
    auto session = openSession(context, login);
    if (!session) return failed(session);
    LOCAL_TRY(createFile(**session));
    auto file = openFile(*session, context.nextCube(), CubeMode::Update);
    if (!file) return failed(file);
    auto written = writeMainRecord(*file, main);
    if (written && files.files > 1) written = writeMainRecord(*file, files);
    if (written) written = file->call(&StorageOps::Commit, Location::Commit);
    LOCAL_TRY(closeFile(*file));
    if (!written) (void)destroyFile(**session);
    return written;
}

void removeFile(DriverContext& context, const Login& login) {
    if (auto session = openSession(context, login)) (void)destroyFile(**session);
}

// Puts a new cube in the place of the empty one that a lock has made.
Result<> takeOver(DriverContext& context, const Login& login, const PartitionFilesRecord& files) {
    auto found = openCube(context, login, {.mode = CubeMode::Update});
    if (!found) return fail(Error::CubeExists, Location::CreateCube);
    auto& cube = **found;
    const bool isEmpty = cube.main.dimensions == 0 && cube.main.categories == 0 && cube.files.files == 1;
    Result<> taken = fail(Error::CubeExists, Location::CreateCube);
    if (isEmpty && (cube.main.content & Content::BeingUpdated) != 0) {
        taken = files.files > 1 ? writeMainRecord(cube.file, files) : Result<>();
        if (taken) taken = cube.file.call(&StorageOps::Commit, Location::Commit);
    }
    LOCAL_TRY(closeCube(cube));
    return taken;
}

}  // namespace

Result<CubeConnection*> openCube(DriverContext& context, const Login& login, const OpenOptions& options) {
    auto cube = std::make_unique<CubeConnection>(context, context.nextCube(), options.mode);
    if (auto opened = openFiles(*cube, login, options); !opened) {
        (void)closeFiles(*cube);
        return failed(opened);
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
    if (cube.virtualCube) LOCAL_TRY(cube.virtualCube->close());
    LOCAL_TRY(closeFiles(cube));
    std::erase_if(cube.context.cubes, [&](const auto& open) { return open.get() == &cube; });
    return {};
}

Result<CubeConnection*> createCube(DriverContext& context, const Login& login, std::uint16_t files, bool locked) {
    MainRecord main;
    main.format = std::uint32_t{qmds::CreateSubcube} | Format::Always;
    if (locked) main.content = Content::BeingUpdated;
    PartitionFilesRecord fileRecord;
    fileRecord.files = files;
    fileRecord.buildStamp = std::random_device{}();

    std::vector<Login> made;
    const auto source = Source::of(login.source);
    // The main file comes last: before it there is no cube.
    const auto createFiles = [&]() -> Result<> {
        for (int number = files - 1; number >= 0; --number) {
            auto one = login;
            if (number > 0) one.source = source.type + ";" + partitionFileName(source.path, number);
            auto created = createCubeFile(context, one, main, fileRecord);
            if (created) {
                made.push_back(one);
                continue;
            }
            if (number > 0 || created.error().number != Error::CubeExists) return created;
            LOCAL_TRY(takeOver(context, login, fileRecord));
        }
        return {};
    };
    const auto createAndOpen = [&]() -> Result<CubeConnection*> {
        LOCAL_TRY(createFiles());
        return openCube(context, login, {.mode = CubeMode::Update});
    };
    auto cube = createAndOpen();
    if (cube) return cube;
    for (const auto& one : made) removeFile(context, one);
    return cube;
}

Result<> destroyCube(CubeConnection& cube) {
    const auto session = cube.file.session();
    const int files = cube.files.files;
    auto& context = cube.context;
    LOCAL_TRY(closeCube(cube));
    // The main file first: while somebody reads the cube nothing is removed.
    LOCAL_TRY(destroyFile(*session));
    for (int number = 1; number < files; ++number)
        removeFile(context, loginTo(*session, partitionFileName(session->path, number)));
    return {};
}

Result<> commitStorage(CubeConnection& cube) {
    if (!cube.isStored()) return {};
    LOCAL_TRY(checkPartitionFiles(cube));
    auto files = cube.files;
    if (files.files > 1) ++files.commit;
    const auto commit = [&](const CubeFile& file) -> Result<> {
        LOCAL_TRY(writeMainRecord(file, cube.main));
        if (files.files > 1) LOCAL_TRY(writeMainRecord(file, files));
        return file.call(&StorageOps::Commit, Location::Commit);
    };
    for (const auto& file : cube.partitionFiles) LOCAL_TRY(commit(file));
    LOCAL_TRY(commit(cube.file));
    cube.files = files;
    return {};
}

Result<> rollbackStorage(CubeConnection& cube) {
    if (!cube.isStored()) return {};
    cube.discardRecords();
    for (const auto& file : cube.partitionFiles) LOCAL_TRY(file.call(&StorageOps::Rollback, Location::Rollback));
    LOCAL_TRY(cube.file.call(&StorageOps::Rollback, Location::Rollback));
    LOCAL_TRY(readMainRecords(cube));
    LOCAL_TRY(checkPartitionFiles(cube));
    return cube.loadTables();
}

Result<> removeSurplusFiles(CubeConnection& cube) {
    const std::size_t needed = cube.main.partitions;  // a file for each, beside the main file
    if (!cube.isStored() || needed == 0 || needed >= cube.partitionFiles.size()) return {};
    // The main file must never name a file that is gone.
    std::vector<std::shared_ptr<StorageSession>> surplus;
    while (cube.partitionFiles.size() > needed) {
        surplus.push_back(cube.partitionFiles.back().session());
        LOCAL_TRY(closeFile(cube.partitionFiles.back()));
        cube.partitionFiles.pop_back();
    }
    cube.files.files = static_cast<std::uint16_t>(needed + 1);
    LOCAL_TRY(commitStorage(cube));
    for (const auto& session : surplus) LOCAL_TRY(destroyFile(*session));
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
