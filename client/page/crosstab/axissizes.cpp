/*
 * Turns positions into places and back by adding up two things: the usual size times the number of
 * positions, and how far special positions differ from it. The constructor asks the rule for all
 * special positions once and keeps one running sum for each run. Within a run the exact places are
 * worked out on demand and kept in a small cache, which const methods fill too. As long as more_
 * is empty, plain multiplication and division do.
 */
#include "client/page/crosstab/axissizes.h"

#include <algorithm>
#include <numeric>

namespace page {

using grid::Position;

namespace {

constexpr Position RunLength = 512;
constexpr Position Stretch = 2048 * RunLength;  // of which special positions are asked at once

int sizeOf(const std::vector<Piece>& pieces) {
    return std::accumulate(pieces.begin(), pieces.end(), 0,
                           [](int sum, const Piece& piece) { return sum + piece.size; });
}

}  // namespace

AxisSizes::AxisSizes(Position count, Rule rule) : count_(count), rule_(std::move(rule)) {
    std::vector<Piece> pieces;
    // Steps by what is left at most, so that first ends exactly at count and does not run past it.
    for (Position first = 0; first < count; first += std::min(Stretch, count - first)) {
        const Position last = first + std::min(Stretch, count - first) - 1;
        for (const Position position : rule_.special({first, last})) {
            if (more_.empty()) more_.resize(static_cast<std::size_t>((count - 1) / RunLength) + 2);
            rule_.pieces(position, pieces);
            // Entered one run further on, so that after the summing more_[r] holds what the runs
            // before r differ by. With a usual size of 20, a position 700 of size 50 adds 30 to
            // more_[2]. A position that special() named twice would count twice.
            more_[static_cast<std::size_t>(position / RunLength) + 1] += sizeOf(pieces) - rule_.usual;
        }
    }
    std::partial_sum(more_.begin(), more_.end(), more_.begin());
}

std::vector<Piece> AxisSizes::pieces(Position position) const {
    std::vector<Piece> pieces;
    rule_.pieces(position, pieces);
    return pieces;
}

std::int64_t AxisSizes::beginOfRun(int run) const {
    return std::int64_t{run} * RunLength * rule_.usual + more_[static_cast<std::size_t>(run)];
}

const std::vector<int>& AxisSizes::run(int number) const {
    for (const Run& each : known_)
        if (each.number == number) return each.begins;
    // The slots are overwritten in turn, so a returned reference holds until eight other runs had
    // to be worked out.
    Run& run = known_[next_++ % known_.size()];
    run.number = number;
    const Position first = number * RunLength, last = first + std::min(RunLength, count_ - first) - 1;
    // Sizes go in one place further on and are then summed: with usual 20 and a second position of
    // 50, {0, 20, 50, 20} becomes {0, 20, 70, 90}.
    run.begins.assign(static_cast<std::size_t>(last - first) + 2, rule_.usual);
    run.begins.front() = 0;
    std::vector<Piece> pieces;
    for (const Position position : rule_.special({first, last})) {
        rule_.pieces(position, pieces);
        run.begins[static_cast<std::size_t>(position - first) + 1] = sizeOf(pieces);
    }
    std::partial_sum(run.begins.begin(), run.begins.end(), run.begins.begin());
    return run.begins;
}

std::int64_t AxisSizes::begin(Position position) const {
    if (more_.empty()) return std::int64_t{position} * rule_.usual;
    if (position <= 0) return 0;
    const int before = (position - 1) / RunLength;  // count() lies at the end of the last run
    return beginOfRun(before) + run(before)[static_cast<std::size_t>(position - before * RunLength)];
}

int AxisSizes::size(Position position) const {
    return more_.empty() ? rule_.usual : static_cast<int>(begin(position + 1) - begin(position));
}

Position AxisSizes::at(std::int64_t place) const {
    if (place <= 0 || count_ == 0) return 0;
    if (more_.empty())
        return rule_.usual == 0 ? 0 : static_cast<Position>(std::min<std::int64_t>(place / rule_.usual, count_ - 1));
    int low = 0, high = (count_ - 1) / RunLength;
    while (low < high) {
        // Rounded up, because low = middle would otherwise not advance when high is low + 1.
        const int middle = (low + high + 1) / 2;
        if (beginOfRun(middle) <= place)
            low = middle;
        else
            high = middle - 1;
    }
    const std::vector<int>& begins = run(low);
    // The first begin beyond the place belongs to the position after the wanted one. In {0, 20,
    // 70, 90} place 70 finds 90 at index 3, hence position 2. Places behind the end are cut to the
    // last position.
    const auto behind = std::upper_bound(begins.begin(), begins.end(), place - beginOfRun(low));
    return std::min(low * RunLength + static_cast<Position>(behind - begins.begin()) - 1, count_ - 1);
}

}  // namespace page
