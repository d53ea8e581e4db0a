/*
 * A tree view on a row source: it translates between the row ids that callers use and the indexes
 * of its model, and leaves the looks to its delegate. User input ends in signals with ids, or in
 * Qt's own handling where nobody listens or the input isn't meant for a row. Before each paint the
 * source can prepare the rows in sight. Typed letters are gathered into a text, which is searched
 * through the open rows in stretches, so that a long search can be stopped.
 */
#include "desktop/lists/tree.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QDialog>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMetaMethod>
#include <QPainter>

#include "desktop/commands/commands.h"
#include "desktop/dialogs/busy.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/headingtips.h"
#include "desktop/lists/looks.h"
#include "desktop/lists/treemodel.h"
#include "desktop/text.h"

namespace desktop {
namespace {

// Up to 1000 known rows, a refresh orders a full layout; with more it runs just the layout that is
// already pending.
constexpr std::size_t FewRows = 1000;

}  // namespace

Tree::Tree(RowSource& source, QWidget* parent) : QTreeView(parent), model_(new TreeModel(source)) {
    // A view doesn't own the model it is given, so the model needs this parent to be deleted with
    // it.
    model_->setParent(this);
    setItemDelegate(new Looks(this));
    setUniformRowHeights(true);
    setEditTriggers(EditKeyPressed);
    setHeaderHidden(source.headings().empty());
    // mouseDoubleClickEvent chooses between activating a row and opening it.
    setExpandsOnDoubleClick(false);
    setDragEnabled(true);
    setAcceptDrops(true);
    setDropIndicatorShown(false);  // Qt's own
    header()->setStretchLastSection(true);
    header()->setSectionsMovable(false);
    showCutHeadings(*header());
    setModel(model_);
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex& row) { model_->closed(row); });
}

// The row at the top stays there, whatever came and went above it.
void Tree::refresh() {
    // A persistent index moves along with its row and becomes invalid when the row goes; then
    // there is nothing to scroll back to.
    const QPersistentModelIndex top = indexAt(QPoint(1, 1));
    model_->refresh();
    // Qt asks anew which rows can be opened only when it lays all of them out.
    if (model_->knownRows() <= FewRows) scheduleDelayedItemsLayout();
    // A pending layout must run now, as the place of the top row is asked next.
    executeDelayedItemsLayout();
    if (top.isValid() && visualRect(top).y() != 0) scrollTo(top, PositionAtTop);
    viewport()->update();
}

void Tree::setSeveral(bool several) {
    setSelectionMode(several ? ExtendedSelection : SingleSelection);
}

RowId Tree::current() const {
    // The current row can be unselected, for example after Ctrl and a click; it then doesn't
    // count.
    return selectionModel()->isSelected(currentIndex()) ? model_->row(currentIndex()) : Root;
}

std::vector<RowId> Tree::selected() const {
    std::vector<RowId> rows;
    // Each range lies below one parent. Taking column 0 alone gives a row once, however many
    // columns it has.
    for (const QItemSelectionRange& range : selectionModel()->selection())
        for (int place = range.top(); place <= range.bottom(); ++place)
            rows.push_back(model_->row(model_->index(place, 0, range.parent())));
    return rows;
}

bool Tree::select(RowId row) {
    const QModelIndex index = model_->find(row);
    if (!index.isValid()) return false;
    setCurrentIndex(index);
    return true;
}

void Tree::select(std::span<const RowId> rows) {
    const QModelIndexList found = model_->find(rows);
    QItemSelection selection;
    for (const QModelIndex& index : found) selection.append(QItemSelectionRange(index));
    // Each range holds a single cell; the Rows flag widens it to the whole row. With nothing
    // found, this clears the selection.
    selectionModel()->select(selection, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    // Without NoUpdate, making a row current could replace the selection just made.
    if (!found.isEmpty()) selectionModel()->setCurrentIndex(found.front(), QItemSelectionModel::NoUpdate);
}

bool Tree::isOpen(RowId row) const {
    return isExpanded(model_->find(row));
}

void Tree::setOpen(RowId row, bool open) {
    setExpanded(model_->find(row), open);
}

bool Tree::beginEdit(RowId row, int column) {
    const QModelIndex index = model_->find(row);
    return index.isValid() && edit(index.siblingAtColumn(column), AllEditTriggers, nullptr);
}

bool Tree::edit(const QModelIndex& index, EditTrigger trigger, QEvent* event) {
    // AllEditTriggers is what beginEdit passes. It counts as a request though the view's own
    // triggers contain just the edit key.
    const bool asked = trigger == AllEditTriggers || (editTriggers() & trigger);
    // Clicks on the box before a text come this way, too: without a trigger Qt only looks for those.
    if (asked && !model_->source().canEdit(model_->row(index), index.column())) trigger = NoEditTriggers;
    return QTreeView::edit(index, trigger, event);
}

void Tree::selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) {
    QTreeView::selectionChanged(selected, deselected);
    // Commands hear of the change before the signal goes out, and both come after the base class
    // has dealt with it.
    if (Commands* commands = Commands::of(*this)) commands->changed();
    emit rowsSelected();
}

void Tree::contextMenuEvent(QContextMenuEvent* event) {
    QPoint where = event->globalPos();
    // A menu key says nothing about the pointer, so the menu opens at the middle of the current
    // cell.
    if (event->reason() == QContextMenuEvent::Keyboard)
        where = viewport()->mapToGlobal(visualRect(currentIndex()).center());
    emit menuWanted(where);
}

void Tree::activate(const QModelIndex& index) {
    if (index.isValid()) emit rowActivated(model_->row(index));
}

void Tree::keyPressEvent(QKeyEvent* event) {
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // While a cell is edited, Enter belongs to the editor. Without a listener for rowActivated, it
    // goes to Qt.
    if (enter && state() != EditingState && isSignalConnected(QMetaMethod::fromSignal(&Tree::rowActivated)))
        return activate(currentIndex());
    // Qt's "*" would open all below, perhaps a million rows.
    if (event->modifiers() & Qt::KeypadModifier)
        for (const char sign : {'+', '*', '-'})
            if (event->text() == QLatin1Char(sign)) {
                // "+" and "*" do the same: they open the selected rows themselves, but nothing
                // below them.
                const QModelIndexList rows = selectionModel()->selectedRows();
                for (const QModelIndex& row : rows) setExpanded(row, sign != '-');
                return;
            }
    QTreeView::keyPressEvent(event);
}

void Tree::mouseDoubleClickEvent(QMouseEvent* event) {
    const QModelIndex index = indexAt(event->position().toPoint());
    // indexAt also finds a row from the indentation before it, which visualRect leaves out. Double
    // clicks there go to Qt, which handles the branch signs.
    const bool onRow = index.isValid() && visualRect(index).contains(event->position().toPoint());
    if (!onRow || event->button() != Qt::LeftButton) return QTreeView::mouseDoubleClickEvent(event);
    if (isSignalConnected(QMetaMethod::fromSignal(&Tree::rowActivated)))
        activate(index);
    else
        setExpanded(index, !isExpanded(index));
}

// In a dialog the frame shows the focus; in a view the rows reach its edges.
void Tree::showEvent(QShowEvent* event) {
    if (!qobject_cast<QDialog*>(window())) setFrameShape(NoFrame);
    // Widths are fitted at the first show with several columns; later shows keep what the user has
    // set. The last column is left out, as it stretches: of three, 0 and 1 are measured.
    if (header()->count() > 1 && !std::exchange(laid_, true))
        for (int column = 0; column + 1 < header()->count(); ++column) resizeColumnToContents(column);
    QTreeView::showEvent(event);
}

void Tree::paintEvent(QPaintEvent* event) {
    // From the top row down to the lower edge: the rows whose looks the paint below will ask for.
    std::vector<RowId> rows;
    for (QModelIndex index = indexAt(QPoint(1, 1)); index.isValid(); index = indexBelow(index)) {
        if (visualRect(index).top() > viewport()->height()) break;
        rows.push_back(model_->row(index));
    }
    guarded([&] { model_->source().prepare(rows); });
    QTreeView::paintEvent(event);
    // Both paint over the finished rows; earlier, the rows would cover them.
    markCell();
    drawLanding();
}

// Where several columns can be edited, the one that F2 would edit.
void Tree::markCell() {
    const QModelIndex cell = currentIndex();
    if (!hasFocus() || !cell.isValid()) return;
    const auto canEdit = [&](int column) { return model_->source().canEdit(model_->row(cell), column); };
    int editable = 0;
    for (int column = 0; column < header()->count(); ++column) editable += canEdit(column);
    // With one editable column there is no choice to show, so the frame needs at least two, and
    // the current one among them.
    if (editable < 2 || !canEdit(cell.column())) return;
    QPainter painter(viewport());
    desktop::drawFrame(painter, visualRect(cell), palette().color(QPalette::Highlight), 2);
}

// Letters lead to the next open row that begins so.
void Tree::keyboardSearch(const QString& letters) {
    // Must be read before the timer starts again. A pause as long as Qt's input interval begins a
    // new text.
    const bool more = typed_.isValid() && typed_.elapsed() < QApplication::keyboardInputInterval();
    typed_.start();
    letters_ = more ? letters_ + letters : letters;
    // The same letter again goes on to the next one.
    const bool same = letters_.count(letters_.front(), Qt::CaseInsensitive) == letters_.size();
    QModelIndex from = currentIndex().siblingAtColumn(0);
    if (from.isValid() && (!more || same)) from = indexBelow(from);
    search(same ? letters_.left(1) : letters_, from);
}

// Once round, from this row on.
bool Tree::search(const QString& text, QModelIndex from) {
    constexpr std::size_t AtOnce = 1 << 14;  // rows, between two looks at the keyboard
    if (!from.isValid()) from = model_->index(0, 0, {});
    const QModelIndex begin = from;
    std::optional<Busy> busy;
    bool found = false, round = false;
    guarded([&] {
        while (!round && !found && from.isValid() && (!busy || busy->step())) {
            std::span<const RowId> rows = model_->stretch(from);
            // At most 16384 rows go into one call of findText: a stretch of 40000 would take
            // three, the last with 7232.
            rows = rows.first(std::min(rows.size(), AtOnce));
            const int ahead = begin.row() - from.row();
            // Tells whether the search is back where it began. The first stretch starts at that
            // very row and would pass for a full round, but busy is still empty then. Later, with
            // the start at row 5, a stretch of 20 from row 0 in the same branch has it 5 ahead, so
            // just rows 0 to 4 are searched and the loop ends.
            round = busy && from.internalPointer() == begin.internalPointer() && ahead >= 0 && ahead < std::ssize(rows);
            if (round) rows = rows.first(static_cast<std::size_t>(ahead));
            const std::size_t place = model_->source().findText(rows, utf8(text));
            found = place < rows.size();
            // The row of the match or, without one, the last row searched, below which the next
            // stretch begins.
            const int last = from.row() + static_cast<int>(found ? place : rows.size() - 1);
            if (found) setCurrentIndex(from.siblingAtRow(last));
            if (found || round) break;
            from = indexBelow(from.siblingAtRow(last));
            // Past the last open row it goes on at the top.
            if (!from.isValid()) from = model_->index(0, 0, {});
            // Created after the first stretch without a match, so a quick search never gets one.
            // From then on its step in the loop condition can end the search, which then returns
            // false.
            if (!busy) busy.emplace(Busy::Stop::Escape);
        }
    });
    return found;
}

}  // namespace desktop
