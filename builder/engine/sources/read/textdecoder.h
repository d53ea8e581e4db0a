// Turns the bytes of text files into UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "builder/engine/expr/calc/sourcekinds.h"
#include "platform/text/text.h"

namespace engine {

// Whether all bytes are below 128.
bool isAscii(std::string_view text);

class TextDecoder {
  public:
    explicit TextDecoder(CharacterType type) : oem_(type == CharacterType::Oem) {}

    // The text itself when it is UTF-8 already, else a converted one in `buffer`.
    std::string_view decode(std::string_view text, std::string& buffer) const;
    // A separator as the file has it.
    char separator(char separator) const;

  private:
    const platform::CodePage* page() const;

    bool oem_;
    mutable std::optional<platform::CodePage> page_;  // opened when it is needed: most files are plain
};

}  // namespace engine
