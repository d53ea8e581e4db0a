/*
 * Steps through, searches and compares texts, with isMultibyte() deciding for the whole process
 * whether one step is a UTF-8 character or a byte. nextCharacter() is the step on which
 * findUnescaped() and compareStarts() build, so both follow that setting. findText() and
 * copyUnescaped() work on bytes in either mode.
 */
#include "dataserver/util/multibyte.h"

#include <algorithm>
#include <cstring>

#include "platform/settings/settings.h"
#include "platform/text/text.h"

namespace qmds {

bool isMultibyte() {
    // C++ runs this initialization once, even when several threads make the first call at the same
    // moment.
    static const bool on =
        !platform::equalIgnoringCase(platform::IniFile("MBX.INI").get("NLS INFO", "MULTIBYTE").value_or(""), "OFF");
    return on;
}

std::size_t nextCharacter(std::string_view text, std::size_t at) {
    if (at >= text.size()) return text.size();
    return isMultibyte() ? at + platform::characterLength(text, at) : at + 1;
}

std::size_t countCharacters(std::string_view text) {
    return isMultibyte() ? platform::characterCount(text) : text.size();
}

std::size_t findCharacter(std::string_view text, std::uint32_t character) {
    if (character == 0) return text.size();
    std::string spelled;
    // Zero bytes drop out: 0xC3A9 is spelled C3 A9, two bytes rather than four.
    for (int shift = 24; shift >= 0; shift -= 8)
        if (const auto byte = static_cast<char>(character >> shift); byte != 0) spelled += byte;
    return findText(text, spelled);
}

// A character's bytes never appear inside another one, so bytes are compared.
std::size_t findText(std::string_view text, std::string_view part) {
    return text.find(part);
}

std::size_t findUnescaped(std::string_view text, char character, std::size_t from) {
    for (std::size_t at = from; at < text.size(); at = nextCharacter(text, at)) {
        if (text[at] == character) return at;
        // Steps over the backslash alone; the loop then steps over the whole character behind it.
        // After a closing backslash nextCharacter() returns the size, which ends the loop.
        if (text[at] == '\\') ++at;
    }
    return text.npos;
}

void copyUnescaped(std::string_view text, char* buffer, int size) {
    if (size < 1) return;
    int length = 0;
    for (std::size_t at = 0; at < text.size() && length < size - 1; ++at) {
        // A backslash that ends the text has nothing to escape and is copied itself.
        if (text[at] == '\\' && at + 1 < text.size()) ++at;
        buffer[length++] = text[at];
    }
    buffer[length] = 0;
}

std::string lowerLetters(std::string_view text) {
    std::string lower(text);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
    return lower;
}

int collateTexts(std::string_view left, std::string_view right) {
    return platform::collate(left, right);
}

int compareTextsIgnoringCase(std::string_view left, std::string_view right) {
    return isMultibyte() ? platform::compareIgnoringCase(left, right)
                         : platform::compare(lowerLetters(left), lowerLetters(right));
}

int compareStarts(std::string_view left, std::string_view right, std::size_t count, bool ignoreCase) {
    const auto start = [&](std::string_view text) {
        std::size_t end = 0;
        // With a count of 2, "éab" is cut after three bytes in multibyte mode and after two
        // otherwise.
        for (std::size_t i = 0; i < count && end < text.size(); ++i) end = nextCharacter(text, end);
        return text.substr(0, end);
    };
    return ignoreCase ? compareTextsIgnoringCase(start(left), start(right))
                      : platform::compare(start(left), start(right));
}

}  // namespace qmds
