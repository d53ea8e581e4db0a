// What both search dialogs ask alike: the text, with those that were looked for before, and how it is compared.
#pragma once

#include "client/windows/dialogs/findhistory.h"

class QComboBox;

namespace desktop {
class Binder;
class Form;
}  // namespace desktop

namespace windows {

class SearchFields {
  public:
    SearchFields(desktop::Form& form, desktop::Binder& bind, FindHistory& history);
    void addOptions(desktop::Form& form, desktop::Binder& bind);
    // Keeps what is looked for now, and offers it from then on.
    void remember();

  private:
    FindHistory& history_;
    QComboBox* text_;
};

}  // namespace windows
