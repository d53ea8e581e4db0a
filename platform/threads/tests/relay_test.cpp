/*
 * Runs relays with real threads and checks the order and content of what takers get, then how an
 * exception in make() ends a run. Lots carry their square as content, so a wrong, missing or
 * repeated lot shows up in a taker's list.
 */
#include "platform/threads/relay.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <vector>

namespace platform {
namespace {

// Each taker writes down what it gets of each lot: all lots in their order, each as it was made.
TEST(Relay, BringsEachLotToEachTakerInOrder) {
    constexpr std::size_t Lots = 200, Takers = 13;
    for (const std::size_t slots : {1u, 3u, 20u}) {
        // With fewer slots than lots, a slot refilled before its last taker has read it would show
        // a later square: with 3 slots, some are used dozens of times.
        std::vector<std::size_t> made(slots);
        std::vector<std::vector<std::size_t>> taken(Takers);
        runRelay(
            {Lots, slots, Takers}, [&](std::size_t lot, std::size_t slot) { made[slot] = lot * lot; },
            [&](std::size_t, std::size_t slot, std::size_t taker) { taken[taker].push_back(made[slot]); });
        std::vector<std::size_t> expected;
        for (std::size_t lot = 0; lot < Lots; ++lot) expected.push_back(lot * lot);
        for (const auto& lots : taken) ASSERT_EQ(lots, expected) << slots;
    }
}

TEST(Relay, EndsWithTheFirstException) {
    std::atomic<int> calls = 0;
    const auto failSoon = [&](std::size_t lot, std::size_t) {
        ++calls;
        if (lot == 5) throw std::runtime_error("lot 5");
    };
    EXPECT_THROW(runRelay({1000, 4, 3}, failSoon, [](std::size_t, std::size_t, std::size_t) {}), std::runtime_error);
    // Lots already being made may still count, so only an early end is checked, not an exact
    // number.
    EXPECT_LT(calls, 1000);
}

}  // namespace
}  // namespace platform
