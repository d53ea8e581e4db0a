/*
 * Keeps calculations as their text together with a compiled program in hex. A measure's text is
 * compiled at once. A category's text is only stored and its id noted in ChangedCalculations, a
 * state of the connection, until compileCalculations compiles and checks the noted ones together.
 * HasText without HasProgram marks a category that still waits for this. Compiling ends with
 * dropCalculations, which can also be called on its own to forget the list.
 */
#include "dataserver/local/build/updates/calculations.h"

#include <algorithm>
#include <string>
#include <vector>

#include "dataserver/local/build/compiler.h"
#include "dataserver/local/build/insertion.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/measures.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/records/calculationcheck.h"
#include "dataserver/util/hex.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

constexpr std::uint32_t HasText = qmds::textFlag(static_cast<unsigned>(TextKind::Calculation));
constexpr std::uint32_t HasProgram = qmds::textFlag(static_cast<unsigned>(TextKind::ByteCode));

// What a category must not be to be calculated.
constexpr std::uint32_t NotCalculable = qmds::FlagPartitionMask | qmds::FlagCurrentPeriod | qmds::FlagDebit |
                                        qmds::FlagHidden | qmds::FlagUnique | qmds::FlagHideEmpty;
// What stays when a calculation goes: records belong to these flags.
constexpr std::uint32_t KeptLinkFlags = LinkFlag::Secure | LinkFlag::Filtered | LinkFlag::FormA3;

// Ids may occur twice, and their categories may since have been deleted or lost their calculation,
// so each is looked up again before use. A removal only sets the flag, which asks for a new look
// at whether the cube has calculated categories left.
struct ChangedCalculations {
    std::vector<std::uint32_t> categories;
    bool removed = false;
};

Result<std::string> storedForm(const Calculation& calculation, Location location) {
    // Hex takes two characters for each byte, so a program may fill at most half of MaxLength.
    std::string text = qmds::toHex(calculation.code);
    if (text.size() > Texts::MaxLength) return fail(Error::PathUnusable, location);
    return text;
}

Result<> removeTexts(CubeConnection& cube, std::uint32_t object) {
    // Either text may be missing, which is no error here.
    for (const TextKind kind : {TextKind::ByteCode, TextKind::Calculation})
        TRY(ifPresent(cube.texts.remove(object, kind)));
    return {};
}

Result<> checkCalculable(CubeConnection& cube, const CategoryRecord& category) {
    // A category that is already calculated may get a new calculation or lose it. Any other must
    // have no parents, none of the NotCalculable flags and no rows.
    if (category.flags & qmds::FlagCalculated) return {};
    const bool isLinked = category.firstParent != 0 || category.firstAlternateParent != 0;
    if (!isLinked && !(category.flags & NotCalculable)) {
        auto filled = TRY(hasRows(cube, category.id));
        if (!filled) return {};
    }
    return fail(Error::CategoryNotCalculable, Location::Category, category.id);
}

Result<> compile(CubeConnection& cube, CategoryRecord category) {
    auto text = TRY(cube.texts.get(category.id, TextKind::Calculation));
    auto calculation = TRY(compileCategory(cube, category, text));
    auto program = TRY(storedForm(calculation, Location::Category));
    TRY(cube.texts.set(category.id, TextKind::ByteCode, program));
    category.flags |= HasProgram;
    // The field holds the kind of calculation here; walks leave it alone while the category is
    // flagged as calculated.
    category.firstPeriodOrClass = static_cast<std::uint32_t>(calculation.kind);
    return cube.categories.update(category);
}

// Sees only what can be reached from the roots, and stops at the first dimension with a calculated
// category.
Result<bool> hasCalculatedCategories(CubeConnection& cube) {
    const auto isCalculated = [](const CategoryRecord& one) { return (one.flags & qmds::FlagCalculated) != 0; };
    for (const DimensionEntry& dimension : cube.dimensions) {
        auto categories = TRY(categoriesOf(cube, dimension));
        if (std::ranges::any_of(categories, isCalculated)) return true;
    }
    return false;
}

}  // namespace

Result<> compileCalculations(CubeConnection& cube) {
    const auto* changed = cube.findState<ChangedCalculations>();
    if (!changed) return {};
    for (const std::uint32_t id : changed->categories) {
        const auto category = TRY(ifPresent(cube.categories.get(id)));
        // An id noted twice has its program by the second time and is passed over, as is one whose
        // calculation was removed.
        if (category && (category->flags & (HasText | HasProgram)) == HasText) TRY(compile(cube, *category));
    }
    // A second loop, so that all programs are stored before the first check.
    for (const std::uint32_t id : changed->categories)
        if (cube.categories.get(id)) TRY(checkCalculation(cube, id));
    // The content flag is set with each new calculation but can go only when none is left, which
    // takes a search through all dimensions.
    if (changed->removed) {
        auto left = TRY(hasCalculatedCategories(cube));
        if (!left) cube.main.content &= ~std::uint32_t{Content::CalculatedCategories};
    }
    // Reached only when everything succeeded; after an error the list is still there. The pointer
    // changed must not be used after this.
    dropCalculations(cube);
    return {};
}

void dropCalculations(CubeConnection& cube) {
    cube.dropState<ChangedCalculations>();
}

}  // namespace local

using namespace local;

extern "C" {

// A null text removes the calculation.
QmdsStatus qmdsmvSetMeasureCalculation(void* driver, QmdsConnection connection, QmdsId measure, const char* text) {
    return failedIfNotFound(update(driver, connection, Location::Measure, [&](CubeConnection& cube) -> Result<> {
        MeasureEntry* entry = cube.measures.find(measure);
        if (!entry) return fail(Error::NotFound, Location::Object, measure);
        if ((entry->flags & qmds::FlagRollupBefore) && holdsRows(cube))
            return fail(Error::CalculationRefused, Location::Measure, measure);
        Calculation calculation;
        std::string program;
        if (text) {
            // Compiled before anything is changed, so a text with errors leaves the old
            // calculation in place.
            auto compiled = TRY(compileMeasure(cube, measure, text));
            auto stored = TRY(storedForm(compiled, Location::Measure));
            calculation = std::move(compiled);
            program = std::move(stored);
        }
        const bool isRollup = calculation.rollup != qmds::RollupKind::None;
        const auto rollup = static_cast<std::uint16_t>(calculation.rollup);
        if (isRollup) TRY(checkRollupChange(cube, *entry, rollup, calculation.weight));
        // Comes after the checks, so that a refused call does not end a running insertion.
        TRY(endInsertion(cube));

        TRY(removeTexts(cube, measure));
        // The last two arguments are the flags to set and those to clear. They go together with
        // the texts, and come back below once the new ones are stored.
        TRY(changeFlags(cube, qmds::ObjectKind::Measure, measure, 0, HasText | HasProgram));
        entry->state.changed = true;
        cube.pending |= Pending::Measures | Pending::CalculatedMeasures;
        if (!text) return {};
        TRY(cube.texts.insert(measure, TextKind::ByteCode, program));
        TRY(cube.texts.insert(measure, TextKind::Calculation, text));
        TRY(changeFlags(cube, qmds::ObjectKind::Measure, measure, HasText | HasProgram, 0));
        auto category = TRY(cube.categories.get(measure));
        category.firstPeriodOrClass = static_cast<std::uint32_t>(calculation.kind);
        TRY(cube.categories.update(category));
        if (!isRollup) {
            entry->flags |= qmds::FlagCalculated;
            return {};
        }
        // A text that amounts to a rollup makes an ordinary measure with that rollup and weight,
        // not a calculated one.
        entry->flags &= ~std::uint32_t{qmds::FlagCalculated};
        // A new weight with the same rollup keeps these values.
        if (entry->rollup != rollup) std::ranges::fill(entry->hidden, 0);
        entry->rollup = rollup;
        entry->weightOrLevel = calculation.weight;
        return {};
    }));
}

QmdsStatus qmdsmvSetCategoryCalculation(void* driver, QmdsConnection connection, QmdsId id, const char* text) {
    return failedIfNotFound(update(driver, connection, Location::Category, [&](CubeConnection& cube) -> Result<> {
        auto category = TRY(cube.categories.get(id));
        TRY(checkCalculable(cube, category));
        // Checked before the old texts are removed, as the new one could not be stored.
        if (text && std::string_view(text).size() > Texts::MaxLength)
            return fail(Error::PathUnusable, Location::Category, id);
        TRY(removeTexts(cube, id));
        category.flags &= ~(HasText | HasProgram | qmds::FlagCalculated);
        auto& changed = cube.state<ChangedCalculations>();
        if (text) {
            TRY(cube.texts.insert(id, TextKind::Calculation, text));
            // HasProgram stays off, which tells compileCalculations that there is work to do.
            category.flags |= HasText | qmds::FlagCalculated;
            cube.main.content |= Content::CalculatedCategories;
            changed.categories.push_back(id);
        } else {
            // The class bits need not be kept, since the next walk sets them again for a category
            // that is plain once more.
            category.linkFlags &= KeptLinkFlags;
            // Without FlagCalculated the field counts as a first period again, so the old kind
            // must not stay in it.
            category.firstPeriodOrClass = 0;
            changed.removed = true;
        }
        TRY(cube.categories.update(category));
        treeChanged(cube, category.dimension);
        return {};
    }));
}

}  // extern "C"
