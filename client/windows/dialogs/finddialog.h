// "Find in report". It stays open while the user goes from match to match, in whichever report is active.
#pragma once

#include <functional>
#include <optional>

#include "client/windows/dialogs/searchfields.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class FindDialog : public desktop::Dialog {
  public:
    using Find = std::function<void(const actions::FindSettings&)>;

    explicit FindDialog(Find find, QWidget* parent = nullptr);

    void accept() override { findNext(); }

  private:
    void findNext();

    Find find_;
    FindHistory history_;
    std::optional<SearchFields> fields_;
};

}  // namespace windows
