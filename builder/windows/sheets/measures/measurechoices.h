// The rules for the settings of a measure: what can be chosen now, and what a choice brings along. No widget.
//
//     settings.timeRollup = TimeRollup::Average;
//     settle(settings, type, facts);                                 // "Any" and its like are gone
//     choicesFor(settings, type, facts).timeWeight.enabled           // true
#pragma once

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/model.h"
#include "builder/windows/sheets/shared/choice.h"

namespace windows {

using namespace modelaccess;

// Where its values come from.
enum class MeasureType { Column, Calculated, CategoryCount };
MeasureType typeOf(const MeasureSettings& settings);

// What the rules depend on outside the measure itself.
struct MeasureFacts {
    bool currencies = false;      // the model has a currency table
    bool hasMembers = false;      // it is a folder with measures in it
    bool isWeight = false;        // of another measure's average: it must add up
    bool oneTime = true;          // no more than one time dimension, so that time has a meaning of its own
    bool countableLevel = false;  // there is a level whose categories can be counted
};
MeasureFacts factsOf(const LwModel& model, const LwMeasure& measure);

// Levels of a dimension whose categories can be counted: each of them means one thing only.
std::vector<LwLevel> countableLevels(const LwDimension& dimension);

struct MeasureChoices {
    Choice folder, values;  // values: all that only measures with values have
    Choice storage, decimals, currency;
    Choice type, columns, calculation, countedLevel;
    Choice timing, rollup, weight, timeRollup, timeWeight, duplicatesRollup, duplicatesWeight, ignoreMissing;
};
MeasureChoices choicesFor(const MeasureSettings& now, MeasureType type, const MeasureFacts& facts);

// After a change: resets what no longer goes with it.
void settle(MeasureSettings& settings, MeasureType type, const MeasureFacts& facts);
// Only values with a fraction have decimals.
void chooseStorage(MeasureSettings& settings, MeasureType type, MeasureStorage storage);

}  // namespace windows
