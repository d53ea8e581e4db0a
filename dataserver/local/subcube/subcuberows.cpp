// The rows of a subcube. They are read from the source's columns, 64 at a time, and inserted as detail rows.
#include <algorithm>
#include <array>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/subcube/lanes.h"
#include "dataserver/local/subcube/subcubewriter.h"
#include "platform/threads/workpool.h"

namespace local {
namespace {

constexpr std::uint32_t NotTaken = 0;
constexpr std::size_t MostBlocksAtOnce = 16;

// For each category at which the source files rows, where they go in the subcube: to itself, or, when it isn't kept, to
// the nearest kept one above.
std::vector<std::uint32_t> placesOf(const RowOwners& owners, const SubcubePlan& plan, const Lane& lane,
                                    std::size_t number) {
    const SubcubePlan::Dimension& dimension = plan.dimensions()[number];
    const std::uint32_t from = lane.from[number];
    std::vector<std::uint32_t> places(owners.owners(), lane.ownRows ? NotTaken : dimension.root);
    if (!lane.ownRows && from != 0 && from != dimension.root) return places;
    for (std::size_t owner = 1; owner < places.size(); ++owner) {
        const std::uint32_t category = owners.category(owner);
        if (lane.ownRows) {
            if (from != 0 ? category == from : dimension.kept.contains(category))
                places[owner] = from != 0 ? dimension.root : category;
            continue;
        }
        const auto above = owners.above(owner);
        const auto kept = std::ranges::find_if(above, [&](std::uint32_t id) { return dimension.regular.contains(id); });
        if (kept != above.end()) places[owner] = *kept;
    }
    return places;
}

// The rows of a piece as the subcube files them.
class PieceRows {
  public:
    PieceRows(const DetailPiece& piece, const SubcubePlan& plan, const Lanes& lanes)
        : piece_(piece), columns_(lanes.columns) {
        for (const RowStream& stream : piece.streams) {
            auto& places = places_.emplace_back();
            for (std::size_t i = 0; i < plan.dimensions().size(); ++i)
                places.push_back(placesOf(*piece.owners[i], plan, lanes.lanes[stream.query()], i));
        }
    }

    // Adds those of a block to `rows`.
    Result<> read(unsigned block, std::vector<DetailReader>& readers, RowBuffer& rows) const {
        const std::size_t dimensions = piece_.owners.size();
        std::vector<std::array<std::uint32_t, WordRows>> owners(dimensions);
        Waiting waiting{std::vector<std::uint32_t>(dimensions), std::vector<StoredValue>(columns_)};
        std::vector<std::uint32_t> categories(dimensions);
        unsigned known = BlockWords;
        return forEachRow(readers, block, [&](unsigned word, unsigned bit) -> Result<> {
            for (std::size_t i = 0; word != known && i < dimensions; ++i) piece_.ownersOf(i, block, word, owners[i]);
            known = word;
            for (std::size_t number = 0; number < readers.size(); ++number) {
                if (!(readers[number].rowsOf(word) >> bit & 1)) continue;
                for (std::size_t i = 0; i < dimensions; ++i) categories[i] = places_[number][i][owners[i][bit]];
                if (std::ranges::find(categories, NotTaken) != categories.end()) continue;
                // What several streams have of one row in one place stays together.
                if (waiting.any && categories != waiting.categories) waiting.flush(rows);
                waiting.categories = categories;
                waiting.any = true;
                const auto& columns = readers[number].stream().columns();
                for (std::size_t i = 0; i < columns.size(); ++i)
                    waiting.values[columns[i].column->place] = readers[number].value(i, bit);
            }
            if (waiting.any) waiting.flush(rows);
            return {};
        });
    }

  private:
    struct Waiting {
        std::vector<std::uint32_t> categories;
        std::vector<StoredValue> values;
        bool any = false;

        void flush(RowBuffer& rows) {
            rows.append(categories, values);
            std::ranges::fill(values, StoredValue{});
            any = false;
        }
    };

    const DetailPiece& piece_;
    const std::size_t columns_;
    std::vector<std::vector<std::vector<std::uint32_t>>> places_;  // for each stream and dimension, by owner
};

}  // namespace

// Blocks are read on all cores, and their rows inserted in order.
Result<> SubcubeWriter::writeRows() {
    auto lanes = TRY(lanesOf(source_, plan_));
    Insertion& insertion = target_.state<Insertion>();
    const bool countedIds = (source_.main.content & Content::CategoryCountIds) != 0;
    const std::size_t dimensions = plan_.dimensions().size();
    const auto atOnce = static_cast<unsigned>(
        std::min(RowBuffer::bestRows(dimensions, lanes.columns) / cubestore::BlockRows, MostBlocksAtOnce));
    std::vector<RowBuffer> read(atOnce, RowBuffer(dimensions, lanes.columns));
    std::vector<Result<>> outcomes(atOnce);
    TRY(forEachPiece(source_, plan_, lanes, [&](const DetailPiece& piece) -> Result<> {
        const PieceRows rows(piece, plan_, lanes);
        for (unsigned first = 0; first < piece.piece.blocks(); first += atOnce) {
            if (!source_.goesOn(++steps_)) return fail(Error::Interrupted, Location::Subcube);
            const std::size_t count = std::min(piece.piece.blocks() - first, atOnce);
            platform::WorkPool::shared().run(count, [&](std::size_t number, unsigned) {
                std::vector<DetailReader> readers(piece.streams.begin(), piece.streams.end());
                read[number].clear();
                outcomes[number] = rows.read(first + static_cast<unsigned>(number), readers, read[number]);
            });
            for (std::size_t number = 0; number < count; ++number) {
                TRY(outcomes[number]);
                if (read[number].rows() > 0) TRY(insertion.insertStored(read[number], countedIds));
            }
        }
        return {};
    }));
    return dropEmptyPartitions();
}

}  // namespace local
