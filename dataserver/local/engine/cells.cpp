/*
 * Answers what a cell shows for a list of ids. setContext() checks and stores ids that apply to
 * later requests; value() joins them with the given ids into a CellRequest, turns away denied
 * ones, has the dispatcher compute the number from stored totals and rows, and dresses it with
 * sign and flags. begin() decides whether totals and dispatcher state from before may still be
 * used. add() serves both setContext() and request(), so visibility is checked alike in both.
 */
#include "dataserver/local/engine/cells.h"

#include <algorithm>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/context.h"
#include "dataserver/local/engine/cellpass.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/util/arithmetic.h"

namespace local {
namespace {

using qmds::Number;
using qmds::State;

// A group shows what its members hold, so all of them count.
Result<bool> mayBeSeen(CubeConnection& cube, const Coordinate& coordinate) {
    if (!coordinate.isGroup) return isShown(cube, coordinate.category);
    for (const std::uint32_t member : cube.state<RollupGroups>().find(coordinate.id())->members)
        if (auto visible = isObjectVisible(cube, member); !visible || !*visible) return visible;
    return true;
}

}  // namespace

CellStatus statusOf(const QmdsValue& value) {
    const Number number = qmds::unpack(value);
    switch (number.state) {
        case State::Zero:
            return StatusZero;
        case State::Number:
            return number.kind != Number::Kind::Text && qmds::isZero(number) ? StatusZero : StatusFilled;
        case State::Missing:
        case State::NotApplicable:
            return StatusMissing;
        case State::DivisionByZero:
            return StatusZeroDivide;
        case State::Overflow:
            return StatusOverflow;
        default:
            return StatusFilled;
    }
}

Cells& cellsOf(CubeConnection& cube) {
    return cube.state<Cells>();
}

void forgetCells(CubeConnection& cube) {
    // findState() rather than state(): without a Cells there is nothing to forget, and none is set
    // up for it.
    if (Cells* cells = cube.findState<Cells>()) cells->forget();
}

void Cells::forget() {
    stored_.clear();
    dispatcher_.forget();
}

Result<> Cells::begin() {
    stored_.trim();
    // A cube that isn't updatable keeps its totals from one call to the next, merely trimmed; an
    // updatable one starts from nothing each time.
    if (!cube_.isUpdatable()) return {};
    forget();
    return prepareCells(cube_);
}

Result<> Cells::add(std::uint32_t id, std::size_t& measure, std::vector<Coordinate>& coordinates) {
    const std::size_t place = cube_.measures.indexOf(id);
    if (place == cube_.measures.size()) {
        auto coordinate = TRY(coordinateOf(cube_, id));
        auto visible = TRY(mayBeSeen(cube_, coordinate));
        if (!visible) return fail(Error::NotVisible, Location::Query, id);
        coordinates.push_back(std::move(coordinate));
        return {};
    }
    if (!cube_.measures[place].visible) return fail(Error::NotVisible, Location::Query, id);
    if (measure == CellRequest::NoMeasure) {
        measure = place;
        return {};
    }
    // Of two measures the lower one is meant.
    const std::uint32_t other = cube_.measures[measure].id;
    // `measure` goes in as the one found so far and comes out as the lower of the two. If neither
    // lies below the other, there is no single measure to compute and the call fails.
    auto below = TRY(cube_.links.isBelow(other, id));
    if (below) {
        measure = place;
        return {};
    }
    auto above = TRY(cube_.links.isBelow(id, other));
    return above ? Result<>() : fail(Error::SecondMeasure, Location::Query, id);
}

Result<> Cells::setContext(std::span<const std::uint32_t> ids) {
    QueryContext next;
    std::size_t measure = CellRequest::NoMeasure;
    std::vector<Coordinate> coordinates;
    for (const std::uint32_t id : ids) {
        const bool isMeasure = cube_.measures.find(id) != nullptr;
        // Stricter than add(): here a second measure is refused even if it lies below the first.
        if (isMeasure && next.measure != 0) return fail(Error::SecondMeasure, Location::Query, id);
        TRY(add(id, measure, coordinates));
        if (isMeasure)
            next.measure = id;
        else
            next.categories.push_back(id);
    }
    // Assigned only when all ids have passed, so a failure leaves the former context in place.
    // `measure` and `coordinates` served the checks alone; request() looks the ids up anew.
    context_ = std::move(next);
    return {};
}

Result<CellRequest> Cells::request(std::span<const std::uint32_t> ids) {
    CellRequest request;
    std::size_t none = CellRequest::NoMeasure;
    for (const std::uint32_t id : context_.categories) TRY(add(id, none, request.coordinates));
    for (const std::uint32_t id : ids) TRY(add(id, request.measure, request.coordinates));
    // The context's measure counts only if the ids name none. For an id it doesn't find, indexOf()
    // gives the size of the table, which the next check catches.
    if (request.measure == CellRequest::NoMeasure) request.measure = cube_.measures.indexOf(context_.measure);
    if (request.measure >= cube_.measures.size()) return fail(Error::NoMeasure, Location::Query);
    request.currency = cube_.measures[request.measure].displayCurrency;
    return request;
}

Result<bool> Cells::isShutOut(const Coordinate& coordinate) {
    HiddenRows& hidden = hiddenRows(cube_);
    if (!coordinate.isGroup || !hidden.any()) return hidden.hides(coordinate.category);
    // A group is shut out only if every member is, whereas in mayBeSeen() one member that can't be
    // seen bars it.
    for (const std::uint32_t id : cube_.state<RollupGroups>().find(coordinate.id())->members) {
        auto member = TRY(cube_.categories.get(id));
        if (auto hides = hidden.hides(member); !hides || !*hides) return hides;
    }
    return true;
}

Result<QmdsValue> Cells::value(std::span<const std::uint32_t> ids, bool alone) {
    auto asked = request(ids);
    if (!asked && asked.error().number == Error::NotVisible) return QmdsValue::absent(State::Denied);
    if (!asked) return failed(asked);
    for (const Coordinate& one : asked->coordinates) {
        auto shutOut = TRY(isShutOut(one));
        if (!shutOut) continue;
        QmdsValue denied = QmdsValue::absent(State::Denied);
        denied.flags |= NotInCube;
        return denied;
    }
    // A measure that isn't plain may need many totals: collect() lists them, and prefetch() puts
    // them into `stored_`, which compute() reaches through ReadRows. If collect() fails, compute()
    // runs without them.
    if (alone && !measures().isPlain(asked->measure)) {
        std::vector<RowQuery> wanted;
        auto found = dispatcher_.collect(*asked, wanted);
        if (found) TRY(prefetch(cube_, stored_, wanted, [] { return true; }));
    }
    ReadRows rows(cube_, stored_, walk_);
    auto number = dispatcher_.compute(*asked, rows);
    if (!number) cube_.context.error = number.error();
    const bool reversed = std::ranges::any_of(
        asked->coordinates, [](const Coordinate& one) { return (one.category.flags & qmds::FlagDebit) != 0; });
    return shown(lookOf(asked->measure), reversed, number ? *number : Number::absent(State::Error));
}

Cells::Look Cells::lookOf(std::size_t place) const {
    const MeasureEntry& measure = cube_.measures[place];
    Look look;
    look.mayBeMissing = showsMissing_ || (measure.flags & qmds::FlagMissing) != 0;
    look.reversible = (measure.flags & qmds::FlagDebit) != 0;
    if (measure.visible) look.flags |= MeasureVisible;
    if (measure.id != context_.measure && !context_.empty()) look.flags |= qmds::ValueHasFormat;
    constexpr std::uint32_t DrillThrough =
        qmds::FlagMeasure | qmds::textFlag(static_cast<unsigned>(qmds::TextKind::Query));
    if (auto category = cube_.categories.get(measure.id); category && (category->flags & DrillThrough) == DrillThrough)
        look.flags |= HasDrillThrough;
    return look;
}

QmdsValue Cells::shown(const Look& look, bool reversed, const Number& number) const {
    Number value = number;
    if (value.present() && reversed && look.reversible) {
        // The sign turns only where both a coordinate and the measure are marked debit: 120 then
        // shows as -120. Flags are taken from the original number, not from what negate() made.
        value = qmds::negate(value);
        value.flags = number.flags;
    }
    // Unless missing values may show, a missing one becomes 0 and carries ValueFromMissing, so
    // that it can still be told from a real 0.
    if (value.state == State::Missing && !look.mayBeMissing) {
        value = Number::ofInteger(0);
        value.flags = qmds::ValueFromMissing | qmds::ValueHasFormat;
    }
    QmdsValue result = qmds::pack(value);
    result.flags |= look.flags;
    if (value.state == State::NotApplicable) result.flags |= NotInCube;
    return result;
}

}  // namespace local
