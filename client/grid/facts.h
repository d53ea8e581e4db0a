// What an expression is and what it holds, in one word that `Calculations` works out once. Callers ask the questions.
#pragma once

#include <cstdint>

namespace grid {

class ExpressionFacts {
  public:
    enum Bit : std::uint32_t {
        // The outermost operation.
        IsSum = 0x1,      // or difference
        IsProduct = 0x2,  // or quotient or power
        IsFunction = 0x4,
        IsBusinessFunction = 0x8,
        IsReference = 0x10,
        IsConstant = 0x20,
        IsRank = 0x40,
        // Operations inside.
        HasAdd = 0x100,
        HasSubtract = 0x200,
        HasMultiply = 0x400,
        HasDivide = 0x800,
        HasMaximum = 0x1000,
        HasMinimum = 0x2000,
        HasPower = 0x4000,
        HasAverage = 0x8000,
        HasRank = 0x10000,
        HasAccumulate = 0x20000,
        HasPercentOfBase = 0x40000,
        HasCumulativePercent = 0x80000,
        HasPercent = 0x100000,
        HasShare = 0x200000,
        HasIntersection = 0x400000,
        HasRollupGroup = 0x800000,
        HasExpression = 0x1000000,
        HasGrowth = 0x2000000,
        HasForecast = 0x4000000,
    };

    constexpr ExpressionFacts() = default;
    constexpr explicit ExpressionFacts(std::uint32_t word) : word_(word) {}

    constexpr std::uint32_t word() const { return word_; }
    constexpr bool has(std::uint32_t bits) const { return (word_ & bits) != 0; }

    constexpr bool isPlain() const { return has(IsReference) && !has(HasShare); }
    constexpr bool isCalculation() const {
        return has(IsSum | IsProduct | IsBusinessFunction) || (has(IsFunction) && !has(IsRank)) ||
               (has(HasRollupGroup) && !has(HasIntersection));
    }
    constexpr bool isRank() const { return has(IsRank); }
    constexpr bool isForecast() const { return has(HasForecast); }
    constexpr bool canBeRanked() const { return !has(HasAccumulate | HasCumulativePercent | HasForecast); }

    constexpr bool operator==(const ExpressionFacts&) const = default;

  private:
    std::uint32_t word_ = 0;
};

// Those of a category that stands for itself.
inline constexpr ExpressionFacts plainFacts{ExpressionFacts::IsReference};

}  // namespace grid
