// Walks through the categories of a cube.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <unordered_map>
#include <vector>

#include "dataserver/local/context.h"

namespace local {

enum class Direction : std::uint8_t { Down, Up };
enum class Next : std::uint8_t { Further, Beside, Stop };  // Beside: leaves out what lies behind this one
enum class Again : std::uint8_t { Never, ForLongerWays };  // whether a category is visited more than once

// Whether nothing lies behind a category.
inline bool isEnd(const CategoryRecord& category, Direction direction) {
    return direction == Direction::Down ? category.children == 0 && category.alternateChildren == 0
                                        : category.parents == 0 && category.alternateParents == 0;
}

// Calls visit(category, depth) for the start and all that can be reached from it, each category once, parents before
// what lies behind them and in the order that readers see. The visitor answers a Result<Next>. ForLongerWays: each
// category comes again when a longer way leads to it, and one with nothing behind it with every way.
template <class Visit>
Result<> walkTree(CubeConnection& cube, std::uint32_t start, Direction direction, std::initializer_list<Link> links,
                  Visit&& visit, Again again = Again::Never) {
    constexpr std::uint32_t Deepest = 100;  // of longer ways; only those of a damaged cube never end
    struct Place {
        std::uint32_t id, depth;
    };
    std::unordered_map<std::uint32_t, std::uint32_t> seen;  // with their depths
    for (std::vector<Place> open{{start, 0}}; !open.empty();) {
        const auto [id, depth] = open.back();
        open.pop_back();
        auto category = cube.categories.get(id);
        // Only a damaged cube has links that lead nowhere.
        if (!category && depth > 0 && category.error().notFound())
            return fail(Error::WrongRecord, Location::Category, id);
        if (!category) return failed(category);
        // Most categories are ends: to visit one again costs less than to remember them all.
        if (again == Again::Never || !isEnd(*category, direction)) {
            const auto [known, isNew] = seen.try_emplace(id, depth);
            if (!isNew && (again == Again::Never || depth <= known->second || depth > Deepest)) continue;
            known->second = depth;
        }
        Result<Next> next = visit(*category, depth);
        if (!next) return failed(next);
        if (*next == Next::Stop) return {};
        if (*next == Next::Beside) continue;
        const auto first = static_cast<std::ptrdiff_t>(open.size());
        for (const Link link : links) {
            auto ids = TRY(direction == Direction::Down ? cube.links.children(*category, link)
                                                        : cube.links.parents(*category, link));
            for (const std::uint32_t behind : ids) open.push_back({behind, depth + 1});
        }
        std::reverse(open.begin() + first, open.end());
    }
    return {};
}

}  // namespace local
