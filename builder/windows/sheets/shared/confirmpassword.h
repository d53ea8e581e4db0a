// Asks for a password once more, before it is taken.
#pragma once

#include <string_view>

class QWidget;

namespace windows {

// Until it is typed as it was before. False: cancelled.
bool confirmPassword(std::string_view expected, QWidget& parent);

}  // namespace windows
