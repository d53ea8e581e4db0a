/*
 * Inserts, changes and deletes the measures of a cube. A measure exists twice under one id, as an
 * entry of cube.measures and as a category of the measure dimension, so insertion and deletion
 * have to handle both. Each operation does its checks first, then calls endInsertion so that
 * waiting rows are stored under the old definitions, and only then changes the tables and sets the
 * pending bits. entryOf turns a caller's record into an entry for both insertion and update, and
 * checkRollupChange guards the rows that are already summed up.
 */
#include "dataserver/local/build/updates/measures.h"

#include <algorithm>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"
#include "dataserver/util/summary.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using qmds::RollupKind;

// The bits that a caller's record may decide. entryOf masks off all others, and an update leaves
// them in the entry as they were.
constexpr std::uint32_t MeasureFlags = qmds::FlagMeasure | qmds::FlagRollupBefore | qmds::FlagCalculated |
                                       qmds::FlagMissing | qmds::FlagDebit | qmds::FlagHidden | qmds::FlagUnique;
constexpr std::uint32_t OtherTimeRollup = 0x8000;  // along time the measure has a rollup of its own
constexpr std::uint32_t HasProgram = qmds::textFlag(static_cast<unsigned>(TextKind::ByteCode));

// The record as the cube keeps it.
Result<MeasureEntry> entryOf(const QmdsMeasure& record) {
    // This check comes first because the number is cast to RollupKind further down.
    if (!qmds::isRollupKind(record.rollup)) return fail(Error::InvalidRollup, Location::Measure, record.id);
    if (!qmds::timeRollup(record.timeStateRollup, record.rollup))
        return fail(Error::InvalidTimeRollup, Location::Measure, record.id);
    MeasureEntry entry;
    entry.id = record.id;
    entry.flags = record.flags & MeasureFlags;
    // The flag counts only if the two rollups differ; with equal ones it is dropped even if the
    // caller has set it.
    if (record.rollup != record.timeStateRollup) entry.flags |= record.flags & OtherTimeRollup;
    const auto rollup = static_cast<RollupKind>(record.rollup);
    entry.decimals = rollup == RollupKind::Any || rollup == RollupKind::All ? 0 : record.decimals;
    entry.scale = record.scale;
    entry.rollup = record.rollup;
    entry.timeRollup = record.timeStateRollup;
    entry.weightOrLevel = record.weight;
    return entry;
}

// Those of averages and deviations are hidden and come beside the measure's own.
std::size_t columnsFor(const MeasureRecord& measure) {
    // A measure with one column counts as 1, one with two columns as 3: the two and its own.
    const std::size_t columns = columnsOf(measure, nullptr).size();
    return columns > 1 ? 1 + columns : 1;
}

// Detail rows hold the same for all of these.
bool isPlainRollup(std::uint16_t rollup) {
    switch (static_cast<RollupKind>(rollup)) {
        case RollupKind::None:
        case RollupKind::Sum:
        case RollupKind::Minimum:
        case RollupKind::Maximum:
            return true;
        default:
            return false;
    }
}

Result<> removeAllocations(CubeConnection& cube, std::uint32_t measure) {
    const auto category = TRY(cube.categories.get(measure));
    // The flag spares a walk through all categories of all dimensions for a measure without
    // allocations.
    if (!(category.linkFlags & LinkFlag::Allocated)) return {};
    for (const DimensionEntry& dimension : cube.dimensions) {
        auto categories = TRY(categoriesOf(cube, dimension));
        // A category without an allocation for this measure is no failure, so the walk goes on.
        for (const CategoryRecord& one : categories) TRY(ifPresent(cube.rights.removeAllocation(measure, one.id)));
    }
    return {};
}

}  // namespace

Result<> checkRollupChange(CubeConnection& cube, const MeasureEntry& measure, std::uint16_t rollup,
                           std::uint32_t weight) {
    // Without rows any change passes, and so does one that leaves rollup and weight as they are.
    // Otherwise both rollups have to be plain and the cube must have fewer than two partitions:
    // Sum to Maximum passes with one partition and is refused with two.
    if (!holdsRows(cube)) return {};
    if (measure.rollup == rollup && measure.weightOrLevel == weight) return {};
    // Further partitions hold rows that were summed up the old way.
    if (cube.partitions.size() < 2 && isPlainRollup(measure.rollup) && isPlainRollup(rollup)) return {};
    return fail(Error::CategoryCountRefused, Location::Measure, measure.id);
}

Result<> deleteMeasure(CubeConnection& cube, std::uint32_t id) {
    const MeasureEntry* measure = cube.measures.find(id);
    if (!measure) return fail(Error::NotFound, Location::Measure, id);
    // Waiting rows are written while the measure still exists.
    TRY(endInsertion(cube));
    // These columns have ids of their own, which eraseCategory doesn't know; it removes only the
    // bitmaps under the measure's id. A 0 stands for no column.
    for (const std::uint32_t column : measure->hidden)
        if (column != 0) TRY(cube.bitmaps.remove(column));
    TRY(removeAllocations(cube, id));
    TRY(eraseCategory(cube, id));
    // The entry goes last, since `measure` points to it and its hidden columns are read above.
    cube.measures.remove(id);
    cube.pending |= Pending::Measures;
    return {};
}

}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvInsertMeasure(void* driver, QmdsConnection connection, const QmdsMeasure* record) {
    return update(driver, connection, Location::Measure, [&](CubeConnection& cube) -> Result<> {
        auto entry = TRY(entryOf(*record));
        if (entry.rollup == static_cast<std::uint16_t>(RollupKind::CategoryCount) && holdsRows(cube) &&
            (cube.main.content & Content::CategoryCountIds))
            return fail(Error::CategoryCountRefused, Location::Measure, record->id);
        // The new measure and all present ones are counted by columns, hidden ones included, so
        // the limit can be reached with far fewer than 65535 measures.
        std::size_t columns = columnsFor(entry);
        for (const MeasureEntry& measure : cube.measures) columns += columnsFor(measure);
        if (columns > MostObjects) return fail(Error::TooManyMeasures, Location::Measure);
        if (cube.main.measureDimension == 0) return fail(Error::NoMeasureDimension, Location::Measure);
        TRY(endInsertion(cube));
        CategoryRecord category;
        category.id = record->id;
        category.dimension = cube.main.measureDimension;
        category.flags = qmds::FlagMeasure;
        TRY(cube.categories.insert(category));
        // eraseCategory takes this one off again.
        ++cube.main.categories;
        cube.measures.append(entry);
        cube.pending |= Pending::Measures | Pending::CalculatedMeasures;
        return {};
    });
}

QmdsStatus qmdsmvUpdateMeasure(void* driver, QmdsConnection connection, const QmdsMeasure* record) {
    return update(driver, connection, Location::Measure, [&](CubeConnection& cube) -> Result<> {
        MeasureEntry* entry = cube.measures.find(record->id);
        if (!entry) return fail(Error::NotFound, Location::Measure, record->id);
        auto changed = TRY(entryOf(*record));
        // The entry still holds the old rollup and weight here, which the check needs for its
        // comparison.
        TRY(checkRollupChange(cube, *entry, changed.rollup, changed.weightOrLevel));
        const bool filled = holdsRows(cube);
        // Its rows would hold values that it can't have any more, or lack those that it needs.
        if (filled && (changed.flags & qmds::FlagCalculated) &&
            ((entry->flags ^ changed.flags) & qmds::FlagRollupBefore))
            return fail(Error::CalculationRefused, Location::Measure, record->id);
        TRY(endInsertion(cube));
        // A program decides itself whether the measure is calculated.
        const std::uint32_t given =
            (MeasureFlags | OtherTimeRollup) & ~(entry->flags & HasProgram ? qmds::FlagCalculated : 0u);
        // Bits outside `given` stay, those inside come from the record. If the entry has a
        // program, FlagCalculated is outside, so the record can neither set nor clear it.
        entry->flags = (entry->flags & ~given) | (changed.flags & given);
        // Once there are rows, the old decimals stay and the caller gets no error for asking for
        // others.
        if (!filled) entry->decimals = changed.decimals;
        entry->scale = changed.scale;
        // The hidden columns belong to the old rollup. With rows in the cube, only a change
        // between plain rollups gets this far.
        if (entry->rollup != changed.rollup)
            for (std::uint32_t& column : entry->hidden) column = 0;
        entry->rollup = changed.rollup;
        entry->timeRollup = changed.timeRollup;
        entry->weightOrLevel = changed.weightOrLevel;
        entry->state.changed = true;
        cube.pending |= Pending::Measures | Pending::CalculatedMeasures;
        return {};
    });
}

QmdsStatus qmdsmvDeleteMeasure(void* driver, QmdsConnection connection, QmdsId id) {
    return update(driver, connection, Location::Measure, [&](CubeConnection& cube) { return deleteMeasure(cube, id); });
}

}  // extern "C"
