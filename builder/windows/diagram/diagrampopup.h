// The categories of a dimension in a small window of their own, for dialogs that offer them to look at. They can be
// scrolled, zoomed, folded, found and dragged from. There is one such window at a time.
#pragma once

#include "builder/diagram/diagrampane.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

using namespace modelaccess;

class BuilderWindow;
class FindDialog;

class DiagramPopup : public desktop::Dialog {
  public:
    // A dimension, or what a view shows of it. One that is open comes to the front as it is.
    static DiagramPopup& show(const LwObject& dimensionOrView, BuilderWindow& window, QWidget* parent = nullptr);

    diagram::DiagramPane& pane() { return *pane_; }

  protected:
    void changeEvent(QEvent* event) override;

  private:
    DiagramPopup(const LwObject& dimensionOrView, BuilderWindow& window, QWidget* parent);
    void showMenu(const QPoint& where);
    void find();

    BuilderWindow& window_;
    diagram::DiagramPane* pane_;
    FindDialog* find_ = nullptr;
};

}  // namespace windows
