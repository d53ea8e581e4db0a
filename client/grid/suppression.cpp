/*
 * Each row and column carries a mask of conditions that starts with all bits set, and each judged
 * cell clears the bits it doesn't meet, so what is left holds for the whole row or column. run()
 * describes both sides, lets the cube judge plain cells if it can, reads the others itself,
 * settles the ranges that have a driver, and then turns masks into marks. The order matters, since
 * these steps share the masks. 80/20 goes its own way: it compares sums and yields sets of
 * gathered positions, whatever the masks say.
 */
#include "client/grid/suppression.h"

#include <algorithm>
#include <functional>
#include <map>
#include <numeric>

#include "client/grid/cellreader.h"
#include "client/grid/gridstate.h"
#include "client/grid/ordering.h"
#include "client/grid/totals.h"
#include "client/support/bytes.h"
#include "dataserver/util/opcodes.h"
#include "platform/stream/stream.h"

namespace grid {

namespace {

// A mask has 32 bits. Bit 0 stands for empty cells and bit n + 1 for range n, so ranges 0 to 30
// fill the rest, and one more would be shifted out of the word.
constexpr std::size_t MostRanges = 31;
constexpr std::uint32_t SharePercent = 80, ShareCondition = 1;

Position currentLayer(const GridState& state) {
    return state.current[static_cast<std::size_t>(AxisId::Layers)].position;
}

}  // namespace

// The layer's coordinates and the ranges are taken once, here, while settings and axes are read
// through the reference later. The state has to outlive this object, and after a change of layer
// or formats a new object is needed.
Suppression::Suppression(const GridState& state)
    : state_(state), layer_(coordinatesAt(state, AxisId::Layers, currentLayer(state))) {
    if (state.formats != nullptr) ranges_ = state.formats->hidingRanges();
    ranges_.resize(std::min(ranges_.size(), MostRanges));
}

bool Suppression::hasConditions() const {
    return state_.settings.suppress != Directions::None || state_.settings.shares != Directions::None ||
           !ranges_.empty();
}

bool Suppression::isMeasure(QmdsId id) const {
    return state_.cube.category(id).dimension() == state_.cube.measureDimension();
}

// The server takes no question in which a cell has two measures.
bool Suppression::measuresMeet() const {
    // Counts the places from which a cell can get a measure: with measures in both rows and
    // columns the sum is 2, and they meet. A Reporter report with measures on one axis alone gets
    // a closer look, since nested levels there could put one measure inside another. Several
    // blocks on that axis count as a meeting, too.
    const Axis &rows = state_.axis(AxisId::Rows), &columns = state_.axis(AxisId::Columns);
    const auto inLayer = std::ranges::count_if(*layer_, [this](QmdsId id) { return isMeasure(id); });
    const int axes = int{rows.holdsMeasures()} + int{columns.holdsMeasures()};
    if (axes != 1 || inLayer > 0 || state_.mode == Mode::Explorer) return axes + inLayer > 1;
    const Axis& axis = rows.holdsMeasures() ? rows : columns;
    return axis.content().blocks.size() > 1 || !hasOneLevel(axis);
}

namespace {

// Climbs from the node to the top of its tree, so a member anywhere below a summary counts as a
// total, not just the summary itself.
bool isTotal(const Axis& axis, Axis::Home at) {
    for (; at.node != MemberTree::NoNode; at.node = axis.group(at).tree->parent(at.node))
        if (axis.isSummary(at)) return true;
    return false;
}

}  // namespace

Suppression::Side Suppression::describe(AxisId id) const {
    const Axis& axis = state_.axis(id);
    const auto count = static_cast<std::size_t>(axis.count(List::Actual));
    // All bits are set at first because masks are only ever narrowed by &=. The same value later
    // tells marksOf() that no cell was judged for a position.
    Side side{axis, std::vector<bool>(count), std::vector<bool>(count), std::vector<std::uint32_t>(count, ~0u)};
    std::vector<Axis::Home> leaves;
    std::vector<QmdsId> ids;
    Steps steps(state_);
    for (std::size_t place = 0; place < count; ++place) {
        steps.next();
        axis.leavesAt(static_cast<Position>(place), List::Actual, leaves);
        ids.clear();
        side.isPlain[place] = std::ranges::all_of(leaves, [&](const Axis::Home& leaf) {
            // The ids of all leaves of a position gather in one list. This remembers where those
            // of the current leaf begin, so that the test for measures below looks at its own ids
            // and not at a measure from another group.
            const auto before = static_cast<std::ptrdiff_t>(ids.size());
            if (!addCoordinates(state_, axis, leaf, ids)) return false;
            // Where several categories meet in one member, measures may be among them.
            return axis.category(leaf) != 0 ||
                   std::none_of(ids.begin() + before, ids.end(), [this](QmdsId id) { return isMeasure(id); });
        });
        // One total among the nested leaves is enough: a plain member of the inner group under a
        // total of the outer one stays as well.
        side.stays[place] = std::ranges::any_of(leaves, [&](const Axis::Home& leaf) { return isTotal(axis, leaf); });
    }
    return side;
}

std::array<Suppression::Result, 2> Suppression::run() {
    std::array<Result, 2> results;
    Side rows = describe(AxisId::Rows), columns = describe(AxisId::Columns);
    if (rows.masks.empty() || columns.masks.empty()) return results;
    if (state_.settings.suppress != Directions::None || !ranges_.empty()) {
        const bool showsShares = state_.settings.valueMode != ValueMode::Values && !ranges_.empty();
        // judgePlain() and the query it builds dereference layer_ without a test of their own, so
        // a calculated layer has to be ruled out here.
        const bool canAsk = !showsShares && layer_ && !measuresMeet();
        if (canAsk) judgePlain(rows, columns);
        // Gets the opposite of canAsk, so that cells where plain rows cross plain columns are
        // judged either by the cube or here, but not by both.
        judgeHere(rows, columns, !canAsk);
        for (Side* side : {&rows, &columns}) {
            // Has to follow both judgements. They may leave bits of driven ranges in the masks
            // that were found cell by cell, and this step replaces them with what the driver says.
            judgeDriven(*side);
            results[static_cast<std::size_t>(side->axis.id())].marks = marksOf(*side);
        }
    }
    if (canGather()) {
        const auto gathered = gather(rows, columns);
        for (std::size_t i = 0; i < results.size(); ++i) results[i].gathered = gathered[i];
    }
    return results;
}

// ---- By the data server

namespace {

// All leaves of a position go into one entry of the filter, so entries and added positions
// correspond one to one. The result of addCoordinates() can be ignored because callers pass plain
// positions only, for which describe() has seen it succeed.
void addTo(cube::FilterAxis& filter, const GridState& state, const Axis& axis, Position position) {
    std::vector<Axis::Home> leaves;
    std::vector<QmdsId> ids;
    axis.leavesAt(position, List::Actual, leaves);
    for (const Axis::Home& leaf : leaves) addCoordinates(state, axis, leaf, ids);
    filter.add(ids);
}

void push(std::vector<std::uint8_t>& program, double number) {
    program.push_back(static_cast<std::uint8_t>(qmds::Opcode::PushNumber));
    support::append(program, QmdsValue::float64(number));
}

// Condition n + 1: the value lies in range n.
std::vector<std::uint8_t> conditions(const std::vector<HidingRange>& ranges) {
    // A program in postfix order: value, low, >=, value, high, <=, and, then the number of the
    // condition. Both bounds belong to the range, as in conditionsOf(). Ranges with a driver are
    // left out but keep their number: if range 1 of three has one, conditions 1 and 3 are written.
    std::vector<std::uint8_t> program;
    const auto add = [&](qmds::Opcode opcode) { program.push_back(static_cast<std::uint8_t>(opcode)); };
    for (std::size_t range = 0; range < ranges.size(); ++range) {
        if (ranges[range].driver != 0) continue;
        add(qmds::Opcode::UseCurrentValue);
        push(program, ranges[range].low);
        add(qmds::Opcode::GreaterOrEqual);
        add(qmds::Opcode::UseCurrentValue);
        push(program, ranges[range].high);
        add(qmds::Opcode::LessOrEqual);
        add(qmds::Opcode::And);
        add(qmds::Opcode::Condition);
        program.push_back(static_cast<std::uint8_t>(range + 1));
    }
    return program;
}

std::vector<std::uint8_t> masksOnly(const Settings& settings) {
    constexpr std::uint8_t grammar = 25;
    platform::StreamWriter options(grammar, 1);
    unsigned token = 1;
    for (const bool flag : {true, settings.divisionByZeroIsEmpty, settings.missingIsEmpty, settings.overflowIsEmpty,
                            settings.zeroIsEmpty}) {
        // Tokens are numbered by their place in the list above, from 1 to 5, so the order of the
        // flags is part of the format.
        options.putToken(token++);
        options.putBool(flag);
    }
    options.close();
    return {options.bytes().begin(), options.bytes().end()};
}

}  // namespace

void Suppression::judgePlain(Side& rows, Side& columns) const {
    cube::CellFilter filter;
    for (Side* side : {&rows, &columns}) {
        cube::FilterAxis& members = side == &rows ? filter.rows : filter.columns;
        for (std::size_t place = 0; place < side->masks.size(); ++place)
            if (side->isPlain[place] && !side->stays[place])
                addTo(members, state_, side->axis, static_cast<Position>(place));
    }
    // Without plain members on both sides there is no cell to ask about, and the masks stay as
    // they are for judgeHere().
    if (filter.rows.size() == 0 || filter.columns.size() == 0) return;
    filter.fixed = *layer_;
    filter.conditions = conditions(ranges_);
    filter.options = masksOnly(state_.settings);
    const cube::FilterMasks masks = state_.cube.filter(filter);
    for (Side* side : {&rows, &columns}) {
        const std::vector<std::uint32_t>& found = side == &rows ? masks.rows : masks.columns;
        // The answer has entries only for the positions that were added, so this loop has to
        // repeat the test of the first one exactly. If position 1 of four is a total, found[0],
        // found[1] and found[2] belong to positions 0, 2 and 3.
        std::size_t next = 0;
        for (std::size_t place = 0; place < side->masks.size(); ++place)
            if (side->isPlain[place] && !side->stays[place]) side->masks[place] &= found[next++];
    }
}

// ---- Here

std::uint32_t Suppression::conditionsOf(const QmdsValue& value) const {
    using qmds::State;
    const Settings& settings = state_.settings;
    const qmds::Number number = qmds::unpack(value);
    // Errors are looked at first, each with its own setting; a zero counts as empty only where a
    // number is present, and what remains has to be missing.
    const bool isEmpty = value.state == State::DivisionByZero ? settings.divisionByZeroIsEmpty
                         : value.state == State::Overflow     ? settings.overflowIsEmpty
                         : number.present()                   ? settings.zeroIsEmpty && number.toDouble() == 0
                                                              : qmds::isMissing(value.state) && settings.missingIsEmpty;
    std::uint32_t conditions = isEmpty ? Empty : 0;
    // A value without a number lies in no range. With zeros taken as empty and range 0 going from
    // 0 to 10, a cell of 0 gives 1 | 2 = 3, while a cell of 5 gives 2.
    for (std::size_t range = 0; range < ranges_.size() && number.present(); ++range)
        if (number.toDouble() >= ranges_[range].low && number.toDouble() <= ranges_[range].high)
            conditions |= 2u << range;
    return conditions;
}

// Each cell with its row and column, read in runs that fit into memory.
template <class Visitor>
void Suppression::forEachCell(const Positions& rows, const Positions& columns, Visitor&& visit) const {
    // Besides saving work, this keeps the division below from dividing by zero.
    if (columns.empty()) return;
    const CellReader reader(state_, List::Actual, currentLayer(state_));
    constexpr std::size_t cellsAtOnce = 1 << 18;
    // With 1000 columns a run has 262 rows. With more columns than cellsAtOnce the quotient is 0,
    // and the maximum still makes the loop advance by one row. Cells are visited row by row across
    // all runs, on which surplusHere() relies.
    const std::size_t run = std::max<std::size_t>(1, cellsAtOnce / columns.size());
    for (std::size_t first = 0; first < rows.size(); first += run) {
        state_.goOn();
        const Positions part(rows.begin() + first, rows.begin() + std::min(first + run, rows.size()));
        std::vector<QmdsValue> values(part.size() * columns.size());
        reader.read(part, columns, values);
        auto value = values.begin();
        for (const Position row : part)
            for (const Position column : columns) visit(row, column, *value++);
    }
}

// Cells of calculations and forecasts; all cells while shares are shown, since ranges look at what is shown. Ranks
// decide about nothing: each row has one, also an empty one.
void Suppression::judgeHere(Side& rows, Side& columns, bool allOfThem) const {
    // Totals are left out on both sides, so a cell in a total's row doesn't count for the column
    // it crosses either.
    const auto positions = [&](const Side& side, bool plain) {
        Positions some;
        for (std::size_t place = 0; place < side.masks.size(); ++place)
            if (!side.stays[place] && side.isPlain[place] == plain && !side.axis.isRank(static_cast<Position>(place)))
                some.push_back(static_cast<Position>(place));
        return some;
    };
    const auto judge = [&](Position row, Position column, const QmdsValue& value) {
        // Such a cell says nothing about its row or column, so it must not clear any bit.
        if (value.state == NoCommonValue) return;
        const std::uint32_t conditions = conditionsOf(value);
        // A bit survives only while each cell has it: an empty cell followed by a 7 outside all
        // ranges leaves 0, and the row keeps its place.
        rows.masks[row] &= conditions;
        columns.masks[column] &= conditions;
    };
    for (const auto& [plainRows, plainColumns] : {std::pair{true, true}, {true, false}, {false, true}, {false, false}})
        if (allOfThem || !plainRows || !plainColumns)
            forEachCell(positions(rows, plainRows), positions(columns, plainColumns), judge);
}

// A range with a driving category looks at one row or column only, which decides for all that cross it.
void Suppression::judgeDriven(Side& side) const {
    const AxisId crossing = grid::crossing(side.axis.id());
    Positions all(side.masks.size());
    std::iota(all.begin(), all.end(), 0);
    std::map<Position, std::vector<std::uint32_t>> known;  // what holds beside a driver
    for (std::size_t range = 0; range < ranges_.size(); ++range) {
        if (ranges_[range].driver == 0) continue;
        const std::uint32_t bit = 2u << range;
        // Cleared before the driver is looked for. A range whose driver isn't on the crossing
        // axis, or isn't found there, therefore hides nothing.
        for (std::uint32_t& mask : side.masks) mask &= ~bit;
        const Position driver = ranges_[range].driverAxis == crossing
                                    ? state_.axis(crossing).findActual(ranges_[range].driver)
                                    : NoPosition;
        if (driver == NoPosition) continue;
        // Several ranges may share a driver. conditionsOf() tests all ranges at once, so the
        // driver's row or column is read for the first of them and used again for the others.
        std::vector<std::uint32_t>& conditions = known[driver];
        const auto note = [&](Position, Position, const QmdsValue& value) {
            conditions.push_back(conditionsOf(value));
        };
        if (conditions.empty() && crossing == AxisId::Columns) forEachCell(all, {driver}, note);
        if (conditions.empty() && crossing == AxisId::Rows) forEachCell({driver}, all, note);
        // The range's bit comes from the single cell beside the driver. For range 1 the bit is 4,
        // and other bits of that cell are masked out, since they must not count for the whole row
        // or column.
        for (std::size_t place = 0; place < all.size(); ++place) side.masks[place] |= conditions[place] & bit;
    }
}

// ---- What follows

// The ranges that may hide each position: those for its whole axis, and those of its members' formats.
std::vector<std::uint32_t> Suppression::rangesOf(const Axis& axis) const {
    std::uint32_t common = 0;
    for (std::size_t range = 0; range < ranges_.size(); ++range)
        if (axis.id() == AxisId::Rows ? ranges_[range].rows : ranges_[range].columns) common |= 2u << range;
    std::vector<std::uint32_t> ranges(static_cast<std::size_t>(axis.count(List::Actual)), common);
    if (ranges_.empty()) return ranges;
    axis.forEachMember([&](const Axis::Home& home) {
        const FormatId format = axis.own(home).format;
        // The format's word has bit n for range n, while masks keep bit 0 for empty cells, hence
        // the shift by one.
        const std::uint32_t own = format == NoFormat ? 0 : state_.formats->hidingRangesOf(format) << 1;
        if (own == 0) return;
        axis.forEachStretch(home, 0, [&](Span below) {
            for (Position position = below.first; position <= below.last; ++position) ranges[position] |= own;
            return true;
        });
    });
    return ranges;
}

std::vector<HideReasons> Suppression::marksOf(const Side& side) const {
    std::vector<HideReasons> marks(side.masks.size());
    const bool hidesEmpty = covers(state_.settings.suppress, side.axis.id());
    const std::vector<std::uint32_t> ranges = rangesOf(side.axis);
    bool any = false;
    for (std::size_t place = 0; place < marks.size(); ++place) {
        if (side.stays[place] || side.masks[place] == ~0u) continue;  // nothing was looked at
        if (hidesEmpty && (side.masks[place] & Empty) != 0) marks[place] |= HideReason::Empty;
        if ((side.masks[place] & ranges[place]) != 0) marks[place] |= HideReason::Exception;
        any = any || marks[place];
    }
    // No marks at all, instead of a list of empty ones, is how a result says that nothing is
    // hidden.
    if (!any) marks.clear();
    if (any) hideLoneTotals(side, marks);
    return marks;
}

// Where all else under a heading has gone, the total over it goes, too.
void Suppression::hideLoneTotals(const Side& side, std::vector<HideReasons>& marks) const {
    Steps steps(state_);
    side.axis.forEachMember([&](const Axis::Home& home) {
        steps.next();
        if (home.group == 0 && side.axis.group(home).tree->isLeaf(home.node)) return;  // a heading over itself
        side.axis.forEachStretch(home, 0, [&](Span below) {
            // Starts with all reasons and keeps those that each position apart from totals has. If
            // Tea is hidden as Empty and Ale as Empty and Exception, Empty is left, and the total
            // over them gets it.
            HideReasons common = HideReasons::ofWord(~0u);
            bool anyMember = false;
            for (Position position = below.first; position <= below.last && common; ++position) {
                if (side.stays[position]) continue;
                common = common & marks[position];
                anyMember = true;
            }
            // Without anyMember, a stretch that holds nothing but totals would keep the full word
            // from above and be hidden for every reason.
            for (Position position = below.first; position <= below.last && anyMember && common; ++position)
                marks[position] |= common;
            return true;
        });
    });
}

// ---- 80/20

bool Suppression::canGather() const {
    // Sums can be compared only in a simple layout: one level in rows and in columns, and at most
    // one block with one group in the layers.
    if (state_.settings.shares == Directions::None || state_.mode != Mode::Explorer) return false;
    const auto& layers = state_.axis(AxisId::Layers).content().blocks;
    const bool hasOneLayerDimension = layers.empty() || (layers.size() == 1 && layers[0].size() == 1);
    return hasOneLevel(state_.axis(AxisId::Rows)) && hasOneLevel(state_.axis(AxisId::Columns)) && hasOneLayerDimension;
}

// Those whose sums are compared. Sums of different measures mean nothing, so only the first one decides.
Suppression::Positions Suppression::sharingIn(const Side& side) const {
    Positions members;
    for (std::size_t place = 0; place < side.masks.size(); ++place)
        if (side.isPlain[place] && !side.stays[place]) members.push_back(static_cast<Position>(place));
    if (side.axis.holdsMeasures() && !members.empty()) members.resize(1);
    return members;
}

std::array<Axis::Gathered, 2> Suppression::gather(const Side& rows, const Side& columns) const {
    const std::array<Positions, 2> members{sharingIn(rows), sharingIn(columns)};
    std::array<Axis::Gathered, 2> gathered;
    if (members[0].empty() || members[1].empty()) return gathered;
    // Both ways return one flag for each entry of members, in that order, not one for each
    // position.
    const std::array<Marked, 2> surplus = layer_ ? surplusInCube(rows, columns, members) : surplusHere(members);
    for (const Side* side : {&rows, &columns}) {
        if (!covers(state_.settings.shares, side->axis.id()) || side->axis.holdsMeasures()) continue;
        const auto axis = static_cast<std::size_t>(side->axis.id());
        // The counter moves only where the first two tests below hold, which matches the choice in
        // sharingIn(). This needs the places to be asked once each, in rising order. An axis with
        // measures was skipped above because its list was cut to one entry.
        std::size_t next = 0;  // measures themselves are never gathered, so the members are all that don't stay
        auto bits = std::make_shared<RankedBits>(side->masks.size(), [&](std::size_t place) {
            return side->isPlain[place] && !side->stays[place] && surplus[axis][next++];
        });
        // With nothing to gather the pointer stays null.
        if (bits->count() > 0) gathered[axis] = std::move(bits);
    }
    return gathered;
}

std::array<Suppression::Marked, 2> Suppression::surplusInCube(const Side& rows, const Side& columns,
                                                              const std::array<Positions, 2>& members) const {
    cube::CellFilter filter;
    for (const Position row : members[0]) addTo(filter.rows, state_, rows.axis, row);
    for (const Position column : members[1]) addTo(filter.columns, state_, columns.axis, column);
    filter.fixed = *layer_;
    // The share is asked for as condition 1, so the answer stands in bit 1 of each mask, which the
    // shifts below pick out.
    filter.shares = {{ShareCondition, SharePercent}};
    filter.options = masksOnly(state_.settings);
    const cube::FilterMasks masks = state_.cube.filter(filter);
    std::array<Marked, 2> surplus;
    for (const std::uint32_t mask : masks.rows) surplus[0].push_back((mask >> ShareCondition & 1) != 0);
    for (const std::uint32_t mask : masks.columns) surplus[1].push_back((mask >> ShareCondition & 1) != 0);
    return surplus;
}

namespace {

// Those that aren't needed, the largest first, to reach the share of the whole.
std::vector<bool> surplusOf(const std::vector<double>& sums) {
    // Sorts indices instead of the sums, so that the flags can be returned in the members' own
    // order. Equal sums keep their order, which makes the choice repeatable.
    std::vector<std::size_t> best(sums.size());
    std::iota(best.begin(), best.end(), 0);
    std::ranges::stable_sort(best, std::greater(), [&](std::size_t member) { return sums[member]; });
    const double whole = std::accumulate(sums.begin(), sums.end(), 0.0), wanted = whole * SharePercent / 100;
    std::vector<bool> surplus(sums.size());
    double reached = 0;
    for (const std::size_t member : best) {
        // Tested before the member's own sum is added, so the one that crosses the limit is still
        // kept. Sums of 50, 30, 15 and 5 want 80: the first two are kept, and 15 and 5 are surplus
        // because 80 is reached already. With a whole of 0 or less nothing is surplus.
        surplus[member] = whole > 0 && reached >= wanted;
        reached += sums[member];
    }
    return surplus;
}

}  // namespace

// The same where the cells of the layer are calculated.
std::array<Suppression::Marked, 2> Suppression::surplusHere(const std::array<Positions, 2>& members) const {
    std::vector<double> rowSums, columnSums(members[1].size());
    std::size_t next = 0;
    forEachCell(members[0], members[1], [&](Position, Position, const QmdsValue& value) {
        // The visitor gets positions, not indices into members, so the column is counted. Cells
        // come row by row, and each return to column 0 opens a new row. gather() has made sure
        // that there is a column.
        const std::size_t column = next++ % columnSums.size();
        // Comes before the test for a value, so that a row with no values still gets its sum of 0
        // and later rows keep their index.
        if (column == 0) rowSums.push_back(0);
        if (!qmds::isPresent(value.state)) return;
        const double number = qmds::unpack(value).toDouble();
        rowSums.back() += number;
        columnSums[column] += number;
    });
    return {surplusOf(rowSums), surplusOf(columnSums)};
}

}  // namespace grid
