/*
 * Draws a dimension's current category as a button and turns mouse, hover and keys into signals,
 * without opening or moving anything itself. setShown() settles the text and the standing, on
 * which weight, ground and sign depend; setMarks() brings in what the owner knows of flyout and
 * drag. A timer started on entering leads to the same signal as a click, unless a press or leaving
 * stops it first.
 */
#include "client/windows/dimensions/folder.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QPainter>

#include "desktop/drawing.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {
namespace {

using desktop::Tone;
namespace space = desktop::space;

constexpr std::chrono::milliseconds OpensAfter{700};
constexpr int SignRoom = 20;  // of the arrow, or of the square in its place
constexpr int Square = 4;
constexpr int MostTextWidth = 240;

}  // namespace

Folder::Folder(std::size_t place, QWidget* parent) : QAbstractButton(parent), place_(place) {
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::NoFocus);  // the dimension line gives it
    connect(this, &QAbstractButton::clicked, this, &Folder::opened);
    rests_.setSingleShot(true);
    connect(&rests_, &QTimer::timeout, this, [this] {
        // Asked when the time is up, since much can change while the pointer rests: the flyout may
        // be open already, another popup or window in front, or a button or modifier key held
        // down.
        if (underMouse() && !isOpen_ && isActiveWindow() && !QApplication::activePopupWidget() &&
            QApplication::mouseButtons() == Qt::NoButton && QApplication::keyboardModifiers() == Qt::NoModifier)
            emit opened();
    });
}

void Folder::setShown(const cube::Dimension& dimension, const cube::Category& shown) {
    // The root is asked first, so a root without children counts as AtRoot and keeps its arrow.
    standing_ = shown.isRoot()                ? Standing::AtRoot
                : shown.allChildren().empty() ? Standing::AtLowest
                                              : Standing::Between;
    const QString caption = desktop::qt(shown.label());
    // Qt takes a single & in a button's text as the mark of a shortcut, so "R&D" is set as "R&&D".
    // The accessible name keeps the plain caption, and sizeHint() and paintEvent() use that one.
    setText(QString(caption).replace(u'&', QStringLiteral("&&")));
    setAccessibleName(caption);
    const QString name = desktop::qt(dimension.label());
    setObjectName(name);
    setToolTip(fontMetrics().horizontalAdvance(caption) > MostTextWidth ? name + QStringLiteral(": ") + caption : name);
    updateGeometry();
    update();
}

void Folder::setMarks(bool isOpen, bool takesDrag) {
    isOpen_ = isOpen;
    takesDrag_ = takesDrag;
    update();
}

QFont Folder::textFont() const {
    QFont own = font();
    own.setBold(standing_ != Standing::AtRoot);
    return own;
}

QSize Folder::sizeHint() const {
    // Measured in the font that is painted, as bold text away from the root needs more room.
    // Longer captions are cut when painted.
    const int text = std::min(QFontMetrics(textFont()).horizontalAdvance(accessibleName()), MostTextWidth);
    return {space::Near + text + SignRoom, fontMetrics().height() + 6};
}

void Folder::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const QColor highlight = palette().color(QPalette::Highlight);
    QColor ground =
        standing_ == Standing::AtRoot ? palette().color(QPalette::Base) : desktop::tone(palette(), Tone::Selected);
    if (underMouse() && !isOpen_) ground = desktop::mixed(ground, palette().color(QPalette::Text), 0.06);
    const bool isMarked = isOpen_ || hasFocus();
    desktop::drawBox(painter, rect(), ground, isMarked ? highlight : desktop::tone(palette(), Tone::StrongLine),
                     isMarked ? 2 : 1);
    const QFont font = textFont();
    painter.setFont(font);
    painter.setPen(palette().color(QPalette::Text));
    const QRect text = rect().adjusted(space::Near, 0, -SignRoom, 0);
    painter.drawText(text, Qt::AlignVCenter | Qt::TextSingleLine,
                     QFontMetrics(font).elidedText(accessibleName(), Qt::ElideRight, text.width() + 1));
    const QRect sign(width() - SignRoom, 0, SignRoom, height());
    if (standing_ == Standing::AtLowest)
        painter.fillRect(sign.center().x() - Square / 2 + 1, sign.center().y() - Square / 2 + 1, Square, Square,
                         highlight);
    else
        desktop::drawArrow(painter, sign, desktop::Towards::Down, desktop::tone(palette(), Tone::Quiet));
    if (takesDrag_) desktop::drawFrame(painter, rect(), highlight, 3);
}

void Folder::enterEvent(QEnterEvent* event) {
    QAbstractButton::enterEvent(event);
    // Where the pointer only rests when a flyout closes, none opens again.
    if (std::exchange(entered_, event->globalPosition().toPoint()) == event->globalPosition().toPoint()) return;
    rests_.start(OpensAfter);
}

void Folder::leaveEvent(QEvent* event) {
    QAbstractButton::leaveEvent(event);
    rests_.stop();
    // The place to compare with when the pointer enters again.
    entered_ = QCursor::pos();
}

void Folder::mousePressEvent(QMouseEvent* event) {
    pressed_ = event->position().toPoint();
    rests_.stop();  // who clicks and has chosen soon wants no other flyout
    QAbstractButton::mousePressEvent(event);
}

void Folder::mouseMoveEvent(QMouseEvent* event) {
    const int far = (event->position().toPoint() - pressed_).manhattanLength();
    // Small movements during a click stay below Qt's drag distance and go on to the base class.
    if (isDown() && far >= QApplication::startDragDistance()) {
        // Comes before the signal, so that whoever handles the drag finds the button no longer
        // down, and a release right after it isn't taken for a click.
        setDown(false);
        emit leaves();
        return;
    }
    QAbstractButton::mouseMoveEvent(event);
}

void Folder::keyPressEvent(QKeyEvent* event) {
    // The keys handled here don't reach QAbstractButton, which would use the arrows to move the
    // focus among buttons itself and would click on Space at its release.
    switch (event->key()) {
        case Qt::Key_Left:
            return emit steps(-1);
        case Qt::Key_Right:
            return emit steps(1);
        case Qt::Key_Down:
        case Qt::Key_Return:
        case Qt::Key_Enter:
        case Qt::Key_Space:
            return emit opened();
        default:
            QAbstractButton::keyPressEvent(event);
    }
}

}  // namespace windows
