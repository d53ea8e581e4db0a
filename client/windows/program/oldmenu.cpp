/*
 * Reads the binary menu files of earlier releases and adds the launch items in them to the
 * toolbars' own. takeOldMenu finds the file through the settings, launchItemsOf flattens its
 * nested lists, and the settings section is removed before the items are handed over, so a later
 * start doesn't take them again.
 */
#include "client/windows/program/oldmenu.h"

#include "client/support/archive.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"

namespace windows {
namespace {

constexpr std::uint16_t Magic = 1000;
enum Kind : std::uint16_t { Line = 1, Group = 2, Launch = 3 };

// The reader has no way to jump to the next item, so a key must be read to its exact length: 2
// bytes if the number is 0, otherwise 5.
void skipKey(support::ArchiveReader& file) {
    if (file.get<std::uint16_t>() != 0) file.getBytes(3);
}

}  // namespace

std::deque<desktop::LaunchItem> launchItemsOf(std::span<const std::uint8_t> menuFile) {
    support::ArchiveReader file(menuFile);
    if (file.get<std::uint16_t>() != Magic) file.fail("This is no menu file");
    std::deque<desktop::LaunchItem> items;
    // A stack takes the place of recursion. A list of a group with one launch item, then a line,
    // runs {2}, {1, 1}, {1, 0}, {1}, {0}, and is empty at the end.
    std::vector<std::uint16_t> left = {file.get<std::uint16_t>()};  // items to come, in each list that is open
    while (!left.empty()) {
        if (left.back() == 0) {
            left.pop_back();
            continue;
        }
        --left.back();
        file.getBytes(3);  // whether it is visible, and its number
        file.getText();
        const auto kind = file.get<std::uint16_t>();
        if (kind == Line) continue;
        // The two are initialised from left to right, which is the order in the file: a launch
        // item has its command before the name.
        const std::string command = kind == Launch ? file.getText() : std::string(), name = file.getText();
        skipKey(file);
        if (kind == Group) left.push_back(file.get<std::uint16_t>());
        // What follows a tab is dropped: "Editor\tCtrl+E" becomes "Editor". Without a tab the
        // whole name stays.
        const std::string caption = name.substr(0, name.find('\t'));
        if (!command.empty() && !caption.empty())
            items.push_back({.caption = caption, .program = command, .arguments = {}});
    }
    return items;
}

void takeOldMenu(desktop::Toolbars& toolbars) {
    platform::IniFile settings("quellmark.ini");
    const auto path = settings.get("MENU", "MenuName");
    if (!path) return;
    const auto file = platform::readFile(*path);
    if (!file) return;
    std::deque<desktop::LaunchItem> items = toolbars.launchItems();
    try {
        for (desktop::LaunchItem& item :
             launchItemsOf({reinterpret_cast<const std::uint8_t*>(file->data()), file->size()}))
            items.push_back(std::move(item));
    } catch (const support::BytesError&) {
        // The section stays in the settings, and the toolbars are as they were.
        return;  // a damaged one has nothing to hand over
    }
    // If the section can't be removed, nothing is taken, as each start would add the same items
    // once more.
    if (settings.removeSection("MENU")) toolbars.setLaunchItems(std::move(items));
}

}  // namespace windows
