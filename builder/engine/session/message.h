// Messages of the engine: to the user, or to the batch log when nobody shows them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

// Shows a message with the current parameters and returns the user's answer. Without a host the message goes to the
// batch log, as far as the levels of message, user and log allow, and `standard` is the answer.
Answer Message_PutMessage(MessageId id, Ref<Object> about = {}, Answer standard = Answer::Ok);

// Asks a question that can be answered with yes or no, or with OK or cancel. Without anybody to ask, `standard` is
// the answer.
bool userAgrees(MessageId question, Ref<Object> about = {}, Answer standard = Answer::Yes);

// A message as the answer of an operation, with its parameters.
template <class... Parameters>
MessageId refuse(MessageId message, Parameters... parameters) {
    language::Message_SetSubstitutionParameters(parameters...);
    return message;
}

// The text that the language library has for an error number of the system.
std::string Message_errno_Text(int error);

// Internal error 34817 with its code; returns its number.
MessageId ProgramError(int code);

}  // namespace engine
