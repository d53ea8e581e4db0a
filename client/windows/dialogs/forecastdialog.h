// "Forecast": the method by which periods to come are worked out, and how many; or none.
#pragma once

#include "client/grid/forecast.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class ForecastDialog : public desktop::Dialog {
  public:
    ForecastDialog(std::optional<grid::ForecastMethod> method, int periods, QWidget* parent = nullptr);

    grid::ForecastMethod method() const { return static_cast<grid::ForecastMethod>(method_); }
    int periods() const { return method_ == None ? 0 : periods_; }

  private:
    static constexpr int None = -1;
    int method_, periods_;
};

}  // namespace windows
