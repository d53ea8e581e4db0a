/*
 * Takes rows of category ids and values and turns them into packed bitmap blocks, partition by
 * partition. A single row is numbered, shaped into columns and sent along a route of partitions,
 * where it waits in the buffer of its target. Once enough rows wait, pack hands a buffer to a job
 * that may run on another thread, and the next settle stores the result, so one job at most is
 * under way. begin must come before rows do, and finish writes the rest. A step that may have lost
 * rows sets broken_, and then begin and finish refuse.
 */
#include "dataserver/local/build/insertion.h"

#include <algorithm>
#include <cstdlib>

#include "dataserver/cubestore/storageops.h"
#include "dataserver/local/context.h"
#include "dataserver/util/configuration.h"

namespace local {
namespace {

constexpr std::size_t MostPartitions = 65534;

bool hasRollup(const MeasureRecord& measure) {
    return measure.rollup != static_cast<std::uint16_t>(qmds::RollupKind::None);
}

Result<> load(const StorageFile& file, std::span<cubestore::StorageRecord> records, const std::string& workFolder,
              cubestore::LoadPhase phase) {
    TRY(file.select(Location::Bitmap));
    const StorageSession& session = *file.session();
    return session.outcome(session.library->operations.LoadPIFBitmap(
                               session.library->instance, session.database, records.data(),
                               static_cast<std::uint32_t>(records.size()), workFolder.c_str(), static_cast<int>(phase)),
                           Location::Bitmap);
}

bool wantsSmallCounts() {
    // The setting must begin with y or Y, while the environment variable counts as soon as it
    // exists, whatever its value.
    const auto setting = qmds::iniFile().get(qmds::DataServerSection, "UseSmallCategoryCount");
    return (setting && (setting->starts_with('y') || setting->starts_with('Y'))) ||
           std::getenv("ENV_USE_SMALL_CATEGORY_COUNT");
}

}  // namespace

bool holdsRows(CubeConnection& cube) {
    // Rows in a buffer are in no partition's count yet, so both places are asked.
    if (const Insertion* insertion = cube.findState<Insertion>(); insertion && insertion->waiting() > 0) return true;
    return std::ranges::any_of(cube.partitions, [](const PartitionEntry& partition) { return partition.rows > 0; });
}

Result<> Insertion::begin(Way way) {
    if (broken_) return tl::unexpected(*broken_);
    if (way_ == way) return {};
    if (way_ != Way::None) return fail(Error::InsertionMixed, Location::InsertData);
    plan_ = TRY(MeasurePlan::make(cube_));
    categories_.clear();
    // The dimension of the measures is left out, so position i in the caller's ids counts just the
    // dimensions without that flag, in the cube's order.
    for (const DimensionEntry& dimension : cube_.dimensions)
        if (!(dimension.flags & qmds::FlagMeasure)) categories_.emplace_back(cube_, dimension.id);
    numbers_.resize(categories_.size());
    row_.resize(plan_.columns().size());
    if (cube_.partitions.empty()) cube_.partitions.append({});
    // How counted categories are stored is chosen here while there are no rows; after that the
    // cube keeps the form its rows have.
    if (!holdsRows(cube_)) {
        cube_.main.content &= ~std::uint32_t{Content::CategoryCountIds};
        if (countsCategories() && !wantsSmallCounts()) cube_.main.content |= Content::CategoryCountIds;
    }
    writeAt_ = RowBuffer::bestRows(numbers_.size(), row_.size());
    // Set last, so that a begin that failed half-way is done again in full by the next call.
    way_ = way;
    return {};
}

bool Insertion::countsCategories() const {
    const auto isCounted = [](const ValueColumn& column) { return column.stored == Stored::CountedCategory; };
    return std::ranges::any_of(plan_.columns(), isCounted);
}

Result<> Insertion::number(const std::uint32_t* categories) {
    for (std::size_t i = 0; i < categories_.size(); ++i) {
        auto number = TRY(categories_[i].number(categories[i]));
        numbers_[i] = number;
    }
    return {};
}

// Columns of counted categories hold ids of the counted level, which the measure names as its weight; 0 where nothing
// of that level lies above the row. When the cube has no such ids, or not any more, readers find the categories by
// their rows: those that have a number. So when a row has several.
Result<> Insertion::countCategories() {
    if (!(cube_.main.content & Content::CategoryCountIds)) return {};
    for (std::size_t column = 0; column < row_.size(); ++column) {
        if (plan_.columns()[column].stored != Stored::CountedCategory || !row_[column].present()) continue;
        const MeasureEntry& measure = cube_.measures[plan_.measureOf(column)];
        const LevelEntry* level = cube_.levels.find(measure.countedLevel());
        if (!level) return fail(Error::NoCountedLevel, Location::Object, measure.id);
        // The given value just says that there is something to count, and an id takes its place. A
        // row at March 2024, counted by years, gets the id of 2024.
        row_[column] = {0, qmds::State::Number};
        for (std::size_t i = 0; i < categories_.size(); ++i) {
            if (categories_[i].dimension() != level->dimension) continue;
            const std::uint32_t counted = TRY(categories_[i].onLevel(numbers_[i], level->id));
            // This clears the flag for the whole cube, so later rows return at the top and keep
            // their own values. The 1 below merely gives the row a number.
            if (counted == RowCategories::Several) cube_.main.content &= ~std::uint32_t{Content::CategoryCountIds};
            row_[column].number = counted == RowCategories::Several ? 1 : counted;
        }
    }
    return {};
}

// Special categories take rows only for measures that aren't rolled up: their other values come from their members.
Result<> Insertion::checkSpecials() const {
    for (std::size_t i = 0; i < categories_.size(); ++i) {
        if (!categories_[i].isSpecial(numbers_[i])) continue;
        // Where all measures roll up, a row at a special category passes. The values are looked at
        // when some measure has no rollup.
        if (std::ranges::all_of(cube_.measures, hasRollup)) continue;
        bool any = false;
        for (std::size_t column = 0; column < row_.size(); ++column) {
            if (row_[column].state == qmds::State::Missing || row_[column].state == qmds::State::Skipped) continue;
            any = true;
            if (hasRollup(cube_.measures[plan_.measureOf(column)]))
                return fail(Error::CategoryNotForData, Location::InsertData, categories_[i].ids()[numbers_[i]]);
        }
        if (!any) return fail(Error::CategoryNotForData, Location::InsertData, categories_[i].ids()[numbers_[i]]);
    }
    return {};
}

// Finds the buffer of a partition, and makes the missing ones on first use. Pointers to these
// entries stay in route_ and packing_ while more are added, so targets_ must be a container that
// doesn't move them.
Result<Insertion::Target*> Insertion::target(std::uint32_t head, std::uint16_t level) {
    const auto known = targets_.find(head);
    if (known != targets_.end()) return &known->second;
    auto partition = std::ranges::find(cube_.partitions, head, &PartitionEntry::head);
    std::uint16_t number;
    if (partition != cube_.partitions.end()) {
        number = partition->number;
    } else {
        if (cube_.partitions.size() >= MostPartitions) return fail(Error::TooManyPartitions, Location::InsertData);
        PartitionEntry entry;
        entry.number = number = static_cast<std::uint16_t>(cube_.partitions.size());
        entry.level = level;
        entry.head = head;
        cube_.partitions.append(entry);
        cube_.pending |= Pending::Partitions | Pending::DrillStructure;
    }
    return &targets_.emplace(head, Target{number, RowBuffer(numbers_.size(), row_.size()), false, {}}).first->second;
}

Result<> Insertion::append(Target& target) {
    target.rows.append(numbers_, row_);
    // The count is of copies: a row that goes to three partitions adds three.
    return ++waiting_ < writeAt_ ? Result<>() : writeWholeBlocks();
}

// A row goes to the finest partition that its categories have, and with the partition's head in place of the category
// to the coarser ones, down to that of the whole cube. What is filed at a head itself takes the same way: readers of
// single rows take all that a coarser partition has at a head for copies.
Result<> Insertion::findRoute() {
    route_.clear();
    routed_ = numbers_;
    leftPartition_.assign(categories_.size(), false);
    while (true) {
        PartitionHead head;
        std::size_t dimension = 0;
        for (std::size_t i = 0; i < categories_.size(); ++i) {
            // The flag says whether the dimension has yet to leave a partition. Without it, a
            // category that is a head itself would lead to its own partition again and again.
            auto one = TRY(categories_[i].head(routed_[i], !leftPartition_[i]));
            // A head must have a strictly higher level to win, so at equal levels the first
            // dimension decides.
            if (one.level <= head.level) continue;
            head = one;
            dimension = i;
        }
        auto to = TRY(target(head.category, head.level));
        // Different rows can become the same one at a coarser stop, so pack merges there; being
        // the first stop of a route doesn't ask for it.
        to->summedUp |= !route_.empty();
        route_.push_back({to, dimension, 0});
        if (head.category == 0) return {};
        auto above = TRY(categories_[dimension].number(head.category));
        // A row at March in the partition of 2024 has that as its first stop. Then 2024 replaces
        // March, and if no other head applies, the next round ends with the whole cube.
        route_.back().above = routed_[dimension] = above;
        leftPartition_[dimension] = true;
    }
}

Result<> Insertion::insert(const std::uint32_t* categories, const QmdsValue* values) {
    TRY(begin(Way::Single));
    TRY(number(categories));
    TRY(plan_.shape({values, cube_.measures.size()}, true, row_));
    TRY(countCategories());
    return appendDetail();
}

// Whether every row goes to the partition of the whole cube, and to no other.
bool Insertion::hasOnePartition() const {
    return !(cube_.options & Option::PartitionHeads) && cube_.partitions.size() == 1 &&
           std::ranges::none_of(categories_, &RowCategories::hasSpecials);
}

Result<> Insertion::insertStored(RowBuffer& rows) {
    TRY(begin(Way::Single));
    if (rows.columns() != row_.size()) return fail(Error::MeasureColumnsWrong, Location::InsertData);
    if (countsCategories()) cube_.main.content |= Content::CategoryCountIds;
    for (std::size_t i = 0; i < categories_.size(); ++i)
        for (std::uint32_t& category : rows.categories(i)) {
            // The caller's buffer is changed in place, from ids to row numbers, so the same buffer
            // can't be passed in a second time.
            category = TRY(categories_[i].number(category));
        }
    if (hasOnePartition()) {
        auto whole = TRY(target(0, 0));
        whole->rows.append(rows);
        waiting_ += rows.rows();
        return waiting_ < writeAt_ ? Result<>() : writeWholeBlocks();
    }
    for (std::size_t row = 0; row < rows.rows(); ++row) {
        for (std::size_t i = 0; i < numbers_.size(); ++i) numbers_[i] = rows.categories(i)[row];
        for (std::size_t column = 0; column < row_.size(); ++column) row_[column] = rows.value(column, row);
        TRY(appendDetail());
    }
    return {};
}

Result<> Insertion::appendDetail() {
    TRY(checkSpecials());
    TRY(findRoute());  // all of it first: a row is inserted whole or not at all
    for (const Stop& stop : route_) {
        TRY(append(*stop.target));
        if (&stop == &route_.back()) break;
        if (numbers_[stop.dimension] == stop.above) continue;  // the same row still
        numbers_[stop.dimension] = stop.above;
        for (std::size_t column = 0; column < row_.size(); ++column)
            if (plan_.columns()[column].detailOnly) row_[column] = {};
    }
    return {};
}

// Rows that don't fill a block stay in memory. With 8,000 rows still waiting, the next try comes
// at 12,000, unless the best size of a buffer is larger.
Result<> Insertion::writeWholeBlocks() {
    for (auto& [head, target] : targets_)
        if (target.rows.rows() >= cubestore::BlockRows) TRY(write(target, false));
    // What is left over must not be asked again with each row.
    writeAt_ = std::max(RowBuffer::bestRows(numbers_.size(), row_.size()), waiting_ + waiting_ / 2);
    return {};
}

// Rows that leave the buffer and don't arrive are lost, also when memory runs out on the way: then the build can only
// be rolled back.
template <class Step>
Result<> Insertion::tryToKeep(Step step) {
    // Set before the step, so that an exception on the way leaves the insertion broken. A normal
    // return clears it or puts the step's own error in its place.
    broken_ = fail(Error::OutOfMemory, Location::InsertData).value();
    Result<> kept = step();
    if (kept)
        broken_.reset();
    else
        broken_ = kept.error();
    return kept;
}

Result<> Insertion::write(Target& target, bool all) {
    // The job before must be stored first: pack reads partition.rows, which store raises.
    TRY(settle());
    return tryToKeep([&] { return pack(target, all); });
}

Result<> Insertion::settle() {
    if (!packing_) return {};
    // Taken out of the member first, so a failed job isn't stored a second time. If it is dropped
    // below, the future from std::async waits for a running thread as it is destroyed.
    const std::unique_ptr<Packing> packed = std::move(packing_);
    if (broken_) return tl::unexpected(*broken_);
    return tryToKeep([&] { return store(*packed); });
}

Result<> Insertion::pack(Target& target, bool all) {
    const std::size_t rows = target.rows.rows();
    if (rows == 0) return {};
    PartitionEntry& partition = cube_.partitions[target.partition];
    // Written as a subtraction so that no sum can overflow; it relies on partition.rows being at
    // most MostRows.
    if (rows > cubestore::MostRows - partition.rows) return fail(Error::TooManyPartitions, Location::InsertData);
    RowLayout layout;
    // Copies that are kept with the job, as categories_ may get new ids while it runs.
    std::vector<std::vector<std::uint32_t>> ids;
    for (const RowCategories& categories : categories_) {
        ids.emplace_back(categories.ids().begin(), categories.ids().end());
        layout.categories.push_back(ids.back());
    }
    for (const ValueColumn& column : plan_.columns()) {
        layout.columns.push_back(column.owner);
        // Matters when the last block is part full: with two and a half blocks stored, block 2
        // gets more rows, and the writer has to know which columns have nothing in it yet.
        if (partition.rows % cubestore::BlockRows == 0) continue;
        const auto block = static_cast<std::uint16_t>(partition.rows / cubestore::BlockRows);
        PackedRun stored;
        TRY(cube_.bitmaps.read({column.owner, partition.number, block, Plane::Values}, 1, stored));
        layout.isNew.push_back(stored.size() == 0);
    }
    MergeValues merge;
    // The job reads plan_ through this pointer, so the plan must not change, nor the insertion
    // move, until the job is done.
    if (target.summedUp)
        merge = [this](std::size_t column, StoredValue& into, StoredValue other) {
            return plan_.merge(column, into, other);
        };
    packing_ = std::make_unique<Packing>(Packing{&target,
                                                 rows,
                                                 std::move(ids),
                                                 spare_ ? std::move(*spare_) : RowBuffer(numbers_.size(), row_.size()),
                                                 std::move(spareWriter_),
                                                 {}});
    spare_.reset();
    packing_->writer.setLayout(std::move(layout));
    // From here the target has an empty buffer for rows that come while the job packs the old one.
    std::swap(packing_->buffer, target.rows);
    waiting_ -= rows;
    constexpr std::size_t WorthAThread = std::size_t{8} * cubestore::BlockRows;
    // Below eight blocks the job runs on the calling thread, when store asks for the result. From
    // there on, allowing both ways lets the library do without a thread that it can't start.
    const auto way = rows < WorthAThread ? std::launch::deferred : std::launch::async | std::launch::deferred;
    // The job gets the counts by value and refers to the Packing on the heap, whose address stays
    // the same when settle moves the pointer.
    packing_->blocks = std::async(
        way, [&job = *packing_, before = partition.rows, number = target.partition, all, merge = std::move(merge)] {
            return job.writer.write(job.buffer, number, before, all, merge);
        });
    return {};
}

// What didn't fill a block waits on.
Result<> Insertion::store(Packing& packed) {
    // Waits for the job and throws what it threw; tryToKeep has set broken_ for that case.
    std::vector<PackedBlocks> blocks = packed.blocks.get();
    Target& target = *packed.target;
    spareWriter_ = std::move(packed.writer);
    // Rows left over go behind those that came in the meantime, so a partition doesn't keep the
    // order of insertion.
    target.rows.append(packed.buffer);
    waiting_ += packed.buffer.rows();
    packed.buffer.clear();
    spare_ = std::move(packed.buffer);
    if (blocks.empty()) return {};
    PartitionEntry& partition = cube_.partitions[target.partition];
    // Just the first block can overlap stored rows; the later ones begin at new block numbers.
    if (partition.rows % cubestore::BlockRows != 0) TRY(addStored(blocks.front()));
    TRY(load(blocks, target.partition));
    partition.rows += static_cast<std::uint32_t>(spareWriter_.written());
    partition.state.changed = true;
    cube_.pending |= Pending::Partitions;
    return {};
}

// The block has rows from before: their bits join the new ones.
Result<> Insertion::addStored(PackedBlocks& blocks) {
    // These bits describe how a block is packed, so they come anew from packBlock; the other
    // status bits of both blocks are joined.
    constexpr std::uint32_t OfForm = cubestore::Unpacked | cubestore::AllOnes;
    PackedBlocks whole;
    PackedRun run;
    std::uint8_t packed[cubestore::BlockBytes];
    const std::uint8_t* next = blocks.bytes.data();
    for (cubestore::BitmapHead head : blocks.heads) {
        const std::span<const std::uint8_t> added(next, static_cast<std::size_t>(head.packedLength));
        next += added.size();
        BitmapBlock block;
        TRY(cube_.bitmaps.read({head.owner, head.partition, head.block, head.plane}, 1, run));
        if (run.size() > 0) TRY(unpackBlock(run[0], block));
        if (!unpackInto(added, head.firstByte, head.lastByte, head.status & cubestore::Unpacked, block.bits))
            return fail(Error::PackedBlockDamaged, Location::Bitmap, head.owner);
        if (head.plane == Plane::Values) head.emptyBlocks = std::max(head.emptyBlocks, block.head.emptyBlocks);
        const PackedBits bits = packBlock(block.bits, packed);
        setBits(head, bits, (head.status | block.head.status) & ~OfForm);
        whole.heads.push_back(head);
        whole.bytes.insert(whole.bytes.end(), packed, packed + bits.length);
    }
    blocks = std::move(whole);
    return {};
}

Result<> Insertion::load(std::vector<PackedBlocks>& blocks, std::uint16_t partition) {
    if (!cube_.isStored()) {
        std::vector<PackedBlock> run;
        for (const PackedBlocks& block : blocks) {
            std::size_t at = 0;
            for (const cubestore::BitmapHead& head : block.heads) {
                run.push_back({head, {block.bytes.data() + at, static_cast<std::size_t>(head.packedLength)}});
                at += static_cast<std::size_t>(head.packedLength);
            }
        }
        return cube_.bitmaps.write(run);
    }
    cube_.pending |= Pending::RowsChanged;
    const StorageFile& file = cube_.fileOf(partition);
    std::vector<cubestore::StorageRecord> records;
    for (PackedBlocks& block : blocks) {
        records.clear();
        std::uint8_t* data = block.bytes.data();
        for (cubestore::BitmapHead& head : block.heads) {
            const auto length = static_cast<std::uint32_t>(head.packedLength);
            // The records point into the heads and bytes of the blocks, which must stay where they
            // are until the load below returns.
            records.push_back({&head, sizeof head, length, data, length});
            data += length;
            const BitmapKey key{head.owner, head.partition, head.block, head.plane};
            cube_.context.cache.remove(CacheKind::Bitmap, cube_, &key);
        }
        // The first call for a file begins its load and later ones continue it, until endLoad
        // takes the file out of loading_.
        const auto phase = loading_.insert(&file).second ? cubestore::LoadPhase::Begin : cubestore::LoadPhase::Continue;
        TRY(local::load(file, records, cube_.context.workFolder, phase));
    }
    return {};
}

Result<> Insertion::endLoad() {
    const auto end = [&](const StorageFile& file) -> Result<> {
        // Taken out before the call, so a failed end isn't tried twice; files without a load under
        // way are passed over.
        if (loading_.erase(&file) == 0) return {};
        auto ended = local::load(file, {}, cube_.context.workFolder, cubestore::LoadPhase::End);
        if (!ended) broken_ = ended.error();
        return ended;
    };
    TRY(end(cube_.file));
    for (const StorageFile& file : cube_.partitionFiles) TRY(end(file));
    return {};
}

Result<> Insertion::finish() {
    if (broken_) return tl::unexpected(*broken_);
    if (way_ == Way::Single)
        for (RowCategories& categories : categories_)
            for (std::uint32_t number = 0; number < categories.ids().size(); ++number) {
                TRY(categories.head(number));
            }
    TRY(checkHeads());
    TRY(setLevels());
    TRY(settle());
    for (auto& [head, target] : targets_) TRY(write(target, true));
    // write leaves its own job open, so the last one is stored here, before the load ends.
    TRY(settle());
    return endLoad();
}

std::vector<std::uint32_t> Insertion::categories() const {
    std::vector<std::uint32_t> all;
    for (const RowCategories& categories : categories_)
        all.insert(all.end(), categories.ids().begin(), categories.ids().end());
    std::ranges::sort(all);  // as storage has them
    return all;
}

Result<bool> Insertion::waitsFor(std::uint32_t category) {
    // Rows in a job are in no target's buffer, so without this step they would be overlooked.
    TRY(settle());
    for (std::size_t i = 0; i < categories_.size(); ++i) {
        const auto ids = categories_[i].ids();
        const auto number = static_cast<std::uint32_t>(std::ranges::find(ids, category) - ids.begin());
        if (number == ids.size()) continue;
        for (const auto& [head, target] : targets_)
            if (std::ranges::find(target.rows.categories(i), number) != target.rows.categories(i).end()) return true;
    }
    return false;
}

void Insertion::treeChanged() {
    for (RowCategories& categories : categories_) categories.treeChanged();
}

}  // namespace local
