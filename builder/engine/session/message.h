// Messages of the engine: to the user, or to the batch log when nobody shows them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

// Shows a message and returns the user's answer. Without a host the message goes to the
// batch log, as far as the levels of message, user and log allow, and `standard` is the answer.
Answer Message_PutMessage(const Message& message, Ref<Object> about = {}, Answer standard = Answer::Ok);

// Asks a question that can be answered with yes or no, or with OK or cancel. Without anybody to ask, `standard` is
// the answer.
bool userAgrees(const Message& question, Ref<Object> about = {}, Answer standard = Answer::Yes);

// The text that the language library has for an error number of the system.
std::string Message_errno_Text(int error);

// Internal error 34817 with its code; returns its number.
Outcome ProgramError(int code);

}  // namespace engine
