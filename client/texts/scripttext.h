// A text as scripts ask for it and give it, by the number of its mode.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "client/texts/richtext.h"
#include "client/texts/variables.h"

namespace texts {

enum class TextMode : std::int32_t {
    Plain = 0,   // variables as "[QMVAR]Date[QMVAR]"
    Marked = 1,  // variables between two DEL characters
    Markup = 2,  // simple HTML, variables as elements
    // The same with what the variables show now.
    FilledPlain = 10,
    FilledMarked = 11,
    FilledMarkup = 12,
};

// Empty for a mode that there isn't.
std::string write(const RichText& text, TextMode mode, const Situation& situation);
// The modes with values mean those without. Both signs of variables are read in each mode.
RichText read(std::string_view text, TextMode mode);

}  // namespace texts
