// One tree as scripts see it. Items are counted from 0 in the order of the tree, also those in closed branches; an
// index past the last one answers false, 0 or an empty text.
#pragma once

#include <QObject>
#include <QString>
#include <QTreeView>

namespace desktop {

class TreeObject : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "Mirvane.Tree")
    Q_PROPERTY(QString Name READ name)
  public:
    explicit TreeObject(QTreeView& tree) : QObject(&tree), tree_(tree) {}
    QString name() const { return tree_.objectName(); }

  public slots:
    int GetItemCount() const;
    int GetNumColumns() const;
    QString GetItemTextIdx(int item, int column) const;
    int FindItemIdx(const QString& text) const;  // -1: none has exactly this text
    // Of the column's text, or of the whole row, within the tree.
    bool GetItemRectIdx(int item, int column, bool textOnly, int& left, int& top, int& right, int& bottom) const;
    bool EnsureVisibleIdx(int item, int column);

    bool ExpandItemIdx(int item) { return setOpen(item, true); }
    bool CollapseItemIdx(int item) { return setOpen(item, false); }
    bool ToggleItemIdx(int item) { return setOpen(item, !IsItemExpandedIdx(item)); }
    bool IsItemExpandedIdx(int item) const { return tree_.isExpanded(find(item)); }

    bool SelectItemIdx(int item);
    bool IsItemSelected(int item) const;
    void EnableMultiSelect(bool several);

  private:
    QModelIndex next(const QModelIndex& item) const;  // the first for an invalid one, an invalid one after the last
    QModelIndex find(int item) const;
    bool setOpen(int item, bool open);

    QTreeView& tree_;
};

}  // namespace desktop
