// "Rename Label": the text that a report shows for a category, or back to the cube's own.
#pragma once

#include <string>

#include "desktop/dialogs/dialog.h"

class QLineEdit;

namespace windows {

class RenameDialog : public desktop::Dialog {
  public:
    RenameDialog(std::string& label, std::string original, QWidget* parent = nullptr);

  private:
    std::string original_;
    QLineEdit* edit_;
};

}  // namespace windows
