// Which rows and columns of a crosstab may go. Each cell of the crosstab is asked for, a filter program looks at its
// value, and a member's mask tells which of the program's conditions hold in all of its cells:
//
//   bit 0       all are empty: zero or missing, unless the options say otherwise
//   bit n       condition n holds in each; or the member isn't needed to reach a given share of the axis' sum
//
// Options are a message of grammar 25, in which each item may be left out:
//
//   token 1, Boolean    masks only: cells aren't kept, so the query needs no more room than a few rows
//   token 2, Boolean    whether a division by zero counts as empty; else it doesn't
//   token 3, Boolean    the same for missing cells; else they do
//   token 4, Boolean    the same for an overflow; else it doesn't
//   token 5, Boolean    the same for zeros; else they do
//
// A cell's program is the prefix, the row's part and the column's part; one without "query" asks for the cell that they
// name.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "dataserver/api/process.h"
#include "dataserver/api/query/result.h"
#include "dataserver/util/program.h"

namespace qmds::api {

struct FilterRequest {
    std::span<const std::uint8_t> filter;
    const std::uint8_t* parameters = nullptr;  // a message of grammar 22
    const QmdsId* context = nullptr;
    std::span<const std::uint8_t> prefix;
    const QmdsFilterAxis* rows = nullptr;
    const QmdsFilterAxis* columns = nullptr;
    const std::uint8_t* options = nullptr;  // a message of grammar 25
};

// The cells of a connection's last filter query, row by row.
struct FilterCells : ConnectionState {
    static constexpr Feature feature = Feature::FilterQuery;
    std::vector<QmdsValue> cells;
};

class FilterQuery {
  public:
    FilterQuery(Connection& connection, const FilterRequest& request) : connection_(connection), request_(request) {}

    QmdsStatus run(QmdsFilterResult& result);

  private:
    // A member's part of the cells' programs.
    struct Part {
        bool stays = false;  // it has no cells, and no condition removes it
        bool plain = true;   // only names categories
        std::vector<QmdsId> ids;
        std::span<const std::uint8_t> bytes;
        std::uint32_t mask = 0xFFFFFFFF;
        bool judged = false;  // by a cell at least
        double sum = 0;
    };
    // Keep the members whose cells make so many percent of the axis' sum; condition n marks the others.
    struct Share {
        std::uint32_t condition;
        std::uint32_t percent;
    };

    Result<> readPart(std::span<const std::uint8_t> bytes, Part& part) const;
    Result<> readAxis(const QmdsFilterAxis* axis, std::vector<Part>& parts) const;
    Result<> readParameters();
    Result<> readOptions();
    QmdsStatus judgeCells(const Program& filter);
    QmdsStatus readBlock(std::size_t first, std::size_t count);
    QmdsStatus readRow(std::size_t row);
    struct Expression;
    QmdsStatus ask(std::vector<QmdsId> ids, QmdsValue& value) const;
    QmdsStatus askOperands(Expression& expression) const;
    QmdsStatus askRow(std::size_t row, std::vector<Expression>& expressions);
    std::optional<Program> programOf(const Part& row, const Part& column) const;
    void judgeRow(std::size_t row, const Program& filter);
    bool isEmpty(const QmdsValue& value) const;
    bool isProduct() const;
    bool askZeroCheck();
    void markSurplus(std::vector<Part>& parts, const Share& share) const;
    void give(QmdsFilterResult& result) const;
    QmdsValue& cell(std::size_t row, std::size_t column) {
        return cells_[(row - firstRow_) * columns_.size() + column];
    }
    const QmdsValue& cell(std::size_t row, std::size_t column) const {
        return cells_[(row - firstRow_) * columns_.size() + column];
    }

    Connection& connection_;
    const FilterRequest& request_;
    Part prefix_;
    std::vector<Part> rows_, columns_;
    std::vector<Share> shares_;
    bool masksOnly_ = false;
    QmdsZeroCheckOptions empties_{0, 1, 0, 1};
    // All cells, or those of the rows at hand where only masks are wanted.
    std::vector<QmdsValue> cells_;
    std::size_t firstRow_ = 0;
};

}  // namespace qmds::api
