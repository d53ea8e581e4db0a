/*
 * Lets the user pick a forecast method and a number of periods. Both are bound to members that
 * start from the values passed in, or from Trend and one period where there is no forecast yet.
 */
#include "client/windows/dialogs/forecastdialog.h"

#include "desktop/sheets/form.h"

namespace windows {
namespace {

constexpr int MostPeriods = 100;

}  // namespace

ForecastDialog::ForecastDialog(std::optional<grid::ForecastMethod> method, int periods, QWidget* parent)
    : Dialog("Forecast", parent),
      method_(static_cast<int>(method.value_or(grid::ForecastMethod::Trend))),
      periods_(std::max(periods, 1)) {
    using grid::ForecastMethod;
    desktop::Form form(body());
    bind(form.list("&Method:", {{"None", None},
                                {"Trend", static_cast<int>(ForecastMethod::Trend)},
                                {"Growth", static_cast<int>(ForecastMethod::Growth)},
                                {"Autoregression", static_cast<int>(ForecastMethod::Autoregression)}}),
         method_);
    // With None the number keeps its value but can't be used, and periods() answers 0.
    bind(form.number("&Number of periods:"), periods_).between(1, MostPeriods).usable([this] {
        return method_ != None;
    });
    addOkCancel();
}

}  // namespace windows
