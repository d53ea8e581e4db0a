// The sheets of a dimension with 1,000,000 categories, of a level and a category in it: how long until they are
// painted, and how long OK takes when nothing was changed. Each may take 50 ms.
#include <cstdlib>
#include <fstream>

#include <QPushButton>
#include <QTimer>

#include "bench/manycategories.h"
#include "bench/measure.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/application.h"
#include "platform/tests/settingsfolder.h"

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

// Nobody answers here.
struct Host : windows::WindowHost {
    // Prints the text, so that an unexpected message shows up beside the times, and goes on with
    // its standard answer.
    modelaccess::Answer show(const modelaccess::Message& message) override {
        std::fprintf(stderr, "%s\n", message.text.c_str());
        return message.standard;
    }
};

// Keeps the best of five runs for each time. Both start at 1e9 ms, more than a run can take, so
// that the first run replaces them.
void measure(const char* what, const modelaccess::LwObject& object, windows::BuilderWindow& window) {
    Milliseconds painted{1e9}, accepted{1e9};
    for (int run = 0; run < 5; ++run) {
        Clock::time_point pressed;
        const Clock::time_point asked = Clock::now();
        // showProperties returns only when the sheet is closed, so the work on the sheet is queued
        // before it and runs in the event loop of the sheet.
        QTimer::singleShot(0, [&] {
            QCoreApplication::processEvents();
            QApplication::activeModalWidget()->grab();  // whatever the platform has left for later
            painted = std::min<Milliseconds>(painted, Clock::now() - asked);
            // Taken before the click and used after showProperties has returned, so that the time
            // for OK includes closing the sheet.
            pressed = Clock::now();
            QApplication::activeModalWidget()->findChild<QPushButton*>("OK")->click();
        });
        window.showProperties(object);
        accepted = std::min<Milliseconds>(accepted, Clock::now() - pressed);
    }
    std::printf("%-10s painted after %.1f ms, OK %.1f ms\n", what, painted.count(), accepted.count());
}

}  // namespace

int main(int count, char** arguments) {
    const int categories = count > 1 ? std::atoi(arguments[1]) : 1'000'000;
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const platform::SettingsFolder folder;
    desktop::Application application(count, arguments, "Loomwright");
    // Ends the program with an error when a handler throws, instead of going on to print times
    // that mean nothing.
    application.onFailure([](const std::exception_ptr& failure) {
        try {
            std::rethrow_exception(failure);
        } catch (const std::exception& error) {
            std::fprintf(stderr, "%s\n", error.what());
            std::exit(1);
        }
    });
    Host host;
    document::Document document(host);
    const windows::Registry registry = windows::allKinds();
    windows::BuilderWindow window(document, host, registry);
    window.show();
    std::ofstream model(folder.file("many.mdl"));
    bench::writeProducts(model, categories);
    // The stream lives until the end of main, so without this the last rows could still be in its
    // buffer when the window opens the file.
    model.close();
    if (!window.open(folder.file("many.mdl"))) return 1;
    // Lets work that opening has posted finish before the first sheet is timed.
    QCoreApplication::processEvents();

    const modelaccess::LwDimension products = document.model().dimensions()[0];
    std::printf("%zu categories; at most 50 ms each\n", products.categoryCount());
    measure("dimension", products, window);
    measure("level", products.levels()[1], window);
    measure("category", products.levels()[1].categories()[0], window);
}
