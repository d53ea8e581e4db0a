/*
 * Sorts and ranks places, that is indexes into the values, and leaves the values where they are.
 * Stable sorting settles the order of equal values. A count smaller than the list takes a short
 * cut that sorts just the places it keeps; sums and percentiles sort first and then cut the list.
 * rankPositions() needs its places in the order that ranked() gave them.
 */
#include "dataserver/api/query/ranking.h"

#include <algorithm>
#include <numeric>

#include "dataserver/util/summary.h"

namespace qmds::api {

namespace {

Places allPlaces(std::size_t count) {
    Places places(count);
    std::iota(places.begin(), places.end(), 0u);
    return places;
}

// Below 0: the left value comes first. What isn't present comes last.
int orderOf(const Number& left, const Number& right, bool descending) {
    // A lone present value comes first in both directions: with only the left one present this is
    // 0 - 1 = -1.
    if (!left.present() || !right.present()) return right.present() - left.present();
    return descending ? compare(right, left) : compare(left, right);
}

void sortPlaces(Places& places, std::span<const Number> values, bool descending) {
    std::stable_sort(places.begin(), places.end(),
                     [&](std::uint32_t a, std::uint32_t b) { return orderOf(values[a], values[b], descending) < 0; });
}

bool isTie(const Number& a, const Number& b) {
    return a.present() && b.present() && compare(a, b) == 0;
}

double sumOf(std::span<const Number> values, std::span<const std::uint32_t> places) {
    Summary sum(RollupKind::Sum);
    for (const auto place : places) sum.add(values[place]);
    return sum.number().present() ? sum.number().toDouble() : 0;
}

// What sortPlaces() would leave at the front of ascending places. The others aren't sorted, since there may be
// millions.
void keepFirst(Places& places, std::size_t count, std::span<const Number> values, bool descending, bool allTies) {
    // nth_element isn't stable, so the place itself breaks ties; without that, any of several
    // equal values could be the ones kept.
    const auto isBefore = [&](std::uint32_t a, std::uint32_t b) {
        const int order = orderOf(values[a], values[b], descending);
        return order != 0 ? order < 0 : a < b;
    };
    // Needs a count of at least 1 and no more than there are places; ranked() sees to it.
    const auto last = places.begin() + static_cast<std::ptrdiff_t>(count) - 1;
    std::nth_element(places.begin(), last, places.end(), isBefore);
    const auto end = !allTies ? last + 1 : std::partition(last + 1, places.end(), [&](std::uint32_t place) {
        return isTie(values[*last], values[place]);
    });
    places.erase(end, places.end());
    // Back to ascending places, since the steps above shuffle them and the stable sort would keep
    // that disorder among equal values.
    std::ranges::sort(places);
    sortPlaces(places, values, descending);
}

// How many of the places are needed to reach the target.
std::size_t countToReach(std::span<const Number> values, const Places& places, double target) {
    // With 50, 30 and 20 and a target of 60 the sums are 50 and 80, so 2 places are enough. A
    // negative target is reached from above.
    Summary sum(RollupKind::Sum);
    for (std::size_t i = 0; i < places.size(); ++i) {
        sum.add(values[places[i]]);
        const double reached = sum.number().toDouble();
        if (target < 0 ? reached <= target : reached >= target) return i + 1;
    }
    return places.size();
}

}  // namespace

Places sorted(std::span<const Number> values, bool descending) {
    Places places = allPlaces(values.size());
    // Values 5, 7, 5 start as places 2, 1, 0 and end as 1, 2, 0, which turns the equal ones round.
    if (descending) std::reverse(places.begin(), places.end());
    sortPlaces(places, values, descending);
    return places;
}

Places ranked(std::span<const Number> values, Opcode operation, double amount, bool allTies) {
    const bool fromTop =
        operation == Opcode::TopCount || operation == Opcode::TopSum || operation == Opcode::TopPercentile;
    const bool counts = operation == Opcode::TopCount || operation == Opcode::BottomCount;
    Places places = allPlaces(values.size());
    if (!counts)
        std::erase_if(places, [&](std::uint32_t place) {
            return !values[place].present() || values[place].kind == Number::Kind::Text;
        });
    if (counts && amount >= 1 && amount < static_cast<double>(places.size())) {
        keepFirst(places, static_cast<std::size_t>(amount), values, fromTop, allTies);
        return places;
    }
    sortPlaces(places, values, fromTop);
    if (!counts) {
        if (!(amount > 0)) return places;
        const bool percent = operation == Opcode::TopPercentile || operation == Opcode::BottomPercentile;
        places.resize(countToReach(values, places, percent ? sumOf(values, places) * amount / 100 : amount));
        return places;
    }
    return places;
}

std::vector<std::uint32_t> rankPositions(std::span<const Number> values, const Places& places) {
    std::vector<std::uint32_t> positions(places.size());
    for (std::uint32_t i = 0; i < places.size(); ++i) {
        // Two missing values are no tie, so each gets a position of its own.
        const bool shared = i > 0 && isTie(values[places[i - 1]], values[places[i]]);
        positions[i] = shared ? positions[i - 1] : i + 1;
    }
    return positions;
}

}  // namespace qmds::api
