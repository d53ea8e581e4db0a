// The rows of a subcube. They are read from the source's columns, 64 at a time, and inserted as detail rows.
#include <algorithm>
#include <cmath>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/subcube/lanes.h"
#include "dataserver/local/subcube/subcubewriter.h"

namespace local {
namespace {

constexpr std::uint32_t NotTaken = 0;

// For each category at which the source files rows, where they go in the subcube: to itself, or, when it isn't kept, to
// the nearest kept one above.
std::vector<std::uint32_t> placesOf(const RowOwners& owners, const SubcubePlan& plan, const Lane& lane,
                                    std::size_t number) {
    const SubcubePlan::Dimension& dimension = plan.dimensions()[number];
    std::vector<std::uint32_t> places(owners.owners(), lane.ownRows ? NotTaken : dimension.root);
    if (lane.isAllocated(plan, number)) return places;
    for (std::size_t owner = 1; owner < places.size(); ++owner) {
        const std::uint32_t category = owners.category(owner);
        if (lane.ownRows) {
            if (dimension.kept.contains(category)) places[owner] = category;
            continue;
        }
        const auto above = owners.above(owner);
        const auto kept = std::ranges::find_if(above, [&](std::uint32_t id) { return dimension.regular.contains(id); });
        if (kept != above.end()) places[owner] = *kept;
    }
    return places;
}

bool isAmount(const ValueColumn& column) {
    return column.stored == Stored::Value || column.stored == Stored::Product;
}

Result<std::int64_t> scaled(std::int64_t number, double ratio) {
    const double magnitude = std::floor(std::abs(static_cast<double>(number) * ratio) + 0.5);
    if (!(magnitude < 0x1p63)) return fail(Error::ValueOverflow, Location::Subcube);
    const auto whole = static_cast<std::int64_t>(magnitude);
    return (number < 0) != (ratio < 0) ? -whole : whole;
}

// Where the rows of a lane go.
class LanePlaces {
  public:
    LanePlaces(const DetailPiece& piece, const SubcubePlan& plan, const Lane& lane) : piece_(piece) {
        for (std::size_t i = 0; i < plan.dimensions().size(); ++i)
            places_.push_back(placesOf(*piece.owners[i], plan, lane, i));
    }

    // False: the subcube has no place for the row.
    bool find(unsigned block, unsigned word, unsigned bit, std::vector<std::uint32_t>& categories) const {
        for (std::size_t i = 0; i < places_.size(); ++i) {
            categories[i] = places_[i][piece_.ownerOf(i, block, word, bit)];
            if (categories[i] == NotTaken) return false;
        }
        return true;
    }

  private:
    const DetailPiece& piece_;
    std::vector<std::vector<std::uint32_t>> places_;  // for each dimension, by owner
};

// Inserts rows one by one. What several streams have of one row in one place stays together.
class RowJoiner {
  public:
    RowJoiner(CubeConnection& target, std::size_t dimensions, std::size_t columns, bool countedIds)
        : insertion_(target.state<Insertion>()), categories_(dimensions), values_(columns), countedIds_(countedIds) {}

    // The values of a row that goes to these categories.
    Result<> add(const std::vector<std::uint32_t>& categories, const DetailReader& reader, unsigned bit, double ratio) {
        if (waits_ && categories != categories_) LOCAL_TRY(flush());
        categories_ = categories;
        waits_ = true;
        const auto& columns = reader.stream().columns();
        for (std::size_t i = 0; i < columns.size(); ++i) {
            StoredValue value = reader.value(i, bit);
            if (ratio != 1 && value.present() && isAmount(columns[i].column->stored)) {
                auto share = scaled(value.number, ratio);
                if (!share) return failed(share);
                value = {*share, *share == 0 ? qmds::State::Zero : qmds::State::Number};
            }
            values_[columns[i].column->place] = value;
        }
        return {};
    }
    Result<> flush() {
        if (!waits_) return {};
        waits_ = false;
        LOCAL_TRY(insertion_.insertStored(categories_.data(), values_, countedIds_));
        std::ranges::fill(values_, StoredValue{});
        return {};
    }

  private:
    Insertion& insertion_;
    std::vector<std::uint32_t> categories_;
    std::vector<StoredValue> values_;
    const bool countedIds_;
    bool waits_ = false;
};

}  // namespace

Result<> SubcubeWriter::writeRows() {
    auto lanes = lanesOf(source_, plan_);
    if (!lanes) return failed(lanes);
    const std::size_t dimensions = plan_.dimensions().size();
    RowJoiner rows(target_, dimensions, lanes->columns, (source_.main.content & Content::CategoryCountIds) != 0);
    std::vector<std::uint32_t> categories(dimensions);
    LOCAL_TRY(forEachPiece(source_, plan_, *lanes, [&](const DetailPiece& piece) -> Result<> {
        std::vector<LanePlaces> places;
        for (const RowStream& stream : piece.streams) places.emplace_back(piece, plan_, lanes->lanes[stream.query()]);
        std::vector<DetailReader> readers(piece.streams.begin(), piece.streams.end());
        for (unsigned block = 0; block < piece.piece.blocks(); ++block)
            LOCAL_TRY(forEachRow(readers, block, [&](unsigned word, unsigned bit) -> Result<> {
                for (std::size_t i = 0; i < readers.size(); ++i)
                    if ((readers[i].rowsOf(word) >> bit & 1) && places[i].find(block, word, bit, categories))
                        LOCAL_TRY(
                            rows.add(categories, readers[i], bit, lanes->lanes[readers[i].stream().query()].ratio));
                return rows.flush();
            }));
        return {};
    }));
    return dropEmptyPartitions();
}

}  // namespace local
