// How work over many blocks is dealt out: runs of 16 blocks, each done by one thread. Few blocks aren't worth a thread;
// the caller does them alone.
#pragma once

#include <algorithm>

#include "platform/threads/workpool.h"

namespace local {

inline constexpr unsigned RunBlocks = 16;
inline constexpr unsigned FewBlocks = 64;

// Calls work(first, last, worker) for runs that cover `blocks` blocks. Workers are numbered below workers().
template <class Work>
void runBlocks(unsigned blocks, Work&& work) {
    if (blocks < FewBlocks) {
        if (blocks > 0) work(0u, blocks, 0u);
        return;
    }
    platform::WorkPool::shared().run((blocks + RunBlocks - 1) / RunBlocks, [&](std::size_t run, unsigned worker) {
        const auto first = static_cast<unsigned>(run * RunBlocks);
        work(first, std::min(blocks, first + RunBlocks), worker);
    });
}
inline unsigned workers() {
    return platform::WorkPool::shared().threads();
}

}  // namespace local
