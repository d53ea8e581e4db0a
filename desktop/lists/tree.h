// A tree or list of rows. Text that is cut off shows whole as a tip; F2 edits in place, where the source allows it.
//
//     Tree tree(levels, this);
//     connect(&tree, &Tree::rowActivated, this, guard([this](RowId row) { showProperties(row); }));
//     ...
//     tree.refresh();    // after the source has changed
#pragma once

#include <optional>
#include <span>
#include <vector>

#include <QElapsedTimer>
#include <QTreeView>

#include "desktop/lists/rowsource.h"

namespace desktop {

class TreeModel;

class Tree : public QTreeView {
    Q_OBJECT
  public:
    // The source must outlive it.
    explicit Tree(RowSource& source, QWidget* parent = nullptr);

    void refresh();
    void setSeveral(bool several);  // whether more than one row can be selected

    RowId current() const;                // Root: none
    std::vector<RowId> selected() const;  // in the order in which they were selected
    // False: there is no such row. It comes into sight, and the branches above it open.
    bool select(RowId row);
    void select(std::span<const RowId> rows);
    bool isOpen(RowId row) const;
    void setOpen(RowId row, bool open);
    bool beginEdit(RowId row, int column = 0);

  signals:
    void rowsSelected();
    void rowActivated(desktop::RowId row);  // by Enter or a double click
    // A context menu is wanted for what is selected, at this place on the screen.
    void menuWanted(const QPoint& where);

  protected:
    bool edit(const QModelIndex& index, EditTrigger trigger, QEvent* event) override;
    void selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyboardSearch(const QString& letters) override;

    void startDrag(Qt::DropActions actions) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

  private:
    void activate(const QModelIndex& index);
    bool search(const QString& text, QModelIndex from);
    std::optional<DropPlace> landingOf(const QDropEvent& event) const;
    void follow(QDropEvent& event);
    void drawLanding();
    void markCell();

    TreeModel* model_;
    std::optional<DropPlace> landing_;  // of what is dragged over it now
    QPersistentModelIndex resting_;     // below the pointer while something is dragged
    QString letters_;                   // typed shortly after each other
    QElapsedTimer typed_;
    bool laid_ = false;  // its columns have their first widths
};

}  // namespace desktop
