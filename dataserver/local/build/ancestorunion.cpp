/*
 * Keeps the row bitmap of each marked parent equal to the union of what lies below it. Marking and
 * addUnion only fill parents_; run works through it in layers, so that a parent is made after the
 * marked parents among its children, and clears it at the end. A layer goes partition by partition
 * through Batch, which collects packed blocks, unites them in memory and writes the result.
 * separateOwnRows and addRows do not use parents_: they change the stored bitmaps directly.
 */
#include "dataserver/local/build/ancestorunion.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "dataserver/local/build/blockwriter.h"
#include "dataserver/local/context.h"
#include "dataserver/local/records/bitmappacker.h"
#include "platform/threads/workpool.h"

namespace local {
namespace {

// Upper limit of blocks times parents in one batch, which bounds the unpacked bits in memory: with
// 100 blocks to make, 40 parents share a batch.
constexpr std::uint32_t BlocksAtOnce = 4096;
constexpr std::size_t BytesRead = 32u << 20;  // packed, before they are united

}  // namespace

// Some thousand blocks of neighbouring parents, on their way from what was read to what is written.
class AncestorUnion::Batch {
  public:
    Batch(CubeConnection& cube, std::uint16_t partition, std::uint32_t firstBlock, std::uint32_t blocks)
        : cube_(cube), partition_(partition), firstBlock_(firstBlock), blocks_(blocks) {}

    // The id goes into owners_ first, because read files its blocks under the last owner. A
    // category's own bitmap is read like a child's, which keeps the rows filed at itself.
    Result<> add(const Parent& parent) {
        owners_.push_back(parent.id);
        pieces_.resize(owners_.size() * blocks_);
        if (parent.isCategory) TRY(read(parent.id));
        for (const std::uint32_t child : parent.children) TRY(read(child));
        return {};
    }

    // What was read last may not have reached BytesRead, so it is united here before packing.
    Result<> write() {
        TRY(unite());
        std::vector<PackedBlock> packed(pieces_.size());
        // PackedBlock only refers to its bytes and buffer ends with each task, so the bytes are
        // kept here until the bitmaps are written.
        std::vector<std::unique_ptr<std::uint8_t[]>> bytes(pieces_.size());
        platform::WorkPool::shared().run(pieces_.size(), [&](std::size_t i, unsigned) {
            if (!pieces_[i].bits) return;
            std::uint8_t buffer[cubestore::BlockBytes];
            const PackedBits bits = packBlock(pieces_[i].bits.get(), buffer);
            bytes[i] = std::make_unique<std::uint8_t[]>(bits.length);
            std::memcpy(bytes[i].get(), buffer, bits.length);
            cubestore::BitmapHead& head = packed[i].head;
            // Pieces lie owner by owner: with 100 blocks each, piece 250 belongs to the third
            // owner and is block 50 after firstBlock_.
            head.owner = owners_[i / blocks_];
            head.partition = partition_;
            head.block = static_cast<std::uint16_t>(firstBlock_ + i % blocks_);
            setBits(head, bits, 0);
            packed[i].packed = {bytes[i].get(), bits.length};
        });
        std::erase_if(packed, [](const PackedBlock& block) { return block.packed.empty(); });
        return cube_.bitmaps.write(packed);
    }

  private:
    // Holds an offset, not a pointer, because read_ may move its bytes when it grows.
    struct Source {
        std::size_t offset, size;
        cubestore::BitmapHead head;
    };
    struct Piece {
        std::vector<Source> sources;
        std::unique_ptr<std::uint8_t[]> bits;
        // Kept for each piece, so that tasks on several threads do not write the same flag.
        bool damaged = false;
    };

    Result<> read(std::uint32_t category) {
        TRY(cube_.bitmaps.read({category, partition_, static_cast<std::uint16_t>(firstBlock_), Plane::Rows}, blocks_,
                               run_));
        const std::size_t first = (owners_.size() - 1) * blocks_;
        for (const PackedBlock& block : run_) {
            pieces_[first + block.head.block - firstBlock_].sources.push_back(
                {read_.size(), block.packed.size(), block.head});
            read_.insert(read_.end(), block.packed.begin(), block.packed.end());
        }
        // Uniting early bounds the packed bytes held; the bits stay in the pieces, and later
        // sources are added to them.
        return read_.size() < BytesRead ? Result<>() : unite();
    }

    // Each task changes one piece and only reads read_, so no lock is needed. Sources and read_
    // are emptied together, as the offsets mean nothing without the bytes.
    Result<> unite() {
        platform::WorkPool::shared().run(pieces_.size(), [&](std::size_t i, unsigned) {
            Piece& piece = pieces_[i];
            if (!piece.bits && !piece.sources.empty())
                piece.bits = std::make_unique<std::uint8_t[]>(cubestore::BlockBytes);
            for (const auto& [offset, size, head] : piece.sources)
                piece.damaged |= !unpackInto({read_.data() + offset, size}, head.firstByte, head.lastByte,
                                             head.status & cubestore::Unpacked, piece.bits.get());
            piece.sources.clear();
        });
        read_.clear();
        if (std::ranges::none_of(pieces_, &Piece::damaged)) return {};
        return fail(Error::PackedBlockDamaged, Location::Bitmap);
    }

    CubeConnection& cube_;
    std::uint16_t partition_;
    std::uint32_t firstBlock_, blocks_;
    std::vector<std::uint32_t> owners_;
    std::vector<Piece> pieces_;  // blocks_ of each owner
    std::vector<std::uint8_t> read_;
    PackedRun run_;
};

// A category without children has nothing to unite, so only the parents that take over its rows
// are marked.
Result<> AncestorUnion::markRows(std::uint32_t category) {
    const auto record = TRY(cube_.categories.get(category));
    if (record.children > 0) return mark(category, false);
    auto parents = TRY(cube_.links.parents(record, Link::Main));
    for (const std::uint32_t parent : parents) TRY(mark(parent, false));
    return {};
}

// A new child also brings rows in old blocks, so making only the blocks with new rows would not
// do.
Result<> AncestorUnion::markChildren(std::uint32_t category) {
    return mark(category, true);
}

Result<> AncestorUnion::mark(std::uint32_t category, bool whole) {
    std::vector<std::uint32_t> open{category};
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        Parent& parent = parents_[id];
        // An id of 0 shows an entry that was just made. A second visit goes on only when it raises
        // whole from false to true, which then climbs to the ancestors again. This also ends the
        // walk when categories form a cycle.
        if (parent.id != 0 && parent.whole >= whole) continue;
        parent.id = id;
        parent.whole = whole;
        const auto record = TRY(cube_.categories.get(id));
        parent.children = TRY(cube_.links.children(record, Link::Main));
        auto above = TRY(cube_.links.parents(record, Link::Main));
        open.insert(open.end(), above.begin(), above.end());
    }
    return {};
}

// Replaces an entry of the same owner. As isCategory is false, the bitmap stored for the owner is
// not read into the union.
void AncestorUnion::addUnion(std::uint32_t owner, std::vector<std::uint32_t> categories) {
    parents_[owner] = {owner, true, false, std::move(categories), {}, 0};
}

// The parents that can be made first; the others learn for whom they wait.
std::vector<AncestorUnion::Parent*> AncestorUnion::lowest() {
    for (auto& [id, parent] : parents_)
        for (const std::uint32_t child : parent.children)
            if (const auto found = parents_.find(child); found != parents_.end()) {
                // The pointers stay valid because an unordered_map does not move its elements and
                // none are added during run. A child listed twice is counted twice here and
                // released twice in run.
                found->second.above.push_back(&parent);
                ++parent.waitsFor;
            }
    std::vector<Parent*> layer;
    for (auto& [id, parent] : parents_)
        if (parent.waitsFor == 0) layer.push_back(&parent);
    return layer;
}

Result<> AncestorUnion::run() {
    std::size_t made = 0;
    for (std::vector<Parent*> layer = lowest(), next; !layer.empty(); layer = std::move(next)) {
        // In the order in which they are stored.
        std::ranges::sort(layer, {}, [](const Parent* parent) { return std::pair(parent->whole, parent->id); });
        // false sorts before true, so this splits the layer into the two uniform parts that
        // makeAll expects.
        const auto whole = std::ranges::find_if(layer, &Parent::whole);
        TRY(makeAll({layer.begin(), whole}));
        TRY(makeAll({whole, layer.end()}));
        made += layer.size();
        next.clear();
        // A parent enters the next layer when the last child it waits for is made, so within a
        // layer none reads what another writes.
        for (Parent* parent : layer)
            for (Parent* above : parent->above)
                if (--above->waitsFor == 0) next.push_back(above);
    }
    // Only categories that hang below themselves wait for ever.
    if (made < parents_.size()) return fail(Error::Cycle, Location::Drill);
    // rowsDone moves only after all parents are written: makeAll takes the first block from its
    // old value, and a failure before this leaves the rows counted as not done.
    for (PartitionEntry& partition : cube_.partitions) {
        if (partition.rowsDone == partition.rows) continue;
        partition.rowsDone = partition.rows;
        partition.state.changed = true;
        cube_.pending |= Pending::Partitions;
    }
    parents_.clear();
    return {};
}

Result<> AncestorUnion::makeAll(std::span<const Parent* const> layer) {
    if (layer.empty()) return {};
    const bool whole = layer.front()->whole;
    // Unless whole is set, partitions without new rows are skipped. The division rounds down: if
    // two and a half blocks were done, work starts at block 2, which may have got more rows.
    for (const PartitionEntry& partition : cube_.partitions)
        if (whole || partition.rowsDone < partition.rows)
            TRY(unite(partition, layer, whole ? 0 : partition.rowsDone / cubestore::BlockRows));
    return {};
}

Result<> AncestorUnion::unite(const PartitionRecord& partition, std::span<const Parent* const> parents,
                              std::uint32_t firstBlock) {
    const std::uint32_t end = Bitmaps::blocksOf(partition.rows);
    for (; firstBlock < end; firstBlock += BlocksAtOnce) {
        const std::uint32_t blocks = std::min(BlocksAtOnce, end - firstBlock);
        // At least 1, since blocks does not exceed BlocksAtOnce. For 10000 blocks the rounds have
        // 4096, 4096 and 1808 blocks, with 1, 1 and 2 parents to a batch.
        const std::size_t atOnce = BlocksAtOnce / blocks;
        for (std::size_t begin = 0; begin < parents.size(); begin += atOnce) {
            Batch batch(cube_, partition.number, firstBlock, blocks);
            for (const Parent* parent : parents.subspan(begin, std::min(atOnce, parents.size() - begin)))
                TRY(batch.add(*parent));
            TRY(batch.write());
        }
    }
    return {};
}

namespace {

// Some blocks of one bitmap, unpacked.
struct Blocks {
    std::vector<BitmapBlock> blocks;
    PackedRun run;

    Result<> read(CubeConnection& cube, const BitmapKey& first, std::uint32_t count) {
        // Starts from fresh blocks, so that nothing of the previous read remains where no block is
        // stored.
        blocks.assign(count, {});
        TRY(cube.bitmaps.read(first, count, run));
        for (const PackedBlock& block : run) TRY(unpackBlock(block, blocks[block.head.block - first.block]));
        return {};
    }
};

// What the category's bitmaps hold without the rows of its children.
Result<> findOwnRows(CubeConnection& cube, std::uint32_t category, std::span<const std::uint32_t> children,
                     std::vector<BitmapBlock>& found) {
    Blocks own, child;
    for (const PartitionEntry& partition : cube.partitions) {
        const std::uint32_t end = Bitmaps::blocksOf(partition.rows);
        for (std::uint32_t first = 0; first < end; first += BlocksAtOnce) {
            const std::uint32_t count = std::min(BlocksAtOnce, end - first);
            const auto block = static_cast<std::uint16_t>(first);
            TRY(own.read(cube, {category, partition.number, block, Plane::Rows}, count));
            for (const std::uint32_t id : children) {
                TRY(child.read(cube, {id, partition.number, block, Plane::Rows}, count));
                // Clears each bit that the child has: own 1110 and child 0100 leave 1010.
                for (std::uint32_t i = 0; i < count; ++i)
                    for (int byte = 0; byte < cubestore::BlockBytes; ++byte)
                        own.blocks[i].bits[byte] &= static_cast<std::uint8_t>(~child.blocks[i].bits[byte]);
            }
            // Stored blocks are handed on even when no bit is left, or their old bits would stay
            // in the bitmap.
            for (const PackedBlock& stored : own.run) found.push_back(own.blocks[stored.head.block - first]);
        }
    }
    return {};
}

}  // namespace

Result<> separateOwnRows(CubeConnection& cube, std::uint32_t category, std::set<std::uint32_t>& separated) {
    // No bitmap may change before the own rows of all are found.
    std::vector<BitmapBlock> found;
    std::vector<std::uint32_t> open{category};
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        // A category that is already separated has had its ancestors separated too, so the walk
        // can stop there.
        if (!separated.insert(id).second) continue;
        const auto record = TRY(cube.categories.get(id));
        auto children = TRY(cube.links.children(record, Link::Main));
        TRY(findOwnRows(cube, id, children, found));
        auto above = TRY(cube.links.parents(record, Link::Main));
        open.insert(open.end(), above.begin(), above.end());
    }
    // Say A is above B and B above C, and a row is filed at C. Were B written first, it would no
    // longer hold the row, and taking B out of A would leave the row in A.
    for (const BitmapBlock& block : found) TRY(cube.bitmaps.setBlock(block));
    return {};
}

Result<> addRows(CubeConnection& cube, std::uint32_t category, std::uint32_t to) {
    PackedRun run;
    BitmapBlock block;
    for (const PartitionEntry& partition : cube.partitions) {
        TRY(cube.bitmaps.read({category, partition.number, 0, Plane::Rows}, Bitmaps::blocksOf(partition.rows), run));
        // Only stored blocks of the source are visited; the target keeps its bits and gains the
        // new ones.
        for (const PackedBlock& added : run) {
            TRY(cube.bitmaps.block({to, partition.number, added.head.block, Plane::Rows}, block));
            if (!unpackInto(added.packed, added.head.firstByte, added.head.lastByte,
                            added.head.status & cubestore::Unpacked, block.bits))
                return fail(Error::PackedBlockDamaged, Location::Bitmap, category);
            TRY(cube.bitmaps.setBlock(block));
        }
    }
    return {};
}

}  // namespace local
