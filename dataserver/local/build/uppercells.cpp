/*
 * Adds up the rows of the first partition into cells, each a combination of one upper category per
 * chosen dimension, and stores the totals as an extension of the cube. keepUpperTotals drops the
 * old extension and starts an UpperPass. The pass collects the value columns, cuts the dimensions
 * at a depth that keeps the cells few, numbers the cells and adds up piece by piece. If rows turn
 * out to belong to several categories of a cut, it leaves some of them out and begins again with
 * new numbers. At the end the sums of the columns are brought onto one sorted list of cells.
 */
#include "dataserver/local/build/uppercells.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <numeric>

#include "dataserver/local/build/dimensioncut.h"
#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/columncache.h"
#include "dataserver/local/engine/measurerows.h"
#include "dataserver/local/engine/placepass.h"
#include "dataserver/local/engine/placesums.h"
#include "dataserver/local/engine/uppertotals.h"

namespace local {
namespace {

constexpr std::size_t MostCells = 1 << 16;
constexpr std::size_t MostOfCut = 1 << 14;   // categories
// 262,144 totals shared by the columns: with 8 columns at most 32,768 cells are aimed at.
constexpr std::size_t MostTotals = 1 << 18;  // of all columns
constexpr std::size_t RowsOfCell = 128;      // fewer are added up as quickly as totals are read

// Made for one call of run, which moves the result out. The cube must have a partition, since the
// constructor refers to the first one.
class UpperPass {
  public:
    // Of the partition that sums up the whole cube.
    explicit UpperPass(CubeConnection& cube) : cube_(cube), partition_(cube.partitions[0]), columns_(cube) {}

    // No cells when it isn't worth it.
    Result<UpperCells> run() {
        // Columns come first, as cutDimensions divides by their number.
        findColumns();
        if (cells_.columns.empty()) return UpperCells();
        TRY(cutDimensions());
        if (cuts_.empty()) return UpperCells();
        // Each time some categories are left out that others overlap; a few times are enough for any sensible tree.
        constexpr int MostTimes = 4;
        bool apart = false;
        for (int times = 0; !apart && times < MostTimes; ++times) {
            numberCells();
            apart = true;
            for (const Piece& piece : piecesOf(partition_)) {
                apart = TRY(add(piece));
                if (!apart) break;
            }
        }
        // Overlaps were still found in the last round, so the sums are incomplete and are dropped.
        if (!apart) return UpperCells();
        gather();
        return std::move(cells_);
    }

  private:
    // Collects the columns whose totals are worth keeping. Measures without rollup and category
    // counts have none here, and a weighted average also brings in the columns of its weight.
    void findColumns() {
        for (const MeasureEntry& measure : cube_.measures) {
            const auto rollup = static_cast<qmds::RollupKind>(measure.rollup);
            if (rollup == qmds::RollupKind::None || rollup == qmds::RollupKind::CategoryCount) continue;
            const bool isWeighted = rollup == qmds::RollupKind::WeightedAverage;
            for (const ValueColumn& column :
                 columnsOf(measure, isWeighted ? cube_.measures.find(measure.weight()) : nullptr)) {
                const auto isSame = [&](const UpperCells::Column& one) {
                    return one.owner == column.owner && one.fold == foldOf(column);
                };
                // Measures can share a column, for instance a weight used by several averages.
                // Owner and fold together identify it, so it is added up once.
                if (std::ranges::none_of(cells_.columns, isSame))
                    cells_.columns.push_back({column.owner, foldOf(column), {}});
            }
        }
    }

    // Goes lower where that adds the fewest cells, as long as there aren't too many.
    Result<> cutDimensions() {
        // The limit is the smallest of three. With 10,000,000 rows and 5 columns they are 65,536,
        // 262,144 / 5 = 52,428 and 10,000,000 / 128 = 78,125, so 52,428 cells. Below 128 rows it
        // is 0 and no cut goes lower.
        std::size_t rows = 0;
        for (const PartitionEntry& partition : cube_.partitions) rows += partition.rows;
        const std::size_t most = std::min({MostCells, MostTotals / cells_.columns.size(), rows / RowsOfCell});
        for (const DimensionEntry& dimension : cube_.dimensions) {
            if ((dimension.flags & qmds::FlagMeasure) || dimension.root == 0) continue;
            auto cut = TRY(DimensionCut::make(cube_, dimension, std::min(most, MostOfCut)));
            cuts_.push_back(std::move(cut));
        }
        // The factor by which one more step multiplies the cells. Going from 10 to 20 categories
        // (2) is preferred to going from 4 to 12 (3). A cut that can't go lower gives infinity,
        // which is chosen only when no other is left and then ends the loop below.
        const auto growth = [](const DimensionCut& cut) {
            return cut.canGoLower() ? static_cast<double>(cut.size(cut.steps() + 1)) / cut.size(cut.steps())
                                    : std::numeric_limits<double>::infinity();
        };
        for (double cells = 1; !cuts_.empty();) {
            const auto next = std::ranges::min_element(cuts_, {}, growth);
            cells *= growth(*next);
            if (cells > static_cast<double>(most)) break;
            next->goLower();
        }
        // A cut that took no step doesn't divide the rows, so it would only add an axis to each
        // cell.
        std::erase_if(cuts_, [](const DimensionCut& cut) { return cut.steps() == 0; });
        for (DimensionCut& cut : cuts_) TRY(cut.leaveOutThoseBelow(cube_));
        // Cells are found quickest by the last one.
        std::ranges::stable_sort(cuts_, {}, [](const DimensionCut& cut) { return cut.size(cut.steps()); });
        return {};
    }

    // As many dimensions as numbers of 32 bits can tell apart, their owners by 16 bits each.
    void numberCells() {
        // Starts afresh in each round, sums included, because leaving out a category changes the
        // numbers of the others. A dimension takes one number more than it has owners, for rows
        // that belong to none: 99 and 199 owners need 100 * 200 = 20,000 numbers. Breaking off
        // drops only cuts at the end, so index i means the same dimension in cuts_, owners_ and
        // cells_.dimensions.
        cells_.dimensions.clear();
        owners_.clear();
        std::uint64_t numbers = 1;
        for (const DimensionCut& cut : cuts_) {
            OwnerCategories owners = cut.owners();
            numbers *= owners.ids.size() + 1;
            if (numbers > UINT32_MAX || owners.ids.size() > UINT16_MAX) break;
            cells_.dimensions.push_back({cut.dimension(), cut.above()});
            owners_.push_back(std::move(owners));
        }
        sums_ = std::vector<ScatteredPlaces<Total>>(cells_.columns.size(), ScatteredPlaces<Total>(workers()));
    }

    // False: rows belong to several categories of a cut. Some are left out now.
    Result<bool> add(const Piece& piece) {
        // Works out for each dimension which owner a row belongs to, then adds up each column by
        // the combination of owners.
        std::vector<CellAxis> axes;
        for (std::size_t i = 0; i < owners_.size(); ++i) {
            auto rows = TRY(numberRows(cube_, piece, {0, piece.blocks()}, owners_[i]));
            bool overlap = false;
            // Number 0 stands for no owner, hence ids[number - 1].
            for (std::size_t number = 1; number < rows.overlaps.size(); ++number) {
                if (!rows.overlaps[number]) continue;
                cuts_[i].leaveOut(owners_[i].ids[number - 1]);
                overlap = true;
            }
            // Returns before anything of this piece is added. What earlier pieces added goes by
            // the old numbers, so the caller starts over from the first piece.
            if (overlap) return false;
            CellAxis& axis = axes.emplace_back();
            axis.owners =
                std::make_shared<const RowOwners>(RowOwners::of(cells_.dimensions[i].above, std::move(rows.numbers)));
        }
        const Selection all(piece.rows);
        for (std::size_t column = 0; column < sums_.size(); ++column) {
            auto values = TRY(columns_.values(cells_.columns[column].owner, piece));
            if (values->isEmpty()) continue;
            // Place 0 is nowhere, and these places are used up by each pass.
            for (CellAxis& axis : axes) {
                // Each owner gets a place of its own: owner 0 place 1, owner 1 place 2 and so on.
                axis.places = axis.owners->owners() + 1;
                axis.placeOf.resize(axis.owners->owners());
                std::iota(axis.placeOf.begin(), axis.placeOf.end(), 1u);
            }
            if (!numberPlaces(axes)) return false;
            const auto goesOn = [&] { return cube_.goesOn(++steps_); };
            TRY(addUpByPlace(axes, cells_.columns[column].fold, all, *values, goesOn,
                             [&](std::uint64_t place, const Total& total, unsigned worker) {
                                 // Merged, not assigned, since a cell can get rows from several
                                 // pieces.
                                 sums_[column].at(worker, cellAt(place)).merge(total);
                             }));
        }
        return true;
    }

    // Owners count from 0 in a cell's number, places from 1.
    std::uint64_t cellAt(std::uint64_t place) const {
        // Takes the place apart into one digit per dimension and puts it together again without
        // the digit for nowhere. With 3 and 5 owners, place 23 has the digits 23 % 4 = 3 and 23 /
        // 4 = 5, so owners 2 and 4, and the cell is 2 + 4 * 3 = 14. No digit may be 0, as
        // subtracting 1 would wrap around.
        std::uint64_t cell = 0, step = 1;
        for (const UpperCells::Dimension& dimension : cells_.dimensions) {
            const std::uint64_t owners = dimension.above.size();
            cell += (place % (owners + 1) - 1) * step;
            place /= owners + 1;
            step *= owners;
        }
        return cell;
    }

    // Columns can have totals in different cells, so their cells are united first. If one column
    // has cells 2 and 14 and another has 5, the list is 2, 5, 14 and the first column fills places
    // 0 and 2. A column without a total for a cell keeps a default Total there.
    void gather() {
        std::vector<std::vector<std::pair<std::uint64_t, Total>>> found(sums_.size());
        std::vector<std::uint64_t> cells;
        for (std::size_t column = 0; column < sums_.size(); ++column) {
            std::mutex mutex;
            sums_[column].take([&](std::uint64_t cell, const Total& total, std::size_t, unsigned) {
                // The callbacks share both found and cells.
                const std::scoped_lock lock(mutex);
                found[column].emplace_back(cell, total);
                cells.push_back(cell);
            });
        }
        std::ranges::sort(cells);
        cells.erase(std::ranges::unique(cells).begin(), cells.end());
        for (std::size_t column = 0; column < sums_.size(); ++column) {
            cells_.columns[column].totals.resize(cells.size());
            for (const auto& [cell, total] : found[column])
                cells_.columns[column]
                    .totals[static_cast<std::size_t>(std::ranges::lower_bound(cells, cell) - cells.begin())] = total;
        }
        cells_.cells.assign(cells.begin(), cells.end());
    }

    CubeConnection& cube_;
    const PartitionRecord& partition_;
    ColumnCache columns_;
    UpperCells cells_;
    std::vector<DimensionCut> cuts_;
    std::vector<OwnerCategories> owners_;  // of each cut
    std::vector<ScatteredPlaces<Total>> sums_;
    std::uint32_t steps_ = 0;
};

}  // namespace

// Old totals are removed before anything else, so that none from earlier rows stay behind when no
// new ones are made. That there were none is no failure, and a cube that doesn't support
// extensions is left as it is.
Result<> keepUpperTotals(CubeConnection& cube) {
    if (!cube.isStored()) return {};
    auto removed = removeExtension(cube, UpperTotals::Key);
    if (!removed && removed.error().number == Error::NotSupported) return {};
    if (!removed && !removed.error().notFound()) return removed;
    if (cube.partitions.empty()) return {};
    auto cells = TRY(UpperPass(cube).run());
    const auto bytes = cells.cells.empty() ? std::nullopt : cells.write();
    return bytes ? insertExtension(cube, UpperTotals::Key, *bytes) : Result<>();
}

}  // namespace local
