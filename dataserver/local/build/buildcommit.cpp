/*
 * Works off what changes to a cube have left undone, then commits or rolls back its storage. Bits
 * in cube.pending say which of the optional steps are due, while two states kept with the cube
 * carry the details: Insertion for inserted rows, ChangedParents for parents whose unions must be
 * made again. beforeChildrenChange and passRowsOn keep ChangedParents up to date while the tree is
 * edited; finishRows feeds both states into one AncestorUnion run and then drops ChangedParents.
 * prepareCells does the tree and row part alone, without a commit.
 */
#include "dataserver/local/build/buildcommit.h"

#include <set>

#include "dataserver/local/build/ancestorunion.h"
#include "dataserver/local/build/dynamiccube.h"
#include "dataserver/local/build/insertion.h"
#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/allocations.h"
#include "dataserver/local/build/updates/calculations.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/build/uppercells.h"
#include "dataserver/local/context.h"
#include "dataserver/local/records/calculationcheck.h"
#include "dataserver/local/session/cubes.h"

namespace local {
namespace {

// Parents whose bitmaps hold only the rows filed at themselves, since their children have changed.
struct ChangedParents {
    std::set<std::uint32_t> ids;
};

// With rows 100 and rowsDone 80 this is true; an empty partition, 0 and 0, has nothing new.
bool hasNewRows(const PartitionEntry& partition) {
    return partition.rowsDone < partition.rows;
}

// When one derivation fails, commitBuild leaves the pending bit set, so the next commit starts
// again with the first currency.
Result<> deriveExchangeRates(CubeConnection& cube) {
    cube.main.version = LastVersion;
    for (std::size_t i = 0; i < cube.currencies.table().size(); ++i) {
        CurrencyEntry& currency = cube.currencies.table()[i];
        currency.ratesDerived = false;
        if (currency.isPrimary()) TRY(cube.exchangeRates.derive(currency.number));
    }
    return {};
}

Result<> noteSeveralFiles(CubeConnection& cube) {
    if (!cube.partitionFiles.empty()) cube.main.version = LastVersion;
    return {};
}

Result<> checkCalculations(CubeConnection& cube) {
    constexpr std::uint32_t HasProgram = qmds::textFlag(static_cast<unsigned>(qmds::TextKind::ByteCode));
    for (const MeasureEntry& measure : cube.measures) {
        if (!(measure.flags & qmds::FlagCalculated)) continue;
        if (!(measure.flags & HasProgram)) return fail(Error::MeasureWithoutProgram, Location::Object, measure.id);
        TRY(checkCalculation(cube, measure.id));
    }
    return {};
}

// Without an Insertion there is nothing to do, which counts as success. One commit gets here
// twice, as a step and from finishRows, so finish() must bear being repeated.
Result<> finishInsertion(CubeConnection& cube) {
    Insertion* insertion = cube.findState<Insertion>();
    return insertion ? insertion->finish() : Result<>();
}

Result<> placeCategories(CubeConnection& cube) {
    return TreePass(cube).run();
}
Result<> checkExchangeRates(CubeConnection& cube) {
    return cube.exchangeRates.check();
}
Result<> writeRecords(CubeConnection& cube) {
    return cube.writeRecords();
}
Result<> makePermanent(CubeConnection& cube) {
    return cube.isDynamic() ? commitDynamicCube(cube) : commitStorage(cube);
}

// Either bit calls for the same pass over the tree, and both are cleared after it.
constexpr std::uint32_t ChangedTree = Pending::DrillStructure | Pending::Periods;

struct Step {
    std::uint32_t pending;  // done when one of these bits is set, and clears them; 0: always
    Result<> (*run)(CubeConnection&);
};

// The order matters: checkCalculations refuses measures without byte code, so compileCalculations
// goes before it, and makePermanent is last because a change made after it would miss the commit.
constexpr Step Steps[] = {
    {0, compileCalculations},
    {Pending::PrepareConversion, deriveExchangeRates},
    {0, noteSeveralFiles},
    {Pending::CalculatedMeasures, checkCalculations},
    {0, layOutColumns},
    {0, finishInsertion},
    {ChangedTree, placeCategories},
    {0, spreadAllocations},
    {0, finishRows},
    {0, checkExchangeRates},
    {0, writeRecords},
    {Pending::RowsChanged, keepUpperTotals},
    {0, makePermanent},
};

// The rows that user classes leave out are those of their filters' categories.
Result<> addClassFilters(CubeConnection& cube, AncestorUnion& rows) {
    const auto isFiltered = [](const ClassEntry& entry) { return (entry.rights & qmds::RightFilter) != 0; };
    if (std::ranges::none_of(cube.classes, isFiltered)) return {};
    std::vector<std::vector<std::uint32_t>> filters(cube.classes.size());
    for (const DimensionEntry& dimension : cube.dimensions) {
        auto categories = TRY(categoriesOf(cube, dimension));
        for (const CategoryRecord& category : categories) {
            if (!(category.linkFlags & LinkFlag::Filtered)) continue;
            auto classes = TRY(cube.rights.filtered(category.id));
            for (std::size_t i = 0; i < filters.size(); ++i)
                if (classes.contains(cube.classes[i].number)) filters[i].push_back(category.id);
        }
    }
    for (std::size_t i = 0; i < filters.size(); ++i) {
        // A filter class without any filtered categories still goes on from here, with an empty
        // list, so that its old bitmap is removed.
        if (!isFiltered(cube.classes[i])) continue;
        const std::uint32_t owner = Rights::filterOwner(cube.classes[i].number);
        TRY(cube.bitmaps.remove(owner));
        rows.addUnion(owner, std::move(filters[i]));
    }
    return {};
}

}  // namespace

Result<> prepareCells(CubeConnection& cube) {
    TRY(finishInsertion(cube));
    if (cube.pending & ChangedTree) TRY(placeCategories(cube));
    // Reached only when the pass succeeded, as TRY returns before; a later commit then skips that
    // step unless the tree changes again.
    cube.pending &= ~ChangedTree;
    return finishRows(cube);
}

Result<> finishRows(CubeConnection& cube) {
    TRY(finishInsertion(cube));
    AncestorUnion rows(cube);
    const Insertion* insertion = cube.findState<Insertion>();
    // Read after finishInsertion, so that rows it brings to storage count as well.
    const bool grown = std::ranges::any_of(cube.partitions, hasNewRows);
    if (insertion && grown)
        for (const std::uint32_t category : insertion->categories()) TRY(rows.markRows(category));
    if (ChangedParents* changed = cube.findState<ChangedParents>())
        for (const std::uint32_t category : changed->ids) TRY(rows.markChildren(category));
    // A filter's rows follow from those of its categories, so they are worked out again when rows,
    // tree or classes have changed; otherwise the categories needn't be read.
    if (grown || !rows.empty() || (cube.pending & Pending::Classes)) TRY(addClassFilters(cube, rows));
    TRY(rows.run());
    // Dropped only after the run succeeded: following a failure, the same parents are marked again
    // next time.
    cube.dropState<ChangedParents>();
    return {};
}

Result<> beforeChildrenChange(CubeConnection& cube, std::uint32_t parent, std::uint32_t child) {
    const auto hasUnions = [](const PartitionEntry& partition) { return partition.rowsDone > 0; };
    // As long as no row has gone into the bitmaps, there is nothing to separate.
    if (std::ranges::none_of(cube.partitions, hasUnions)) return {};
    if (cube.state<ChangedParents>().ids.contains(parent)) return {};
    auto filled = TRY(hasRows(cube, child));
    if (!filled) return {};
    // All bitmaps must tell of the same rows.
    const Insertion* insertion = cube.findState<Insertion>();
    if ((insertion && insertion->waiting() > 0) || std::ranges::any_of(cube.partitions, hasNewRows))
        TRY(finishRows(cube));
    // The state is fetched anew, since finishRows may just have dropped the one looked at above.
    return separateOwnRows(cube, parent, cube.state<ChangedParents>().ids);
}

Result<> passRowsOn(CubeConnection& cube, std::uint32_t category, std::uint32_t heir) {
    if (std::ranges::any_of(cube.partitions, hasNewRows)) TRY(finishRows(cube));
    // Otherwise the next finishRows would mark the children of a category that is gone.
    cube.state<ChangedParents>().ids.erase(category);
    return heir == 0 ? Result<>() : addRows(cube, category, heir);
}

Result<> commitBuild(CubeConnection& cube) {
    if (!cube.isUpdatable()) return {};
    for (const Step& step : Steps) {
        if (step.pending != 0 && !(cube.pending & step.pending)) continue;
        auto done = step.run(cube);
        // An interrupted build is undone at once; other errors keep the pending bits for another
        // try. If the rollback fails too, its error is the one returned.
        if (!done && done.error().number == Error::Interrupted) TRY(rollbackBuild(cube));
        if (!done) return done;
        // Cleared only after success, so a repeated commit skips optional steps already done but
        // runs those marked 0 again.
        cube.pending &= ~step.pending;
    }
    cube.dropState<Insertion>();
    return {};
}

// States and bits are forgotten before storage is touched, so no step stays pending even if the
// storage rollback fails.
Result<> rollbackBuild(CubeConnection& cube) {
    if (!cube.isUpdatable()) return {};
    cube.dropState<Insertion>();
    cube.dropState<ChangedParents>();
    dropCalculations(cube);
    cube.pending = 0;
    return cube.isDynamic() ? rollbackDynamicCube(cube) : rollbackStorage(cube);
}

}  // namespace local
