// What the functions of measures share among themselves.
#pragma once

#include <vector>

#include "builder/engine/model/measure.h"
#include "builder/engine/model/source.h"

namespace engine {

// Work at the end of an operation, after levels have found their places: lower ranks first.
inline constexpr int LeafLevelsRank = 20, ReferencedMeasuresRank = 30, AllocationsRank = 40;

bool hasColumn(Ref<Association> association);  // in some query
// The message about an association without one: with its owner's name, the column's and those of the sources.
Outcome missingColumn(MessageId message, const std::string& owner, Ref<Association> association);
std::vector<Ref<Query>> queriesOf(Ref<Measure> measure);  // that give its values
// Whether all queries of a measure tell the same levels.
Outcome checkSources(Ref<Measure> measure);
// The queries of a package are made from its measures.
void refreshPackageQueries(Ref<Measure> measure);
void dropLeafLevel(Ref<LeafLevel> leaf);
void dropFromSubsets(Ref<Measure> measure);

}  // namespace engine
