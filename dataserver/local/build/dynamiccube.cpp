/*
 * Keeps a cube in memory and turns it into a run of tagged records and back. A commit writes the
 * cube's tables and cached records into one image of bytes, which stays with the cube. A rollback
 * empties the cube and loads that image again, and a save commits and then writes the image to
 * disk. Opening a file makes its bytes the first image, while a new cube is committed at once to
 * have one.
 */
#include "dataserver/local/build/dynamiccube.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstring>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/operation.h"
#include "platform/paths/paths.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// readRecord asks for the exact size, so the type counts as much as the number: the version is
// stored as two bytes.
constexpr std::uint16_t FormatVersion = 1;

// What a record is. Records of the cache follow from CachedRecords on, by their kind.
enum Tag : std::uint16_t {
    // These numbers are written to files, so a new meaning for one of them would misread files
    // that exist.
    Main = 1,
    Dimension = 2,
    Measure = 3,
    Partition = 4,
    Class = 5,
    Currency = 6,
    Level = 9,
    FileVersion = 14,
    // Must stay the highest tag: the number of a kind is added to it, so kind 2 has tag 18.
    // Renumbering CacheKind therefore changes the file format too.
    CachedRecords = 16,
};

// The 16-bit length counts the four bytes of the head as well, so a record has room for 65,531
// bytes of content.
struct RecordHead {
    std::uint16_t tag;
    std::uint16_t length;  // with this head
};

// The links that chain stored tables have no meaning here, so these two records end before them.
constexpr std::size_t DimensionBytes = offsetof(DimensionRecord, next);
constexpr std::size_t LevelBytes = offsetof(LevelRecord, next);

// Asked on both sides: a commit leaves these three kinds out, and a file that has one is refused
// as damaged.
bool isKept(CacheKind kind) {
    return kind != CacheKind::SummaryDomain && kind != CacheKind::Query && kind != CacheKind::TimeCategory;
}

// Collects the records of one commit. A record too long for its head is left out and noted, so
// that commitDynamicCube can add everything first and ask fits() once; when that is false, the
// bytes are incomplete.
class Writer {
  public:
    void add(std::uint16_t tag, std::span<const std::uint8_t> record, std::span<const std::uint8_t> data = {}) {
        const std::size_t length = sizeof(RecordHead) + record.size() + data.size();
        if (length > UINT16_MAX) {
            fits_ = false;
            return;
        }
        const RecordHead head{tag, static_cast<std::uint16_t>(length)};
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(&head);
        bytes_.insert(bytes_.end(), bytes, bytes + sizeof head);
        bytes_.insert(bytes_.end(), record.begin(), record.end());
        bytes_.insert(bytes_.end(), data.begin(), data.end());
    }
    template <class Record>
    void add(std::uint16_t tag, const Record& record, std::size_t size = sizeof(Record)) {
        add(tag, {reinterpret_cast<const std::uint8_t*>(&record), size});
    }
    // Entries of a table may have more than the stored record; the loop takes their Record part,
    // and readEntry fills the same part.
    template <class Record, class Table>
    void addAll(std::uint16_t tag, const Table& table, std::size_t size = sizeof(Record)) {
        for (const Record& record : table) add(tag, record, size);
    }

    bool fits() const { return fits_; }
    std::vector<std::uint8_t> take() { return std::move(bytes_); }

  private:
    std::vector<std::uint8_t> bytes_;
    bool fits_ = true;
};

DriverFailure damaged(const std::string& path) {
    return {Error::FileFailed, Location::DynamicCube, 0, path};
}

// A record of exactly this size; false when it has another.
template <class Record>
bool readRecord(std::span<const std::uint8_t> bytes, Record& record, std::size_t size = sizeof(Record)) {
    if (bytes.size() != size) return false;
    std::memcpy(&record, bytes.data(), size);
    return true;
}

template <class Record, class Table>
bool readEntry(std::span<const std::uint8_t> bytes, Table& table, std::size_t size = sizeof(Record)) {
    typename std::remove_reference_t<decltype(table[0])> entry;
    if (!readRecord(bytes, static_cast<Record&>(entry), size)) return false;
    table.append(entry);
    return true;
}

// Blocks must fit the memory into which they are unpacked.
bool isSoundBlock(std::span<const std::uint8_t> record, std::size_t data) {
    BitmapHead head;
    std::memcpy(&head, record.data(), sizeof head);
    return data <= cubestore::BlockBytes && head.packedLength == static_cast<std::int16_t>(data);
}

Result<bool> readCached(CubeConnection& cube, std::uint16_t tag, std::span<const std::uint8_t> bytes) {
    if (tag < CachedRecords || tag - CachedRecords >= static_cast<int>(CacheKinds)) return false;
    const auto kind = static_cast<CacheKind>(tag - CachedRecords);
    const std::size_t size = RecordCache::recordSize(kind);
    if (!isKept(kind) || bytes.size() < size) return false;
    const auto data = bytes.subspan(size);
    if (kind == CacheKind::Bitmap && !isSoundBlock(bytes, data.size())) return false;
    TRY(cube.context.cache.put(kind, cube, bytes.data(), data, RecordCache::Origin::Changed));
    return true;
}

// False: the record is none that a cube can have.
Result<bool> read(CubeConnection& cube, std::uint16_t tag, std::span<const std::uint8_t> bytes) {
    switch (tag) {
        case Main:
            // The record replaces the cube's own, so the test that follows sees what the file
            // says: a cube that isn't dynamic is refused.
            return readRecord(bytes, cube.main) && cube.isDynamic();
        case Dimension:
            return readEntry<DimensionRecord>(bytes, cube.dimensions, DimensionBytes);
        case Measure:
            return readEntry<MeasureRecord>(bytes, cube.measures);
        case Partition: {
            if (!readEntry<PartitionRecord>(bytes, cube.partitions)) return false;
            const PartitionRecord& last = cube.partitions[cube.partitions.size() - 1];
            // Insertion uses the number as an index, so number and position must agree. The limit
            // on rows keeps the room left, MostRows minus rows, from going below zero when more
            // are packed.
            return last.number == cube.partitions.size() - 1 && last.rows <= cubestore::MostRows &&
                   last.rowsDone <= last.rows;
        }
        case Class:
            return readEntry<ClassRecord>(bytes, cube.classes);
        case Currency: {
            CurrencyEntry entry;
            if (!readRecord(bytes, static_cast<CurrencyRecord&>(entry))) return false;
            cube.currencies.table().push_back(entry);
            return true;
        }
        case Level:
            return readEntry<LevelRecord>(bytes, cube.levels, LevelBytes);
        default:
            return readCached(cube, tag, bytes);
    }
}

// The cube's last commit, in the form of its file.
struct CommittedCube {
    std::vector<std::uint8_t> bytes;
};

// Fills an empty cube.
Result<> load(CubeConnection& cube, std::span<const std::uint8_t> rest, const std::string& path) {
    // Runs at least once, so that empty input is refused as well: its head stays zero, and a
    // length of 0 is less than the four bytes of a head.
    for (bool first = true; first || !rest.empty(); first = false) {
        RecordHead head{};
        if (rest.size() >= sizeof head) std::memcpy(&head, rest.data(), sizeof head);
        // The last test wants the version first and nowhere else. As a length covers at least the
        // head, each round moves on and the loop ends.
        if (head.length < sizeof head || head.length > rest.size() || first != (head.tag == FileVersion))
            return platform::fail(damaged(path));
        const auto bytes = rest.subspan(sizeof head, head.length - sizeof head);
        rest = rest.subspan(head.length);
        if (first) {
            std::uint16_t version;
            if (!readRecord(bytes, version)) return platform::fail(damaged(path));
            if (version == 0) return fail(Error::FormatTooOld, Location::DynamicCube);
            if (version != FormatVersion) return fail(Error::FormatUnknown, Location::DynamicCube);
            continue;
        }
        auto sound = TRY(read(cube, head.tag, bytes));
        if (!sound) return platform::fail(damaged(path));
    }
    return {};
}

}  // namespace

Result<CubeConnection*> openDynamicCube(DriverContext& context, const std::string& path, CubeMode mode) {
    // The cube belongs to this function until it is whole: on a failure it goes away with what was
    // loaded, and isn't added to the context.
    auto cube = std::make_unique<CubeConnection>(context, context.nextCube(), mode);
    // Set before the commit below, as load refuses a main record that isn't dynamic.
    cube->main.format = Format::Dynamic | Format::Always;
    if (mode == CubeMode::Update && ::access(path.c_str(), F_OK) != 0) {
        // The label is where saveDynamicCube finds the path again.
        TRY(cube->texts.set(CubeObject, TextKind::Label, path));
        // This first commit gives a rollback something to go back to.
        TRY(commitDynamicCube(*cube));
    } else {
        const auto file = platform::readFile(path);
        if (!file) return fail(Error::FileFailed, Location::DynamicCube, 0, path);
        auto& bytes = cube->state<CommittedCube>().bytes;
        bytes.assign(file->begin(), file->end());
        TRY(load(*cube, bytes, path));
    }
    context.cubes.push_back(std::move(cube));
    return context.cubes.back().get();
}

Result<> commitDynamicCube(CubeConnection& cube) {
    Writer writer;
    writer.add(FileVersion, FormatVersion);
    writer.add(Main, cube.main);
    writer.addAll<DimensionRecord>(Dimension, cube.dimensions, DimensionBytes);
    writer.addAll<MeasureRecord>(Measure, cube.measures);
    writer.addAll<PartitionRecord>(Partition, cube.partitions);
    writer.addAll<ClassRecord>(Class, cube.classes);
    writer.addAll<CurrencyRecord>(Currency, cube.currencies.table());
    writer.addAll<LevelRecord>(Level, cube.levels, LevelBytes);
    cube.context.cache.visit(cube, [&](CacheKind kind, auto record, auto data) {
        if (isKept(kind)) writer.add(static_cast<std::uint16_t>(CachedRecords + static_cast<int>(kind)), record, data);
    });
    // Checked before the image is replaced: a cube that doesn't fit keeps its last commit for a
    // rollback.
    if (!writer.fits()) return fail(Error::InvalidArgument, Location::DynamicCube);
    cube.state<CommittedCube>().bytes = writer.take();
    return {};
}

Result<> rollbackDynamicCube(CubeConnection& cube) {
    cube.discardRecords();
    // The tables must be empty because load appends to them. With one partition left over, the
    // saved partition 0 would come to position 1 and be refused.
    cube.dimensions = {};
    cube.measures = {};
    cube.partitions = {};
    cube.classes = {};
    cube.currencies.table().clear();
    cube.levels = {};
    return load(cube, cube.state<CommittedCube>().bytes, {});
}

Result<> saveDynamicCube(CubeConnection& cube) {
    if (cube.mode != CubeMode::Update) return {};
    TRY(commitBuild(cube));
    // The path is the label at the time of saving, so a changed label sends the cube to another
    // file.
    const auto path = cube.texts.get(CubeObject, TextKind::Label);
    if (!path) return fail(Error::FileFailed, Location::DynamicCube);
    const auto& bytes = cube.state<CommittedCube>().bytes;

    const auto failure = [&](const platform::Failure& why) {
        return fail(Error::FileFailed, Location::DynamicCube, static_cast<std::uint32_t>(why.number), why.text);
    };
    // Asked before anything is created. A new file is made readable and writable for its owner
    // alone; for one that exists, no rights are set here.
    const bool isNew = ::access(path->c_str(), F_OK) != 0;
    auto file = platform::SafeFile::create(*path);
    if (!file) return failure(file.error());
    if (isNew) ::fchmod(file->descriptor(), S_IRUSR | S_IWUSR);
    if (auto written = file->write(bytes.data(), bytes.size()); !written) return failure(written.error());
    if (auto done = file->commit(); !done) return failure(done.error());
    return {};
}

}  // namespace local

using namespace local;

// Mode 0 opens for queries, other numbers for update. The result is 0 when opening fails, as the
// number is filled in after success. The last argument has no effect.
extern "C" QmdsConnection qmdsmvOpenDynamicCube(void* driver, const char* path, std::uint16_t mode, std::uint16_t) {
    QmdsConnection connection = 0;
    driverOperation(driver, Location::DynamicCube, [&](DriverContext& context) -> Result<> {
        auto cube = TRY(openDynamicCube(context, path ? path : "", mode == 0 ? CubeMode::Query : CubeMode::Update));
        connection = cube->number;
        return {};
    });
    return connection;
}
