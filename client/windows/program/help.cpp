/*
 * Finds the installed documentation and opens it with the desktop's own programs. The paths come
 * from documentation(), and menu entries are made only for what is found on this machine. Opening
 * goes through open(), which shows the address when the desktop cannot handle it. The entry
 * functions serve the main window's lists, while showHelp() serves both its commands and the
 * program's help hook.
 */
#include "client/windows/program/help.h"

#include <filesystem>

#include <QDesktopServices>
#include <QProcess>
#include <QStandardPaths>
#include <QUrl>

#include "client/support/texts/texts.h"
#include "desktop/dialogs/ask.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"

namespace windows {
namespace {

using support::TextId;

std::string documentation(const char* name) {
    // A folder set for the whole machine wins; without one the files are expected beside the
    // program.
    const platform::SettingsTree machine(platform::SettingsRoot::Machine);
    const auto folder = machine.text("Software\\Mirvane\\Rendition Locations", "Documentation");
    return platform::joinPath(folder.value_or(platform::programDirectory()), name);
}
std::string document() {
    return documentation("qm_usr_gd_a.html");
}

bool exists(const std::string& path) {
    // With an error code the check does not throw: a path that cannot be examined counts as
    // absent.
    std::error_code error;
    return std::filesystem::exists(path, error);
}

void open(const QUrl& url) {
    if (!QDesktopServices::openUrl(url))
        desktop::ask({.text = std::string(support::text(TextId::NoBrowser)),
                      .help = "You can open this page yourself:\n" + desktop::utf8(url.toString()),
                      .mark = desktop::Mark::Failure});
}

struct Book {
    const char* file;
    const char* title;
};
constexpr Book books[] = {
    {"bimst4_nf.pdf", "&New Features"},        {"qm_disc.pdf", "&Discovering Quellmark"},
    {"qm_sbs.pdf", "Quellmark &Step by Step"}, {"qm_usr_gd.pdf", "&User Guide"},
    {"qm_mstr.pdf", "&Mastering Quellmark"},   {"qm_mac.pdf", "Ma&cros"},
    {"qm_mac_samples.pdf", "Macro Sam&ples"},
};
constexpr Book releaseNotes{"sr_rdm_a.html", "R&elease Notes"};

void addWhenThere(std::vector<desktop::MenuEntry>& entries, const Book& book) {
    const std::string path = documentation(book.file);
    // The path is captured by value, as the entry is used long after this function has returned.
    if (exists(path)) entries.push_back({book.title, [path] { open(QUrl::fromLocalFile(desktop::qt(path))); }});
}

}  // namespace

bool hasHelp() {
    return exists(document());
}

void showHelp(int page) {
    const std::string file = document();
    // Tested here again although the help commands are disabled without the file, because the help
    // hook calls this function directly.
    if (!hasHelp()) {
        desktop::ask({.text = support::text(TextId::FileNotThere, {file}), .mark = desktop::Mark::Failure});
        return;
    }
    QUrl url = QUrl::fromLocalFile(desktop::qt(file));
    // The contents are the plain document; any other page is named in the query, so page 7 would
    // add "helpid=7".
    if (page != HelpContents) url.setQuery(QStringLiteral("helpid=%1").arg(page));
    open(url);
}

std::vector<desktop::MenuEntry> bookEntries() {
    std::vector<desktop::MenuEntry> entries;
    // The order of the table is the order in the menu, with absent books left out.
    for (const Book& book : books) addWhenThere(entries, book);
    return entries;
}

// The administrator names the page for support.
std::vector<desktop::MenuEntry> moreHelpEntries() {
    std::vector<desktop::MenuEntry> entries;
    addWhenThere(entries, releaseNotes);
    const platform::SettingsTree machine(platform::SettingsRoot::Machine);
    constexpr char HomePage[] = "Software\\Mirvane\\WebSupport\\Home Page";
    const std::string page = machine.text(HomePage, "").value_or("");
    // Both the page and a title must be set, though the label shown is fixed. fromUserInput() also
    // takes an address that was entered without its scheme.
    if (!page.empty() && !machine.text(HomePage, "Title").value_or("").empty())
        entries.push_back({"Veltor On The &Web", [page] { open(QUrl::fromUserInput(desktop::qt(page))); }});
    return entries;
}

// The suite's query tool, where it is installed.
std::vector<desktop::MenuEntry> queryToolEntries() {
    const QString name = QStringLiteral("ravelin");
    // The program's own folder is searched first, so a tool installed with the client wins over
    // one on the search path. If neither has it, the list is empty.
    QString program = QStandardPaths::findExecutable(name, {desktop::qt(platform::programDirectory())});
    if (program.isEmpty()) program = QStandardPaths::findExecutable(name);
    if (program.isEmpty()) return {};
    // Started detached, the tool keeps running when the client quits.
    return {{"Launch Ra&velin", [program] { QProcess::startDetached(program, {}); }}};
}

}  // namespace windows
