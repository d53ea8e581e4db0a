// The whole cube as rows of a tree: the cube, its dimensions' roots, and below each category its children.
//
// A category can stand in several branches. So a row's id is made of the number that its branch got when it was opened
// first, and the category's id. Closed branches cost nothing.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "client/cube/entities.h"
#include "client/page/actions/action.h"
#include "desktop/lists/rowsource.h"

namespace windows {

// Long, or short where there is such a name.
std::string nameOf(const cube::Category& category, bool isLong);

class CategoryRows : public desktop::RowSource {
  public:
    using RowId = desktop::RowId;
    static constexpr RowId CubeRow = 1;

    explicit CategoryRows(const actions::Scene& scene) : scene_(scene) {}

    bool showsLongNames = true;

    // 0 for the row of the cube.
    static QmdsId categoryOf(RowId row) { return row == CubeRow ? 0 : static_cast<QmdsId>(row); }
    static std::uint32_t branchOf(RowId row) { return static_cast<std::uint32_t>(row >> BranchShift); }
    // The cube was opened anew, and has other ids.
    void forget();

    std::vector<RowId> children(RowId parent) override;
    bool hasChildren(RowId row) override;
    desktop::Look look(RowId row, int column) override;
    std::optional<RowId> parent(RowId row) override;
    std::unique_ptr<QMimeData> drag(std::span<const RowId> rows) override;
    void prepare(std::span<const RowId> rows) override;
    std::size_t findText(std::span<const RowId> rows, std::string_view begin) override;

  private:
    static constexpr unsigned BranchShift = 32;
    cube::Category category(RowId row) const;
    std::vector<QmdsId> shownBelow(const cube::Category& parent) const;
    const char* iconOf(const cube::Category& category) const;

    actions::Scene scene_;
    std::vector<RowId> openers_;                        // of each branch, the row above it
    std::unordered_map<RowId, std::uint32_t> numbers_;  // of the branches below these rows
    std::unordered_set<RowId> alternates_;              // rows that hang there by an alternate link
};

}  // namespace windows
