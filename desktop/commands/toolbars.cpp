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

void launch(const LaunchItem& item, QWidget& window) {
    if (item.minimiseFirst) window.showMinimized();
    // An argument list: nothing in it is ever read by a shell.
    const QStringList arguments = QProcess::splitCommand(qt(item.arguments));
    if (QProcess::startDetached(qt(item.program), arguments)) return;
    if (item.minimiseFirst) window.showNormal();
    ask({.text = utf8(shown(Text::NotStarted, {qt(item.program)})), .help = utf8(shown(Text::NotStartedHelp))},
        &window);
}

}  // namespace

// Launch items are kept one after the other, so the first that is missing ends them.
Toolbars::Toolbars(Commands& commands) : commands_(commands) {
    const Remembered stored(ItemGroup);
    for (int i = 1;; ++i) {
        const std::string key = std::to_string(i);
        LaunchItem item{stored.text("Caption" + key), stored.text("Program" + key), stored.text("Arguments" + key),
                        stored.text("Minimise" + key) == "1"};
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
        commands_.add(command, [this, i] { launch(items_[i], commands_.window()); });
    }
}

void Toolbars::setLaunchItems(std::deque<LaunchItem> items) {
    Remembered stored(ItemGroup);
    for (std::size_t i = 0; i < std::max(items.size(), items_.size()); ++i) {
        const std::string key = std::to_string(i + 1);
        const LaunchItem item = i < items.size() ? items[i] : LaunchItem{};
        stored.setText("Caption" + key, item.caption);
        stored.setText("Program" + key, item.program);
        stored.setText("Arguments" + key, item.arguments);
        stored.setText("Minimise" + key, item.minimiseFirst ? "1" : "");
    }
    for (std::size_t i = items.size(); i < items_.size(); ++i) commands_.remove(idOf(i));
    items_ = std::move(items);
    addItems();
}

void Toolbars::add(const std::string& name, QWidget& widget, std::vector<int> ids) {
    const Remembered stored(Group);
    std::vector<int> own = idsOf(stored.text(name));
    if (own.empty()) own = ids;
    bars_.push_back({name, &widget, std::move(ids), std::move(own)});
    commands_.fill(widget, bars_.back().now);
    widget.setVisible(stored.text(name + " hidden").empty());
}

void Toolbars::set(std::size_t bar, std::vector<int> ids) {
    bars_[bar].now = std::move(ids);
    commands_.fill(*bars_[bar].widget, bars_[bar].now);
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

std::vector<int> Toolbars::idsOf(std::string_view text) const {
    std::vector<int> ids;
    for (const QString& name : qt(text).split(u'|')) {
        const auto known = commands_.ids();
        const auto id = std::ranges::find(known, name, [&](int id) { return commands_.action(id)->objectName(); });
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
        stored.setText(bar.name, bar.now == bar.standard ? "" : bar.now.empty() ? Line : textOf(bar.now));
        stored.setText(bar.name + " hidden", bar.widget->isHidden() ? "1" : "");
    }
}

bool Toolbars::isShown(std::string_view name) const {
    return std::ranges::any_of(bars_, [&](const Bar& bar) { return bar.name == name && !bar.widget->isHidden(); });
}

void Toolbars::show(std::string_view name, bool shown) {
    for (const Bar& bar : bars_)
        if (bar.name == name) bar.widget->setVisible(shown);
    store();
}

void Toolbars::showAll(bool shown) {
    for (const Bar& bar : bars_) bar.widget->setVisible(shown);
    store();
}

bool Toolbars::allShown() const {
    return std::ranges::none_of(bars_, [](const Bar& bar) { return bar.widget->isHidden(); });
}

std::vector<MenuEntry> Toolbars::entries() {
    std::vector<MenuEntry> entries;
    for (const Bar& bar : bars_) {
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
