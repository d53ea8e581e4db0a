#include "desktop/dialogs/edits.h"

#include <utility>

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>

#include "desktop/palette.h"
#include "desktop/text.h"

namespace desktop {

InPlaceEdit::InPlaceEdit(const std::string& text, const QRect& place, QWidget* parent) : QLineEdit(qt(text), parent) {
    setObjectName("edit in place");
    setGeometry(place);
    selectAll();
    show();
    setFocus();
}

void InPlaceEdit::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return end(true);
    if (event->key() == Qt::Key_Escape) return end(false);
    QLineEdit::keyPressEvent(event);
}

void InPlaceEdit::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    if (event->reason() != Qt::PopupFocusReason) end(true);
}

void InPlaceEdit::end(bool take) {
    if (std::exchange(ended_, true)) return;
    const bool had = hasFocus();
    hide();
    if (had && parentWidget()) parentWidget()->setFocus();
    if (take) emit entered(utf8(text()));
    deleteLater();
}

void TextEdit::insertFromMimeData(const QMimeData* source) {
    if (source) QPlainTextEdit::insertFromMimeData(source);
}

PasswordEdit::PasswordEdit(QWidget* parent) : QLineEdit(parent) {
    setEchoMode(Password);
    setContextMenuPolicy(Qt::NoContextMenu);
    setAcceptDrops(false);
    setDragEnabled(false);
}

void PasswordEdit::setPrompt(std::string_view prompt) {
    setPlaceholderText(qt(prompt));
}

void PasswordEdit::keyPressEvent(QKeyEvent* event) {
    for (const auto key : {QKeySequence::Cut, QKeySequence::Copy, QKeySequence::Paste})
        if (event->matches(key)) return event->accept();
    QLineEdit::keyPressEvent(event);
}

// The middle button pastes, too.
void PasswordEdit::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::MiddleButton) QLineEdit::mouseReleaseEvent(event);
}

CutLabel::CutLabel(Cut cut, QWidget* parent) : QLabel(parent), cut_(cut) {
    setTextFormat(Qt::PlainText);
}

QSize CutLabel::minimumSizeHint() const {
    return {3 * fontMetrics().height(), QLabel::minimumSizeHint().height()};
}

void CutLabel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const QString seen = fontMetrics().elidedText(text(), cut_ == Cut::Middle ? Qt::ElideMiddle : Qt::ElideRight,
                                                  contentsRect().width());
    setToolTip(seen == text() ? QString() : text());
    painter.setPen(palette().color(isEnabled() ? QPalette::Active : QPalette::Disabled, foregroundRole()));
    painter.drawText(contentsRect(), static_cast<int>(alignment() | Qt::TextSingleLine), seen);
}

QuietLabel::QuietLabel(std::string_view text, QWidget* parent) : QLabel(qt(text), parent) {
    setTextFormat(Qt::PlainText);
    follow();
}

// The palette has no role for this.
void QuietLabel::follow() {
    QPalette own = QApplication::palette(this);
    const QColor colour = tone(own, Tone::Quiet, QPalette::Window);
    if (palette().color(QPalette::WindowText) == colour) return;
    own.setColor(QPalette::WindowText, colour);
    setPalette(own);
}

void QuietLabel::changeEvent(QEvent* event) {
    if (event->type() == QEvent::PaletteChange) follow();
    QLabel::changeEvent(event);
}

QString typedText(const QPlainTextEdit& field) {
    QString text = field.document()->toRawText();
    for (QChar& sign : text)
        if (sign == QChar::ParagraphSeparator || sign == QChar::LineSeparator) sign = u'\n';
    return text;
}

}  // namespace desktop
