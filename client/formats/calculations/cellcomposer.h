// Works out what a calculated cell is made of: cells of the cube, numbers, and the operations that join them, in
// postfix order. A program for the data server is one way to write that down, an explanation another.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "client/formats/calculations/calculator.h"

namespace formats {

class CellOutput {
  public:
    virtual ~CellOutput() = default;

    virtual void cell(const std::vector<Coordinate>& coordinates) = 0;
    virtual void number(const QmdsValue& value) = 0;
    // Whether a rank is told by what it ranks, and not by its number.
    virtual bool explains() const { return false; }
    // A period of an axis' forecast, whose value is the grid's.
    virtual void forecast(const ExpressionTree&, grid::AxisId, const QmdsValue& value) { number(value); }
    // Round the operands of an operation, and behind each of them. Growth has three: the later value, the earlier one,
    // and that one again.
    virtual void begin(Token) {}
    virtual void operand(Token operation, std::size_t index) = 0;
    virtual void end(Token operation) = 0;
};

class CellComposer {
  public:
    // showsShares: whether the report's value mode counts.
    CellComposer(Calculator& calculator, const CellPlace& place, CellOutput& output, bool showsShares = true)
        : calculator_(calculator), place_(place), output_(output), showsShares_(showsShares) {}

    // What was put out counts only for `Program`.
    grid::CellProgram compose(CellTerms terms);

  private:
    // Whether a calculation leaves a value that the report's value mode has still to divide.
    std::optional<bool> leavesValue(const ExpressionTree& tree, std::size_t index);
    // What the calculations from `index` on make of the coordinates that are there.
    void composeNext(std::size_t index);
    void compose(const ExpressionTree& tree, std::size_t index);
    void composeReferred(grid::PoolNumber expression, std::size_t index);
    void composeAt(const std::vector<grid::PoolNumber>& references, bool asOne, std::size_t index);
    void composeMeeting(const ExpressionTree& tree, std::size_t index);
    void composeParts(const ExpressionTree& tree, std::size_t index);
    void composeAtBase(const ExpressionTree& percentage, std::size_t index);
    void composeRunningTotal(const ExpressionTree& tree, std::size_t index);

    Calculator& calculator_;
    CellPlace place_;
    CellOutput& output_;
    bool showsShares_;
    CellTerms terms_;
    grid::CellProgram result_ = grid::CellProgram::Program;
    int depth_ = 0;
    int steps_ = 0;
};

}  // namespace formats
