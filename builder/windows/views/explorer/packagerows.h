// The folders and items of a metadata package as rows of a tree.
#pragma once

#include <map>

#include "builder/modelaccess/packagebrowser.h"
#include "desktop/lists/rowsource.h"

namespace windows {

using namespace modelaccess;

class PackageRows : public desktop::RowSource {
  public:
    // The browser must outlive it.
    PackageRows(const PackageBrowser& browser, PackageItems shown) : browser_(browser), shown_(shown) {}
    void setGrouping(PackageGrouping grouping) { grouping_ = grouping; }
    bool empty() { return children(desktop::Root).empty(); }

    bool isItem(desktop::RowId row) const { return row != desktop::Root && !at(row).isFolder; }
    const PackageEntry& entry(desktop::RowId row) const { return at(row).entry; }
    // An item, or the first one of a folder; none: it has none.
    std::string itemOf(desktop::RowId row) const;

    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    bool hasChildren(desktop::RowId row) override;
    desktop::Look look(desktop::RowId row, int column) override;

  private:
    struct Row {
        PackageEntry entry{};
        desktop::RowId above = desktop::Root;
        bool isFolder = false;
    };
    const Row& at(desktop::RowId row) const { return rows_.at(row - 1); }
    PackageEntry folderOf(desktop::RowId row) const {
        return row == desktop::Root ? browser_.rootFolder() : at(row).entry;
    }
    desktop::RowId idOf(const Row& row);

    const PackageBrowser& browser_;
    const PackageItems shown_;
    PackageGrouping grouping_ = PackageGrouping::BySubject;
    std::vector<Row> rows_;
    std::map<std::tuple<desktop::RowId, bool, std::string>, desktop::RowId> ids_;  // a row keeps its id
};

}  // namespace windows
