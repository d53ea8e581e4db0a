// The expression window over 10,000 measures and a dimension of 1,000,000 categories, with texts of 500 words. From a
// key to the painted marks and components may take 16 ms (median).
#include <cstdlib>
#include <fstream>

#include <QKeyEvent>

#include "bench/manycategories.h"
#include "bench/measure.h"
#include "builder/document/document.h"
#include "builder/expression/modellanguage.h"
#include "builder/expression/window/expressionwindow.h"
#include "desktop/application.h"
#include "platform/tests/settingsfolder.h"

namespace {

using namespace modelaccess;

// Takes the standard answer to a message, so that nothing stops the run.
struct Host : LwHost {
    Answer show(const Message& message) override { return message.standard; }
};

// Writes the categories first and goes on numbering from what writeProducts returns. "All" and
// "Sum" get a calculation of their own, as main opens the window for these two. The file is
// complete on return, because the stream closes with the function.
void writeModel(const std::string& path, int categories, int measures) {
    std::ofstream model(path);
    int id = bench::writeProducts(model, categories);
    model << "Category " << id++ << " \"All\" Parent 201 Levels 105 Calc \"Product 1\" + 1\n";
    for (int i = 0; i < measures; ++i) model << "Measure " << id++ << " \"Measure " << i << "\"\n";
    model << "Measure " << id++ << " \"Sum\" Calc \"Measure 1\" + 1\n";
}

// 100 names among 500 words.
std::string textOver(const char* kind, int count) {
    std::string text;
    for (int i = 0; i < 100; ++i)
        text += std::string(i ? " + " : "") + "\"" + kind + " " + std::to_string(i * 7919 % count) + "\" * 2 / 3";
    return text;
}

void measure(const char* what, const LwObject& owner, const std::string& text) {
    constexpr int Keys = 51;
    const LwExpression expression(owner);
    expressions::ModelLanguage language(expression);
    expressions::ExpressionWindow window(language, {.model = expression.model()}, what);
    window.show();
    auto* edit = window.findChild<expressions::ExpressionEdit*>();
    edit->begin(text);
    // Paints once before the clock starts, so that the first layout of the long text is not
    // counted for a key.
    window.grab();
    QWidget& viewport = *edit->viewport();
    const QString signs = " + 1";
    int place = 0;
    const double key = bench::medianSeconds(
        [&] {
            // Types a space, a plus, a space and a 1 in turn, so that the text is measured half
            // finished as well as complete.
            QKeyEvent press(QEvent::KeyPress, 0, Qt::NoModifier, signs.mid(place++ % 4, 1));
            QCoreApplication::sendEvent(edit, &press);
            // Runs what the key has posted for later, so that it falls into the measured time; the
            // grab then paints the result.
            QCoreApplication::processEvents();
            viewport.grab();
        },
        Keys);
    std::printf("%-10s %.1f ms from a key to the picture, %zu words\n", what, 1000 * key, edit->words().size());
}

}  // namespace

int main(int count, char** arguments) {
    const int categories = count > 1 ? std::atoi(arguments[1]) : 1'000'000;
    // A million categories give 10,000 measures; a small argument still gives 100.
    const int measures = std::max(categories / 100, 100);
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const platform::SettingsFolder folder;
    desktop::Application application(count, arguments, "Loomwright");
    Host host;
    document::Document document(host);
    writeModel(folder.file("many.mdl"), categories, measures);
    document.open(folder.file("many.mdl"));
    const LwModel model = document.model();
    std::printf("%d categories, %d measures; at most 16 ms each\n", categories, measures);
    measure("measure", model.measures().find("Sum"), textOver("Measure", measures));
    measure("category", model.dimensions()[0].findCategory("All"), textOver("Product", categories));
}
