// Objects of a model as views, pages and dialogs list them, where these aren't plainly the members of another object.
#pragma once

#include "builder/modelaccess/model.h"

namespace document {

using namespace modelaccess;

// All cubes; behind each group its members.
std::vector<LwCube> cubeTree(const LwModel& model);
// The views that a dimension has beside the two that every dimension has.
std::vector<LwView> ownViews(const LwDimension& dimension);

// The columns of all queries but those of packages. Of several with one name the first stands for them all.
enum class Columns : std::uint8_t { All, Dates };
std::vector<LwColumn> queryColumns(const LwModel& model, Columns which = Columns::All);
// The levels of the dimension that this column feeds; one without a name has its column's. None when several are fed.
std::vector<std::string> levelNames(const LwModel& model, std::string_view column);

LwDataSource packageSource(const LwModel& model);  // empty when the model has none

// A measure with the values of a column or package item, before the one at `place`, or last.
constexpr std::size_t Last = static_cast<std::size_t>(-1);
LwMeasure makeMeasure(const LwModel& model, const LwColumn& values, std::size_t place = Last,
                      const LwMeasure& folder = {});

}  // namespace document
