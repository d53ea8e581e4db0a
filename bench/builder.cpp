// The builder's window beside the same work without one: a build of the sales with its progress shown, which may take
// at most 1.05 times as long, and the time from the start until the shop's model is painted.
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>

#include "bench/measure.h"
#include "bench/rows/rows.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/application.h"
#include "platform/tests/settingsfolder.h"

namespace {

using Clock = std::chrono::steady_clock;

double secondsOf(const std::function<void()>& work) {
    const auto begin = Clock::now();
    work();
    return std::chrono::duration<double>(Clock::now() - begin).count();
}

constexpr char Model[] = R"(Name "Sales" CharacterSet "nlsCSUnicode"
DataSource "Sales" SourceType FlatFile_ColNames Source "sales.csv"
  OrgName "date" Origin Source Offset 0 Class Date
  OrgName "line" Origin Source Offset 1
  OrgName "product" Origin Source Offset 2
  OrgName "region" Origin Source Offset 3
  OrgName "store" Origin Source Offset 4
  OrgName "channel" Origin Source Offset 5
  OrgName "quantity" Origin Source Offset 6
  OrgName "revenue" Origin Source Offset 7
Dimension "Products"
Categories Root "Products"
  Levels "Line" Association "line"
  Levels "Product" UniqueCategories True Association "product"
Dimension "Stores"
Categories Root "Stores"
  Levels "Region" Association "region"
  Levels "Store" UniqueCategories True Association "store"
Measure "Revenue" Storage Float64 Decimals 2 Association "revenue"
Cube "Sales" MdcFile "sales.mdc"
)";

double buildInBatch(const std::string& path) {
    modelaccess::LwHost nobody;
    document::Document document(nobody);
    document.open(path);
    return secondsOf([&] { document.createCubes(); });
}

// Nobody answers here.
struct Host : windows::WindowHost {
    modelaccess::Answer show(const modelaccess::Message& message) override {
        std::fprintf(stderr, "%s\n", message.text.c_str());
        return message.standard;
    }
};

double buildInWindow(const std::string& path) {
    Host host;
    document::Document document(host);
    const windows::Registry registry = windows::allKinds();
    windows::BuilderWindow window(document, host, registry);
    window.show();
    window.open(path);
    return secondsOf([&] { document.createCubes(); });
}

}  // namespace

int main(int count, char** arguments) {
    const std::size_t rows = count > 1 ? std::strtoull(arguments[1], nullptr, 10) : bench::allRows;
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const platform::SettingsFolder folder;
    std::optional<desktop::Application> application;
    const double painted = secondsOf([&] {
        application.emplace(count, arguments, "Loomwright");
        application->onFailure([](const std::exception_ptr& failure) { std::rethrow_exception(failure); });
        Host host;
        document::Document document(host);
        const windows::Registry registry = windows::allKinds();
        windows::BuilderWindow window(document, host, registry);
        window.show();
        window.open(std::filesystem::absolute("examples/shop/shop.mdl"));
        QCoreApplication::processEvents();
    });
    std::printf("the shop's model in the window, from the start until it is painted: %.2f s (at most 1)\n", painted);

    const std::string path = folder.file("sales.mdl");
    std::ofstream(path) << Model;
    if (!bench::writeCsv(folder.file("sales.csv"), rows)) return 1;
    double batch = 1e9, window = 1e9;
    for (int run = 0; run < 3; ++run) {
        batch = std::min(batch, buildInBatch(path));
        window = std::min(window, buildInWindow(path));
    }
    std::printf("%zu rows: batch %.2f s, with progress %.2f s, ratio %.3f (at most 1.05)\n", rows, batch, window,
                window / batch);
}
