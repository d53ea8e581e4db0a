/*
 * Paints the program's banner and shows it as a splash over the starting window. Banner takes its
 * measures from the font, and Splash adds a frame, follows its parent window and closes on a timer
 * or on input. Closing deletes it, and finish relies on that: it runs an event loop of its own
 * until the splash is destroyed.
 */
#include "client/windows/program/splash.h"

#include <QApplication>
#include <QEventLoop>
#include <QIcon>
#include <QPainter>
#include <QTimer>

#include "desktop/drawing.h"
#include "desktop/palette.h"

namespace windows {
namespace {

constexpr int Height = 5, Width = 26;              // in heights of a line
constexpr int NameSize = 2;                        // of the program's name, in sizes of a text
constexpr int Patience = 4000, LastMoment = 1000;  // milliseconds

}  // namespace

Banner::Banner(QWidget* parent) : QWidget(parent) {
    setObjectName("banner");
    setSizePolicy(QSizePolicy::Minimum, QSizePolicy::Fixed);
}

QSize Banner::sizeHint() const {
    return {Width * fontMetrics().height(), Height * fontMetrics().height()};
}

void Banner::paintEvent(QPaintEvent*) {
    using desktop::space::Group;
    QPainter painter(this);
    painter.fillRect(rect(), palette().base());
    const QRect room = rect().adjusted(Group, Group, -Group, -Group);
    QIcon(QStringLiteral(":/icons/quellmark.svg"))
        .paint(&painter, QRect(room.topLeft(), QSize(room.height(), room.height())));
    const QRect text = room.adjusted(room.height() + Group, 0, 0, 0);
    // The name sits on this line and the description hangs from it. In a text area 60 high it lies
    // 36 below the top.
    const int middle = text.top() + text.height() * 3 / 5;
    QFont name = font();
    name.setPointSizeF(name.pointSizeF() * NameSize);
    name.setBold(true);
    painter.setFont(name);
    painter.drawText(QRect(text.topLeft(), QPoint(text.right(), middle)), Qt::AlignLeft | Qt::AlignBottom,
                     QStringLiteral("Quellmark"));
    painter.setFont(font());
    painter.setPen(desktop::tone(palette(), desktop::Tone::Quiet));
    painter.drawText(QRect(QPoint(text.left(), middle), text.bottomRight()), Qt::AlignLeft | Qt::AlignTop,
                     QStringLiteral("Explores cubes and makes reports of them"));
}

// Must be created with new, since closing deletes it. The window flag makes it a window of its own
// although it has a parent.
Splash::Splash(QWidget& window) : Banner(&window) {
    setWindowFlags(Qt::SplashScreen);
    setAttribute(Qt::WA_DeleteOnClose);
    resize(sizeHint());
    follow();
    // On the application, so that it sees the parent's moves as well as input to other widgets.
    qApp->installEventFilter(this);
    QTimer::singleShot(Patience, this, &QWidget::close);
    show();
}

void Splash::paintEvent(QPaintEvent* event) {
    Banner::paintEvent(event);
    QPainter painter(this);
    painter.setPen(desktop::tone(palette(), desktop::Tone::StrongLine));
    // A pen one pixel wide draws the right and bottom edges just outside the rectangle, hence one
    // less.
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

// The desktop may place the window only after it was shown.
void Splash::follow() {
    move(parentWidget()->mapToGlobal(parentWidget()->rect().center()) - rect().center());
}

bool Splash::eventFilter(QObject* object, QEvent* event) {
    if (object == parentWidget() && (event->type() == QEvent::Move || event->type() == QEvent::Resize)) follow();
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress) close();
    // Nothing is swallowed: the key or click that closes the splash still reaches its receiver.
    return false;
}

void Splash::finish(QWidget& window) {
    // The welcome's banner bears the same name, so the cast decides. Without Q_OBJECT in these
    // classes the search has to go by QWidget.
    auto* splash = dynamic_cast<Splash*>(window.findChild<QWidget*>("banner", Qt::FindDirectChildrenOnly));
    if (!splash) return;
    QEventLoop loop;
    connect(splash, &QObject::destroyed, &loop, &QEventLoop::quit);
    // The first timer or a key may close it sooner; the loop ends with whichever comes first.
    QTimer::singleShot(LastMoment, splash, &QWidget::close);
    loop.exec();
}

}  // namespace windows
