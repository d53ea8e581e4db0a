/*
 * Watches the viewport of a header for tooltip events and shows the full heading where the column
 * has too little room for it. The filter is a child of the header, so it lives as long as the
 * header does.
 */
#include "desktop/lists/headingtips.h"

#include <algorithm>

#include <QHeaderView>
#include <QHelpEvent>
#include <QToolTip>

#include "desktop/drawing.h"

namespace desktop {
namespace {

class HeadingTips : public QObject {
  public:
    explicit HeadingTips(QHeaderView& headings) : QObject(&headings), headings_(headings) {
        headings.viewport()->installEventFilter(this);
    }

    bool eventFilter(QObject* object, QEvent* event) override {
        if (event->type() != QEvent::ToolTip) return QObject::eventFilter(object, event);
        const auto& help = static_cast<const QHelpEvent&>(*event);
        const int column = headings_.logicalIndexAt(help.pos());
        // An empty text hides a tip that still shows from another column.
        QToolTip::showText(help.globalPos(), column < 0 ? QString() : tipOf(column), headings_.viewport());
        return true;
    }

  private:
    QString tipOf(int column) const {
        const QString text = headings_.model()->headerData(column, Qt::Horizontal).toString();
        const int begin = headings_.sectionViewportPosition(column), end = begin + headings_.sectionSize(column);
        // Just the part in sight counts: a column from -30 to 70 in a viewport 300 wide has 70
        // pixels, of which the space at both sides still goes off.
        const int seen = std::min(end, headings_.viewport()->width()) - std::max(begin, 0);
        return headings_.fontMetrics().horizontalAdvance(text) > seen - 2 * space::Near ? text : QString();
    }

    QHeaderView& headings_;
};

}  // namespace

void showCutHeadings(QHeaderView& headings) {
    new HeadingTips(headings);
}

}  // namespace desktop
