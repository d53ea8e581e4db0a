/*
 * Asks for the file of a model, to open it or to save it. chooseModel and chooseModelName both try
 * chooseByMacro first; its `closed` decides whether the ordinary dialog still follows. That dialog
 * starts in the folder that folder() finds, and remembered() notes where the user went. An empty
 * result means that nothing was chosen.
 */
#include "builder/windows/dialogs/modelfiles/modelfiles.h"

#include <QDir>

#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/filedialogs.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/frames/remembered.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

using modelaccess::FileDialog;
constexpr char LastFolder[] = "Last model folder";

// Runs macros, where there is something that can.
struct MacroEngine {
    // Answers false for every file, so chooseByMacro shows its message and the ordinary dialog
    // follows.
    static bool run(const std::string& /*file*/) { return false; }
};

// What the two dialogs are called, where settings and messages speak of them.
struct CustomDialog {
    FileDialog dialog;
    const char *setting, *name, *otherInstance;
};
constexpr CustomDialog opening{FileDialog::Open, "CustomFileOpenDlg", "FileOpen",
                               "The FileOpen dialog is already open in another instance of "},
    saving{FileDialog::Save, "CustomFileSaveDlg", "FileSave",
           "The FileSave dialog is already open in another instance of "};

// `closed` without a file ends the request like a cancelled dialog. While `closed` is false,
// `chosen` isn't looked at.
struct Custom {
    bool closed = false;  // nothing is to be asked any more
    std::optional<std::string> chosen{};
};

// Only a customised installation has such dialogs.
Custom chooseByMacro(const CustomDialog& custom, BuilderWindow& window) {
    if (!language::IsProductCustomized()) return {};
    const std::string title = language::GetProductCustomTitle(), name = custom.name;
    const language::LwRegistry registry(language::LwRegistry::Root::Machine, title);
    const std::string macro = registry.GetString("Customize", custom.setting, "");
    // A setting that is absent is reported in the same way as one that names a missing file; then
    // the ordinary dialog opens.
    if (macro.empty() || !language::FileExists(macro)) {
        desktop::ask({.text = "Unable to open " + name + " Dialog.", .help = "Incorrect Registry settings."}, &window);
        return {};
    }
    // Lives until the function returns, and so spans both the run of the macro and the reading of
    // its choice.
    const modelaccess::OpenFileDialog open(custom.dialog);
    if (!open) {
        desktop::ask({.text = custom.otherInstance + title + ".",
                      .help = "Please close the dialog and try again.",
                      .title = title},
                     &window);
        // Unlike the other failures this one ends the request: the user is to try again, and no
        // ordinary dialog opens.
        return {.closed = true};
    }
    if (!MacroEngine::run(macro)) {
        desktop::ask(
            {.text = "The " + name + " dialog can not be opened.", .help = "Please re-configure " + title + "."},
            &window);
        return {};
    }
    const auto chosen = modelaccess::chosen(custom.dialog);
    return {.closed = true, .chosen = chosen ? std::optional(chosen->file) : std::nullopt};
}

// The folder from the preferences wins over the last one used, and the home folder serves when
// neither is set.
std::string folder() {
    const std::string preferred = language::GetMainPreferences()[MessageId::KeyModelSaveDirectory].text();
    if (!preferred.empty()) return preferred;
    const std::string last = desktop::Remembered("Models").text(LastFolder);
    return last.empty() ? desktop::utf8(QDir::homePath()) : last;
}

// Passes the file through. A cancelled dialog leaves the noted folder as it was.
std::optional<std::string> remembered(std::optional<std::string> file) {
    if (file) desktop::Remembered("Models").setText(LastFolder, platform::splitPath(*file).folder);
    return file;
}

}  // namespace

std::optional<std::string> chooseModel(BuilderWindow& window) {
    if (const Custom custom = chooseByMacro(opening, window); custom.closed) return custom.chosen;
    // What the engine can't read isn't offered.
    const auto all = desktop::FileTypes::parse(language::Message(MessageId::FilterModels).text).types();
    // Only the first type of the message is offered, so the message must list at least one, with
    // the type for opening in front.
    return remembered(desktop::FileTypes({all.front()}).open(&window, "Open", folder()));
}

std::optional<std::string> chooseModelName(BuilderWindow& window) {
    if (const Custom custom = chooseByMacro(saving, window); custom.closed) return custom.chosen;
    const Document& document = window.document();
    // A model that has a file already is proposed under its present path; folder() matters only
    // for one never saved.
    std::string path = document.model().path();
    if (path.empty()) {
        const std::string title = document.title();
        // Cuts the title before the first character that can't stand in the proposal: "Plan 50%
        // up" becomes "Plan 50.lmi". Without such a character the whole title stays.
        path = platform::joinPath(folder(), title.substr(0, title.find_first_of("#%;/\\")) + ".lmi");
    }
    const auto types = desktop::FileTypes::parse(language::Message(MessageId::FilterModelsAndExports).text);
    const auto chosen = types.save(&window, "Save As", path);
    return remembered(chosen ? std::optional(chosen->path) : std::nullopt);
}

}  // namespace windows
