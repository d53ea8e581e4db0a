// Beside the report the whole cube as a tree, and below it the report's saved subsets. What is selected there goes to
// rows, columns and layers or filters the report: by the buttons above, by keys, or as a drag.
#pragma once

#include <QWidget>

#include "client/grid/terms.h"
#include "client/report/reportpart.h"
#include "client/windows/registry.h"
#include "client/windows/viewer/categoryrows.h"
#include "client/windows/viewer/subsetrows.h"

class QBoxLayout;
class QSplitter;

namespace desktop {
class FlowBar;
class Tree;
}  // namespace desktop

namespace windows {

// Of the trees, where the buttons stand.
enum class ButtonSide { Above, Below, Left, Right };

class Viewer : public QWidget, public PaneHandlers, private report::ReportPart {
    Q_OBJECT
  public:
    explicit Viewer(const actions::Scene& scene);
    ~Viewer() override;

    desktop::Tree& tree() { return *tree_; }
    desktop::Tree& subsets() { return *subsets_; }

    std::vector<desktop::Handler> paneHandlers() override;
    QSize sizeHint() const override;

  protected:
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

  private:
    void hear(grid::Hint hint, const grid::HintInfo& info) override;
    void refresh();
    void fillBar();
    void placeBar();
    int buttonsNow() const;
    void toggle();
    void toggleLongNames();
    void toggleExplanation();
    void explainChosen();
    void explainSubset();
    std::string explanationOf(const cube::Category& category) const;

    void chooseCategories();
    void chooseSubsets();
    std::optional<queries::Key> currentSubset() const;
    bool canEditSubset() const;
    void editSubset();
    void renameSubset();
    void deleteSubset();
    void runSubset();

    actions::Scene scene_;
    CategoryRows rows_;
    SubsetRows subsetRows_;
    QBoxLayout* layout_;
    desktop::FlowBar* bar_;
    ButtonSide side_;
    QSplitter* panes_;
    desktop::Tree *tree_, *subsets_;
    grid::Mode mode_;  // for which the buttons are
    bool isFilled_ = false, mustRefresh_ = false;
    bool hasOldRows_ = false;            // of the cube as it was before it was opened anew
    std::optional<queries::Key> added_;  // a subset that is to be shown when it is listed
};

void addViewer(Registry& registry);

}  // namespace windows
