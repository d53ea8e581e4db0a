// Rows of expressions over cells, worked out by the API: for drivers that don't do it, and for categories that only the
// API knows. The cells of all expressions are asked for together, then each expression is run.
#pragma once

#include <optional>
#include <vector>

#include "dataserver/api/query/cellbatch.h"
#include "dataserver/util/program.h"

namespace qmds::api {

class CalculatedQuery {
  public:
    explicit CalculatedQuery(QueryRun& run) : run_(run), cells_(run) {}

    // `count` expressions, one behind the other.
    Result<> read(const std::uint8_t* program, std::uint32_t count);
    // One value for each. When the work is stopped, those not reached stay in state Unset.
    Result<> compute(std::span<QmdsValue> results);

  private:
    struct Expression {
        std::optional<Program> program;  // none: the value is the cell's
        std::uint32_t cells = 1;
    };

    Result<> readOne(std::span<const std::uint8_t> bytes, std::uint32_t& length);

    QueryRun& run_;
    CellBatch cells_;
    std::vector<Expression> expressions_;
    std::vector<DomainPart> domain_;
};

}  // namespace qmds::api
