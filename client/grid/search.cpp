// Finding a label in a report.
#include <algorithm>

#include "client/grid/grid.h"

namespace grid {

namespace {

// The headings of an axis in the order of a search: by position, at each position from the outermost one that begins
// there. Labels are read in runs.
class HeadingSearch {
  public:
    HeadingSearch(const Axis& axis, const platform::Pattern& pattern, bool backwards)
        : axis_(axis), pattern_(pattern), backwards_(backwards) {}

    // From one heading, itself excluded, up to another one, which is included; none: from one end or to the other.
    std::optional<Place> find(std::optional<Place> after, std::optional<Place> upTo) const {
        const Position count = axis_.count();
        Position first = 0, last = count - 1;
        if (after) (backwards_ ? last : first) = std::clamp(after->position, 0, std::max(count - 1, 0));
        if (upTo) (backwards_ ? first : last) = std::clamp(upTo->position, 0, std::max(count - 1, 0));
        constexpr Position run = 2048;
        while (first <= last) {
            const Span part =
                backwards_ ? Span{std::max(first, last - run + 1), last} : Span{first, std::min(last, first + run - 1)};
            std::vector<Place> matches = this->matches(part);
            std::erase_if(matches, [&](const Place& place) {
                return (after && !isBefore(*after, place)) || (upTo && isBefore(*upTo, place));
            });
            if (!matches.empty()) return backwards_ ? matches.back() : matches.front();
            (backwards_ ? last : first) = backwards_ ? part.first - 1 : part.last + 1;
        }
        return {};
    }

  private:
    // In the direction of the search.
    bool isBefore(const Place& a, const Place& b) const {
        const auto key = [](const Place& place) { return std::pair(place.position, -place.level); };
        return backwards_ ? key(b) < key(a) : key(a) < key(b);
    }

    std::vector<Place> matches(Span positions) const {
        std::vector<Place> found;
        int levels = 0;
        for (Position position = positions.first; position <= positions.last; ++position)
            levels = std::max(levels, axis_.levels(position));
        for (int level = 0; level < levels; ++level) {
            const std::vector<std::string> labels = axis_.labels(positions, level);
            for (Position position = positions.first; position <= positions.last; ++position)
                if (level < axis_.levels(position) && axis_.starts(position) >= level &&
                    !axis_.joined(position, level) && pattern_.matches(labels[position - positions.first]))
                    found.push_back({axis_.id(), position, level});
        }
        std::ranges::sort(found, {}, [](const Place& place) { return std::pair(place.position, -place.level); });
        return found;
    }

    const Axis& axis_;
    const platform::Pattern& pattern_;
    bool backwards_;
};

}  // namespace

std::optional<Place> Grid::search(const platform::Pattern& pattern, const SearchOptions& options, Place from) const {
    std::vector<AxisId> axes;
    if (options.rows) axes.push_back(AxisId::Rows);
    if (options.columns) axes.push_back(AxisId::Columns);
    if (options.backwards) std::ranges::reverse(axes);
    const auto search = [&](AxisId id, std::optional<Place> after, std::optional<Place> upTo) {
        return HeadingSearch(axis(id), pattern, options.backwards).find(after, upTo);
    };
    const auto start = std::ranges::find(axes, from.axis);
    const bool startsInside = start != axes.end() && from.position != NoPosition;
    if (startsInside)
        if (const auto found = search(from.axis, from, {})) return found;
    // Round all other axes, and at last up to where it began.
    const std::size_t first = startsInside ? static_cast<std::size_t>(start - axes.begin()) + 1 : 0;
    for (std::size_t i = 0; i + (startsInside ? 1 : 0) < axes.size(); ++i)
        if (const auto found = search(axes[(first + i) % axes.size()], {}, {})) return found;
    return startsInside ? search(from.axis, {}, from) : std::nullopt;
}

}  // namespace grid
