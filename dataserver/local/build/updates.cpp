// The exported operations that change a cube's structure.
#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/insertion.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/operation.h"
#include "dataserver/util/summary.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// Flags outside these masks are dropped from the caller's record without an error.
constexpr std::uint32_t DimensionFlags = qmds::FlagTimeDimension | qmds::FlagMeasure;
constexpr std::uint32_t CategoryFlags = 0x5c7d;
constexpr std::uint32_t MeasureFlags = 0x1f82;
// Tested before an entry is appended, so dimensions and levels each stop at 65535 entries and the
// next insertion is refused.
constexpr std::size_t MostObjects = 65535;

// Where an object keeps its flags, which tell of its texts.
Result<> setTextFlag(CubeConnection& cube, qmds::ObjectKind kind, std::uint32_t object, std::uint16_t textKind) {
    const std::uint32_t flag = qmds::textFlag(textKind);
    // The three tables hold different types of entries, hence a generic lambda; each caller names
    // the pending bit that belongs to its table.
    const auto set = [&](auto& table, std::uint32_t pending) -> Result<> {
        auto* entry = table.find(object);
        if (!entry) return fail(Error::NotFound, Location::Object, object);
        entry->flags |= flag;
        entry->state.changed = true;
        cube.pending |= pending;
        return {};
    };
    switch (kind) {
        case qmds::ObjectKind::Dimension:
            return set(cube.dimensions, Pending::Dimensions);
        case qmds::ObjectKind::Level:
            return set(cube.levels, Pending::Levels);
        case qmds::ObjectKind::Measure:
            // A measure has an entry and also a category under the same id, and both carry the
            // flag, so this case goes on into the next.
            LOCAL_TRY(set(cube.measures, Pending::Measures));
            [[fallthrough]];
        case qmds::ObjectKind::Category: {
            auto category = cube.categories.get(object);
            if (!category) return failed(category);
            category->flags |= flag;
            return cube.categories.update(*category);
        }
        // Other kinds have no flags to set here, and their text is stored all the same.
        default:
            return {};
    }
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvInsertDimension(void* driver, QmdsConnection connection, const QmdsDimension* record) {
    return update(driver, connection, Location::Dimension, [&](CubeConnection& cube) -> Result<> {
        // Rows already stored know nothing of a new dimension, so only a dynamic cube accepts one
        // once it holds rows.
        if (!cube.isDynamic() && holdsRows(cube)) return fail(Error::CubeHoldsData, Location::Dimension);
        if (cube.dimensions.size() >= MostObjects) return fail(Error::TooManyDimensions, Location::Dimension);
        if (record->flags & qmds::FlagMeasure) {
            if (cube.main.measureDimension != 0) return fail(Error::SecondMeasureDimension, Location::Dimension);
            // Measures inserted later take their dimension from here, so one with this flag must
            // come before the first measure.
            cube.main.measureDimension = record->id;
        }
        DimensionEntry entry;
        entry.id = record->id;
        entry.flags = record->flags & DimensionFlags;
        // Only the id is kept and no category is looked up, so the root may be inserted after its
        // dimension. It must exist when the tree is walked, because collect fails on an id that it
        // cannot read. A root of 0 means none, and the walk then ends at once.
        entry.root = entry.effectiveRoot = record->rootCategory;
        cube.dimensions.append(entry);
        treeChanged(cube, record->id);
        return {};
    });
}

QmdsStatus qmdsmvInsertLevel(void* driver, QmdsConnection connection, const QmdsLevel* record) {
    return update(driver, connection, Location::Level, [&](CubeConnection& cube) -> Result<> {
        if (cube.levels.size() >= MostObjects) return fail(Error::TooManyLevels, Location::Level);
        LevelEntry entry;
        entry.id = record->id;
        entry.dimension = record->dimension;
        entry.flags = record->flags & qmds::FlagUnique;
        cube.levels.append(entry);
        // A level adds no category and no link, so treeChanged is not needed.
        cube.pending |= Pending::Levels;
        return {};
    });
}

QmdsStatus qmdsmvInsertCategory(void* driver, QmdsConnection connection, const QmdsCategory* record) {
    return update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        const LevelEntry* level = cube.levels.find(record->level);
        // Compared only when both sides name a dimension. A category of dimension 11 is refused
        // for a level of dimension 10, while an unknown level, or a 0 on either side, passes.
        if (level && level->dimension != 0 && record->dimension != 0 && level->dimension != record->dimension)
            return fail(Error::LevelOfOtherDimension, Location::Category);
        // The record starts without links. Until qmdsmvInsertDrill ties it to a parent, a walk
        // reaches it only if it is the root itself.
        CategoryRecord category;
        category.id = record->id;
        category.level = record->level;
        category.dimension = record->dimension;
        category.flags = record->flags & CategoryFlags;
        category.related = record->related;
        LOCAL_TRY(cube.categories.insert(category));
        treeChanged(cube, record->dimension);
        return {};
    });
}

QmdsStatus qmdsmvInsertMeasure(void* driver, QmdsConnection connection, const QmdsMeasure* record) {
    return update(driver, connection, Location::Measure, [&](CubeConnection& cube) -> Result<> {
        // The checks come before the first insertion, so a refused measure leaves neither a
        // category nor an entry behind.
        if (!qmds::isRollupKind(record->rollup)) return fail(Error::InvalidRollup, Location::Measure);
        if (!qmds::timeRollup(record->timeStateRollup, record->rollup))
            return fail(Error::InvalidTimeRollup, Location::Measure);
        if (cube.main.measureDimension == 0) return fail(Error::NoMeasureDimension, Location::Measure);
        // Category and entry must share the id: setTextFlag and the calculations look up both with
        // the measure's id.
        CategoryRecord category;
        category.id = record->id;
        category.dimension = cube.main.measureDimension;
        // This flag makes isPlain false, which keeps periods out of the record.
        category.flags = qmds::FlagMeasure;
        LOCAL_TRY(cube.categories.insert(category));
        MeasureEntry entry;
        entry.id = record->id;
        entry.flags = record->flags & MeasureFlags;
        entry.decimals = record->decimals;
        entry.scale = record->scale;
        entry.rollup = record->rollup;
        entry.timeRollup = record->timeStateRollup;
        entry.weight = record->weight;
        cube.measures.append(entry);
        cube.pending |= Pending::Measures | Pending::CalculatedMeasures;
        return {};
    });
}

QmdsStatus qmdsmvInsertDrill(void* driver, QmdsConnection connection, QmdsId parent, QmdsId child,
                             std::uint8_t linkKind) {
    return update(driver, connection, Location::Drill, [&](CubeConnection& cube) -> Result<> {
        const Link link = qmds::linkOfInsertion(linkKind);
        const auto category = cube.categories.get(parent);
        if (!category) return tl::unexpected(category.error());
        // Has to run while the parent still has its old children, so it comes before the link is
        // added. Alternate links do not count as children in this sense.
        if (link == Link::Main) LOCAL_TRY(beforeChildrenChange(cube, parent));
        LOCAL_TRY(cube.links.add(parent, child, link));
        // The parent's dimension is the one marked as changed; the child's record is not read
        // here.
        treeChanged(cube, category->dimension);
        return {};
    });
}

QmdsStatus qmdsmvInsertText(void* driver, QmdsConnection connection, std::uint16_t objectKind, QmdsId object,
                            std::uint16_t textKind, const char* text) {
    return update(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        const auto kind = static_cast<qmds::ObjectKind>(objectKind);
        // Comes first because it fails for a dimension, level, measure or category that does not
        // exist, before any text is stored.
        LOCAL_TRY(setTextFlag(cube, kind, object, textKind));
        // Text kind 0 of a category is its code. It is also entered under the category's
        // dimension, in addition to the ordinary text stored below. Measures are left out,
        // although they have a category, because they come with a kind of their own.
        if (kind == qmds::ObjectKind::Category && textKind == 0) {
            const auto category = cube.categories.get(object);
            if (!category) return tl::unexpected(category.error());
            LOCAL_TRY(cube.categories.insertCode(category->dimension, text, object));
        }
        return cube.texts.insert(object, static_cast<TextKind>(textKind), text);
    });
}

}  // extern "C"
