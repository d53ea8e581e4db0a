/*
 * Cuts, searches and edits UTF-8 text for callers who count in characters, while the text itself
 * is kept and indexed in bytes. A position given in characters becomes a byte through byteOf,
 * which walks from the start of the text; a byte found by a search becomes a position again
 * through HowManyCharacters. Both step by lengthAt, so the multibyte switch changes them together.
 * The path functions and CFileNameString treat paths as plain bytes, since both separators are
 * single bytes.
 */
#include "builder/language/strings.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "builder/language/installation.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace language {
namespace {

constexpr auto None = std::string::npos;

bool isSeparator(char c) {
    return c == '/' || c == '\\';
}

// Bytes after the first in a UTF-8 character look like 10xxxxxx, so masking with 0xC0 leaves 0x80
// for them. The end of the text counts as a beginning and is tested first, because there is no
// byte to read there.
bool beginsCharacter(std::string_view text, std::size_t byte) {
    return byte == text.size() || !IsMByteEnable() || (static_cast<unsigned char>(text[byte]) & 0xC0) != 0x80;
}

std::size_t lengthAt(std::string_view text, std::size_t byte) {
    return IsMByteEnable() ? platform::characterLength(text, byte) : std::size_t{1};
}

}  // namespace

bool IsMByteEnable() {
    // Read at the first call and kept for the life of the process, so a later change to the ini
    // file has no effect. Whatever isn't OFF, in upper or lower case, leaves the switch on.
    static const bool enabled = !platform::equalIgnoringCase(GetMirvaneIniString("NLS INFO", "MULTIBYTE", ""), "OFF");
    return enabled;
}

bool IsSingleByteChar(std::string_view text, std::size_t position) {
    if (!IsMByteEnable()) return true;
    return position == text.size() || (position < text.size() && static_cast<unsigned char>(text[position]) < 0x80);
}

bool IsSingleByteEqual(std::string_view text, std::size_t position, char character) {
    // The range is tested first because IsSingleByteChar also accepts the end of the text, where
    // nothing can be read.
    return position < text.size() && IsSingleByteChar(text, position) && text[position] == character;
}

// A byte below 128 is never a part of a longer character.
std::size_t FindSingleByteChar(std::string_view text, char character) {
    return text.find(character);
}
std::size_t FindSingleByteRight(std::string_view text, char character) {
    return text.rfind(character);
}

bool IsLastCharSeparator(std::string_view path) {
    return !path.empty() && isSeparator(path.back());
}

// Takes off a whole run of separators but leaves the last character: "a//" becomes "a" and "//"
// becomes "/".
void RemoveTrailingSeparator(std::string& path) {
    while (path.size() > 1 && isSeparator(path.back())) path.pop_back();
}

// Strips first so that exactly one "/" ends the path, also after "a//" or "a\". An empty path
// becomes "/", the root, so a caller for whom empty means no directory must test for that
// beforehand.
void EnsureTrailingSeparator(std::string& path) {
    while (IsLastCharSeparator(path)) path.pop_back();
    path += '/';
}

// A negative count gives 0 and one beyond the text stops at the end. The callers rely on this
// instead of checking their own ranges.
std::size_t LwGMString::byteOf(int character) const {
    std::size_t byte = 0;
    for (; character > 0 && byte < text_.size(); --character) byte += lengthAt(text_, byte);
    return byte;
}

int LwGMString::GetLengthByCharacter() const {
    return HowManyCharacters(0, GetLength());
}

int LwGMString::HowManyBytes(int characters) const {
    return static_cast<int>(byteOf(characters));
}

// Counts the characters that begin before toByte, even one that is cut by it: in "aé", bytes 0 to
// 2 give 2. fromByte must be where a character begins. std::cmp_less keeps a negative toByte from
// turning into a huge unsigned number.
int LwGMString::HowManyCharacters(int fromByte, int toByte) const {
    int count = 0;
    for (auto byte = static_cast<std::size_t>(std::max(fromByte, 0));
         std::cmp_less(byte, toByte) && byte < text_.size(); byte += lengthAt(text_, byte))
        ++count;
    return count;
}

LwGMString LwGMString::MidByCharacter(int first, int count) const {
    const std::size_t begin = byteOf(first);
    // byteOf turns a negative first into 0, so it has to be refused here. A count of -1 means the
    // rest of the text; anything lower gives an empty result.
    if (first < 0 || count < -1 || begin >= text_.size()) return {};
    const std::string rest = text_.substr(begin);
    return count == -1 ? LwGMString(rest) : LwGMString(rest).LeftByCharacter(count);
}

LwGMString LwGMString::LeftByCharacter(int count) const {
    return text_.substr(0, byteOf(count));
}

LwGMString LwGMString::RightByCharacter(int count) const {
    // When count is more than the text has, the difference is negative, byteOf gives 0 and the
    // whole text comes back.
    return count <= 0 ? LwGMString() : LwGMString(text_.substr(byteOf(GetLengthByCharacter() - count)));
}

LwGMString LwGMString::LeftMBByByte(int bytes) const {
    const auto most = static_cast<std::size_t>(std::max(bytes, 0));
    return IsMByteEnable() ? LwGMString(platform::cutAtCharacter(text_, most)) : LwGMString(text_.substr(0, most));
}

bool LwGMString::SingleByteCharacterEqual(int byte, char character) const {
    return byte >= 0 && IsSingleByteEqual(text_, static_cast<std::size_t>(byte), character);
}

// Puts one byte in place of a whole character, so the text can get shorter in bytes: "é" replaced
// by "e" goes from two to one. A position outside the text changes nothing.
void LwGMString::SetAtByCharacter(int position, char character) {
    if (position >= 0 && position < GetLengthByCharacter()) Replace(position, 1, {&character, 1});
}

// A match that starts inside a character is passed over, and the search goes on one byte later so
// that overlapping matches aren't missed.
int LwGMString::FindByCharacter(std::string_view text, int from) const {
    const std::size_t begin = byteOf(from);
    for (std::size_t at = text_.find(text, begin); at != None; at = text_.find(text, at + 1))
        if (beginsCharacter(text_, at)) return HowManyCharacters(0, static_cast<int>(at));
    return -1;
}

// The match may begin at from at the latest; a negative from searches from the end. The test for 0
// in the loop matters: 0 - 1 would wrap to npos and start the search again from the end, without
// ever stopping.
int LwGMString::ReverseFindByCharacter(std::string_view text, int from) const {
    std::size_t at = text_.rfind(text, from < 0 ? None : byteOf(from));
    while (at != None && !beginsCharacter(text_, at)) at = at == 0 ? None : text_.rfind(text, at - 1);
    return at == None ? -1 : HowManyCharacters(0, static_cast<int>(at));
}

// The position is counted in the lowered copy, so it fits the original as long as lowering keeps
// the number of characters.
int LwGMString::FindNoCase(std::string_view text, int from) const {
    return LwGMString(platform::toLower(text_)).FindByCharacter(platform::toLower(text), from);
}

// Insert and Delete come down to this. Both ends pass through byteOf, so a position past the end
// appends and a count that is too large stops at the end.
void LwGMString::Replace(int position, int count, std::string_view text) {
    const std::size_t begin = byteOf(position);
    text_.replace(begin, byteOf(position + std::max(count, 0)) - begin, text);
}

int LwGMString::Replace(char from, char to) {
    // Counted before replacing, as afterwards the old characters are gone.
    const auto count = std::ranges::count(text_, from);
    std::ranges::replace(text_, from, to);
    return static_cast<int>(count);
}

int LwGMString::FindReplace(std::string_view find, std::string_view replacement, bool all) {
    int count = 0;
    // An empty text is found at every position, so the loop below would never end.
    if (find.empty()) return count;
    for (std::size_t at = text_.find(find); at != None; at = text_.find(find, at)) {
        text_.replace(at, find.size(), replacement);
        // Steps over what was just put in, so a replacement that contains the searched text isn't
        // replaced again: "a" by "aa" in "aba" gives "aabaa" and a count of 2.
        at += replacement.size();
        ++count;
        if (!all) break;
    }
    return count;
}

// Drops one field and its separator per round: for field 1 of "a;b;c", "a;" goes and "b" is what
// stands before the next separator. A number past the last field gives an empty text, just as an
// empty field does; GetFieldCount tells the two apart.
LwGMString LwGMString::GetField(std::string_view separator, int number) const {
    if (number < 0) return *this;
    std::string_view rest = text_;
    for (; number > 0; --number) {
        const auto at = rest.find(separator);
        if (at == None) return {};
        rest.remove_prefix(at + separator.size());
    }
    return rest.substr(0, rest.find(separator));
}

// One more than the separators found, so an empty text has one field. An empty separator also
// gives 1, since the loop would otherwise stay in place.
int LwGMString::GetFieldCount(std::string_view separator) const {
    int count = 1;
    for (auto at = text_.find(separator); at != None && !separator.empty();
         at = text_.find(separator, at + separator.size()))
        ++count;
    return count;
}

// The number counts start characters, not pairs: in "[a[b]c]" field 0 is "a[b" and field 1 is "b".
// Without a closing character the result is empty.
LwGMString LwGMString::GetDelimitedField(char start, char end, int number) const {
    std::size_t at = number < 0 ? None : text_.find(start);
    for (; number > 0 && at != None; --number) at = text_.find(start, at + 1);
    const std::size_t stop = at == None ? None : text_.find(end, at + 1);
    return stop == None ? LwGMString() : LwGMString(text_.substr(at + 1, stop - at - 1));
}

void LwGMString::TrimLeft() {
    text_.erase(0, text_.find_first_not_of(" \t\r\n"));
}
void LwGMString::TrimRight() {
    // When there are only blanks, npos + 1 wraps to 0 and the whole text is erased.
    text_.erase(text_.find_last_not_of(" \t\r\n") + 1);
}
void LwGMString::MakeLower() {
    text_ = platform::toLower(text_);
}
void LwGMString::MakeUpper() {
    text_ = platform::toUpper(text_);
}

// Prints twice, first to learn the length and then into a text of that size. The first pass uses
// up the arguments, hence the copy made before it. A format error gives a negative length, which
// is taken as 0. The caller still ends its own list.
std::string formatted(const char* format, std::va_list arguments) {
    std::va_list again;
    va_copy(again, arguments);
    std::string text(static_cast<std::size_t>(std::max(std::vsnprintf(nullptr, 0, format, arguments), 0)), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    return text;
}

void LwGMString::Format(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    // The result is complete before the old text is replaced, so the string's own c_str() may be
    // among the arguments.
    text_ = formatted(format, arguments);
    va_end(arguments);
}

CFileNameString::CFileNameString(std::string_view path) {
    auto parts = platform::splitPath(path);
    directory_ = std::move(parts.folder);
    name_ = std::move(parts.name);
    extension_ = std::move(parts.extension);
}

std::string CFileNameString::GetDir(bool separator) const {
    std::string directory = directory_;
    // An empty directory stays empty; with a separator added, a bare file name would move to the
    // root.
    if (!directory.empty()) separator ? EnsureTrailingSeparator(directory) : RemoveTrailingSeparator(directory);
    return directory;
}

std::string localTime(const char* format) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    char text[64];
    // strftime gives 0 when the result doesn't fit the 64 bytes, and the text is then empty.
    return {text, std::strftime(text, sizeof text, format, &local)};
}

}  // namespace language
