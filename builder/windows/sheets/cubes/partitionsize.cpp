/*
 * Keeps the size of a partition and its percentage of all rows in step. The caller owns both
 * numbers; only the size is changed here, in place, and the percentage is worked out anew at each
 * call.
 */
#include "builder/windows/sheets/cubes/partitionsize.h"

#include <algorithm>

namespace windows {
namespace {

constexpr int All = 100, MostOfLarge = 25;
constexpr std::uint32_t Large = 10'000'001;

}  // namespace

int PartitionSize::largestShare() const {
    return rows_ < Large ? All : MostOfLarge;
}

int PartitionSize::share() const {
    if (rows_ == 0) return 1;
    // In 64 bits, since 4'000'000'000 rows times 100 would overflow 32.
    const auto percent = std::uint64_t{size_} * All / rows_;
    return static_cast<int>(std::clamp<std::uint64_t>(percent, 1, static_cast<std::uint64_t>(largestShare())));
}

void PartitionSize::setShare(int percent) {
    size_ = static_cast<std::uint32_t>(
        std::max<std::uint64_t>(1, std::uint64_t{rows_} * static_cast<std::uint64_t>(percent) / All));
}

void PartitionSize::limit() {
    if (rows_ == 0) return;
    const auto most = std::uint64_t{rows_} * static_cast<std::uint64_t>(largestShare()) / All;
    size_ = static_cast<std::uint32_t>(std::clamp<std::uint64_t>(size_, 1, std::max<std::uint64_t>(most, 1)));
}

}  // namespace windows
