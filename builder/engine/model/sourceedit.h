// What the functions of sources share among themselves.
#pragma once

#include "builder/engine/model/source.h"

namespace engine {

void setDataClass(Ref<Column> column, DataClass dataClass);
bool usedInCalculations(Ref<Column> column);  // of other columns

// The members of a time array follow their head in the record. 0: not behind it.
unsigned placeInArray(Ref<Column> head, Ref<Column> column);
// The head of the array in which a column lies; null when it lies in none.
Ref<Column> arrayHead(Ref<Column> column);

// Tells those that name a column that it came, went or changed: levels and measures get other values from its query.
void tellNamers(Ref<Column> column);

}  // namespace engine
