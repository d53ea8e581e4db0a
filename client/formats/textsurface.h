// What formats need of whatever a report is drawn on: to set a look, and to measure a text.
#pragma once

#include <string_view>

#include "client/formats/color.h"
#include "client/formats/font.h"
#include "client/formats/pattern.h"

namespace formats {

class TextSurface {
  public:
    virtual ~TextSurface() = default;

    virtual void setFont(const Font& font) = 0;  // its colour is the text's from then on
    virtual void setTextColor(Color color) = 0;
    // What cells are filled with from then on; an invisible one fills nothing.
    virtual void setPattern(const Pattern& pattern) = 0;

    // All that was set, to be had again. Calls nest.
    virtual void keep() = 0;
    virtual void restore() = 0;

    // Of one line in the current font, tabs expanded, in the surface's own units.
    virtual int textWidth(std::string_view text) const = 0;
    virtual bool isPaper() const = 0;
};

}  // namespace formats
