// Main and child windows.
#include <gtest/gtest.h>
#include <QAction>
#include <QApplication>
#include <QLabel>
#include <QMenu>
#include <QScreen>

#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/frames/mainwindow.h"
#include "desktop/testing/testing.h"

namespace desktop {
namespace {

// Opens child windows in a main window's area and checks where they stand after layouts, resizing,
// dragging and a restart. Tests place windows by hand or with the mouse, let pending events run,
// and compare the geometry with figures worked out from the area's size. The snapping rule is also
// checked by itself, without a window.
enum Kind : int { Map, Sources };
// Left, top, width and height as shares of the area: Map has the whole upper half, Sources a
// quarter of the width below it.
constexpr Placing Layout[] = {{Map, {0, 0, 1, 0.5f}}, {Sources, {0, 0.5f, 0.25f, 0.5f}}};

TEST(Frames, StandWhereTheLayoutPutsThem) {
    MainWindow window("Frames");
    FrameArea& area = window.area();
    area.arrange(Layout);
    ChildWindow* map = area.open(new QLabel, Map, "Map");
    ChildWindow* sources = area.open(new QLabel, Sources, "Sources");
    ChildWindow* second = area.open(new QLabel, Map, "Map");
    test::open(window, 1000, 800);
    // Reads the area's size anew at each call, so it holds after resizing. Sources gets what is
    // left below Map, which matters for odd heights: 701 is split into 350 and 351.
    const auto expectPlaces = [&] {
        const QSize room = area.viewport()->size();
        EXPECT_EQ(map->geometry(), QRect(0, 0, room.width(), room.height() / 2));
        EXPECT_EQ(sources->geometry(),
                  QRect(0, room.height() / 2, room.width() / 4, room.height() - room.height() / 2));
        EXPECT_GT(second->x(), 0);  // lower and more to the right, but within the area
        EXPECT_EQ(second->x(), second->y());
        EXPECT_EQ(second->geometry().right(), room.width() - 1);
    };
    expectPlaces();
    window.resize(700, 600);
    test::settle();
    expectPlaces();

    // A window that was moved by hand keeps its place when the main window is resized, until
    // arrange() is called again.
    sources->setGeometry(10, 10, 300, 200);
    map->showMaximized();
    second->showMinimized();
    test::settle();
    window.resize(900, 700);
    test::settle();
    EXPECT_EQ(sources->geometry(), QRect(10, 10, 300, 200));
    const std::vector<MenuEntry> entries = area.entries();
    ASSERT_EQ(entries.size(), 3u);
    EXPECT_EQ(entries[1].caption, "&2 Sources");
    entries[2].run();
    EXPECT_EQ(area.active(), second);
    EXPECT_FALSE(second->isMinimized());
    area.arrange(Layout);
    test::settle();
    expectPlaces();
}

TEST(Frames, LeaveCtrlWToTheProgram) {
    FrameArea area;
    // Ctrl+W is one of Qt's standard keys for closing, and an entry that had it would take it from
    // the program.
    for (const QAction* action : area.open(new QLabel, Map, "Map")->systemMenu()->actions())
        EXPECT_FALSE(action->shortcuts().contains(QKeySequence("Ctrl+W")));
}

TEST(Frames, SnapWhileTheyAreDragged) {
    const QRect other(400, 0, 200, 300);
    const struct {
        const char* what;
        QRect before, now, expected;
    } cases[] = {
        {"far from all", {100, 100, 200, 100}, {110, 120, 200, 100}, {110, 120, 200, 100}},
        {"to the area's corner", {100, 100, 200, 100}, {7, 9, 200, 100}, {0, 0, 200, 100}},
        {"to a window beside it", {100, 100, 200, 100}, {194, 100, 200, 100}, {200, 100, 200, 100}},
        {"not to one that is neither beside nor below",
         {100, 400, 200, 100},
         {194, 400, 200, 100},
         {194, 400, 200, 100}},
        {"only the edge that is sized", {100, 100, 200, 100}, {100, 100, 295, 100}, {100, 100, 300, 100}},
        {"sized along the other direction", {5, 100, 200, 100}, {5, 100, 200, 140}, {5, 100, 200, 140}},
    };
    // Edges closer than 10 are joined: a right edge at 394 moves on to the neighbour's left at
    // 400, so x goes from 194 to 200. An edge that didn't move stays, as the left one at 5 does
    // when the height is sized.
    for (const auto& c : cases) EXPECT_EQ(snapped(c.before, c.now, {1000, 800}, {&other, 1}, 10), c.expected) << c.what;
    // A distance of 0 turns snapping off, even 1 away from the edge.
    EXPECT_EQ(snapped({0, 50, 9, 9}, {1, 50, 9, 9}, {1000, 800}, {}, 0), QRect(1, 50, 9, 9));

    MainWindow window("Frames");
    ChildWindow* child = window.area().open(new QLabel, Map, "Map");
    test::open(window, 1000, 800);
    child->hide();  // Qt finds the title line of a window that was sized only 200 ms later, or when it is shown
    child->setGeometry(100, 100, 300, 200);
    child->show();
    // Moves the title line left by 94, from 100 to 6, which is near enough to snap to 0. The
    // height stays at 100.
    test::slide(*child, {150, 12}, {150 - 94, 12});
    EXPECT_EQ(child->pos(), QPoint(0, 100));
}

TEST(Frames, MainWindowComesBackWhereItCanBeSeen) {
    const QRect screen = QApplication::primaryScreen()->availableGeometry();
    {
        MainWindow window("Frames");
        test::open(window);
        window.setGeometry(screen.right() + 500, 40, 400, 300);  // a screen that will be gone
        window.close();
    }
    MainWindow window("Frames");
    // Opened without a size, so that the remembered one is used. The size must come back as it
    // was, the position moved on to the screen.
    test::open(window);
    EXPECT_EQ(window.size(), QSize(400, 300));
    EXPECT_TRUE(screen.contains(window.geometry())) << window.x();
}

}  // namespace
}  // namespace desktop
