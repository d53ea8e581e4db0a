// The dimension map of a model with 300 dimensions and 3,000 levels: from a drop and from a changed name to the painted
// map (at most 50 ms), and from a move of the pointer during a drag (at most 16 ms). Then a search over a million
// categories, which may take at most 1.1 times as long with its window as without.
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <functional>

#include <QDropEvent>
#include <QLineEdit>
#include <QPushButton>

#include "builder/diagram/objectdrag.h"
#include "builder/modelaccess/search.h"
#include "builder/windows/dialogs/find/finddialog.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "builder/windows/views/map/dimensionmap.h"
#include "desktop/application.h"
#include "platform/tests/settingsfolder.h"

namespace {

using Clock = std::chrono::steady_clock;
constexpr int Dimensions = 300, Levels = 10, Rounds = 21;

double millisecondsOf(const std::function<void()>& work) {
    const auto begin = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

// The middle one of several.
double medianOf(const std::function<void(int round)>& work) {
    std::vector<double> times;
    for (int round = 0; round < Rounds; ++round) times.push_back(millisecondsOf([&] { work(round); }));
    std::ranges::nth_element(times, times.begin() + Rounds / 2);
    return times[Rounds / 2];
}

void writeLargeModel(const std::string& path) {
    std::ofstream text(path);
    text << "Name \"Large\" CharacterSet \"nlsCSUnicode\"\nDataSource \"Rows\" SourceType FlatFile_ColNames Source "
            "\"rows.csv\"\n";
    for (int column = 0; column < Rounds; ++column)
        text << "  OrgName \"Column " << column << "\" Origin Source Offset " << column << "\n";
    for (int dimension = 0; dimension < Dimensions; ++dimension) {
        text << "Dimension \"Dimension " << dimension << "\"\nCategories Root \"Dimension " << dimension << "\"\n";
        for (int level = 0; level < Levels; ++level) text << "  Levels \"Level " << dimension << "." << level << "\"\n";
    }
}

void writeCategories(const platform::SettingsFolder& folder, std::size_t count) {
    std::ofstream(folder.file("many.mdl"))
        << "Name \"Many\" CharacterSet \"nlsCSUnicode\"\n"
           "DataSource \"Rows\" SourceType FlatFile_ColNames Source \"many.csv\"\n  OrgName \"Code\" Origin Source "
           "Offset "
           "0\nDimension \"Codes\"\nCategories Root \"Codes\"\n  Levels \"Code\" Association \"Code\"\n";
    std::ofstream rows(folder.file("many.csv"));
    rows << "Code\n";
    for (std::size_t row = 0; row < count; ++row) rows << "C" << row << "\n";
}

// Nobody answers here.
struct Host : windows::WindowHost {
    modelaccess::Answer show(const modelaccess::Message& message) override { return message.standard; }
};

struct Window {
    Host host;
    document::Document document{host};
    const windows::Registry registry = windows::allKinds();
    windows::BuilderWindow window{document, host, registry};
    explicit Window(const std::string& model) {
        window.resize(1600, 1000);
        window.show();
        window.open(model);
        QCoreApplication::processEvents();
    }
};

void timeMap(const platform::SettingsFolder& folder) {
    writeLargeModel(folder.file("large.mdl"));
    Window shown(folder.file("large.mdl"));
    auto& map = dynamic_cast<windows::DimensionMap&>(*shown.window.showView(windows::DimensionMapView)->focusProxy());
    const modelaccess::LwModel model = shown.document.model();
    const auto columns = model.sources()[0].columns().all();
    const auto paint = [] { QCoreApplication::processEvents(); };
    const auto send = [&](auto event) {
        QCoreApplication::sendEvent(map.viewport(), &event);
        if (!event.isAccepted()) std::exit(EXIT_FAILURE);
    };
    const QPoint below(map.layout().columns[1].left + 20, map.viewport()->height() - 20);

    const double drop = medianOf([&](int round) {
        const windows::ObjectDrag data(columns[round]);
        send(QDragEnterEvent(below, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier));
        send(QDropEvent(below, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier));
        paint();
    });
    const double rename = medianOf([&](int round) {
        model.dimensions()[2].rename("Renamed " + std::to_string(round));
        paint();
    });
    const std::vector<modelaccess::LwLevel> levels = model.dimensions()[1].levels().all();
    const windows::ObjectDrag data(levels[0]);
    send(QDragEnterEvent(below, Qt::MoveAction, &data, Qt::LeftButton, Qt::NoModifier));
    const double move = medianOf([&](int round) {
        // Each time to the edge of another level, so that the outline moves.
        const QRect level =
            map.placeOf({.dimension = model.dimensions()[1].id(), .level = levels[15 + round % 10].id()});
        const QPoint at(level.center().x(), level.top() + 3);
        send(QDragMoveEvent(at, Qt::MoveAction, &data, Qt::LeftButton, Qt::NoModifier));
        paint();
    });
    if (model.dimensions()[1].levels().count() != Levels + Rounds) std::exit(EXIT_FAILURE);
    std::printf("a drop until it is painted: %.1f ms (at most 50)\n", drop);
    std::printf("a changed name until it is painted: %.1f ms (at most 50)\n", rename);
    std::printf("a move of the pointer during a drag until it is painted: %.2f ms (at most 16)\n", move);
}

void timeSearch(const platform::SettingsFolder& folder, std::size_t count) {
    writeCategories(folder, count);
    Window shown(folder.file("many.mdl"));
    shown.document.generateCategories();
    const std::string last = "C" + std::to_string(count - 1);
    modelaccess::LwCategory found;
    const auto alone = [&] {
        shown.host.onStep([] { return modelaccess::Proceed::GoOn; });
        found = modelaccess::CategorySearch({.text = last}).next();
        shown.host.onStep({});
    };
    windows::FindDialog dialog(shown.document.model(), shown.host,
                               {[&] { return shown.document.model().dimensions().all(); },
                                [&](const modelaccess::LwCategory& hit) { found = hit; }},
                               &shown.window);
    dialog.show();
    const auto inDialog = [&] {
        auto* text = dialog.findChild<QLineEdit*>();
        text->clear();
        text->insert(QString::fromStdString(last));
        emit text->textEdited(text->text());
        dialog.findChild<QPushButton*>("Find Next")->click();
    };
    alone();
    const double bare = millisecondsOf(alone);
    found = {};
    const double window = millisecondsOf(inDialog);
    if (!found) std::exit(EXIT_FAILURE);
    std::printf("a search over %zu categories: %.0f ms, in its window %.0f ms, ratio %.2f (at most 1.1)\n", count, bare,
                window, window / bare);
}

}  // namespace

int main(int count, char** arguments) {
    const std::size_t categories = count > 1 ? std::strtoull(arguments[1], nullptr, 10) : 1'000'000;
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const platform::SettingsFolder folder;
    desktop::Application application(count, arguments, "Loomwright");
    application.onFailure([](const std::exception_ptr& failure) { std::rethrow_exception(failure); });
    timeMap(folder);
    timeSearch(folder, categories);
}
