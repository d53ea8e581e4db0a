// Uses windows as a person would, on the offscreen platform.
//
//     TEST(Levels, AreRenamed) {
//         test::open(window);
//         test::onDialog([](QWidget&) {           // the next dialog that opens
//             test::type("Week");
//             test::press("OK");
//         });
//         test::choose(Properties);
//         EXPECT_EQ(...);
//     }
//
// Controls are named by their objectName or by the text that they show. What can't be found, isn't visible or can't be
// used fails the test. A dialog that no test awaits fails it, too, and is cancelled. With MIRVANE_PICTURES set to a
// folder, each window under test is saved there as a picture, light and dark.
//
// Link `desktoptest`: it brings main(), the Application and a settings folder of its own.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include <QPoint>
#include <Qt>

class QWidget;

namespace desktop::test {

// Shows a window and makes it the active one.
void open(QWidget& window, int width = 0, int height = 0);
// Lets everything happen that is due.
void settle();

// The visible control of this name or text in the active window; a dialog in front goes before all others.
QWidget& find(std::string_view name);
template <class Control>
Control& find(std::string_view name) {
    return dynamic_cast<Control&>(find(name));
}

void press(std::string_view name);  // a click in its middle
void click(QWidget& widget, QPoint where, Qt::MouseButton button = Qt::LeftButton, Qt::KeyboardModifiers keys = {});
void doubleClick(QWidget& widget, QPoint where);
// Moves the pointer with the button held: sizes, selects, or moves a window. For drags with a drop there is drag().
void slide(QWidget& widget, QPoint begin, QPoint end);
// Types into what has the focus, in place of what is selected there.
void type(std::string_view text);
void key(std::string_view key);  // "Ctrl+S", "Down", "Return"
// Types into a field, in place of what it holds.
void enter(std::string_view field, std::string_view text);
// Picks an entry of a list by its text.
void pick(std::string_view list, std::string_view entry);

// Drags from one place to another, and says what was done with it. `over` looks at the window while the pointer is
// there.
Qt::DropAction drag(QWidget& from, QPoint begin, QWidget& to, QPoint end, std::function<void()> over = {});

// A command of the active main window. It must be possible.
void choose(int command);
// An entry of a menu that is reached through the menu bar: "File/New Level...".
void chooseEntry(std::string_view path);

// What to do with the next dialog that opens, after those that wait already. It must be closed in the end.
void onDialog(std::function<void(QWidget& dialog)> use);
// The next dialog is answered by this button.
void answer(std::string_view button);

// Finds what people trip over: controls without a name, mnemonics given twice, texts that are cut off.
void checkWindow(QWidget& window);
// Saves a picture of it, light and dark, where pictures are wanted.
void picture(QWidget& window, std::string_view name);

}  // namespace desktop::test
