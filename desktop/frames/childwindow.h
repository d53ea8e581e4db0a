// A child window of a FrameArea. While the user drags it or one of its edges, it snaps to the area's edges and to those
// of the other windows.
#pragma once

#include <span>

#include <QMdiSubWindow>

namespace desktop {

class ChildWindow : public QMdiSubWindow {
    Q_OBJECT
  public:
    explicit ChildWindow(int kind);
    int kind() const { return kind_; }

  protected:
    void mouseMoveEvent(QMouseEvent* event) override;

  private:
    friend class FrameArea;
    int kind_;
    QRect placed_;  // by the layout; when it stands elsewhere, the user has moved it
};

// Where a window that was at `before` and is dragged to `now` stands when its edges snap, from less than `range` away,
// to those of the area and to those of windows beside it. One that keeps its size is moved as a whole; else only the
// edges snap that were dragged.
QRect snapped(const QRect& before, const QRect& now, const QSize& area, std::span<const QRect> others, int range);

}  // namespace desktop
