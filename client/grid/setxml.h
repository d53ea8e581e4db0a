// The category sets of a report as children of `ReportSettings`:
//
//     <StandardReporting>
//       <Set Number="1" QueryKey="5" SetDimension="0" Hidden="true">
//         <SetFormatEntries RefId="7" Format="3"/>
//         <SetCalculation Label="Sum"> <CalcOp Operations="1"/> </SetCalculation> </Set>
//
// A file has one `Category` with `QueryKey` in the place of a set's members; what these have in common stands at the
// `Set`. Undo texts have the members themselves.
#pragma once

#include <vector>

#include <pugixml.hpp>

#include "client/grid/gridstate.h"
#include "client/grid/storedform.h"

namespace grid {

// What all members have alike.
Member commonOf(const GridState& state, const std::vector<MemberId>& members);

void writeSets(pugi::xml_node settings, GridState& state, TextUse use);
// Throws support::ReadError.
std::vector<CategorySet> readSets(pugi::xml_node settings, GridState& state);

}  // namespace grid
