/*
 * Keeps facts about windows as texts in the user's settings, all below one key that the
 * constructor builds from program and group. The keep functions turn a window's state into text
 * and hand it to setText(); the restore functions read it back through text() and leave the window
 * as it is when nothing usable comes.
 */
#include "desktop/frames/remembered.h"

#include <QApplication>
#include <QScreen>
#include <QWidget>

#include "desktop/text.h"
#include "platform/settings/settings.h"

namespace desktop {
namespace {

constexpr char PlaceKey[] = "Place";

platform::SettingsTree settings() {
    return platform::SettingsTree(platform::SettingsRoot::User);
}

}  // namespace

Remembered::Remembered(std::string_view group)
    : key_("Software/Mirvane/" + utf8(QApplication::applicationName()) + "/Windows/" + std::string(group)) {}

std::string Remembered::text(std::string_view name) const {
    return settings().text(key_, name).value_or("");
}

// What can't be kept is missing in the next run, which is no reason to disturb the user now.
void Remembered::setText(std::string_view name, std::string_view text) {
    // An absent entry reads as "", so setting "" where there is none writes nothing, as does
    // setting a text that is stored already.
    if (text != this->text(name)) (void)settings().write(key_, name, std::string(text));
}

void Remembered::keepSize(const QWidget& window) {
    // Storing the size of a maximised window would replace the ordinary one kept earlier.
    if (window.isMaximized()) return;
    setText(utf8(window.windowTitle()), std::to_string(window.width()) + " " + std::to_string(window.height()));
}

void Remembered::restoreSize(QWidget& window) const {
    const QStringList numbers = qt(text(utf8(window.windowTitle()))).split(u' ');
    // A missing entry splits into one empty part and ends here; "800 600" gives two.
    if (numbers.size() != 2) return;
    const QSize size(numbers[0].toInt(), numbers[1].toInt());
    const QSize room = window.screen()->availableSize();
    // Both sides must be smaller than the screen's free area: on 1920 by 1040, a stored "1920 800"
    // is ignored. Parts that aren't numbers count as 0 and are raised to the window's minimum.
    if (size.width() < room.width() && size.height() < room.height())
        window.resize(size.expandedTo(window.minimumSize()));
}

void Remembered::keepPlace(const QWidget& window) {
    setText(PlaceKey, window.saveGeometry().toBase64().toStdString());
}

bool Remembered::restorePlace(QWidget& window) const {
    return window.restoreGeometry(QByteArray::fromBase64(QByteArray::fromStdString(text(PlaceKey))));
}

}  // namespace desktop
