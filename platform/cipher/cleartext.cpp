/*
 * Wipes the old secret before another replaces it; self-assignment is skipped, as it would erase
 * the secret.
 */
#include "platform/cipher/cleartext.h"

#include "platform/cipher/cipher.h"

namespace platform {

ClearText& ClearText::operator=(const ClearText& other) {
    if (this != &other) {
        clear();
        text_ = other.text_;
    }
    return *this;
}

void ClearText::clear() {
    wipe(text_);
    text_.clear();
}

}  // namespace platform
