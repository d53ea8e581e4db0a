/*
 * Opens the help pages and books of the suite in the desktop's browser and registers the commands
 * that do so, along with the web link and the About box. Local documents go through openDocument,
 * which looks in the rendition's document folder and tells the user when a file is missing or
 * can't be launched. showHelp adds the number of a page to the contents document; addHelp turns
 * the constants and the table of books into commands, which work without an open model.
 */
#include "builder/windows/dialogs/help/help.h"

#include <algorithm>
#include <iterator>

#include <QDesktopServices>
#include <QUrl>

#include "builder/language/installation.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/ask.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr char Contents[] = "loomwright_a.html", Notes[] = "sr_rdm_a.html", Roadmap[] = "qm_rdmp_a.html";
// Pages with these numbers have nothing to show: showHelp returns before it looks for a file, so
// no message appears either.
constexpr int WithoutHelp[] = {389, 325, 324, 357, 348, 335, 388};

// A missing file and a browser that doesn't start are told apart, as only the second leaves the
// user an address to open by hand.
void openDocument(const std::string& name, const QString& query = {}) {
    const std::string file = language::GetRenditionDocPath(true) + name;
    if (!language::FileExists(file)) {
        ask(messageOf({MessageId::SystemFileNotFound, file}));
        return;
    }
    // The query is set apart from the path, because fromLocalFile would take a "?" in it as part
    // of the file name.
    QUrl url = QUrl::fromLocalFile(desktop::qt(file));
    url.setQuery(query);
    constexpr int NoBrowser = 1;
    if (QDesktopServices::openUrl(url)) return;
    Message message = messageOf({MessageId::CannotLaunchHelp, NoBrowser});
    message.text += "\nYou can open this page yourself:\n" + desktop::utf8(url.toString());
    ask(message);
}

// The suite's books, where they are installed.
constexpr std::pair<int, MessageId> books[] = {{UserGuide, MessageId::DocumentUserGuide},
                                               {StepByStep, MessageId::DocumentStepByStep},
                                               {AdministrationGuide, MessageId::DocumentAdministration},
                                               {NewFeatures, MessageId::DocumentNewFeatures},
                                               {ModelTextGuide, MessageId::DocumentModelText},
                                               {InstallationGuide, MessageId::DocumentInstallation}};

// Looks for the file once, when the command is made; the state keeps that answer until the
// commands are registered again. Running the command checks anew in openDocument.
ModelCommand book(int id, const std::string& name) {
    const bool found = language::FileExists(language::GetRenditionDocPath(true) + name);
    return {.id = id,
            .run = [name](BuilderWindow&) { openDocument(name); },
            .state = [found](Document&) { return found; },
            .withoutModel = true};
}

std::string webPage(const char* key) {
    return language::GetMirvaneIniString("WebSupport", key, "");
}

void showAbout(BuilderWindow& window) {
    const std::string details =
        language::GetCopyrightLabel() + "\n" + language::GetTrademarkLabel() + "\n" + language::GetPatentLabel();
    desktop::ask({.text = language::GetProductTitle(),
                  .help = "Version " + language::GetBldFullVersion(),
                  .details = details,
                  .mark = desktop::Mark::Information,
                  .title = "About Loomwright"},
                 &window);
}

}  // namespace

void showHelp(int page) {
    if (std::ranges::find(WithoutHelp, page) != std::end(WithoutHelp)) return;
    // Page 12 opens loomwright_a.html?helpid=12, and page 0 the same document without a query.
    openDocument(Contents, page ? QStringLiteral("helpid=%1").arg(page) : QString());
}

void addHelp(Registry& registry) {
    // The command keeps only the pointer to the name, so the name must outlive the registry, as
    // the constants above do. book() copies its string instead.
    const auto open = [](int id, const char* name) {
        return ModelCommand{.id = id, .run = [name](BuilderWindow&) { openDocument(name); }, .withoutModel = true};
    };
    registry.add({.id = HelpContents, .run = [](BuilderWindow&) { showHelp(); }, .withoutModel = true});
    registry.add(open(DocumentationRoadmap, Roadmap));
    registry.add(open(ReleaseNotes, Notes));
    // The text of the message is used as the file name of the book.
    for (const auto& [id, name] : books) registry.add(book(id, language::LoadStringT(name)));
    // Without an address among the settings the command is disabled. Unlike the books, this is
    // asked again at each call.
    registry.add({.id = WebLink,
                  .run = [](BuilderWindow&) { QDesktopServices::openUrl(QUrl(desktop::qt(webPage("Home Page")))); },
                  .state = [](Document&) { return !webPage("Home Page").empty(); },
                  .withoutModel = true});
    registry.add({.id = About, .run = showAbout, .withoutModel = true});
}

}  // namespace windows
