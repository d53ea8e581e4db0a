// A library of texts in one language: the build makes one for each.
#include <algorithm>
#include <array>
#include <string_view>

#include "platform/text/text.h"

namespace {

struct Text {
    int number;
    std::string_view english, german = english;
};

constexpr Text Texts[] = {
#define TEXT(number, ...) {number, __VA_ARGS__},
#include "converter/messages/messages.def"
#undef TEXT
};
static_assert(std::ranges::is_sorted(Texts, {}, &Text::number));

}  // namespace

// Copies the text into the buffer, cut between characters to `size` with its ending zero; an unknown number has an
// empty one. Gives the buffer.
extern "C" char* qmrpGetMessage(int number, char* buffer, int size) {
    if (buffer == nullptr || size <= 0) return buffer;
    const Text* found = std::ranges::lower_bound(Texts, number, {}, &Text::number);
    std::string_view text;
    if (found != std::end(Texts) && found->number == number) text = found->MIRVANE_LANGUAGE;
    text = platform::cutAtCharacter(text, static_cast<std::size_t>(size) - 1);
    buffer[text.copy(buffer, text.size())] = 0;
    return buffer;
}
