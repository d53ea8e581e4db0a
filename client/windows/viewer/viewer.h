// Beside the report the whole cube as a tree. What is selected there goes to rows, columns and layers or filters the
// report: by the buttons above it, by keys, or as a drag.
#pragma once

#include <QWidget>

#include "client/grid/terms.h"
#include "client/report/reportpart.h"
#include "client/windows/registry.h"
#include "client/windows/viewer/categoryrows.h"

namespace desktop {
class FlowBar;
class Tree;
}  // namespace desktop

namespace windows {

class Viewer : public QWidget, public PaneHandlers, private report::ReportPart {
    Q_OBJECT
  public:
    explicit Viewer(const actions::Scene& scene);
    ~Viewer() override;

    desktop::Tree& tree() { return *tree_; }
    std::vector<desktop::Handler> paneHandlers() override;
    QSize sizeHint() const override;

  protected:
    void showEvent(QShowEvent* event) override;

  private:
    void hear(grid::Hint hint, const grid::HintInfo& info) override;
    void refresh();
    void fillBar();
    void tellDirector();
    void toggle();

    actions::Scene scene_;
    CategoryRows rows_;
    desktop::FlowBar* bar_;
    desktop::Tree* tree_;
    grid::Mode mode_;  // for which the buttons are
    bool isFilled_ = false, mustRefresh_ = false;
};

void addViewer(Registry& registry);

}  // namespace windows
