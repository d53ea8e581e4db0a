// Asks before something is lost or replaced.
#pragma once

#include <string>

class QWidget;

namespace windows {

// Whether the user says yes. Enter means no.
bool confirm(const std::string& text, const std::string& help = {}, QWidget* parent = nullptr);

}  // namespace windows
