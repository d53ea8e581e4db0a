// "Format": the font, numbers, alignment and pattern of headings, of values, or of both, with a sample.
//
//     formats::Defaults looks = ...;
//     if (editLooks("Format Categories", looks, FormatPart::Values, window)) ...
#pragma once

#include <string>

#include "client/formats/formatlist.h"

class QWidget;

namespace windows {

// Styles of automatic exceptions don't say how numbers are written.
enum class FormatPart { Labels, Values, Both, Defaults, ExceptionStyle };

// False when it was cancelled; then the looks are as they were.
bool editLooks(const std::string& title, formats::Defaults& looks, FormatPart part, QWidget* parent);

}  // namespace windows
