// A child window of a FrameArea.
#pragma once

#include <QMdiSubWindow>

namespace desktop {

class ChildWindow : public QMdiSubWindow {
    Q_OBJECT
  public:
    explicit ChildWindow(int kind) : kind_(kind) {}
    int kind() const { return kind_; }

  private:
    friend class FrameArea;
    int kind_;
    QRect placed_;  // by the layout; empty when the user has moved it since
};

}  // namespace desktop
