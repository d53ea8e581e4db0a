// "Percent of Base" and "Cumulative Percent of Base": of which row or column the selected ones shall show percentages.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/grid/grid.h"
#include "client/windows/dialogs/placefield.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class PercentageDialog : public desktop::Dialog {
  public:
    // The members stand on rows or on columns, the base on the other axis.
    PercentageDialog(const grid::Grid& report, grid::Calculations& calculations,
                     grid::CalculationRequest::Operation operation, std::vector<grid::MemberRef> members,
                     QWidget* parent = nullptr);

    grid::CalculationRequest request() const;

  private:
    void takeBase();
    std::string defaultLabel() const;
    void follow();

    const grid::Axis& bases_;
    grid::Calculations& calculations_;
    grid::CalculationRequest request_;
    std::optional<PlaceField> base_;
    std::string label_;
    bool hasOwnLabel_ = false;
};

}  // namespace windows
