// Takes one line of delimited text apart: the careful way, for lines with quotes, blanks around fields, or long texts.
//
//   - Blanks before a field are passed over, those behind it are cut off.
//   - A separator where a field would begin makes an empty field; what follows the last separator of a line is a field
//     only if there is something, or if the limits say so.
//   - A field may stand in quotes of either kind, which aren't part of it; two of them inside stand for one. Quotes
//     that don't enclose the whole field are text: 's-Hertogenbosch takes no other field with it.
#pragma once

#include <array>
#include <string_view>

#include "builder/engine/sources/read/reader.h"

namespace engine {

// The ways to read a line differ by the separator, and by how the file encodes its characters.
struct LineStyle {
    std::string_view blanks;  // passed over before a field
    bool runsSeparate;        // a run of blanks is one separator
};
const LineStyle& lineStyle(CharacterType characters, char separator);

class LineParser {
  public:
    LineParser(CharacterType characters, char separator);

    // Adds the line's fields as a row, unless there are none; the line comes without its end. False when the row holds
    // more than LongestRow bytes.
    bool parse(std::string_view line, const RowLimits& limits, RowBlock& block) const;

    // Spreadsheets write texts of several lines in double quotes. Where the row that begins at `line` ends when such a
    // quote takes the next lines along, and how many fields it has then; `lineEnd` when its quotes are closed or text.
    // Null when more text than that up to `end` must tell.
    struct RowEnd {
        const char* at;
        std::size_t fields;
    };
    RowEnd rowEnd(const char* line, const char* lineEnd, const char* end) const;
    // Fields of a line, also an empty one behind the last separator.
    std::size_t countFields(std::string_view line) const;

    // Whether a field that begins or ends with this byte needs the careful way. Never true for the separator.
    const std::array<bool, 256>& careful() const { return careful_; }
    bool alwaysCareful() const { return style_.runsSeparate; }
    char separator() const { return separator_; }

  private:
    bool isBlank(char byte) const { return blank_[static_cast<unsigned char>(byte)]; }
    const char* quotedField(const char* at, const char* end, Field& field, RowBlock& block) const;
    const char* plainField(const char* at, const char* from, const char* end, Field& field) const;

    const LineStyle& style_;
    char separator_;
    std::array<bool, 256> blank_ = {}, careful_ = {};
};

}  // namespace engine
