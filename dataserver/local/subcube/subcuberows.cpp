// The rows of a subcube. They are read from the source's columns, 64 at a time, and inserted as detail rows.
#include <algorithm>
#include <array>
#include <cmath>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/subcube/sourcerows.h"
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

// One stream of a piece: where its rows go, and their values word by word.
class StreamReader {
  public:
    StreamReader(const RowStream& stream, const SourcePiece& piece, const SubcubePlan& plan)
        : stream_(stream), piece_(piece), values_(stream.columns().size()) {
        for (std::size_t i = 0; i < plan.dimensions().size(); ++i)
            places_.push_back(placesOf(*piece.owners[i], plan, stream.lane(), i));
    }

    void enter(unsigned block) {
        block_ = block;
        stream_.select(block, rows_);
    }
    Word rowsOf(unsigned word) const { return word >= rows_.first && word < rows_.last ? rows_.words[word] : 0; }

    void read(unsigned word) {
        for (std::size_t i = 0; i < values_.size(); ++i) {
            const MeasureColumns& columns = *stream_.columns()[i].values;
            Values& values = values_[i];
            const MeasureColumns::Block block = columns.block(block_);
            values.numbers = !block.hasNumbers ? 0 : block.numbers ? block.numbers[word] : ~Word{0};
            for (unsigned plane = 0; plane < StatePlanes; ++plane)
                values.states[plane] = block.states ? block.states[plane * BlockWords + word] : 0;
            if (values.numbers == 0) continue;
            if (!columns.isNarrow()) {
                valuesOf(block, word, values.all.data());
                continue;
            }
            std::array<std::int32_t, WordRows> narrow;
            valuesOf(block, word, narrow.data());
            std::ranges::copy(narrow, values.all.begin());
        }
    }

    // False: the subcube has no place for the row.
    bool findPlace(unsigned word, unsigned bit, std::vector<std::uint32_t>& categories) const {
        const std::size_t row = block_ * std::size_t{cubestore::BlockRows} + word * WordRows + bit;
        for (std::size_t i = 0; i < places_.size(); ++i) {
            categories[i] = places_[i][piece_.owners[i]->owner(row)];
            if (categories[i] == NotTaken) return false;
        }
        return true;
    }

    Result<> addValues(unsigned bit, std::vector<StoredValue>& row) const {
        const double ratio = stream_.lane().ratio;
        for (std::size_t i = 0; i < values_.size(); ++i) {
            const LaneColumn& column = *stream_.columns()[i].column;
            StoredValue& value = row[column.target];
            if (values_[i].numbers >> bit & 1) {
                value.number = values_[i].all[bit];
                if (ratio != 1 && isAmount(column.stored)) {
                    auto share = scaled(value.number, ratio);
                    if (!share) return failed(share);
                    value.number = *share;
                }
                value.state = value.number == 0 ? qmds::State::Zero : qmds::State::Number;
                continue;
            }
            unsigned state = 0;
            for (unsigned plane = 0; plane < StatePlanes; ++plane)
                state |= static_cast<unsigned>(values_[i].states[plane] >> bit & 1) << plane;
            if (state != 0) value = {0, static_cast<qmds::State>(state)};
        }
        return {};
    }

  private:
    struct Values {
        Word numbers = 0;
        std::array<Word, StatePlanes> states{};
        std::array<std::int64_t, WordRows> all{};
    };

    const RowStream& stream_;
    const SourcePiece& piece_;
    std::vector<std::vector<std::uint32_t>> places_;  // for each dimension, by owner
    std::vector<Values> values_;
    unsigned block_ = 0;
    RowSet rows_;
};

// Inserts rows one by one. What several streams have of one row in one place stays together.
class RowJoiner {
  public:
    RowJoiner(CubeConnection& target, std::size_t dimensions, std::size_t columns, bool countedIds)
        : insertion_(target.state<Insertion>()),
          next_(dimensions),
          categories_(dimensions),
          values_(columns),
          countedIds_(countedIds) {}

    Result<> add(const StreamReader& reader, unsigned word, unsigned bit) {
        if (!reader.findPlace(word, bit, next_)) return {};
        if (waits_ && next_ != categories_) LOCAL_TRY(flush());
        categories_ = next_;
        waits_ = true;
        return reader.addValues(bit, values_);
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
    std::vector<std::uint32_t> next_, categories_;
    std::vector<StoredValue> values_;
    const bool countedIds_;
    bool waits_ = false;
};

std::size_t columnsOf(CubeConnection& source, const SubcubePlan& plan) {
    std::size_t count = 0;
    for (const SubcubePlan::Measure& kept : plan.measures())
        count += cellsOf(source).dispatcher().columnsOf(kept.place).size();
    return count;
}

}  // namespace

Result<> SubcubeWriter::writeRows() {
    auto lanes = lanesOf(source_, plan_);
    if (!lanes) return failed(lanes);
    RowJoiner rows(target_, plan_.dimensions().size(), columnsOf(source_, plan_),
                   (source_.main.content & Content::CategoryCountIds) != 0);
    LOCAL_TRY(forEachPiece(source_, plan_, *lanes, [&](const SourcePiece& piece) -> Result<> {
        std::vector<StreamReader> readers;
        for (const RowStream& stream : piece.streams) readers.emplace_back(stream, piece, plan_);
        for (unsigned block = 0; block < piece.piece.blocks(); ++block) {
            for (StreamReader& reader : readers) reader.enter(block);
            for (unsigned word = 0; word < BlockWords; ++word) {
                Word any = 0;
                for (StreamReader& reader : readers)
                    if (const Word some = reader.rowsOf(word)) {
                        reader.read(word);
                        any |= some;
                    }
                for (; any != 0; any &= any - 1) {
                    const auto bit = static_cast<unsigned>(std::countr_zero(any));
                    for (const StreamReader& reader : readers)
                        if (reader.rowsOf(word) >> bit & 1) LOCAL_TRY(rows.add(reader, word, bit));
                    LOCAL_TRY(rows.flush());
                }
            }
        }
        return {};
    }));
    return dropEmptyPartitions();
}

}  // namespace local
