// Greets the user over the window while the program starts. It goes by itself, or with the first key or click.
#pragma once

#include <QSplashScreen>

namespace windows {

class Splash : public QSplashScreen {
  public:
    explicit Splash(const QWidget& over);
    bool eventFilter(QObject* object, QEvent* event) override;
};

}  // namespace windows
