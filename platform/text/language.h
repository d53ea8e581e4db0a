// The language in which the user reads messages.
#pragma once

#include <string>

namespace platform {

// By its usual letters: "en", "nl".
std::string messageLanguage();

}  // namespace platform
