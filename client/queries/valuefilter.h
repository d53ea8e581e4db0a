// A restriction by value: of the categories of one dimension those with the largest or smallest values of a measure, or
// those whose value compares with one or two numbers. Advanced subsets refer to it by its id.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <pugixml.hpp>

#include "client/queries/objects.h"
#include "client/support/setquery.h"

namespace support {
class Region;
}

namespace queries {

struct ValueFilter {
    enum class Mode : std::int8_t { Unset = -1, Count, Percent, Comparison };
    enum class Operator : std::int8_t {
        Unset = -1,
        Largest,
        Smallest,
        Above,
        AtLeast,
        Below,
        AtMost,
        Equal,
        Between,
    };

    int id = -1;  // given by the report
    std::string name = {};
    CubeObject dimension = {};  // the root of the dimension whose categories are chosen
    CubeObject measure = {};
    Mode mode = Mode::Unset;
    Operator comparison = Operator::Unset;
    std::int32_t count = 10;
    std::optional<double> bound = {}, secondBound = {};
    // The categories of other dimensions for which the values are taken.
    std::vector<CubeObject> basedOn = {};

    friend bool operator==(const ValueFilter&, const ValueFilter&) = default;
};

// What the window begins with, and takes.
inline constexpr std::int32_t LeastCount = 1, MostCount = 30000;
inline constexpr int MostFilterId = 1'000'000'000;  // from files: there are always higher ones to give
inline constexpr double FirstBound = 1000, FirstSecondBound = 2000;

// 10 largest values of Revenue
std::string describe(const ValueFilter& filter, const cube::Cube& cube, const support::Region& region);
// One that restricts nothing is passed over. One that can't be asked names what the cube lacks, or is half made.
bool isSet(const ValueFilter& filter);
bool isComplete(const ValueFilter& filter);

// The members that stay. Throws cube::CubeError when the filter isn't complete.
support::SetQuery restricted(const support::SetQuery& set, const ValueFilter& filter);

// ">=", "Largest", "Between": how automation names an operator. The mode goes with it.
std::optional<std::pair<ValueFilter::Mode, ValueFilter::Operator>> parseOperator(std::string_view text);

// For which category of another dimension the values are taken: what the filter says, or, for a new one, the dimension
// line. A dimension that the filter doesn't know yet has none. That of the measures isn't among them.
struct DimensionSetting {
    cube::Dimension dimension;
    CubeObject category;
};
std::string describe(const DimensionSetting& setting);  // says when it isn't valid any more
std::vector<DimensionSetting> settingsOf(const ValueFilter* filter, const cube::Dimension& restricted);
std::string basedOnText(const ValueFilter& filter, const cube::Cube& cube);

void write(const ValueFilter& filter, pugi::xml_node element, FileObjects& objects);
void read(ValueFilter& filter, pugi::xml_node element, FileObjects& objects);

}  // namespace queries
