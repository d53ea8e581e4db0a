// Reads delimited text: a line is a row, empty lines are none.
//
// One pass looks for separators and line ends, 64 bytes at a time, and notes where fields begin. Lines whose fields
// begin or end with a quote or a blank are taken apart once more by LineParser. Fields stay where they are in the
// file's buffer. Long texts are cut at line ends and read in parts, on all cores. Where a row goes on behind its line,
// as a quoted text can, all from there on is read once more.
#pragma once

#include <deque>
#include <optional>

#include "builder/engine/sources/read/lineparser.h"
#include "builder/engine/sources/read/sourcefile.h"
#include "builder/engine/sources/read/textdecoder.h"

namespace engine {

class DelimitedReader final : public SourceReader {
  public:
    Outcome open(const SourceSpec& spec) override;
    Outcome next(RowBlock& block, RowLimits limits) override;
    Outcome close() override;
    double done() const override { return file_.done(); }
    Outcome describe(std::vector<FieldDescription>& fields) override;

  private:
    struct Part {
        TextDecoder decoder;
        RowBlock rows{};
        Outcome error = MessageId::None;
        std::size_t taken = 0;
    };

    Outcome nextRows(RowBlock& block, RowLimits limits);
    Outcome scanInParts(std::string_view lines, RowBlock& block, RowLimits limits, std::size_t& taken);
    // Takes all lines, unless the last row may go on behind them; that isn't so when they are the file's last.
    Outcome scan(std::string_view lines, bool areLast, const TextDecoder& decoder, RowBlock& block, RowLimits limits,
                 std::size_t& taken) const;
    // The row of a line that needs care. `rowEnd` is the line's end, and becomes another one where quotes hold that, or
    // null when more text must tell.
    bool addCarefully(const char* line, const char*& rowEnd, const char* end, bool areLast, RowLimits limits,
                      RowBlock& block) const;
    std::size_t fieldsOfFirstRow(std::string_view lines) const;

    SourceFile file_;
    std::optional<LineParser> parser_;
    std::optional<TextDecoder> decoder_;
    CharacterType characters_ = CharacterType::Ansi;
    std::deque<Part> parts_;
    std::uint64_t rowsBefore_ = 0;
    std::size_t fieldCount_ = 0;  // of the first row
    bool namesAhead_ = false;     // the row of names wasn't taken yet
};

}  // namespace engine
