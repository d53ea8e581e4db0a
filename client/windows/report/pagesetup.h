// "Page Setup": the paper of a report and its margins, as its page view shows them and prints begin with them.
#pragma once

#include "client/report/pagelayout.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class PageSetupDialog : public desktop::Dialog {
  public:
    PageSetupDialog(const report::PageLayout& layout, const support::Region& region, QWidget* parent = nullptr);

    const report::PageLayout& layout() const { return layout_; }

  protected:
    bool agreed() override;  // the margins must leave room

  private:
    struct Margin {
        float report::Margins::*side;
        const char* label;
        double shown = 0;  // in the unit of the region
    };

    report::PageLayout layout_;
    const double unit_;  // tenths of a millimetre
    Margin margins_[4] = {{&report::Margins::top, "&Top:"},
                          {&report::Margins::bottom, "&Bottom:"},
                          {&report::Margins::left, "&Left:"},
                          {&report::Margins::right, "&Right:"}};
};

}  // namespace windows
