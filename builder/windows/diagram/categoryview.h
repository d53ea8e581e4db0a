// The view of a dimension's categories: the diagram with its commands, and beside it the dimensions and what user
// classes see of them.
#pragma once

#include "builder/diagram/diagrameditor.h"
#include "builder/windows/shell/modelview.h"

class QTabWidget;

namespace windows {

class ObjectTree;

class CategoryView : public ModelView, private diagram::DiagramHost {
  public:
    explicit CategoryView(Document& document);
    ~CategoryView() override;

    // A dimension, or what a view shows of it; empty: nothing.
    void open(const LwObject& dimensionOrView);

    void refresh(const Changes& changes) override;
    // None while a view is shown: its categories are only looked at.
    LwObject selectedObject() const override;
    void removeSelected() override { editor_->removeSelected(); }
    bool reveal(const LwObject& object) override;
    bool canPrint() const override { return editor_->isOpen(); }
    void print() override;
    void preferencesChanged() override;
    std::span<const desktop::Handler> handlers() override { return handlers_; }

  protected:
    void showEvent(QShowEvent* event) override;

  private:
    class Index;
    Index* addIndex(const struct TreeShape& shape, MessageId title);
    void followIndex();

    // DiagramHost
    LwModel model() const override { return document().model(); }
    bool showProperties(const LwObject& object) override;
    LwObject insert(Edit<LwCategory> category) override;
    LwObject insert(Edit<LwLevel> level) override;
    void editCalculation(const LwCategory& category) override;
    Answer ask(const Message& question) override;
    bool isRestricted() const override;

    QTabWidget* index_;
    Index *dimensions_ = nullptr, *userClasses_ = nullptr;
    QWidget* bar_;
    diagram::DiagramEditor* editor_;
    LwObject shown_;
    bool following_ = false;
    std::vector<desktop::Handler> handlers_;
};

}  // namespace windows
