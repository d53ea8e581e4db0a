/*
 * Supplies a tree with the folders and items of a package, asking the browser again whenever
 * children are wanted. Rows met on the way are kept in rows_ and numbered through ids_, so the
 * same entry below the same parent has the same id at the next call.
 */
#include "builder/windows/views/explorer/packagerows.h"

namespace windows {

using desktop::RowId;

RowId PackageRows::idOf(const Row& row) {
    // The id is the position in rows_ plus one: with four rows stored the next gets 5. The parent
    // is part of the key, so an item listed in two folders has two rows.
    const auto [known, added] = ids_.try_emplace({row.above, row.isFolder, row.entry.reference}, rows_.size() + 1);
    if (added) rows_.push_back(row);
    return known->second;
}

std::vector<RowId> PackageRows::children(RowId parent) {
    const PackageEntry folder = folderOf(parent);
    std::vector<RowId> rows;
    for (const PackageEntry& each : browser_.folders(folder, shown_, grouping_))
        rows.push_back(idOf({each, parent, true}));
    for (const PackageEntry& each : browser_.items(folder, shown_, grouping_))
        rows.push_back(idOf({each, parent, false}));
    return rows;
}

bool PackageRows::hasChildren(RowId row) {
    // An item is a leaf. A folder counts as having children if it holds either items or folders
    // under the present grouping.
    if (isItem(row)) return false;
    const PackageEntry folder = folderOf(row);
    return !browser_.items(folder, shown_, grouping_).empty() || !browser_.folders(folder, shown_, grouping_).empty();
}

// Without a folder above it an item tells where it comes from.
desktop::Look PackageRows::look(RowId row, int) {
    const Row& its = at(row);
    if (its.isFolder) return {.text = its.entry.name, .icon = "folder"};
    return {.text = its.above == desktop::Root ? its.entry.qualifiedName : its.entry.name, .icon = "source-column"};
}

std::string PackageRows::itemOf(RowId row) const {
    if (isItem(row)) return entry(row).reference;
    // If the browser lists no items for the folder, the result is an empty string, which
    // PackagePane::focus leaves out.
    const std::vector<PackageEntry> items = browser_.items(entry(row), shown_, PackageGrouping::BySubject);
    return items.empty() ? std::string() : items.front().reference;
}

}  // namespace windows
