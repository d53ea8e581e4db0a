/*
 * Changes the flags of objects, finds out whether a category has rows, and clears away what
 * belongs to a category that goes. The Insertion state kept with the cube links several of these:
 * hasRows asks it for waiting rows, and endInsertion writes them out and drops it. eraseCategory
 * depends on its order, as it needs the category's code, links and record to find the other things
 * to remove. dropRates serves it as well as changes of links, and relies on the number of children
 * in the record it is given.
 */
#include "dataserver/local/build/updates/objects.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/build/insertion.h"

namespace local {
namespace {

// Answers whether anything has changed.
bool change(std::uint32_t& flags, std::uint32_t set, std::uint32_t clear) {
    // Clearing comes before setting, so a bit in both masks ends up set. Flags 6 with clear 2 and
    // set 1 become 5.
    const std::uint32_t before = flags;
    flags = (flags & ~clear) | set;
    return flags != before;
}

template <class Entry>
Result<> changeEntry(CubeConnection& cube, Table<Entry>& table, std::uint32_t pending, std::uint32_t object,
                     std::uint32_t set, std::uint32_t clear) {
    Entry* entry = table.find(object);
    if (!entry) return fail(Error::NotFound, Location::Object, object);
    // An entry that already has these flags isn't marked as changed, and nothing becomes pending.
    if (!change(entry->flags, set, clear)) return {};
    entry->state.changed = true;
    cube.pending |= pending;
    return {};
}

Result<bool> hasStoredRows(CubeConnection& cube, std::uint32_t category) {
    PackedRun run;
    for (const PartitionEntry& partition : cube.partitions) {
        // The partitions are read one by one, and the first with a row settles the answer.
        TRY(cube.bitmaps.read({category, partition.number, 0, Plane::Rows}, Bitmaps::blocksOf(partition.rows), run));
        if (run.size() > 0) return true;
    }
    return false;
}

Result<> removeAllocations(CubeConnection& cube, std::uint32_t category) {
    // The count spares a removal for each measure when the cube has no allocations at all.
    if (cube.main.storedAllocations == 0) return {};
    for (const MeasureEntry& measure : cube.measures)
        TRY(ifPresent(cube.rights.removeAllocation(measure.id, category)));
    return {};
}

}  // namespace

Result<> changeFlags(CubeConnection& cube, qmds::ObjectKind kind, std::uint32_t object, std::uint32_t set,
                     std::uint32_t clear) {
    switch (kind) {
        case qmds::ObjectKind::Application:
            cube.main.content = (cube.main.content & ~clear) | set;
            return {};
        case qmds::ObjectKind::Dimension:
            return changeEntry(cube, cube.dimensions, Pending::Dimensions, object, set, clear);
        case qmds::ObjectKind::Level:
            return changeEntry(cube, cube.levels, Pending::Levels, object, set, clear);
        case qmds::ObjectKind::Measure:
        case qmds::ObjectKind::Category: {
            auto category = TRY(ifPresent(cube.categories.get(object)));
            // Both kinds share this path, so a measure's flags change in its category and its
            // entry even when the caller names it as a category. A plain category named as a
            // measure is NotFound.
            const bool isMeasure = cube.measures.find(object) != nullptr;
            if (!category || (kind == qmds::ObjectKind::Measure && !isMeasure))
                return fail(Error::NotFound, Location::Object, object);
            if (change(category->flags, set, clear)) TRY(cube.categories.update(*category));
            if (!isMeasure) return {};
            return changeEntry(cube, cube.measures, Pending::Measures, object, set, clear);
        }
        case qmds::ObjectKind::Class:
            // For a class only its existence is checked; `set` and `clear` have no effect.
            if (!cube.classes.find(object)) return fail(Error::NotFound, Location::Object, object);
            return {};
        default:
            return {};
    }
}

Result<bool> hasRows(CubeConnection& cube, std::uint32_t category) {
    // As long as a cube can change, a category's bitmaps needn't have the rows of those below it.
    Insertion* insertion = cube.findState<Insertion>();
    // Categories can have several parents, so `seen` keeps one that is reached twice from being
    // searched twice.
    std::vector<std::uint32_t> open{category};
    std::unordered_set<std::uint32_t> seen{category};
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        if (insertion) {
            // A failure and a found row both end the search here and are passed on as they are.
            auto waits = insertion->waitsFor(id);
            if (!waits || *waits) return waits;
        }
        auto stored = hasStoredRows(cube, id);
        // In a cube that can't be updated, the bitmaps of the first category settle the answer,
        // and nothing below it is visited.
        if (!stored || *stored || !cube.isUpdatable()) return stored;
        const auto record = TRY(ifPresent(cube.categories.get(id)));
        if (!record) continue;
        auto children = TRY(cube.links.children(*record, Link::Main));
        for (const std::uint32_t child : children)
            if (seen.insert(child).second) open.push_back(child);
    }
    return false;
}

Result<> endInsertion(CubeConnection& cube) {
    // Without an insertion there is nothing to do, so a second call in the same operation does no
    // harm.
    if (!cube.findState<Insertion>()) return {};
    TRY(finishRows(cube));
    // The state goes only after its rows are written; if finishRows fails, it stays.
    cube.dropState<Insertion>();
    return {};
}

Result<> removeExchangeRate(CubeConnection& cube, const CategoryRecord& period, std::uint32_t currency) {
    // Summary periods have derived rates only.
    const bool isDerived = period.children + period.alternateChildren > 0;
    return ifPresent(isDerived ? cube.exchangeRates.removeDerived(period.id, currency)
                               : cube.exchangeRates.remove(period.id, currency));
}

Result<> dropRates(CubeConnection& cube, const CategoryRecord& period) {
    const DimensionEntry* dimension = cube.dimensions.find(period.dimension);
    // Only periods have rates, so categories of other dimensions need no work.
    if (!dimension || !(dimension->flags & qmds::FlagTimeDimension)) return {};
    for (std::size_t i = 0; i < cube.currencies.table().size(); ++i)
        if (const CurrencyEntry& currency = cube.currencies.table()[i]; currency.rates > 0)
            TRY(removeExchangeRate(cube, period, currency.number));
    return {};
}

Result<> eraseCategory(CubeConnection& cube, std::uint32_t id) {
    const auto category = TRY(cube.categories.get(id));
    // The code has to be read before removeAll takes the texts, as the entry is removed by its
    // code.
    if (auto code = cube.texts.get(id, TextKind::Code)) {
        TRY(ifPresent(cube.categories.removeCode(category.dimension, *code, id)));
    }
    TRY(cube.texts.removeAll(id));
    if (category.linkFlags & LinkFlag::Secure) TRY(cube.rights.setDenied(id, {}));
    if (category.linkFlags & LinkFlag::Filtered) TRY(cube.rights.setFiltered(id, {}));
    TRY(dropRates(cube, category));
    TRY(removeAllocations(cube, id));
    TRY(cube.bitmaps.remove(id));
    // A parent with 1 child in all is about to lose its last one and stops being a summary; with 1
    // main and 1 alternate child it stays one. This has to happen before detach, while the links
    // can still be followed and the parent's record still counts the child, so that its derived
    // rates are the ones removed.
    for (const Link link : {Link::Main, Link::Alternate})
        for (const std::uint32_t parent : TRY(cube.links.parents(category, link)))
            if (const auto above = TRY(cube.categories.get(parent)); above.children + above.alternateChildren == 1)
                TRY(dropRates(cube, above));
    TRY(cube.links.detach(id));
    if (cube.main.currentPeriod == id) cube.main.currentPeriod = 0;
    --cube.main.categories;
    // The record goes last, since the steps above look things up by it.
    return cube.categories.remove(id);
}

}  // namespace local
