// The connection text of a database, as its user sees and edits it: without the passwords in it.
//
//     std::string text = withoutPasswords(signOn->connection);      // "Server=w;PWD=*****"
//     if (edits(text)) signOn->connection = withPasswords(text, signOn->connection);
#pragma once

#include <string>

#include "platform/cipher/cleartext.h"

namespace modelaccess {

using platform::ClearText;

// "%s", which stands for a password that is asked for, stays.
std::string withoutPasswords(const ClearText& connection);
// The stars stand for the passwords that they took the place of; what was typed in their place is new.
ClearText withPasswords(const std::string& shown, const ClearText& before);

}  // namespace modelaccess
