// quellmark [-nologo] [-dde] [-regserver | -unregserver] [/E=CUBE | /R=CUBE | FILE]...
//
// Opens cubes as Explorer or Reporter reports, and report files.
#include <cstdio>
#include <cstdlib>
#include <span>

#include "client/windows/program/clientwindow.h"
#include "client/windows/program/desktopentry.h"
#include "client/windows/program/runningcopy.h"
#include "client/windows/program/startoptions.h"
#include "desktop/application.h"
#include "desktop/text.h"

namespace {

int registration(const windows::StartOptions& options, const std::string& program) {
    const auto done = options.registers ? windows::writeDesktopEntry(program) : windows::removeDesktopEntry();
    if (!done) std::fprintf(stderr, "%s\n", done.error().text.c_str());
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace

int main(int count, char** arguments) {
    const auto options = windows::StartOptions::parse(std::span(arguments + 1, count - 1));
    if (options.registers || options.unregisters) {
        const QCoreApplication program(count, arguments);
        return registration(options, desktop::utf8(QCoreApplication::applicationFilePath()));
    }
    desktop::Application program(count, arguments, "Quellmark");
    if (options.handsOver && windows::RunningCopy::handOver(options.files)) return EXIT_SUCCESS;
    const windows::Registry registry = windows::allParts();
    windows::ClientWindow window(registry);
    windows::RunningCopy copy([&window](const std::string& file) {
        window.openArgument(file);
        window.activateWindow();
    });
    QObject::connect(&program, &QApplication::applicationStateChanged, &copy, [&copy](Qt::ApplicationState state) {
        if (state == Qt::ApplicationActive) copy.becomeFirst();
    });
    window.show();
    window.start(options.files, !options.isTest);
    return program.exec();
}
