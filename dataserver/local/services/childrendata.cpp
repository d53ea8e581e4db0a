// The rows below some categories: either for each combination of their children that occurs its cells, or each stored
// row by itself. The caller gets them in batches.
#include <algorithm>
#include <optional>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "dataserver/local/engine/detailrows.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/engine/manycells.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "platform/stream/stream.h"

// Tells a caller, batch by batch, what lies below some categories. tellChildren() checks the
// caller's buffers and has begin() turn categories, rollup groups and measures into one detail
// query, plus tables of what may be shown below each category. forEachShownRow() runs that query
// for both modes: tellCombinations() gathers the distinct combinations of children and then
// computes their cells, while tellRows() passes on each row's own values. Both write through one
// Batch into buffers that the caller owns. begin() has to come first, since the others read what
// it fills.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using qmds::Number;
using qmds::State;

enum Mode : std::uint16_t { Children = 0, DetailRows = 1 };

// Counts cells, not combinations: with 4 measures a lot holds 1048576 / 4 = 262144 combinations.
constexpr std::size_t CellsAtOnce = 1 << 20;

// Which cells make a combination worth telling, beside numbers.
struct Counted {
    // Both are off without options. Then a combination is told just for a present value that
    // doesn't come from missing parts.
    bool zeroedNumbers = false;  // in which a missing part counts as zero
    bool failures = false;
};

// Reads the caller's options as a token stream. A null pointer means the defaults; a wrong header
// or an unknown token fails the whole call. A token is a bare switch with no value behind it, so a
// repeated one changes nothing.
Result<Counted> countedBy(const std::uint8_t* options) {
    constexpr std::uint8_t Grammar = 21;
    constexpr std::uint32_t MessageVersion = 1;
    enum : unsigned { ZeroedNumbers = 11, Failures = 12, End = static_cast<unsigned>(platform::StreamTag::End) };
    Counted counted;
    if (!options) return counted;
    auto message = platform::StreamReader::fromPointer(options);
    if (message.checkHeader(Grammar, MessageVersion) != platform::StreamStatus::Ok)
        return fail(Error::StreamDamaged, Location::Object);
    for (unsigned token = message.getToken(); token != End; token = message.getToken()) {
        if (token != ZeroedNumbers && token != Failures) return fail(Error::StreamDamaged, Location::Object);
        (token == Failures ? counted.failures : counted.zeroedNumbers) = true;
    }
    return counted;
}

// Fills the caller's arrays in place, with data_.rows as both the count of finished rows and the
// place of the next one. The arrays are used again after each callback, so what the callback wants
// to keep it must copy.
class Batch {
  public:
    Batch(QmdsChildrenData& data, QmdsBatchCallback callback, void* context)
        : data_(data), callback_(callback), context_(context) {}

    // Where the next row goes; add() keeps it.
    QmdsId* ids() { return data_.ids + std::size_t{data_.rows} * data_.idsPerRow; }
    QmdsValue* values() { return data_.values + std::size_t{data_.rows} * data_.valuesPerRow; }
    // Sending as soon as the last place is taken keeps ids() and values() within the arrays. With
    // a capacity of 3, the third add() sends rows 0 to 2 and the next row goes to place 0 again.
    void add() {
        if (++data_.rows == data_.capacity) send();
    }
    // Sends the rest that didn't fill a batch. Without rows there is no callback, so an empty
    // answer makes none at all.
    void finish() {
        if (data_.rows > 0) send();
    }

  private:
    void send() {
        callback_(context_, &data_);
        data_.rows = 0;
    }

    QmdsChildrenData& data_;
    QmdsBatchCallback callback_;
    void* context_;
};

class ChildrenData {
  public:
    ChildrenData(CubeConnection& cube, std::span<const QmdsId> measures, Batch& batch)
        : cube_(cube), measures_(measures), batch_(batch) {}

    Result<> begin(std::span<const QmdsId> categories, std::span<const QmdsId> rollupGroup);
    Result<> tellCombinations(const Counted& counted);
    Result<> tellRows();

  private:
    static constexpr std::uint32_t None = 0xFFFFFFFF;

    // What one asked category lets through. childrenOf() uses only `children`, leavesOf() the
    // three tables behind it; begin() fills them all in either mode.
    struct Listed {
        std::uint32_t id;
        // The place settles which child shows a row that lies below several of them: the lowest
        // wins.
        std::unordered_map<std::uint32_t, std::size_t> children;   // that may be seen, with their places in the list
        std::unordered_set<std::uint32_t> below;                   // all that can be reached over such, itself included
        std::unordered_map<std::uint32_t, std::uint32_t> shownAs;  // for what only holds rows: what it hangs below
        // Pairs of a member's number and a category id. It stays empty for a cube that isn't
        // virtual.
        std::set<std::pair<std::size_t, std::uint32_t>> closed;  // members of a virtual cube, and what they hide of it
    };
    // Numbers combinations in the order in which they come.
    class Combinations {
      public:
        // A tree with one map for each position of a combination. A key joins the number of the
        // node reached so far with the next id, so combinations with the same beginning share
        // their nodes. The width must not be 0, since size() divides by it; tellChildren() refuses
        // an empty list of categories.
        explicit Combinations(std::size_t width) : width_(width), next_(width) {}
        void add(const std::vector<std::uint32_t>& ids);
        std::size_t size() const { return ids_.size() / width_; }
        std::span<const std::uint32_t> operator[](std::size_t number) const {
            return std::span(ids_).subspan(number * width_, width_);
        }

      private:
        std::size_t width_;
        std::vector<std::unordered_map<std::uint64_t, std::uint32_t>> next_;  // by the place before and the next id
        // The combinations end to end, width_ ids each: number n begins at n * width_.
        std::vector<std::uint32_t> ids_;
        std::uint32_t places_ = 0;
    };

    Result<> addColumns();
    // steps_ is shared with tellCells(), so cube_.goesOn() sees one rising count through the whole
    // call.
    Result<> goOn() { return cube_.goesOn(++steps_) ? Result<>() : fail(Error::Interrupted, Location::Query); }
    // For each owner of a dimension what a row that it owns shows there; None: the row isn't shown.
    std::vector<std::uint32_t> childrenOf(const DetailPiece& piece, std::size_t number) const;
    std::vector<std::uint32_t> leavesOf(const DetailPiece& piece, std::size_t number) const;
    template <class Shown, class Use>
    Result<> forEachShownRow(Shown shown, Use use);
    Result<> tellCells(const Combinations& combinations, const Counted& counted);
    QmdsValue valueOf(std::size_t measure, const std::vector<StoredValue>& columns);

    CubeConnection& cube_;
    std::span<const QmdsId> measures_;
    Batch& batch_;
    std::vector<Listed> listed_;
    std::vector<std::uint32_t> dimensions_, groups_;
    DetailQuery query_;
    std::vector<std::size_t> firstColumn_;  // of each measure that was asked for
    std::uint32_t steps_ = 0;
};

// Checks each category and builds its tables, then adds the rollup groups and the columns to the
// query. The order of `categories` becomes the order of listed_ and dimensions_, and so that of
// the ids in each told row.
Result<> ChildrenData::begin(std::span<const QmdsId> categories, std::span<const QmdsId> rollupGroup) {
    for (const QmdsId id : categories) {
        auto category = TRY(cube_.categories.get(id));
        auto visible = TRY(isVisible(cube_, category));
        if (!visible) return fail(Error::NothingVisible, Location::Query, id);
        const DimensionEntry* dimension = cube_.dimensions.find(category.dimension);
        // Measures have their own list, so a category of a measure dimension is refused here.
        if (!dimension || (dimension->flags & qmds::FlagMeasure))
            return fail(Error::InvalidArgument, Location::Query, id);
        dimensions_.push_back(dimension->id);
        // A category without any parent adds no condition to the query; the tables in Listed still
        // decide which of the rows are shown.
        if (category.parents + category.alternateParents > 0) query_.categories.push_back(id);
        auto children = TRY(cube_.links.children(category, Link::Main));
        TRY(keepVisible(cube_, children));
        Listed listed{id, {}, {}, {}, {}};
        // The size is taken before the child goes in, so places run 0, 1, 2 and so on over the
        // visible children in their order.
        for (const std::uint32_t child : children) listed.children.emplace(child, listed.children.size());
        // Goes down the main links only. A category that isn't visible ends its branch, so what
        // can be reached only through it stays out of `below` and its rows aren't told.
        TRY(walkTree(cube_, id, Direction::Down, {Link::Main},
                     [&](const CategoryRecord& one, std::uint32_t) -> Result<Next> {
                         auto open = TRY(isVisible(cube_, one));
                         if (open) listed.below.insert(one.id);
                         if (open && onlyHoldsRows(one)) {
                             // A category that merely holds rows is shown as the first of its
                             // parents that the walk has already let in. If there is none, as when
                             // it is the asked category itself, no entry is made and leavesOf()
                             // shows its own id.
                             auto above = TRY(cube_.links.parents(one, Link::Main));
                             const auto isBelow = [&](std::uint32_t parent) { return listed.below.contains(parent); };
                             if (const auto shown = std::ranges::find_if(above, isBelow); shown != above.end())
                                 listed.shownAs.emplace(one.id, *shown);
                         }
                         if (open && cube_.virtualCube) {
                             UnitedCategories& all = cube_.virtualCube->categories;
                             auto known = TRY(all.find(one.id));
                             // Kept by member because the same category may be closed in one
                             // member and open in another; leavesOf() looks the pair up with the
                             // member of the piece at hand.
                             for (const auto member : all.closedIn(*known)) listed.closed.emplace(member, one.id);
                         }
                         return open ? Next::Further : Next::Beside;
                     }));
        listed_.push_back(std::move(listed));
    }
    // The groups restrict the rows through the query and also go into each cell in tellCells(), so
    // that rows and totals speak of the same selection. A grouping that isn't supported is
    // reported as a bad argument, with its detail kept.
    if (!rollupGroup.empty()) {
        auto groups = makeGroups(cube_, rollupGroup);
        if (!groups && groups.error().number == Error::NotSupported)
            return fail(Error::InvalidArgument, Location::Query, groups.error().detail);
        if (!groups) return failed(groups);
        for (const MadeGroup& group : *groups) groups_.push_back(group.id);
        query_.categories.insert(query_.categories.end(), groups_.begin(), groups_.end());
    }
    return addColumns();
}

// The columns of the measures. A measure that is calculated from totals has none: then rows count that have a value of
// any measure.
Result<> ChildrenData::addColumns() {
    bool calculated = false;
    // Gives each column its index in query_.columns as its place. tellRows() uses that place as an
    // index into its array of values, so columns may only be appended here.
    const auto add = [&](std::size_t place) {
        const auto& columns = cellsOf(cube_).measures().columnsOf(place);
        calculated |= columns.empty();
        for (const ValueColumn& column : columns) query_.columns.push_back({column, query_.columns.size()});
    };
    for (const QmdsId id : measures_) {
        const std::size_t place = cube_.measures.indexOf(id);
        if (place == cube_.measures.size()) return fail(Error::NotFound, Location::Query, id);
        if (!cube_.measures[place].visible) return fail(Error::NotVisible, Location::Query, id);
        // Taken before add(), so it is the index of the measure's first column. With measures of
        // 1, 2 and 1 columns the entries are 0, 1 and 3.
        firstColumn_.push_back(query_.columns.size());
        add(place);
    }
    // The columns of all measures go behind those already there, so firstColumn_ stays right. A
    // measure that was asked for then has a second set of places, which valueOf() doesn't read.
    if (calculated)
        for (std::size_t place = 0; place < cube_.measures.size(); ++place) add(place);
    return {};
}

// Builds a table from owner to child, so that a row later costs one lookup. If the category has no
// visible children, it stands for itself and each owner shows it.
std::vector<std::uint32_t> ChildrenData::childrenOf(const DetailPiece& piece, std::size_t number) const {
    const Listed& listed = listed_[number];
    std::vector<std::uint32_t> shown(piece.owners[number]->owners(), listed.children.empty() ? listed.id : None);
    for (std::size_t owner = 1; !listed.children.empty() && owner < shown.size(); ++owner) {
        // Starts one past the last place, so any listed child beats it. If children 10 and 12 have
        // places 0 and 1 and both are above an owner, 10 is shown, whichever of them above() gives
        // first.
        std::size_t first = listed.children.size();
        for (const std::uint32_t id : piece.above(number, owner))
            if (const auto child = listed.children.find(id); child != listed.children.end() && child->second < first) {
                first = child->second;
                shown[owner] = id;
            }
    }
    return shown;
}

// The counterpart of childrenOf() for single rows: an owner shows its own category, or the one
// that stands for it in shownAs. Owners outside `below`, or under something closed in this member,
// stay None. Owner 0 is passed over and stays None too.
std::vector<std::uint32_t> ChildrenData::leavesOf(const DetailPiece& piece, std::size_t number) const {
    std::vector<std::uint32_t> shown(piece.owners[number]->owners(), None);
    const Listed& listed = listed_[number];
    // The test for an empty set comes first and saves the way up for cubes that have nothing
    // closed.
    const auto isClosed = [&](std::size_t owner) {
        return !listed.closed.empty() && std::ranges::any_of(piece.above(number, owner), [&](std::uint32_t id) {
            return listed.closed.contains({piece.member, id});
        });
    };
    for (std::size_t owner = 1; owner < shown.size(); ++owner)
        if (const std::uint32_t id = piece.category(number, owner); listed.below.contains(id) && !isClosed(owner)) {
            const auto holder = listed.shownAs.find(id);
            shown[owner] = holder == listed.shownAs.end() ? id : holder->second;
        }
    return shown;
}

// Calls use(ids, readers, word, bit) with what shown(piece, number of a listed category) makes of each row.
template <class Shown, class Use>
Result<> ChildrenData::forEachShownRow(Shown shown, Use use) {
    // One vector serves all rows, so `use` must copy the ids if it keeps them.
    std::vector<std::uint32_t> ids(listed_.size());
    return forEachPiece(cube_, std::span(&query_, 1), dimensions_, [&](const DetailPiece& piece) -> Result<> {
        std::vector<std::vector<std::uint32_t>> ofOwner;
        // The tables depend on the owners of this piece and must be made anew for each one. They
        // are made before the rows are read, so nothing is looked up in the category tables per
        // row.
        for (std::size_t i = 0; i < listed_.size(); ++i) ofOwner.push_back(shown(piece, i));
        std::vector<DetailReader> readers(piece.streams.begin(), piece.streams.end());
        for (unsigned block = 0; block < piece.piece.blocks(); ++block) {
            // Once for each block is often enough to notice an interruption and spares the test
            // for every row.
            TRY(goOn());
            TRY(forEachRow(readers, block, [&](unsigned word, unsigned bit) -> Result<> {
                for (std::size_t i = 0; i < ids.size(); ++i) {
                    ids[i] = ofOwner[i][piece.ownerOf(i, block, word, bit)];
                    // One category that doesn't show the row is enough to drop it. The empty
                    // result only ends this row; the loop over the others goes on.
                    if (ids[i] == None) return {};
                }
                use(ids, readers, word, bit);
                return {};
            }));
        }
        return {};
    });
}

// Walks down the tree from node 0 and adds what is missing. For (5,7), (5,8), (5,7): the first
// makes nodes 1 and 2, the second goes over node 1 and makes 3, the third finds 1 and 2 and adds
// nothing.
void ChildrenData::Combinations::add(const std::vector<std::uint32_t>& ids) {
    std::uint32_t place = 0;
    bool isNew = false;
    for (std::size_t i = 0; i < width_; ++i) {
        const auto [next, added] = next_[i].try_emplace(std::uint64_t{place} << 32 | ids[i], places_ + 1);
        if (added) ++places_;
        place = next->second;
        // Only the last position counts in the end. If an earlier node was new, nothing can hang
        // below it yet, so the last is new as well.
        isNew = added;
    }
    if (isNew) ids_.insert(ids_.end(), ids.begin(), ids.end());
}

// Two passes: the rows only show which combinations occur, the values come from computed cells.
// All combinations are held in memory meanwhile, and they are told in the order in which their
// first rows came.
Result<> ChildrenData::tellCombinations(const Counted& counted) {
    Combinations combinations(listed_.size());
    TRY(forEachShownRow(
        [this](const DetailPiece& piece, std::size_t number) { return childrenOf(piece, number); },
        [&](const std::vector<std::uint32_t>& ids, auto&, unsigned, unsigned) { combinations.add(ids); }));
    return tellCells(combinations, counted);
}

Result<> ChildrenData::tellCells(const Combinations& combinations, const Counted& counted) {
    // At least 1, or the loop would stand still with more measures than CellsAtOnce. measures_
    // isn't empty here; tellChildren() has refused that.
    const std::size_t lot = std::max<std::size_t>(CellsAtOnce / measures_.size(), 1);
    std::vector<QmdsId> cell;
    for (std::size_t first = 0; first < combinations.size(); first += lot) {
        const std::size_t last = std::min(first + lot, combinations.size());
        ManyCells cells(cube_, [this] { return cube_.goesOn(++steps_); });
        for (std::size_t number = first; number < last; ++number)
            for (const QmdsId measure : measures_) {
                // A cell is the groups, one id for each category, then the measure. Measures run
                // fastest, and the loop below relies on this when it takes measures_.size() values
                // in a row for each combination.
                cell.assign(groups_.begin(), groups_.end());
                const auto ids = combinations[number];
                cell.insert(cell.end(), ids.begin(), ids.end());
                cell.push_back(measure);
                cells.add(cell);
            }
        std::vector<QmdsValue> values(cells.size());
        TRY(cells.compute(values));
        auto next = values.begin();
        for (std::size_t number = first; number < last;
             ++number, next += static_cast<std::ptrdiff_t>(measures_.size())) {
            const std::span<const QmdsValue> row(next, measures_.size());
            // One value that counts is enough to tell the whole row. A true 0 counts; a 5 made
            // with missing parts counts only with zeroedNumbers, and a 0 of that kind never does.
            // States beyond Missing count only with failures.
            const bool tells = std::ranges::any_of(row, [&](const QmdsValue& value) {
                if (!qmds::isPresent(value.state)) return counted.failures && value.state > State::Missing;
                if (!(value.flags & qmds::ValueFromMissing)) return true;
                return counted.zeroedNumbers && value.state == State::Number && qmds::unpack(value).toDouble() != 0;
            });
            // `next` still moves on, since the loop header advances it together with the number.
            if (!tells) continue;
            std::ranges::copy(combinations[number], batch_.ids());
            std::ranges::copy(row, batch_.values());
            batch_.add();
        }
    }
    return {};
}

// Tells each shown row as it is read, without the test of values that tellCells() makes, so a row
// whose measures are all missing comes too.
Result<> ChildrenData::tellRows() {
    std::vector<StoredValue> columns(query_.columns.size());
    return forEachShownRow(
        [this](const DetailPiece& piece, std::size_t number) { return leavesOf(piece, number); },
        [&](const std::vector<std::uint32_t>& ids, std::vector<DetailReader>& readers, unsigned word, unsigned bit) {
            // A row needn't be in every stream. Without this the columns of an absent stream would
            // keep the values of the row before.
            std::ranges::fill(columns, StoredValue{});
            for (const DetailReader& reader : readers) {
                // Tests the row's bit in the word: with rows 0b1010, bit 3 gives 1 and bit 2 gives
                // 0, so this stream has nothing for row 2.
                if (!(reader.rowsOf(word) >> bit & 1)) continue;
                const auto& theirs = reader.stream().columns();
                for (std::size_t i = 0; i < theirs.size(); ++i) columns[theirs[i].column->place] = reader.value(i, bit);
            }
            std::ranges::copy(ids, batch_.ids());
            for (std::size_t i = 0; i < measures_.size(); ++i) batch_.values()[i] = valueOf(i, columns);
            batch_.add();
        });
}

// What the row itself holds of a measure. Averages keep the value first, weighted ones only its product.
QmdsValue ChildrenData::valueOf(std::size_t number, const std::vector<StoredValue>& columns) {
    // Uses the same order of columns as addColumns(): part i of the measure lies at
    // firstColumn_[number] + i.
    MeasureRows& measures = cellsOf(cube_).measures();
    const std::size_t place = cube_.measures.indexOf(measures_[number]);
    const auto& stored = measures.columnsOf(place);
    if (stored.empty()) return QmdsValue::absent(State::Missing);
    ValueParts parts;
    for (std::size_t i = 0; i < stored.size() && i < parts.size(); ++i) {
        const StoredValue& value = columns[firstColumn_[number] + i];
        // Where the cube's content has CategoryCountIds, a stored 0 in a counted category stands
        // for nothing to count, so the measure is missing in this row.
        const bool countsNothing = stored[i].stored == Stored::CountedCategory && value.present() &&
                                   value.number == 0 && (cube_.main.content & Content::CategoryCountIds) != 0;
        if (countsNothing) return QmdsValue::absent(State::Missing);
        // A single row counts as 1, whatever number is stored for its counted category.
        const bool counts = stored[i].stored == Stored::CountedCategory && value.present();
        parts[i] = value.present() ? Number::ofInteger(counts ? 1 : value.number, stored[i].decimals)
                                   : Number::absent(value.state);
    }
    // A weighted measure holds no value of its own, so finish() has to work it out from the parts.
    const bool weighted = stored.front().stored == Stored::Product;
    return qmds::pack(weighted ? measures.finish(cube_.measures[place], parts) : parts[0]);
}

Result<> tellChildren(CubeConnection& cube, std::span<const QmdsId> categories, std::span<const QmdsId> rollupGroup,
                      std::span<const QmdsId> measures, std::uint16_t mode, const Counted& counted,
                      QmdsChildrenData& data, QmdsBatchCallback callback, void* context) {
    // A caller that says nothing of a row's length means the lists'.
    if (data.idsPerRow == 0) data.idsPerRow = static_cast<std::uint32_t>(categories.size());
    if (data.valuesPerRow == 0) data.valuesPerRow = static_cast<std::uint32_t>(measures.size());
    // The count is output only; whatever the caller left in it would otherwise shift the first
    // row.
    data.rows = 0;
    // Row lengths may be greater than the lists, which leaves the places behind them untouched,
    // but never smaller, or rows would overlap. A capacity of 0 must fail here, since Batch::add()
    // tests for equality only after counting up.
    if (categories.empty() || measures.empty() || mode > DetailRows || data.capacity == 0 || !data.ids ||
        !data.values || !callback || data.idsPerRow < categories.size() || data.valuesPerRow < measures.size())
        return fail(Error::InvalidArgument, Location::Query);
    Cells& cells = cellsOf(cube);
    TRY(cells.begin());
    TRY(cells.setContext({}));
    Batch batch(data, callback, context);
    ChildrenData children(cube, measures, batch);
    TRY(children.begin(categories, rollupGroup));
    TRY(mode == Children ? children.tellCombinations(counted) : children.tellRows());
    // Reached only on success. After a failure the rows since the last callback aren't sent,
    // though earlier batches have already gone out.
    batch.finish();
    return {};
}

}  // namespace
}  // namespace local

using namespace local;

// Reads the options before it looks at the output, so damaged options are reported first. `answer`
// is set to null if given; the rows go through the callback alone.
extern "C" QmdsStatus qmdsmvGetChildrenData(void* driver, QmdsConnection connection, const QmdsId* categories,
                                            const QmdsId* rollupGroup, const QmdsId* measures, std::uint16_t mode,
                                            QmdsChildrenData* output, const std::uint8_t* options,
                                            std::uint8_t** answer, QmdsBatchCallback batch, void* batchContext) {
    return failedIfNotFound(operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        auto counted = TRY(countedBy(options));
        if (answer) *answer = nullptr;
        if (!output) return fail(Error::InvalidArgument, Location::Query);
        return tellChildren(cube, idList(categories), idList(rollupGroup), idList(measures), mode, counted, *output,
                            batch, batchContext);
    }));
}
