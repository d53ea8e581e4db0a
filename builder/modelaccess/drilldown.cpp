// Drill paths: their fields, with the calendar of a time dimension, and how they are made.
#include "builder/engine/dimension/drillpath.h"

#include "builder/modelaccess/categories.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/editing.h"

namespace modelaccess {

// In the engine a drill path is a category with a calendar of its own.
struct StoredDrillDown {
    engine::CategorySettings category{};
    engine::DrillDateSettings calendar{};
};

static StoredDrillDown readStored(engine::Ref<engine::Category> path) {
    return {.category = engine::categorySettings(path), .calendar = engine::drillDateSettings(path)};
}
static Outcome writeStored(engine::Ref<engine::Category> path, const StoredDrillDown& settings) {
    // Only time dimensions store the calendar part. It goes first, and an error there returns
    // before the category is written.
    if (engine::DimensionTime(path->dimension)) TRY(engine::DrillDateOk(path, settings.calendar));
    return engine::CategoryOk(path, settings.category);
}

template <>
struct EditedKind<LwDrillDown> : StoredWith<readStored, writeStored, Touches::Categories> {
    static const Fields<DrillDownSettings> fields;
    // For a new path, only settings that differ from a blank DrillDownSettings are written, so the
    // others keep what DrillCreate() gave them.
    static constexpr bool keepsDefaults = true;
};

namespace {

using engine::Category;
using engine::Ref;
using Kind = EditedKind<LwDrillDown>;
using Stored = Kind::Stored;
using S = DrillDownSettings;
using C = DrillCalendar;
using Maker = FieldMaker<S, Category, Stored>;
using Row = Maker::Row;

constexpr auto category(auto engine::CategorySettings::*place) {
    // Joins two steps into one place, so that a row can point at a member within the category half
    // of StoredDrillDown; calendar() does the same for the other half.
    return at(&Stored::category, place);
}
constexpr auto calendar(auto engine::DrillDateSettings::*place) {
    return at(&Stored::calendar, place);
}

Row name() {
    Row row = Maker::bare("Name", &S::name);
    // Reading and storing aren't symmetrical: a path without a label shows its code as the name,
    // while a changed name is always stored as the label and leaves the code alone.
    row.read = [](S& settings, Ref<Category> path, const Stored&) {
        settings.name = engine::CategoryGetLabelOrCode(path);
    };
    row.store = [](Stored& to, Ref<Category>, const S& settings) {
        to.category.label = labelToStore(settings.name);
        return MessageId::None;
    };
    return row;
}

Outcome setPrimary(Ref<Category> path, bool primary) {
    // True makes this path the primary one. False is accepted without effect on a path that isn't
    // primary, and refused on the one that is.
    if (primary) return engine::DrillSetPrimary(path);
    // One path always is: another one has to take its place.
    return engine::DrillPrimary(path) ? MessageId::OperationNotAllowed : MessageId::None;
}

Outcome setJoinLevel(Ref<Category> path, const LwLevel& wanted) {
    const Ref<engine::Level> level = recordOrNone<engine::Level>(wanted);
    engine::DrillSetJoiningLevel(path, level);
    // The outcome is found by reading the level back: if the engine didn't take it over, the two
    // differ and the change is refused. An empty handle becomes a null level and is compared in
    // the same way.
    return engine::DrillJoiningLevel(path) == level ? MessageId::None : MessageId::OperationNotAllowed;
}

}  // namespace

// Rows with category() or calendar() fill one StoredDrillDown, which writeStored() puts back as a
// whole. The last two rows call the engine directly, because the joining level and the primary
// mark aren't part of that struct.
const std::vector<Row> Kind::fields{
    name(),
    Maker::description(&S::description),
    Maker::field("DrillCode", &S::code, category(&engine::CategorySettings::code)),
    Maker::field("ShortName", &S::shortName, category(&engine::CategorySettings::shortName)),
    Maker::field("DrillInclusion", &S::inclusion, category(&engine::CategorySettings::inclusion)),
    Maker::field("HideValue", &S::hideValue, category(&engine::CategorySettings::hideValue)),
    Maker::field("YearStartDay", at(&S::calendar, &C::yearStart), calendar(&engine::DrillDateSettings::yearStart)),
    Maker::field("WeekStart", at(&S::calendar, &C::weekStart), calendar(&engine::DrillDateSettings::weekStart)),
    Maker::field("WeekSpan", at(&S::calendar, &C::partialWeek), calendar(&engine::DrillDateSettings::partialWeek)),
    Maker::field("WeekAdd", at(&S::calendar, &C::extraWeek), calendar(&engine::DrillDateSettings::extraWeek)),
    Maker::field("Lunar", at(&S::calendar, &C::lunar), calendar(&engine::DrillDateSettings::lunar)),
    Maker::own(
        "ConvergenceLevel", &S::joinLevel,
        [](Ref<Category> path) { return handleOf<LwLevel>(engine::DrillJoiningLevel(path)); }, setJoinLevel),
    Maker::own("IsPrimary", &S::primary, engine::DrillPrimary, setPrimary),
};

template class Edit<LwDrillDown>;

// The calendar set here is more than a display default. The first update() compares with blank
// settings, not with these, so 19990101 and 5 count as chosen and are written even if the user
// never touches them.
Edit<LwDrillDown> LwDimension::newDrillDown(const LwDrillDown& before) const {
    DrillDownSettings settings;
    // The first day of 1999 was a Friday, and so begin its weeks.
    if (engine::DimensionTime(recordOf<engine::Dimension>(*this)))
        settings.calendar = {.yearStart = 19990101, .weekStart = 5};
    // The function runs at each verify() or update() until the path is in the model, which may be
    // long after this call. It therefore keeps handles and looks up their records only when it
    // runs.
    return EditState::begin<LwDrillDown>(
        [owner = *this, before](const DrillDownSettings& chosen) -> Ref<engine::Object> {
            const Ref<Category> root = engine::DimensionRoot(recordOf<engine::Dimension>(owner));
            // The joining level is taken from the settings as they stand at that moment, so it can
            // be chosen after the edit copy was begun. Without `before` a null category is passed.
            return engine::DrillCreate(0, root, recordOrNone<engine::Level>(chosen.joinLevel),
                                       recordOrNone<Category>(before));
        },
        settings);
}

LwDimension LwDrillDown::dimension() const {
    return handleOf<LwDimension>(recordOf<Category>(*this)->dimension);
}

}  // namespace modelaccess
