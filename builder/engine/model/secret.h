// Passwords and connection texts: enciphered in the model, clear only in memory that is wiped after use.
#pragma once

#include "builder/engine/model/object.h"
#include "platform/cipher/cleartext.h"

namespace engine {

using platform::ClearText;

// Of a record that is being edited. Throws EngineFailure when the key can't be had: a secret is never stored clear.
void setSecret(Text& field, const ClearText& secret);
// Empty also when the text was enciphered under another key.
ClearText openSecret(const Text& field);

}  // namespace engine
