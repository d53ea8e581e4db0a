// Reads rich text (RTF) word by word, for programs that turn it into something else:
//
//     RichTextScanner scanner(title);
//     while (scanner.next())
//         if (scanner.kind() == RichTextScanner::Kind::Text) plain += scanner.text();
//
// Any input is taken; a damaged one ends early.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace support {

struct RichTextFont {
    int characterSet = 0;
    int family = 0;  // RichTextScanner::Families
    std::string name;
    int number = 0;  // by which runs name it
};

class RichTextScanner {
  public:
    enum class Kind : std::uint8_t { None = 0, Text = 1, Word = 2, GroupBegins = 4, GroupEnds = 5 };

    explicit RichTextScanner(std::string_view text) : rest_(text) {}

    bool next();  // false at the end
    Kind kind() const { return kind_; }
    // A run of text in UTF-8, or a control word without its number.
    const std::string& text() const { return text_; }
    std::optional<int> number() const { return number_; }  // of a control word
    int depth() const { return depth_; }                   // of groups
    bool isRightToLeft() const { return isRightToLeft_; }

    // Behind the words "colortbl" and "fonttbl". An entry without a colour stands for the reader's own; others are
    // red + 256 * green + 65536 * blue.
    std::vector<std::optional<std::uint32_t>> readColours();
    std::vector<RichTextFont> readFonts();

  private:
    bool readWord();
    bool readText();
    void skipDestination();
    bool atEscape() const;

    std::string_view rest_;
    Kind kind_ = Kind::None;
    std::string text_;
    std::optional<int> number_;
    int depth_ = 0;
    bool isInFonts_ = false;
    bool isRightToLeft_ = false;
};

}  // namespace support
