// A tree of model objects as a view: it shows them, renames them in place, and lets them be dragged to new places.
#pragma once

#include "builder/windows/shell/modelview.h"
#include "builder/windows/views/trees/treeshape.h"
#include "desktop/lists/tree.h"

namespace windows {

class ObjectTree : public ModelView {
  public:
    ObjectTree(Document& document, const TreeShape& shape);
    ~ObjectTree() override;

    void refresh(const Changes& changes) override;
    LwObject selectedObject() const override;
    LwObject selectedOwner() const;  // a cube's user class: the cube
    void select(const TreeRow& row);
    void removeSelected() override;
    bool reveal(const LwObject& object) override;
    ObjectType inserted() const override { return shape_.inserted; }
    void preferencesChanged() override;
    std::string printTitle() const override;

    // Called whenever another row is selected; for whoever shows it elsewhere.
    void onChosen(std::function<void()> show) { chosen_ = std::move(show); }

  private:
    class Rows;
    class Widget;

    const TreeShape& shape_;
    std::unique_ptr<Rows> rows_;
    std::unique_ptr<Widget> tree_;
    std::function<void()> chosen_;
};

}  // namespace windows
