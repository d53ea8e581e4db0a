// Which categories of a list lie above all others of it: rows below two of them would count twice.
//
//     TRY(keepUppermost(ids, [&](std::uint32_t id) { return cube.parentsOf(id); }));
//
// Each category on the ways up is looked at once, whatever the number of ids.
#pragma once

#include <cstdint>
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "platform/result.h"

namespace qmds {

template <class ParentsOf>
class CoverTest {
  public:
    using Error = typename std::invoke_result_t<ParentsOf, std::uint32_t>::error_type;

    CoverTest(const std::vector<std::uint32_t>& ids, ParentsOf parentsOf)
        : ids_(ids.begin(), ids.end()), parentsOf_(std::move(parentsOf)) {}

    platform::Result<bool, Error> isCovered(std::uint32_t id) {
        const auto [known, isNew] = known_.try_emplace(id, false);
        if (!isNew) return known->second;
        const auto parents = TRY(parentsOf_(id));
        for (const std::uint32_t parent : parents) {
            bool isAbove = ids_.contains(parent);
            if (!isAbove) isAbove = TRY(isCovered(parent));
            if (isAbove) return known_[id] = true;
        }
        return false;
    }

  private:
    std::unordered_set<std::uint32_t> ids_;
    ParentsOf parentsOf_;
    std::unordered_map<std::uint32_t, bool> known_;
};

// `parentsOf` gives a Result with the ids of a category's parents.
template <class ParentsOf>
platform::Result<void, typename CoverTest<ParentsOf>::Error> keepUppermost(std::vector<std::uint32_t>& ids,
                                                                           ParentsOf parentsOf) {
    CoverTest<ParentsOf> test(ids, std::move(parentsOf));
    std::vector<std::uint32_t> upper;
    for (const std::uint32_t id : ids) {
        const bool isCovered = TRY(test.isCovered(id));
        if (!isCovered) upper.push_back(id);
    }
    ids = std::move(upper);
    return {};
}

}  // namespace qmds
