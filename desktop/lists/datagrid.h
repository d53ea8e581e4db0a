// Shows the rows of a table, to be looked at, selected and copied into a spreadsheet.
//
//     DataGrid grid(this);
//     grid.showMessage("Loading...");
//     grid.setRows(&rows);          // the message goes
//
// One range is selected at a time: columns, rows or cells. Shift extends it, "A" selects all rows, Ctrl+C copies it
// with the headings.
#pragma once

#include <string>
#include <vector>

#include <QTableView>

#include "desktop/lists/gridselection.h"
#include "desktop/lists/recordtable.h"

class QLabel;

namespace desktop {

class DataGrid : public QTableView {
    Q_OBJECT
  public:
    // What a column without a width of its own is as wide as: of the first 100 rows. Without Longest it is half as wide
    // again as their mean, or as wide as the longest where that leaves room for all columns.
    enum WidthRule { Longest = 1, Texts = 16, Heading = 32 };

    explicit DataGrid(QWidget* parent = nullptr);

    // Must outlive its use here; null shows nothing. The selection goes, the scroll position only when told so.
    void setRows(const GridRows* rows, bool keepPosition = false);
    const GridRows* rows() const { return rows_; }
    void refresh();  // after its rows or columns changed
    void setWidthRule(int rule);
    void setRowHeaders(bool shown);  // narrow buttons that select rows

    const GridSelection& selection() const { return selection_; }
    void select(const GridSelection& selection);
    void selectAllRows();
    void copy() const;
    // The selected part, as it is copied: headings, then rows, with tabs between.
    std::string copyText() const;

    // Stands in the middle, over what is shown; "" takes it away.
    void showMessage(const std::string& text);

    // While a column is dragged over the grid: the place among the columns where it would land; -1 where it wouldn't
    // move. The mark shows that place.
    int columnPlaceAt(int dragged, const QPoint& where) const;
    void markColumnPlace(int place);

  signals:
    void selected();
    void columnActivated(int column);  // a double click on its heading
    void columnMenuWanted(int column, const QPoint& where);
    void columnDragged(int column);  // start a drag now

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;
    bool viewportEvent(QEvent* event) override;

  private:
    class Model;
    class Headings;
    void layColumns();
    void spreadColumns();
    int fittingWidth(int column, int rule) const;
    void choose(const GridSelection& selection);
    void pressHeading(int column);
    void placeMessage();

    const GridRows* rows_ = nullptr;
    Model* model_;
    Headings* headings_;
    QLabel* message_;
    GridSelection selection_;
    int widthRule_ = Longest | Texts | Heading;
    std::vector<int> narrow_, whole_;      // widths of all columns: by the rule, and without anything cut
    bool laying_ = false, sized_ = false;  // sized by the user
    bool selecting_ = false;
};

}  // namespace desktop
