/*
 * Edits a group's members as a flat list in which depth alone tells what stands below an entry:
 * the deeper ones right behind it. A member moves when its subtree() is copied, removed and given
 * to insertEntries(), which takes depths in the form that subtree() returns. The group itself
 * changes in setOutline(), which builds a new tree and fits the levels to it.
 */
#include "client/grid/outlineedits.h"

#include <algorithm>

namespace grid {

std::size_t subtreeEnd(const Outline& outline, std::size_t place) {
    std::size_t end = place + 1;
    while (end < outline.size() && outline[end].depth > outline[place].depth) ++end;
    return end;
}

void insertEntries(Outline& outline, std::size_t place, std::uint32_t depth, const Outline& entries) {
    Outline moved = entries;
    // Depths 1 and 2 put in at depth 3 become 3 and 4.
    for (MemberTree::Entry& entry : moved) entry.depth += depth - 1;
    outline.insert(outline.begin() + static_cast<std::ptrdiff_t>(place), moved.begin(), moved.end());
}

Outline subtree(const Outline& outline, std::size_t place) {
    Outline result(outline.begin() + static_cast<std::ptrdiff_t>(place),
                   outline.begin() + static_cast<std::ptrdiff_t>(subtreeEnd(outline, place)));
    // A top entry at depth 3 gives 2 here, so it ends at depth 1 and all below keep their
    // distance.
    const std::uint32_t above = result.front().depth - 1;
    for (MemberTree::Entry& entry : result) entry.depth -= above;
    return result;
}

void removeSubtree(Outline& outline, std::size_t place) {
    outline.erase(outline.begin() + static_cast<std::ptrdiff_t>(place),
                  outline.begin() + static_cast<std::ptrdiff_t>(subtreeEnd(outline, place)));
}

namespace {

// From the end, so that a heading that loses its only member is looked at after it.
void removeLoneSummaries(Outline& outline) {
    for (std::size_t place = outline.size(); place-- > 1;) {
        const MemberTree::Entry &above = outline[place - 1], &entry = outline[place];
        // An entry with members of its own fails this too, since the subtree above then ends
        // further back.
        const bool isOnlyChild = entry.depth == above.depth + 1 && subtreeEnd(outline, place - 1) == place + 1;
        if (isOnlyChild && entry.category != 0 && entry.category == above.category)
            outline.erase(outline.begin() + static_cast<std::ptrdiff_t>(place));
    }
}

}  // namespace

void setOutline(Group& group, Outline outline, LevelSide side) {
    removeLoneSummaries(outline);
    group.tree = std::make_shared<MemberTree>(outline);
    // A tree without members still keeps one level.
    const auto depth = static_cast<std::size_t>(std::max(1, group.tree->depth()));
    auto& levels = group.levels;
    // Levels are stored from the innermost to the outermost, so the outermost come and go at the
    // back.
    if (side == LevelSide::Outermost) {
        levels.resize(depth);
    } else if (levels.size() > depth) {
        levels.erase(levels.begin(), levels.end() - static_cast<std::ptrdiff_t>(depth));
    } else {
        levels.insert(levels.begin(), depth - levels.size(), GroupLevel());
    }
}

void dropEmptyGroups(AxisContent& content) {
    for (Block& block : content.blocks)
        std::erase_if(block, [](const Group& group) { return group.tree->size() == 0; });
    // Only now, as a block may have lost its last group just above.
    std::erase_if(content.blocks, [](const Block& block) { return block.empty(); });
}

}  // namespace grid
