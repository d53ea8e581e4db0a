// The records of a report's grid in an archive (support/archive.h). The report file's other records stand between them:
// the saved queries, for instance, before the sets that they fill.
#pragma once

#include "client/support/archive.h"

namespace grid {

struct GridState;

void writeSetRecord(support::ArchiveWriter& archive, GridState& state);
void readSetRecord(support::ArchiveReader& archive, GridState& state);
void writeSuppressionRecord(support::ArchiveWriter& archive, const GridState& state);
void readSuppressionRecord(support::ArchiveReader& archive, GridState& state);

}  // namespace grid
