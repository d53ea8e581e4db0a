// How work over many blocks is dealt out: runs of 16 blocks, each done by one thread. Few blocks aren't worth a thread;
// the caller does them alone.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "platform/threads/workpool.h"

namespace local {

inline constexpr std::size_t RunBlocks = 16;
inline constexpr std::size_t FewBlocks = 64;

// Calls work(some blocks, worker) until all had their turn. Workers are numbered below workers().
template <class Work>
void runBlocks(std::span<const std::uint16_t> blocks, Work&& work) {
    if (blocks.size() < FewBlocks) {
        if (!blocks.empty()) work(blocks, 0u);
        return;
    }
    platform::WorkPool::shared().run(
        (blocks.size() + RunBlocks - 1) / RunBlocks, [&](std::size_t run, unsigned worker) {
            const std::size_t first = run * RunBlocks;
            work(blocks.subspan(first, std::min(RunBlocks, blocks.size() - first)), worker);
        });
}
// The blocks 0 to count - 1.
inline std::vector<std::uint16_t> firstBlocks(std::uint32_t count) {
    std::vector<std::uint16_t> blocks(count);
    std::iota(blocks.begin(), blocks.end(), std::uint16_t{0});
    return blocks;
}
inline unsigned workers() {
    return platform::WorkPool::shared().threads();
}

}  // namespace local
