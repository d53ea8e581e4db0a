/*
 * Holds for each toolbar and menu its standard commands and those on it now, and carries changes
 * to the widgets and the settings. add reads the stored text through idsOf and fills the bar; set,
 * show and showAll change the state and then call store, which writes all bars. Launch items
 * become ordinary commands with ids of their own, so bars can hold them like others. They are
 * registered in the constructor, before bars are added, because idsOf only finds commands that are
 * already known.
 */
#include "desktop/commands/toolbars.h"

#include <algorithm>

#include <QAction>
#include <QMainWindow>
#include <QProcess>
#include <QWidget>

#include "desktop/commands/commands.h"
#include "desktop/commands/customize.h"
#include "desktop/dialogs/ask.h"
#include "desktop/frames/remembered.h"
#include "desktop/text.h"
#include "desktop/texts.h"

namespace desktop {
namespace {

constexpr char Group[] = "Toolbars", ItemGroup[] = "Launch items";
constexpr int FirstItem = 1 << 24;  // ids above those of programs
constexpr char Line[] = "-";        // a separator, as it is stored

// Where the settings keep what the user has made of it.
std::string keyOf(const Toolbars::Bar& bar) {
    // The prefix keeps a menu and a toolbar of the same name apart in the settings.
    return bar.widget ? bar.name : "Menu " + bar.name;
}

}  // namespace

// Copying comes before the start, so that the program finds the text on the clipboard.
void Toolbars::launch(const LaunchItem& item) const {
    QWidget& window = commands_.window();
    // Place 0 stands for nothing. The upper bound also skips a stored place that is no longer
    // offered, and keeps copy_ from being called before setCopies has set it.
    if (item.copyFirst > 0 && item.copyFirst < copies_.size()) copy_(item.copyFirst);
    if (item.minimiseFirst) window.showMinimized();
    // An argument list: nothing in it is ever read by a shell.
    const QStringList arguments = QProcess::splitCommand(qt(item.arguments));
    if (QProcess::startDetached(qt(item.program), arguments)) return;
    // Brings the window back before the message, which has it as its parent.
    if (item.minimiseFirst) window.showNormal();
    ask({.text = utf8(shown(Text::NotStarted, {qt(item.program)})), .help = utf8(shown(Text::NotStartedHelp))},
        &window);
}

void Toolbars::setCopies(std::vector<std::string> names, std::function<void(std::size_t)> copy) {
    copies_ = std::move(names);
    copy_ = std::move(copy);
}

// Launch items are kept one after the other, so the first that is missing ends them.
Toolbars::Toolbars(Commands& commands) : commands_(commands) {
    const Remembered stored(ItemGroup);
    for (int i = 1;; ++i) {
        const std::string key = std::to_string(i);
        LaunchItem item{stored.text("Caption" + key), stored.text("Program" + key), stored.text("Arguments" + key),
                        stored.text("Minimise" + key) == "1", qt(stored.text("Copy" + key)).toUInt()};
        // The caption decides whether an item exists, so one with an empty caption would also hide
        // those after it.
        if (item.caption.empty()) break;
        items_.push_back(std::move(item));
    }
    addItems();
}

int Toolbars::idOf(std::size_t item) const {
    return FirstItem + static_cast<int>(item);
}

void Toolbars::addItems() {
    for (std::size_t i = 0; i < items_.size(); ++i) {
        const Command command{.id = idOf(i), .caption = items_[i].caption.c_str(), .icon = "system-run"};
        // Takes the place, not the item: the command runs what items_ holds there when it is
        // chosen.
        commands_.add(command, [this, i] { launch(items_[i]); });
    }
}

void Toolbars::setLaunchItems(std::deque<LaunchItem> items) {
    Remembered stored(ItemGroup);
    // Runs over the longer of both lists, so that slots no longer used are blanked. Going from
    // three items to two empties the keys ending in 3, and the constructor stops there.
    for (std::size_t i = 0; i < std::max(items.size(), items_.size()); ++i) {
        const std::string key = std::to_string(i + 1);
        const LaunchItem item = i < items.size() ? items[i] : LaunchItem{};
        stored.setText("Caption" + key, item.caption);
        stored.setText("Program" + key, item.program);
        stored.setText("Arguments" + key, item.arguments);
        stored.setText("Minimise" + key, item.minimiseFirst ? "1" : "");
        stored.setText("Copy" + key, item.copyFirst > 0 ? std::to_string(item.copyFirst) : "");
    }
    // Needs the old items_ for its count, so it comes before the assignment. From three items to
    // two, it removes the command FirstItem + 2.
    for (std::size_t i = items.size(); i < items_.size(); ++i) commands_.remove(idOf(i));
    items_ = std::move(items);
    addItems();
}

void Toolbars::add(const std::string& name, QWidget& widget, std::vector<int> ids) {
    add({name, &widget, 0, std::move(ids)});
    // Without a stored mark a toolbar is shown.
    widget.setVisible(Remembered(Group).text(name + " hidden").empty());
}

void Toolbars::addMenus(std::span<const int> menus) {
    // The menu's present content becomes its standard, so it must be filled before this. Its
    // command must exist, as its name is read from the action.
    for (const int menu : menus) add({utf8(commands_.action(menu)->objectName()), nullptr, menu, commands_.menu(menu)});
}

void Toolbars::add(Bar bar) {
    bar.now = idsOf(Remembered(Group).text(keyOf(bar)), bar.standard);
    // Nothing stored, or nothing in it that is still known, gives the standard.
    if (bar.now.empty()) bar.now = bar.standard;
    fill(bar);
    // A toolbar goes before the first menu, as entries() stops at the first one. This moves the
    // menus' places, so an index for set() holds only until the next toolbar is added.
    const auto place = bar.widget ? std::ranges::find(bars_, nullptr, &Bar::widget) : bars_.end();
    bars_.insert(place, std::move(bar));
}

void Toolbars::fill(const Bar& bar) {
    if (bar.widget)
        commands_.fill(*bar.widget, bar.now);
    else
        commands_.setMenu(bar.menu, bar.now);
}

// `bar` is a place in bars() and must be within it.
void Toolbars::set(std::size_t bar, std::vector<int> ids) {
    bars_[bar].now = std::move(ids);
    fill(bars_[bar]);
    store();
}

// Commands are stored by their captions, which stay when a later version numbers them anew.
std::string Toolbars::textOf(const std::vector<int>& ids) const {
    QStringList names;
    for (const int id : ids)
        if (id == Separator)
            names.append(Line);
        else if (const QAction* action = commands_.action(id))
            names.append(action->objectName());
    return utf8(names.join(u'|'));
}

// Of commands with one caption, that counts which stood there first.
std::vector<int> Toolbars::idsOf(std::string_view text, const std::vector<int>& standard) const {
    std::vector<int> known = standard, ids;
    // The standard commands come first in the search, then all others. The same id may be in the
    // list twice, which does no harm as the first match is taken.
    std::ranges::copy(commands_.ids(), std::back_inserter(known));
    std::erase(known, Separator);
    for (const QString& name : qt(text).split(u'|')) {
        const auto id = std::ranges::find_if(known, [&](int id) {
            const QAction* action = commands_.action(id);
            return action && action->objectName() == name;
        });
        // Names that match nothing are dropped, such as that of a launch item since removed.
        if (name == Line)
            ids.push_back(Separator);
        else if (id != known.end())
            ids.push_back(*id);
    }
    return ids;
}

void Toolbars::store() const {
    Remembered stored(Group);
    for (const Bar& bar : bars_) {
        // An unchanged bar is stored as empty text, so it follows the standard if that changes in
        // the program. As empty text has this meaning, an emptied bar is stored as a single
        // separator and comes back with just that.
        stored.setText(keyOf(bar), bar.now == bar.standard ? "" : bar.now.empty() ? Line : textOf(bar.now));
        // isHidden tells what was set for the bar itself; isVisible would also be false while the
        // window is not on screen.
        if (bar.widget) stored.setText(bar.name + " hidden", bar.widget->isHidden() ? "1" : "");
    }
}

bool Toolbars::isShown(std::string_view name) const {
    return std::ranges::any_of(
        bars_, [&](const Bar& bar) { return bar.widget && bar.name == name && !bar.widget->isHidden(); });
}

void Toolbars::show(std::string_view name, bool shown) {
    for (const Bar& bar : bars_)
        if (bar.widget && bar.name == name) bar.widget->setVisible(shown);
    store();
}

void Toolbars::showAll(bool shown) {
    for (const Bar& bar : bars_)
        if (bar.widget) bar.widget->setVisible(shown);
    store();
}

// Menus do not count; without toolbars the answer is true.
bool Toolbars::allShown() const {
    return std::ranges::none_of(bars_, [](const Bar& bar) { return bar.widget && bar.widget->isHidden(); });
}

std::vector<MenuEntry> Toolbars::entries() {
    std::vector<MenuEntry> entries;
    for (const Bar& bar : bars_) {
        if (!bar.widget) break;
        // The state is taken when the entries are made, and choosing one sets the opposite. They
        // have to be made anew for each opening of the menu to show the right tick.
        const bool now = isShown(bar.name);
        entries.push_back({.caption = bar.name,
                           .run = [this, name = bar.name, now] { show(name, !now); },
                           .state = CommandState::ticked(now)});
    }
    return entries;
}

void Toolbars::customize(QWidget* parent) {
    CustomizeDialog(*this, commands_, parent).run();
}

}  // namespace desktop
