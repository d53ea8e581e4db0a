// "Find in cube": categories by their names, with the way that leads to them. What was looked for can be saved as a
// subset of the report, and such a subset is edited here.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/page/actions/action.h"
#include "client/queries/queries.h"
#include "client/windows/dialogs/searchfields.h"
#include "desktop/dialogs/dialog.h"

class QPushButton;

namespace desktop {
class Tree;
}

namespace windows {

class CubeFindDialog : public desktop::Dialog {
  public:
    // Begins with what is chosen in the viewer, else with the last search.
    explicit CubeFindDialog(const actions::Scene& scene, QWidget* parent = nullptr);
    // Edits a saved search.
    CubeFindDialog(const actions::Scene& scene, queries::Key edited, QWidget* parent = nullptr);
    ~CubeFindDialog() override;

    void accept() override;

  private:
    class Results;
    void build();
    void addScopes(desktop::Form& form);
    queries::FindQuery query() const;
    void find();
    void save();
    void show(std::size_t result);

    actions::Scene scene_;
    std::optional<queries::Key> edited_;
    FindHistory history_;
    std::optional<SearchFields> fields_;
    std::vector<queries::CubeObject>
        scopes_;  // to choose from: everything, each dimension, and what was searched before
    std::unique_ptr<Results> results_;
    desktop::Tree* list_;
    QPushButton* save_ = nullptr;
};

}  // namespace windows
