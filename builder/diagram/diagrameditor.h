// A diagram in which the dimension is changed: categories and levels are made, connected and moved with the mouse, get
// their names where they stand, and the commands of diagramcommands.h work on what is selected.
//
// The right half of a box draws a line, which makes something where it ends or connects two categories; the left half
// moves it. Whatever is done is one step for the program's Undo, and whole or nothing.
#pragma once

#include "builder/diagram/diagramcommands.h"
#include "builder/diagram/diagramhost.h"
#include "builder/diagram/diagrampane.h"
#include "builder/diagram/layout/plan.h"

namespace diagram {

class DiagramEditor : public DiagramPane {
    Q_OBJECT
  public:
    // The host must live longer.
    explicit DiagramEditor(DiagramHost& host, QWidget* parent = nullptr);

    DiagramHost& host() const { return host_; }
    std::span<const desktop::Handler> handlers() const { return handlers_; }  // of all diagram commands
    const Chosen& chosen() const;                                             // what commands depend on
    void refresh();

    void beginRename();
    void removeSelected();
    void toggleFolded();  // of the selected categories, and whether the selected levels are shown
    // Changes the model in one step: all of it or, when it throws, nothing.
    void change(const std::function<void()>& work);
    // What would happen if the button were let go now; for tests, too.
    const Plan& plan() const { return plan_; }

  protected:
    void beginDrag(const Press& press) override;
    void paintOver(QPainter& painter) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

  private:
    class Drag;
    void showHalf(const QPoint& at);
    void setPlan(Plan plan);
    QRect landing() const;
    void endLine(bool carryOut);
    Point worldAt(const QPoint& at) const;
    std::vector<Carried> carriedBy(const QDropEvent& event) const;
    void carryOut(const Plan& plan, const std::vector<Carried>& carried);
    void create(const Plan& plan);
    void connectAll(const Plan& plan, const Grip& from);
    void moveAll(const Plan& plan, const std::vector<Carried>& carried);
    void rename(const LwObject& object, const QRect& place, const std::string& typed);

    DiagramHost& host_;
    std::vector<desktop::Handler> handlers_;
    mutable std::optional<Chosen> chosen_;
    Plan plan_;
    std::optional<Grip> line_;  // from which a line is being drawn
    QPoint pointer_;
    QBasicTimer renaming_;
    bool wasSelected_ = false;
};

}  // namespace diagram
