/*
 * Paints a picture once and shows it centred over a given window until a timer or the user closes
 * it. Sizes are in line heights of that window's font, so the picture grows with the font. The
 * constructor starts the timer and watches the events of the whole application; both ways out end
 * in close(), which also deletes the object, so it has to be created with new.
 */
#include "builder/windows/shell/splash.h"

#include <chrono>

#include <QApplication>
#include <QPainter>
#include <QTimer>

#include "builder/language/installation.h"
#include "desktop/drawing.h"
#include "desktop/icons/icon.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr std::chrono::seconds Shown{3};
constexpr QSize Size{24, 9};  // in line heights

// The pixmap is made in device pixels but painted in logical ones. With a line of 16 and a ratio
// of 2 it has 768 by 288 pixels, and the painter still sees 384 by 144.
QPixmap picture(const QWidget& window) {
    const int line = window.fontMetrics().height();
    const double ratio = window.devicePixelRatioF();
    QPixmap picture((Size * line * ratio));
    picture.setDevicePixelRatio(ratio);
    const QPalette palette = window.palette();
    const QRect area({}, Size * line);
    QPainter painter(&picture);
    painter.fillRect(area, palette.base());
    desktop::drawFrame(painter, area, desktop::tone(palette, desktop::Tone::StrongLine));
    const int sign = 3 * line, edge = 2 * line;
    desktop::icon("cube").paint(&painter, edge, edge, sign, sign);
    // The texts begin 7 lines from the left, after the margin, the icon and a gap as wide as the
    // margin, which leaves them 16 of the 24 lines.
    const QRect texts = area.adjusted(2 * edge + sign, edge, -line, -line);
    QFont font = window.font();
    font.setBold(true);
    painter.setFont(font);
    painter.setPen(palette.color(QPalette::Text));
    painter.drawText(texts, Qt::AlignTop, desktop::qt(language::GetProductTitle()));
    painter.setFont(window.font());
    painter.setPen(desktop::tone(palette, desktop::Tone::Quiet));
    painter.drawText(texts.adjusted(0, line + desktop::space::Near, 0, 0), Qt::AlignTop | Qt::TextWordWrap,
                     desktop::qt(language::GetBldFullVersion() + "\n\n" + language::GetCopyrightLabel()));
    return picture;
}

}  // namespace

Splash::Splash(const QWidget& over) : QSplashScreen(picture(over)) {
    setAttribute(Qt::WA_DeleteOnClose);
    move(over.geometry().center() - rect().center());
    qApp->installEventFilter(this);
    // With this as its context the timer does nothing if the splash is already deleted.
    QTimer::singleShot(Shown, this, &QWidget::close);
}

// The key or click that closes the splash is swallowed, so it doesn't also act on the window
// below. The filter goes first, so that the next one gets through.
bool Splash::eventFilter(QObject* object, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::MouseButtonPress)
        return QSplashScreen::eventFilter(object, event);
    qApp->removeEventFilter(this);
    close();
    return true;
}

}  // namespace windows
