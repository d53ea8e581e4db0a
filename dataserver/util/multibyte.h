// Texts by characters, as the data server and its drivers count, search and compare them. Texts are UTF-8. Where
// MBX.INI says OFF (section "NLS INFO", key "MULTIBYTE") every byte is a character of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace qmds {

// Asked once in a process, then kept.
bool isMultibyte();

// Positions are in bytes; npos means there is none.
std::size_t nextCharacter(std::string_view text, std::size_t at);
std::size_t countCharacters(std::string_view text);
// `character` holds the bytes that spell it, the first one highest. 0 gives the text's end.
std::size_t findCharacter(std::string_view text, std::uint32_t character);
std::size_t findText(std::string_view text, std::string_view part);

// A backslash takes the meaning of the character behind it, also of another backslash.
std::size_t findUnescaped(std::string_view text, char character, std::size_t from = 0);
// Copies without the escaping backslashes: at most size - 1 bytes and the ending zero; nothing for a size below 1.
void copyUnescaped(std::string_view text, char* buffer, int size);

// Only the letters A to Z change.
std::string lowerLetters(std::string_view text);

// Below 0, 0 or above 0 as `left` sorts before, with or after `right`.
int collateTexts(std::string_view left, std::string_view right);
int compareTextsIgnoringCase(std::string_view left, std::string_view right);
// Of at most `count` characters.
int compareStarts(std::string_view left, std::string_view right, std::size_t count, bool ignoreCase = false);

}  // namespace qmds
