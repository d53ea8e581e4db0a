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
inline constexpr std::size_t FewRuns = 4;

// Calls work(some blocks, worker) until all had their turn. Workers are numbered below workers(). Where much is done
// for each block, shorter runs keep the threads from waiting for the last one.
template <class Work>
void runBlocks(std::span<const std::uint16_t> blocks, Work&& work, std::size_t runLength = RunBlocks) {
    if (blocks.size() < FewRuns * runLength) {
        if (!blocks.empty()) work(blocks, 0u);
        return;
    }
    platform::WorkPool::shared().run(
        (blocks.size() + runLength - 1) / runLength, [&](std::size_t run, unsigned worker) {
            const std::size_t first = run * runLength;
            work(blocks.subspan(first, std::min(runLength, blocks.size() - first)), worker);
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
