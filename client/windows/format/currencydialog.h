// "Currency Conversion": in which of the cube's currencies the report shows its measures.
#pragma once

#include <string>
#include <vector>

#include "client/page/actions/action.h"
#include "dataserver/api/records.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/lists/checklist.h"

namespace windows {

class CurrencyDialog : public desktop::Dialog {
  public:
    // Begins with the selected measures; without these with the one that the report shows.
    CurrencyDialog(const actions::Scene& scene, QWidget* parent = nullptr);

    std::vector<QmdsId> measures() const;
    std::string currency() const { return names_[static_cast<std::size_t>(chosen_)]; }

  private:
    desktop::CheckList* measures_;
    std::vector<std::string> names_;  // of the currencies, as reports keep them
    int chosen_ = 0;
};

}  // namespace windows
