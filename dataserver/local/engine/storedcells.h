// Cells that are read from rows: which partition holds them, what their rows add up to, and the totals that were worked
// out before. Everything that is asked of stored rows goes through total().
#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dataserver/local/engine/cellaxis.h"
#include "dataserver/local/engine/columncache.h"
#include "dataserver/local/engine/selection.h"
#include "dataserver/local/engine/total.h"
#include "dataserver/local/errors.h"

namespace local {

// Asks for one total. Equal queries have equal totals as long as the cube's data stay.
struct RowQuery {
    // Rows as they came, not those that sum them up: they lie in all partitions.
    static constexpr std::uint16_t AllDetails = 0xFFFF;

    std::uint32_t column = 0;  // owner of the values: a measure or one of its hidden columns
    Fold fold = Fold::Sum;
    bool ownRows = false;  // rows filed at the categories themselves
    std::uint16_t partition = 0;
    std::uint32_t filedAt = 0;              // one of the categories that only counts for rows filed at itself; 0: none
    std::vector<std::uint32_t> categories;  // rows must belong to all; ascending

    bool operator==(const RowQuery&) const = default;
    struct Hash {
        std::size_t operator()(const RowQuery& query) const;
    };
};

class StoredCells {
  public:
    explicit StoredCells(CubeConnection& cube) : cube_(cube), columns_(cube) {}

    Result<Total> total(const RowQuery& query);
    // For a category count: `rows` is the number of different categories of the counted level.
    Result<Total> countCategories(const RowQuery& query);
    struct Counted {
        std::unordered_set<std::uint32_t> categories;
        bool denied = false;
    };
    Result<Counted> countedCategories(const RowQuery& query);

    // Cubes without partitions may hold single cells: one record for each, found by the ids of its measure and
    // coordinates. Missing when there is none.
    //
    //   key 4, a checksum of the ids | ids, ascending, 4 each | value 14
    Result<qmds::Number> cell(std::vector<std::uint32_t> ids);

    // The categories of a dimension at which rows are filed.
    Result<std::vector<std::uint32_t>> categoriesWithRows(std::uint32_t dimension);

    // Totals that were worked out elsewhere, or before.
    const Total* find(const RowQuery& query) const;
    void keep(RowQuery query, const Total& total) { totals_.insert_or_assign(std::move(query), total); }

    // Tells which rows of a piece the user classes in force may not see. Cells are then read from single rows in all
    // partitions, since those that sum up others may hold hidden ones. Without a function all rows are open.
    using MaskOf = std::function<Result<RowMask>(const Piece& piece)>;
    void setMask(MaskOf maskOf) {
        clear();
        maskOf_ = std::move(maskOf);
    }
    bool isMasked() const { return maskOf_ != nullptr; }

    ColumnCache& columns() { return columns_; }
    // Gives up what rows take in memory, and tells how much that was. Totals stay.
    std::size_t releaseColumns() {
        const std::size_t bytes = columns_.bytes();
        columns_.clear();
        return bytes;
    }
    // The pieces that a query reads, each with what restricts it beside its categories.
    struct Part {
        Piece piece;
        std::vector<std::uint32_t> copiesBelow;  // heads whose rows here only sum up those of other partitions
    };
    Result<std::vector<Part>> partsOf(const RowQuery& query);
    Result<Selection> select(const RowQuery& query, const Part& part);
    // Cells that differ in some dimensions are quickest found in one pass over the rows, once it is known which
    // categories have these. For a large dimension that takes as long as selecting the rows of many cells: so many may
    // still be selected before the pass is worth it.
    Result<std::uint64_t> cellsToSelect(std::span<const CellAxis> axes, std::span<const Part> parts);

    // Whether some of the categories have rows that the owners don't tell of: those that hang below one without
    // parents.
    Result<bool> haveOtherRows(std::span<const std::uint32_t> categories, const RowOwners& owners, const Piece& piece);

    // Everything that was read is forgotten.
    void clear();
    // To be called between cells: keeps the totals within bounds.
    void trim();
    // For so many totals more.
    void makeRoom(std::size_t totals);
    // How many blocks total() has gone through so far.
    std::uint64_t blocksRead() const { return blocksRead_; }

  private:
    Result<bool> holds(std::uint32_t column, const PartitionRecord& partition);

    CubeConnection& cube_;
    ColumnCache columns_;
    MaskOf maskOf_;
    std::uint64_t blocksRead_ = 0;
    std::uint64_t blocksSelected_ = 0;  // of these, all but the few that each cell needs anyway
    std::unordered_map<RowQuery, Total, RowQuery::Hash> totals_;
};

}  // namespace local
