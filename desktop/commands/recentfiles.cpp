/*
 * Keeps a list of paths without duplicates, newest first, and writes it to the settings at each
 * change. The constructor reads numbered slots; add and remove change paths_ and end in store, add
 * by way of setMost, which cuts the list to its limit. entries turns the list into menu entries
 * that carry their own copies of the path and the callback, so they do not depend on the list
 * staying as it was.
 */
#include "desktop/commands/recentfiles.h"

#include <algorithm>

#include <QDir>
#include <QFileInfo>

#include "desktop/frames/remembered.h"
#include "desktop/text.h"

namespace desktop {
namespace {

constexpr char Group[] = "Recent File List";
constexpr qsizetype LongestName = 64;

std::string keyOf(std::size_t place) {
    return "File" + std::to_string(place + 1);
}

// The home folder becomes "~"; of a long path begin and end remain.
std::string shortened(const std::string& path) {
    QString name = qt(path);
    // The slash is part of the test, so that with the home folder /home/user the path
    // /home/user2/a stays whole.
    if (name.startsWith(QDir::homePath() + u'/')) name.replace(0, QDir::homePath().size(), QStringLiteral("~"));
    if (name.size() <= LongestName) return utf8(name);
    const QString file = name.section(u'/', -1);
    // For a file name of 20 characters room is 42. Cutting the last, perhaps broken, folder off
    // takes at least its slash, so 41 + 3 + 20 = 64 at most. A name of 62 or more leaves no room
    // for folders and exceeds the limit.
    const qsizetype room = std::max<qsizetype>(0, LongestName - file.size() - 2);
    return utf8(name.left(room).section(u'/', 0, -2) + QStringLiteral("/…/") + file);
}

// The folder in which this program was started means nothing to the next one.
std::string fromAnywhere(const std::string& path) {
    // A path that does not exist is kept as given; an existing one is made absolute and freed of
    // "." and "..", so that add finds its duplicates.
    const QFileInfo file(qt(path));
    return file.exists() ? utf8(QDir::cleanPath(file.absoluteFilePath())) : path;
}

}  // namespace

RecentFiles::RecentFiles(std::size_t most) : most_(most) {
    const Remembered stored(Group);
    for (std::size_t place = 0; place < most_; ++place)
        if (std::string path = stored.text(keyOf(place)); !path.empty()) paths_.push_back(std::move(path));
}

void RecentFiles::add(const std::string& file) {
    const std::string path = fromAnywhere(file);
    std::erase(paths_, path);
    paths_.insert(paths_.begin(), path);
    setMost(most_);
}

// Compares the text exactly, so it needs the path in the form that paths() has.
void RecentFiles::remove(const std::string& path) {
    std::erase(paths_, path);
    store();
}

void RecentFiles::setMost(std::size_t most) {
    most_ = most;
    if (paths_.size() > most_) paths_.resize(most_);
    store();
}

// Free slots below the limit are written empty; otherwise a removed last file would be back at the
// next start.
void RecentFiles::store() const {
    Remembered stored(Group);
    for (std::size_t place = 0; place < most_; ++place)
        stored.setText(keyOf(place), place < paths_.size() ? paths_[place] : "");
}

std::vector<MenuEntry> RecentFiles::entries(std::function<void(const std::string&)> open,
                                            const std::function<std::string(const std::string&)>& nameOf) const {
    std::vector<MenuEntry> entries;
    for (std::size_t place = 0; place < paths_.size(); ++place) {
        const std::string& path = paths_[place];
        // A doubled & is shown as a character instead of marking a shortcut key.
        const QString name = qt(nameOf ? nameOf(path) : shortened(path)).replace(u'&', QStringLiteral("&&"));
        // The tenth entry gets the digit 0, the eleventh 1 again.
        entries.push_back({.caption = "&" + std::to_string((place + 1) % 10) + " " + utf8(name),
                           .run = [open, path] { open(path); }});
    }
    return entries;
}

}  // namespace desktop
