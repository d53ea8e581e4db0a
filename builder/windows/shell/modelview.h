// A view of the open model: a widget in a child window, and the first that is asked for commands while it has the
// focus.
//
//     class MeasuresView : public ModelView {
//         explicit MeasuresView(Document& document) : ModelView(document) { ... fill(tree) ... }
//         void refresh(const Changes& changes) override { tree_.refresh(); }
//         LwObject selectedObject() const override { return ...; }
//     };
//
// Commands of the selected object come from its ObjectKind, before the view's own handlers().
#pragma once

#include <QWidget>

#include "builder/windows/shell/registry.h"

namespace windows {

class ViewerPane;

class ModelView : public QWidget, public desktop::CommandTarget {
  public:
    explicit ModelView(Document& document);
    ~ModelView() override;

    Document& document() const { return document_; }
    // The main window; only once the view stands in it.
    BuilderWindow& builder() const;

    // The model has changed. Once for each step, however many edits it took.
    virtual void refresh(const Changes& changes) = 0;
    virtual LwObject selectedObject() const { return {}; }
    virtual void removeSelected() { selectedObject().remove(); }
    // Selects it and brings it into sight; an empty one ends the selection. False: this view doesn't show it.
    virtual bool reveal(const LwObject&) { return false; }
    // Marks what belongs to this source or measure; an empty one ends that.
    virtual void showScope(const LwObject&) {}

    // The kind of object that Insert makes here while nothing is selected; None: none.
    virtual ObjectType inserted() const { return ObjectType::None; }
    // What can be printed is; a tree is by itself.
    virtual bool canPrint() const;
    virtual void print();
    virtual std::string printTitle() const;
    virtual void preferencesChanged() {}
    // The data source viewer beside the view, where fill() asked for one.
    void showViewer(bool shown);
    // About to be closed, or to lose its selection. False: stay.
    virtual bool mayClose();

    CommandTarget* selected() final;
    CommandTarget* next() override;

  protected:
    void closeEvent(QCloseEvent* event) override;
    enum class Viewer : bool { Without, With };
    // One widget that fills the view, without a frame, and has its focus.
    void fill(QWidget& widget, Viewer viewer = Viewer::Without);
    // The data source viewer reads anew what has changed.
    void refreshViewer(const Changes& changes);
    // To be called whenever another object is selected: states of commands follow.
    void selectionChanged();
    // The selected object's commands, then the view's own.
    void showMenu(const QPoint& where, std::span<const int> own = {});

  private:
    class Selected;
    class Inserting;
    Document& document_;
    std::unique_ptr<Selected> selected_;
    std::unique_ptr<Inserting> inserting_;
    QWidget* content_ = nullptr;
    ViewerPane* viewer_ = nullptr;
};

}  // namespace windows
