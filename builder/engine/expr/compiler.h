// Makes programs for calculated columns from expressions that the walk found right.
#pragma once

#include <functional>
#include <optional>

#include "builder/engine/expr/calc/program.h"
#include "builder/engine/expr/walk.h"

namespace engine {

// The number of the column that a token stands for when its values are read as this type; nothing when there is none.
using ColumnOf = std::function<std::optional<std::uint16_t>(std::size_t token, calc::ValueType type)>;

// Nothing for an expression that can't be computed for rows: one with categories or intervals, or a wrong constant.
std::optional<calc::Program> compile(const std::vector<PlainToken>& tokens, const Walked& walked,
                                     calc::ValueType result, const ColumnOf& columnOf);

}  // namespace engine
