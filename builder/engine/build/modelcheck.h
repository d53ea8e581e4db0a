// Checks of the whole model before a build, or when the user asks.
#pragma once

#include "builder/engine/model/cube.h"

namespace engine {

struct Query;

// Problems that were found. Each becomes a line for the host; after so many the check goes on in silence.
struct CheckCount {
    static constexpr std::uint32_t Most = 100;
    std::uint32_t errors = 0, warnings = 0;
};
enum class CheckMode : std::uint8_t { Report, Build };  // Build: the first error ends the check

// What a build does with a source.
enum class SourceUse : std::uint8_t { None, Categories, Cubes };
SourceUse useInBuild(Ref<Query> query);
bool isPopulated(Ref<Query> query);  // by a run that only makes categories

// Tell the message. False when there were too many before.
bool CheckReportWarning(const Outcome& warning, CheckCount& count);
bool CheckReportError(const Outcome& error, CheckCount& count);

// The first error, or None.
Outcome CheckModelSources(CheckMode mode, CheckCount& count);
Outcome CheckModelStructure(CheckMode mode, CheckCount& count);
// Both, with a line for each problem.
Outcome ActCheckModel();

// Warns when rows of the query lie in categories of their own, as it has no column for a level that others fill.
Outcome LevelLeftOut(Ref<Query> query);

// Why the cubes of the model can't be partitioned on their own; None when they can. With `count` every reason is told
// as a warning.
Outcome AutoPartitionBlocker(CheckCount* count = nullptr);

}  // namespace engine
