// Custom subsets: selections of categories that a report keeps under a name. In the open cube each stands in its
// dimension like a category of its own, with members and values.
//
//     CustomSubset best{.method = CustomSubset::ByMeasure, .name = "Best three", .dimension = "Products"};
//     best.byMeasure = {.measure = {"Measures", "Sales"}, .condition = ValueCutoff{ValueCutoff::Top, 3},
//                       .place = {{"Products", "All"}, SearchPlace::Lowest}};
//     best.create(cube);
//
// A subset names everything by codes. So it holds on a cube that was built anew, and what one cube lacks isn't lost for
// the next. The cube forgets its category when it is closed: then it is created again.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/cube.h"
#include "client/support/setquery.h"

namespace cube {

struct CategoryName {
    std::string dimension, code;
    auto operator<=>(const CategoryName&) const = default;
};

// Where a search looks, seen from a category of the subset's dimension.
struct SearchPlace {
    enum Scope : std::int32_t { Children = 0, AllBelow = 1, Lowest = 2, AllButLowest = 3 };

    CategoryName category;
    Scope scope = Children;
};

struct NameSearch {
    enum Comparison : std::int32_t { Contains = 0, BeginsWith = 1, EndsWith = 2, Is = 3 };

    std::string text;
    Comparison comparison = Contains;
    SearchPlace place;
};

// Values from one number to another, both included. The numbers stay as they were typed, with "." before the decimals.
struct ValueRange {
    std::string from = "0.0", to = "0.0";
    bool withoutLeast = true, withoutMost = true;
};
struct ValueCutoff {
    enum End : std::int32_t { Top = 0, Bottom = 1 };

    End end = Top;
    std::uint32_t count = 0;
};

struct MeasureSearch {
    CategoryName measure;
    std::string currency = {};  // in which values are compared; empty: as the cube shows them
    std::int32_t decimals = 0;  // of the measure as it is shown
    std::variant<ValueRange, ValueCutoff> condition = {};
    SearchPlace place = {};
    std::vector<CategoryName> elsewhere = {};  // categories of other dimensions for which the values are taken
};

struct CustomSubset {
    enum Method : std::int32_t { None = 0, ByName = 1, ByMeasure = 2, PickList = 3 };

    std::string code = {};  // tells it apart in the report; create() gives one
    Method method = None;
    std::string name = {};
    std::string dimension = {};
    bool byShortName = false;                  // a category without one counts by its long name
    std::vector<CategoryName> drillPath = {};  // from the root down; create() completes it
    std::vector<NameSearch> byName = {};
    std::optional<MeasureSearch> byMeasure = {};
    std::vector<CategoryName> included = {}, excluded = {};
    std::uint32_t fingerprint = 0;  // of all the above; create() computes it
    QmdsId category = 0;            // its own one in the open cube

    // Its element below "custom_subsets". One without a method isn't written.
    void write(pugi::xml_node parent) const;
    static CustomSubset read(pugi::xml_node element);

    // What its searches find in this cube, with what was included and excluded by hand.
    support::SetQuery query(const Cube& cube) const;
    // Puts it into the cube, or changes it there. Throws CubeError when the cube lacks what it searches by, or refuses
    // it.
    void create(Cube& cube);
};

// Creates all that can be. What is wrong with the others is told for each; they keep their definition.
std::vector<std::string> createAll(std::span<CustomSubset> subsets, Cube& cube);

}  // namespace cube
