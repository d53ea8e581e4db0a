/*
 * Connects cube and report work with the user: it shows progress, asks questions, collects
 * sign-ons and chooses files. Long work polls cancelled(), which brings up a busy sign after a
 * short wait and serves events through step(). As events can thus arrive in the middle of work,
 * isStepping_ marks that time, and deferred calls put themselves off until it is over. Their
 * timers hang on context_ and end with it.
 */
#include "client/windows/program/windowuser.h"

#include <utility>

#include <QApplication>
#include <QTimer>

#include "client/cube/cubeerror.h"
#include "client/report/reporterror.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/dialogs/signondialog.h"
#include "desktop/guard.h"

namespace windows {
namespace {

const desktop::FileTypes reportsAndCubes({{"Reports and cubes", {"qmx", "qmr", "mdc"}}, {"All files", {}}});
const desktop::FileTypes cubes({{"Cubes", {"mdc"}}, {"All files", {}}});
// Only for saving, so it offers no other type.
const desktop::FileTypes reports(std::vector<desktop::FileType>{{"XML report", {"qmx"}}});

// The index of the button that means yes, in confirm and ask.
enum { FirstButton = 0 };

desktop::SignOnTexts textsOf(const cube::SignOnQuestion& question) {
    using enum cube::SignOnQuestion::Wanted;
    const std::string cube = "“" + question.key + "”";
    // Put in front when the last try was refused: "That wasn't right. The cube “Sales” opens with
    // a password."
    const std::string again = question.wasRefused ? "That wasn't right. " : "";
    desktop::SignOnTexts texts{.title = "Sign On to " + question.key, .heading = {}, .text = {}, .ok = "&Sign On"};
    switch (question.wanted) {
        case CubePassword:
            texts.heading = "Cube Password";
            texts.text = again + "The cube " + cube + " opens with a password.";
            // A cube password belongs to no user, so the text for one is emptied.
            texts.user.clear();
            break;
        case DirectoryUser:
            texts.heading = "Security Directory";
            texts.text = again + "Enter your user ID and password. They settle what you may see in " + cube + ".";
            break;
        case SourceUser:
            texts.heading = "Data Source";
            texts.text = again + "Enter a user ID and password that is valid for the source of " + cube + ".";
            break;
    }
    return texts;
}

constexpr std::chrono::milliseconds Patience{300};  // so long the user waits without a sign

}  // namespace

WindowUser::WindowUser() = default;
WindowUser::~WindowUser() = default;

// ---- Work that takes a while

void WindowUser::busy(const std::string& text) {
    // The old sign goes before a new one is made, so there are never two. An empty text just ends
    // it.
    busy_.reset();
    isTold_ = !text.empty();
    if (isTold_) busy_ = std::make_unique<desktop::Busy>(text, desktop::Busy::Stop::Button);
}

// Asked again and again by the same work until events are served again.
bool WindowUser::cancelled() {
    const auto now = std::chrono::steady_clock::now();
    // Only the first question of a stretch of work starts the clock and arranges its end; later
    // ones find isWorking_ set.
    if (!std::exchange(isWorking_, true)) {
        began_ = now;
        endLater();
    }
    // Questions at 0, 100 and 299 ms return at once; the one at 300 makes the sign. If busy() has
    // put one up already, there is no wait and each question takes a step.
    if (!busy_ && now - began_ < Patience) return false;
    if (!busy_) busy_ = std::make_unique<desktop::Busy>(desktop::Busy::Stop::Escape);
    return !step();
}

bool WindowUser::step() {
    // Timers can fire inside the step. The mark keeps them from destroying busy_ while its own
    // method is still running.
    isStepping_ = true;
    const bool goesOn = busy_->step();
    isStepping_ = false;
    return goesOn;
}

// Nobody tells when a query is done. Then events are served again, and not only those of a step.
void WindowUser::endLater() {
    QTimer::singleShot(0, &context_, [this] {
        // Fired from within a step, so the work isn't done yet: try again in the next round of
        // events.
        if (isStepping_) return endLater();
        isWorking_ = false;
        // A sign that busy() put up stays until busy() is called again.
        if (!isTold_) busy_.reset();
    });
}

void WindowUser::connectionLost(const std::string& message) {
    // Posted rather than called, so that the caller returns first. The message is copied, as it
    // must last until then.
    QTimer::singleShot(0, &context_, [this, message] {
        if (isStepping_) return connectionLost(message);
        if (lost_) desktop::guarded([&] { lost_(message); });
    });
}

// Not within other work, which serves events, too, and not while something is asked: a change may wait for the answer.
void WindowUser::whenIdle(std::function<bool()> work) {
    // `work` returns whether it wants another turn: true, true, false makes three runs, each from
    // a timer of its own. While something else is going on, it is looked at again every 100 ms.
    constexpr std::chrono::milliseconds later{100};
    const auto isBusy = [this] { return desktop::Busy::running() || isStepping_ || QApplication::activeModalWidget(); };
    const auto wait = isBusy() ? later : std::chrono::milliseconds(0);
    QTimer::singleShot(wait, &context_, [this, isBusy, work = std::move(work)] {
        bool goesOn = true;
        // Checked again, as things may have changed since the timer was set. If busy, goesOn stays
        // true and the work waits on; if guarded() returns false, the work is dropped.
        if (!isBusy() && !desktop::guarded([&] { goesOn = work(); })) return;
        if (goesOn) whenIdle(work);
    });
}

// Runs the work once, at the first idle moment after 3 seconds. Each call has its own timer, so a
// second call doesn't postpone the first.
void WindowUser::whenResting(std::function<void()> work) {
    constexpr std::chrono::seconds rest{3};
    QTimer::singleShot(rest, &context_, [this, work = std::move(work)] {
        whenIdle([work] {
            work();
            return false;
        });
    });
}

// ---- Questions and messages

bool WindowUser::confirm(const report::Question& question) {
    const std::vector<std::string> buttons =
        question.isYesNo ? std::vector<std::string>{"&Yes", "&No"} : std::vector<std::string>{"OK", "Cancel"};
    // For a dangerous question the second button, No or Cancel, is the standard one, so a hasty
    // Enter does no harm.
    return desktop::ask({.text = question.text,
                         .buttons = buttons,
                         .standard = question.isDangerous ? 1 : FirstButton,
                         .mark = desktop::Mark::Question}) == FirstButton;
}

std::string WindowUser::findReport(const std::string& missing) {
    enum { Locate, Cancel };
    const int answer = desktop::ask({.text = "The report \"" + missing + "\" isn't there any more.",
                                     .help = "It may have been moved, renamed or deleted.",
                                     .buttons = {"&Locate...", "Cancel"},
                                     .mark = desktop::Mark::Warning});
    const std::string found = answer == Locate ? chooseToOpen() : std::string();
    // Reached by Cancel and by a file dialog left without a choice, so callers never get an empty
    // path. showFailure shows nothing for this error.
    if (found.empty()) throw report::ReportError::cancelled();  // he knows already what is wrong
    return found;
}

std::string WindowUser::nameReport(const std::string& title) {
    return chooseToSave(title);
}

cube::CubeHost::Answer WindowUser::ask(const std::string& question) {
    return desktop::ask({.text = question, .buttons = {"&Yes", "&No"}, .mark = desktop::Mark::Question}) == FirstButton
               ? Answer::Yes
               : Answer::No;
}

bool WindowUser::tell(const std::string& message) {
    desktop::ask({.text = message});
    return true;
}

cube::SignOn WindowUser::signOn(const std::string& key) {
    const auto known = signOns_.find(key);
    // Never asks: an unknown key gives an empty sign-on.
    return known == signOns_.end() ? cube::SignOn() : known->second;
}

WindowUser::Answer WindowUser::askSignOn(const cube::SignOnQuestion& question, cube::SignOn& signOn) {
    const bool isOfDirectory = question.wanted == cube::SignOnQuestion::Wanted::DirectoryUser;
    // References into the caller's sign-on: the question decides which pair is filled, and the
    // other pair keeps its values.
    std::string& user = isOfDirectory ? signOn.directoryUser : signOn.user;
    std::string& password = isOfDirectory ? signOn.directoryPassword : signOn.password;
    const desktop::Busy::Asking asking;
    desktop::SignOnDialog dialog(textsOf(question), user, QApplication::activeWindow());
    if (!dialog.run()) {
        // Giving up also forgets what was known for this key, so signOn() starts empty next time.
        // The caller's sign-on isn't changed.
        signOns_.erase(question.key);
        return Answer::No;
    }
    user = dialog.user();
    password = dialog.password();
    // Stored whole, with both pairs, and before anyone has checked it; after a refusal the next
    // answer replaces it.
    signOns_[question.key] = signOn;
    return Answer::Yes;
}

std::optional<std::string> WindowUser::chooseCube(const cube::CubeChoice&) {
    return chooseCubeFile();
}

std::string chooseCubeFile(const std::string& folder) {
    const desktop::Busy::Asking asking;
    // An empty string means that nothing was chosen.
    return cubes.open(QApplication::activeWindow(), "Choose a Cube", folder).value_or("");
}

std::string chooseToOpen(const std::string& folder) {
    return reportsAndCubes.open(QApplication::activeWindow(), "Open", folder).value_or("");
}

std::string chooseToSave(const std::string& name) {
    const desktop::Busy::Asking asking;
    const auto chosen = reports.save(QApplication::activeWindow(), "Save As", name);
    return chosen ? chosen->path : std::string();
}

void showFailure(const std::exception_ptr& failure) {
    try {
        // The pointer must not be null. Cancelled work ends without a message, and exceptions of
        // other types pass on to the caller.
        std::rethrow_exception(failure);
    } catch (const report::ReportError& error) {
        if (!error.isCancelled()) desktop::ask({.text = error.what(), .mark = desktop::Mark::Failure});
    } catch (const cube::CubeError& error) {
        if (error.cause != cube::Cause::Cancelled) desktop::ask({.text = error.what(), .mark = desktop::Mark::Failure});
    }
}

}  // namespace windows
