// Dimensions: their fields, and how they are made.
#include "builder/modelaccess/dimension.h"

#include "builder/engine/dimension/drillpath.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/ownedlists.h"

namespace modelaccess {

// Rows that name a Stored member share one struct, which dimensionSettings reads and DimensionOk
// writes back in a single call. Rows made by `own` reach the engine through their own pair of
// functions.
template <>
struct EditedKind<LwDimension> : StoredWith<engine::dimensionSettings, engine::DimensionOk, Touches::Categories> {
    static const Fields<DimensionSettings> fields;
};

namespace {

using Kind = EditedKind<LwDimension>;
using Stored = Kind::Stored;
using S = DimensionSettings;
using C = DimensionCalendar;
using Maker = FieldMaker<S, Kind::Record, Stored>;

// Its drill paths and levels become others, too.
Maker::Row time() {
    // The empty name keeps this row out of names(), and fieldNamed() never matches it, so the
    // setting can't be reached by name.
    Maker::Row row = Maker::field("", &S::time, &Stored::time);
    // This runs after DimensionOk has stored the new value, and only when the time setting is
    // among those being written.
    row.writeAfter = [](engine::Ref<engine::Dimension> dimension, const S&) {
        // An empty Ref asks for the first level, and a null result ends the loop.
        for (engine::Ref<engine::Level> level; (level = engine::DimensionNextLevel(dimension, level));)
            engine::ChangeNotice::note(level, engine::ObjectFate::Changed);
        // Going through every root, not just the main one, also reaches the paths of
        // subdimensions.
        for (engine::Ref<engine::Category> root; (root = engine::DimensionNextRoot(dimension, root));)
            for (engine::Ref<engine::Category> path; (path = engine::RootNextMapDrill(root, path));)
                engine::ChangeNotice::note(path, engine::ObjectFate::Changed);
        return MessageId::None;
    };
    return row;
}

}  // namespace

// The order counts: writeSettings() goes through the rows from top to bottom and stops at the
// first error, and names() lists them in the same order.
const std::vector<Maker::Row> Kind::fields{
    associationField<Maker>(&S::associations),
    Maker::field("Name", &S::name, &Stored::name),
    Maker::description(&S::description),
    Maker::field("NewCatsLocked", &S::newCategoriesLocked, &Stored::newCategoriesLocked),
    Maker::field("ExcludeAutoPartition", &S::excludeAutoPartition, &Stored::excludeAutoPartition),
    Maker::field("DefaultCategory", &S::defaultCategory, &Stored::defaultCategory),
    time(),
    Maker::field("EarliestDate", at(&S::calendar, &C::earliestDate), &Stored::earliestDate),
    Maker::field("LatestDate", at(&S::calendar, &C::latestDate), &Stored::latestDate),
    Maker::field("ManualCurrentPeriod", at(&S::calendar, &C::manualPeriod), &Stored::manualPeriods),
    Maker::own("WorkingDays", at(&S::calendar, &C::workDays), engine::DimWeekDays, engine::DimSetWeekDays),
};

// The members of Edit are defined in editing.h, which stays inside the library, so callers can
// link against them only because of this instantiation.
template class Edit<LwDimension>;

Edit<LwDimension> LwModel::newDimension() const {
    Record::of(*this);
    const auto make = []() -> engine::Ref<engine::Object> {
        const engine::Ref<engine::Dimension> dimension = engine::DimensionCreate();
        // A dimension that can't be linked into the list is given up as an empty Ref.
        // Edit::write() then takes the message from the session's error, as it does when creation
        // itself fails.
        if (!dimension || engine::DimensionListLink(dimension) == MessageId::None) return dimension;
        return {};
    };
    // The model is passed as the neighbour, so place() answers with it until the first update().
    return EditState::begin<LwDimension>(make, {}, *this);
}

// ---- What a dimension has

LwDrillDown LwDimension::primaryDrillDown() const {
    return handleOf<LwDrillDown>(engine::RootPrimaryDrill(engine::DimensionRoot(recordOf<engine::Dimension>(*this))));
}
LwCategory LwDimension::root() const {
    return handleOf<LwCategory>(engine::DimensionRoot(recordOf<engine::Dimension>(*this)));
}
LwCategory LwDimension::findCategory(std::string_view code) const {
    return handleOf<LwCategory>(engine::DimensionFindCategoryByCatCode(recordOf<engine::Dimension>(*this), code));
}
std::size_t LwDimension::categoryCount() const {
    return engine::DimensionCategoryCount(recordOf<engine::Dimension>(*this));
}
std::size_t LwDimension::specialCount() const {
    // The full count has to include the categories in levels, or the unsigned difference would
    // wrap. With 12 in full and 9 in levels, 3 are special.
    return engine::DimensionCategoryFullCount(recordOf<engine::Dimension>(*this)) - categoryCount();
}
bool LwDimension::hasSubdimension() const {
    const auto dimension = recordOf<engine::Dimension>(*this);
    // The search starts behind the main root, so whatever it finds is the root of a subdimension.
    return bool(engine::DimensionNextRoot(dimension, engine::DimensionRoot(dimension)));
}
bool LwDimension::isExcluded(const LwObject& reportOwner, std::string_view report) const {
    const engine::Ref<engine::Report> found = engine::ObjectFindReportByName(Record::of(reportOwner), report);
    // An unknown report name throws, so that it can't be mistaken for a report that isn't
    // excluded.
    if (!found) raise(MessageId::ObjectNotFound);
    return engine::DimensionExcludedFromReport(recordOf<engine::Dimension>(*this), found);
}

}  // namespace modelaccess
