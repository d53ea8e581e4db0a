// Reads delimited text: a line is a row, empty lines are none.
//
// One pass looks for separators and line ends, 64 bytes at a time, and notes where fields begin. Lines whose fields
// begin or end with a quote or a blank are taken apart once more by LineParser. Fields stay where they are in the
// file's buffer. A line end always ends a row, so long texts are cut there and read in parts, on all cores.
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
    };

    Outcome nextRows(RowBlock& block, RowLimits limits);
    Outcome scanInParts(std::string_view lines, RowBlock& block, RowLimits limits);
    Outcome scan(std::string_view lines, const TextDecoder& decoder, RowBlock& block, RowLimits limits,
                 std::size_t& taken) const;

    SourceFile file_;
    std::optional<LineParser> parser_;
    std::optional<TextDecoder> decoder_;
    CharacterType characters_ = CharacterType::Ansi;
    std::deque<Part> parts_;
    std::uint64_t rowsBefore_ = 0;
    bool namesAhead_ = false;  // the row of names wasn't taken yet
};

}  // namespace engine
