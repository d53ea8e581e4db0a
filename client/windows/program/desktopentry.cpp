/*
 * Installs, removes and checks three files below the user's data folder: an icon, the file types
 * and the menu entry. The entry's text is built from the program's path by entryOf(), which serves
 * both writing and checking, so the two cannot drift apart. After a change the desktop's own tools
 * are started to refresh their databases.
 */
#include "client/windows/program/desktopentry.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include <QFile>
#include <QProcess>
#include <QStandardPaths>

#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

constexpr char Entry[] = "applications/mirvane-quellmark.desktop", Types[] = "mime/packages/mirvane-quellmark.xml";
constexpr char Picture[] = "icons/hicolor/scalable/apps/mirvane-quellmark.svg";

std::string dataFolder() {
    return desktop::utf8(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation));
}

// In a desktop entry an argument with blanks stands between quotes, and some characters need a "\".
std::string quoted(const std::string& path) {
    std::string text = "\"";
    for (const char each : path) {
        // The value is unescaped twice, first as a string and then as a quoted argument, hence two
        // backslashes: a "$" is written as "\\$". A "%" is doubled because a single one begins a
        // field code such as %F.
        if (std::string_view("\"`$\\").find(each) != std::string_view::npos) text += "\\\\";
        text += each == '%' ? "%%" : std::string(1, each);
    }
    return text + "\"";
}

// The MIME types must be the ones that TypesText declares. Any change to this text makes
// hasDesktopEntry() false for entries written before.
std::string entryOf(const std::string& program) {
    return "[Desktop Entry]\nType=Application\nName=Quellmark\nComment=Explores cubes and makes reports of them\n"
           "Exec=" +
           quoted(program) +
           " -dde %F\nIcon=mirvane-quellmark\nTerminal=false\nCategories=Office;\n"
           "MimeType=application/x-mirvane-report;application/x-mirvane-archive-report;application/x-mirvane-cube;\n";
}

constexpr char TypesText[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="application/x-mirvane-report"><comment>Quellmark portable report</comment><glob pattern="*.qmx"/></mime-type>
  <mime-type type="application/x-mirvane-archive-report"><comment>Quellmark report</comment><glob pattern="*.qmr"/></mime-type>
  <mime-type type="application/x-mirvane-cube"><comment>Quellmark cube</comment><glob pattern="*.mdc"/></mime-type>
</mime-info>
)";

platform::Result<void> write(const char* name, const std::string& text) {
    const std::string path = platform::joinPath(dataFolder(), name);
    std::error_code ignored;  // writing fails next, and says why
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    auto file = TRY(platform::SafeFile::create(path));
    // A failure returns here, before commit().
    TRY(file.write(text));
    return file.commit();
}

// Desktops find both without these, only later.
void tellDesktop() {
    for (const auto& [program, folder] :
         {std::pair{"update-mime-database", "mime"}, std::pair{"update-desktop-database", "applications"}})
        QProcess::startDetached(QString::fromLatin1(program), {desktop::qt(platform::joinPath(dataFolder(), folder))});
}

}  // namespace

platform::Result<void> writeDesktopEntry(const std::string& program) {
    QFile picture(QStringLiteral(":/icons/quellmark.svg"));
    // An icon that cannot be read is left out, but one that cannot be written ends the work. The
    // entry comes last, after the files it refers to.
    if (picture.open(QIODevice::ReadOnly)) TRY(write(Picture, picture.readAll().toStdString()));
    TRY(write(Types, TypesText));
    TRY(write(Entry, entryOf(program)));
    tellDesktop();
    return {};
}

platform::Result<void> removeDesktopEntry() {
    for (const char* name : {Entry, Types, Picture}) {
        std::error_code error;
        // A file that is not there is no error, so removing twice succeeds. A real error stops the
        // loop and leaves the remaining files.
        std::filesystem::remove(platform::joinPath(dataFolder(), name), error);
        if (error) return platform::fail(platform::Failure{error.value(), error.message()});
    }
    tellDesktop();
    return {};
}

bool hasDesktopEntry(const std::string& program) {
    // A missing file reads as empty text and so never equals an entry. One that was edited, or
    // that starts another path, does not match either.
    std::ifstream file(platform::joinPath(dataFolder(), Entry));
    std::ostringstream text;
    text << file.rdbuf();
    return text.str() == entryOf(program);
}

}  // namespace windows
