// The engine's messages and failures as the desktop's questions.
#pragma once

#include <exception>

#include "builder/modelaccess/error.h"

namespace windows {

using modelaccess::Answer;
using modelaccess::Message;

// Shows a message and gives the button that the user pressed. Without a window, or for one that is never shown, the
// engine's own answer.
Answer ask(const Message& message);

// A message as text alone, for where it stands in a view.
std::string textOf(const Message& message);

// For desktop::Application::onFailure: what the access layer threw. Anything else is thrown again.
void showFailure(const std::exception_ptr& failure);

}  // namespace windows
