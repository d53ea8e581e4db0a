#include "client/grid/suppression.h"

#include <algorithm>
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

constexpr std::size_t MostRanges = 31;
constexpr std::uint32_t SharePercent = 80, ShareCondition = 1;

Position currentLayer(const GridState& state) {
    return state.current[static_cast<std::size_t>(AxisId::Layers)].position;
}

}  // namespace

Suppression::Suppression(const GridState& state)
    : state_(state), layer_(coordinatesAt(state, AxisId::Layers, currentLayer(state))) {
    if (state.formats != nullptr) ranges_ = state.formats->hidingRanges();
    ranges_.resize(std::min(ranges_.size(), MostRanges));
}

bool Suppression::hasConditions() const {
    return state_.settings.suppress != Directions::None || state_.settings.shares != Directions::None ||
           !ranges_.empty();
}

// The server takes no question in which a cell has two measures.
bool Suppression::measuresMeet() const {
    const auto hold = [](const Axis& axis) { return axis.holdsMeasures(); };
    const auto axes = std::ranges::count_if(state_.axes, hold);
    if (axes != 1 || state_.mode == Mode::Explorer) return axes > 1;
    const Axis& axis = *std::ranges::find_if(state_.axes, hold);
    return axis.content().blocks.size() > 1 || !hasOneLevel(axis);
}

Suppression::Side Suppression::describe(AxisId id) const {
    const Axis& axis = state_.axis(id);
    const auto count = static_cast<std::size_t>(axis.count(List::Actual));
    Side side{axis, std::vector<bool>(count), std::vector<bool>(count), std::vector<std::uint32_t>(count, ~0u)};
    std::vector<Axis::Home> leaves;
    std::vector<QmdsId> ids;
    for (std::size_t place = 0; place < count; ++place) {
        axis.leavesAt(static_cast<Position>(place), List::Actual, leaves);
        ids.clear();
        side.isPlain[place] = std::ranges::all_of(
            leaves, [&](const Axis::Home& leaf) { return addCoordinates(state_, axis, leaf, ids); });
        side.stays[place] = side.isPlain[place] && !axis.canHaveOrdinal(static_cast<Position>(place));
    }
    return side;
}

std::array<Suppression::Result, 2> Suppression::run() {
    std::array<Result, 2> results;
    Side rows = describe(AxisId::Rows), columns = describe(AxisId::Columns);
    if (rows.masks.empty() || columns.masks.empty()) return results;
    if (state_.settings.suppress != Directions::None || !ranges_.empty()) {
        const bool showsShares = state_.settings.valueMode != ValueMode::Values && !ranges_.empty();
        const bool canAsk = !showsShares && layer_ && !measuresMeet();
        if (canAsk) judgePlain(rows, columns);
        judgeHere(rows, columns, !canAsk);
        for (Side* side : {&rows, &columns}) {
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
    if (filter.rows.size() == 0 || filter.columns.size() == 0) return;
    filter.fixed = *layer_;
    filter.conditions = conditions(ranges_);
    filter.options = masksOnly(state_.settings);
    const cube::FilterMasks masks = state_.cube.filter(filter);
    for (Side* side : {&rows, &columns}) {
        const std::vector<std::uint32_t>& found = side == &rows ? masks.rows : masks.columns;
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
    const bool isEmpty = value.state == State::DivisionByZero ? settings.divisionByZeroIsEmpty
                         : value.state == State::Overflow     ? settings.overflowIsEmpty
                         : number.present()                   ? settings.zeroIsEmpty && number.toDouble() == 0
                                                              : qmds::isMissing(value.state) && settings.missingIsEmpty;
    std::uint32_t conditions = isEmpty ? Empty : 0;
    for (std::size_t range = 0; range < ranges_.size() && number.present(); ++range)
        if (number.toDouble() >= ranges_[range].low && number.toDouble() <= ranges_[range].high)
            conditions |= 2u << range;
    return conditions;
}

// Cells of calculations and forecasts; all cells while shares are shown, since ranges look at what is shown. Ranks
// decide about nothing: each row has one, also an empty one.
void Suppression::judgeHere(Side& rows, Side& columns, bool allOfThem) const {
    const CellReader reader(state_, List::Actual, currentLayer(state_));
    const auto positions = [&](const Side& side, bool plain) {
        CellReader::Positions some;
        for (std::size_t place = 0; place < side.masks.size(); ++place)
            if (!side.stays[place] && side.isPlain[place] == plain && !side.axis.isRank(static_cast<Position>(place)))
                some.push_back(static_cast<Position>(place));
        return some;
    };
    constexpr std::size_t cellsAtOnce = 1 << 18;
    for (const auto& [plainRows, plainColumns] :
         {std::pair{true, true}, {true, false}, {false, true}, {false, false}}) {
        if (plainRows && plainColumns && !allOfThem) continue;
        const CellReader::Positions someColumns = positions(columns, plainColumns),
                                    someRows = positions(rows, plainRows);
        if (someColumns.empty()) continue;
        const std::size_t run = std::max<std::size_t>(1, cellsAtOnce / someColumns.size());
        for (std::size_t first = 0; first < someRows.size(); first += run) {
            const CellReader::Positions part(someRows.begin() + first,
                                             someRows.begin() + std::min(first + run, someRows.size()));
            std::vector<QmdsValue> values(part.size() * someColumns.size());
            reader.read(part, someColumns, values);
            std::size_t next = 0;
            for (const Position row : part)
                for (const Position column : someColumns) {
                    const QmdsValue& value = values[next++];
                    if (value.state == NoCommonValue) continue;
                    const std::uint32_t conditions = conditionsOf(value);
                    rows.masks[row] &= conditions;
                    columns.masks[column] &= conditions;
                }
        }
    }
}

// A range with a driving category looks at one row or column only, which decides for all that cross it.
void Suppression::judgeDriven(Side& side) const {
    const AxisId crossing = grid::crossing(side.axis.id());
    for (std::size_t range = 0; range < ranges_.size(); ++range) {
        if (ranges_[range].driver == 0) continue;
        const std::uint32_t bit = 2u << range;
        for (std::uint32_t& mask : side.masks) mask &= ~bit;
        const Position driver = ranges_[range].driverAxis == crossing
                                    ? state_.axis(crossing).findActual(ranges_[range].driver)
                                    : NoPosition;
        if (driver == NoPosition) continue;
        CellReader::Positions all(side.masks.size());
        std::iota(all.begin(), all.end(), 0);
        std::vector<QmdsValue> values(all.size());
        const CellReader reader(state_, List::Actual, currentLayer(state_));
        crossing == AxisId::Columns ? reader.read(all, {driver}, values) : reader.read({driver}, all, values);
        for (std::size_t place = 0; place < values.size(); ++place)
            side.masks[place] |= conditionsOf(values[place]) & bit;
    }
}

// ---- What follows

// The ranges that may hide a position: those for its whole axis, and those of its members' formats.
std::uint32_t Suppression::rangesFor(const Axis& axis, Position actual) const {
    std::uint32_t ranges = 0;
    for (std::size_t range = 0; range < ranges_.size(); ++range)
        if (axis.id() == AxisId::Rows ? ranges_[range].rows : ranges_[range].columns) ranges |= 1u << range;
    for (int level = 0; level < axis.levels(actual, List::Actual); ++level)
        if (const FormatId format = axis.own(axis.home(actual, level, List::Actual)).format; format != NoFormat)
            ranges |= state_.formats->hidingRangesOf(format);
    return ranges << 1;
}

std::vector<HideReasons> Suppression::marksOf(const Side& side) const {
    std::vector<HideReasons> marks(side.masks.size());
    const bool hidesEmpty = covers(state_.settings.suppress, side.axis.id());
    bool any = false;
    for (std::size_t place = 0; place < marks.size(); ++place) {
        if (side.stays[place] || side.masks[place] == ~0u) continue;  // nothing was looked at
        if (hidesEmpty && (side.masks[place] & Empty) != 0) marks[place] |= HideReason::Empty;
        if (!ranges_.empty() && (side.masks[place] & rangesFor(side.axis, static_cast<Position>(place))) != 0)
            marks[place] |= HideReason::Exception;
        any = any || marks[place];
    }
    if (!any) marks.clear();
    if (any) hideLoneTotals(side, marks);
    return marks;
}

// Where all else under a heading has gone, the total over it goes, too.
void Suppression::hideLoneTotals(const Side& side, std::vector<HideReasons>& marks) const {
    side.axis.forEachMember([&](const Axis::Home& home) {
        if (home.group == 0 && side.axis.group(home).tree->isLeaf(home.node)) return;  // a heading over itself
        side.axis.forEachStretch(home, 0, [&](Span below) {
            HideReasons common = HideReasons::ofWord(~0u);
            bool anyMember = false;
            for (Position position = below.first; position <= below.last && common; ++position) {
                if (side.stays[position]) continue;
                common = common & marks[position];
                anyMember = true;
            }
            for (Position position = below.first; position <= below.last && anyMember && common; ++position)
                marks[position] |= common;
            return true;
        });
    });
}

// ---- 80/20

bool Suppression::canGather() const {
    if (state_.settings.shares == Directions::None || state_.mode != Mode::Explorer || !layer_) return false;
    const auto& layers = state_.axis(AxisId::Layers).content().blocks;
    const bool hasOneLayerDimension = layers.empty() || (layers.size() == 1 && layers[0].size() == 1);
    return hasOneLevel(state_.axis(AxisId::Rows)) && hasOneLevel(state_.axis(AxisId::Columns)) && hasOneLayerDimension;
}

// Sums of different measures mean nothing, so only the first one decides, and measures themselves are never gathered.
std::array<Axis::Gathered, 2> Suppression::gather(const Side& rows, const Side& columns) const {
    cube::CellFilter filter;
    for (const Side* side : {&rows, &columns}) {
        cube::FilterAxis& members = side == &rows ? filter.rows : filter.columns;
        const bool onlyFirst = side->axis.holdsMeasures();
        for (std::size_t place = 0; place < side->masks.size() && !(onlyFirst && members.size() > 0); ++place)
            if (side->isPlain[place] && !side->stays[place])
                addTo(members, state_, side->axis, static_cast<Position>(place));
    }
    std::array<Axis::Gathered, 2> gathered;
    if (filter.rows.size() == 0 || filter.columns.size() == 0) return gathered;
    filter.fixed = *layer_;
    filter.shares = {{ShareCondition, SharePercent}};
    filter.options = masksOnly(state_.settings);
    const cube::FilterMasks masks = state_.cube.filter(filter);
    for (const Side* side : {&rows, &columns}) {
        if (!covers(state_.settings.shares, side->axis.id()) || side->axis.holdsMeasures()) continue;
        const std::vector<std::uint32_t>& found = side == &rows ? masks.rows : masks.columns;
        std::size_t next = 0;
        auto bits = std::make_shared<RankedBits>(side->masks.size(), [&](std::size_t place) {
            return side->isPlain[place] && !side->stays[place] && (found[next++] >> ShareCondition & 1) != 0;
        });
        if (bits->count() > 0) gathered[static_cast<std::size_t>(side->axis.id())] = std::move(bits);
    }
    return gathered;
}

}  // namespace grid
