// Texts by characters, and file names by parts. Texts are UTF-8; a character is a code point. With the multibyte switch
// off (section "NLS INFO", key "MULTIBYTE" of mirvane.ini is OFF) a character is a byte.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <string>
#include <string_view>

namespace language {

bool IsMByteEnable();

// Whether a whole character of one byte begins at this byte; true at the end of the text.
bool IsSingleByteChar(std::string_view text, std::size_t position);
bool IsSingleByteEqual(std::string_view text, std::size_t position, char character);
// The first or last such character that is one byte long; npos when there is none.
std::size_t FindSingleByteChar(std::string_view text, char character);
std::size_t FindSingleByteRight(std::string_view text, char character);

// The time here and now, as strftime writes it.
std::string localTime(const char* format);

// "/" and "\" both separate; "/" is what is added. The root keeps its separator.
bool IsLastCharSeparator(std::string_view path);
void RemoveTrailingSeparator(std::string& path);
void EnsureTrailingSeparator(std::string& path);

// What printf would write.
std::string formatted(const char* format, std::va_list arguments);

// The string of the access layer and the GUI. Positions and counts are in characters unless a name says bytes.
class LwGMString {
  public:
    LwGMString() = default;
    LwGMString(std::string text) : text_(std::move(text)) {}
    LwGMString(std::string_view text) : text_(text) {}
    LwGMString(const char* text) : text_(text ? text : "") {}
    LwGMString(char character, std::size_t count) : text_(count, character) {}
    LwGMString(const char* text, std::size_t bytes) : text_(text, bytes) {}

    const char* c_str() const { return text_.c_str(); }
    const std::string& str() const { return text_; }
    operator std::string_view() const { return text_; }
    bool IsEmpty() const { return text_.empty(); }
    void Empty() { text_.clear(); }
    int GetLength() const { return static_cast<int>(text_.size()); }  // in bytes

    int GetLengthByCharacter() const;
    int HowManyBytes(int characters) const;
    // Characters between two bytes of the text; 0 when the second lies before the first.
    int HowManyCharacters(int fromByte, int toByte) const;
    LwGMString MidByCharacter(int first, int count = -1) const;
    LwGMString LeftByCharacter(int count) const;
    LwGMString RightByCharacter(int count) const;
    LwGMString LeftMBByByte(int bytes) const;  // never splits a character
    bool SingleByteCharacterEqual(int byte, char character) const;
    void SetAtByCharacter(int position, char character);

    // -1 when there is none.
    int FindByCharacter(std::string_view text, int from = 0) const;
    int FindByCharacter(char character, int from = 0) const { return FindByCharacter({&character, 1}, from); }
    int ReverseFindByCharacter(std::string_view text, int from = -1) const;
    int ReverseFindByCharacter(char character, int from = -1) const {
        return ReverseFindByCharacter({&character, 1}, from);
    }
    int FindNoCase(std::string_view text, int from = 0) const;
    int FindNoCase(char character, int from = 0) const { return FindNoCase({&character, 1}, from); }

    void Insert(int position, std::string_view text) { Replace(position, 0, text); }
    void Insert(int position, char character) { Replace(position, 0, {&character, 1}); }
    void Delete(int position, int count = 1) { Replace(position, count, {}); }
    void Replace(int position, int count, std::string_view text);
    int Replace(char from, char to);  // how many
    int FindReplace(std::string_view find, std::string_view replacement, bool all = true);

    // Fields between separators, counted from 0. A negative number gives the whole text.
    LwGMString GetField(std::string_view separator, int number) const;
    LwGMString GetField(char separator, int number) const { return GetField({&separator, 1}, number); }
    int GetFieldCount(std::string_view separator) const;
    int GetFieldCount(char separator) const { return GetFieldCount({&separator, 1}); }
    LwGMString GetDelimitedField(char start, char end, int number) const;

    bool IsLastCharSeparator() const { return language::IsLastCharSeparator(text_); }
    void RemoveTrailingSeparator() { language::RemoveTrailingSeparator(text_); }
    void EnsureTrailingSeparator() { language::EnsureTrailingSeparator(text_); }
    void AddRemoveTrailingSeparator(bool add) { add ? EnsureTrailingSeparator() : RemoveTrailingSeparator(); }

    void TrimLeft();
    void TrimRight();
    void MakeLower();
    void MakeUpper();
    void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));

    LwGMString& operator+=(std::string_view text) {
        text_ += text;
        return *this;
    }
    friend LwGMString operator+(LwGMString left, const LwGMString& right) { return left += right.text_; }
    friend LwGMString operator+(LwGMString left, char right) { return left += std::string_view(&right, 1); }
    friend LwGMString operator+(char left, const LwGMString& right) { return LwGMString(left, 1) += right.text_; }
    friend bool operator==(const LwGMString& left, const LwGMString& right) { return left.text_ == right.text_; }
    friend auto operator<=>(const LwGMString& left, const LwGMString& right) { return left.text_ <=> right.text_; }

  private:
    // The byte where a character begins; the length for one past the end.
    std::size_t byteOf(int character) const;
    std::string text_;
};

// A path in parts. There are no drives: the directory holds the whole path.
class CFileNameString {
  public:
    explicit CFileNameString(std::string_view path);

    const std::string& GetFileName() const { return name_; }
    const std::string& GetExt() const { return extension_; }
    std::string GetFileNameExt() const { return name_ + extension_; }
    std::string GetDrive(bool) const { return {}; }
    std::string GetDir(bool separator) const;
    std::string GetDriveDir(bool separator) const { return GetDir(separator); }

  private:
    std::string directory_, name_, extension_;
};

}  // namespace language
