// A rule by which figures stand out: up to five ranges of values, each with the style that it gives, or that hides rows
// and columns whose figures all lie in it. The first range that holds a value counts.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/grid/terms.h"

namespace formats {

struct ExceptionRange {
    static constexpr double Open = 1e308;  // no bound on this side; below 0 at the lower end

    std::string style;
    bool isHiding = false;
    double low = -Open, high = Open;  // both belong to it

    // By itself or by its style.
    bool hides() const;
    bool operator==(const ExceptionRange&) const = default;
};

struct ExceptionRule {
    enum class Where : std::uint8_t { Selection, Rows, Columns, All };
    static constexpr std::size_t MostRanges = 5;

    std::string name;
    Where where = Where::All;  // to what it is applied
    std::vector<ExceptionRange> ranges = {};
    // The member whose values decide in place of those of the cells that cross it; 0: none.
    grid::PoolNumber driver = 0;
    // Kept for whoever runs macros.
    std::string macro = {}, macroStyle = {};

    const ExceptionRange* find(double value) const;
    bool operator==(const ExceptionRule&) const = default;
};

}  // namespace formats
