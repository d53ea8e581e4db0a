#include "builder/windows/shell/windowhost.h"

#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/signondialog.h"

namespace windows {

WindowHost::WindowHost() = default;
WindowHost::~WindowHost() = default;

Answer WindowHost::show(const Message& message) {
    return ask(message);
}

bool WindowHost::askSignOn(SignOn& signOn) {
    const desktop::Busy::Asking asking;
    desktop::SignOnDialog dialog(
        {.title = "Database Logon (" + signOn.database + ")",
         .heading = "Database Logon",
         .text = "Enter a user ID and password that is valid for the database “" + signOn.database + "”."},
        signOn.user);
    if (!dialog.run()) return false;
    signOn.user = dialog.user();
    signOn.password = std::string_view(dialog.password());
    return true;
}

bool WindowHost::askLogOn(LogOn& logOn) {
    const desktop::Busy::Asking asking;
    desktop::SignOnDialog dialog({.title = "Log On",
                                  .heading = "Security Directory",
                                  .text = "Enter the user ID and password that you have in the security directory."},
                                 logOn.login);
    if (!dialog.run()) return false;
    logOn.login = dialog.user();
    logOn.password = std::string_view(dialog.password());
    return true;
}

Proceed WindowHost::progress(const Progress& progress) {
    if (progress.stage == Progress::Stage::Closed) {
        busy_.reset();
        return Proceed::GoOn;
    }
    const std::string& title = progress.step.empty() ? progress.task : progress.step;
    if (!busy_) busy_ = std::make_unique<desktop::Busy>(title, desktop::Busy::Stop::Button);
    busy_->progress(static_cast<std::int64_t>(progress.position), static_cast<std::int64_t>(progress.total));
    return busy_->step() ? Proceed::GoOn : Proceed::StopAndUndo;
}

void WindowHost::changed(const Changes& changes) {
    if (tell_) tell_(changes);
}

}  // namespace windows
