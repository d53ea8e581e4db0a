/*
 * Keeps a cell's calculations in working order and tells whether they can meet.
 */
#include "client/formats/calculations/cellterms.h"

#include <algorithm>

namespace formats {

void CellTerms::add(const Calculation& calculation, std::size_t first) {
    const auto goesBefore = [&](const Calculation& other) {
        if (calculation.isRaised != other.isRaised) return calculation.isRaised;
        // Without ranks, equal types stay in the order of adding; a rank goes before the first
        // with the same isRaised.
        return calculation.type > other.type || calculation.hasRank;
    };
    const auto from = calculations.begin() + static_cast<std::ptrdiff_t>(first);
    calculations.insert(std::find_if(from, calculations.end(), goesBefore), calculation);
}

bool CellTerms::canMeet() const {
    constexpr int most = 2;
    // Two ranks weigh 2 and can meet.
    int weight = 0;
    for (const Calculation& calculation : calculations)
        weight += calculation.type == Type::BusinessFunction ? 2 : calculation.hasRank ? 1 : 0;
    return weight <= most && !holdsNothing;
}

}  // namespace formats
