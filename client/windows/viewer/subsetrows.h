// A report's saved subsets as rows of a tree, each with the categories that it found. A subset runs when its branch is
// opened for the first time.
#pragma once

#include "client/page/actions/action.h"
#include "client/queries/queries.h"
#include "desktop/lists/rowsource.h"

namespace windows {

class SubsetRows : public desktop::RowSource {
  public:
    using RowId = desktop::RowId;
    static constexpr RowId TitleRow = 1;

    explicit SubsetRows(const actions::Scene& scene) : scene_(scene) {}

    bool showsLongNames = true;

    static RowId rowOf(queries::Key key) { return (RowId{key} + 1) << KeyShift; }
    // Of a subset's row, and of those below it; nothing for the title.
    static std::optional<queries::Key> keyOf(RowId row);
    static QmdsId categoryOf(RowId row) { return static_cast<QmdsId>(row); }  // 0 for a subset
    static bool isSubset(RowId row) { return row > TitleRow && categoryOf(row) == 0; }

    std::vector<RowId> children(RowId parent) override;
    bool hasChildren(RowId row) override;
    desktop::Look look(RowId row, int column) override;
    std::optional<RowId> parent(RowId row) override;
    void prepare(std::span<const RowId> rows) override;
    // A subset's name.
    bool canEdit(RowId row, int column) override;
    bool edit(RowId row, int column, const std::string& text) override;

  private:
    static constexpr unsigned KeyShift = 32;
    desktop::Look lookOfSubset(queries::Key key) const;
    std::string wayTo(RowId row) const;
    QmdsId parentOf(const cube::Found& found, QmdsId category) const;

    actions::Scene scene_;
    mutable std::size_t last_ = 0;  // of the categories that a subset found, the one that was looked for last
};

}  // namespace windows
