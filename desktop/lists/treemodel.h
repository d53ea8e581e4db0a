// A RowSource as Qt's views want it. Holds eight bytes for each row of a branch that was opened, and nothing for
// others.
#pragma once

#include <memory>
#include <unordered_map>
#include <unordered_set>

#include <QAbstractItemModel>

#include "desktop/lists/rowsource.h"

namespace desktop {

class TreeModel : public QAbstractItemModel {
  public:
    explicit TreeModel(RowSource& source);
    ~TreeModel() override;

    RowSource& source() const { return source_; }
    RowId row(const QModelIndex& index) const;
    // The index of a row, reading branches on the way to it; invalid when it can't be found.
    QModelIndex find(RowId row);
    // The same for many; those that can't be found are left out.
    QModelIndexList find(std::span<const RowId> rows);
    // The rows of its branch from this one on, up to the first that may be open.
    std::span<const RowId> stretch(const QModelIndex& from) const;
    std::size_t knownRows() const { return countRows(*root_); }  // of all branches that were opened
    // Compares all open branches with the source, row by row, and changes only what differs.
    void refresh();
    // The branch below this row was closed. If its rows couldn't be read, they are asked for again the next time.
    void closed(const QModelIndex& index);

    QModelIndex index(int place, int column, const QModelIndex& parent) const override;
    QModelIndex parent(const QModelIndex& index) const override;
    int rowCount(const QModelIndex& parent) const override;
    int columnCount(const QModelIndex& parent) const override;
    bool hasChildren(const QModelIndex& parent) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role) override;
    QVariant headerData(int section, Qt::Orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

  private:
    // The rows below one row. Those whose own rows were asked for have a branch in turn.
    struct Branch {
        RowId row = Root;
        Branch* parent = nullptr;
        int place = 0;  // among the rows of `parent`
        bool read = false, failed = false;
        std::vector<RowId> rows = {};
        std::unordered_map<RowId, std::unique_ptr<Branch>> below = {};
    };

    Branch& branchOf(const QModelIndex& parent) const;
    QModelIndex indexOf(const Branch& branch) const;
    void read(Branch& branch) const;
    QModelIndex search(Branch& branch, RowId row) const;
    void search(Branch& branch, std::unordered_set<RowId>& rows, QModelIndexList& found) const;

    static std::size_t countRows(const Branch& branch);
    void refresh(Branch& branch);
    void drop(Branch& branch, const std::vector<RowId>& rows);
    void insert(Branch& branch, const std::vector<RowId>& rows);
    void reorder(Branch& branch, std::vector<RowId> rows);
    void setPlaces(Branch& branch);

    RowSource& source_;
    std::unique_ptr<Branch> root_;
    std::vector<std::string> headings_;
};

}  // namespace desktop
