// The picture at the left of a wizard: one of our icons, as wide as its place.
#pragma once

#include <QIcon>
#include <QPainter>
#include <QWidget>

#include "desktop/icons/icon.h"

namespace windows {

class WizardPicture : public QWidget {
  public:
    explicit WizardPicture(const char* icon) : icon_(icon) {}

  protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        desktop::icon(icon_).paint(&painter, QRect(0, 0, width(), width()));
    }

  private:
    const char* const icon_;
};

}  // namespace windows
