/*
 * Turns the look that a row source gives for a cell into what Qt's item delegate paints. The
 * options are filled from the look alone, and painting, measuring and tips share them, so a tip
 * judges the same text and font that is painted. Colour marks are the background of unselected
 * cells and two bands on selected ones.
 */
#include "desktop/lists/looks.h"

#include <QAbstractItemView>
#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>

#include "desktop/icons/icon.h"
#include "desktop/lists/treemodel.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace desktop {
namespace {

Look lookOf(const QModelIndex& index) {
    // The cast is unchecked: the delegate fits only views whose model is a TreeModel itself, not a
    // proxy in front of one.
    const auto* model = static_cast<const TreeModel*>(index.model());
    return model->source().look(model->row(index), index.column());
}

}  // namespace

// What is marked stays so while it is selected: above and below the text.
void Looks::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const {
    constexpr int band = 3;
    QStyledItemDelegate::paint(painter, option, index);
    const auto mark = lookOf(index).mark;
    if (!mark || !(option.state & QStyle::State_Selected)) return;
    const QColor ground = colour(*mark, option.palette);
    // In a cell 20 high the bottom edge moves up by 17, which leaves 3; the next call moves the
    // top edge down by 17 in the same way. Both come after the base class has painted, or the
    // selection would cover them.
    painter->fillRect(option.rect.adjusted(0, 0, 0, band - option.rect.height()), ground);
    painter->fillRect(option.rect.adjusted(0, option.rect.height() - band, 0, 0), ground);
}

// The base version isn't called, so the index and the feature flags, which it would set, must be
// set here.
void Looks::initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const {
    const Look look = lookOf(index);
    option->index = index;
    option->text = qt(look.text);
    option->features |= QStyleOptionViewItem::HasDisplay;
    option->displayAlignment = (look.right ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter;
    option->font.setBold(look.bold);
    option->font.setItalic(look.italic);
    // The metrics don't follow the font by themselves; without this, bold text would be measured
    // as plain.
    option->fontMetrics = QFontMetrics(option->font);
    if (look.quiet) option->palette.setColor(QPalette::Text, option->palette.color(QPalette::PlaceholderText));
    if (look.mark && !(option->state & QStyle::State_Selected)) {
        const QColor ground = colour(*look.mark, option->palette);
        // The text colour follows the mark, not the theme: a ground of lightness 127 takes its
        // text from the dark palette, one of 128 from the light one. This replaces the quiet
        // colour set above, so quiet is asked again.
        const QPalette legible = ground.lightness() < 128 ? darkColours() : lightColours();
        option->backgroundBrush = ground;
        option->palette.setColor(QPalette::Text,
                                 legible.color(look.quiet ? QPalette::PlaceholderText : QPalette::Text));
    }
    if (look.icon && *look.icon) {
        // NoIcon is told by its address, not by its text. Its null icon still gets the decoration
        // flag below, which keeps the room free.
        option->icon = look.icon == NoIcon ? QIcon() : icon(look.icon);
        // The actual size can be smaller than the one asked for. A null icon has none, so the size
        // stays as it was.
        if (!option->icon.isNull()) option->decorationSize = option->icon.actualSize(option->decorationSize);
        option->features |= QStyleOptionViewItem::HasDecoration;
    }
    if (look.tick) {
        // In the order of Tick, whose value is the place in this array.
        constexpr Qt::CheckState States[] = {Qt::Unchecked, Qt::PartiallyChecked, Qt::Checked};
        option->checkState = States[static_cast<int>(*look.tick)];
        option->features |= QStyleOptionViewItem::HasCheckIndicator;
    }
}

bool Looks::helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
                      const QModelIndex& index) {
    if (event->type() != QEvent::ToolTip || !index.isValid()) return false;
    QString tip = qt(lookOf(index).tip);
    if (tip.isEmpty()) {
        QStyleOptionViewItem cell = option;
        initStyleOption(&cell, index);
        const QRect text = view->style()->subElementRect(QStyle::SE_ItemViewItemText, &cell, view);
        const int margin = 2 * (view->style()->pixelMetric(QStyle::PM_FocusFrameHMargin, nullptr, view) + 1);
        const QRect seen = view->viewport()->rect();
        // QRect's right edge is inclusive, hence the 1: a text area from 10 to 109 has 100 pixels,
        // less the margin that the style keeps at both sides of the text.
        const int room = std::min(text.right(), seen.right()) - std::max(text.left(), seen.left()) + 1 - margin;
        if (cell.fontMetrics.horizontalAdvance(cell.text) > room) tip = cell.text;
    }
    // The tip goes when the pointer leaves this cell, and an empty one hides what was shown
    // before.
    QToolTip::showText(event->globalPos(), tip, view, option.rect);
    return true;
}

}  // namespace desktop
