/*
 * Answers questions about a tree view by the number of an item, counted through the model from the
 * top. find() turns a number into an index by repeated steps of next(), and the other methods pass
 * that index to the view. No position is kept between calls, so a number holds only until rows are
 * added, removed or moved.
 */
#include "desktop/automation/treeobject.h"

namespace desktop {

// Goes to the first child, else to the next sibling, else to the next sibling of the nearest
// ancestor that has one. With A holding B and C, and D behind A, the order is A, B, C, D.
QModelIndex TreeObject::next(const QModelIndex& item) const {
    const QAbstractItemModel& model = *tree_.model();
    if (!item.isValid() || model.hasChildren(item))
        if (const QModelIndex child = model.index(0, 0, item); child.isValid()) return child;
    for (QModelIndex place = item; place.isValid(); place = place.parent())
        if (const QModelIndex sibling = place.siblingAtRow(place.row() + 1); sibling.isValid()) return sibling;
    return {};
}

QModelIndex TreeObject::find(int item) const {
    if (item < 0) return {};
    QModelIndex found = next({});
    while (item-- > 0 && found.isValid()) found = next(found);
    return found;
}

int TreeObject::GetItemCount() const {
    int count = 0;
    for (QModelIndex item = next({}); item.isValid(); item = next(item)) ++count;
    return count;
}

int TreeObject::GetNumColumns() const {
    return tree_.model()->columnCount();
}

QString TreeObject::GetItemTextIdx(int item, int column) const {
    const QModelIndex found = find(item);
    return found.isValid() ? found.siblingAtColumn(column).data().toString() : QString();
}

// Looks at the first column only; of several equal texts the first in tree order wins.
int TreeObject::FindItemIdx(const QString& text) const {
    int place = 0;
    for (QModelIndex item = next({}); item.isValid(); item = next(item), ++place)
        if (item.data().toString() == text) return place;
    return -1;
}

// A row in a closed branch exists but has no place on the screen, so it answers false. Right and
// bottom are the last pixels inside: a whole row in a viewport 200 wide runs from 0 to 199.
bool TreeObject::GetItemRectIdx(int item, int column, bool textOnly, int& left, int& top, int& right,
                                int& bottom) const {
    const QModelIndex found = find(item);
    QRect place = tree_.visualRect(found.siblingAtColumn(column));
    if (!textOnly && place.isValid()) {
        place.setLeft(0);
        place.setRight(tree_.viewport()->width() - 1);
    }
    left = place.left(), top = place.top(), right = place.right(), bottom = place.bottom();
    return found.isValid() && place.isValid();
}

bool TreeObject::EnsureVisibleIdx(int item, int column) {
    const QModelIndex found = find(item);
    if (found.isValid()) tree_.scrollTo(found.siblingAtColumn(column));
    return found.isValid();
}

bool TreeObject::setOpen(int item, bool open) {
    const QModelIndex found = find(item);
    if (found.isValid()) tree_.setExpanded(found, open);
    return found.isValid();
}

// Selecting brings it into sight, as a click would need.
bool TreeObject::SelectItemIdx(int item) {
    const QModelIndex found = find(item);
    if (found.isValid()) tree_.setCurrentIndex(found);
    return found.isValid();
}

bool TreeObject::IsItemSelected(int item) const {
    const QModelIndex found = find(item);
    return found.isValid() && tree_.selectionModel()->isSelected(found);
}

void TreeObject::EnableMultiSelect(bool several) {
    tree_.setSelectionMode(several ? QAbstractItemView::ExtendedSelection : QAbstractItemView::SingleSelection);
}

}  // namespace desktop
