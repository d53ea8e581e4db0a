// The rows that are being inserted into an open cube, on their way from the caller's records to stored blocks.
//
// Rows come in one of two ways, not in both: one by one, each finding its partition by its categories; or partition by
// partition, as the caller has divided and summed them up. Either way their values are shaped by the MeasurePlan,
// wait in a RowBuffer, and leave through the BlockWriter for the storage library's bulk load. While a full buffer is
// packed, the next rows come.
//
// A partition's rows are known to its record when they are written. Only the commit gives the categories above their
// share of them.
#pragma once

#include <cstdint>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "dataserver/local/build/blockwriter.h"
#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/build/rowbuffer.h"
#include "dataserver/local/build/rowcategories.h"

namespace local {

// Whether any row was ever inserted; waiting ones count.
bool holdsRows(CubeConnection& cube);

class Insertion {
  public:
    explicit Insertion(CubeConnection& cube) : cube_(cube) {}

    // One category for each dimension but that of the measures, one value for each measure.
    Result<> insert(const std::uint32_t* categories, const QmdsValue* values);
    // Detail rows with their values as another cube's columns keep them; categories are ids, and become numbers. A
    // column of counted categories holds their ids.
    Result<> insertStored(RowBuffer& rows);
    // `height` tells how often the rows were summed up: 0 in the finest partitions, the most in the one without head.
    Result<> insert(std::uint16_t height, std::uint32_t head, const std::uint32_t* categories, const QmdsValue* values);
    Result<> insert(std::uint16_t height, std::uint32_t head, const QmdsRows& rows);

    // Brings all rows to storage.
    Result<> finish();

    std::size_t waiting() const { return waiting_ + (packing_ ? packing_->rows : 0); }
    // The categories at which rows were filed.
    std::vector<std::uint32_t> categories() const;
    // Whether a waiting row is filed at the category.
    Result<bool> waitsFor(std::uint32_t category);
    // Categories have moved: rows that come now may belong to other partitions.
    void treeChanged();

  private:
    enum class Way : std::uint8_t { None, Single, ByPartition };
    struct Target {
        std::uint16_t partition;
        RowBuffer rows;
        bool summedUp;            // rows of equal categories may become one
        std::vector<bool> filed;  // by partition: the categories of the head's dimension that came, by number
    };

    // A partition that gets the row; the next one gets it with `above` as category of the dimension.
    struct Stop {
        Target* target;
        std::size_t dimension;
        std::uint32_t above;
    };

    // Full buffers on their way to blocks, in another thread.
    struct Packing {
        Target* target;
        std::size_t rows;
        std::vector<std::vector<std::uint32_t>> categories;  // ids by number, as they were when it began
        RowBuffer buffer;
        BlockWriter writer;
        std::future<std::vector<PackedBlocks>> blocks;  // first to go: it waits for the thread
    };

    Result<> begin(Way way);
    Result<> enterPartition(std::uint16_t height, std::uint32_t head);
    Result<bool> insertAsTheyCome(const QmdsRows& rows);
    bool fillIn(const QmdsRows& rows, std::size_t at);
    void noteFiled(std::uint32_t category);
    Result<> number(const std::uint32_t* categories);
    bool countsCategories() const;
    Result<> countCategories();
    Result<> checkSpecials() const;
    Result<> findRoute();
    Result<Target*> target(std::uint32_t head, std::uint16_t level);
    Result<> append(Target& target);
    bool hasOnePartition() const;
    Result<> appendDetail();
    // Begins to write the rows of a target; settle() brings them to storage.
    Result<> write(Target& target, bool all);
    template <class Step>
    Result<> tryToKeep(Step step);
    Result<> pack(Target& target, bool all);
    Result<> settle();
    Result<> store(Packing& packed);
    Result<> writeWholeBlocks();
    Result<> addStored(PackedBlocks& blocks);
    Result<> load(std::vector<PackedBlocks>& blocks, std::uint16_t partition);
    Result<> endLoad();
    Result<> setLevels();
    Result<> checkHeads();

    CubeConnection& cube_;
    Way way_ = Way::None;
    std::vector<RowCategories> categories_;
    MeasurePlan plan_;
    std::map<std::uint32_t, Target> targets_;  // by head
    std::size_t waiting_ = 0;                  // rows in all of them
    std::size_t writeAt_ = 0;                  // rows at which whole blocks are written
    std::set<const void*> loading_;            // files with a bulk load under way
    std::optional<DriverFailure> broken_;      // why rows were lost

    // Only for rows by partition.
    std::map<std::uint32_t, std::uint16_t> heights_;  // of each partition that came, by head
    Target* current_ = nullptr;
    std::uint32_t currentHead_ = 0;
    std::size_t headDimension_ = 0;  // its place among those of a row

    // The row at hand.
    std::vector<std::uint32_t> numbers_, routed_;
    std::vector<bool> leftPartition_;  // by dimension: the row has been to the nearest head's
    std::vector<StoredValue> row_;
    std::vector<Stop> route_;

    std::optional<RowBuffer> spare_;    // whose memory the next buffer takes
    BlockWriter spareWriter_{{}};       // likewise
    std::unique_ptr<Packing> packing_;  // last: it uses the others
};

}  // namespace local
