// A report's calculations: what its calculated members are worth in each cell, how they are made, told and stored.
//
//     Calculator calculator(report);
//     report.use(calculator);
//
// The data server does the arithmetic. A cell where calculations meet becomes one program for it, in which the operands
// of one calculation are what the next one makes of them.
#pragma once

#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/formats/calculations/cellterms.h"
#include "client/formats/calculations/expressiontree.h"
#include "client/grid/grid.h"

namespace formats {

// Positions of the actual lists.
struct CellPlace {
    grid::Position row = grid::NoPosition, column = grid::NoPosition, layer = grid::NoPosition;

    grid::Position& on(grid::AxisId axis) {
        return axis == grid::AxisId::Rows ? row : axis == grid::AxisId::Columns ? column : layer;
    }
    grid::Position on(grid::AxisId axis) const { return const_cast<CellPlace&>(*this).on(axis); }
};

class Calculator : public grid::Calculations {
  public:
    explicit Calculator(grid::Grid& report) : report_(report) {}

    grid::ExpressionFacts facts(grid::PoolNumber expression) override;
    std::vector<grid::PoolNumber> categories(grid::PoolNumber expression) override;
    grid::CellProgram program(grid::Position row, grid::Position column, grid::Position layer,
                              std::vector<std::uint8_t>& bytes) override;
    std::vector<grid::NewCalculation> make(const grid::CalculationRequest& request) override;
    std::string explain(grid::Position row, grid::Position column, grid::Position layer) override;
    void write(pugi::xml_node catExp, grid::PoolNumber expression) override;
    std::vector<std::uint8_t> read(pugi::xml_node catExp, const NumberOf& numberOf) override;

    // ---- For programs
    const grid::Grid& report() const { return report_; }
    const ExpressionTree& tree(grid::PoolNumber expression);
    const ExpressionTree& resolved(const ExpressionTree& tree);  // what a reference to a calculation means
    Type typeOf(const ExpressionTree& tree);
    QmdsId dimensionOf(const ExpressionTree& tree);  // of its first category; 0 for none
    QmdsId dimensionOf(QmdsId category) const;
    QmdsId idOf(grid::PoolNumber category) const { return report_.pool().id(category); }
    CellTerms termsAt(const CellPlace& place);
    // The same cell at the totals by which the report's value mode divides it.
    CellTerms totalTerms(const CellPlace& place, CellTerms terms) const;
    // The same cell at the total over its innermost member on an axis.
    CellTerms subtotalTerms(const CellPlace& place, CellTerms terms, grid::AxisId axis) const;
    // What the grid says of a rank or forecast that a calculation on this axis refers to.
    QmdsValue gridValue(grid::PoolNumber expression, grid::AxisId axis, const CellPlace& place) const;
    QmdsValue gridValue(const CellPlace& place) const;
    // The values of a calculation at the other axis' members up to the cell's own, added up. In an Explorer report
    // these are the members beside it. Totals never count, nor what is calculated from members that are added already.
    // `except`: leaves out this category or calculation.
    QmdsValue runningTotal(const Calculation& calculation, const ExpressionTree& value, const CellPlace& place,
                           const ExpressionTree* except);
    // To be called when the cube's values or the dimension line may have changed.
    void forget() { runningTotals_.clear(); }

  private:
    struct Known {
        std::vector<std::uint8_t> bytes;
        ExpressionTree tree;
        grid::ExpressionFacts facts;
        bool isFacing = false;  // its facts are being worked out
    };
    // Along one row or column: for each position the sum up to there.
    using RunningTotal = std::vector<std::pair<grid::Position, QmdsValue>>;
    void addTerms(const grid::Axis& axis, grid::Axis::Home at, bool isInnermost, CellTerms& terms);
    bool stands(const ExpressionTree& member, const CellTerms& terms, grid::AxisId axis);
    const RunningTotal& totalsAlong(const Calculation& calculation, const ExpressionTree& value, const CellPlace& place,
                                    const ExpressionTree* except);
    RunningTotal addUp(const Calculation& calculation, const ExpressionTree& value, const CellPlace& place,
                       const ExpressionTree* except);
    Known& known(grid::PoolNumber expression);
    std::string shownText(const CellPlace& place) const;
    std::uint32_t factsOf(const ExpressionTree& tree);
    void addReferences(const ExpressionTree& tree, std::set<grid::PoolNumber>& found);

    grid::Grid& report_;
    std::unordered_map<grid::PoolNumber, Known> known_;
    int nesting_ = 0;  // of the calculations whose facts are being worked out
    std::map<std::vector<std::uint64_t>, RunningTotal> runningTotals_;
};

}  // namespace formats
