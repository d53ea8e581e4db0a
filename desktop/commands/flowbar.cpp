/*
 * Gives the actions of a widget tool buttons and places these in rows that wrap at its width.
 * actionEvent keeps parts_ in step with the actions; separators get no entry there, which is how
 * lay and paintEvent recognise them. lay both measures and moves, so the height told to the layout
 * and the rows on screen come from the same sums.
 */
#include "desktop/commands/flowbar.h"

#include <QActionEvent>
#include <QPainter>
#include <QToolButton>

#include "desktop/drawing.h"
#include "desktop/palette.h"

namespace desktop {
namespace {

constexpr int Gap = 2;
constexpr int GroupGap = 13;  // between groups, with a thin line in the middle

}  // namespace

FlowBar::FlowBar(QWidget* parent) : QWidget(parent) {
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
}

void FlowBar::actionEvent(QActionEvent* event) {
    QAction* action = event->action();
    if (event->type() == QEvent::ActionAdded && !action->isSeparator()) {
        auto* button = new QToolButton(this);
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::NoFocus);
        button->setObjectName(action->objectName());
        button->setDefaultAction(action);
        button->setIconSize({16, 16});
        // A child made after its parent became visible stays hidden until it is shown.
        button->show();
        parts_[action] = button;
    } else if (event->type() == QEvent::ActionRemoved) {
        // Deleted later, as the removal may come out of a click on this very button.
        if (const auto part = parts_.extract(action)) part.mapped()->deleteLater();
    }
    lay(width(), true);
    updateGeometry();
}

int FlowBar::lay(int width, bool move) const {
    int x = space::Tight, y = Gap, height = 0;
    for (const QAction* action : actions()) {
        const auto part = parts_.find(const_cast<QAction*>(action));
        if (part == parts_.end()) {
            // The button before has already added Gap: 2 + 11 makes the 13 between groups. If the
            // next button wraps, x starts anew and the space is dropped.
            x += GroupGap - Gap;
            continue;
        }
        const QSize size = part->second->sizeHint();
        // A button wider than the whole bar stays where it is at the start of a row; wrapping it
        // would only leave an empty row above.
        if (x + size.width() > width && x > space::Tight) {
            x = space::Tight;
            y += height + Gap;
        }
        if (move) part->second->setGeometry(QRect(QPoint(x, y), size));
        x += size.width() + Gap;
        height = std::max(height, size.height());
    }
    // The last pixel is for the line that paintEvent draws along the bottom.
    return y + height + Gap + 1;
}

QSize FlowBar::sizeHint() const {
    return {0, heightForWidth(width())};
}

int FlowBar::heightForWidth(int width) const {
    return lay(width, false);
}

void FlowBar::resizeEvent(QResizeEvent*) {
    lay(width(), true);
    updateGeometry();
}

void FlowBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const QColor line = tone(palette(), Tone::ThinLine, QPalette::Window);
    painter.fillRect(0, height() - 1, width(), 1, line);
    const QWidget* before = nullptr;
    bool apart = false;
    for (QAction* action : actions()) {
        const auto part = parts_.find(action);
        if (part == parts_.end()) {
            apart = true;
            continue;
        }
        const QRect button = part->second->geometry();
        // No line where the row changed between two groups. If one button ends at pixel 100, the
        // next starts at 114 and the line is at 107, with six free pixels on both sides.
        if (apart && before && before->y() == button.y())
            painter.fillRect((before->geometry().right() + button.left()) / 2, button.top() + 5, 1,
                             button.height() - 10, line);
        before = part->second;
        apart = false;
    }
}

}  // namespace desktop
