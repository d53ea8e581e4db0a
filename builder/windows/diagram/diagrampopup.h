// Diagrams that are only looked at and dragged from: what users can do with them, and a small window for one.
#pragma once

#include <QPointer>

#include "builder/diagram/diagrampane.h"
#include "builder/expression/window/editexpression.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

using namespace modelaccess;

class BuilderWindow;
class FindDialog;

// Zooms and finds, by a menu and with the diagram's keys. Lives as long as the pane.
class DiagramTools : public QObject {
  public:
    DiagramTools(diagram::DiagramPane& pane, BuilderWindow& window);

  private:
    void showMenu(const QPoint& where);
    void find();

    diagram::DiagramPane& pane_;
    BuilderWindow& window_;
    QPointer<FindDialog> find_;
};

// The categories of a dimension in a window of their own. There is one such window at a time.
class DiagramPopup : public desktop::Dialog {
  public:
    // A dimension, or what a view shows of it. One that is open comes to the front as it is.
    static DiagramPopup& show(const LwObject& dimensionOrView, BuilderWindow& window, QWidget* parent = nullptr);

    diagram::DiagramPane& pane() { return *pane_; }

  protected:
    void changeEvent(QEvent* event) override;

  private:
    DiagramPopup(const LwObject& dimensionOrView, BuilderWindow& window, QWidget* parent);

    diagram::DiagramPane* pane_;
};

// For expressions over the categories of a dimension: their diagram has the tools, and a window of its own.
expressions::ExpressionOptions withDiagram(const LwDimension& dimension, BuilderWindow& window);

}  // namespace windows
