// "Go to Layer": by its name or its number. Both follow each other.
#pragma once

#include "client/windows/dialogs/placelist.h"
#include "desktop/dialogs/dialog.h"

class QLineEdit;

namespace windows {

class LayerDialog : public desktop::Dialog {
  public:
    LayerDialog(const grid::Axis& layers, grid::Position layer, QWidget* parent = nullptr);

    grid::Position layer() const { return static_cast<grid::Position>(number_) - 1; }

  private:
    void followNumber(const QString& typed);

    PlaceList places_;
    desktop::Tree* list_;
    QLineEdit* edit_;
    int number_;  // from 1
};

}  // namespace windows
