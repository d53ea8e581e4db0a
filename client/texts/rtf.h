// A text as RTF, the form in which formatted texts come from other programs and go to them. Pictures stay behind.
#pragma once

#include <string>
#include <string_view>

#include "client/texts/richtext.h"

namespace texts {

std::string toRtf(const RichText& text);
// Any input is taken; a damaged one ends early.
RichText fromRtf(std::string_view rtf);

}  // namespace texts
