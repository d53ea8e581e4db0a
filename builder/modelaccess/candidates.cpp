/*
 * Keeps track of what is chosen among proposed dimensions, levels and measures, and joins
 * proposals that overlap. The choice of a dimension or path is worked out from its levels each
 * time, and choosing or toggling one is passed down to those levels. Paths name levels by their
 * index in the dimension, so merging has to renumber them. Levels and measures are recognized by
 * their item, both when proposals are joined and when earlier choices are carried over to a new
 * list.
 */
#include "builder/modelaccess/candidates.h"

#include <algorithm>
#include <map>

namespace modelaccess {
namespace {

// That of several levels together.
Choice together(const std::vector<Choice>& parts) {
    const auto has = [&parts](Choice choice) { return std::ranges::find(parts, choice) != parts.end(); };
    // With nothing included, one fixed level is enough to make the whole Fixed. An empty list
    // comes out as Excluded.
    if (!has(Choice::Included) && !has(Choice::Partly)) return has(Choice::Fixed) ? Choice::Fixed : Choice::Excluded;
    // Included needs every part to be included: one included level beside a fixed or excluded one
    // gives Partly.
    const bool all = !has(Choice::Excluded) && !has(Choice::Partly) && !has(Choice::Fixed);
    return all ? Choice::Included : Choice::Partly;
}

// Lets a whole dimension be treated like a path, as a list of level indexes.
std::vector<std::size_t> allLevels(const DimensionCandidate& dimension) {
    std::vector<std::size_t> levels(dimension.levels.size());
    for (std::size_t i = 0; i < levels.size(); ++i) levels[i] = i;
    return levels;
}

Choice choiceOf(const DimensionCandidate& dimension, const std::vector<std::size_t>& levels) {
    std::vector<Choice> choices;
    for (const std::size_t level : levels) choices.push_back(dimension.levels[level].choice);
    return together(choices);
}

void choose(DimensionCandidate& dimension, const std::vector<std::size_t>& levels, Choice choice) {
    // Partly and Fixed cannot be spread over several levels, so they are ignored here. Fixed
    // levels in the list are spared by the choose() for a single level.
    if (choice != Choice::Included && choice != Choice::Excluded) return;
    for (const std::size_t level : levels) choose(dimension.levels[level], choice);
}

bool toggle(DimensionCandidate& dimension, const std::vector<std::size_t>& levels) {
    const Choice now = choiceOf(dimension, levels);
    if (now == Choice::Fixed) return false;
    // Anything but Excluded is switched off, so a partly chosen group is first cleared and fully
    // chosen by the next toggle, unless it has fixed levels.
    choose(dimension, levels, now == Choice::Excluded ? Choice::Included : Choice::Excluded);
    return true;
}

bool isTaken(const LevelCandidate& level) {
    // A fixed level is taken as well, though it cannot be changed.
    return level.choice == Choice::Included || level.choice == Choice::Fixed;
}

std::optional<std::size_t> levelOf(const DimensionCandidate& dimension, const std::string& item) {
    const auto found = std::ranges::find(dimension.levels, item, &LevelCandidate::item);
    // Levels without an item match nothing, so they are never taken for one another.
    if (item.empty() || found == dimension.levels.end()) return {};
    return static_cast<std::size_t>(found - dimension.levels.begin());
}

// Takes the levels and paths of another candidate into this one.
void merge(DimensionCandidate& into, const DimensionCandidate& from) {
    // For each level of the other candidate, its index in this one. With items A, B here and B, C
    // there, B is found at 1 and C is appended at 2, so the places are 1, 2 and a path 0, 1
    // becomes 1, 2.
    std::vector<std::size_t> places;
    for (const LevelCandidate& level : from.levels) {
        auto place = levelOf(into, level.item);
        if (!place) {
            place = into.levels.size();
            // Only unknown levels are copied; for a known one the level already here stays, with
            // its choice.
            into.levels.push_back(level);
        }
        places.push_back(*place);
    }
    // A copy, because its indexes are rewritten before it is compared and stored.
    for (PathCandidate path : from.paths) {
        for (std::size_t& level : path.levels) level = places[level];
        if (path.joining) path.joining = places[*path.joining];
        // The comparison works only with the new indexes. A path that adds nothing to a known one
        // is left out.
        if (std::ranges::none_of(into.paths, [&](const PathCandidate& known) { return isContained(path, known); }))
            into.paths.push_back(path);
    }
    // The first existing dimension found stays, while a single time dimension among those merged
    // makes the result one.
    if (!into.existing) into.existing = from.existing;
    into.settings.time |= from.settings.time;
}

}  // namespace

// ---- Choosing

Choice choiceOf(const DimensionCandidate& dimension) {
    return choiceOf(dimension, allLevels(dimension));
}
Choice choiceOf(const DimensionCandidate& dimension, const PathCandidate& path) {
    return choiceOf(dimension, path.levels);
}

void choose(LevelCandidate& level, Choice choice) {
    // Fixed never changes. Partly asks for less than Included, so a level already included stays
    // so.
    const bool stays = level.choice == Choice::Fixed || (choice == Choice::Partly && level.choice == Choice::Included);
    if (!stays) level.choice = choice;
}
void choose(DimensionCandidate& dimension, Choice choice) {
    choose(dimension, allLevels(dimension), choice);
}
void choose(DimensionCandidate& dimension, const PathCandidate& path, Choice choice) {
    choose(dimension, std::vector(path.levels), choice);
}

bool toggle(LevelCandidate& level) {
    if (level.choice == Choice::Fixed) return false;
    level.choice = level.choice == Choice::Excluded ? Choice::Included : Choice::Excluded;
    return true;
}
bool toggle(DimensionCandidate& dimension) {
    return toggle(dimension, allLevels(dimension));
}
bool toggle(DimensionCandidate& dimension, const PathCandidate& path) {
    return toggle(dimension, std::vector(path.levels));
}
bool toggle(MeasureCandidate& measure) {
    if (measure.choice == Choice::Fixed) return false;
    // A measure that is Partly becomes Included, whereas a level in that state becomes Excluded.
    measure.choice = measure.choice == Choice::Included ? Choice::Excluded : Choice::Included;
    return true;
}

// ---- Places

std::optional<std::size_t> depthOf(const PathCandidate& path, std::size_t level) {
    const auto found = std::ranges::find(path.levels, level);
    if (found == path.levels.end()) return {};
    // Depth is counted from the end of the path: in a path 4, 2, 7 the level 7 has depth 0 and
    // level 4 has depth 2. A level that is not on the path has none.
    return static_cast<std::size_t>(path.levels.end() - found) - 1;
}

bool isWithin(const DimensionCandidate& dimension, const PathCandidate& path, std::optional<std::size_t> level,
              Edge edge) {
    // The outermost taken level for Edge::Highest, the last taken one for Edge::Lowest. Without a
    // taken level nothing is within; without a level to test, one taken level is enough.
    std::optional<std::size_t> limit;
    for (const std::size_t each : path.levels)
        if (isTaken(dimension.levels[each]) && (edge == Edge::Lowest || !limit)) limit = each;
    if (!limit) return false;
    if (!level) return true;
    const auto place = depthOf(path, *level), found = depthOf(path, *limit);
    // Below the highest, or at and above the lowest. In a path 0, 1, 2, 3 with 1 and 2 taken,
    // Highest has its limit at depth 2 and accepts 2 and 3, while Lowest has it at depth 1 and
    // accepts 0, 1 and 2.
    return edge == Edge::Highest ? place < found : place >= found;
}

// The levels must occur in the other path in the same order, but others may lie between them: 0, 2
// is contained in 0, 1, 2, and 2, 0 is not. An empty path is contained in every path.
bool isContained(const PathCandidate& path, const PathCandidate& other) {
    auto next = other.levels.begin();
    for (const std::size_t level : path.levels) {
        next = std::find(next, other.levels.end(), level);
        if (next == other.levels.end()) return false;
        ++next;
    }
    return true;
}

bool isInScope(const MeasureCandidate& measure, const LevelCandidate& level) {
    return std::ranges::find(measure.scope, level.item) != measure.scope.end();
}

// ---- Merging

void mergeDimensions(std::vector<DimensionCandidate>& dimensions) {
    std::vector<DimensionCandidate> merged;
    for (const DimensionCandidate& dimension : dimensions) {
        const auto shares = [&dimension](const DimensionCandidate& known) {
            return std::ranges::any_of(dimension.levels, [&known](const LevelCandidate& level) {
                return levelOf(known, level.item).has_value();
            });
        };
        // One that shares levels with several makes all of them one.
        DimensionCandidate* into = nullptr;
        // The first match collects the others. With A, B and C, D already known, a dimension with
        // B, C first pulls the second into the first and is then merged itself, leaving one. A
        // merged candidate is emptied but stays in the vector, so the loop and the pointer to the
        // collector remain valid.
        for (DimensionCandidate& known : merged)
            if (shares(known)) {
                if (!into)
                    into = &known;
                else
                    merge(*into, std::exchange(known, {}));
            }
        if (into)
            merge(*into, dimension);
        else
            merged.push_back(dimension);
        // Clears away the emptied ones, now that the pointer is no longer used. A dimension that
        // came without levels is dropped here too.
        std::erase_if(merged, [](const DimensionCandidate& each) { return each.levels.empty(); });
    }
    dimensions = std::move(merged);
}

void mergeMeasures(std::vector<MeasureCandidate>& measures) {
    std::vector<MeasureCandidate> merged;
    for (const MeasureCandidate& measure : measures)
        if (measure.item.empty() || std::ranges::find(merged, measure.item, &MeasureCandidate::item) == merged.end())
            merged.push_back(measure);
    measures = std::move(merged);
}

// Levels are matched by item over all dimensions, so a choice survives when its level has moved to
// another dimension. Fixed is not carried over, a level that is fixed now stays fixed, and items
// not seen before keep the choice they came with.
void keepChoices(const std::vector<DimensionCandidate>& before, std::vector<DimensionCandidate>& now) {
    std::map<std::string, Choice> choices;
    for (const DimensionCandidate& dimension : before)
        for (const LevelCandidate& level : dimension.levels) choices[level.item] = level.choice;
    for (DimensionCandidate& dimension : now)
        for (LevelCandidate& level : dimension.levels)
            if (const auto known = choices.find(level.item); known != choices.end() && known->second != Choice::Fixed)
                choose(level, known->second);
}
void keepChoices(const std::vector<MeasureCandidate>& before, std::vector<MeasureCandidate>& now) {
    for (MeasureCandidate& measure : now) {
        const auto known = std::ranges::find(before, measure.item, &MeasureCandidate::item);
        // Fixed on either side blocks the copy: an old one is not passed on, a new one is not
        // overwritten.
        const bool kept = known != before.end() && known->choice != Choice::Fixed && measure.choice != Choice::Fixed;
        if (kept) measure.choice = known->choice;
    }
}

}  // namespace modelaccess
