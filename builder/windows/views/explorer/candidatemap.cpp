/*
 * Turns candidates into the columns, levels and paths of a dimension map, and leads from an item
 * of that map back to its candidate. Both directions meet in ids_: contents gives a number to each
 * key it has not met before, and find compares these numbers with those in a MapItem. As find adds
 * no numbers itself, contents has to run over the same dimensions first. The pointers in a Place
 * lead into the caller's vector and hold until that vector changes.
 */
#include "builder/windows/views/explorer/candidatemap.h"

#include <algorithm>

namespace windows {
namespace {

// Levels of the model that no package feeds are known by their own ids.
std::string keyOf(const LevelCandidate& level) {
    return level.item.empty() ? "#" + std::to_string(level.existing.id()) : level.item;
}
// A dimension that is not in the model goes by its first level, so a new name leaves its id alone;
// the name counts when it has no levels. The slash keeps it apart from that level, as both share
// ids_: for the item "a.b" the level has the key "a.b" and its dimension "/a.b".
std::string keyOf(const DimensionCandidate& dimension) {
    if (dimension.existing) return "#" + std::to_string(dimension.existing.id());
    return dimension.levels.empty() ? dimension.settings.name : "/" + keyOf(dimension.levels.front());
}

MapTick tickOf(Choice choice) {
    return choice == Choice::Excluded ? MapTick::Off : choice == Choice::Partly ? MapTick::Some : MapTick::On;
}

// Numbers start at 1, so 0 is free to mean a key without one.
std::uint32_t known(const std::map<std::string, std::uint32_t>& ids, const std::string& key) {
    const auto found = ids.find(key);
    return found == ids.end() ? 0 : found->second;
}

}  // namespace

std::uint32_t CandidateMap::idOf(const LevelCandidate& level) {
    // The size is taken before the insertion: the first key gets 1, the third 3. For a known key
    // try_emplace changes nothing and the old number comes back.
    return ids_.try_emplace(keyOf(level), static_cast<std::uint32_t>(ids_.size()) + 1).first->second;
}
std::uint32_t CandidateMap::idOf(const DimensionCandidate& dimension) {
    return ids_.try_emplace(keyOf(dimension), static_cast<std::uint32_t>(ids_.size()) + 1).first->second;
}

MapContents CandidateMap::contents(const std::vector<DimensionCandidate>& dimensions, const MeasureCandidate* scope,
                                   QRgb colour) {
    MapContents contents;
    for (const DimensionCandidate& dimension : dimensions) {
        const Choice choice = choiceOf(dimension);
        MapColumn& column = contents.columns.emplace_back();
        column.id = idOf(dimension);
        column.name = dimension.settings.name;
        column.time = dimension.settings.time;
        column.tick = choice == Choice::Fixed ? MapTick::None : tickOf(choice);
        for (const LevelCandidate& level : dimension.levels) {
            const bool isFixed = level.choice == Choice::Fixed;
            column.levels.push_back({.id = idOf(level),
                                     .name = level.settings.name.empty()
                                                 ? language::LoadStringT(MessageId::BlankSubstituteShown)
                                                 : level.settings.name,
                                     .italic = true,
                                     .tick = tickOf(level.choice),
                                     .grayed = isFixed,
                                     .colour = scope && isInScope(*scope, level) ? colour : 0});
        }
        for (const PathCandidate& path : dimension.paths) {
            MapPath& shown = column.paths.emplace_back();
            shown.id = static_cast<std::uint32_t>(column.paths.size());
            for (const std::size_t level : path.levels) {
                shown.levels.push_back(static_cast<int>(level));
                // Levels start out italic, and those on the first path are set upright here. A
                // path holds positions in dimension.levels, which fit column.levels because that
                // was filled in the same order.
                if (column.paths.size() == 1) column.levels[level].italic = false;
            }
        }
    }
    return contents;
}

CandidateMap::Place CandidateMap::find(std::vector<DimensionCandidate>& dimensions, const MapItem& item) const {
    Place place;
    for (DimensionCandidate& dimension : dimensions) {
        if (known(ids_, keyOf(dimension)) != item.dimension) continue;
        place.dimension = &dimension;
        // A heading has level 0 and leaves place.level null.
        for (LevelCandidate& level : dimension.levels)
            if (item.level && known(ids_, keyOf(level)) == item.level) place.level = &level;
    }
    return place;
}

}  // namespace windows
