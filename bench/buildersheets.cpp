// Sheets and dialogs of the builder on large models: a currency table of 50 currencies over ten years of days, which is
// to be painted within 100 ms and to take a rate within 16 ms, and the states of 1,000 Dimvaults, shown within 100 ms.
//
//   bench_buildersheets [currencies] [years] [Dimvaults]
#include <cstdlib>
#include <filesystem>

#include <QDialog>
#include <QElapsedTimer>
#include <QLineEdit>

#include "bench/rows/rows.h"
#include "builder/modelaccess/calendar.h"
#include "builder/windows/dialogs/cubestatus/cubestatus.h"
#include "builder/windows/dialogs/currencies/currencies.h"
#include "builder/windows/dialogs/currencies/currencyrows.h"
#include "builder/windows/dialogs/modelwizard/modelwizard.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/application.h"
#include "platform/tests/settingsfolder.h"
#include "platform/text/text.h"

namespace {

using namespace modelaccess;

// Closes the next dialog as soon as it was painted, and tells how long that took.
class Painted : public QObject {
  public:
    explicit Painted(const char* what) : what_(what) {
        qApp->installEventFilter(this);
        time_.start();
    }
    bool eventFilter(QObject* object, QEvent* event) override {
        auto* dialog = qobject_cast<QDialog*>(object);
        if (!dialog || event->type() != QEvent::Paint || done_) return false;
        done_ = true;
        QMetaObject::invokeMethod(
            dialog,
            [this, dialog] {
                std::printf("%s: %lld ms (at most 100)\n", what_, static_cast<long long>(time_.elapsed()));
                dialog->accept();
            },
            Qt::QueuedConnection);
        return false;
    }

  private:
    const char* const what_;
    QElapsedTimer time_;
    bool done_ = false;
};

// Nobody answers here.
struct Host : windows::WindowHost {
    Answer show(const Message& message) override {
        std::fprintf(stderr, "%s\n", message.text.c_str());
        return message.standard;
    }
};

void makeCurrencies(const LwModel& model, std::size_t count, std::uint32_t years) {
    Edit<LwDimension> dates(model.dimensions().find("Dates"));
    dates->calendar.earliestDate = 20010101;
    const LwDimension dimension = dates.update();
    Edit<LwLevel> day = dimension.levels()[2].newLevelAfter();
    day->name = "Day";
    day->associations = {{.label = "Date"}};
    day->unique = true;
    day->period.function = DateFunction::Day;
    day->period.generation = DateGeneration::All;
    const LwLevel days = day.update();
    for (const LwLevel& level : dimension.levels().all()) {
        Edit<LwLevel> edit(level);
        edit->period.generation = DateGeneration::All;
        edit.update();
    }
    generateDates(dimension, 20010101, (2000 + years) * 10000 + 1231);
    Edit<LwCurrencyTable> table = model.newCurrencyTable();
    table->kind = CurrencyTableKind::Base;
    table.update();
    for (const platform::Country& country : platform::countries()) {
        if (count-- == 0) break;
        Edit<LwCurrencyRecord> currency = model.newCurrency();
        currency->label = country.name;
        currency->countryCode = country.code;
        currency->dateLevel = days;
        try {
            currency.update().resetRates();
        } catch (const LwError&) {  // the country of the default currency has one already
            ++count;
        }
    }
}

// From the file's name to the page that shows what separates its fields.
void chooseFile(windows::BuilderWindow& window, const std::string& path, std::size_t rows) {
    if (!bench::writeCsv(path, rows)) return;
    windows::NewSource source(true, SourceType::DelimitedWithNames);
    windows::ModelWizard wizard(window, source);
    wizard.show();
    wizard.goNext();
    QElapsedTimer time;
    time.start();
    auto* file = wizard.findChild<QLineEdit*>("File name");
    file->setText(QString::fromStdString(path));
    emit file->textEdited(file->text());
    wizard.grab();
    std::printf("file of %zu rows, parted by \"%s\": %lld ms (at most 200)\n", rows,
                wizard.source.settings.fieldSeparator.c_str(), static_cast<long long>(time.elapsed()));
    wizard.reject();
}

}  // namespace

int main(int argumentCount, char** arguments) {
    const auto number = [&](int place, int standard) {
        return argumentCount > place ? std::atoi(arguments[place]) : standard;
    };
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const platform::SettingsFolder folder;
    desktop::Application application(argumentCount, arguments, "Loomwright");
    application.onFailure([](const std::exception_ptr& failure) { std::rethrow_exception(failure); });
    Host host;
    document::Document document(host);
    const windows::Registry registry = windows::allKinds();
    windows::BuilderWindow window(document, host, registry);
    window.show();
    std::filesystem::copy("examples/shop", folder.file("shop"));
    window.open(folder.file("shop/shop.mdl"));
    const LwModel model = document.model();
    makeCurrencies(model, static_cast<std::size_t>(number(1, 50)), static_cast<std::uint32_t>(number(2, 10)));
    for (int i = 0; i < number(3, 1000); ++i) {
        Edit<LwCube> cube = model.newCube();
        cube->name = "Cube " + std::to_string(i);
        cube.update();
    }
    {
        const Painted painted("currency table");
        windows::showCurrencies(window);
    }
    {
        const Painted painted("states of Dimvaults");
        windows::showCubeStatus(window);
    }
    windows::CurrencyRows rows(model, CurrencyTableKind::Base, ".");
    const auto currencies = rows.children(desktop::Root);
    const auto rates = rows.children(currencies.back());
    QElapsedTimer time;
    time.start();
    if (!rates.empty()) rows.edit(rates.front(), windows::CurrencyRows::Rate, "1.25");
    std::printf("a rate of %zu: %lld ms (at most 16)\n", rates.size(), static_cast<long long>(time.elapsed()));
    chooseFile(window, folder.file("sales.csv"), static_cast<std::size_t>(number(4, 10'000'000)));
    return 0;
}
