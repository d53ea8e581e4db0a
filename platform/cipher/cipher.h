// Secrets at rest. No key is built in: a key is a setting, and where none was given a random one is made at first use,
// readable by its owner only.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/result.h"

namespace platform {

// Enciphers texts of any length under the key of one setting. The result is printable (base64) and holds no quotes.
class TextCipher {
  public:
    // `keySetting` names the key in section "Keys" of the settings file keys.ini; `defaultKey`, when there is one, is
    // what that setting holds if nobody set it.
    explicit TextCipher(std::string_view keySetting, std::string_view defaultKey = {});

    Result<std::string> encipher(std::string_view text) const;
    // Fails when the text was changed, cut, or enciphered under another key.
    Result<std::string> decipher(std::string_view enciphered) const;

  private:
    std::string setting_, defaultKey_;
};

// A salted, slow hash: printable, at most 255 bytes.
Result<std::string> hashPassword(std::string_view password);
bool verifyPassword(std::string_view password, std::string_view hash);
// A printable secret that nobody can guess.
std::string randomSecret();
// Overwrites a secret before its memory is given back.
void wipe(std::string& secret);

}  // namespace platform
