// A relay of all cores: some make lots ready, say by reading them, while others take those that are ready further.
//
// A lot is made once, in a slot of its own. Then each taker gets it, and each taker gets all lots in their order: so it
// can own what it changes, such as a part of an array. A slot is used again when all takers had its lot.
//
//     runRelay({.lots = files, .slots = 10, .takers = 40}, read, count);
#pragma once

#include <cstddef>
#include <functional>

namespace platform {

struct RelaySizes {
    std::size_t lots, slots, takers;
};

// Both may be called by any thread, also make() for several lots at once. The first exception ends it and is thrown
// again in the caller.
void runRelay(const RelaySizes& sizes, const std::function<void(std::size_t lot, std::size_t slot)>& make,
              const std::function<void(std::size_t lot, std::size_t slot, std::size_t taker)>& take);

}  // namespace platform
