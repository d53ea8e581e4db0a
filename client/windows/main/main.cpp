// quellmark [-nologo] [-dde] [-regserver | -unregserver] [/E=CUBE | /R=CUBE | FILE]...
//
// Opens cubes as Explorer or Reporter reports, and report files.
#include <cstdio>
#include <cstdlib>
#include <span>

#include "client/support/texts/texts.h"
#include "client/windows/program/clientwindow.h"
#include "client/windows/program/desktopentry.h"
#include "client/windows/program/runningcopy.h"
#include "client/windows/program/splash.h"
#include "client/windows/program/startoptions.h"
#include "desktop/application.h"
#include "desktop/dialogs/ask.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"

namespace {

// The edition's file lies beside each program of a whole installation.
bool isInstalled() {
    const platform::IniFile rendition(platform::joinPath(platform::programDirectory(), "rendition.cfg"));
    // An entry that is absent and one that is empty both count as not installed.
    return !rendition.get("Rendition", "Base Rendition Company").value_or("").empty();
}

// An administrator may call the program otherwise.
void takeCaption() {
    const platform::SettingsTree machine(platform::SettingsRoot::Machine);
    const auto caption = machine.text("Software\\Mirvane\\Quellmark\\Customize", "CustomAppCaption");
    if (caption && !caption->empty()) QApplication::setApplicationDisplayName(desktop::qt(*caption));
}

// The outcome becomes the exit code of the process, and the reason for a failure goes to the error
// stream, since no window exists in this mode. When both options are set, registering wins.
int registration(const windows::StartOptions& options, const std::string& program) {
    const auto done = options.registers ? windows::writeDesktopEntry(program) : windows::removeDesktopEntry();
    if (!done) std::fprintf(stderr, "%s\n", done.error().text.c_str());
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace

int main(int count, char** arguments) {
    // Leaves out the program's own name, which is the first argument.
    const auto options = windows::StartOptions::parse(std::span(arguments + 1, count - 1));
    const std::string missing(support::text(support::TextId::RenditionMissing));
    if (options.registers || options.unregisters) {
        // Registering needs no windows, so the core application is enough. It has to exist before
        // applicationFilePath() is asked.
        const QCoreApplication program(count, arguments);
        if (isInstalled()) return registration(options, desktop::utf8(QCoreApplication::applicationFilePath()));
        std::fprintf(stderr, "%s\n", missing.c_str());
        return EXIT_FAILURE;
    }
    desktop::Application program(count, arguments, "Quellmark");
    // Done before the first message can appear, so that one has the right caption too.
    takeCaption();
    if (!isInstalled()) {
        desktop::ask({.text = missing, .mark = desktop::Mark::Failure});
        return EXIT_FAILURE;
    }
    // When a running copy takes the files, this process ends before it has made a window or
    // touched the menu entry.
    if (options.handsOver && windows::RunningCopy::handOver(options.files)) return EXIT_SUCCESS;
    // Without a menu entry, or with that of another installation, the program still works.
    const std::string path = desktop::utf8(QCoreApplication::applicationFilePath());
    if (!options.isTest && !windows::hasDesktopEntry(path)) (void)windows::writeDesktopEntry(path);
    const windows::Registry registry = windows::allParts();
    // The order of declaration matters: the window uses the registry and the copy's callback uses
    // the window, and they are destroyed in reverse.
    windows::ClientWindow window(registry);
    windows::RunningCopy copy([&window](const std::string& file) {
        window.openArgument(file);
        window.activateWindow();
    });
    // With copy as the context, Qt drops this connection when copy is destroyed, which happens
    // before program goes.
    QObject::connect(&program, &QApplication::applicationStateChanged, &copy, [&copy](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive) copy.becomeFirst();
    });
    window.show();
    // The splash appears only on a plain start; files to open, or a test, leave it out.
    if (options.showsSplash && !options.isTest && options.files.empty()) new windows::Splash(window);
    window.start(options.files, !options.isTest);
    return program.exec();
}
