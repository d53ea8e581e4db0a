// A list of the sixteen standard colours, each beside its name. A colour that is none of them stays as it is until
// another one is chosen.
#pragma once

#include <string_view>

class QComboBox;

namespace desktop {
class Form;
}

namespace windows {

// Its values are formats::Color.
QComboBox* addColorList(desktop::Form& form, std::string_view label);
// The same for a list that stands in no form.
void fillColorList(QComboBox& list);

}  // namespace windows
