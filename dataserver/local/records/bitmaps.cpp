/*
 * Reads, writes and deletes the bitmap blocks of a cube, which are addressed by owner, partition,
 * block and plane. Runs of blocks are read still packed, from storage or, for a dynamic cube, from
 * the cache; single blocks go through the cache and are unpacked, and a miss makes fetch() read
 * whole groups into it. Writes for a stored cube go to its files and drop the cached copies, while
 * those for other cubes stay in the cache. On top of single blocks, rowValue() puts a number
 * together from one bit of each plane.
 */
#include "dataserver/local/records/bitmaps.h"

#include <algorithm>
#include <cstring>

#include "dataserver/local/context.h"
#include "dataserver/local/records/bitmappacker.h"

namespace local {

using cubestore::BlockRows;
using cubestore::GroupBlocks;
using cubestore::StorageOps;
using Origin = RecordCache::Origin;

namespace {

constexpr std::uint32_t BlocksAhead = 8 * GroupBlocks;
// Block numbers have 16 bits.
constexpr std::uint32_t MostBlocks = 65536;
constexpr int StatePlanes = 4;  // rows without a number hold their state in the first value planes

BitmapKey keyOf(const BitmapHead& head) {
    return {head.owner, head.partition, head.block, head.plane};
}

BitmapHead headOf(const BitmapKey& key) {
    BitmapHead head{};
    head.owner = key.owner;
    head.partition = key.partition;
    head.block = key.block;
    head.plane = key.plane;
    head.lastByte = -1;
    return head;
}

// The first value plane tells of the others, so it counts even without bits.
bool saysSomething(const BitmapHead& head) {
    return !(head.status & cubestore::NotStored) && (head.lastByte >= 0 || head.plane == Plane::Values);
}

}  // namespace

// Flags of the form are only added here, so `status` must come without old ones; setBlock() strips
// them first.
void setBits(BitmapHead& head, const PackedBits& bits, std::uint32_t status) {
    if (bits.asItIs) status |= cubestore::Unpacked;
    if (bits.allOnes) status |= cubestore::AllOnes;
    head.status = status;
    head.firstByte = bits.first;
    head.lastByte = bits.last;
    head.packedLength = static_cast<std::int16_t>(bits.length);
    cubestore::setHeldRange(head);
}

Result<> unpackBlock(const PackedBlock& packed, BitmapBlock& block) {
    block.head = packed.head;
    // unpackInto() only adds bits, so the block must start out empty.
    std::memset(block.bits, 0, sizeof block.bits);
    const BitmapHead& head = packed.head;
    if (head.lastByte < 0) return {};
    if (unpackInto(packed.packed, head.firstByte, head.lastByte, (head.status & cubestore::Unpacked) != 0, block.bits))
        return {};
    return fail(Error::PackedBlockDamaged, Location::Bitmap, head.owner);
}

std::span<const PackedBlock> PackedRun::between(std::uint32_t first, std::uint32_t last) const {
    if (blocks_.empty() || blocks_.back().head.block < first) return {};
    const auto number = [](const PackedBlock& one) { return std::uint32_t{one.head.block}; };
    // Mostly no block is left out, so that it is known where the first one lies.
    const std::size_t front = number(blocks_.front()), place = first > front ? first - front : 0;
    auto begin = blocks_.begin() + static_cast<std::ptrdiff_t>(std::min(place, blocks_.size() - 1));
    // Numbers rise by at least one from block to block, so the guessed place holds `first` or a
    // later one and the search can end there. With blocks 10, 12 and 15 and `first` 12, the guess
    // is the third, 15; the search among the three finds 12.
    if (number(*begin) != first) begin = std::ranges::lower_bound(blocks_.begin(), begin + 1, first, {}, number);
    auto end = begin;
    while (end != blocks_.end() && number(*end) <= last) ++end;
    return {begin, end};
}

// Only who has room for several heads asks for a run.
cubestore::StorageRecord PackedRun::request(const BitmapHead& first, std::uint32_t count) {
    count = std::max(count, 2u);
    if (heads_.size() < count) heads_.resize(count);
    heads_.front() = first;
    return {heads_.data(), static_cast<std::uint32_t>(count * sizeof(BitmapHead)), 0, bytes_.data(),
            static_cast<std::uint32_t>(bytes_.size())};
}

void PackedRun::findBlocks(std::uint32_t first, std::uint32_t count) {
    blocks_.reserve(count);
    const std::uint8_t* packed = bytes_.data();
    for (const BitmapHead& head : std::span(heads_).first(count)) {
        // request() has room for at least two heads, so a block behind the wanted ones may come
        // back: if only 7 is asked for and missing, 8 may stand first, and it ends the loop.
        if ((head.status & cubestore::NotStored) || head.block >= first + count) break;
        const auto length = static_cast<std::size_t>(head.packedLength);
        if (saysSomething(head)) blocks_.push_back({head, {packed, length}});
        // Also done for a block that is left out, since the packed bytes of a run lie one after
        // the other.
        packed += length;
    }
}

Result<> Bitmaps::read(const BitmapKey& first, std::uint32_t count, PackedRun& run) {
    return read({&first, 1}, count, {&run, 1});
}

Result<> Bitmaps::read(std::span<const BitmapKey> first, std::uint32_t count, std::span<PackedRun> runs) {
    for (PackedRun& run : runs) run.blocks_.clear();
    // Block and partition are taken from the first key, so the keys must agree in them. The count
    // is cut at the last possible block: from 65,530 on, 32 become 6.
    count = first.empty() ? 0 : std::min(count, MostBlocks - first.front().block);
    if (count == 0) return {};
    if (cube_.isDynamic()) {
        const std::scoped_lock guard(cached_);
        for (std::size_t i = 0; i < runs.size(); ++i) readCached(first[i], count, runs[i]);
        return {};
    }
    // Those of categories are mostly sparse. Where that was too little room, it is known then how much it takes.
    constexpr std::size_t LikelyBytes = 64;
    std::vector<std::size_t> open;
    for (std::size_t i = 0; i < runs.size(); ++i) {
        // For 100 blocks this is 6,400 bytes in a plane below the values and 179,200 in a value
        // plane.
        const std::size_t room = count * (first[i].plane < Plane::Values ? LikelyBytes : BlockBytes);
        if (runs[i].bytes_.size() < room) runs[i].bytes_.resize(room);
        open.push_back(i);
    }
    std::vector<cubestore::StorageRecord> requests;
    while (!open.empty()) {
        requests.clear();
        // Built anew in each round, because resizing bytes_ leaves the old pointers invalid.
        for (const std::size_t i : open) requests.push_back(runs[i].request(headOf(first[i]), count));
        auto read = cube_.fileOf(first.front().partition).getRuns(requests);
        // Finding nothing is no error; the runs stay empty.
        if (!read) return read.error().notFound() ? Result<>() : read;
        std::vector<std::size_t> tooLarge;
        for (std::size_t i = 0; i < open.size(); ++i) {
            PackedRun& run = runs[open[i]];
            if (requests[i].dataSize <= run.bytes_.size()) {
                run.findBlocks(first.front().block, count);
            } else {
                run.bytes_.resize(requests[i].dataSize);
                tooLarge.push_back(open[i]);
            }
        }
        open = std::move(tooLarge);
    }
    return {};
}

// A dynamic cube has all of its blocks in the cache, held there.
void Bitmaps::readCached(const BitmapKey& first, std::uint32_t count, PackedRun& run) {
    std::size_t used = 0;
    // Made large enough for the worst case at once: the blocks found below keep spans into these
    // bytes, and growing them in the loop would move them.
    run.bytes_.resize(std::max(run.bytes_.size(), count * std::size_t{BlockBytes}));
    BitmapKey key = first;
    for (std::uint32_t i = 0; i < count; ++i, ++key.block) {
        const auto cached = cube_.context.cache.find(CacheKind::Bitmap, cube_, &key);
        if (!cached || !saysSomething(cached.as<BitmapHead>())) continue;
        const std::span<std::uint8_t> copy(&run.bytes_[used], cached.data().size());
        std::copy(cached.data().begin(), cached.data().end(), copy.begin());
        used += copy.size();
        run.blocks_.push_back({cached.as<BitmapHead>(), copy});
    }
}

Result<> Bitmaps::write(std::span<const PackedBlock> blocks) {
    cube_.pending |= Pending::RowsChanged;
    if (!cube_.isStored()) {
        for (const PackedBlock& block : blocks)
            TRY(cube_.context.cache.put(CacheKind::Bitmap, cube_, &block.head, block.packed, Origin::Changed));
        return {};
    }
    // Past the cache, which drops what it has of them. Each run of one file is one call.
    std::vector<BitmapHead> heads(blocks.size());
    std::vector<cubestore::StorageRecord> records(blocks.size());
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        heads[i] = blocks[i].head;
        const auto size = static_cast<std::uint32_t>(blocks[i].packed.size());
        records[i] = {&heads[i], sizeof(BitmapHead), size, const_cast<std::uint8_t*>(blocks[i].packed.data()), size};
        const BitmapKey key = keyOf(blocks[i].head);
        // A cached copy would be out of date after the call below, and a changed one could later
        // be written over the new block.
        cube_.context.cache.remove(CacheKind::Bitmap, cube_, &key);
    }
    for (std::size_t begin = 0; begin < blocks.size();) {
        const StorageFile& file = cube_.fileOf(heads[begin].partition);
        // Only neighbours are joined, so the order of the blocks is kept. Callers that sort by
        // partition get the fewest calls.
        std::size_t end = begin + 1;
        while (end < blocks.size() && &cube_.fileOf(heads[end].partition) == &file) ++end;
        TRY(file.call(&StorageOps::UpdateBitmap, Location::Bitmap, &records[begin],
                      static_cast<std::uint32_t>(end - begin)));
        begin = end;
    }
    return {};
}

Result<> Bitmaps::block(const BitmapKey& key, BitmapBlock& block) {
    RecordCache& cache = cube_.context.cache;
    auto cached = cache.find(CacheKind::Bitmap, cube_, &key);
    if (!cached && !cube_.isDynamic()) {
        // Absent blocks are put into the cache as well, marked NotStored, so that asking for them
        // again while they are there doesn't lead to storage.
        TRY(fetch(key));
        cached = cache.find(CacheKind::Bitmap, cube_, &key);
    }
    if (cached) return unpackBlock({cached.as<BitmapHead>(), cached.data()}, block);
    block.head = headOf(key);
    block.head.status = cubestore::NotStored;
    std::memset(block.bits, 0, sizeof block.bits);
    return {};
}

// Takes the whole group into the cache, since it lies in one row; for who reads on, the next groups as well.
Result<> Bitmaps::fetch(const BitmapKey& key) {
    BitmapKey first = key;
    first.block = static_cast<std::uint16_t>(key.block / GroupBlocks * GroupBlocks);
    // expected_ is where the last fetch ended. A miss in group 0 reads that group alone; the next
    // one in group 1 reads groups 1 to 8, and one in group 9 goes on from there. A wrong guess
    // only changes how much is read.
    const bool readsOn = first == expected_;
    const std::uint32_t count = std::min<std::uint32_t>(readsOn ? BlocksAhead : GroupBlocks, MostBlocks - first.block);
    expected_ = first;
    expected_.block = static_cast<std::uint16_t>(first.block + count);

    TRY(read(first, count, ahead_));
    auto found = ahead_.begin();
    for (std::uint32_t i = 0; i < count; ++i, ++first.block) {
        PackedBlock block{headOf(first), {}};
        // Blocks found come in rising order, so one step through them keeps up with the count.
        if (found != ahead_.end() && found->head.block == first.block)
            block = *found++;
        else
            block.head.status = cubestore::NotStored;
        TRY(cube_.context.cache.put(CacheKind::Bitmap, cube_, &block.head, block.packed, Origin::Stored));
    }
    return {};
}

Result<> Bitmaps::setBlock(const BitmapBlock& block) {
    std::uint8_t bytes[BlockBytes];
    const PackedBits bits = packBlock(block.bits, bytes);
    PackedBlock packed{block.head, {bytes, bits.length}};
    // These flags tell how the block was packed or that it was absent, so they are found anew;
    // other flags of the head survive.
    constexpr std::uint32_t OfForm = cubestore::Unpacked | cubestore::AllOnes | cubestore::NotStored;
    setBits(packed.head, bits, block.head.status & ~OfForm);
    return write({&packed, 1});
}

Result<> Bitmaps::removePlane(BitmapKey first, std::uint32_t blocks) {
    PackedRun run;
    for (std::uint32_t begin = 0; begin < blocks; begin += BlocksAhead) {
        first.block = static_cast<std::uint16_t>(begin);
        // Read first, to learn which blocks exist. The run has its own copy of the bytes, so
        // blocks can leave the cache while the loop goes over it.
        TRY(read(first, std::min(BlocksAhead, blocks - begin), run));
        if (run.size() > 0) cube_.pending |= Pending::RowsChanged;
        for (const PackedBlock& block : run) {
            const BitmapKey key = keyOf(block.head);
            cube_.context.cache.remove(CacheKind::Bitmap, cube_, &key);
            if (cube_.isStored())
                TRY(cube_.fileOf(key.partition).call(&StorageOps::DeleteBitmap, Location::Bitmap, block.head));
        }
    }
    return {};
}

Result<> Bitmaps::remove(std::uint32_t owner, std::uint16_t partition) {
    const PartitionEntry* entry = cube_.partitions.find(partition);
    if (!entry) return {};
    const std::uint32_t blocks = blocksOf(entry->rows);

    // The first value plane tells how many there are; empty ones between them aren't stored.
    int valuePlanes = 0;
    PackedRun run;
    // Must come before the planes are removed, as the heads of this one hold the number of planes
    // in emptyBlocks.
    TRY(read({owner, partition, 0, Plane::Values}, blocks, run));
    for (const PackedBlock& block : run) valuePlanes = std::max<int>(valuePlanes, block.head.emptyBlocks);
    // At least four, even if the numbers need only two: rows without a number may have bits of
    // their state in the others.
    valuePlanes = run.size() == 0 ? 0 : std::max(valuePlanes, StatePlanes);

    for (const std::uint8_t plane : {Plane::Rows, Plane::OwnRows, Plane::Sign})
        TRY(removePlane({owner, partition, 0, plane}, blocks));
    for (int plane = 0; plane < valuePlanes; ++plane)
        TRY(removePlane({owner, partition, 0, static_cast<std::uint8_t>(Plane::Values + plane)}, blocks));
    return {};
}

Result<> Bitmaps::remove(std::uint32_t owner) {
    for (const PartitionEntry& partition : cube_.partitions) TRY(remove(owner, partition.number));
    return {};
}

Result<qmds::Number> Bitmaps::rowValue(std::uint32_t measure, std::uint16_t partition, std::uint32_t row) {
    const MeasureEntry* entry = cube_.measures.find(measure);
    const std::uint16_t decimals = entry ? entry->decimals : 0;
    BitmapKey key{measure, partition, static_cast<std::uint16_t>(row / BlockRows), Plane::Values};
    const unsigned position = row % BlockRows;
    BitmapBlock block;
    // Each call overwrites `block` and the plane in `key`, so what is needed of the first value
    // plane's head is taken before.
    const auto bit = [&](int plane) -> Result<bool> {
        key.plane = static_cast<std::uint8_t>(plane);
        TRY(this->block(key, block));
        return block.test(position);
    };

    TRY(this->block(key, block));
    // Without the first value plane nothing is known of the rows in this block.
    if (block.head.status & cubestore::NotStored) return qmds::Number::absent(qmds::State::Missing);
    const int planes = block.head.emptyBlocks;
    const auto isNumber = bit(Plane::Rows);
    if (!isNumber) return fail(isNumber.error().number, isNumber.error().location, isNumber.error().detail);

    std::int64_t magnitude = 0;
    // Plane n adds 2^n: with planes 0 and 2 set the result is 5. A row without a number has only
    // its state to read, whatever the number of planes.
    for (int plane = 0; plane < (*isNumber ? planes : StatePlanes); ++plane) {
        auto set = TRY(bit(Plane::Values + plane));
        magnitude |= std::int64_t{set} << plane;
    }
    // State 0 is not an absent value but a zero, which so needs no bit in any of these planes.
    // Other results, 1 to 15, are the qmds::State itself.
    if (!*isNumber)
        return magnitude == 0 ? qmds::Number::ofInteger(0, decimals)
                              : qmds::Number::absent(static_cast<qmds::State>(magnitude));
    // The sign has its own plane and is read for numbers only; the value planes hold the
    // magnitude.
    auto negative = TRY(bit(Plane::Sign));
    return qmds::Number::ofInteger(negative ? -magnitude : magnitude, decimals);
}

}  // namespace local
