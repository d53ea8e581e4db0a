// Searches the categories of a cube for texts that match a pattern, one match at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "dataserver/local/context.h"
#include "platform/pattern/pattern.h"

namespace local {

// A walk from each start category down all links, parents before their children. It remembers where it stands, which
// also tells the way from a match up to its start. A category with several parents is met once for each.
class Search {
  public:
    enum Wanted : std::uint32_t { Ordinary = 0x1, Special = 0x2 };

    Search(CubeConnection& cube, platform::Pattern pattern, std::uint16_t textKinds, std::uint32_t wanted,
           std::vector<std::uint32_t> start)
        : cube_(&cube), pattern_(std::move(pattern)), textKinds_(textKinds), wanted_(wanted) {
        path_.push_back({std::move(start)});
    }

    // The next match; 0: there is none.
    Result<std::uint32_t> next();
    // The last match, then what lies above it up to a start category.
    std::vector<std::uint32_t> path() const;

  private:
    struct Step {
        std::vector<std::uint32_t> siblings;
        std::size_t place = 0;  // of the current one
        enum { NotVisited, AtMain, AtAlternate, Done } state = NotVisited;
        CategoryRecord category{};  // the current one, when visited

        std::uint32_t current() const { return siblings[place]; }
    };

    Result<bool> isMatch(const CategoryRecord& category);
    Result<> descend(Link link);

    CubeConnection* cube_;
    platform::Pattern pattern_;
    std::uint16_t textKinds_;  // bit n: texts of kind n
    std::uint32_t wanted_;
    std::vector<Step> path_;
};

// The search of a connection, from one qmdsFindFirst to the next.
struct CurrentSearch {
    std::optional<Search> search;
};

}  // namespace local
