// What can stand at the caret, as a tree.
#pragma once

#include <optional>
#include <unordered_map>

#include "builder/expression/offer.h"
#include "builder/modelaccess/category.h"
#include "desktop/lists/rowsource.h"

namespace expressions {

class Components : public desktop::RowSource {
  public:
    // False: they are the same as before.
    bool set(std::vector<Offer> offers);
    const Offer* offer(desktop::RowId row) const;  // null for none
    std::vector<desktop::RowId> sets();            // of categories

    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    bool hasChildren(desktop::RowId row) override;
    desktop::Look look(desktop::RowId row, int column) override;
    std::unique_ptr<QMimeData> drag(std::span<const desktop::RowId> rows) override;
    // Categories into a set: from elsewhere behind the others, its own to another place.
    bool accepts(const QMimeData& data, const desktop::DropPlace& place) override;
    void drop(const QMimeData& data, const desktop::DropPlace& place) override;
    // A member of a set one place up or down, or away. False: the row is none.
    bool move(desktop::RowId row, int by);
    bool removeMember(desktop::RowId row);

    std::function<void()> changed{};  // the members of a set are others

  private:
    modelaccess::LwCategorySet setAt(desktop::RowId row) const;
    // Rows keep their ids from one key to the next, so that branches stay open.
    desktop::RowId idOf(desktop::RowId parent, const Offer& offer);

    std::vector<Offer> top_;
    std::unordered_map<std::string, desktop::RowId> ids_;
    std::unordered_map<desktop::RowId, Offer> shown_;
};

}  // namespace expressions
