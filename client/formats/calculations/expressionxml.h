// Calculations in report files, below the element `CatExp`:
//
//     <Op Code="/"> <Op Code="-"> <Ref RefId="4"/> <Ref RefId="T7"/> </Op> <Const Value="2"/> </Op>
//
// "T" stands before the numbers of other calculations. An `Op` without `Code` only holds its operand.
#pragma once

#include <pugixml.hpp>

#include "client/formats/calculations/expressiontree.h"
#include "client/grid/calculations.h"

namespace formats {

void writeExpression(const ExpressionTree& tree, pugi::xml_node catExp, grid::NamePool& pool);
// Throws support::ReadError.
ExpressionTree readExpression(pugi::xml_node catExp, const grid::Calculations::NumberOf& numberOf);

}  // namespace formats
