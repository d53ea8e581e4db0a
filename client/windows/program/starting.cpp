// What the client's window does at its start, and the preferences that settle it.
#include "client/report/recoveryfiles.h"
#include "client/support/texts/texts.h"
#include "client/windows/program/clientwindow.h"
#include "client/windows/program/splash.h"
#include "client/windows/program/welcomedialog.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/dialogs/ask.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace windows {
namespace {

using support::TextId;

// One registered page in the sheet.
class Page : public desktop::Page {
  public:
    // Keeps references only: the registered page and the preferences must outlive the sheet.
    Page(const PreferencePage& page, report::Preferences& preferences) : page_(page), preferences_(preferences) {}

    void build() override {
        desktop::Form form(*this);
        page_.fill(form, bind, preferences_);
    }

  private:
    const PreferencePage& page_;
    report::Preferences& preferences_;
};

}  // namespace

// Files open first, then come the questions. Recovery is offered even when files were given; the
// welcome appears only if there were none, nothing was brought back and the user still wants it.
// Without `asks` both are left out.
void ClientWindow::start(const std::vector<std::string>& files, bool asks) {
    if (preferences_.maximizesProgram) showMaximized();
    for (const std::string& file : files) openArgument(file);
    if (!asks) return;
    const bool isRecovered = recover();
    if (files.empty() && !isRecovered && preferences_.showsWelcome) welcome();
}

// Reports that were being changed when their program ended without closing them.
bool ClientWindow::recover() {
    const std::vector<std::string> copies = report::abandonedReports();
    if (copies.empty()) return false;
    Splash::finish(*this);
    std::string names;
    for (const std::string& copy : copies) names += platform::splitPath(copy).name + "\n";
    // Only who says so loses them: Enter and Escape leave the copies for the next start.
    enum { BringBack, Delete, Later };
    // The text's placeholder is filled with nothing and the blanks left over are trimmed, as the
    // names stand in the details.
    const int answer =
        desktop::ask({.text = std::string(platform::trim(support::text(TextId::RecoverReports, {""}))),
                      .help = "These reports were being changed. Bring them back, and they open as they were then; "
                              "delete them, and what you did since you last saved is lost for good.",
                      .details = names,
                      .buttons = {"&Bring Back", "&Delete", "&Later"},
                      .standard = Later,
                      .mark = desktop::Mark::Warning},
                     this);
    // With Later neither branch applies, so the copies stay where they are.
    for (const std::string& copy : copies) {
        if (answer == BringBack) open(copy);
        if (answer == Delete) report::removeAbandoned(copy);
    }
    // Deleted or postponed reports leave the window without one, so the welcome may still follow.
    return answer == BringBack;
}

void ClientWindow::welcome() {
    using Choice = WelcomeDialog::Choice;
    Splash::finish(*this);
    // The dialog's check box is bound to the preference itself, so the old value is kept to tell
    // whether there is anything to write. That holds however the dialog ends.
    const bool before = preferences_.showsWelcome;
    WelcomeDialog dialog(recent_.paths(), preferences_.showsWelcome, this);
    dialog.run();
    if (preferences_.showsWelcome != before) keepPreferences();
    if (dialog.choice() == Choice::NewReport) commands().run(NewReport);
    if (dialog.choice() == Choice::OpenReport) commands().run(OpenReport);
    if (dialog.choice() == Choice::RecentFile) open(dialog.file());
}

void ClientWindow::editPreferences() {
    // The pages change this copy, and only a confirmed sheet with a real difference reaches
    // preferences_. It is declared before the sheet and so outlives the pages that refer to it.
    report::Preferences edited = preferences_;
    desktop::Subject subject;
    desktop::Sheet sheet("Preferences", subject, this);
    for (const PreferencePage& page : registry_.preferencePages()) sheet.add(new Page(page, edited), page.title);
    if (!sheet.run() || edited == preferences_) return;
    preferences_ = edited;
    // The list of recent files has a limit of its own, which must follow the preference.
    recent_.setMost(static_cast<std::size_t>(preferences_.recentFiles));
    keepPreferences();
}

void ClientWindow::keepPreferences() {
    // If writing fails, the user is told, and the new values still hold until the program ends.
    if (!preferences_.write())
        desktop::ask({.text = std::string(support::text(TextId::PreferencesNotSaved)), .mark = desktop::Mark::Failure},
                     this);
}

}  // namespace windows
