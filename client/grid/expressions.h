// The two expressions that the grid makes itself, as bytes of the client's token form: a rank of a member, and a step
// of a forecast. Behind them, the calculations of a program that brings none of its own.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "client/grid/calculations.h"
#include "client/grid/namepool.h"

namespace grid {

std::vector<std::uint8_t> intersectionExpression(std::span<const PoolNumber> categories);
// Of such an expression; none for any other.
std::vector<PoolNumber> intersectedCategories(std::span<const std::uint8_t> expression);

// `id` tells rankings of the same member apart.
std::vector<std::uint8_t> rankExpression(std::int32_t id, PoolNumber operand, bool operandIsExpression);

// Both are 0 for an expression that is no rank.
std::int32_t rankNumber(std::span<const std::uint8_t> expression);
PoolNumber rankedOperand(std::span<const std::uint8_t> expression);

struct ForecastStep {
    std::int32_t periods = 0;  // of the whole forecast
    std::int32_t period = 0;   // this one, from 0
    std::int32_t method = 0;
};
std::vector<std::uint8_t> forecastExpression(const ForecastStep& step);
std::optional<ForecastStep> readForecast(std::span<const std::uint8_t> expression);

// Knows ranks and forecasts. All other expressions of a file are kept and written back as they were read; their cells
// are missing.
class PlainCalculations : public Calculations {
  public:
    explicit PlainCalculations(NamePool& pool) : pool_(pool) {}

    ExpressionFacts facts(PoolNumber expression) override;
    CellProgram program(Position, Position, Position, std::vector<std::uint8_t>&) override {
        return CellProgram::Missing;
    }
    std::vector<NewCalculation> make(const CalculationRequest&) override { return {}; }
    std::string explain(Position, Position, Position) override { return {}; }
    void write(pugi::xml_node catExp, PoolNumber expression) override;
    std::vector<std::uint8_t> read(pugi::xml_node catExp, const NumberOf& numberOf) override;

  private:
    NamePool& pool_;
};

}  // namespace grid
