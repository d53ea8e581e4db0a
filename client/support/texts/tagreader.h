// Reads simple HTML tag by tag, for programs that turn it into something else:
//
//     TagReader reader("<P Align=Center>Sales &amp; <B>more</B></P>");
//     while (reader.next())
//         if (reader.kind() == TagReader::Kind::Text) plain += reader.text();
//
// Any input is taken. A tag ends at its ">", and a "<" that opens none is text.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace support {

class TagReader {
  public:
    enum class Kind : std::uint8_t { None, Text, Start, End };

    explicit TagReader(std::string_view text) : rest_(text) {}

    bool next();  // false at the end
    Kind kind() const { return kind_; }
    const std::string& text() const { return text_; }  // its references decoded
    const std::string& name() const { return name_; }  // of a tag
    // Names are compared without regard to case, here and below.
    bool is(std::string_view name) const;
    std::optional<std::string_view> attribute(std::string_view name) const;

    // Goes on behind the tag that opens the body, where there is one.
    void skipToBody();

  private:
    bool readText();
    void readTag();
    void readAttribute();
    std::string readWord();

    std::string_view rest_;
    Kind kind_ = Kind::None;
    std::string text_, name_;
    std::vector<std::pair<std::string, std::string>> attributes_;
};

// "&lt;" and its like, and characters by number. Each is decoded once; what is none stays.
std::string decodeReferences(std::string_view text);

// "#ff8000", or one of the sixteen names that HTML has; black for all others. Red in the lowest byte.
std::uint32_t htmlColor(std::string_view value);
// Of the sizes 1 to 7.
int pointsOfHtmlSize(std::string_view value);

}  // namespace support
