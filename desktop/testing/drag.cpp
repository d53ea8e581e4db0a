#include <gtest/gtest.h>
#include <QApplication>
#include <QDragEnterEvent>
#include <QDragLeaveEvent>
#include <QDragMoveEvent>
#include <QMimeData>
#include <QtTest/QTest>

#include "desktop/application.h"
#include "desktop/testing/testing.h"

namespace desktop::test {
namespace {

// The widget below the pointer that takes drags, with the place in it.
QWidget* takerAt(QWidget& to, QPoint& where) {
    QWidget* taker = to.childAt(where) ? to.childAt(where) : &to;
    where = taker->mapFrom(&to, where);
    while (taker && !taker->acceptDrops()) {
        where = taker->mapToParent(where);
        taker = taker->isWindow() ? nullptr : taker->parentWidget();
    }
    return taker;
}

template <class Event>
bool takes(QWidget& taker, Event& event) {
    QApplication::sendEvent(&taker, &event);
    return event.isAccepted();
}

Qt::DropAction carry(QWidget& from, QMimeData& data, Qt::DropActions actions, QWidget& to, QPoint where,
                     const std::function<void()>& over) {
    QWidget* taker = takerAt(to, where);
    if (!taker) return Qt::IgnoreAction;
    // Events of a drag tell their source only while the desktop's own drag runs, so this says it in its place.
    data.setParent(&from);
    QDragEnterEvent enter(where, actions, &data, Qt::LeftButton, Qt::NoModifier);
    QDragMoveEvent move(where, actions, &data, Qt::LeftButton, Qt::NoModifier);
    QDropEvent drop(where, actions, &data, Qt::LeftButton, Qt::NoModifier);
    const bool taken = takes(*taker, enter) && takes(*taker, move);
    if (over) over();
    if (taken && takes(*taker, drop)) return drop.dropAction();
    QDragLeaveEvent leave;
    QApplication::sendEvent(taker, &leave);
    return Qt::IgnoreAction;
}

}  // namespace

Qt::DropAction drag(QWidget& from, QPoint begin, QWidget& to, QPoint end, std::function<void()> over) {
    Application* application = Application::running();
    bool started = false;
    Qt::DropAction action = Qt::IgnoreAction;
    application->setDragger([&](QWidget& source, std::unique_ptr<QMimeData> data, Qt::DropActions actions) {
        started = true;
        action = carry(source, *data, actions, to, end, over);
        data.release()->deleteLater();  // what is dropped is dealt with when the drag has ended
        return action;
    });
    const QPoint far(begin.x() + 2 * QApplication::startDragDistance(), begin.y());
    QTest::mousePress(&from, Qt::LeftButton, {}, begin);
    QTest::mouseMove(&from, far);
    if (!started) QTest::mouseMove(&from, far + QPoint(1, 0));
    QTest::mouseRelease(&from, Qt::LeftButton, {}, far);
    application->setDragger({});
    settle();
    EXPECT_TRUE(started) << "nothing can be dragged there";
    return action;
}

}  // namespace desktop::test
