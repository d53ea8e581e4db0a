// Face, size, style, lines and colour of a font: as fields of a page, or as a dialog of their own.
//
//     formats::Font font = legend.font();
//     if (editFont("Font", font, window)) legend.setFont(font);
#pragma once

#include <string>

#include "client/formats/font.h"

class QWidget;

namespace desktop {
class Binder;
class Form;
}  // namespace desktop

namespace windows {

// The font outlives the binder.
void addFont(desktop::Form& form, desktop::Binder& bind, formats::Font& font);

// False when it was cancelled; then the font is as it was.
bool editFont(const std::string& title, formats::Font& font, QWidget* parent);

}  // namespace windows
