// Turns the text of a calculation into the byte code that is evaluated for each cell.
//
//   condition  = all { OR all }                      all = comparison { AND comparison }
//   comparison = sum [ (= | <> | < | <= | > | >=) sum ]
//   sum        = product { (+ | -) product }         product = factor { (* | /) factor }
//   factor     = { + | - } operand [ ^ factor ]
//   operand    = "name" | number | NULL | ( condition ) | function ( arguments )
//
// Names are codes or ids of measures, for a category of the categories of its dimension. Conditions stand in IFF only.
// The whole text may be AVG_ROLLUP("measure") or WT_AVG_ROLLUP("measure", "weight"): then the measure keeps its rows
// and is rolled up as an average.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"
#include "dataserver/util/value.h"

namespace local {

class CubeConnection;

// What the outermost operation is. Of several calculated categories in a cell, the one of the lowest kind goes first.
enum class CalculationClass : std::uint32_t { Other = 512, Additive = 4096, Multiplicative = 8192 };

struct Calculation {
    std::vector<std::uint8_t> code;
    CalculationClass kind = CalculationClass::Other;
    qmds::RollupKind rollup = qmds::RollupKind::None;  // Average or WeightedAverage: the text only says so
    std::uint32_t weight = 0;
};

// Fails with SyntaxError, NameNotFound with the name, or OutOfMemory for an empty text.
Result<Calculation> compileMeasure(CubeConnection& cube, std::uint32_t measure, std::string_view text);
Result<Calculation> compileCategory(CubeConnection& cube, const CategoryRecord& category, std::string_view text);

}  // namespace local
