// quellmark [/E=CUBE | /R=CUBE | FILE]...: opens cubes as Explorer or Reporter reports, and report files.
#include "client/windows/program/clientwindow.h"
#include "desktop/application.h"

int main(int count, char** arguments) {
    desktop::Application program(count, arguments, "Quellmark");
    program.onFailure(windows::showFailure);
    const windows::Registry registry = windows::allParts();
    windows::ClientWindow window(registry);
    window.show();
    for (const std::string_view argument : std::span(arguments + 1, count - 1)) window.openArgument(argument);
    return program.exec();
}
