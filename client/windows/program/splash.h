// The program's picture: above the welcome, and alone over the window while the program starts.
#pragma once

#include <QWidget>

namespace windows {

class Banner : public QWidget {
  public:
    explicit Banner(QWidget* parent = nullptr);
    QSize sizeHint() const override;

  protected:
    void paintEvent(QPaintEvent* event) override;
};

// Goes by itself after some seconds, or with the first key or button that is pressed anywhere.
class Splash : public Banner {
  public:
    explicit Splash(QWidget& window);
    // Before a dialog that would lie below it: it stays for a moment more. Without a splash nothing happens.
    static void finish(QWidget& window);

  protected:
    void paintEvent(QPaintEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    void follow();
};

}  // namespace windows
