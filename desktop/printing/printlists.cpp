/*
 * Prints the rows of a table or a tree, each in a line of the same height. RowsPrint does what
 * both share: layOut measures title, heading and footer, keeps the results in fields and divides
 * the rows into pages, and paint relies on these fields, so layOut has to come first. TablePrint
 * and TreePrint collect their columns or rows when they are made and then paint the stretch of
 * rows they are given.
 */
#include "desktop/printing/printlists.h"

#include <numeric>
#include <vector>

#include <QHeaderView>
#include <QIcon>
#include <QPainter>
#include <QTreeView>

#include "desktop/printing/printjob.h"
#include "desktop/text.h"

namespace desktop {
namespace {

constexpr double TitlePoints = 12, TextPoints = 8, FooterPoints = 6;

QFont sized(double points) {
    QFont font;
    font.setPointSizeF(points);
    return font;
}

// What both have: title and page number above, a footer below, rows of one height between.
class RowsPrint : public PrintJob {
  public:
    explicit RowsPrint(const PrintTexts& texts) : PrintJob(texts.title), texts_(texts) {}

    int layOut(QPainter& painter, const QRect& area) final {
        const QFontMetrics text(sized(TextPoints), painter.device()), footer(sized(FooterPoints), painter.device());
        // paintTitle needs the gap and headingHeight the row height, so these come first. With
        // text 40 high the gap is 10 and a row 50; with top_ at 150 and bottom_ at 960, 810 / 50
        // gives 16 rows a page.
        gap_ = text.height() / 4;
        rowHeight_ = text.height() + gap_;
        top_ = paintTitle(painter, area, 0) + headingHeight();
        const QRect below(0, 0, area.width(), area.height());
        bottom_ = area.height();
        if (!texts_.footer.empty())
            bottom_ -= footer.boundingRect(below, Qt::TextWordWrap, qt(texts_.footer)).height() + gap_;
        rowsPerPage_ = (bottom_ - top_) / rowHeight_;
        // This prepare is not PrintJob's, which takes a printer. The 0 makes printPages tell the
        // user that there is no room.
        if (rowsPerPage_ <= 0 || !prepare(painter, area)) return 0;
        // Rounds up, so 40 rows at 16 a page give 55 / 16 = 3 pages. Without rows there is still
        // one page.
        pages_ = std::max(1, (rowCount() + rowsPerPage_ - 1) / rowsPerPage_);
        return pages_;
    }

    void paint(QPainter& painter, const QRect& area, int page) final {
        paintTitle(painter, area, page);
        painter.setFont(sized(FooterPoints));
        painter.drawText(area.adjusted(0, bottom_ + gap_, 0, 0), Qt::TextWordWrap, qt(texts_.footer));
        painter.setFont(sized(TextPoints));
        // With 40 rows at 16 a page, page 3 has the rows from 32 up to, but without, 40.
        const int first = (page - 1) * rowsPerPage_;
        paintRows(painter, first, std::min(first + rowsPerPage_, rowCount()));
    }

  protected:
    virtual int rowCount() const = 0;
    virtual int headingHeight() const { return 0; }
    // False: it can't be laid out.
    virtual bool prepare(QPainter&, const QRect&) { return true; }
    virtual void paintRows(QPainter& painter, int first, int end) = 0;
    int rowHeight() const { return rowHeight_; }
    int gap() const { return gap_; }
    int top() const { return top_; }
    int rowsPerPage() const { return rowsPerPage_; }

  private:
    // Returns where the rest begins. Page 0 only measures.
    int paintTitle(QPainter& painter, const QRect& area, int page) const {
        const QString number = qt(texts_.page).arg(page).arg(pages_);
        const QFontMetrics metrics(sized(TitlePoints), painter.device());
        // Leaves room for 9999 of 9999 whatever the page, so the title breaks into the same lines
        // on each page and top_, measured with page 0, holds for all.
        const int width = texts_.page.empty() ? 0 : metrics.horizontalAdvance(qt(texts_.page).arg(9999).arg(9999));
        const QRect title(0, 0, std::max(1, area.width() - width - gap_), area.height());
        const QRect used = metrics.boundingRect(title, Qt::TextWordWrap, qt(texts_.title));
        const int height = std::max(texts_.title.empty() ? 0 : used.height(), width ? metrics.height() : 0);
        if (page > 0) {
            painter.setFont(sized(TitlePoints));
            painter.drawText(title, Qt::TextWordWrap, qt(texts_.title));
            if (width) painter.drawText(QRect(0, 0, area.width(), metrics.height()), Qt::AlignRight, number);
        }
        return height ? height + 2 * gap_ : 0;
    }

    PrintTexts texts_;
    int gap_ = 0, rowHeight_ = 0, top_ = 0, bottom_ = 0, rowsPerPage_ = 0, pages_ = 0;
};

class TablePrint : public RowsPrint {
  public:
    TablePrint(const QHeaderView& columns, const PrintTexts& texts) : RowsPrint(texts), model_(*columns.model()) {
        // Columns are taken in the order the user sees, without hidden ones; their widths on
        // screen set the proportions on paper. The header isn't looked at again, but the model is
        // and must outlive the job.
        for (int place = 0; place < columns.count(); ++place) {
            const int column = columns.logicalIndex(place);
            if (columns.isSectionHidden(column)) continue;
            columns_.push_back(column);
            widths_.push_back(columns.sectionSize(column));
        }
    }

  protected:
    int rowCount() const override { return model_.rowCount(); }
    int headingHeight() const override { return rowHeight(); }

    bool prepare(QPainter&, const QRect& area) override {
        const std::int64_t whole = std::accumulate(widths_.begin(), widths_.end(), std::int64_t{0});
        if (whole <= 0) return false;
        edges_ = {0};
        // Widths of 100 and 300 on 801 pixels give the edges 0, 200 and 800. Dividing the running
        // sum, not each width, keeps rounding from adding up. One pixel is left so that the last
        // line lies inside the area.
        for (std::int64_t sum = 0; const int width : widths_)
            edges_.push_back(static_cast<int>((sum += width) * (area.width() - 1) / whole));
        return true;
    }

    void paintRows(QPainter& painter, int first, int end) override {
        // The heading fills the row that headingHeight added to top_.
        const int above = top() - rowHeight();
        painter.fillRect(QRect(0, above, edges_.back(), rowHeight()), QColor(Qt::lightGray).lighter(115));
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            const int column = columns_[i];
            const auto cell = [&](int y) {
                return QRect(edges_[i], y, edges_[i + 1] - edges_[i], rowHeight()).adjusted(gap(), 0, -gap(), 0);
            };
            const auto text = [&](int y, const QVariant& text, const QVariant& alignment) {
                // Only the horizontal part of the model's alignment counts; without one, text
                // stands left.
                const int flags =
                    alignment.isValid() ? alignment.toInt() & Qt::AlignHorizontal_Mask : int(Qt::AlignLeft);
                const QString fits = painter.fontMetrics().elidedText(text.toString(), Qt::ElideRight, cell(y).width());
                painter.drawText(cell(y), flags | Qt::AlignVCenter | Qt::TextSingleLine, fits);
            };
            text(above, model_.headerData(column, Qt::Horizontal),
                 model_.headerData(column, Qt::Horizontal, Qt::TextAlignmentRole));
            for (int row = first; row < end; ++row) {
                const QModelIndex index = model_.index(row, column);
                text(top() + (row - first) * rowHeight(), index.data(), index.data(Qt::TextAlignmentRole));
            }
        }
        // Set after the texts so that they keep the painter's pen; printPages restores it before
        // the next page.
        painter.setPen(QPen(Qt::gray, rowHeight() / 40.0));
        const int bottom = top() + rowsPerPage() * rowHeight();  // each page is a full grid
        for (int y = above; y <= bottom; y += rowHeight()) painter.drawLine(0, y, edges_.back(), y);
        for (const int x : edges_) painter.drawLine(x, above, x, bottom);
    }

  private:
    const QAbstractItemModel& model_;
    std::vector<int> columns_, widths_, edges_;
};

class TreePrint : public RowsPrint {
  public:
    TreePrint(const QTreeView& tree, const PrintTexts& texts) : RowsPrint(texts) {
        // indexBelow goes from one visible row to the next, so what lies in closed branches isn't
        // printed. The indexes are plain ones, so the model must not change until the job is done.
        for (QModelIndex index = tree.model()->index(0, 0); index.isValid(); index = tree.indexBelow(index)) {
            int depth = 0;
            for (QModelIndex above = index.parent(); above.isValid(); above = above.parent()) ++depth;
            rows_.push_back({index, depth});
        }
    }

  protected:
    int rowCount() const override { return static_cast<int>(rows_.size()); }
    bool prepare(QPainter&, const QRect&) override { return !rows_.empty(); }
    void paintRows(QPainter& painter, int first, int end) override {
        // drawText takes the base line of the text, hence the ascent. With rows 50 high, a row two
        // levels deep begins at 200.
        for (int i = first; i < end; ++i)
            painter.drawText(2 * rows_[i].depth * rowHeight(),
                             top() + (i - first) * rowHeight() + painter.fontMetrics().ascent(),
                             rows_[i].index.data().toString());
    }

  private:
    struct Row {
        QModelIndex index;
        int depth;
    };
    std::vector<Row> rows_;
};

}  // namespace

std::unique_ptr<PrintJob> tableJob(const QHeaderView& columns, const PrintTexts& texts) {
    return std::make_unique<TablePrint>(columns, texts);
}

std::unique_ptr<PrintJob> treeJob(const QTreeView& tree, const PrintTexts& texts) {
    return std::make_unique<TreePrint>(tree, texts);
}

// Without rows there is nothing to ask a printer for.
bool printTable(const QHeaderView& columns, const PrintTexts& texts, QWidget* parent) {
    // False also when there is nothing to print, and then no dialog appears.
    return columns.count() > 0 && columns.model()->rowCount() > 0 && tableJob(columns, texts)->run(parent);
}

bool printTree(const QTreeView& tree, const PrintTexts& texts, QWidget* parent) {
    // Counting the top is enough, since no deeper row can exist without one there.
    return tree.model()->rowCount() > 0 && treeJob(tree, texts)->run(parent);
}

}  // namespace desktop
