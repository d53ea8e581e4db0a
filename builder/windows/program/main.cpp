// The builder's windows. `loomwright` starts this program when no batch run was asked for.
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/application.h"

int main(int count, char** arguments) {
    desktop::Application program(count, arguments, "Loomwright");
    program.onFailure(windows::showFailure);
    windows::WindowHost host;
    document::Document document(host);
    const windows::Registry registry = windows::allKinds();
    windows::BuilderWindow window(document, host, registry);
    window.show();
    if (count > 1) window.open(arguments[count - 1]);
    return program.exec();
}
