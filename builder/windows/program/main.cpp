// The builder's windows. `loomwright` becomes this program unless a batch run was asked for.
#include <cstdio>
#include <functional>
#include <optional>
#include <utility>

#include <QEvent>
#include <QWindow>

#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/language/trace.h"
#include "builder/windows/dialogs/help/help.h"
#include "builder/windows/dialogs/recovery/recovery.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/crash.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/splash.h"
#include "desktop/application.h"
#include "desktop/automation/treeservice.h"
#include "desktop/guard.h"

namespace {

using namespace windows;

// Takes a step once a window is on the screen. Work that begins before leaves black what wasn't painted yet.
class OnceShown : public QObject {
  public:
    OnceShown(QWidget& window, std::function<void()> step) : step_(std::move(step)) {
        window.windowHandle()->installEventFilter(this);
    }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Expose && step_)
            QMetaObject::invokeMethod(this, std::exchange(step_, {}), Qt::QueuedConnection);
        return false;
    }

  private:
    std::function<void()> step_;
};

// What was asked for on the command line. False: the program ends.
bool begin(BuilderWindow& window, const document::CommandLine& line) {
    if (line.demonstrate)
        return window.startNew() && desktop::guarded([&] {
                   window.document().demonstrate(line.file);
                   window.commands().run(StartClient);
               });
    if (!line.file.empty()) return window.open(line.file, line.workCopy), true;
    bool stays = true;
    desktop::guarded([&] { stays = offerSuspendedModels(window); });
    return stays;
}

int run(desktop::Application& program, const document::CommandLine& line) {
    WindowHost host;
    Document document(host);
    const Registry registry = allKinds();
    BuilderWindow window(document, host, registry);
    // For scripts that test the windows.
    std::optional<desktop::TreeService> trees;
    if (language::GetMainPreferences()[MessageId::KeyQCAuto].number() != 0)
        trees.emplace(QStringLiteral("Mirvane.Loomwright.HiddenApp"), QDBusConnection::sessionBus());
    window.show();
    if (line.logo && language::GetCompanyName() == "mirvane") (new Splash(window))->show();
    const OnceShown opening(window, [&] {
        if (!begin(window, line)) program.exit(line.demonstrate ? 1 : 0);
    });
    return program.exec();
}

}  // namespace

int main(int count, char** arguments) {
    traceCrashes();
    language::lwlog_TraceReadINI();
    language::lwlog_Trace("Loomwright starts\n");
    int result = 1;
    try {
        const document::CommandLine line = document::CommandLine::read(count, arguments);
        int none = 1;  // the desktop has switches of its own, which would be taken for ours
        desktop::Application program(none, arguments, "Loomwright");
        if (language::IsProductCustomized())
            program.setApplicationDisplayName(QString::fromStdString(language::GetProductCustomTitle()));
        program.setWindowIcon(QIcon(QStringLiteral(":/icons/loomwright.svg")));
        program.onFailure(showFailure);
        program.onHelp(showHelp);
        desktop::guarded([&] { result = run(program, line); });
    } catch (const document::CommandLineError& error) {
        std::fprintf(stderr, "loomwright: %s\n", error.what());
    }
    language::lwlog_TraceStop();
    return result;
}
