// Lets the user pick another category of a dimension, from lists that open below a folder or a caption.
//
//     Flyout::open(*this, {.at = captionOnScreen, .cube = cube, .dimension = products}, [&](cube::Category chosen) {
//         ...
//     });
//
// It closes when the user chooses, clicks elsewhere, presses Escape, or leaves it for a moment. What can't be read
// throws, and nothing opens.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <QTimer>

#include "client/windows/dimensions/flyoutlist.h"

namespace windows {

struct FlyoutRequest {
    QRect at;  // what it belongs to, on the screen
    cube::Cube& cube;
    cube::Dimension dimension;
    std::optional<std::size_t> place = {};  // on the dimension line, where measures have several; none: the first
};

class Flyout : public FlyoutList {
    Q_OBJECT
  public:
    using Chosen = std::function<void(const cube::Category&)>;
    static Flyout* open(QWidget& from, const FlyoutRequest& request, Chosen chosen);

    // Asked while the pointer is neither here nor over what the flyout belongs to. True: the flyout may close at once.
    void onPointerElsewhere(std::function<bool(const QPoint&)> use) { elsewhere_ = std::move(use); }

  protected:
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    Flyout(QWidget& from, const FlyoutRequest& request, std::size_t place, Chosen chosen);
    FlyoutList* listAt(const QPoint& onScreen);
    FlyoutList& active();  // for keys
    void openBehind(int entry);
    void closeBehind();
    void choose(const FlyoutList& list, int entry);

    FlyoutRequest request_;
    std::size_t place_;  // on the dimension line
    Chosen chosen_;
    std::function<bool(const QPoint&)> elsewhere_;
    std::unique_ptr<FlyoutList> behind_;  // the list that opened from an arrow
    int opener_ = None;                   // its entry
    bool isPressed_ = false;
    int strip_ = 0;  // of the pressed one
    FlyoutList* scrolled_ = nullptr;
    QTimer leaves_, scrolls_;
};

}  // namespace windows
