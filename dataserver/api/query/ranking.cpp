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

void sortPlaces(Places& places, std::span<const Number> values, bool descending) {
    std::stable_sort(places.begin(), places.end(), [&](std::uint32_t a, std::uint32_t b) {
        const Number &left = values[a], &right = values[b];
        if (!left.present() || !right.present()) return left.present() && !right.present();
        const int difference = compare(left, right);
        return descending ? difference > 0 : difference < 0;
    });
}

bool isTie(const Number& a, const Number& b) {
    return a.present() && b.present() && compare(a, b) == 0;
}

double sumOf(std::span<const Number> values, std::span<const std::uint32_t> places) {
    Summary sum(RollupKind::Sum);
    for (const auto place : places) sum.add(values[place]);
    return sum.number().present() ? sum.number().toDouble() : 0;
}

// How many of the places are needed to reach the target.
std::size_t countToReach(std::span<const Number> values, const Places& places, double target) {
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
    sortPlaces(places, values, fromTop);
    if (!counts) {
        if (!(amount > 0)) return places;
        const bool percent = operation == Opcode::TopPercentile || operation == Opcode::BottomPercentile;
        places.resize(countToReach(values, places, percent ? sumOf(values, places) * amount / 100 : amount));
        return places;
    }
    if (!(amount >= 1) || amount >= static_cast<double>(places.size())) return places;
    auto kept = static_cast<std::size_t>(amount);
    while (allTies && kept < places.size() && isTie(values[places[kept - 1]], values[places[kept]])) ++kept;
    places.resize(kept);
    return places;
}

std::vector<std::uint32_t> rankPositions(std::span<const Number> values, const Places& places) {
    std::vector<std::uint32_t> positions(places.size());
    for (std::uint32_t i = 0; i < places.size(); ++i) {
        const bool shared = i > 0 && isTie(values[places[i - 1]], values[places[i]]);
        positions[i] = shared ? positions[i - 1] : i + 1;
    }
    return positions;
}

}  // namespace qmds::api
