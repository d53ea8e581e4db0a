/*
 * Folds chosen rows of a block into a Total and turns a Total into a number. Magnitudes lie in bit
 * planes with the sign apart, so an extreme is found plane by plane and not value by value.
 * addRows notes failed states first, then narrows the rows to those with a number and lets one
 * fold use them up. Totals of several blocks meet in merge, and number() decides at the end
 * whether a state or a value shows.
 */
#include "dataserver/local/engine/total.h"

#include <algorithm>
#include <bit>

namespace local {
namespace {

using qmds::Number;
using qmds::State;

// Keeps the rows that have the bit (lack it), if there are any.
bool keepIfAny(RowSet& rows, const Word* plane, bool having) {
    const unsigned count = rows.last - rows.first;
    Word* const some = &rows.words[rows.first];
    const Word* const bits = plane + rows.first;
    const Kernels& run = kernels();
    // If no row would be left, the set stays as it was, so it never gets empty here and the next
    // plane can still decide.
    if (!(having ? run.meets : run.exceeds)(some, bits, count)) return false;
    (having ? run.intersect : run.subtract)(some, bits, count);
    return true;
}

// The largest or smallest magnitude, bit by bit from the highest on. `rows` isn't empty and is used up.
std::int64_t extreme(RowSet& rows, const Planes& planes, bool largest) {
    std::int64_t magnitude = 0;
    // Only bits in use have a plane, the lowest first, so this starts behind the last and steps
    // back once per bit.
    const Word* plane = planes.words + std::size_t{static_cast<unsigned>(std::popcount(planes.used))} * BlockWords;
    for (std::uint64_t left = planes.used; left != 0;) {
        const std::uint64_t bit = std::bit_floor(left);
        left &= ~bit;
        plane -= BlockWords;
        // Largest of 5 and 6: bit 4 keeps both, bit 2 keeps 6, bit 1 finds none, so 6. For the
        // smallest, a bit is set when no row lacks it: 4, not 2, then 1, so 5.
        if (keepIfAny(rows, plane, largest) == largest) magnitude |= static_cast<std::int64_t>(bit);
    }
    return magnitude;
}

// Unlike keepIfAny this may leave no row, so callers ask for empty() afterwards.
void intersect(RowSet& rows, const Word* words) {
    kernels().intersect(&rows.words[rows.first], words + rows.first, rows.last - rows.first);
    rows.trim();
}

__int128 sumOf(const MeasureColumns::Block& block, RowSet& rows) {
    auto sum = static_cast<__int128>(kernels().sum(rows.words.data(), block.planes, rows.first, rows.last));
    if (!block.negative) return sum;
    // The first sum took negative rows as positive, so they come off twice: 5 and -3 give 8, then
    // 8 - 2 * 3 = 2.
    intersect(rows, block.negative);
    if (rows.empty()) return sum;
    return sum - 2 * static_cast<__int128>(kernels().sum(rows.words.data(), block.planes, rows.first, rows.last));
}

// Negative rows decide about the smallest number, the others about the largest.
std::int64_t extremeOf(const MeasureColumns::Block& block, RowSet& rows, bool largest) {
    if (!block.negative) return extreme(rows, block.planes, largest);
    // Of -7, -2 and 3 the smallest is sought among -7 and -2 by the largest magnitude. Without the
    // 3, the largest is -2, by the smallest magnitude.
    if (keepIfAny(rows, block.negative, !largest))
        return largest ? extreme(rows, block.planes, true) : -extreme(rows, block.planes, true);
    return largest ? -extreme(rows, block.planes, false) : extreme(rows, block.planes, false);
}

// Takes a copy of the rows, since addRows still needs its own for the numbers.
std::uint8_t highestState(const Word* states, RowSet rows) {
    std::uint8_t state = 0;
    for (unsigned plane = StatePlanes; plane-- > 0;)
        if (keepIfAny(rows, states + plane * BlockWords, true)) state |= static_cast<std::uint8_t>(1u << plane);
    return state;
}

}  // namespace

void addRows(const MeasureColumns::Block& block, RowSet& rows, Fold fold, Total& total) {
    if (rows.empty()) return;
    if (block.states) total.failed = std::max(total.failed, highestState(block.states, rows));
    if (!block.hasNumbers) return;
    if (block.numbers) intersect(rows, block.numbers);
    if (rows.empty()) return;
    // Counted before the fold, which uses the rows up.
    total.rows += rows.count();
    switch (fold) {
        case Fold::Sum:
            total.sum += sumOf(block, rows);
            break;
        case Fold::Smallest:
            total.smallest = std::min(total.smallest, extremeOf(block, rows, false));
            break;
        case Fold::Largest:
            total.largest = std::max(total.largest, extremeOf(block, rows, true));
            break;
    }
}

void Total::merge(const Total& other) {
    sum += other.sum;
    smallest = std::min(smallest, other.smallest);
    largest = std::max(largest, other.largest);
    rows += other.rows;
    failed = std::max(failed, other.failed);
}

Number Total::number(Fold fold, std::uint16_t decimals) const {
    const auto worst = static_cast<State>(failed);
    if (worst > State::DivisionByZero) return Number::absent(worst);
    if (rows == 0) return Number::absent(worst == State::Zero ? State::Missing : worst);
    if (fold == Fold::Smallest) return Number::ofInteger(smallest, decimals);
    if (fold == Fold::Largest) return Number::ofInteger(largest, decimals);
    // A sum beyond 64 bits doesn't survive the cast, and goes on as a real number with its
    // decimals divided out.
    const auto integer = static_cast<std::int64_t>(sum);
    if (integer == sum) return Number::ofInteger(integer, decimals);
    return Number::ofReal(static_cast<double>(sum) / qmds::powerOfTen(decimals));
}

}  // namespace local
