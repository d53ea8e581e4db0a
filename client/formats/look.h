// How a cell or heading is drawn.
#pragma once

#include "client/formats/alignment.h"
#include "client/formats/font.h"
#include "client/formats/pattern.h"
#include "client/formats/textsurface.h"

namespace formats {

struct Look {
    Font font;
    Pattern pattern;
    Align align = Align::Left;  // never Default
};

// What is drawn next has this look. keep() and restore() of the surface go round it.
inline void applyLook(const Look& look, TextSurface& surface) {
    surface.setFont(look.font);
    surface.setPattern(look.pattern);
}

}  // namespace formats
