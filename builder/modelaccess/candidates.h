// What a package could become in the model: dimensions with drill paths and levels, and measures, each with the
// settings that it would get and the user's choice. Plain values: they know neither the model nor the service.
#pragma once

#include <optional>

#include "builder/modelaccess/settings.h"

namespace modelaccess {

enum class Choice : std::uint8_t {
    Included,
    Excluded,
    Partly,  // of dimensions and paths: some of their levels; of others: included because of another one
    Fixed,   // the model has it
};

struct LevelCandidate {
    std::string item{};  // of the package, by its reference
    LevelSettings settings{};
    Choice choice = Choice::Excluded;
    LwLevel existing{};  // that the model has from the same item
};
struct PathCandidate {
    DrillDownSettings settings{};
    std::vector<std::size_t> levels{};     // of its dimension's, from the top down
    std::optional<std::size_t> joining{};  // where it meets the primary path
};
struct DimensionCandidate {
    DimensionSettings settings{};
    std::vector<LevelCandidate> levels{};  // of all paths, each once
    std::vector<PathCandidate> paths{};    // the primary one first
    LwDimension existing{};
};
struct MeasureCandidate {
    std::string item{};
    MeasureSettings settings{};
    std::vector<std::string> scope{};  // items of the levels for which it has values
    Choice choice = Choice::Excluded;
    LwMeasure existing{};
};

// ---- Choosing. What is fixed stays as it is.

Choice choiceOf(const DimensionCandidate& dimension);
Choice choiceOf(const DimensionCandidate& dimension, const PathCandidate& path);
void choose(LevelCandidate& level, Choice choice);
void choose(DimensionCandidate& dimension, Choice choice);  // Included or Excluded, for all of its levels
void choose(DimensionCandidate& dimension, const PathCandidate& path, Choice choice);
// The other way round. False: it is fixed.
bool toggle(LevelCandidate& level);
bool toggle(DimensionCandidate& dimension);
bool toggle(DimensionCandidate& dimension, const PathCandidate& path);
bool toggle(MeasureCandidate& measure);

// ---- Places

// Counted from the end of a path, whose last level is 0; nothing when it isn't there.
std::optional<std::size_t> depthOf(const PathCandidate& path, std::size_t level);
// Where a level lies beside those of its path that the model has or will have: not below the lowest one, or below the
// highest one. False when there are none; true when no level is asked for.
enum class Edge : bool { Lowest, Highest };
bool isWithin(const DimensionCandidate& dimension, const PathCandidate& path, std::optional<std::size_t> level,
              Edge edge);
// Whether all levels of a path lie on the other one, in the same order.
bool isContained(const PathCandidate& path, const PathCandidate& other);
bool isInScope(const MeasureCandidate& measure, const LevelCandidate& level);

// ---- Merging

// Dimensions that share an item are one, measures with the same item too. The first ones stay, with their choices.
void mergeDimensions(std::vector<DimensionCandidate>& dimensions);
void mergeMeasures(std::vector<MeasureCandidate>& measures);
// Gives what is still there the choices of before.
void keepChoices(const std::vector<DimensionCandidate>& before, std::vector<DimensionCandidate>& now);
void keepChoices(const std::vector<MeasureCandidate>& before, std::vector<MeasureCandidate>& now);

}  // namespace modelaccess
