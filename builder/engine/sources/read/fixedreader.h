// Reads text whose fields have fixed places: lines, or records of one length without line ends between them. A row is
// one text as it stands in the file; fixedField takes the fields out of it.
//
// Places count characters. In UTF-8 some have several bytes: a name with an umlaut moves nothing behind it.
#pragma once

#include "builder/engine/sources/read/sourcefile.h"
#include "builder/engine/sources/read/textdecoder.h"

namespace engine {

inline constexpr std::uint32_t LongestFixedLine = 4000;

class FixedLineReader final : public SourceReader {
  public:
    Outcome open(const SourceSpec& spec) override;
    Outcome next(RowBlock& block, RowLimits limits) override;
    Outcome close() override;
    double done() const override { return file_.done(); }

  private:
    SourceFile file_;
    std::uint64_t rowsBefore_ = 0;
};

// A record is as long as the furthest column reaches. CR LF within it counts as one character.
class FixedRecordReader final : public SourceReader {
  public:
    Outcome open(const SourceSpec& spec) override;
    Outcome next(RowBlock& block, RowLimits limits) override;
    Outcome close() override;
    double done() const override { return file_.done(); }

  private:
    std::size_t addRecord(std::string_view text, RowBlock& block) const;  // the bytes taken

    SourceFile file_;
    std::size_t length_ = 0;  // in characters
    bool isUtf8_ = false;
};

// Whether a kind's rows are such texts.
constexpr bool hasFixedFields(SourceType kind) {
    return kind == SourceType::FixedText || kind == SourceType::FixedTextWithoutLineEnds ||
           kind == SourceType::PortableFile;
}
// Whether a file can have characters of several bytes.
constexpr bool mayBeUtf8(CharacterType characters) {
    return characters != CharacterType::Oem;
}
// The field of a row at a position, without blanks at its end. What lies behind the row's end is missing.
Field fixedField(std::string_view row, std::size_t position, std::size_t width, bool isUtf8);

}  // namespace engine
