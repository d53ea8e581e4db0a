/*
 * Works out which rows the classes in force can't see and gives them to the stored cells as a
 * mask. followClasses() drops everything cached and sets or clears the callback; the cells then
 * reach maskOf(), which has common() build a piece's hidden rows once. hides() answers the same
 * question for a category by climbing the tree. Both rely on followClasses() being called whenever
 * the classes change.
 */
#include "dataserver/local/access/rowmask.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"

namespace local {

HiddenRows& hiddenRows(CubeConnection& cube) {
    return cube.state<HiddenRows>();
}

void HiddenRows::followClasses(bool all) {
    all_ = all;
    classes_.clear();
    columns_.clear();
    hidden_.clear();
    const auto classes = classesInForce(cube_);
    const auto hasFilter = [](const ClassRecord& one) { return (one.rights & qmds::RightFilter) != 0; };
    // A single class without a filter leaves `classes_` empty, so nothing is masked unless `all`
    // is set.
    if (std::ranges::all_of(classes, hasFilter))
        for (const ClassRecord& one : classes) classes_.push_back(one.number);
    StoredCells& cells = cellsOf(cube_).stored();
    if (any())
        cells.setMask([this](const Piece& piece) { return maskOf(piece); });
    else
        cells.setMask(nullptr);
}

Result<RowMask> HiddenRows::maskOf(const Piece& piece) {
    // After an error the entry stays null, so the next request for the piece tries again.
    auto& column = columns_[{piece.partition, piece.number}];
    if (!column) {
        column = TRY(common(piece));
    }
    return RowMask{column, (cube_.main.format & Format::CheckSelectedRows) != 0};
}

// The rows that all classes leave out.
Result<std::shared_ptr<const Column>> HiddenRows::common(const Piece& piece) {
    if (all_) {
        Column every(piece.rows);
        RowSet rows;
        for (unsigned block = 0; block < every.blocks(); ++block) {
            rows.fill(every.rowsOf(block));
            every.append(block, rows);
        }
        return std::make_shared<const Column>(std::move(every));
    }
    std::vector<Column> all;
    for (const std::uint16_t number : classes_) {
        auto rows = TRY(readRows(cube_, Rights::filterOwner(number), Plane::Rows, piece));
        all.push_back(std::move(rows));
    }
    // Needs at least one class, which holds because the mask is set only when any() is true.
    if (all.size() == 1) return std::make_shared<const Column>(std::move(all.front()));
    Column column(piece.rows);
    RowSet rows;
    for (unsigned block = 0; block < column.blocks(); ++block) {
        all.front().load(block, rows);
        // Classes that leave out rows 1, 2, 3 and 2, 3, 9 hide just 2 and 3 together.
        for (std::size_t i = 1; i < all.size() && !rows.empty(); ++i) all[i].intersect(block, rows);
        column.append(block, rows);
    }
    return std::make_shared<const Column>(std::move(column));
}

Result<bool> HiddenRows::hides(const CategoryRecord& category) {
    if (!any() || all_) return all_;
    if (const auto known = hidden_.find(category.id); known != hidden_.end()) return known->second;
    // The classes that may still see the category. Each ancestor's filters strike some out, so
    // different classes can be shut out at different levels; it is hidden when none is left.
    std::vector<std::uint16_t> open = classes_;
    TRY(walkTree(cube_, category.id, Direction::Up, {Link::Main},
                 [&](const CategoryRecord& above, std::uint32_t) -> Result<Next> {
                     if (!(above.linkFlags & LinkFlag::Filtered)) return Next::Further;
                     auto filtered = TRY(cube_.rights.filtered(above.id));
                     std::erase_if(open, [&](std::uint16_t number) { return filtered.contains(number); });
                     return open.empty() ? Next::Stop : Next::Further;
                 }));
    return hidden_[category.id] = open.empty();
}

}  // namespace local
