// The two trees of the viewer: categories, and subsets.
#pragma once

#include "client/page/actions/action.h"
#include "client/windows/viewer/categoryrows.h"
#include "client/windows/viewer/subsetrows.h"
#include "desktop/commands/command.h"
#include "desktop/lists/tree.h"

namespace windows {

// What is dragged away is what the director has been told.
class CategoryTree : public desktop::Tree {
  public:
    CategoryTree(CategoryRows& rows, const actions::Scene& scene, QWidget* parent);

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void startDrag(Qt::DropActions actions) override;

  private:
    CategoryRows& rows_;
    const actions::Scene scene_;
};

// Delete and F2 are for the subset while this has the focus.
class SubsetTree : public desktop::Tree, public desktop::CommandTarget {
  public:
    SubsetTree(SubsetRows& rows, const actions::Scene& scene, QWidget* parent);

    std::span<const desktop::Handler> handlers() override { return handlers_; }
    desktop::CommandTarget* next() override;

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void startDrag(Qt::DropActions actions) override;

  private:
    SubsetRows& rows_;
    const actions::Scene scene_;
    std::vector<desktop::Handler> handlers_;
};

}  // namespace windows
