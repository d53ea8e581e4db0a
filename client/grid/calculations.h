// What the grid needs to know of expressions: the calculated members of a report, of which it holds only the bytes.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include <pugixml.hpp>

#include "client/grid/facts.h"
#include "client/grid/terms.h"

namespace grid {

// One of the calculations that a user can ask for.
struct CalculationRequest {
    enum class Operation : std::uint32_t {
        Add = 1,
        Subtract = 2,
        Multiply = 4,
        Divide = 8,
        Power = 16,
        Percent = 32,
        Minimum = 64,
        Maximum = 128,
        Average = 256,
        Accumulate = 1024,
        PercentOfBase = 2048,
        CumulativePercent = 4096,
        Rollup = 0x4000,
        Growth = 0x8000,
        Forecast = 0x10000,
    };

    Operation operation = Operation::Add;
    std::vector<MemberRef> members = {};
    std::vector<PoolNumber> categories = {};  // the same for those that don't stand on the report
    std::variant<std::monostate, double, MemberRef, PoolNumber> second = {};  // second operand or base
    bool reversed = false;                                                    // the second operand comes first
    bool eachAlone = false;    // a calculation for each member, not one over all
    bool ofSubtotals = false;  // the base is the subtotal
    bool withoutBase = false;
    std::string label = {};  // empty: the default one
};

struct NewCalculation {
    PoolNumber expression = 0;
    std::string label;
};

inline constexpr Position OtherPosition = -2;

// What a cell is that lies at one or more calculated members.
enum class CellProgram : std::uint8_t {
    Plain,    // the cube answers it
    Program,  // the bytes do, in the form that the data server's calculated queries take
    Missing,  // "na"
    Error,
};

class Calculations {
  public:
    virtual ~Calculations() = default;

    // Throws support::ReadError for an expression that is made of itself, as only a damaged file can tell it.
    virtual ExpressionFacts facts(PoolNumber expression) = 0;
    // The categories that it is made of, also through other calculations.
    virtual std::vector<PoolNumber> categories(PoolNumber /*expression*/) { return {}; }
    // Appends the program of the cell at these positions of the actual lists. A layer of -1 is none; a position may be
    // OtherPosition, which stands for all of Axis::gatheredCategories() together.
    virtual CellProgram program(Position row, Position column, Position layer, std::vector<std::uint8_t>& bytes) = 0;
    // Expressions and labels for a request; empty when it can't be met.
    virtual std::vector<NewCalculation> make(const CalculationRequest&) = 0;
    // Positions as for program().
    virtual std::string explain(Position row, Position column, Position layer) = 0;
    // The report, the dimension line or the cube's values changed.
    virtual void forget() {}

    // The content of the element `CatExp`. Written operands go through NamePool::reference(), read ones through
    // `numberOf`, which knows what a reference of that file means in the pool; 0: nothing. Reading gives the
    // expression's bytes and throws support::ReadError.
    using NumberOf = std::function<PoolNumber(std::string_view reference)>;
    virtual void write(pugi::xml_node catExp, PoolNumber expression) = 0;
    virtual std::vector<std::uint8_t> read(pugi::xml_node catExp, const NumberOf& numberOf) = 0;
};

}  // namespace grid
