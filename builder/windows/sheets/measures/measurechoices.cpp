/*
 * Works out which fields of a measure can be set and which values they offer, from the settings so
 * far, the type and facts about the model. factsOf() reads the model first, so choicesFor() needs
 * only its result. choicesFor() just reports, while settle() changes the settings to fit a type.
 * The type comes in beside the settings, since typeOf() would take a calculated measure whose
 * expression is still empty for a column.
 */
#include "builder/windows/sheets/measures/measurechoices.h"

#include <algorithm>

namespace windows {
namespace {

bool addsUp(Rollup rollup) {
    return rollup == Rollup::Default || rollup == Rollup::Sum;
}

// One value of many can't be averaged over time, and a source that rolls up by itself has no values between its totals.
bool goTogether(Rollup rollup, TimeRollup time) {
    // Any fails with Average alone; External allows just the four values listed below; every other
    // rollup goes with all of them.
    if (rollup == Rollup::Any) return time != TimeRollup::Average;
    if (rollup != Rollup::External) return true;
    return time == TimeRollup::Default || time == TimeRollup::First || time == TimeRollup::Last ||
           time == TimeRollup::Current;
}

// A calculation that is done with the totals has no rollup of its own.
bool rollsUp(const MeasureSettings& now, MeasureType type) {
    return !now.folder && (type != MeasureType::Calculated || now.timing == Timing::BeforeRollup);
}

// Walks from first to last, both included, and keeps what fits. The enumerators must follow each
// other without gaps, and one added after last isn't offered until the caller's range is widened.
template <class Code, class Fits>
std::vector<std::int64_t> codes(Code first, Code last, Fits fits) {
    std::vector<std::int64_t> found;
    for (int code = static_cast<int>(first); code <= static_cast<int>(last); ++code)
        if (fits(static_cast<Code>(code))) found.push_back(code);
    return found;
}

void chooseRollups(MeasureChoices& can, const MeasureSettings& now, MeasureType type, const MeasureFacts& facts) {
    const bool counts = type == MeasureType::CategoryCount, isColumn = type == MeasureType::Column;
    const bool any = rollsUp(now, type);
    can.timing = {.shown = type == MeasureType::Calculated,
                  .enabled = !now.folder,
                  .values = codes(Timing::Default, Timing::AfterRollup, [](Timing) { return true; })};
    can.rollup.enabled = any && !counts;
    can.rollup.values = codes(Rollup::Default, Rollup::CategoryCount, [&](Rollup rollup) {
        // CategoryCount is offered only to a measure that counts, and is then the one value in the
        // list.
        if (counts || rollup == Rollup::CategoryCount) return counts && rollup == Rollup::CategoryCount;
        if (facts.isWeight && !addsUp(rollup)) return false;
        // Any disappears while the time rollup is Average. External stays on offer even if it
        // clashes; settle() then resets the time rollup.
        return rollup != Rollup::Any || goTogether(rollup, now.timeRollup);
    });
    // With two averages no weight could say to which of them it belongs.
    const bool average = now.rollup == Rollup::Average, timeAverage = now.timeRollup == TimeRollup::Average;
    // Rollup Average with time rollup Last enables this weight; the reverse case enables the time
    // weight; two averages enable neither.
    can.weight.enabled = any && (counts || (average && !timeAverage));
    can.timeRollup = {.shown = !counts,
                      .enabled = any && !counts,
                      .values = codes(TimeRollup::Default, TimeRollup::Average, [&](TimeRollup time) {
                          // With more than one date dimension only Default is left.
                          return time == TimeRollup::Default || (facts.oneTime && goTogether(now.rollup, time));
                      })};
    can.timeWeight = {.shown = !counts, .enabled = any && !counts && timeAverage && !average};
    const bool duplicates = any && isColumn && now.rollup != Rollup::External;
    can.duplicatesRollup = {
        .shown = isColumn,
        .enabled = duplicates,
        .values = codes(DuplicatesRollup::Default, DuplicatesRollup::Last, [](DuplicatesRollup) { return true; })};
    can.duplicatesWeight = {.shown = isColumn,
                            .enabled = duplicates && now.duplicatesRollup == DuplicatesRollup::Average};
    can.ignoreMissing.enabled = any && !counts && timeAverage && now.missingValue == MissingValue::NotAvailable;
}

}  // namespace

MeasureType typeOf(const MeasureSettings& settings) {
    return settings.countedLevel         ? MeasureType::CategoryCount
           : settings.expression.empty() ? MeasureType::Column
                                         : MeasureType::Calculated;
}

std::vector<LwLevel> countableLevels(const LwDimension& dimension) {
    std::vector<LwLevel> levels;
    // Only levels on the primary drill path count, and of those only the unique ones. Without such
    // a path the result is empty.
    const LwDrillDown primary = dimension.primaryDrillDown();
    if (!primary) return levels;
    for (const LwLevel& level : primary.levels())
        if (Edit<LwLevel>(level)->unique) levels.push_back(level);
    return levels;
}

MeasureFacts factsOf(const LwModel& model, const LwMeasure& measure) {
    MeasureFacts facts{.currencies = bool(model.currencyTable(CurrencyTableKind::Base)),
                       .hasMembers = measure && !measure.measures().empty()};
    int times = 0;
    for (const LwDimension& dimension : model.dimensions()) {
        times += dimension.kind() == ObjectType::DateDimension;
        // Once a level is found, the || keeps the remaining dimensions from being searched.
        facts.countableLevel = facts.countableLevel || !countableLevels(dimension).empty();
    }
    facts.oneTime = times <= 1;
    for (const LwMeasure& other : model.measures()) {
        // A measure that isn't in the model yet is null, so all others are skipped and isWeight
        // stays false.
        if (!measure || other == measure) continue;
        const Edit<LwMeasure> settings(other);
        // A measure that counts a level doesn't make this one a weight, even if it names it.
        facts.isWeight |= !settings->countedLevel && settings->weight == measure.name();
    }
    return facts;
}

MeasureChoices choicesFor(const MeasureSettings& now, MeasureType type, const MeasureFacts& facts) {
    const bool isColumn = type == MeasureType::Column, isCalculated = type == MeasureType::Calculated;
    const bool hasColumns = isColumn && !now.associations.empty();
    MeasureChoices can;
    // A folder can be turned back only while it has no members. A measure can become one unless it
    // counts categories or is a column that has associations.
    can.folder.enabled = now.folder ? !facts.hasMembers : type != MeasureType::CategoryCount && !hasColumns;
    can.values.enabled = !now.folder;
    can.storage = {.shown = isColumn, .enabled = !now.folder};
    can.decimals.enabled = !now.folder && (isCalculated || (isColumn && now.storage == MeasureStorage::Float64));
    can.currency.enabled = !now.folder && facts.currencies;
    can.type.values = codes(MeasureType::Column, MeasureType::CategoryCount, [&](MeasureType each) {
        // The present type is always offered, even when its conditions no longer hold, so that the
        // list can show it.
        return each != MeasureType::CategoryCount || type == each ||
               (!now.folder && !facts.isWeight && facts.countableLevel);
    });
    can.columns = {.shown = isColumn, .enabled = !now.folder};
    can.calculation.shown = isCalculated;
    can.countedLevel = {.shown = type == MeasureType::CategoryCount, .enabled = !now.folder};
    chooseRollups(can, now, type, facts);
    return can;
}

void settle(MeasureSettings& settings, MeasureType type, const MeasureFacts& facts) {
    if (settings.folder) return;
    const bool counts = type == MeasureType::CategoryCount;
    // The rollup is settled before the time rollup, which is checked against it. A measure that
    // changes from counting to a column goes from CategoryCount to Default.
    if (counts)
        settings.rollup = Rollup::CategoryCount;
    else if (settings.rollup == Rollup::CategoryCount || !rollsUp(settings, type))
        settings.rollup = Rollup::Default;
    if (counts || !rollsUp(settings, type) || !goTogether(settings.rollup, settings.timeRollup))
        settings.timeRollup = TimeRollup::Default;

    // Asked only now, because the weights depend on both rollups: if Average has just become
    // Default, its weight is disabled and gets cleared below.
    const MeasureChoices can = choicesFor(settings, type, facts);
    if (!can.weight.enabled) settings.weight.clear();
    if (!can.timeWeight.enabled) settings.timeWeight.clear();
    if (type == MeasureType::Column && !can.duplicatesRollup.enabled)
        settings.duplicatesRollup = DuplicatesRollup::Default;
    if (!can.duplicatesWeight.enabled) settings.duplicatesWeight.clear();
    // Minimum and Maximum force the flag on. Otherwise it can stay only with a time average whose
    // missing values are NotAvailable.
    if (settings.timeRollup == TimeRollup::Minimum || settings.timeRollup == TimeRollup::Maximum)
        settings.ignoreMissing = true;
    else if (!can.ignoreMissing.enabled)
        settings.ignoreMissing = false;
}

void chooseStorage(MeasureSettings& settings, MeasureType type, MeasureStorage storage) {
    settings.storage = storage;
    // Only Float64 columns keep decimals; a calculated measure keeps its own whatever the storage.
    if (type == MeasureType::Column && storage != MeasureStorage::Float64) settings.decimals = 0;
}

}  // namespace windows
