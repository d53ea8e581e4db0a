// The rows of a subcube. They are read from the source's columns, 64 at a time, and inserted as detail rows.
#include <algorithm>
#include <array>
#include <map>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/engine/countedcategories.h"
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

using Counted = std::map<std::size_t, CountedCategories>;  // by column of the subcube

// What the columns of category counts count in a piece. Nothing where the rows name it themselves. The subcube's rows
// always do, since it may lack some of these categories.
Result<Counted> countedIn(CubeConnection& source, const DetailPiece& piece) {
    Counted counted;
    if (source.main.content & Content::CategoryCountIds) return counted;
    for (const RowStream& stream : piece.streams)
        for (const RowStream::Column& column : stream.columns()) {
            const ValueColumn& stored = column.column->stored;
            if (stored.stored != Stored::CountedCategory || counted.contains(column.column->place)) continue;
            const LevelEntry* level = source.levels.find(source.measures.find(stored.owner)->countedLevel());
            if (!level) return fail(Error::NoCountedLevel, Location::Subcube, stored.owner);
            auto owners = TRY(cellsOf(source).stored().columns().owners(level->dimension, piece.piece));
            counted.emplace(column.column->place, TRY(CountedCategories::make(source, std::move(owners), level->id)));
        }
    return counted;
}

// The rows of a piece as the subcube files them.
class PieceRows {
  public:
    PieceRows(const DetailPiece& piece, const SubcubePlan& plan, const Lanes& lanes, Counted counted)
        : piece_(piece), columns_(lanes.columns), counted_(std::move(counted)) {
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
        Waiting waiting{std::vector<std::uint32_t>(dimensions), std::vector<StoredValue>(columns_), {}};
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
                for (const auto& [column, counted] : counted_)
                    if (waiting.values[column].present())
                        waiting.counted[column] =
                            counted.ofRow(block * std::size_t{cubestore::BlockRows} + word * WordRows + bit);
            }
            if (waiting.any) waiting.flush(rows);
            return {};
        });
    }

  private:
    struct Waiting {
        std::vector<std::uint32_t> categories;
        std::vector<StoredValue> values;
        std::map<std::size_t, std::span<const std::uint32_t>> counted;  // by column
        bool any = false;

        // A row names one counted category of each column. Further ones get rows that have nothing else.
        void flush(RowBuffer& rows) {
            for (any = true; any;) {
                any = false;
                for (auto& [column, ids] : counted) {
                    if (!ids.empty() || values[column].present())
                        values[column] = {ids.empty() ? 0 : ids.front(), qmds::State::Number};
                    if (!ids.empty()) ids = ids.subspan(1);
                    any |= !ids.empty();
                }
                rows.append(categories, values);
                std::ranges::fill(values, StoredValue{});
            }
            counted.clear();
        }
    };

    const DetailPiece& piece_;
    const std::size_t columns_;
    const Counted counted_;
    std::vector<std::vector<std::vector<std::uint32_t>>> places_;  // for each stream and dimension, by owner
};

}  // namespace

// Blocks are read on all cores, and their rows inserted in order.
Result<> SubcubeWriter::writeRows() {
    auto lanes = TRY(lanesOf(source_, plan_));
    Insertion& insertion = target_.state<Insertion>();
    const std::size_t dimensions = plan_.dimensions().size();
    const auto atOnce = static_cast<unsigned>(
        std::min(RowBuffer::bestRows(dimensions, lanes.columns) / cubestore::BlockRows, MostBlocksAtOnce));
    std::vector<RowBuffer> read(atOnce, RowBuffer(dimensions, lanes.columns));
    std::vector<Result<>> outcomes(atOnce);
    TRY(forEachPiece(source_, plan_, lanes, [&](const DetailPiece& piece) -> Result<> {
        auto counted = TRY(countedIn(source_, piece));
        const PieceRows rows(piece, plan_, lanes, std::move(counted));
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
                if (read[number].rows() > 0) TRY(insertion.insertStored(read[number]));
            }
        }
        return {};
    }));
    return dropEmptyPartitions();
}

}  // namespace local
