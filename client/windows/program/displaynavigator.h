// In the status line, while the active display shows one row at a time: which one it is, and the way to the others.
#pragma once

#include <QPointer>
#include <QWidget>

#include "client/grid/terms.h"

class QLabel;
class QToolButton;

namespace windows {

class ReportWindow;

class DisplayNavigator : public QWidget {
  public:
    explicit DisplayNavigator(QWidget* parent = nullptr);
    // Shows the place in this report, if there is such a display; else it hides.
    void follow(ReportWindow* report);

  private:
    void goTo(grid::Position row);
    void step(int by);
    void choose();

    QPointer<ReportWindow> report_;
    QLabel* name_;
    QToolButton* place_;
};

}  // namespace windows
