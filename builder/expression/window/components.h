// What can stand at the caret, as a tree.
#pragma once

#include <optional>
#include <unordered_map>

#include "builder/expression/offer.h"
#include "desktop/lists/rowsource.h"

namespace expressions {

class Components : public desktop::RowSource {
  public:
    // False: they are the same as before.
    bool set(std::vector<Offer> offers);
    const Offer* offer(desktop::RowId row) const;  // null for none

    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    bool hasChildren(desktop::RowId row) override;
    desktop::Look look(desktop::RowId row, int column) override;
    std::unique_ptr<QMimeData> drag(std::span<const desktop::RowId> rows) override;

  private:
    // Rows keep their ids from one key to the next, so that branches stay open.
    desktop::RowId idOf(desktop::RowId parent, const Offer& offer);

    std::vector<Offer> top_;
    std::unordered_map<std::string, desktop::RowId> ids_;
    std::unordered_map<desktop::RowId, Offer> shown_;
};

}  // namespace expressions
