#include "client/windows/program/help.h"

#include <filesystem>

#include <QDesktopServices>
#include <QUrl>

#include "client/support/texts/texts.h"
#include "desktop/dialogs/ask.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"

namespace windows {
namespace {

std::string document() {
    const platform::SettingsTree machine(platform::SettingsRoot::Machine);
    const auto folder = machine.text("Software\\Mirvane\\Rendition Locations", "Documentation");
    return platform::joinPath(folder.value_or(platform::programDirectory()), "qm_usr_gd_a.html");
}

}  // namespace

bool hasHelp() {
    std::error_code error;
    return std::filesystem::exists(document(), error);
}

void showHelp(int page) {
    using support::TextId;
    const std::string file = document();
    if (!hasHelp()) {
        desktop::ask({.text = support::text(TextId::FileNotThere, {file}), .mark = desktop::Mark::Failure});
        return;
    }
    QUrl url = QUrl::fromLocalFile(desktop::qt(file));
    if (page != HelpContents) url.setQuery(QStringLiteral("helpid=%1").arg(page));
    if (!QDesktopServices::openUrl(url))
        desktop::ask({.text = std::string(support::text(TextId::NoBrowser)), .mark = desktop::Mark::Failure});
}

}  // namespace windows
