// Asks which model to open, and under which name to save one.
//
// An installation can have dialogs of its own, as macros that its settings name. Without an engine for macros the
// ordinary ones open after a message.
#pragma once

#include <optional>
#include <string>

namespace windows {

class BuilderWindow;

std::optional<std::string> chooseModel(BuilderWindow& window);
std::optional<std::string> chooseModelName(BuilderWindow& window);

}  // namespace windows
