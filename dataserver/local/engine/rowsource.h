// Where a cell's value gets what it needs of stored rows. It has two forms: one reads, the other notes what will be
// needed, so that the rows of many cells can be read in one go before any of them is computed.
//
// Whoever only notes can't answer. It says "not read yet", a state of the number that every value inherits which is
// made of it; where a value decides what else is needed, such a number decides nothing, and all of it is asked for.
#pragma once

#include <utility>
#include <vector>

#include "dataserver/local/engine/cellpass.h"
#include "dataserver/local/engine/cellwalk.h"
#include "dataserver/local/engine/storedcells.h"

namespace local {

// A number between those of qmds::State, which no cell is ever shown with.
inline constexpr auto NotRead = static_cast<qmds::State>(9);

class RowSource {
  public:
    virtual ~RowSource() = default;
    virtual Result<Total> total(const RowQuery& query) = 0;
    // For a category count: how many categories the rows have.
    virtual Result<Total> countCategories(const RowQuery& query) = 0;
    // Cells that differ in nothing but their categories.
    virtual Result<> totals(CellGroup& group) = 0;
    // One that was stored by itself.
    virtual Result<qmds::Number> cell(std::vector<std::uint32_t> ids) = 0;
};

class ReadRows final : public RowSource {
  public:
    ReadRows(CubeConnection& cube, StoredCells& stored, CellWalk& walk) : cube_(cube), stored_(stored), walk_(walk) {}
    Result<Total> total(const RowQuery& query) override { return walk_.total(query); }
    Result<Total> countCategories(const RowQuery& query) override { return stored_.countCategories(query); }
    Result<> totals(CellGroup& group) override {
        return CellPass(cube_, stored_, [] { return true; }).run(group);
    }
    Result<qmds::Number> cell(std::vector<std::uint32_t> ids) override { return stored_.cell(std::move(ids)); }

  private:
    CubeConnection& cube_;
    StoredCells& stored_;
    CellWalk& walk_;
};

class NotedRows final : public RowSource {
  public:
    explicit NotedRows(std::vector<RowQuery>& noted) : noted_(noted) {}
    Result<Total> total(const RowQuery& query) override {
        noted_.push_back(query);
        return nothing();
    }
    // These are read by one pass of their own.
    Result<Total> countCategories(const RowQuery&) override { return nothing(); }
    Result<> totals(CellGroup& group) override {
        group.totals.assign(group.cells(), nothing());
        return {};
    }
    Result<qmds::Number> cell(std::vector<std::uint32_t>) override { return qmds::Number::absent(NotRead); }

  private:
    static Total nothing() {
        Total total;
        total.failed = static_cast<std::uint8_t>(NotRead);
        return total;
    }
    std::vector<RowQuery>& noted_;
};

}  // namespace local
