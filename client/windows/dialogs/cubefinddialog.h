// "Find in cube": categories of all dimensions by their names, with the way that leads to them. What was looked for can
// be saved as a subset of the report.
#pragma once

#include <memory>
#include <vector>

#include "client/page/actions/action.h"
#include "client/queries/findquery.h"
#include "desktop/dialogs/dialog.h"

class QPushButton;

namespace desktop {
class Tree;
}

namespace windows {

class CubeFindDialog : public desktop::Dialog {
  public:
    explicit CubeFindDialog(const actions::Scene& scene, QWidget* parent = nullptr);
    ~CubeFindDialog() override;

    void accept() override { find(); }

  private:
    class Results;
    void find();
    void save();
    void show(std::size_t result);

    actions::Scene scene_;
    queries::FindQuery query_;
    std::size_t dimension_ = 0;  // 0: all of them
    std::unique_ptr<Results> results_;
    desktop::Tree* list_;
    QPushButton* save_;
};

}  // namespace windows
