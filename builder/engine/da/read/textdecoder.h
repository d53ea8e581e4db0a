// Turns the bytes of text files into UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "builder/engine/model/sourcekinds.h"
#include "platform/text/text.h"

namespace engine {

// Whether all bytes are below 128.
bool isAscii(std::string_view text);

class TextDecoder {
  public:
    explicit TextDecoder(CharacterType type = CharacterType::Ansi);

    // The text itself when it is UTF-8 already, else a converted one in `buffer`.
    std::string_view decode(std::string_view text, std::string& buffer) const;
    // A separator as the file has it.
    char separator(char separator) const;

  private:
    bool oem_ = false;
    std::optional<platform::CodePage> page_;
};

}  // namespace engine
