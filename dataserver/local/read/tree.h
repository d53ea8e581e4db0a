// Walks through the categories of a cube.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <unordered_set>
#include <vector>

#include "dataserver/local/context.h"

namespace local {

enum class Direction : std::uint8_t { Down, Up };
enum class Next : std::uint8_t { Further, Beside, Stop };  // Beside: leaves out what lies behind this one

// Calls visit(category, depth) for the start and all that can be reached from it, each category once, parents before
// what lies behind them and in the order that readers see. The visitor answers a Result<Next>.
template <class Visit>
Result<> walkTree(CubeConnection& cube, std::uint32_t start, Direction direction, std::initializer_list<Link> links,
                  Visit&& visit) {
    struct Place {
        std::uint32_t id, depth;
    };
    std::unordered_set<std::uint32_t> seen;
    for (std::vector<Place> open{{start, 0}}; !open.empty();) {
        const auto [id, depth] = open.back();
        open.pop_back();
        if (!seen.insert(id).second) continue;
        auto category = cube.categories.get(id);
        // Only a damaged cube has links that lead nowhere.
        if (!category && depth > 0 && category.error().notFound())
            return fail(Error::WrongRecord, Location::Category, id);
        if (!category) return failed(category);
        Result<Next> next = visit(*category, depth);
        if (!next) return failed(next);
        if (*next == Next::Stop) return {};
        if (*next == Next::Beside) continue;
        const auto first = static_cast<std::ptrdiff_t>(open.size());
        for (const Link link : links) {
            auto ids = direction == Direction::Down ? cube.links.children(*category, link)
                                                    : cube.links.parents(*category, link);
            if (!ids) return failed(ids);
            for (const std::uint32_t behind : *ids) open.push_back({behind, depth + 1});
        }
        std::reverse(open.begin() + first, open.end());
    }
    return {};
}

}  // namespace local
