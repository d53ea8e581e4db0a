// The folder of one dimension on the dimension line. It tells what the dimension shows, and stands out when that isn't
// its root.
#pragma once

#include <QAbstractButton>
#include <QTimer>

#include "client/cube/entities.h"

namespace windows {

class Folder : public QAbstractButton {
    Q_OBJECT
  public:
    Folder(std::size_t place, QWidget* parent);

    std::size_t place() const { return place_; }  // on the dimension line
    void setShown(const cube::Dimension& dimension, const cube::Category& shown);

    // Its flyout is open; what is dragged would land here.
    void setMarks(bool isOpen, bool takesDrag);
    QSize sizeHint() const override;

  signals:
    void opened();       // by a click, or by the pointer that rests on it
    void leaves();       // as a drag
    void steps(int by);  // the next folder shall have the focus

  protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;

  private:
    enum class Standing { AtRoot, Between, AtLowest };
    QFont textFont() const;

    std::size_t place_;
    Standing standing_ = Standing::AtRoot;
    bool isOpen_ = false, takesDrag_ = false;
    QPoint pressed_;
    QTimer rests_;            // since the pointer came
    QPoint entered_{-1, -1};  // where the pointer was on the screen when it came or went
};

}  // namespace windows
