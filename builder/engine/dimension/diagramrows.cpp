/*
 * Answers which row a child of an unfolded node stands on, and which child stands near a row,
 * without keeping a row for each child. branchOf() walks the children once and marks every
 * sixteenth; the other methods count from the nearest mark. follow() clears everything when the
 * model has changed, while widen() corrects the marks in place after folding.
 */
#include "builder/engine/dimension/diagramrows.h"

#include <algorithm>

#include "builder/engine/dimension/treeedit.h"

namespace engine {
namespace {

constexpr std::uint32_t Distance = 16;  // between children whose rows are known

std::uint32_t rowsOf(Ref<CategoryNode> parent, Ref<Category> child) {
    return breadthOf({child, parent, nodeUnder(parent, child)});
}

}  // namespace

DiagramRows& diagramRows() {
    static DiagramRows rows;
    return rows;
}

void DiagramRows::forget() {
    if (!branches_.empty()) branches_.clear();
}

// Both counters are summed into one number, and a sum that differs from the last one seen empties
// the cache. So it must run before any look into branches_.
void DiagramRows::follow() {
    const std::uint64_t changes = recordstore::undoCount() + childOrderChanges();
    if (changes != changes_) forget();
    changes_ = changes;
}

DiagramRows::Branch& DiagramRows::branchOf(Ref<CategoryNode> parent) {
    follow();
    if (const auto known = branches_.find(parent.number); known != branches_.end()) return known->second;
    Branch branch;
    std::uint32_t passed = 0;
    if (parent->category->part)
        for (Ref<CategoryLink> link : childrenOf.of(parent->category->part)) {
            // With 40 children the marks fall on children 0, 16 and 32, each with the rows taken
            // by those before it.
            if (passed++ % Distance == 0) {
                branch.links.push_back(link);
                branch.rows.push_back(branch.count);
            }
            branch.count += rowsOf(parent, link->child);
        }
    return branches_[parent.number] = std::move(branch);
}

std::uint32_t DiagramRows::count(Ref<CategoryNode> parent) {
    return branchOf(parent).count;
}
std::uint32_t& DiagramRows::columns(Ref<CategoryNode> parent) {
    return branchOf(parent).columns;
}

DiagramRows::Place DiagramRows::before(Ref<CategoryNode> parent, std::uint32_t row) {
    const Branch& branch = branchOf(parent);
    if (row >= branch.count) return {};
    // Finds the last mark at or before the row: for marks at 0, 20 and 45, row 30 gives 20. The
    // first mark is at 0, so stepping back by one stays in range.
    const auto place = static_cast<std::size_t>(std::ranges::upper_bound(branch.rows, row) - branch.rows.begin() - 1);
    return {branch.links[place], branch.rows[place]};
}

std::pair<std::size_t, std::uint32_t> DiagramRows::knownFrom(const Branch& branch, Ref<CategoryNode> parent,
                                                             Ref<CategoryLink> link) {
    std::uint32_t rows = 0;
    for (; link; link = childrenOf.next(parent->category->part, link)) {
        const auto known = std::ranges::find(branch.links, link);
        if (known != branch.links.end()) return {static_cast<std::size_t>(known - branch.links.begin()), rows};
        rows += rowsOf(parent, link->child);
    }
    return {branch.links.size(), rows};
}

std::uint32_t DiagramRows::firstRow(Ref<CategoryNode> parent, Ref<CategoryLink> child) {
    const Branch& branch = branchOf(parent);
    const auto [known, rows] = knownFrom(branch, parent, child);
    // Counts backwards: a child 3 rows before a mark at 45 stands on 42. Behind the last mark the
    // end of the branch serves instead, and a null child gives that end.
    return (known < branch.rows.size() ? branch.rows[known] : branch.count) - rows;
}

void DiagramRows::widen(Ref<CategoryNode> node, int rows) {
    follow();
    for (; node->parent; node = node->parent) {
        const Ref<CategoryNode> parent = node->parent;
        const auto found = branches_.find(parent.number);
        if (found == branches_.end()) return;  // so nothing above it is known either
        Branch& branch = found->second;
        branch.columns = 0;
        // Even when no row is added the ancestors' columns must still be reset.
        if (rows == 0) continue;
        const std::uint32_t before = breadthOf(placeOf(parent));
        const Ref<CategoryLink> next =
            childrenOf.next(parent->category->part, findLink(parent->category, node->category));
        // Only marks behind the node move, as its own first row stays. A negative number wraps in
        // the unsigned sum and so subtracts: folding 5 rows turns 45 into 40.
        for (std::size_t i = knownFrom(branch, parent, next).first; i < branch.rows.size(); ++i)
            branch.rows[i] += static_cast<std::uint32_t>(rows);
        branch.count += static_cast<std::uint32_t>(rows);
        // The next parent up gets the change in this one's breadth, which needn't equal the rows
        // added below.
        rows = static_cast<int>(breadthOf(placeOf(parent)) - before);
    }
}

}  // namespace engine
