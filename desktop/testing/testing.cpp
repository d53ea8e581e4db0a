#include "desktop/testing/testing.h"

#include <stdexcept>

#include <gtest/gtest.h>
#include <QApplication>
#include <QComboBox>
#include <QKeySequence>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QtTest/QTest>

#include "desktop/commands/commands.h"
#include "desktop/testing/dialogs.h"
#include "desktop/text.h"

namespace desktop::test {
namespace {

[[noreturn]] void fail(const std::string& text) {
    ADD_FAILURE() << text;
    throw std::runtime_error(text);
}

// The window that a person would see in front. When one closes, the desktop makes the one behind it active; the
// offscreen platform doesn't.
QWidget& frontWindow() {
    if (QWidget* popup = QApplication::activePopupWidget()) return *popup;
    QWidget* window = QApplication::activeModalWidget();
    if (!window) window = QApplication::activeWindow();
    if (window && !window->isVisible()) window = nullptr;  // a menu that has just closed
    for (QWidget* other : QApplication::topLevelWidgets())
        if (!window && other->isVisible() && other->windowType() == Qt::Window) window = other;
    if (!window) fail("no window is open");
    activate(*window);
    return *window;
}

QWidget& focus() {
    const QWidget& window = frontWindow();
    if (QWidget* focus = QApplication::focusWidget()) return *focus;
    fail("nothing has the focus in the " + std::string(window.metaObject()->className()) + " \"" +
         utf8(window.windowTitle()) + "\"");
}

QString plain(QString text) {
    return text.remove(u'&').remove(QStringLiteral("...")).remove(u':');
}

bool isCalled(const QWidget& widget, const QString& name) {
    if (widget.objectName() == name) return true;
    const QString text = plain(widget.property("text").toString());
    return !text.isEmpty() && text == plain(name);
}

QAction& entryOf(const QWidget& menu, const QString& caption) {
    for (QAction* action : menu.actions())
        if (plain(action->text()) == plain(caption)) return *action;
    fail("no entry \"" + utf8(caption) + "\"");
}

}  // namespace

// Qt's own test for this counts a dialog as active when the window behind it is.
void activate(QWidget& window) {
    if (QApplication::activeWindow() == &window) return;
    window.activateWindow();
    if (!QTest::qWaitFor([&] { return QApplication::activeWindow() == &window; }))
        fail("\"" + utf8(window.windowTitle()) + "\" doesn't become active");
}

void open(QWidget& window, int width, int height) {
    window.show();
    if (width && height) window.resize(width, height);  // whatever it remembers
    activate(window);
    settle();
}

void settle() {
    constexpr int Rounds = 3;  // what is queued may queue more
    for (int i = 0; i < Rounds; ++i) {
        QApplication::sendPostedEvents();
        QApplication::processEvents();
    }
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

QWidget& find(std::string_view name) {
    const QWidget& window = frontWindow();
    QWidget* byText = nullptr;
    for (QWidget* widget : window.findChildren<QWidget*>()) {
        if (!widget->isVisible()) continue;
        if (widget->objectName() == qt(name)) return *widget;
        if (!byText && isCalled(*widget, qt(name))) byText = widget;
    }
    if (!byText) fail("no control \"" + std::string(name) + "\" in \"" + utf8(window.windowTitle()) + "\"");
    return *byText;
}

void click(QWidget& widget, QPoint where, Qt::MouseButton button, Qt::KeyboardModifiers keys) {
    EXPECT_TRUE(widget.isEnabled()) << "\"" << utf8(widget.objectName()) << "\" can't be used";
    QTest::mouseClick(&widget, button, keys, where);
    settle();
}

void doubleClick(QWidget& widget, QPoint where) {
    QTest::mouseClick(&widget, Qt::LeftButton, {}, where);
    QTest::mouseDClick(&widget, Qt::LeftButton, {}, where);
    settle();
}

void slide(QWidget& widget, QPoint begin, QPoint end) {
    // Without a button QTest only moves the desktop's pointer, which isn't there.
    QMouseEvent hover(QEvent::MouseMove, begin, widget.mapToGlobal(begin), Qt::NoButton, Qt::NoButton, Qt::NoModifier);
    QApplication::sendEvent(&widget, &hover);
    const QPoint before = widget.mapToGlobal(end);
    QTest::mousePress(&widget, Qt::LeftButton, {}, begin);
    QTest::mouseMove(&widget, (begin + end) / 2);
    QTest::mouseMove(&widget, widget.mapFromGlobal(before));  // the widget may have moved along
    QTest::mouseRelease(&widget, Qt::LeftButton, {}, widget.mapFromGlobal(before));
    settle();
}

// Boxes are clicked on their sign, since the text may end before the middle.
void press(std::string_view name) {
    QWidget& widget = find(name);
    const bool box = widget.inherits("QCheckBox") || widget.inherits("QRadioButton");
    click(widget, box ? QPoint(7, widget.height() / 2) : widget.rect().center());
}

void type(std::string_view text) {
    QTest::keyClicks(&focus(), qt(text));
    settle();
}

void key(std::string_view key) {
    const QKeySequence sequence(qt(key));
    if (sequence.isEmpty()) fail("no key \"" + std::string(key) + "\"");
    QWidget& window = frontWindow();
    QWidget* focus = QApplication::focusWidget();
    QTest::keyClick(focus ? focus : &window, sequence[0].key(), sequence[0].keyboardModifiers());
    settle();
}

void enter(std::string_view field, std::string_view text) {
    QWidget& widget = find(field);
    widget.setFocus();
    key("Ctrl+A");
    if (text.empty())
        key("Del");
    else
        type(text);
}

void pick(std::string_view list, std::string_view entry) {
    auto& box = find<QComboBox>(list);
    const int place = box.findText(qt(entry));
    if (place < 0) fail("\"" + std::string(list) + "\" has no entry \"" + std::string(entry) + "\"");
    EXPECT_TRUE(box.isEnabled()) << list << " can't be used";
    box.setFocus();
    // As the arrow keys do it: one entry after the other would tell of each, so the last step alone is a key.
    const int before = place ? place - 1 : 1;
    if (box.count() > 1) {
        const QSignalBlocker quiet(box);
        box.setCurrentIndex(before);
    }
    QTest::keyClick(&box, place ? Qt::Key_Down : Qt::Key_Up);
    settle();
    EXPECT_EQ(utf8(box.currentText()), entry);
}

void choose(int command) {
    Commands* commands = Commands::of(frontWindow());
    if (!commands) fail("the active window has no commands");
    QAction* action = commands->action(command);
    if (!action) fail("no command " + std::to_string(command));
    EXPECT_TRUE(commands->state(command).enabled) << "\"" << utf8(action->text()) << "\" is disabled";
    commands->run(command);
    settle();
}

void chooseEntry(std::string_view path) {
    const QStringList steps = qt(path).split(u'/');
    auto* bar = frontWindow().findChild<QMenuBar*>();
    if (!bar) fail("the window has no menus");
    QAction* entry = &entryOf(*bar, steps.front());
    QTest::mouseClick(bar, Qt::LeftButton, {}, bar->actionGeometry(entry).center());
    for (const QString& step : steps.mid(1)) {
        QMenu* menu = entry->menu();
        entry = &entryOf(*menu, step);
        EXPECT_TRUE(entry->isEnabled()) << "\"" << utf8(step) << "\" is disabled";
        QTest::mouseClick(menu, Qt::LeftButton, {}, menu->actionGeometry(entry).center());
    }
    settle();
}

void onDialog(std::function<void(QWidget&)> use) {
    Dialogs::ofTest().await(std::move(use));
}

void answer(std::string_view button) {
    onDialog([name = std::string(button)](QWidget&) { press(name); });
}

}  // namespace desktop::test
