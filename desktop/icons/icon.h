// Icons by name, and colours as models and reports store them.
#pragma once

#include <cstdint>

class QColor;
class QIcon;
class QPalette;

namespace desktop {

// One of our own (resources/icons) or a freedesktop name, light or dark as the desktop is; empty for none.
QIcon icon(const char* name);

// A stored colour has red in its lowest byte. With the top bit set it is the number of a system colour, which stands
// for a role of the palette.
QColor colour(std::uint32_t number, const QPalette& palette);
std::uint32_t colourNumber(const QColor& colour);

}  // namespace desktop
