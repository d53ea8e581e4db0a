#include "builder/engine/dimension/dateestimate.h"

namespace engine {
namespace {

constexpr std::uint32_t MonthsOfYear = 12, WeeksOfYear = 52;

// How many periods the level of a slot has in the time that the estimate looks at.
struct Periods {
    std::uint32_t years, quarters, months, weeks;

    std::uint32_t days() const { return months != 0 ? 30 * months + 5 * (months / MonthsOfYear) : 7 * weeks; }
    std::uint32_t of(std::size_t slot) const { return std::array{years, quarters, months, weeks, days()}[slot]; }
    // A level that takes only what the data needs has one period at a time: the levels below are counted within it.
    void narrow(std::size_t slot) {
        if (slot == YearSlot && years > 1) *this = {1, 4, MonthsOfYear, WeeksOfYear};
        if (slot == QuarterSlot) *this = {years, 1, 3, 13};
        if (slot == MonthSlot) *this = {years, quarters, 1, 4};
        if (slot == WeekSlot) *this = {years, quarters, 0, 1};
    }
};

Periods periodsBetween(std::uint32_t from, std::uint32_t to) {
    const std::uint32_t years = to / 10000 - from / 10000 + 1;
    const std::uint32_t months = to / 100 % 100 + MonthsOfYear * years - from / 100 % 100 + 1;
    return {years, (months - 1) / 4 + 1, months, WeeksOfYear * years};
}

}  // namespace

DateEstimate estimateDates(const GenerationBySlot& generation, std::uint32_t from, std::uint32_t to) {
    Periods periods = periodsBetween(from, to);
    DateEstimate estimate;
    bool all = false;
    for (std::size_t slot = 0; slot < DateSlots; ++slot) {
        const DateGeneration option = generation[slot];
        if (option == DateGeneration::None || option == DateGeneration::Undefined) continue;
        const bool few = option != DateGeneration::All;
        if (few && (all || (slot > YearSlot && slot < DaySlot && estimate.categories > 1))) break;
        if (few) periods.narrow(slot);
        all = all || !few;
        const std::uint32_t count = few && slot == DaySlot ? 1 : periods.of(slot);
        estimate.categories += count;
        if (all) estimate.generated += count;
    }
    return estimate;
}

}  // namespace engine
