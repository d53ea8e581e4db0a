/*
 * Draws a table from GridRows, which the model asks for texts on demand instead of copying them.
 * Keys, mouse and header events become a GridSelection that goes through select(), which clamps
 * it, to choose(), which stores it, mirrors it in Qt's selection model and emits selected().
 * selection_ is what counts, and Qt's own selection only paints it. Column widths are measured in
 * layColumns() and applied by spreadColumns(), again at each resize until the user sizes a column.
 * After a change to the rows, refresh() or setRows() must run, or counts, widths and selection
 * stay those of the old ones.
 */
#include "desktop/lists/datagrid.h"

#include <algorithm>
#include <numeric>

#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QLabel>
#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QToolTip>

#include "desktop/commands/commands.h"
#include "desktop/drawing.h"
#include "desktop/lists/headingtips.h"
#include "desktop/text.h"

namespace desktop {
namespace {

constexpr int Sample = 100;       // rows that are measured
constexpr int WidestColumn = 40;  // in line heights
constexpr int RowHeaderWidth = 20;
constexpr int Whole = DataGrid::Longest | DataGrid::Texts | DataGrid::Heading;
constexpr int MarkWidth = 3;

// In one line, as it is shown and copied: tabs and line breaks would fill further cells of a spreadsheet.
std::string inOneLine(std::string text) {
    // Signs are replaced one for one, so "\r\n" turns into two spaces.
    for (char& sign : text)
        if (sign == '\t' || sign == '\n' || sign == '\r') sign = ' ';
    return text;
}
std::string textOf(const GridRows& rows, int row, int column) {
    return inOneLine(rows.text(row, column));
}
std::string headingOf(const GridRows& rows, int column) {
    return inOneLine(rows.heading(column));
}

}  // namespace

class DataGrid::Model : public QAbstractTableModel {
  public:
    explicit Model(DataGrid& grid) : QAbstractTableModel(&grid), grid_(grid) {}

    // Without rows both counts are 0, which keeps the view and the loops of the grid from reaching
    // through the null pointer.
    int rowCount(const QModelIndex& = {}) const override { return grid_.rows_ ? grid_.rows_->rowCount() : 0; }
    int columnCount(const QModelIndex& = {}) const override { return grid_.rows_ ? grid_.rows_->columnCount() : 0; }
    QVariant data(const QModelIndex& index, int role) const override {
        if (!index.isValid()) return {};
        if (role == Qt::DisplayRole) return qt(textOf(*grid_.rows_, index.row(), index.column()));
        if (role == Qt::TextAlignmentRole) return alignment(index.column());
        return {};
    }
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
        if (orientation == Qt::Vertical || section >= columnCount()) return {};
        if (role == Qt::DisplayRole) return qt(headingOf(*grid_.rows_, section));
        if (role == Qt::TextAlignmentRole) return alignment(section);
        return {};
    }
    // Makes the view and its selection model forget the old rows. setRows() has put the new ones
    // in place by then, since the counts come from them.
    void reset() {
        beginResetModel();
        endResetModel();
    }

  private:
    int alignment(int column) const {
        return Qt::AlignVCenter | (grid_.rows_->isNumber(column) ? Qt::AlignRight : Qt::AlignLeft);
    }
    DataGrid& grid_;
};

// Marks where a dragged column would land.
class DataGrid::Headings : public QHeaderView {
  public:
    explicit Headings(QWidget* parent) : QHeaderView(Qt::Horizontal, parent) {}
    void mark(int place) {
        if (std::exchange(mark_, place) != place) viewport()->update();
    }

  protected:
    void paintEvent(QPaintEvent* event) override {
        QHeaderView::paintEvent(event);
        if (mark_ < 0) return;
        // A mark equal to count() lies behind the last column, which has no section to ask, so the
        // end of all sections less the scrolled part is taken.
        const int x = mark_ < count() ? sectionViewportPosition(mark_) : length() - offset();
        QPainter(viewport()).fillRect(x - MarkWidth / 2, 0, MarkWidth, height(), palette().highlight());
    }

  private:
    int mark_ = -1;
};

DataGrid::DataGrid(QWidget* parent)
    : QTableView(parent), model_(new Model(*this)), headings_(new Headings(this)), message_(new QLabel(viewport())) {
    setHorizontalHeader(headings_);
    setModel(model_);
    setFrameShape(NoFrame);
    setWordWrap(false);
    setTabKeyNavigation(false);
    setEditTriggers(NoEditTriggers);
    setHorizontalScrollMode(ScrollPerPixel);
    const int row = fontMetrics().height() + space::Tight;
    verticalHeader()->setMinimumSectionSize(row);
    verticalHeader()->setDefaultSectionSize(row);
    // All rows have the one height, and keyPressEvent() relies on this when it works out a page.
    verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    verticalHeader()->setFixedWidth(RowHeaderWidth);
    verticalHeader()->hide();
    headings_->setHighlightSections(false);
    headings_->setStretchLastSection(false);
    // Mouse events of a header arrive at its viewport, so the filter has to sit there and not on
    // the header.
    headings_->viewport()->installEventFilter(this);
    showCutHeadings(*headings_);
    verticalHeader()->viewport()->installEventFilter(this);
    connect(headings_, &QHeaderView::sectionHandleDoubleClicked, this,
            [this](int column) { setColumnWidth(column, fittingWidth(column, Whole)); });
    // The signal also comes for widths that the grid sets itself. laying_ tells those apart, so
    // that only the user's changes end the automatic spreading; a double click on a handle counts
    // as one of them.
    connect(headings_, &QHeaderView::sectionResized, this, [this] { sized_ = sized_ || !laying_; });
    message_->setMargin(space::Edge);
    message_->setFrameShape(QFrame::Box);
    message_->setAutoFillBackground(true);
    message_->setBackgroundRole(QPalette::Window);
    message_->setWordWrap(true);
    message_->setAlignment(Qt::AlignCenter);
    message_->setObjectName("message");
    message_->hide();
}

void DataGrid::setRows(const GridRows* rows, bool keepPosition) {
    // Taken first, because the reset and the new widths can move the scroll bars.
    const QPoint position(horizontalScrollBar()->value(), verticalScrollBar()->value());
    rows_ = rows;
    markColumnPlace(-1);
    showMessage({});
    // Emptied before the reset, so that a spreadColumns() that runs during it has no widths of old
    // columns to lay.
    narrow_.clear(), whole_.clear();
    model_->reset();
    layColumns();
    // choose() is called directly: selection_ is empty by now, so select() could see no change and
    // listeners would not hear that the selection went.
    if (std::exchange(selection_, {}).kind != GridSelection::None) choose({});
    if (!keepPosition) return;
    // Comes after layColumns(), since how far one can scroll depends on the widths.
    horizontalScrollBar()->setValue(position.x());
    verticalScrollBar()->setValue(position.y());
}

void DataGrid::refresh() {
    // setRows() empties the selection, so it is saved here and clamped to the new counts by
    // select(). Listeners hear selected() for the emptying and again for the return.
    const GridSelection before = selection_;
    setRows(rows_, true);
    if (before.kind != GridSelection::None) select(before);
}

void DataGrid::setWidthRule(int rule) {
    widthRule_ = rule;
    layColumns();
}

void DataGrid::setRowHeaders(bool shown) {
    verticalHeader()->setVisible(shown);
}

void DataGrid::layColumns() {
    narrow_.clear(), whole_.clear();
    for (int column = 0; column < model_->columnCount(); ++column) {
        // A width that the rows give themselves counts only under a rule with Texts; a negative
        // one means that the column is to be measured.
        const int own = widthRule_ & Texts ? rows_->width(column) : -1;
        narrow_.push_back(own >= 0 ? own : fittingWidth(column, widthRule_));
        // Where the column has its own width or the rule takes the longest text anyway, both lists
        // get the same number and the second measuring is saved.
        whole_.push_back(own >= 0 || widthRule_ & Longest ? narrow_.back() : fittingWidth(column, Whole));
    }
    // New widths replace those the user has set, and from here they follow the window again.
    sized_ = false;
    spreadColumns();
}

void DataGrid::spreadColumns() {
    // All columns switch together: whole widths of 300 and 500 fit a viewport of 800, but at 799
    // each column gets its narrow one.
    const bool hasRoom = std::accumulate(whole_.begin(), whole_.end(), 0) <= viewport()->width();
    // Besides marking the widths as the grid's own, this keeps resizeEvent() from coming back here
    // when a scroll bar appears or goes.
    const QScopedValueRollback laying(laying_, true);
    for (std::size_t column = 0; column < whole_.size(); ++column)
        setColumnWidth(static_cast<int>(column), (hasRoom ? whole_ : narrow_)[column]);
}

int DataGrid::fittingWidth(int column, int rule) const {
    const int margins = 2 * space::Near + 3;  // a text can be a little wider than it measures
    const auto widthOf = [&](const std::string& text) { return fontMetrics().horizontalAdvance(qt(text)) + margins; };
    const int rows = std::min(Sample, rows_->rowCount());
    std::int64_t longest = 0, sum = 0;
    for (int row = 0; row < rows && rule & Texts; ++row) {
        const int width = widthOf(textOf(*rows_, row, column));
        longest = std::max<std::int64_t>(longest, width);
        sum += width;
    }
    // The mean grows by half without its margins: for a mean of 111 with margins of 11, (111 - 11)
    // * 3 / 2 + 11 = 161. Each measured text adds at least the margins, so a sum other than 0
    // means that rows isn't 0 and the division holds.
    std::int64_t width = rule & Longest ? longest : sum ? (sum / rows - margins) * 3 / 2 + margins : 0;
    if (rule & Heading) {
        const int heading = widthOf(headingOf(*rows_, column));
        // Under Longest the heading must fit whole. Otherwise it only pulls the width towards its
        // own: 161 with a heading of 61 gives 111. Without measured texts the heading alone
        // decides.
        width = rule & Longest || !width ? std::max<std::int64_t>(width, heading) : (width + heading) / 2;
    }
    const int line = fontMetrics().height();
    return static_cast<int>(std::clamp<std::int64_t>(width, 2 * line, WidestColumn * line));
}

void DataGrid::select(const GridSelection& selection) {
    // Keys and mouse hand over places beyond the ends, such as the row after the last, and leave
    // it to clamped() to bring them back. What is then equal to the present selection ends here
    // without a signal.
    const GridSelection within = selection.clamped(model_->rowCount(), model_->columnCount());
    if (within != selection_) choose(within);
}

void DataGrid::choose(const GridSelection& selection) {
    selection_ = selection;
    const bool wholeRows = selection.kind == GridSelection::Rows,
               wholeColumns = selection.kind == GridSelection::Columns;
    QItemSelection range;
    // Rows and columns are stretched to the full table: rows 2 to 4 of a table with 6 columns
    // become the cells from (2, 0) to (4, 5).
    if (selection.kind != GridSelection::None)
        range.select(model_->index(wholeColumns ? 0 : selection.top(), wholeRows ? 0 : selection.left()),
                     model_->index(wholeColumns ? model_->rowCount() - 1 : selection.bottom(),
                                   wholeRows ? model_->columnCount() - 1 : selection.right()));
    selectionModel()->select(range, QItemSelectionModel::ClearAndSelect);
    // The end that moves, not the lower right corner, so that the view follows when a range is
    // extended upwards or to the left.
    const QModelIndex end = model_->index(wholeColumns ? 0 : selection.lastRow, wholeRows ? 0 : selection.lastColumn);
    if (selection.kind != GridSelection::None) {
        // NoUpdate moves just the current cell; the range selected above would be lost otherwise.
        selectionModel()->setCurrentIndex(end, QItemSelectionModel::NoUpdate);
        scrollTo(end);
    }
    if (Commands* commands = Commands::of(*this)) commands->changed();
    emit selected();
}

void DataGrid::selectAllRows() {
    GridSelection all = GridSelection::row(0);
    // In an empty table this is -1, and select() clamps it.
    all.lastRow = model_->rowCount() - 1;
    select(all);
}

std::string DataGrid::copyText() const {
    // The row count is 0 for null rows too, so rows_ can be used below.
    if (selection_.kind == GridSelection::None || !model_->rowCount()) return {};
    const bool allRows = selection_.kind == GridSelection::Columns, allColumns = selection_.kind == GridSelection::Rows;
    const int top = allRows ? 0 : selection_.top(), bottom = allRows ? model_->rowCount() - 1 : selection_.bottom();
    const int left = allColumns ? 0 : selection_.left();
    const int right = allColumns ? model_->columnCount() - 1 : selection_.right();
    std::string text;
    // The turn before the first row writes the headings. Line breaks stand before rows, not after
    // them, so the text ends without one.
    for (int row = top - 1; row <= bottom; ++row) {
        if (row >= top) text += "\r\n";
        for (int column = left; column <= right; ++column) {
            if (column > left) text += '\t';
            text += row < top ? headingOf(*rows_, column) : textOf(*rows_, row, column);
        }
    }
    return text;
}

void DataGrid::copy() const {
    // With something selected the text has at least one line break, so empty means no selection,
    // and the clipboard keeps what it has.
    if (const std::string text = copyText(); !text.empty()) QApplication::clipboard()->setText(qt(text));
}

void DataGrid::keyPressEvent(QKeyEvent* event) {
    const bool control = event->modifiers() & Qt::ControlModifier, extend = event->modifiers() & Qt::ShiftModifier;
    // A viewport 300 high with rows of 20 makes a page of 15. In a very low one the keys still
    // move by one row.
    const int page = std::max(1, viewport()->height() / verticalHeader()->defaultSectionSize());
    const int lastRow = model_->rowCount() - 1, lastColumn = model_->columnCount() - 1;
    const auto corner = [&](int row, int column) {
        select(extend ? selection_.extended(GridSelection::Cells, row, column) : GridSelection::cell(row, column));
    };
    // Without rows there is nothing to select, and the keys keep their usual meaning.
    if (!rows_) return QTableView::keyPressEvent(event);
    switch (event->key()) {
        // Steps count from the end that moves, so with Shift a range can shrink again. They may
        // lead outside the table, which select() takes care of.
        case Qt::Key_Up:
            return select(selection_.movedTo(selection_.lastRow - 1, extend));
        case Qt::Key_Down:
            return select(selection_.movedTo(selection_.lastRow + 1, extend));
        case Qt::Key_PageUp:
            return select(selection_.movedTo(selection_.lastRow - page, extend));
        case Qt::Key_PageDown:
            return select(selection_.movedTo(selection_.lastRow + page, extend));
        case Qt::Key_Left:
            return select(selection_.movedAcross(selection_.lastColumn - 1, extend));
        case Qt::Key_Right:
            return select(selection_.movedAcross(selection_.lastColumn + 1, extend));
        case Qt::Key_Home:
            return control ? corner(0, 0) : select(selection_.movedAcross(0, extend));
        case Qt::Key_End:
            return control ? corner(lastRow, lastColumn) : select(selection_.movedAcross(lastColumn, extend));
        case Qt::Key_A:
            return selectAllRows();
        case Qt::Key_C:
        case Qt::Key_Insert:
            // Without Ctrl the key is passed on to the parent.
            return control ? copy() : event->ignore();
        default:
            QTableView::keyPressEvent(event);
    }
}

void DataGrid::mousePressEvent(QMouseEvent* event) {
    // Other buttons leave the selection alone. The base class isn't called, as it would make a
    // selection of its own beside selection_.
    if (event->button() != Qt::LeftButton) return;
    const QModelIndex cell = indexAt(event->position().toPoint());
    if (!cell.isValid()) return select({});
    selecting_ = true;
    // Only a range of cells can grow by cells; after whole rows or columns, Shift starts afresh
    // with the one cell.
    if (event->modifiers() & Qt::ShiftModifier && selection_.kind == GridSelection::Cells)
        select(selection_.extended(GridSelection::Cells, cell.row(), cell.column()));
    else
        select(GridSelection::cell(cell.row(), cell.column()));
}

// The pointer may leave the cells; the nearest ones count then.
void DataGrid::mouseMoveEvent(QMouseEvent* event) {
    if (!selecting_) return;
    const QPoint where = event->position().toPoint();
    // Above or left of the grid each movement takes the range one row or column further, beyond
    // what is in view.
    const int row = where.y() < 0 ? selection_.lastRow - 1 : verticalHeader()->logicalIndexAt(where.y());
    const int column = where.x() < 0 ? selection_.lastColumn - 1 : headings_->logicalIndexAt(where.x());
    // Below the last row the header answers -1, which would jump to the top. With 10 rows it is
    // turned into 10, and select() clamps that to the end.
    select(selection_.extended(GridSelection::Cells, row < 0 && where.y() > 0 ? model_->rowCount() : row,
                               column < 0 && where.x() > 0 ? model_->columnCount() : column));
}

void DataGrid::mouseReleaseEvent(QMouseEvent*) {
    selecting_ = false;
}

// Selects the column, or drags it away when it is selected already.
void DataGrid::pressHeading(int column) {
    if (column < 0) return select({});
    const bool isSelected =
        selection_.kind == GridSelection::Columns && column >= selection_.left() && column <= selection_.right();
    // selecting_ stays false here, so movements that follow a drag don't extend the selection.
    if (isSelected) {
        emit columnDragged(column);
        return;
    }
    select(GridSelection::column(column));
    selecting_ = true;
}

// The headers' buttons: columns and rows are selected there, and selected columns dragged away.
bool DataGrid::eventFilter(QObject* object, QEvent* event) {
    const bool ofColumns = object == headings_->viewport();
    if (!ofColumns && object != verticalHeader()->viewport()) return QTableView::eventFilter(object, event);
    const bool ofMouse = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseMove ||
                         event->type() == QEvent::MouseButtonRelease || event->type() == QEvent::MouseButtonDblClick;
    if (!ofMouse) return QTableView::eventFilter(object, event);
    const auto& mouse = static_cast<const QMouseEvent&>(*event);
    const QPoint where = mouse.position().toPoint();
    const int place = ofColumns ? headings_->logicalIndexAt(where.x()) : verticalHeader()->logicalIndexAt(where.y());
    // The header shows this cursor where a column can be resized. Such events must reach it
    // untouched, double clicks included, or neither resizing nor fitting a column would work.
    const bool resizing = ofColumns && !selecting_ && headings_->cursor().shape() == Qt::SplitHCursor;
    if (resizing) return false;
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            // Clicking a header doesn't focus the grid by itself, and Ctrl+C should work right
            // after it.
            setFocus();
            if (mouse.button() == Qt::RightButton && ofColumns && place >= 0)
                emit columnMenuWanted(place, mouse.globalPosition().toPoint());
            // True keeps the press from the header, which would otherwise select in its own way. A
            // right click ends here too, with the selection as it was.
            if (mouse.button() != Qt::LeftButton) return true;
            if (ofColumns) {
                pressHeading(place);
                return true;
            }
            select(place < 0 ? GridSelection() : GridSelection::row(place));
            selecting_ = place >= 0;
            return true;
        case QEvent::MouseMove:
            if (!selecting_) return false;  // the header shows where columns can be resized
            // The one number serves as row and as column, since for whole columns or rows only
            // their own direction is used. Beyond the last section the selection stays as it is.
            if (place >= 0)
                select(selection_.extended(ofColumns ? GridSelection::Columns : GridSelection::Rows, place, place));
            return true;
        case QEvent::MouseButtonRelease:
            selecting_ = false;
            return false;
        // What is left is the double click, which Qt sends in place of the second press.
        default:
            if (ofColumns && place >= 0) emit columnActivated(place);
            return true;
    }
}

// Texts that are cut off show whole.
bool DataGrid::viewportEvent(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QTableView::viewportEvent(event);
    const auto& help = static_cast<const QHelpEvent&>(*event);
    const QModelIndex cell = indexAt(help.pos());
    QString tip;
    if (cell.isValid()) {
        const QString text = qt(textOf(*rows_, cell.row(), cell.column()));
        // Only the part in view counts: a text of 120 in a cell of 200 gets a tip when just 100 of
        // the cell can be seen.
        const QRect seen = visualRect(cell) & viewport()->rect();
        if (fontMetrics().horizontalAdvance(text) > seen.width() - 2 * space::Near) tip = text;
    }
    // An empty text takes away a tip that still shows for another cell.
    QToolTip::showText(help.globalPos(), tip, this, visualRect(cell));
    return true;
}

void DataGrid::showMessage(const std::string& text) {
    message_->setText(qt(text));
    message_->setVisible(!text.empty());
    // Must follow the new text, because the size is measured from it.
    placeMessage();
}

void DataGrid::placeMessage() {
    const QSize room = viewport()->size();
    // At least half the viewport and at most all of it: with 800 of room, a hint of 250 gives 400,
    // placed at 200. The height comes after the width, since the text wraps.
    const int width = std::min(room.width(), std::max(message_->sizeHint().width(), room.width() / 2));
    const int height = std::min(room.height(), message_->heightForWidth(width));
    message_->setGeometry((room.width() - width) / 2, (room.height() - height) / 2, width, height);
}

void DataGrid::resizeEvent(QResizeEvent* event) {
    QTableView::resizeEvent(event);
    placeMessage();
    // Once the user has sized a column, the widths stay until layColumns() runs again.
    if (!sized_ && !laying_) spreadColumns();
}

int DataGrid::columnPlaceAt(int dragged, const QPoint& where) const {
    // Behind the last column, which also holds for a point outside the grid or to the right of all
    // columns.
    int place = model_->columnCount();
    const int x = headings_->viewport()->mapFrom(const_cast<DataGrid*>(this), where).x();
    if (rect().contains(where))
        for (int column = 0; column < model_->columnCount(); ++column) {
            const int left = headings_->sectionViewportPosition(column), width = columnWidth(column);
            if (x >= left + width) continue;
            // The right half of a column means the place after it: for column 2 from 200 to 300, x
            // = 240 gives 2 and 260 gives 3.
            place = column + (x - left > width / 2);
            break;
        }
    // Places count the gaps between columns, so both gaps beside the dragged one leave it where it
    // is: column 2 stays at 2 and at 3.
    return place == dragged || place == dragged + 1 ? -1 : place;
}

void DataGrid::markColumnPlace(int place) {
    headings_->mark(place);
}

}  // namespace desktop
