/*
 * Answers the engine's calls on behalf of the user, with message boxes, logon dialogs, a wait
 * cursor and a progress window, and passes changes on. The callbacks for changes, freezing and
 * steps are optional and are tested before each call. A living Quiet diverts the messages, and a
 * step callback replaces the whole handling of progress. The progress window lives from the
 * opening stage to the closing one, or until endProgress().
 */
#include "builder/windows/shell/windowhost.h"

#include <QApplication>

#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/progresswindow.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/dialogs/signondialog.h"

namespace windows {

// Both are defined here, where ProgressWindow is a complete type; the header only declares it, and
// the unique_ptr needs the whole type to delete it.
WindowHost::WindowHost() = default;
WindowHost::~WindowHost() = default;

Answer WindowHost::show(const Message& message) {
    if (quiet_) {
        // The message is kept for the holder of the Quiet, and the engine goes on with the
        // message's standard answer.
        quiet_->messages_.push_back(message);
        return message.standard;
    }
    return ask(message);
}

bool WindowHost::askSignOn(SignOn& signOn) {
    const desktop::Busy::Asking asking;
    desktop::SignOnDialog dialog(
        {.title = "Database Logon (" + signOn.database + ")",
         .heading = "Database Logon",
         .text = "Enter a user ID and password that is valid for the database “" + signOn.database + "”."},
        signOn.user);
    // On Cancel signOn stays as it was, with the user name it came with.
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

// The file that a cube would be written to is in use, such as by somebody who looks at the cube.
std::string WindowHost::otherCubeFile(const LwObject& cube) {
    const desktop::Busy::Asking asking;
    const auto chosen = desktop::FileTypes::parse(language::Message(MessageId::FilterDimvault).text)
                            .save(QApplication::activeWindow(), "Another File for “" + cube.name() + "”", {});
    // An empty path says that no other file was chosen.
    return chosen ? chosen->path : std::string();
}

// Qt stacks these cursors, so each beginning needs its own end, or the wait cursor stays.
void WindowHost::busy(bool begins) {
    if (begins)
        QApplication::setOverrideCursor(Qt::WaitCursor);
    else
        QApplication::restoreOverrideCursor();
}

// This also runs when no window is open, so the freeze callback must bear a false without a true
// before it.
void WindowHost::endProgress() {
    progress_.reset();
    if (freeze_) freeze_(false);
}

// Opened freezes the view and makes the window, later stages are told to it, and Closed removes it
// and unfreezes. With a step callback set none of this happens, not even the freeze.
Proceed WindowHost::progress(const Progress& progress) {
    if (step_) return step_();
    if (progress.stage == Progress::Stage::Closed) {
        endProgress();
        return Proceed::GoOn;
    }
    // Some work tells how far it is without an opening, and so without an end.
    if (!progress_ && progress.stage != Progress::Stage::Opened) return Proceed::GoOn;
    if (!progress_) {
        if (freeze_) freeze_(true);
        progress_ = std::make_unique<ProgressWindow>(QApplication::activeWindow());
    }
    return progress_->tell(progress);
}

void WindowHost::changed(const Changes& changes) {
    if (tell_) tell_(changes);
}

}  // namespace windows
