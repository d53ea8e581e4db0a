// Levels: their fields, how they are made, and their places on drill paths.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/model/association.h"
#include "builder/engine/session/message.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/ownedlists.h"

namespace modelaccess {

// The rows of `fields` copy between LevelSettings, which callers see, and Stored, the engine's
// form of the same settings.
template <>
struct EditedKind<LwLevel> : StoredWith<engine::levelSettings, engine::LevelOk, Touches::Categories> {
    static const Fields<LevelSettings> fields;
    static constexpr bool keepsDefaults = true;
};

namespace {

using Kind = EditedKind<LwLevel>;
using Stored = Kind::Stored;
using S = LevelSettings;
using P = LevelPeriod;
using Maker = FieldMaker<S, Kind::Record, Stored>;
using Row = Maker::Row;
using engine::Level;
using engine::Ref;

// The engine keeps the shared object by its unique id, the settings by a handle. So this row needs
// a conversion in each direction and can't be a plain field.
Row shares() {
    Row row = Maker::bare("", &S::shares);
    row.read = [](S& settings, Ref<Level>, const Stored& from) {
        settings.shares = Record::handle(engine::UniqueObject(from.share));
    };
    row.store = [](Stored& to, Ref<Level>, const S& settings) {
        to.share = engine::ObjectUniqueId(recordOrNone<engine::Object>(settings.shares));
        return MessageId::None;
    };
    return row;
}

// People write formats with the letters of their language, the engine with its own.
Row labelFormat() {
    Row row = Maker::bare("DateFormat", at(&S::period, &P::labelFormat));
    row.read = [](S& settings, Ref<Level>, const Stored& from) {
        settings.period.labelFormat = calc::ExternalDateFormat(from.dateFormat);
    };
    row.store = [](Stored& to, Ref<Level>, const S& settings) {
        const auto format = calc::InternalDateFormat(settings.period.labelFormat);
        // A format that can't be translated is refused before `to` is touched, so the stored one
        // stays as it was.
        if (!format) return MessageId::DateFormatInvalid;
        to.dateFormat = *format;
        return MessageId::None;
    };
    return row;
}

// One entry for each drill path that the level is on, in the engine's order. The walk starts from
// an empty path and ends when LevelNextDrill() gives an empty one. The storage is cast, so the
// numbers of ColumnStorage must stay those of the engine's store types.
std::vector<LevelOrder> ordersOf(Ref<Level> level) {
    std::vector<LevelOrder> orders;
    for (Ref<engine::Category> path; (path = engine::LevelNextDrill(level, path));)
        orders.push_back({.drillDown = handleOf<LwDrillDown>(path),
                          .storage = static_cast<ColumnStorage>(engine::LevelStoreType(level, path)),
                          .descending = engine::LevelSortFlag(level, path) == SortDirection::Descending});
    return orders;
}

// Writes only what differs from the present state. If a path is ascending and is wanted descending
// with the same storage, only the sort flag is set. Paths that `wanted` doesn't mention keep their
// settings, and one that the level isn't on ends the loop with ObjectNotFound. Entries are handled
// one by one, so those before a failure have been set.
Outcome setOrders(Ref<Level> level, const std::vector<LevelOrder>& wanted) {
    const std::vector<LevelOrder> before = ordersOf(level);
    for (const LevelOrder& order : wanted) {
        const auto old = std::ranges::find(before, order.drillDown, &LevelOrder::drillDown);
        if (old == before.end()) return MessageId::ObjectNotFound;
        const Ref<engine::Category> path = recordOf<engine::Category>(order.drillDown);
        if (old->storage != order.storage)
            engine::LevelSetStoreType(level, path, static_cast<std::uint8_t>(order.storage));
        // The storage is dealt with by now; this skips the direction only.
        if (old->descending == order.descending) continue;
        const SortDirection direction = order.descending ? SortDirection::Descending : SortDirection::Ascending;
        TRY(engine::LevelSetSortFlag(level, path, direction));
    }
    return MessageId::None;
}

// Each function that makes a level comes through here, so that all new levels start with the same
// substitute for blanks, loaded from the messages at the time of the call. `make` creates the
// record.
Edit<LwLevel> begin(const LwObject& place, auto make) {
    return EditState::begin<LwLevel>(make, {.blankSubstitute = language::LoadStringT(MessageId::BlankSubstituteShown)},
                                     place);
}

// An empty `only` names no path, and the engine places the level without one; otherwise it gets
// the path on which to insert. Both handles are captured by value and turned into records inside
// the lambda, when the level is really made.
Edit<LwLevel> beginBefore(const LwLevel& next, const LwDrillDown& only) {
    return begin(next, [next, only]() -> Ref<engine::Object> {
        const Ref<Level> target = recordOf<Level>(next);
        return only ? engine::LevelCreateBeforeInDrill(0, recordOf<engine::Category>(only), target)
                    : engine::LevelCreateBefore(0, target);
    });
}

}  // namespace

// Most rows copy a member to or from Stored. The associations and the orders aren't part of it:
// the row for orders works on the level itself through ordersOf() and setOrders(). Members of the
// nested period are reached with at().
const std::vector<Row> Kind::fields{
    associationField<Maker>(&S::associations),
    Maker::field("Name", &S::name, &Stored::name),
    Maker::description(&S::description),
    Maker::field("Inclusion", &S::inclusion, &Stored::retention),
    Maker::field("BlankSubstitute", &S::blankSubstitute, &Stored::blankSubstitute),
    Maker::field("", &S::format, &Stored::text),
    Maker::field("Partition", &S::partition, &Stored::partition),
    Maker::field("Unique", &S::unique, &Stored::unique),
    Maker::field("UniqueMove", &S::uniqueMove, &Stored::uniqueMove),
    Maker::field("NewCatsLocked", &S::newCategoriesLocked, &Stored::newCategoriesLocked),
    Maker::field("RefreshLabel", &S::refreshLabels, &Stored::refreshLabels),
    Maker::field("RefreshShortName", &S::refreshShortNames, &Stored::refreshShortNames),
    Maker::field("RefreshDescription", &S::refreshDescriptions, &Stored::refreshDescriptions),
    shares(),
    Maker::field("DateFunction", at(&S::period, &P::function), &Stored::dateFunction),
    Maker::field("GenerateDateCategories", at(&S::period, &P::generation), &Stored::dateGeneration),
    labelFormat(),
    Maker::field("TimeRank", at(&S::period, &P::timeRank), &Stored::timeRank),
    Maker::own("", &S::orders, ordersOf, setOrders),
};

template class Edit<LwLevel>;

// ---- Making levels

Edit<LwLevel> LwDrillDown::newLevel() const {
    // A drill path hangs directly below the root of its dimension, so the parent of its category
    // is the root that RootCreateLeafLevel() takes.
    return begin(*this, [path = *this]() -> Ref<engine::Object> {
        return engine::RootCreateLeafLevel(engine::CategoryParent(recordOf<engine::Category>(path)));
    });
}
Edit<LwLevel> LwLevel::newLevelBefore() const {
    return beginBefore(*this, {});
}
Edit<LwLevel> LwLevel::newLevelBefore(const LwDrillDown& only) const {
    return beginBefore(*this, only);
}
Edit<LwLevel> LwLevel::newLevelAfter() const {
    // The first drill path only serves as the place for the edit. Where the level goes is settled
    // by LevelCreateAfter(), which gets the level itself.
    return begin(drillDowns()[0], [level = *this]() -> Ref<engine::Object> {
        return engine::LevelCreateAfter(0, recordOf<Level>(level));
    });
}

// ---- Places

static Ref<engine::Category> pathFor(Ref<Level> level, const LwDrillDown& drillDown) {
    // Moves call this before operate(), so a path of another dimension raises before anything has
    // changed.
    const Ref<engine::Category> path = recordOf<engine::Category>(drillDown);
    if (path->dimension != level->dimension) raise(MessageId::OnlyWithinDimension);
    return path;
}

void LwLevel::moveBefore(const LwLevel& other, const LwDrillDown& drillDown) const {
    const Ref<Level> level = recordOf<Level>(*this), target = recordOf<Level>(other);
    const Ref<engine::Category> path = pathFor(level, drillDown);
    operate([&] { return engine::LevelMoveBeforeInDrill(level, target, path); }, Touches::Categories);
}
void LwLevel::moveAfter(const LwLevel& other, const LwDrillDown& drillDown) const {
    const Ref<Level> level = recordOf<Level>(*this), target = recordOf<Level>(other);
    const Ref<engine::Category> path = pathFor(level, drillDown);
    operate([&] { return engine::LevelMoveAfterInDrill(level, target, path); }, Touches::Categories);
}
void LwLevel::addTo(const LwDrillDown& drillDown) const {
    const Ref<Level> level = recordOf<Level>(*this);
    const Ref<engine::Category> path = recordOf<engine::Category>(drillDown);
    operate([&] { return engine::LevelAddToDrill(level, path); }, Touches::Categories);
}

// A refused question counts as the user's wish to stop, which is told.
LwDrillDown LwLevel::addDrillDown() const {
    const Ref<Level> level = recordOf<Level>(*this);
    // Set inside the operation and read after it, since the lambda has to return an Outcome and
    // can't give the new path back.
    Ref<engine::Category> made;
    operate(
        [&]() -> Outcome {
            made = engine::DrillCreate(0, engine::DimensionRoot(level->dimension), level);
            if (made) return MessageId::None;
            // DrillCreate() tells a failure by an empty result and leaves the reason in the
            // session.
            const Outcome error = engine::session().error;
            return error == MessageId::SilentCancel ? MessageId::Cancelled : error;
        },
        Touches::Categories);
    return handleOf<LwDrillDown>(made);
}

LevelStatus LwLevel::categoryStatus() const {
    return engine::LevelCategoryStatus(recordOf<Level>(*this));
}
void LwLevel::setCategoryStatus(LevelStatus status) const {
    const Ref<Level> level = recordOf<Level>(*this);
    operate([&] { return engine::LevelSetCategoryStatus(level, status); }, Touches::Categories);
}

// ---- What a level is

bool LwLevel::isManual() const {
    // Manual means that the engine finds no key level for it.
    return !engine::LevelKeyLevel(recordOf<Level>(*this));
}
bool LwLevel::hasSubdimension() const {
    return engine::LevelHasSubdimension(recordOf<Level>(*this));
}
bool LwLevel::isBelowSubdimension() const {
    return engine::LevelBelowSubDim(recordOf<Level>(*this));
}
bool LwLevel::isConvergence() const {
    return engine::LevelJoiningLevel(recordOf<Level>(*this));
}
unsigned LwLevel::depth() const {
    return engine::LevelDistance(recordOf<Level>(*this));
}
unsigned LwLevel::depth(const LwDrillDown& drillDown) const {
    return engine::LevelDepth(recordOf<Level>(*this), recordOf<engine::Category>(drillDown));
}
LevelScope LwLevel::scope(const LwMeasure& measure) const {
    // The engine's answer is compared as a whole number, not bit by bit: 2 gives Inside, 4 gives
    // Allocated, and anything else, such as 0 or 6, gives Outside.
    constexpr int DataEnters = 2, AllocatedTo = 4;
    const int found = engine::LevelDomainHilite(recordOf<Level>(*this), recordOf<engine::Measure>(measure));
    return found == DataEnters    ? LevelScope::Inside
           : found == AllocatedTo ? LevelScope::Allocated
                                  : LevelScope::Outside;
}
LevelScope LwLevel::scope(const LwDataSource& source) const {
    // Cast without a mapping, unlike the answer for a measure: the numbers of LevelScope must stay
    // those that LevelInSource() returns.
    return static_cast<LevelScope>(engine::LevelInSource(recordOf<Level>(*this), recordOf<engine::Query>(source)));
}
bool LwLevel::isExcluded(const LwObject& reportOwner, std::string_view report) const {
    // An unknown report raises; it isn't answered with false, which would read as "not excluded".
    const Ref<engine::Report> found = engine::ObjectFindReportByName(Record::of(reportOwner), report);
    if (!found) raise(MessageId::ObjectNotFound);
    return engine::LevelExcludedFromReport(recordOf<Level>(*this), found);
}
LwDimension LwLevel::dimension() const {
    return handleOf<LwDimension>(recordOf<Level>(*this)->dimension);
}
std::string LwLevel::qualifiedName() const {
    return engine::LevelGetQualifiedName(recordOf<Level>(*this));
}
std::string LwLevel::expressionName() const {
    return engine::LevelGetItmObjName(recordOf<Level>(*this));
}
// Joins the names from the top of the path down to this level. On a path with Years, Quarters and
// Months, the level Quarters gives "Years.Quarters". The loop stops only at this level, so for one
// that isn't on the path all names are joined.
std::string LwLevel::fullName(const LwDrillDown& drillDown) const {
    std::string names;
    for (const LwLevel& level : drillDown.levels()) {
        names += (names.empty() ? "" : ".") + level.name();
        if (level == *this) break;
    }
    return names;
}
std::string LwLevel::columnName(AssociationRole role) const {
    // The search starts before the first association, so the first one with this role names the
    // column, however many there are.
    const Ref<engine::Association> first =
        engine::LevelNextAssociation(recordOf<Level>(*this), {}, AssociationType::None, role);
    return engine::AssociationGetEffectiveLabel(first);
}

}  // namespace modelaccess
