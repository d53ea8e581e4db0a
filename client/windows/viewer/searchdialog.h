// "Find in cube": looks for categories by name, and keeps the search as a subset of the report.
#pragma once

#include "client/cube/cube.h"
#include "client/queries/queries.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class SearchDialog : public desktop::Dialog {
  public:
    SearchDialog(queries::FindQuery& search, const queries::Queries& queries, QWidget* parent);

  protected:
    bool agreed() override;  // the search finds something

  private:
    queries::FindQuery& search_;
    const queries::Queries& queries_;
    std::vector<cube::Dimension> dimensions_;
    int dimension_ = 0;  // from 1 on; 0: all
};

}  // namespace windows
