#include "builder/engine/sources/read/textdecoder.h"

#include <cstring>

#include "builder/language/codepages.h"

namespace engine {
namespace {

using language::FileCharacters;

constexpr unsigned WindowsWestern = 1252, DosWestern = 850;

std::optional<platform::CodePage> openPage(unsigned number) {
    auto page = platform::CodePage::open(number);
    if (!page) return {};
    return std::move(*page);
}

}  // namespace

bool isAscii(std::string_view text) {
    constexpr std::uint64_t HighBits = 0x8080808080808080;
    const char* at = text.data();
    std::size_t left = text.size();
    for (std::uint64_t word; left >= sizeof word; at += sizeof word, left -= sizeof word) {
        std::memcpy(&word, at, sizeof word);
        if (word & HighBits) return false;
    }
    while (left--)
        if (*at++ & 0x80) return false;
    return true;
}

const platform::CodePage* TextDecoder::page() const {
    if (!page_) page_ = openPage(language::codePageOf(oem_ ? FileCharacters::Oem : FileCharacters::Ansi));
    if (!page_) page_ = openPage(oem_ ? DosWestern : WindowsWestern);
    return page_ ? &*page_ : nullptr;
}

std::string_view TextDecoder::decode(std::string_view text, std::string& buffer) const {
    if (isAscii(text) || (!oem_ && platform::validUtf8(text)) || !page()) return text;
    return buffer = page()->toUtf8(text);
}

char TextDecoder::separator(char separator) const {
    if (!oem_ || !(separator & 0x80) || !page()) return separator;
    const auto windows = openPage(language::codePageOf(FileCharacters::Ansi));
    const std::string converted = windows ? page()->fromUtf8(windows->toUtf8({&separator, 1})) : std::string();
    return converted.size() == 1 ? converted.front() : separator;
}

}  // namespace engine
